#include "meshes/grid_triangles.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace qxGeom {

namespace {

__extension__ using Wide = __int128;

/// A row of a determinant: the way from one point to another.
struct Row {
    std::array<int64_t, 3> way;
    bool isMoved;  ///< with the second mesh
};

/// The reference never belongs to the second mesh where the point doesn't.
Row row(const GridPoint& from, const GridPoint& to) {
    return {{to.at[0] - from.at[0], to.at[1] - from.at[1], to.at[2] - from.at[2]},
            to.isOfSecond != from.isOfSecond};
}

using Three = std::array<int64_t, 3>;

Wide determinant(const Three& a, const Three& b, const Three& c) {
    return a[0] * (Wide(b[1]) * c[2] - Wide(b[2]) * c[1]) + a[1] * (Wide(b[2]) * c[0] - Wide(b[0]) * c[2]) +
           a[2] * (Wide(b[0]) * c[1] - Wide(b[1]) * c[0]);
}

int signOf(Wide value) {
    return (value > 0) - (value < 0);
}

int exactSign(const Row& a, const Row& b, const Row& c, double& value) {
    const Wide exact = determinant(a.way, b.way, c.way);
    value = double(exact);
    if (exact != 0) return signOf(exact);
    for (int axis = 0; axis < 3; ++axis) {
        Three step = {};
        step[axis] = 1;
        Wide change = 0;
        if (a.isMoved) change += determinant(step, b.way, c.way);
        if (b.isMoved) change += determinant(a.way, step, c.way);
        if (c.isMoved) change += determinant(a.way, b.way, step);
        if (change != 0) return signOf(change);
    }
    return 0;
}

/// On which side of the plane through b and c the way a leads, and by how much.
int sign(const Row& a, const Row& b, const Row& c, double& value) {
    const auto [ax, ay, az] = std::array{double(a.way[0]), double(a.way[1]), double(a.way[2])};
    const auto [bx, by, bz] = std::array{double(b.way[0]), double(b.way[1]), double(b.way[2])};
    const auto [cx, cy, cz] = std::array{double(c.way[0]), double(c.way[1]), double(c.way[2])};
    const double yz = by * cz, zy = bz * cy, zx = bz * cx, xz = bx * cz, xy = bx * cy, yx = by * cx;
    value = ax * (yz - zy) + ay * (zx - xz) + az * (xy - yx);
    const double size = std::abs(ax) * (std::abs(yz) + std::abs(zy)) +
                        std::abs(ay) * (std::abs(zx) + std::abs(xz)) +
                        std::abs(az) * (std::abs(xy) + std::abs(yx));
    if (std::abs(value) > 1e-15 * size) return value > 0 ? 1 : -1;
    return exactSign(a, b, c, value);
}

/// Where a triangle's corners lie about the other one's plane.
struct Sides {
    int signs[3];
    double heights[3];
    bool areEqual() const { return signs[0] != 0 && signs[0] == signs[1] && signs[1] == signs[2]; }
};

/// The way from p to q passes the side from c to d on the left or right, seen along it.
int passes(const GridPoint& p, const GridPoint& q, const GridPoint& c, const GridPoint& d) {
    double value;
    return p.isOfSecond ? sign(row(c, d), row(c, p), row(c, q), value)
                        : sign(row(p, q), row(p, c), row(p, d), value);
}

/// Adds the places where the triangle's sides pierce the other one.
void pierce(const GridTriangle& triangle, const Sides& sides, const GridTriangle& other,
            std::array<Piercing, 2>& found, int& count) {
    const auto isLess = [](const GridPoint& a, const GridPoint& b) { return a.at < b.at; };
    for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3;
        if (sides.signs[i] == sides.signs[j]) continue;
        // Whoever asks about a side asks about it in the same direction.
        const bool turns = isLess(triangle.corners[j], triangle.corners[i]);
        const int from = turns ? j : i, to = turns ? i : j;
        const GridPoint &p = triangle.corners[from], &q = triangle.corners[to];
        int around[3];
        for (int k = 0; k < 3; ++k) {
            const GridPoint &c = other.corners[k], &d = other.corners[(k + 1) % 3];
            around[k] = isLess(d, c) ? -passes(p, q, d, c) : passes(p, q, c, d);
        }
        if (around[0] == 0 || around[0] != around[1] || around[1] != around[2]) continue;
        if (++count > 2) return;
        Piercing& piercing = found[count - 1];
        const double fall = sides.heights[from] - sides.heights[to];
        const double share = fall == 0 ? 0.5 : std::clamp(sides.heights[from] / fall, 0.0, 1.0);
        for (int k = 0; k < 3; ++k) {
            piercing.side[k] = p.at[k];
            piercing.side[k + 3] = q.at[k];
            piercing.at[k] = double(p.at[k]) + share * double(q.at[k] - p.at[k]);
        }
        piercing.through = other.number;
        piercing.isSideOfFirst = !p.isOfSecond;
    }
}

}  // namespace

void GridTriangle::close() {
    for (int k = 0; k < 3; ++k)
        std::tie(low[k], high[k]) = std::minmax({corners[0].at[k], corners[1].at[k], corners[2].at[k]});
}

size_t Piercing::hash() const {
    uint64_t hash = uint64_t(through) * 2 + isSideOfFirst;
    for (const int64_t each : side) {
        hash = (hash ^ uint64_t(each)) * 0x9E3779B97F4A7C15ULL;
        hash ^= hash >> 29;
    }
    return hash;
}

std::optional<std::array<Piercing, 2>> piercings(const GridTriangle& first, const GridTriangle& second) {
    const GridPoint *a = first.corners, *b = second.corners;
    Sides ofSecond, ofFirst;
    const Row u = row(a[0], a[1]), v = row(a[0], a[2]);
    for (int k = 0; k < 3; ++k) ofSecond.signs[k] = sign(u, v, row(a[0], b[k]), ofSecond.heights[k]);
    if (ofSecond.areEqual()) return {};
    for (int k = 0; k < 3; ++k)
        ofFirst.signs[k] = sign(row(a[k], b[0]), row(a[k], b[1]), row(a[k], b[2]), ofFirst.heights[k]);
    if (ofFirst.areEqual()) return {};
    std::array<Piercing, 2> found;
    int count = 0;
    pierce(first, ofFirst, second, found, count);
    pierce(second, ofSecond, first, found, count);
    if (count != 2) return {};
    return found;
}

}  // namespace qxGeom
