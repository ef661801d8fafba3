/*
 * Turns curves into lists of points that carry their parameters, and measures curves against each
 * other through such lists. Sampling writes the parameter behind the coordinates; the measuring
 * functions read it back, or first replace it by that of the nearest place on another curve. The
 * two-sided distance samples one curve, adds the tips between samples, and then searches around
 * the highest distances. Meetings, interpolation, fitting and the test for a plane work on the
 * same splines and point lists.
 */
#include "shapes/curves/samples.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/picked_places.h"
#include "shapes/splines.h"

namespace {

// Local buffers for a place are this long, so curves of more numbers have to be turned away before
// they are evaluated.
constexpr int kMostDim = 5;

// The parameter must stand behind the coordinates, or it would overwrite one. The usual layout
// takes dimensions 1 to 3: a flat curve has its parameter at index 3 all the same, and one of
// dimension 4 is refused.
bool fits(const SampleLayout& layout, int dim) {
    return layout.parameter >= dim && layout.parameter < layout.size && dim <= kMostDim;
}

/// The largest distance of a point from what `place` answers for its parameter.
template <class Place>
double largestDistance(const zq_cpl& points, double* at, Place place) {
    constexpr int kParameter = 3;
    // Stays -1 when the points carry no parameter or no place can be evaluated, so a result of 0
    // means that something was measured.
    double largest = -1;
    for (int i = 0; points.dim > kParameter && i < points.count(); ++i) {
        double there[kMostDim] = {};
        const double t = points.point(i)[kParameter];
        if (!place(t, there)) continue;
        const double distance = zq_v_dist(there, points.point(i), 3);
        // Written this way round, it passes over a NaN as well. Of equal distances the first one
        // keeps its parameter.
        if (!(distance > largest)) continue;
        largest = distance;
        if (at) *at = t;
    }
    return largest;
}

bool onSurface(const zq_spline* uvCurve, const zq_surface* surface, double t, double* point) {
    double uv[kMostDim];
    return MC_eval_snapped(t, uvCurve, uv) && zq_eval_srf_0(uv[0], uv[1], surface, point) == 0;
}

}  // namespace

zq_cpl MC_cpl_sample_bs(const zq_spline* spline, int inSpan, SampleLayout layout) {
    zq_cpl points{layout.size, {}};
    if (!nurbs::isSound(spline) || inSpan < 0 || !fits(layout, spline->dim)) return points;
    const auto add = [&](double t) {
        double* point = zq_cpl_app_pt(&points, nullptr);
        zq_eval_bs_0(t, spline, point);
        point[layout.parameter] = t;
    };
    const double* knots = spline->knots.data() + spline->degree - 1;
    for (int span = 0; span < spline->spans; ++span) {
        // Empty spans between repeated knots add nothing. Each other span gives its first knot and
        // inSpan places behind it, so two spans with inSpan 3 make 2 * 4 + 1 = 9 points with the
        // end.
        const double from = knots[span], to = knots[span + 1];
        for (int i = 0; from < to && i <= inSpan; ++i) add(from + i * (to - from) / (inSpan + 1));
    }
    add(spline->end());
    return points;
}

zq_cpl MC_cpl_sample_crv_by_length(const zq_curve* curve, double step, SampleLayout layout, bool fromEnd) {
    zq_cpl points{layout.size, {}};
    if (!curve || !curve->first || !(step > 0) || !fits(layout, curve->first->dim)) return points;
    const double length = zq_len_crv(curve, step / 10);
    if (!std::isfinite(length)) return points;
    constexpr double kMostSteps = 100000;
    // Bounds the list whatever step is asked for: a length of 10 with a step of 0.000001 is walked
    // in steps of 0.0001.
    step = std::max(step, length / kMostSteps);
    std::vector<double> ways{0};
    // The last step may be shorter, but not so short that two points become one.
    for (int i = 1; i * step < length - 1e-3 * step; ++i) ways.push_back(i * step);
    // A curve without length keeps the single point at 0.
    if (length > 0) ways.push_back(length);
    // Measured from the end, 0, 3, 6, 9, 10 becomes 0, 1, 4, 7, 10: reversing first keeps the ways
    // ascending. The loop below then reads the places from the back, so the points still begin at
    // the curve's end.
    if (fromEnd) {
        std::ranges::reverse(ways);
        for (double& way : ways) way = length - way;
    }
    const auto places = nurbs::placesAtLengths(curve, ways);
    for (size_t i = 0; i < places.size(); ++i) {
        const auto& [piece, t] = places[fromEnd ? places.size() - 1 - i : i];
        double* point = zq_cpl_app_pt(&points, nullptr);
        zq_eval_bs_0(t, piece, point);
        // This is the parameter on the piece the point was found on, and the list doesn't tell
        // which piece that was.
        point[layout.parameter] = t;
    }
    return points;
}

bool MC_cpl_set_cls_params(const zq_spline* spline, zq_cpl& points, int parameter) {
    const nurbs::CurveSearch search(spline);
    if (!search.isUsable() || parameter < spline->dim || parameter >= points.dim) return false;
    bool all = true;
    // A point without a nearest place keeps its old parameter, and the others are still set. An
    // empty list counts as success.
    for (int i = 0; i < points.count(); ++i) {
        nurbs::CurvePoint nearest;
        if (search.closest(points.point(i), nearest))
            points.point(i)[parameter] = nearest.t;
        else
            all = false;
    }
    return all;
}

bool MC_cpl_eval_srf(const zq_spline* uvCurve, const zq_surface* surface, zq_cpl& points) {
    if (points.dim < 4) return false;
    bool all = true;
    // The call stands before `all`, so one failure doesn't keep later points from being placed.
    // The parameter is passed by value, before the coordinates are overwritten.
    for (int i = 0; i < points.count(); ++i)
        all = onSurface(uvCurve, surface, points.point(i)[3], points.point(i)) && all;
    return all;
}

double MC_cpl_max_dev_crv(const zq_spline* spline, const zq_cpl& points, double* at) {
    // Compares with the place at the parameter a point carries, not with the nearest one. So the
    // parameters have to belong to this spline.
    return largestDistance(points, at,
                           [&](double t, double* place) { return MC_eval_snapped(t, spline, place); });
}

double MC_cpl_max_dev_srf_crv(const zq_spline* uvCurve, const zq_surface* surface, const zq_cpl& points,
                              double* at) {
    return largestDistance(points, at,
                           [&](double t, double* place) { return onSurface(uvCurve, surface, t, place); });
}

double MO_crv_deviation(const zq_spline* spline, const zq_spline* reference, int inSpan, double* at) {
    // The samples first carry the spline's own parameters, which are then replaced by the
    // reference's. If even one sample finds no nearest place, the answer is -1.
    zq_cpl points = MC_cpl_sample_bs(spline, inSpan);
    return MC_cpl_set_cls_params(reference, points) ? MC_cpl_max_dev_crv(reference, points, at) : -1;
}

void MC_add_tips(const zq_spline& spline, std::vector<double>& parameters) {
    const nurbs::SplineView view(spline);
    const auto direction = [&](double t, nurbs::Side side) {
        double d[2 * kMostDim];
        nurbs::evaluate(view, t, 1, d, side);
        std::array<double, kMostDim> first{};
        std::copy_n(d + spline.dim, spline.dim, first.begin());
        return first;
    };
    // Taken before the loop, since tips are pushed behind the old parameters and must not be
    // visited as neighbours. The old ones have to be ascending; the sort at the end brings the
    // tips into line.
    const size_t count = parameters.size();
    for (size_t i = 1; i < count; ++i) {
        double from = parameters[i - 1], to = parameters[i];
        // The sides look into the stretch from both ends, so a corner right at a parameter isn't
        // taken for a turn inside.
        const auto leaving = direction(from, nurbs::Side::Right);
        const auto turnsBackBefore = [&](double t, nurbs::Side side) {
            return zq_v_dot(leaving.data(), direction(t, side).data(), spline.dim) < 0;
        };
        if (!turnsBackBefore(to, nurbs::Side::Left)) continue;
        constexpr int kHalvings = 40;
        // Closes in on where the direction stops having a part along the one it left with. A half
        // circle given by its ends, left upwards and reached downwards, gets its top. Forty
        // halvings leave about 1e-12 of the stretch.
        for (int k = 0; k < kHalvings; ++k) {
            const double middle = (from + to) / 2;
            (turnsBackBefore(middle, nurbs::Side::Right) ? to : from) = middle;
        }
        parameters.push_back(to);
    }
    std::ranges::sort(parameters);
}

namespace {

/// The largest value of a function that rises and falls once between two parameters.
template <class Function>
double peakBetween(double from, double to, int rounds, Function valueAt) {
    double largest = -HUGE_VAL;
    for (int round = 0; round < rounds; ++round) {
        // Each round drops the outer part beside the lower value and keeps 0.6 of the stretch, so
        // 12 rounds leave about 0.002 of it.
        const double low = std::lerp(from, to, 0.4), high = std::lerp(from, to, 0.6);
        const double atLow = valueAt(low), atHigh = valueAt(high);
        largest = std::max({largest, atLow, atHigh});
        (atLow > atHigh ? to : from) = atLow > atHigh ? high : low;
    }
    return largest;
}

}  // namespace

double MC_off_at_most(const zq_spline* spline, const zq_spline* reference) {
    if (!nurbs::isSound(spline) || !nurbs::isSound(reference) || spline->dim != reference->dim) return -1;
    // The finer the reference is divided, the denser the samples: with 2 spans against 7 it is 10
    // * (1 + 3) = 40 inside each span, as the division drops its remainder.
    const zq_cpl samples = MC_cpl_sample_bs(spline, 10 * (1 + reference->spans / spline->spans));
    if (samples.count() == 0) return -1;
    std::vector<double> parameters, distances;
    for (int i = 0; i < samples.count(); ++i) parameters.push_back(samples.point(i)[3]);
    MC_add_tips(*spline, parameters);

    const nurbs::CurveSearch search(reference);
    const auto distanceAt = [&](double t) {
        double place[kMostDim];
        nurbs::CurvePoint nearest;
        return MC_eval_snapped(t, spline, place) && search.closest(place, nearest) ? nearest.distance : -1;
    };
    for (const double t : parameters) distances.push_back(distanceAt(t));

    // Where it changes from one passage of the reference to another one, the distance has a sharp peak between two samples.
    std::vector<size_t> peaks;
    // Equal neighbours count as peaks too. The first and last samples have a neighbour on one side
    // only and go into the maximum as they are.
    for (size_t i = 1; i + 1 < distances.size(); ++i)
        if (distances[i] >= distances[i - 1] && distances[i] >= distances[i + 1]) peaks.push_back(i);
    constexpr size_t kHighest = 8;
    constexpr int kRounds = 12;
    // Only the highest peaks are searched, which costs at most 8 * 12 * 2 = 192 more distances.
    const auto end = peaks.begin() + std::min(peaks.size(), kHighest);
    std::ranges::partial_sort(peaks, end, std::greater(), [&](size_t i) { return distances[i]; });
    double most = std::ranges::max(distances);
    for (auto i = peaks.begin(); i != end; ++i)
        most = std::max(most, peakBetween(parameters[*i - 1], parameters[*i + 1], kRounds, distanceAt));
    return most;
}

double MC_apart_at_most(const zq_spline* a, const zq_spline* b) {
    // One side alone isn't enough: a line from 0 to 1 is 0 off the line from 0 to 3 that holds it,
    // but that one is 2 off the first.
    return std::max(MC_off_at_most(a, b), MC_off_at_most(b, a));
}

namespace {

/// A knot, or an end, in the same place counts as the place itself.
void snapToKnots(const zq_spline& curve, const double* point, double tolerance, double& t) {
    double place[kMostDim] = {};
    const double knot = MC_nearest_knot(MC_spans(&curve), t);
    if (knot == t || !MC_eval_snapped(knot, &curve, place)) return;
    // An end draws the parameter from as far as the given tolerance, an inner knot only from
    // within ZQ_tol_dist.
    const bool isEnd = knot == curve.start() || knot == curve.end();
    if (zq_v_dist(place, point, curve.dim) < (isEnd ? std::max(tolerance, ZQ_tol_dist) : ZQ_tol_dist))
        t = knot;
}

}  // namespace

MO_CurveMeeting MO_intersect_curves_scaled(const zq_spline* a, const zq_spline* b, double tolerance) {
    MO_CurveMeeting meeting;
    if (!nurbs::isSound(a) || !nurbs::isSound(b) || a->dim != b->dim || a->dim > 3) return meeting;
    // The wrappers own copies, so the caller's splines stay theirs. They are declared before the
    // header and so outlive it.
    const ZqOwned<zq_curve> first(zq_crv_bs(zq_bs_copy(a))), second(zq_crv_bs(zq_bs_copy(b)));
    const auto header = zq_bld_ccxh_eps(first.get(), second.get(), tolerance);
    // On failure the gap is still -1, which sets this apart from curves that merely don't meet.
    if (zq_x_crv_crv_eps(header.get()) != 0) return meeting;
    meeting.hits = std::move(header->hits);
    meeting.gap = HUGE_VAL;
    for (const zq_ccxd& hit : meeting.hits) meeting.gap = std::min(meeting.gap, hit.distance);
    for (zq_ccxd& hit : meeting.hits) {
        // An overlap isn't a single place, so its parameters stay as they were found.
        if (hit.overlap) continue;
        snapToKnots(*a, hit.point, hit.distance, hit.t1), snapToKnots(*b, hit.point, hit.distance, hit.t2);
    }
    if (!meeting.hits.empty()) return meeting;
    meeting.nearest = MC_nearest_pair(*a, *b);
    meeting.gap = meeting.nearest.distance;
    return meeting;
}

bool MC_bs_cubic_interp_cpl(zq_spline* spline, const zq_cpl& points, const double* startDerivative,
                            const double* endDerivative) {
    if (!spline || points.dim < spline->dim) return false;
    // Copies only the coordinates, as the points may carry a parameter behind them. A periodic
    // spline has no ends, and the derivatives go unused.
    zq_cpl places{spline->dim, {}};
    for (int i = 0; i < points.count(); ++i) zq_cpl_app_pt(&places, points.point(i));
    if (spline->form == ZQ_FORM_PERIODIC) return zq_bsp_cub_coef(&places, spline) == 0;
    return zq_bs_cub_intp_kn(&places, spline, startDerivative, endDerivative) == 0;
}

bool MC_bs_fit_cpl(zq_spline* spline, const zq_cpl& points, bool keepEnds, int parameter) {
    if (!spline || points.count() < 2 || parameter < spline->dim || parameter >= points.dim) return false;
    std::vector<const double*> places;
    std::vector<double> parameters;
    for (int i = 0; i < points.count(); ++i) {
        // These point into the caller's list, which has to stay as it is until the fit is done.
        places.push_back(points.point(i));
        parameters.push_back(points.point(i)[parameter]);
    }
    const ZqHeldEnds ends =
        keepEnds ? ZqHeldEnds{.startPoint = places.front(), .endPoint = places.back()} : ZqHeldEnds{};
    return zq_bs_lsq_fit_1(spline, points.count(), places.data(), parameters.data(), ends) == 0;
}

int MO_bs_plane_normal(const zq_spline* spline, double* normal, double tolerance) {
    if (!spline || spline->dim != 3) return 0;
    zq_cpl corners;
    for (int i = 0; i < spline->cvCount(); ++i)
        zq_cpl_app_pt(&corners, nurbs::controlPoint(*spline, i).data());
    double origin[3], across[3];
    // Control points in one plane keep the curve in it, so no place of the curve itself is
    // evaluated.
    if (zq_plane_cpl(&corners, origin, across) != 0) return -1;
    for (int i = 0; i < corners.count(); ++i)
        if (!MO_pt_near_plane(corners.point(i), origin, across, tolerance)) return 0;
    // Written only with an answer of 1; otherwise the caller's normal stays untouched.
    if (normal) zq_V_copy(across, normal, 3);
    return 1;
}
