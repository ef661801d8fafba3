// Chains of joints that reach for goals.
#include "../scene/scene.h"

#include <gmock/gmock.h>

#include <numbers>

#include "animation/skeletons/ik/objective.h"
#include "animation/skeletons/ik/plane.h"
#include "animation/skeletons/ik/solvers.h"
#include "animation/skeletons/ik/spline_chain.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/solver_mode.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;
using Joints = std::vector<Dag_node*>;

class InverseKinematics : public scene_test::Scene {
 protected:
    double between(double a, double b) { return std::uniform_real_distribution<double>(a, b)(m_random); }
    Vector anyDirection() {
        std::normal_distribution<double> any;
        return qxLinear::Normal(any(m_random), any(m_random), any(m_random));
    }

    static void place(Dag_node* node, const Vector& at, const Vector& degrees, double scale) {
        DagTransform transform;
        std::copy_n(at.data(), 3, transform.translation);
        std::copy_n(degrees.data(), 3, transform.rotation);
        std::fill_n(transform.scale, 3, scale);
        DAG_transform_set(node, transform);
    }
    /// Bones of different lengths, each bent against the last one; that is their rest too.
    Joints makeChain(int count, Dag_node* below, bool isFlat) {
        Joints joints;
        for (int i = 0; i < count; ++i) {
            Dag_node* joint =
                make(("joint" + std::to_string(m_made++)).c_str(), joints.empty() ? below : joints.back());
            AN_make_joint(joint);
            DagTransform transform;
            transform.translation[0] = between(0.5, 2);
            transform.rotation[2] = between(10, 40) * (isFlat || i % 2 ? 1 : -1);
            if (!isFlat) transform.rotation[0] = between(-20, 20), transform.rotation[1] = between(-20, 20);
            DAG_transform_set(joint, transform);
            std::copy_n(transform.rotation, 3, AN_get_joint(joint)->rotation.rest);
            joints.push_back(joint);
        }
        return joints;
    }
    static double lengthOf(const Joints& joints) {
        double length = 0;
        for (size_t i = 1; i < joints.size(); ++i)
            length +=
                distance(MO_get_world_rotate_pivot(joints[i - 1]), MO_get_world_rotate_pivot(joints[i]));
        return length;
    }
    static TikHandle reachFor(const Joints& joints, const Point& goal) {
        TikHandle handle;
        handle.root = joints.front();
        handle.end = joints.back();
        handle.position = goal;
        return handle;
    }

    std::mt19937 m_random{3};
    int m_made = 0;
};

TEST_F(InverseKinematics, SingleChainsReachTheirGoals) {
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        scMode = round % 6 ? SOLVER_POINT_FORCE : SOLVER_RADIAL_FORCE;
        Dag_node* body = make(("body" + std::to_string(round)).c_str());
        place(body, {1, 5, 0}, {30, 0, 70}, 2);
        const Joints joints = makeChain(4 + round % 28, body, round % 2);
        const Point root = MO_get_world_rotate_pivot(joints.front());
        const double length = lengthOf(joints);
        std::shared_ptr<const TsingleChainData> reach;
        const auto solve = [&](const Point& goal) {
            TikHandleGroup group = IK_make_group({reachFor(joints, goal)}, TikMotion::Rotations);
            group.reach = reach;
            EXPECT_TRUE(IK_solve_single_chain(group));
            reach = group.reach;
            IK_write_pose(group);
            return group.pose;
        };
        for (int i = 0; i < 10; ++i) {
            const Point goal = root + anyDirection() * (length * between(0.4, 0.99));
            const std::vector<double> pose = solve(goal);
            ASSERT_LT(distance(MO_get_world_rotate_pivot(joints.back()), goal), 1e-9 * length);
            const std::vector<double> next = solve(goal + anyDirection() * (1e-5 * length));
            ASSERT_THAT(next, testing::Pointwise(testing::DoubleNear(0.05), pose)) << "a small step";
        }
        const Vector away = anyDirection();
        solve(root + away * (3 * length));
        EXPECT_LT(distance(MO_get_world_rotate_pivot(joints.back()), root + away * length), 1e-3 * length)
            << "stretched towards what is too far";
    }
    scMode = SOLVER_POINT_FORCE;
}

TEST_F(InverseKinematics, JointsStayWithinTheirLimits) {
    int reached = 0, all = 0;
    for (int round = 0; round < 40; ++round) {
        const Joints joints = makeChain(4 + round % 10, nullptr, round % 2);
        for (Dag_node* node : joints) {
            AN_Joint& joint = *AN_get_joint(node);
            joint.limited = 7;
            for (int axis = 0; axis < 3; ++axis) {
                joint.rotation.min[axis] = joint.rotation.rest[axis] - between(20, 60);
                joint.rotation.max[axis] = joint.rotation.rest[axis] + between(20, 60);
            }
        }
        for (int i = 0; i < 10; ++i) {
            // Somewhere the chain can go
            TikHandleGroup group = IK_make_group({reachFor(joints, {})}, TikMotion::Rotations);
            for (size_t k = 0; k < group.pose.size(); ++k)
                group.pose[k] = between(group.freedoms[k].lower, group.freedoms[k].upper);
            const Point goal = TikPose(group).place(group.handles[0].endJoint);
            group.handles[0].position = goal;
            ASSERT_TRUE(IK_solve_single_chain(group));
            IK_write_pose(group);
            for (const Dag_node* node : joints)
                for (int axis = 0; axis < 3; ++axis) {
                    const double angle = DAG_transform_get(node).rotation[axis];
                    ASSERT_GE(angle, AN_get_joint(node)->rotation.min[axis]);
                    ASSERT_LE(angle, AN_get_joint(node)->rotation.max[axis]);
                }
            ++all;
            reached +=
                distance(TikPose(group).place(group.handles[0].endJoint), goal) < 1e-4 * lengthOf(joints);
        }
    }
    EXPECT_GT(reached, all * 0.95) << "of " << all;
}

TEST_F(InverseKinematics, ChainsBendInThePlaneOfTheirHandle) {
    const Joints joints = makeChain(6, nullptr, true);
    for (int i = 0; i < 20; ++i) {
        TikHandle handle = reachFor(joints, MO_get_world_rotate_pivot(joints[0]) + anyDirection() * 3);
        handle.plane = anyDirection();
        TikHandleGroup group = IK_make_group({handle}, TikMotion::Rotations);
        ASSERT_TRUE(IK_solve_single_chain(group));
        const TikPose pose(group);
        const Vector way = pose.place(5) - pose.place(0);
        const Vector side = cross(way, pose.place(2) - pose.place(0));
        const Vector wanted = *handle.plane - project(*handle.plane, qxLinear::Normal(way));
        EXPECT_LT(cross(side, wanted).length(), 1e-6 * side.length());
        EXPECT_NEAR((pose.place(5) - *handle.position).length(), 0, 1e-9);
    }
}

TEST_F(InverseKinematics, TheRestPlaneLeadsBackToTheRest) {
    for (int round = 0; round < 20; ++round) {
        const Joints joints = makeChain(6, nullptr, false);
        TikHandle handle = reachFor(joints, MO_get_world_rotate_pivot(joints.back()));
        TikHandleGroup group = IK_make_group({handle}, TikMotion::Rotations);
        const std::vector<double> rest = group.pose;
        ASSERT_TRUE(IK_solve_single_chain(group));

        const auto root = DAG_rotation_to_matrix(Vector(DAG_transform_get(joints[0]).rotation));
        const TikPlane plane = IK_rest_plane(*group.reach, root);
        handle.plane = IK_plane_vector(plane);
        const Vector way = *handle.position - MO_get_world_rotate_pivot(joints[0]);
        EXPECT_NEAR(IK_twist_angle(*group.reach, *handle.plane, way, root).value_or(-1), 90, 1e-6);

        TikHandleGroup again = IK_make_group({handle}, TikMotion::Rotations);
        ASSERT_TRUE(IK_solve_single_chain(again));
        EXPECT_THAT(again.pose, testing::Pointwise(testing::DoubleNear(1e-6), rest));
    }
}

/// A spine with two arms, which differ in what their handles want.
class TwoArms : public InverseKinematics {
 protected:
    void SetUp() override {
        InverseKinematics::SetUp();
        Dag_node* body = make("body");
        place(body, {0, 1, 0}, {0, 20, 0}, 1.5);
        spine = makeChain(3, body, true);
        Dag_node* shoulders = make("shoulders", spine.back());
        place(shoulders, {0, 0, 1}, {10, 0, 0}, 0.5);
        left = makeChain(5, shoulders, false);
        right = makeChain(4, spine.back(), false);
        AN_get_joint(left[1])->moves = 0x3F;
        AN_get_joint(left[2])->rotation.stiffness[1] = 60;
    }
    TikHandleGroup group() const {
        TikHandle one = reachFor(left, {}), other = reachFor(right, {});
        one.root = other.root = spine.front();
        other.axes = {Vector::xAxis, Vector::yAxis};
        other.weight = 2;
        return IK_make_group({one, other}, TikMotion::All);
    }
    Joints spine, left, right;
};

TEST_F(TwoArms, TheObjectiveHasItsGradient) {
    const TikHandleGroup both = group();
    ASSERT_EQ(both.joints.size(), 12U) << "the spine is there once";
    TikPose tried(both);
    for (int round = 0; round < 20; ++round) {
        std::vector<double> pose = both.pose, gradient(pose.size()), unused(pose.size());
        for (double& value : pose) value += between(-1, 1);
        IK_objective(both, tried, 2, pose, gradient);
        for (size_t i = 0; i < pose.size(); ++i) {
            const double middle = pose[i], step = 1e-5;
            pose[i] = middle + step;
            const double above = IK_objective(both, tried, 2, pose, unused);
            pose[i] = middle - step;
            const double below = IK_objective(both, tried, 2, pose, unused);
            pose[i] = middle;
            ASSERT_NEAR(gradient[i], (above - below) / (2 * step), 1e-6) << i;
        }
    }
}

TEST_F(TwoArms, GetThereOverSeveralUpdates) {
    for (int round = 0; round < 30; ++round) {
        TikHandleGroup both = group();
        std::vector<double> wanted = both.pose;
        for (double& value : wanted) value += between(-0.5, 0.5);
        TikPose pose(both);
        pose.set(wanted);
        const Point leftGoal = pose.place(both.handles[0].endJoint),
                    rightGoal = pose.place(both.handles[1].endJoint);
        const std::array axes = {pose.axis(both.handles[1].endJoint, 0),
                                 pose.axis(both.handles[1].endJoint, 1)};
        int updates = 0;
        double off = 1;
        while (off > 1e-2 && ++updates < 10) {
            TikHandleGroup next = group();
            next.handles[0].position = leftGoal;
            next.handles[1].position = rightGoal;
            next.handles[1].axes = axes;
            ASSERT_TRUE(IK_solve_multi_chain(next));
            IK_write_pose(next);
            off = distance(MO_get_world_rotate_pivot(left.back()), leftGoal) +
                  distance(MO_get_world_rotate_pivot(right.back()), rightGoal);
        }
        EXPECT_LT(updates, 10) << round << ": " << off;
    }
}

/// A quarter of a circle with the radius 10 about the origin, from the x axis to the y axis.
ZqOwned<zq_spline> quarterCircle() {
    const double knots[] = {0, 1}, weight = std::numbers::sqrt2 / 2;
    const double cvs[] = {10, 0, 0, 1, 10 * weight, 10 * weight, 0, weight, 0, 10, 0, 1};
    return ZqOwned<zq_spline>(zq_bs_data(3, 2, 1, 1, knots, cvs));
}

TEST_F(InverseKinematics, ChainsLieAlongACurve) {
    Dag_node* body = make("body");
    place(body, {1, 5, 0}, {30, 0, 70}, 0.5);
    const Joints joints = makeChain(30, body, false);
    AN_get_joint(joints[0])->moves = 0x3F;
    const auto curve = quarterCircle();

    TikSplineSolve solve;
    solve.curve = curve.get();
    solve.start = -20;
    TikHandleGroup group = IK_make_group({reachFor(joints, {})}, TikMotion::None);
    const double length = lengthOf(joints);
    ASSERT_TRUE(IK_solve_spline_chain(group, solve));
    IK_write_pose(group);
    EXPECT_NEAR(lengthOf(joints), length, 1e-9);
    EXPECT_NEAR(*solve.rootAt, 0, 1e-9) << "no place before the curve";
    EXPECT_FALSE(solve.endAt) << "behind the end";
    double last = -1;
    for (const Dag_node* joint : joints) {
        const Point at = MO_get_world_rotate_pivot(joint);
        if (at.x() > 1e-6) {
            EXPECT_NEAR(std::hypot(at.x(), at.y()), 10, 1e-6);
            EXPECT_GT(std::atan2(at.y(), at.x()), last);
            last = std::atan2(at.y(), at.x());
        } else {
            EXPECT_NEAR(at.y(), 10, 1e-6) << "straight on from the end";
        }
        EXPECT_NEAR(at.z(), 0, 1e-6);
    }
    EXPECT_LT(MO_get_world_rotate_pivot(joints.back()).x(), -1);

    AN_get_joint(joints[0])->moves = 7;
    solve.start = 50;
    group = IK_make_group({reachFor(joints, {})}, TikMotion::None);
    ASSERT_TRUE(IK_solve_spline_chain(group, solve));
    EXPECT_NEAR(*solve.rootAt, 0, 1e-4) << "a root that can't be shifted";
}

TEST_F(InverseKinematics, BothEndsAreToldInMeasuresOfTheirOwn) {
    const Joints joints = makeChain(4, nullptr, false);
    AN_get_joint(joints[0])->moves = 0x3F;
    const auto curve = quarterCircle();
    TikSplineSolve solve;
    solve.curve = curve.get();
    solve.start = 10;
    solve.endsByLength = true;
    TikHandleGroup group = IK_make_group({reachFor(joints, {})}, TikMotion::None);
    ASSERT_TRUE(IK_solve_spline_chain(group, solve));
    IK_write_pose(group);
    EXPECT_NEAR(*solve.rootAt, 10, 1e-9);
    const Point end = MO_get_world_rotate_pivot(joints.back());
    ASSERT_TRUE(solve.endAt);
    EXPECT_NEAR(*solve.endAt, 100 * std::atan2(end.y(), end.x()) / (M_PI / 2), 1e-3);
}

TEST_F(InverseKinematics, ChainsGoRoundClosedCurves) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    const ZqOwned<zq_spline> circle(zq_bs_cir_CrN(centre, 5, normal));
    const Joints joints = makeChain(12, nullptr, false);
    AN_get_joint(joints[0])->moves = 0x3F;
    TikSplineSolve solve;
    solve.curve = circle.get();
    solve.start = 90;
    solve.startsByLength = solve.endsByLength = true;
    TikHandleGroup group = IK_make_group({reachFor(joints, {})}, TikMotion::None);
    ASSERT_TRUE(IK_solve_spline_chain(group, solve));
    IK_write_pose(group);
    EXPECT_NEAR(*solve.rootAt, 90, 1e-6);
    double turned = 0;
    for (size_t i = 0; i < joints.size(); ++i) {
        const Vector at(MO_get_world_rotate_pivot(joints[i]));
        EXPECT_NEAR(at.length(), 5, 1e-6);
        if (i == 0) continue;
        const Vector last(MO_get_world_rotate_pivot(joints[i - 1]));
        EXPECT_GT(cross(last, at).z(), 0) << "onwards, at " << i;
        turned += angle(last, at);
    }
    EXPECT_GT(turned, 1) << "across the seam";
}

TEST_F(InverseKinematics, ChainsTwistAlongTheirCurve) {
    const double knots[] = {0, 1}, cvs[] = {0, 0, 0, 100, 0, 0};
    const ZqOwned<zq_spline> line(zq_bs_data(3, 1, 1, 0, knots, cvs));
    const Joints joints = makeChain(5, nullptr, true);
    place(joints[0], {0, 0, 0}, {0, 0, 0}, 1);
    const auto twists = [&](TikSplineSolve solve) {
        solve.curve = line.get();
        TikHandleGroup group = IK_make_group({reachFor(joints, {})}, TikMotion::None);
        EXPECT_TRUE(IK_solve_spline_chain(group, solve));
        std::vector<double> angles;
        for (const Tjoint& joint : group.joints) angles.push_back(joint.rotation.x());
        angles.pop_back();  // nothing follows it
        return angles;
    };
    const auto near = [](std::vector<double> wanted) {
        return testing::Pointwise(testing::DoubleNear(1e-9), wanted);
    };
    TikSplineSolve solve;
    solve.roll = 0.1;
    solve.twist = 1.2;
    EXPECT_THAT(twists(solve), near({0, 0, 0, 0}));
    solve.spread = IK_Spread::Even;
    EXPECT_THAT(twists(solve), near({0.4, 0.3, 0.3, 0.3}));
    solve.sparesFirst = true;
    EXPECT_THAT(twists(solve), near({0.1, 0.4, 0.4, 0.4}));
    solve.spread = IK_Spread::LevelAtBoth;
    const double first = 1.2 * 7 / 27, middle = 1.2 * 13 / 27;
    EXPECT_THAT(twists(solve), near({0.1, first, middle, first}));
    solve.spread = IK_Spread::SteepStart;
    solve.twist = 0;
    EXPECT_THAT(twists(solve), near({0.1, 0, 0, 0}));

    solve = {};
    solve.frame = IK_StartFrame::Up;
    solve.tangentAxis = 0, solve.normalAxis = 1;
    EXPECT_NEAR(twists(solve)[0], std::numbers::pi / 2, 1e-9) << "y points up";
}

TEST_F(InverseKinematics, ASolveIsUndoneAsOne) {
    const Joints joints = makeChain(5, nullptr, false);
    const std::string before = scene_test::dumpScene();
    TikHandleGroup group = IK_make_group({reachFor(joints, {1, 2, 1})}, TikMotion::Rotations);
    scene_test::edit([&] { IK_write_pose(group); });
    EXPECT_EQ(scene_test::dumpScene(), before) << "as it stands";
    ASSERT_TRUE(IK_solve_single_chain(group));
    scene_test::edit([&] { IK_write_pose(group); });
    EXPECT_NE(scene_test::dumpScene(), before);
    scene_test::undo();
    EXPECT_EQ(scene_test::dumpScene(), before);
}

}  // namespace
