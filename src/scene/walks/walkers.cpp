/*
 * Settles which instances the walks look below, and finds the places of a node by climbing parent
 * links. Pruning acts on the next step alone, so a skip is a prune followed by a step. The path
 * iterator rebuilds the upper end of its way as it moves on.
 */
#include "scene/walks/walkers.h"

#include <algorithm>

#include "scene/layers/layers.h"
#include "scene/places/instance.h"

DagNodeInstance DagWalker::currentInstance() const {
    return DagNodeInstance(path());
}

bool DagWalker::skipNonFirstInstances() {
    while (notAtEnd() && current()->prevInstance) {
        prune();
        next();
    }
    return notAtEnd();
}

bool DagWalker::startAndSkip(Dag_node* root, bool walkRootSiblings) {
    start(root, walkRootSiblings);
    return skipNonFirstInstances();
}

void DagEachNodeOnceWalker::start(Dag_node* root, bool walkRootSiblings) {
    DagWalker::start(root, walkRootSiblings);
    m_atRoot = true;
}

void DagEachNodeOnceWalker::nextSkipInstances() {
    // A root that is itself a further instance still has its contents walked. The flag falls with
    // the first step, so siblings of the root are not exempt.
    if (!m_atRoot && notAtEnd() && current()->prevInstance) prune();
    m_atRoot = false;
    next();
}

LayerWalker::LayerWalker(int number, bool walkRootSiblings)
    : LayerWalker(LY_get_layer(number), walkRootSiblings) {}

void DagInstancePathIterator::climbFrom(Dag_node* node) {
    for (; node; node = node->parent) m_way.push_back(node);
}

// The highest group with an instance left moves on; what lay above it starts over.
void DagInstancePathIterator::next() {
    // Searched from the root down. With the way n, g, top, where only g has a next instance h, g
    // and top are erased and h with its parents is added behind n.
    const auto movesOn = std::find_if(m_way.rbegin(), m_way.rend(), DAG_get_next_instance);
    if (movesOn == m_way.rend()) return m_way.clear();

    Dag_node* instance = (*movesOn)->nextInstance;
    m_way.erase(movesOn.base() - 1, m_way.end());
    climbFrom(instance);
}

DagNodeInstance DagInstancePathIterator::current() const {
    return DagNodeInstance(std::vector(m_way.rbegin(), m_way.rend()));
}

int DAG_get_subtree_depth(Dag_node* node) {
    int deepest = -1;
    for (DagWalker walk(node); walk.skipNonFirstInstances(); walk.next())
        deepest = std::max(deepest, walk.depth());
    return deepest;
}
