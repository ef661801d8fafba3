/*
 * Checks that the boxes kept by BBmgr follow the scene through edits, undo, instancing and nodes
 * that move elsewhere. The first two tests compare them with boxes written out by hand. The last
 * one makes random changes and compares them with boxes that boxOfAll works out anew from a fresh
 * MO_KeptBoxes. Wherever a test sets a transform, it sends MSG_send_dag_modified afterwards.
 */
#include "scene/places/box_manager.h"

#include "events/events.h"
#include "scene.h"
#include "scene/contents.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/places/bounding_boxes.h"
#include "scene/places/instance.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/walkers.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;
using qxGeom::BoundingBox;

namespace {

class Boxes : public Scene {
 protected:
    static BoundingBox box(double x1, double y1, double z1, double x2, double y2, double z2) {
        const double low[] = {x1, y1, z1}, high[] = {x2, y2, z2};
        return {low, high};
    }
    static void move(Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x;
        edit([&] { DAG_transform_set(node, transform); });
        MSG_send_dag_modified(node);
    }
};

TEST_F(Boxes, FollowEveryChange) {
    qxDMD::BBmgr& boxes = *qxDMD::BBmgr::instance();
    EXPECT_EQ(boxes.sceneBox(), BoundingBox());
    Dag_node* group = DAG_new_node("group");
    DAG_insert_beside(VO_getWorld(), group);
    Dag_node* surface = DAG_new_surface_node(newSurface(), "surface");  // 3 by 1
    edit([&] { DAG_insert_below(group, surface); });
    EXPECT_EQ(boxes.geometryNodesBox(), box(0, 0, 0, 3, 1, 0));

    move(group, 10);
    EXPECT_EQ(boxes.geometryNodesBox(), box(10, 0, 0, 13, 1, 0));
    EXPECT_EQ(boxes.sceneBox(), box(0, 0, 0, 13, 1, 0)) << "the origin is always seen";
    // The box of a node is in its own space and ignores that the group moved by 10; the box of the
    // instance lies where the group has put it.
    EXPECT_EQ(boxes.nodeBox(surface), box(0, 0, 0, 3, 1, 0));
    BoundingBox seen;
    DagNodeInstance(surface).boundingBox(seen, true);
    EXPECT_EQ(seen, box(10, 0, 0, 13, 1, 0));

    edit([&] { DAG_replace_zq_surface(surface, newSurface(1, 5)); });
    EXPECT_EQ(boxes.geometryNodesBox(), box(10, 0, 5, 13, 1, 5));
    // Takes back the new surface and then the move, so x begins at 0 again. The undone move is
    // announced by hand, as move() does for the change itself.
    undo(), undo();
    MSG_send_dag_modified(group);
    EXPECT_EQ(boxes.geometryNodesBox(), box(0, 0, 0, 3, 1, 0));

    edit([&] { DAG_instance_node(group, false); });
    move(group, -2);
    // The moved one spans x from -2 to 1, the other still 0 to 3.
    EXPECT_EQ(boxes.geometryNodesBox(), box(-2, 0, 0, 3, 1, 0)) << "both instances count";
}

TEST_F(Boxes, FollowWhatLeavesInstancesThatNobodyAskedFor) {
    for (const int others : {0, 200}) {  // many nodes in a group are looked at in another way
        SCOPED_TRACE(others);
        Dag_node* group = DAG_new_node("group");
        DAG_insert_beside(VO_getWorld(), group);
        Dag_node *stays = DAG_new_surface_node(newSurface(), "stays"),
                 *leaves = DAG_new_surface_node(newSurface(1, 5), "leaves");
        for (Dag_node* node : {stays, leaves}) DAG_insert_below(group, node);
        for (int i = 0; i < others; ++i) DAG_insert_below(group, DAG_new_node("other"));
        Dag_node* instance = DAG_instance_node(group, false);
        qxDMD::BBmgr& boxes = *qxDMD::BBmgr::instance();
        // The group is left out on purpose: its instance shares the children and is asked for,
        // while the group itself is not.
        for (Dag_node* node : {leaves, instance}) boxes.nodeBox(node);
        // The message goes out before the node leaves. Afterwards the box of the instance must
        // shrink from z 0 to 5 to the flat one of stays, at z 0.
        MSG_send_dag_modified(leaves);
        DAG_insert_beside(VO_getWorld(), leaves);
        EXPECT_EQ(boxes.nodeBox(instance), box(0, 0, 0, 3, 1, 0));
    }
}

/// Everything anew, as if nobody had asked before.
BoundingBox boxOfAll(bool geometry) {
    BoundingBox all;
    bool isFirst = true;
    MO_KeptBoxes boxes(MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_CAMERAS | MO_BOX_HIDDEN);
    for (DagWalker walk(VO_getWorld()->next, true); walk.notAtEnd(); walk.next()) {
        Dag_node* node = walk.current();
        // Groups are passed over, since the walk comes to what lies below them. The world matrix
        // is that of the instance under way, so a shared node counts at each of its places.
        if (DAG_is_group_type(node) || DAG_kind(node).isGeometry != geometry) continue;
        const MO_Box& own = boxes.find(node).box;
        BoundingBox box(own.min, own.max);
        box.transform(walk.currentInstance().worldMatrix());
        // The first box replaces the default one, which must not count. A scene without fitting
        // nodes returns that default.
        isFirst ? void(all = box) : all.extend(box);
        isFirst = false;
    }
    return all;
}

TEST_F(Boxes, AreThoseOfASceneThatIsNew) {
    qxDMD::BBmgr& boxes = *qxDMD::BBmgr::instance();
    RandomScene scene;
    Dag_node* top = DAG_new_node("top");
    DAG_insert_beside(VO_getWorld(), top);
    DAG_insert_beside(top, DAG_new_surface_node(newSurface(), "stays"));
    const auto any = [&](bool group) {
        std::vector<Dag_node*> nodes;
        DAG_for_each_below(top, [&](Dag_node* each) {
            if (!group || DAG_is_group_type(each)) nodes.push_back(each);
        });
        return nodes[scene.below(static_cast<int>(nodes.size()))];
    };
    const auto change = [&] {
        Dag_node *node = any(false), *group = any(true);
        const int what = scene.below(7);
        if (what == 0)
            return DAG_insert_below(group, DAG_new_surface_node(newSurface(1, scene.number()), "surface"));
        if (what == 1) return DAG_insert_below(group, DAG_new_node("group"));
        // top must stay: any() starts from it and counts it among the nodes, so there is something
        // to choose from however much is deleted.
        if (node == top) return;
        if (what == 2) return DAG_group_general(group, node, false, true);
        if (what == 3) {
            DagTransform transform = DAG_transform_get(node);
            transform.translation[scene.below(3)] = scene.number();
            DAG_transform_set(node, transform);
            return MSG_send_dag_modified(node);
        }
        if (what == 4 && DAG_kind(node).isGeometry)
            DAG_replace_zq_surface(node, newSurface(2, scene.number()));
        if (what == 5) DAG_instance_node(node, false);
        if (what == 6) DAG_delete_node(node);
    };
    const auto expectSame = [&] {
        ASSERT_EQ(boxes.geometryNodesBox(), boxOfAll(true));
        for (int i = 0; i < 3; ++i) {
            Dag_node* node = any(false);
            MO_KeptBoxes anew(MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_CAMERAS | MO_BOX_HIDDEN);
            const MO_KeptBoxes::Kept& now = anew.find(node);
            if (!now.hasBox) continue;  // it may have had one
            ASSERT_EQ(boxes.nodeBox(node), BoundingBox(now.box.min, now.box.max)) << node->name;
        }
    };
    edit([&] {
        for (int i = 0; i < 120; ++i) DAG_insert_below(top, DAG_new_node("first"));
    });
    for (int i = 0; i < 800; ++i) {
        SCOPED_TRACE(i);
        edit([&] {
            // One to four changes: 0 still gives one, 3 gives four. They share one edit, so a
            // single undo takes them all back.
            for (int changes = scene.below(4); changes >= 0; --changes) change();
        });
        // A failed ASSERT in the lambda leaves only the lambda; this wrapper ends the test at the
        // first wrong round.
        ASSERT_NO_FATAL_FAILURE(expectSame());
        if (scene.below(4) == 0) {
            undo();
            ASSERT_NO_FATAL_FAILURE(expectSame());
            redo();
            ASSERT_NO_FATAL_FAILURE(expectSame());
        }
    }
}

}  // namespace
