#include "files/stl/touching.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "base/linear/points.h"

namespace qxDMA {

bool fitsWhereItTouches(const qxGeom::CompactMesh& mesh) {
    struct Sides {
        int count = 0, balance = 0;
    };
    std::map<std::pair<int32_t, int32_t>, Sides> edges;
    for (const qxGeom::Triangle& t : mesh.triangles)
        for (int k = 0; k < 3; ++k) {
            const int32_t from = t[k], to = t[(k + 1) % 3];
            Sides& edge = edges[std::minmax(from, to)];
            ++edge.count;
            edge.balance += from < to ? 1 : -1;
        }
    return meshCheckGoodTriangles(mesh) && std::ranges::all_of(edges, [](const auto& edge) {
               return edge.second.count == 1 || edge.second.balance == 0;
           });
}

static double lengthOf(const qxGeom::CompactMesh& mesh, int32_t from, int32_t to) {
    return distance(qxLinear::Point(mesh.vertices[from].data()), qxLinear::Point(mesh.vertices[to].data()));
}

/// Found in no time: sides of triangles that run against each other cancel out.
static bool isClosed(const qxGeom::CompactMesh& mesh) {
    uint64_t open = 0;
    for (const qxGeom::Triangle& t : mesh.triangles)
        for (int k = 0; k < 3; ++k) {
            const auto from = uint64_t(t[k]), to = uint64_t(t[(k + 1) % 3]);
            uint64_t edge = (std::min(from, to) << 32 | std::max(from, to)) * 0x9E3779B97F4A7C15u;
            edge = (edge ^ edge >> 32) * 0x9E3779B97F4A7C15u;
            open += from < to ? edge : -edge;
        }
    return open == 0;
}

void closeSlits(qxGeom::CompactMesh& mesh) {
    if (isClosed(mesh)) return;
    constexpr double kStraight = 1e-6;
    std::map<std::pair<int32_t, int32_t>, std::span<const int32_t>> missing;
    qxGeom::MeshBoundaries slits = meshBoundaries(mesh);
    for (std::vector<int32_t>& slit : slits) {
        // From the start of each triangle's side to its end; the long side, which the triangle has, comes last.
        std::ranges::reverse(slit);
        std::vector<double> sides;
        for (size_t i = 0; i < slit.size(); ++i)
            sides.push_back(lengthOf(mesh, slit[i], slit[(i + 1) % slit.size()]));
        const auto longest = std::ranges::max_element(sides);
        std::ranges::rotate(slit, slit.begin() + (longest - sides.begin() + 1) % std::ssize(slit));
        const double others = std::accumulate(sides.begin(), sides.end(), -*longest);
        if (slit.size() > 2 && others <= (1 + kStraight) * *longest)
            missing[{slit.front(), slit.back()}] = std::span(slit).subspan(1, slit.size() - 2);
    }
    for (size_t i = 0; i < mesh.triangles.size() && !missing.empty(); ++i)
        for (int k = 0; k < 3; ++k) {
            const int32_t from = mesh.triangles[i][k], to = mesh.triangles[i][(k + 1) % 3],
                          beyond = mesh.triangles[i][(k + 2) % 3];
            const auto found = missing.find({from, to});
            if (found == missing.end()) continue;
            int32_t last = from;
            for (const int32_t corner : found->second)
                mesh.triangles.push_back({std::exchange(last, corner), corner, beyond});
            mesh.triangles[i] = {last, to, beyond};
            missing.erase(found);
            break;
        }
}

}  // namespace qxDMA
