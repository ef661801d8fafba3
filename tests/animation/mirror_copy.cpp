// Mirror copies: whatever a branch looks like, and at any frame, the copy is its mirror image.
#include "animation/mirror_copy.h"

#include <random>

#include "../modelling/cages.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "animation/channels.h"
#include "animation/clusters/clusters.h"
#include "animation/constraints/constraints.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "animation/skeletons/joints.h"
#include "bodies/limit_surface.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

class MirrorCopies : public Scene {
 protected:
    void SetUp() override {
        AN_init();
        Scene::SetUp();
    }
    void TearDown() override {
        MO_cplane_set_active(false);
        Scene::TearDown();
    }
    double number() { return int(m_random() % 2000) / 100.0 - 10; }
    Dag_node* place(Dag_node* node, Dag_node* group) {
        DagTransform transform;
        for (double& value : transform.translation) value = number();
        for (double& value : transform.rotation) value = number() * 10;
        for (double& value : transform.scale) value = 1.5 + number() / 10;
        DAG_transform_set_rotate_pivot(transform, {number(), number(), number()});
        DAG_transform_set_scale_pivot(transform, {number(), number(), number()});
        DAG_transform_set(node, transform);
        if (group) DAG_insert_below(group, node);
        return node;
    }
    /// Control points of curves in the world, and places of nodes.
    static std::vector<Point> points(Dag_node* top) {
        std::vector<Point> points;
        for (DagWalker walk(top); walk.notAtEnd(); walk.next()) {
            const auto matrix = MO_true_global_affine(walk.current(), true);
            points.push_back(MO_get_world_rotate_pivot(walk.current()));
            zq_spline* spline = DAG_get_zq_spline(walk.current());
            for (int i = 0; spline && i < spline->cvCount(); ++i)
                points.push_back(Point(spline->cv(i)) * matrix);
        }
        return points;
    }
    static Dag_node* named(const char* name) {
        for (DagWalker walk(VO_getWorld(), true); walk.notAtEnd(); walk.next())
            if (walk.current()->name == name) return walk.current();
        return nullptr;
    }
    static void expectMirrored(Dag_node* source, Dag_node* copy, int axis) {
        const std::vector<Point> from = points(source), to = points(copy);
        ASSERT_EQ(from.size(), to.size());
        for (size_t i = 0; i < from.size(); ++i) {
            Point expected = from[i];
            expected[axis] = -expected[axis];
            ASSERT_TRUE(qxLinear::equivalent(to[i], expected, 1e-7))
                << i << ": " << to[i][0] << ' ' << to[i][1] << ' ' << to[i][2] << " for " << expected[0]
                << ' ' << expected[1] << ' ' << expected[2];
        }
    }
    std::mt19937 m_random{3};
};

TEST_F(MirrorCopies, AreMirrorImages) {
    for (const bool isAslant : {false, true})
        for (int axis = 0; axis < 3; ++axis) {
            Dag_node* outside = isAslant ? place(make("outside"), nullptr) : nullptr;
            Dag_node* door = place(make("door", outside), nullptr);
            Dag_node* frame = place(DAG_new_node("frame"), door);
            place(DAG_new_spline_node(newSpline(3, 4, 2), "edge"), frame);
            place(DAG_new_spline_node(newSpline(2, 3, 1), "handle"), door);
            const std::string before = dumpScene();
            MO_MirrorRequest request{static_cast<MO_MirrorPlane>(axis), {}, door, nullptr};
            edit([&] { ASSERT_TRUE(MO_mirror_copy(request)); });
            expectMirrored(door, request.copy, axis);
            EXPECT_FALSE(MO_mirror_copy(request)) << "it has its copy";
            undo();
            EXPECT_EQ(dumpScene(), before);
            redo();
            expectMirrored(door, request.copy, axis);
        }
}

TEST_F(MirrorCopies, AreReflectedInTheConstructionPlane) {
    Dag_node* door = make("door");
    DAG_insert_below(door, DAG_new_spline_node(newSpline(3, 4, 2), "edge"));
    MO_cplane_place({0, 5, 0}, {90, 0, 0});
    MO_cplane_set_active(true);
    MO_MirrorRequest request{MO_MirrorPlane::XY, {}, door, nullptr};
    ASSERT_TRUE(MO_mirror_copy(request));
    MO_cplane_set_active(false);
    const std::vector<Point> from = points(door), to = points(request.copy);
    ASSERT_EQ(from.size(), to.size());
    for (size_t i = 0; i < from.size(); ++i)
        EXPECT_TRUE(qxLinear::equivalent(to[i], Point(from[i][0], 10 - from[i][1], from[i][2]), 1e-9)) << i;
}

TEST_F(MirrorCopies, OfSubdivisionBodiesAreBodies) {
    using qxDMD::Subdiv;
    for (const auto surfaces : {MO_MirrorSurfaces::Keep, MO_MirrorSurfaces::ReverseU}) {
        Subdiv* body = qxDMD::createSubdiv(cages::box(3, 2, 1));
        Dag_node* group = place(make("mirrors"), nullptr);
        DAG_insert_below(group, place(body->dagNode(), nullptr));
        MO_MirrorRequest request{MO_MirrorPlane::XZ, surfaces, group, nullptr};
        edit([&] {
            ASSERT_TRUE(MO_mirror_copy(request));
            MSG_send_update();
        });
        Dag_node* const node = DAG_get_first_child(request.copy);
        Subdiv* const copy = Subdiv::get(node);
        ASSERT_TRUE(copy);
        for (int32_t v = 0; v < 8; ++v) {
            Point expected = body->getControlCage().vertex(v) * MO_true_global_affine(body->dagNode(), true);
            expected[1] = -expected[1];
            const Point place = copy->getControlCage().vertex(v) * MO_true_global_affine(node, true);
            EXPECT_TRUE(qxLinear::equivalent(place, expected, 1e-7)) << v;
        }
        EXPECT_NEAR(cages::volume(copy->getControlCage()), 6, 1e-9) << "its outside is outside";
        // Its surfaces are those of its cage, and stay so.
        edit([&] {
            Subdiv::Cage cage = copy->getControlCage();
            cage.editVertex(0)[2] -= 1;
            copy->setControlCage(cage);
            MSG_send_update();
        });
        copy->eachFace([&](const qxDMD::SubdivFace& face) {
            EXPECT_FALSE(copy->getLimitSurface().isPatchModified(face.node)) << face.id;
            EXPECT_FALSE(DAG_get_surface_orientation(face.node)) << face.id;
        });
        EXPECT_FALSE(node->next) << "nothing was taken for an edit by hand";
    }
}

TEST_F(MirrorCopies, MoveAsTheirOriginalsDo) {
    Dag_node* door = place(make("door"), nullptr);
    Dag_node* edge = place(DAG_new_spline_node(newSpline(3, 4, 2), "edge"), door);
    for (Dag_node* node : {door, edge})
        for (int32_t field = 0; field < 6; ++field) {
            Aa_Channel* channel = Aa_channel_create({ITEM_NODE, node}, field);
            if (field == 2) {
                AX_channel_set_expression_string(channel, "frame + 2");
                continue;
            }
            for (const float frame : {0.F, 10.F, 20.F}) Aa_channel_add_key(channel, frame, number());
        }
    MO_MirrorRequest request{MO_MirrorPlane::YZ, {}, door, nullptr};
    ASSERT_TRUE(MO_mirror_copy(request));
    for (const double frame : {0., 3., 14., 20.}) {
        AN_view_frame(float(frame));
        MSG_send_update();
        expectMirrored(door, request.copy, 0);
    }
}

TEST_F(MirrorCopies, HaveClustersThatMoveThemTheOtherWay) {
    for (const bool isAslant : {false, true}) {
        Dag_node* outside = isAslant ? place(make("outside"), nullptr) : nullptr;
        Dag_node* door = place(make("door", outside), nullptr);
        Dag_node* edge = place(DAG_new_spline_node(newSpline(3, 4, 2), "edge"), door);
        Cl_Cluster* cluster = CL_new_cluster("bulge");
        ASSERT_TRUE(CL_add_item_to_cluster(cluster, ITEM_NODE, edge));
        place(cluster->node, nullptr);
        MSG_send_dag_modified(cluster->node);
        MSG_send_update();
        MO_MirrorRequest request{MO_MirrorPlane::YZ, {}, door, nullptr};
        edit([&] { ASSERT_TRUE(MO_mirror_copy(request)); });
        MSG_send_update();
        expectMirrored(door, request.copy, 0);
        MSG_send_dag_modified(CL_first_cluster()->node);
        MSG_send_update();
        expectMirrored(door, request.copy, 0);
    }
}

TEST_F(MirrorCopies, FollowMirrorCopiesOfWhatTheirOriginalsFollow) {
    Dag_node* target = place(make("target"), nullptr);
    Dag_node* furtherTarget = place(make("further"), nullptr);
    Dag_node* door = make("door");
    Dag_node* handle = make("handle", door);
    Dag_node* lock = make("lock", door);
    CN_make_constraint(CN_Kind::Point, handle, target);
    CN_make_constraint(CN_Kind::Point, target, furtherTarget);
    CN_make_constraint(CN_Kind::Point, lock, handle);
    AN_make_joint(lock);
    AN_Joint joint = *AN_get_joint(lock);
    joint.rotation.min[1] = -30;
    joint.rotation.max[1] = 45;
    AN_set_joint(lock, joint);
    MSG_send_update();

    MO_MirrorRequest request{MO_MirrorPlane::YZ, {}, door, nullptr};
    ASSERT_TRUE(MO_mirror_copy(request));
    MSG_send_update();
    expectMirrored(door, request.copy, 0);
    for (const double x : {4., 9.}) {
        DagTransform transform;
        transform.translation[0] = x;
        for (const char* name : {"further", "further#2"}) {
            Dag_node* node = named(name);
            ASSERT_TRUE(node) << name;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
            transform.translation[0] = -x;
        }
        MSG_send_update();
        expectMirrored(door, request.copy, 0);
    }
    const AN_Joint* mirrored = AN_get_joint(named("lock#2"));
    ASSERT_TRUE(mirrored);
    EXPECT_EQ(mirrored->rotation.min[1], -45);
    EXPECT_EQ(mirrored->rotation.max[1], 30);
}

}  // namespace
