// What fillets and their kin leave behind in shapes as people draw them: it is what was asked for, or the status says otherwise.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "../modelling/cages.h"
#include "../shapes/drawn_curves.h"
#include "application/change.h"
#include "application/tolerances.h"
#include "bodies/subdiv.h"
#include "commands/construction/bridge_fillet.h"
#include "commands/construction/corner_blend.h"
#include "commands/construction/curve_fillet.h"
#include "commands/construction/profile.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/ball_corner.h"
#include "commands/fillets/blend_surface.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/fillet.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/surface_blend.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/set_face.h"
#include "geometry/trims/stages.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "patchwork_sheet.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/joints/edge_parts.h"
#include "shapes/offsets/offset_surface.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Fixture of the tests below. Its helpers judge a result from outside: isThere and left sample
// what trims kept of a panel, gapAround measures how well a patch meets its neighbours, ring,
// slotWall and filletsRound build input that several tests share, and run executes a command whose
// status a test wants to look at itself. They are static or keep nothing between calls, so tests
// can combine them in any order.
class AskedFillets : public WithCommands {
 protected:
    // A node without a trim region counts as whole. Otherwise it is enough that one face of the
    // ring holds the place, because trims may leave several faces on one surface, as with a door
    // in its panel. The values are surface parameters, not shares of a width; tests that pass
    // plain shares such as 0.5 count on sheets that run from 0 to 1.
    static bool isThere(Dag_node* node, double u, double v) {
        zq_face* const faces = DAG_get_first_trim_region(node);
        return !faces || zq_find_in_ring(faces, [=](const zq_face* face) {
            return ZQI_isParameterValueActive(face, u, v) == 1;
        });
    }
    /// The share of a sheet that trims have left.
    static double left(Dag_node* node) {
        // That makes 50 x 50 = 2500 looks. A straight cut parallel to a border is found to half a
        // row, which is 0.01 of the sheet, so comparisons with a share between 0 and 1 need a
        // tolerance above that; those in this file allow 0.021 or more.
        constexpr int kLooks = 50;
        const zq_surface& surface = *DAG_get_zq_surface(node);
        // Looks are taken in the middle of each cell, from share 0.01 to 0.99, and so stay off the
        // borders, where it is open whether a place belongs to a face. Going through the domains
        // makes this work for surfaces that don't run from 0 to 1.
        const auto look = [](const auto& way, int i) {
            return std::lerp(way.start(), way.end(), (i + 0.5) / kLooks);
        };
        int count = 0;
        for (int i = 0; i < kLooks; ++i)
            for (int k = 0; k < kLooks; ++k) count += isThere(node, look(surface.u, i), look(surface.v, k));
        // The factor 1. keeps this from being an integer division, which would give 0 for anything
        // less than a whole sheet. When all looks succeed the result is exactly 1, so a test may
        // compare with 1 to show that nothing was cut.
        return 1. * count / (kLooks * kLooks);
    }
    /// How far a patch's edges are from what lies beside it, at most.
    static double gapAround(Dag_node* patch, std::initializer_list<Dag_node*> beside) {
        // Walks along all four edges of the patch in 21 places each, corners included, takes the
        // distance to the nearest neighbour at each place, and returns the largest of these.
        // Distances go to the neighbours' whole surfaces, without regard to their trims, so a
        // small result says nothing about whether a neighbour is still there at that place.
        const zq_surface& its = *DAG_get_zq_surface(patch);
        double most = 0;
        for (int i = 0; i <= 20; ++i)
            for (const auto& [u, v] : {std::pair{i / 20., 0.}, {i / 20., 1.}, {0., i / 20.}, {1., i / 20.}}) {
                const auto place = at(its, std::lerp(its.u.start(), its.u.end(), u),
                                      std::lerp(its.v.start(), its.v.end(), v));
                // Starts at infinity so that an empty list of neighbours fails a comparison with
                // any tolerance instead of passing as a gap of zero.
                double gap = HUGE_VAL;
                for (Dag_node* node : beside) {
                    const zq_surface* surface = DAG_get_zq_surface(node);
                    double uv[2];
                    zq_cls_pt_srf(surface, place.data(), uv);
                    gap = std::min(gap, zq_pt_to_srf_error(surface, place.data(), uv));
                }
                most = std::max(most, gap);
            }
        return most;
    }
    // A circle in the middle of the panel, drawn in its parameters. Dividing by the size turns a
    // length into a share, for instance 40 / 200 = 0.2. This is only right for a square panel
    // whose parameters run from 0 to 1; on another one the circle would become an oval.
    static MO_Curve_on_Surface* ring(Dag_node* panel, double size, double radius) {
        const double centre[] = {0.5, 0.5, 0}, up[] = {0, 0, 1};
        return DAG_create_curve_on_surface(panel, zq_bs_cir_CrN(centre, radius / size, up, 2));
    }
    /// Upright, round a slot that was drawn as one curve of lines and arcs.
    static Dag_node* slotWall() {
        // The wall begins 20 below the floor's plane and is 60 high, so it ends at z = 40 and
        // crosses z = 0 all the way round. A fillet on a floor at z = 0 thus has wall on both
        // sides of its line.
        const double up[] = {0, 0, 1},
                     corners[][3] = {{-30, 10, -20}, {30, 10, -20}, {30, -10, -20}, {-30, -10, -20}};
        const double middles[][3] = {{30, 0, -20}, {-30, 0, -20}};
        // The pieces have to follow each other end to start for the merge: from (-30, -10) to (30,
        // -10), by half a turn round (30, 0) to (30, 10), back to (-30, 10), and by half a turn
        // round (-30, 0) to the start. Each joint is tangent, but the curvature jumps there from 0
        // to 1/10.
        zq_spline* outline = zq_bs_line_2pt(corners[3], corners[2]);
        for (zq_spline* next :
             {zq_bs_carc_ang(middles[0], up, 10, corners[2], 0, M_PI), zq_bs_line_2pt(corners[1], corners[0]),
              zq_bs_carc_ang(middles[1], up, 10, corners[0], 0, M_PI)})
            zq_bs_merge(outline, &next);
        // Owns the outline from here on and frees it when the function returns, which is after the
        // wall has been made from it.
        const ZqOwned<zq_spline> slot(outline);
        Dag_node* const wall = DAG_new_surface_node(zq_srf_extr_bs(slot.get(), up, 60, 0, 1), "wall");
        DAG_insert_below(VO_getWorld(), wall);
        return wall;
    }
    /// At the first wall, at the second one, and between them. They are made one after the other, beginning with any.
    std::array<Dag_node*, 3> filletsRound(Dag_node* floor, Dag_node* a, Dag_node* b,
                                          const std::array<double, 3>& radii, int first) {
        // The position in this table is what counts for callers: radii and results use the same
        // index. The fillet between floor and a is 0, the one between b and floor is 1, and the
        // one between both walls is 2, whichever was made first.
        Dag_node* const sides[][2] = {{floor, a}, {b, floor}, {a, b}};
        std::array<Dag_node*, 3> fillets;
        for (const int step : {0, 1, 2}) {
            // Goes round the table from the chosen start: with first = 2 the order is 2, 0, 1.
            // Each fillet trims its panels at once, so the later ones meet panels that are cut
            // already, and that is what tests vary with this.
            const int i = (first + step) % 3;
            auto made = std::make_unique<FilletSrf>();
            made->first = {sides[i][0]}, made->second = {sides[i][1]};
            made->settings.radius = radii[i], made->settings.trim = EndTrim::Surfaces;
            fillets[i] = install(std::move(made)).surfaces.at(0);
        }
        return fillets;
    }
    template <class Kind>
    static int run(std::unique_ptr<Kind> made, Kind*& kind) {
        // The pointer is taken before the object moves into the command, since made is empty
        // afterwards. It is valid for as long as the command keeps the object.
        kind = made.get();
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        // Hands back what the execution returned instead of checking it, so that callers can
        // expect a failure or leave the outcome open.
        return MO_cmd_execute(command);
    }
};

}  // namespace

/// A door is a face of its own on its panel's surface.
TEST_F(AskedFillets, LeanOnPanelsWithDoors) {
    // Two circles cut a ring out of the panel, which leaves a door in its middle and the panel
    // around it: two faces on one surface. The fillet along the border must trim the outer face
    // and leave the door alone.
    Dag_node* const panel = sheet({0, 0, 0}, {200, 0, 0}, {0, 200, 0});
    ring(panel, 200, 40), ring(panel, 200, 37);
    // A place between both circles, to pick the strip to be discarded: 38.5 lies half way between
    // 37 and 40, so the pick is at 0.5 + 0.1925 = 0.6925.
    const std::pair strip(0.5 + 38.5 / 200, 0.5);
    // An ASSERT inside of a lambda leaves only that lambda. If the trim fails, the failure is
    // recorded, but the test goes on with an uncut panel.
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&strip, 1})); });
    auto made = std::make_unique<FilletSrf>();
    made->first = {panel}, made->second = {sheet({0, 0, -30}, {0, 0, 80}, {200, 0, 0})};
    made->settings.trim = EndTrim::Surfaces;
    EXPECT_EQ(install(std::move(made)).surfaces.size(), 1u);
    // The door's middle, the panel 100 away from the wall, and a place 8 away from it, which the
    // fillet covers. The first two would differ if only one of the faces survived.
    EXPECT_TRUE(isThere(panel, 0.5, 0.5));
    EXPECT_TRUE(isThere(panel, 0.1, 0.5));
    EXPECT_FALSE(isThere(panel, 0.1, 0.04));
}

/// Round a boss that was drawn of lines and arcs the wall bends otherwise all at once. All runs on smoothly there, also where the radius
/// grows, and its offset stays in one piece. Sections that meet curvatures can't do that where they grow, and the fillet tells.
TEST_F(AskedFillets, RunOnSmoothlyFromLinesToArcs) {
    Dag_node *const floor = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0}), *const wall = slotWall();
    auto made = std::make_unique<FilletSrf>();
    made->first = {floor}, made->second = {wall}, made->settings.radius = 5;
    made->settings.trim = EndTrim::Surfaces;
    FilletSrf& fillet = install(std::move(made));
    ASSERT_EQ(fillet.surfaces.size(), 1u);
    // Looks the surface up anew at each call, because edits further down make the fillet again.
    const auto expectSmooth = [&] {
        // About a hundredth of a degree. Over the joints of lines and arcs a fillet may bend
        // otherwise at once, but its direction may not jump by more than this.
        constexpr double kCrease = 1.7e-4;  // radians
        EXPECT_EQ(fillet.command()->status, 0);
        EXPECT_TRUE(MS_creases(*DAG_get_zq_surface(fillet.surfaces[0]), true, kCrease).empty());
    };
    expectSmooth();

    auto thick = std::make_unique<SurfaceOffsetTool>();
    // The last one is taken by its value, because a braced list in a loop needs elements of one
    // type, and the other two are plain nodes.
    for (Dag_node* node : {floor, wall, fillet.surfaces[0].value})
        thick->surfaces.emplace_back(DagNodeInstance(node));
    thick->distance = 2;
    const SurfaceOffsetTool& back = install(std::move(thick));
    // One result for each of the three surfaces. A crease in the fillet would show here, too, as
    // an offset in more than one piece.
    EXPECT_EQ(back.resultsOn(0).size(), 3u);

    MO_ValueLaw growing;
    // The radius grows from 4 at the start of the line to 8 at its middle, so it changes along
    // lines and arcs alike.
    growing.add(0, 4), growing.add(0.5, 8);
    edit([&] {
        change(&fillet, &FilletSrf::law, growing), change(&fillet, &FilletSrf::isVariable, true);
        // The update belongs to the edit: fillet and offset have to be made anew before
        // expectSmooth and the count of results read them.
        MSG_send_update();
    });
    expectSmooth();
    EXPECT_EQ(back.resultsOn(0).size(), 3u);

    FilletSettings curved = fillet.settings;
    // The growing law stays in force here. It is the combination of sections that match curvature
    // with a radius that changes which can't run on smoothly, and the fillet has to report that
    // instead of returning success.
    curved.section = FilletSettings::Curvature, curved.continuityA = curved.continuityB = 2;
    edit([&] { change(&fillet, &FilletSrf::settings, curved), MSG_send_update(); });
    EXPECT_EQ(fillet.command()->status, FilletSrf::IsNotSmooth);
}

/// A fillet that ends along the borders has the same radii there as one that ends with its sides, and there is none beyond them.
TEST_F(AskedFillets, LawsRunFromEndToEndOfTheirSides) {
    // The floor is 50 deep and the wall 50 high. With askew = 15 the floor becomes a
    // parallelogram, so its ends no longer stand square to the line. The last row asks for a
    // radius of 70, more than either side can hold, and must give a status and no surface.
    const struct {
        double askew, from, to;
        int status;
    } cases[] = {{0, 5, 10, 0}, {15, 5, 10, 0}, {0, 70, 70, FilletSrf::HasNoRoom}};
    for (const int flow : {FilletSettings::EndsWithSides, FilletSettings::AlongEdges})
        for (const auto& [askew, from, to, status] : cases) {
            SCOPED_TRACE(testing::Message() << flow << ' ' << askew << ' ' << from);
            auto made = std::make_unique<FilletSrf>();
            made->first = {sheet({0, 0, 0}, {100, 0, 0}, {askew, 50, 0})};
            made->second = {sheet({0, 0, 0}, {0, 0, 50}, {100, 0, 0})};
            made->settings.startFlow = made->settings.endFlow = flow;
            made->isVariable = true, made->law.add(0, from), made->law.add(1, to);
            const FilletSrf& fillet = install(std::move(made), status);
            ASSERT_EQ(fillet.surfaces.size(), status == 0 ? 1 : 0);
            if (status != 0) continue;
            const zq_surface& s = *DAG_get_zq_surface(fillet.surfaces[0]);
            // With square ends the law's values are met where the line ends. With slanting ones
            // one side stops a little earlier than the other, and what the radius changes over
            // that bit is allowed for.
            const double within = askew == 0 ? 0.01 : 0.2;  // one side ends a little before the other
            // Between a level floor and an upright wall the fillet touches the wall as high as its
            // radius. The edge at the end of u lies on the second side, the wall, so its height
            // there reads the law directly: 5 at the start and 10 at the end.
            EXPECT_NEAR(at(s, s.u.end(), s.v.start())[2], from, within);
            EXPECT_NEAR(at(s, s.u.end(), s.v.end())[2], to, within);
        }
}

/// Round a thin pin through a ring, a large ball comes through a bend that is narrower than itself. Its fillet folds there.
TEST_F(AskedFillets, TellWhereTheyFold) {
    // The ring's tube reaches from 20 to 40 along the x axis. The pin, with radius 1, starts at x
    // = -10 in the opening and ends at 60, so it passes through the tube once, on one side of the
    // ring only.
    const double middle[] = {0, 0, 0}, up[] = {0, 0, 1}, from[] = {-10, 0, 0}, to[] = {60, 0, 0};
    Dag_node *const ring = DAG_new_surface_node(zq_srf_tor(middle, up, 30, 10), "ring"),
                    *const pin = DAG_new_surface_node(zq_srf_cyl(from, to, 1), "pin");
    for (Dag_node* node : {ring, pin}) DAG_insert_below(VO_getWorld(), node);
    // The same shapes are filleted twice, and the second time the first fillet is still there. The
    // small ball has to give no status, the large one has to say that its surface isn't smooth.
    for (const auto& [radius, status] : {std::pair(0.5, 0), {5., int{FilletSrf::IsNotSmooth}}}) {
        auto made = std::make_unique<FilletSrf>();
        made->first = {ring}, made->second = {pin}, made->settings.radius = radius;
        install(std::move(made), status);
    }
}

/// Round a boss on a slope a ball that keeps its width grows and shrinks. It does so steadily from lines to arcs.
TEST_F(AskedFillets, KeepTheirWidthSmoothly) {
    constexpr double kWidth = 8;
    auto made = std::make_unique<FilletSrf>();
    // The floor climbs from z = -20 to 20 over a length of 200, one in five. The angle between
    // floor and wall therefore changes all the way round the boss, and a ball with a fixed chord
    // has to change its radius with it.
    made->first = {sheet({-100, -100, -20}, {200, 0, 40}, {0, 200, 0})}, made->second = {slotWall()};
    made->settings.method = FilletSettings::ByChord, made->settings.chord = kWidth;
    const FilletSrf& fillet = install(std::move(made));
    ASSERT_EQ(fillet.surfaces.size(), 1u);
    const zq_surface& s = *DAG_get_zq_surface(fillet.surfaces[0]);
    // A tenth of a percent in radians, looser than for a fillet with one radius, since here the
    // radius itself changes along the line.
    EXPECT_TRUE(MS_creases(s, true, 1e-3).empty());
    for (int i = 0; i <= 100; ++i) {
        double ends[2][3];
        const double v = std::lerp(s.v.start(), s.v.end(), i / 100.);
        // Both ends of one section, at the same v. Their distance is the chord that was asked for,
        // which is to stay at 8 everywhere and not just at the spans' ends, hence the 101 places.
        zq_eval2_0(s.u.start(), v, &s, ends[0]), zq_eval2_0(s.u.end(), v, &s, ends[1]);
        EXPECT_NEAR(distance(qxLinear::Point(ends[0]), qxLinear::Point(ends[1])), kWidth, 0.02);
    }
}

/// Walls that aren't parallel to the line, end where it does or go on beyond it, perhaps at one end alone.
TEST_F(AskedFillets, SymmetricOnesTrimBothSides) {
    for (const double size : {1., 0.1})
        for (const auto& [before, behind] : {std::pair{0., 0.}, {20., 20.}, {0., 20.}})
            for (const double off : {0., 0.01, 6., -6.}) {
                SCOPED_TRACE(testing::Message() << size << ' ' << before << ' ' << behind << ' ' << off);
                Dag_node* const floor = sheet({0, 0, 0}, {200 * size, 0, 0}, {0, 100 * size, 0});
                // The wall drifts sideways by off over its length, and reaches from 30 below the
                // floor to 50 above it. All lengths are multiplied by size, so that both sizes
                // must leave the same shares.
                Dag_node* const wall = sheet({-before * size, 0, -30 * size}, {0, 0, 80 * size},
                                             {(200 + before + behind) * size, off * size, 0});
                auto made = std::make_unique<SymmetricFillet>();
                // The line on the floor is given, not the radius: at v = 0.2 it runs 20 from the
                // border of a floor that is 100 deep. What lies between it and the wall goes,
                // which leaves 0.8 of the floor whatever the wall does.
                made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.2)};
                made->second = {wall}, made->settings.trim = EndTrim::Surfaces;
                SymmetricFillet* fillet;
                EXPECT_EQ(run(std::move(made), fillet), 0);
                EXPECT_NEAR(left(floor), 0.8, 0.021);
                // A ball that touches two planes at a right angle is equally far from their
                // crossing on both. The wall is 20 from the line where it stands on the border,
                // and off / 2 nearer on average. With off = 6 that gives 17, so 47 of the wall's
                // 80 go and 0.4125 is left.
                const double mean = 20 - off / 2;
                EXPECT_NEAR(left(wall), 1 - (30 + mean) / 80, 0.03);
            }
}

/// Far from the origin rounding may lead the ball a hair beyond the wall's end, where its foot would stand still.
TEST_F(AskedFillets, SymmetricOnesEndCalmlyWhereTheirWallDoes) {
    // A cubic patch of 4 x 4 control points, all of them at offsets of 1000, 500 and 200 from the
    // origin. The floor sinks with the square of v and a little less where u is large, so the
    // ball's size isn't the same along the line.
    zq_surface* const panel = zq_bld_srf_Bez(3, 3, 3, 0);
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            const double u = i / 3., v = j / 3.,
                         place[] = {1000 + 100 * u, 500 + 60 * v, 200 + (0.05 * u - 1) * v * v};
            std::copy_n(place, 3, panel->cv(i, j));
        }
    Dag_node* const floor = DAG_new_surface_node(panel, "floor");
    DAG_insert_below(VO_getWorld(), floor);
    auto made = std::make_unique<SymmetricFillet>();
    made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.2)};
    // The wall starts in the floor's corner and is just as long in x, with a drift of 1 in y. Its
    // ends are thus flush with the floor's, and rounding decides on which side of them the ball's
    // foot comes to lie.
    made->second = {sheet({1000, 500, 180}, {0, 0, 70}, {100, 1, 0})};
    made->settings.trim = EndTrim::Surfaces;
    // A foot that stands still at the end forces the fit to refine there again and again. The
    // count of spans along the line is what shows this, as the shape itself would still look
    // right.
    EXPECT_LT(DAG_get_zq_surface(install(std::move(made)).surfaces.at(0))->v.spans, 20);
}

/// Between a line on the floor and a pipe beside it there is one ball, however large or small all of it is drawn.
TEST_F(AskedFillets, SymmetricOnesFindTheirSizeAtAnyScale) {
    struct Pipe {
        double height, radius, away;  // of the line from the pipe's axis
    };
    // A ball of radius r that touches the floor at the line and the pipe from outside fulfils
    // away² + (height - r)² = (r + radius)², so r = (away² + height² - radius²) / (2 (height +
    // radius)). The three pipes give 50 / 34 = 1.47, 280 / 44 = 6.36 and 25 / 60 = 0.42: a search
    // that starts from the pipe's size or the distance must go far down.
    for (const Pipe& pipe : {Pipe{5, 12, 13}, {10, 12, 18}, {5, 25, 25}})
        for (const double scale : {0.1, 1., 10.}) {
            SCOPED_TRACE(testing::Message() << pipe.radius << " " << scale);
            Dag_node* const floor = sheet({0, 0, 0}, {100 * scale, 0, 0}, {0, 100 * scale, 0});
            // The line on the floor is at y = 50, so the axis lies away beside it. Scaling happens
            // last, on floor, axis and radius alike, which keeps the proportions and so tests only
            // the size.
            const double y = 50 - pipe.away, from[] = {0, y * scale, pipe.height * scale},
                         to[] = {100 * scale, y * scale, pipe.height * scale};
            Dag_node* const round = DAG_new_surface_node(zq_srf_cyl(from, to, pipe.radius * scale), "pipe");
            DAG_insert_below(VO_getWorld(), round);
            auto made = std::make_unique<SymmetricFillet>();
            made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.5)};
            // Only whether a ball is found matters here, so nothing is trimmed and each round
            // starts with fresh shapes.
            made->second = {round}, made->settings.trim = EndTrim::None;
            EXPECT_EQ(install(std::move(made)).surfaces.size(), 1u);
        }
}

/// Half of the line has no wall beside it, or the wall is too low at its end.
TEST_F(AskedFillets, SymmetricOnesTellWhatTheyMiss) {
    for (const double length : {100., 200.}) {
        Dag_node* const floor = sheet({0, 0, 0}, {200, 0, 0}, {0, 100, 0});
        auto made = std::make_unique<SymmetricFillet>();
        made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.2)};
        made->second = {sheet({0, 0, -30}, {0, 0, 52}, {length, 0, length < 200 ? 0. : -4.})};
        made->settings.trim = EndTrim::Surfaces;
        install(std::move(made), SymmetricFillet::HasNoRoom);
        // A fillet without room must leave its panels alone. The share is exactly 1 only if none
        // of the looks found a hole.
        EXPECT_EQ(left(floor), 1);
    }
}

/// Walls over a ring of sides that bow, on a floor that may end before the mitres do: one surface, or two for each side, some of them
/// turned round. Every corner closes, or the status tells.
class WalledFillets : public AskedFillets, public testing::WithParamInterface<bool> {
 protected:
    // Cuts the wall along its length into pieces of half a unit. Sides take one unit of u each, so
    // every side falls into two parts, and the joints lie both at corners and in the middle of
    // sides. The parts belong to the nodes that are made of them.
    static std::vector<Dag_node*> halves(const zq_surface& wall) {
        std::vector<Dag_node*> parts;
        // Steps of 0.5 are exact in binary, so this ends precisely at the last knot, without a
        // sliver from rounding.
        for (double from = wall.u.start(); from < wall.u.end(); from += 0.5) {
            zq_surface* const part =
                MS_trim_to_edge_range(&wall, SurfaceEdge{.constantV = true}, from, from + 0.5);
            // Turns the second of every three parts upside down by exchanging its lower and upper
            // row of points, which reverses its normal. The condition doesn't change within the
            // loop, since the part is added only afterwards. It relies on the wall having just two
            // rows.
            for (int i = 0; i < part->u.cvCount() && parts.size() % 3 == 1; ++i)
                std::swap_ranges(part->cv(i, 0), part->cv(i, 0) + 3, part->cv(i, 1));
            parts.push_back(add(part));
        }
        return parts;
    }
    static Dag_node* add(zq_surface* wall) {
        Dag_node* const node = DAG_new_surface_node(wall, "wall");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
};
// Runs every ring twice: with false the wall is one surface, with true it comes in the parts that
// halves makes.
INSTANTIATE_TEST_SUITE_P(, WalledFillets, testing::Bool());
// Builds a wall over each ring, fillets it with the floor, and then checks three things: how much
// each wall loses, that there are at least two pieces, and that both ends of every piece lie on
// some other piece. The last one is what a closed corner means here.
TEST_P(WalledFillets, CloseTheirCorners) {
    struct Ring {
        std::vector<std::array<double, 2>> corners;
        double bow;    // of each side, by its length
        // Measured along x from the corner at -50. In the square an offset of 10 meets its
        // neighbour 10 * √2 = 14.1 away from the corner, so a floor that goes 40 further holds the
        // whole mitre, while one with 8 ends in the midst of it.
        double floor;  // beyond the first corner
        double radius;
    };
    // The corners run counterclockwise, which makes the bow below point outwards when it is
    // positive.
    const std::vector<std::array<double, 2>> square{{-50, 0}, {0, -50}, {50, 0}, {0, 50}};
    for (const Ring& ring : {Ring{square, 0, 40, 10},
                             {square, 0.05, 40, 10},
                             {square, -0.05, 40, 10},
                             Ring{square, 0, 8, 10},
                             {square, 0.03, 8, 10},
                             // So much of a bend that sections hardly follow it
                             {{{0, 0}, {88, 0}, {88, 55}, {0, 55}}, 0.12, 60, 28},
                             {{{0, 0}, {88, 0}, {88, 55}, {0, 55}}, 0.15, 60, 28},
                             // Two arcs, which meet in two corners; a drop, which has one
                             Ring{{{-50, 0}, {50, 0}}, 0.4, 60, 10},
                             {{{-50, 0}}, 0, 60, 10}}) {
        SCOPED_TRACE(testing::Message() << ring.corners.size() << ' ' << ring.bow << ' ' << ring.floor);
        const int count = static_cast<int>(ring.corners.size());
        // Cubic along the ring and linear upwards, with 3 * count + 1 columns of points: one cubic
        // piece for each side.
        zq_surface* const s = zq_bld_srf(3, 3, 1, 3 * count - 2, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->v.knots = {0, 1}, s->u.knots.clear();
        // Each whole number appears three times, as often as the degree. Neighbouring pieces then
        // share just their end point and may meet at any angle, which is what makes the corners
        // sharp.
        for (int i = 0; i <= count; ++i) s->u.knots.insert(s->u.knots.end(), 3, i);
        for (int i = 0; i <= 3 * count; ++i) {
            // The index wraps round, so the last point falls on the first corner again and the
            // ring closes.
            const auto &from = ring.corners[i / 3 % count], &to = ring.corners[(i / 3 + 1) % count];
            // The two inner points of a side are moved across it by 4/3 of the bow. At its middle
            // a cubic follows such points by three quarters, so the side bulges by exactly bow
            // times its length: 0.05 on a side of 70.7 gives 3.5.
            const double x = to[0] - from[0], y = to[1] - from[1], share = i % 3 / 3.,
                         out = i % 3 ? 4 * ring.bow / 3 : 0;
            double place[] = {from[0] + share * x + out * y, from[1] + share * y - out * x};
            // With a single corner both ends of the side coincide and the formula above would
            // yield a point. These two inner points draw a loop that leaves (-50, 0) and comes
            // back to it at an angle.
            if (count == 1 && i % 3) place[0] = 80, place[1] = i == 1 ? -60 : 60;
            for (const int j : {0, 1}) {
                double* const cv = s->cv(i, j);
                cv[0] = place[0], cv[1] = place[1], cv[2] = 40 * j;
            }
        }
        // Frees the wall's original at the end of the round. The node below gets a copy for that
        // reason, and halves makes surfaces of its own.
        const ZqOwned<zq_surface> whole(s);
        const std::vector<Dag_node*> walls = GetParam() ? halves(*s) : std::vector{add(zq_copy(s))};
        Dag_node* const floor = sheet({-50 - ring.floor, -120, 0}, {240, 0, 0}, {0, 240, 0});
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second.assign(walls.begin(), walls.end());
        made->settings.radius = ring.radius, made->settings.trim = EndTrim::Surfaces;
        FilletSrf* fillet;
        EXPECT_EQ(run(std::move(made), fillet), 0);
        // At least two pieces are needed for the check below: with one alone there is no other to
        // compare with, and its gap would stay infinite.
        ASSERT_GE(fillet->surfaces.size(), 2u);
        // The wall stands on the floor and is 40 high, and the fillet takes as much of it as its
        // radius: 0.75 is left for a radius of 10, and 0.3 for 28.
        for (Dag_node* wall : walls) EXPECT_NEAR(left(wall), 1 - ring.radius / 40, 0.03);
        for (Dag_node* piece : fillet->surfaces) {
            const zq_surface& its = *DAG_get_zq_surface(piece);
            for (const double v : {its.v.start(), its.v.end()})
                for (const double u : {0., 0.3, 0.7, 1.}) {
                    // Four places across each end of a piece, both corners among them. A mitre
                    // that matches at its middle but opens at floor or wall would show there.
                    const auto place = at(its, std::lerp(its.u.start(), its.u.end(), u), v);
                    double gap = HUGE_VAL;
                    for (Dag_node* other : fillet->surfaces) {
                        double uv[2];
                        // Without this a piece would be compared with itself, and each gap would
                        // be zero.
                        if (other == piece) continue;
                        zq_cls_pt_srf(DAG_get_zq_surface(other), place.data(), uv);
                        gap = std::min(gap, zq_pt_to_srf_error(DAG_get_zq_surface(other), place.data(), uv));
                    }
                    EXPECT_LT(gap, 2 * fillet->settings.tolerances.gap) << place[0] << ' ' << place[1];
                }
        }
    }
}

/// A wall that turns by a twentieth of a degree counts as smooth.
TEST_F(AskedFillets, SymmetricOnesPassSmoothJoints) {
    // A drift of 0.04 over the second sheet's length of 50 is an angle of 0.046 degrees. Both
    // signs are tried, since the walls then meet in a hollow once and in a ridge once.
    for (const double turned : {0.04, -0.04}) {
        Dag_node* const floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
        auto made = std::make_unique<SymmetricFillet>();
        made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.2)};
        made->second = {sheet({0, 0, -30}, {0, 0, 80}, {50, 0, 0}),
                        sheet({50, 0, -30}, {0, 0, 80}, {50, turned, 0})};
        made->settings.trim = EndTrim::Surfaces;
        install(std::move(made));
        EXPECT_NEAR(left(floor), 0.8, 0.021) << turned;
    }
}

/// Round rectangles with soft corners, as recesses and bosses have them, on a slanting floor in one part or four. They are there once, and
/// trim wherever the wall comes back to its start.
TEST_F(AskedFillets, RunAllRoundSoftOutlines) {
    const struct {
        // Length is half of the outline's, and corner the radius of its arcs, both at z = 0. The
        // wall spreads by lean for each unit of height, and the floor climbs by slope along x.
        double length, corner, lean, slope, radius;
        bool isInside, isParted;
    } cases[] = {{80, 26, 0, 0, 1, false, false},
                 {80, 26, 0, 0, 3, false, false},
                 {180, 26, 0.3, -0.08, 4, false, false},
                 {180, 26, 0, -0.08, 4, true, false},
                 // The ball turns at once where it comes to a corner that is hardly wider.
                 {80, 15, -0.2, -0.08, 9, true, false},
                 // Far longer than it is wide
                 {80, 15, 0, 0, 1, false, true},
                 {180, 26, -0.2, 0.05, 1.3, false, true}};
    for (const auto& [length, corner, lean, slope, radius, isInside, isParted] : cases) {
        SCOPED_TRACE(testing::Message() << length << ' ' << corner << ' ' << lean << ' ' << radius);
        constexpr double kWidth = 50, kHigh = 40, kRise = 0.15;
        // Rational and of degree 2 along u, with 17 columns: four for each quarter, and a last one
        // that repeats the first.
        zq_surface* const s = zq_bld_srf(3, 2, 1, 15, 1, 1, ZQ_FORM_CLOSED, ZQ_FORM_OPEN);
        // Halving whole numbers gives 0, 0, 1, 1 and so on up to 8, 8. With knots in pairs each of
        // the eight pieces is one line or one exact quarter of a circle.
        for (int i = 0; i < s->u.knotCount(); ++i) s->u.knots[i] = i / 2;
        s->v.knots = {0, 1};
        for (const int j : {0, 1})
            for (int i = 0; i < s->u.cvCount(); ++i) {
                // Of the four columns in a quarter, steps 0 to 2 draw a straight side and step 3
                // is the arc's middle point, in the corner of the surrounding rectangle. The arc
                // ends at step 0 of the next quarter. Out is the axis on which that side keeps its
                // distance.
                const int quarter = i / 4 % 4, step = i % 4, out = quarter % 2;  // a line, and an arc
                const double high = j ? kHigh : -kHigh;
                // The outer size grows with height, but the straight part stays the same, so it is
                // the arcs that take up the lean. With corner 26 and lean 0.3 their radius is 14
                // at the bottom and 38 at the top.
                const double to[] = {length + lean * high, kWidth + lean * high},
                             straight[] = {length - corner, kWidth - corner},
                             signs[] = {quarter % 3 == 0 ? 1. : -1., quarter < 2 ? 1. : -1.};
                // The weight that makes a quadratic piece over a right angle a true circle, the
                // cosine of half that angle.
                const double weight = step == 3 ? std::sqrt(0.5) : 1;
                double* const cv = s->cv(i, j);
                // Coordinates are stored multiplied by their weight. For length 80, corner 26 and
                // no lean the first quarter has the points (80, -24), (80, 0), (80, 24) and (80,
                // 50), and the next one starts at (54, 50): an arc of radius 26.
                cv[out] = weight * signs[out] * to[out];
                cv[!out] = weight * signs[!out] * (step == 3 ? to[!out] : (step - 1) * straight[!out]);
                cv[2] = weight * high, cv[3] = weight;
            }
        Dag_node* const wall = DAG_new_surface_node(s, "wall");
        DAG_insert_below(VO_getWorld(), wall);
        // For a floor in four parts the joints lie at x = 10 and y = -7, away from the outline's
        // symmetry. For one in a single piece the middle value equals the last one.
        const double ends[] = {-length - 60, isParted ? 10 : length + 60, length + 60},
                     sides[] = {-100, isParted ? -7. : 100, 100};
        auto made = std::make_unique<FilletSrf>();
        for (const int i : {0, 1})
            for (const int k : {0, 1}) {
                const double x = ends[i], y = sides[k], along = ends[i + 1] - x, across = sides[k + 1] - y;
                // A floor in one piece gets empty second parts, which are left out here, so both
                // kinds are built by the same loops.
                if (along > 0 && across > 0)
                    made->first.emplace_back(sheet({x, y, slope * x + kRise * y}, {along, 0, slope * along},
                                                   {0, across, kRise * across}));
            }
        made->second = {wall}, made->isSecondFlipped = isInside;
        made->settings.radius = radius, made->settings.trim = EndTrim::Surfaces;
        EXPECT_EQ(install(std::move(made)).surfaces.size(), 1u);
        // The wall reaches from -40 to 40 and the floor's heights cancel out round the symmetric
        // outline, so half of it lies below. The fillet takes its radius on top of that: for 9 it
        // leaves 0.5 - 9 / 80 = 0.39.
        EXPECT_NEAR(left(wall), 0.5 - radius / (2 * kHigh), 0.03);
    }
}

/// Trims have left two parts of a post, which meet at its seam: a ball doesn't roll from one to the other on what is gone.
TEST_F(AskedFillets, StopWhereTheirWallIsGone) {
    const double low[] = {0, 0, -10}, high[] = {0, 0, 40};
    zq_surface* const post = zq_srf_cyl(low, high, 20);
    Dag_node* const wall = DAG_new_surface_node(post, "wall");
    DAG_insert_below(VO_getWorld(), wall);
    // Turns shares of the post's surface into its parameters. In this test the name hides the
    // helper of the same name that evaluates a surface.
    const auto at = [&](double u, double v) {
        return std::pair(std::lerp(post->u.start(), post->u.end(), u),
                         std::lerp(post->v.start(), post->v.end(), v));
    };
    for (const bool atEnd : {false, true}) {
        // Each line runs from the seam at 0.6 of the height down to the lower border, to 0.42 from
        // one side and to 0.58 from the other. Everything above them goes, and a wedge stays on
        // either side of the seam.
        const auto from = at(atEnd, 0.6), to = at(atEnd ? 0.58 : 0.42, 0);
        const double ends[][2] = {{from.first, from.second}, {to.first, to.second}};
        DAG_create_curve_on_surface(wall, zq_bs_line_2pt(ends[0], ends[1], 2));
    }
    const std::pair gone = at(0.5, 0.5);
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(wall, TrimSide::Discard, {&gone, 1})); });
    auto made = std::make_unique<FilletSrf>();
    made->first = {sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0})}, made->second = {wall};
    made->settings.radius = 5;
    FilletSrf* fillet;
    // What the command returns is left open here. Only how far the one surface runs is of
    // interest.
    run(std::move(made), fillet);
    ASSERT_EQ(fillet->surfaces.size(), 1u);
    const zq_surface& s = *DAG_get_zq_surface(fillet->surfaces[0]);
    // The ball touches the post at z = 5, which is 0.3 of its height, where each wedge still spans
    // 0.42 / 2 = 0.21 of the turn, together 0.42. The full length is taken halfway between the
    // lines at 20 and 25, so the bound of 0.45 leaves a little room but excludes a fillet that
    // goes all the way round.
    EXPECT_LT(s.v.end() - s.v.start(), 0.45 * 2 * std::numbers::pi * 22.5);
}

// The wall has a corner in its middle, where its two halves turn by about 18 degrees. The fillet
// along a given line can't close there, so it has to report the open corner and leave the floor
// untrimmed.
TEST_F(AskedFillets, SymmetricOnesTellOfCornersTheyCantTurn) {
    Dag_node* const floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    // Linear in both directions with two spans along the wall, so that the corner lies inside of
    // one surface instead of at a joint of two.
    zq_surface* const s = zq_bld_srf(3, 1, 1, 2, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    s->u.knots = {0, 1, 2}, s->v.knots = {0, 1};
    // The plan runs through (0, 8), (50, 0) and (100, 8), while the line on the floor is at y =
    // 20. The wall is upright and 40 high.
    for (const int i : {0, 1, 2})
        for (const int j : {0, 1})
            s->cv(i, j)[0] = 50 * i, s->cv(i, j)[1] = i == 1 ? 0 : 8, s->cv(i, j)[2] = 40 * j;
    Dag_node* const wall = DAG_new_surface_node(s, "wall");
    DAG_insert_below(VO_getWorld(), wall);
    auto made = std::make_unique<SymmetricFillet>();
    made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0.2)};
    made->second = {wall}, made->settings.trim = EndTrim::Surfaces;
    made->isSecondFlipped = true;
    install(std::move(made), SymmetricFillet::HasOpenCorner);
    EXPECT_EQ(left(floor), 1);
}

/// Round corners that are drawn with control points the wall turns fast, and its fillet with it.
TEST_F(AskedFillets, LeaveSoftCornersSmoothly) {
    // Control points of a cubic, not places on it. They crowd together near (20, -40), so the
    // curve makes its right angle within a short stretch there, without any joint in tangent.
    const double corner[][2] = {{-60, -40}, {-20, -40}, {10, -40}, {20, -40}, {20, -30}, {20, 0}, {20, 60}};
    const struct {
        double lean, radius;
        bool isInside;
    } cases[] = {{0, 4, false}, {0.25, 2, true}, {0.25, 8, false}};
    for (const auto& [lean, radius, isInside] : cases) {
        SCOPED_TRACE(testing::Message() << lean << ' ' << radius);
        Dag_node* const floor = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        const ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 4, 0, ZQ_FORM_OPEN, 1));
        // The wall starts 30 below the floor, so the floor's plane crosses it in its midst, also
        // when it leans.
        for (int i = 0; i < 7; ++i)
            line->cv(i)[0] = corner[i][0], line->cv(i)[1] = corner[i][1], line->cv(i)[2] = -30;
        const double up[] = {lean, 0, 1};
        Dag_node* const wall = DAG_new_surface_node(zq_srf_extr_bs(line.get(), up, 80, 0, 1), "wall");
        DAG_insert_below(VO_getWorld(), wall);
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second = {wall}, made->isSecondFlipped = isInside;
        made->settings.radius = radius;
        const zq_surface& fillet = *DAG_get_zq_surface(install(std::move(made)).surfaces.at(0));
        // 500 places along the edge on the wall, each in the middle of its step. The corner takes
        // up only a small part of the line, and few places could step over it.
        for (int i = 0; i < 500; ++i) {
            double P[4], uv[2];
            qxLinear::Vector own, its;
            zq_eval2_0normal(fillet.u.end(), std::lerp(fillet.v.start(), fillet.v.end(), (i + 0.5) / 500),
                             &fillet, P, own.data());
            ASSERT_EQ(qxZQ::closestPoint(DAG_get_zq_surface(wall), P, uv), 0);
            zq_eval_srf_n(uv[0], uv[1], DAG_get_zq_surface(wall), its.data());
            // The cross product of two unit normals is as long as the sine of the angle between
            // them. It is small also when they point in opposite ways, so it doesn't matter how
            // fillet and wall are oriented.
            ASSERT_LE(cross(own, its).length(), get_continuity_angle_tolerance()) << i;
        }
    }
}

// Both borders lie on one straight line, from x = 0 to 50 and from 80 to 130. A surface from one
// to the other would have no width, so both kinds of blend must answer with a status of their own
// instead of a degenerate surface.
TEST_F(AskedFillets, BlendsNeedAGap) {
    // A flat sheet that starts at x, picked on its border y = 0.
    const auto edge = [](double x) {
        return MoContact(DagNodeInstance(sheet({x, 0, 0}, {50, 0, 0}, {0, 60, 0})), MO_CmdContact::AtV, 0);
    };
    auto classic = std::make_unique<BlendSurface>();
    classic->first = {edge(0)}, classic->second = {edge(80)};
    install(std::move(classic), BlendSurface::HasNoBlend);
    auto free = std::make_unique<FreeformBlend>();
    free->first = {edge(0)}, free->second = {edge(80)};
    install(std::move(free), FreeformBlend::HasNoSurface);
}

// The wall stands out by 20 beyond the floor at both ends. The fillet must trim all of it and not
// only the part beside the floor, since what lies below the line would otherwise hang on at the
// overhanging ends.
TEST_F(AskedFillets, RunOnAlongLongerWalls) {
    Dag_node* const floor = sheet({0, 0, 0}, {200, 0, 0}, {0, 100, 0});
    Dag_node* const wall = sheet({-20, 0, -30}, {0, 0, 80}, {240, 0, 0});
    auto made = std::make_unique<FilletSrf>();
    made->first = {floor}, made->second = {wall};
    made->settings.trim = EndTrim::Surfaces, made->settings.startFlow = made->settings.endFlow = 0;
    FilletSrf* fillet;
    EXPECT_EQ(run(std::move(made), fillet), 0);
    // The radius is not set, and these shares count on a default of 10: that takes 10 of the
    // floor's depth of 100, and 30 + 10 of the wall's 80.
    EXPECT_NEAR(left(floor), 0.9, 0.021);
    EXPECT_NEAR(left(wall), 0.5, 0.021);
}

/// The longer wall ends below the fillet, however far the corner lies from where a fillet leaves it.
TEST_F(AskedFillets, EndBesideShorterWallsAtAnyAngle) {
    for (const double angle : {15., 25., 35., 60., 110.}) {
        // The ball touches both sides at radius / tan(angle / 2) from their crossing. Choosing the
        // radius as reach * tan(angle / 2) puts that at 10 for every angle, so the expected shares
        // don't depend on the angle either; for 60 degrees the radius is 5.77.
        const double radians = angle * std::numbers::pi / 180, reach = 10;
        Dag_node* const floor = sheet({0, 0, 0}, {0, 140, 0}, {20, 0, 0});
        Dag_node* const wall =
            sheet({0, 0, 0}, {0, 100, 0}, {20 * std::cos(radians), 0, 20 * std::sin(radians)});
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second = {wall};
        made->isFirstFlipped = true;  // what lies between them
        made->settings.radius = reach * std::tan(radians / 2), made->settings.trim = EndTrim::Surfaces;
        FilletSrf* fillet;
        EXPECT_EQ(run(std::move(made), fillet), 0) << angle;
        // The floor is 140 long but the wall only 100. Half of its width of 20 goes, and only
        // beside the wall: 1 - 100 / 140 / 2 = 0.643. Trimming it on to its end would leave 0.5.
        EXPECT_NEAR(left(floor), 1 - 100. / 140 / 2, 0.021) << angle;
        EXPECT_NEAR(left(wall), 0.5, 0.021) << angle;
    }
}

/// Its line on the wall ends long before the floor's corner, and the wall goes on a little behind that.
TEST_F(AskedFillets, TrimWallsOfFloorsThatEndAskew) {
    for (const double over : {1., 3., 6.}) {
        // A parallelogram: its far border is shifted by -40, so the ends run at 45 degrees to the
        // line. The fillet's line on the floor is therefore 5 further back at that end than the
        // corner is.
        Dag_node* const floor = sheet({0, 0, 0}, {100, 0, 0}, {-40, 40, 0});
        Dag_node* const wall = sheet({0, 0, -20}, {0, 0, 80}, {100 + over, 0, 0});
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second = {wall};
        made->settings.radius = 5, made->settings.trim = EndTrim::Surfaces;
        install(std::move(made));
        EXPECT_NEAR(left(floor), 35. / 40, 0.021) << over;
        // The wall loses 20 below the floor and 5 for the radius, of 80 in all, and does so over
        // its whole length, including the part that sticks out by over.
        EXPECT_NEAR(left(wall), 55. / 80, 0.021) << over;
    }
}

/// Narrow strips lie below it from border to border, where it has no line, or behind the wall: they go as they would with the rest in one
/// piece. Where it ends right at a joint, the next strip stays whole, or becomes so again.
TEST_F(AskedFillets, TakeStripsThatTheyPassOver) {
    const double reach = 10;
    // Marks the rows that keep the usual round section. Shares of a crown are 0 or more, so -1
    // can't be one of them.
    constexpr double kRound = -1;
    const struct {
        double angle, joint;
        bool isOuterFirst;      // of two strips, the first one has what lies on their joint
        double crown = kRound;  // of a ruled one
    } cases[] = {{90, 7, false},    {40, reach, false}, {110, reach, false},     {90, 7, true},
                 {90, 7, false, 0}, {60, 7, true, 0.3}, {120, reach, false, 0.5}};
    for (const auto& [angle, joint, isOuterFirst, crown] : cases) {
        SCOPED_TRACE(testing::Message() << angle << " crown " << crown);
        // Borders of the strips, as distances from the corner. The first strip, from -5 to 0, lies
        // behind the wall, and the one from 6 to joint is narrower than the fillet. With joint =
        // reach the line falls exactly on the border between the last two.
        const double ends[] = {-5, 0, 6, joint, 40}, radians = angle * std::numbers::pi / 180;
        const qxLinear::Vector up(std::cos(radians), 0, std::sin(radians));
        std::vector<Dag_node*> strips, steps;
        for (int i = 0; i < 4; ++i) {
            const double from = ends[i], wide = ends[i + 1] - from;
            strips.push_back(sheet({from, 0, 0}, {wide, 0, 0}, {0, 50, 0}));
            // The wall starts at the corner, so it has no strip behind it: steps has one entry
            // less, and steps[i - 1] belongs to strips[i].
            if (i > 0)
                steps.push_back(
                    sheet({from * up[0], 0, from * up[2]}, {0, 50, 0}, {wide * up[0], 0, wide * up[2]}));
        }
        auto made = std::make_unique<FilletSrf>();
        made->first.assign(strips.begin(), strips.end()), made->second.assign(steps.begin(), steps.end());
        // Only the order in which the sides are given changes. The strips themselves keep their
        // index, so the check below needs no change.
        if (isOuterFirst) std::ranges::reverse(made->first), std::ranges::reverse(made->second);
        made->settings.radius = reach * std::tan(radians / 2), made->settings.trim = EndTrim::Surfaces;
        if (crown != kRound) {
            made->settings.section = FilletSettings::Ruled;
            made->settings.crown = FilletSettings::ProportionalCrown, made->settings.crownShare = crown;
        }
        FilletSrf& fillet = install(std::move(made));
        // Down to 6 and back again. With 6 the line lies on the joint between the second and the
        // third strip: the third one has to become whole again, and has to go once more
        // afterwards.
        for (const double edited : {reach, 6., reach}) {
            SCOPED_TRACE(edited);
            FilletSettings settings = fillet.settings;
            settings.radius = edited * std::tan(radians / 2);
            change(&fillet, &FilletSrf::settings, settings);
            MSG_send_update();
            EXPECT_EQ(fillet.command()->status, 0);
            for (int i = 0; i < 4; ++i) {
                // The share of the strip beyond the line, held between none and all. With joint 7
                // and reach 10 the first three strips give 0 and the last one (40 - 10) / 33 =
                // 0.91; with reach 6 the third gives 1.
                const double stays = std::clamp((ends[i + 1] - edited) / (ends[i + 1] - ends[i]), 0., 1.);
                // The first strip has no partner on the wall, so it stands here twice. A strip
                // that is trimmed away altogether is told by its node, not by sampling, and counts
                // as 0.
                for (Dag_node* strip : {strips[i], i > 0 ? steps[i - 1] : strips[i]})
                    EXPECT_NEAR(DAG_is_trimmed_away(strip) ? 0 : left(strip), stays, 0.021) << i;
            }
        }
    }
}

/// Round a post on a floor of tiles: those in its middle have no line of the fillet, and go all the same, as on a floor in one piece.
TEST_F(AskedFillets, TakeTilesInTheMiddleOfAPost) {
    constexpr double kWide = 24, kDeep = 18;
    std::vector<Dag_node*> tiles;
    // Five by five tiles round the origin, 120 by 90 in all. The post stands in the middle of the
    // central tile.
    for (int i = 0; i < 25; ++i)
        tiles.push_back(
            sheet({kWide * (i % 5 - 2.5), kDeep * (i / 5 - 2.5), 0}, {kWide, 0, 0}, {0, kDeep, 0}));
    const double low[] = {0, 0, -10}, high[] = {0, 0, 60};
    Dag_node* const post = DAG_new_surface_node(zq_srf_cyl(low, high, 12), "post");
    DAG_insert_below(VO_getWorld(), post);
    auto made = std::make_unique<FilletSrf>();
    made->first.assign(tiles.begin(), tiles.end()), made->second = {post};
    made->settings.radius = 3, made->settings.trim = EndTrim::Surfaces;
    const FilletSrf& fillet = install(std::move(made));
    // With radius 12 the line on the floor has radius 15 and runs exactly through the corners of
    // the central tile at (12, 9), since 12² + 9² = 15². The larger radii take whole tiles which
    // the line doesn't touch, and going back must return them.
    for (const double radius : {12., 15., 6., 20., 35., 15.}) {
        SCOPED_TRACE(radius);
        edit([&] {
            DAG_replace_zq_surface(post, zq_srf_cyl(low, high, radius));
            // The post was replaced directly, so it has to be announced as changed before the
            // update, or the fillet wouldn't know that it has to follow.
            MSG_send_dag_modified_geometry(post), MSG_send_update();
        });
        EXPECT_EQ(fillet.command()->status, 0);
        // The line on the floor is a circle that is 3 wider than the post. For 12 the floor loses
        // 706.9 of its 10800. The tolerance of 0.1 is far below the size of one tile, so a single
        // one left behind fails this.
        const double foot = std::numbers::pi * (radius + 3) * (radius + 3);
        EXPECT_NEAR(PatchworkTrims::areaOf(tiles), 25 * kWide * kDeep - foot, 0.1);
    }
}

/// On a bulging wall the fillet ends before the border, and its line runs on to there, also where a joint below it is nearer.
TEST_F(AskedFillets, EndOnWallsInPartsAsOnWholeOnes) {
    // A strip of the wall between two heights. Its plan is an arc over a length of 60 that bulges
    // by 3, and all strips share it, so together they have the same shape as one that runs from
    // -40 to 40.
    const auto band = [](double from, double to) {
        const auto arc = [](double z) {
            const double first[] = {0, 0, z}, middle[] = {3, 30, z}, last[] = {0, 60, z};
            return ZqOwned<zq_spline>(zq_bs_carc_3pt(first, middle, last));
        };
        Dag_node* const node =
            DAG_new_surface_node(zq_srf_rule(arc(from).get(), arc(to).get(), 0, 1), "band");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    double whole = 0;
    // The wall in one piece has to come first, since its area is what the others are compared
    // with. In the last row a joint lies at the floor's height and another at 12, below the line
    // of a ball with radius 15.
    for (const std::vector<double>& joints :
         {std::vector<double>{-40, 40}, {-40, 10, 40}, {-40, 0, 12, 40}}) {
        std::vector<Dag_node*> wall;
        for (size_t i = 1; i < joints.size(); ++i) wall.push_back(band(joints[i - 1], joints[i]));
        auto made = std::make_unique<FilletSrf>();
        made->first = {sheet({-40, 0, 0}, {80, 0, 0}, {0, 60, 0})};
        made->second.assign(wall.begin(), wall.end());
        made->settings.radius = 15, made->settings.trim = EndTrim::Surfaces;
        install(std::move(made));
        const double area = PatchworkTrims::areaOf(wall);
        // The reference is set from the first round, which then compares with itself and passes.
        // The rounds after it are the ones that test something.
        if (wall.size() == 1) whole = area;
        EXPECT_NEAR(area, whole, 0.5) << wall.size();
    }
}

/// A tab ends before its plate does, and stands on the edge of that or crosses it: the plate loses what lies below the fillet and behind the
/// tab, and nothing beside that.
TEST_F(AskedFillets, LeavePlatesBesideTheirTabs) {
    constexpr double kRadius = 10;
    // How far the tab ends before the plate on either side, and how far the plate goes on behind
    // it. The small values of beside are less than the radius of 10, the largest is more.
    const struct {
        double beside, behind;
    } tabs[] = {{3, 0}, {5, 0}, {8, 0}, {20, 0}, {3, 10}, {20, 10}, {8, 15}};
    for (const auto& [beside, behind] : tabs) {
        Dag_node* const plate = sheet({0, -behind, 0}, {100, 0, 0}, {0, 60 + behind, 0});
        const double wide = 100 - 2 * beside;
        auto made = std::make_unique<FilletSrf>();
        made->first = {plate}, made->second = {sheet({beside, 0, 0}, {wide, 0, 0}, {0, 0, 50})};
        made->isSecondFlipped = true;
        made->settings.radius = kRadius, made->settings.trim = EndTrim::Surfaces;
        install(std::move(made));
        // Over the tab's length the plate loses the radius and what lies behind, and elsewhere
        // nothing. For beside 8 and behind 15 the tab is 84 long: 7500 - 84 * 25 = 5400.
        EXPECT_NEAR(PatchworkTrims::areaOf(plate), 100 * (60 + behind) - wide * (kRadius + behind), 0.1)
            << beside << ' ' << behind;
    }
}

/// A post gets another outline, which may run the other way round and begin elsewhere: the fillet stays outside, on walls that were drawn
/// as such, and on those that stand on a drawn ring.
TEST_F(AskedFillets, StayOutsidePostsThatAreDrawnAnew) {
    constexpr double kRadius = 3, kHigh = 60;
    // A unit circle that is stretched along x and y. Turning its axis over makes it run the other
    // way round, with the same shape.
    const auto oval = [](double a, double b, bool isBack) {
        const double middle[] = {0, 0, -20}, up[] = {0, 0, isBack ? -1. : 1.};
        zq_spline* const ring = zq_bs_cir_CrN(middle, 1, up);
        // Stored coordinates may carry weights. Stretching them is right all the same, because it
        // multiplies x and y by constants and leaves the weights as they are, and the circle is
        // centred on the axis.
        for (int i = 0; i < ring->cvCount(); ++i) ring->cv(i)[0] *= a, ring->cv(i)[1] *= b;
        return ring;
    };
    const auto wall = [&](double a, double b, bool isBack) {
        const double up[] = {0, 0, 1};
        return zq_srf_extr_bs(ZqOwned<zq_spline>(oval(a, b, isBack)).get(), up, kHigh, 0, 1);
    };
    // With a drawn ring the wall is made by a command and follows the curve; without it the post
    // is a surface that is replaced directly. An edit therefore has to reach the fillet by two
    // different ways.
    for (const bool isDrawnRing : {true, false}) {
        Dag_node* const floor = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        Dag_node* const drawn = isDrawnRing ? add(oval(20, 20, false)) : add(wall(20, 20, false));
        Dag_node* post = drawn;
        if (isDrawnRing) {
            auto walls = std::make_unique<Draft>();
            walls->curves = {on(drawn)}, walls->height.add(0, kHigh);
            post = install(std::move(walls)).walls.at(0);
        }
        const zq_surface& its = *DAG_get_zq_surface(post);
        const auto place = at(post, its.u.start(), its.v.start());
        const qxLinear::Vector normal = nurbs::normalAt(its, its.u.start(), its.v.start());
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second = {post};
        // Compares the wall's normal at one place with the direction from the axis to there. A
        // negative product means that it points inwards, and then the side is flipped, so the
        // first fillet lies outside. This is set once, and after it the outline may change its
        // direction.
        made->isSecondFlipped = normal[0] * place[0] + normal[1] * place[1] < 0;
        made->settings.radius = kRadius, made->settings.trim = EndTrim::Surfaces;
        const FilletSrf& fillet = install(std::move(made));
        for (const auto& [a, b, isBack] : {std::tuple(20., 20., false),
                                           {60., 12., true},
                                           {12., 60., false},
                                           {20., 20., true},
                                           {50., 10., false}}) {
            SCOPED_TRACE(testing::Message() << isDrawnRing << ' ' << a << ' ' << b << ' ' << isBack);
            // The values are captured by name with copies, since compilers differ in whether a
            // lambda may capture structured bindings by reference.
            edit([&, a = a, b = b, isBack = isBack] {
                if (isDrawnRing)
                    DAG_replace_zq_spline(drawn, oval(a, b, isBack));
                else
                    DAG_replace_zq_surface(drawn, wall(a, b, isBack));
                MSG_send_dag_modified_geometry(drawn), MSG_send_update();
            });
            EXPECT_EQ(fillet.command()->status, 0);
            // Exact for a circle. For 60 by 12 it gives 2969, while the true offset encloses about
            // 3047, which is 2.6 percent more and within the 5 allowed. A fillet on the inside
            // would take clearly less.
            const double least =
                std::numbers::pi * (a + kRadius) * (b + kRadius);  // an oval's offset is a little wider
            EXPECT_NEAR(PatchworkTrims::areaOf(floor), 200 * 200 - least, 0.05 * least);
        }
    }
}

/// A post on a ring is one wall, and has four when that becomes a square.
TEST_F(AskedFillets, GoRoundAllWallsOfAPostThatGetsCorners) {
    // The line on the floor keeps a distance of 3 from the post, so kOut = 23 is the circle's
    // radius and also half the side of the square that it becomes.
    constexpr double kRadius = 3, kHalf = 20, kOut = kHalf + kRadius;
    const auto outline = [](bool isRound) {
        const double middle[] = {0, 0, -20}, up[] = {0, 0, 1};
        if (isRound) return zq_bs_cir_CrN(middle, kHalf, up);
        // The square starts in the middle of a side, so none of its corners is the curve's start.
        // That side is drawn in two pieces on one line, which are to count as one wall.
        return shapes_test::polyline({{kHalf, 0, -20},
                                      {kHalf, kHalf, -20},
                                      {-kHalf, kHalf, -20},
                                      {-kHalf, -kHalf, -20},
                                      {kHalf, -kHalf, -20},
                                      {kHalf, 0, -20}});
    };
    for (const bool isSwept : {false, true}) {
        SCOPED_TRACE(isSwept);
        Dag_node *const floor = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0}), *const ring =
                                                                                      add(outline(true));
        Dag_node* post = nullptr;
        if (isSwept) {
            // Here the post is an upright line that is swept round the ring, in the other case it
            // is drawn up from the ring itself. Both span z = -20 to 40.
            auto walls = std::make_unique<Profile>();
            walls->profiles = {on(line({{{kHalf, 0, -20}}, {{kHalf, 0, 40}}}))}, walls->rail = {on(ring)};
            post = install(std::move(walls)).surfaces.at(0);
        } else {
            auto walls = std::make_unique<Draft>();
            walls->curves = {on(ring)}, walls->height.add(0, 60);
            post = install(std::move(walls)).walls.at(0);
        }
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second = {post};
        const zq_surface& its = *DAG_get_zq_surface(post);
        const auto place = at(post, its.u.start(), its.v.start());
        const qxLinear::Vector normal = nurbs::normalAt(its, its.u.start(), its.v.start());
        // Chosen for the round post so that the fillet lies outside. The edits below don't touch
        // it, so each new wall must be oriented like the first.
        made->isSecondFlipped = normal[0] * place[0] + normal[1] * place[1] < 0;
        made->settings.radius = kRadius, made->settings.trim = EndTrim::Surfaces;
        const FilletSrf& fillet = install(std::move(made));
        // From one wall to four, back to one, and to four again: the fillet must take on walls
        // that weren't there when it was made, and let go of them.
        for (const bool isRound : {false, true, false}) {
            edit([&] {
                DAG_replace_zq_spline(ring, outline(isRound));
                MSG_send_dag_modified_geometry(ring), MSG_send_update();
            });
            EXPECT_EQ(fillet.command()->status, 0);
            // Round the square the pieces meet in mitres, so the floor loses a full square of 46
            // by 46, which is 2116, and not one with rounded corners. Round the circle it loses
            // 1661.9.
            const double lost = isRound ? std::numbers::pi * kOut * kOut : 4 * kOut * kOut;
            EXPECT_NEAR(PatchworkTrims::areaOf(floor), 200 * 200 - lost, 1);
        }
    }
}

/// The same in trays, whose outlines may get bays, and begin at another corner.
TEST_F(AskedFillets, StayInTraysWhoseOutlinesAreDrawnAnew) {
    using Corners = std::vector<qxLinear::Point>;
    const auto box = [](double x, double y) {
        return Corners{{-x / 2, -y / 2, 0}, {x / 2, -y / 2, 0}, {x / 2, y / 2, 0}, {-x / 2, y / 2, 0}};
    };
    // A square of 80 with a bay that is 32 wide and 52 deep, cut in from the side y = 40. Its two
    // inner corners turn the other way than the remaining six.
    const Corners bay{{-40, -40, 0}, {40, -40, 0},  {40, 40, 0},  {16, 40, 0},
                      {16, -12, 0},  {-16, -12, 0}, {-16, 40, 0}, {-40, 40, 0}};
    // The turn puts another corner first. Reversing only what follows it keeps that start and
    // changes just the direction, so both can be varied on their own. The first corner is added
    // once more to close the line.
    const auto ring = [](Corners corners, int first, bool isBack) {
        std::ranges::rotate(corners, corners.begin() + first);
        if (isBack) std::reverse(corners.begin() + 1, corners.end());
        corners.push_back(corners[0]);
        return shapes_test::polyline(corners);
    };
    constexpr double kRadius = 5;
    // First is the corner at which the new outline begins; area and round are what it encloses and
    // how long it is, as the floor's loss depends on both.
    struct Row {
        Corners before, now;
        int first;
        double area, round;
    };
    for (const Row& row : {Row{box(80, 80), box(80, 60), 2, 4800, 280},
                           {box(80, 48), bay, 0, 80 * 80 - 32 * 52, 424},
                           {bay, box(80, 60), 3, 4800, 280}})
        for (const auto& [wasBack, isBack] :
             {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
            SCOPED_TRACE(testing::Message() << row.round << ' ' << row.first << ' ' << wasBack << isBack);
            Dag_node* const drawn = add(ring(row.before, 0, wasBack));
            auto walls = std::make_unique<Draft>();
            walls->curves = {on(drawn)}, walls->height.add(0, 30);
            auto floor = std::make_unique<SetFace>();
            floor->curves = {on(drawn)};
            auto made = std::make_unique<FilletSrf>();
            for (Dag_node* const wall : install(std::move(walls)).walls) made->second.emplace_back(wall);
            Dag_node* const bottom = install(std::move(floor)).surface;
            made->first = {bottom};
            // A floor that is set into a ring may face up or down, depending on how that was
            // drawn. This makes the fillet lie above it in either case.
            made->isFirstFlipped = nurbs::normalAt(*DAG_get_zq_surface(bottom), 0.5, 0.5)[2] < 0;
            // The direction in which the first outline was drawn decides on which side of the
            // walls the inside is. The new outline may run otherwise, and the fillet has to stay
            // inside without another change here.
            made->isSecondFlipped = wasBack;
            made->settings.radius = kRadius, made->settings.trim = EndTrim::Surfaces;
            const FilletSrf& fillet = install(std::move(made));
            edit([&] {
                DAG_replace_zq_spline(drawn, ring(row.now, row.first, isBack));
                MSG_send_dag_modified_geometry(drawn), MSG_send_update();
            });
            EXPECT_EQ(fillet.command()->status, 0);
            // Moving all sides inwards takes radius times the length, and the corners count
            // double, which gives 4 * radius² back. For 80 by 60 this is 4800 - 1400 + 100 = 3500,
            // or 70 by 50. It holds for the bay as well, where two inner corners cancel two of the
            // six outer ones.
            EXPECT_NEAR(PatchworkTrims::areaOf(bottom),
                        row.area - kRadius * row.round + 4 * kRadius * kRadius, 1);
        }
}

/// Which of its loops is the larger one tells nothing.
TEST_F(AskedFillets, FollowAnEightTheWayItWasDrawn) {
    // Two squares that meet at the origin, with sides a and b. The first one is drawn
    // counterclockwise and the second one clockwise, so the enclosed areas count against each
    // other.
    const auto eight = [](double a, double b) {
        return shapes_test::polyline({{0, 0, 0},
                                      {a, 0, 0},
                                      {a, a, 0},
                                      {0, a, 0},
                                      {0, 0, 0},
                                      {0, -b, 0},
                                      {-b, -b, 0},
                                      {-b, 0, 0},
                                      {0, 0, 0}});
    };
    Dag_node* const drawn = add(eight(20, 21));
    auto walls = std::make_unique<Draft>();
    walls->curves = {on(drawn)};
    const Draft& made = install(std::move(walls));
    // The signed area goes from 400 - 441 = -41 to 441 - 400 = 41, though every side still runs
    // the way it did. If the direction were judged by that sign, the curve would be turned round
    // here.
    edit([&] { DAG_replace_zq_spline(drawn, eight(21, 20)), MSG_send_update(); });
    EXPECT_FALSE(made.curves[0]->isReversed());
}

/// A wall of four sheets whose corner lies on the fillet's edge: however each of them was drawn, the next one along that edge is known.
TEST_F(AskedFillets, EndOnTheCornerOfFourSheets) {
    // The reach on the wall is 20, which is also the height of the joint between the lower and the
    // upper sheets. The fillet's edge thus runs along that joint and passes the common corner at x
    // = 66.74.
    constexpr double kLong = 200, kHigh = 100, kReach = 20, kJoint = 66.74, kAngle = 50;  // degrees
    constexpr double kRadians = kAngle * std::numbers::pi / 180;
    const qxLinear::Vector up(0, std::cos(kRadians), std::sin(kRadians));
    // Two bits for each of the four sheets say how it was drawn, 256 ways in all. Steps of 5 try
    // 52 of them and still change all the bits.
    for (int ways = 0; ways < 256; ways += 5) {
        std::vector<Dag_node*> wall;
        for (const int i : {0, 1, 2, 3}) {
            const double from = i % 2 ? kJoint : 0, wide = i % 2 ? kLong - kJoint : kJoint,
                         low = i / 2 ? kReach : 0, high = i / 2 ? kHigh : kReach;
            // One bit swaps lower and upper border, the other one exchanges u and v. The shifts
            // bind more loosely than the product, so each sheet reads the two bits at 2 * i.
            const bool isDown = ways >> 2 * i & 1, isUpFirst = ways >> 2 * i & 2;
            const auto start = (isDown ? high : low) * up, way = (isDown ? low - high : high - low) * up;
            const std::array<double, 3> corner{from, start[1], start[2]}, along{wide, 0, 0},
                across{0, way[1], way[2]};
            wall.push_back(sheet(corner, isUpFirst ? across : along, isUpFirst ? along : across));
        }
        auto made = std::make_unique<FilletSrf>();
        made->first = {sheet({0, 0, 0}, {kLong, 0, 0}, {0, 60, 0})};
        made->second.assign(wall.begin(), wall.end());
        // Either change alone reverses a sheet's normal, and both together restore it. The two
        // lowest bits belong to the first sheet, so it is this one that the flip is made for; the
        // others have to be brought in line with it by their joints.
        made->isSecondFlipped = (ways & 3) == 0 || (ways & 3) == 3;
        made->settings.radius = kReach * std::tan(kRadians / 2), made->settings.trim = EndTrim::Surfaces;
        install(std::move(made));
        // The two lower sheets go as a whole and the two upper ones stay as a whole: 200 * 80 =
        // 16000.
        EXPECT_NEAR(PatchworkTrims::areaOf(wall), kLong * (kHigh - kReach), 0.1) << ways;
    }
}

/// A floor in parts loses what lies behind the wall as one in a single piece, wherever the wall is dragged: its line may run along a joint.
/// Where the floor goes on round the wall's end, the status tells that a part behind it is still there.
TEST_F(AskedFillets, TakeAllPartsBehindTheirWall) {
    constexpr double kWide = 100, kDeep = 60, kRadius = 5;
    // Joints divide the floor along x, rows along y. IsOtherSide puts the fillet on the side of
    // smaller x, so that the parts at larger x have to go.
    const struct {
        std::vector<double> joints;
        int rows;
        bool isOtherSide;
    } cases[] = {{{0, 50, 100}, 1, false}, {{0, 30, 60, 100}, 2, false}, {{0, 30, 60, 100}, 1, true}};
    for (const auto& [joints, rows, isOtherSide] : cases) {
        std::vector<Dag_node*> floor;
        for (size_t i = 1; i < joints.size(); ++i)
            for (int k = 0; k < rows; ++k)
                floor.push_back(sheet({joints[i - 1], k * kDeep / rows, 0}, {joints[i] - joints[i - 1], 0, 0},
                                      {0, kDeep / rows, 0}));
        Dag_node* const wall = sheet({0, 0, -40}, {0, kDeep, 0}, {0, 0, 80});
        // Moves the wall to a given x, inside of an edit, so that the fillet follows before its
        // result is read.
        const auto drag = [&](double x) { edit([&] { PatchworkTrims::moveTo(wall, x, 0); }); };
        drag(75);
        auto made = std::make_unique<FilletSrf>();
        made->first.assign(floor.begin(), floor.end()), made->second = {wall};
        made->isSecondFlipped = isOtherSide;
        made->settings.radius = kRadius, made->settings.trim = EndTrim::Surfaces;
        const FilletSrf& fillet = install(std::move(made));
        // At 45 the line lies at 50, which is the joint of the first floor, and at 55 it lies at
        // 60, a joint of the second. In other positions whole parts lie behind the wall without
        // any line on them.
        for (const double x : {75., 25., 90., 45., 55., 75.}) {
            SCOPED_TRACE(testing::Message() << joints.size() << " joints, wall at " << x);
            drag(x);
            EXPECT_EQ(fillet.command()->status, 0);
            // Only what lies in front of the line is left, over the whole depth of 60: with the
            // wall at 75 this is 20 * 60 = 1200, and on the other side 70 * 60 = 4200.
            EXPECT_NEAR(PatchworkTrims::areaOf(floor), ((isOtherSide ? x : kWide - x) - kRadius) * kDeep,
                        0.1);
        }
    }
    // Two parts in front, split at x = 50, and one across behind them from y = 30 on. A wall of
    // length 60 crosses all of it. One of length 30 ends at the joint, so the rear part goes on
    // round its end and can't be said to lie behind it.
    const auto shorter = [&](double length) {
        auto made = std::make_unique<FilletSrf>();
        made->first = {sheet({50, 0, 0}, {50, 0, 0}, {0, 30, 0}), sheet({0, 0, 0}, {50, 0, 0}, {0, 30, 0}),
                       sheet({0, 30, 0}, {100, 0, 0}, {0, 30, 0})};
        made->second = {sheet({75, 0, -40}, {0, length, 0}, {0, 0, 80})};
        made->settings.radius = kRadius, made->settings.trim = EndTrim::Surfaces;
        return made;
    };
    install(shorter(60), 0);
    install(shorter(30), FilletSrf::IsNotTrimmed);
}

/// The same where the fillet leaves its wall along a line that was picked there.
TEST_F(AskedFillets, SymmetricOnesTakeAllPartsBehindTheirWall) {
    constexpr double kWide = 100, kDeep = 60, kRadius = 5;
    for (const bool isOtherSide : {false, true}) {
        std::vector<Dag_node*> floor;
        for (int i = 0; i < 4; ++i) floor.push_back(sheet({25. * i, 0, 0}, {25, 0, 0}, {0, kDeep, 0}));
        Dag_node* const wall = sheet({0, 0, -40}, {0, kDeep, 0}, {0, 0, 80});
        const auto drag = [&](double x) { edit([&] { PatchworkTrims::moveTo(wall, x, 0); }); };
        drag(60);
        auto made = std::make_unique<SymmetricFillet>();
        // The wall reaches from -40 to 40, so v = 0.5 is the floor's height and 5 / 80 more is a
        // line at z = 5. At a right angle this is the same as a ball of radius 5.
        made->contacts = {MoContact(DagNodeInstance(wall), MO_CmdContact::AtV, 0.5 + kRadius / 80)};
        made->second.assign(floor.begin(), floor.end());
        made->isFirstFlipped = isOtherSide, made->settings.trim = EndTrim::Surfaces;
        const SymmetricFillet& fillet = install(std::move(made));
        // At 20 the line on the floor falls on the joint at 25 when the fillet lies towards larger
        // x. The other positions put it inside of a part.
        for (const double x : {60., 35., 85., 20., 60.}) {
            SCOPED_TRACE(testing::Message() << isOtherSide << ", wall at " << x);
            drag(x);
            EXPECT_EQ(fillet.command()->status, 0);
            EXPECT_NEAR(PatchworkTrims::areaOf(floor), ((isOtherSide ? x : kWide - x) - kRadius) * kDeep,
                        0.1);
        }
    }
}

/// What lies below the post on the other side of a closed box has nothing to do with it.
TEST_F(AskedFillets, LeaveTheFarSideOfClosedBodies) {
    // Filled inside of the edit, which has to end with an update so that the body's faces are
    // there to be used below.
    Subdiv* body = nullptr;
    edit([&] {
        body = createSubdiv(cages::box(60, 90, 20));
        DAG_insert_below(VO_getWorld(), body->dagNode());
        MSG_send_update();
    });
    const double low[] = {30, 45, 10}, high[] = {30, 45, 60};
    Dag_node* const post = DAG_new_surface_node(zq_srf_cyl(low, high, 6), "post");
    DAG_insert_below(VO_getWorld(), post);
    auto made = std::make_unique<FilletSrf>();
    // All faces are given as the first side, also those that the post doesn't reach. The fillet
    // has to find the one it crosses, and leave the others out of it.
    body->eachFace([&](const SubdivFace& face) { made->first.emplace_back(face.node); });
    made->second = {post};
    made->settings.radius = 2, made->settings.trim = EndTrim::Surfaces;
    EXPECT_EQ(install(std::move(made)).surfaces.size(), 1u);
}

/// The walls are trimmed by the fillet between them first, and the others end there, before or behind the corner.
TEST_F(AskedFillets, BallCornersCloseTrimmedFillets) {
    // Radius of the upright fillet, while the two on the floor have 10. It is smaller, equal and
    // larger, so the walls are cut off before, at or behind the place where the other two would
    // meet.
    for (const double middle : {4., 10., 14., 20.}) {
        SCOPED_TRACE(middle);
        Dag_node *floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0}),
                 *a = sheet({0, 0, 0}, {0, 100, 0}, {0, 0, 100}),
                 *b = sheet({0, 0, 0}, {0, 0, 100}, {100, 0, 0});
        // The upright fillet comes first here. The order matters: it trims both walls, and the
        // fillets on the floor are then made along walls that are shorter already.
        Dag_node* const walls[][2] = {{a, b}, {floor, a}, {b, floor}};
        std::vector<Dag_node*> fillets;
        FilletSrf* upright = nullptr;
        for (int i = 0; i < 3; ++i) {
            auto made = std::make_unique<FilletSrf>();
            made->first = {walls[i][0]}, made->second = {walls[i][1]};
            made->settings.radius = i == 0 ? middle : 10, made->settings.trim = EndTrim::Surfaces;
            FilletSrf& fillet = install(std::move(made));
            fillets.push_back(fillet.surfaces.at(0));
            if (i == 0) upright = &fillet;
        }
        // Returns the control points by value, so that before is a copy which later edits don't
        // change.
        const auto shape = [&] { return DAG_get_zq_surface(fillets[2])->cvs; };
        const auto before = shape();
        auto made = std::make_unique<BallCorner>();
        made->first = fillets[1], made->middle = fillets[0], made->second = fillets[2], made->base = floor;
        BallCorner& corner = install(std::move(made));
        const auto expectClosed = [&] {
            EXPECT_EQ(corner.command()->status, 0);
            EXPECT_LT(gapAround(corner.corner, {fillets[0], fillets[1], fillets[2], floor}), 5e-3);
        };
        expectClosed();
        const FilletSettings settings = upright->settings;
        // Ends with the first radius again. This is needed for the last check, which compares with
        // the shape from before the corner, and that belongs to this radius.
        for (const double radius : {9., 16., middle}) {  // with it the others' walls end elsewhere
            SCOPED_TRACE(radius);
            FilletSettings other = settings;
            other.radius = radius;
            change(upright, &FilletSrf::settings, other);
            MSG_send_update();
            expectClosed();
        }
        // Undoing the corner must give the fillet back with exactly the control points it had, not
        // just a similar shape, hence no tolerance.
        MO_cmd_undo(corner.command());
        EXPECT_EQ(shape(), before);
    }
}

/// The upright fillet ends a little before its corner where a wall leans inwards, and far before it where one of the others is large.
/// Whichever fillet is made first, as much is left of the panels.
TEST_F(AskedFillets, CornersCloseBetweenLeaningWalls) {
    // One corner of a floor and two walls. The defaults describe a right-angled, level corner
    // whose panels go on by 20 behind it, so a row names only what differs.
    struct Case {
        std::array<double, 2> leans;  // of the walls, in degrees
        std::array<double, 3> radii;
        double plan = 90;   // between the walls
        double rise = 0;    // of the floor, in 100 along each of them
        double from = -20;  // so far they go on behind the corner
        double low = 0;     // the walls begin there
    };
    constexpr double kDegree = std::numbers::pi / 180, kTo = 100, kHigh = 60;
    for (const Case& its :
         {Case{{-1, 0}, {10, 10, 10}}, Case{{-5, -5}, {10, 10, 10}}, Case{{0, -5}, {15, 15, 10}},
          Case{{5, -5}, {10, 15, 10}}, Case{{3, 0}, {0.4, 0.8, 0.4}}, Case{{0, 0}, {20, 10, 20}},
          // On the floor, the last line comes to the middle of an earlier one.
          Case{{0, 0}, {5, 10, 10}, 135}, Case{{0, 0}, {5, 10, 10}, 105}, Case{{10, 10}, {5, 5, 10}, 60},
          // On a wall it bends on its way there.
          Case{{0, 0}, {20, 20, 10}, 60, 10},
          // Beside an earlier fillet's line, the one on which that turned off is longer.
          Case{{0, -16}, {5, 10, 10}, 90, 0, -60, -40},
          // An earlier line is crossed right beside a place that shows what stays.
          Case{{-12, -12}, {8, 10, 6}, 90, 0, -60, -40},
          // The wide fillet ends past the other wall.
          Case{{0, 0}, {5, 9, 8.5}, 135, 0, -60, -40}})
        for (const bool isBall : {false, true}) {
            // Area of each panel after the first order, and in this scope it hides the helper of
            // that name. The order 0 has to come first in the loop below, as the others are
            // compared with it.
            double left[3];
            for (const int first : {0, 1, 2}) {
                SCOPED_TRACE(testing::Message()
                             << testing::PrintToString(its.leans) << ' ' << testing::PrintToString(its.radii)
                             << ' ' << its.plan << ' ' << isBall << ' ' << first);
                // Direction of wall a in plan; wall b runs along x. For an angle of 90 degrees
                // this is the y axis.
                const double x = std::cos(its.plan * kDegree), y = std::sin(its.plan * kDegree);
                const double from = its.from, size = kTo - from, low = its.low, high = kHigh - low;
                // Shift of each wall for a unit of height. A negative lean gives a positive shift,
                // towards the floor's inside: -5 degrees makes 0.087, so at a height of 60 the
                // wall hangs over by 5.2.
                const double offs[] = {-std::tan(its.leans[0] * kDegree), -std::tan(its.leans[1] * kDegree)};
                Dag_node *const floor = sheet({from * (1 + x), from * y, 0}, {size, 0, 0},
                                              {size * x, size * y, 0}),
                                *const a = sheet(
                                    {from * x + low * offs[0] * y, from * y - low * offs[0] * x, low},
                                    {size * x, size * y, 0}, {high * offs[0] * y, -high * offs[0] * x, high}),
                                *const b = sheet({from, low * offs[1], low}, {0, high * offs[1], high},
                                                 {size, 0, 0});
                if (its.rise != 0) {
                    zq_surface* const risen = zq_copy(DAG_get_zq_surface(floor));
                    zq_srf_up_mu_mv(risen, 2, 2);
                    // With degree 2 these three points describe the square of the distance from
                    // the corner exactly. The floor's height becomes rise / 100² times the sum of
                    // both squares, so it is level at the corner and reaches rise at 100 along
                    // each wall.
                    const double squares[] = {from * from, from * kTo, kTo * kTo};
                    for (const int i : {0, 1, 2})
                        for (const int j : {0, 1, 2})
                            risen->cv(i, j)[2] = its.rise / (kTo * kTo) * (squares[i] + squares[j]);
                    DAG_replace_zq_surface(floor, risen);
                }
                const auto fillets = filletsRound(floor, a, b, its.radii, first);
                Dag_node* patch;
                if (isBall) {
                    // The middle one is the fillet between the walls, which has index 2, since the
                    // base is the floor and the other two run along it.
                    auto made = std::make_unique<BallCorner>();
                    made->first = fillets[0], made->middle = fillets[2], made->second = fillets[1],
                    made->base = floor, made->trim = EndTrim::Surfaces;
                    patch = install(std::move(made)).corner;
                } else {
                    auto made = std::make_unique<CornerBlend>();
                    for (Dag_node* fillet : fillets) made->blends.emplace_back(DagNodeInstance(fillet));
                    made->base = {DagNodeInstance(floor)};
                    made->trim = CornerBlend::Trim::Surfaces, made->baseTrim = EndTrim::Surfaces;
                    patch = install(std::move(made)).patch;
                }
                ASSERT_TRUE(patch);
                // Measured against the floor as well, because the patch's fourth side ends there
                // and not on a fillet.
                EXPECT_LT(gapAround(patch, {fillets[0], fillets[1], fillets[2], floor}), 0.01);
                for (int i = 0; Dag_node * panel : {floor, a, b}) {
                    const double area = PatchworkTrims::areaOf(panel);
                    if (first == 0) left[i] = area;
                    // Within 0.1 of the area that the first order left. This doesn't say how much
                    // is right, but that the order of the three makes no difference.
                    EXPECT_NEAR(area, left[i], 0.1) << i;
                    ++i;
                }
            }
        }
}

/// Fillets grow up to a corner as the panels bend: these end beside them, and the patch leaves them smoothly.
TEST_F(AskedFillets, CornersOfBentPanelsAreClosedAndSmooth) {
    const auto bent = [](const std::array<double, 3>& corner, const std::array<double, 3>& u,
                         const std::array<double, 3>& v, int axis, std::array<double, 2> bow) {
        Dag_node* const panel = sheet(corner, u, v);
        zq_surface* const bowed = zq_copy(DAG_get_zq_surface(panel));
        zq_srf_up_mu_mv(bowed, 2, 2);
        // Moves the last row or column of a patch of degree 2, which shifts the surface by bow
        // times the square of the parameter. At the start it keeps its place and its tangent, so
        // panels still meet in a right angle at the corner and bend away from it.
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1, 2}) bowed->cv(i, j)[axis] -= bow[0] * (i == 2) + bow[1] * (j == 2);
        DAG_replace_zq_surface(panel, bowed);
        return panel;
    };
    // The normal at the foot of a place on a surface, along with the distance to that foot, by
    // which the caller picks the nearest neighbour. Trims play no part in this.
    const auto normalAt = [](Dag_node* node, const qxLinear::Point& place, double& away) {
        const zq_surface& s = *DAG_get_zq_surface(node);
        double uv[2];
        qxLinear::Point on;
        qxLinear::Vector normal;
        zq_cls_pt_srf(&s, place.data(), uv);
        zq_eval2_0normal(uv[0], uv[1], &s, on.data(), normal.data());
        away = distance(on, place);
        return normal;
    };
    for (const int first : {0, 1, 2}) {
        SCOPED_TRACE(first);
        Dag_node *const floor = bent({0, 0, 0}, {100, 0, 0}, {0, 100, 0}, 2, {8, 8}),
                        *const a = bent({0, 0, -20}, {0, 0, 100}, {100, 0, 0}, 1, {0, -8}),
                        *const b = bent({0, 0, -20}, {0, 100, 0}, {0, 0, 100}, 0, {-8, 0});
        const auto fillets = filletsRound(floor, a, b, {10, 10, 5}, first);
        auto made = std::make_unique<BallCorner>();
        made->first = fillets[0], made->middle = fillets[2], made->second = fillets[1], made->base = floor;
        made->trim = EndTrim::Surfaces;
        Dag_node* const patch = install(std::move(made)).corner;
        const zq_surface& its = *DAG_get_zq_surface(patch);
        for (int i = 0; i <= 100; ++i)
            for (const auto& [u, v] :
                 {std::pair{i / 100., 0.}, {i / 100., 1.}, {0., i / 100.}, {1., i / 100.}}) {
                // Takes u and v straight as parameters, which counts on the patch running from 0
                // to 1.
                const qxLinear::Point place(at(its, u, v).data());
                double nearest = HUGE_VAL, away;
                qxLinear::Vector beside;
                for (Dag_node* const node : {fillets[0], fillets[1], fillets[2], floor})
                    if (const qxLinear::Vector normal = normalAt(node, place, away); away < nearest)
                        nearest = away, beside = normal;
                // Compares with the nearest neighbour only, by the sine of the angle, so opposite
                // normals count as smooth. The distance that this second call writes isn't read
                // any more, as the nearest one was found already.
                EXPECT_LT(cross(beside, normalAt(patch, place, away)).length(),
                          get_continuity_angle_tolerance());
            }

        constexpr double kBeside = 0.01;
        // The last entry says which parameter of the wall runs upwards: it is u for a and v for b.
        // The step across the line below is taken in that one.
        for (const auto& [fillet, wall, up] : {std::tuple{fillets[0], a, 0}, {fillets[1], b, 1}}) {
            const zq_surface &round = *DAG_get_zq_surface(fillet), &ground = *DAG_get_zq_surface(wall);
            for (const double u : {round.u.start(), round.u.end()})
                for (int i = 1; i < 100; ++i) {
                    const double v = std::lerp(round.v.start(), round.v.end(), i / 100.);
                    // The corner trims the fillets' ends. Where its middle is gone, the line has
                    // no say about what the wall keeps.
                    if (!isThere(fillet, std::midpoint(round.u.start(), round.u.end()), v)) continue;
                    const auto place = at(round, u, v);
                    double uv[2];
                    zq_cls_pt_srf(&ground, place.data(), uv);
                    // Only one of the fillet's two edges lies on the wall, and the other one on
                    // the floor. This finds the right one by its distance, so the test needn't
                    // know the order of the sides.
                    if (zq_pt_to_srf_error(&ground, place.data(), uv) > 1e-3) continue;
                    for (const double step : {kBeside, -kBeside}) {
                        double its[] = {uv[0], uv[1]};
                        // The walls are 100 high, so a hundredth of the step is its share in the
                        // parameter. A hair of 0.01 above the line the wall must be there, and
                        // just as far below it must be gone.
                        its[up] += step / 100;
                        EXPECT_EQ(isThere(wall, its[0], its[1]), step > 0) << place[0] << ' ' << place[1];
                    }
                }
        }
    }
}

/// Each fillet is made between walls that the former ones have cut off. Whichever comes last, their lines cross on all three walls, nothing
/// beside them is left, and corners close, also after an edit.
TEST_F(AskedFillets, ThreeLeaveACornerInAnyOrder) {
    constexpr std::array<std::array<double, 3>, 4> kRadii{{{10, 9.9, 10}, {10, 8, 10}, {8, 7, 6}, {6, 5, 9}}};
    constexpr std::array<std::array<int, 3>, 6> kOrders{
        {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}}};
    for (const std::array<double, 3>& radii : kRadii)
        for (const std::array<int, 3>& order : kOrders) {
            SCOPED_TRACE(testing::Message()
                         << testing::PrintToString(radii) << testing::PrintToString(order));
            // Each wall's u and v run along the next two axes in turn, so that on every wall v
            // measures the distance from the following wall, and u the one from the wall before.
            // This lets one formula check all three.
            Dag_node* const walls[] = {sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0}),
                                       sheet({0, 0, 0}, {0, 0, 100}, {100, 0, 0}),
                                       sheet({0, 0, 0}, {0, 100, 0}, {0, 0, 100})};
            Dag_node* fillets[3];
            for (const int i : order) {
                auto made = std::make_unique<FilletSrf>();
                made->first = {walls[i]}, made->second = {walls[(i + 1) % 3]};
                made->settings.radius = radii[i], made->settings.trim = EndTrim::Surfaces;
                fillets[i] = install(std::move(made)).surfaces.at(0);
            }
            for (const int i : {0, 1, 2})
                for (double u = 0.5; u < 14; ++u)
                    for (double v = 0.5; v < 14; ++v)
                        EXPECT_EQ(isThere(walls[i], u / 100, v / 100), u > radii[(i + 2) % 3] && v > radii[i])
                            << i << ' ' << u << ' ' << v;
            MO_Command* corner = nullptr;
            // Divides the six orders evenly: three of them get a ball corner, and the other three
            // a corner blend. Each order is thus closed by one kind only.
            if (order[0] < order[1]) {
                auto made = std::make_unique<BallCorner>();
                made->first = fillets[0], made->middle = fillets[1], made->second = fillets[2],
                made->base = walls[0], made->trim = EndTrim::Surfaces;
                corner = install(std::move(made)).command();
            } else {
                auto made = std::make_unique<CornerBlend>();
                for (Dag_node* fillet : fillets) made->blends.emplace_back(DagNodeInstance(fillet));
                made->base = {DagNodeInstance(walls[0])};
                made->trim = CornerBlend::Trim::Surfaces, made->baseTrim = EndTrim::Surfaces;
                corner = install(std::move(made)).command();
            }
            // Lifts the floor a little and puts it back. The walls are where they were, but all
            // the fillets and the corner have been made again on panels that were trimmed before.
            lift(walls[0], 0.4), lift(walls[0], 0);
            EXPECT_EQ(corner->status, 0);
        }
}

/// The last fillet's line comes to the corner of the former two, but for a crumb between them. That is no strip which it has left.
TEST_F(AskedFillets, ThreeLeaveACornerOfSmallBulgingPanels) {
    // A panel of 10 by 10 whose straight borders stay in place. Only the middle control point
    // moves, by -1.2, and a quarter of that shows at the centre, so it bulges by 0.3.
    const auto bulging = [](int up) {
        zq_surface* made = zq_bld_srf_Bez(3, 2, 2, 0);
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j) {
                double* const place = made->cv(i, j);
                place[(up + 1) % 3] = 5 * i, place[(up + 2) % 3] = 5 * j, place[up] = i * j == 1 ? -1.2 : 0;
            }
        return made;
    };
    for (const auto& [rim, upright] : {std::pair{0.4065, 0.3334}, {0.7942, 0.7436}, {0.4633, 0.3446}}) {
        Dag_node* walls[3];
        for (const int i : {0, 1, 2}) {
            walls[i] = DAG_new_surface_node(bulging((i + 2) % 3), "wall");
            DAG_insert_below(VO_getWorld(), walls[i]);
        }
        for (const int i : {0, 1, 2}) {
            auto made = std::make_unique<FilletSrf>();
            made->first = {walls[i]}, made->second = {walls[(i + 1) % 3]};
            // The fillet with index 1 lies between the two walls that aren't the first panel, and
            // gets the radius of its own. The other two share one, and the last of them has to
            // meet the corner that the first two left.
            made->settings.radius = i == 1 ? upright : rim, made->settings.trim = EndTrim::Surfaces;
            EXPECT_EQ(install(std::move(made)).command()->status, 0) << rim << ' ' << i;
        }
    }
}

/// Long panels are drawn beyond each other. Each fillet trims its own two, and what all three leave is what panels that end in the corner
/// would have left.
TEST_F(AskedFillets, PanelsThatCrossAreTrimmedInAnyOrder) {
    // Every panel goes on by 30 behind both of the others, so they cross instead of ending in a
    // common corner, and each fillet finds panel on either side of its line.
    constexpr double kBeyond = 30;
    constexpr std::array<std::array<double, 3>, 3> kRadii{{{10, 10, 10}, {15, 10, 8}, {8, 10, 15}}};
    for (const std::array<double, 3>& radii : kRadii)
        for (const int first : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message() << testing::PrintToString(radii) << first);
            const double from = -kBeyond, size = 100 + kBeyond;
            Dag_node* const walls[] = {sheet({from, from, 0}, {size, 0, 0}, {0, size, 0}),
                                       sheet({from, 0, from}, {0, 0, size}, {size, 0, 0}),
                                       sheet({0, from, from}, {0, size, 0}, {0, 0, size})};
            FilletSrf* fillets[3];
            for (const int step : {0, 1, 2}) {
                const int i = (first + step) % 3;
                auto made = std::make_unique<FilletSrf>();
                made->first = {walls[i]}, made->second = {walls[(i + 1) % 3]};
                made->settings.radius = radii[i], made->settings.trim = EndTrim::Surfaces;
                fillets[i] = &install(std::move(made));
            }
            const auto expectCorner = [&] {
                for (const int i : {0, 1, 2}) {
                    EXPECT_EQ(fillets[i]->command()->status, 0);
                    // Looks start at -29.5, behind the other panels, and go in steps of 3: near
                    // the lines they are at 6.5, 9.5, 12.5 and 15.5, beside each of the radii 8,
                    // 10 and 15. With negative values the expectation is that nothing stays there.
                    for (double u = from + 0.5; u < 100; u += 3)
                        for (double v = from + 0.5; v < 100; v += 3)
                            EXPECT_EQ(isThere(walls[i], (u - from) / size, (v - from) / size),
                                      u > radii[(i + 2) % 3] && v > radii[i])
                                << i << ' ' << u << ' ' << v;
                }
            };
            expectCorner();
            // The same expectation holds after the floor went up and down again, which shows that
            // replays don't add to or lose any of what the first run trimmed.
            lift(walls[0], 0.4), lift(walls[0], 0);
            expectCorner();
        }
}

/// As people round a tray, one fillet over the other with the same radius. Between both the ball turns in its place.
TEST_F(AskedFillets, RunOverElderOnesOfTheirOwnRadius) {
    for (const double radius : {4., 5., 8., 25.})
        for (const bool goesOnAlongFloor : {true, false}) {
            SCOPED_TRACE(testing::Message() << radius << goesOnAlongFloor);
            Dag_node *floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0}),
                     *wall = sheet({0, 0, 0}, {0, 100, 0}, {0, 0, 60}),
                     *across = sheet({0, 0, 0}, {0, 0, 60}, {100, 0, 0});
            auto made = std::make_unique<FilletSrf>();
            made->first = {floor}, made->second = {wall}, made->settings.radius = radius;
            made->settings.trim = EndTrim::Surfaces;
            Dag_node* const elder = install(std::move(made)).surfaces.at(0);
            made = std::make_unique<FilletSrf>();
            // The elder fillet is itself one of the sides. The new ball rolls down the wall,
            // reaches the elder one, which has its own radius, and may go on along the floor if
            // that is given as well.
            made->first = {wall, elder}, made->second = {across}, made->settings.radius = radius;
            if (goesOnAlongFloor) made->first.emplace_back(floor);
            made->settings.trim = EndTrim::Surfaces;
            const FilletSrf& fillet = install(std::move(made));
            ASSERT_EQ(fillet.surfaces.size(), 1u);
            const zq_surface& its = *DAG_get_zq_surface(fillet.surfaces[0]);
            // Along a straight stretch the surface is a quarter of a cylinder, π/2 * radius wide.
            // Where the ball turns in its place it leaves an eighth of a sphere, which is π/2 *
            // radius², as if the length were one radius longer. For radius 5 with the floor: 7.854
            // * (150 + 5) = 1217.
            const double length = 60 - radius + (goesOnAlongFloor ? 100 - radius : 0),
                         area = M_PI / 2 * radius * (length + radius);
            EXPECT_NEAR(zq_area_srf(&its, 1e-6), area, 1e-3 * radius * radius);
            for (int i = 0; i <= 10; ++i)
                for (int k = 0; k <= 100; ++k) {  // the ball's middle runs along both walls
                    const auto [x, y, z] = at(its, std::lerp(its.u.start(), its.u.end(), i / 10.),
                                              std::lerp(its.v.start(), its.v.end(), k / 100.));
                    // Distances to the two straight paths of the ball's middle. Both begin at
                    // (radius, radius, radius), so what lies before that start counts through the
                    // min, and what lies beyond it doesn't. Each place has to be one radius from
                    // the nearer path.
                    const double toUpright = std::hypot(x - radius, y - radius, std::min(0., z - radius)),
                                 toFlat = std::hypot(z - radius, y - radius, std::min(0., x - radius));
                    EXPECT_NEAR(std::min(toUpright, toFlat), radius, 2e-3);
                }
            // The elder fillet takes a strip of one radius off the height of 60, and the new one a
            // strip off the length of 100. For radius 5 this leaves 0.95 * 0.917 = 0.87.
            EXPECT_NEAR(left(wall), (1 - radius / 100) * (1 - radius / 60), 0.03);
        }
}

/// A fillet passes over what trims have taken of a side where that is no longer than it is wide, and else ends there: then both sides keep
/// what lies between its pieces. What varies does so across all of them.
TEST_F(AskedFillets, EndAtHolesWiderThanThemselves) {
    constexpr double kSize = 400, kRadius = 10;
    for (const double place : {60., 200., 330.})
        for (const double hole : {2., 6., 9., 25.})
            for (const auto& [isFloorFirst, varies] :
                 {std::pair{true, false}, {false, false}, {false, true}}) {
                SCOPED_TRACE(testing::Message() << place << ", " << hole << ' ' << isFloorFirst << varies);
                Dag_node *const floor = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0}), *const wall = sheet(
                                                                                            {0, 0, 0},
                                                                                            {0, 0, 60},
                                                                                            {kSize, 0, 0});
                // The hole is centred on the fillet's own line, 10 from the wall. It therefore
                // interrupts that line by its full diameter, from place - hole to place + hole.
                const double middle[] = {place / kSize, kRadius / kSize, 0}, up[] = {0, 0, 1};
                DAG_create_curve_on_surface(floor, zq_bs_cir_CrN(middle, hole / kSize, up, 2));
                const std::pair inside(middle[0], middle[1]);
                ASSERT_TRUE(mo_trim_node_with_picks(floor, TrimSide::Discard, {&inside, 1}));
                auto made = std::make_unique<FilletSrf>();
                made->first = {isFloorFirst ? floor : wall}, made->second = {isFloorFirst ? wall : floor};
                made->settings.radius = kRadius, made->isVariable = varies;
                // Grows from 5 to 15 over the whole length. It is given in any case, but only
                // counts where the radius varies.
                made->law.add(0, kRadius - 5), made->law.add(1, kRadius + 5);
                made->settings.trim = EndTrim::Surfaces;
                FilletSrf* fillet;
                EXPECT_EQ(run(std::move(made), fillet), 0);
                std::vector<std::array<double, 2>> pieces;
                for (Dag_node* const piece : fillet->surfaces) {
                    const zq_surface& s = *DAG_get_zq_surface(piece);
                    // A piece may run along x either way, so its two ends are put in order here,
                    // and the pieces themselves below.
                    const double ends[] = {at(s, s.u.start(), s.v.start())[0],
                                           at(s, s.u.start(), s.v.end())[0]};
                    pieces.push_back({std::min(ends[0], ends[1]), std::max(ends[0], ends[1])});
                    if (!varies) continue;
                    for (const double v : {s.v.start(), s.v.end()}) {
                        const auto onFloor = at(s, s.u.end(), v);
                        // The law must run across all pieces and not begin anew in each: a piece
                        // that starts at x = 200 has to have a radius of 10 there, as one fillet
                        // without a hole would.
                        EXPECT_NEAR(onFloor[1], 5 + 10 * onFloor[0] / kSize, 0.01);
                    }
                }
                if (varies) continue;
                std::ranges::sort(pieces);
                // The width meant is the chord of a quarter circle, 14.1 for radius 10. Holes of
                // radius 2 and 6 are 4 and 12 long and are passed over; with 9 and 25 they are 18
                // and 50 long, and the fillet ends at them.
                const bool isWhole = 2 * hole < std::numbers::sqrt2 * kRadius;
                // A place 0.6 above the floor, right beside the hole. A fillet that passes over
                // takes it, and between two pieces it has to stay.
                EXPECT_EQ(isThere(wall, 0.01, middle[0]), !isWhole);
                // Half way between the wall and the hole's near edge: 0.5 for a radius of 9. With
                // 25 the hole reaches past the wall and the value is negative, so there is no
                // floor left to look for.
                const double beside = (kRadius - hole) / 2;
                EXPECT_EQ(isThere(floor, middle[0], beside / kSize), !isWhole && beside > 0);
                ASSERT_EQ(pieces.size(), isWhole ? 1u : 2u);
                EXPECT_NEAR(pieces.front()[0], 0, 1e-3);
                EXPECT_NEAR(pieces.back()[1], kSize, 1e-3);
                if (isWhole) continue;
                EXPECT_NEAR(pieces[0][1], place - hole, 0.01);
                EXPECT_NEAR(pieces[1][0], place + hole, 0.01);
            }
}

/// Round a tip of four panels earlier fillets end a little below the next one. Nothing beside their crossing is left, in any order.
TEST_F(AskedFillets, FourLeaveATipInAnyOrder) {
    using Place = std::array<double, 3>;
    constexpr double kSize = 120, kDegree = std::numbers::pi / 180;
    // Directions of the four ridges in plan. The first row is a regular tip, the other two are
    // uneven, so that the lines of fillets don't meet in one point.
    constexpr double kTips[][4] = {{0, 90, 180, 270}, {12, 84, 172, 283}, {-14, 101, 186, 262}};
    constexpr double kFalls[] = {1.5, 1.7, 1.4, 1.6}, kRadii[] = {8, 6.5, 6, 9};
    for (const auto& angles : kTips) {
        std::array<double, 4> first{};
        for (const std::array<int, 4>& order :
             {std::array{0, 1, 2, 3}, {2, 1, 3, 0}, {3, 0, 1, 2}, {0, 2, 1, 3}}) {
            SCOPED_TRACE(testing::Message() << angles[1] << testing::PrintToString(order));
            Place ridges[4];
            for (int i = 0; i < 4; ++i) {
                // The length in plan, chosen so that each ridge is 120 long in space however
                // steeply it falls.
                const double length = kSize / std::hypot(1, kFalls[i]);
                ridges[i] = {length * std::cos(angles[i] * kDegree), length * std::sin(angles[i] * kDegree),
                             -length * kFalls[i]};
            }
            Dag_node* panels[4];  // their normals point down
            for (int i = 0; i < 4; ++i) panels[i] = sheet({0, 0, 0}, ridges[(i + 1) % 4], ridges[i]);
            for (const int i : order) {
                auto made = std::make_unique<FilletSrf>();
                // Panel i lies between ridges i and i + 1, so ridge i is where the panel before it
                // meets this one. The fillet with this index runs along that ridge, whatever its
                // turn in the order.
                made->first = {panels[(i + 3) % 4]}, made->second = {panels[i]};
                made->settings.radius = kRadii[i], made->settings.trim = EndTrim::Surfaces;
                EXPECT_EQ(install(std::move(made)).surfaces.size(), 1u);
            }
            for (int i = 0; i < 4; ++i) {
                const double area = zq_mp_area_fac(DAG_get_first_trim_region(panels[i]), 1e-9);
                // Zero means that no order has been measured yet. The first one sets the value,
                // and the following three have to leave the same area within 0.5.
                if (first[i] == 0) first[i] = area;
                EXPECT_NEAR(area, first[i], 0.5) << i;
            }
        }
    }
}

/// The fillets of two posts run into each other, and no corner is there: what the second one leaves open is told.
TEST_F(AskedFillets, PostsGoOnBelowEachOthersFillets) {
    Dag_node* const floor = sheet({-50, -50, 0}, {150, 0, 0}, {0, 100, 0});
    // The posts are 26 apart and have a radius of 10, so there are 6 between them, but their
    // fillets' lines on the floor have radius 15 and overlap by 4. The second line can't be closed
    // on what the first fillet left.
    for (const double x : {0., 26.}) {
        const double low[] = {x, 0, -10}, high[] = {x, 0, 50};
        Dag_node* const post = DAG_new_surface_node(zq_srf_cyl(low, high, 10), "post");
        DAG_insert_below(VO_getWorld(), post);
        auto made = std::make_unique<FilletSrf>();
        made->first = {floor}, made->second = {post};
        made->settings.radius = 5, made->settings.trim = EndTrim::Surfaces;
        FilletSrf* fillet;
        EXPECT_EQ(run(std::move(made), fillet), x == 0 ? 0 : int(FilletSrf::IsNotTrimmed));
        // The first post is trimmed, the second one isn't. It has to stay whole, as its status
        // says, and not lose a part of what the line would have cut off.
        EXPECT_EQ(left(post) == 1, x != 0);
    }
}

/// The line of a tube that begins far inside of a wall can't cut it.
TEST_F(AskedFillets, TubesTellAfterAMoveWhatTheyLeave) {
    Dag_node *const shelf = sheet({0, 0, 0}, {0, 0, 100}, {0, 50, 0}), *const wall =
                                                                           sheet({-50, 0, 0}, {0, 0, 100},
                                                                                 {100, 0, 0});
    auto made = std::make_unique<TubularOffset>();
    made->edges = {MoContact(DagNodeInstance(shelf), MO_CmdContact::AtV, 0)};
    made->radius.add(0, 4), made->trim = EndTrim::Surfaces, made->others = {wall};
    const TubularOffset& tube = install(std::move(made));
    // Lifted by 20, the shelf's edge and the tube round it begin in the midst of the wall, so
    // their outline ends there without closing. Back at 0 it runs from border to border. The
    // status has to change with each move, in both directions.
    for (const auto& [height, status] : {std::pair(20., int(TubularOffset::IsNotTrimmed)), {0., 0}}) {
        lift(shelf, height);
        EXPECT_EQ(tube.command()->status, status);
        // This place lies on the tube's axis at z = 50, inside of the tube in both positions. It
        // is gone only when the wall could be cut.
        EXPECT_EQ(isThere(wall, 0.5, 0.5), status != 0);
    }
}

/// The second panel rises away from the gap.
TEST_F(AskedFillets, GapsPartPanelsAtAnyAngle) {
    // Angle by which the second panel leaves the plane of the first one; with negative values it
    // falls away. Zero is the flat case, where both simply go on in one plane.
    for (const double degrees : {-70., -45., -20., 0., 12., 20., 35., 50., 70.})
        for (const auto& [width, radius] : {std::pair{4., 1.}, {4., 2.}, {3., 1.}}) {
            SCOPED_TRACE(testing::Message() << degrees << ' ' << width << ' ' << radius);
            const double angle = degrees * std::numbers::pi / 180;
            Dag_node *const panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 50, 0}), *const other = sheet(
                                                                                   {0, 50, 0}, {100, 0, 0},
                                                                                   {0, 50 * std::cos(angle),
                                                                                    50 * std::sin(angle)});
            auto made = std::make_unique<PanelGap>();
            made->edges = {MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 1)};
            made->second = {other};
            made->settings.radius = made->secondRadius = radius, made->gap = width;
            made->firstLength = made->secondLength = 8, made->checks = 10;
            made->settings.trim = EndTrim::Surfaces;
            PanelGap* gap;
            EXPECT_EQ(run(std::move(made), gap), 0);
            EXPECT_EQ(gap->checked.size(), 10u);
            // The gap is measured from the first panel's border at y = 50, so the second flange's
            // middle must lie at 54 for a width of 4, whatever the angle of its panel.
            const auto edge = at(gap->secondFlange, 0.5, 0.5);
            EXPECT_NEAR(edge[1], 50 + width, 0.01);
        }
}

/// What lies beside a part goes on, and only what it covers ends.
TEST_F(AskedFillets, PartsLeaveTheRestOfTheirPanel) {
    // Restricts a fillet or blend to the middle half of its line, from 0.25 to 0.75.
    const auto cutOff = [](FilletSettings& settings) {
        settings.trim = EndTrim::Surfaces, settings.isClipped = true;
        settings.clipStart = 0.25, settings.clipEnd = 0.75;
    };
    // Looks along one line across the panel, at a depth that the part covers. It must be gone in
    // the middle and there on both sides, near the part's ends as well as near the borders.
    const auto expectPart = [](Dag_node* panel, double inside) {
        EXPECT_FALSE(isThere(panel, 0.5, inside));
        for (const double u : {0.02, 0.2, 0.8, 0.98}) EXPECT_TRUE(isThere(panel, u, inside)) << u;
    };
    Dag_node* const panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 60, 0});
    auto blend = std::make_unique<FreeformBlend>();
    blend->first = {MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 0.5)};
    blend->second = {
        MoContact(DagNodeInstance(sheet({0, 100, 10}, {100, 0, 0}, {0, 50, 0})), MO_CmdContact::AtV, 0)};
    cutOff(blend->settings);
    install(std::move(blend));
    // The line is at v = 0.5, and the blend leaves it towards larger v. A look at 0.55 is
    // therefore just behind it, on what the blend replaces.
    expectPart(panel, 0.55);

    Dag_node* const floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 60, 0});
    auto fillet = std::make_unique<FilletSrf>();
    fillet->first = {floor}, fillet->second = {sheet({0, 0, 0}, {0, 0, 80}, {100, 0, 0})};
    fillet->settings.radius = 30;  // wider than what is left beside it
    cutOff(fillet->settings);
    install(std::move(fillet));
    // The radius of 30 puts the line at v = 0.5, so 0.4 is between it and the wall. On either side
    // of the part 25 of the floor's length has to remain.
    expectPart(floor, 0.4);
}

/// Their first curve is their second one, too.
TEST_F(AskedFillets, CutBothEndsOfAnOutline) {
    // The line's first and last side cross at the origin and go on by 20 beyond it. The fillet is
    // to round this crossing, for which it needs the curve's start and end at once.
    const auto outline = [] {
        return line({{-20, 0, 0}, {100, 0, 0}, {100, 100, 0}, {0, 100, 0}, {0, -20, 0}});
    };
    // Compares just x and y of both ends, as everything lies in one plane. At the right angle a
    // radius of 10 cuts the first side at (10, 0) and the last one at (0, 10).
    const auto expectCut = [](Dag_node* node, std::array<double, 2> from, std::array<double, 2> to) {
        const zq_spline& s = *DAG_get_zq_spline(node);
        double P[4], Q[4];
        zq_eval_bs_0(s.start(), &s, P), zq_eval_bs_0(s.end(), &s, Q);
        for (const int c : {0, 1}) {
            EXPECT_NEAR(P[c], from[c], 1e-6);
            EXPECT_NEAR(Q[c], to[c], 1e-6);
        }
    };
    {
        Dag_node* const node = outline();
        auto made = std::make_unique<Fillet>();
        made->first = made->second = on(node), made->radius = 10, made->trims = true;
        Fillet& fillet = install(std::move(made));
        expectCut(node, {10, 0}, {0, 10});
        // Grows the radius and then switches trimming off. Each time the curve must be cut from
        // its drawn state: the last check finds the overlong ends at -20 again, which a curve that
        // had been cut for good couldn't give back.
        change(&fillet, &Fillet::radius, 15.);
        MSG_send_update();
        expectCut(node, {15, 0}, {0, 15});
        change(&fillet, &Fillet::trims, false);
        MSG_send_update();
        expectCut(node, {-20, 0}, {0, -20});
    }
    Dag_node* const node = outline();
    auto made = std::make_unique<CurveFillet>();
    made->first = made->second = on(node), made->radii = {10, 10}, made->trim = CurveFillet::Trim::InPlace;
    CurveFillet& fillet = install(std::move(made));
    expectCut(node, {10, 0}, {0, 10});
    // Going over to copies has to restore the drawn curve and to put the cut into a new one.
    change(&fillet, &CurveFillet::trim, CurveFillet::Trim::Copies);
    MSG_send_update();
    expectCut(node, {-20, 0}, {0, -20});
    ASSERT_EQ(fillet.copies.size(), 1);
    expectCut(fillet.copies[0], {10, 0}, {0, 10});
    // A corner on its way would leave two parts of it.
    change(&fillet, &CurveFillet::trim, CurveFillet::Trim::InPlace);
    // Both places now lie within the curve instead of near its two ends. Cutting there would take
    // a piece out of its midst, and one curve can't hold what is left.
    change(&fillet, &CurveFillet::places, {0.2, 0.3});
    MSG_send_update();
    EXPECT_EQ(fillet.command()->status, CurveFillet::NoFillet);
}

/// Of an opening that is smaller, nothing is left.
TEST_F(AskedFillets, AcceleratedSurfacesNeedRoomForTheirSetback) {
    // An opening of 60 by 6 on a panel of 100, drawn in parameters. Its sides are 3 from the
    // middle line, so a setback just below that fits and one just above it doesn't.
    const auto slot = [](Dag_node* panel) {
        const double corners[][2] = {{0.2, 0.47}, {0.8, 0.47}, {0.8, 0.53}, {0.2, 0.53}, {0.2, 0.47}};
        zq_spline* const outline = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < 5; ++i) std::copy_n(corners[i], 2, outline->cv(i));
        return DAG_create_curve_on_surface(panel, outline);
    };
    // The round opening has a radius of 2.39 and is met by 2 and 2.5 in the same way. The far
    // larger values are tried as well, since an outline that is moved far past its middle must not
    // be taken for a proper one again.
    for (const auto& [isSlot, setback, hasRoom] : {std::tuple{false, 2., true},
                                                   {false, 2.5, false},
                                                   {false, 6., false},
                                                   {true, 2.9, true},
                                                   {true, 3.1, false},
                                                   {true, 9., false},
                                                   {true, 30., false}}) {
        Dag_node* const panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts.emplace_back(
            MoContact(DagNodeInstance(panel), isSlot ? slot(panel) : ring(panel, 100, 2.39)));
        made->isTurned = true, made->setback = setback, made->trim = EndTrim::Surfaces;
        AcceleratedSurface* surface;
        EXPECT_EQ(run(std::move(made), surface), hasRoom ? 0 : int(AcceleratedSurface::NoRoom))
            << isSlot << ' ' << setback;
    }
}

// The tube lies round a shelf's edge which stands on the wall. With a width of 100 it runs from
// one border of the wall to the other and cuts it; with 40 it begins and ends inside, cuts
// nothing, and has to say so.
TEST_F(AskedFillets, TubesTellWhatTheyDontCut) {
    for (const double width : {40., 100.}) {
        Dag_node* const wall = sheet({0, 0, -50}, {100, 0, 0}, {0, 0, 100});
        Dag_node* const shelf = sheet({50 - width / 2, 0, 0}, {width, 0, 0}, {0, 40, 0});
        auto made = std::make_unique<TubularOffset>();
        made->edges = {MoContact(DagNodeInstance(shelf), MO_CmdContact::AtV, 0)};
        made->others = {wall}, made->radius.add(0, 5), made->trim = EndTrim::Surfaces;
        TubularOffset* tube;
        EXPECT_EQ(run(std::move(made), tube), width < 100 ? TubularOffset::IsNotTrimmed : 0);
        // The middle of the wall lies on the tube's axis for both widths, so it must be gone
        // exactly when the wall was cut.
        EXPECT_EQ(isThere(wall, 0.5, 0.5), width < 100);
    }
}

// Few spans can't follow a circle. The test ties the status to the shape: it appears with 3 spans,
// where the section strays from its radius by 0.02 or more, and not with 8, where it stays closer
// than that.
TEST_F(AskedFillets, TubesTellWhenTheyAreHardlyRound) {
    for (const auto& [spans, status] : {std::pair{3, int(TubularOffset::HasTooManySpans)}, {8, 0}}) {
        auto made = std::make_unique<TubularOffset>();
        made->edges = {
            MoContact(DagNodeInstance(sheet({0, 0, 0}, {100, 0, 0}, {0, 40, 0})), MO_CmdContact::AtV, 0)};
        made->radius.add(0, 5), made->spansRound = spans;
        const zq_surface& tube = *DAG_get_zq_surface(install(std::move(made), status).tubes.at(0));
        double most = 0;
        for (int i = 0; i < 100; ++i) {
            const auto place = at(tube, std::lerp(tube.u.start(), tube.u.end(), i / 100.), tube.v.start());
            // The axis is the sheet's border along x, so the distance from it in y and z is what
            // should be 5. One section at the start is enough, as the tube is straight and its
            // radius constant.
            most = std::max(most, std::abs(std::hypot(place[1], place[2]) - 5));
        }
        EXPECT_EQ(most < 2e-2, status == 0) << most;
    }
}

// The bridge is a panel that lies between the two filleted ones. With this setting it becomes
// unselectable, and deleting the command must not change that, since the fillet that took its
// place is still there.
TEST_F(AskedFillets, BridgesStayHiddenBehindThem) {
    Dag_node *a = sheet({0, 0, -50}, {100, 0, 0}, {0, 0, 50}),
             *b = sheet({0, 20, -50}, {100, 0, 0}, {0, 0, 50}),
             *top = sheet({0, 0, 0}, {100, 0, 0}, {0, 20, 0});
    auto made = std::make_unique<BridgeFillet>();
    made->first = {a}, made->second = {b}, made->bridge = {top};
    made->shown = BridgeFillet::Bridge::Hides;
    BridgeFillet& fillet = install(std::move(made));
    EXPECT_TRUE(DU_is_unselectable(top));
    // Only the command goes here. That is different from undoing it, which would be a reason to
    // bring the bridge back.
    MO_cmd_delete(fillet.command());
    EXPECT_TRUE(DU_is_unselectable(top));
}
