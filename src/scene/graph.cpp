/*
 * Cuts runs of siblings out of the linked graph and splices them into gaps. A DagPlace describes a
 * gap by its neighbours, and since these may change, it can be worked out anew from one anchor
 * node. Instances sit side by side as siblings and share what they hold, but the children's parent
 * pointers and lastChild belong to the first, so insert and prune hand them over when the first
 * one changes. Both finish the links before they send the inserted and pruned messages, and group
 * is a prune followed by an insert.
 */
#include "scene/graph.h"

#include "application/undo.h"
#include "events/events.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/contents.h"
#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/places/matrices.h"

// In siblings A, B1, B2, C with B1 and B2 instances, B2 gives B2 alone for Node, B1 to B2 for
// Instances, and B1 to C otherwise.
DagRun::DagRun(Dag_node* node, DagRange range) : first(node), last(node) {
    if (range == DagRange::Node) return;
    first = DAG_get_first_instance(node);
    last = range == DagRange::Instances ? DAG_get_last_instance(node) : DAG_get_last_sibling(node);
}

// ---- Places

DagPlace DagPlace::lastBelow(Dag_node* group) {
    DagPlace place;
    place.parent = DAG_get_first_instance(group);
    place.prev = DAG_get_last_child(group);
    return place;
}

DagPlace DagPlace::firstBelow(Dag_node* group) {
    DagPlace place;
    place.parent = DAG_get_first_instance(group);
    place.next = DAG_get_first_child(group);
    return place;
}

DagPlace DagPlace::behind(Dag_node* node) {
    DagPlace place;
    place.parent = node->parent;
    place.prev = DAG_get_last_instance(node);
    place.next = place.prev->next;
    return place;
}

DagPlace DagPlace::instanceOf(Dag_node* node) {
    DagPlace place = behind(node);
    place.isInstanceOfPrev = true;
    return place;
}

DagPlace DagPlace::of(const DagRun& run) {
    return {run.first->parent, run.first->prev, run.last->next, run.first->prevInstance != nullptr,
            run.last->nextInstance != nullptr};
}

Dag_node* DagPlace::anchor() const {
    if (isInstanceOfNext && !isInstanceOfPrev) return next;
    return prev ? prev : parent;
}

DagPlace DagPlace::asOfNow() const {
    DagPlace place = *this;
    if (anchor() == next) {
        // The gap in front of a first instance is read off that instance. If next is null as well,
        // there is nothing to look up and the place stays as it is.
        if (next) place.parent = next->parent, place.prev = next->prev;
        return place;
    }
    if (prev) {
        place.parent = prev->parent;
        place.next = prev->next;
    } else {
        place.parent = DAG_get_first_instance(parent);
        place.next = DAG_get_first_child(parent);
    }
    // Holds only while prev still has a later instance, thus for a gap inside a set of instances.
    place.isInstanceOfNext = isInstanceOfPrev && prev->nextInstance;
    return place;
}

// ---- Types

void TalgorithmDag::setTypeCode(Dag_node* node, uint32_t code) {
    node->typeWord = code | (node->typeWord & DAG_TEMPLATE_BIT);
    MSG_send_dag_type_changed(node);
}

void TalgorithmDag::setTemplated(Dag_node* node, bool templated) {
    node->typeWord = templated ? node->typeWord | DAG_TEMPLATE_BIT : node->typeWord & ~DAG_TEMPLATE_BIT;
    MSG_send_dag_templated(node, templated, 0);  // what lies below has a flag of its own
}

// ---- Links

namespace {

/// All instances of a group share its children.
void setFirstChild(Dag_node* group, Dag_node* child) {
    const uint32_t type = child ? DAG_GROUP : DAG_GROUP_EMPTY;
    // Runs forward only, so group must be the first instance. The type follows the contents: a
    // null child turns them all into empty groups, and the type is set only where it differs.
    for (Dag_node* instance = group; instance; instance = instance->nextInstance) {
        instance->down = child;
        if (DAG_get_type(instance) != type) TalgorithmDag::setTypeCode(instance, type);
    }
}

void shareContents(const DagRun& run, const Dag_node* source) {
    run.forEach([source](Dag_node* node) {
        node->down = source->down;
        TalgorithmDag::setTypeCode(node, DAG_get_type(source));
    });
}

bool isInstance(const DagPlace& place) {
    return place.isInstanceOfPrev || place.isInstanceOfNext;
}

/// Something at or below the nodes is picked, or follows what is.
bool havePickMarks(const DagRun& run) {
    bool found = false;
    run.forEach([&](const Dag_node* node) {
        found |= DAG_is_pick_word_set(node) || DAG_test_state(node, DAG_STATE_PICK_CHANGED);
    });
    return found;
}

/// Nodes that come back may follow what is picked; others only get marks from the group that they come to.
bool getPickMarks(const DagPlace& place) {
    return VO_undo_is_active() || isInstance(place) || DAG_test_pick_word(place.parent, ~PICK_COUNT);
}

}  // namespace

// The receiver must already share the contents, because the loop walks its children to set their
// parent. In insert, shareContents sees to that; in prune, the next instance shares them already.
void TalgorithmDag::moveChildren(Dag_node* from, Dag_node* to) {
    to->lastChild = from->lastChild;
    from->lastChild = nullptr;
    for (Dag_node* child = DAG_get_first_child(to); child; child = child->next) {
        child->parent = to;
        MO_mark_float_matrices_stale(child);
    }
    DAG_own_contents(to);
}

void TalgorithmDag::tellOfMovedChildren(const Dag_node* group) {
    std::vector<Dag_node*> children;
    // Gathered first because a listener may change the links; the parent test below then passes
    // over children that have left.
    for (Dag_node* child = DAG_get_first_child(group); child; child = child->next) children.push_back(child);
    for (Dag_node* child : children)
        if (child->parent == group) MSG_send_dag_modified(child);
}

void TalgorithmDag::insert(const DagRun& run, const DagPlace& place) const {
    run.first->prev = place.prev;
    run.last->next = place.next;
    if (place.prev) place.prev->next = run.first;
    if (place.next) place.next->prev = run.last;

    if (place.isInstanceOfPrev) {
        run.first->prevInstance = place.prev;
        place.prev->nextInstance = run.first;
    }
    if (place.isInstanceOfNext) {
        run.last->nextInstance = place.next;
        place.next->prevInstance = run.last;
    }
    if (place.isInstanceOfPrev) {
        shareContents(run, place.prev);
    } else if (place.isInstanceOfNext) {
        shareContents(run, place.next);
        moveChildren(place.next, run.first);
    }

    if (place.parent) {
        // Without a neighbour on a side, the run becomes the first or last child. The first child
        // is set in all instances of the parent, lastChild in the first alone.
        if (!place.prev) setFirstChild(place.parent, run.first);
        if (!place.next) place.parent->lastChild = run.last;
    }
    layer_set_reparenting(true);
    if (!PK_lists_empty() && (getPickMarks(place) || havePickMarks(run))) DAG_pick_flags_pending();
    // Who is told of one may walk along all.
    run.forEach([&](Dag_node* node) { node->parent = place.parent; });
    run.forEach([&](Dag_node* node) {
        MO_mark_float_matrices_stale(node);
        if (sendMessages) MSG_send_dag_inserted(node);
    });
    layer_set_reparenting(false);
    if (sendMessages) MSG_send_dag_inserted(run.first);
    if (place.isInstanceOfNext && !place.isInstanceOfPrev) tellOfMovedChildren(run.first);
}

void TalgorithmDag::prune(const DagRun& run) const {
    // Taken before any link is cut, because the steps below clear the very members it is read
    // from.
    const DagPlace place = DagPlace::of(run);
    if (place.parent) {
        if (!place.prev) setFirstChild(place.parent, place.next);
        if (!place.next) place.parent->lastChild = place.prev;
    }
    if (place.prev) place.prev->next = place.next;
    if (place.next) place.next->prev = place.prev;
    run.first->prev = nullptr;
    run.last->next = nullptr;

    // Only when instances stay behind. If the whole set leaves, it keeps its contents.
    if (isInstance(place)) {
        if (!place.isInstanceOfPrev) moveChildren(run.first, place.next);
        // When B2 leaves B1, B2, B3, this and the next line join B1 and B3; when B3 leaves, B2
        // gets null and is the last.
        if (place.isInstanceOfPrev) place.prev->nextInstance = run.last->nextInstance;
        if (place.isInstanceOfNext) place.next->prevInstance = run.first->prevInstance;
        run.first->prevInstance = nullptr;
        run.last->nextInstance = nullptr;
        run.forEach([](Dag_node* node) {
            node->down = nullptr;
            setTypeCode(node, DAG_GROUP_EMPTY);
        });
    }

    if (!PK_lists_empty() && (isInstance(place) || havePickMarks(run))) DAG_pick_flags_pending();
    run.forEach([](Dag_node* node) {
        node->parent = nullptr;
        node->state &= ~DAG_STATE_DOOMED;
    });
    run.forEach([this](Dag_node* node) {
        MO_mark_float_matrices_stale(node);
        if (sendMessages) MSG_send_dag_pruned(node);
    });
    if (place.isInstanceOfNext && !place.isInstanceOfPrev) tellOfMovedChildren(place.next);
}

void TalgorithmDag::group(const DagRun& run, const DagPlace& place, bool keepWorldPosition) const {
    if (sendMessages)
        run.forEach([=](Dag_node* node) { MSG_send_dag_group_modified_pre(node, keepWorldPosition); });

    DagPlace target = place;
    // A run may be sent right behind itself, but prune takes that node away. For A, B, C with B
    // going behind B, prev becomes A, and after the prune asOfNow finds C as next.
    if (target.prev == run.last) target.prev = run.first->prev;
    prune(run);
    insert(run, target.asOfNow());

    if (sendMessages)
        run.forEach([=](Dag_node* node) { MSG_send_dag_group_modified(node, keepWorldPosition); });
}
