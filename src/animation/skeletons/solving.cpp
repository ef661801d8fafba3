/*
 * Keeps inverse kinematics chains and the nodes of their handles together. Each handle has a
 * solver in the dependence graph, and listeners for moved nodes, changed joints and regrouping
 * make it run again. A run either bends the chain towards the node or, when nobody pulls at the
 * node, brings the node to the end of the chain. Chains are solved on a group built from the
 * handles' wishes, and only then is the pose written to the joints. The mark `isTouched` carries a
 * pull from the listeners to the next run, which clears it.
 */
#include "animation/skeletons/solving.h"

#include <algorithm>
#include <forward_list>
#include <unordered_set>

#include "animation/channels.h"
#include "animation/constraints/constraints.h"
#include "animation/data.h"
#include "animation/skeletons/ik/objective.h"
#include "animation/skeletons/ik/plane.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/poses.h"
#include "animation/skeletons/skeletons.h"
#include "commands/playback.h"
#include "construction/dependence.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "nurbs/build.h"
#include "picking/pick_flags.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/local_axes.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/vertices.h"
#include "system/user_messages.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

constinit bool isEnabled = true;
constinit bool isPlacing = false;  ///< nodes that follow their chains

// ---- Who leads

struct Free {
    bool position = true, rotation = true;
};

/// What neither animation nor a constraint sees to. Who switches a handle off poses the chain by hand: its node comes along then,
/// until the next frame, but not away from what holds it.
Free freeOf(const IK_handle& handle) {
    Free free;
    // A point constraint holds the position, one of any other kind the rotation. Those switched
    // off or without weight hold nothing.
    for (const MO_constraint_s* each : CN_node_constraints(handle.node))
        if (each->isOn && each->weight > 0)
            (each->kind == CN_Kind::Point ? free.position : free.rotation) = false;
    if (handle.isDisabled) return free;
    if (const AI_AnimNode* animation = AI_anim_node({ITEM_NODE, handle.node}))
        for (const auto& channel : animation->channels) {
            // Fields 0 to 2 are the position, 3 to 5 the rotation. A channel on field 6 or above
            // holds neither.
            if (channel->field->id < 3) free.position = false;
            if (channel->field->id >= 3 && channel->field->id < 6) free.rotation = false;
        }
    return free;
}

/// The chain follows the node, and not the other way round.
bool leads(const IK_handle& handle) {
    if (handle.isDisabled) return false;
    if (AN_joint_chain(handle.root, handle.end_effector).empty()) return false;  // they were regrouped
    const Free free = freeOf(handle);
    // A spline chain follows its curve at all times. The others follow only a node that was pulled
    // at, or one that a constraint or animation holds in part.
    return handle.kind == IK_SPLINE || handle.isTouched || !free.position || !free.rotation;
}

Vector rotationOf(const Dag_node* node) {
    return Vector(DAG_transform_ptr(node)->rotation);
}

/// That tells the plane of a single chain, where the root turns.
Vector planeVector(const IK_handle& handle) {
    const Vector vector = IK_plane_vector({rotationOf(handle.node), handle.rotateOrder});
    // A vector told in the world is brought into the space that the root's matrix gives; otherwise
    // it is taken as it stands.
    return handle.isWorldOriented ? vector * MO_inverse_global_affine(handle.root, false) : vector;
}

TikHandle wishOf(const IK_handle& handle) {
    TikHandle wish;
    wish.root = handle.root;
    wish.end = handle.end_effector;
    wish.weight = handle.weight;
    if (handle.wantsPosition) wish.position = MO_get_world_rotate_pivot(handle.node);
    if (handle.kind == IK_MULTI && handle.wantsOrientation) {
        const AffineMatrix axes = mo_lcl_axes_compute(handle.node);
        // Two axes are enough, as the third follows from them.
        wish.axes = {axes.axis(0), axes.axis(1)};
    }
    if (handle.kind == IK_SINGLE) {
        // A node that is only turned by others keeps the end where it is.
        if (freeOf(handle).position && !handle.isTouched)
            wish.position = MO_get_world_rotate_pivot(handle.end_effector);
        wish.plane = planeVector(handle);
        // The angle at the place that `rotateOrder` names is the twist. The solver takes radians:
        // 90 degrees go in as about 1.571.
        wish.twist = toRadians(rotationOf(handle.node)[handle.rotateOrder]);
    }
    return wish;
}

/// How the chain can bend, found out on a copy.
bool findReach(IK_handle& handle) {
    if (!handle.root || !handle.end_effector) return false;
    if (AN_joint_chain(handle.root, handle.end_effector).empty()) return false;  // as `leads`
    TikHandle wish;
    wish.root = handle.root;
    wish.end = handle.end_effector;
    // The goal is where the end stands already. The group is solved but never written, so no joint
    // moves.
    wish.position = MO_get_world_rotate_pivot(handle.end_effector);
    TikHandleGroup group = IK_make_group({wish}, TikMotion::Rotations);
    group.reach = handle.reach;
    // When the solver refuses, a reach found earlier stays and still counts as an answer.
    if (IK_solve_single_chain(group)) handle.reach = group.reach;
    return handle.reach != nullptr;
}

/// How far the node of a single chain has to turn to tell the plane that the chain lies in.
std::optional<double> twistToChain(IK_handle& handle) {
    if (!findReach(handle)) return std::nullopt;
    // The way from root to end, in the same space as the plane's vector when that comes from the
    // world, so that the two can be compared.
    const Vector way =
        (MO_get_world_rotate_pivot(handle.end_effector) - MO_get_world_rotate_pivot(handle.root)) *
        MO_inverse_global_affine(handle.root, false);
    const auto twist = IK_twist_angle(*handle.reach, planeVector(handle), way,
                                      DAG_rotation_to_matrix(rotationOf(handle.root)));
    if (!twist) return std::nullopt;
    // Takes the shorter way round: from 350 degrees to 10 the difference is -340, which becomes
    // 20.
    return std::remainder(*twist - rotationOf(handle.node)[handle.rotateOrder], 360);
}

/// The node stands where the chain would bring it.
bool isAtEnd(IK_handle& handle) {
    constexpr double kNear = 1e-9, kNearDegrees = 1e-6;
    const AffineMatrix node = mo_lcl_axes_compute(handle.node),
                       end = mo_lcl_axes_compute(handle.end_effector);
    // The tolerance grows with the distance from the origin, as rounding does: 1000 units away it
    // is 1e-6, and within 1 unit it stays 1e-9.
    const double size = std::max(1.0, Vector(end.translation()).length());
    if (distance(node.translation(), end.translation()) > kNear * size) return false;
    // Where no twist can be told, the position alone decides.
    if (handle.kind == IK_SINGLE) return std::abs(twistToChain(handle).value_or(0)) <= kNearDegrees;
    return !handle.wantsOrientation ||
           ((node.axis(0) - end.axis(0)).length() <= kNear && (node.axis(1) - end.axis(1)).length() <= kNear);
}

// ---- The three ways to solve a chain. True when something moved.

bool write(const TikHandleGroup& group) {
    // The pose as it was is kept to compare with what was written. A solve that ends in the very
    // same pose counts as no move, and `run` then sends no message for the root.
    std::vector<DagTransform> before;
    for (const Tjoint& joint : group.joints) before.push_back(DAG_transform_get(joint.node));
    IK_write_pose(group);
    return !std::ranges::equal(group.joints, before, [](const Tjoint& joint, const DagTransform& transform) {
        return *DAG_transform_ptr(joint.node) == transform;
    });
}

bool solveSingle(IK_handle& handle) {
    TikHandleGroup group = IK_make_group({wishOf(handle)}, TikMotion::Rotations);
    // The reach found by an earlier solve goes in, and what the solver leaves there is kept for
    // the next one. After a refusal both the reach and the joints stay as they were.
    group.reach = handle.reach;
    if (!IK_solve_single_chain(group)) return api_prompt_printf("IK solve failed"), false;
    handle.reach = group.reach;
    return write(group);
}

constexpr double kThere = 1e-14;  ///< squared lengths, of the longest bone

/// As near to the goals as it gets from the pose that stands. Answers how far off that is, or nothing when the solver refuses.
std::optional<double> approach(TikHandleGroup& group) {
    constexpr int kMostCalls = 40;  // one may go a part of the way
    TikPose tried(group);
    std::vector<double> gradient(group.pose.size());
    // Measures the pose in the group as it is at the time of the call. The gradient is only there
    // because the objective fills it.
    const auto off = [&] { return IK_objective(group, tried, IK_longest_bone(group), group.pose, gradient); };
    double last = off();
    for (int i = 0; i < kMostCalls && last > kThere; ++i) {
        if (!IK_solve_multi_chain(group, {.tolerance = kThere})) return std::nullopt;
        const double next = off();
        // Goes on only while a call gains more than a thousandth: from 1 to 0.5 it continues, from
        // 1 to 0.9995 it stops. Written with a negation, so that a result that is no number ends
        // the loop as well.
        if (!(next < 0.999 * last)) return std::min(next, last);
        last = next;
    }
    return last;
}

/// A little to and fro, within the limits.
void bend(TikHandleGroup& group) {
    constexpr double kAngle = 0.1;
    for (size_t i = 0; i < group.pose.size(); ++i) {
        const TikFreedom& freedom = group.freedoms[i];
        if (!freedom.isRotation) continue;
        // Neighbours turn in opposite directions, by 0.1 radians less at even places and more at
        // odd ones, which puts a kink into a straight chain.
        group.pose[i] += i % 2 ? kAngle : -kAngle;
        // An angle of 0 with an upper limit of 0.05 ends at 0.05 instead of 0.1.
        if (freedom.isLimited) group.pose[i] = std::clamp(group.pose[i], freedom.lower, freedom.upper);
    }
}

bool solveMulti(const std::vector<IK_handle*>& handles) {
    // Handles that don't lead add no wish. Their nodes are placed after the solve.
    std::vector<TikHandle> wishes;
    for (const IK_handle* each : handles)
        if (leads(*each)) wishes.push_back(wishOf(*each));
    if (wishes.empty()) return false;
    TikHandleGroup group = IK_make_group(std::move(wishes), TikMotion::All);
    const std::optional<double> off = approach(group);
    if (!off) {
        api_prompt_printf("IK solve failed");
        return false;
    }
    // Nothing pulls a straight chain to any side when its goal lies on the same line.
    constexpr double kNear = 1e-6;
    if (*off > kNear) {
        // The second try works on a copy, so the first result is still there when the bent one is
        // refused or no better.
        TikHandleGroup bent = group;
        bend(bent);
        // It has to be clearly nearer to be taken: with 0.5 left over, the bent pose must get
        // below 0.45. Otherwise chains out of reach could flip between poses that are about as
        // good.
        if (const auto nearer = approach(bent); nearer && *nearer < 0.9 * *off) group = std::move(bent);
    }
    return write(group);
}

/// A number of a handle's node that tells something of the curve.
void setNumber(Dag_node* node, double value) {
    DagTransform transform = DAG_transform_get(node);
    // An unchanged number is neither written nor announced, so repeating the same solve stays
    // silent.
    if (transform.translation[0] == value) return;
    transform.translation[0] = value;
    DAG_transform_set(node, transform);
    MSG_send_dag_modified(node);
}

bool solveSpline(IK_handle& handle) {
    // Owned here until the function returns; `solve` only holds a plain pointer to it.
    const ZqOwned<zq_spline> curve(MO_copy_curve_transformed(handle.curve, nullptr, false));
    IK_handle* start = IK_spline_sibling(&handle);
    // A start handle that is switched off counts as none, and the chain is then solved by the
    // settings of its own handle.
    if (start && start->isDisabled) start = nullptr;

    TikSplineSolve solve;
    solve.curve = curve.get();
    solve.spread = handle.spread;
    solve.sparesFirst = handle.sparesFirst;
    // Both ends go by the main handle at first. A start handle replaces the choice for the start
    // below.
    solve.startsByLength = solve.endsByLength = handle.isPlacedByLength;
    solve.twist = toRadians(rotationOf(handle.node)[0]);
    if (start) {
        solve.snaps = true;
        solve.startsByLength = start->isPlacedByLength;
        // Left unset when the root's place is to be found from the pose. The solver's answer then
        // goes to the start handle's node further down.
        if (!start->placesRootFromPose) solve.start = DAG_transform_ptr(start->node)->translation[0];
        solve.roll = toRadians(rotationOf(start->node)[0]);
        solve.frame = start->startFrame;
        solve.normalAxis = start->normalAxis;
        solve.tangentAxis = start->tangentAxis;
    }
    TikHandleGroup group = IK_make_group({wishOf(handle)}, TikMotion::None);
    // After a refusal nothing is written, and `placesRootFromPose` stays set for the next try.
    if (!IK_solve_spline_chain(group, solve)) return false;
    const bool isMoved = write(group);
    // A number that someone has just set on the node is theirs and isn't overwritten.
    if (solve.endAt && !handle.isTouched) setNumber(handle.node, *solve.endAt);
    if (start && solve.rootAt) setNumber(start->node, *solve.rootAt);
    // Holds for one successful solve. From then on the number of the start handle's node counts.
    if (start) start->placesRootFromPose = false;
    return isMoved;
}

/// The topmost joint from which chains lead to the handle's, each by a joint that it shares with the next.
Dag_node* topOfChains(const IK_handle& handle) {
    Dag_node* top = handle.root;
    while (true) {
        // Climbs from root to root: the last chain found through the present top gives the next
        // top, and the climb ends when there is none.
        const std::vector<IK_handle*> above = IK_handles_through(top, IK_MULTI, 0);
        if (above.empty()) return top;
        top = above.back()->root;
    }
}

/// Those that have to be solved together, as their chains share joints.
std::vector<IK_handle*> solvedWith(IK_handle* handle) {
    // Only chains of this kind are solved in common; any other handle stands alone.
    if (handle->kind != IK_MULTI) return {handle};
    std::vector<IK_handle*> together;
    std::vector<Dag_node*> joints = {DAG_get_first_instance(topOfChains(*handle))};
    std::unordered_set<const Dag_node*> seen(joints.begin(), joints.end());
    // The list grows while it is read, hence the index. With one chain from joint 1 to 4 and
    // another from 3 to 6, the search starts at 1, finds the first chain, adds joints 2 and 3, and
    // finds the second chain at 3.
    for (size_t i = 0; i < joints.size(); ++i)
        for (Dag_node* joint = joints[i]; joint; joint = DAG_get_next_instance(joint))
            for (IK_handle* each : IK_handles_at(joint, IK_HITEM_ROOT, IK_MULTI)) {
                together.push_back(each);
                // Noted by first instance, so a joint that several chains share is entered once
                // and the search comes to an end.
                for (Dag_node* next : AN_joint_chain(each->root, each->end_effector))
                    if (seen.insert(DAG_get_first_instance(next)).second)
                        joints.push_back(DAG_get_first_instance(next));
            }
    return together;
}

/// Of the whole skeleton: what stands beside the chains has its limits, too.
std::vector<Dag_node*> jointsAround(const std::vector<IK_handle*>& handles) {
    std::vector<Dag_node*> joints;
    std::unordered_set<const Dag_node*> seen;
    for (const IK_handle* handle : handles) {
        Dag_node* top = handle->root;
        // Goes on to the very top, past groups that are no joints, and keeps the last joint it
        // met.
        for (Dag_node* above = DAG_get_parent(top); above; above = DAG_get_parent(above))
            if (DAG_get_joint(above)) top = above;
        // Handles in the same skeleton lead to the same top, whose joints are listed once.
        if (!seen.insert(top).second) continue;
        DAG_for_each_below(top, [&](Dag_node* node) {
            if (DAG_get_joint(node)) joints.push_back(node);
        });
    }
    return joints;
}

/// Brings a chain after its handle's node, or the node after the chain.
class Solver final : public Dependent {
 public:
    // Every living solver is in `all`, where a merge looks for those to move. The destructor takes
    // it out again, so no pointer outlives its solver.
    explicit Solver(IK_handle* handle) : m_handle(handle) { all.insert(this); }
    ~Solver() override { all.erase(this); }

    // Builds the links anew from what the handle names now, so it has to be called again when the
    // root, end, curve or the end's parent changes. With `isSettled` the chain isn't marked to be
    // solved.
    void declare(bool isSettled = false) {
        m_links.clear();
        const bool isCompanion = IK_is_one_joint(m_handle);
        // Such a handle is left without links. A companion is read by the solver of the whole
        // chain instead.
        if (!m_handle->root || !m_handle->end_effector || isCompanion) return;
        read(m_handle->node);
        read(m_handle->curve);
        // Not the end itself: how that turns is for others to say, and they come behind this one.
        read(DAG_get_parent(m_handle->end_effector));
        if (const IK_handle* start = IK_spline_sibling(m_handle)) read(start->node);
        // The root stands for the whole chain as what this solver makes.
        m_links.emplace_front(*this, DependenceLink::Makes, m_handle->root);
        if (!isSettled) touch();
    }

    bool isThere() const override {
        const auto isHere = [](const Dag_node* node) { return node && !DAG_is_deleted(node); };
        // The node must still carry this very handle, as it may have been given another or none.
        return isHere(m_handle->node) && DAG_get_ik_handle(m_handle->node) == m_handle &&
               isHere(m_handle->root) && isHere(m_handle->end_effector) && !IK_is_one_joint(m_handle) &&
               (m_handle->kind != IK_SPLINE || isHere(m_handle->curve));
    }
    void letGoAtEnd() {
        // A spline handle's node tells a number along the curve and not a place, so comparing it
        // with the end would mean nothing.
        if (m_handle->kind != IK_SPLINE && isAtEnd(*m_handle)) m_handle->isTouched = false;
    }
    static inline std::unordered_set<Solver*> all;

 private:
    void read(const Dag_node* node) {
        if (node) m_links.emplace_front(*this, DependenceLink::Reads, node);
    }
    bool mayRun() const override { return isEnabled; }
    bool goesRound() const override { return true; }
    void forget(const void*) override { declare(); }
    void run() override {
        // The messages sent below may lead to handles being deleted. Their records have to last
        // until this is done with them.
        const qxHearthBase::RecordsStay stay;
        // One that nobody pulls at goes with the others.
        const std::vector<IK_handle*> handles =
            leads(*m_handle) ? solvedWith(m_handle) : std::vector{m_handle};
        std::vector<Dependent*> solvers;
        // This one run does the work for all handles that are solved together, so their solvers
        // are named, too.
        for (const IK_handle* each : handles) solvers.push_back(each->solver.get());
        runFor(solvers);
        // Limits come before the solve, so that it starts from a pose that is allowed.
        for (Dag_node* joint : jointsAround(handles))
            if (AN_joint_clamp_to_limits(joint, AN_ROTATIONS | AN_TRANSLATIONS)) MSG_send_dag_modified(joint);
        bool isMoved = false;
        // `solveMulti` sorts out by itself who leads, and moves nothing when nobody does.
        if (m_handle->kind == IK_MULTI)
            isMoved = solveMulti(handles);
        else if (leads(*m_handle))
            isMoved = m_handle->kind == IK_SINGLE ? solveSingle(*m_handle) : solveSpline(*m_handle);
        // Cleared after the solve, which still reads the mark, but before the messages: a listener
        // that pulls at a node sets it again, and that pull must not be lost.
        for (IK_handle* each : handles) each->isTouched = false;
        std::unordered_set<const Dag_node*> told;
        // Chains with the same root send one message for it.
        for (const IK_handle* each : handles)
            if (isMoved && told.insert(each->root).second) MSG_send_dag_modified(each->root);
        // Nodes come last, as they go to where the chain ends now. A listener may have taken the
        // handle off its node in the meantime, and then it is passed over.
        for (IK_handle* each : handles)
            if (DAG_get_ik_handle(each->node) == each) IK_handle_place(each);
    }

    IK_handle* const m_handle;
    std::forward_list<DependenceLink> m_links;
};

/// Of handles whose nodes an undo or redo has moved.
std::vector<std::shared_ptr<Dependent*>> replayed;

/// Where the chain came back as well, both stand as they did, and nobody pulls.
void onReplayed(int, bool) {
    // Waits for the end of the undo or redo, since a node may come back before its chain does. The
    // list is emptied first, so each entry is looked at once.
    for (const auto& solver : std::exchange(replayed, {}))
        if (*solver && (*solver)->isThere()) static_cast<Solver&>(**solver).letGoAtEnd();
}

void onNodeMoved(int, Dag_node* node, bool) {
    if (IK_handle* handle = DAG_get_ik_handle(node)) {
        // A move made by `IK_handle_place` is no pull. Marking it would make the chain follow a
        // node that has just followed the chain.
        if (!isPlacing) handle->isTouched = true;
        if (VO_undo_is_active() && handle->solver) replayed.push_back(handle->solver->handle());
        return;
    }
    for (IK_handle* handle : IK_handles_at(node, IK_HITEM_EE)) {
        if (!handle->solver || IK_is_one_joint(handle)) continue;
        // What an undo moved is settled, unless it has to be solved again.
        if (!handle->solver->isStale()) handle->isTouched = false;
        // Someone moved the end of a chain, so the handle's node has to come after it, or the
        // chain has to go back to its goal.
        handle->solver->touch();
    }
}

void onRegrouped(int code, Dag_node* node, bool) {
    // The links name the end's parent, which is now another one, so they are renewed before the
    // move is dealt with.
    for (IK_handle* handle : IK_handles_at(node, IK_HITEM_EE)) IK_follow(handle);
    onNodeMoved(code, node, true);
}

void onJointChanged(int, Dag_node* node) {
    // A changed joint, say one with new limits, can alter the result of each chain that passes
    // through it.
    for (const IK_handle* handle : IK_handles_through(node))
        if (handle->solver) handle->solver->touch();
}

void onListModified(int, int kind, void* item, MSG_NodeRoutine routine, void* data) {
    const IK_handle* handle = kind == ITEM_NODE ? DAG_get_ik_handle(static_cast<Dag_node*>(item)) : nullptr;
    // Moving a handle's node moves its chain, so the walk goes on at the root, provided that the
    // routine's answer for the root allows it.
    if (handle && handle->root && routine(data, handle->root))
        MSG_send_list_modified_nodes(ITEM_NODE, handle->root, routine, data);
}

}  // namespace

bool IK_set_enabled(bool enabled) {
    // Solvers refuse to run while switched off, so the graph is woken to deal with what was left.
    // The former state is returned for the caller to restore.
    if (Dependence* graph = enabled ? VO_getDependence() : nullptr) graph->wake();
    return std::exchange(isEnabled, enabled);
}

void IK_follow(IK_handle* handle, bool isSettled) {
    // The solver is made at the first call and kept. Later calls only renew its links.
    if (!handle->solver) handle->solver = std::make_shared<Solver>(handle);
    static_cast<Solver&>(*handle->solver).declare(isSettled);
    // The whole chain's handle goes by that of its root.
    IK_handle* whole = IK_is_one_joint(handle) ? IK_spline_sibling(handle) : nullptr;
    // The whole chain's solver reads the node of the start handle, so its links depend on the
    // companion as well.
    if (whole && !IK_is_one_joint(whole) && whole->solver)
        static_cast<Solver&>(*whole->solver).declare(isSettled);
}

std::vector<Dag_node*> IK_followers_of(const Dag_node* node) {
    std::vector<Dag_node*> followers;
    if (MO_performance.constraints.afterModification)
        for (const MO_constraint_s* each : CN_constraints_towards(node)) followers.push_back(each->source);
    if (!MO_performance.ik.afterModification) return followers;
    for (const IK_handle* each : IK_handles_at(node, IK_HITEM_EE)) followers.push_back(each->node);
    if (const IK_handle* handle = DAG_get_ik_handle(node); handle && handle->root && !handle->isDisabled) {
        // Without a hold on its node the chain leads, and the root follows only when the node
        // itself is picked as the active one.
        const Free free = freeOf(*handle);
        if (!free.position || !free.rotation || DAG_test_pick_word(node, PICK_ACTIVE))
            followers.push_back(handle->root);
    }
    return followers;
}

void IK_listen_for_moves() {
    MSG_connect_dag_modified(onNodeMoved);
    // Goals are measured at the rotate pivot, so shifting that counts as a move.
    MSG_connect_dag_pivot_modified([](int code, Dag_node* node) { onNodeMoved(code, node, true); });
    MSG_connect_dag_group_modified(onRegrouped);
    MSG_connect_joint_modified(onJointChanged);
    MSG_connect_undo_called(onReplayed);
    MSG_connect_redo_called(onReplayed);
    MSG_connect_list_modified_nodes(onListModified);
}

void VO_mergeHandles(VO_Merge& merge) {
    // Solvers from the scene that is merged in still belong to its graph and go over to the one in
    // use. The rest stay where they are.
    for (Solver* solver : Solver::all)
        if (&solver->graph() == merge.source.dependence.get()) solver->moveTo(*VO_getDependence());
}

// ---- Settings

bool IK_handle_set_goal_type(IK_handle* handle, IK_Goal goal) {
    if (!handle || handle->kind == IK_SINGLE) return false;
    if (goal.position || handle->wantsOrientation) change(handle, &IK_handle::wantsPosition, goal.position);
    IK_handle_set_orientation_goal(handle, goal.orientation);
    return true;
}

void IK_handle_set_orientation_goal(IK_handle* handle, bool on) {
    // Orientation can't be switched off when position isn't wanted either, as the handle would
    // have no goal left.
    if (!handle || handle->wantsOrientation == on || (!on && !handle->wantsPosition)) return;
    // The node first takes over the axes of the end, so the new goal is met from the start and the
    // chain doesn't jump.
    if (on && handle->end_effector)
        mo_lcl_axes_align(handle->node, mo_lcl_axes_compute(handle->end_effector));
    change(handle, &IK_handle::wantsOrientation, on);
}

namespace {

void setRotation(Dag_node* node, const Vector& degrees) {
    DagTransform transform = DAG_transform_get(node);
    // Sends no message; that is left to the callers, who may change the rotation more than once.
    if (Vector(transform.rotation) == degrees) return;
    std::copy_n(degrees.data(), 3, transform.rotation);
    DAG_transform_set(node, transform);
}

/// The node tells the plane that the chain lies in.
bool fitTwist(IK_handle& handle) {
    const auto turn = twistToChain(handle);
    // Differences within rounding count as fitted, so that placing a node again doesn't move it by
    // traces.
    if (!turn || std::abs(*turn) <= 1e-9) return false;
    Vector degrees = rotationOf(handle.node);
    degrees[handle.rotateOrder] += *turn;
    setRotation(handle.node, degrees);
    return true;
}

}  // namespace

void IK_handle_set_rotation_order(IK_handle* handle, int order) {
    if (!handle || handle->kind != IK_SINGLE) return;
    if (order < 0 || order > 2) order = 0;
    if (order == handle->rotateOrder) return;
    const qxHearthBase::RecordsStay stay;  // who hears of the first change may delete the handle
    const Vector before = rotationOf(handle->node);
    // Worked out before the order changes, as the old angles only make sense with the old order.
    const qxLinear::Normal vector(IK_plane_vector({before, handle->rotateOrder}));
    Vector rest = IK_angles_from_direction(vector, order), now = rest;
    // The direction gives two of the angles, and the twist moves to its new place: from order 0 to
    // 2, the angle at 0 goes to 2.
    rest[order] = handle->restRotation[handle->rotateOrder];
    now[order] = before[handle->rotateOrder];
    double degrees[3];
    std::copy_n(rest.data(), 3, degrees);
    change(handle, &IK_handle::restRotation, degrees);
    change(handle, &IK_handle::rotateOrder, order);
    // The changes above have been heard by others. The node may be gone by now, or its rotation
    // may belong to a constraint or animation.
    if (DAG_is_deleted(handle->node) || !freeOf(*handle).rotation) return;
    setRotation(handle->node, now);  // the same plane, told by the new order
    fitTwist(*handle);
    // One message for both steps, and none when the angles come out as they were.
    if (rotationOf(handle->node) != before) MSG_send_dag_modified(handle->node);
}

void IK_handle_set_disabled(IK_handle* handle, bool isDisabled) {
    if (!handle) return;
    const qxHearthBase::RecordsStay stay;  // who hears of the first change may delete the handle
    IK_handle* other = IK_spline_sibling(handle);
    const bool isStart = IK_is_one_joint(handle);
    // Switching off the whole chain's handle takes the start along, and switching on the start
    // takes the whole along. The other two ways leave the sibling alone: the chain can do without
    // its start handle, but the start is nothing without the chain.
    if (other && isDisabled != isStart) change(other, &IK_handle::isDisabled, isDisabled);
    change(handle, &IK_handle::isDisabled, isDisabled);
    // The node goes to where the chain stands now, so switching on doesn't pull the chain back to
    // an old goal.
    if (!isDisabled && !DAG_is_deleted(handle->node)) IK_handle_place(handle);
}

// ---- The node

void IK_handle_place(IK_handle* handle) {
    if (!handle || handle->kind == IK_SPLINE || !handle->root || !handle->end_effector) return;
    const Free free = freeOf(*handle);
    bool isMoved =
        free.position && DU_set_world_position(handle->node, MO_get_world_rotate_pivot(handle->end_effector));
    if (handle->kind == IK_MULTI)
        isMoved |=
            free.rotation && mo_lcl_axes_align(handle->node, mo_lcl_axes_compute(handle->end_effector));
    else
        isMoved |= free.position && free.rotation && fitTwist(*handle);
    // Without a move there is no message, which ends the round from chain to node and back.
    if (!isMoved) return;
    // The former value is put back afterwards, as listeners may place other nodes while this
    // message is under way.
    const bool wasPlacing = std::exchange(isPlacing, true);
    MSG_send_dag_modified(handle->node);
    isPlacing = wasPlacing;
}

void IK_handle_fit_rest_rotation(IK_handle* handle) {
    if (!handle || handle->kind != IK_SINGLE || !findReach(*handle)) return;
    const AN_Joint* root = AN_get_joint(handle->root);
    // Uses the root's resting rotation, where fitting the twist goes by the present one.
    const TikPlane plane = IK_rest_plane(*handle->reach, DAG_rotation_to_matrix(Vector(root->rotation.rest)));
    double degrees[3];
    std::copy_n(plane.degrees.data(), 3, degrees);
    // Axis and angles belong together: the angles tell the plane only when read with this axis.
    change(handle, &IK_handle::rotateOrder, plane.axis);
    change(handle, &IK_handle::restRotation, degrees);
    setRotation(handle->node, plane.degrees);
}
