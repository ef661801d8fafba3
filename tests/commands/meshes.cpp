// Curves on meshes, and cuts along them, live.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "../meshes/bodies.h"
#include "application/change.h"
#include "commands/commands.h"
#include "commands/construction/scans.h"
#include "commands/history.h"
#include "commands/meshes/cut_mesh.h"
#include "commands/meshes/find_sharp_edge.h"
#include "commands/meshes/grow_collar.h"
#include "commands/meshes/intersect_mesh.h"
#include "commands/meshes/project_on_mesh.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_meshes.h"
#include "display/entities/displayables.h"
#include "display/entities/space_points.h"
#include "events/events.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/copies/copies.h"
#include "scene/described/attribute_edits.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

// Helpers that the cases below share: they put meshes and curves below the world, install
// projections, move nodes and measure what came of it. The commands run within install() and
// move(), so results can be read right after either.
class MeshCommands : public WithCommands {
 protected:
    // Takes the mesh over and puts it below the world. It hides the add() of WithCommands that
    // takes a curve, which is why one case has to write WithCommands::add.
    static Dag_node* add(qxGeom::CompactMesh mesh) {
        Dag_node* node = DAG_new_mesh(MO_meshCreate(std::move(mesh)));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static Dag_node* circle(const Point& centre, double radius,
                            const std::array<double, 3>& normal = {0, 0, 1}) {
        const qxLinear::Normal axis(normal.data());
        // Where the ring starts doesn't matter, so any direction square to the axis will do for
        // its first point.
        const Point x = centre + axis.orthogonalVector() * radius;
        Dag_node* node = DAG_new_spline_node(
            zq_bs_carc_ang(centre.data(), axis.data(), radius, x.data(), 0, 2 * M_PI), "circle");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // Gives back the installed command. Its curves are in the order of those passed in, so
    // curves[i] holds the results and the group of the i-th one.
    static ProjectOnMesh& project(Dag_node* mesh, std::vector<Dag_node*> curves) {
        auto made = std::make_unique<ProjectOnMesh>();
        made->mesh = mesh;
        for (Dag_node* curve : curves) made->curves.push_back(MoContact(DagNodeInstance(curve)));
        return install(std::move(made));
    }
    // Sets the place and doesn't add to it: two moves to {1, 0, 0} leave the node at 1, and {}
    // brings it back to where it was drawn. The update at the end lets the commands that depend on
    // the node run before this returns.
    static void move(Dag_node* node, const Point& to) {
        DagTransform transform = DAG_transform_get(node);
        for (int k = 0; k < 3; ++k) transform.translation[k] = to[k];
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // Measured in the mesh's own coordinates, so the node's transform has no part in it. The :: is
    // needed, as the plain name would find this method instead of the function.
    static double areaOf(Dag_node* mesh) { return ::areaOf(DAG_get_mesh(mesh)->mesh); }
    // The radius that a circle of the same length would have, so it is a radius only where the
    // curve is nearly round. It adds up 500 chords in world space; for a circle these fall short
    // by less than a hundred-thousandth, far below the tolerances used here.
    static double radiusOf(Dag_node* curve) {
        const ZqOwned<zq_spline> spline = MO_copy_world_spline(curve);
        double length = 0;
        Point last, at;
        // last takes over the point after the body has run, so the first pass has no step to
        // measure yet and is left out of the sum.
        for (int i = 0; i <= 500; ++i, last = at) {
            zq_eval_bs_0(std::lerp(spline->start(), spline->end(), i / 500.), spline.get(), at.data());
            if (i > 0) length += distance(at, last);
        }
        return length / (2 * M_PI);
    }
};

// Area of a ball of radius 5, about 314.
constexpr double kBall = 4 * M_PI * 25;

TEST_F(MeshCommands, CurvesFollowTheirMeshAndCutIt) {
    Dag_node* ball = add(ballMesh(40, 5));
    Dag_node* ring = circle({0, 0, 20}, 3);
    ProjectOnMesh& projection = project(ball, {ring});
    ASSERT_EQ(projection.curves[0].results.size(), 1u);
    EXPECT_NEAR(radiusOf(projection.curves[0].results[0]), 3, 0.01);

    Dag_node* const group = projection.curves[0].group;
    // The last argument is false, so the piece that was picked goes: the cap round the top of the
    // ball.
    edit([&] { ASSERT_TRUE(MO_cut_mesh(ball, {{group}}, {{Point(0, 0, 5)}}, false)); });
    // The ring of radius 3 lies at height 4 on the ball of radius 5, so the cap is 1 high. Its
    // area is 2 * pi * 5 * 1, about 31.4.
    EXPECT_NEAR(areaOf(ball), kBall - 2 * M_PI * 5 * 1, 1);
    EXPECT_NEAR(radiusOf(projection.curves[0].results[0]), 3, 0.01);

    // The hole goes along with the curve, though that lies on what was cut out.
    edit([&] { move(ring, {0, 1.5, 0}); });
    // Projected off the axis, the ring rises and falls with the ball and is longer than a flat
    // circle, hence the wider tolerance.
    EXPECT_NEAR(radiusOf(projection.curves[0].results[0]), 3, 0.4);
    EXPECT_LT(areaOf(ball), kBall - 2 * M_PI * 5 * 1);
    const double moved = areaOf(ball);
    // Beside the ball there is nothing to project on. The results go, but the group has to stay
    // the same node, because the cut refers to it and must find its curve again when the ring
    // comes back. Until then the ball is whole.
    edit([&] { move(ring, {40, 0, 0}); });
    EXPECT_TRUE(projection.curves[0].results.empty());
    EXPECT_EQ(projection.curves[0].group.value, group);
    EXPECT_NEAR(areaOf(ball), kBall, 1);
    edit([&] { move(ring, {0, 1.5, 0}); });
    EXPECT_NEAR(areaOf(ball), moved, 1e-3);
    // Takes back the three moves, to 1.5, to 40 and to 1.5 again. What is left is the cut with the
    // ring where it was first drawn, and one more undo takes back the cut itself.
    for (int i = 0; i < 3; ++i) undo();
    EXPECT_NEAR(areaOf(ball), kBall - 2 * M_PI * 5 * 1, 1);
    undo();
    EXPECT_NEAR(areaOf(ball), kBall, 1);
    redo();
    EXPECT_NEAR(areaOf(ball), kBall - 2 * M_PI * 5 * 1, 1);
    // What others do to the mesh isn't undone by the next cut.
    edit([&] { qxDMA::mergeMeshes(ball, {{add(ballMesh(10, 1, {0, 0, 30}))}}); });
    // After another edit has changed the mesh, no CutMesh counts as its maker any more. Otherwise
    // its next run would put back a mesh without what was merged in. Undo makes it the maker
    // again.
    EXPECT_EQ(MO_cmd_find(ball, NodeUse::Made, CutMesh::kNumber), nullptr);
    undo();
    EXPECT_NE(MO_cmd_find(ball, NodeUse::Made, CutMesh::kNumber), nullptr);
}

TEST_F(MeshCommands, OutlinesWhoseEndsHardlyDifferAreRings) {
    // Each case is a triangle whose last corner misses its first by gap: by rounding, by a
    // thousandth, or not at all.
    const struct {
        int cells;
        double size, gap;
    } cases[] = {{1, 100, 1e-13}, {1, 100, 1e-3}, {3, 123.4, 0}};  // the last one has a side along an edge
    for (const auto& [cells, size, gap] : cases) {
        SCOPED_TRACE(testing::Message() << size << ", " << gap);
        Dag_node* sheet =
            add(sheetMesh(cells, cells, [&](double u, double v) { return Point(size * u, size * v, 0); }));
        // A third of the size. With 3 cells that is just where a row of cells ends, so the
        // triangle's lower side runs along the sides of the mesh's triangles.
        const double low = size / 3;
        zq_cpl corners;
        for (const Point& corner : {Point(0.2 * size, low, 50), Point(0.8 * size, low, 50),
                                    Point(0.5 * size, 0.8 * size, 50), Point(0.2 * size, low + gap, 50)})
            zq_cpl_app_pt(&corners, corner.data());
        Dag_node* triangle = DAG_new_spline_node(zq_bs_linear(&corners), "triangle");
        DAG_insert_below(VO_getWorld(), triangle);
        const ProjectOnMesh& projection = project(sheet, {triangle});
        ASSERT_EQ(projection.curves[0].results.size(), 1u);
        const ZqOwned<zq_spline> ring = MO_copy_world_spline(projection.curves[0].results[0]);
        // Far below the gap of 1e-3 in the second case, so the ends have to be joined and not just
        // carried over as they were drawn.
        EXPECT_LT(distance(nurbs::pointAt(*ring, ring->start()), nurbs::pointAt(*ring, ring->end())), 1e-9);
    }
}

TEST_F(MeshCommands, StraightLinesBesideArcsStayStraight) {
    // Round a slot: two long sides, and many short steps round its ends
    constexpr double kRadius = 20, kEnd = 180;
    constexpr int kSteps = 100;
    std::vector<Point> slot;
    // Each side gives one round end of 101 points, from -90 to 90 degrees. For side 1 these go
    // from (180, -20) over (200, 0) to (180, 20), and side -1 mirrors them. The two long sides
    // come about as single steps of 360 between the ends.
    for (const int side : {1, -1})
        for (int i = 0; i <= kSteps; ++i) {
            const double turn = M_PI * (double(i) / kSteps - 0.5);
            slot.emplace_back(side * (kEnd + kRadius * std::cos(turn)), side * kRadius * std::sin(turn), 50);
        }
    // Closes the outline, which then has 203 points and 202 steps.
    slot.push_back(slot.front());
    const auto expectSlot = [&](Dag_node* node) {
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(node);
        // Far fewer than the 202 steps that were drawn, so the result has to be fitted. The check
        // of the distance below makes sure that this doesn't bend the long sides.
        EXPECT_LT(curve->spans, 50);
        double off = 0;
        for (int i = 0; i <= 2000; ++i) {
            const Point at = nurbs::pointAt(*curve, std::lerp(curve->start(), curve->end(), i / 2000.));
            // How far the point is beyond the straight part, and 0 along it. The hypot is then the
            // distance from the slot's middle line, which is the radius of 20 everywhere on the
            // outline, on the sides as well as round the ends.
            const double beyond = std::max(std::abs(at[0]) - kEnd, 0.0);
            off = std::max(off, std::abs(std::hypot(beyond, at[1]) - kRadius));
        }
        EXPECT_LT(off, 1.5 * get_crv_fit_tolerance());
    };
    Dag_node* sheet =
        add(sheetMesh(1, 1, [](double u, double v) { return Point(500 * u - 250, 100 * v - 50, 0); }));
    zq_cpl corners;
    for (const Point& point : slot) zq_cpl_app_pt(&corners, point.data());
    Dag_node* drawn = DAG_new_spline_node(zq_bs_linear(&corners), "slot");
    DAG_insert_below(VO_getWorld(), drawn);
    const ProjectOnMesh& projection = project(sheet, {drawn});
    ASSERT_EQ(projection.curves[0].results.size(), 1u);
    expectSlot(projection.curves[0].results[0]);

    // One column for each step of the outline, so that the wall's corners are the slot's own
    // points.
    const int columns = int(slot.size()) - 1;
    auto made = std::make_unique<IntersectMeshes>();
    made->meshes[0] = sheet, made->meshes[1] = add(sheetMesh(columns, 1, [&](double u, double v) {
                                 // u comes in steps of 1 / columns. Rounding gives back the whole
                                 // index, where cutting off could land on the point before.
                                 const Point& at = slot[size_t(std::lround(u * columns))];
                                 return Point(at[0], at[1], 40 * v - 20);
                             }));
    const IntersectMeshes& meeting = install(std::move(made));
    // A single ring gives two results, and the first is checked. The wall reaches from z = -20 to
    // 20 and so passes right through the sheet at 0.
    ASSERT_EQ(meeting.results.size(), 2u);
    expectSlot(meeting.results[0]);
}

/// A line's last step before the border may be no more than rounding.
TEST_F(MeshCommands, AreCutByWindowsOverTheirBorderHoweverTheyStand) {
    // Turned about a slanted axis and shifted, so that borders and corners no longer have round
    // coordinates and rounding gets its chance.
    qxLinear::AffineMatrix place;
    place.rotate(qxLinear::Normal(1, 2, 3), 0.7), place.translate({30, -20, 15});
    Dag_node* const plate = DAG_new_mesh(MO_meshCreate(
        sheetMesh(1, 1, [&](double u, double v) { return Point(100 * u - 50, 100 * v - 50, 0) * place; })));
    zq_spline* const window = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1);
    // A closed square from x = 30 to 70, on a plate that ends at 50. Two of its sides go out over
    // the border, and the corners at 70 lie where there is no mesh. The pick at 40 is on the part
    // that can be cut out.
    const double corners[][2] = {{30, -20}, {70, -20}, {70, 20}, {30, 20}, {30, -20}};
    for (int i = 0; i < 5; ++i)
        std::copy_n((Point(corners[i][0], corners[i][1], 0) * place).data(), 3, window->cv(i));
    edit([&] {
        DAG_insert_below(VO_getWorld(), plate);
        EXPECT_TRUE(MO_cut_mesh(plate, {{WithCommands::add(window)}}, {{Point(40, 0, 0) * place}}, false));
    });
}

/// A line has no inside: what lies on that side of it is left, however far it goes.
TEST_F(MeshCommands, LinesAcrossKeepTheirSideHoweverFarTheyGo) {
    Dag_node* const plate = add(sheetMesh(20, 5, [](double u, double v) { return Point(20 * u, 5 * v, 0); }));
    Dag_node* const across = line({{16, -1, 0}, {16, 2, 0}, {16, 4, 0}, {16, 6, 0}});
    // With true, the side that was picked stays. So the area left is 5 high and as wide as the
    // line's x.
    ASSERT_TRUE(MO_cut_mesh(plate, {{across}}, {{Point(2, 2, 0)}}, true));
    // The line goes to both sides of where it was drawn, close to either border, and back to 16.
    // At 19 it has to give back mesh that the first cut took away, so the cut has to start from
    // the mesh before it.
    for (const double x : {10., 4., 1., 19., 16.}) {
        move(across, {x - 16, 0, 0});
        EXPECT_NEAR(areaOf(plate), 5 * x, 1e-3) << x;
    }
}

/// What the second cut was made in is a strip behind a line, which goes beyond the border.
TEST_F(MeshCommands, CutsHaveNothingToDoWhereThoseBeforeThemLeaveNothing) {
    Dag_node* const plate =
        add(sheetMesh(20, 8, [](double u, double v) { return Point(100 * u, 40 * v, 0); }));
    // Four points from y = -1 to 41, beyond both borders of a plate 40 high, so that the line
    // divides it.
    const auto lineAt = [&](double x) { return line({{x, -1, 0}, {x, 13, 0}, {x, 27, 0}, {x, 41, 0}}); };
    Dag_node *const first = lineAt(30), *const last = lineAt(80);
    // The picks at 10 and 50 take away what lies before 30 and between 30 and 80. The strip from
    // 80 to 100 stays: 20 * 40 = 800.
    ASSERT_TRUE(MO_cut_mesh(plate, {{first, last}}, {{Point(10, 20, 0), Point(50, 20, 0)}}, false));
    EXPECT_NEAR(areaOf(plate), 800, 0.01);
    std::vector<Dag_node*> windows;
    for (const auto& its : project(plate, {circle({86, 20, 10}, 3), circle({94, 20, 10}, 3)}).curves)
        windows.push_back(its.group);
    // Both windows are given but only the first is picked, so one hole of radius 3 is missing: 9 *
    // pi, about 28.
    ASSERT_TRUE(MO_cut_mesh(plate, windows, {{Point(86, 20, 0)}}, false));
    EXPECT_NEAR(areaOf(plate), 800 - M_PI * 9, 0.5);
    // Moves the line from 80 to 110, beyond the plate's end at 100. The strip is gone, and with it
    // all that the second cut worked on. That has to give an empty mesh, not a failure that leaves
    // the old one.
    move(last, {30, 0, 0});
    EXPECT_EQ(areaOf(plate), 0);
}

/// The line was drawn by hand, and no command tells who came behind it.
TEST_F(MeshCommands, WindowsComeBackWithTheStripThatTheyWereCutIn) {
    Dag_node* const plate =
        add(sheetMesh(20, 8, [](double u, double v) { return Point(100 * u, 40 * v, 0); }));
    Dag_node* const across = line({{80, -1, 0}, {80, 13, 0}, {80, 27, 0}, {80, 41, 0}});
    // Here the picked side stays, the strip from 80 to 100.
    ASSERT_TRUE(MO_cut_mesh(plate, {{across}}, {{Point(90, 20, 0)}}, true));
    Dag_node* const window = project(plate, {circle({86, 20, 10}, 3)}).curves[0].group;
    ASSERT_TRUE(MO_cut_mesh(plate, {{window}}, {{Point(86, 20, 0)}}, false));
    // The window reaches from x = 83 to 89. By 5 the line stands at 85 and runs through it; by 12
    // it stands at 92 and the window is gone altogether. In both cases it must be whole again once
    // the line is back.
    for (const double by : {5., 12.}) {
        move(across, {by, 0, 0});
        move(across, {});
        EXPECT_NEAR(areaOf(plate), 800 - M_PI * 9, 0.5) << by;
    }
}

/// Each is drawn on what the cuts before it have left.
TEST_F(MeshCommands, WindowsThatAreDrawnAndCutOneByOneFollow) {
    Dag_node* const plate =
        add(sheetMesh(20, 8, [](double u, double v) { return Point(100 * u, 40 * v, 0); }));
    std::vector<Dag_node*> rings;
    for (const double x : {20., 50., 80.}) {
        rings.push_back(circle({x, 20, 10}, 5));
        // The projection is made on the plate as the earlier cuts have left it, so each round adds
        // a projection and a cut on top of those before. A move of the first ring has to run
        // through the whole chain.
        ASSERT_TRUE(MO_cut_mesh(plate, {{project(plate, {rings.back()}).curves[0].group}},
                                {{Point(x, 20, 0)}}, false));
    }
    constexpr double kHole = M_PI * 25;
    EXPECT_NEAR(areaOf(plate), 4000 - 3 * kHole, 0.5);
    move(rings[0], {-20, 0, 0});
    // The ring's middle is now at x = 0, on the border, so half a hole is missing besides the
    // other two.
    EXPECT_NEAR(areaOf(plate), 4000 - 2.5 * kHole, 0.5) << "half of it is over the border";
    move(rings[0], {});
    move(rings[1], {-25, 0, 0});
    // The second ring stands at 25 and the first at 20, so they share about 0.39 of a hole. Some
    // 2.61 holes are lost in all, which is less than the 2.7 allowed here.
    EXPECT_GT(areaOf(plate), 4000 - 2.7 * kHole) << "one lies over the other";
    // The centres are now (20, 32) and (25, 20), which is 13 apart and more than the two radii of
    // 5. The ring ends at y = 37, still within the plate.
    move(rings[0], {0, 12, 0});
    EXPECT_NEAR(areaOf(plate), 4000 - 3 * kHole, 0.5) << "both are whole again";
}

/// A third one, which was drawn with them, is left whole.
TEST_F(MeshCommands, WindowsThatAreCutTogetherMayOverlap) {
    constexpr double kRadius = 5, kHole = M_PI * kRadius * kRadius;
    // What two holes take away when their centres are this far apart: both areas less the lens
    // that they share. For 6 apart the half angle is acos(0.6), about 0.927, the lens about 22.4,
    // and 157.1 - 22.4 = 134.7 is lost. From 10 on they share nothing.
    const auto lostTo = [=](double apart) {
        if (apart >= 2 * kRadius) return 2 * kHole;
        const double half = std::acos(apart / 2 / kRadius);
        return 2 * kHole - kRadius * kRadius * (2 * half - std::sin(2 * half));
    };
    for (const bool hasThird : {false, true}) {
        Dag_node* const plate =
            add(sheetMesh(20, 8, [](double u, double v) { return Point(100 * u, 40 * v, 0); }));
        std::vector<Dag_node*> rings{circle({20, 20, 10}, kRadius), circle({50, 20, 10}, kRadius)};
        if (hasThird) rings.push_back(circle({80, 20, 10}, kRadius));
        std::vector<Dag_node*> windows;
        for (const auto& its : project(plate, rings).curves) windows.push_back(its.group);
        // Picks in the first two windows only. The third, where there is one, belongs to the cut
        // as an outline, but its inside has to stay.
        ASSERT_TRUE(MO_cut_mesh(plate, windows, {{Point(20, 20, 0), Point(50, 20, 0)}}, false));
        for (const double apart : {30., 8., 3., 15., 6., 30.}) {
            // The rings were drawn 30 apart, so moving the first by 30 - apart leaves just that
            // distance. The last value brings it back to where it was.
            move(rings[0], {30 - apart, 0, 0});
            EXPECT_NEAR(areaOf(plate), 4000 - lostTo(apart), 0.5) << apart;
        }
        if (!hasThird) continue;
        // The third ring goes to x = 52, nearly on top of the second one at 50. Its inside wasn't
        // picked, yet it must not fill the second one's hole.
        move(rings[2], {-28, 0, 0});
        EXPECT_NEAR(areaOf(plate), 4000 - 2 * kHole, 0.5);
        // The second window now leaves for x = 80, where the third was drawn, while the third
        // stays at 52. Still just the two picked holes may be missing, so the marks have to go
        // along with their windows and not with their places.
        move(rings[1], {30, 0, 0});
        EXPECT_NEAR(areaOf(plate), 4000 - 2 * kHole, 0.5);
    }
}

TEST_F(MeshCommands, WindowsTurnWithTheirMesh) {
    Dag_node* const plate =
        add(sheetMesh(20, 8, [](double u, double v) { return Point(100 * u, 40 * v, 0); }));
    Dag_node* const ring = circle({50, 20, 10}, 5);
    ASSERT_TRUE(MO_cut_mesh(plate, {{project(plate, {ring}).curves[0].group}}, {{Point(50, 20, 0)}}, false));
    const double left = areaOf(plate);
    Dag_node* const car = DAG_new_node("car");
    DAG_insert_below(VO_getWorld(), car);
    // Plate and ring go below the same node, so turning that one leaves them as they were to each
    // other. The cut has to come out the same, though both have a new place in the world.
    for (Dag_node* node : {plate, ring}) DAG_insert_below(car, node);
    for (const double angle : {30., 90.}) {
        DagTransform transform = DAG_transform_get(car);
        transform.rotation[0] = angle;
        DAG_transform_set(car, transform);
        MSG_send_dag_modified(car);
        MSG_send_update();
        // The area is taken in the mesh's own coordinates, so the turn itself can't change it.
        // Only a cut made in the wrong place could.
        EXPECT_NEAR(areaOf(plate), left, 0.01) << angle;
    }
}

/// Both halves of a square may lie in the same box.
TEST_F(MeshCommands, HalvesOfASquareStayWhileItsCutMoves) {
    // One cut down the middle and three along diagonals. The second and third share their line but
    // keep opposite halves, and both of these halves have the whole square as their box. So a box
    // alone can't tell which half was picked.
    const struct {
        Point from, to, picked;
    } cuts[] = {{{5, -1, 0}, {5, 11, 0}, {2, 5, 0}},
                {{-1, -1, 0}, {11, 11, 0}, {8, 2, 0}},
                {{-1, -1, 0}, {11, 11, 0}, {2, 8, 0}},
                {{-1, 11, 0}, {11, -1, 0}, {2, 2, 0}}};
    for (const auto& [from, to, picked] : cuts) {
        Dag_node* const square =
            add(sheetMesh(10, 10, [](double u, double v) { return Point(10 * u, 10 * v, 0); }));
        Dag_node* const line = DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()), "line");
        DAG_insert_below(VO_getWorld(), line);
        ASSERT_TRUE(MO_cut_mesh(square, {{line}}, {{picked}}, true));
        // Steps from where the line was drawn, not from one another, as move() sets the place. A
        // step of 0.3 or 0.4 leaves each picked point well inside its half.
        for (const Point& step : {Point(0.3, 0, 0), Point(-0.3, 0, 0), Point(0, 0.4, 0), Point(0, -0.4, 0)}) {
            move(line, step);
            const auto& mesh = DAG_get_mesh(square)->mesh;
            qxGeom::MeshCoordinate place;
            // The kept half has to be the one with the picked point: a place on the mesh within
            // 0.1 of it must be found after every step.
            EXPECT_TRUE(meshClosestPoint(mesh, meshOctree(mesh), picked.data(), 0.1, place))
                << step[0] << ' ' << step[1];
        }
    }
}

TEST_F(MeshCommands, SecondCutsKeepTheFirst) {
    Dag_node* ball = add(ballMesh(40, 5));
    // The first ring looks down on the ball and the second lies beside it at x = 6. Their holes
    // are far enough apart that each can be judged by its own share of the area.
    Dag_node *top = circle({0, 0, 20}, 3), *side = circle({6, 0, 0}, 3, {1, 0, 0});
    ProjectOnMesh& first = project(ball, {top});
    ASSERT_TRUE(MO_cut_mesh(ball, {{first.curves[0].group}}, {{Point(0, 0, 5)}}, false));
    // Projected by the ball's normals, so distance matters: the further off this ring is, the
    // smaller its picture on the ball.
    auto made = std::make_unique<ProjectOnMeshNormal>();
    made->mesh = ball;
    made->curves.push_back(MoContact(DagNodeInstance(side)));
    ProjectOnMeshNormal& second = install(std::move(made));
    const double radius = radiusOf(second.curves[0].results[0]);
    ASSERT_TRUE(MO_cut_mesh(ball, {{second.curves[0].group}}, {{Point(5, 0, 0)}}, false));
    const double both = areaOf(ball);
    // More than one cap of 31.4 is missing, so the second cut hasn't put back what the first one
    // took.
    EXPECT_LT(both, kBall - 2 * M_PI * 5 * 1.01);
    // Moved along the direction of projection, the ring gives the same curve. The first cut runs
    // again all the same, and the second has to be made again on top of it.
    move(top, {0, 0, 1});
    EXPECT_NEAR(areaOf(ball), both, 0.01);
    EXPECT_NEAR(radiusOf(second.curves[0].results[0]), radius, 1e-3);
    // Without its curve the first cut stays as it is, and the second one follows its own.
    edit([&] {
        DAG_delete_node(first.curves[0].group);
        MSG_send_update();
    });
    EXPECT_NEAR(areaOf(ball), both, 0.01);
    edit([&] { move(side, {10, 0, 0}); });
    // From x = 6 to 16 the ring's cap shrinks from about 16.6 to 2.7, since the normals it is seen
    // along all run to the middle of the ball. That gives back 13.9.
    EXPECT_NEAR(areaOf(ball), both + 13.9, 0.3);
    // Takes back the side ring's move and the deletion of the first curve, so that the first cut
    // can follow again.
    for (int i = 0; i < 2; ++i) undo();
    EXPECT_NEAR(areaOf(ball), both, 0.01);
    // At x = 60 the top ring misses the ball. Its cap of 31.4 comes back, while the second hole
    // stays.
    edit([&] { move(top, {60, 0, 0}); });
    EXPECT_NEAR(areaOf(ball), both + 31.4, 0.5);
    // Without the last one, nothing of it follows any more.
    edit([&] {
        DAG_delete_node(second.curves[0].group);
        MSG_send_update();
    });
    EXPECT_NEAR(areaOf(ball), both + 31.4, 0.5);
    // The top ring is over the ball once more, yet its hole isn't cut again, as the last cut has
    // lost its curve and the mesh now stays as it is.
    edit([&] { move(top, {0, 0, 1}); });
    EXPECT_NEAR(areaOf(ball), both + 31.4, 0.5);
}

TEST_F(MeshCommands, MeshesMeetAndPart) {
    Dag_node *a = add(ballMesh(40, 5)), *b = add(ballMesh(30, 5));
    move(b, {6, 0, 0});
    auto made = std::make_unique<IntersectMeshes>();
    made->meshes[0] = a, made->meshes[1] = b;
    IntersectMeshes& meeting = install(std::move(made));
    // Balls of radius 5 whose centres are 6 apart meet in one circle at x = 3 with radius 4. It
    // comes as two results, and the first group serves to cut the first mesh.
    ASSERT_EQ(meeting.results.size(), 2u);
    for (const auto& curve : meeting.results) {
        EXPECT_NEAR(radiusOf(curve), 4, 0.01);
        EXPECT_FALSE(DAG_get_disp_draw_cvs(curve));
    }
    ASSERT_TRUE(MO_cut_mesh(a, {{meeting.groups[0]}}, {{Point(5, 0, 0)}}, false));
    // The cap beyond x = 3 is 2 high. With the other ball at 8 the circle moves to x = 4, its
    // radius is 3 and the cap only 1 high.
    EXPECT_NEAR(areaOf(a), kBall - 2 * M_PI * 5 * 2, 1);
    move(b, {8, 0, 0});
    EXPECT_NEAR(radiusOf(meeting.results[0]), 3, 0.01);
    EXPECT_NEAR(areaOf(a), kBall - 2 * M_PI * 5 * 1, 1);
    move(b, {30, 0, 0});
    // Too far apart to meet. The cut has nothing to follow, so the ball is whole, and the results
    // come back along with the cut when the other ball does.
    EXPECT_TRUE(meeting.results.empty());
    EXPECT_NEAR(areaOf(a), kBall, 1);
    move(b, {6, 0, 0});
    EXPECT_EQ(meeting.results.size(), 2u);
    EXPECT_NEAR(areaOf(a), kBall - 2 * M_PI * 5 * 2, 1);
}

TEST_F(MeshCommands, AWallThatEndsOnTheGroundMeetsItWhicheverIsPickedFirst) {
    Dag_node* ground = add(sheetMesh(8, 8, [](double u, double v) { return Point(20 * u, 20 * v, 0); }));
    // The wall starts on the ground, at z = 0, and goes up or down from there. So it touches the
    // ground along its last row without passing through it.
    for (const double up : {5, -5}) {
        Dag_node* wall = add(sheetMesh(5, 5, [&](double u, double v) { return Point(10, 20 * v, up * u); }));
        // Touching must count whichever mesh is asked about the other, so both orders are tried.
        for (const bool isGroundFirst : {true, false}) {
            SCOPED_TRACE(testing::Message() << up << ' ' << isGroundFirst);
            auto made = std::make_unique<IntersectMeshes>();
            made->meshes[isGroundFirst ? 0 : 1] = ground, made->meshes[isGroundFirst ? 1 : 0] = wall;
            IntersectMeshes& meeting = install(std::move(made));
            ASSERT_EQ(meeting.results.size(), 2u);
            for (const auto& curve : meeting.results) {
                const auto drawn = MO_copy_world_spline(curve);
                Point ends[2];
                zq_eval_bs_0(drawn->start(), drawn.get(), ends[0].data());
                zq_eval_bs_0(drawn->end(), drawn.get(), ends[1].data());
                // One unbroken line across the ground's whole width of 20, not pieces of it.
                EXPECT_NEAR(distance(ends[0], ends[1]), 20, 1e-3);
                EXPECT_NEAR(ends[0][2], 0, 1e-5);
            }
        }
    }
}

TEST_F(MeshCommands, SurfacesAreTrimmedWhereTheyMeetMeshes) {
    Dag_node* ball = add(ballMesh(40, 5));
    const double corners[4][3] = {{-10, -10, 0}, {10, -10, 0}, {-10, 10, 0}, {10, 10, 0}};
    zq_surface* plane = zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // Knots 0 and 1 both ways, so a parameter of 0.5 is the middle of the 20 wide plane and x = 20
    // * u - 10.
    plane->u.knots = plane->v.knots = {0, 1};
    for (int i = 0; i < 4; ++i) std::copy_n(corners[i], 3, plane->cv(i % 2, i / 2));
    Dag_node* surface = DAG_new_surface_node(plane);
    DAG_insert_below(VO_getWorld(), surface);
    auto made = std::make_unique<IntersectMeshSurface>();
    made->mesh = ball, made->surface = surface;
    IntersectMeshSurface& meeting = install(std::move(made));
    ASSERT_EQ(meeting.results.size(), 1u);
    // The command gives the curve twice, in space and on the surface. The second is what the trim
    // below works with.
    ASSERT_EQ(meeting.onSurface.size(), 1u);
    EXPECT_NEAR(radiusOf(meeting.results[0]), 5, 0.01);
    // (0.5, 0.5) is the plane's middle, so the disc inside the ring is what goes.
    ASSERT_TRUE(mo_trim_node_with_picks(surface, TrimSide::Discard, {{{0.5, 0.5}}}));
    move(ball, {0, 0, 3});
    ASSERT_EQ(meeting.results.size(), 1u);
    // Raised by 3, the ball meets the plane 3 below its middle: sqrt(25 - 9) = 4.
    EXPECT_NEAR(radiusOf(meeting.results[0]), 4, 0.01);
    ASSERT_EQ(meeting.onSurface.size(), 1u);

    // What others cut off later shortens no curve.
    const double across[][3] = {{0.55, -0.1, 0}, {0.55, 1.1, 0}};
    // Lies at x = 1, right through the ring, and reaches beyond the surface at both ends. The pick
    // at 0.95 then cuts off the side where part of the ring lies.
    edit([&] { DAG_create_curve_on_surface(surface, zq_bs_line_2pt(across[0], across[1])); });
    ASSERT_TRUE(mo_trim_node_with_picks(surface, TrimSide::Discard, {{{0.95, 0.5}}}));
    move(ball, {0, 0, 0});
    ASSERT_EQ(meeting.results.size(), 1u);
    // The meeting is that of the whole surface. If it were taken with what the trim has left, the
    // ring would end at x = 1 and be much shorter than 31.4.
    EXPECT_NEAR(radiusOf(meeting.results[0]), 5, 0.01);
    const ZqOwned<zq_spline> whole = MO_copy_world_spline(meeting.results[0]);
    EXPECT_NEAR(zq_len_bs(whole.get(), 1e-4), 2 * M_PI * 5, 0.1);
}

TEST_F(MeshCommands, ShapesThatTouchLeaveNoCrumbs) {
    const double centre[] = {0, 0, 0}, foot[] = {0, 0, -50}, head[] = {0, 0, 50};
    Dag_node* const ball = DAG_new_surface_node(zq_srf_sph(centre, 30));
    // The pipe has the ball's own radius, so they touch along the equator without crossing. What
    // rounding makes of that must not be shown as little curves.
    Dag_node* const pipe = DAG_new_surface_node(zq_srf_cyl(foot, head, 30));
    for (Dag_node* node : {ball, pipe}) DAG_insert_below(VO_getWorld(), node);
    auto triangles = MO_tessellate_nodes({&ball, 1}, {});
    auto made = std::make_unique<IntersectMeshSurface>();
    made->mesh = add(std::move(*triangles[0])), made->surface = pipe;
    // The 1 is the status that install() has to get: the command tells that they don't meet, and
    // leaves nothing behind.
    EXPECT_TRUE(install(std::move(made), 1).results.empty());

    // A ball that stands on a box
    auto standing = std::make_unique<IntersectMeshes>();
    // Its top is at z = -30, just where the ball of radius 30 has its lowest point.
    standing->meshes[0] = add(boxMesh(5, {-100, -100, -130}, {100, 100, -30}));
    standing->meshes[1] = add(std::move(*MO_tessellate_nodes({&ball, 1}, {})[0]));
    EXPECT_TRUE(install(std::move(standing), 1).results.empty());
}

TEST_F(MeshCommands, BoxesAreCutByPlanesAlongTheirMiddleAndThroughTheirEdges) {
    // Squares that nearly fill the plane z = 0, and the one that stands on the diagonal
    const std::array<Point, 4> planes[] = {
        {{{-300, -300, 0}, {300, -300, 0}, {-300, 300, 0}, {300, 300, 0}}},
        {{{-300, -300, -300}, {300, 300, -300}, {-300, -300, 300}, {300, 300, 300}}}};
    // The pick is on the upper half for the flat plane, and on the side at x = 100 for the
    // diagonal one.
    const Point picks[] = {{0, 0, 100}, {100, 0, 0}};
    // With 2 squares the flat plane runs along sides of triangles, with 1 and 5 through the middle
    // of them. The cut has to work in both cases.
    for (const int squares : {1, 2, 5})
        for (const int i : {0, 1}) {
            Dag_node* box = add(boxMesh(squares, {-100, -100, -100}, {100, 100, 100}));
            const auto& [a, b, c, d] = planes[i];
            Dag_node* plane = DAG_new_surface_node(zq_srf_bilin(a.data(), b.data(), c.data(), d.data()));
            DAG_insert_below(VO_getWorld(), plane);
            auto made = std::make_unique<IntersectMeshSurface>();
            made->mesh = box, made->surface = plane;
            IntersectMeshSurface& meeting = install(std::move(made));
            ASSERT_EQ(meeting.results.size(), 1u);
            // The curve has the box's corners, and lies on it between them.
            const ZqOwned<zq_spline> curve = MO_copy_world_spline(meeting.results[0]);
            for (int k = 0; k <= 1000; ++k) {
                Point at;
                zq_eval_bs_0(std::lerp(curve->start(), curve->end(), k / 1000.), curve.get(), at.data());
                // On the box's outside the largest of the three coordinates is 100. A curve that
                // cut a corner short would fall below that, and one that overshot would go above.
                ASSERT_NEAR(std::max({std::abs(at[0]), std::abs(at[1]), std::abs(at[2])}), 100, 0.002);
            }
            ASSERT_TRUE(MO_cut_mesh(box, {{meeting.group.value}}, {{picks[i]}}, false))
                << squares << ' ' << i;
            // Each plane goes through the middle, so half of the six sides of 200 by 200 is left.
            EXPECT_NEAR(areaOf(box), 3 * 200 * 200, 1);
        }
}

TEST_F(MeshCommands, APinWhoseSeamLiesOnTheSidesOfTrianglesLeavesTwoRings) {
    for (const double radius : {5., 10., 20.}) {
        Dag_node* const box = add(boxMesh(1, {-30, -30, -30}, {30, 30, 30}));
        // Both coordinates of the seam are radius / sqrt(2), so it runs along a diagonal of the
        // box's square sides. With one square to a side that can be where its two triangles join.
        // The two signs of side try both diagonals.
        const double way = radius / std::sqrt(2), up[] = {0, 0, 1};
        for (const double side : {way, -way}) {
            const Point foot(0, 0, -50), start(way, side, -50);
            const ZqOwned<zq_spline> ring(zq_bs_carc_ang(foot.data(), up, radius, start.data(), 0, 2 * M_PI));
            // Drawn 100 up from z = -50, so the pin sticks out of the box on both ends.
            Dag_node* const pin = DAG_new_surface_node(zq_srf_extr_bs(ring.get(), up, 100, 0, 1));
            DAG_insert_below(VO_getWorld(), pin);
            auto made = std::make_unique<IntersectMeshSurface>();
            made->mesh = box, made->surface = pin;
            const IntersectMeshSurface& meeting = install(std::move(made));
            // One ring on the top and one on the bottom. A seam on the side of a triangle must
            // neither break a ring in two nor lose a piece, which the length is there to show.
            ASSERT_EQ(meeting.results.size(), 2u);
            for (Dag_node* ring : meeting.results)
                EXPECT_NEAR(zq_len_bs(DAG_get_zq_spline(ring), 1e-6), 2 * M_PI * radius, 0.05);
        }
    }
}

TEST_F(MeshCommands, CylindersAreCutAcrossTheirSeam) {
    // Where the seam closes, sines are a rounding apart.
    Dag_node* cylinder = add(sheetMesh(64, 10, [](double u, double v) {
        // First and last column have the same places but for rounding, as sin(2 * pi) isn't quite
        // 0. The mesh isn't joined there, and the ring has to go across all the same.
        return Point(5 * std::cos(2 * M_PI * u), 5 * std::sin(2 * M_PI * u), 10 * v);
    }));
    const double whole = areaOf(cylinder);
    Dag_node* ring = circle({0, 0, 5}, 5);
    auto made = std::make_unique<ProjectOnMeshNormal>();
    made->mesh = cylinder;
    made->curves.push_back(MoContact(DagNodeInstance(ring)));
    ProjectOnMeshNormal& projection = install(std::move(made));
    ASSERT_TRUE(MO_cut_mesh(cylinder, {{projection.curves[0].group}}, {{Point(5, 0, 9)}}, false));
    // The ring is at half the height. The pick at z = 9 takes the upper half, and it lies just on
    // the seam, so both sides of that have to go.
    EXPECT_NEAR(areaOf(cylinder), whole / 2, 0.01 * whole);
}

/// However few triangles a flat side has, and however high the curve was drawn above it.
TEST_F(MeshCommands, NormalsOfFlatSidesStandUpright) {
    // With one square a side's corners are all corners of the box. Normals averaged over what
    // meets there would lean outwards, and a ring seen along them would change its size, the more
    // the higher it hangs. Upright ones keep the radius at 25 from any height.
    for (const int squares : {1, 2, 4})
        for (const double height : {10., 50.}) {
            SCOPED_TRACE(testing::Message() << squares << ' ' << height);
            auto made = std::make_unique<ProjectOnMeshNormal>();
            made->mesh = add(boxMesh(squares, {-50, -50, -50}, {50, 50, 50}));
            made->curves.push_back(MoContact(DagNodeInstance(circle({0, 0, 50 + height}, 25))));
            const ProjectOnMeshNormal& projection = install(std::move(made));
            ASSERT_EQ(projection.curves[0].results.size(), 1u);
            EXPECT_NEAR(radiusOf(projection.curves[0].results[0]), 25, 0.01);
        }
}

/// Beyond sharp edges no normal leads to a curve: it goes over them all the same.
TEST_F(MeshCommands, RingsRoundABoxComeWholeByItsNormals) {
    // The box's corners are 70.7 from its axis, so each of these rings passes outside of it.
    for (const double radius : {72., 80., 100.}) {
        auto made = std::make_unique<ProjectOnMeshNormal>();
        made->mesh = add(boxMesh(2, {-50, -50, -50}, {50, 50, 50}));
        made->curves.push_back(MoContact(DagNodeInstance(circle({0, 0, 10}, radius))));
        const ProjectOnMeshNormal& projection = install(std::move(made));
        ASSERT_EQ(projection.curves[0].results.size(), 1u) << radius;
        // Round four sides of 100 the curve is 400 long, whatever the ring's radius was.
        // radiusOf() divides the length by 2 * pi, which is undone here.
        EXPECT_NEAR(2 * M_PI * radiusOf(projection.curves[0].results[0]), 400, 0.5) << radius;
    }
}

TEST_F(MeshCommands, CollarsGrowOutOfBordersAndCurves) {
    // 10 by 10, with a height that changes along x only. At the border x = 0 it is sin(1), about
    // 0.84, the same for every y.
    Dag_node* sheet =
        add(sheetMesh(40, 40, [](double x, double y) { return Point(10 * x, 10 * y, std::sin(3 * x + 1)); }));
    const auto pointOn = [](Dag_node* mesh, const Point& at) {
        return qx::Reference<qxDMD::Point>(new qxDMD::Point(new qxDMD::MeshPoint(DagNodeInstance(mesh), at)));
    };
    // The middle of the collar's near side, which lies on the mesh, and of its far side. Taken
    // from a copy in world space, so a moved mesh shows in both.
    const auto farSide = [](const GrowCollar& command) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(command.collar);
        std::pair<Point, Point> ends;
        zq_eval2_0(0.5, 0, surface.get(), ends.first.data());
        zq_eval2_0(0.5, 1, surface.get(), ends.second.data());
        return ends;
    };
    auto made = std::make_unique<GrowCollar>();
    made->mesh = sheet;
    // Two points on the border at x = 0. They are given at a height of 0.8, only roughly on the
    // mesh.
    made->ends = {pointOn(sheet, {0, 0, 0.8}), pointOn(sheet, {0, 10, 0.8})};
    made->length = 2;
    GrowCollar& collar = install(std::move(made));
    // How steep the sheet is at its border: sin(3x + 1) rises by 3 * cos(1) for each step of x,
    // which is 10 wide, so 0.3 * cos(1). The collar has to go on with that slope.
    const double slope = 0.3 * std::cos(1.);
    auto [at, far] = farSide(collar);
    EXPECT_LT(distance(at, {0, 5, std::sin(1.)}), 0.01);
    EXPECT_NEAR((at[2] - far[2]) / (at[0] - far[0]), slope, 0.005);
    EXPECT_NEAR(distance(at, far), 2, 0.001);
    edit([&] { change(&collar, &GrowCollar::length, 3.); });
    MSG_send_update();
    edit([&] { move(sheet, {0, 0, 7}); });
    std::tie(at, far) = farSide(collar);
    EXPECT_NEAR(at[2], 7 + std::sin(1.), 0.01);
    EXPECT_NEAR(distance(at, far), 3, 0.001);

    // Around a hole that follows its curve, and to both sides of that.
    Dag_node* ring = circle({5, 5, 20}, 2);
    ProjectOnMesh& projection = project(sheet, {ring});
    for (const bool isFlipped : {false, true}) {
        auto around = std::make_unique<GrowCollar>();
        around->mesh = sheet;
        around->curve = Input<Dag_node*>(projection.curves[0].group);
        // A curve alone doesn't say from where to where the collar goes. Either ends or
        // takesWholeLine has to be given, and validate() finds that out before anything runs.
        EXPECT_NE(around->validate(), 0) << "nobody says how far";
        around->takesWholeLine = true;
        around->isFlipped = isFlipped;
        GrowCollar& rim = install(std::move(around));
        const auto radius = [&](const Point& point, double x) {
            return std::hypot(point[0] - x, point[1] - 5);
        };
        std::tie(at, far) = farSide(rim);
        EXPECT_NEAR(radius(at, 5), 2, 0.02);
        // The collar is 1 wide here, so from the ring of radius 2 its far side lies at 3, or at 1
        // when it is flipped.
        EXPECT_NEAR(radius(far, 5), isFlipped ? 1 : 3, 0.05);
        edit([&] { move(ring, {1, 0, 0}); });
        std::tie(at, far) = farSide(rim);
        EXPECT_NEAR(radius(at, 6), 2, 0.02);
        // Puts the ring back to x = 5, where the next pass expects it.
        undo();
    }
}

TEST_F(MeshCommands, CollarsStayBesideACurveThatIsTurnedRound) {
    for (const bool isInGroup : {false, true}) {
        SCOPED_TRACE(isInGroup);
        Dag_node* const sheet =
            add(sheetMesh(20, 20, [](double x, double y) { return Point(10 * x, 10 * y, 0); }));
        Dag_node *const other = line({{{2, 2, 0}}, {{8, 2, 0}}}), *const curve =
                                                                      line({{{2, 5, 0}}, {{8, 5, 0}}});
        Dag_node* const group = isInGroup ? make("group") : nullptr;
        for (Dag_node* its : {other, curve})
            if (group) DAG_group_general(group, its, true, true);
        auto made = std::make_unique<GrowCollar>();
        // index says which curve of the group is meant: 1, the second, with a group and 0 without
        // one. The other curve is in the group so that a wrong index would show.
        made->mesh = sheet, made->curve = Input<Dag_node*>(group ? group : curve), made->index = isInGroup;
        made->takesWholeLine = true, made->length = 1;
        const GrowCollar& collar = install(std::move(made));
        const auto farSide = [&] { return at(collar.collar, 0.5, 1)[1]; };
        const double before = farSide();
        // Either side will do, as nothing here tells which one the command takes. What counts is
        // that it is 1 away and stays on that side.
        EXPECT_NEAR(std::abs(before - 5), 1, 1e-3);
        // Reversing a curve swaps its left and right. Without a record of that, the next run would
        // put the collar on the other side.
        for (Dag_node* turned : {other, curve}) MO_reverse_curve(DAG_get_spline_surface(turned));
        move(curve, {0, 0.5, 0});
        // It has moved by 0.5 with its curve. On the wrong side it would have jumped by 2 as well.
        EXPECT_NEAR(farSide(), before + 0.5, 1e-3);
    }
}

TEST_F(MeshCommands, CollarsGoOnFromPlatesOfTwoTriangles) {
    // The walls of an open box: what lies behind their edges says nothing about the way up.
    for (const int squares : {1, 2, 10}) {
        qxGeom::CompactMesh open = boxMesh(squares, {0, 0, 0}, {40, 20, 10});
        // Takes off the lid: triangles with all three corners at z = 10. Walls reach that height
        // with two corners at most, so they stay.
        std::erase_if(open.triangles, [&](const qxGeom::Triangle& t) {
            return std::ranges::all_of(t, [&](int32_t corner) { return open.vertices[corner][2] == 10; });
        });
        Dag_node* box = add(std::move(open));
        auto made = std::make_unique<GrowCollar>();
        made->mesh = box;
        for (const double x : {5, 30})
            made->ends.emplace_back(
                new qxDMD::Point(new qxDMD::MeshPoint(DagNodeInstance(box), Point(x, 0, 10))));
        made->length = 5;
        GrowCollar& collar = install(std::move(made));
        ASSERT_TRUE(collar.collar) << squares;
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(collar.collar);
        for (const double u : {0., 0.3, 1.}) {
            Point near, far;
            zq_eval2_0(u, 0, surface.get(), near.data());
            zq_eval2_0(u, 1, surface.get(), far.data());
            // The far side lies straight above the near one by the full length, so the collar goes
            // on in the wall's own plane and doesn't lean towards the box.
            EXPECT_LT(distance(far, near + qxLinear::Vector(0, 0, 5)), 1e-3) << squares << ' ' << u;
            EXPECT_NEAR(near[2], 10, 1e-3);
        }
        Point ends[2];  // they needn't be corners of the mesh
        for (const int u : {0, 1}) zq_eval2_0(u, 0, surface.get(), ends[u].data());
        // From 5 to 30: the collar ends at the points given, not at the nearest corners of
        // triangles.
        EXPECT_NEAR(distance(ends[0], ends[1]), 25, 1e-3) << squares;
        edit([&] {
            // Now it goes round the whole opening, and has to turn at four corners without leaving
            // the upright.
            change(&collar, &GrowCollar::takesWholeLine, true);
            MSG_send_update();
        });
        EXPECT_EQ(collar.command()->status, 0) << squares;
        const ZqOwned<zq_surface> around = MO_copy_world_surface(collar.collar);
        double length = 0;
        Point last;
        for (int i = 0; i <= 1200; ++i) {
            Point near, far;
            zq_eval2_0(i / 1200., 0, around.get(), near.data());
            zq_eval2_0(i / 1200., 1, around.get(), far.data());
            ASSERT_LT(distance(far, near + qxLinear::Vector(0, 0, 5)), 1e-3) << squares << ' ' << i;
            if (i > 0) length += distance(near, last);
            last = near;
        }
        // Round an opening of 40 by 20: 2 * (40 + 20) = 120. A collar that rounded off the corners
        // would be shorter.
        EXPECT_NEAR(length, 120, 0.1) << squares;
    }
}

TEST_F(MeshCommands, CollarsOfAHoleInAScanAreAsSmoothAsItsShape) {
    const auto height = [](double x, double y) { return 20 * std::sin(x / 100) * std::cos(y / 150); };
    // A fixed seed, so that the noise and with it the limits below are the same on every run.
    std::mt19937 random(3);
    std::normal_distribution<double> noise(0, 0.03);
    Dag_node* scan = add(sheetMesh(150, 150, [&](double u, double v) {
        const double x = 150 * u, y = 150 * v;
        return Point(x, y, height(x, y)) + qxLinear::Vector(noise(random), noise(random), noise(random));
    }));
    ProjectOnMesh& projection = project(scan, {circle({80, 70, 60}, 25)});
    ASSERT_TRUE(MO_cut_mesh(scan, {{projection.curves[0].group}}, {{Point(80, 70, height(80, 70))}}, false));
    auto made = std::make_unique<GrowCollar>();
    made->mesh = scan;
    made->ends.emplace_back(
        new qxDMD::Point(new qxDMD::MeshPoint(DagNodeInstance(scan), Point(55, 70, height(55, 70)))));
    made->takesWholeLine = true;
    made->length = 5;
    const GrowCollar& collar = install(std::move(made));
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(collar.collar);
    // With a collar that followed the noise from triangle to triangle it would take many more.
    EXPECT_LT(surface->u.spans, 30);
    double squares = 0;
    for (int i = 0; i < 200; ++i) {
        Point at;
        qxLinear::Vector along, across;
        zq_eval2_1(i / 200., 0, surface.get(), at.data(), along.data(), across.data());
        EXPECT_NEAR(std::hypot(at[0] - 80, at[1] - 70), 25, 0.05);
        EXPECT_NEAR(at[2], height(at[0], at[1]), 0.05);
        // The normal of the shape without its noise, from the slopes of height(): 20 / 100 is a
        // fifth along x, and 20 / 150 is 1 / 7.5 along y.
        const qxLinear::Vector up(-std::cos(at[0] / 100) * std::cos(at[1] / 150) / 5,
                                  std::sin(at[0] / 100) * std::sin(at[1] / 150) / 7.5, 1);
        const double off = angle(cross(along, across), up);
        // The two normals may point to opposite sides, so the smaller of the two angles counts.
        // The squares are averaged over 200 places, and their root below is in degrees.
        squares += std::pow(qxLinear::toDegrees(std::min(off, M_PI - off)), 2) / 200;
    }
    EXPECT_LT(std::sqrt(squares), 0.3);
}

TEST_F(MeshCommands, CutsPassWhereEarlierOnesLeftNarrowTriangles) {
    Dag_node* sheet = add(sheetMesh(20, 20, [](double x, double y) { return Point(100 * x, 100 * y, 0); }));
    // The second ring just touches the first: the centres (55, 45) and (75, 60) are 25 apart,
    // which is 10 + 15. So the second cut runs into the narrow triangles round the first hole.
    for (const auto& [x, y, radius] : {std::array{55., 45., 10.}, {75., 60., 15.}, {90., 30., 12.5}}) {
        ProjectOnMesh& projection = project(sheet, {circle({x, y, 50}, radius)});
        ASSERT_TRUE(MO_cut_mesh(sheet, {{projection.curves[0].group}}, {{Point(x, y, 0)}}, false));
        const qxGeom::CompactMesh& mesh = DAG_get_mesh(sheet)->mesh;
        EXPECT_TRUE(meshCheckGoodTriangles(mesh)) << x;
        const qxGeom::MeshPlaces places(mesh);
        // Joining what lies in the same place must not change the number of borders. If it did,
        // the cut would have left a crack, or two holes that hang together in one point.
        EXPECT_EQ(meshBoundaries(meshJoined(mesh, places)).size(), meshBoundaries(mesh).size()) << x;
    }
}

TEST_F(MeshCommands, FarFromTheOriginCutsLeaveSoundMeshes) {
    // As far as vehicles are long
    for (const double far : {1e3, 4e3, 1e4}) {
        // The sheet grows with its distance, so the shape stays the same and only the share of
        // rounding in each coordinate changes.
        const double size = far / 10;
        Dag_node* sheet = add(sheetMesh(
            60, 60, [&](double x, double y) { return Point(far + size * x, far + size * y, far); }));
        double left = size * size;
        for (const double x : {0.3, 0.7}) {
            ProjectOnMesh& projection =
                project(sheet, {circle({far + x * size, far + 0.5 * size, 2 * far}, 0.15 * size)});
            ASSERT_TRUE(MO_cut_mesh(sheet, {{projection.curves[0].group}},
                                    {{Point(far + x * size, far + 0.5 * size, far)}}, false));
            left -= M_PI * std::pow(0.15 * size, 2);
            const qxGeom::CompactMesh& mesh = DAG_get_mesh(sheet)->mesh;
            const qxGeom::MeshCharacteristics its(mesh);
            EXPECT_TRUE(its.checkGoodTriangles() && its.checkManifold() && its.checkOriented()) << far;
            // The outer border and one for each hole so far: 2 after the first and 3 after the
            // second.
            EXPECT_EQ(meshBoundaries(mesh).size(), x < 0.5 ? 2U : 3U) << far;
        }
        // A ratio, so that one tolerance does for sheets of 100 as well as of 1000.
        EXPECT_NEAR(areaOf(sheet) / left, 1, 1e-3) << far;
    }
}

TEST_F(MeshCommands, TheSharpEdgeBehindARoundOne) {
    // Two flanks at a right angle, along x, rounded with 5.
    const auto profile = [](double off) {
        // y and z over the way across the edge. Before -5 it runs along z = 0, after 5 down along
        // y = 0, and in between round a quarter circle about (-5, -5). The sharp edge that the
        // flanks would make is y = 0, z = 0.
        if (off < -5) return Point(0, off, 0);
        if (off > 5) return Point(0, 0, -off);
        const double angle = (off + 5) / 10 * M_PI / 2;
        return Point(0, -5 + 5 * std::sin(angle), -5 + 5 * std::cos(angle));
    };
    Dag_node* mesh = add(sheetMesh(200, 120, [&](double u, double v) {
        return profile(60 * v - 30) + qxLinear::Vector(100 * u, 0, 0);
    }));
    auto made = std::make_unique<FindSharpEdge>(7);
    made->mesh = mesh;
    for (const double x : {10, 50, 90}) {
        // In the middle of the rounding, at 45 degrees: y and z are both -5 + 5 * sqrt(0.5), about
        // -1.46. So the points only hint at the edge, which lies about 2 away from them.
        const Point middle = profile(0) + qxLinear::Vector(x, 0, 0);
        made->points.emplace_back(DISP_add_to_list(DISP_create_point(middle)));
    }
    made->showsFlanks = made->keepsTangents = true;
    FindSharpEdge& edge = install(std::move(made));
    // The furthest that the curve gets from the sharp edge, which is a line along x at y = 0 and
    // the height given.
    const auto worst = [&](double height) {
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(edge.edge);
        double off = 0;
        for (int i = 0; i <= 20; ++i) {
            Point at;
            zq_eval_bs_0(i / 20., curve.get(), at.data());
            off = std::max(off, std::hypot(at[1], at[2] - height));
        }
        return off;
    };
    EXPECT_LT(worst(0), 0.02);
    EXPECT_GT(edge.flanks.size(), 40u);
    EXPECT_EQ(edge.tangents.size(), 2u);
    Dag_node* const node = edge.edge;
    const auto runsBack = [&] {
        const zq_spline& curve = *DAG_get_zq_spline(node);
        return curve.cv(0)[0] > curve.cv(curve.cvCount() - 1)[0];
    };
    const bool ranBack = runsBack();
    // The user turns the result round, and the next run has to keep to that, on the same node.
    edit([&] { ASSERT_TRUE(MO_reverse_curve(DAG_get_spline_surface(node))); });
    edit([&] { move(mesh, {0, 0, 0.5}); });
    EXPECT_EQ(edge.edge.value, node);
    EXPECT_LT(worst(0.5), 0.02);
    // Reversed once, so it runs the other way than at first. A rerun that drew the edge afresh
    // would have set it back.
    EXPECT_NE(runsBack(), ranBack) << "it goes on as the user has turned it";
    // Without the edge the command still runs, for what it shows along it.
    MO_cmd_edit(edge.command(), [](BaseCommand& object) {
        return static_cast<FindSharpEdge&>(object).findsEdge = false, true;
    });
    MSG_send_update();
    EXPECT_FALSE(edge.edge);
    EXPECT_TRUE(edge.along);
    // What it has hidden goes with it, and comes back.
    const std::string before = children();
    edit([&] { MO_cmd_delete(edge.command()); });
    // Deleting the command takes its hidden construction along as well. After undo the list of
    // children has to be just what it was, in text and order.
    EXPECT_EQ(children().find("feature"), std::string::npos);
    undo();
    EXPECT_EQ(children(), before);
    EXPECT_TRUE(edge.along);
}

TEST_F(MeshCommands, TheSharpEdgeBehindARimIsARing) {
    // A disc of radius 50 on a cylinder, rounded with 5 between them.
    constexpr double kRadius = 50, kRound = 5;
    const auto profile = [=](double way) {  // from the top down the side
        // Radius and height over the way from the top down the side: first flat from 25 to 45,
        // then round a quarter circle, then straight down at 50. The way is a length all along, so
        // the mesh's rows are evenly spaced.
        if (way < 20) return std::pair(kRadius - kRound - 20 + way, 0.);
        const double angle = (way - 20) / kRound;
        if (angle < M_PI / 2)
            return std::pair(kRadius - kRound + kRound * std::sin(angle), kRound * (std::cos(angle) - 1));
        return std::pair(kRadius, -kRound - (angle - M_PI / 2) * kRound);
    };
    Dag_node* mesh = add(sheetMesh(300, 120, [&](double u, double v) {
        const auto [r, z] = profile(50 * v);
        return Point(r * std::cos(2 * M_PI * u), r * std::sin(2 * M_PI * u), z);
    }));
    auto made = std::make_unique<FindSharpEdge>(7);
    made->mesh = mesh;
    // Runs round the middle of the rounding, 5 * (1 - sqrt(0.5)), about 1.46, inwards from the rim
    // and down from the top.
    made->guide = circle({0, 0, -kRound * (1 - std::sqrt(0.5))}, kRadius - kRound * (1 - std::sqrt(0.5)));
    FindSharpEdge& edge = install(std::move(made));
    const ZqOwned<zq_spline> curve = MO_copy_world_spline(edge.edge);
    ASSERT_TRUE(curve);
    Point first, last;
    zq_eval_bs_0(curve->start(), curve.get(), first.data()),
        zq_eval_bs_0(curve->end(), curve.get(), last.data());
    // Closed to within rounding, as a ring round the whole rim has to be.
    EXPECT_LT(distance(first, last), 1e-9);
    for (int i = 0; i < 40; ++i) {
        Point at;
        zq_eval_bs_0(std::lerp(curve->start(), curve->end(), i / 40.), curve.get(), at.data());
        // Where top and side would meet if they weren't rounded: radius 50 at height 0.
        EXPECT_NEAR(std::hypot(at[0], at[1]), kRadius, 0.05);
        EXPECT_NEAR(at[2], 0, 0.05);
    }
}

TEST_F(MeshCommands, SharpEdgesTellWhenTheyNeedMoreSpans) {
    // Two flanks at a right angle, rounded with 3, whose edge winds about.
    Dag_node* mesh = add(sheetMesh(300, 100, [](double u, double v) {
        // The way across runs from -15 to 15 and is round from -3 to 3, where the angle goes from
        // 0 to 90 degrees. Beyond that the two min and max terms carry on straight along the
        // flanks. The sine over x then makes the edge wind.
        const double way = 30 * v - 15, round = 3;
        const double angle = std::clamp((way / round + 1) * M_PI / 4, 0., M_PI / 2);
        Point at(100 * u, -round + round * std::sin(angle), -round + round * std::cos(angle));
        at[1] += std::min(way + round, 0.), at[2] -= std::max(way - round, 0.);
        at[1] += 4 * std::sin(0.2 * at[0]);
        return at;
    }));
    for (const bool hasMore : {false, true}) {
        auto made = std::make_unique<FindSharpEdge>(4.5);
        // Two spans can't follow three waves of the sine, 24 can.
        made->mesh = mesh, made->spans = hasMore ? 24 : 2;
        zq_cpl way;
        // The guide winds along with the edge in the middle of the rounding, which is 3 * (1 -
        // sqrt(0.5)), about 0.9, off both flanks.
        for (int x = 5; x <= 95; ++x) zq_cpl_app_pt(&way, Point(x, 4 * std::sin(0.2 * x) - 0.9, -0.9).data());
        Dag_node* guide = DAG_new_spline_node(zq_bs_cub_fit_cpl(&way, 0.01), "guide");
        DAG_insert_below(VO_getWorld(), guide);
        made->guide = guide;
        // Even when it is too far off, the edge is shown; only the status kTooFar tells of it.
        EXPECT_TRUE(install(std::move(made), hasMore ? 0 : FindSharpEdge::kTooFar).edge);
    }
}

TEST_F(MeshCommands, NoiseLeadsNobodyAwayFromTheRoundEdgesOfABox) {
    const Point half(50, 30, 20);
    constexpr double kRadius = 5;
    // Three different noises, so that a lucky one doesn't decide.
    for (unsigned seed = 0; seed < 3; ++seed) {
        std::mt19937 random(seed);
        std::normal_distribution<double> noise(0, 0.03);
        Dag_node* box = add(cubeMesh(140, [&](const Point& place) {
            Point inside, at;
            // The nearest place in a box that is smaller by the radius all round. Going out from
            // there by 5 makes flat sides, round edges and round corners, all from one rule.
            for (int k = 0; k < 3; ++k)
                inside[k] = std::clamp(place[k] * half[k], kRadius - half[k], half[k] - kRadius);
            for (int k = 0; k < 3; ++k) at[k] = place[k] * half[k];
            at = inside + qxLinear::Normal(at - inside) * kRadius;
            return at + qxLinear::Vector(noise(random), noise(random), noise(random));
        }));
        auto made = std::make_unique<FindSharpEdge>(7);
        made->mesh = box;
        // How far the middle of a round edge lies within the sharp one: 5 * (1 - sqrt(0.5)), about
        // 1.46.
        const double below = kRadius * (1 - std::sqrt(0.5));
        for (const double x : {-40, 0, 40})
            made->points.emplace_back(
                DISP_add_to_list(DISP_create_point(Point(x, half[1] - below, half[2] - below))));
        FindSharpEdge& edge = install(std::move(made));
        ASSERT_TRUE(edge.edge) << seed;
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(edge.edge);
        for (int i = 0; i <= 20; ++i) {
            Point at;
            zq_eval_bs_0(i / 20., curve.get(), at.data());
            EXPECT_LT(std::hypot(at[1] - half[1], at[2] - half[2]), 0.1) << seed << ' ' << at[0];
            // The edge is straight up to x = 45. The points end at 40, and the curve may go on a
            // little beyond them, but not into the corner.
            EXPECT_LT(std::abs(at[0]), 42) << "there the box turns round its corner";
        }
    }
}

TEST_F(MeshCommands, EdgesThatAreSharpAlreadyAreFoundWhereTheyAre) {
    // From two triangles on each side to a fine grid: with few of them, the only corners near the
    // edge are the box's own, far from the points.
    for (const int squares : {1, 4, 40}) {
        Dag_node* box = add(boxMesh(squares, {-50, -50, -50}, {50, 50, 50}));
        auto made = std::make_unique<FindSharpEdge>(5);
        made->mesh = box;
        for (const double x : {-40, 0, 40})
            made->points.emplace_back(DISP_add_to_list(DISP_create_point(Point(x, 50, 50))));
        FindSharpEdge& edge = install(std::move(made));
        ASSERT_TRUE(edge.edge) << squares;
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(edge.edge);
        for (int i = 0; i <= 20; ++i) {
            Point at;
            zq_eval_bs_0(std::lerp(curve->start(), curve->end(), i / 20.), curve.get(), at.data());
            // There is no rounding to see through here, so the edge itself is wanted, far more
            // closely than on scans.
            EXPECT_LT(std::hypot(at[1] - 50, at[2] - 50), 1e-3) << squares << ' ' << at[0];
            // The curve ends with the outermost points at -40 and 40, though the edge goes on to
            // 50.
            EXPECT_LT(std::abs(at[0]), 40.1) << squares;
        }
    }
}

TEST_F(MeshCommands, BecomeASurfaceHoweverFewTriangles) {
    // With one cell the plate has no corner inside its border, so there is little for a surface to
    // be fitted to.
    for (const int cells : {1, 2, 4}) {
        SCOPED_TRACE(cells);
        Dag_node* const plate = DAG_new_mesh(MO_meshCreate(
            sheetMesh(cells, cells, [](double u, double v) { return Point(90 * u, 60 * v, 30 * u); })));
        DAG_insert_below(VO_getWorld(), plate);
        auto made = std::make_unique<SurfaceFromMesh>();
        made->mesh = plate;
        const SurfaceFromMesh& command = install(std::move(made));
        const nurbs::SurfaceSearch search(DAG_get_zq_surface(command.surface));
        // Three corners and one place inside. All of them are on the plate, where z is a third of
        // x: at x = 30 it is 10.
        for (const Point& place : {Point(0, 0, 0), Point(90, 0, 30), Point(30, 40, 10), Point(90, 60, 30)}) {
            nurbs::SurfacePoint found;
            ASSERT_TRUE(search.closest(place.data(), found));
            // Measured from the plate to the surface, so a surface that was flat enough but fell
            // short of the corners would fail.
            EXPECT_LT(found.distance, 0.01);
        }
    }
}

TEST_F(MeshCommands, ScansBecomeSurfacesAndPullThem) {
    const auto hill = [](double x, double y) { return 2 * std::sin(x / 3) * std::cos(y / 4); };
    Dag_node* scan = add(
        sheetMesh(100, 100, [&](double x, double y) { return Point(10 * x, 10 * y, hill(10 * x, 10 * y)); }));
    // The largest difference in height from the hill, raised by height, at 19 by 19 places. The
    // borders are left out, as i and j go from 1 to 19 of 20.
    const auto off = [&](Dag_node* node, double height) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(node);
        double most = 0;
        for (int i = 1; i < 20; ++i)
            for (int j = 1; j < 20; ++j) {
                Point at;
                zq_eval2_0(std::lerp(surface->u.start(), surface->u.end(), i / 20.),
                           std::lerp(surface->v.start(), surface->v.end(), j / 20.), surface.get(),
                           at.data());
                most = std::max(most, std::abs(at[2] - height - hill(at[0], at[1])));
            }
        return most;
    };
    auto made = std::make_unique<SurfaceFromMesh>();
    made->mesh = scan;
    SurfaceFromMesh& whole = install(std::move(made));
    EXPECT_EQ(whole.corners.size(), 4u);
    EXPECT_LT(off(whole.surface, 0), 0.02);

    const auto pointAt = [](double x, double y) {
        return qx::Reference<qxDMD::Point>(new qxDMD::Point(new qxDMD::SpacePoint({x, y, 0})));
    };
    auto fit = std::make_unique<FitScan>();
    fit->scans = {DagNodeInstance(scan)};
    // Named one after another round a square from 2 to 8, on z = 0. The scan's own height has to
    // come from the fit.
    fit->corners = {pointAt(2, 2), pointAt(8, 2), pointAt(8, 8), pointAt(2, 8)};
    FitScan& between = install(std::move(fit));
    ASSERT_TRUE(between.betweenCorners);
    EXPECT_LT(off(between.betweenCorners, 0), 0.02);
    const std::vector<Input<qx::Reference<qxDMD::Point>>> corners = between.corners;
    auto three = corners, crosswise = corners;
    // Two ways to be no square: three gives the last corner twice, and crosswise goes from (2, 2)
    // to (8, 8) first, so that its sides cross.
    three[2] = three[3], std::swap(crosswise[1], crosswise[2]);
    for (const auto& wrong : {three, crosswise}) {
        edit([&] { change(&between, &FitScan::corners, wrong); });
        MSG_send_update();
        EXPECT_EQ(between.command()->status, FitScan::NotFourCorners);
        EXPECT_LT(off(between.betweenCorners, 0), 0.02) << "the last one stays";
        // Puts the four good corners back, so that each wrong set is tried from a fit that is in
        // order.
        undo();
        MSG_send_update();
        EXPECT_EQ(between.command()->status, 0);
    }

    auto again = std::make_unique<RefitSurfaces>();
    again->mesh = scan;
    // A copy that no command makes, so that what happens to it comes from RefitSurfaces alone.
    Dag_node* flat = DAG_copy_node(between.betweenCorners);
    DAG_insert_below(VO_getWorld(), flat);
    again->surfaces = {flat};
    RefitSurfaces& refit = install(std::move(again));
    edit([&] { move(scan, {0, 0, 0.5}); });
    EXPECT_LT(off(whole.surface, 0.5), 0.02);
    // The command shows its result in another node and hides the surface it was given, which keeps
    // its old shape.
    EXPECT_LT(off(refit.result(0), 0.5), 0.02);
    EXPECT_LT(off(flat, 0), 0.02) << "it stays as it was, and is hidden";

    edit([&] { MO_cmd_delete(refit.command()); });
    EXPECT_TRUE(DU_is_hidden(flat)) << "its copy stays in its place";
    undo();

    // Told to lie down itself, it is there again in place of its copy.
    edit([&] { change(&refit, &RefitSurfaces::isInPlace, true); });
    edit([&] { move(scan, {0, 0, 0.8}); });
    EXPECT_EQ(refit.result(0), flat);
    EXPECT_LT(off(flat, 0.8), 0.02);
    // Takes back the move and the switch to isInPlace. The result is a node of its own once more.
    undo(), undo();
    EXPECT_NE(refit.result(0), flat);

    auto inPlace = std::make_unique<RefitSurfaces>();
    inPlace->mesh = scan;
    // A second command on the same surface, this time in place from the start. The scan is at 0.5
    // again after the undos.
    inPlace->surfaces = {flat};
    inPlace->isInPlace = true;
    install(std::move(inPlace));
    EXPECT_LT(off(flat, 0.5), 0.02);
    edit([&] { move(scan, {0, 0, 1}); });
    EXPECT_LT(off(flat, 1), 0.02);

    // Along z it looks the same from above.
    const auto edge = [](const Dag_node* node) { return DAG_get_zq_surface(node)->cv(0, 0)[0]; };
    // Lets the surface move only along one direction.
    change(&refit, &RefitSurfaces::way, {true, {}});
    MSG_send_update();
    edit([&] { move(scan, {0, 0, 3}); });
    EXPECT_LT(off(refit.result(0), 3), 0.02);
    // Control points have moved along z alone, so the x of the first one is that of the original.
    EXPECT_NEAR(edge(refit.result(0)), edge(flat), 1e-9);
}

/// The surface that was hidden behind its copy may be freed before the next run.
TEST_F(MeshCommands, RefitsGoOnWithoutASurfaceThatIsDeleted) {
    Dag_node* const scan =
        add(sheetMesh(10, 10, [](double u, double v) { return Point(10 * u, 10 * v, 0); }));
    Dag_node* surfaces[3];
    for (Dag_node*& surface : surfaces) surface = sheet({2, 2, 1}, {5, 0, 0}, {0, 5, 0});
    auto made = std::make_unique<RefitSurfaces>();
    made->mesh = scan;
    made->surfaces.assign(std::begin(surfaces), std::end(surfaces));
    RefitSurfaces& refit = install(std::move(made));
    // Not within an edit, other than the second deletion below, which is undone.
    DAG_delete_node(surfaces[0]);
    edit([&] { move(scan, {0, 0, 0.5}); });
    // The deleted one is dropped from the inputs, and the other two go on.
    EXPECT_EQ(refit.surfaces.size(), 2u);

    edit([&] { DAG_delete_node(surfaces[1]); });
    undo();
    // Undo brings the surface back as it was, hidden behind its copy, not shown beside it.
    EXPECT_TRUE(DU_is_hidden(surfaces[1]));
    // Once the command itself is undone, there is no copy to stand in for them, so both that are
    // left have to be visible.
    edit([&] { MO_cmd_undo(refit.command()); });
    EXPECT_FALSE(DU_is_hidden(surfaces[1]) || DU_is_hidden(surfaces[2]));
}

TEST_F(MeshCommands, RefitsKeepTheWindowsOfTheirSurfaces) {
    Dag_node* const plate = sheet({2, 2, 1}, {5, 0, 0}, {0, 5, 0});
    const auto cut = [&](double at) {
        // In the surface's parameters, from -0.1 to 1.1 in v, so that it crosses both borders for
        // certain. The pick 0.1 beyond it discards the far side.
        const double across[][3] = {{at, -0.1, 0}, {at, 1.1, 0}};
        edit([&] { DAG_create_curve_on_surface(plate, zq_bs_line_2pt(across[0], across[1])); });
        ASSERT_TRUE(mo_trim_node_with_picks(plate, TrimSide::Discard, {{{at + 0.1, 0.5}}}));
        MSG_send_update();
    };
    cut(0.8);
    auto made = std::make_unique<RefitSurfaces>();
    made->mesh = add(sheetMesh(10, 10, [](double u, double v) { return Point(10 * u, 10 * v, 0); }));
    made->surfaces = {plate};
    RefitSurfaces& refit = install(std::move(made));
    const auto areaLeft = [&] { return zq_mp_area_fac(DAG_get_first_trim_region(refit.result(0)), 1e-9); };
    // The sheet is 5 by 5. Cut at 0.8 it keeps 20 of 25, and cut at 0.6 it keeps 15.
    EXPECT_NEAR(areaLeft(), 20, 1e-3);
    // Made on the original after the refit is there, so the copy has to take over later windows
    // too.
    cut(0.6);
    EXPECT_NEAR(areaLeft(), 15, 1e-3);
}

/// No smooth surface lies on four walls.
TEST_F(MeshCommands, SurfacesThatMissTheirMeshAreTold) {
    const double corners[5][2] = {{0, 0}, {40, 0}, {40, 40}, {0, 40}, {0, 0}};
    auto made = std::make_unique<SurfaceFromMesh>();
    made->mesh = add(sheetMesh(80, 20, [&](double u, double v) {
        // u = 1 would give a fifth wall, so the index stops at 3. along then reaches 1, the end of
        // the last wall, which is also the start of the first.
        const int wall = std::min(int(4 * u), 3);
        const double along = 4 * u - wall;
        return Point(std::lerp(corners[wall][0], corners[wall + 1][0], along),
                     std::lerp(corners[wall][1], corners[wall + 1][1], along), 80 * v);
    }));
    // Taken before the move. The object lives on with the command, so this still shows its
    // results.
    const SurfaceFromMesh& walls = *made;
    MO_Command* command = MO_cmd_add(SurfaceFromMesh::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    // The run is told apart from a good one by OffMesh, yet the surface is shown.
    EXPECT_EQ(MO_cmd_execute(command), SurfaceFromMesh::OffMesh);
    ASSERT_TRUE(walls.surface);
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 20; ++j) {
            const Point at = nurbs::pointAt(*DAG_get_zq_surface(walls.surface), i / 20., j / 20.);
            const double x = at[0], y = at[1], z = at[2];
            // How far the place is outside the square of 40 that the walls stand on, negative
            // within. It is 0 on each wall.
            const double off = std::max(std::abs(x - 20), std::abs(y - 20)) - 20;
            EXPECT_TRUE(std::abs(off) < 4 && z > -2 && z < 82)
                << "it rounds their edges: " << x << ' ' << y << ' ' << z;
        }
}

TEST_F(MeshCommands, CurvesWithWeightsAreScansLikeOthers) {
    const auto cornerAt = [](double x, double y) {
        return qx::Reference<qxDMD::Point>(new qxDMD::Point(new qxDMD::SpacePoint({x, y, 0})));
    };
    auto made = std::make_unique<FitScan>();
    // Forty circles at height 1, with radii from 0.25 to 10. The corners at 4 are 5.7 from the
    // middle, so the patch is covered by them throughout.
    for (int i = 1; i <= 40; ++i) made->scans.emplace_back(DagNodeInstance(circle({0, 0, 1}, i / 4.)));
    made->corners = {cornerAt(-4, -4), cornerAt(4, -4), cornerAt(4, 4), cornerAt(-4, 4)};
    made->spans = 1;
    const FitScan& fit = install(std::move(made));
    ASSERT_TRUE(fit.betweenCorners);
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(fit.betweenCorners);
    for (const double u : {0.1, 0.5, 0.9})
        for (const double v : {0.1, 0.5, 0.9}) {
            Point at;
            zq_eval2_0(u, v, surface.get(), at.data());
            // Every circle lies at z = 1, so a place that was misread because of the weights would
            // pull the surface off that height.
            EXPECT_NEAR(at[2], 1, 0.01) << u << ' ' << v;
        }
}

TEST_F(MeshCommands, RandomStepsComeBack) {
    // Does 25 random steps for each seed, notes the scene after every one, and then goes back,
    // forth and back again through all of them. The same seed gives the same steps, so a failure
    // can be run again.
    for (unsigned seed = 0; seed < 6; ++seed) {
        std::mt19937 random(seed);
        const auto any = [&](int count) { return int(random() % unsigned(count)); };
        std::vector<Dag_node*> meshes = {add(ballMesh(16, 5)), add(ballMesh(14, 5, {6, 0, 0}))}, rings;
        for (int i = 0; i < 3; ++i) rings.push_back(circle({0, 0, 20. + i}, 1.5 + 0.5 * i));
        // The scene as text: its nodes, and the number of triangles and the area of each mesh. Two
        // states are the same when their texts are.
        const auto state = [&] {
            std::string text = children();
            for (Dag_node* mesh : meshes)
                text += ' ' + std::to_string(DAG_get_mesh(mesh)->mesh.triangles.size()) + ' ' +
                        std::to_string(areaOf(mesh));
            return text;
        };
        const auto anyCommand = [&](int kind) {
            std::vector<MO_Command*> all;
            // MO_cmd_find_by_type() goes on from the command it is given, so starting from null
            // this collects all of the kind. Null comes back when there are none, and the callers
            // check for that.
            for (MO_Command* each = nullptr; (each = MO_cmd_find_by_type(kind, each));) all.push_back(each);
            return all.empty() ? nullptr : all[any(int(all.size()))];
        };
        std::vector<std::string> states = {state()};
        for (int step = 0; step < 25; ++step) {
            edit([&] {
                // Some steps may find nothing to do, such as a cut without a projection. An undo
                // would then take back the step before it, and the states would no longer fit.
                DAG_new_node("anchor");  // no step is empty
                switch (any(5)) {
                    case 0: {
                        auto made = std::make_unique<ProjectOnMesh>();
                        made->mesh = meshes[any(2)];
                        made->curves.push_back(MoContact(DagNodeInstance(rings[any(3)])));
                        MO_Command* command = MO_cmd_add(ProjectOnMesh::kNumber, std::move(made));
                        if (MO_cmd_install(command)) MO_cmd_execute(command);
                        break;
                    }
                    case 1: {
                        auto made = std::make_unique<IntersectMeshes>();
                        made->meshes[0] = meshes[0], made->meshes[1] = meshes[1];
                        MO_Command* command = MO_cmd_add(IntersectMeshes::kNumber, std::move(made));
                        if (MO_cmd_install(command)) MO_cmd_execute(command);
                        break;
                    }
                    // Cuts along a random projection, provided that it still has a group. Once in
                    // four times the picked piece is kept and the rest goes.
                    case 2:
                        if (MO_Command* command = anyCommand(ProjectOnMesh::kNumber)) {
                            auto& its = static_cast<ProjectOnMesh&>(*command->object);
                            if (!its.curves.empty() && its.curves[0].group)
                                MO_cut_mesh(its.mesh, {{its.curves[0].group}}, {{Point(0, 0, 5)}},
                                            any(4) == 0);
                        }
                        break;
                    case 3:
                        if (MO_Command* command = anyCommand(ProjectOnMesh::kNumber); command && any(2))
                            if (auto& curves = static_cast<ProjectOnMesh&>(*command->object).curves;
                                !curves.empty() && curves[0].group)
                                DAG_delete_node(curves[0].group);
                        break;
                    default:
                        // Moves a ring or a ball by at most 1.4 along x and y, and only upwards
                        // along z, so that shapes keep meeting or nearly so.
                        move(any(2) ? rings[any(3)] : meshes[any(2)],
                             Point(0.7 * (any(5) - 2), 0.7 * (any(5) - 2), 0.7 * any(3)));
                }
                // Within the edit, so that the runs it sets off belong to the step and are undone
                // with it.
                MSG_send_update();
            });
            states.push_back(state());
            for (Dag_node* mesh : meshes) EXPECT_GT(areaOf(mesh), 0.5) << "a crumb is no piece";
        }
        for (const bool forth : {false, true, false}) {
            for (size_t i = 1; i < states.size(); ++i) {
                forth ? redo() : undo();
                // On the way back the first undo leads to the last state but one, on the way forth
                // the first redo to states[1]. With 26 states, i = 1 means 24 going back and i =
                // 25 means 0.
                ASSERT_EQ(state(), states[forth ? i : states.size() - 1 - i])
                    << seed << ", step " << i << forth;
            }
        }
        // The next seed starts without commands, as anyCommand() would otherwise find those of
        // this one.
        MO_cmd_free_all();
    }
}

TEST_F(MeshCommands, MarksGoToTheNearestPieces) {
    const auto piece = [](float from, float to, bool isPicked) {
        return MeshPiece{{from, 0, 0}, {to, 1, 1}, isPicked};
    };
    const MeshPiece from[] = {piece(0, 1, true), piece(1, 5, false), piece(5, 6, true)};
    // Two pieces where there were three, and in the other order, so neither index nor count can be
    // relied on. The first is mostly the old middle piece, which wasn't picked, though it reaches
    // over the picked one at the end. The second is nearly the old first one and takes its mark.
    MeshPiece to[] = {piece(1.1F, 6, false), piece(0, 1.2F, false)};
    MO_match_mesh_pieces(from, to);
    EXPECT_FALSE(to[0].isPicked);
    EXPECT_TRUE(to[1].isPicked);
}

}  // namespace
