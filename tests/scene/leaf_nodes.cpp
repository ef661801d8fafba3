// Cameras, lights with their handles, and polygons on nodes.
#include "scene/leaf_nodes.h"
#include "../answered.h"
#include "options/global.h"

#include "application/change.h"
#include "base/os/memory.h"
#include "events/events.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "shading/render_info.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

// The makers below hang their nodes under the world through show(), which returns the node so that
// making and showing fit in one expression.
class LeafNodes : public Scene {
 protected:
    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // The record keeps its three nodes as eyeNode, viewNode and upNode, which is where the tests
    // look them up. They are shown in that order, so children() gives "eye up" once the view is
    // gone.
    static AR_camera_info* newCamera() {
        AR_camera_info* camera = DAG_new_camera_record();
        for (Dag_node* node :
             {DAG_new_camera_eye(camera), DAG_new_camera_view(camera), DAG_new_camera_up(camera)})
            show(node);
        return camera;
    }
    // Both handles are tied to the light through its record and start at (1, 2, 3). What comes
    // back is the light's own node; the handles are to be had from DAG_get_light_handles().
    static Dag_node* newLight() {
        auto* light = qx::newRecord<AR_LightInfo>();
        const double origin[3] = {1, 2, 3};
        Dag_node* node = show(DAG_new_light_node(light));
        show(DAG_new_light_handle("spotview", light, origin));
        show(DAG_new_light_handle("spotup", light, origin));
        return node;
    }
};

/// Told are the change, its undo and its redo, and none of what changes nothing.
TEST_F(LeafNodes, FieldsOfACameraChangeUndoably) {
    AR_camera_info* camera = newCamera();
    std::vector<float> told;
    qxRTB::SignalClient client;
    MSG_signal_camera_modified().connect(
        &client, [&](int, const AR_camera_info* changed) { told.push_back(changed->perspectiveGain); });
    // Written straight into the field, so no signal goes out: the first value told is that of the
    // edit below, and 4 is what its undo returns to.
    camera->perspectiveGain = 4;
    edit([&] { EXPECT_TRUE(change(camera, &AR_camera_info::perspectiveGain, -3)); });
    undo();
    redo();
    EXPECT_EQ(told, (std::vector<float>{0, 4, 0})) << "there is no gain below 0";
    edit([&] {
        // Like the -3 above, -1 is held at 0, but the gain is 0 already after the redo. Nothing
        // changes, so change() says false and the count told stays at 3.
        EXPECT_FALSE(change(camera, &AR_camera_info::perspectiveGain, -1));
        EXPECT_FALSE(change(camera, &AR_camera_info::twist, std::numeric_limits<float>::quiet_NaN()));
        EXPECT_FALSE(change(camera, &AR_camera_info::eye, {0, 0, 0}));
    });
    EXPECT_EQ(told.size(), 3);
    edit([&] {
        change(camera, &AR_camera_info::fStop, 5.6F);
        change(camera, &AR_camera_info::eye, {1, 2, 3});
    });
    EXPECT_EQ(camera->fStop[1], 5.6F);
    EXPECT_EQ(camera->eye[2], 3);

    DAG_delete_camera(camera);  // for good: no step may lead to it
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo());
}

TEST_F(LeafNodes, HandlesStandAtTheirPointInAConstructionPlaneToo) {
    const double point[3] = {1, 2, 3};
    // The point (1, 2, 3) is meant in the world. Taken as a point of this plane it would be turned
    // by 90 degrees about z to (-2, 1, 3) and moved by 5 to (3, 1, 3), which the comparison below
    // would catch.
    MO_cplane_place({5, 0, 0}, {0, 0, 90});
    MO_cplane_set_active(true);
    auto* light = qx::newRecord<AR_LightInfo>();
    show(DAG_new_light_node(light));
    Dag_node* handle = DAG_new_light_handle("spotview", light, point);
    DAG_insert_beside(VO_getWorld(), handle);
    EXPECT_TRUE(
        equivalent(qxLinear::Point() * MO_global_affine(handle, true), qxLinear::Point(point), 1e-12));
    MO_cplane_set_active(false);
    MO_cplane_reset();
}

TEST_F(LeafNodes, CamerasAreMadeAsTheOptionsSay) {
    float before = 10;
    // The old value is kept and put back in the last line, so that later cameras aren't changed by
    // this test. EXPECT_EQ goes on after a failure, so that line is still reached.
    tuiGetFloat(nullptr, "mo_persp_gain", &before);
    tuiSetFloat(nullptr, "mo_persp_gain", 4.5F);
    AR_camera_info* camera = newCamera();
    EXPECT_EQ(camera->perspectiveGain, 4.5F);
    tuiSetFloat(nullptr, "mo_persp_gain", before);
}

TEST_F(LeafNodes, ACameraGoesAndReturnsAsAWhole) {
    AR_camera_info* camera = newCamera();
    Dag_node *eye = camera->eyeNode, *view = camera->viewNode, *up = camera->upNode;
    EXPECT_EQ(DAG_get_camera(view), camera);
    // A camera doesn't live on with two nodes: deleting the view ends it for the eye and the up
    // node too, which stay in the tree as empty groups. Undo has to give them the same record
    // again, so the record can't be freed yet.
    edit([&] { DAG_delete_node(view); });
    EXPECT_EQ(DAG_get_type(eye), DAG_GROUP_EMPTY);
    EXPECT_EQ(children(), "eye up");
    undo();
    EXPECT_EQ(DAG_get_camera(up), camera);
    EXPECT_EQ(DAG_get_type(view), DAG_CAMERA_VIEW);
    redo();  // and is freed with the history
}

TEST_F(LeafNodes, AnUndoneCameraIsFreedOnce) {
    edit([&] { newCamera(); });
    undo();
}

TEST_F(LeafNodes, ACameraTakesAnothersNodes) {
    AR_camera_info *a = newCamera(), *b = newCamera();
    Dag_node *eye = a->eyeNode, *former = b->eyeNode;
    // The first camera gives up its nodes and the second takes them: a's eye keeps its type but
    // leads to b, while b's former eye becomes an empty group.
    DAG_replace_camera(a, b);
    EXPECT_EQ(DAG_get_camera(eye), b);
    EXPECT_EQ(DAG_get_type(eye), DAG_CAMERA_EYE);
    EXPECT_EQ(b->eyeNode, eye);
    EXPECT_EQ(DAG_get_type(former), DAG_GROUP_EMPTY);
    DAG_delete_camera(b);
    EXPECT_EQ(DAG_get_type(eye), DAG_GROUP_EMPTY);
}

TEST_F(LeafNodes, ALightGoesWithItsHandles) {
    Dag_node* node = newLight();
    const DAG_LightNodes nodes = DAG_get_light_handles(node);
    ASSERT_TRUE(nodes);
    EXPECT_EQ(DAG_get_light(nodes.up), DAG_get_light(node));
    EXPECT_EQ(DAG_transform_get(nodes.view).translation[2], 3);
    // Deleting one handle is enough to take the light from its node and from the other handle. The
    // undo brings back the light with both.
    edit([&] { DAG_delete_node(nodes.view); });
    EXPECT_EQ(DAG_get_type(node), DAG_GROUP_EMPTY);
    undo();
    EXPECT_TRUE(DAG_light_has_handles(node));

    DAG_delete_handle(nodes.view);  // for good
    EXPECT_EQ(DAG_get_light(node), nullptr);
    EXPECT_EQ(DAG_get_type(nodes.up), DAG_GROUP_EMPTY);
}

TEST_F(LeafNodes, AnUndoneLightIsFreedOnce) {
    edit([&] { newLight(); });
    // The world's first child belongs to the light, so this deletes the light as a whole. The
    // first undo brings it back and the second takes back its making; of the two steps that dealt
    // with the record, only one may free it.
    edit([&] { DAG_delete_node(DAG_get_first_child(VO_getWorld())); });
    undo();
    undo();
}

TEST_F(LeafNodes, HandleKindsGoByNameAndNumber) {
    EXPECT_STREQ(DAG_find_handle_kind(11)->name, "areaup");
    // Names and numbers don't map one to one: "volumeup" has the number 11, but 11 reads back as
    // "areaup".
    EXPECT_EQ(DAG_find_handle_kind("volumeup")->id, 11U);
    EXPECT_EQ(DAG_find_handle_kind("spot"), nullptr);
    DAG_Handle handle;
    DAG_set_handle_kind(&handle, "spotup");
    // A name that isn't known leaves the handle with the kind it had.
    DAG_set_handle_kind(&handle, "unknown");
    EXPECT_STREQ(handle.kind->name, "spotup");
}

TEST_F(LeafNodes, CopiedLightsAndHandlesFindEachOther) {
    // Light and handles may be copied in either order. The copied handles have to end up with the
    // new light both times, and the original has to keep its own.
    for (const bool handlesFirst : {true, false}) {
        Dag_node* original = newLight();
        const DAG_LightNodes nodes = DAG_get_light_handles(original);
        const DAG_CopiedTogether together(std::array{original, nodes.view, nodes.up});
        auto* copy = qx::newRecord<AR_LightInfo>();
        Dag_node* node = show(DAG_new_light_node(copy));
        const auto copyHandles = [&] {
            show(DAG_copy_handle_node(nodes.view));
            show(DAG_copy_handle_node(nodes.up));
        };
        if (handlesFirst) copyHandles();
        DAG_copy_light_handles(copy, DAG_get_light(original));
        if (!handlesFirst) copyHandles();
        EXPECT_TRUE(DAG_light_has_handles(node));
        EXPECT_TRUE(DAG_light_has_handles(original));
    }
    Dag_node* original = newLight();
    // This time the handles aren't among what is copied, so DAG_copy_light_handles() has to
    // provide the new light with handles by itself.
    const DAG_CopiedTogether together(std::array{original});
    auto* alone = qx::newRecord<AR_LightInfo>();
    Dag_node* node = show(DAG_new_light_node(alone));
    DAG_copy_light_handles(alone, DAG_get_light(original));
    EXPECT_TRUE(DAG_light_has_handles(node));
}

// ---- Polygons

class Polygons : public LeafNodes {
 protected:
    void SetUp() override {
        LeafNodes::SetUp();
        live = 0;
    }
    // The scene has to be torn down first: polysets and meshes still held by nodes or undo steps
    // are freed there, and only then must the count be 0.
    void TearDown() override {
        LeafNodes::TearDown();
        EXPECT_EQ(live, 0);
    }
    static PS_Polyset* newPolyset(AR_ObjectInfo* info = nullptr, uint32_t modes = 0) {
        ++live;
        auto* polyset = new PS_Polyset;
        polyset->renderInfo = info;
        polyset->drawModes = modes;
        return polyset;
    }
    static MO_Mesh* newMesh() {
        const float corners[9] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
        const int32_t triangle[] = {0, 1, 2};
        return ++live, MO_meshCreateFromArrays(3, corners, 1, triangle);
    }

    // Counts what is made and freed, by the functions that do it anyway.
    static inline int live;
    // The answers are members, so they still stand during TearDown(), when the scene asks for
    // things to be freed. They capture nothing and reach the count because it is static.
    const Answered<void(PS_Polyset*, Dag_node*)> freeing{
        polygonAsks.freePolyset, [](PS_Polyset* polyset, Dag_node*) { --live, MO_polysetFree(polyset); }};
    const Answered<PS_Polyset*(const PS_Polyset*)> copying{
        polygonAsks.copyPolyset, [](const PS_Polyset* polyset) { return ++live, MO_polysetCopy(polyset); }};
    const Answered<MO_Mesh*()> making{polygonAsks.makeMesh, [] { return ++live, new MO_Mesh; }};
    const Answered<void(MO_Mesh*)> freeingMeshes{polygonAsks.freeMesh,
                                                 [](MO_Mesh* mesh) { --live, MO_meshFree(mesh); }};
    const Answered<MO_Mesh*(const MO_Mesh*)> copyingMeshes{
        polygonAsks.copyMesh, [](const MO_Mesh* mesh) { return ++live, MO_meshCopy(mesh); }};
};

TEST_F(Polygons, ANewPolysetGoesOnLookingLikeTheOld) {
    AR_ObjectInfo* info = IR_newRenderInfo(nullptr);
    PS_Polyset* old = newPolyset(info, 4 | 32);
    Dag_node* node = show(DAG_new_polyset(old));
    PS_Polyset* polyset = newPolyset(nullptr, 1 | 16);
    edit([&] { DAG_replace_polyset(node, polyset); });
    EXPECT_EQ(DAG_get_polyset(node), polyset);
    EXPECT_EQ(polyset->renderInfo, info);
    // Of the old modes 4 | 32 only the 4 comes over, and it takes the place of the new polyset's
    // own 1 | 16.
    EXPECT_EQ(polyset->drawModes, 4u);
    undo();
    EXPECT_EQ(DAG_get_polyset(node), old);
    EXPECT_EQ(old->renderInfo, info);
    redo();
    EXPECT_EQ(DAG_get_polyset(node)->renderInfo, info);
}

TEST_F(Polygons, SurfacesAndPolygonsTakeEachOthersPlace) {
    Dag_node* node = show(DAG_new_surface_node(newSurface()));
    DAG_create_curve_on_surface(node, newSpline());
    zq_surface* surface = DAG_get_zq_surface(node);
    edit([&] { DAG_replace_mesh(node, newMesh()); });
    EXPECT_EQ(DAG_get_type(node), DAG_POLYSET);
    EXPECT_EQ(DAG_get_spline_surface(node), nullptr);
    edit([&] { DAG_replace_zq_surface(node, newSurface()); });
    EXPECT_EQ(DAG_get_type(node), DAG_SURFACE);
    undo();
    EXPECT_NE(DAG_get_mesh(node), nullptr);
    undo();
    EXPECT_EQ(DAG_get_zq_surface(node), surface);
    EXPECT_EQ(DAG_get_type(node), DAG_SURFACE_WITH_CURVES);
    // The test ends with the mesh on the node and the surfaces off it, so that the teardown has to
    // free both sorts.
    redo();
}

TEST_F(Polygons, CurvesRefuseThem) {
    Dag_node* curve = show(DAG_new_spline_node(newSpline()));
    MO_Mesh* mesh = newMesh();
    // A refused mesh isn't taken over: it is still the caller's, who has to free it through the
    // counting function so that the count comes out.
    EXPECT_EQ(DAG_replace_mesh(curve, mesh), curve);
    EXPECT_EQ(DAG_get_type(curve), DAG_CURVE);
    polygonAsks.freeMesh(mesh);
}

TEST_F(Polygons, AreTakenAway) {
    Dag_node* node = show(DAG_new_mesh(newMesh()));
    // The mesh taken away is now the caller's to free. The node goes on with an empty mesh, which
    // is freed with the scene.
    MO_Mesh* mesh = DAG_steal_mesh(node);
    ASSERT_NE(DAG_get_mesh(node), nullptr);
    EXPECT_TRUE(DAG_get_mesh(node)->mesh.triangles.empty());
    polygonAsks.freeMesh(mesh);

    Dag_node* polyset = show(DAG_new_polyset(newPolyset()));
    edit([&] { DAG_remove_polyset(polyset); });
    EXPECT_EQ(DAG_get_type(polyset), DAG_GROUP_EMPTY);
    undo();
    EXPECT_NE(DAG_get_polyset(polyset), nullptr);
    DAG_delete_polyset(polyset);
    EXPECT_EQ(DAG_get_polyset(polyset), nullptr);
}

}  // namespace
