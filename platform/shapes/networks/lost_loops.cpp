// Loops that were left open though something must lie in them.
#include <algorithm>
#include <map>
#include <numeric>
#include <utility>

#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {

namespace {

/// Whether a loop was left open that must be a face, as one of its curves has none at all. A rim round what isn't finished yet has more
/// sides, or turns outwards. Two that nothing tells apart, as on both sides of a stem, hang together and pass their common curves twice.
bool isLost(const Graph& graph, const Face& loop) {
    constexpr size_t kFewSides = 4;
    std::map<int, int> without;
    for (const Side& side : loop.sides)
        if (const int edge = side.parts[0].edge; graph.edges[edge].faces[0] < 0) ++without[edge];
    const bool areTwo = std::ranges::count_if(without, [](const auto& its) { return its.second == 2; }) > 1;
    return !without.empty() && loop.sides.size() <= (areTwo ? 2 : 1) * kFewSides &&
           std::accumulate(loop.turns.begin(), loop.turns.end(), 0.) > 0;
}

/// A curve on which nothing lies, though others go on behind its ends. Lines between corners may wait for others.
bool hasNoFace(const Graph& graph, const Edge& edge) {
    constexpr size_t kCrossing = 3;
    return edge.faces[0] < 0 && std::ranges::all_of(edge.vertices, [&](int vertex) {
               return graph.vertices[vertex].ends.size() >= kCrossing &&
                      isRunThrough(graph, graph.vertices[vertex]);
           });
}

/// Whether something lies beside a closed curve, but not all round it.
bool hasBareOutline(const Graph& graph) {
    struct Outline {
        std::map<int, int> ends;  // at each crossing
        bool isBare = false, isUsed = false;
    };
    std::map<int, Outline> outlines;
    for (const Edge& edge : graph.edges) {
        Outline& its = outlines[edge.source];
        for (const int vertex : edge.vertices) ++its.ends[vertex];
        (edge.faces[0] < 0 ? its.isBare : its.isUsed) = true;
    }
    return std::ranges::any_of(outlines, [](const auto& known) {
        const auto& [source, its] = known;
        return source >= 0 && its.isBare && its.isUsed &&
               std::ranges::all_of(its.ends, [](const auto& end) { return end.second == 2; });
    });
}

/// It leads from within one curve to within another, as lines do between outlines.
bool leadsAcross(const Graph& graph, int number) {
    constexpr double kRunsOn = 0.9999;
    return std::ranges::all_of(graph.edges[number].vertices, [&](int v) {
        std::vector<Vector> others;
        for (const auto& end : graph.vertices[v].ends)
            if (end.first != number) others.push_back(graph.wayFrom(end));
        return std::ranges::any_of(others, [&](const Vector& way) {
            return std::ranges::any_of(others, [&](const Vector& on) { return dot(way, on) < -kRunsOn; });
        });
    });
}

/// Whether crossings tell little of how a loop turns: planes of some that follow each other stand at an angle, as at a wall round a corner.
bool isRoundCorner(const Graph& graph, const Face& loop) {
    constexpr double kSamePlane = 0.7;
    return std::ranges::any_of(loop.sides, [&](const Side& side) {
        const Edge& edge = graph.edges[side.parts[0].edge];
        const Vertex &from = graph.vertices[edge.vertices[0]], &to = graph.vertices[edge.vertices[1]];
        return from.isFolded || to.isFolded ||
               std::abs(dot(carried(*edge.curve, from.normal, false), to.normal)) < kSamePlane;
    });
}

/// No surface ends along a curve that others run on across, but where it is smooth, and its rim turns outwards.
bool isHole(const Graph& graph, const Face& loop) {
    return std::ranges::any_of(loop.sides,
                               [&](const Side& side) { return leadsAcross(graph, side.parts[0].edge); }) &&
           isRoundCorner(graph, loop);
}

}  // namespace

void closeWalls(Graph& graph) {
    constexpr size_t kFewSides = 4;
    std::vector<Face> open = std::exchange(graph.leftOpen, {});
    for (Face& loop : open) {
        const auto isHalfOpen = [&](const Side& side) {
            return graph.edges[side.parts[0].edge].faces[1] < 0;
        };
        const auto isAcross = [&](const Side& side) { return leadsAcross(graph, side.parts[0].edge); };
        const bool isFace =
            isHole(graph, loop) && std::ranges::all_of(loop.sides, isHalfOpen) &&
            (loop.sides.size() <= kFewSides || std::ranges::count_if(loop.sides, isAcross) == 2);
        isFace ? takeFace(graph, std::move(loop)) : graph.leftOpen.push_back(std::move(loop));
    }
}

void findLost(Graph& graph) {
    graph.loopsLost = static_cast<int>(std::ranges::count_if(
        graph.leftOpen, [&](const Face& loop) { return isLost(graph, loop) || isHole(graph, loop); }));
    if (graph.loopsLost == 0)
        graph.loopsLost = hasBareOutline(graph) || std::ranges::any_of(graph.edges, [&](const Edge& its) {
                              return hasNoFace(graph, its);
                          });
}

}  // namespace curvenet
