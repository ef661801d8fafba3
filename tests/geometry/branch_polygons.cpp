/*
 * Turns small scenes of surfaces and faces into polygons with MO_make_polygons and checks the
 * result by counts, areas, normals and picture coordinates. The tests hang nodes below the world
 * or a group, run a PolygonTask on a node, and walk the returned branch. Steps, counts, tolerances
 * and renderer settings each lead to a number of polygons, which the tests compare with a number
 * worked out by hand or with another run on the same shape. The fixture's helpers build the nodes
 * and sum the polygons of a whole branch.
 */
#include "geometry/meshes/branch_polygons.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/contents_swap.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "shading/render_info.h"
#include "universe/universe.h"

using namespace scene_test;
using By = PolygonTask::By;

namespace {

class BranchPolygons : public Scene {
 protected:
    // The node takes over the surface, which is why it is released here. Without a group it goes
    // directly below the world.
    static Dag_node* add(Surface surface, Dag_node* group = nullptr) {
        Dag_node* node = DAG_new_surface_node(surface.release(), "surface");
        group ? DAG_insert_below(group, node) : DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // Adds up a node's own polygons and those of its descendants. Instances that share one polyset
    // are counted once for each place where they stand, so two instances of 100 polygons give 200.
    static int count(const Dag_node* node) {
        const PS_Polyset* polyset = DAG_get_polyset(node);
        int sum = polyset ? polyset->numPolygons() : 0;
        for (const Dag_node* child = DAG_get_first_child(node); child; child = child->next)
            sum += count(child);
        return sum;
    }
    // Replaces only the x part of the translation and leaves the rest of the transform as it was.
    static void move(Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x;
        DAG_transform_set(node, transform);
    }
};

TEST_F(BranchPolygons, GroupsAndInstancesStayWhatTheyAre) {
    Dag_node* group = make("group");
    Dag_node* ball = add(face_tests::makeSphere(5), group);
    Dag_node* instance = DAG_copy_empty_node(ball, nullptr);
    DAG_insert_instance(ball, instance);
    make("nothing", group);
    Dag_node* inner = make("inner", group);
    add(face_tests::makePlane(), inner);
    move(group, 100), move(ball, 10), move(instance, 20), move(inner, 3);
    // The dump is taken after the scene is complete and before the edit, so that a single undo has
    // to bring back exactly this state.
    const std::string before = dumpScene();

    Dag_node* made = nullptr;
    edit([&] { made = MO_make_polygons(group, {.by = By::Steps, .alongU = 4, .alongV = 4}); });
    ASSERT_TRUE(made);
    Dag_node* const first = DAG_get_first_child(made);
    ASSERT_TRUE(first && first->next && first->next->next);
    // The two balls must stay instances of each other and share one polyset, rather than become
    // two separate meshes.
    EXPECT_EQ(DAG_get_prev_instance(first->next), first);
    EXPECT_EQ(DAG_get_polyset(first->next), DAG_get_polyset(first));
    // Places add up along the branch: 100 from the group and 20 from the instance give 120. The
    // plane further down gets 100 from the group and 3 from inner, hence 103.
    EXPECT_EQ(MO_true_global_affine(first->next, true).translation()[0], 120);
    Dag_node* const last = first->next->next;
    EXPECT_EQ(last->next, nullptr) << "what holds no surface stays away";
    // Steps are for each span: 2 spans by 4 steps make 8 each way, so 64 squares, or 128
    // triangles.
    EXPECT_EQ(count(last), 4 * 32) << "two spans each way";
    EXPECT_EQ(MO_true_global_affine(DAG_get_first_child(last), true).translation()[0], 103);
    undo();
    EXPECT_EQ(dumpScene(), before);
    // A branch without any surface gives null instead of an empty group.
    EXPECT_EQ(MO_make_polygons(make("empty"), {}), nullptr);
}

TEST_F(BranchPolygons, QuadsTakeHalfAsManyWhereTheyCan) {
    Dag_node* plane = add(face_tests::makePlane());
    const Dag_node* quads =
        MO_make_polygons(plane, {.by = By::Steps, .quads = true, .alongU = 6, .alongV = 4});
    // Four spans with 6 by 4 steps each make 96 quads. Triangles would be 192.
    EXPECT_EQ(count(quads), 4 * 24);
    const PS_Polyset& polyset = *DAG_get_polyset(quads);
    for (int i = 0; i < polyset.numPolygons(); ++i) {
        EXPECT_EQ(polyset.polygon(i).size(), 4u);
        EXPECT_NEAR(polyset.polygonNormal(i)[2], 1, 1e-6);
    }
    Dag_node* ball = add(face_tests::makeSphere(5));
    const int triangles = count(MO_make_polygons(ball, {.by = By::Steps, .alongU = 16, .alongV = 16}));
    const int mixed =
        count(MO_make_polygons(ball, {.by = By::Steps, .quads = true, .alongU = 16, .alongV = 16}));
    // If each pair of triangles became a quad, exactly half would remain. At the poles the
    // triangles have no partner, so the number stays a little above half but below 0.6 of it.
    EXPECT_LT(mixed, 0.6 * triangles);
    EXPECT_GT(mixed, triangles / 2) << "poles keep theirs";
}

TEST_F(BranchPolygons, CountsComeNearWhatWasAskedFor) {
    Dag_node* group = make("group");
    add(face_tests::makeSphere(5), group);
    add(face_tests::makeTorus(30, 8), group);
    add(face_tests::makeSheet(12, 50,
                              [](double x, double y) { return 5 * std::sin(x / 5) * std::cos(y / 7); }),
        group);
    for (const bool quads : {false, true})
        for (const int wanted : {1000, 20'000, 200'000}) {
            const int made =
                count(MO_make_polygons(group, {.by = By::Count, .quads = quads, .count = wanted}));
            // The wanted number is an upper limit for the whole group, not for each surface: 1000
            // allows 801 to 1000 polygons for the sphere, torus and sheet together.
            EXPECT_LE(made, wanted);
            EXPECT_GT(made, 0.8 * wanted);
        }
    // A limit too low for three surfaces doesn't lead to an empty result; the limit is exceeded
    // instead.
    EXPECT_GT(count(MO_make_polygons(group, {.by = By::Count, .count = 1})), 0) << "as few as there can be";
}

TEST_F(BranchPolygons, TolerancesHoldWhereverInstancesStand) {
    Dag_node* all = make("all");
    Dag_node* small = make("small", all);
    add(face_tests::makeSphere(1), small);
    Dag_node* large = DAG_copy_empty_node(small, nullptr);
    DAG_insert_instance(small, large);
    DagTransform transform = DAG_transform_get(large);
    // A sphere of radius 1 scaled by 10 looks like one of radius 10, so with the same tolerance it
    // needs just as many polygons. This holds only if the tolerance is measured after the
    // transform.
    for (double& scale : transform.scale) scale = 10;
    DAG_transform_set(large, transform);

    const PolygonTask task{.params = {.tolerance = 0.01}};
    const int needed = count(MO_make_polygons(add(face_tests::makeSphere(10)), task));
    EXPECT_EQ(count(MO_make_polygons(large, task)), needed);
    // Both instances share one mesh, so it has to satisfy the larger one. The small one then shows
    // the same fine mesh, which makes twice the number.
    EXPECT_EQ(count(MO_make_polygons(all, task)), 2 * needed) << "both show the same";
    // The distance between a chord and its arc grows with the radius and with the square of the
    // step. A tenth of the radius therefore needs about a tenth of the polygons, well below a
    // fifth.
    EXPECT_LT(count(MO_make_polygons(small, task)), needed / 5);
}

TEST_F(BranchPolygons, TheEnvironmentTellsRenderersHowNearTheyComeToAll) {
    Dag_node* ball = add(face_tests::makeSphere(10));
    const PolygonTask task{.by = By::Renderer};
    // Counted before the loop sets the variable, so usual stands for the result without it.
    const int usual = count(MO_make_polygons(ball, task)),
              within = count(MO_make_polygons(ball, {.params = {.tolerance = 0.001}}));
    const struct {
        const char* value;
        // Positive finite numbers act as a tolerance, so 0.1 must give far fewer polygons than
        // 0.001. Zero, negative, infinite or unreadable values must leave the usual result
        // unchanged.
        int least, most;
    } cases[] = {{"0.001", within, 3 * within}, {"1e-1", 1, within / 5}, {"0", usual, usual},
                 {"-1", usual, usual},          {"nan", usual, usual},   {"inf", usual, usual},
                 {"fine", usual, usual}};
    for (const auto& [value, least, most] : cases) {
        setenv("VOREL_ZQ_FTOL", value, 1);
        const int made = count(MO_make_polygons(ball, task));
        EXPECT_TRUE(made >= least && made <= most) << value << ": " << made;
    }
    // The environment belongs to the whole process, so the variable has to go before other tests
    // run. The loop uses EXPECT, which doesn't leave the test early and skip this.
    unsetenv("VOREL_ZQ_FTOL");
}

TEST_F(BranchPolygons, RenderersCanDivideByEachObjectsTolerance) {
    Dag_node *ball = add(face_tests::makeSphere(10)), *sheet = add(face_tests::makePlane());
    // A reference to the node's own settings: the assignments below change what the next
    // conversion of the ball reads.
    AR_Subdivision& own = DAG_get_render_info(ball, true)->subdivision;
    const PolygonTask task{.by = By::RendererTolerance};
    const auto within = [&](double tolerance) {
        return count(MO_make_polygons(ball, {.params = {.tolerance = tolerance}}));
    };
    const int usual = count(MO_make_polygons(ball, task));
    // Untouched settings have to act like a tolerance of about 0.005. The 0.1 set next is twenty
    // times as coarse, hence less than a third of the polygons.
    EXPECT_NEAR(usual, within(0.005), 0.2 * usual);
    own.chordDeviation = 0.1F;
    EXPECT_LT(count(MO_make_polygons(ball, task)), usual / 3);
    own.chordDeviation = 0;
    EXPECT_EQ(count(MO_make_polygons(ball, task)), usual) << "nothing comes that near";

    EXPECT_LT(count(MO_make_polygons(sheet, task)), 50);
    AR_Subdivision& flat = DAG_get_render_info(sheet, true)->subdivision;
    flat.useMaxChord = true, flat.maxChordLength = 0.5F;
    // A flat sheet needs hardly any polygons for its shape, so only the limit on length can divide
    // it. 100 / 0.25 is 400, the number of squares with side 0.5 in an area of 100.
    EXPECT_GT(count(MO_make_polygons(sheet, task)), 100 / 0.25) << "sides have an end, too";
}

/// With a hole, in a group that mirrors.
TEST_F(BranchPolygons, FacesAreFilledOnTheSideOfTheirNormal) {
    const auto square = [](double from, double to, bool isClockwise) {
        zq_spline* outline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_CLOSED, 1);
        const double corners[5][2] = {{from, from}, {to, from}, {to, to}, {from, to}, {from, from}};
        // Going through the corners backwards turns the face's normal round, while the hole below
        // keeps its direction in both cases.
        for (int i = 0; i < 5; ++i) std::copy_n(corners[isClockwise ? 4 - i : i], 2, outline->cv(i));
        return outline;
    };
    for (const bool isClockwise : {false, true}) {
        Dag_node* group = make("group");
        Dag_node* node = DAG_new_face_node(square(0, 10, isClockwise), "face");
        DAG_insert_below(group, node);
        DAG_show_record(node, DAG_new_free_record(square(2, 5, false)), DAG_FACE);
        for (const By by : {By::Steps, By::Flatness, By::Count, By::Renderer}) {
            Dag_node* made = MO_make_polygons(group, {.by = by, .alongU = 2, .alongV = 2, .count = 100});
            ASSERT_TRUE(made) << int(by);
            const PS_Polyset& polyset = *DAG_get_polyset(DAG_get_first_child(made));
            double area = 0;
            for (int i = 0; i < polyset.numPolygons(); ++i) {
                const auto at = [&](size_t k) {
                    return qxLinear::Point(polyset.getVertexPtr(polyset.polygon(i)[k])->position);
                };
                // The z part of the cross product is twice a triangle's signed area, so triangles
                // wound the wrong way would reduce the sum.
                area += cross(at(1) - at(0), at(2) - at(0))[2] / 2;
            }
            // The square has 100 and the hole 9, which leaves 91. A clockwise outline faces down,
            // so its triangles must turn with it and give -91.
            EXPECT_NEAR(area, isClockwise ? -91 : 91, 1e-4) << int(by);
        }
        EXPECT_FALSE(MO_make_polygons(group, {})) << "tolerances are for surfaces";
    }
}

/// A closed polygon in space.
zq_spline* outline(const std::vector<qxLinear::Point>& corners) {
    const int count = int(corners.size());
    zq_spline* made = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, count, 0, ZQ_FORM_CLOSED, 1);
    // Runs one step past the last corner, and the modulo brings the first one again: four corners
    // fill five control points and close the outline.
    for (int i = 0; i <= count; ++i) std::copy_n(corners[i % count].data(), 3, made->cv(i));
    return made;
}

TEST_F(BranchPolygons, WhatFailsIsLeftOut) {
    Dag_node* group = make("group");
    Dag_node* bad = DAG_new_face_node(outline({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}}), "bad");
    DAG_insert_below(group, bad);
    // This hole stands upright in the plane y = 2 while the face lies in z = 0, so the face can't
    // be filled.
    DAG_show_record(bad, DAG_new_free_record(outline({{2, 2, 0}, {4, 2, 0}, {4, 2, 2}})), DAG_FACE);
    DAG_insert_instance(bad, DAG_copy_empty_node(bad, nullptr));
    for (const By by : {By::Steps, By::Flatness, By::Count, By::Renderer}) {
        const PolygonTask task{.by = by, .alongU = 4, .alongV = 4, .leastSteps = 4, .count = 500};
        EXPECT_FALSE(MO_make_polygons(group, task)) << int(by);
        Dag_node* ball = add(face_tests::makeSphere(5), group);
        const int alone = count(MO_make_polygons(ball, task));
        EXPECT_GT(alone, 0);
        // Equal numbers mean that the bad face and its instance add nothing. For By::Count they
        // mustn't use up a share of the 500 either, or the ball would get fewer than alone.
        EXPECT_EQ(count(MO_make_polygons(group, task)), alone) << int(by);
        // The next round again begins with a group that holds nothing but faces that fail.
        DAG_delete_node(ball);
    }
}

TEST_F(BranchPolygons, FacesHaveTheirPicturesUpright) {
    using Points = std::vector<qxLinear::Point>;
    const struct {
        const char* name;
        Points corners;  ///< from where the picture begins: along it, and up
        bool isLeaning = false;
    } cases[] = {
        {"xy", {{0, 0, 0}, {10, 0, 0}, {10, 5, 0}, {0, 5, 0}}},
        {"xz", {{0, 0, 0}, {10, 0, 0}, {10, 0, 5}, {0, 0, 5}}},
        {"yz", {{0, 0, 0}, {0, 10, 0}, {0, 10, 5}, {0, 0, 5}}},
        {"xy, a long side lifted", {{0, 0, 0}, {10, 0, 0}, {10, 5, 0.1}, {0, 5, 0.1}}},
        {"xy, a short side lifted", {{0, 0, 0}, {10, 0, 0.1}, {10, 5, 0.1}, {0, 5, 0}}},
        {"xz, a side pulled", {{0, 0, 0}, {10, 0.1, 0}, {10, 0.1, 5}, {0, 0, 5}}},
        {"a corner lifted", {{0, 0, 0}, {1000, 0, 0}, {1000, 500, 0.05}, {0, 500, 0}}},
        {"a roof", {{0, 0, 0}, {10, 0, 0}, {10, 3, 4}, {0, 3, 4}}, true},
        {"a roof's other side", {{0, 0, 0}, {-10, 0, 0}, {-10, -3, 4}, {0, -3, 4}}, true},
    };
    for (const auto& c : cases)
        for (const bool isClockwise : {false, true}) {
            if (c.isLeaning && isClockwise) continue;  // pictures are for the side that it shows
            Points corners = c.corners;
            // The first corner stays and the others change order, from 0 1 2 3 to 0 3 2 1. The
            // face turns over, but the picture is still expected where c.corners puts it.
            if (isClockwise) std::reverse(corners.begin() + 1, corners.end());
            Dag_node* node = DAG_new_face_node(outline(corners), "face");
            DAG_insert_below(VO_getWorld(), node);
            const Dag_node* made = MO_make_polygons(node, {.by = By::Steps, .alongU = 1, .alongV = 1});
            ASSERT_TRUE(made) << c.name;
            const PS_Polyset& polyset = *DAG_get_polyset(made);
            const qxLinear::Vector along = c.corners[1] - c.corners[0], up = c.corners[3] - c.corners[0];
            for (int i = 0; i < polyset.numVertices(); ++i) {
                const PS_Polyset::Vertex& vertex = *polyset.getVertexPtr(i);
                const qxLinear::Vector from = qxLinear::Point(vertex.position) - c.corners[0];
                // Projects the vertex onto the side: for "xy", the corner (10, 5, 0) gives 100 /
                // 100 = 1 along, and 25 / 25 = 1 up.
                EXPECT_NEAR(vertex.st[0], dot(from, along) / along.length2(), 1e-3) << c.name << isClockwise;
                EXPECT_NEAR(vertex.st[1], dot(from, up) / up.length2(), 1e-3) << c.name << isClockwise;
            }
        }
}

/// An L of three quarters of a plane of 8 by 8 steps.
TEST_F(BranchPolygons, TrimmedSurfacesHaveTheirStepsToo) {
    const Surface plane = face_tests::makePlane();
    const double side = plane->u.end(), half = side / 2;
    for (const By by : {By::Steps, By::Flatness}) {
        auto face = face_tests::makeFace(
            plane.get(),
            {face_tests::makeLoop({{0, 0}, {side, 0}, {side, half}, {half, half}, {half, side}, {0, side}})});
        Dag_node* node = DAG_new_shell_node(zq_sh_face(face.release()), "L");
        DAG_insert_below(VO_getWorld(), node);
        // The plane has 8 by 8 steps, and the L keeps 48 of the 64 squares, so 96 triangles. Its
        // inner corner lies on a line between steps, so no square is cut. Equal least and most
        // steps force By::Flatness to the same division.
        EXPECT_EQ(count(MO_make_polygons(
                      node, {.by = by, .alongU = 4, .alongV = 4, .leastSteps = 4, .mostSteps = 4})),
                  2 * 48)
            << int(by);
    }
}

}  // namespace
