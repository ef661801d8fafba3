#include "warps/cage.h"

#include <vector>

#include "base/finite.h"

using qxDGD::SubdivControlCage, qxLinear::Point;

namespace qxWarp {
namespace {

/// Where the surface has its vertices; those without faces lie where they are. Empty without a surface.
std::vector<Point> limitPlaces(const SubdivControlCage& cage, const qxDGA::CageMirror* mirror) {
    std::vector<int32_t> faces;
    cage.eachFace([&](int32_t face) { faces.push_back(face); });
    const std::vector<qxZQ::zqCompactSurface> surfaces = qxDGA::limitSurfaces(cage, faces, mirror);
    if (surfaces.empty()) return {};
    std::vector<Point> places(cage.vertexEnd());
    cage.eachVertex([&](int32_t vertex) { places[vertex] = cage.vertex(vertex); });
    auto surface = surfaces.begin();
    for (const int32_t face : faces) {
        const std::vector<int32_t> corners = cage.corners(face);
        const int count = qxDGA::limitSurfaceCount(cage, face);
        for (size_t i = 0; i < corners.size(); ++i) {
            // One surface has all four, or each its own at its start.
            const auto& its = count == 1 ? *surface : *(surface + static_cast<std::ptrdiff_t>(i));
            double u[2], v[2];
            its.getUDomain(u[0], u[1]), its.getVDomain(v[0], v[1]);
            const bool isFar = count == 1;
            its.eval(u[isFar && (i == 1 || i == 2)], v[isFar && i > 1], 0, places[corners[i]].data());
        }
        surface += count;
    }
    return places;
}

}  // namespace

std::optional<SubdivControlCage> warpedCage(const SubdivControlCage& rest, std::span<const int32_t> vertices,
                                            const nurbs::Warp& warp, const qxDGA::CageMirror* mirror) {
    const std::vector<Point> before = limitPlaces(rest, mirror);
    if (before.empty()) return std::nullopt;
    std::vector<Point> goals, moved;
    for (const int32_t vertex : vertices) {
        if (!rest.hasVertex(vertex)) return std::nullopt;
        goals.push_back(before[vertex]), moved.push_back(rest.vertex(vertex));
    }
    if (!warp(goals) || !warp(moved)) return std::nullopt;
    SubdivControlCage cage = rest;
    for (size_t i = 0; i < moved.size(); ++i) {
        if (!qx::areFinite(moved[i].data(), 3) || !qx::areFinite(goals[i].data(), 3)) return std::nullopt;
        cage.editVertex(vertices[i]) = moved[i];
    }
    // What a place lacks is added to its vertex, which counts for less than half of it: the rest comes with the next rounds.
    constexpr int kRounds = 4;
    for (int round = 0; round < kRounds; ++round) {
        const std::vector<Point> now = limitPlaces(cage, mirror);
        if (now.empty()) return std::nullopt;
        for (size_t i = 0; i < goals.size(); ++i) cage.editVertex(vertices[i]) += goals[i] - now[vertices[i]];
    }
    return cage;
}

}  // namespace qxWarp
