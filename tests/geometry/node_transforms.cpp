#include "geometry/edits/node_transforms.h"

#include <array>
#include <map>

#include "../answered.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/linear.h"
#include "geometry/asks.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/hanging/selection_handles.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/evaluated_polygons.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

class NodeTransforms : public Scene {
 protected:
    static Dag_node* add(Dag_node* parent, Dag_node* node) {
        DAG_insert_below(parent, node);
        MO_set_node_translation(node, {3, -1, 2});
        MO_set_node_rotation(node, {0, 20, 60});
        return node;
    }
    static Point inWorld(Dag_node* node, const double* point) {
        return Point(point) * MO_true_global_affine(node, true);
    }
    static void expectNear(const Point& a, const Point& b) { EXPECT_LT((a - b).length(), 1e-9); }
};

}  // namespace

TEST_F(NodeTransforms, SelectionHandlesStayWhereTheyAre) {
    Dag_node *from = make("from"), *to = make("to");
    MO_set_node_scale(from, {1, 2, 3});
    MO_set_node_rotation(to, {30, 0, 0});
    Dag_node* group = add(from, DAG_new_node("group"));
    Dag_node* curve = add(group, DAG_new_spline_node(newSpline()));
    for (Dag_node* node : {from, group, curve}) {
        MO_sel_handle_create(node);
        MO_sel_handle_set(node, {1, 5, 2});
    }
    const auto handles = [&] {
        return std::array{*MO_sel_handle_get_world(from), *MO_sel_handle_get_world(group),
                          *MO_sel_handle_get_world(curve)};
    };
    const auto before = handles();
    const std::function<void()> edits[] = {[&] { MO_zero_node_transforms(from); },
                                           [&] { DAG_group_general(to, group, true, true); }};
    for (const auto& each : edits) {
        edit(each);
        for (size_t i = 0; i < before.size(); ++i) expectNear(handles()[i], before[i]);
        undo();
        EXPECT_EQ(handles(), before) << "the very numbers";
    }
}

TEST_F(NodeTransforms, GroupsTakeAlongWhatLiesInThem) {
    Dag_node* group = make("group");
    Dag_node* inner = add(group, DAG_new_node("inner"));
    Dag_node* curve = add(inner, DAG_new_spline_node(newSpline()));
    Dag_node* shared = add(group, DAG_new_spline_node(newSpline()));
    Dag_node* instance = DAG_instance_node(shared, true);
    ASSERT_NE(instance, nullptr);
    MO_set_node_translation(instance, {9, 9, 9});
    const auto places = [&] {
        const double corner[3] = {1, 2, 3};
        return std::array{inWorld(curve, DAG_get_zq_spline(curve)->cv(2)), inWorld(shared, corner),
                          inWorld(instance, corner)};
    };
    const auto before = places();
    AffineMatrix turn;
    turn.set(0, 2, 0, -2, 0, 0, 0, 0, 2, 5, 6, 7);
    edit([&] { MO_transform_node_geometry(turn, group); });
    for (size_t i = 0; i < before.size(); ++i) expectNear(places()[i], before[i] * turn);
    EXPECT_EQ(MO_local_affine(group), AffineMatrix());
    undo();
    EXPECT_EQ(places(), before);

    Dag_node* camera = DAG_new_camera_eye(DAG_new_camera_record());
    DAG_insert_below(VO_getWorld(), camera);
    const Point start = MO_get_node_translation(camera);
    MO_transform_node_geometry(turn, camera);
    expectNear(MO_get_node_translation(camera), start + qxLinear::Vector(5, 6, 7));
}

TEST_F(NodeTransforms, PlacesWithoutClustersFollow) {
    static std::map<void*, std::array<double, 4>> unmoved;
    const Answered<double*(int, void*)> clusters(geometryAsks.unmovedPosition, [](int, void* vertex) {
        const auto found = unmoved.find(vertex);
        return found == unmoved.end() ? nullptr : found->second.data();
    });
    auto* triangle = new PS_Polyset;
    for (const int corner : {0, 1, 2}) triangle->newVertex(corner, corner * corner, 1);
    Dag_node *curve = DAG_new_spline_node(newSpline()), *surface = DAG_new_surface_node(newSurface()),
             *polyset = DAG_new_polyset(triangle);
    for (Dag_node* node : {curve, surface, polyset}) DAG_insert_below(VO_getWorld(), node);
    unmoved[zq_cv_node(DAG_get_zq_spline(curve), 2)] = {1, 0.1, 0, 1};
    unmoved[zq_cv_node(DAG_get_zq_surface(surface), 1, 1)] = {1, 0.1, 0, 1};
    unmoved[triangle->vertexRecord(1)] = {1, 0.1, 0, 1};
    const auto before = unmoved;
    AffineMatrix turn;
    turn.set(0, 2, 0, -2, 0, 0, 0, 0, 2, 5, 6, 7);
    ASSERT_TRUE(MO_keep_evaluated_polygons(DAG_get_polyset(polyset), {}));
    for (Dag_node* node : {curve, surface, polyset}) edit([&] { MO_transform_dag_geometry(turn, node); });
    EXPECT_FALSE(MO_evaluated_polygons(DAG_get_polyset(polyset))) << "they are where it was";
    for (int i = 0; i < 2; ++i) {
        for (const auto& [vertex, place] : unmoved)
            EXPECT_LT((Point(place.data()) - Point(4.8, 8, 7)).length(), 1e-12);
        for (int k = 0; k < 3; ++k) undo();
        EXPECT_EQ(unmoved, before) << "the very numbers";
        for (int k = 0; k < 3; ++k) redo();
    }
    unmoved.clear();
}
