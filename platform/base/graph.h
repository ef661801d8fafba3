// Directed graphs that compute their edges when asked, and the search for a cycle in them.
#pragma once
#include <algorithm>
#include <functional>
#include <set>
#include <vector>

namespace qxUtil {

template <class Node, class Less = std::less<Node>>
class DGraph {
 public:
    virtual ~DGraph() = default;

    virtual std::vector<Node> nodes() const = 0;
    /// Where the edges of the node lead; a target twice when two edges lead there.
    virtual std::vector<Node> outEdges(const Node& node) const = 0;
    /// The nodes with an edge to this one. A graph that keeps its edges both ways overrides it.
    virtual std::vector<Node> inEdges(const Node& node) const {
        std::vector<Node> sources = nodes();
        std::erase_if(sources, [&](const Node& source) { return !hasEdge(source, node); });
        return sources;
    }
    virtual bool hasEdge(const Node& from, const Node& to) const {
        const std::vector<Node> targets = outEdges(from);
        return std::any_of(targets.begin(), targets.end(), [&](const Node& node) { return same(node, to); });
    }

 protected:
    static bool same(const Node& a, const Node& b) { return !Less()(a, b) && !Less()(b, a); }
};

template <class Node, class Less = std::less<Node>>
class DGraphCycleSearch {
 public:
    explicit DGraphCycleSearch(const DGraph<Node, Less>& graph) : m_graph(graph) {}

    /// The first cycle found among what the start leads to, as a walk that ends where it began. Empty when
    /// there is none. The last edge of a node is followed first.
    std::vector<Node> findCycle(const Node& start);
    /// Every node that searches have finished with. No cycle can be reached from them.
    const std::set<Node, Less>& reached() const { return m_reached; }

 private:
    struct Step {
        Node node;
        std::vector<Node> targets;
    };

    const DGraph<Node, Less>& m_graph;
    std::set<Node, Less> m_reached;
};

template <class Node, class Less>
std::vector<Node> DGraphCycleSearch<Node, Less>::findCycle(const Node& start) {
    std::vector<Step> path;
    std::set<Node, Less> onPath;
    const auto enter = [&](const Node& node) {
        path.push_back({node, m_graph.outEdges(node)});
        onPath.insert(node);
    };

    if (!m_reached.contains(start)) enter(start);
    while (!path.empty()) {
        if (path.back().targets.empty()) {
            m_reached.insert(path.back().node);
            onPath.erase(path.back().node);
            path.pop_back();
            continue;
        }
        const Node next = path.back().targets.back();
        path.back().targets.pop_back();
        if (onPath.contains(next)) {
            std::vector<Node> cycle{next};
            for (auto step = path.rbegin(); Less()(step->node, next) || Less()(next, step->node); ++step)
                cycle.push_back(step->node);
            cycle.push_back(next);
            std::reverse(cycle.begin(), cycle.end());
            return cycle;
        }
        // What is finished leads to no cycle: going there again would take a time that doubles with every
        // diamond.
        if (!m_reached.contains(next)) enter(next);
    }
    return {};
}

}  // namespace qxUtil
