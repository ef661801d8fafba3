/*
 * Makes a surface from a scanned region with four sides. The largest connected part is cut out,
 * its longest outline is divided at four corners, and its inside is spread over the unit square.
 * The flat places are the rough parameters from which a surface, first spanned between the
 * corners, is settled on the points. Outline and corners must run the same way round before the
 * square's border is laid. Where a step fails, the result has no surface, though its corners may
 * be filled already.
 */
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/linear/shapes.h"
#include "shapes/rebuild/scan_pull.h"

using qxGeom::FlatPoint;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The triangles that hang together with most others, their vertices numbered anew.
struct Part {
    std::vector<Point> points;
    std::vector<qxGeom::Triangle> triangles;
};
Part largestPart(const ScanRegion& region) {
    // Each vertex points towards a root, and vertices with the same root hang together.
    std::vector<int32_t> up(region.points.size());
    std::iota(up.begin(), up.end(), 0);
    const auto rootOf = [&](int32_t i) {
        while (up[i] != i) i = up[i] = up[up[i]];
        return i;
    };
    for (const qxGeom::Triangle& t : region.triangles)
        for (const int k : {1, 2}) {
            // The lower root always takes the higher one, so links lead downwards and can't form a
            // ring. Equal roots change nothing.
            const auto [low, high] = std::minmax({rootOf(t[0]), rootOf(t[k])});
            up[high] = low;
        }
    std::vector<int32_t> counts(up.size());
    // Triangles are counted at their roots, so a vertex without one counts 0 and can't win.
    for (const qxGeom::Triangle& t : region.triangles) ++counts[rootOf(t[0])];
    const int32_t largest = int32_t(std::ranges::max_element(counts) - counts.begin());
    Part part;
    // -1 marks a vertex that has no new number yet. Numbers are given as triangles first use them,
    // so vertices of other parts are left behind.
    std::vector<int32_t> numbers(up.size(), -1);
    for (qxGeom::Triangle t : region.triangles) {
        if (rootOf(t[0]) != largest) continue;
        for (int32_t& corner : t) {
            int32_t& number = numbers[corner];
            if (number < 0)
                number = int32_t(part.points.size()), part.points.push_back(region.points[corner]);
            corner = number;
        }
        part.triangles.push_back(t);
    }
    return part;
}

/// The longest way round it.
std::vector<int32_t> outlineOf(const Part& part) {
    qxGeom::CompactMesh mesh;
    mesh.vertices.resize(part.points.size());
    mesh.triangles = part.triangles;
    std::vector<int32_t> longest;
    double most = 0;
    for (std::vector<int32_t>& ring : qxGeom::meshBoundaries(mesh)) {
        // The edge that closes the ring comes first, as the loop only joins each vertex to the one
        // before. Holes have rings as well, and length decides, not the number of vertices.
        double length = distance(part.points[ring.back()], part.points[ring[0]]);
        for (size_t i = 1; i < ring.size(); ++i)
            length += distance(part.points[ring[i]], part.points[ring[i - 1]]);
        if (length > most) most = length, longest = std::move(ring);
    }
    return longest;
}

/// Of the plane that the outline lies in, more or less: its longer side first.
std::array<Vector, 2> axesOf(const Part& part, const std::vector<int32_t>& outline) {
    Eigen::Vector3d middle = Eigen::Vector3d::Zero();
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    const auto at = [&](int32_t v) { return Eigen::Vector3d(part.points[v].data()); };
    for (const int32_t v : outline) middle += at(v) / double(outline.size());
    for (const int32_t v : outline) spread += (at(v) - middle) * (at(v) - middle).transpose();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(spread);
    const auto axis = [&](int i) { return Vector(solver.eigenvectors().col(i).data()); };
    // The solver sorts its values upwards, so column 2 is the longest extent and column 0 the
    // normal. The signs are arbitrary, so corners found by these axes may run against the outline.
    return {axis(2), axis(1)};
}

/// Numbers on the outline, in its order or against it.
std::array<size_t, 4> cornersOn(const Part& part, const std::vector<int32_t>& outline,
                                std::span<const Point> wanted,
                                const std::optional<std::array<Vector, 2>>& axes) {
    std::array<size_t, 4> corners;
    const auto least = [&](auto&& rank) {
        // The answer is a position on the outline, not a vertex number; of equally near ones, the
        // first.
        return size_t(std::ranges::min_element(outline, {}, [&](int32_t v) { return rank(part.points[v]); }) -
                      outline.begin());
    };
    // Any other number than four is passed over, and the corners come from the box.
    if (wanted.size() == 4) {
        for (int i = 0; i < 4; ++i)
            corners[i] = least([&](const Point& point) { return distance2(point, wanted[i]); });
        return corners;
    }
    const auto [x, y] = axes.value_or(axesOf(part, outline));
    qxLinear::Range2d box;
    const auto flat = [x = x, y = y](const Point& p) {
        return qxLinear::Point2(dot(Vector(p), x), dot(Vector(p), y));
    };
    for (const int32_t v : outline) box.include(flat(part.points[v]));
    for (int i = 0; i < 4; ++i) {
        // The corners go round the box: for 4 by 2, (0, 0), (4, 0), (4, 2), (0, 2).
        const qxLinear::Point2 corner(i == 0 || i == 3 ? box.min()[0] : box.max()[0],
                                      i < 2 ? box.min()[1] : box.max()[1]);
        corners[i] = least([&](const Point& point) { return distance2(flat(point), corner); });
    }
    return corners;
}

}  // namespace

ScanSurface MS_surface_from_scan(const ScanRegion& region, int degree, int spans, const ScanFitTask& task) {
    ScanSurface result;
    if (region.triangles.empty()) return result;
    const Part part = largestPart(region);
    std::vector<int32_t> outline = outlineOf(part);
    if (outline.size() < 4) return result;
    std::array<size_t, 4> corners = cornersOn(part, outline, region.corners, region.axes);
    int ascents = 0;
    // Positions 10, 40, 70, 95 rise three times and fall once at the wrap; 95, 70, 40, 10 rise
    // only once. Two rises mean that the corners cross over, which turning the outline can't mend.
    for (int i = 0; i < 4; ++i) ascents += corners[(i + 1) % 4] > corners[i];
    if (ascents == 1) {  // against the outline
        std::ranges::reverse(outline);
        // Turned round, a position counts from the other end: of 100 vertices, 95 becomes 4.
        for (size_t& corner : corners) corner = outline.size() - 1 - corner;
        ascents = 3;
    }
    std::array<size_t, 4> sorted = corners;
    std::ranges::sort(sorted);
    // Equal corners need a look of their own: 10, 10, 10, 40 also rise once and would pass as
    // merely turned.
    if (ascents != 3 || std::ranges::adjacent_find(sorted) != sorted.end()) return result;

    // The outline goes to the sides of a square, by lengths.
    constexpr FlatPoint kSquare[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    std::vector<std::pair<int, FlatPoint>> border;
    std::vector<ScanPoint> points(part.points.size());
    for (int side = 0; side < 4; ++side) {
        const FlatPoint &from = kSquare[side], &to = kSquare[(side + 1) % 4];
        // The side may lead over the outline's end: of 100 vertices, from 95 to 10 are 15 steps.
        const size_t count = (corners[(side + 1) % 4] + outline.size() - corners[side]) % outline.size();
        const auto at = [&](size_t i) { return outline[(corners[side] + i) % outline.size()]; };
        std::vector<double> ways{0};
        for (size_t i = 1; i <= count; ++i)
            ways.push_back(ways.back() + distance(part.points[at(i)], part.points[at(i - 1)]));
        // The corner at the side's end is left to the next side, so each outline vertex gets one
        // place on the border.
        for (size_t i = 0; i < count; ++i) {
            const double share = ways.back() > 0 ? ways[i] / ways.back() : 0;
            border.emplace_back(
                at(i), FlatPoint{std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share)});
            // Sides 1 and 3 of the square are those where u stays the same, at 1 and at 0.
            points[at(i)].rim = i == 0 ? ScanRim::Corner : side % 2 ? ScanRim::ConstantU : ScanRim::ConstantV;
        }
        result.corners.push_back(part.points[at(0)]);
    }
    const std::vector<FlatPoint> flat = qxGeom::meshSpread({part.points, part.triangles}, border);
    if (flat.empty()) return result;
    for (size_t i = 0; i < points.size(); ++i)
        points[i].at = part.points[i], points[i].u = flat[i][0], points[i].v = flat[i][1];

    ZqOwned<zq_surface> surface(zq_bld_srf(3, degree, degree, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    if (!surface) return result;
    // The end knots are repeated as often as the degree: a cubic with 4 spans gets 0, 0, 0, 0.25,
    // 0.5, 0.75, 1, 1, 1.
    for (zq_surface::Direction* d : {&surface->u, &surface->v})
        for (int i = 0; i < d->knotCount(); ++i)
            d->knots[i] = std::clamp(i - d->degree + 1, 0, spans) / double(spans);
    // Flat between the corners, to begin with
    const auto middle = [](const zq_surface::Direction& d, int i) {
        // A control point at the mean of its knots makes the first surface run evenly, so its
        // parameters agree with the square's. For that cubic, the second one stands at 0.25 / 3,
        // about 0.083.
        return std::accumulate(d.knots.begin() + i, d.knots.begin() + i + d.degree, 0.0) / d.degree;
    };
    for (int j = 0; j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) {
            const double u = middle(surface->u, i), v = middle(surface->v, j);
            // As the corners go round, the side at v = 1 leads from the fourth to the third.
            for (int k = 0; k < 3; ++k)
                surface->cv(i, j)[k] = std::lerp(std::lerp(result.corners[0][k], result.corners[1][k], u),
                                                 std::lerp(result.corners[3][k], result.corners[2][k], u), v);
        }
    // The square's places are only near the true ones, so the first pull has to count whole
    // distances before any point is placed anew.
    const std::optional<ScanFit> found = MS_settle_on_scan(*surface, std::move(points), true, task);
    if (!found) return result;
    result.fit = *found;
    result.surface = std::move(surface);
    return result;
}
