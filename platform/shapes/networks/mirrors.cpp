#include "shapes/networks/mirrors.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kUpright = 0.01;  ///< radians, as near as people draw it

std::optional<MirrorPlane> mirrorUnder(const zq_surface& surface, const EdgePart& part) {
    constexpr int kSteps = 8;
    constexpr double kStraight = 0.02;
    Vector first, sum;
    Point middle;
    double turning = 0;
    for (int i = 0; i <= kSteps; ++i) {
        const auto [u, v] = placeOn(surface, part, double(i) / kSteps);
        Point at;
        Vector ways[2], normal;
        if (zq_eval2_1(u, v, &surface, at.data(), ways[0].data(), ways[1].data()) != 0 ||
            zq_eval2_normal(u, v, &surface, ZQ_AFTER, normal.data()) != 0)
            return {};
        Vector off = cross(normal, ways[part.edge.constantV ? 0 : 1]);
        if (!off.normalize()) return {};
        if (i == 0) first = normal;
        turning = std::max(turning, cross(first, normal).length());
        sum += off;
        if (cross(sum, off).length() > kUpright * sum.length()) return {};
        if (2 * i == kSteps) middle = at;
    }
    if (turning < kStraight || !sum.normalize()) return {};
    return MirrorPlane{middle, sum};
}

}  // namespace

std::vector<MirrorPlane> mirrorsOf(std::span<zq_surface* const> surfaces, const PatchworkEdges& edges) {
    std::vector<MirrorPlane> planes;
    for (const EdgePart& part : edges.open) {
        const auto plane = mirrorUnder(*surfaces[part.surface], part);
        if (plane && std::ranges::none_of(planes, [&](const MirrorPlane& other) {
                return cross(other.normal, plane->normal).length() < 2 * kUpright &&
                       std::abs(other.distanceOf(plane->at)) <= kUpright * distance(other.at, plane->at);
            }))
            planes.push_back(*plane);
    }
    return planes;
}
