// Control nodes as the kernel keeps them. They are made for a whole shape at once, the first time somebody asks for one, and
// brought up to date whenever they are entered: the shape's arrays may have been edited, or moved, since.
#pragma once
#include <memory>
#include <utility>
#include <vector>

#include "nurbs/records.h"
#include "nurbs/vertices.h"

namespace nurbs {

/// One direction of a shape, as far as it tells which control point is which.
struct KnotRow {
    int degree = 0;
    bool isPeriodic = false;
    std::vector<double> knots;

    int points() const { return static_cast<int>(knots.size()) - degree + 1; }
    int spans() const { return points() - degree; }
};

/// For each node of a row the place it had before, -1 for new ones. `gone` is told as in reports.
std::vector<int> formerPlaces(const KnotRow& before, const KnotRow& after, Vertices report, int gone = -1);

/// Nodes in blocks, so that they keep their address. A shape shares them with the undo steps that keep some for it.
template <class Node>
struct NodePool {
    std::vector<std::unique_ptr<Node[]>> blocks;
    std::vector<Node*> spare;

    void provide(size_t count) {
        if (spare.size() >= count) return;
        const size_t missing = count - spare.size();
        blocks.push_back(std::make_unique<Node[]>(missing));
        for (size_t i = missing; i-- > 0;) spare.push_back(&blocks.back()[i]);
    }
    Node* take() {
        Node* node = spare.back();
        spare.pop_back();
        *node = Node{};
        return node;
    }
};

template <class Node>
struct NodeStore {
    std::shared_ptr<NodePool<Node>> pool = std::make_shared<NodePool<Node>>();
    std::vector<Node*> order;  ///< along u first; a curve is one row
    KnotRow u, v;              ///< as the nodes last saw them
    const void* arrays[3] = {};
    int stride = 0;

    int columns() const { return static_cast<int>(u.knots.size()); }

    /// Gives the nodes their new places, told by their former ones, and answers those that have none.
    std::vector<Node*> rearrange(const std::vector<int>& formerU, const std::vector<int>& formerV) {
        std::vector<Node*> grid;
        grid.reserve(formerU.size() * formerV.size());
        std::vector<char> stays(order.size());
        size_t added = 0;
        for (const int j : formerV)
            for (const int i : formerU) {
                const bool isNew = i < 0 || j < 0;
                const size_t former = isNew ? 0 : static_cast<size_t>(j) * columns() + i;
                grid.push_back(isNew ? nullptr : order[former]);
                isNew ? void(++added) : void(stays[former] = true);
            }
        pool->provide(added);
        for (Node*& node : grid)
            if (!node) node = pool->take();
        std::vector<Node*> left;
        for (size_t i = 0; i < order.size(); ++i)
            if (!stays[i]) left.push_back(order[i]);
        order.swap(grid);
        return left;
    }
};

void tellDeleted(zq_cnode* node);
void tellDeleted(zq_snode* node);
void tellReturned(zq_cnode* node);
void tellReturned(zq_snode* node);
void tellFreed(zq_cnode* node);
void tellFreed(zq_snode* node);

/// Who stands by the nodes hears of it, and the pool gets them back.
template <class Node>
void dropNodes(NodePool<Node>& pool, const std::vector<Node*>& nodes) {
    for (Node* node : nodes) {
        tellFreed(node);
        *node = Node{};
        pool.spare.push_back(node);
    }
}

std::pair<KnotRow, KnotRow> rowsOf(const zq_spline& spline);
std::pair<KnotRow, KnotRow> rowsOf(const zq_surface& surface);

/// The shape's own nodes as its arrays are now. Null when it has none.
zq_cnodes* currentNodes(zq_spline& spline);
zq_snodes* currentNodes(zq_surface& surface);
/// Tells the nodes that these points went, ascending, as they were counted before.
void pointsRemoved(zq_spline& spline, const std::vector<int>& points);
/// Connects the nodes to each other and to the shape's numbers.
void linkNodes(zq_cnodes& nodes, zq_spline& spline);
void linkNodes(zq_snodes& nodes, zq_surface& surface);

}  // namespace nurbs

struct zq_cnodes : nurbs::NodeStore<zq_cnode> {};
struct zq_snodes : nurbs::NodeStore<zq_snode> {};
