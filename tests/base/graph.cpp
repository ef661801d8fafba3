/*
 * Runs a cycle search over small directed graphs held in a map from node to targets. The search
 * sees a graph through nodes() and outEdges(), and the counter in outEdges() shows how often it
 * asked. cycleFrom() starts a fresh search, so no visited nodes carry over between expectations.
 */
#include "base/graph.h"

#include <gmock/gmock.h>

#include <map>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Graph : qxUtil::DGraph<int> {
    std::map<int, std::vector<int>> edges;
    mutable int asked = 0;

    explicit Graph(std::map<int, std::vector<int>> edges) : edges(std::move(edges)) {}
    std::vector<int> nodes() const override {
        std::vector<int> result;
        for (const auto& [node, targets] : edges) result.push_back(node);
        return result;
    }
    std::vector<int> outEdges(const int& node) const override {
        ++asked;
        const auto found = edges.find(node);
        return found == edges.end() ? std::vector<int>() : found->second;
    }
};

std::vector<int> cycleFrom(int start, const Graph& graph) {
    return qxUtil::DGraphCycleSearch<int>(graph).findCycle(start);
}

TEST(Graph, FindsTheCycleAWalkRunsInto) {
    const Graph graph({{1, {2, 5}}, {2, {3}}, {3, {4}}, {4, {2}}, {5, {6, 6}}, {6, {}}, {7, {7}}});
    // Node 1 leads into the loop but is not on it, so the path starts at 2, and the closing node
    // is repeated.
    EXPECT_THAT(cycleFrom(1, graph), ElementsAre(2, 3, 4, 2));
    EXPECT_THAT(cycleFrom(3, graph), ElementsAre(3, 4, 2, 3));
    EXPECT_THAT(cycleFrom(7, graph), ElementsAre(7, 7));
    EXPECT_THAT(cycleFrom(5, graph), IsEmpty());
    EXPECT_THAT(cycleFrom(99, graph), IsEmpty());
    EXPECT_THAT(graph.inEdges(2), ElementsAre(1, 4));
}

TEST(Graph, FollowsTheLastEdgeFirst) {
    EXPECT_THAT(cycleFrom(1, Graph({{1, {2, 3}}, {2, {1}}, {3, {1}}})), ElementsAre(1, 3, 1));
}

TEST(Graph, LooksAtEveryNodeOnce) {
    Graph diamonds({});
    // Twenty diamonds in a row make 61 nodes, 0 to 60, but 2^20 paths; node 60 has no entry and so
    // no edges.
    for (int i = 0; i < 60; i += 3) {
        diamonds.edges[i] = {i + 1, i + 2};
        diamonds.edges[i + 1] = diamonds.edges[i + 2] = {i + 3};
    }
    qxUtil::DGraphCycleSearch<int> search(diamonds);
    EXPECT_THAT(search.findCycle(0), IsEmpty());
    EXPECT_EQ(search.reached().size(), 61U);
    EXPECT_EQ(diamonds.asked, 61);
}

}  // namespace
