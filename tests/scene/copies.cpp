/*
 * Exercises copying and instancing of scene branches, mostly by building a small branch, copying
 * it and comparing the result. `copy` puts the copying and the insertion into one edit, so that a
 * single undo takes a whole copy out again. Results are judged by expectCopy, by the names of the
 * children, or by a dump of the scene that has to come back unchanged after undo and redo. The
 * later tests turn to instances, which share what lies below them, and the last functions register
 * copying, instancing and colouring as random edits for a scene that is changed at random.
 */
#include "scene/copies/copies.h"

#include "animation/clusters/clusters.h"
#include "base/os/memory.h"
#include "base/report.h"
#include "base/signals.h"
#include "compare.h"
#include "geometry/trims/trim_records.h"
#include "scene.h"
#include "scene/copies/clone_map.h"
#include "scene/copies/instances.h"
#include "scene/described/described_curves.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/leaf_nodes.h"
#include "scene/look/colour.h"
#include "scene/places/construction_plane.h"
#include "scene/places/local_axes.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/lights.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Copies : public Scene {
 protected:
    // Without a group the node goes directly below the world. It is handed back so that a node can
    // be made, inserted and kept in one expression.
    static Dag_node* show(Dag_node* node, Dag_node* group = nullptr) {
        DAG_insert_below(group ? group : VO_getWorld(), node);
        return node;
    }
    // The copy lands below the world wherever the original is, so undoing it leaves the original's
    // own group as it was, but for nodes that the copying itself added there.
    static Dag_node* copy(Dag_node* node) {
        Dag_node* made = nullptr;
        edit([&] { show(made = DAG_copy_node(node)); });
        return made;
    }
    /// Below the groups: the eye, the view and the up node.
    static std::vector<Dag_node*> makeCamera(const std::vector<Dag_node*>& groups) {
        // All three nodes get the same camera record, which is what ties them together when they
        // lie in different groups. `groups` needs three entries, and the result keeps the order
        // eye, view, up, so `nodes[2]` is the up node.
        AR_camera_info* camera = DAG_new_camera_record();
        return {show(DAG_new_camera_eye(camera), groups[0]), show(DAG_new_camera_view(camera), groups[1]),
                show(DAG_new_camera_up(camera), groups[2])};
    }
    // The light and both handles share one record. The handles go into a group of their own, so
    // that a test can copy the light without them or them without the light.
    static Dag_node* makeLight(Dag_node* lightGroup, Dag_node* handleGroup) {
        auto* light = qx::newRecord<AR_LightInfo>();
        Dag_node* node = show(DAG_new_light_node(light), lightGroup);
        const double point[3] = {1, 2, 3};
        for (const char* kind : {"pointview", "pointup"})
            show(DAG_new_light_handle(kind, light, point), handleGroup);
        return node;
    }
};

TEST_F(Copies, TakeEverythingAlongAndShareNothing) {
    Dag_node* top = make("top");
    Dag_node* group = make("group", top);
    Dag_node* curve = show(DAG_new_spline_node(newSpline()), group);
    const double from[] = {0, 0, 0}, to[] = {1, 2, 3};
    LineAttributes* line = MO_line_attribute_from_points(from, to);
    MO_node_attach_attribute(curve, line, line->kind);
    DAG_set_scan_data(curve, true);
    DAG_set_disp_draw_cvs(curve, false);
    Dag_node* face = show(DAG_new_face_node(newSpline(1, 1)), top);
    DAG_add_zq_spline(face, newSpline(2, 1, 5));
    DAG_set_colour_transparency(face, 0.5F);
    show(DAG_new_shell_node(new zq_shell), top);
    Dag_node* surface = show(DAG_new_surface_node(newSurface()), top);
    DAG_create_curve_on_surface(surface, newSpline(1, 1, 0.5));
    for (int i = 0; i < 2; ++i) DAG_add_zq_face(surface, newFace());
    MO_trim_record_add_pick(DAG_get_trim_face(surface), 1, 0.25, 0.5);

    DagTransform transform;
    transform.translation[0] = 7;
    transform.rotatePivotPlusTranslation[1] = 3;
    DAG_transform_set(group, transform);
    MO_set_node_quaternion(surface, MO_Quaternion{0.6, 0, 0, 0.8});
    for (Dag_node* node : {group, face}) DAG_set_disp_invisible(node, true);
    DAG_set_templated(curve, true);
    curve->layer = 3;
    // The construction plane is switched on only while the group is marked, so nothing else in
    // this test is marked as made in it. It is reset at the end because it would otherwise outlive
    // the test.
    MO_cplane_place({}, {0, 0, 30});
    MO_cplane_set_active(true);
    MO_mark_created_in_cplane(group);
    MO_cplane_set_active(false);

    // Two copies are two edits. The two undos below therefore leave `top` as the world's only
    // child, and the two redos have to restore the very scene that was dumped.
    Dag_node* made = copy(top);
    expectCopy(top, made);
    expectCopy(made, copy(made));
    const std::string after = dumpScene();
    undo();
    undo();
    EXPECT_EQ(DAG_count_children(VO_getWorld()), 1U);
    redo();
    redo();
    EXPECT_EQ(dumpScene(), after);
    MO_cplane_reset();
}

// `a` and its instance `a#2` stand side by side before `b`, so their copies become `a#3` and
// `a#4`. The name `child#2` appears below both since the copied instances again share one child,
// which was copied once.
TEST_F(Copies, KeepInstancesOfEachOther) {
    Dag_node* group = make("group");
    Dag_node* a = make("a", group);
    make("child", a);
    make("b", group);
    Dag_node* a2 = DAG_instance_node(a, false);
    DAG_set_disp_invisible(a2, true);

    Dag_node* made = copy(group);
    expectCopy(group, made);
    EXPECT_EQ(children(made), "a#3(child#2) a#4(child#2) b#2");

    // A further instance is copied as a node of its own.
    expectCopy(a2, copy(a2));
}

// The eye and the view lie in `left`, the up node lies in `right`. Copying either group alone thus
// always takes only a part of the camera.
TEST_F(Copies, OfACameraGatherItsNodes) {
    Dag_node *left = make("left"), *right = make("right");
    const std::vector<Dag_node*> nodes = makeCamera({left, left, right});

    // Without the eye nothing is seen: the others become empty nodes.
    Dag_node* blind = DAG_get_first_child(copy(right));
    EXPECT_EQ(DAG_get_type(blind), DAG_GROUP_EMPTY);

    // What the eye needs and wasn't copied is made beside the original.
    Dag_node* copied = copy(left);
    // The eye was inserted first into `left`, so it is the first child of the copy. The view has
    // come along inside the copied group, while the new up node follows the original up node in
    // `right`.
    const AR_camera_info* camera = DAG_get_camera(DAG_get_first_child(copied));
    ASSERT_TRUE(camera && camera->eyeNode && camera->viewNode && camera->upNode);
    EXPECT_EQ(camera->viewNode->parent, copied);
    EXPECT_EQ(camera->upNode->prev, nodes[2]);
    undo();
    redo();
    // Redo has to bring back the same camera record, not an equal one: the addresses are compared.
    EXPECT_EQ(DAG_get_camera(DAG_get_next(nodes[2])), camera);
    undo();
}

TEST_F(Copies, OfALightFindItsHandles) {
    Dag_node *left = make("left"), *right = make("right");
    Dag_node* light = makeLight(left, right);
    const DAG_LightNodes handles = DAG_get_light_handles(light);
    // Having handles isn't enough. They must also lead back to the copied light, which they
    // wouldn't if the copy still used the handles of the original.
    const auto isSound = [](Dag_node* copied) {
        const DAG_LightNodes nodes = DAG_get_light_handles(copied);
        return nodes && nodes.light == copied;
    };

    EXPECT_TRUE(isSound(copy(light)));  // handles of its own beside the original's
    EXPECT_EQ(DAG_count_children(right), 4U);
    EXPECT_EQ(DAG_get_type(copy(handles.view)), DAG_GROUP_EMPTY);

    // The handles are copied before their light here. `together` names both groups in advance and
    // must live until the second copy is made, so that the copied light takes the handles below
    // `b` instead of getting further ones beside the originals.
    Dag_node *a, *b;
    edit([&] {
        const std::vector<Dag_node*> both = {right, left};
        const DAG_CopiedTogether together(both);
        b = show(DAG_copy_node(right));
        a = show(DAG_copy_node(left));
    });
    EXPECT_TRUE(isSound(DAG_get_first_child(a)));
    EXPECT_EQ(DAG_get_light_handles(DAG_get_first_child(a)).view->parent, b);
    undo();
    EXPECT_TRUE(isSound(light));
}

TEST_F(Copies, LeaveOutWhatCannotBeCopied) {
    Cl_Cluster record;
    Dag_node* group = make("group");
    make("before", group);
    Dag_node* cluster = show(DAG_new_leaf_node(&record, DAG_CLUSTER, "cluster"), group);
    Dag_node* strange = make("strange", group);
    strange->typeWord = 40;
    make("behind", group);

    // Of the four children three arrive: the two ordinary ones and a plain `node` between them.
    // Copied by itself, the node of unknown type gives null and a report that names the type.
    qx::ReportCapture reports;
    EXPECT_EQ(children(copy(group)), "before#2 node behind#2");
    EXPECT_EQ(DAG_copy_node(strange), nullptr);
    EXPECT_NE(reports.text().find("Unknown type 40 in copy_dag_branch."), std::string::npos);
    EXPECT_EQ(DAG_copy_node(nullptr), nullptr);
    // `record` lives on this function's stack. Both nodes become plain empty groups before it
    // goes, so that whatever clears the scene later doesn't come upon the record or the unknown
    // type.
    cluster->typeWord = strange->typeWord = DAG_GROUP_EMPTY;
    cluster->down = nullptr;
}

TEST_F(Copies, OfTheNodeAloneHoldNothing) {
    Dag_node* curve = show(DAG_new_spline_node(newSpline()));
    Dag_node* group = make("group");
    make("child", group);
    // The type of a leaf is kept although its spline isn't, whereas a group that had a child comes
    // out as an empty group.
    Dag_node* leaf = Dag_copy_node_only(curve);
    EXPECT_EQ(DAG_get_type(leaf), DAG_CURVE);
    EXPECT_EQ(DAG_get_zq_spline(leaf), nullptr);
    EXPECT_EQ(DAG_get_type(show(Dag_copy_node_only(group))), DAG_GROUP_EMPTY);
    // This copy was never inserted into the scene, so the test has to delete it itself.
    DAG_delete_node(leaf);
}

TEST_F(Copies, TellOtherRoomsAndTheCloneMap) {
    // Being static, the list can be used by the listener without a capture. It is cleared first
    // because it keeps its contents if the test runs again in the same process.
    static std::vector<std::string> told;
    told.clear();
    auto* connection =
        DAG_signal_node_copied().connect([](const Dag_node* from, Dag_node* to, const MO_DupOptions*) {
            told.push_back(from->name + ' ' + to->name);
        });
    Dag_node* group = make("group");
    Dag_node* child = make("child", group);

    std::string order;
    EXPECT_FALSE(qxDMD::endAttributeCloneMap());
    // The first acquire makes the map and the second only joins it, so two ends are needed. The
    // first end returns false and runs nothing, the second runs what was deferred, last in first
    // out, which turns a, b, c into "cba". The map must still answer `find` at that moment.
    EXPECT_TRUE(dag_copy_registry_acquire());
    EXPECT_FALSE(dag_copy_registry_acquire());
    Dag_node* made = show(DAG_copy_node(group));
    for (const char name : {'a', 'b', 'c'})
        qxDMD::getAttributeCloneMap()->defer([&, name] {
            if (qxDMD::getAttributeCloneMap()->find(child) == DAG_get_first_child(made)) order += name;
        });
    EXPECT_FALSE(qxDMD::endAttributeCloneMap());
    EXPECT_EQ(order, "");
    EXPECT_TRUE(qxDMD::endAttributeCloneMap());
    EXPECT_EQ(order, "cba");
    EXPECT_EQ(qxDMD::getAttributeCloneMap(), nullptr);
    EXPECT_EQ(told, std::vector<std::string>({"group group#2", "child child#2"}));
    // Without this the listener would go on hearing of copies made by later tests.
    connection->disconnect();
}

// A walk that called itself once per level would be 50000 calls deep in the first branch, and one
// that searched all siblings per child would be slow in the second. The count is 50001 because the
// top is visited too.
TEST_F(Copies, OfDeepAndOfWideBranchesAreAlike) {
    Dag_node* deep = make("deep");
    Dag_node* lowest = deep;
    for (int i = 0; i < 50000; ++i) lowest = make("below", lowest);
    Dag_node* wide = make("wide");
    for (int i = 0; i < 50000; ++i) make("child", wide);
    for (Dag_node* top : {deep, wide}) {
        int count = 0;
        DAG_for_each_below(copy(top), [&](Dag_node*) { ++count; });
        EXPECT_EQ(count, 50001);
        undo();
        redo();
        undo();
    }
    DAG_delete_node(deep);
}

// ---- Instances

TEST_F(Copies, InstancesOfALeafShareItsContents) {
    Dag_node* curve = show(DAG_new_spline_node(newSpline()));
    zq_spline* spline = DAG_get_zq_spline(curve);
    MO_set_node_quaternion(curve, MO_Quaternion{0.6, 0, 0, 0.8});
    mo_lcl_axes_get_or_create(curve)->rotation[0] = 30;
    const std::string before = dumpScene();

    Dag_node* instance = nullptr;
    edit([&] { instance = DAG_instance_node(curve, false); });
    // The curve has become a group above a new shared leaf, which holds the very same spline.
    // Place, quaternion and local axes stay with each instance.
    Dag_node* shared = DAG_get_first_child(curve);
    EXPECT_EQ(DAG_get_zq_spline(shared), spline);
    EXPECT_EQ(DAG_get_first_child(instance), shared);
    EXPECT_EQ(DAG_get_next_instance(curve), instance);
    EXPECT_EQ(MO_local_affine(curve), MO_local_affine(instance));
    for (const Dag_node* each : {curve, instance}) {
        ASSERT_TRUE(mo_lcl_axes_get(each)) << "each turns about them as before";
        EXPECT_EQ(mo_lcl_axes_get(each)->rotation[0], 30);
    }
    // As long as the other instance exists there is nothing to dissolve, and the refusal must
    // leave the scene as it is.
    EXPECT_FALSE(DAG_remove_instance_group(curve));
    const std::string after = dumpScene();

    edit([&] { DAG_delete_node(instance); });
    edit([&] { EXPECT_TRUE(DAG_remove_instance_group(curve)); });
    EXPECT_EQ(dumpScene(), before);
    // Three edits were made: instancing, deleting, dissolving. Two undos lead back to `after`, the
    // third to `before`.
    undo();
    undo();
    EXPECT_EQ(dumpScene(), after);
    undo();
    EXPECT_EQ(dumpScene(), before);
}

TEST_F(Copies, InstancesEndBeforeTheHundredthLevel) {
    Dag_node* node = make("top");
    // An instance puts its leaf one level deeper. The first curve is at level 98 and its leaf goes
    // to 99, which is allowed. The second is at 99 and would need level 100.
    for (int i = 0; i < 97; ++i) node = make("below", node);  // 98 levels below the world
    Dag_node* curve = show(DAG_new_spline_node(newSpline()), node->parent);
    EXPECT_NE(DAG_instance_node(curve, false), nullptr);
    EXPECT_EQ(DAG_instance_node(show(DAG_new_spline_node(newSpline()), node), false), nullptr);
}

// ---- Random edits

void copySomething(RandomScene& scene) {
    Dag_node* node = scene.node();
    int count = 0;
    bool spansNodes = false;  // and may change where only some of them are copied
    DAG_for_each_below(node, [&](const Dag_node* below) {
        ++count;
        spansNodes |= DAG_get_camera(below) || DAG_get_light(below);
    });
    // Copies are inserted into the same scene and may be copied again, so without a limit the
    // scene could keep doubling.
    if (!node || count > 20) return;
    Dag_node* copy = DAG_copy_node(node);
    if (!spansNodes) expectCopy(node, copy);
    DAG_insert_below(scene.group(), copy);
}

void instanceSomething(RandomScene& scene) {
    Dag_node* node = scene.node();
    // The casts give both branches one type and drop the results, as a refused edit is fine here.
    scene.below(3) ? void(DAG_instance_node(node, scene.below(2))) : void(DAG_remove_instance_group(node));
}

void colourSomething(RandomScene& scene) {
    Dag_node* node = scene.node();
    scene.below(3) ? DAG_set_colour_specularity(node, static_cast<float>(scene.number()))
                   : DAG_free_colour(node);
}

// Registration happens while the program starts, before any test runs. The chain stops at the
// first function that returns false, leaving those after it unregistered.
const bool added =
    addRandomEdit(copySomething) && addRandomEdit(instanceSomething) && addRandomEdit(colourSomething);

}  // namespace
