/*
 * Gives leaves on symmetric layers their mirrored pairs and takes them away again as layers, nodes
 * and the history change. Nearly every operation first collects the nodes concerned with find()
 * and then edits them through makePairs(), removePairs() or MO_symm_assign_layer(), which end in
 * DAG_instance_node_symmetry(). Whether pairs may be made at all hangs on shared state: a count of
 * suspensions, and a switch that LiftedPairs turns off while it lives. During undo and redo the
 * layer changes are only noted in sets, and settled in one go when the replay has ended.
 * MO_symm_listen() has to run once for that and for mirrors to follow their originals.
 */
#include "scene/symmetry/symmetry_upkeep.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/os/system.h"
#include "events/events.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/symmetry/symmetry.h"
#include "scene/symmetry/symmetry_view.h"
#include "scene/undo.h"
#include "scene/walks/walkers.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::TouchedAll;

namespace {

constinit int suspensions = 0;
constinit bool creationAllowed = true;
constinit int refusedComers = 0;
// Filled by MO_symm_allow_at_leaf() while making is off without a suspension, and emptied by the
// outermost LiftedPairs.
std::vector<Dag_node*> waitingLeaves;  ///< that would have got their pairs while others were lifted

bool isOnSymmetricLayer(const Dag_node* node) {
    return LY_layer_effectively_symmetric_of(LY_node_layer_number(node));
}

/// Found first and edited afterwards: an edit changes the links that the walk goes along.
template <class Wanted>
std::vector<Dag_node*> find(Dag_node* top, bool inSiblings, Wanted wanted) {
    std::vector<Dag_node*> found;
    if (!top) return found;
    for (DagEachNodeOnceWalker walk(top, inSiblings); walk.notAtEnd(); walk.nextSkipInstances())
        if (wanted(walk.current())) found.push_back(walk.current());
    return found;
}

/// Most scenes know no symmetry: they aren't walked.
bool hasSymmetricLayer() {
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next())
        if (LY_layer_effectively_symmetric(walk.current())) return true;
    return false;
}

// Lonely and Astray leaves count too: their broken pair is replaced by a new one.
bool needsPair(const Dag_node* node) {
    return MO_symm_state(node) != SymmetryState::Whole && MO_symm_may_have_pair(node);
}

bool isMirror(const Dag_node* group) {
    return DAG_get_right_symmetric(group) && !DAG_get_left_symmetric(group) &&
           DAG_get_left_symmetric(group->prevInstance);
}

// The test for a previous instance lets only the first group of a chain through, so that the
// chain, which is deleted as a whole, is named once.
bool isEmptyPair(const Dag_node* node) {
    return DAG_get_symmetric(node) && !DAG_get_first_child(node) && !node->prevInstance;
}

void makePairs(const std::vector<Dag_node*>& leaves) {
    const nesting::Postponed messages;
    std::ranges::for_each(leaves, MO_symm_allow_at_leaf);
}

/// Of leaves, and those that hold nothing any more.
void removePairs(const std::vector<Dag_node*>& nodes) {
    const nesting::Postponed messages;
    for (Dag_node* node : nodes)
        if (isEmptyPair(node))
            DAG_delete_ichain(node);
        else
            MO_symm_instance_node(node);
}

}  // namespace

bool MO_symm_node_may_be_symmetric(const Dag_node* node) {
    if (DAG_get_type(node) == DAG_SHELL) return !qxOS::GetEnv("VOREL_DISABLE_SYMMETRIC_SHELLS");
    return DAG_kind(node).isGeometry;
}

bool MO_symm_may_have_pair(const Dag_node* node) {
    return MO_symm_node_may_be_symmetric(node) && isOnSymmetricLayer(node);
}

// The order of the tests matters: a symmetric group that isn't a left one makes the leaf Astray,
// and only behind a left one is the next instance looked at. A left group followed by a right one
// gives Whole, a left group followed by anything else gives Lonely.
SymmetryState MO_symm_state(const Dag_node* leaf) {
    const Dag_node* group = DAG_get_parent(leaf);
    if (!DAG_get_symmetric(group) || !MO_symm_node_may_be_symmetric(leaf)) return SymmetryState::None;
    if (!DAG_get_left_symmetric(group)) return SymmetryState::Astray;
    return DAG_get_right_symmetric(group->nextInstance) ? SymmetryState::Whole : SymmetryState::Lonely;
}

// ---- One leaf, or everything below a node

bool MO_symm_allow_at_leaf(Dag_node* leaf) {
    const SymmetryState state = MO_symm_state(leaf);
    if (!MO_symm_node_may_be_symmetric(leaf) || state == SymmetryState::Whole) return false;
    if (!creationAllowed) {
        // Under a suspension nothing needs to be remembered, as the last resume walks the whole
        // scene for leaves that need pairs.
        if (suspensions == 0) waitingLeaves.push_back(leaf);
        return false;
    }
    // What is left of a broken pair has to go first, or the leaf would be put into a new pair
    // inside the old group.
    if (state != SymmetryState::None) MO_symm_instance_node(leaf);
    return DAG_instance_node_symmetry(leaf, true);
}

bool MO_symm_instance_node(Dag_node* leaf) {
    return DAG_instance_node_symmetry(leaf, false);
}

void MO_symm_allow_subtree(Dag_node* node) {
    makePairs(find(node, false, needsPair));
}

void MO_symm_update_node(Dag_node* node) {
    const bool isGroup = DAG_is_group_type(node);
    removePairs(find(node, false, [=](const Dag_node* each) {
        if (isEmptyPair(each)) return true;
        // Below a group the layer doesn't matter and each pair goes; a single leaf keeps its pair
        // as long as its layer is symmetric.
        return MO_symm_state(each) != SymmetryState::None && (isGroup || !isOnSymmetricLayer(each));
    }));
}

// ---- Nodes that come to a layer

namespace {

/// The reflection goes elsewhere while its original stays: whoever reads it has to hear of that.
void reflectAnew(Dag_node* mirror) {
    MO_symm_mirror_transform(mirror);
    MSG_send_dag_modified(mirror);
}

}  // namespace

void MO_symm_assign_layer(Dag_node* node) {
    const nesting::Postponed messages;
    for (Dag_node* leaf : find(node, false, MO_symm_node_may_be_symmetric)) {
        if (!isOnSymmetricLayer(leaf)) {
            MO_symm_instance_node(leaf);
        } else if (MO_symm_state(leaf) != SymmetryState::Whole) {
            MO_symm_allow_at_leaf(leaf);
        } else {
            // The leaf alone has got the new layer so far. Its groups are put there too, before
            // the right one is reflected in the new plane. That nextInstance is the right group is
            // what the state Whole has just shown.
            layer_assign_instances(leaf->parent, leaf->layer);
            reflectAnew(leaf->parent->nextInstance);
        }
    }
}

namespace {

// Undo and redo know of the leaves that lay on a layer in their steps. Others have come for good, and are there when its layer
// switches: those that only return behind that are as their step has left them.
std::unordered_set<int> replayedLayers;
// These sets are only asked whether they contain a node that a walk has met. Their pointers aren't
// followed, so nodes that are deleted meanwhile may stay in them.
std::unordered_set<const Dag_node*> thereAtSwitch;
std::unordered_set<const Dag_node*> replayedStrays;
std::unordered_set<const Dag_node*> replayedLoners;

/// A layer isn't symmetric any more, on which these leaves had no reflection before either. They don't get one when it is again.
class LonersCommand final : public ModelCommand<LonersCommand> {
 public:
    LonersCommand(qxUndo::Group* group, const std::vector<Dag_node*>& loners)
        : ModelCommand(group), m_loners(this, loners) {}
    bool apply() override { return true; }
    // Only undo makes the layer symmetric again, so only undo has to name the leaves that
    // settleAfterReplay() must pass over.
    bool undo() override {
        replayedLoners.insert(m_loners->begin(), m_loners->end());
        return true;
    }
    size_t getNumBytesUsed() const override { return sizeof(*this) + m_loners->size() * sizeof(Dag_node*); }

 private:
    TouchedAll<std::vector<Dag_node*>> m_loners;
};

}  // namespace

void MO_symm_follow_layer(const MO_Layer* layer) {
    const nesting::Postponed messages;
    const auto leaves = find(VO_getWorld(), true, [=](const Dag_node* node) {
        return MO_symm_node_may_be_symmetric(node) && layer_node_in_layer(node, layer);
    });
    std::vector<Dag_node*> loners;
    // This has to come before the pairs are taken away, since afterwards all these leaves would
    // look like loners. Say a layer with A in a pair and B without one is switched off: only B is
    // noted. Undo brings A's pair back by its own step, and B stays without.
    std::ranges::copy_if(leaves, std::back_inserter(loners), [](const Dag_node* leaf) {
        return MO_symm_state(leaf) == SymmetryState::None && !isOnSymmetricLayer(leaf);
    });
    if (!loners.empty()) qxHearthBase::runCommand<LonersCommand>(loners);
    std::ranges::for_each(leaves, MO_symm_assign_layer);
}

// A layer number of 0 means that the group has none to pass on. A node of layer 3 that comes below
// a group of layer 5 gets 5, with its whole branch; below a group of layer 0 it keeps 3, and is
// reflected only if it is a leaf and layer 3 is symmetric.
void MO_symm_node_came(Dag_node* node) {
    if (refusedComers || SymmetryPaused::now() || DAG_is_deleted(node)) return;
    const int layer = LY_node_layer_number(MO_symm_parent(node));
    if (layer && layer != LY_node_layer_number(node)) {
        layer_assign_branch(node, layer);
        MO_symm_assign_layer(node);
    } else if (DAG_is_not_group(node)) {
        DAG_allow_symmetry_at_leaf(node, true);
    }
}

// ---- The whole scene

void MO_symm_allow_all() {
    makePairs(find(VO_getWorld(), true, [](const Dag_node* node) {
        return needsPair(node) && LY_symmetry_on_mark_of(LY_node_layer_number(node));
    }));
}

void MO_symm_remove_all() {
    removePairs(find(VO_getWorld(), true, [](const Dag_node* node) {
        const SymmetryState state = MO_symm_state(node);
        // A whole pair goes only by the mark of its layer, while broken and empty ones go whatever
        // their layer says.
        if (state == SymmetryState::Whole) return LY_symmetry_off_mark_of(LY_node_layer_number(node));
        return state != SymmetryState::None || isEmptyPair(node);
    }));
}

void MO_symm_refresh_layers() {
    if (hasSymmetricLayer()) makePairs(find(VO_getWorld(), true, needsPair));
}

bool MO_symm_update_layer_mirrors(int layer) {
    const auto mirrors = find(VO_getWorld(), true, [=](const Dag_node* node) {
        // The layer is asked of the leaf inside, not of the group.
        return isMirror(node) &&
               (layer == kAllLayers || LY_node_layer_number(DAG_get_first_child(node)) == layer);
    });
    const nesting::Postponed messages;
    std::ranges::for_each(mirrors, reflectAnew);
    return !mirrors.empty();
}

// ---- Suspension

namespace {

/// False for a permission that nobody waits for.
template <int& prohibitions>
bool count(bool allow) {
    const int before = prohibitions;
    // The count stays at 0 when more is allowed than was forbidden. From 0, allowing gives max(0,
    // -1) = 0 and the answer false; forbidding gives 1 and true.
    prohibitions = std::max(0, prohibitions + (allow ? -1 : 1));
    creationAllowed = suspensions == 0;
    return prohibitions != before;
}

/// What the count says.
void follow() {
    if (suspensions == 0) return MO_symm_refresh_layers();
    if (hasSymmetricLayer())
        removePairs(find(VO_getWorld(), true, [](const Dag_node* node) {
            return MO_symm_state(node) != SymmetryState::None && isOnSymmetricLayer(node);
        }));
}

}  // namespace

bool MO_symm_suspend() {
    count<suspensions>(false);
    if (suspensions > 1) return false;
    follow();
    return true;
}

bool MO_symm_resume() {
    // The count before is needed: 0 afterwards may come from 1, where the pairs return, or from 0,
    // where nothing was suspended. After two suspensions the first resume goes from 2 to 1 and
    // answers false, the second from 1 to 0 and brings the pairs back.
    const int before = suspensions;
    count<suspensions>(true);
    if (before != 1) return false;
    follow();
    return true;
}

bool MO_symm_set_creation_allowed(bool allowed) {
    return std::exchange(creationAllowed, allowed);
}

void LiftedPairs::lift(Dag_node* node) {
    if (!node) return;
    m_branches.push_back(node);
    // The leaves are kept for the destructor, and have to be found before the pairs go: afterwards
    // nothing tells them from leaves that never had one.
    const auto leaves =
        find(node, false, [](const Dag_node* each) { return MO_symm_state(each) != SymmetryState::None; });
    removePairs(leaves);
    m_leaves.insert(m_leaves.end(), leaves.begin(), leaves.end());
}

LiftedPairs::~LiftedPairs() {
    // A program that heard of the change may have switched the layers of others.
    if (m_before) {
        const auto waiting = std::exchange(waitingLeaves, {});
        m_leaves.insert(m_leaves.end(), waiting.begin(), waiting.end());
    }
    // They needn't lie in the branches any more: instances may have shared them with others.
    std::erase_if(m_leaves, [](const Dag_node* leaf) { return DAG_is_deleted(leaf) || !needsPair(leaf); });
    // Leaves that had pairs get them back even if an outer one still forbids making any. The old
    // setting is back before the branches are walked, so new leaves found there wait for the outer
    // one.
    MO_symm_set_creation_allowed(true);
    makePairs(m_leaves);
    MO_symm_set_creation_allowed(m_before);
    for (Dag_node* branch : m_branches)
        if (!DAG_is_deleted(branch)) MO_symm_allow_subtree(branch);
}

// ---- For commands

namespace {

using CountRoutine = bool (*)(bool allow);

class AllowSymmetryCommand final : public ModelCommand<AllowSymmetryCommand> {
 public:
    AllowSymmetryCommand(qxUndo::Group* group, CountRoutine routine, bool value)
        : ModelCommand(group), m_routine(routine), m_value(value) {}
    bool apply() override {
        m_hasCounted = m_routine(m_value);
        return true;
    }
    bool undo() override {
        // An allowance that changed nothing mustn't be undone: at a count of 0 that would add a
        // prohibition which nobody asked for.
        if (m_hasCounted) m_routine(!m_value);
        return true;
    }

 private:
    CountRoutine m_routine;
    bool m_value;
    bool m_hasCounted = false;
};

void run(CountRoutine routine, bool value) {
    qxHearthBase::runCommand<AllowSymmetryCommand>(routine, value);
}

}  // namespace

void DAG_allow_symmetry(bool value) {
    run(count<suspensions>, value);
    // This stays outside the command, whose undo only counts back: the pairs made or removed here
    // are undoable edits of their own.
    follow();
}

void DAG_allow_symmetry_node(Dag_node* node, bool value) {
    if (value) return MO_symm_allow_subtree(node);
    // MO_symm_update_node() would leave a single leaf on a symmetric layer in its pair, so it is
    // taken out here.
    if (DAG_is_not_group(node)) MO_symm_instance_node(node);
    MO_symm_update_node(node);
}

void DAG_allow_symmetry_at_leaf(Dag_node* leaf, bool value) {
    if (!value)
        MO_symm_instance_node(leaf);
    else if (MO_symm_may_have_pair(leaf))
        MO_symm_allow_at_leaf(leaf);
}

void DAG_allow_symmetry_layer_callback(bool value) {
    run(count<refusedComers>, value);
}

// ---- Who calls

namespace {

void settleAfterReplay() {
    // All four sets are emptied before anything else, even if nothing is to be done, so that the
    // next replay begins with none.
    const auto layers = std::exchange(replayedLayers, {});
    const auto there = std::exchange(thereAtSwitch, {});
    const auto strays = std::exchange(replayedStrays, {});
    const auto loners = std::exchange(replayedLoners, {});
    if (layers.empty() && strays.empty()) return;
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Postponed messages;
    for (Dag_node* leaf : find(VO_getWorld(), true, [&](const Dag_node* node) {
             return MO_symm_node_may_be_symmetric(node) && !loners.contains(node) &&
                    (MO_symm_state(node) != SymmetryState::None) != isOnSymmetricLayer(node) &&
                    (strays.contains(node) ||
                     (there.contains(node) && layers.contains(LY_node_layer_number(node))));
         }))
        MO_symm_assign_layer(leaf);
}

void followTheOriginal(Dag_node* node) {
    // During undo and redo the transform isn't worked out anew, because its earlier changes are
    // steps of the history themselves.
    if (isMirror(node) && !VO_undo_is_active()) MO_symm_mirror_transform(node);
}

}  // namespace

void MO_symm_layer_switched(int layer) {
    if (!VO_undo_is_active()) return;
    // Only the first switch of a replay takes the picture of the scene. Leaves that return between
    // it and later switches are thus left as their steps made them.
    if (replayedLayers.empty()) {
        const auto leaves = find(VO_getWorld(), true, MO_symm_node_may_be_symmetric);
        thereAtSwitch = {leaves.begin(), leaves.end()};
    }
    replayedLayers.insert(layer);
}
void MO_symm_stray_moved(const Dag_node* node) {
    replayedStrays.insert(node);
}

void MO_symm_listen() {
    MO_symm_listen_for_leaves();
    MSG_connect_dag_modified([](int, Dag_node* node, bool) { followTheOriginal(node); });
    MSG_connect_dag_group_modified([](int, Dag_node* node, bool) { followTheOriginal(node); });
    const auto whenEnded = [](int, bool ended) {
        if (ended) settleAfterReplay();
    };
    MSG_connect_undo_called(whenEnded);
    MSG_connect_redo_called(whenEnded);
    MSG_connect_post_retrieve([](int) { MO_symm_refresh_layers(); });
}
