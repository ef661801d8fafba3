// A chain of joints whose end is dragged in a circle: copied from the scene, solved and written back. Beside it cyclic
// coordinate descent on bare points, which turns one joint after the other until the end is within a hundred-thousandth of the
// chain's length.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "animation/constraints/constraints.h"
#include "animation/skeletons/chains.h"
#include "animation/skeletons/ik/solvers.h"
#include "animation/skeletons/joints.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

namespace {

using qxLinear::Point;

constexpr double kDegrees = 12;  // from bone to bone

// Joints are returned from root to end, each one the child of the one before, so `count` joints
// make `count - 1` bones. A universe has to exist before the call.
std::vector<Dag_node*> makeChain(int count) {
    std::vector<Dag_node*> joints;
    for (int i = 0; i < count; ++i) {
        Dag_node* joint = DAG_new_node("joint");
        if (i > 0) DAG_insert_below(joints.back(), joint);
        AN_make_joint(joint);
        DagTransform transform;
        // The comparison gives 0 for the root and 1 for the others: bones are one unit long, which
        // is why callers take the number of joints less one as the chain's length.
        transform.translation[0] = i > 0;
        // The angle goes into the pose and into the joint's rest angles alike, so the chain starts
        // out at rest. `AN_get_joint` needs the node to have been made a joint above.
        transform.rotation[2] = AN_get_joint(joint)->rotation.rest[2] = kDegrees;
        DAG_transform_set(joint, transform);
        joints.push_back(joint);
    }
    return joints;
}

/// On a circle that the chain reaches with its bend a little more or less.
Point goalAt(int step, double length) {
    // In radians, so the circle closes after about 314 steps.
    const double angle = 0.02 * step;
    // For four joints the length is 3 and step 0 gives (1.8, 0.6, 0). The distance from the origin
    // stays at √0.4, about 0.63 of the length, so the goal can be reached at any step.
    return {0.6 * length, 0.2 * length * std::cos(angle), 0.2 * length * std::sin(angle)};
}

void SingleChain(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    const std::vector<Dag_node*> joints = makeChain(static_cast<int>(state.range(0)));
    // The group is made anew for each step, but this is handed in before the solve and taken back
    // afterwards, so what the solver put there outlives the group.
    std::shared_ptr<const TsingleChainData> reach;
    int step = 0;
    for (auto _ : state) {
        TikHandle handle;
        handle.root = joints.front();
        handle.end = joints.back();
        handle.position = goalAt(step++, static_cast<double>(joints.size() - 1));
        TikHandleGroup group = IK_make_group({handle}, TikMotion::Rotations);
        group.reach = reach;
        if (!IK_solve_single_chain(group)) state.SkipWithError("not solved");
        // The next group is made from the joints in the scene, so each step sets out from the pose
        // of the step before, as in a real drag.
        IK_write_pose(group);
        reach = group.reach;
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK(SingleChain)->Name("drag a chain of joints")->Arg(4)->Arg(10)->Arg(30);

// Starts from the same bend as `makeChain`: there the turns add up along the chain, so the first
// bone points to 12 degrees, the second to 24, and so on. The points keep their places from one
// goal to the next.
void CoordinateDescent(benchmark::State& state) {
    std::vector<Point> joints = {{}};
    for (int i = 1; i < state.range(0); ++i) {
        const double angle = qxLinear::toRadians(kDegrees * i);
        joints.push_back(joints.back() + qxLinear::Vector(std::cos(angle), std::sin(angle), 0));
    }
    const auto length = static_cast<double>(joints.size() - 1);
    int step = 0;
    for (auto _ : state) {
        const Point goal = goalAt(step++, length);
        // The sweeps end once the end is near enough, for 30 joints within 0.00029, or after a
        // thousand of them.
        for (int sweep = 0; sweep < 1000 && distance(joints.back(), goal) > 1e-5 * length; ++sweep)
            for (size_t i = joints.size() - 1; i-- > 0;) {
                // Begins with the last joint but one, since nothing hangs on the end itself, and
                // goes back to the root. Both directions are taken afresh for each joint because
                // the turn before has moved the end.
                const qxLinear::Vector from = joints.back() - joints[i], to = goal - joints[i];
                const qxLinear::Normal axis(cross(from, to));
                const double turn = angle(from, to);
                // All points beyond the joint turn together about it, which keeps the bones at
                // their length; the joint and those before it stay.
                for (size_t k = i + 1; k < joints.size(); ++k)
                    joints[k] = joints[i] + rotate(joints[k] - joints[i], axis, turn);
            }
    }
}
BENCHMARK(CoordinateDescent)->Name("drag a chain of joints | coordinate descent")->Arg(4)->Arg(10)->Arg(30);

// ---- Many at one place: each brings its own update

void HandlesOnOneRoot(benchmark::State& state) {
    for (auto _ : state) {
        // Building and freeing the scene are left out of the time.
        state.PauseTiming();
        VO_Universe* universe = VO_createUniverse_nostage();
        Dag_node* root = makeChain(1).front();
        std::vector<Dag_node*> ends;
        for (int64_t i = 0; i < state.range(0); ++i) {
            // An arm is two joints hung below the common root, so each handle spans root, arm and
            // end.
            const std::vector<Dag_node*> arm = makeChain(2);
            DAG_insert_below(root, arm.front());
            ends.push_back(arm.back());
        }
        state.ResumeTiming();
        for (Dag_node* end : ends) {
            if (!IK_handle_create(root, end, IK_MULTI)) state.SkipWithError("refused");
            // Sent after every handle and not once at the end: a thousand arms mean a thousand
            // updates, each with one more handle in place.
            MSG_send_update();
        }
        state.PauseTiming();
        VO_freeUniverse(&universe, false);
        state.ResumeTiming();
    }
    // The rate is per handle, so comparing the two sizes shows whether a handle costs more the
    // more there are.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(HandlesOnOneRoot)->Name("give a chain from a common root its handle")->Arg(1000)->Arg(10000);

void ConstraintsOnOneNode(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        VO_Universe* universe = VO_createUniverse_nostage();
        std::vector<Dag_node*> nodes;
        // Runs up to and including the count, as `nodes[0]` is the one that all constraints share
        // and does not count itself.
        for (int64_t i = 0; i <= state.range(0); ++i)
            DAG_insert_beside(VO_getWorld(), nodes.emplace_back(DAG_new_node("node")));
        state.ResumeTiming();
        for (int64_t i = 1; i <= state.range(0); ++i) CN_make_constraint(CN_Kind::Point, nodes[0], nodes[i]);
        // A single update for all constraints, unlike the handles above.
        MSG_send_update();
        state.PauseTiming();
        VO_freeUniverse(&universe, false);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ConstraintsOnOneNode)->Name("let a node follow one more")->Arg(1000)->Arg(100000);

}  // namespace
