#include "universe/box_manager.h"

#include "events/events.h"
#include "scene.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/places/instance.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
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
    EXPECT_EQ(boxes.nodeBox(surface), box(0, 0, 0, 3, 1, 0));
    BoundingBox seen;
    DagNodeInstance(surface).boundingBox(seen, true);
    EXPECT_EQ(seen, box(10, 0, 0, 13, 1, 0));

    edit([&] { DAG_replace_zq_surface(surface, newSurface(1, 5)); });
    EXPECT_EQ(boxes.geometryNodesBox(), box(10, 0, 5, 13, 1, 5));
    undo(), undo();
    MSG_send_dag_modified(group);
    EXPECT_EQ(boxes.geometryNodesBox(), box(0, 0, 0, 3, 1, 0));

    edit([&] { DAG_instance_node(group, false); });
    move(group, -2);
    EXPECT_EQ(boxes.geometryNodesBox(), box(-2, 0, 0, 3, 1, 0)) << "both instances count";
}

}  // namespace
