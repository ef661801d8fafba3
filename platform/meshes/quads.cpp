#include "meshes/quads.h"

#include <algorithm>
#include <cmath>

#include "base/linear/points.h"

using qxLinear::Vector;

namespace qxGeom {

namespace {

/// The sine of how far its worst corner is from a right angle; 1 and more for what can't be one polygon.
double faultOf(const CompactMesh& mesh, const Quad& quad) {
    constexpr double kFlat = 0.966;  // 15 degrees between both halves
    const auto at = [&](int i) {
        const Float3& p = mesh.vertices[quad[i % 4]];
        return Vector(p[0], p[1], p[2]);
    };
    const Vector first = cross(at(1) - at(0), at(2) - at(0)), second = cross(at(2) - at(0), at(3) - at(0));
    if (!(dot(first, second) > kFlat * first.length() * second.length())) return 1;
    double worst = 0;
    for (int i = 0; i < 4; ++i) {
        const Vector in = at(i + 1) - at(i), out = at(i + 2) - at(i + 1);
        if (!(dot(cross(in, out), first) > 0)) return 1;  // a corner that points inwards
        worst = std::max(worst, std::abs(dot(in, out)) / (in.length() * out.length()));
    }
    return worst;
}

}  // namespace

std::vector<Quad> meshQuads(const CompactMesh& mesh) {
    constexpr double kWorst = 0.87;  // corners of 30 degrees
    struct Pair {
        double fault;
        int32_t a, b;
        Quad quad;
    };
    const MeshAdjTris across = meshAdjTris(mesh);
    std::vector<Pair> pairs;
    for (int32_t a = 0; a < int32_t(across.size()); ++a)
        for (int k = 0; k < 3; ++k) {
            const int32_t b = across[a][k];
            if (b <= a) continue;
            const Triangle &t = mesh.triangles[a], &other = mesh.triangles[b];
            const int32_t from = t[k], to = t[(k + 1) % 3];
            const auto opposite =
                std::ranges::find_if(other, [=](int32_t v) { return v != from && v != to; });
            if (opposite == other.end()) continue;
            const Quad quad = {to, t[(k + 2) % 3], from, *opposite};
            if (const double fault = faultOf(mesh, quad); fault < kWorst)
                pairs.push_back({fault, a, b, quad});
        }
    std::ranges::stable_sort(pairs, {}, &Pair::fault);
    std::vector<char> isTaken(mesh.triangles.size());
    std::vector<Quad> quads(mesh.triangles.size(), Quad{-1, -1, -1, -1});  // where the first of both stood
    for (const Pair& pair : pairs) {
        if (isTaken[pair.a] || isTaken[pair.b]) continue;
        isTaken[pair.a] = isTaken[pair.b] = true;
        quads[pair.a] = pair.quad;
    }
    for (size_t i = 0; i < quads.size(); ++i)
        if (!isTaken[i]) quads[i] = {mesh.triangles[i][0], mesh.triangles[i][1], mesh.triangles[i][2], -1};
    std::erase_if(quads, [](const Quad& quad) { return quad[0] < 0; });
    return quads;
}

}  // namespace qxGeom
