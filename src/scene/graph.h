// The links of the scene graph: taking runs of siblings out of it and putting them in. Nothing here is recorded; the
// operations of edits.h are made of it. Whoever calls it directly makes sure that the history stays sound.
#pragma once
#include <vector>

#include "scene/edits.h"
#include "scene/node.h"

/// Siblings that move together, linked by `next`.
struct DagRun {
    Dag_node* first = nullptr;
    Dag_node* last = nullptr;

    DagRun() = default;
    DagRun(Dag_node* f, Dag_node* l) : first(f), last(l) {}
    DagRun(Dag_node* node, DagRange range);

    template <class Visit>
    void forEach(Visit visit) const {
        for (Dag_node* node = first; node;) {
            Dag_node* next = node == last ? nullptr : node->next;
            visit(node);
            node = next;
        }
    }
    /// Linked to each other only, not into a scene.
    bool isLoose() const { return !first->parent && !first->prev && !last->next; }
};

/// A gap between siblings.
struct DagPlace {
    Dag_node* parent = nullptr;  ///< first instance; null at the top level
    Dag_node* prev = nullptr;
    Dag_node* next = nullptr;
    // The run that goes there belongs to the instances before or behind it, and shares what they hold.
    bool isInstanceOfPrev = false;
    bool isInstanceOfNext = false;

    static DagPlace lastBelow(Dag_node* group);
    static DagPlace firstBelow(Dag_node* group);
    static DagPlace behind(Dag_node* node);      ///< never between the instances of a node
    static DagPlace instanceOf(Dag_node* node);  ///< the new last one
    static DagPlace of(const DagRun& run);       ///< where the run is now

    /// The node by which the gap is found again: the first of the instances, else the one before, else the group.
    Dag_node* anchor() const;
    /// The same gap after others have come or gone.
    DagPlace asOfNow() const;
};

template <class Visit>
void eachRecord(const DagRun& run, Visit visit) {
    visit(run.first);
    visit(run.last);
}
template <class Visit>
void eachRecord(const DagPlace& place, Visit visit) {
    visit(place.anchor());
}

/// The graph operations, and whether they announce what they do.
class TalgorithmDag {
 public:
    explicit TalgorithmDag(bool messages = true) : sendMessages(messages) {}
    bool sendMessages;

    /// Keeps the template flag.
    static void setTypeCode(Dag_node* node, uint32_t code);
    static void setTemplated(Dag_node* node, bool templated);

    /// The children of instances, or their geometry, belong to the first of them, which has become another.
    static void moveChildren(Dag_node* from, Dag_node* to);
    /// Behind that, when all links are whole: what lies in the group stands elsewhere in the world.
    static void tellOfMovedChildren(const Dag_node* group);

    void insert(const DagRun& run, const DagPlace& place) const;
    /// A node that leaves other instances behind becomes an empty group: the contents are theirs.
    void prune(const DagRun& run) const;
    /// Prunes and inserts. The place must lie outside the run. Listeners hear whether the nodes keep their place in the world,
    /// which the caller sees to.
    void group(const DagRun& run, const DagPlace& place, bool keepWorldPosition) const;
};

/// For nodes that were made, filled and linked to each other without recording it: each after the group it lies in and
/// after earlier instances, the top first. It counts as one command, which frees them all when the making stands undone.
void DAG_record_new_branch(std::vector<Dag_node*> nodes);
