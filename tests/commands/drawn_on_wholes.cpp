// Curves that one command draws on a whole patchwork, or all those of a group on a surface; and what is cut along them.
#include <random>

#include "application/change.h"
#include "commands/construction/arrays.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/draft.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_patchwork.h"
#include "display/entities/planes.h"
#include "display/entities/space_points.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

namespace {

using namespace scene_test;

// Draws curves on a sheet of unit squares, as a patchwork or as separate plates in a group, or on
// single surfaces, and checks what follows when things move. The usual path is to build the
// ground, install a command that draws on it, trim by picks inside an edit, then move a curve,
// cutter or plane and compare the area left with a sum done by hand. Edits are what undo takes
// back. The fixture holds one ground at a time in whole and squares, so a loop that needs a fresh
// one tears down, clears squares and sets up again.
class DrawnOnWholes : public PatchworkTrims {
 protected:
    // The command takes over the object, and the reference that comes back lets a test read its
    // results or change it later.
    Project& projectOnto(Dag_node* ground, Dag_node* ring) {
        auto made = std::make_unique<Project>();
        made->curves = {on(ring)};
        made->surface = ground;
        made->tolerance = 1e-4;
        return install(std::move(made));
    }
    /// 4 by 3 squares, as a patchwork or as the plates of a group.
    void makeGround(bool isPatchwork) {
        // The squares are made in either case, since the plates take their corners from them. For
        // a group, whole and the entries of squares are then overwritten, so later code finds the
        // plates under the same names and in the same order, row by row with four to a row.
        makeSheet(4, 3);
        if (isPatchwork) return;
        edit([&] {
            whole = make("plates");
            for (Dag_node*& square : squares) {
                square = sheet({cornerOf(square, 0), cornerOf(square, 1), 0}, {1, 0, 0}, {0, 1, 0});
                DAG_group_general(whole, square, true, true);
            }
        });
    }
    /// With a radius of 0.3, within a square.
    Dag_node* cutAt(double x, double y) {
        // A centre of (3.5, 0.5) gives a ring from 3.2 to 3.8 across and 0.2 to 0.8 up, clear of
        // the joints. It has to be projected before the trim, which needs a closed curve round the
        // pick.
        Dag_node* const ring = ringAt(x, y, 0.3);
        projectOnto(whole, ring);
        edit([&] {
            // A patchwork is picked by a point in space, a plate by u and v within it: (3.5, 0.5)
            // is plate 0 * 4 + 3, picked at (0.5, 0.5). A failed ASSERT leaves just this lambda,
            // and the test goes on.
            if (qxDMD::MultiSurface::find(whole))
                ASSERT_TRUE(MO_msf_trim_command_create(whole, TrimSide::Discard, {{x, y, 0}}));
            else
                ASSERT_TRUE(mo_trim_node_with_picks(squares[int(y) * 4 + int(x)], TrimSide::Discard,
                                                    {{{x - int(x), y - int(y)}}}));
        });
        return ring;
    }
    // The ring lies level at a height of 5, above the ground at 0, so what cuts the ground is its
    // projection.
    static Dag_node* ringAt(double x, double y, double radius) {
        const double centre[] = {x, y, 5}, up[] = {0, 0, 1};
        return add(zq_bs_cir_CrN(centre, radius, up));
    }
};

/// A hole goes over joints and corners, by random steps on the grid that the squares stand on, and back.
TEST_F(DrawnOnWholes, AHoleGoesWhereverItsCurveIs) {
    makeSheet(4, 3);
    // The hole takes about 0.2827 of the 12 units, wherever it lies.
    constexpr double kRadius = 0.3, kHole = M_PI * kRadius * kRadius;
    Dag_node* ring = ringAt(0.5, 0.5, kRadius);
    projectOnto(whole, ring);
    edit([&] { ASSERT_TRUE(MO_msf_trim_command_create(whole, TrimSide::Discard, {{0.5, 0.5, 0}})); });
    EXPECT_NEAR(area(), 12 - kHole, 1e-3);
    // A fixed seed gives the same walk on each run, so a step named in a failure can be found
    // again.
    std::mt19937 random(1);
    for (int i = 0; i < 40; ++i) {
        // Offsets reach 2.5 and 1.5, so the centre gets no farther than (3, 2). With its radius of
        // 0.3 the ring stays within the 4 by 3 sheet, and the hole never loses a part over the
        // rim.
        const double x = 0.5 * (random() % 6), y = 0.5 * (random() % 4);
        edit([&] { moveTo(ring, x, y); });
        EXPECT_NEAR(area(), 12 - kHole, 1e-3) << "step " << i << " to " << x << " " << y;
    }
    // One undo for each move. The hole must then be whole again in the first square, which the
    // total area alone wouldn't tell.
    for (int i = 0; i < 40; ++i) undo();
    EXPECT_NEAR(areas()[0], 1 - kHole, 1e-3);
}

/// Rings and lines on whole steps and halves cut a sheet. One after the other is dragged about and brought back.
TEST_F(DrawnOnWholes, WhatWasPickedIsThereAgain) {
    int from = 1, count = 12;  // VOREL_TRIM_SEEDS="100 50" tries others
    // Without the variable the defaults stand, and with a single number in it the count stays 12.
    if (const char* const more = std::getenv("VOREL_TRIM_SEEDS")) std::sscanf(more, "%d %d", &from, &count);
    for (int seed = from; seed < from + count; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        // Gives 0 to end - 1. The whole scene comes from this one generator, so a call added or
        // left out changes what a seed stands for.
        const auto below = [&](int end) { return static_cast<int>(random() % end); };
        makeSheet(4, 3);
        std::vector<Dag_node*> drawn;
        for (int i = 0; i < 3; ++i) {
            // Places run from 0.5 to 3.5 and from 0.5 to 2.5, on joints and in the middles of
            // squares, so curves often meet or touch there.
            const double x = 0.5 * (1 + below(7)), y = 0.5 * (1 + below(5));
            // Two draws in three are rings, of radius 0.3, 0.5 or 0.7. The lines reach from -9 to
            // 9 and still cross the whole sheet after a move of at most 2.
            if (below(3) > 0)
                drawn.push_back(ringAt(x, y, 0.3 + 0.2 * below(3)));
            else if (below(2))
                drawn.push_back(line({{x, -9, 5}, {x, 9, 5}}));
            else
                drawn.push_back(line({{-9, y, 5}, {9, y, 5}}));
            projectOnto(whole, drawn.back());
        }
        // The odd fractions keep the pick more than 0.1 from the places where lines can be, at
        // multiples of 0.5. At most it is (3.637, 2.619), which is still on the sheet.
        const qxLinear::Point pick(0.137 + 0.25 * below(15), 0.119 + 0.25 * below(11), 0);
        const TrimSide side = below(2) ? TrimSide::Keep : TrimSide::Discard;
        bool isTrimmed = false;
        // The curves drawn may not enclose anything that can be cut. Then there is nothing to
        // compare, and the moves are left out.
        edit([&] { isTrimmed = MO_msf_trim_command_create(whole, side, {pick}); });
        // One area for each square rather than the sum, so that a piece lost here can't be made up
        // for by one gained there.
        const std::vector<double> first = areas();
        for (int i = 0; isTrimmed && i < 6; ++i) {
            Dag_node* moved = drawn[below(3)];
            // One to three moves away before the way back, since what was picked may vanish or
            // merge on the way and has to be found again from more than one step ago.
            for (int away = below(3); away >= 0; --away)
                edit([&] { moveTo(moved, 0.5 * (below(9) - 4), 0.5 * (below(7) - 3)); });
            edit([&] { moveTo(moved, 0, 0); });
            EXPECT_THAT(areas(), testing::Pointwise(testing::DoubleNear(1e-3), first)) << "move " << i;
        }
        // The next seed needs an empty scene. SetUp comes last, so that the framework's own
        // TearDown after the test finds the fixture as it expects it.
        TearDown();
        squares.clear();
        SetUp();
    }
}

/// Who thickens a panel reads its windows as they were by then, wherever these go; those that are cut later aren't his.
TEST_F(DrawnOnWholes, ThickenedPanelsHaveTheirEarlierWindows) {
    // The shell is 12 less one hole throughout, about 11.717, though the ground has two holes once
    // the later one is cut.
    constexpr double kHole = M_PI * 0.09;
    for (const bool isPatchwork : {true, false}) {
        SCOPED_TRACE(isPatchwork);
        makeGround(isPatchwork);
        // The order matters: this window is cut before the shell is made and belongs to it, the
        // other one is cut after and doesn't.
        Dag_node* const window = cutAt(0.5, 0.5);
        auto made = std::make_unique<SurfaceOffsetTool>();
        for (Dag_node* square : squares) made->surfaces.emplace_back(DagNodeInstance(square));
        const SurfaceOffsetTool& shell = install(std::move(made));
        Dag_node* const later = cutAt(3.5, 0.5);
        // The results are asked for anew at each call, as a move may change which surfaces there
        // are.
        const auto areaOfShell = [&] {
            const std::vector<Dag_node*> offsets = shell.resultsOn(0);
            return std::accumulate(offsets.begin(), offsets.end(), 0.,
                                   [](double sum, Dag_node* its) { return sum + areaOf(its); });
        };
        // Counted from (0.5, 0.5), the offset (0.5, 0) puts the window on a joint at (1, 0.5), and
        // (0.5, 1.5) on the corner at (1, 2) where four squares meet.
        for (const auto& [x, y] : {std::pair(0., 0.), {0.5, 0.}, {1., 1.}, {0.5, 1.5}, {2., 2.}, {0., 0.}}) {
            edit([&] { moveTo(window, x, y); });
            EXPECT_NEAR(areaOfShell(), 12 - kHole, 1e-3) << x << ' ' << y;
        }
        edit([&] { moveTo(later, -1, 1); });
        EXPECT_NEAR(areaOfShell(), 12 - kHole, 1e-3);
        // Seven moves were made. Six undos take back that of the later window and five of this
        // one, which leaves its first move, to where it began.
        for (int i = 0; i < 6; ++i) undo();
        EXPECT_NEAR(areaOfShell(), 12 - kHole, 1e-3);
        TearDown();
        squares.clear();
        SetUp();
    }
}

// Upright walls of height 1 have an area equal to the length of the edge they stand on, 2 * pi *
// 0.3 or about 1.885. A piece missing or doubled at a joint shows at once.
TEST_F(DrawnOnWholes, WallsStandRoundWindowsWhereverTheseGo) {
    constexpr double kAround = 2 * M_PI * 0.3;
    for (const bool isPatchwork : {true, false}) {
        SCOPED_TRACE(isPatchwork);
        makeGround(isPatchwork);
        Dag_node* const window = cutAt(0.5, 0.5);
        auto made = std::make_unique<Draft>();
        // The trim region has the rim of the square as well as the window. An edge of the window
        // starts 0.3 from the centre, while the rim is at least 0.5 away, so 0.4 tells them apart.
        zq_for_ring_edges(DAG_get_first_trim_region(squares[0]), [&](zq_tedge* edge) {
            const MoContact its(DagNodeInstance(squares[0]), edge);
            const auto start = its.evaluateEnd(MoContact::Start);
            if (distance(start->point, {0.5, 0.5, 0}) < 0.4) made->curves.emplace_back(its);
        });
        made->angle.add(0, 0), made->height.add(0, 1);
        const Draft& draft = install(std::move(made));
        const auto areaOfWalls = [&] {
            return std::accumulate(draft.walls.begin(), draft.walls.end(), 0.,
                                   [](double sum, Dag_node* its) { return sum + areaOf(its); });
        };
        EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
        // Offsets again: (0.5, 0) lies across a joint, (0.55, 0.45) just beside a corner, and
        // (2.9, 1.9) reaches 3.7 and 2.7, still inside the sheet, so the ring is whole in all of
        // them.
        const std::pair<double, double> places[] = {{0.1, 0},   {0.5, 0}, {0.55, 0.45}, {0.5, 0.5},
                                                    {1.5, 0.5}, {2, 1.1}, {2.9, 1.9},   {0, 0}};
        for (const auto& [x, y] : places) {
            edit([&] { moveTo(window, x, y); });
            EXPECT_NEAR(areaOfWalls(), kAround, 1e-3) << x << ' ' << y;
        }
        for (size_t i = 0; i < std::size(places); ++i) undo();
        // Across joints the edge is in pieces. Back inside one square it must be the single one
        // that was picked, with no pieces left over.
        EXPECT_EQ(draft.curves.size(), 1u);
        EXPECT_NEAR(areaOfWalls(), kAround, 1e-3);
        TearDown();
        squares.clear();
        SetUp();
    }
}

// The cutter stands at x = 1.5 and crosses the middle column of a 3 by 2 sheet, one square in each
// row, hence two curves. Discarding the left side leaves 1.5 * 2 = 3.
TEST_F(DrawnOnWholes, APlaneCutsAllOfThem) {
    makeSheet(3, 2);
    auto made = std::make_unique<Intersect>();
    made->first = sheet({1.5, -1, -1}, {0, 4, 0}, {0, 0, 2});
    made->target = whole;
    const Intersect& cut = install(std::move(made));
    EXPECT_EQ(cut.onTarget.size(), 2u);
    edit([&] { ASSERT_TRUE(MO_msf_trim_command_create(whole, TrimSide::Discard, {{0.5, 0.5, 0}})); });
    EXPECT_NEAR(area(), 3, 1e-6);
    // The cutter goes to 1.5 + x and leaves 2 * (1.5 - x): 5 for x = -1, and 1 for x = 1. With 0.5
    // it stands exactly on the joint at 2.
    for (const double x : {0.25, -1., 0.5, 1., 0.}) {
        edit([&] { moveTo(cut.first, x, 0); });
        EXPECT_NEAR(area(), 1.5 > -x ? 2 * (1.5 - x) : 6, 1e-6) << x;
    }
}

/// Its single walls are drawn either way.
TEST_F(DrawnOnWholes, ABoxOfWallsCutsThem) {
    // A square of side 0.6 round the corner at (1, 1), so it takes 0.09 from each of four squares.
    const double corners[][2] = {{0.7, 0.7}, {1.3, 0.7}, {1.3, 1.3}, {0.7, 1.3}};
    // Bit i turns wall i round: 1 turns the first, 6 the second and third, 13 all but the second.
    for (const unsigned turned : {0u, 1u, 6u, 13u}) {
        SCOPED_TRACE(turned);
        makeSheet(3, 2);
        Dag_node* const box = DAG_new_node("box");
        DAG_insert_below(VO_getWorld(), box);
        for (int i = 0; i < 4; ++i) {
            const bool isTurned = turned >> i & 1;
            // A wall leads from corner i to corner i + 1, and a turned one the other way. The
            // remainder closes the box: the last wall goes from corner 3 to corner 0.
            const double *from = corners[(i + isTurned) % 4], *to = corners[(i + !isTurned) % 4];
            DAG_group_general(box,
                              sheet({from[0], from[1], -1}, {to[0] - from[0], to[1] - from[1], 0}, {0, 0, 2}),
                              true, true);
        }
        auto made = std::make_unique<Intersect>();
        made->first = box, made->target = whole;
        install(std::move(made));
        edit([&] { ASSERT_TRUE(MO_msf_trim_command_create(whole, TrimSide::Discard, {{1.1, 1.1, 0}})); });
        // Where the box hangs over the rim, less is cut. At (-0.9, 0) it spans -0.2 to 0.4, so 0.4
        // * 0.6 = 0.24 is lost; at (1.9, 0.9) it begins at (2.6, 1.6), which leaves 0.4 * 0.4 =
        // 0.16.
        for (const auto& [x, y, hole] : {std::array{0., 0., 0.36},
                                         {-0.5, -0.5, 0.36},
                                         {0.5, 0., 0.36},
                                         {-0.9, 0., 0.24},
                                         {1.9, 0.9, 0.16},
                                         {0., 0., 0.36}}) {
            edit([&] { moveTo(box, x, y); });
            EXPECT_NEAR(area(), 6 - hole, 1e-6) << x << " " << y;
        }
        TearDown();
        squares.clear();
        SetUp();
    }
}

/// Each loses what it has in the other one, and both touch where the lines between them cross.
TEST_F(DrawnOnWholes, PipesOfOneRadiusLoseWhatLiesInEachOther) {
    constexpr double kRadius = 10, kLength = 200;
    struct Pipe {
        std::array<double, 3> axis;
        Dag_node* group;
        std::vector<Dag_node*> parts;
    };
    // Both pipes have their middle at the origin, as each begins 100 before it and is 200 long.
    // The seam is an angle from the level: at 0 the first part begins at the side, at pi / 2 on
    // top, where the pipes touch.
    const auto pipe = [&](double angle, int count, double seam) {
        const double c = std::cos(angle), s = std::sin(angle), centre[] = {-100 * c, -100 * s, 0};
        Pipe made{{c, s, 0}, DAG_new_node("pipe"), {}};
        DAG_insert_below(VO_getWorld(), made.group);
        const double x[] = {-s * std::cos(seam), c * std::cos(seam), std::sin(seam)};
        for (int i = 0; i < count; ++i) {
            // The arc keeps its owner here and is freed with each step; the extrusion just gets a
            // look at it.
            const ZqOwned<zq_spline> arc(zq_bs_carc_ang(centre, made.axis.data(), kRadius, x,
                                                        2 * M_PI * i / count, 2 * M_PI * (i + 1) / count));
            made.parts.push_back(
                DAG_new_surface_node(zq_srf_extr_bs(arc.get(), made.axis.data(), kLength, 0, 1), "part"));
            DAG_insert_below(made.group, made.parts.back());
        }
        return made;
    };
    // Picks all that lies in the other pipe by trying a grid of 40 by 120 places on each part. The
    // regions to discard may be several on one part, and each needs a pick of its own.
    const auto cut = [](const Pipe& pipe, const Pipe& other) {
        for (Dag_node* part : pipe.parts) {
            const zq_surface* const its = DAG_get_zq_surface(part);
            std::vector<std::pair<double, double>> inside;
            for (int i = 0; i < 40; ++i)
                for (int j = 0; j < 120; ++j) {
                    // Taking the middles of the steps keeps the samples off the edges and the
                    // seam.
                    const double u = std::lerp(its->u.start(), its->u.end(), (i + 0.5) / 40),
                                 v = std::lerp(its->v.start(), its->v.end(), (j + 0.5) / 120);
                    double at[4];
                    zq_eval_srf_0(u, v, its, at);
                    // Both axes are level unit vectors through the origin, so this product is the
                    // distance sideways from the other axis, and together with the height it gives
                    // the distance from it. The 0.99 leaves out places too near to the cut to say
                    // on which side they are.
                    const double aside = at[0] * other.axis[1] - at[1] * other.axis[0];
                    if (std::hypot(aside, at[2]) < 0.99 * kRadius) inside.emplace_back(u, v);
                }
            edit([&] { EXPECT_TRUE(mo_trim_node_with_picks(part, TrimSide::Discard, inside)); });
        }
    };
    const struct {
        const char* name;
        double angle;
        int first, second;  ///< how many parts they have
        double seams[2];
    } cases[] = {{"two wholes, closed where they touch", M_PI / 2, 1, 1, {M_PI / 2, M_PI / 2}},
                 {"halves that end beside it", M_PI / 3, 2, 2, {0, 0}},
                 {"halves that end there, and a whole", M_PI / 3, 2, 1, {M_PI / 2, M_PI / 2}},
                 {"a whole, and halves that end there", M_PI / 2, 1, 2, {0, M_PI / 2}}};
    for (const auto& [name, angle, first, second, seams] : cases) {
        SCOPED_TRACE(name);
        const Pipe a = pipe(0, first, seams[0]), b = pipe(angle, second, seams[1]);
        auto made = std::make_unique<Intersect>();
        made->first = a.group, made->target = b.group;
        made->isOnBoth = true, made->tolerance = 1e-3;
        install(std::move(made));
        cut(a, b), cut(b, a);
        // Two pipes of radius r that cross at an angle take 8 * r * r / sin(angle) from each
        // other. At a right angle that is 800 of 12566, so 11766 is left.
        const double left = 2 * M_PI * kRadius * kLength - 8 * kRadius * kRadius / std::sin(angle);
        // Sliding a pipe along its own axis doesn't change where the two meet, so the area stays.
        // At 1000 they are apart and nothing is measured; what counts is that the cut is there
        // again afterwards.
        for (const double along : {0., 25., -40., 1000., 0.}) {
            edit([&] { moveTo(b.group, along * b.axis[0], along * b.axis[1]); });
            if (along > kLength) continue;
            EXPECT_NEAR(areaOf(a.parts), left, 0.1) << along;
            EXPECT_NEAR(areaOf(b.parts), left, 0.1) << along;
        }
    }
}

/// A construction plane without end, which takes the place of a sheet and gives it back.
TEST_F(DrawnOnWholes, AConstructionPlaneCutsThem) {
    makeSheet(3, 2);
    // The plane goes into the command's own field instead of the first input, and cuts at x = 1.5
    // like a sheet would.
    DISP_Plane* plane = static_cast<DISP_Plane*>(DISP_add_to_list(DISP_plane_create_point_axes(
        DISP_add_to_list(DISP_create_point({1.5, 0, 0})), {0, 1, 0}, {1, 0, 0})));
    Dag_node* standing = sheet({1.25, -1, -1}, {0, 4, 0}, {0, 0, 2});
    auto made = std::make_unique<Intersect>();
    made->plane = plane;
    made->target = whole;
    Intersect& cut = install(std::move(made));
    EXPECT_EQ(cut.onTarget.size(), 2u);
    edit([&] { ASSERT_TRUE(MO_msf_trim_command_create(whole, TrimSide::Discard, {{0.5, 0.5, 0}})); });
    EXPECT_NEAR(area(), 3, 1e-6);
    // This move isn't wrapped in an edit. From 2.25 to the end at 3, two units deep, 1.5 is left.
    ASSERT_TRUE(DISP_plane_set_origin(plane, {2.25, 0, 0}));
    MSG_send_update();
    EXPECT_NEAR(area(), 1.5, 1e-6);
    // Replacing the input, announcing it and updating belong in one edit, so that one undo takes
    // back all of it. The sheet stands at 1.25, hence 2 * 1.75 = 3.5.
    edit([&] {
        EXPECT_TRUE(MO_cmd_replace(cut.command(), plane, standing));
        announceChange(&cut);
        MSG_send_update();
    });
    EXPECT_NEAR(area(), 3.5, 1e-6);
    edit([&] {
        EXPECT_TRUE(MO_cmd_replace(cut.command(), standing, plane));
        announceChange(&cut);
        MSG_send_update();
    });
    EXPECT_NEAR(area(), 1.5, 1e-6);
    // Takes back both replacements but not the earlier move of the plane, so the cut is still at
    // 2.25.
    undo(), undo();
    EXPECT_NEAR(area(), 1.5, 1e-6);
}

// The trim is picked with three rings, and a count that grows afterwards must bring holes that
// nobody picked, while a smaller one must take some away.
TEST_F(DrawnOnWholes, CopiesHaveTheirHoles) {
    constexpr double kHole = M_PI * 0.09;
    Dag_node* ground = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    Dag_node* ring = ringAt(1, 1, 0.3);
    auto rings = std::make_unique<GridArray>();
    rings->sources = {ring};
    rings->count[0] = 3;
    rings->spacing[0] = 1;
    GridArray& array = install(std::move(rings));
    auto made = std::make_unique<Project>();
    made->curves = {on(ring)};
    // The array has to be installed before this, as its group holds the copies. The first ring is
    // given as a curve, so one and two copies make three results.
    made->groups = {array.group.value};
    made->surface = ground;
    made->tolerance = 1e-4;
    const Project& drawn = install(std::move(made));
    ASSERT_EQ(drawn.results.size(), 3u);
    std::vector<std::pair<double, double>> picks;
    // The start of a ring and the point half way along its parameter lie opposite each other, so
    // the middle between them is inside the hole.
    for (const MO_Curve_on_Surface* curve : drawn.results) {
        double uv[4];
        zq_eval_bs_0(curve->spline->start(), curve->spline, uv);
        double other[4];
        zq_eval_bs_0((curve->spline->start() + curve->spline->end()) / 2, curve->spline, other);
        picks.emplace_back((uv[0] + other[0]) / 2, (uv[1] + other[1]) / 2);
    }
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(ground, TrimSide::Discard, picks)); });
    EXPECT_NEAR(areaOf(ground), 100 - 3 * kHole, 1e-3);
    // Up to six rings a unit apart reach 6.3, within the 10 of the ground, so each takes a whole
    // hole.
    for (const int count : {5, 2, 6, 3}) {
        const int32_t counts[] = {count, 1};
        edit([&] {
            change<GridArray, GridPlaces>(&array, &GridPlaces::count, counts);
            MSG_send_update();
        });
        EXPECT_NEAR(areaOf(ground), 100 - count * kHole, 1e-3) << count;
    }
}

// The ring lies across the joint at x = 1, so its projection comes in several pieces. As curves in
// space these are gathered under a group, which has to go again with them.
TEST_F(DrawnOnWholes, SeveralInSpaceHaveAGroup) {
    makeSheet(2, 1);
    Project& drawn = projectOnto(whole, ringAt(1, 0.5, 0.3));
    const size_t count = drawn.results.size();  // the ring begins in a square, and ends there
    change(&drawn, &Project::isInSpace, true);
    MSG_send_update();
    // This stops the test before the second curve is looked up, if there are fewer than expected.
    ASSERT_EQ(drawn.curvesInSpace.size(), count);
    ASSERT_TRUE(drawn.group.value);
    EXPECT_EQ(DAG_get_parent(drawn.curvesInSpace[1]), drawn.group.value);
    change(&drawn, &Project::isInSpace, false);
    MSG_send_update();
    EXPECT_EQ(drawn.results.size(), count);
    EXPECT_FALSE(drawn.group.value);
}

/// A curve above a tube meets its near side, and its far one only when it may come that far.
TEST_F(DrawnOnWholes, NoFartherThanTheyMay) {
    // The tube has a radius of 2 and the ring hangs at 5, so the near side is about 3 away and the
    // far one about 7. A reach of 4 lies between, and must leave half the curves; an empty one
    // sets no limit.
    const double foot[] = {-5, 0, 0}, top[] = {5, 0, 0};
    Dag_node* tube = DAG_new_surface_node(zq_srf_cyl(foot, top, 2), "tube");
    DAG_insert_below(VO_getWorld(), tube);
    Project& drawn = projectOnto(tube, ringAt(0, 0, 0.5));
    const size_t both = drawn.results.size();
    drawn.reach = {4, 0};
    announceChange(&drawn);
    MSG_send_update();
    EXPECT_EQ(2 * drawn.results.size(), both);
    drawn.reach = {};
    announceChange(&drawn);
    MSG_send_update();
    EXPECT_EQ(drawn.results.size(), both);
}

}  // namespace
