// Which side the faces of a network show, and how their parameters run.
#include <algorithm>
#include <unordered_map>

#include "nurbs/evaluate/places.h"
#include "shapes/networks/graph.h"

namespace curvenet {
namespace {

void turnRound(Face& face) {
    std::ranges::reverse(face.sides);
    for (Side& side : face.sides) side = side.turned();
}

/// Turns the face so that what it shares with a neighbour's side lies opposite of where that has it. False where it shares nothing.
bool runOn(const Graph& graph, const Part& shared, size_t place, Face& face) {
    const size_t count = face.sides.size();
    for (size_t i = 0; i < count; ++i)
        for (const Part& part : face.sides[i].parts) {
            constexpr double kSame = 1e-6;
            if (graph.edges[part.edge].curve != graph.edges[shared.edge].curve ||
                std::min(part.to, shared.to) - std::max(part.from, shared.from) < kSame)
                continue;
            if (part.isReversed == shared.isReversed) turnRound(face), i = count - 1 - i;
            std::ranges::rotate(face.sides, face.sides.begin() + (i + count + 2 - place) % count);
            return true;
        }
    return false;
}

/// Above 0 where it shows the side of the surfaces that it runs on into.
double agreementWithNeighbours(const Graph& graph, const Face& face) {
    double sum = 0;
    for (size_t i = 0; i < face.sides.size(); ++i) {
        const Part &part = face.sides[i].parts[0], &before = face.sides[(i + 3) % 4].parts.back();
        const Edge& edge = graph.edges[part.edge];
        if (!edge.neighbour) continue;
        const auto wayOf = [&](const Part& its, double share) {
            const qxLinear::Vector way = derivativesAt(*graph.edges[its.edge].curve, its.parameterAt(share))[1];
            return its.isReversed ? -way : way;
        };
        const auto& uv = part.isReversed ? edge.feet.back() : edge.feet.front();
        sum += dot(cross(wayOf(before, before.end), wayOf(part, part.start)),
                   nurbs::normalAt(*edge.neighbour, uv[0], uv[1]));
    }
    return sum;
}

}  // namespace

void turnAlike(Graph& graph) {
    std::vector<Face>& faces = graph.faces;
    // Along a crease each face has an edge of its own, but the curve is the same.
    std::unordered_map<const zq_spline*, std::vector<size_t>> users;
    for (size_t f = 0; f < faces.size(); ++f)
        for (const Side& side : faces[f].sides)
            for (const Part& part : side.parts) users[graph.edges[part.edge].curve.get()].push_back(f);
    std::vector<char> isDone(faces.size());
    for (size_t first = 0; first < faces.size(); ++first) {
        if (isDone[first]) continue;
        isDone[first] = true;
        std::vector<size_t> together{first};
        for (size_t k = 0; k < together.size(); ++k)
            for (size_t i = 0; i < faces[together[k]].sides.size(); ++i)
                for (const Part& part : faces[together[k]].sides[i].parts)
                    for (const size_t other : users[graph.edges[part.edge].curve.get()])
                        if (!isDone[other] && runOn(graph, part, i, faces[other]))
                            isDone[other] = true, together.push_back(other);
        double agreement = 0;
        for (const size_t f : together) agreement += agreementWithNeighbours(graph, faces[f]);
        if (agreement < 0)
            for (const size_t f : together) turnRound(faces[f]);
    }
}

}  // namespace curvenet
