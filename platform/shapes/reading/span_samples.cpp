/*
 * Samples points and directions of curves and surfaces at stations that are laid out span by span,
 * and renews part of them after a knot has come in. `stationsOf` places the stations between two
 * knots; a full build uses it over the whole range, a refresh between the neighbours of the new
 * knot. `renewalBeside` finds by binary search which samples these replace. So the samples must
 * still be in ascending order and made with the same options.
 */
#include "shapes/reading/span_samples.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "base/rounding.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Vector;

namespace {

/// The knots of a curve, or of one direction of a surface.
struct Knots {
    template <class Shape>
    explicit Knots(const Shape& shape) : all(shape.knots), degree(shape.degree), spans(shape.spans) {}

    // Knot vectors have as many knots at each end as the degree, without a further one. For degree
    // 3 and one span, 0 0 0 1 1 1, span 0 starts at index 2 and ends at index 3.
    double spanStart(int span) const { return all[degree - 1 + span]; }
    // As many equal knots as the degree let the direction jump. The ends of such a knot vector
    // fulfil this too, so they are treated like corners.
    bool isCorner(double t) const {
        return std::ranges::upper_bound(all, t + ZQ_tol_knot) -
                   std::ranges::lower_bound(all, t - ZQ_tol_knot) >=
               degree;
    }

    const std::vector<double>& all;
    const int degree, spans;
};

/// From one knot up to another one.
std::vector<MO_meas_station> stationsOf(const Knots& knots, const MO_meas_options& how, double from,
                                        double to) {
    constexpr double kOffCorner = 0.01;
    std::vector<MO_meas_station> stations;
    for (int span = 0; span < knots.spans; ++span) {
        const double start = knots.spanStart(span), end = knots.spanStart(span + 1), length = end - start;
        // Repeated knots leave spans without length, which get no stations.
        if (start < from || end > to || length <= ZQ_tol_knot) continue;
        // With 4 in a span, even ones divide it into 5 parts and take the 4 places between.
        // Otherwise there are 4 parts and the start counts as well: a span from 0 to 1 between
        // corners gets 0.01, 0.25, 0.5, 0.75 and 0.99.
        const int parts = how.inSpan + how.isUniform;
        if (!how.isUniform) stations.push_back({start + (knots.isCorner(start) ? kOffCorner * length : 0)});
        for (int k = 1; k < parts; ++k) stations.push_back({start + k * length / parts});
        if (!how.isUniform && knots.isCorner(end)) stations.push_back({end - kOffCorner * length, true});
    }
    return stations;
}
std::vector<MO_meas_station> stationsOf(const Knots& knots, const MO_meas_options& how) {
    return stationsOf(knots, how, knots.spanStart(0), knots.spanStart(knots.spans));
}

/// New stations in the place of some that there are.
struct Renewal {
    // Index of the first sample that goes, and how many go from there.
    size_t first, gone;
    std::vector<MO_meas_station> stations;
};
/// Those of the spans on both sides of a knot.
template <class Samples, class StationOf>
std::optional<Renewal> renewalBeside(const Knots& knots, const MO_meas_options& how, double knot,
                                     const Samples& samples, StationOf stationOf) {
    double before = knots.spanStart(0), after = knots.spanStart(knots.spans);
    // A knot at an end, or outside, has no spans on both sides.
    if (!(knot > before + ZQ_tol_knot && knot < after - ZQ_tol_knot)) return {};
    bool isThere = false;
    // Finds the nearest knots on either side. When 1.5 has come in among 0, 1, 2 and 3, `before`
    // is 1 and `after` is 2. Knots equal to the new one are passed over, so a repeated one still
    // gives both neighbours.
    for (int i = 0; i <= knots.spans; ++i) {
        const double t = knots.spanStart(i);
        if (t < knot - ZQ_tol_knot)
            before = t;
        else if (t > knot + ZQ_tol_knot)
            after = std::min(after, t);
        else
            isThere = true;
    }
    if (!isThere) return {};
    const auto placeOf = [&](double t) {
        const auto parameterOf = [&](const auto& sample) { return std::invoke(stationOf, sample).t; };
        return size_t(std::ranges::lower_bound(samples, t, {}, parameterOf) - samples.begin());
    };
    // From the sample at `before` up to, but without, the one at `after`, which belongs to the
    // next span.
    const size_t first = placeOf(before);
    return Renewal{first, placeOf(after) - first, stationsOf(knots, how, before, after)};
}

Vector direction(Vector way, bool isUnit) {
    if (isUnit) way.normalize();
    return way;
}

/// By more than rounding, over all of the curve.
bool isBent(const zq_spline& curve, const Vector& first, const Vector& second) {
    // The cross product over the squared tangent is how fast the direction turns by the parameter.
    // Times the whole range it depends neither on the curve's size nor on its parameters. A
    // tangent of length 0 counts as not bent.
    return cross(first, second).length() * (curve.end() - curve.start()) > qx::kNothing * first.length2();
}

std::vector<MO_meas_crv_sample> samplesAt(const zq_spline& curve,
                                          const std::vector<MO_meas_station>& stations, bool areUnit,
                                          const std::optional<Vector>& normal) {
    std::vector<MO_meas_crv_sample> samples;
    for (const MO_meas_station& station : stations)
        samples.push_back(mo_meas_crv_sample_eval(curve, station, areUnit, normal));
    return samples;
}

}  // namespace

MO_meas_crv_sample mo_meas_crv_sample_eval(const zq_spline& curve, MO_meas_station station, bool isUnit,
                                           const std::optional<Vector>& normal) {
    MO_meas_crv_sample sample;
    sample.station = station;
    zq_eval_bs_2(station.t, &curve, sample.point.data(), sample.tangent.data(), sample.second.data());
    // Has to come before the directions are made unit length, since `isBent` compares the
    // derivatives themselves. A given normal is taken as it is, whatever `isUnit` says.
    if (normal)
        sample.normal = *normal;
    else if (isBent(curve, sample.tangent, sample.second))
        sample.normal = direction(cross(sample.tangent, sample.second), isUnit);
    sample.tangent = direction(sample.tangent, isUnit);
    sample.second = direction(sample.second, isUnit);
    sample.inPlane = direction(cross(sample.normal, sample.tangent), isUnit);
    return sample;
}

std::vector<MO_meas_crv_sample> mo_meas_crv_build(const zq_spline& curve, const MO_meas_options& how,
                                                  const std::optional<Vector>& normal) {
    if (!nurbs::isSound(&curve) || curve.dim != 3) return {};
    return samplesAt(curve, stationsOf(Knots(curve), how), how.areUnit, normal);
}

bool mo_meas_crv_refresh_span(const zq_spline& curve, const MO_meas_options& how, double knot,
                              std::vector<MO_meas_crv_sample>& samples, const std::optional<Vector>& normal) {
    if (!nurbs::isSound(&curve) || curve.dim != 3) return false;
    const auto renewal = renewalBeside(Knots(curve), how, knot, samples, &MO_meas_crv_sample::station);
    if (!renewal) return false;
    const std::vector<MO_meas_crv_sample> made = samplesAt(curve, renewal->stations, how.areUnit, normal);
    const auto first = samples.begin() + renewal->first;
    // The new samples are complete before the old ones are erased. `erase` returns the place
    // behind the gap, where they go in.
    samples.insert(samples.erase(first, first + renewal->gone), made.begin(), made.end());
    return true;
}

MO_meas_srf_sample mo_meas_srf_sample_eval(const zq_surface& surface, double u, double v, bool isUnit) {
    MO_meas_srf_sample sample;
    zq_eval_srf_1(u, v, &surface, sample.point.data(), sample.uTangent.data(), sample.vTangent.data());
    // At a pole one tangent vanishes and the cross product with it, so unit normals come from the
    // evaluator.
    if (isUnit)
        zq_eval_srf_n(u, v, &surface, sample.normal.data());  // poles have one, too
    else
        sample.normal = cross(sample.uTangent, sample.vTangent);
    sample.uTangent = direction(sample.uTangent, isUnit);
    sample.vTangent = direction(sample.vTangent, isUnit);
    return sample;
}

MO_meas_srf_grid mo_meas_srf_build(const zq_surface& surface, const MO_meas_options& how) {
    MO_meas_srf_grid grid{stationsOf(Knots(surface.u), how), stationsOf(Knots(surface.v), how), {}};
    for (const MO_meas_station& u : grid.u)
        for (const MO_meas_station& v : grid.v)
            grid.samples.push_back(mo_meas_srf_sample_eval(surface, u.t, v.t, how.areUnit));
    return grid;
}

bool mo_meas_srf_refresh_span(const zq_surface& surface, const MO_meas_options& how, bool isInU, double knot,
                              MO_meas_srf_grid& grid) {
    std::vector<MO_meas_station>& stations = isInU ? grid.u : grid.v;
    const auto renewal =
        renewalBeside(Knots(isInU ? surface.u : surface.v), how, knot, stations, std::identity());
    if (!renewal) return false;
    // `at` finds a sample by the number of stations in v. The old samples have to be read with the
    // old stations, so the whole grid is copied before these change.
    const MO_meas_srf_grid former = grid;
    const auto first = stations.begin() + renewal->first;
    stations.insert(stations.erase(first, first + renewal->gone), renewal->stations.begin(),
                    renewal->stations.end());

    const size_t firstBehind = renewal->first + renewal->stations.size();
    grid.samples.clear();
    for (size_t i = 0; i < grid.u.size(); ++i)
        for (size_t j = 0; j < grid.v.size(); ++j) {
            const size_t place = isInU ? i : j;
            const bool isNew = place >= renewal->first && place < firstBehind;
            // Behind the renewed stations, places move by the difference in number. If 4 from
            // index 4 on gave way to 8, `firstBehind` is 12, and place 12 was 12 - 12 + 4 + 4 = 8
            // before.
            const size_t was =
                place < firstBehind ? place : place - firstBehind + renewal->first + renewal->gone;
            grid.samples.push_back(
                isNew   ? mo_meas_srf_sample_eval(surface, grid.u[i].t, grid.v[j].t, how.areUnit)
                : isInU ? former.at(was, j)
                        : former.at(i, was));
        }
    return true;
}
