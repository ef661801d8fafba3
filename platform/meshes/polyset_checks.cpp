#include "meshes/polyset_checks.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "meshes/polyset.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point cornerOf(const PS_Polyset& polyset, std::span<const int32_t> corners, size_t i) {
    return Point(polyset.getVertexPtr(corners[i % corners.size()])->position);
}

/// As long as twice the area.
Vector crossOf(const PS_Polyset& polyset, std::span<const int32_t> corners) {
    Vector sum;
    for (size_t i = 1; i + 1 < corners.size(); ++i) {
        const Point first = cornerOf(polyset, corners, 0);
        sum += cross(cornerOf(polyset, corners, i) - first, cornerOf(polyset, corners, i + 1) - first);
    }
    return sum;
}

}  // namespace

double PS_polygonArea(const PS_Polyset& polyset, int polygon) {
    return crossOf(polyset, polyset.polygon(polygon)).length() / 2;
}

PolygonFault PS_checkPolygon(const PS_Polyset& polyset, int polygon, bool onlyQuads) {
    const std::span<const int32_t> corners = polyset.polygon(polygon);
    if (corners.size() < 3) return PolygonFault::TooFewCorners;
    if (onlyQuads && corners.size() > 4) return PolygonFault::TooManyCorners;
    const Vector normal = crossOf(polyset, corners);
    double turned = 0;
    bool isHollow = false;
    for (size_t i = 0; i < corners.size(); ++i) {
        const Vector in = cornerOf(polyset, corners, i + 1) - cornerOf(polyset, corners, i),
                     out = cornerOf(polyset, corners, i + 2) - cornerOf(polyset, corners, i + 1);
        const bool isInwards = dot(cross(in, out), normal) < 0;
        turned += (isInwards ? -1 : 1) * angle(in, out);
        isHollow = isHollow || isInwards;
    }
    if (turned > 2 * std::numbers::pi + 1e-3) return PolygonFault::Winding;
    return isHollow ? PolygonFault::Hollow : PolygonFault::None;
}

namespace {

/// Each corner once, from the lowest number on. Of both ways round one may stand for the two.
void readRing(std::span<const int32_t> corners, bool eitherWay, std::vector<int32_t>& ring) {
    ring.clear();
    for (const int32_t corner : corners)
        if (std::ranges::find(ring, corner) == ring.end()) ring.push_back(corner);
    if (ring.size() < 3) return;
    std::ranges::rotate(ring, std::ranges::min_element(ring));
    if (eitherWay && ring[1] > ring.back()) std::reverse(ring.begin() + 1, ring.end());
}

uint64_t hashOf(const std::vector<int32_t>& ring) {
    uint64_t hash = ring.size();
    for (const int32_t corner : ring)
        hash = (hash ^ uint32_t(corner)) * 0x9E3779B97F4A7C15u, hash ^= hash >> 32;
    return hash;
}

}  // namespace

int PS_cleanUp(PS_Polyset& polyset, bool alsoReversed) {
    std::vector<int> gone;
    std::vector<std::pair<uint64_t, int>> rings;  // those that are the same stand together, in their order
    std::vector<int32_t> ring, other;
    for (int i = 0; i < polyset.numPolygons(); ++i) {
        readRing(polyset.polygon(i), alsoReversed, ring);
        if (ring.size() < 3 || !(PS_polygonArea(polyset, i) > 0))
            gone.push_back(i);
        else
            rings.emplace_back(hashOf(ring), i);
    }
    std::ranges::sort(rings);
    for (size_t i = 0; i < rings.size(); ++i) {
        int kept = rings[i].second;
        for (size_t k = i + 1; kept >= 0 && k < rings.size() && rings[k].first == rings[i].first; ++k) {
            int& next = rings[k].second;
            if (next < 0) continue;
            readRing(polyset.polygon(kept), alsoReversed, ring),
                readRing(polyset.polygon(next), alsoReversed, other);
            if (ring != other) continue;
            if (polyset.polygon(next).size() < polyset.polygon(kept).size()) std::swap(kept, next);
            gone.push_back(std::exchange(next, -1));
        }
    }
    polyset.deletePolygons(gone);
    std::vector<char> isUsed(polyset.numVertices());
    for (int i = 0; i < polyset.numPolygons(); ++i)
        for (const int32_t corner : polyset.polygon(i)) isUsed[corner] = true;
    std::vector<int> unused;
    for (int i = 0; i < polyset.numVertices(); ++i)
        if (!isUsed[i]) unused.push_back(i);
    polyset.deleteVertices(unused);
    return int(gone.size());
}
