// Commands on cages: vertices follow curves and surfaces, whatever else happens to the body.
#include "../bodies/bodies.h"
#include "../messages.h"
#include "application/change.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "commands/history.h"
#include "commands/subdiv/align.h"
#include "commands/subdiv/crease.h"
#include "commands/subdiv/reform.h"
#include "commands/subdiv/retopology.h"
#include "commands/subdiv/symmetry.h"
#include "construction/blends/blend_curves.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/copies/copies.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"

namespace {

using qxLinear::AffineMatrix, qxLinear::Point;

// Checks commands that keep cages aligned, symmetric, creased or drawn onto references while the
// bodies are edited, split, copied, deleted and undone. A test makes a body, hands a filled
// command to install(), which registers and runs it, then changes an input or the cage and
// compares vertices in world space. Each helper that wraps its work in edit() makes a step of its
// own, and tests count on that when they call undo() several times. The fixture's `body` is shared
// by all helpers, so a test that makes another body has to assign it there first.
class CageCommands : public Bodies {
 protected:
    // The sheet has five vertices in a row, so vertex v starts at (v % 5, v / 5, 0): 6 at (1, 1),
    // 12 in the middle at (2, 2). Face f has its first corner at (f % 4, f / 4). The numbers in
    // the tests rest on this.
    void SetUp() override {
        Bodies::SetUp();
        body = make(cages::sheet(4, 4, [](int, int) { return 0.0; }));
    }
    // For commands whose first run has to succeed, as a status other than 0 fails the test. Adding
    // and running are one step, so a single undo takes away the command with what it did.
    template <class Kind>
    static Kind& install(std::unique_ptr<Kind> made) {
        // Taken before the move, since `made` is empty afterwards. The reference lasts as long as
        // the record keeps the command.
        Kind& command = *made;
        edit([&] {
            MO_Command* record = MO_cmd_add(Kind::kNumber, std::move(made));
            EXPECT_TRUE(MO_cmd_install(record));
            EXPECT_EQ(MO_cmd_execute(record), 0);
            MSG_send_update();
        });
        return command;
    }
    Dag_node* line(const Point& from, const Point& to) {
        Dag_node* node = nullptr;
        edit([&] {
            node = DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()));
            DAG_insert_beside(VO_getWorld(), node);
        });
        return node;
    }
    /// It rises by 1 for each 1 along y.
    static Dag_node* slope() {
        Dag_node* node = nullptr;
        edit([&] {
            // Four corners, each as x, y, z. At y = -1 the height is -2 and at y = 9 it is 8, so
            // the plane is z = y - 1. Expected places further down are worked out from that.
            const double corners[] = {-1, -1, -2, 9, -1, -2, -1, 9, 8, 9, 9, 8}, knots[] = {0, 1};
            node = DAG_new_surface_node(
                zq_srf_from_array(3, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, corners, knots, knots));
            DAG_insert_beside(VO_getWorld(), node);
        });
        return node;
    }
    // `set` is called before the command is installed, so the first run already has its mode,
    // spacing and range. A change made afterwards would be a second run and another step.
    AlignCageToCurve& alignTo(
        Dag_node* curve, std::vector<int32_t> vertices,
        const std::function<void(AlignCageToCurve&)>& set = [](auto&) {}) {
        auto align = std::make_unique<AlignCageToCurve>();
        align->parts.value = {body->dagNode(), std::move(vertices), {}, {}};
        align->curve.emplace_back(MoContact(DagNodeInstance(curve)));
        set(*align);
        return install(std::move(align));
    }
    static int commandCount() {
        int count = 0;
        for ([[maybe_unused]] const MO_Command* each : MO_commands()) ++count;
        return count;
    }
    // The translation replaces the former one instead of adding to it: a curve drawn at height 1
    // lies at 3 after move(curve, 0, 0, 2), however often that is called.
    static void move(Dag_node* node, double x, double y, double z) {
        edit([&] { put(node, x, y, z), MSG_send_update(); });
    }
    // Opens no step of its own, so that it can be part of a larger edit. The caller has to send
    // the update.
    static void put(Dag_node* node, double x, double y, double z) {
        DagTransform transform;
        transform.translation[0] = x, transform.translation[1] = y, transform.translation[2] = z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }
    // Cage vertices are stored in the body's own space, while curves and surfaces are placed in
    // the world. Comparisons have to be made after the node's transform.
    Point at(int32_t v) const {
        return body->getControlCage().vertex(v) * MO_true_global_affine(body->dagNode(), true);
    }
    static void expectNear(const Point& a, const Point& b) {
        EXPECT_LT((a - b).length(), 1e-9) << a[0] << ' ' << a[1] << ' ' << a[2];
    }
    Subdiv* body = nullptr;
};

TEST_F(CageCommands, VerticesFollowACurve) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {6, 7});
    expectNear(at(6), {1., 0., 1.});
    expectNear(at(7), {2., 0., 1.});
    check(body);
    move(curve, 0, 0, 2);
    expectNear(at(6), {1., 0., 3.});
    check(body);
    // The body moves, and what is aligned stays on the curve.
    move(body->dagNode(), 0.5, 0, 0);
    // The start of vertex 6 went from x = 1 to 1.5 with the body, and the nearest point of the
    // line is looked for from there. Height and y still come from the line.
    expectNear(at(6), {1.5, 0., 3.});
    // Edits of the cage are new places to start from, for the vertices that they move.
    editCage(body, [](auto& cage) { cage.editVertex(7)[0] = 3; });
    // Vertex 6 wasn't edited and keeps its place. Vertex 7 got x = 3 in the body's space, which is
    // 3.5 in the world, and is put back to y = 0 and height 3.
    expectNear(at(6), {1.5, 0., 3.});
    expectNear(at(7), {3.5, 0., 3.});
    check(body);
    // The three steps are the edit of the cage, the move of the body and that of the curve. What
    // is left is the state just after the alignment.
    for (int i = 0; i < 3; ++i) undo();
    expectNear(at(6), {1., 0., 1.});
    expectNear(at(7), {2., 0., 1.});
    check(body);
    for (int i = 0; i < 3; ++i) redo();
    expectNear(at(7), {3.5, 0., 3.});
    check(body);
}

TEST_F(CageCommands, VerticesSpreadAlongACurve) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    // Half of a line of length 10 is 5, so three vertices lie at 0, 2.5 and 5. The vertices are
    // listed as 8, 7, 6, but 6 gets the start of the line because the row itself runs that way.
    AlignCageToCurve& align = alignTo(curve, {8, 7, 6}, [](AlignCageToCurve& a) {
        a.mode = AlignCageToCurve::Mode::Spread;
        a.spacing = AlignCageToCurve::Spacing::Length;
        a.to = 0.5;
    });
    // They were picked against the curve's direction.
    expectNear(at(6), {0., 0., 1.});
    expectNear(at(7), {2.5, 0., 1.});
    expectNear(at(8), {5., 0., 1.});
    edit([&] {
        change(&align, &AlignCageToCurve::to, 1.);
        MSG_send_update();
    });
    expectNear(at(8), {10., 0., 1.});
    undo();
    expectNear(at(8), {5., 0., 1.});
    // Without the command they are where they were.
    MO_cmd_undo(align.command());
    // The command keeps the places where the vertices started, and taking it back puts them there:
    // 6 at (1, 1, 0) and 8 at (3, 1, 0).
    expectNear(at(6), {1., 1., 0.});
    expectNear(at(8), {3., 1., 0.});
}

TEST_F(CageCommands, RingsSpreadAllAroundClosedCurves) {
    // The circle starts opposite to where the ring does.
    Dag_node* curve = nullptr;
    edit([&] {
        const double centre[] = {1.5, 1.5, 4}, normal[] = {0, 0, 1}, start[] = {2.5, 2.5, 4};
        curve = DAG_new_spline_node(zq_bs_carc_ang(centre, normal, std::sqrt(2), start, 0, 2 * M_PI));
        DAG_insert_beside(VO_getWorld(), curve);
    });
    // The ring goes round clockwise from (1, 1), while the circle starts at (2.5, 2.5) and goes
    // the other way. A quarter of the circle lies between neighbours, and each vertex has to get
    // the point diagonally outside it, without the ring being twisted or turned.
    const std::vector<int32_t> ring{6, 11, 12, 7};
    alignTo(curve, ring, [](AlignCageToCurve& a) {
        a.mode = AlignCageToCurve::Mode::Spread, a.spacing = AlignCageToCurve::Spacing::Length;
    });
    const double x[] = {0.5, 0.5, 2.5, 2.5}, y[] = {0.5, 2.5, 2.5, 0.5};
    // Far away all four vertices see the circle from one side. The order round the ring has to
    // decide where they go, not which point is nearest to each.
    for (const double away : {0., 70.}) {
        move(curve, away, 0, 0);
        for (size_t i = 0; i < ring.size(); ++i)
            EXPECT_LT((at(ring[i]) - Point(x[i] + away, y[i], 4)).length(), 1e-6) << i;
    }
}

/// As by a box, which gathers them by their numbers
TEST_F(CageCommands, RowsAndRingsSpreadInTheirOwnOrder) {
    Dag_node *const straight = line({0., 0., 1.}, {9., 0., 1.}), *ring = nullptr;
    edit([&] {
        // It begins between two vertices.
        const double centre[] = {1.5, 1.5, 4}, normal[] = {0, 0, 1}, start[] = {2.5, 1.5, 4};
        ring = DAG_new_spline_node(zq_bs_carc_ang(centre, normal, 1, start, 0, 2 * M_PI));
        DAG_insert_beside(VO_getWorld(), ring);
    });
    const auto spread = [](AlignCageToCurve& a) {
        a.mode = AlignCageToCurve::Mode::Spread, a.spacing = AlignCageToCurve::Spacing::Length;
    };
    // Both lists are in ascending order, which next_permutation needs to go through all 24 orders
    // before it returns false.
    std::vector<int32_t> row{0, 1, 2, 3}, around{6, 7, 11, 12};
    do {
        const AlignCageToCurve& align = alignTo(straight, row, spread);
        // Four vertices on a length of 9 are 3 apart, so vertex v lies at x = 3v in whatever order
        // it was picked.
        for (const int32_t v : row) EXPECT_LT((at(v) - Point(3. * v, 0, 1)).length(), 1e-6);
        // Taken back in each round, so that the next order starts from the flat sheet and not from
        // vertices that are already spread.
        edit([&] { MO_cmd_undo(align.command()); });
    } while (std::ranges::next_permutation(row).found);
    std::map<int32_t, Point> places;
    do {
        const AlignCageToCurve& align = alignTo(ring, around, spread);
        // The first round stores the place of each vertex, as try_emplace leaves an entry alone
        // once it's there. Later rounds are compared with that.
        for (const int32_t v : around)
            EXPECT_LT(distance(at(v), places.try_emplace(v, at(v)).first->second), 1e-6);
        // Vertices 6 and 12 are opposite in the ring, so they are a diameter of 2 apart on a
        // circle of radius 1. As neighbours they would be only about 1.41 apart.
        EXPECT_NEAR(distance(at(6), at(12)), 2, 1e-6);
        edit([&] { MO_cmd_undo(align.command()); });
    } while (std::ranges::next_permutation(around).found);
}

/// Each corner of the body is equally near to two sides of the square around it.
TEST_F(CageCommands, SymmetricBodiesFollowSymmetricCurvesAlike) {
    Dag_node* curve = nullptr;
    edit([&] {
        zq_spline* const square = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1);
        const double corners[][3] = {{-1, -1, 0}, {5, -1, 0}, {5, 5, 0}, {-1, 5, 0}, {-1, -1, 0}};
        for (int i = 0; i < 5; ++i) std::copy_n(corners[i], 3, square->cv(i));
        DAG_insert_beside(VO_getWorld(), curve = DAG_new_spline_node(square));
    });
    alignTo(curve, {0, 4, 20, 24});
    // Vertex 0 is 1 away from the side y = -1 and from the side x = -1. All four corners have to
    // choose alike, here along y, or the result would lose the symmetry that both the sheet and
    // the square have.
    expectNear(at(0), {0., -1., 0.}), expectNear(at(4), {4., -1., 0.});
    expectNear(at(20), {0., 5., 0.}), expectNear(at(24), {4., 5., 0.});
}

/// Both ends of an arch are equally near to what lies below its middle.
TEST_F(CageCommands, TheWayOfACurveDoesntMatter) {
    for (const double up : {1., -1.}) {
        Dag_node* arch = nullptr;
        edit([&] {
            // Both rounds give the same upper half circle from (5, 2) over (2, 5) to (-1, 2). With
            // `up` = -1 start and axis are both turned over, so only the direction in which it
            // runs differs.
            const double centre[] = {2, 2, 0}, axis[] = {0, 0, up}, start[] = {2 + 3 * up, 2, 0};
            arch = DAG_new_spline_node(zq_bs_carc_ang(centre, axis, 3, start, 0, M_PI));
            DAG_insert_beside(VO_getWorld(), arch);
        });
        const AlignCageToCurve& align = alignTo(arch, {6, 7, 8, 13, 18, 17, 16, 11});
        // Vertex 7 lies at (2, 1), and both ends are the square root of 10 away. The choice of (5,
        // 2) must not depend on which end is the curve's start.
        EXPECT_LT(distance(at(7), {5., 2., 0.}), 1e-6) << up;
        EXPECT_LT(distance(at(17), {2., 5., 0.}), 1e-6) << up;
        edit([&] { MO_cmd_undo(align.command()); });
    }
}

TEST_F(CageCommands, TheLimitSurfaceReachesTheCurve) {
    Dag_node* curve = line({0., 2., 1.}, {10., 2., 1.});
    alignTo(curve, {11, 12, 13}, [](AlignCageToCurve& a) { a.movesLimit = true; });
    const zq_surface& patch = *DAG_get_zq_surface(body->getFace(9)->node);  // from vertex 11 on
    EXPECT_NEAR(patch.cvs[2], 1, 1e-10);
    // A limit point is a mean of its vertex and the neighbours. The rows beside this one stay at
    // height 0, so the vertex has to go above 1 for the surface to reach 1.
    EXPECT_GT(at(12)[2], 1.05);
    check(body);
}

TEST_F(CageCommands, TheLimitOfHalvesReachesTheCurve) {
    // In the plane of symmetry, and off it. The body stands turned to that.
    for (const double degrees : {0., 30.})
        for (const double away : {0., 0.5}) {
            SCOPED_TRACE(testing::Message() << degrees << ' ' << away);
            AffineMatrix place;
            place.rotateZ(degrees * M_PI / 180);
            Subdiv::Cage half = cages::sheet(4, 4, [](int, int y) { return 0.3 * y; });
            // The cage is turned back by as much as the node turns it forward. In the world the
            // sheet lies the same way for both angles, and the same places can be expected.
            half.eachVertex([&](int32_t v) { half.editVertex(v) = half.vertex(v) * *place.inverse(); });
            body = make(half);
            edit([&] {
                MO_set_transform_from_affine(place, body->dagNode());
                body->setSymmetry({.isOn = true, .distance = 1e-6});
                MSG_send_dag_modified(body->dagNode());
                MSG_send_update();
            });
            const auto& made = alignTo(line({-5., away, 1.}, {10., away, 1.}), {1, 2, 3},
                                       [](AlignCageToCurve& a) { a.movesLimit = true; });
            EXPECT_EQ(made.command()->status, 0);
            for (const int32_t v : {1, 2, 3}) {
                // In the first row face v begins at vertex v, so the first control point of its
                // patch is the limit point of that vertex. It's in the body's space and has to be
                // placed in the world.
                const Point shown = Point(DAG_get_zq_surface(body->getFace(v)->node)->cvs.data()) * place;
                EXPECT_NEAR(shown[1], away, 1e-8) << v;
                EXPECT_NEAR(shown[2], 1, 1e-8) << v;
            }
        }
}

/// Their images are exact, but for a rounding: nobody has moved them.
TEST_F(CageCommands, SymmetricRingsComeBackWithTheirCurve) {
    auto mirror = std::make_unique<MirrorCage>();
    mirror->parts.value.body = body->dagNode();
    mirror->layers = {{{2., 2., 0.}, {1., 0., 0.}}};
    install(std::move(mirror));
    Dag_node* curve = nullptr;
    edit([&] {
        const double centre[] = {2, 2, 1}, normal[] = {0, 0, 1}, start[] = {3.3, 2, 1};
        curve = DAG_new_spline_node(zq_bs_carc_ang(centre, normal, 1.3, start, 0, 2 * M_PI));
        DAG_insert_beside(VO_getWorld(), curve);
    });
    const std::vector<int32_t> ring{6, 7, 8, 13, 18, 17, 16, 11};
    alignTo(curve, ring, [](AlignCageToCurve& a) { a.movesLimit = true; });
    std::vector<Point> before;
    for (const int32_t v : ring) before.push_back(at(v));
    // Places are absolute, so the last move brings the circle back to where it was drawn. Each run
    // has to begin at the remembered starts; beginning at the last result would let small
    // differences add up.
    for (const double y : {-0.3, 0.2, 0.}) move(curve, 0, y, 0);
    for (size_t i = 0; i < ring.size(); ++i) EXPECT_LT(distance(at(ring[i]), before[i]), 1e-6) << i;
}

TEST_F(CageCommands, VerticesFollowASurface) {
    Dag_node* ground = slope();
    auto align = std::make_unique<AlignCageToSurface>();
    align->parts.value = {body->dagNode(), {0, 12}, {}, {}};
    align->surface.value = DagNodeInstance(ground);
    align->direction = AlignCageToSurface::Direction::Z;
    AlignCageToSurface& command = install(std::move(align));
    // The surface rises by 1 for each 1 along y. One lay in front of it, the other one behind.
    expectNear(at(0), {0., 0., -1.});
    expectNear(at(12), {2., 2., 1.});
    edit([&] {
        change(&command, &AlignCageToSurface::direction, AlignCageToSurface::Direction::Closest);
        MSG_send_update();
    });
    // From (0, 0, 0) the way to the plane z = y - 1 is along its normal, by 0.5 in y and -0.5 in
    // z. This is measured from the vertex's start, not from where the Z direction had put it.
    expectNear(at(0), {0., 0.5, -0.5});
    EXPECT_EQ(command.command()->status, 0);
    // What misses the surface stays where it started.
    edit([&] {
        change(&command, &AlignCageToSurface::direction, AlignCageToSurface::Direction::X);
        MSG_send_update();
    });
    expectNear(at(0), {0., 0., 0.});
    // The slope doesn't change along x, so a line in that direction runs parallel to it and never
    // meets it. The status tells that, while the command stays and the vertices are put back.
    EXPECT_EQ(command.command()->status, AlignCageToSurface::kMisses);
    check(body);
}

TEST_F(CageCommands, CommandsGoWithTheirVertices) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {3, 4, 9});
    // The body comes apart, and the vertices lie in what comes off.
    edit([&] {
        // Faces 1, 5, 9 and 13 are the column between x = 1 and x = 2. One column of four faces is
        // left on its left and two with eight faces on its right, where the vertices 3, 4 and 9
        // are.
        const SubdivParts parts[] = {{body->dagNode(), {}, {}, {1, 5, 9, 13}}};
        Subdiv* made = deleteSubdivParts(parts).newBodies.at(0);
        EXPECT_EQ(made->getControlCage().faceCount(), 8);
        MSG_send_update();
    });
    Subdiv* other = Subdiv::get(body->dagNode()->next);
    move(curve, 0, 0, 1);
    // The line was at height 1 and is at 2 after the move. The limit 1.5 tells vertices that
    // followed this move from those that stayed where the first run had put them.
    const auto raised = [](const Subdiv* of) {
        int count = 0;
        of->getControlCage().eachVertex([&](int32_t v) { count += of->getControlCage().vertex(v)[2] > 1.5; });
        return count;
    };
    // The command has to find its vertices in the new body, where they may have other numbers, and
    // leave alone what has the old numbers in the first body.
    EXPECT_EQ(raised(other), 3);
    EXPECT_EQ(raised(body), 0);
    check(other);
    // The two steps are the move of the curve and the split. The same move then has to work on the
    // body that is whole again.
    undo();
    undo();
    check(body);
    move(curve, 0, 0, 1);
    EXPECT_EQ(raised(body), 3);
    // A body takes its commands along, and an undo brings both back.
    edit([&] { DAG_delete_node(body->dagNode()); });
    EXPECT_EQ(commandCount(), 0);
    undo();
    EXPECT_EQ(commandCount(), 1);
    move(curve, 0, 0, 2);
    check(body);
}

TEST_F(CageCommands, ADeletedVertexLeavesItsCommandAlone) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {7, 24});
    const auto raised = [&] {
        int count = 0;
        body->getControlCage().eachVertex([&](int32_t v) { count += at(v)[2] > 0; });
        return count;
    };
    // Numbers are given anew when a vertex is deleted, so the command can't go on using the 7 it
    // was given. Of its two vertices, the one that was 24 is left.
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {7}, {}, {}}};
        deleteSubdivParts(parts);
        MSG_send_update();
    });
    EXPECT_EQ(raised(), 1);  // and not the one that has its number now
    undo();
    move(curve, 0, 0, 1);
    // The line drawn at 1 now lies at 2. After the undo both vertices belong to the command again,
    // under their old numbers.
    EXPECT_DOUBLE_EQ(at(7)[2], 2);
    EXPECT_DOUBLE_EQ(at(24)[2], 2);
}

TEST_F(CageCommands, TwoAtOneVertexComeToAnEnd) {
    alignTo(line({0., 0., 1.}, {10., 0., 1.}), {6});
    Dag_node* second = line({0., 0., 3.}, {0., 10., 3.});
    alignTo(second, {6, 7});
    // The first command had put the vertex at (1, 0, 1), and the second one starts from there. Had
    // it started from the flat sheet's (1, 1, 0), y would be 1.
    expectNear(at(6), {0., 0., 3.});
    // Both commands write to vertex 6. A move of one curve must not make them start each other
    // over and over, and vertex 7, which belongs to the second alone, has to follow as usual.
    move(second, 0, 0, 1);
    EXPECT_NEAR(at(7)[2], 4, 1e-9);
    check(body);
}

/// A sheet with a ridge along the vertices 36 to 44, creased from the `from`-th of them to the `to`-th.
Subdiv::Cage ridge(int32_t from, int32_t to) {
    // A row has nine vertices here, so vertex v lies at (v % 9, v / 9) and the ridge is the row y
    // = 4 with height 0. The sheet falls by 0.4 for each row away from it. Faces are eight to a
    // row.
    Subdiv::Cage cage = cages::sheet(8, 8, [](int32_t, int32_t y) { return -0.4 * std::abs(y - 4); });
    for (int32_t v = 36 + from; v < 36 + to; ++v) cages::crease(cage, v, v + 1, qxDGD::kSharp);
    return cage;
}

class Creases : public CageCommands {
 protected:
    // Picks one edge, from vertex `picked` to `picked + step`, and the command shapes the crease
    // that runs through it. In the sheets a step of 1 goes along x and one of 9 along y. Both
    // vertices have to be joined by an edge.
    ModifyCrease& modify(int32_t picked, double second, int32_t taper = 3, int32_t step = 1) {
        auto made = std::make_unique<ModifyCrease>();
        const auto& cage = body->getControlCage();
        made->parts.value = {body->dagNode(), {}, {cage.find(picked, picked + step)}, {}};
        made->second = second;
        made->taper = taper;
        return install(std::move(made));
    }
    /// A row of eight, as whoever cuts another one in there does.
    void makeFacesAnew(int32_t first) {
        editCage(body, [=](Subdiv::Cage& cage) {
            for (int32_t f = first; f < first + 8; ++f) {
                // Corners and sharpness have to be read before the face goes. The new face gets
                // half-edges of its own, so whatever remembers an edge by number has to find it
                // again. `first` has to be the first face of a row.
                const std::vector<int32_t> corners = cage.corners(f);
                // As plain numbers these hold the sharpness alone. A shape that a command gave to
                // the edge isn't carried over.
                std::vector<float> sharpness;
                cage.eachSide(f, [&](int32_t e) { sharpness.push_back(cage.edge(e)); });
                cage.removeFace(f);
                cage.addFace(corners);
                for (size_t i = 0; i < 4; ++i)
                    cages::crease(cage, corners[i], corners[(i + 1) % 4], sharpness[i]);
            }
        });
    }
    /// On the crease, where a vertex lies.
    double height(int32_t v) const { return qxDGA::limitPoints(body->getControlCage(), std::array{v})[0][2]; }
    /// The widest gap along all inner edges.
    double gap() const {
        const auto& cage = body->getControlCage();
        double worst = 0;
        for (int32_t e = 0; e < cage.edgeEnd(); ++e) {
            // Edges at the border have no twin and nothing to be compared with. Removed edges
            // leave holes in the numbering, so hasEdge comes first.
            if (!cage.hasEdge(e) || cage.twin(e) == qxGeom::kNone) continue;
            // The twin runs the opposite way, so the point at t on one side is the point at 1 - t
            // on the other.
            for (const double t : {0.0, 0.2, 0.5, 0.9})
                worst = std::max(worst, (onEdge(e, t) - onEdge(cage.twin(e), 1 - t)).length());
        }
        return worst;
    }
    Point onEdge(int32_t e, double t) const {
        const auto& cage = body->getControlCage();
        const int32_t f = cage.faceOf(e);
        const auto corners = cage.corners(f);
        // Which corner of the face the edge starts from tells which side of the patch it lies on.
        const auto corner = int(std::ranges::find(corners, cage.from(e)) - corners.begin());
        // One entry for each side, going round the unit square of the patch: (t, 0), (1, t), (1 -
        // t, 1), (0, 1 - t). For t = 0.2 and corner 2 this is (0.8, 1). It holds for faces with
        // four corners.
        const double u[] = {t, 1, 1 - t, 0}, v[] = {0, t, 1, 1 - t};
        Point point;
        zq_eval_srf_0(u[corner], v[corner], DAG_get_zq_surface(body->getFace(f)->node), point.data());
        return point;
    }
};

TEST_F(Creases, GetSofterWhileTheCageStays) {
    body = make(ridge(0, 8));
    const double sharp = height(40);
    ModifyCrease& command = modify(40, 0.5);
    const double half = height(40);
    check(body);
    EXPECT_LT(gap(), 1e-14);
    edit([&] {
        change(&command, &ModifyCrease::second, 0.);
        MSG_send_update();
    });
    const double smooth = height(40);
    // The shape is a straight blend: with `second` at 0.5 the limit point lies halfway between the
    // sharp crease and the smooth surface.
    EXPECT_NEAR(half, (sharp + smooth) / 2, 1e-7);
    // The softness is kept beside the cage's own data. Vertex 40 stays at height 0 and the edge
    // keeps its full sharpness, so the command can be taken back exactly.
    EXPECT_EQ(body->getControlCage().vertex(40)[2], 0);
    EXPECT_EQ(body->getControlCage().edge(body->getControlCage().find(40, 41)), qxDGD::kSharp);
    // The crease goes on as its vertices do.
    editCage(body, [](auto& cage) { cage.editVertex(41)[2] += 0.5; });
    check(body);
    EXPECT_LT(gap(), 1e-14);
    undo();
    // What was made stays without its command, unless that takes it back.
    edit([&] { MO_cmd_delete(command.command()), MSG_send_update(); });
    // Deleting the command leaves the shape in the body, so the height is equal to the bit, while
    // MO_cmd_undo further down restores the sharp crease.
    EXPECT_EQ(height(40), smooth);
    undo();
    edit([&] { MO_cmd_undo(command.command()), MSG_send_update(); });
    EXPECT_EQ(height(40), sharp);
    check(body);
    // The first undo brings back the command that was taken back, with its smooth result. The next
    // one reaches the change of `second` and gives the half blend again.
    undo();
    EXPECT_EQ(height(40), smooth);
    undo();
    EXPECT_EQ(height(40), half);
    check(body);
}

TEST_F(Creases, OfSymmetricCagesStaySymmetric) {
    // Two ridges, the lower one softer. Where sides differ, the steeper one has to be the outer one of both.
    struct {
        int32_t turns;
        double first;
    } const cases[] = {{0, 0}, {0, 0.25}, {2, 0}, {2, 0.25}};
    for (const auto& [turns, first] : cases) {
        SCOPED_TRACE(testing::Message() << turns << ' ' << first);
        // The height falls away from the nearer one of two ridges, at y = 2 and y = 6. Mirrored at
        // y = 4, or turned by half about the middle, one becomes the other.
        Subdiv::Cage cage = cages::sheet(
            8, 8, [](int32_t, int32_t y) { return -0.4 * std::min(std::abs(y - 2), std::abs(y - 6)); });
        for (const int32_t start : {18, 54})
            for (int32_t v = start; v < start + 8; ++v) cages::crease(cage, v, v + 1, qxDGD::kSharp);
        body = make(cage);
        const auto heights = [&] {
            std::vector<double> all;
            body->eachFace([&](const SubdivFace& face) {
                // Two samples for each face, near its lower and upper side. That makes 16 for a
                // row of faces and 128 in all, an order that the index of the image below relies
                // on.
                for (const double v : {0.1, 0.9}) {
                    Point place;
                    zq_eval_srf_0(0.5, v, DAG_get_zq_surface(face.node), place.data());
                    all.push_back(place[2]);
                }
            });
            return all;
        };
        const auto expectSymmetric = [&] {
            const std::vector<double> all = heights();
            for (size_t i = 0; i < all.size(); ++i) {
                // Under the mirror the row r becomes 7 - r and the two samples of a face change
                // places, which is what ^ 1 does: sample 0 belongs with 7 * 16 + 1 = 113. Under
                // the half turn the whole order is reversed, and 0 belongs with 127.
                const size_t row = i / 16,
                             image = turns > 0 ? all.size() - 1 - i : (7 - row) * 16 + (i % 16 ^ 1);
                EXPECT_NEAR(all[i], all[image], 1e-12) << i;
            }
        };
        const std::vector<double> sharp = heights();
        const std::vector<qxDGA::SymmetryLayer> layers = {
            {{4., 4., 0.}, turns > 0 ? qxLinear::Vector(0, 0, 1) : qxLinear::Vector(0, 1, 0), turns}};
        // A generic lambda, because TurnCage and MirrorCage are different types with the same
        // members. It has to be installed before the crease is modified, so that the second ridge
        // gets the same shape.
        const auto keep = [&](auto made) {
            made->parts.value.body = body->dagNode();
            made->layers = layers;
            install(std::move(made));
        };
        turns > 0 ? keep(std::make_unique<TurnCage>()) : keep(std::make_unique<MirrorCage>());
        // Vertex 20 lies at (2, 2) on the lower ridge. The upper one isn't picked, and changes as
        // its image.
        ModifyCrease& command = modify(20, 0.5);
        edit([&] { change(&command, &ModifyCrease::first, first), MSG_send_update(); });
        EXPECT_LT(height(20), -0.01);
        expectSymmetric();
        check(body);
        edit([&] { MO_cmd_undo(command.command()), MSG_send_update(); });
        // Compared without a tolerance: taking the command back has to restore the former shape on
        // both ridges, not something close to it.
        EXPECT_EQ(heights(), sharp);
    }
}

TEST_F(Creases, BesideEachOtherLeaveNoGap) {
    // A chain of creased edges that starts at vertex `from` and goes on by `step`. Where isShaped
    // is false, it's creased in the cage but no command modifies it.
    struct Line {
        int32_t from, step, edges;
        bool isShaped = true;
    };
    struct {
        // In the third case a column at x = 4 runs through y = 4, and the other crease begins one
        // edge beside it at x = 5. In the fourth, the row y = 1 next to the border is crossed by
        // the column x = 5, which stays sharp.
        const char* what;
        std::vector<Line> lines;
    } const cases[] = {{"one row of faces between them", {{27, 1, 8}, {36, 1, 8}}},
                       {"two rows", {{27, 1, 8}, {45, 1, 8}}},
                       {"one fades out towards the other", {{4, 9, 8}, {41, 1, 3}}},
                       {"one meets another beside the border", {{10, 1, 7}, {5, 9, 8, false}}}};
    for (const auto& [what, lines] : cases)
        for (const double first : {0., 0.25}) {
            SCOPED_TRACE(testing::Message() << what << ' ' << first);
            Subdiv::Cage cage = cages::sheet(
                8, 8, [](int32_t x, int32_t y) { return 0.05 * x * x - 0.1 * (y - 4) * (y - 4); });
            // All creases are in the cage before the body is made. The commands then come one
            // after another, so the later one has to get along with shapes that the former has
            // already given to nearby faces.
            for (const Line& line : lines)
                for (int32_t i = 0, v = line.from; i < line.edges; ++i, v += line.step)
                    cages::crease(cage, v, v + line.step, qxDGD::kSharp);
            body = make(cage);
            for (const Line& line : lines) {
                if (!line.isShaped) continue;
                ModifyCrease& command = modify(line.from, 0.5, 4, line.step);
                edit([&] { change(&command, &ModifyCrease::first, first), MSG_send_update(); });
            }
            EXPECT_LT(gap(), 1e-14);
            check(body);
        }
}

/// Around a tube, one edge short of a ring: it fades out at one end, and is crossed beside the other.
TEST_F(Creases, AroundThinTubesLeaveNoGap) {
    // Six vertices round and five rings, the middle one with the vertices 12 to 17. The radius is
    // 5 there and shrinks to 3.8 at both ends.
    constexpr int32_t n = 6;
    std::vector<Point> points;
    cages::FaceList faces;
    for (int32_t v = 0; v < 5 * n; ++v) {
        const double angle = 2 * M_PI * v / n, radius = 5 - 0.3 * (v / n - 2) * (v / n - 2);
        points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), v / n);
        // The neighbour within the same ring, so that the last vertex joins the first: for 17 it's
        // 2 * 6 + 18 % 6 = 12. The last ring has no next one, hence the limit of 4 * n for faces.
        const int32_t next = v / n * n + (v + 1) % n;
        if (v < 4 * n) faces.push_back({v, next, next + n, v + n});
    }
    Subdiv::Cage cage = cages::cageOf(points, faces);
    // The chain runs 16, 15, 14, 13, 12, 17, and the edge between 16 and 17 is left out. It ends
    // freely at 16, while at 12, one edge before its other end, the edges to 6 and 18 cross it.
    for (const auto& [a, b] : {std::pair(12, 13), {13, 14}, {14, 15}, {15, 16}, {17, 12}, {6, 12}, {12, 18}})
        cages::crease(cage, a, b, qxDGD::kSharp);
    body = make(cage);
    modify(14, 0.5);
    EXPECT_LT(gap(), 1e-14);
}

TEST_F(Creases, NearCornersLeaveNoGap) {
    // Along an edge of a cube, which ends at the corner (4, 0, 0).
    std::vector<Point> line = {{1., 0., 0.}, {2., 0., 0.}, {3., 0., 0.}, {4., 0., 0.}};
    for (const char* const what : {"ends at the corner", "goes on round it"}) {
        SCOPED_TRACE(what);
        Subdiv::Cage cage = cages::block(4);
        // Finds a vertex by its exact coordinates, which works as the places asked for are whole
        // numbers. Where there is none it gives kNone.
        const auto at = [&](const Point& place) {
            int32_t found = qxGeom::kNone;
            cage.eachVertex([&](int32_t v) { found = cage.vertex(v) == place ? v : found; });
            return found;
        };
        for (size_t i = 1; i < line.size(); ++i)
            cages::crease(cage, at(line[i - 1]), at(line[i]), qxDGD::kSharp);
        body = make(cage);
        // On the cube neighbours along an edge don't differ by a fixed number, so the step is
        // worked out from the two vertices that are to be joined.
        modify(at(line[0]), 0.5, 3, at(line[1]) - at(line[0]));
        EXPECT_LT(gap(), 1e-14);
        check(body);
        // Lengthens the line for the second round: from the corner (4, 0, 0) it now goes on along
        // y to (4, 4, 0).
        for (const double y : {1., 2., 3., 4.}) line.emplace_back(4., y, 0.);
    }
}

TEST_F(Creases, GoOnWithoutTheEdgeThatWasPicked) {
    const auto remove = [&](std::vector<int32_t> edges, std::vector<int32_t> faces) {
        edit([&] {
            const SubdivParts parts[] = {{body->dagNode(), {}, std::move(edges), std::move(faces)}};
            EXPECT_EQ(deleteSubdivParts(parts).message, "");
            MSG_send_update();
        });
    };
    // The edges that go up from (x, 0), (x, 1) and so on through the whole sheet. The picked edge
    // runs from x = 4 to x = 5, so these two values remove the edges that cross the ridge at
    // either end of it.
    const auto rowThrough = [&](int32_t x) {
        std::vector<int32_t> edges;
        for (int32_t y = 0; y < 8; ++y)
            edges.push_back(body->getControlCage().find(9 * y + x, 9 * y + x + 9));
        return edges;
    };
    const struct {
        const char* name;
        std::function<void()> change;
    } cases[] = {
        {"smoothed", [&] { editCage(body, [](auto& cage) { cages::crease(cage, 40, 41, 0); }); }},
        {"row at its start", [&] { remove(rowThrough(4), {}); }},
        {"row at its end", [&] { remove(rowThrough(5), {}); }},
        {"faces beside it",
         [&] {
             // Faces 28 and 36 are the two that share the edge from 40 to 41. Without them the
             // picked edge is gone altogether, and the command needs another one of the same
             // crease.
             remove({}, {28, 36});
         }},
        {"all faces on its side made anew", [&] { makeFacesAnew(32); }},
    };
    for (const auto& [name, change] : cases) {
        SCOPED_TRACE(name);
        body = make(ridge(0, 8));
        // Measured at vertex 37, three edges from the picked one. This shows whether the rest of
        // the crease keeps its shape when the picked edge goes.
        const double sharp = height(37);
        ModifyCrease& command = modify(40, 0.5);
        const double soft = height(37);
        EXPECT_LT(soft, sharp - 0.05);
        // This is the function of the case, which hides the helper that sets a member of a
        // command.
        change();
        EXPECT_EQ(command.command()->status, 0);
        EXPECT_NEAR(height(37), soft, 1e-9);
        EXPECT_LT(gap(), 1e-5);
        check(body);
        undo();
        EXPECT_EQ(height(37), soft);
    }
}

TEST_F(Creases, OfCopiesCanChangeAgain) {
    body = make(ridge(0, 8));
    const double sharp = height(40);
    modify(40, 0.5);
    const double soft = height(40);
    edit([&] { MO_cmd_delete_history_of(body->dagNode(), true); });
    EXPECT_EQ(height(40), soft) << "what was made stays";
    undo();
    edit([&] {
        Dag_node* copy = DAG_copy_node(body->dagNode());
        DAG_insert_beside(body->dagNode(), copy);
        // From here on the helpers work on the copy. It has the softened shape, but no command
        // that made it.
        body = Subdiv::get(copy);
        MSG_send_update();
    });
    EXPECT_EQ(height(40), soft);
    modify(40, 0);
    // The soft height is the mean of the sharp and the smooth one, so the smooth one is 2 * soft -
    // sharp. The new command has to blend from the crease itself, not from the shape that was
    // copied along.
    EXPECT_NEAR(height(40), 2 * soft - sharp, 1e-7);
    undo();
    EXPECT_EQ(height(40), soft);
    // Smoothing the crease drops the shape given to it. Making it sharp again then gives the plain
    // crease and not the soft one.
    for (const float sharpness : {0.F, qxDGD::kSharp})
        editCage(body, [=](auto& cage) {
            for (int32_t v = 36; v < 44; ++v) cages::crease(cage, v, v + 1, sharpness);
        });
    EXPECT_EQ(height(40), sharp);
    check(body);
}

TEST_F(Creases, FadeOutAtTheirEnds) {
    for (const int32_t taper : {3, 4, 5}) {
        body = make(ridge(2, 7));
        modify(40, 1, taper);
        EXPECT_LT(gap(), 1e-14) << taper;
        check(body);
        // What a vertex has of the crease: nothing at its ends, all of it one to three edges further on.
        const auto share = [&](int i) {
            return std::clamp(std::min(i, 5 - i) / double(taper - 2), 0.0, 1.0);
        };
        const auto flat = cages::sheet(8, 8, [](int32_t, int32_t y) { return -0.4 * std::abs(y - 4); });
        // The same heights without a crease: the neighbours at -0.4 on both sides have a sixth of
        // the weight each, so the smooth height is about -0.133. The sharp one is 0.
        const double smooth = qxDGA::limitPoints(flat, std::array{40})[0][2];
        for (int i = 0; i <= 5; ++i) {
            const double around =
                (share(i - 1) + 4 * share(i) + share(i + 1)) / 6;  // as cubic splines have it
            // With taper 3 and i = 1 the shares are 0, 1, 1, so `around` is (0 + 4 + 1) / 6 and a
            // sixth of the smooth height is left, about -0.022.
            EXPECT_NEAR(height(38 + i), smooth * (1 - around), 1e-7) << taper << ' ' << i;
        }
    }
}

TEST_F(Creases, FadeOutBeforeTheyMeetOthers) {
    // From the vertex 38, and crossed at 43.
    Subdiv::Cage cage = ridge(2, 8);
    for (int32_t y = 0; y < 8; ++y) cages::crease(cage, 9 * y + 7, 9 * y + 16, qxDGD::kSharp);
    // Between the free end at 38 and the crossing at 43 there are five edges, so a taper of 9 is
    // longer than the room there is. It must not reach past the crossing.
    for (const int32_t taper : {3, 4, 5, 9}) {
        body = make(cage);
        const double before[] = {height(39), height(42)};
        modify(40, 0, taper);
        EXPECT_LT(height(39), before[0] - 1e-3);
        // Vertex 42 is one edge from the crossing, where the crease has to meet the others
        // unchanged. Vertex 39, beside the free end, does sink.
        EXPECT_NEAR(height(42), before[1], 1e-14);
        EXPECT_LT(gap(), 1e-13) << taper;
        check(body);
    }
}

TEST_F(Creases, FadeOutAtEachEndInItsOwnWay) {
    body = make(ridge(2, 7));
    const double before[] = {height(39), height(42)};
    const auto halfEdge = [&](int32_t from, int32_t to) { return body->getControlCage().find(from, to); };
    ModifyCrease& command = modify(40, 0.5);
    // Taper 0 is for both ends at once. An entry in `ends` gives one end a taper of its own, and
    // the other end stays with the common value.
    edit([&] { change(&command, &ModifyCrease::taper, 0), MSG_send_update(); });
    EXPECT_EQ(height(39), before[0]);  // both ends stay, and so does all between them
    const auto setEnds = [&](std::vector<CreaseEnd> ends) {
        edit([&] { change(&command, &ModifyCrease::ends, std::move(ends)), MSG_send_update(); });
    };
    // An end is named by the half-edge that starts at its last vertex and points into the crease:
    // 38 to 39 at one side, 43 to 42 at the other.
    setEnds({{halfEdge(38, 39), 4}});
    const double faded = height(39);
    EXPECT_LT(faded, before[0] - 1e-3);
    EXPECT_NEAR(height(42), before[1], 1e-14);
    EXPECT_LT(gap(), 1e-13);
    setEnds({{halfEdge(43, 42), 4}});
    EXPECT_EQ(height(39), before[0]);
    // The same setting at the other end has to give the same height one edge in from there, as
    // both ends lie on equal ground.
    EXPECT_NEAR(height(42), faded, 1e-12);
    EXPECT_LT(gap(), 1e-13);
    // The half-edge from 43 to 42 belongs to the row of faces just below the ridge, which starts
    // with face 24. It gets another number, and the command has to find its end again.
    makeFacesAnew(24);
    EXPECT_NEAR(height(42), faded, 1e-12);
    undo();
    // The crease gets longer, and its end takes this along.
    editCage(body, [](auto& cage) { cages::crease(cage, 43, 44, qxDGD::kSharp); });
    check(body);
    undo();
    editCage(body, [](auto& cage) { cages::crease(cage, 42, 43, 0); });
    // Without the last edge the crease ends at 42, so the end now starts there and points to 41.
    // The fade moves along by one, and vertex 41 has the height that 42 had.
    EXPECT_EQ(command.ends[0].edge, halfEdge(42, 41));
    EXPECT_NEAR(height(41), faded, 1e-12);
    EXPECT_LT(gap(), 1e-13);
    check(body);
    undo();
    EXPECT_EQ(command.ends[0].edge, halfEdge(43, 42));
    EXPECT_NEAR(height(42), faded, 1e-12);
    // Another arm of the same crease.
    editCage(body, [](auto& cage) {
        for (const int32_t v : {13, 22, 31}) cages::crease(cage, v, v + 9, qxDGD::kSharp);
    });
    // The new arm comes up the column x = 4 from vertex 13 and joins the ridge at 40. The edge
    // given here is its free end, so the arm gets a shape and the ridge beyond the junction gets
    // none.
    setEnds({{halfEdge(13, 22), 3}});
    EXPECT_TRUE(body->getControlCage().edge(halfEdge(22, 31)).shape.isGiven);
    EXPECT_FALSE(body->getControlCage().edge(halfEdge(39, 40)).shape.isGiven);
    EXPECT_LT(gap(), 1e-13);
}

TEST_F(Creases, DeletedFacesPartThem) {
    // Looks for a single edge with a given shape, whichever it is. Numbers that are no longer in
    // use have to be passed over.
    const auto isShaped = [](const Subdiv* of) {
        const auto& cage = of->getControlCage();
        bool isAny = false;
        for (int32_t e = 0; e < cage.edgeEnd(); ++e)
            isAny = isAny || (cage.hasEdge(e) && cage.edge(e).shape.isGiven);
        return isAny;
    };
    const auto deleteFaces = [&](std::vector<int32_t> faces) {
        SubdivDeletion result;
        edit([&] {
            const SubdivParts parts[] = {{body->dagNode(), {}, {}, std::move(faces)}};
            result = deleteSubdivParts(parts);
            MSG_send_update();
        });
        return result.newBodies;
    };
    // The ridge is picked once on each side of the column that is deleted below, so that the
    // command has to stay once with the old body and once to go with the new one.
    for (const int32_t picked : {38, 43}) {
        body = make(ridge(0, 8));
        ModifyCrease& command = modify(picked, 0.3);
        const double shaped = height(picked);
        // One beside it, and nothing can have another shape any more.
        deleteFaces({38});
        EXPECT_FALSE(isShaped(body));
        EXPECT_LT(gap(), 1e-14);
        undo();
        // All across: the command stays with its edge, and the other half is what its cage says.
        std::vector<int32_t> column;
        // The faces between x = 5 and x = 6. `body` keeps the side with vertex 38, and vertex 43
        // comes to the new one.
        for (int32_t y = 0; y < 8; ++y) column.push_back(8 * y + 5);
        const auto others = deleteFaces(column);
        ASSERT_EQ(others.size(), 1U);
        // The shape has to go with the command. The half without it falls back to the plain crease
        // in its cage, so that no shape is left which no command looks after.
        EXPECT_EQ(isShaped(body), picked == 38);
        EXPECT_EQ(isShaped(others[0]), picked == 43);
        check(picked == 38 ? others[0] : body);
        undo();
        EXPECT_EQ(height(picked), shaped);
        // After the undo the command has to be at work on the whole crease again, not just have
        // its former result on show.
        edit([&] {
            change(&command, &ModifyCrease::second, 0.);
            MSG_send_update();
        });
        EXPECT_NE(height(picked), shaped);
        EXPECT_LT(gap(), 1e-14);
    }
}

TEST_F(Creases, ThatCantChangeStayAsTheyAre) {
    // Crossed by another one, and beside a triangle.
    for (const bool isCrossed : {true, false}) {
        Subdiv::Cage cage = ridge(0, 8);
        if (isCrossed) {
            // The added edge meets the ridge at vertex 40, which is an end of the picked edge.
            cages::crease(cage, 40, 49, qxDGD::kSharp);
        } else {
            // Face 35 touches the ridge between the vertices 39 and 40. It's cut along a diagonal
            // into two triangles, which takes away the four-sided face beside the crease.
            const auto corners = cage.corners(35);
            cage.removeFace(35);
            cage.addFace(std::array{corners[0], corners[1], corners[2]});
            cage.addFace(std::array{corners[0], corners[2], corners[3]});
        }
        body = make(cage);
        auto made = std::make_unique<ModifyCrease>();
        // The last two numbers belong to no edge. A list can hold such numbers, and the command
        // has to pass over them.
        made->parts.value = {body->dagNode(), {}, {cage.find(40, 41), 99999, -1}, {}};
        made->second = 0;
        edit([&] {
            // Added by hand, since install() expects status 0 and here the run has to fail.
            MO_Command* record = MO_cmd_add(ModifyCrease::kNumber, std::move(made));
            MO_cmd_install(record);
            EXPECT_NE(MO_cmd_execute(record), 0);
            MSG_send_update();
        });
        EXPECT_TRUE(body->getControlCage().edge(cage.find(40, 41)) == cage.edge(cage.find(40, 41)));
        check(body);
    }
}

TEST_F(CageCommands, SymmetricCagesStaySymmetric) {
    auto made = std::make_unique<MirrorCage>();
    made->parts.value.body = body->dagNode();
    // The planes are x = 2 and y = 2. The second normal has length 2 and points backwards, which
    // must make no difference to the reflection.
    made->layers = {{{2., 2., 0.}, {1., 0., 0.}}, {{2., 2., 0.}, {0., -2., 0.}}};
    install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(0) = {-1., -2., 3.}; });
    // A reflection at x = 2 turns x into 4 - x, so -1 becomes 5. In the same way y = -2 becomes 6
    // at the other plane, and vertex 24 gets both.
    expectNear(at(4), {5., -2., 3.});
    expectNear(at(20), {-1., 6., 3.});
    expectNear(at(24), {5., 6., 3.});
    check(body);
    // On a plane, in the middle, and two at a time.
    editCage(body, [](auto& cage) {
        cage.editVertex(7) = {2.5, 0.5, 1.};
        cage.editVertex(12) = {3., 3., 2.};
        cage.editVertex(6)[2] = cage.editVertex(8)[2] = -1;
        cages::crease(cage, 5, 6, 2);
    });
    // Vertex 7 lies in the plane x = 2 and can't leave it, so x goes from 2.5 back to 2. Vertex 12
    // lies in both planes and keeps nothing but its new height.
    expectNear(at(7), {2., 0.5, 1.});
    expectNear(at(17), {2., 3.5, 1.});
    expectNear(at(12), {2., 2., 2.});
    expectNear(at(16), {1., 3., -1.});
    const auto& cage = body->getControlCage();
    // The edge from 5 to 6 has three images. The last pair asks for one of them from its other
    // side, as both half-edges have to have the same sharpness.
    for (const auto& [a, b] : {std::pair(8, 9), {15, 16}, {18, 19}, {19, 18}})
        EXPECT_EQ(cage.edge(cage.find(a, b)), 2) << a;
    check(body);
    undo(), undo();
    EXPECT_EQ(at(24)[2], 0);
    redo();
    expectNear(at(24), {5., 6., 3.});
    // Any of the images can be the one that's edited: the corner at (4, 4) carries the one at (0,
    // 0) with it.
    editCage(body, [](auto& c) { c.editVertex(24) = {4., 4., 0.}; });
    expectNear(at(0), {0., 0., 0.});

    // Faces that go on all sides leave it symmetric, one alone doesn't.
    editCage(body, [](auto& c) { c.removeFace(0), c.removeFace(3), c.removeFace(12), c.removeFace(15); });
    EXPECT_EQ(commandCount(), 1);
    // The four corner faces are images of each other, so after their removal the command goes on
    // and vertex 18 still follows 6.
    editCage(body, [](auto& c) { c.editVertex(6)[2] = 4; });
    EXPECT_EQ(at(18)[2], 4);
    const Messages messages;
    editCage(body, [](auto& c) { c.removeFace(1); });
    // Without one face but with its images there is no symmetry to keep. The command goes and
    // tells the user, and from then on vertex 6 moves alone.
    EXPECT_EQ(commandCount(), 0);
    EXPECT_TRUE(messages.have("isn't kept so"));
    editCage(body, [](auto& c) { c.editVertex(6)[2] = 5; });
    EXPECT_EQ(at(18)[2], 4);
    // The steps are the lone move and the removal of the face. The command comes back with the
    // second one and has to work as before.
    undo(), undo();
    EXPECT_EQ(commandCount(), 1);
    editCage(body, [](auto& c) { c.editVertex(6)[2] = 5; });
    EXPECT_EQ(at(18)[2], 5);
    check(body);
}

TEST_F(CageCommands, WhatTheyRememberMovesWithTheCage) {
    // A symmetric box, and a corner of it on a line, in a node that loses its transform.
    auto cage = cages::box(2, 2, 2);
    // The box now reaches from -1 to 1 in x, so that it's symmetric about the body's own origin.
    // Its vertices 0 and 1 are images of each other, and so are 6 and 7.
    for (int32_t v = 0; v < 8; ++v) cage.editVertex(v)[0] -= 1;
    body = make(cage);
    auto mirror = std::make_unique<MirrorCage>();
    mirror->parts.value.body = body->dagNode();
    mirror->layers.resize(1);
    install(std::move(mirror));
    Dag_node* const curve = line({-9., 2., 3.}, {99., 2., 3.});
    alignTo(curve, {7});
    edit([&] {
        DagTransform transform;
        transform.translation[0] = 30;
        // Turned, mirrored and shifted at once, so that the body's space and the world differ in
        // axes, in handedness and in origin.
        transform.rotation[2] = 90;
        transform.scale[0] = -1;
        DAG_transform_set(body->dagNode(), transform);
        MSG_send_dag_modified(body->dagNode());
        MSG_send_update();
    });
    const auto places = [&] {
        std::vector<Point> all;
        for (int32_t v = 0; v < 8; ++v) all.push_back(at(v));
        return all;
    };
    const std::vector<Point> before = places();
    edit([&] {
        // Bakes the transform into the cage: the coordinates change and the places in the world
        // don't. The plane of symmetry and the starts of the aligned vertices are remembered too
        // and have to change in the same way.
        MO_zero_node_transforms(body->dagNode());
        MSG_send_update();
    });
    // The first round tests the cage without the transform, the second one after its undo, when
    // the remembered places have to be the former ones again.
    for (const bool isUndone : {false, true}) {
        if (isUndone) undo();
        const std::vector<Point> after = places();
        for (int32_t v = 0; v < 8; ++v) expectNear(after[v], before[v]);
        editCage(body, [](auto& its) { its.editVertex(0)[2] -= 1; });
        expectNear(at(0), before[0] - qxLinear::Vector(0, 0, 1));
        expectNear(at(1), before[1] - qxLinear::Vector(0, 0, 1));
        // If the plane were left behind, the next edit would pull other vertices to a wrong image.
        // So those that weren't touched are compared as well.
        for (int32_t v = 2; v < 8; ++v) expectNear(at(v), before[v]);
        undo();
    }
    move(curve, 0, 0, 1);
    expectNear(at(7), before[7] + qxLinear::Vector(0, 0, 1));
    expectNear(at(6), before[6] + qxLinear::Vector(0, 0, 1));
}

TEST_F(CageCommands, TurnedCagesStaySo) {
    auto made = std::make_unique<TurnCage>();
    made->parts.value.body = body->dagNode();
    made->layers = {{{2., 2., 7.}, {0., 0., 1.}, 4}};
    install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(1)[2] = 1, cage.editVertex(12)[0] = 3; });
    // A quarter turn about (2, 2) takes vertex 1 from (1, 0) to (4, 1), (3, 4) and (0, 3), which
    // are 9, 23 and 15. Vertex 3 would be its image in a mirror and has to stay down.
    for (const int32_t v : {9, 23, 15}) EXPECT_EQ(at(v)[2], 1) << v;
    EXPECT_EQ(at(3)[2], 0);
    // The vertex in the middle lies on the axis and is put back onto it.
    expectNear(at(12), {2., 2., 0.});
}

TEST_F(CageCommands, WhatIsAlignedHasItsImageAligned) {
    auto made = std::make_unique<MirrorCage>();
    made->parts.value.body = body->dagNode();
    made->layers = {{{2., 2., 0.}, {1., 0., 0.}}};
    install(std::move(made));
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {6});
    expectNear(at(6), {1., 0., 1.});
    // Vertex 8 isn't among the command's vertices. It gets its place as the image of 6 at x = 2,
    // and has to get it again whenever the curve moves.
    expectNear(at(8), {3., 0., 1.});
    move(curve, 0, 0, 2);
    expectNear(at(8), {3., 0., 3.});
    check(body);
}

std::unique_ptr<Retopology> retopologyOf(const Subdiv* body) {
    auto made = std::make_unique<Retopology>();
    made->bodies.emplace_back(qxDMD::CageParts{body->dagNode(), {}, {}, {}});
    made->isActive = true, made->isSuspended = false;
    return made;
}

TEST_F(CageCommands, VerticesThatAnUndoBringsBackStayWhereTheyWere) {
    auto made = retopologyOf(body);
    made->addReference(slope());
    install(std::move(made));
    edit([&] {
        deleteSubdivParts(std::array{SubdivParts{body->dagNode(), {}, {}, {0}}});
        MSG_send_update();
    });
    undo();
    editCage(body, [](auto& cage) { cage.editVertex(12) = {2., 2., 2.}; });
    // From (2, 2, 2) the nearest point on z = y - 1 is half a unit away in y and in z, at (2, 2.5,
    // 1.5).
    expectNear(at(12), {2., 2.5, 1.5});
    // Vertices that reappear with an undo haven't been moved by the user. If they counted as
    // moved, the corners of face 0 would now lie on the slope.
    expectNear(at(0), {0., 0., 0.});
    expectNear(at(1), {1., 0., 0.});
    expectNear(at(5), {0., 1., 0.});
    check(body);
}

TEST_F(CageCommands, WithoutReferencesVerticesAreDrawnBackOntoTheirBody) {
    install(retopologyOf(body));
    for (const int v : {12, 6}) {
        editCage(body, [=](auto& cage) { cage.editVertex(v)[2] = 2; });
        // The body before the edit serves as the reference, and it's flat at height 0, so a lifted
        // vertex comes back down.
        EXPECT_NEAR(at(v).z(), 0, 1e-9) << v;
    }
}

TEST_F(CageCommands, MovedVerticesAreDrawnOntoReferences) {
    Dag_node *ground = slope(), *far = slope();
    move(far, 0, 0, -50);
    move(body->dagNode(), 0, 0, 1);
    auto made = retopologyOf(body);
    made->addReference(ground), made->addReference(far), made->addReference(ground);
    made->addReference(body->getFace(0)->node);
    // The same reference counts once, and a face of the body that's being edited isn't taken, as
    // it would be drawn onto itself.
    EXPECT_EQ(made->references.size(), 2);
    EXPECT_TRUE(made->isSurfaceReference(ground));
    Retopology& command = install(std::move(made));
    expectNear(at(12), {2., 2., 1.});  // until it's moved
    editCage(body, [](auto& cage) { cage.editVertex(12) = {2., 2., 2.}; });
    // The body stands 1 higher, so the vertex goes to (2, 2, 3) in the world. From there the slope
    // is one unit away in y and in z.
    expectNear(at(12), {2., 3., 2.});
    expectNear(at(6), {1., 1., 1.});
    check(body);
    move(ground, 0, 0, 2);
    // Moving a reference draws nothing along. Vertices are drawn when they are edited, as the next
    // edit shows.
    expectNear(at(12), {2., 3., 2.});
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., 0.5}; });
    // The slope is z = y + 1 now. The edit puts the vertex at (1, 1, 1.5) in the world, 0.25 in y
    // and in z from there.
    expectNear(at(6), {1., 0.75, 1.75});

    edit([&] { change(&command, &Retopology::isSuspended, true), MSG_send_update(); });
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., 0.}; });
    // While suspended, the command lets the vertex stay at the place it was given, and ending the
    // suspension doesn't draw it afterwards.
    expectNear(at(6), {1., 1., 1.});
    edit([&] { change(&command, &Retopology::isSuspended, false), MSG_send_update(); });
    expectNear(at(6), {1., 1., 1.});

    const auto remove = [](Dag_node* node) { edit([=] { DAG_delete_node(node), MSG_send_update(); }); };
    remove(ground);
    EXPECT_EQ(commandCount(), 1);
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., -51.}; });
    // What is left is the slope that lies 50 lower, z = y - 51. The vertex comes to (1, 1, -50),
    // which is on it already.
    expectNear(at(6), {1., 1., -50.});
    remove(far);
    // The command goes with the last of the references it was given. It must not fall back to
    // using the body itself, as it does when it never had one.
    EXPECT_EQ(commandCount(), 0);
    // The steps are the removal of the lower slope, the edit and the removal of the first slope.
    undo(), undo(), undo();
    EXPECT_EQ(commandCount(), 1);
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., 0.5}; });
    expectNear(at(6), {1., 0.75, 1.75});
    check(body);
}

TEST_F(CageCommands, VerticesAreDrawnOntoWhatTakesAReferencesPlace) {
    Dag_node *const ground = slope(), *const lower = slope();
    move(lower, 0, 0, -2);
    auto made = retopologyOf(body);
    made->addReference(ground);
    MO_Command* const command = install(std::move(made)).command();
    const auto pull = [&] { editCage(body, [](auto& cage) { cage.editVertex(12) = {2., 2., 2.}; }); };
    pull();
    const Point before = at(12);
    edit([&] {
        EXPECT_TRUE(MO_cmd_replace(command, CommandThing(DagNodeInstance(ground)),
                                   CommandThing(DagNodeInstance(lower))));
        MSG_send_update();
    });
    pull();
    // The lower slope is z = y - 3, and from (2, 2, 2) it's 1.5 away in y and in z.
    expectNear(at(12), {2., 3.5, 0.5});
    // Takes back the pull and then the replacement, after which the same edit has to end on the
    // first reference again.
    undo(), undo();
    pull();
    expectNear(at(12), before);
}

TEST_F(CageCommands, OnlyWhatIsLeftOfAReferenceCounts) {
    // Half of a plate at the height 1, and a shell at 5.
    const double corners[] = {0, 0, 1, 4, 0, 1, 0, 4, 1, 4, 4, 1}, knots[] = {0, 1};
    const auto plate = [&] {
        return zq_srf_from_array(3, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, corners, knots, knots);
    };
    Dag_node *half = nullptr, *shell = nullptr, *mesh = nullptr;
    edit([&] {
        half = DAG_new_surface_node(plate());
        // Five points of a closed outline in the plate's parameters, each with a weight as its
        // fourth number. It encloses u from 0 to 0.5, so the face covers x from 0 to 2 and is cut
        // off beyond.
        const double uvKnots[] = {0, 1, 2, 3, 4},
                     uv[] = {0, 0, 0, 1, 0.5, 0, 0, 1, 0.5, 1, 0, 1, 0, 1, 0, 1, 0, 0, 0, 1};
        zq_curve* outline[] = {zq_crv_bs(zq_bs_data(3, 1, 4, 1, uvKnots, uv))};
        DAG_add_zq_face(half, zq_face_crv_uv_arr_t(DAG_get_zq_surface(half), 1, outline, 1e-6, nullptr));
        zq_surface* whole = plate();
        shell = DAG_new_shell_node(zq_sh_srf(whole));
        zq_db_srf(&whole);
        DAG_insert_beside(VO_getWorld(), half), DAG_insert_beside(VO_getWorld(), shell);
        put(shell, 0, 0, 4);
        const float triangle[] = {0, 0, 0, 9, 0, 0, 0, 9, 0};
        const int32_t order[] = {0, 1, 2};
        DAG_insert_beside(shell, mesh = DAG_new_mesh(MO_meshCreateFromArrays(3, triangle, 1, order)));
        put(mesh, 0, 0, 20);
    });
    auto made = retopologyOf(body);
    for (Dag_node* each : {half, shell, mesh}) made->addReference(each);
    install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., 2.}, cage.editVertex(8) = {3., 1., 2.}; });
    expectNear(at(6), {1., 1., 1.});
    // The untrimmed plate reaches right below (3, 1, 2). Its remaining half ends at x = 2, so the
    // nearest point is on that edge, about 1.41 away and still nearer than the shell at 5.
    expectNear(at(8), {2., 1., 1.});
    editCage(body, [](auto& cage) { cage.editVertex(8) = {3., 1., 4.5}; });
    // From 4.5 the shell at 5 is half a unit away.
    expectNear(at(8), {3., 1., 5.});
    editCage(body, [](auto& cage) { cage.editVertex(8) = {3., 1., 18.}; });
    // At 18 the mesh is the nearest one, 2 above, and (3, 1) lies inside its triangle.
    expectNear(at(8), {3., 1., 20.});
}

TEST_F(CageCommands, OneBodyGoesAndTheOthersStayOnTheirReference) {
    Subdiv* other = make(cages::sheet(2, 2, [](int, int) { return 0.0; }));
    auto made = retopologyOf(body);
    made->bodies.emplace_back(qxDMD::CageParts{other->dagNode(), {}, {}, {}});
    made->references.emplace_back(slope());
    made->isActive = false;
    Retopology& command = install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(12) = {2., 2., 2.}; });
    // The command has its reference but isn't active, so the edit stays as it is.
    expectNear(at(12), {2., 2., 2.});
    edit([&] { change(&command, &Retopology::isActive, true), MSG_send_update(); });
    // Becoming active draws the vertex that was moved before, unlike the end of a suspension,
    // which leaves vertices where they are.
    expectNear(at(12), {2., 2.5, 1.5});
    edit([&] { DAG_delete_node(other->dagNode()), MSG_send_update(); });
    ASSERT_EQ(commandCount(), 1);
    // One body less shortens the list, but the command has to go on for the other one.
    EXPECT_EQ(command.bodies.size(), 1);
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., 2.}; });
    expectNear(at(6), {1., 2., 1.});
}

TEST_F(CageCommands, GoOnAfterASplitAndItsUndo) {
    // A row of faces in the middle goes, and the other half is a body of its own.
    const auto split = [&] {
        std::vector<Subdiv*> made;
        edit([&] {
            // The second row of faces. The first row and the last two rows no longer touch, and
            // become two bodies.
            const qxDMD::SubdivParts gone{body->dagNode(), {}, {}, {4, 5, 6, 7}};
            made = qxDMD::deleteSubdivParts({&gone, 1}).newBodies;
            MSG_send_update();
        });
        EXPECT_EQ(made.size(), 1u);
        return made.at(0);
    };
    auto made = retopologyOf(body);
    made->references.emplace_back(slope());
    Retopology& drawn = install(std::move(made));
    split();
    // One Retopology takes the new body into its list. MirrorCage, further down, names a single
    // body and gets a second command instead.
    EXPECT_EQ(drawn.bodies.size(), 2u);
    undo();
    ASSERT_EQ(commandCount(), 1);
    // The undo has to take the second body out of the list again, or the command would hold on to
    // one that is no longer there.
    EXPECT_EQ(drawn.bodies.size(), 1u);
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1., 1., 2.}; });
    expectNear(at(6), {1., 2., 1.});
    undo();
    edit([&] { MO_cmd_delete(drawn.command()); });

    auto mirror = std::make_unique<MirrorCage>();
    mirror->parts.value.body = body->dagNode();
    mirror->layers = {{{2., 2., 0.}, {1., 0., 0.}}};
    install(std::move(mirror));
    Subdiv* part = split();
    EXPECT_EQ(commandCount(), 2);
    editCage(part, [](auto& cage) { cage.editVertex(0)[2] = 1; });
    int lifted = 0;
    part->getControlCage().eachVertex([&](int32_t v) { lifted += part->getControlCage().vertex(v)[2] == 1; });
    // The edited vertex and its image. With one alone, the new command would exist but not work on
    // the new body.
    EXPECT_EQ(lifted, 2) << "the part is kept symmetric, too";
    undo(), undo();
    EXPECT_EQ(commandCount(), 1);
    check(body);
}

TEST_F(CageCommands, CopiesInArraysHaveTheCageOfTheirSource) {
    auto made = std::make_unique<GridArray>();
    made->sources = {body->dagNode()}, made->count[0] = 3;
    GridArray& array = install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(12)[2] = 3; });
    int copies = 0;
    for (const ArrayCopy& each : array.copies) {
        Subdiv* copy = Subdiv::get(each.value);
        // Not each entry of an array has to be a body with a cage. The count at the end makes sure
        // that at least one was compared.
        if (!copy) continue;
        ++copies;
        EXPECT_EQ(copy->getControlCage().vertex(12)[2], 3);
        check(copy);
    }
    EXPECT_GT(copies, 0);
}

TEST_F(CageCommands, WithoutReferencesBodiesAreTheirOwn) {
    Retopology& command = install(retopologyOf(body));
    editCage(body, [](auto& cage) { cage.editVertex(24)[2] = 1; });
    editCage(body, [](auto& cage) { cage.editVertex(6) = {1.25, 1.5, 3.}; });
    // Drawn back to the height of the flat body, while x and y stay as the edit set them.
    expectNear(at(6), {1.25, 1.5, 0.});

    edit([&] {
        command.setPlane({0., 0., 5.}, qxLinear::Normal(qxLinear::Vector(0., 0., 1.)));
        change(&command, &Retopology::target, Retopology::Target::Plane);
        MSG_send_update();
    });
    editCage(body, [](auto& cage) { cage.editVertex(7)[0] = 2.5; });
    // Height 5 comes from the plane, and it's the edit in x that makes the command draw this
    // vertex.
    expectNear(at(7), {2.5, 1., 5.});

    // Bodies that are split off are kept there as well.
    command.mesh.addVertex({0., 0., 0.}), command.mesh.addVertex({1., 0., 0.});
    command.mesh.addVertex({1., 1., 0.});
    const int32_t corners[] = {0, 1, 2};
    // Each face of the drawn mesh notes the body and the cage faces that it stands for: here 0 and
    // 12, and 3 for the second one.
    command.mesh.addFace(corners, {body->dagNode(), {0, 12}, {0., 0., 0.}});
    command.mesh.addFace(std::array{2, 1, 0}, {body->dagNode(), {3}, {0., 0., 0.}});
    EXPECT_TRUE(command.coversFace(body->dagNode(), 3));
    // Vertex 4 is a corner of the sheet and belongs to face 3 alone, which is covered. None of the
    // faces round vertex 12 is.
    EXPECT_TRUE(command.coversVertex(body->dagNode(), 4));
    EXPECT_FALSE(command.coversVertex(body->dagNode(), 12));
    std::vector<Subdiv*> others;
    edit([&] {
        auto cage = body->getControlCage();
        // The column between x = 1 and x = 2 goes. Face 3 is then in the part that is split off,
        // the faces 0 and 12 stay.
        for (const int32_t f : {1, 5, 9, 13}) cage.removeFace(f);
        body->setControlCage(cage);
        others = qxDMD::splitSubdiv(*body);
        MSG_send_update();
    });
    ASSERT_EQ(others.size(), 1);
    ASSERT_EQ(command.bodies.size(), 2);
    const Dag_node* other = others[0]->dagNode();
    EXPECT_EQ(command.mesh.face(1).body, other);
    // The number 3 belonged to the old cage. Both the body and the face number have to be
    // translated to the new part.
    EXPECT_TRUE(command.coversFace(other, command.mesh.face(1).cageFaces[0]));
    // A small push in x makes this vertex count as moved, so that it's drawn to the plane at 5.
    editCage(others[0], [](auto& cage) { cage.editVertex(cage.corners(cage.faceEnd() - 1)[0])[0] += 0.125; });
    const auto& cage = others[0]->getControlCage();
    EXPECT_EQ(cage.vertex(cage.corners(cage.faceEnd() - 1)[0])[2], 5);

    DAG_delete_node(others[0]->dagNode());  // for good
    ASSERT_EQ(command.bodies.size(), 1);
    editCage(body, [](auto& its) { its.editVertex(6)[0] = 1.5; });
    expectNear(at(6), {1.5, 1.5, 5.});
}

TEST_F(CageCommands, ReformKeepsWhatItWasGiven) {
    Dag_node *guide = line({0., 0., 1.}, {10., 0., 1.}), *other = line({0., 0., 2.}, {10., 0., 2.});
    Dag_node *result = line({0., 0., 3.}, {10., 0., 3.}), *spare = line({0., 0., 4.}, {10., 0., 4.});
    auto made = std::make_unique<Reform>();
    made->source.value = body->dagNode(), made->result.value = result;
    // Each guide comes with a setting of its own. They differ here, so that it can be told later
    // whether the right one went.
    made->guides = {{guide, 1}, {other, 2}};
    made->toolCurves.resize(3);
    made->toolCurves[0].followed = spare;
    made->toolCurves[1].points = {{{0., 0., 0.}}};
    made->toolCurves[2].points = {{{0., 0., 0.}}, {{1., 1., 0.}}, {{2., 0., 0.}}};
    Reform& command = install(std::move(made));
    const auto before = body->getControlCage();
    edit([&] { command.updateToolCurves(); });
    // A curve takes shape from a node that it follows or from several points. A single point isn't
    // enough.
    EXPECT_TRUE(command.toolCurves[0].shape && command.toolCurves[2].shape && !command.toolCurves[1].shape);
    EXPECT_TRUE(body->getControlCage() == before);

    const auto remove = [](Dag_node* node) { edit([=] { DAG_delete_node(node), MSG_send_update(); }); };
    remove(guide), remove(spare);
    ASSERT_EQ(command.guides.size(), 1);
    EXPECT_EQ(command.guides[0].setting, 2);
    // The curve that followed `spare` goes with it, so the one with a single point is now at 0 and
    // the one with three at 1.
    ASSERT_EQ(command.toolCurves.size(), 2);
    Dag_node* shown = nullptr;
    edit([&] {
        EXPECT_FALSE(command.showToolCurve(0, "one"));
        shown = command.showToolCurve(1, "drawn");
    });
    ASSERT_TRUE(shown);
    // The node that shows the curve becomes the one it follows. That is part of the step, so undo
    // and redo have to carry the link along.
    EXPECT_EQ(command.toolCurves[1].followed->value, shown);
    undo();
    EXPECT_FALSE(command.toolCurves[1].followed);
    redo();
    EXPECT_TRUE(command.toolCurves[1].followed);
    edit([&] {
        MO_blend_curve_append(MO_blend_curve_of_node(shown), {5., 0., 0.});
        command.updateToolCurves();
    });
    // From now on the node leads: the point added there is read back as a fourth one beside the
    // three that were given.
    EXPECT_EQ(command.toolCurves[1].points.size(), 4);
    EXPECT_TRUE(command.toolCurves[1].points[3].isFree);
    remove(body->dagNode());
    EXPECT_EQ(commandCount(), 0);
}

/// Nobody draws them anew after a whole car was turned. Where the body goes alone, a guide says where they are meant.
TEST_F(CageCommands, ReformTakesItsFreeCurvesAlong) {
    for (const bool hasGuide : {false, true}) {
        auto made = std::make_unique<Reform>();
        made->source.value = body->dagNode();
        if (hasGuide) made->guides = {{line({0., 0., 1.}, {10., 0., 1.}), 1}};
        made->toolCurves.resize(1);
        made->toolCurves[0].points = {{{0., 0., 0.}}, {{1., 1., 0.}}, {{2., 0., 0.}}};
        Reform& command = install(std::move(made));
        command.updateToolCurves();
        edit([&] {
            MO_set_node_translation(body->dagNode(), {0, 0, 5});
            MSG_send_dag_modified(body->dagNode()), MSG_send_update();
        });
        // Without a guide the curve rises with the body to 5. With one, the guide stands still and
        // so does the curve.
        const double height = hasGuide ? 0 : 5;
        EXPECT_EQ(command.toolCurves[0].points[1].position, Point(1, 1, height));
        // The shape is made from the points and has to be brought up to date with them, and the
        // undo has to bring the points back.
        EXPECT_EQ(command.toolCurves[0].shape->cv(0)[2], height);
        undo();
        EXPECT_EQ(command.toolCurves[0].points[1].position, Point(1, 1, 0));
    }
}

TEST_F(CageCommands, RandomEditsAndTheWayBack) {
    // A fixed seed, with the remainder taken by hand instead of a standard distribution, gives the
    // same edits on each platform, so that a failing step can be found again.
    std::mt19937 random(11);
    const auto below = [&](int32_t count) { return int32_t(random() % unsigned(count)); };
    for (int round = 0; round < 10; ++round) {
        body = make(cages::sheet(6, 6, [](int x, int y) { return 0.1 * ((x + y) % 2); }));
        Dag_node* curve = line({-9., 0., 1.}, {19., 0., 1.});
        double height = 1;
        std::vector<AlignCageToCurve*> aligns;
        for (int i = 0; i < 4; ++i) {
            // Rows have seven vertices. For i = 3 the three are 33, one of 34 to 38, and 40, which
            // is below 49. Within a command they always differ, and each command has vertices in
            // two rows or more.
            const int32_t first = 11 * i;
            aligns.push_back(&alignTo(curve, {first, first + 1 + below(5), first + 7}));
        }
        std::vector<std::string> states = {dumpScene()};
        std::vector<Subdiv*> bodies = {body};
        const auto change = [&](int kind, Subdiv* each) {
            Subdiv::Cage cage = each->getControlCage();
            if (kind == 0) {
                // The curve was drawn at height 1, so it's placed by `height - 1`. The checks
                // below compare with `height` itself.
                height += 0.5;
                put(curve, 0, 0, height - 1);
            } else if (kind == 1) {
                for (Subdiv* made : qxDMD::splitSubdiv(*each)) bodies.push_back(made);
            } else if (kind == 2) {
                // Gives the cage new numbers without changing its shape, which tests whether
                // commands translate theirs.
                qxDMD::compressSubdiv(*each);
            } else if (kind <= 4 && cage.faceCount() > 4) {
                const int32_t first = below(cage.faceEnd());
                // In the sheet as it was made, six faces to a row, these two lie one above the
                // other. Small cages skip this and get a vertex moved instead.
                for (const int32_t f : {first, first + 6})
                    if (cage.hasFace(f)) cage.removeFace(f);
                // Removed faces can leave parts of a cage that touch in one vertex alone. Each
                // part gets a vertex of its own there, until no vertex has more than one fan.
                for (int32_t v = 0; v < cage.vertexEnd(); ++v)
                    while (cage.hasVertex(v) && cage.fans(v).size() > 1) cage.splitFan(cage.fans(v).back());
                each->setControlCage(cage);
            } else if (const int32_t v = below(cage.vertexEnd()); cage.hasVertex(v)) {
                // Far from the curve on purpose: if the vertex is aligned, it has to come back to
                // the curve from its new start.
                cage.editVertex(v) = {below(60) / 10., below(60) / 10., 3.};
                each->setControlCage(cage);
            }
        };
        for (int step = 0; step < 15; ++step) {
            edit([&] {
                DAG_set_name(curve, std::to_string(step).c_str());  // so that each is a step to undo
                change(below(8), bodies[size_t(below(int32_t(bodies.size())))]);
                MSG_send_update();
            });
            states.push_back(dumpScene());
            for (const Subdiv* b : bodies) ASSERT_NO_FATAL_FAILURE(check(b)) << round << ", step " << step;
            for (const AlignCageToCurve* align : aligns) {
                // Commands whose vertices have all gone are deleted, and there is nothing left to
                // compare.
                if (align->command()->isDeleted) continue;
                // Asked for anew in each step, as a split can take the vertices and with them the
                // command to another body.
                const Subdiv* its = Subdiv::get(align->parts->body);
                for (size_t i = 0; i < align->moves.starts.size(); ++i) {
                    const Point place = its->getControlCage().vertex(align->parts->vertices[i]);
                    // `starts` and the list of vertices go side by side. The curve runs along x
                    // and is longer than any start can be off, so a vertex keeps its x and gets y
                    // and height from the curve.
                    expectNear(place, {align->moves.starts[i][0], 0., height});
                }
            }
        }
        // The last state is the present one, so the first undo has to lead to the one before it.
        // Sixteen states make fifteen undos, down to the state with index 0.
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            ASSERT_EQ(dumpScene(), states[i]) << round << ", step " << i;
        }
        check(body);
        // Begins at 1, as there is one redo less than there are states.
        for (size_t i = 1; i < states.size(); ++i) redo();
        ASSERT_EQ(dumpScene(), states.back());
        for (const Subdiv* each : bodies) check(each);
    }
}

}  // namespace
