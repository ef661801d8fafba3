#include "meshes/polygon.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/triangulation.h"

namespace qxGeom {

namespace {

using Point = std::array<double, 3>;

/// A polygon as seen from its outer side, along the axis in which it is flattest.
struct View {
    explicit View(std::span<const Point> polygon) : corners(polygon) {
        const Point normal = areaVector(polygon);
        int along = 0;
        for (const int k : {1, 2})
            if (std::abs(normal[k]) > std::abs(normal[along])) along = k;
        x = (along + 1) % 3, y = (along + 2) % 3;
        if (normal[along] < 0) std::swap(x, y);
        area = std::abs(normal[along]);
    }
    /// Twice the triangle's area, below 0 where it runs clockwise.
    double turn(size_t a, size_t b, size_t c) const {
        const Point &from = corners[a], &p = corners[b], &q = corners[c];
        return (p[x] - from[x]) * (q[y] - from[y]) - (p[y] - from[y]) * (q[x] - from[x]);
    }

    std::span<const Point> corners;
    int x, y;
    double area;
};

/// Whether each triangle that the corner makes with a side has at least this area, twice.
bool seesAll(const View& view, size_t corner, double least) {
    const size_t count = view.corners.size();
    for (size_t i = 2; i < count; ++i)
        if (!(view.turn(corner, (corner + i - 1) % count, (corner + i) % count) >= least)) return false;
    return true;
}

void appendFan(size_t corners, size_t from, std::vector<Triangle>& triangles) {
    const auto place = [&](size_t i) { return static_cast<int32_t>((from + i) % corners); };
    for (size_t i = 2; i < corners; ++i) triangles.push_back({place(0), place(i - 1), place(i)});
}

/// Convex polygons fall into triangles with a common corner: the first one, unless others lie on one line with it. False for those that
/// have no such corner.
bool appendConvex(const View& view, std::vector<Triangle>& triangles) {
    const double rounding = 1e-12 * view.area;
    for (size_t from = 0; from < view.corners.size(); ++from) {
        if (seesAll(view, from, rounding)) {
            appendFan(view.corners.size(), from, triangles);
            return true;
        }
        if (from == 0 && !seesAll(view, 0, -rounding)) return false;
    }
    return false;
}

/// False, and nothing added, for a polygon that crosses itself.
bool appendInner(const View& view, std::vector<Triangle>& triangles) {
    using nurbs::Triangulation;
    double min[2] = {HUGE_VAL, HUGE_VAL}, max[2] = {-HUGE_VAL, -HUGE_VAL};
    for (const Point& corner : view.corners)
        for (const int k : {0, 1}) {
            const double value = corner[k ? view.y : view.x];
            min[k] = std::min(min[k], value), max[k] = std::max(max[k], value);
        }
    const double size = std::max(max[0] - min[0], max[1] - min[1]);
    if (!(size > 0) || !std::isfinite(size)) return false;
    const double scale = (2.0 * Triangulation::kLimit - 2) / size;
    const auto place = [&](const Point& corner, int k) {
        const double value = corner[k ? view.y : view.x];
        return static_cast<int32_t>(std::lround((value - (min[k] + max[k]) / 2) * scale));
    };

    Triangulation plane(view.corners.size());
    std::vector<int> points;
    std::vector<int32_t> cornerAt;
    for (const Point& corner : view.corners) {
        const int point = plane.add({place(corner, 0), place(corner, 1)}, points.empty() ? 0 : points.back());
        if (point >= static_cast<int>(cornerAt.size())) cornerAt.resize(point + 1, -1);
        if (cornerAt[point] < 0) cornerAt[point] = static_cast<int32_t>(points.size());
        points.push_back(point);
    }
    for (size_t i = 0; i < points.size(); ++i) {
        const int from = points[i], to = points[(i + 1) % points.size()];
        if (from != to && !plane.fix(from, to, true)) return false;
    }
    plane.markInside();
    for (const Triangulation::Triangle& t : plane.triangles())
        if (t.inside)
            triangles.push_back({cornerAt[t.corner[0]], cornerAt[t.corner[1]], cornerAt[t.corner[2]]});
    return true;
}

}  // namespace

std::array<double, 3> areaVector(std::span<const Point> polygon) {
    Point sum{};
    for (size_t i = 2; i < polygon.size(); ++i)
        for (int k = 0; k < 3; ++k) {
            const int l = (k + 1) % 3, m = (k + 2) % 3;
            const Point &o = polygon[0], &a = polygon[i - 1], &b = polygon[i];
            sum[k] += (a[l] - o[l]) * (b[m] - o[m]) - (a[m] - o[m]) * (b[l] - o[l]);
        }
    return sum;
}

void appendTriangles(std::span<const Point> polygon, std::vector<Triangle>& triangles) {
    if (polygon.size() > 3) {
        const View view(polygon);
        if (appendConvex(view, triangles) || appendInner(view, triangles)) return;
    }
    appendFan(polygon.size(), 0, triangles);
}

}  // namespace qxGeom
