// The undoable edits of the graph: each takes a run of siblings, and a place for it.
#include "scene/edits.h"

#include <algorithm>
#include <vector>

#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/asks.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::TouchedAll;

namespace {

constinit bool groupMessages = true;

/// Where an edit puts things, seen from a node. The gap itself is looked up when the edit is done or redone.
struct Target {
    enum Where : uint8_t { LastBelow, FirstBelow, Behind, Instance };
    Dag_node* anchor;
    Where where;

    DagPlace place() const {
        switch (where) {
            case LastBelow:
                return DagPlace::lastBelow(anchor);
            case FirstBelow:
                return DagPlace::firstBelow(anchor);
            case Behind:
                return DagPlace::behind(anchor);
            case Instance:
                break;
        }
        return DagPlace::instanceOf(anchor);
    }
    bool isBelow() const { return where == LastBelow || where == FirstBelow; }
    Dag_node* parent() const { return isBelow() ? anchor : anchor->parent; }
};
template <class Visit>
void eachRecord(const Target& target, Visit visit) {
    visit(target.anchor);
}

/// What the three commands share.
template <class Command>
class GraphCommand : public ModelCommand<Command> {
 public:
    GraphCommand(qxUndo::Group* group, const DagRun& run, bool sendMessages, bool isMove = false)
        : ModelCommand<Command>(group), m_run(this, run), m_graph(sendMessages), m_isMove(isMove) {}

 protected:
    bool refreshed() const {
        dag_undo_refresh(m_run->first);
        return true;
    }
    /// The run is in the scene. When it was there before, it stands elsewhere in the world now.
    bool arrived() const {
        if (m_isMove) m_run->forEach(MSG_send_dag_modified);
        return refreshed();
    }
    /// What undo or redo moves isn't what the user has picked.
    void unpick() const { m_run->forEach(PK_unpick_node); }

    TouchedAll<DagRun> m_run;
    TalgorithmDag m_graph;

 private:
    const bool m_isMove;  ///< from one place of the scene to another: a prune, and then an insert
};

class InsertCommand final : public GraphCommand<InsertCommand> {
 public:
    InsertCommand(qxUndo::Group* group, const DagRun& run, const Target& target, bool isMove)
        : GraphCommand(group, run, true, isMove), m_target(this, target) {}
    bool apply() override {
        if (hasBeenDone()) unpick();
        m_graph.insert(*m_run, m_target->place());
        return arrived();
    }
    bool undo() override {
        m_graph.prune(*m_run);
        unpick();
        return refreshed();
    }

 private:
    TouchedAll<Target> m_target;
};

class PruneCommand final : public GraphCommand<PruneCommand> {
 public:
    PruneCommand(qxUndo::Group* group, const DagRun& run, bool isMove)
        : GraphCommand(group, run, true, isMove), m_place(this, DagPlace::of(run)) {}
    bool apply() override {
        if (hasBeenDone()) unpick();
        m_graph.prune(*m_run);
        return refreshed();
    }
    bool undo() override {
        unpick();
        m_graph.insert(*m_run, m_place->asOfNow());
        return arrived();
    }

 private:
    TouchedAll<DagPlace> m_place;
};

class GroupCommand final : public GraphCommand<GroupCommand> {
 public:
    GroupCommand(qxUndo::Group* group, const DagRun& run, const Target& target, bool keepWorldPosition,
                 bool sendMessages)
        : GraphCommand(group, run, sendMessages),
          m_old(this, DagPlace::of(run)),
          m_target(this, target),
          m_keepWorldPosition(keepWorldPosition) {}
    bool apply() override {
        m_graph.group(*m_run, m_target->place(), m_keepWorldPosition);
        return refreshed();
    }
    bool undo() override {
        m_graph.group(*m_run, *m_old, m_keepWorldPosition);
        return refreshed();
    }

 private:
    TouchedAll<DagPlace> m_old;
    TouchedAll<Target> m_target;
    bool m_keepWorldPosition;
};

/// Whether the run could go there without ending up below itself.
bool isPossible(const DagRun& run, const Target& target) {
    if (target.isBelow() && !DAG_is_group_type(target.anchor)) return false;
    bool hasChildren = false;
    bool holdsAnchor = false;
    run.forEach([&](const Dag_node* node) {
        hasChildren = hasChildren || DAG_get_first_child(node);
        holdsAnchor = holdsAnchor || node == target.anchor;
    });
    if (holdsAnchor) return false;

    // Instances share their children: what lies below one lies below all. Further up only groups can be met.
    for (Dag_node* above = target.parent(); above; above = hasChildren ? above->parent : nullptr) {
        const Dag_node* group = DAG_get_first_instance(above);
        bool isInRun = false;
        run.forEach([&](Dag_node* node) { isInRun = isInRun || DAG_get_first_instance(node) == group; });
        if (isInRun) return false;
    }
    return true;
}

/// Steps are kept, and what happens now isn't recorded.
bool canMisleadSteps() {
    const qxUndo::Manager& history = *qxUndo::getInstalledManager();
    return !qxHearthBase::undoGetGroup() &&
           (history.current() || history.isRunning() || history.canUndo() || history.canRedo());
}

/// A step that makes or deletes a group knows only of the children that it had then.
bool isInRecordedGroup(const Target& target) {
    if (!canMisleadSteps()) return false;  // whoever puts nodes into each other would look at all above each
    for (const Dag_node* above = target.parent(); above && above != VO_getWorld(); above = above->parent)
        if (above->lastUndoUse) return true;
    return false;
}

/// No step knows the node, nor the leaf that it may hold: none can be misled by where they go. It is so with what has just come to
/// a symmetric layer.
bool isNewToSteps(const Dag_node* node) {
    const Dag_node* held = DAG_is_not_group(node) ? nullptr : DAG_get_first_child(node);
    return !node->lastUndoUse && (!held || (DAG_is_not_group(held) && !held->next && !held->lastUndoUse));
}
bool isNewToSteps(const DagRun& run) {
    return run.first == run.last && isNewToSteps(run.first) &&
           !isInRecordedGroup({run.first, Target::Behind});
}

/// Beside a leaf is beside the pair that reflects it, never in there.
Target outsidePairs(const Target& target) {
    if (target.where != Target::Behind || MO_symm_state(target.anchor) != SymmetryState::Whole) return target;
    return {DAG_get_last_instance(target.anchor->parent), Target::Behind};
}

/// A reflected leaf that moves gets another pair where it comes to. The one that it was in doesn't stay behind.
void leavePair(const Target& target, Dag_node* leaf) {
    if (SymmetryPaused::now() || target.anchor == leaf || MO_symm_state(leaf) != SymmetryState::Whole) return;
    if (isPossible(DagRun(leaf, DagRange::Node), target)) MO_symm_instance_node(leaf);
}

/// What comes below a template becomes one.
void templateLike(Dag_node* parent, const DagRun& run) {
    if (DAG_get_templated(parent)) run.forEach([](Dag_node* node) { DAG_set_templated(node, true); });
}

/// A message handler may have deleted either meanwhile: nothing that is out of the scene gets back but by undo.
bool areThere(const Target& target, const Dag_node* node) {
    return target.anchor && node && !DAG_is_deleted(target.anchor) && !DAG_is_deleted(node);
}

/// After an edit. A whole list comes with what it brings: who moves one goes on along it.
void followLayers(const DagRun& run, DagRange range) {
    if (range == DagRange::List) return;
    for (Dag_node *node = run.first, *next; node; node = next) {
        next = node == run.last ? nullptr : node->next;  // a reflected leaf has no neighbours
        MO_symm_node_came(node);
    }
}

void insert(const Target& wanted, Dag_node* node, DagRange range) {
    if (!areThere(wanted, node)) return;
    const nesting::Postponed messages;
    leavePair(wanted, node);
    const Target target = outsidePairs(wanted);
    const DagRun run(node, range);
    if (!isPossible(run, target)) return;
    const bool isMove = !run.isLoose();
    if ((isMove && !isNewToSteps(run)) ||
        (target.where == Target::Instance && !isNewToSteps(target.anchor)) || isInRecordedGroup(target))
        dag_undo_rearranging();
    if (isMove) runCommand<PruneCommand>(run, isMove);
    templateLike(target.parent(), run);
    runCommand<InsertCommand>(run, target, isMove);
    followLayers(run, range);
}

void prune(Dag_node* node, DagRange range) {
    if (node) runCommand<PruneCommand>(DagRun(node, range), false);
}

/// Leaves that are shown reflected have no others.
bool hasInstancesBelow(Dag_node* node) {
    bool found = false;
    DAG_for_each_below(
        node, [&](Dag_node* below) { found |= DAG_is_instanced(below) && !DAG_get_symmetric(below); });
    return found;
}

/// These are commands of their own: an undo brings back the numbers that were there. Instances share their geometry, which
/// can't make up for different parents.
void keepWorldPlacement(const DagRun& run, Dag_node* newParent) {
    Dag_node* const oldParent = run.first->parent;
    if (oldParent == newParent) return;
    run.forEach([=](Dag_node* node) {
        if (!hasInstancesBelow(node)) sceneAsks.keepWorldPlacement(oldParent, newParent, node);
    });
}

void group(const Target& wanted, Dag_node* node, DagRange range, bool keepWorldPosition, bool sendMessages) {
    if (!areThere(wanted, node)) return;
    const nesting::Postponed messages;
    leavePair(wanted, node);
    const Target target = outsidePairs(wanted);
    const DagRun run(node, range);
    if (!isPossible(run, target)) return;
    if ((!run.isLoose() && !isNewToSteps(run)) || isInRecordedGroup(target)) dag_undo_rearranging();
    templateLike(target.parent(), run);
    if (keepWorldPosition) keepWorldPlacement(run, target.parent());
    runCommand<GroupCommand>(run, target, keepWorldPosition, sendMessages);
    followLayers(run, range);
}

Target below(Dag_node* group, bool append) {
    return {group, append ? Target::LastBelow : Target::FirstBelow};
}

}  // namespace

// ---- Insert

void DAG_insert_below(Dag_node* group, Dag_node* node) {
    insert({group, Target::LastBelow}, node, DagRange::Node);
}
void DAG_insert_below_ichain(Dag_node* group, Dag_node* node) {
    insert({group, Target::LastBelow}, node, DagRange::Instances);
}
void DAG_insert_below_list(Dag_node* group, Dag_node* node) {
    insert({group, Target::LastBelow}, node, DagRange::List);
}
void DAG_insert_beside(Dag_node* sibling, Dag_node* node) {
    insert({sibling, Target::Behind}, node, DagRange::Node);
}
void DAG_insert_beside_ichain(Dag_node* sibling, Dag_node* node) {
    insert({sibling, Target::Behind}, node, DagRange::Instances);
}
void DAG_insert_beside_list(Dag_node* sibling, Dag_node* node) {
    insert({sibling, Target::Behind}, node, DagRange::List);
}

void DAG_insert_instance(Dag_node* original, Dag_node* node) {
    if (DAG_get_type(node) == DAG_GROUP_EMPTY && !DAG_is_instanced(node))
        insert({original, Target::Instance}, node, DagRange::Node);
}

// ---- Prune

void DAG_prune_node(Dag_node* node) {
    prune(node, DagRange::Node);
}
void DAG_prune_ichain(Dag_node* node) {
    prune(node, DagRange::Instances);
}
void DAG_prune_list(Dag_node* node) {
    prune(node, DagRange::List);
}

// ---- Group

void DAG_set_group_messages(bool on) {
    groupMessages = on;
}
void DAG_group_general(Dag_node* parent, Dag_node* node, bool keepWorldPosition, bool append) {
    group(below(parent, append), node, DagRange::Node, keepWorldPosition, groupMessages);
}
void DAG_group_ichain_below(Dag_node* parent, Dag_node* node, bool append) {
    group(below(parent, append), node, DagRange::Instances, false, groupMessages);
}
void DAG_group_list_below(Dag_node* parent, Dag_node* node, bool keepWorldPosition, bool append) {
    group(below(parent, append), node, DagRange::List, keepWorldPosition, true);
}
void DAG_group_node_beside(Dag_node* sibling, Dag_node* node, bool keepWorldPosition) {
    group({sibling, Target::Behind}, node, DagRange::Node, keepWorldPosition, groupMessages);
}
void DAG_group_ichain_beside(Dag_node* sibling, Dag_node* node) {
    group({sibling, Target::Behind}, node, DagRange::Instances, false, groupMessages);
}
void DAG_group_list_beside(Dag_node* sibling, Dag_node* node, bool keepWorldPosition) {
    group({sibling, Target::Behind}, node, DagRange::List, keepWorldPosition, groupMessages);
}

// ---- Swap

namespace {

/// The instances of one node stay together and keep what they share; two of them change places in the row.
void swapInstances(const TalgorithmDag& graph, Dag_node* a, Dag_node* b) {
    const DagRun row(a, DagRange::Instances);
    std::vector<Dag_node*> nodes;
    row.forEach([&](Dag_node* node) { nodes.push_back(node); });
    std::swap(*std::ranges::find(nodes, a), *std::ranges::find(nodes, b));

    const DagPlace place = DagPlace::of(row);
    graph.prune(row);
    Dag_node* previous = nullptr;
    for (Dag_node* node : nodes) {
        node->prev = node->prevInstance = previous;
        if (previous) previous->next = previous->nextInstance = node;
        previous = node;
    }
    nodes.back()->next = nodes.back()->nextInstance = nullptr;
    if (nodes.front() != row.first) TalgorithmDag::moveChildren(row.first, nodes.front());
    graph.insert(DagRun(nodes.front(), nodes.back()), place.asOfNow());
    if (nodes.front() != row.first) TalgorithmDag::tellOfMovedChildren(nodes.front());
}

void swapRuns(const TalgorithmDag& graph, const DagRun& a, const DagRun& b) {
    const DagPlace placeOfA = DagPlace::of(a);
    graph.group(a, DagPlace::behind(b.first), false);
    if (placeOfA.next == b.first) return;
    if (placeOfA.prev == b.last) return graph.group(b, DagPlace::behind(a.first), false);
    graph.group(b, placeOfA, false);
}

}  // namespace

bool DAG_swap_nodes(Dag_node* a, Dag_node* b) {
    if (!a || !b || a == b || a->parent != b->parent) return false;
    if (!a->parent && DAG_get_first_sibling(a) != DAG_get_first_sibling(b)) return false;
    VO_undo_call_unsupported("DAG_swap_nodes");

    const TalgorithmDag graph(false);
    const DagRun runOfA(a, DagRange::Instances);
    const DagRun runOfB(b, DagRange::Instances);
    if (runOfA.first == runOfB.first)
        swapInstances(graph, a, b);
    else
        swapRuns(graph, runOfA, runOfB);

    for (Dag_node* node : {a, b}) {
        MSG_send_dag_pruned(node);
        MSG_send_dag_inserted(node);
    }
    return true;
}
