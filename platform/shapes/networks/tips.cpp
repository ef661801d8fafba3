// Tops of cones, pencils and drops: lines meet there, but no plane touches what lies between them.
#include <algorithm>
#include <cmath>

#include "shapes/networks/graph.h"
#include "shapes/networks/ruled.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// Alone between two straight lines and a bow, a face is a part of a cone as well.
bool isAloneBetweenLines(const Graph& graph, const Face& face, size_t corner) {
    const auto isRim = [&](const Side& side) {
        return std::ranges::all_of(side.parts,
                                   [&](const Part& part) { return graph.edges[part.edge].isRim(); });
    };
    const auto isLine = [&](size_t side) {
        return std::ranges::all_of(face.sides[side % 3].parts, [&](const Part& part) {
            return isStraight(*graph.edges[part.edge].curve);
        });
    };
    return isLine(corner) && isLine(corner + 1) && !isLine(corner + 2) &&
           std::ranges::all_of(face.sides, isRim) && !(planeOf(graph, face).length2() > 0);
}

/// Gives it a fourth side behind one of three, which is a point.
void point(Face& face, size_t corner) {
    face.sides.insert(face.sides.begin() + static_cast<std::ptrdiff_t>(corner) + 1, Side());
    face.turns.insert(face.turns.begin() + static_cast<std::ptrdiff_t>(corner) + 1, 0);
}

/// A hip leads up from there. Where the outline goes straight on, as round a bowl, faces beside each other are smooth.
bool hasCornerBelow(const Graph& graph, const Side& eaves) {
    constexpr double kStraight = -0.99;
    const auto isCorner = [&](const Part& part, bool atEnd) {
        const std::pair own{part.edge, atEnd != part.isReversed};
        const Vertex& vertex = graph.vertices[graph.edges[part.edge].vertices[own.second]];
        return std::ranges::none_of(vertex.ends, [&](const auto& other) {
            return dot(graph.wayFrom(own), graph.wayFrom(other)) < kStraight;
        });
    };
    return isCorner(eaves.parts.front(), false) || isCorner(eaves.parts.back(), true);
}

/// Above the eaves of a tent, between bent hips, a face is drawn out along these.
bool isDrawnOutBelow(const Graph& graph, Face face, size_t corner, double gap) {
    const auto isLine = [&](size_t side) {
        return std::ranges::all_of(face.sides[side % 3].parts, [&](const Part& part) {
            return isStraight(*graph.edges[part.edge].curve);
        });
    };
    constexpr double kTouch = 0.1;
    const auto leavesEaves = [&](size_t after) { return std::sin(face.turns[after % 3]) > kTouch; };
    if (!isLine(corner + 2) || (isLine(corner) && isLine(corner + 1)) || !leavesEaves(corner + 1) ||
        !leavesEaves(corner + 2) || !hasCornerBelow(graph, face.sides[(corner + 2) % 3]))
        return false;
    point(face, corner);
    return ruledFace(graph, face, static_cast<int>(corner + 1), gap, Sections::Same).has_value();
}

}  // namespace

bool isRunThrough(const Graph& graph, const Vertex& vertex) {
    return std::ranges::any_of(vertex.ends, [&](const auto& end) {
        const Vector way = graph.wayFrom(end);
        return std::ranges::any_of(vertex.ends, [&](const auto& other) {
            const Vector on = graph.wayFrom(other);
            return dot(way, on) < 0 && cross(way, on).length() < kTip;
        });
    });
}

bool isTip(const Graph& graph, const Vertex& vertex) {
    const auto isOpenOrTriangle = [&](int face) { return face < 0 || graph.faces[face].sides.size() == 3; };
    return vertex.ends.size() > 2 && vertex.misfit > kTip && !isRunThrough(graph, vertex) &&
           std::ranges::all_of(vertex.ends, [&](const auto& end) {
               return std::ranges::all_of(graph.edges[end.first].faces, isOpenOrTriangle);
           });
}

bool pointTips(Graph& graph, double gap) {
    std::vector<std::pair<size_t, size_t>> found;
    for (size_t f = 0; f < graph.faces.size(); ++f) {
        const Face& face = graph.faces[f];
        if (face.sides.size() != 3 || face.turns.size() != 3 || face.holeIn >= 0 || face.woven) continue;
        for (size_t k = 0; k < 3; ++k) {
            const Part& part = face.sides[k].parts.back();
            const Vertex& end = graph.vertices[graph.edges[part.edge].vertices[!part.isReversed]];
            if (!isTip(graph, end) && !isAloneBetweenLines(graph, face, k) &&
                !isDrawnOutBelow(graph, face, k, gap))
                continue;
            found.emplace_back(f, k);
            break;
        }
    }
    for (const auto& [f, k] : found) point(graph.faces[f], k);
    return !found.empty();
}

void bluntTips(Graph& graph) {
    for (Face& face : graph.faces) {
        if (face.woven || !face.endsInPoint()) continue;
        const auto point =
            std::ranges::find_if(face.sides, [](const Side& its) { return its.parts.empty(); });
        face.turns.erase(face.turns.begin() + (point - face.sides.begin()));
        face.sides.erase(point);
    }
}

}  // namespace curvenet
