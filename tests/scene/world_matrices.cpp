/*
 * Checks the matrices that carry points between a node, the world and the construction plane, and
 * the functions built on them for pivots, lengths and control vertices. Most tests place nodes
 * with known or random transforms and compare the matrices with points worked out by hand or step
 * by step. Points are rows multiplied from the left, so a node's own transform acts first and its
 * topmost parent's last. The construction plane is shared state: while it is active, the plain
 * global matrices tell places in its coordinates, so the fixture resets it after each test.
 */
#include "scene/places/world_matrices.h"

#include <gtest/gtest.h>

#include <random>

#include "base/undo.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/places/construction_plane.h"
#include "scene/places/dag_path.h"
#include "scene/places/matrices.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/vertices.h"
#include "scene/viewing/cameras.h"
#include "shapes.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::equivalent;
using qxLinear::Point;
using qxLinear::Vector;
using scene_test::newSpline;
using scene_test::newSurface;

namespace {

class WorldMatrices : public testing::Test {
 protected:
    WorldMatrices() { universe = VO_createUniverse_nostage(); }
    ~WorldMatrices() override {
        // Some tests end with the plane still active. Without this the next one would start in
        // that plane and read other coordinates.
        MO_cplane_reset();
        VO_freeUniverse(&universe, false);
    }

    // Without a parent the node goes beside the world node of the fixture's own universe. The
    // transform is set after the node has its place.
    Dag_node* node(Dag_node* parent, const DagTransform& transform = {}) {
        Dag_node* made = DAG_new_node("n");
        parent ? DAG_insert_below(parent, made) : DAG_insert_beside(universe->world, made);
        DAG_transform_set(made, transform);
        return made;
    }
    VO_Universe* universe;
};

DagTransform randomTransform(std::mt19937& random) {
    std::uniform_real_distribution<double> number(-3, 3);
    DagTransform t;
    for (auto triple : {&DagTransform::translation, &DagTransform::scale, &DagTransform::negRotatePivot,
                        &DagTransform::rotatePivotPlusTranslation, &DagTransform::negScalePivot,
                        &DagTransform::scalePivotPlusTranslation})
        for (double& value : t.*triple) value = number(random);
    // Up to 180 degrees either way. The scales above may be negative or close to zero, so mirrored
    // and nearly flat nodes turn up as well.
    for (double& angle : t.rotation) angle = 60 * number(random);
    return t;
}

// A point carried by hand through pivots, scale and rotation, against the matrix.
TEST_F(WorldMatrices, AreTheTransformsOneAfterTheOther) {
    DagTransform turned, wide, moved;
    turned.negRotatePivot[0] = -1, turned.rotatePivotPlusTranslation[0] = 1, turned.rotation[2] = 90;
    wide.negScalePivot[0] = -1, wide.scalePivotPlusTranslation[0] = 1, wide.scale[0] = 2;
    moved.translation[1] = 10, moved.scale[1] = -3;  // a mirrored parent
    Dag_node* top = node(nullptr, moved);
    Dag_node* middle = node(top, turned);
    Dag_node* leaf = node(middle, wide);
    // (2,0,0): scaled about 1 to 3, turned about 1 to (1,2,0), mirrored to (1,-6,0), moved to (1,4,0)
    EXPECT_TRUE(equivalent(Point(2, 0, 0) * MO_global_affine(leaf, true), Point(1, 4, 0), 1e-12));
    // With false the leaf's own transform is left out. Its scale takes (2,0,0) to (3,0,0), so
    // starting from there must lead to the same place.
    EXPECT_TRUE(equivalent(Point(3, 0, 0) * MO_global_affine(leaf, false), Point(1, 4, 0), 1e-12));
    EXPECT_TRUE(equivalent(MO_global_affine(leaf, true) * MO_inverse_global_affine(leaf, true),
                           AffineMatrix(), 1e-12));
}

TEST_F(WorldMatrices, TheirPathLeadsThroughTheNamedInstance) {
    DagTransform left, right;
    left.translation[0] = -5, right.translation[0] = 5;
    Dag_node* first = node(nullptr, left);
    Dag_node* leaf = node(first);
    Dag_node* second = DAG_new_node("second");
    DAG_insert_instance(first, second);
    DAG_transform_set(second, right);
    // A path names just the further instances on the way. Null therefore leads through the first
    // instance at -5, and naming the second one leads to 5, though the leaf is the same node.
    const Dag_path path{{second}};
    EXPECT_EQ(MO_path_global_affine(leaf, nullptr, true).translation(), Point(-5, 0, 0));
    EXPECT_EQ(MO_path_global_affine(leaf, &path, true).translation(), Point(5, 0, 0));
}

TEST_F(WorldMatrices, AnyMatrixBecomesATransformAndBack) {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> number(-2, 2);
    Dag_node* target = node(nullptr);
    // The same node takes all the matrices in turn. A round made from a plain transform therefore
    // also shows that a scale rotation left by an earlier, sheared round has been cleared.
    for (int i = 0; i < 500; ++i) {
        AffineMatrix matrix;
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 3; ++column) matrix[row][column] = number(random);
        // A zero row leaves the matrix without an inverse, so the way to a transform must not
        // depend on one.
        if (i % 5 == 0) matrix[2][0] = matrix[2][1] = matrix[2][2] = 0;  // pressed flat
        if (i % 5 == 1) matrix = DAG_transform_to_matrix(randomTransform(random));
        ASSERT_TRUE(MO_set_transform_from_affine(matrix, target));
        EXPECT_TRUE(equivalent(MO_local_affine(target), matrix, 1e-9)) << i;
        EXPECT_TRUE(i % 5 != 1 || !MO_has_scale_rotation(target));
    }
    AffineMatrix broken;
    broken[0][0] = NAN;
    EXPECT_FALSE(MO_set_transform_from_affine(broken, target));
}

TEST_F(WorldMatrices, AShearIsUndoneWithItsTransform) {
    Dag_node* target = node(nullptr);
    AffineMatrix sheared;
    // The first two rows are now (1,0,0) and (0.5,1,0), which are not at right angles. Scaling
    // along the axes and then turning keeps rows at right angles, so the node needs more than its
    // plain transform, and undo and redo must carry that along.
    sheared[1][0] = 0.5;
    qxUndo::Manager* history = qxUndo::getInstalledManager();
    history->openGroup("shear");
    MO_set_transform_from_affine(sheared, target);
    history->closeGroup();
    history->undo();
    EXPECT_EQ(MO_local_affine(target), AffineMatrix());
    history->redo();
    EXPECT_TRUE(equivalent(MO_local_affine(target), sheared, 1e-12));
    // Empties the history while the universe with the target still exists, as the fixture frees it
    // afterwards.
    history->clear();
}

// Every step of a point's way by itself, without a matrix.
Point carried(Point p, const DagTransform& t) {
    // Scaling about its pivot comes first, and the step to the rotate pivot is added in the same
    // pass, as no turning lies between the two.
    for (int i = 0; i < 3; ++i)
        p[i] =
            (p[i] + t.negScalePivot[i]) * t.scale[i] + t.scalePivotPlusTranslation[i] + t.negRotatePivot[i];
    for (int axis = 0; axis < 3; ++axis) {
        // For each axis the two others in cyclic order are turned: for z these are x and y, and 90
        // degrees take (2,0) to (0,2). The old value has to be kept because y is overwritten
        // before z is worked out.
        double &y = p[(axis + 1) % 3], &z = p[(axis + 2) % 3];
        const double c = std::cos(qxLinear::toRadians(t.rotation[axis]));
        const double s = std::sin(qxLinear::toRadians(t.rotation[axis])), oldY = y;
        y = oldY * c - z * s;
        z = oldY * s + z * c;
    }
    for (int i = 0; i < 3; ++i) p[i] += t.rotatePivotPlusTranslation[i] + t.translation[i];
    return p;
}

TEST_F(WorldMatrices, ControlVerticesLieWhereGroupsInstancesAndPlanePutThem) {
    std::mt19937 random(3);
    const auto near = [](const Point& a, const Point& b) {
        // The allowance grows with the distance from the origin, since three random transforms in
        // a row can carry a point far out and rounding errors grow with it.
        return distance(a, b) < 1e-9 * (1 + distance(a, Point()));
    };
    for (int i = 0; i < 100; ++i) {
        Dag_node* top = node(nullptr, randomTransform(random));
        Dag_node* group = node(top, randomTransform(random));
        Dag_node* curve = DAG_new_spline_node(scene_test::newSpline());
        DAG_insert_below(group, curve);
        DAG_transform_set(curve, randomTransform(random));
        Dag_node* second = DAG_new_node("second");
        DAG_insert_instance(group, second);
        DAG_transform_set(second, randomTransform(random));
        const Dag_path path{{second}};

        const Point cv(DAG_get_zq_spline(curve)->cv(2));
        const Point inGroup = carried(cv, *DAG_transform_ptr(curve));
        // The two ways part in the middle step alone: the curve's own transform and that of top
        // are shared, while group and second each bring their own.
        const Point first = carried(carried(inGroup, *DAG_transform_ptr(group)), *DAG_transform_ptr(top));
        const Point other = carried(carried(inGroup, *DAG_transform_ptr(second)), *DAG_transform_ptr(top));
        MO_cplane_place({1, 2, 3}, {20, 30, 40});
        const Vector fromPlane = first - Point(1, 2, 3);
        const AffineMatrix axes = DAG_rotation_to_matrix({20, 30, 40});
        // Coordinates in the plane are the offset from its origin measured along each of its axes,
        // which are the rows of the rotation matrix.
        const Point inPlane(dot(fromPlane, axes.axis(0)), dot(fromPlane, axes.axis(1)),
                            dot(fromPlane, axes.axis(2)));

        // An active plane changes what the plain global matrix and its float version tell. The
        // points moved to the world, the matrix along a path and the true float matrix must stay
        // the same in both rounds.
        for (const bool active : {false, true}) {
            MO_cplane_set_active(active);
            const Point told = active ? inPlane : first;
            Point there = cv;
            MO_points_to_world(curve, {&there, 1});
            EXPECT_TRUE(near(there, first)) << i;
            EXPECT_TRUE(near(cv * MO_global_affine(curve, true), told)) << i;
            // The inverse undoes scales that can be close to zero and magnifies rounding errors,
            // hence the wider limit. The float matrices below get a wider one still for their
            // single precision.
            EXPECT_LT(
                distance(told * MO_inverse_global_affine(curve, true) * MO_global_affine(curve, true), told),
                1e-6)
                << i;
            EXPECT_TRUE(near(cv * MO_path_global_affine(curve, &path, true), other)) << i;
            const qxLinear::PointFlt cvFloat(cv);
            EXPECT_LT(distance(Point(cvFloat * MO_get_global_float_matrix(curve, true)), told), 1e-2) << i;
            EXPECT_LT(distance(Point(cvFloat * MO_get_true_global_float_matrix(curve, true)), first), 1e-2)
                << i;
        }
        // The next round makes its nodes with the plane off again, as a node made in an active
        // plane keeps a record of it.
        MO_cplane_set_active(false);
    }
}

TEST_F(WorldMatrices, WhatIsKeptForDrawingFollowsEachMove) {
    Dag_node* top = node(nullptr);
    Dag_node* leaf = node(node(top));
    // Asking also fills whatever is kept, so each check below starts from values that the move
    // before it has made stale. Matrix and inverse take turns at being asked first, so neither can
    // count on the other to be renewed.
    const auto x = [&] { return MO_get_global_float_matrix(leaf, true).translation()[0]; };
    const auto back = [&] { return MO_get_inverse_global_float_matrix(leaf, true).translation()[0]; };
    EXPECT_EQ(x(), 0);
    DagTransform moved;
    moved.translation[0] = 5;
    DAG_transform_set(top, moved);
    EXPECT_EQ(x(), 5);
    EXPECT_EQ(back(), -5);
    DAG_transform_set(leaf->parent, moved);
    EXPECT_EQ(back(), -10);
    EXPECT_EQ(x(), 10);
    // Putting the leaf elsewhere changes its matrix without any transform being set. Beside top it
    // loses both moves of 5, and below top it gets one of them back.
    DAG_insert_beside(top, leaf);
    EXPECT_EQ(x(), 0);
    DAG_insert_below(top, leaf);
    EXPECT_EQ(x(), 5);
    EXPECT_EQ(MO_get_global_float_matrix(leaf, false).translation()[0], 5);
}

TEST_F(WorldMatrices, PlacesAreToldInAnActivePlane) {
    DagTransform moved;
    moved.translation[1] = 1, moved.translation[2] = 7;
    Dag_node* leaf = node(nullptr, moved);
    MO_cplane_place({0, 0, 7}, {0, 0, 90});
    EXPECT_STREQ(MO_cplane_name(), "");
    EXPECT_EQ(MO_global_affine(leaf, true).translation(), Point(0, 1, 7));
    MO_cplane_set_active(true);
    // From the plane's origin at (0,0,7) the leaf lies one step along the world's y. The plane is
    // turned by 90 degrees about z, so its own x axis points that way and the place reads (1,0,0).
    EXPECT_TRUE(equivalent(MO_global_affine(leaf, true).translation(), Point(1, 0, 0), 1e-12));
    EXPECT_EQ(MO_true_global_affine(leaf, true).translation(), Point(0, 1, 7));
    // In these names, "world" means the coordinates told in the plane and "local" the real ones in
    // the scene. Angles follow the same pattern: 100 degrees in the scene are 10 in a plane turned
    // by 90.
    EXPECT_TRUE(equivalent(MO_cplane_to_world_point({0, 1, 7}), Point(1, 0, 0), 1e-12));
    EXPECT_TRUE(equivalent(MO_cplane_to_local_point({1, 0, 0}), Point(0, 1, 7), 1e-12));
    EXPECT_TRUE(equivalent(MO_cplane_to_local_angles({0, 0, 10}), Vector(0, 0, 100), 1e-9));
    EXPECT_TRUE(equivalent(MO_cplane_to_world_angles({0, 0, 100}), Vector(0, 0, 10), 1e-9));

    // The line and the meeting point are in real scene coordinates even though the plane is
    // active. A line that runs along the plane meets it nowhere and yields no point.
    EXPECT_TRUE(equivalent(*MO_cplane_intersect_line({3, 4, 0}, {0, 0, 1}), Point(3, 4, 7), 1e-12));
    EXPECT_FALSE(MO_cplane_intersect_line({3, 4, 0}, {1, 0, 0}));

    // The plane stays active when another universe is made. The first universe has to be set again
    // before the test goes on.
    VO_Universe* second = VO_createUniverse_nostage();
    Dag_node* there = node(nullptr, moved);
    EXPECT_TRUE(equivalent(MO_global_affine(there, true).translation(), Point(1, 0, 0), 1e-12));
    VO_freeUniverse(&second, false);
    VO_setUniverse(universe);

    MO_cplane_set_active(false);
    EXPECT_EQ(MO_global_affine(leaf, true).translation(), Point(0, 1, 7));
}

TEST_F(WorldMatrices, SwitchingThePlaneChangesWhatTheUserSees) {
    // The callbacks capture nothing and can reach these counters because they are static. Being
    // static, they also keep their values between runs and are set to zero here.
    static int views, planes;
    views = planes = 0;
    const auto viewChanged = [](int, AR_camera_info*) { ++views; };
    const auto planeChanged = [](int) { ++planes; };
    MSG_connect_camera_modified(viewChanged);
    MSG_connect_construction_plane_activated(planeChanged);
    AR_camera_info camera;
    VO_Window window;
    window.camera = &camera;
    MO_cplane_set_active(true);
    EXPECT_EQ(views, 0) << "the user works in no window";
    setVorelCurrentWindow(&window);
    MO_cplane_set_active(true);
    EXPECT_EQ(views, 0);
    MO_cplane_set_active(false);
    MO_cplane_set_active(false);
    // Views are told of real changes: off, on again, and off through the reset make three, while
    // repeated calls add nothing. The plane callback counts differently, as switching on an active
    // plane is told once more.
    EXPECT_EQ(views, 1);
    MO_cplane_set_active(true);
    MO_cplane_reset();
    EXPECT_EQ(views, 3);
    EXPECT_EQ(planes, 4) << "on three times, off once";
    // Connected functions stay known beyond this test, so they have to be taken off again or later
    // tests would call them.
    MSG_disconnect_camera_modified(viewChanged);
    MSG_disconnect_construction_plane_activated(planeChanged);
}

TEST_F(WorldMatrices, VerticesMoveToPlacesInTheWorld) {
    DagTransform moved;
    moved.translation[0] = 10, moved.scale[1] = 2;
    const auto show = [&](Dag_node* made) {
        DAG_insert_beside(universe->world, made);
        DAG_transform_set(made, moved);
        return made;
    };
    Dag_node* curve = show(DAG_new_spline_node(newSpline()));
    Dag_node* surface = show(DAG_new_surface_node(newSurface()));
    zq_cnode* cv = zq_cv_node(DAG_get_zq_spline(curve), 1);
    zq_snode* surfaceCv = zq_cv_node(DAG_get_zq_surface(surface), 1, 1);
    const qxLinear::HPoint place(11, 4, 5, 1);
    EXPECT_TRUE(MO_move_cv_world(ITEM_CURVE_CV, cv, curve, place));
    EXPECT_TRUE(MO_move_cv_world(ITEM_SURFACE_CV, surfaceCv, surface, place));
    // The place in the world goes back through the node's transform: 11 - 10 = 1 across, 4 / 2 = 2
    // up, and 5 unchanged. It is read from the curve and the surface themselves, where the move
    // has to arrive.
    for (const double* position : {DAG_get_zq_spline(curve)->cv(1), DAG_get_zq_surface(surface)->cv(1, 1)})
        EXPECT_TRUE(equivalent(Point(position), Point(1, 2, 5), 1e-12));
    EXPECT_FALSE(MO_move_cv_world(ITEM_CURVE_CV, cv, surface, place)) << "not its own";
    EXPECT_FALSE(MO_move_cv_world(ITEM_CURVE_PART, cv, curve, place));
}

TEST_F(WorldMatrices, NodesRememberThePlaneTheyWereMadeIn) {
    Dag_node* outside = node(nullptr);
    EXPECT_EQ(MO_cplane_record(outside), nullptr);
    MO_cplane_place({}, {0, 0, 90});
    MO_cplane_set_active(true);
    Dag_node* inside = node(outside);
    ASSERT_NE(MO_cplane_record(inside), nullptr);
    // A copy made while the plane is active takes after its original, which has no record, and
    // does not count as newly made in the plane.
    Dag_node* copy = DAG_copy_node(outside);
    DAG_insert_beside(outside, copy);
    EXPECT_EQ(MO_cplane_record(copy), nullptr);
    EXPECT_EQ(MO_cplane_record(MO_create_cplane_node({}, {})), nullptr);
    // Called on the parent, it has to reach the record of the node below as well.
    MO_zero_transform_subtree(outside);
    EXPECT_EQ(MO_cplane_record(inside), nullptr);
}

TEST_F(WorldMatrices, PivotsAndLengthsAreToldInTheWorld) {
    DagTransform moved, scaled;
    moved.translation[0] = 10, moved.scale[0] = 4;
    for (int i = 0; i < 3; ++i) scaled.translation[i] = i + 1;
    Dag_node* parent = node(nullptr, moved);
    Dag_node* child = node(parent, scaled);
    MO_set_local_pivots(child, {1, 0, 0});
    // The child's shift puts the pivot at 2, and the parent makes that 2 * 4 + 10 = 18. Set and
    // asked for locally it stays at 1.
    EXPECT_TRUE(equivalent(MO_get_world_rotate_pivot(child), Point(18, 2, 3), 1e-12));
    EXPECT_TRUE(equivalent(MO_get_local_rotate_pivot(child), Point(1, 0, 0), 1e-12));
    // Lengths follow the parent's scale of 4 in x, although y and z are not scaled: 3 becomes 12,
    // and 4 becomes 1 on the way back.
    EXPECT_DOUBLE_EQ(MO_local_to_world_length(child, 3), 12);
    EXPECT_DOUBLE_EQ(MO_world_to_local_length(child, 4), 1);
    EXPECT_DOUBLE_EQ(DU_divide_by_matrix_scale(MO_global_affine(child, true), 2), 0.5);
    // A scale as small as 0.005 is not divided by. The length comes back as it was, where a
    // division would give 400.
    EXPECT_DOUBLE_EQ(DU_divide_by_matrix_scale(AffineMatrix(0.005), 2), 2);
}

}  // namespace
