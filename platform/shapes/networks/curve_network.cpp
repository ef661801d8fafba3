#include "shapes/networks/curve_network.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "base/os/tasks.h"
#include "shapes/networks/closed_face.h"
#include "shapes/networks/drawn_sources.h"
#include "shapes/networks/edge_measure.h"
#include "shapes/networks/folds.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/strips.h"
#include "shapes/networks/turns.h"

using namespace curvenet;

namespace {
/// Of each face, which it numbers. A hole has the number of the face that it is in.
std::vector<std::vector<int>> curvesRound(Graph& graph, std::span<const int> numbers) {
    std::vector<std::vector<int>> loops(graph.faces.size());
    for (size_t i = 0; i < loops.size(); ++i) {
        graph.faces[i].loop = graph.faces[i].holeIn < 0 ? static_cast<int>(i) : graph.faces[i].holeIn;
        std::set<int> curves;
        for (const Side& side : graph.faces[i].sides)
            for (const Part& part : side.parts)
                if (const int source = graph.edges[part.edge].source; source >= 0)
                    curves.insert(numbers[source]);
        loops[i].assign(curves.begin(), curves.end());
    }
    return loops;
}

/// Of each face, by its number.
std::vector<std::vector<NetworkStretch>> stretchesRound(const Graph& graph, std::span<const int> numbers) {
    std::vector<std::vector<NetworkStretch>> loops(graph.faces.size());
    for (size_t i = 0; i < loops.size(); ++i)
        for (const Side& side : graph.faces[i].sides)
            for (const Part& part : side.parts) {
                const Edge& edge = graph.edges[part.edge];
                if (edge.source >= 0) loops[i].push_back({numbers[edge.source], edge.from, edge.to});
            }
    return loops;
}

/// Divides the faces until each part has four sides. Round several holes not every way to do that leaves room for all.
void divideFaces(Graph& graph) {
    constexpr std::ptrdiff_t kFewAttempts = 3, kMostAttempts = 8, kMuch = 2400;
    const auto holes = std::ranges::count_if(graph.faces, [](const Face& face) { return face.holeIn >= 0; });
    if (holes == 0) return cutFaces(graph), addMiddles(graph);
    const Graph whole = std::move(graph);
    const auto most = std::clamp<std::ptrdiff_t>(kMuch / holes, kFewAttempts, kMostAttempts);
    std::ptrdiff_t fewest = -1;
    for (int attempt = 0; attempt < most && fewest != 0; ++attempt) {
        Graph its = whole;
        cutFaces(its, static_cast<int>(attempt));
        addMiddles(its);
        std::vector<char> folds(its.faces.size());
        qxUtil::parallelFor(folds.size(), 1, [&](size_t i) { folds[i] = wouldFold(its, its.faces[i]); });
        const auto faults = std::ssize(its.partsLost) + std::ranges::count(folds, true);
        if (fewest < 0 || faults < fewest) fewest = faults, graph = std::move(its);
    }
}

struct Patches {
    Graph graph;  ///< divided
    std::vector<NetworkFace> faces;
    std::set<int> curvesRoundLost;  ///< round parts that have no surface
};
Patches patchesOf(Graph graph, const std::vector<std::vector<int>>& loops, const NetworkOptions& options) {
    leadWalls(graph, options.gap, options.angle);
    findOwnBends(graph);
    divideFaces(graph);
    if (!options.sharesKnots) pairArcs(graph, Speed::Smooth);  // each face has its own parameters then
    for (Face& face : graph.faces)
        if (!face.paired.empty()) face.sides = std::move(face.paired);
    std::vector<NetworkFace> faces(graph.faces.size());
    qxUtil::parallelFor(faces.size(), 1, [&](size_t i) {
        faces[i] = closedFace(graph, graph.faces[i], options);
        faces[i].number = graph.faces[i].loop, faces[i].curves = loops[faces[i].number];
        faces[i].hasKink = faces[i].surface && !graph.faces[i].mayTurnSharply() &&
                           hasKink(graph, faces[i].number, *faces[i].surface);
    });
    std::set<int> round;
    for (const int lost : graph.partsLost) round.insert(loops[lost].begin(), loops[lost].end());
    return {std::move(graph), std::move(faces), std::move(round)};
}

struct Faults {
    /// Parts that are missing or fold back, and edges that leave their curves or the next part
    std::ptrdiff_t broken = 0;
    std::ptrdiff_t kinks = 0;  ///< joints that aren't smooth,
    double angle = 0;          ///< and the largest one there

    std::ptrdiff_t count() const { return broken + kinks; }
    /// Many slight kinks are better than a few large ones.
    bool isLess(const Faults& other) const {
        constexpr double kMuch = 4;
        return count() < other.count() && (broken < other.broken || angle < kMuch * other.angle);
    }
};
Faults faultsOf(const Patches& patches, const NetworkOptions& options, std::span<const int> numbers) {
    Faults faults;
    faults.broken = std::ssize(patches.graph.partsLost) +
                    std::ranges::count_if(patches.faces, [](const NetworkFace& face) {
                        return !face.surface || face.foldsBack || face.hasKink;
                    });
    for (const NetworkEdge& edge : measureEdges(patches.graph, patches.faces, numbers)) {
        const double angle = edge.isJoint && !edge.isCrease ? edge.left.angle : 0;
        if (edge.left.gap > options.gap)
            ++faults.broken;
        else if (angle > options.angle)
            ++faults.kinks;
        faults.angle = std::max(faults.angle, angle);
    }
    return faults;
}

/// Whether no face at all would be smooth beside any of its sides, as between flat neighbours that lean apart.
bool hasNoSmoothSide(const Graph& graph, const Face& face, double angle) {
    for (size_t i = 0; i < face.sides.size(); ++i) {
        const bool isHeld = std::ranges::all_of(
            face.sides[i].parts, [&](const Part& part) { return graph.edges[part.edge].neighbour; });
        if (!isHeld || std::ranges::max(leastAngles(graph, face, i)) <= angle) return false;
    }
    return true;
}

/// Which faces have such parts, or none at all. What lies on a sheet does already.
std::set<int> poorFaces(const Patches& patches, const NetworkOptions& options, const Graph& before) {
    std::set<int> poor, found;
    for (size_t i = 0; i < patches.faces.size(); ++i) {
        const NetworkFace& face = patches.faces[i];
        found.insert(face.number);
        if (patches.graph.faces[i].sheet) continue;
        const bool isWrong = !face.surface || face.foldsBack || face.hasKink || face.left.gap > options.gap;
        if (isWrong || (face.left.angle > options.angle &&
                        !hasNoSmoothSide(before, before.faces[face.number], options.angle)))
            poor.insert(face.number);
    }
    for (int i = 0; i < static_cast<int>(before.faces.size()); ++i)
        if (before.faces[i].holeIn < 0 && !found.contains(i)) poor.insert(i);
    return poor;
}

/// The corners of wavy curves tell little about the face between them: all of the curves do. Only where that makes it better. A tangle, as
/// while curves are moved one after the other, stays one, and would only take twice as long.
void layPoorFaces(Patches& patches, const Graph& before, const std::vector<std::vector<int>>& loops,
                  const NetworkOptions& options, std::span<const int> numbers) {
    constexpr std::ptrdiff_t kMany = 12, kManyEach = 4;
    const std::set<int> poor = poorFaces(patches, options, before);
    const Faults faults = poor.empty() ? Faults() : faultsOf(patches, options, numbers);
    const bool isTangle = faults.count() > std::max(kMany, kManyEach * std::ssize(poor));
    if (faults.count() == 0 || isTangle) return;
    Graph graph = before;
    laySheets(graph, options.gap, poor);
    if (std::ranges::none_of(poor, [&](int face) { return graph.faces[face].sheet != nullptr; })) return;
    Patches laid = patchesOf(std::move(graph), loops, options);
    if (faultsOf(laid, options, numbers).isLess(faults)) patches = std::move(laid);
}

/// Curves as they were drawn, and lines that these leave out.
class Drawing {
 public:
    Drawing(const std::vector<Source>& sources, double gap)
        : m_sources(sources), m_drawn(static_cast<int>(sources.size())), m_gap(gap) {}

    /// Whether there are any.
    bool add(std::vector<ZqOwned<zq_spline>> lines, bool isCrease, bool isTangent) {
        const size_t count = m_lines.size();
        for (auto& line : lines) {
            m_sources.push_back({line.get(), nullptr, isCrease, isTangent});
            m_lines.push_back(std::move(line));
        }
        return m_lines.size() > count;
    }
    /// With its faces. Lines that were left out belong to none of the curves.
    Graph graph() const {
        Graph graph = graphOf(m_sources, m_gap);
        findFaces(graph);
        for (Edge& edge : graph.edges) {
            if (edge.source < m_drawn) continue;
            edge.source = -1;
            // It divides a face: where there is none beside it, one was lost.
            if (edge.faces[1] < 0) graph.loopsLost = std::max(graph.loopsLost, 1);
        }
        return graph;
    }

 private:
    std::vector<Source> m_sources;
    std::vector<ZqOwned<zq_spline>> m_lines;
    const int m_drawn;
    const double m_gap;
};

/// Faces, and where the whole of them tells how they lie.
struct Network {
    Graph graph;
    std::vector<std::vector<int>> loops;
    std::vector<std::vector<NetworkStretch>> stretches;

    Network(Graph whole, const NetworkOptions& options, std::span<const int> numbers)
        : graph(std::move(whole)) {
        foldAtCollars(graph, options.gap, options.stiffAngle());
        cutCreases(graph, options.creaseAngle, options.stiffAngle());
        if (options.foldsAlongLines) findLeaps(graph);
        joinSides(graph);
        loops = curvesRound(graph, numbers);
        stretches = stretchesRound(graph, numbers);
        if (!options.sharesKnots) pairArcs(graph, Speed::Even);
        graph.findShapes();
        findFloors(graph);
        layBentFloors(graph, options.gap);
        drawOutSheets(graph, options.gap, options.angle);
        weaveGrids(graph, options.gap);
        if (drawOutBesideMitres(graph, options.gap, options.angle)) weaveGrids(graph, options.gap);
    }
};

Patches patchesBetween(const std::vector<Source>& sources, const NetworkOptions& options,
                       std::span<const int> numbers, double* missed, int* openEnds, int* idle) {
    Drawing drawing(sources, options.gap);
    Graph drawn = drawing.graph();
    std::vector<ZqOwned<zq_spline>> sections = cornerSections(drawn, options.gap),
                                    hips = missingHips(drawn, options.gap);
    const bool hasSections = drawing.add(std::move(sections), false, true),
               hasHips = drawing.add(std::move(hips), true, false);
    if (hasSections || hasHips) drawn = drawing.graph();
    foldWalls(drawn, options.gap);
    if (drawing.add(missingFolds(drawn, options.gap), true, false)) {
        drawn = drawing.graph();
        foldWalls(drawn, options.gap);
    }
    if (missed) *missed = largestMiss(sources, drawn, options.gap);
    if (idle) *idle = countIdle(sources, drawn);
    if (openEnds) *openEnds = countOpenEnds(drawn);
    Network network(std::move(drawn), options, numbers);
    if (drawing.add(missingRings(network.graph, options.gap), false, false)) {
        drawn = drawing.graph();
        foldWalls(drawn, options.gap);
        if (openEnds) *openEnds = countOpenEnds(drawn);
        network = Network(std::move(drawn), options, numbers);
    }
    layDomes(network.graph, options.gap);
    Graph graph = network.graph;
    laySheets(graph, options.gap);
    Patches patches = patchesOf(std::move(graph), network.loops, options);
    layPoorFaces(patches, network.graph, network.loops, options, numbers);
    for (NetworkFace& face : patches.faces) face.stretches = network.stretches[face.number];
    return patches;
}

bool isClosed(const NetworkFace& face, double gap) {
    return face.surface && face.left.gap <= gap;
}
/// How many parts leave a hole.
std::ptrdiff_t holesIn(const Patches& patches, double gap) {
    return std::ssize(patches.graph.partsLost) +
           std::ranges::count_if(patches.faces, [&](const NetworkFace& its) { return !isClosed(its, gap); });
}

/// Some neighbours can't be gone on from, as at the end of a tube, which stands upright all round. Then the faces only end there, and tell
/// at which angle.
void closeAnyway(Patches& patches, const std::vector<Source>& sources, const NetworkOptions& options,
                 std::span<const int> numbers) {
    std::set<int> round = patches.curvesRoundLost;
    for (const NetworkFace& face : patches.faces)
        if (!isClosed(face, options.gap)) round.insert(face.curves.begin(), face.curves.end());
    for (const Edge& edge : patches.graph.edges)  // what runs on along several neighbours ends at all of them
        if (edge.source >= 0 && round.contains(numbers[edge.source]))
            for (const int curve : edge.curves)
                if (curve < std::ssize(sources)) round.insert(numbers[curve]);
    std::vector<const zq_surface*> neighbours(sources.size());
    std::vector<Source> free = sources;
    for (size_t i = 0; i < sources.size(); ++i)
        if (round.contains(numbers[i])) neighbours[i] = std::exchange(free[i].neighbour, nullptr);
    if (std::ranges::none_of(neighbours, [](const zq_surface* its) { return its != nullptr; })) return;
    Patches plain = patchesBetween(free, options, numbers, nullptr, nullptr, nullptr);
    if (plain.faces.empty() || holesIn(plain, options.gap) >= holesIn(patches, options.gap)) return;
    patches = std::move(plain);
    for (Edge& edge : patches.graph.edges) {
        if (edge.source < 0 || !neighbours[edge.source]) continue;
        edge.neighbour = neighbours[edge.source];
        edge.sheet = nullptr;
        edge.findFeet(sources), edge.findTilts(patches.graph.vertices);
    }
    double angle = 0;
    for (const NetworkEdge& edge : measureEdges(patches.graph, patches.faces, numbers))
        if (edge.isJoint && !edge.isCrease) angle = std::max(angle, edge.left.angle);
    for (NetworkFace& face : patches.faces)
        if (std::ranges::any_of(face.curves, [&](int curve) { return round.contains(curve); }))
            face.left.angle = std::max(face.left.angle, angle);
}

/// More finely than while faces were chosen: what is left then has to be told.
void tellKinks(const Graph& graph, std::vector<NetworkFace>& faces) {
    constexpr int kLines = 24;
    qxUtil::parallelFor(faces.size(), 1, [&](size_t i) {
        NetworkFace& face = faces[i];
        face.hasKink |= face.surface && !graph.faces[i].mayTurnSharply() &&
                        hasKink(graph, face.number, *face.surface, kLines);
    });
}

/// Below lines that meet at its top a round body has no reason to bend inwards.
void tellDents(const Graph& graph, std::vector<NetworkFace>& faces, double gap) {
    constexpr double kDeep = 5;
    std::vector<const zq_surface*> surfaces;
    for (const NetworkFace& face : faces) surfaces.push_back(face.surface.get());
    for (const int dome : graph.underDomes) {
        const bool hasIt = hasDent(graph, dome, surfaces, kDeep * gap);
        for (NetworkFace& face : faces) face.hasDent |= hasIt && face.number == dome;
    }
}

}  // namespace

std::vector<NetworkFace> MS_curve_network(std::span<const NetworkCurve> curves, const NetworkOptions& options,
                                          double* missed, std::vector<NetworkEdge>* edges, int* open,
                                          int* openEnds, int* idle) {
    const auto [sources, numbers] = DrawnSources(curves);
    Patches patches = patchesBetween(sources, options, numbers, missed, openEnds, idle);
    closeAnyway(patches, sources, options, numbers);
    Graph& divided = patches.graph;
    std::vector<NetworkFace>& faces = patches.faces;
    tellKinks(divided, faces);
    tellDents(divided, faces, options.gap);
    turnAlike(divided, faces);
    if (options.sharesKnots) shareKnots(divided, faces);
    if (edges) *edges = measureEdges(divided, faces, numbers);
    const size_t without = std::erase_if(faces, [](const NetworkFace& face) { return !face.surface; });
    if (open) *open = static_cast<int>(divided.partsLost.size() + without) + divided.loopsLost;
    return std::move(faces);
}
