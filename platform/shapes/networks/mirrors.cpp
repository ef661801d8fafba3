/*
 * Looks for planes along the open edges of a patchwork. Each open edge is sampled for the
 * direction in which its surface ends there, edges that agree are pooled, and a plane is then laid
 * through the places of each pool. That last step waits until all edges are pooled, so that a
 * curve split among several edges is judged as a whole.
 */
#include "shapes/networks/mirrors.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kUpright = 0.01;  ///< radians, as near as people draw it

/// Edges whose surfaces end in the same direction, in one plane across it.
struct Rim {
    // A sum of unit vectors, so an edge with more places weighs more; tests against it scale by
    // its length.
    Vector off;  ///< the surfaces, as long as there are places
    std::vector<Point> places;

    bool goesOnAs(const Rim& other) const {
        const Vector way = other.places.front() - places.front();
        // The sine of the angle may reach 0.02, twice the tolerance, since each rim may lean by
        // its own share. Opposite directions pass too, and so do rims that begin at the same
        // place, thanks to the <=.
        return cross(off, other.off).length() < 2 * kUpright * off.length() * other.off.length() &&
               std::abs(dot(way, off)) <= kUpright * way.length() * off.length();
    }
    void add(const Rim& other) {
        // Turned round where needed, or opposite directions would cancel out.
        off += dot(off, other.off) < 0 ? -other.off : other.off;
        places.insert(places.end(), other.places.begin(), other.places.end());
    }
};

std::optional<Rim> rimOf(const zq_surface& surface, const EdgePart& part) {
    constexpr int kSteps = 8;
    Rim rim;
    for (int i = 0; i <= kSteps; ++i) {
        const auto [u, v] = placeOn(surface, part, double(i) / kSteps);
        Vector ways[2], normal;
        if (zq_eval2_1(u, v, &surface, rim.places.emplace_back().data(), ways[0].data(), ways[1].data()) !=
                0 ||
            zq_eval2_normal(u, v, &surface, ZQ_AFTER, normal.data()) != 0)
            return {};
        // Lies in the surface and square to the edge, which runs along u where v is constant.
        Vector off = cross(normal, ways[part.edge.constantV ? 0 : 1]);
        if (!off.normalize()) return {};
        rim.off += off;
        if (cross(rim.off, off).length() > kUpright * rim.off.length()) return {};
    }
    return rim;
}

/// The plane of the curve has to be that across which the surfaces end.
std::optional<MirrorPlane> mirrorUnder(const Rim& rim) {
    Vector sum;
    for (const Point& place : rim.places) sum += place - rim.places.front();
    const Point middle = rim.places.front() + sum / static_cast<double>(rim.places.size());
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    for (const Point& place : rim.places) {
        const Eigen::Vector3d way((place - middle).data());
        spread += way * way.transpose();
    }
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(spread);
    constexpr double kFlat = 0.01, kStraight = 1e-8;  // squares of lengths
    const Vector normal(axes.eigenvectors().col(0).data());
    const auto& spreads = axes.eigenvalues();
    // Eigenvalues come in increasing order, so the first axis is the normal. As squares, 0.01
    // allows a tenth of the width out of plane, and 1e-8 asks for a width above 1/10000 of the
    // length. Negated, the tests also turn down NaN.
    if (!(spreads[0] < kFlat * spreads[1]) || !(spreads[1] > kStraight * spreads[2]) ||
        cross(normal, rim.off).length() > kUpright * rim.off.length())
        return {};
    return MirrorPlane{middle, normal};
}

}  // namespace

std::vector<MirrorPlane> mirrorsOf(std::span<zq_surface* const> surfaces, const PatchworkEdges& edges) {
    std::vector<Rim> rims;
    for (const EdgePart& part : edges.open) {
        const std::optional<Rim> rim = rimOf(*surfaces[part.surface], part);
        if (!rim) continue;
        const auto same = std::ranges::find_if(rims, [&](const Rim& other) { return other.goesOnAs(*rim); });
        if (same == rims.end())
            rims.push_back(*rim);
        else
            same->add(*rim);
    }
    std::vector<MirrorPlane> planes;
    for (const Rim& rim : rims)
        if (const auto plane = mirrorUnder(rim)) planes.push_back(*plane);
    return planes;
}
