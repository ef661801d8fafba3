/*
 * Lays one spline surface on a triangulated region. The largest connected part is kept, its
 * outline gets four corners, and the part is spread over the unit square, so that each vertex has
 * a u and v to be drawn to. A bilinear patch between the corners is the beginning, and settling
 * pulls it to the points; where the region closes round on itself, the two sides in u are joined
 * along a seam. Corners are positions in the outline, not vertex numbers, so both must be turned
 * round together, and this must be done before the part is spread.
 */
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>

#include "base/groups.h"
#include "base/linear/shapes.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest_search.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/scans/scan_measure.h"
#include "shapes/scans/scan_outline.h"
#include "shapes/scans/scan_pull.h"

using qxGeom::FlatPoint;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Part = ScanPart;

/// The triangles that hang together with most others, their vertices numbered anew.
Part largestPart(const ScanRegion& region) {
    // Joining the first corner with the other two puts the whole triangle into one group, so
    // asking for the group of t[0] is enough below.
    qx::Groups groups(region.points.size());
    for (const qxGeom::Triangle& t : region.triangles) groups.join(t[0], t[1]), groups.join(t[0], t[2]);
    // Counts triangles, not points, by group number. Vertices that no triangle uses add nothing,
    // and of equal groups the first wins.
    std::vector<int32_t> counts(region.points.size());
    for (const qxGeom::Triangle& t : region.triangles) ++counts[groups.of(t[0])];
    const int32_t largest = int32_t(std::ranges::max_element(counts) - counts.begin());
    Part part;
    std::vector<int32_t> numbers(region.points.size(), -1);
    // A copy, as its corners are overwritten with the new numbers.
    for (qxGeom::Triangle t : region.triangles) {
        if (groups.of(t[0]) != largest) continue;
        for (int32_t& corner : t) {
            int32_t& number = numbers[corner];
            // Points are numbered in the order in which triangles first use them; the others are
            // left out.
            if (number < 0)
                number = int32_t(part.points.size()), part.points.push_back(region.points[corner]);
            corner = number;
        }
        part.triangles.push_back(t);
    }
    return part;
}

/// Each triangle in four.
Part divided(const Part& part) {
    // The old points stay in front, so their numbers hold in the finer part as well, and the
    // middles follow them.
    Part finer{part.points, {}};
    std::map<std::pair<int32_t, int32_t>, int32_t> middles;
    const auto between = [&](int32_t a, int32_t b) {
        // The smaller number goes first in the key: neighbours run along their common edge in
        // opposite directions, yet must get the same middle. With two of them the parts would come
        // apart along that edge.
        const auto [its, isNew] = middles.try_emplace(std::minmax(a, b), int32_t(finer.points.size()));
        if (isNew) finer.points.push_back(part.points[a] + (part.points[b] - part.points[a]) / 2);
        return its->second;
    };
    for (const auto& [a, b, c] : part.triangles) {
        const int32_t ab = between(a, b), bc = between(b, c), ca = between(c, a);
        // All four turn the same way round as the triangle that they come from.
        for (const qxGeom::Triangle& each :
             {qxGeom::Triangle{a, ab, ca}, {ab, b, bc}, {ca, bc, c}, {ab, bc, ca}})
            finer.triangles.push_back(each);
    }
    return finer;
}

/// So few points have no noise, and each of them counts.
double missedBy(const zq_surface& surface, const Part& part) {
    const nurbs::SurfaceSearch search(&surface);
    double most = 0;
    for (const Point& point : part.points) {
        // A point for which the search finds nothing is passed over, so 0 may also mean that none
        // was found.
        nurbs::SurfacePoint closest;
        if (search.closest(point.data(), closest)) most = std::max(most, closest.distance);
    }
    return most;
}

/// Of the plane that the outline lies in, more or less: its longer side first.
std::array<Vector, 2> axesOf(const Part& part, const std::vector<int32_t>& outline) {
    Eigen::Vector3d middle = Eigen::Vector3d::Zero();
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    const auto at = [&](int32_t v) { return Eigen::Vector3d(part.points[v].data()); };
    for (const int32_t v : outline) middle += at(v) / double(outline.size());
    for (const int32_t v : outline) spread += (at(v) - middle) * (at(v) - middle).transpose();
    // Eigenvalues come in ascending order: column 2 is the direction of the widest spread, column
    // 1 the next, and column 0 stands upright on the plane. Their signs are arbitrary, so corners
    // found with them may run against the outline, which runAlong puts right.
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(spread);
    const auto axis = [&](int i) { return Vector(solver.eigenvectors().col(i).data()); };
    return {axis(2), axis(1)};
}

/// Numbers on the outline, in its order or against it.
std::array<size_t, 4> cornersOn(const Part& part, const std::vector<int32_t>& outline,
                                std::span<const Point> wanted,
                                const std::optional<std::array<Vector, 2>>& axes) {
    std::array<size_t, 4> corners;
    const auto least = [&](auto&& rank) {
        // The position in the outline, not the number of the vertex there.
        return size_t(std::ranges::min_element(outline, {}, [&](int32_t v) { return rank(part.points[v]); }) -
                      outline.begin());
    };
    if (wanted.size() == 4) {
        // Two wanted corners may come to the same vertex; runAlong refuses these later.
        for (int i = 0; i < 4; ++i)
            corners[i] = least([&](const Point& point) { return distance2(point, wanted[i]); });
        return corners;
    }
    // Corners 0 and 1 differ in x, so x becomes the direction of u. Without given axes this is the
    // longer side.
    const auto [x, y] = axes.value_or(axesOf(part, outline));
    qxLinear::Range2d box;
    const auto flat = [x = x, y = y](const Point& p) {
        return qxLinear::Point2(dot(Vector(p), x), dot(Vector(p), y));
    };
    for (const int32_t v : outline) box.include(flat(part.points[v]));
    for (int i = 0; i < 4; ++i) {
        const qxLinear::Point2 corner(i == 0 || i == 3 ? box.min()[0] : box.max()[0],
                                      i < 2 ? box.min()[1] : box.max()[1]);
        corners[i] = least([&](const Point& point) { return distance2(flat(point), corner); });
    }
    // Given axes decide alone. Sharp corners are looked for only where the axes were derived from
    // the outline.
    const auto sharp = axes ? std::nullopt : MS_sharp_corners(part, outline);
    if (!sharp) return corners;
    // The first of them is that next to the first corner of the box, and so on.
    std::array<size_t, 4> best = *sharp;
    // Tries the four starts in both directions and takes the one with the least sum of squared
    // distances to the box corners. Reversed from first = 1, the sharp corners are taken as 1, 0,
    // 3, 2.
    double nearest = HUGE_VAL;
    for (const bool isReversed : {false, true})
        for (size_t first = 0; first < 4; ++first) {
            std::array<size_t, 4> order;
            double off = 0;
            for (size_t i = 0; i < 4; ++i) {
                order[i] = (*sharp)[(isReversed ? first + 4 - i : first + i) % 4];
                off += distance2(part.points[outline[order[i]]], part.points[outline[corners[i]]]);
            }
            if (off < nearest) nearest = off, best = order;
        }
    return best;
}

/// Else an edge runs along the seam, as on a box.
bool isSmoothOverSeam(const zq_surface& surface) {
    constexpr int kPlaces = 20;
    constexpr double kSmooth = 0.97;  // the cosine of an angle
    double sum = 0;
    for (int i = 0; i < kPlaces; ++i) {
        // Middles of twentieths, 0.025 to 0.975 of the way, so the very ends of the seam have no
        // say.
        const double v = std::lerp(surface.v.start(), surface.v.end(), (i + 0.5) / kPlaces);
        sum +=
            dot(nurbs::normalAt(surface, surface.u.start(), v), nurbs::normalAt(surface, surface.u.end(), v));
    }
    // The mean counts, not each place: the sum must be over 19.4. One place with a cosine of 0.3
    // among nineteen of 1 gives 19.3, and that is already an edge.
    return sum > kSmooth * kPlaces;
}

/// Both sides of the seam lie on the same points, give or take their noise: they take the mean of each other, and run on where that is
/// smooth.
void closeSeam(zq_surface& surface, bool isSmooth) {
    const zq_surface::Direction& d = surface.u;
    const int last = d.cvCount() - 1;
    // Lengths of the first and the last span. The end knots are repeated degree times, so
    // knots[degree] is the first one inside, and degree + spans - 2 the last one inside.
    const double first = d.knots[d.degree] - d.start(), end = d.end() - d.knots[d.degree + d.spans - 2];
    for (int j = 0; j < surface.v.cvCount(); ++j) {
        // Copies, since the control points are overwritten below while the old ones are still
        // needed.
        const Point rows[] = {Point(surface.cv(0, j)), Point(surface.cv(1, j)),
                              Point(surface.cv(last - 1, j)), Point(surface.cv(last, j))};
        const Point seam = rows[0] + (rows[3] - rows[0]) / 2;
        // At a clamped end the derivative is the degree times the step between the first two
        // control points, divided by the span's length. The degree is the same on both sides and
        // drops out. Dividing by each side's own span, and multiplying by it again, makes the
        // derivatives equal even where the spans differ.
        const Vector speed = ((rows[1] - rows[0]) / first + (rows[3] - rows[2]) / end) / 2;
        const Point beside[] = {seam + speed * first, seam - speed * end};
        std::copy_n(seam.data(), 3, surface.cv(0, j)), std::copy_n(seam.data(), 3, surface.cv(last, j));
        if (!isSmooth) continue;
        std::copy_n(beside[0].data(), 3, surface.cv(1, j));
        std::copy_n(beside[1].data(), 3, surface.cv(last - 1, j));
    }
    zq_boxdel(&surface);
}

/// The outline runs from each of them to the next. False where they don't follow each other along it.
bool runAlong(std::vector<int32_t>& outline, std::array<size_t, 4>& corners) {
    int ascents = 0;
    // Counted round the circle, corners in the outline's order ascend three times and fall once
    // where it wraps: 10, 40, 70, 5. Against it they ascend once: 5, 70, 40, 10. Two ascents mean
    // that they cross.
    for (int i = 0; i < 4; ++i) ascents += corners[(i + 1) % 4] > corners[i];
    if (ascents == 1) {
        std::ranges::reverse(outline);
        // In an outline of 100, the corners 5, 70, 40, 10 become 94, 29, 59, 89, which ascend
        // three times.
        for (size_t& corner : corners) corner = outline.size() - 1 - corner;
        ascents = 3;
    }
    std::array<size_t, 4> sorted = corners;
    std::ranges::sort(sorted);
    // Equal corners can pass the count, as 5, 5, 40, 40 has one ascent, too. A side between them
    // would have no length.
    return ascents == 3 && std::ranges::adjacent_find(sorted) == sorted.end();
}

/// A region over the unit square.
struct Spread {
    // One for each vertex of the part, under its number.
    std::vector<ScanPoint> points;
    std::vector<FlatPoint> flat;  ///< empty where it can't be laid flat
    // In the order of the square: (0, 0), (1, 0), (1, 1), (0, 1).
    std::vector<Point> corners;
};
/// The outline goes to the sides of the square, by lengths.
Spread spreadOut(const Part& part, const std::vector<int32_t>& outline,
                 const std::array<size_t, 4>& corners) {
    constexpr FlatPoint kSquare[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    std::vector<std::pair<int, FlatPoint>> border;
    Spread spread;
    std::vector<ScanPoint>& points = spread.points;
    points.resize(part.points.size());
    for (int side = 0; side < 4; ++side) {
        const FlatPoint &from = kSquare[side], &to = kSquare[(side + 1) % 4];
        // Steps from this corner to the next, over the end of the outline if need be: from 94 to
        // 29 in an outline of 100 it is 35. It relies on the order that runAlong has made.
        const size_t count = (corners[(side + 1) % 4] + outline.size() - corners[side]) % outline.size();
        const auto at = [&](size_t i) { return outline[(corners[side] + i) % outline.size()]; };
        std::vector<double> ways{0};
        for (size_t i = 1; i <= count; ++i)
            ways.push_back(ways.back() + distance(part.points[at(i)], part.points[at(i - 1)]));
        // Stops before the next corner, which is the first point of the next side, so each vertex
        // of the outline is bound once.
        for (size_t i = 0; i < count; ++i) {
            const double share = ways.back() > 0 ? ways[i] / ways.back() : 0;
            border.emplace_back(
                at(i), FlatPoint{std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share)});
            // Sides 1 and 3 run along v, at u = 1 and u = 0; the other two run along u.
            points[at(i)].rim = i == 0 ? ScanRim::Corner : side % 2 ? ScanRim::ConstantU : ScanRim::ConstantV;
        }
        spread.corners.push_back(part.points[at(0)]);
    }
    spread.flat = qxGeom::meshSpread({part.points, part.triangles}, border);
    // Where nothing could be laid flat, the points keep no place or parameters, so the caller must
    // stop there.
    for (size_t i = 0; i < spread.flat.size(); ++i)
        points[i].at = part.points[i], points[i].u = spread.flat[i][0], points[i].v = spread.flat[i][1];
    return spread;
}

// Each control point sits at the mean of its knots, which makes the patch exactly bilinear: the
// place at (u, v) is the blend of the corners with just these shares. Degree 3 with 4 spans has
// the knots 0, 0, 0, 0.25, 0.5, 0.75, 1, 1, 1 and the means 0, 0.083, 0.25, 0.5, 0.75, 0.917, 1.
// Evenly spaced control points would shift the parameters near the edges.
ZqOwned<zq_surface> flatBetween(const std::vector<Point>& corners, int degree, int spansU, int spansV) {
    ZqOwned<zq_surface> surface(zq_bld_srf(3, degree, degree, spansU, spansV, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    if (!surface) return surface;
    for (zq_surface::Direction* d : {&surface->u, &surface->v})
        for (int i = 0; i < d->knotCount(); ++i)
            d->knots[i] = std::clamp(i - d->degree + 1, 0, d->spans) / double(d->spans);
    const auto middle = [](const zq_surface::Direction& d, int i) {
        return std::accumulate(d.knots.begin() + i, d.knots.begin() + i + d.degree, 0.0) / d.degree;
    };
    for (int j = 0; j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) {
            const double u = middle(surface->u, i), v = middle(surface->v, j);
            // Corners go round the square, so the far side runs from 3 to 2.
            for (int k = 0; k < 3; ++k)
                surface->cv(i, j)[k] = std::lerp(std::lerp(corners[0][k], corners[1][k], u),
                                                 std::lerp(corners[3][k], corners[2][k], u), v);
        }
    return surface;
}

/// How surfaces come to lie on a region, each from the same beginning.
struct Laying {
    // Only referred to: whoever makes a Laying must keep these alive.
    const Part& part;
    const Spread& spread;
    const std::optional<ScanSeam>& seam;
    const ScanFitTask& task;
    double pastEdges = 0;   ///< of the last one
    bool isClosed = false;  ///< any was closed along the seam

    std::optional<ScanFit> lay(zq_surface& laid, bool isStiff) {
        // Rough, as the beginning knows nothing of the region but its corners.
        std::optional<ScanFit> found = MS_settle_on_scan(laid, spread.points, true, task, {}, isStiff);
        if (!found) return found;
        constexpr double kNoise = 6;  // deviations, between the farthest of many pairs of points
        // With a tolerance of 0.1 and a noise of 0.05, gaps up to 0.4 are closed. A wider one
        // stays open.
        if (seam && seam->gap <= task.tolerance + kNoise * found->noise) {
            isClosed = true;
            const bool isSmooth = isSmoothOverSeam(laid);
            closeSeam(laid, isSmooth);
            // The rest follows.
            const JointOrder order = isSmooth ? JointOrder::Tangent : JointOrder::Position;
            // Holds both sides of the seam as closeSeam has left them while the rest is fitted
            // again. If that finds nothing, the surface stays closed and the first fit stands.
            const JointTask sides[] = {{.edge = {false, false}, .joint = {}, .order = order},
                                       {.edge = {false, true}, .joint = {}, .order = order}};
            if (const auto closed = MS_settle_on_scan(laid, spread.points, false, task, sides, isStiff))
                found = closed;
            zq_boxdel(&laid);
            zq_set_formuv(&laid);
        }
        // Measured after the closing, so what this has moved counts in the deviation as well.
        pastEdges = MS_past_edges(laid, part, seam.has_value(), task.tolerance);
        found->deviation =
            std::max({found->deviation, pastEdges, MS_off_scan(laid, part, spread.flat, found->noise)});
        return found;
    }
};

}  // namespace

// Without a surface in the result no fit was found; the corners may be set even then. Either four
// corners are given, or a seam is looked for, and failing that, corners are chosen on the outline.
ScanSurface MS_surface_from_scan(const ScanRegion& region, int degree, int spans, const ScanFitTask& task) {
    ScanSurface result;
    if (region.triangles.empty()) return result;
    Part part = largestPart(region);
    std::optional<ScanSeam> seam;
    if (region.corners.empty())
        if (const auto ends = MS_open_tube(part)) seam = {*ends, 0};
    std::vector<int32_t> outline = MS_scan_outline(part);
    if (outline.size() < 4) return result;
    if (region.corners.empty() && !seam) seam = MS_find_seam(part, outline);
    std::array<size_t, 4> corners;
    if (seam)
        for (int i = 0; i < 4; ++i) corners[i] = std::ranges::find(outline, seam->ends[i]) - outline.begin();
    else
        corners = cornersOn(part, outline, region.corners, region.axes);
    if (!runAlong(outline, corners)) return result;
    const Spread spread = spreadOut(part, outline, corners);
    result.corners = spread.corners;
    if (spread.flat.empty()) return result;

    // With fewer control points it would miss a circle, and make up for that past the tube's ends.
    constexpr int kRound = 12;
    // There are spans + degree control points: at degree 3 a seam asks for at least 9 spans, which
    // gives 12.
    const int spansU = seam ? std::max(spans, kRound - degree) : spans;
    ZqOwned<zq_surface> surface = flatBetween(spread.corners, degree, spansU, spans);
    if (!surface) return result;
    // Copied before the first laying, which changes the surface in place.
    ZqOwned<zq_surface> stiff(zq_srf_copy(surface.get()));
    Laying laying{part, spread, seam, task};
    std::optional<ScanFit> found = laying.lay(*surface, false);
    constexpr double kMiss = 10;  // tolerances: it may have crept away from sharp edges
    // The stiff one replaces the other only if its deviation is smaller, and that already includes
    // what runs past the edges.
    if (!found || found->deviation > kMiss * task.tolerance || laying.pastEdges > 0)
        if (const auto again = laying.lay(*stiff, true);
            again && (!found || again->deviation < found->deviation))
            found = again, surface = std::move(stiff);
    if (laying.isClosed) result.corners.clear();
    constexpr size_t kMany = 1000;
    // The limit also ends the recursion, since each division adds points: a square of two
    // triangles goes from 4 points over 9, 25, 81 and 289 to 1089.
    if (!found && part.points.size() < kMany) {  // triangles tell more than their few corners
        const Part finer = divided(part);
        ScanSurface made = MS_surface_from_scan({finer.points, finer.triangles, region.corners, region.axes},
                                                degree, spans, task);
        if (made.surface) made.fit.deviation = std::max(made.fit.deviation, missedBy(*made.surface, finer));
        return made;
    }
    if (!found) return result;
    result.fit = *found;
    result.surface = std::move(surface);
    return result;
}
