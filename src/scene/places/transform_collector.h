// Rides along with a walk over the scene and knows where its current node stands, without a look at what lies above:
//
//     DagWalker walk(root);
//     for (const DagIteratorTransformCollector way(walk); walk.notAtEnd(); walk.next())
//         use(walk.current(), way.matrix());
//
// Matrices count from the walk's root, its own transform included. The collector must not outlive the walker.
#pragma once
#include <vector>

#include "scene/places/world_matrices.h"
#include "scene/walks/walkers.h"

class DagIteratorTransformCollector {
 public:
    explicit DagIteratorTransformCollector(DagWalker& walker) : m_walker(walker) {
        walker.entered.connect(&m_client, this, &DagIteratorTransformCollector::onEntered);
        walker.left.connect(&m_client, this, &DagIteratorTransformCollector::onLeft);
        for (const Dag_node* node : walker.path()) enter(node);
    }
    DagIteratorTransformCollector(const DagIteratorTransformCollector&) = delete;
    DagIteratorTransformCollector& operator=(const DagIteratorTransformCollector&) = delete;

    /// The identity at the end of the walk.
    const qxLinear::AffineMatrix& matrix() const { return m_matrices.back(); }
    /// The identity, then one for each node on the walker's way.
    const std::vector<qxLinear::AffineMatrix>& matrices() const { return m_matrices; }

 private:
    void enter(const Dag_node* node) { m_matrices.push_back(MO_local_affine(node) * matrix()); }
    void onEntered() { enter(m_walker.current()); }
    void onLeft() { m_matrices.pop_back(); }

    qxRTB::SignalClient m_client;
    DagWalker& m_walker;
    std::vector<qxLinear::AffineMatrix> m_matrices{qxLinear::AffineMatrix()};
};
