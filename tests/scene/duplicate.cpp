/*
 * Checks what copying nodes yields, as plain copies and as instances: stepped transforms, shared
 * cameras and lights, blind data and identifiers. Most tests set the fixture's options, copy
 * inside an edit so that one undo takes the whole result back, and inspect the returned nodes.
 * Those come copy by copy, and within a copy in the order of the originals. Several tests compare
 * text dumps of the scene to show that undo restores it or that a refused call leaves no trace.
 * The last block registers the same copying as a random edit.
 */
#include "scene/copies/duplicate.h"

#include "base/os/memory.h"
#include "compare.h"
#include "nurbs/records.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/program_data.h"
#include "scene/leaf_nodes.h"
#include "scene/places/construction_plane.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "shapes.h"
#include "system/user_messages.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

class Duplicate : public Scene {
 protected:
    // The curve goes straight below the world with no edit open, so a later undo takes back the
    // copying and leaves the original in place.
    static Dag_node* makeCurve(double x = 0) {
        Dag_node* node = DAG_new_spline_node(newSpline());
        DAG_insert_below(VO_getWorld(), node);
        DagTransform transform;
        transform.translation[0] = x;
        DAG_transform_set(node, transform);
        return node;
    }
    // Runs in one edit with the fixture's options, so a single undo() removes all copies of the
    // call. Tests that expect a refusal call MO_duplicate_nodes directly instead.
    std::vector<Dag_node*> duplicate(std::vector<Dag_node*> nodes, bool instance = false) {
        std::vector<Dag_node*> copies;
        edit([&] { copies = MO_duplicate_nodes(nodes, instance, &options); });
        return copies;
    }
    static std::vector<double> along(int axis, const std::vector<Dag_node*>& nodes) {
        std::vector<double> places;
        for (const Dag_node* node : nodes) places.push_back(DAG_transform_ptr(node)->translation[axis]);
        return places;
    }

    // Starts from the defaults in each test, since the framework builds a new fixture per test;
    // within a test, changes last from one duplicate() to the next.
    MO_DupOptions options;
};

TEST_F(Duplicate, StepsFromOneCopyToTheNext) {
    Dag_node *a = makeCurve(10), *b = makeCurve(20);
    const std::string before = dumpScene();
    // Three copies of two nodes give six results: a and b of the first copy, then of the second,
    // then of the third. Translation and rotation add up, so a at 10 goes to 11, 12, 13 and the
    // third copy is turned by 3 * 15 = 45.
    options.numCopies = 3;
    options.translation[0] = 1;
    options.rotation[2] = 15;
    // The size of the scale multiplies from copy to copy while its sign stays: -2, -4, -8, not -2,
    // 4, -8. A factor of 0 would flatten the copy, and the first copy gets 1e-6 instead.
    options.scale[0] = -2;
    options.scale[1] = 0;
    for (const bool instance : {false, true}) {
        const std::vector<Dag_node*> copies = duplicate({a, b}, instance);
        ASSERT_EQ(copies.size(), 6U);
        EXPECT_EQ(along(0, copies), std::vector<double>({11, 21, 12, 22, 13, 23}));
        EXPECT_EQ(DAG_transform_ptr(copies[4])->rotation[2], 45);
        EXPECT_EQ(DAG_transform_ptr(copies[2])->scale[0], -4);
        EXPECT_EQ(DAG_transform_ptr(copies[4])->scale[0], -8);
        EXPECT_EQ(DAG_transform_ptr(copies[0])->scale[1], 1e-6);
        // An instance shares its first child with the original, a plain copy has its own; the null
        // test keeps two missing children from passing as shared.
        EXPECT_EQ(DAG_get_first_child(copies[5]) && DAG_get_first_child(copies[5]) == DAG_get_first_child(b),
                  instance);
        const std::string after = dumpScene();
        undo();
        EXPECT_EQ(dumpScene(), before);
        redo();
        EXPECT_EQ(dumpScene(), after);
        // Leaves the scene as it was before, so that the second pass, with instances, starts from
        // the same state and can use the same expected values.
        undo();
    }
}

TEST_F(Duplicate, LieInAGroupOfTheirOwn) {
    Dag_node* node = makeCurve(10);
    const std::string before = dumpScene();
    options.numCopies = 2;
    options.translation[0] = 5;
    Dag_node* group = nullptr;
    edit([&] { group = MO_duplicate_into_group(node, &options); });
    ASSERT_TRUE(group);
    EXPECT_EQ(group->name, "spline_Duplicate");  // names have no blanks
    // The group comes right behind the original as its sibling, not at the end of the list.
    EXPECT_EQ(DAG_get_next(node), group);
    Dag_node* first = DAG_get_first_child(group);
    EXPECT_EQ(along(0, {first, DAG_get_next(first)}), std::vector<double>({15, 20}));
    undo();
    EXPECT_EQ(dumpScene(), before);
    // With no copies to make there is no group either: the result is null, not an empty group.
    options.numCopies = 0;
    EXPECT_FALSE(MO_duplicate_into_group(node, &options));
}

std::string said;
// Keeps the bare format and ignores the arguments, which is why the text expected below still
// contains "%s".
void hear(const char* format, ...) {
    said = format;
}

TEST_F(Duplicate, NeedsOptionsAndSomethingThatCanBeInstanced) {
    Dag_node* curve = makeCurve();
    Dag_node* group = make("group");
    // A camera node somewhere below is enough to keep the group from being instanced.
    DAG_insert_below(group, DAG_new_camera_eye(DAG_new_camera_record()));
    int record = 0;
    Dag_node* texture = DAG_new_leaf_node(&record, DAG_TEXTURE);
    DAG_insert_below(VO_getWorld(), texture);

    const std::string before = dumpScene();
    EXPECT_TRUE(MO_duplicate_nodes({&curve, 1}, false, nullptr).empty());
    // One node that can't be instanced refuses the whole call: the curve beside it isn't instanced
    // either, and the scene stays unchanged.
    EXPECT_TRUE(MO_duplicate_nodes(std::vector{curve, group}, true, &options).empty());
    EXPECT_EQ(dumpScene(), before);

    api_set_message_function(hear);
    // Here the unsuitable node is skipped with a message and the rest goes on, so two nodes give
    // one copy.
    EXPECT_EQ(duplicate({texture, curve}).size(), 1U);
    EXPECT_EQ(said, "Texture transform objects\ncannot be %s.");
    api_set_message_function(nullptr);
    // The texture's contents are a local variable of this test. The node becomes an empty group
    // and lets go of it, so that clearing the scene later doesn't treat the variable as a texture.
    texture->typeWord = DAG_GROUP_EMPTY;
    texture->down = nullptr;

    int status = 0;
    EXPECT_EQ(MO_duplicate_dag(nullptr, false, 1, nullptr, &status), nullptr);
    EXPECT_EQ(status, 1);
}

TEST_F(Duplicate, CopiesACameraOnceForAllItsNodes) {
    AR_camera_info* camera = DAG_new_camera_record();
    std::vector<Dag_node*> nodes;
    // The three nodes are made on one camera record, and each copy of the three must again share
    // one record.
    for (const auto newNode : {DAG_new_camera_eye, DAG_new_camera_view, DAG_new_camera_up})
        DAG_insert_below(VO_getWorld(), nodes.emplace_back(newNode(camera, nullptr)));
    options.numCopies = 2;
    const std::vector<Dag_node*> copies = duplicate(nodes);
    ASSERT_EQ(copies.size(), 6U);
    // Three originals and two copies of three nodes each make nine. Results 0 to 2 are the first
    // copy and 3 to 5 the second, so cameras agree within these ranges and differ between them.
    EXPECT_EQ(DAG_count_children(VO_getWorld()), 9U);
    EXPECT_EQ(DAG_get_camera(copies[0]), DAG_get_camera(copies[2]));
    EXPECT_EQ(DAG_get_camera(copies[3]), DAG_get_camera(copies[5]));
    EXPECT_NE(DAG_get_camera(copies[0]), DAG_get_camera(copies[3]));
}

// What was made in a plane that is turned by a right angle about z has its x axis along the scene's y axis.
TEST_F(Duplicate, ScalesAndTurnsInTheFrameOfThePlaneANodeWasMadeIn) {
    Dag_node *inPlane = makeCurve(5), *elsewhere = makeCurve(5);
    MO_cplane_place({}, {0, 0, 90});
    MO_cplane_set_active(true);
    // The mark has to be set while the plane is active. The plane is then switched off and reset,
    // so the copying below can learn of the turned frame from the node alone.
    MO_mark_created_in_cplane(inPlane);
    MO_cplane_set_active(false);
    MO_cplane_reset();

    options.scale[0] = 3;
    for (const bool instance : {false, true}) {
        const std::vector<Dag_node*> copies = duplicate({inPlane, elsewhere}, instance);
        const Point corner(1, 1, 0);
        // Scaling by 3 along the plane's x axis stretches the scene's y: (1, 1, 0) becomes (1, 3,
        // 0), and the translation of 5 makes it (6, 3, 0). The other node stretches along the
        // scene's x: (3, 1, 0) plus 5 is (8, 1, 0).
        EXPECT_TRUE(qxLinear::equivalent(corner * MO_local_affine(copies[0]), Point(6, 3, 0), 1e-9));
        EXPECT_TRUE(qxLinear::equivalent(corner * MO_local_affine(copies[1]), Point(8, 1, 0), 1e-9));
        EXPECT_EQ(MO_get_node_scale(copies[0]), Vector(3, 1, 1));
        EXPECT_EQ(MO_get_node_scale(inPlane), Vector(1, 1, 1));
    }
}

TEST_F(Duplicate, PutsCurvesOnTheirOwnSurface) {
    Dag_node* node = DAG_new_surface_node(newSurface());
    DAG_insert_below(VO_getWorld(), node);
    const MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, newSpline(1, 1, 0.5));
    edit([&] { MO_cos_copy_in_place(curve); });
    // Curves are counted from 1, so number 2 is the new one behind the original. It has a spline
    // of its own with the same control points, hence no shift.
    const zq_spline* copy = DAG_get_cos_spline_n(node, 2);
    ASSERT_TRUE(copy && copy != curve->spline);
    EXPECT_EQ(copy->cvs, curve->spline->cvs);
    undo();
    EXPECT_EQ(DAG_get_curve_on_surface_n(node, 2), nullptr);
    EXPECT_EQ(MO_cos_copy_in_place(nullptr), nullptr);
}

// ---- What programs hang on nodes

TEST_F(Duplicate, OfALightAndOnceMoreOfItsHandleHasOneLight) {
    auto* light = qx::newRecord<AR_LightInfo>();
    const double point[3] = {};
    Dag_node* group = make("group");
    DAG_insert_below(group, DAG_new_light_node(light));
    Dag_node* view = DAG_new_light_handle("spotview", light, point);
    DAG_insert_below(group, view);
    DAG_insert_below(group, DAG_new_light_handle("spotup", light, point));
    const std::string before = dumpScene();
    for (int i = 0; i < 2; ++i) {  // nothing of the first time is left over
        // The handle is copied once as part of the group and asked for again by itself. Its second
        // copy comes out as an empty group instead of another handle.
        const std::vector<Dag_node*> copies = duplicate({group, view});
        ASSERT_EQ(copies.size(), 2U);
        EXPECT_TRUE(DAG_light_has_handles(DAG_get_first_child(copies[0])));
        EXPECT_EQ(DAG_get_type(copies[1]), DAG_GROUP_EMPTY);
        undo();
        EXPECT_EQ(dumpScene(), before);
    }
}

TEST_F(Duplicate, TakesBlindDataAlongWhenAsked) {
    char bytes[] = "bytes";
    Dag_node* node = DAG_new_surface_node(newSurface());
    DAG_insert_below(VO_getWorld(), node);
    DAG_add_zq_face(node, newFace());
    // The same two blocks go on the node and on its trim region, since both must be carried over.
    // The size includes the closing zero, so the copy can be compared as a string.
    for (const int32_t index : {7, 8}) {
        MO_set_item_int_hanger(1, node, HL_BLIND_DATA, index, sizeof bytes, bytes);
        MO_set_item_int_hanger(4, DAG_get_first_trim_region(node), HL_BLIND_DATA, index, sizeof bytes, bytes);
    }
    EXPECT_EQ(DAG_find_hanger(duplicate({node})[0], HL_BLIND_DATA), nullptr);

    options.copyBlindData = true;
    // The filter decides by index which blocks are copied: 8 passes and 7 doesn't. It is global,
    // so it is reset right after the call to keep it from reaching other tests.
    MO_blind_data_filter = [](int32_t index) { return index == 8; };
    Dag_node* copy = duplicate({node})[0];
    MO_blind_data_filter = nullptr;
    const auto blockOf = [](int kind, void* item, int32_t index) {
        return MO_get_item_int_hanger(kind, item, HL_BLIND_DATA, index);
    };
    for (const Data_block& block : {blockOf(1, copy, 8), blockOf(4, DAG_get_first_trim_region(copy), 8)}) {
        ASSERT_EQ(block.size, int(sizeof bytes));
        EXPECT_STREQ(static_cast<char*>(block.data), "bytes");
        EXPECT_NE(block.data, bytes);
    }
    EXPECT_EQ(blockOf(1, copy, 7).size, 0);
}

TEST_F(Duplicate, GivesCopiesNoIdentifierOfTheOriginal) {
    Dag_node* node = DAG_new_surface_node(newSurface());
    DAG_insert_below(VO_getWorld(), node);
    DAG_create_curve_on_surface(node, newSpline(1, 1));
    DAG_add_zq_face(node, newFace());

    edit([&] { MO_assign_pids({&node, 1}); });
    // Taken by value, because the identifier is removed from the node further down and must still
    // be comparable after the undo.
    const MO_PersistentId id = *MO_node_get_pid(node, 2);
    const MO_PersistentId* ofRegion = MO_trim_region_get_pid(DAG_get_first_trim_region(node), 1);
    ASSERT_TRUE(ofRegion && MO_cos_get_pid(DAG_get_curves_on_surface(node), 3));
    EXPECT_NE(id, *ofRegion);
    // A node that has an identifier keeps it: setting another fails and changes nothing.
    EXPECT_FALSE(MO_node_set_pid(node, 2));
    EXPECT_EQ(*MO_node_get_pid(node, 2), id);
    EXPECT_EQ(MO_node_get_pid(duplicate({node})[0], 2), nullptr);

    edit([&] { MO_remove_pids({&node, 1}); });
    EXPECT_EQ(MO_node_get_pid(node, 2), nullptr);
    undo();
    EXPECT_EQ(*MO_node_get_pid(node, 2), id);
}

// The variable exists so that the edit is registered while the program starts, before the tests
// run.
const bool added = addRandomEdit([](RandomScene& scene) {
    std::vector<Dag_node*> nodes;
    for (int i = scene.below(2); i >= 0; --i) {
        Dag_node* node = scene.node();
        int count = 0;
        DAG_for_each_below(node, [&](Dag_node*) { ++count; });
        // The count includes the node itself, so branches of ten or more nodes are left out and a
        // single edit adds few nodes. The list may end up empty, which the copying has to bear
        // too.
        if (node && count < 10) nodes.push_back(node);
    }
    MO_DupOptions options;
    options.numCopies = 1 + scene.below(2);
    options.translation[1] = static_cast<float>(scene.number());
    MO_duplicate_nodes(nodes, scene.below(2), &options);
});

}  // namespace
