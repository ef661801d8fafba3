/*
 * Checks that nodes are moved, turned and scaled in the terms a user types, with and without a
 * construction plane, and that they stay put in the world when their pivots or parents change.
 * Points and vectors are rows multiplied from the left, so in a product the matrix further right
 * acts later. The plane stays set between calls and changes what the same numbers mean, so the
 * fixture resets it after each test.
 */
#include "scene/places/placement.h"

#include "scene.h"
#include "scene/edits.h"
#include "scene/places/construction_plane.h"
#include "scene/places/pivots.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/viewing/cameras.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::AffineMatrix;
using qxLinear::equivalent;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

class Placement : public Scene {
 protected:
    void TearDown() override {
        MO_cplane_reset();
        Scene::TearDown();
    }
};

TEST_F(Placement, ReadsBackWhatWasTyped) {
    MO_cplane_place({1, 2, 3}, {30, 40, 50});
    std::vector<Dag_node*> nodes{make("top"), make("group")};
    nodes.push_back(make("leaf", nodes[1]));
    MO_cplane_set_active(true);
    nodes.push_back(make("made in the plane"));
    nodes.push_back(make("and in a group", nodes[1]));
    // The same numbers are typed with the plane on and off, for nodes made under either, and have
    // to read back alike in all these cases.
    for (const bool active : {true, false}) {
        MO_cplane_set_active(active);
        for (Dag_node* node : nodes) {
            edit([&] {
                MO_set_node_translation(node, {4, 5, 6});
                MO_set_node_rotation(node, {10, -20, 130});
                MO_set_node_scale(node, {2, 3, -4});
            });
            EXPECT_TRUE(equivalent(MO_get_node_translation(node), Point(4, 5, 6), 1e-9)) << node->name;
            EXPECT_TRUE(equivalent(MO_get_node_rotation(node), Vector(10, -20, 130), 1e-9)) << node->name;
            EXPECT_TRUE(equivalent(MO_get_node_scale(node), Vector(2, 3, -4), 1e-9)) << node->name;
        }
    }
    // Scales are kept at least 1e-6 away from 0 with their sign, and 0 counts as positive. A scale
    // of 0 would leave a matrix without an inverse.
    MO_set_node_scale(nodes[0], {0, -1e-9, 2});
    EXPECT_EQ(MO_get_node_scale(nodes[0]), Vector(1e-6, -1e-6, 2));
}

// What is drawn in the plane lies along its axes: there it isn't turned, and scaling x stretches along the plane's x axis.
TEST_F(Placement, WhatWasMadeInAPlaneKeepsToItsAxes) {
    MO_cplane_place({}, {0, 0, 30});
    MO_cplane_set_active(true);
    Dag_node* node = make("node");
    const Vector x = MO_cplane_state_affine().axis(0), y = MO_cplane_state_affine().axis(1);
    EXPECT_TRUE(equivalent(MO_get_node_rotation(node), Vector(), 1e-9));
    MO_set_node_rotation(node, {});
    EXPECT_TRUE(equivalent(MO_local_affine(node), AffineMatrix(), 1e-12));
    MO_set_node_scale(node, {3, 1, 1});
    // Setting replaces the factor, scaling multiplies it: 3 and then 2 stretch the plane's x axis
    // by 6, while its y axis keeps its length.
    MO_scale_node(node, {2, 1, 1});
    EXPECT_TRUE(equivalent(x * MO_local_affine(node), 6 * x, 1e-12));
    EXPECT_TRUE(equivalent(y * MO_local_affine(node), y, 1e-12));

    // Moving its pivots doesn't move it, though it is scaled along other axes than its own.
    const AffineMatrix before = MO_local_affine(node);
    for (const Pivot pivot : {Pivot::Scale, Pivot::Rotate}) pivot_set_position(node, pivot, {5, 6, 7});
    EXPECT_TRUE(equivalent(MO_local_affine(node), before, 1e-9));
    EXPECT_TRUE(equivalent(MO_get_world_scale_pivot(node), Point(5, 6, 7), 1e-9));
}

TEST_F(Placement, TurnsAboutTheAxesOfTheWorld) {
    Dag_node* node = make("node");
    MO_set_node_rotation(node, {0, 0, 90});
    // The first turn takes x to y, this one takes y to z. About the node's own x axis it would
    // leave that axis at (0, 1, 0).
    MO_turn_node(node, {90, 0, 0});
    EXPECT_TRUE(equivalent(Vector(1, 0, 0) * MO_local_affine(node), Vector(0, 0, 1), 1e-12));

    MO_cplane_place({}, {0, 90, 0});  // its x axis points down
    MO_cplane_set_active(true);
    // The turn is now about the vertical. The node's x axis lies along it and stays, and its y
    // axis, at (-1, 0, 0) before, swings round to (1, 0, 0).
    MO_turn_node(node, {180, 0, 0});
    EXPECT_TRUE(equivalent(Vector(1, 0, 0) * MO_local_affine(node), Vector(0, 0, 1), 1e-12));
    EXPECT_TRUE(equivalent(Vector(0, 1, 0) * MO_local_affine(node), Vector(1, 0, 0), 1e-12));
}

TEST_F(Placement, AnglesStayNearThePresentOnes) {
    // Many angles give one matrix, and those close to near are wanted: 370 and 10 are the same
    // turn, but next to 355 it is 370. With y at 90, x and z turn about one line and only their
    // combination is fixed, so x stays at 40 and z takes the other 20.
    struct {
        Vector turn, near;
    } const cases[] = {
        {{370, 0, 0}, {355, 0, 0}},  {{10, 0, 0}, {5, 0, 0}},         {{170, 100, 170}, {160, 95, 160}},
        {{40, 90, 20}, {40, 89, 0}}, {{-30, -90, 75}, {-30, -80, 0}}, {{0, 0, -720}, {0, 0, -700}},
    };
    for (const auto& [turn, near] : cases)
        EXPECT_TRUE(equivalent(DAG_rotation_angles(DAG_rotation_to_matrix(turn), near), turn, 1e-6))
            << turn[0];
}

TEST_F(Placement, NodesThatGetAnotherParentStayInTheWorld) {
    Dag_node *from = make("from"), *to = make("to");
    MO_set_node_translation(from, {1, 2, 3});
    MO_set_node_rotation(from, {0, 0, 30});
    MO_set_node_scale(to, {2, 3, 0.5});
    MO_set_node_rotation(to, {10, 20, 40});

    const auto add = [](Dag_node* parent, Dag_node* node) {
        DAG_insert_below(parent, node);
        MO_set_node_translation(node, {0.1, 0.7, -1});
        MO_set_node_rotation(node, {0, 50, 0});
        return node;
    };
    Dag_node* group = add(from, DAG_new_node("group"));
    Dag_node* curve = add(group, DAG_new_spline_node(newSpline()));
    Dag_node* surface = add(from, DAG_new_surface_node(newSurface()));
    Dag_node* camera = add(from, DAG_new_camera_eye(DAG_new_camera_record()));
    const auto places = [&] {
        const auto inWorld = [](Dag_node* node, const double* point) {
            return Vector(Point(point) * MO_true_global_affine(node, true));
        };
        const double origin[3] = {};
        return std::array{inWorld(curve, DAG_get_zq_spline(curve)->cv(2)),
                          inWorld(surface, DAG_get_zq_surface(surface)->cv(3, 1)), inWorld(camera, origin)};
    };
    // The stored values, compared without tolerance after the undo: it has to put back what was
    // there, as computing back with an inverse could leave rounding errors.
    const auto numbers = [&] {
        return std::tuple(DAG_get_zq_spline(curve)->cvs, DAG_get_zq_surface(surface)->cvs,
                          DAG_transform_get(camera).translation[0], DAG_transform_get(camera).rotation[1]);
    };

    const auto placesBefore = places();
    const auto numbersBefore = numbers();
    edit([&] {
        for (Dag_node* node : {group, surface, camera}) DAG_group_general(to, node, true, true);
    });
    // The second round checks what the redo made, and that it can be undone just as exactly.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(camera->parent, to);
        EXPECT_NE(numbers(), numbersBefore);
        for (size_t k = 0; k < placesBefore.size(); ++k)
            EXPECT_TRUE(equivalent(places()[k], placesBefore[k], 1e-9)) << k;
        undo();
        ASSERT_EQ(camera->parent, from);
        EXPECT_EQ(numbers(), numbersBefore) << "the very numbers";
        redo();
    }
}

// The variable is there for its initializer, which registers the edit before the tests run.
const bool added = addRandomEdit([](RandomScene& scene) {
    const auto triple = [&] { return Vector(scene.number(), scene.number(), scene.number()); };
    MO_cplane_place(Point(triple()), 20 * triple());
    MO_cplane_set_active(scene.below(2));
    Dag_node* node = scene.below(3) ? scene.node() : DAG_new_node("placed");
    if (node && !node->parent && !node->next && !node->prev) DAG_insert_below(scene.group(), node);
    if (scene.below(2)) MO_set_node_translation(node, Point(triple()));
    if (scene.below(2)) MO_turn_node(node, 20 * triple());
    if (scene.below(2)) MO_set_node_scale(node, triple());
    if (scene.below(2)) MO_scale_node(node, triple());
    pivot_set_position(node, scene.below(2) ? Pivot::Rotate : Pivot::Scale, Point(triple()));
    MO_cplane_set_active(false);
});

TEST_F(Placement, TurnsAboutLinesOfTheWorld) {
    Dag_node* const group = make("group");
    Dag_node* const node = make("node", group);
    MO_set_node_translation(group, {5, -2, 1});
    MO_set_node_rotation(group, {20, 30, 40});
    MO_set_node_translation(node, {1, 2, 3});
    MO_set_node_rotation(node, {10, -70, 5});
    const qxLinear::AffineMatrix before = MO_global_affine(node, true);
    const qxLinear::Line axis({1, 1, 0}, qxLinear::Normal(1, 2, -1));
    MO_turn_node_about(node, axis, 120);
    // The expected turn, built by hand: each call acts before the earlier ones, so the line's
    // point goes to the origin, the turn is made there and the point goes back. On the right of
    // before, it acts in the world and not in the turned group.
    qxLinear::AffineMatrix turn;
    turn.translate(qxLinear::Vector(axis.point()));
    turn.rotate(axis.direction(), qxLinear::toRadians(120));
    turn.translate(-qxLinear::Vector(axis.point()));
    EXPECT_TRUE(equivalent(MO_global_affine(node, true), before * turn, 1e-9));
    // Three turns of 120 degrees make a full one, so the node is back where it started.
    MO_turn_node_about(node, axis, 120);
    MO_turn_node_about(node, axis, 120);
    EXPECT_TRUE(equivalent(MO_global_affine(node, true), before, 1e-9));
}

}  // namespace
