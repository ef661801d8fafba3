/*
 * Turns nodes into groups whose contents can be shared, makes instances of them, and ends the
 * sharing again. PassContentsCommand does the central step in both directions: contents, type,
 * children and most hangers go from a node to a child below it, or come back. DAG_instance_node
 * first makes sure of such a group, then adds an empty copy as a further instance.
 * MO_expand_instances walks down a branch and replaces the shared children of each later instance
 * with copies.
 */
#include "scene/copies/instances.h"

#include <utility>

#include "events/events.h"
#include "scene/asks.h"
#include "scene/copies/clone_map.h"
#include "scene/copies/copies.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/hanging/hangers.h"
#include "scene/look/colour.h"
#include "scene/places/construction_plane.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "scene/walks/walkers.h"
#include "system/nesting.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

constexpr int kDeepest = 99;

/// Hangers that belong to the node's own place, not to what it holds.
constexpr int32_t kStaying[] = {HL_LOCAL_ROTATE, HL_CONST_PLANE_TRANSFORM, HL_JOINT,
                                HL_CONSTRAINTS,  HL_CLUSTER_MEMBER,        HL_SCALE_ROTATION};

/// Passes what a node holds, with its hangers, to an empty child that goes below it, or takes it back.
class PassContentsCommand final : public ModelCommand<PassContentsCommand> {
 public:
    // One command serves for making and removing; m_make gives the direction, and undo runs the
    // other one.
    PassContentsCommand(qxUndo::Group* group, Dag_node* node, Dag_node* child, bool make)
        : ModelCommand(group), m_node(this, node), m_child(this, child), m_make(make) {}
    bool apply() override { return change(m_make); }
    bool undo() override { return change(!m_make); }

 private:
    bool change(bool make) {
        const TalgorithmDag graph(false);
        if (make) {
            // The contents pass before the child is inserted. The other way round, the child would
            // be among the children that moveChildren hands to the child itself. For the same
            // reason the way back prunes the child first.
            pass(m_node, m_child);
            graph.insert({m_child, m_child}, DagPlace::lastBelow(m_node));
            passHangers(m_node, m_child);
            MSG_send_dag_instanced(m_node, m_child);
        } else {
            graph.prune({m_child, m_child});
            pass(m_child, m_node);
            passHangers(m_child, m_node);
            MSG_send_dag_uninstanced(m_child, m_node);
        }
        dag_undo_refresh(m_node);
        return true;
    }

    /// What others have hung on the receiver stays there. A box was computed for each of the two.
    static void passHangers(Dag_node* from, Dag_node* to) {
        // The staying hangers of both sides are taken off before the swap, so that it can't carry
        // them across, and are put back at the end.
        const std::vector<Hanger*> ofFrom = takeStaying(from), ofTo = takeStaying(to);
        std::swap(from->hangers, to->hangers);
        // After the swap, `from` has what the receiver had before, and this loop gives it back. If
        // both had a bounding box, the receiver's old one is removed and the one that came with
        // the contents stays.
        while (Hanger* hanger = from->hangers) {
            const bool isBox = hanger->type == HL_BOUNDING_BOX;
            if (isBox && MO_find_hanger(to->hangers, HL_BOUNDING_BOX)) {
                from->hangers = MO_remove_hanger(from->hangers, hanger);
                continue;
            }
            from->hangers = MO_unlink_hanger(from->hangers, hanger);
            to->hangers = MO_hanger_insert_sorted(to->hangers, hanger);
        }
        for (Hanger* hanger : ofFrom) from->hangers = MO_hanger_insert_sorted(from->hangers, hanger);
        for (Hanger* hanger : ofTo) to->hangers = MO_hanger_insert_sorted(to->hangers, hanger);
    }
    static std::vector<Hanger*> takeStaying(Dag_node* node) {
        std::vector<Hanger*> taken;
        for (const int32_t type : kStaying)
            while (Hanger* hanger = MO_find_hanger(node->hangers, type)) {
                node->hangers = MO_unlink_hanger(node->hangers, hanger);
                taken.push_back(hanger);
            }
        return taken;
    }

    static void pass(Dag_node* from, Dag_node* to) {
        to->down = std::exchange(from->down, nullptr);
        // The type must be read from the giver before the next line makes that an empty group.
        TalgorithmDag::setTypeCode(to, DAG_get_type(from));
        TalgorithmDag::setTypeCode(from, DAG_GROUP_EMPTY);
        TalgorithmDag::moveChildren(from, to);
    }

    Touched<Dag_node> m_node;
    Touched<Dag_node> m_child;
    bool m_make;
};

void run(Dag_node* node, Dag_node* child, bool make) {
    dag_undo_rearranging();
    qxHearthBase::runCommand<PassContentsCommand>(node, child, make);
}

}  // namespace

bool DAG_make_instance_group(Dag_node* node, Dag_node* child, bool force) {
    if (!node) return false;
    if (DAG_is_instanced(node) || (DAG_is_group_type(node) && !force)) return true;
    // Example: at depth 60, a subtree depth of 38 gives 98 and passes, while 39 gives 99 and is
    // refused. The check comes before the first change, so a refusal leaves the scene as it was.
    if (static_cast<int>(DAG_get_depth(node)) + DAG_get_subtree_depth(node) >= kDeepest) return false;

    MO_symm_instance_node(node);  // pairs are for leaves, and this is becoming a group
    if (!child) {
        child = DAG_new_node(nullptr);
        MO_clear_created_in_cplane(child);
    }
    // The child now holds what is seen, so it starts out with the display and colour of the node.
    DAG_copy_display(node, child);
    DAG_copy_colour(node, child);
    run(node, child, true);
    return true;
}

bool DAG_remove_instance_group(Dag_node* node) {
    Dag_node* child = DAG_get_first_child(node);
    // With a second child, or with other instances sharing the child, the contents couldn't go
    // back into this one node.
    if (!child || child->next || DAG_is_instanced(node)) return false;
    DAG_set_templated(node, DAG_get_templated(child));
    run(node, child, false);
    // By now the child is empty and out of the graph, so deleting it doesn't take the contents
    // along.
    DAG_delete_node(child);
    return true;
}

Dag_node* DAG_instance_node(Dag_node* node, bool force, const MO_DupOptions* options) {
    const nesting::Postponed messages;
    if (!DAG_make_instance_group(node, nullptr, force)) return nullptr;
    Dag_node* instance = DAG_copy_empty_node(node, options);
    DAG_insert_instance(node, instance);
    return instance;
}

namespace {

// Gives one instance its own children by copying it, moving the copy's children below it and
// deleting the emptied copy. If the copy fails, the instance goes on sharing.
void giveOwnChildren(Dag_node* instance) {
    dag_copy_registry_acquire();  // with what others keep with the nodes
    Dag_node* copy = DAG_copy_node(instance);
    // The node map is copied out because the clone map ends on the next line, while goOverToCopies
    // needs the pairs later.
    const qxDMD::AttributeCloneMap::Nodes copies = qxDMD::getAttributeCloneMap()->nodeMap();
    qxDMD::endAttributeCloneMap();
    if (!copy) return;
    dag_undo_rearranging();
    // Read before the prune, which takes the instance out of its chain; afterwards it shows where
    // to insert it again.
    Dag_node* before = instance->prevInstance;
    DAG_prune_node(instance);  // which leaves the contents to the others
    DAG_insert_beside(before, instance);
    DAG_insert_below_list(instance, DAG_get_first_child(copy));
    sceneAsks.goOverToCopies(instance, copies);
    DAG_delete_node(copy);
}

}  // namespace

void MO_expand_instances(Dag_node* group) {
    const nesting::Postponed messages;
    LiftedPairs pairs;
    pairs.lift(group);
    std::vector<Dag_node*> open{group};
    while (!open.empty()) {
        Dag_node* node = open.back();
        open.pop_back();
        if (DAG_get_symmetric(node)) continue;
        // The first of a chain has no previous instance and so keeps the originals. Children are
        // read after this step, so the walk goes on into the new copies and also ends sharing
        // further down.
        if (DAG_get_prev_instance(node)) giveOwnChildren(node);
        for (Dag_node* child = DAG_get_first_child(node); child; child = child->next) open.push_back(child);
    }
}
