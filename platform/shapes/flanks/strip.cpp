/*
 * Fits a smooth surface to the mesh points beside a line and measures how far they scatter about
 * it. Three points per section give a first surface, quadratic across and a spline along. The
 * points then look for their nearest places on it, and those that lie inside pull it towards them,
 * in rounds, because each pull moves the surface and makes the places stale. This repeats with
 * more and more spans while the scatter shrinks enough. The places live in one list that is handed
 * from round to round and from one span count to the next, so each search starts near its goal. A
 * separate function gathers mesh vertices near a polyline.
 */
#include "shapes/flanks/strip.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "base/os/tasks.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/pull.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A point and the place of the surface that is nearest to it.
struct Placed {
    Point at;
    // Both the start and the result of the search: u is the share of the line, v the length
    // across. They may lie outside of the surface's domain.
    double u = 0, v = 0;
    Vector normal;
    // Signed, along `normal`.
    double height = 0;
    bool isInside = false;
};

// Parameters by the length of the chords between the sections' middles: with chords of 1 and 3 the
// shares are 0, 0.25 and 1.
std::vector<double> sharesAlong(std::span<const StripSection> sections) {
    std::vector<double> shares{0};
    for (size_t i = 1; i < sections.size(); ++i)
        shares.push_back(shares.back() + distance(sections[i][1], sections[i - 1][1]));
    const double length = shares.back();
    for (double& share : shares) share /= length;
    return shares;
}

/// Through the sections. Null also where so few spans don't follow them.
ZqOwned<zq_surface> roughly(const StripTask& task, const std::vector<double>& shares, int spans) {
    // Fits one spline each through the sections' beginnings, middles and ends. All three get the
    // same degree, spans and domain, so their control points pair up and one knot vector serves
    // the surface.
    ZqOwned<zq_surface> surface(zq_bld_srf(3, task.degree, 2, spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    if (!surface) return nullptr;
    ZqOwned<zq_spline> rows[3];
    for (const int place : {0, 1, 2}) {
        std::vector<const double*> points;
        for (const StripSection& section : task.sections) points.push_back(section[place].data());
        ZqOwned<zq_spline>& row = rows[place];
        row.reset(zq_bld_bs_kn(3, nullptr, nullptr, 0, task.degree, spans, 0, ZQ_FORM_OPEN, 1));
        if (!row || zq_bs_chv_ln(row.get(), 0, 1) != 0 ||
            zq_bs_lsq_fit_1(row.get(), int(points.size()), points.data(), shares.data(), {}, 1e-9) != 0)
            return nullptr;
        // Single ones may be off: they are read from few points, and noise.
        const double mayBeOff = (task.to - task.from) / 20;
        size_t off = 0;
        for (size_t i = 0; i < points.size(); ++i) {
            Point on;
            zq_eval_bs_0(shares[i], row.get(), on.data());
            if (distance(on, task.sections[i][place]) > mayBeOff) ++off;
        }
        // Up to an eighth may miss by more than a twentieth of the width. The division drops the
        // remainder: of 20 sections 2 may be off, of 7 none.
        if (off > points.size() / 8) return nullptr;
    }
    surface->u.knots = rows[0]->knots;
    surface->v.knots = {task.from, task.from, task.to, task.to};
    for (int i = 0; i < surface->u.cvCount(); ++i)
        for (int k = 0; k < 3; ++k) {
            const double from = rows[0]->cv(i)[k], middle = rows[1]->cv(i)[k], to = rows[2]->cv(i)[k];
            // At half way a quadratic Bézier weighs its control points by 1/4, 1/2 and 1/4. The
            // middle one therefore has to overshoot for the surface to pass through the middle
            // row: with 0, 1 and 0 it becomes 2, and 2 / 2 gives 1 again.
            surface->cv(i, 0)[k] = from, surface->cv(i, 1)[k] = 2 * middle - (from + to) / 2;
            surface->cv(i, 2)[k] = to;
        }
    return surface;
}

/// A few steps from where it was.
void findPlace(const zq_surface& surface, double width, Placed& placed) {
    // Gauss-Newton: each step solves the 2 by 2 normal equations for the move in the tangent plane
    // that best covers the way to the point.
    constexpr int kSteps = 4;
    Point on;
    Vector du, dv;
    for (int step = 0; step < kSteps; ++step) {
        if (zq_eval2_1(placed.u, placed.v, &surface, on.data(), du.data(), dv.data()) != 0) return;
        const Vector away = placed.at - on;
        const double uu = dot(du, du), uv = dot(du, dv), vv = dot(dv, dv), area = uu * vv - uv * uv;
        // Also stops on NaN, and where du and dv are parallel and the equations have no single
        // solution.
        if (!(area > 0)) break;
        const double stepU = (vv * dot(du, away) - uv * dot(dv, away)) / area,
                     stepV = (uu * dot(dv, away) - uv * dot(du, away)) / area;
        // The bounds are wider than the domain, so that a point beside the strip gets a place
        // beyond the border and can be told from one on it.
        placed.u = std::clamp(placed.u + stepU, -0.1, 1.1);
        placed.v = std::clamp(placed.v + stepV, surface.v.start() - width, surface.v.end() + width);
        constexpr double kEnough = 1e-3;  // the normal distance is right to its square
        if (std::abs(stepU) < kEnough && std::abs(stepV) < kEnough * width) break;
    }
    placed.normal = cross(du, dv);
    placed.normal.normalize();
    placed.height = dot(placed.at - on, placed.normal);
    // A point more than a quarter of the width above or below doesn't count either, even if its u
    // and v are within the domain.
    placed.isInside = placed.u >= 0 && placed.u <= 1 && placed.v >= surface.v.start() &&
                      placed.v <= surface.v.end() && std::abs(placed.height) < width / 4;
}

void findPlaces(const zq_surface& surface, double width, std::vector<Placed>& points) {
    qxUtil::parallelFor(points.size(), 64, [&](size_t i) { findPlace(surface, width, points[i]); });
}

/// The mean of squares, as it would be with more points.
double restOf(const std::vector<Placed>& points, int controlPoints) {
    // Every control point can use up one freedom of the points, so it is taken off the count: 100
    // points, 20 control points and a sum of 0.8 give sqrt(0.8 / 80) = 0.1. Thus more spans don't
    // win merely by bending to the noise.
    double sum = 0;
    int count = 0;
    for (const Placed& point : points)
        if (point.isInside) sum += point.height * point.height, ++count;
    return count > controlPoints ? std::sqrt(sum / (count - controlPoints)) : HUGE_VAL;
}

}  // namespace

// Null comes back without a search for fewer than two sections or an empty width.
Strip MS_lay_strip(const StripTask& task, std::span<const Point> given) {
    const double width = task.to - task.from;
    if (task.sections.size() < 2 || !(width > 0)) return {};
    const std::vector<double> shares = sharesAlong(task.sections);
    std::vector<Placed> points(given.size());
    // Where each lies along the line, to begin with
    qxUtil::parallelFor(points.size(), 64, [&](size_t i) {
        points[i].at = given[i];
        const auto nearest = std::ranges::min_element(
            task.sections, {}, [&](const StripSection& section) { return distance2(section[1], given[i]); });
        const Vector across = (*nearest)[2] - (*nearest)[0];
        points[i].u = shares[nearest - task.sections.begin()];
        // Projected on the way across the nearest section, unclamped: with a strip from 2 to 6, a
        // point a quarter of the way over starts at 3.
        points[i].v = task.from + width * dot(given[i] - (*nearest)[0], across) / across.length2();
    });

    Strip best;
    best.rest = HUGE_VAL;
    int idle = 0;  // how many times more spans have brought nothing
    for (const int spans : {1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48}) {
        // A row has spans + degree control points and needs at least as many sections to fix them:
        // 6 sections of degree 3 allow 3 spans, but not 4.
        if (spans > std::max(task.mostSpans, 1) || size_t(spans + task.degree) > task.sections.size()) break;
        Strip next{roughly(task, shares, spans)};
        // More spans may still follow the sections, so this neither ends the search nor counts as
        // idle.
        if (!next.surface) continue;
        constexpr int kRounds = 3;
        constexpr double kCalm = 1e-5,
                         kAside = 0.3;  // the way across keeps its length: beyond the points it counts
        const int controlPoints = 3 * next.surface->u.cvCount();
        for (int round = 0; round < kRounds; ++round) {
            findPlaces(*next.surface, width, points);
            std::vector<nurbs::Pull> pulls;
            for (const Placed& point : points)
                if (point.isInside)
                    pulls.push_back({point.u, point.v, point.at, qxLinear::Normal(point.normal), 1, kAside});
            // Two points for each control point at least: degree 3 with 2 spans has 3 * 5 = 15 of
            // them and asks for 30 points inside. Otherwise the surface of fewer spans stands.
            if (int(pulls.size()) < 2 * controlPoints || !pullOnto(*next.surface, pulls, {}, kCalm))
                return best;
        }
        // The last pull has moved the surface once more, so the rest needs fresh places.
        findPlaces(*next.surface, width, points);
        next.rest = restOf(points, controlPoints);
        // What doesn't belong to the strip by now never will.
        std::erase_if(points, [&](const Placed& point) {
            return !point.isInside && (std::abs(point.height) > width / 2 ||
                                       point.v < task.from - width / 4 || point.v > task.to + width / 4);
        });
        // A gain of 3% or less is taken for noise. Written as a negation, it also turns down a
        // rest that is infinite or NaN.
        if (!(next.rest < 0.97 * best.rest)) {
            // One failure may be chance, as the knots fall elsewhere with the next count; two in a
            // row end it.
            if (++idle == 2) break;
            continue;
        }
        idle = 0;
        // Below a millionth of the width only rounding is left to compare.
        const bool isExact = next.rest < 1e-6 * width;
        best = std::move(next);
        if (isExact) break;
    }
    if (!best.surface) best.rest = 0;
    return best;
}

std::vector<Point> MS_mesh_points_near(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                       std::span<const Point> line, double distance) {
    std::vector<int32_t> found;
    // Long lines in parts, each with a box of its own
    constexpr size_t kPart = 8;
    // Neighbouring parts share a point, 0 to 8 and then 8 to 16, so that no piece of the line is
    // left out between them. A line of fewer than two points finds nothing.
    for (size_t first = 0; first + 1 < line.size(); first += kPart) {
        qx::Box box;
        for (size_t i = first; i < std::min(first + kPart + 1, line.size()); ++i) box.include(line[i]);
        mesh.tree.find([&](const qx::Box& cell) { return distance2(cell, box) <= distance * distance; },
                       [&](int32_t triangle) {
                           for (const int32_t corner : mesh.mesh.triangles[triangle])
                               found.push_back(places.first[corner]);
                           return false;
                       });
    }
    // Neighbouring triangles and parts report the same vertex repeatedly. The result is in the
    // order of the vertices, not along the line.
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    std::vector<Point> points;
    for (const int32_t vertex : found) {
        const Point at(mesh.mesh.vertices[vertex].data());
        // The boxes choose only roughly, and a large triangle can have corners far away, so each
        // vertex is measured against the pieces of the line.
        const bool isNear = std::ranges::any_of(std::views::iota(size_t(1), line.size()), [&](size_t i) {
            const Vector way = line[i] - line[i - 1];
            const double length2 = way.length2(), along = dot(at - line[i - 1], way);
            // A piece without length counts as its starting point.
            const double share = length2 > 0 ? std::clamp(along / length2, 0.0, 1.0) : 0;
            return distance2(at, line[i - 1] + way * share) <= distance * distance;
        });
        if (isNear) points.push_back(at);
    }
    return points;
}
