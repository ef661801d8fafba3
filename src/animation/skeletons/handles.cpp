/*
 * Keeps track of which handles use which nodes, and makes, changes, deletes and finds handles. The
 * lookups share handlesOf, whose keys are built from a handle's own fields, so its entries have to
 * go before root, end or curve change and are made anew afterwards. A new handle is listed, gets a
 * node in the scene and is passed to IK_follow; later changes of its chain and its deletion run as
 * commands that can be undone. Deleted handles stay listed while the history holds them, and the
 * finding functions leave them out through isInScene.
 */
#include "animation/skeletons/handles.h"

#include <algorithm>
#include <array>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "animation/skeletons/joints.h"
#include "animation/skeletons/solving.h"
#include "application/value_commands.h"
#include "base/os/memory.h"
#include "events/deletions.h"
#include "events/events.h"
#include "scene/contents.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/undo.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

// ---- Which handles know a node

namespace {

/// What a node is for a handle, beside IK_Role.
constexpr uint32_t kCurve = 4;

/// A node may have very many handles, and is asked for those of one kind that have one use for it.
struct Use {
    IK_Kind kind;
    uint32_t role;
    uint64_t age;
    // Compared in the order of the fields: kind, role, age. So the handles of one kind and role
    // stand together in the map, the eldest first, which eachUse relies on.
    auto operator<=>(const Use&) const = default;
};
/// Handles that the history holds are listed, too.
std::unordered_map<const Dag_node*, std::map<Use, IK_handle*>> handlesOf;

struct Named {
    Dag_node*& node;
    uint32_t role;
};
std::array<Named, 3> nodesOf(IK_handle* handle) {
    return {{{handle->root, IK_HITEM_ROOT}, {handle->end_effector, IK_HITEM_EE}, {handle->curve, kCurve}}};
}

void list(IK_handle* handle) {
    static constinit uint64_t last = 0;
    // Age 0 means not listed yet. A handle that is listed again keeps its number, and with it its
    // rank.
    if (!handle->age) handle->age = ++last;
    // A handle of a single joint gets two entries under that joint, one for each role.
    for (const auto& [node, role] : nodesOf(handle))
        if (node) handlesOf[node].emplace(Use{handle->kind, role, handle->age}, handle);
}

// Finds the entries by the fields as they are now, so it has to run before these change.
void unlist(IK_handle* handle) {
    for (const auto& [node, role] : nodesOf(handle)) {
        const auto known = handlesOf.find(node);
        if (known == handlesOf.end()) continue;
        known->second.erase({handle->kind, role, handle->age});
        if (known->second.empty()) handlesOf.erase(known);
    }
}

std::vector<IK_handle*> handlesAlong(const Dag_node* curve) {
    // A copy, as callers list and unlist handles while they go through it. Handles held by the
    // history are included.
    std::vector<IK_handle*> handles;
    if (const auto known = handlesOf.find(curve); known != handlesOf.end())
        for (const auto& [use, handle] : known->second)
            if (use.role == kCurve) handles.push_back(handle);
    return handles;
}

void onNodeDestroyed(int, Dag_node* node) {
    // The entry is taken out whole before the fields are cleared, so the handles listed there keep
    // no pointer to the dead node. Entries under a handle's other nodes stay valid, since a key
    // doesn't contain the nodes.
    const auto known = handlesOf.extract(node);
    if (!known) return;
    for (const auto& [use, handle] : known.mapped()) {
        for (const Named& named : nodesOf(handle))
            if (named.node == node) named.node = nullptr;
        IK_follow(handle);
    }
}

/// What the node held is on another one now: the curve, but not the joint.
void onInstanced(int, Dag_node* node, Dag_node* instance) {
    for (IK_handle* handle : handlesAlong(node)) {
        unlist(handle);
        handle->curve = instance;
        list(handle);
        IK_follow(handle);
    }
}

bool isInScene(const IK_handle* handle) {
    // A handle taken out by DeleteHandleCommand still points to its node, but the node no longer
    // holds it.
    return !DAG_test_state(handle->node, DAG_STATE_DELETED) && DAG_get_ik_handle(handle->node) == handle;
}

void freeHandle(IK_handle* handle) {
    unlist(handle);
    handle->solver.reset();  // steps that go now may take the joints along
    qxHearthBase::undoForget(handle);
    qx::freeRecord(handle);
}

}  // namespace

/// Without its curve a handle has nothing to do.
static void onNodeDeleted(int, Dag_node* node) {
    if (VO_undo_is_active()) return;
    for (const IK_handle* handle : handlesAlong(node))
        if (isInScene(handle)) DAG_delete_node(handle->node);
}

void IK_listen() {
    MSG_connect_dag_deleted(onNodeDeleted);
    MSG_connect_dag_destroyed(onNodeDestroyed);
    MSG_connect_dag_instanced(onInstanced);  // and when that is taken back
    IK_listen_for_moves();
    IK_listen_for_copies();
}

// ---- Life

namespace {

constexpr uint32_t kRotations = 0x7, kTranslations = 0x38;

/// Takes a handle out of the scene, and from its root what the handle alone needed there.
class DeleteHandleCommand final : public ModelCommand<DeleteHandleCommand> {
 public:
    DeleteHandleCommand(qxUndo::Group* group, IK_handle* handle)
        : ModelCommand(group),
          m_node(this, handle->node),
          m_handle(this, handle),
          m_root(this, handle->root) {
        const AN_Joint* joint = AN_get_joint(handle->root);
        if (!joint) return;
        // Only bits that are set now are remembered, so undo brings back just those: with 0x5
        // limited, apply clears 0x5 and undo sets 0x5. A root that is no joint leaves both masks
        // 0.
        m_limited = handle->kind == IK_SINGLE ? joint->limited & kRotations : 0;
        m_moves = IK_is_one_joint(handle) ? joint->moves & kTranslations : 0;
    }
    ~DeleteHandleCommand() override {
        // If the command was last done and not undone, the node no longer holds the handle, and
        // the command has to free it. After an undo it belongs to its node again.
        if (lastWasDoIt()) freeHandle(m_handle);
    }
    bool apply() override {
        api_notify_ik_handle_deleted(m_handle);
        DAG_put_contents(m_node, DAG_GROUP_EMPTY, nullptr);
        if (AN_Joint* joint = AN_get_joint(m_root)) {
            joint->limited &= ~m_limited;
            joint->moves &= ~m_moves;
        }
        dag_undo_refresh(m_node);
        return true;
    }
    bool undo() override {
        DAG_put_contents(m_node, DAG_IK_HANDLE, m_handle);
        if (AN_Joint* joint = AN_get_joint(m_root)) {
            joint->limited |= m_limited;
            joint->moves |= m_moves;
        }
        dag_undo_refresh(m_node);
        return true;
    }

 private:
    Touched<Dag_node> m_node;
    Touched<IK_handle> m_handle;
    Touched<Dag_node> m_root;
    uint32_t m_limited = 0, m_moves = 0;
};

void removeHandle(Dag_node* node) {
    IK_handle* handle = DAG_get_ik_handle(node);
    if (!handle) return;
    // A whole spline chain takes its root's companion along; a companion that is removed leaves
    // the chain's handle in place.
    IK_handle* companion = IK_is_one_joint(handle) ? nullptr : IK_spline_sibling(handle);
    qxHearthBase::runCommand<DeleteHandleCommand>(handle);
    if (companion) DAG_remove_contents(companion->node);
}

}  // namespace

extern constinit const DAG_Contents DAG_ikHandleContents = {
    .free = [](Dag_node*, void* handle) { freeHandle(static_cast<IK_handle*>(handle)); },
    .belongTo = [](Dag_node* node, void* handle) { static_cast<IK_handle*>(handle)->node = node; },
    .remove = removeHandle,
};

void announceChange(IK_handle* handle) {
    const qxHearthBase::RecordsStay stay;
    const bool wasTouched = handle->isTouched;
    MSG_send_dag_modified(handle->node);
    // Its node tells where the chain ends, and does so anew. The others' nodes lead theirs.
    if (handle->kind == IK_SPLINE) handle->isTouched = wasTouched;
}

IK_handle* IK_handle_new(Dag_node* root, Dag_node* endEffector, IK_Kind kind, Dag_node* curve) {
    if (!AN_get_joint(root) || !AN_get_joint(endEffector)) return nullptr;
    auto* handle = qx::newRecord<IK_handle>();
    handle->kind = kind;
    handle->root = root;
    handle->end_effector = endEffector;
    handle->curve = curve;
    // Listed only once kind and nodes are set, since they make up the keys.
    list(handle);
    DAG_insert_beside(VO_getWorld(), DAG_new_ik_handle_node(handle));
    IK_follow(handle);
    return handle;
}

void IK_register_handle(IK_handle* handle, bool isSettled) {
    // A handle without an age gets the next number here, so the order of the calls decides which
    // is elder.
    list(handle);
    IK_follow(handle, isSettled);
}

namespace {

struct Chain {
    Dag_node *root, *end, *curve;
};
template <class Visit>
void eachRecord(const Chain& chain, Visit visit) {
    visit(chain.root);
    visit(chain.end);
    visit(chain.curve);
}
// Serves both directions of ChainCommand: the values differ, the steps don't.
void setChain(const Chain& chain, IK_handle* handle) {
    unlist(handle);
    handle->root = chain.root;
    handle->end_effector = chain.end;
    handle->curve = chain.curve;
    list(handle);
    IK_follow(handle);
}
using ChainCommand = qxHearthBase::SetCommand<setChain>;

Chain chainOf(const IK_handle* handle) {
    return {handle->root, handle->end_effector, handle->curve};
}

}  // namespace

void IK_put_chain(IK_handle* handle, Dag_node* root, Dag_node* curve) {
    if (handle)
        qxHearthBase::runCommand<ChainCommand>(handle, chainOf(handle),
                                               Chain{root, handle->end_effector, curve});
}

void IK_leave_joint(const Dag_node* joint) {
    // Goes through a copy, because each command lists its handle anew. A handle of a single joint
    // comes once and loses root and end in one step.
    for (IK_handle* handle : IK_handles_at(joint)) {
        Chain chain = chainOf(handle);
        for (Dag_node** each : {&chain.root, &chain.end})
            if (*each == joint) *each = nullptr;
        qxHearthBase::runCommand<ChainCommand>(handle, chainOf(handle), chain);
    }
}

// ---- Finding them

namespace {

/// Calls `visit` with the elder handles of each kind and role, the newest first, until it answers true.
template <class Visit>
void eachUse(const Dag_node* joint, uint32_t roles, uint32_t kinds, uint64_t age, Visit visit) {
    const auto known = handlesOf.find(joint);
    if (known == handlesOf.end()) return;
    for (const IK_Kind kind : {IK_SINGLE, IK_MULTI, IK_SPLINE})
        for (const uint32_t role : {IK_HITEM_EE, IK_HITEM_ROOT}) {
            if (!(kinds & kind) || !(roles & role)) continue;
            // The entries from `first` up to `at` have this kind and role and are older than
            // `age`. With ages 3, 5 and 9 and a limit of 9, the walk visits 5, then 3. An answer
            // of true ends only this run; the next role or kind still follows. `visit` must not
            // change handlesOf, or the iterators may become invalid.
            const auto first = known->second.lower_bound({kind, role, 0});
            auto at = known->second.lower_bound({kind, role, age});
            while (at != first)
                if (IK_handle* handle = (--at)->second; isInScene(handle) && visit(handle)) break;
        }
}

}  // namespace

std::vector<IK_handle*> IK_handles_at(const Dag_node* joint, uint32_t roles, uint32_t kinds) {
    std::vector<IK_handle*> found;
    eachUse(joint, roles, kinds, UINT64_MAX,
            [&](IK_handle* handle) { return found.push_back(handle), false; });
    // The runs come one by one, each newest first; sorting by age merges them and puts a handle
    // found in both roles next to itself, as unique needs.
    std::ranges::sort(found, std::ranges::greater(), &IK_handle::age);
    found.erase(std::unique(found.begin(), found.end()), found.end());  // some begin where they end
    return found;
}

IK_handle* IK_item_find_handle(const Dag_node* joint, uint32_t kinds, uint32_t roles,
                               const IK_handle* after) {
    IK_handle* newest = nullptr;
    eachUse(joint, roles, kinds, after ? after->age : UINT64_MAX, [&](IK_handle* handle) {
        // The first handle of a run is its newest, so one look at each run is enough, and the
        // newest of these wins.
        if (!newest || handle->age > newest->age) newest = handle;
        return true;
    });
    return newest;
}

IK_handle* IK_item_one_joint_handle(const Dag_node* joint) {
    const std::vector<IK_handle*> handles = IK_handles_at(joint);
    const auto found = std::ranges::find_if(handles, IK_is_one_joint);
    return found == handles.end() ? nullptr : *found;
}

std::vector<IK_handle*> IK_collect_branch_handles(Dag_node* node) {
    std::vector<IK_handle*> handles;
    DAG_for_each_below(node, [&](const Dag_node* each) {
        if (IK_handle* handle = IK_item_ee_handle(each)) handles.push_back(handle);
    });
    return handles;
}

std::vector<IK_handle*> IK_collect_world_handles() {
    std::vector<IK_handle*> handles;
    for (const Dag_node* node = VO_getWorld(); node; node = DAG_get_next(node))
        if (IK_handle* handle = DAG_get_ik_handle(node)) handles.push_back(handle);
    return handles;
}

bool IK_world_has_handles() {
    const Dag_node* node = VO_getWorld();
    while (node && !DAG_get_ik_handle(node)) node = DAG_get_next(node);
    return node;
}

// ---- Spline handles

IK_handle* IK_spline_sibling(const IK_handle* handle) {
    if (!handle || handle->kind != IK_SPLINE) return nullptr;
    for (IK_handle* other : IK_handles_at(handle->root, IK_HITEM_ROOT))
        if (other != handle) return other;
    return nullptr;
}

namespace {

/// The handle whose chain begins where this one's ends.
IK_handle* nextOnChain(const IK_handle* handle) {
    // Companions begin here too, but their chain ends where it begins, so they are passed over.
    for (IK_handle* next : IK_handles_at(handle->end_effector, IK_HITEM_ROOT, IK_SPLINE))
        if (!IK_is_one_joint(next) && next != handle) return next;
    return nullptr;
}

}  // namespace

bool IK_spline_on_chain(const IK_handle* a, const IK_handle* b) {
    if (!a || !b || a->kind != IK_SPLINE || b->kind != IK_SPLINE) return false;
    // Roots are compared, not handles, so b may also be the companion of a chain that is reached.
    // With chains A to C and C to F, the second is on the first's, but not the other way round.
    for (; a; a = nextOnChain(a))
        if (a->root == b->root) return true;
    return false;
}

void IK_spline_handles_delete(const std::vector<IK_handle*>& handles) {
    std::vector<Dag_node*> nodes;
    // Keeps a node from being collected twice, and ends a walk where an earlier one has already
    // been.
    std::unordered_set<const IK_handle*> taken;
    for (IK_handle* handle : handles) {
        // A handle of a root alone stands for the chain that begins there.
        IK_handle* whole = IK_is_one_joint(handle) ? IK_spline_sibling(handle) : handle;
        if (taken.insert(handle).second) nodes.push_back(handle->node);
        if (!whole || whole->kind != IK_SPLINE) continue;
        for (IK_handle* next = nextOnChain(whole); next && taken.insert(next).second;
             next = nextOnChain(next))
            nodes.push_back(next->node);
    }
    // Deleted only now, since deleting on the way would cut the links that nextOnChain follows.
    for (Dag_node* node : nodes) DAG_delete_node(node);
}
