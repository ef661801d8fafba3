// Walks over the scene graph and the layer tree. See tree_walker.h for what they have in common: `notAtEnd`, `current`,
// `next`, `prune`, `depth`, `path`, and the signals `entered` and `left`.
#pragma once
#include <vector>

#include "scene/layers/table.h"
#include "scene/node.h"
#include "scene/walks/tree_walker.h"

class DagNodeInstance;

struct DagLinks {
    static Dag_node* firstChild(const Dag_node* node) { return DAG_get_first_child(node); }
    static Dag_node* next(const Dag_node* node) { return node->next; }
};

/// Every node below a root. What lies in an instanced group is met once below each of its instances.
class DagWalker : public TreeWalker<Dag_node, DagLinks> {
 public:
    using TreeWalker::TreeWalker;

    /// The current node where the walk has met it.
    DagNodeInstance currentInstance() const;

    /// Passes by nodes that are further instances, with all below them; false at the end. A walk that calls it before
    /// each look at the current node meets everything once.
    bool skipNonFirstInstances();
    bool startAndSkip(Dag_node* root, bool walkRootSiblings = false);
};

/// Meets every instance, but what lies in an instanced group only below the first. Below its root it always looks.
class DagEachNodeOnceWalker : public DagWalker {
 public:
    DagEachNodeOnceWalker() = default;
    explicit DagEachNodeOnceWalker(Dag_node* root, bool walkRootSiblings = false)
        : DagWalker(root, walkRootSiblings) {}

    void start(Dag_node* root, bool walkRootSiblings = false);
    void nextSkipInstances();

 private:
    bool m_atRoot = true;
};

struct LayerLinks {
    static MO_Layer* firstChild(const MO_Layer* layer) { return layer->firstChild; }
    static MO_Layer* next(const MO_Layer* layer) { return layer->next; }
};

class LayerWalker : public TreeWalker<MO_Layer, LayerLinks> {
 public:
    using TreeWalker::TreeWalker;
    /// From a layer of the current universe.
    explicit LayerWalker(int number, bool walkRootSiblings = false);

    void restart(MO_Layer* root, bool walkRootSiblings = false) { start(root, walkRootSiblings); }
    int currentNumber() const { return current()->number; }
    bool currentIsFolder() const { return notAtEnd() && current()->has(LY_FOLDER); }
};

/// The places where one node appears in the scene: one for each combination of instances above it and its own.
class DagInstancePathIterator {
 public:
    explicit DagInstancePathIterator(Dag_node* node) { climbFrom(node); }

    bool notAtEnd() const { return !m_way.empty(); }
    void next();
    /// The node, or the instance of it that the iterator has come to.
    Dag_node* node() const { return m_way.front(); }
    /// From the node up to its root.
    const std::vector<Dag_node*>& way() const { return m_way; }
    /// Without a node at the end.
    DagNodeInstance current() const;

 private:
    void climbFrom(Dag_node* node);
    std::vector<Dag_node*> m_way;
};

/// How many levels lie below the node.
int DAG_get_subtree_depth(Dag_node* node);
