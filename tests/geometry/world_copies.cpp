#include "geometry/world_copies.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/numbers/vectors.h"
#include "scene/edits.h"
#include "scene/places/placement.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"

namespace {
class WorldCopies : public scene_test::Scene {};
}  // namespace

TEST_F(WorldCopies, StandWhereTheirNodesDo) {
    Dag_node* group = make("group");
    Dag_node* node =
        DAG_new_surface_node(makeSheet(5, 10, [](double x, double y) { return x * y; }).release());
    DAG_insert_below(group, node);
    ASSERT_TRUE(DAG_add_zq_face(node, makeFace(DAG_get_zq_surface(node), {makeCircle(1, 1, 0.5)}).release()));
    ZQI_updateNull3dBoundaries(DAG_get_first_trim_region(node));
    MO_set_node_translation(group, {1e7, 0, 0});
    MO_set_node_rotation(group, {0, 0, 90});
    MO_set_node_scale(group, {1, 2, 1});

    const auto surface = MO_copy_world_surface(node);
    double own[3], there[3];
    for (double u = 0; u <= 2; u += 0.25) {
        zq_eval_srf_0(u, 0.7, DAG_get_zq_surface(node), own);
        zq_eval_srf_0(u, 0.7, surface.get(), there);
        const double expected[] = {1e7 - 2 * own[1], own[0], own[2]};
        EXPECT_LT(zq_v_dist(there, expected, 3), 1e-8);
    }
    const auto faces = MO_copy_world_node_geometry(node);
    ASSERT_TRUE(faces);
    EXPECT_EQ(zq_srf_compare(faces->surface, surface.get(), 0, 0, 0), 0);
    zq_for_ring(faces->outer, [&](const zq_boundary* boundary) {
        zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
            double uv[2], distance;
            int isOn = 0;
            ASSERT_TRUE(edge->edge);
            zq_eval1_0(edge->edge->first->start(), edge->edge, there);
            zq_pt_on_srf_eps(surface.get(), there, uv, &distance, 0.01, &isOn);
            EXPECT_TRUE(isOn) << "edges move along";
        });
    });
    const auto face = MO_copy_world_face(node, 0);
    ASSERT_TRUE(face);
    EXPECT_EQ(zq_srf_compare(face->surface, surface.get(), 0, 0, 0), 0);
    EXPECT_FALSE(MO_copy_world_face(node, 1)) << "there is one";
    EXPECT_FALSE(MO_copy_world_face(node, -1));

    const auto line = MO_copy_world_parameter_line(node, true, 0.7);
    zq_eval_srf_0(1.5, 0.7, surface.get(), own);
    zq_eval_bs_0(1.5, line.get(), there);
    EXPECT_LT(zq_v_dist(there, own, 3), 1e-8);
    EXPECT_EQ(MO_copy_world_node_geometry(node, false)->surface, nullptr);
    EXPECT_TRUE(DAG_get_first_trim_region(node)->surface);
    EXPECT_FALSE(MO_copy_world_spline(node));
    EXPECT_FALSE(MO_copy_world_surface(nullptr));
}

TEST_F(WorldCopies, MoveMeshesAndCurvesOnSurfaces) {
    const float corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const int triangle[] = {0, 1, 2};
    Dag_node* mesh = DAG_new_mesh(MO_meshCreateFromArrays(3, corners, 1, triangle));
    DAG_insert_below(make("group"), mesh);
    MO_set_node_translation(mesh, {5, 0, 0});
    const auto copy = MO_copy_world_mesh(mesh);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->vertices[1][0], 6);
    EXPECT_EQ(DAG_get_mesh(mesh)->mesh.vertices[1][0], 1) << "the node's own stays";
    EXPECT_FALSE(MO_copy_world_mesh(nullptr));
}
