/*
 * Puts a blend curve into a plane and checks that it lies there along its whole length and follows
 * when the plane, or what the plane rests on, changes. The fixture gives a curve with one free and
 * two attached points, and farthest() measures how far it strays. Planes are built on other
 * displayed items, so a change to one of those reaches the curve through the plane once an update
 * is sent.
 */
#include "construction/blends/blend_planes.h"

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "application/tolerances.h"
#include "construction/blends/blend_curves.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/curve_points.h"
#include "display/entities/planes.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "events/events.h"
#include "geometry/world_copies.h"
#include "scene/edits.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;
using Pt = MO_Blend_Curve_Pt;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A blend curve through a free point, a point on a curve that stands up, and one inside a surface that does.
struct BlendPlanes : Scene {
    void SetUp() override {
        Scene::SetUp();
        post = DAG_new_spline_node(newSpline(), "post");
        wall = DAG_new_surface_node(newSurface(2), "wall");
        DagTransform upright;
        upright.rotation[1] = -90;
        DAG_transform_set(post, upright);
        // Filled in after the post has its transform, so the same one then serves the wall, 4
        // further along y.
        upright.translation[1] = 4;
        DAG_transform_set(wall, upright);
        for (Dag_node* node : {post, wall}) DAG_insert_below(VO_getWorld(), node);
        curve = MO_blend_curve_create();
        free = MO_blend_curve_append(curve, {5, 2, 0.5});
        onPost = MO_blend_curve_append(curve, {0, 0, 0});
        onWall = MO_blend_curve_append(curve, {0, 4, 0});
        MO_blend_point_attach(onPost, new qxDMD::DagCurvePoint(DagNodeInstance(post), 0.5));
        MO_blend_point_attach(onWall, new qxDMD::SurfacePoint(DagNodeInstance(wall), 0.5, 0.5));
        MSG_send_update();
    }
    // Samples 51 places, both ends included, since points in the plane don't prove that the
    // stretches between them are. The third axis of the frame is the normal; at length 1 it makes
    // eval() a distance.
    double farthest(const VO_Displayable* of) const {
        qxLinear::AffineMatrix frame;
        of->plane(frame);
        const qxLinear::Plane flat(frame.translation(), qxLinear::Normal(frame.axis(2)));
        double most = 0;
        const auto drawn = MO_copy_world_spline(curve->node);
        for (int i = 0; i <= 50; ++i) {
            double point[4] = {};
            zq_eval_bs_0(std::lerp(drawn->start(), drawn->end(), i / 50.), drawn.get(), point);
            most = std::max(most, std::abs(flat.eval(Point(point))));
        }
        return most;
    }
    static VO_Displayable* add(std::unique_ptr<VO_Displayable> made) {
        return DISP_add_to_list(std::move(made));
    }

    Dag_node *post = nullptr, *wall = nullptr;
    MO_Blend_Curve* curve = nullptr;
    Pt *free = nullptr, *onPost = nullptr, *onWall = nullptr;
};

TEST_F(BlendPlanes, HoldTheWholeCurveAndTakeItAlong) {
    VO_Displayable* start = add(DISP_create_point({0, 0, 2}));
    VO_Displayable* plane = add(DISP_plane_create_point_axes(start, {1, 0, 0}, {0, 0.3, 1}));
    const double before = farthest(plane);
    edit([&] {
        ASSERT_EQ(MO_blend_curve_set_plane(curve, plane), BlendPlaneStatus::Set);
        MSG_send_update();
    });
    EXPECT_LT(farthest(plane), get_crv_fit_tolerance());
    for (const Pt* point : {free, onPost, onWall}) EXPECT_TRUE(MO_blend_point_is_in_plane(point));
    EXPECT_TRUE(MO_blend_point_is_attached(onWall));
    undo();
    EXPECT_EQ(farthest(plane), before);
    EXPECT_FALSE(curve->plane);
    redo();

    const Point free0 = free->place->position();
    DISP_point_set_position(start, {0, 0, 1});
    MSG_send_update();
    EXPECT_LT(farthest(plane), get_crv_fit_tolerance());
    // The plane is tilted, so dropping the point square onto its new place would shift it along
    // the normal. A shift straight down by 1 shows that the point is carried along instead.
    EXPECT_TRUE(equivalent(free->place->position(), free0 + Vector(0, 0, -1), 1e-9)) << "it goes along";

    DISP_free(&plane);
    EXPECT_FALSE(curve->plane);
    EXPECT_TRUE(curve->isListed);
}

TEST_F(BlendPlanes, OfTheUserHoldThePivots) {
    MO_cplane_place({100, 0, 0}, {0, 0, 0});
    MO_cplane_set_active(true);
    MO_Blend_Curve* made = MO_blend_curve_create();
    for (const double x : {101, 103, 106}) MO_blend_curve_append(made, {x, 0, 0});
    MSG_send_update();
    // Switched off before the ASSERT, which could otherwise leave the test with it still on. The
    // pivot is the plane's origin, x = 100, though the curve runs from 101 to 106.
    MO_cplane_set_active(false);
    ASSERT_TRUE(made->node);
    const Point pivot = MO_get_world_rotate_pivot(made->node);
    EXPECT_TRUE(equivalent(pivot, Point(100, 0, 0), 1e-9)) << pivot[0];
}

TEST_F(BlendPlanes, ThatDontMeetAPointAreRefused) {
    VO_Displayable* high =
        add(DISP_plane_create_point_axes(add(DISP_create_point({0, 0, 50})), {1, 0, 0}, {0, 0, 1}));
    const Point before = free->place->position();
    Pt* refusing = nullptr;
    // The post doesn't reach height 50, so its point has no place in the plane. The free point
    // could go there but stays: a refusal leaves it where it was.
    EXPECT_EQ(MO_blend_curve_set_plane(curve, high, &refusing), BlendPlaneStatus::NoPlace);
    EXPECT_EQ(refusing, onPost);
    EXPECT_EQ(free->place->position(), before);
    EXPECT_EQ(MO_blend_curve_set_plane(curve, high->support(0)), BlendPlaneStatus::NoPlace) << "no plane";
}

TEST_F(BlendPlanes, ComeBackWithWhatTheyRestOn) {
    Dag_node* const rail = DAG_new_spline_node(newSpline(), "rail");
    DAG_insert_below(VO_getWorld(), rail);
    // The rail carries a point, the point a vector and the vector the plane, so deleting the rail
    // takes the plane from the curve. The undo has to bring back the same plane object.
    VO_Displayable* const start = add(DISP_create_curve_point(rail, 0.5));
    VO_Displayable* const vector = add(DISP_create_vector_from_direction(start, {0, 0, 1}));
    VO_Displayable* const plane = add(DISP_plane_create_vector_normal(vector, {1, 0, 0}));
    ASSERT_EQ(MO_blend_curve_set_plane(curve, plane), BlendPlaneStatus::Set);
    MSG_send_update();
    edit([&] { DAG_delete_node(rail); });
    EXPECT_FALSE(curve->plane);
    undo();
    EXPECT_EQ(curve->plane, plane);
    DagTransform up;
    up.translation[2] = 1;
    // Moved after the undo to show that the restored chain still passes changes on, not just that
    // the pointer is back.
    DAG_transform_set(rail, up);
    MSG_send_dag_modified(rail);
    MSG_send_update();
    EXPECT_LT(farthest(plane), get_crv_fit_tolerance());
}

}  // namespace
