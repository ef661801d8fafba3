// Nodes that follow others.
#include "animation/constraints/constraints.h"

#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "animation/skeletons/chains.h"
#include "animation/skeletons/joints.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/copies/copies.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/local_axes.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using scene_test::edit;
using scene_test::redo;
using scene_test::undo;
using testing::ElementsAreArray;
using testing::IsEmpty;

class Constraints : public scene_test::Scene {
 protected:
    static void move(Dag_node* node, const Point& to, const Vector& degrees = {}) {
        DagTransform transform = DAG_transform_get(node);
        std::copy_n(to.data(), 3, transform.translation);
        std::copy_n(degrees.data(), 3, transform.rotation);
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }
    static Point at(const Dag_node* node) { return MO_get_world_rotate_pivot(node); }
    static Vector axis(const Dag_node* node, int i) { return mo_lcl_axes_compute(node).axis(i); }
    static void expectNear(const Vector& a, const Vector& b) {
        EXPECT_LT((a - b).length(), 1e-9) << a[0] << ' ' << a[1] << ' ' << a[2];
    }

    Dag_node* a = nullptr;
    Dag_node* b = nullptr;
    Dag_node* group = nullptr;
    Dag_node* follower = nullptr;
    void SetUp() override {
        Scene::SetUp();
        a = make("a"), b = make("b"), group = make("group");
        follower = make("follower", group);
        move(group, {5, 0, 0}, {0, 0, 90});
    }
};

TEST_F(Constraints, ShareANodeByTheirWeights) {
    MO_constraint_s* toA = CN_make_constraint(CN_Kind::Point, follower, a);
    MO_constraint_s* toB = CN_make_constraint(CN_Kind::Point, follower, b);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Point, follower, a), toA);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Point, a, a), nullptr);
    change(toA, &MO_constraint_s::weight, 1.);
    change(toB, &MO_constraint_s::weight, 3.);
    move(b, {4, 8, 0});
    MSG_send_update();
    expectNear(Vector(at(follower)), {3, 6, 0});
    move(group, {0, 0, 7}, {20, 0, 0});
    MSG_send_update();
    expectNear(Vector(at(follower)), {3, 6, 0});
    change(toB, &MO_constraint_s::isOn, false);
    MSG_send_update();
    expectNear(Vector(at(follower)), {});
    change(toA, &MO_constraint_s::weight, -1.);
    EXPECT_EQ(toA->weight, 0);
    move(a, {1, 1, 1});
    MSG_send_update();
    expectNear(Vector(at(follower)), {});
}

TEST_F(Constraints, ShareANodeHoweverManyTheyAre) {
    std::vector<MO_constraint_s*> all;
    const auto expectMean = [&] {
        MSG_send_update();
        Vector sum;
        double weight = 0;
        for (const MO_constraint_s* each : all) {
            sum += Vector(at(each->destination)) * each->weight;
            weight += each->weight;
        }
        expectNear(Vector(at(follower)), sum / weight);
    };
    for (int i = 0; i < 300; ++i) {
        Dag_node* node = make(("to" + std::to_string(i)).c_str());
        move(node, {1. * i, 1. * (i % 7), 0});
        all.push_back(CN_make_constraint(CN_Kind::Point, follower, node));
        if (i % 50 == 0 || i == 17) expectMean();
    }
    expectMean();
    move(all[20]->destination, {0, 999, 0});
    expectMean();
    change(all[270], &MO_constraint_s::weight, 50.);
    expectMean();
    const Vector before(at(follower));
    edit([&] {
        CN_constraint_delete(all[0]);
        MSG_send_update();
    });
    EXPECT_NE(Vector(at(follower)), before);
    undo();
    EXPECT_EQ(Vector(at(follower)), before);
    CN_constraint_delete(all[150]);
    all.erase(all.begin() + 150);
    expectMean();

    // Those that point see the node from where the others have taken it.
    for (int i = 0; i < 40; ++i)
        CN_make_constraint(CN_Kind::Aim, follower, make(("aim" + std::to_string(i)).c_str()));
    for (const double y : {500., -500.}) {
        for (const MO_constraint_s* each : all) move(each->destination, {0, y, 0});
        MSG_send_update();
        expectNear(axis(follower, 0), {0, y > 0 ? -1. : 1., 0});
    }
}

TEST_F(Constraints, TurnNodesLikeOthersOrTowardsThem) {
    MO_constraint_s* turned = CN_make_constraint(CN_Kind::Orientation, follower, a);
    move(a, {}, {10, 20, 30});
    MSG_send_update();
    for (int i = 0; i < 3; ++i) expectNear(axis(follower, i), axis(a, i));
    CN_constraint_delete(turned);

    MO_constraint_s* aim = CN_make_constraint(CN_Kind::Aim, follower, b);
    for (const Point& place : {Point(9, 9, 9), Point(-3, 0, 2), Point(5, 0, 40)}) {
        move(b, place);
        for (const auto& [x, up] : {std::pair(0, 1), {1, 2}, {2, 0}}) {
            EXPECT_TRUE(CN_set_aim_axis(aim, x));
            EXPECT_TRUE(CN_set_up_axis(aim, up));
            MSG_send_update();
            expectNear(axis(follower, x), qxLinear::Normal(place - at(follower)));
            EXPECT_GE(axis(follower, up).z(), -1e-9);
        }
    }
    CN_set_up_axis(aim, 2);
    EXPECT_EQ(aim->aimAxis, 1);
    CN_set_aim_axis(aim, 2);
    EXPECT_EQ(aim->upAxis, 1);
    EXPECT_FALSE(CN_set_aim_axis(aim, 3));
}

/// What a group doesn't let a node have comes off the third axis.
TEST_F(Constraints, AimWithTheirAxisInMirroredAndUnevenGroups) {
    for (const Vector& scale : {Vector(-1, 1, 1), {1, 1, -1}, {2, 1, 1}, {-1, 3, 1}})
        for (const bool hasOtherAxes : {false, true})
            for (const auto& [aimAxis, up] : {std::pair(0, 1), {0, 2}, {1, 0}, {1, 2}, {2, 0}, {2, 1}}) {
                Dag_node* place = make("place");
                DagTransform transform;
                std::copy_n(scale.data(), 3, transform.scale);
                DAG_transform_set(place, transform);
                Dag_node* lamp = make("lamp", place);
                if (hasOtherAxes) mo_lcl_axes_get_or_create(lamp)->rotation[1] = 90;
                MO_constraint_s* aim = CN_make_constraint(CN_Kind::Aim, lamp, b);
                CN_set_aim_axis(aim, aimAxis);
                CN_set_up_axis(aim, up);
                move(b, {10, 10, 0});
                MSG_send_update();
                qxLinear::AffineMatrix its = MO_global_affine(lamp, true);
                if (hasOtherAxes)
                    its.preMult(DAG_rotation_to_matrix(Vector(mo_lcl_axes_get(lamp)->rotation)));
                SCOPED_TRACE(
                    testing::PrintToString(std::tuple(scale[0], scale[2], hasOtherAxes, aimAxis, up)));
                expectNear(qxLinear::Normal(its.axis(aimAxis)), qxLinear::Normal(Vector(1, 1, 0)));
                EXPECT_GT(qxLinear::Normal(its.axis(up)).z(), 0.9);
            }
}

TEST_F(Constraints, TellWhichWayAPlaceOnAShapeTurnsThem) {
    Dag_node* const curve = DAG_new_spline_node(scene_test::newSpline(), "curve");
    Dag_node* const sheet = DAG_new_surface_node(scene_test::newSurface(2), "sheet");
    for (Dag_node* shape : {curve, sheet}) DAG_insert_below(group, shape);
    for (const double scale : {1., -1.}) {
        DagTransform transform = DAG_transform_get(group);
        transform.scale[0] = scale;
        DAG_transform_set(group, transform);
        for (Dag_node* shape : {curve, sheet}) {
            MO_constraint_s* turned =
                CN_make_constraint(CN_Kind::Orientation, b, shape, shape == curve ? 1 : 2);
            MSG_send_update();
            expectNear(axis(b, 0), Vector(turned->x));
            EXPECT_GT(dot(axis(b, 1), Vector(turned->y)), 0);
            expectNear(axis(b, 2), Vector(turned->z));
            CN_constraint_delete(turned);
        }
    }
}

TEST_F(Constraints, FollowInTheOrderOfWhoDependsOnWhom) {
    // The newest depends on nobody, and each other one on the next.
    std::vector<Dag_node*> chain;
    for (int i = 0; i < 20; ++i)
        chain.push_back(make(("n" + std::to_string(i)).c_str(), i % 3 ? nullptr : group));
    for (size_t i = 0; i + 1 < chain.size(); ++i) CN_make_constraint(CN_Kind::Point, chain[i], chain[i + 1]);
    MSG_send_update();
    move(chain.back(), {1, 2, 3});
    MSG_send_update();
    for (const Dag_node* node : chain) EXPECT_LT(distance(at(node), at(chain.back())), 1e-9);

    // Circles come to an end.
    CN_make_constraint(CN_Kind::Point, chain.back(), chain.front());
    move(chain[7], {8, 8, 8});
    MSG_send_update();
}

TEST_F(Constraints, ComeAndGoWithTheirNodes) {
    edit([&] {
        CN_make_constraint(CN_Kind::Point, follower, a);
        move(a, {1, 2, 3});
        MSG_send_update();
    });
    const CN_Constraints all = CN_node_constraints(follower);
    ASSERT_EQ(all.size(), 1U);
    const Point there = at(follower);
    undo();
    EXPECT_THAT(CN_node_constraints(follower), IsEmpty());
    EXPECT_FALSE(DAG_get_constraint_target(a) && !CN_constraints_towards(a).empty());
    expectNear(Vector(at(follower)), {5, 0, 0});
    redo();
    EXPECT_EQ(CN_node_constraints(follower), all);
    EXPECT_EQ(at(follower), there);

    edit([&] { DAG_delete_node(a); });
    MSG_send_update();
    expectNear(Vector(at(follower)), {1, 2, 3});
    undo();
    move(a, {3, 2, 1});
    MSG_send_update();
    expectNear(Vector(at(follower)), {3, 2, 1});
    edit([&] { DAG_delete_node(group); });
    EXPECT_THAT(CN_constraints_towards(a), IsEmpty());
    move(a, {0, 2, 0});
    MSG_send_update();
    undo();
    EXPECT_THAT(CN_constraints_towards(a), ElementsAreArray(all));
    MSG_send_update();
    expectNear(Vector(at(follower)), {0, 2, 0});

    Dag_node* copy = DAG_copy_node(follower);
    DAG_insert_below(group, copy);
    ASSERT_EQ(CN_node_constraints(copy).size(), 1U);
    EXPECT_EQ((*CN_node_constraints(copy).begin())->destination, a);
    DAG_delete_node(a);
    EXPECT_EQ((*all.begin())->destination, nullptr) << "gone for good";
    DAG_delete_node(group);
}

/// It was asleep by then, and nothing woke it.
TEST_F(Constraints, ReachANodeThatHadLostItsLastOne) {
    move(b, {4, 5, 6});
    edit([&] { CN_make_constraint(CN_Kind::Point, follower, a); });
    undo();
    MSG_send_update();
    edit([&] { CN_make_constraint(CN_Kind::Point, follower, b); });
    MSG_send_update();
    expectNear(Vector(at(follower)), {4, 5, 6});
}

TEST_F(Constraints, StopAtTheLimitsOfJoints) {
    AN_make_joint(follower);
    AN_Joint* joint = AN_get_joint(follower);
    joint->limited = 1 << 2;
    joint->rotation.max[2] = 30;
    CN_make_constraint(CN_Kind::Orientation, follower, a);
    move(a, {}, {0, 0, 170});
    MSG_send_update();
    EXPECT_NEAR(DAG_transform_get(follower).rotation[2], 30, 1e-9)
        << "it stands in a group that is turned by 90";
}

TEST_F(Constraints, HoldNodesToPlacesOnShapes) {
    Dag_node* curve = DAG_new_spline_node(scene_test::newSpline(), "curve");
    DAG_insert_below(group, curve);
    const zq_spline* spline = DAG_get_zq_spline(curve);
    MO_constraint_s* first = CN_make_constraint(CN_Kind::Point, b, curve, 1);
    MO_constraint_s* second = CN_make_constraint(CN_Kind::Point, b, curve, 1);
    EXPECT_NE(first, second);
    EXPECT_EQ(CN_constraint_name(first), "UV Point");
    EXPECT_EQ(CN_constraint_name(second), "UV Point#2");
    CN_constraint_delete(second);
    const auto expectOnCurve = [&](double t) {
        MSG_send_update();
        Point place;
        zq_eval_bs_0(t, spline, place.data());
        expectNear(Vector(at(b)), Vector(place * MO_global_affine(curve, true)));
    };
    const double uv[2] = {0.3 * spline->start() + 0.7 * spline->end(), 0};
    change(first, &MO_constraint_s::uv, uv);
    expectOnCurve(uv[0]);

    // With instances, the curve lies on another node, but the constraint of the place itself stays there.
    CN_make_constraint(CN_Kind::Orientation, curve, a);
    ASSERT_TRUE(DAG_make_instance_group(curve, nullptr, false));
    Dag_node* below = DAG_get_first_child(curve);
    EXPECT_EQ(first->destination, below);
    EXPECT_EQ(CN_node_constraints(curve).size(), 1U);
    EXPECT_THAT(CN_node_constraints(below), IsEmpty());
    curve = below;
    move(group, {-3, 0, 0});
    expectOnCurve(uv[0]);
}

TEST_F(Constraints, HoldNodesToPlacesOnSurfaces) {
    Dag_node* sheet = DAG_new_surface_node(scene_test::newSurface(2), "sheet");
    DAG_insert_below(group, sheet);
    zq_surface* surface = DAG_get_zq_surface(sheet);
    double d[4];  // u and v where they begin, then where they end
    ASSERT_EQ(zq_domain(surface, d), 0);
    MO_constraint_s* held = CN_make_constraint(CN_Kind::Point, b, sheet, 2);
    const double uv[2] = {0.7 * d[0] + 0.3 * d[2], 0.6 * d[1] + 0.4 * d[3]};
    change(held, &MO_constraint_s::uv, uv);
    MSG_send_update();
    Point place;
    ASSERT_EQ(zq_eval_srf_0(uv[0], uv[1], surface, place.data()), 0);
    const Vector inWorld(place * MO_global_affine(sheet, true));
    expectNear(Vector(at(b)), inWorld);

    // Whoever gives the sheet other parameters moves nothing on it.
    const std::pair<const char*, std::function<void()>> edits[] = {
        {"u turned round", [&] { mo_srf_node_reverse_dir(sheet, UvChange::ReverseU); }},
        {"exchanged", [&] { mo_srf_node_reverse_dir(sheet, UvChange::Swap); }},
        {"another range", [&] { MO_reparam_surface_node(sheet, true, -3, 40); }},
    };
    for (const auto& [name, change] : edits) {
        SCOPED_TRACE(name);
        const double before[2] = {held->uv[0], held->uv[1]};
        edit(change);
        EXPECT_THAT(held->uv, testing::Not(ElementsAreArray(before)));
        expectNear(Vector(at(b)), inWorld);
        undo();
        EXPECT_THAT(held->uv, ElementsAreArray(before));
        expectNear(Vector(at(b)), inWorld);
        redo();
        move(group, {5, 0, 0}, {0, 0, 90});
        MSG_send_update();
        expectNear(Vector(at(b)), inWorld);
    }
}

TEST_F(Constraints, OfJointsBelongToTheirHandles) {
    std::vector<Dag_node*> joints;
    for (const char* name : {"hip", "knee", "ankle", "toe"}) {
        joints.push_back(make(name, joints.empty() ? nullptr : joints.back()));
        AN_make_joint(joints.back());
        move(joints.back(), {2, joints.size() % 2 ? 0.5 : 0, 0});
    }
    IK_handle* leg = IK_handle_create(joints[0], joints[2], IK_SINGLE);
    ASSERT_TRUE(leg);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Point, joints[2], a)->source, leg->node);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Point, joints[1], a), nullptr);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Orientation, joints[0], a), nullptr);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Orientation, joints[3], a)->source, joints[3]);
    EXPECT_EQ(CN_make_constraint(CN_Kind::Point, joints[3], a), nullptr);
}

}  // namespace
