/*
 * Turns curves into polylines and thins them, fits cubics through polylines, tests for circular
 * arcs and converts power-basis pieces. A curve is first sampled into corners with their
 * parameters, which become the control points and knots of a spline of degree 1. Thinning then
 * chooses the corners that stay from a copy of their places and packs the spline down to those.
 * For polylines in a surface's parameters, the choice looks at the parameter plane and at space
 * together.
 */
#include "shapes/drawn/polylines.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/linear/shapes.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/rings.h"
#include "shapes/curves/samples.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Whether everything between two corners may go.
bool mayGo(const std::vector<Point>& corners, size_t from, size_t to, const MC_Thinning& thinning) {
    const Vector line = corners[to] - corners[from];
    const double length2 = line.length2(), most = qxLinear::toRadians(thinning.degrees);
    // Turns are measured against the first edge, not from edge to edge, so many small bends in one
    // direction add up and end the run.
    const Vector first = corners[from + 1] - corners[from];
    for (size_t i = from + 1; i <= to; ++i) {
        if (angle(first, corners[i] - corners[i - 1]) > most) return false;
        const Vector way = corners[i] - corners[from];
        // The clamp measures to the segment, not to the endless line, so a spike beyond either
        // corner counts in full. When both corners coincide, `along` is 0 and the distance from
        // that corner counts.
        const double along = length2 > 0 ? std::clamp(dot(way, line) / length2, 0.0, 1.0) : 0;
        if ((way - line * along).length() > thinning.distance) return false;
    }
    return true;
}

/// The corners that stay. `test(from, to)` allows to leave out what is between. From each one it looks ahead in growing
/// steps, then in shrinking ones.
template <class Test>
std::vector<size_t> thinned(size_t count, Test test) {
    // With 10 corners and a test that holds from 0 up to 5, the step grows to 4, 8 fails, then 8
    // and 6 fail again and 5 passes, so 5 is kept. The next corner is taken without a test, so the
    // loop always advances, and it ends with the last corner kept.
    std::vector<size_t> kept{0};
    while (kept.back() + 1 < count) {
        const size_t from = kept.back();
        size_t step = 1;
        while (from + 2 * step < count && test(from, from + 2 * step)) step *= 2;
        size_t to = from + step;
        for (; step > 0; step /= 2)
            if (to + step < count && test(from, to + step)) to += step;
        kept.push_back(to);
    }
    return kept;
}

std::vector<Point> cornersOf(const zq_spline& polyline) {
    std::vector<Point> corners;
    for (int i = 0; i < polyline.cvCount(); ++i) corners.push_back(nurbs::controlPoint(polyline, i));
    return corners;
}

// Packs in place from front to back. That needs `kept` to ascend, so that no entry is overwritten
// before it is read. Degree 1 has one knot for each control point, so both move by the same index.
void keep(zq_spline& polyline, const std::vector<size_t>& kept) {
    nurbs::Polygon thin = nurbs::polygonOf(polyline);
    for (size_t i = 0; i < kept.size(); ++i) {
        thin.knots[i] = thin.knots[kept[i]];
        std::copy_n(thin.cv(static_cast<int>(kept[i])), thin.size, thin.cv(static_cast<int>(i)));
    }
    thin.spans = static_cast<int>(kept.size()) - 1;
    thin.knots.resize(kept.size());
    thin.cvs.resize(kept.size() * thin.size);
    nurbs::setPolygon(polyline, std::move(thin));
}

bool isPolyline(const zq_spline* spline) {
    return nurbs::isSound(spline) && spline->degree == 1 && spline->form != ZQ_FORM_PERIODIC;
}

}  // namespace

namespace {

/// Points with their parameters on a curve.
zq_spline* polylineThrough(const std::vector<Point>& corners, const std::vector<double>& parameters,
                           int form) {
    // Takes one parameter for each corner, as these become the knots unchanged. A form above
    // `ZQ_FORM_CLOSED` is lowered to it.
    const auto spans = int(corners.size()) - 1;
    zq_spline* polyline = zq_bld_bs(3, nullptr, nullptr, 0, 1, spans, 1, std::min<int>(form, ZQ_FORM_CLOSED));
    for (int i = 0; i <= spans; ++i) {
        std::copy_n(corners[i].data(), 3, polyline->cv(i));
        polyline->cv(i)[3] = 1;
    }
    polyline->knots = parameters;
    return polyline;
}

}  // namespace

// Halves the stretches between samples until their chords are near enough. Half of the tolerance
// goes to this and half to the thinning afterwards: 0.01 is split into 0.005 and 0.005.
zq_spline* MC_polyline_within(const zq_spline* curve, double tolerance) {
    constexpr int kInSpan = 4, kDeepest = 12;
    if (!nurbs::isSound(curve) || curve->dim > 3 || !(tolerance > 0)) return nullptr;
    std::vector<Point> corners;
    std::vector<double> parameters;
    const auto follow = [&](const auto& self, double from, const Point& a, double to, const Point& b,
                            int depth) -> void {
        const double middle = (from + to) / 2;
        const Point there = nurbs::pointAt(*curve, middle);
        const qxLinear::ParamLine line(a, b);
        const auto isNear = [&](const Point& place) {
            return distance(place, line.eval(std::clamp(projectParam(place, line), 0.0, 1.0))) <=
                   tolerance / 2;
        };
        // An S crosses the line in its middle.
        const bool isStraight = isNear(there) && isNear(nurbs::pointAt(*curve, std::lerp(from, to, 0.25))) &&
                                isNear(nurbs::pointAt(*curve, std::lerp(from, to, 0.75)));
        // The limit on the depth ends the halving where a chord never gets near; a stretch gives
        // at most 4096 pieces. Only the end of a piece is added, as its start is already the last
        // corner.
        if (isStraight || depth == kDeepest) {
            corners.push_back(b), parameters.push_back(to);
            return;
        }
        self(self, from, a, middle, there, depth + 1), self(self, middle, there, to, b, depth + 1);
    };
    const zq_cpl samples = MC_cpl_sample_bs(curve, kInSpan);
    std::vector<double> places;
    for (int i = 0; i < samples.count(); ++i) places.push_back(samples.point(i)[3]);
    MC_add_tips(*curve, places);
    // Places that don't lie beyond the last parameter are skipped, which keeps the knots
    // ascending. The last corner is handed over as a copy, because `follow` appends to the vector
    // and could leave a reference to it dangling.
    for (const double t : places) {
        const Point next = nurbs::pointAt(*curve, t);
        if (corners.empty())
            corners.push_back(next), parameters.push_back(t);
        else if (t > parameters.back())
            follow(follow, parameters.back(), Point(corners.back()), t, next, 0);
    }
    if (corners.size() < 2) return nullptr;
    zq_spline* polyline = polylineThrough(corners, parameters, curve->form);
    // No turn exceeds 180 degrees, so the distance alone decides here.
    MC_simplify_polyline(polyline, {.degrees = 180, .distance = tolerance / 2});
    return polyline;
}

zq_spline* MC_polyline_approx(const zq_spline* curve) {
    if (!nurbs::isSound(curve) || curve->degree < 2 || curve->dim > 3) return nullptr;
    constexpr int kInSpan = 63;
    const zq_cpl samples = MC_cpl_sample_bs(curve, kInSpan);
    std::vector<Point> corners;
    std::vector<double> parameters;
    // The fourth number of a sample is its parameter on the curve and becomes the knot.
    for (int i = 0; i < samples.count(); ++i)
        corners.emplace_back(samples.point(i)), parameters.push_back(samples.point(i)[3]);
    zq_spline* polyline = polylineThrough(corners, parameters, curve->form);
    const zq_mmbox* box = zq_box(polyline);
    // The distance is a hundredth of the box's diagonal, 0.5 for a diagonal of 50. The default
    // turn of 10 degrees applies as well, so corners also stay where the curve bends more.
    MC_simplify_polyline(polyline, {.distance = 0.01 * zq_v_dist(box->min, box->max, 3)});
    return polyline;
}

// Members of the chain that are not of degree 1, are periodic or have more than three coordinates
// stay as they are.
void MC_simplify_polyline(zq_spline* polylines, const MC_Thinning& thinning) {
    zq_for_ring(polylines, [&](zq_spline* polyline) {
        if (!isPolyline(polyline) || polyline->dim > 3) return;
        const std::vector<Point> corners = cornersOf(*polyline);
        keep(*polyline, thinned(corners.size(),
                                [&](size_t from, size_t to) { return mayGo(corners, from, to, thinning); }));
    });
}

void MC_simplify_uv_polyline_to_3d(zq_spline* polylines, const zq_surface* surface,
                                   const MC_Thinning& inPlane, const MC_Thinning& inSpace) {
    if (!surface) return;
    const auto range = [](const zq_surface::Direction& d) { return d.end() - d.start(); };
    // The share becomes a distance in parameters: for ranges of 10 and 2, a share of 0.01 gives
    // 0.02.
    const MC_Thinning plane{inPlane.degrees,
                            inPlane.distance * std::min(range(surface->u), range(surface->v))};
    zq_for_ring(polylines, [&](zq_spline* polyline) {
        if (!isPolyline(polyline) || polyline->dim < 2 || polyline->dim > 3) return;
        std::vector<Point> places = cornersOf(*polyline), corners(places.size());
        for (size_t i = 0; i < places.size(); ++i) {
            zq_eval_srf_0(places[i].x(), places[i].y(), surface, corners[i].data());
            // A third coordinate would otherwise count in the distances and turns in the parameter
            // plane.
            places[i][2] = 0;
        }
        // A rational polyline in space over the same parameters
        nurbs::Polygon onSurface = nurbs::polygonOf(*polyline);
        onSurface.size = 4;
        // Filling with 1 sets the weights; the loop below overwrites just the first three numbers
        // of each control point.
        onSurface.cvs.assign(4 * corners.size(), 1.0);
        for (size_t i = 0; i < corners.size(); ++i) std::copy_n(corners[i].data(), 3, &onSurface.cvs[4 * i]);
        // Dimension and weights must match the control points of four numbers before `keep` reads
        // the polyline again.
        polyline->dim = 3, polyline->rational = 1;
        nurbs::setPolygon(*polyline, std::move(onSurface));
        // Both tests must agree, since a straight run in the parameters can still bend on a curved
        // surface. The two lists share their indices with the control points.
        keep(*polyline, thinned(corners.size(), [&](size_t from, size_t to) {
            return mayGo(places, from, to, plane) && mayGo(corners, from, to, inSpace);
        }));
    });
}

zq_spline* MC_cubic_through_polyline(const zq_spline* polyline, double tolerance) {
    if (!nurbs::isSound(polyline) || polyline->degree != 1 || polyline->dim > 3) return nullptr;
    zq_cpl corners{polyline->dim, {}};
    for (const Point& corner : cornersOf(*polyline)) zq_cpl_app_pt(&corners, corner.data());
    // This comes before the fit, so that coinciding corners don't reach it.
    zq_cpl_rem_dup(&corners, ZQ_tol_dist);
    zq_spline* cubic = polyline->form == ZQ_FORM_PERIODIC ? zq_bsp_cub_fit_cpl(&corners, tolerance)
                                                          : zq_bs_cub_fit_cpl(&corners, tolerance);
    zq_bs_make_rat(cubic);
    return cubic;
}

// Compares 30 places in each span with the start, not with their neighbours, so a slow drift can't
// pass. A place without a centre of curvature makes it false. `radius` and `centre` may be null;
// they are written once the start has values, even if a later place fails.
bool MC_is_circular_arc(const zq_spline* curve, double* radius, double* centre, double tolerance) {
    if (!nurbs::isSound(curve) || curve->dim > 3) return false;
    double firstRadius, firstCentre[3] = {};
    if (zq_cen_rad_bs(curve, curve->start(), firstCentre, &firstRadius) != 0) return false;
    if (radius) *radius = firstRadius;
    if (centre) std::copy_n(firstCentre, curve->dim, centre);
    const int samples = 30 * curve->spans;
    for (int i = 1; i <= samples; ++i) {
        double r, c[3];
        const double t = std::lerp(curve->start(), curve->end(), double(i) / samples);
        if (zq_cen_rad_bs(curve, t, c, &r) != 0 || std::abs(r - firstRadius) > tolerance ||
            zq_v_dist(c, firstCentre, curve->dim) > tolerance)
            return false;
    }
    return true;
}

namespace {

/// The coefficients of p(from + length s), for those of p(s).
void substitute(zq_spline* piece, double from, double length) {
    // For t² with `from` 2 and `length` 3, the coefficients 0, 0, 1 first become 4, 4, 1 and then
    // 4, 12, 9, which is (2 + 3s)².
    if (!piece) return;
    const int degree = piece->degree, size = piece->stride();
    // Taylor's rule, one coefficient after the other: p(s + from) first, then the length.
    for (int i = 0; i < degree; ++i)
        for (int j = degree - 1; j >= i; --j)
            for (int c = 0; c < size; ++c) piece->cv(j)[c] += from * piece->cv(j + 1)[c];
    double factor = 1;
    for (int i = 0; i <= degree; ++i, factor *= length)
        for (int c = 0; c < size; ++c) piece->cv(i)[c] *= factor;
    // The coefficients have changed, so a stored box no longer fits.
    zq_boxdel(piece);
}

}  // namespace

void MC_power_basis_to_unit(zq_spline* piece, double from, double to) {
    substitute(piece, from, to - from);
}
void MC_power_basis_to_range(zq_spline* piece, double from, double to) {
    // Inverts the other conversion: for 2 to 5, s is -2/3 + t/3. An empty range has no inverse,
    // and the piece stays as it is.
    if (to != from) substitute(piece, -from / (to - from), 1 / (to - from));
}
