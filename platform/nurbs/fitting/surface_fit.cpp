#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <functional>
#include <span>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/lines.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/fitting/sampled_fit.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/leaps.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;
using Direction = zq_surface::Direction;

namespace {

using Rows = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// So many places inside of each span, and the ends of a direction that has any.
std::vector<double> placesIn(const Polygon& layout, bool periodic, int inSpan) {
    std::vector<double> places;
    const double* knot = layout.knots.data() + layout.degree - 1;
    for (int i = 0; i < layout.spans; ++i)
        for (int k = 0; k < inSpan && knot[i + 1] > knot[i]; ++k)
            places.push_back(knot[i] + (knot[i + 1] - knot[i]) * (k + 0.5) / inSpan);
    if (!periodic) places.insert(places.begin(), layout.start()), places.push_back(layout.end());
    return places;
}

Polygon layoutOf(const Direction& d) {
    Polygon p;
    p.degree = d.degree, p.spans = d.spans, p.knots = d.knots;
    if (d.form != ZQ_FORM_PERIODIC) {
        // Where the ends aren't clamped their point would not be a control point.
        std::fill_n(p.knots.begin(), p.degree, d.start());
        std::fill_n(p.knots.end() - p.degree, p.degree, d.end());
    }
    return p;
}

/// Places between the knots of both, dense enough to tell how far two surfaces are apart.
std::vector<double> denseIn(const Direction& one, const Direction& other) {
    std::vector<double> bounds;
    for (const Direction* d : {&one, &other})
        bounds.insert(bounds.end(), d->knots.begin() + d->degree - 1, d->knots.end() - d->degree + 1);
    std::sort(bounds.begin(), bounds.end());
    bounds.erase(std::unique(bounds.begin(), bounds.end()), bounds.end());
    // Of many spans one is seen near its worst place. Few need more places for that.
    constexpr int kFewest = 24, kInSpan = 5;
    const int inSpan = std::max(kInSpan, kFewest / static_cast<int>(bounds.size()));
    std::vector<double> result;
    for (size_t i = 1; i < bounds.size(); ++i)
        for (int k = 0; k < inSpan; ++k)
            result.push_back(bounds[i - 1] + (bounds[i] - bounds[i - 1]) * (k + 0.03) / inSpan);
    result.push_back(bounds.back());
    return result;
}

/// Where two surfaces are compared along one direction.
struct Compared {
    std::vector<double> places;
    bool isAll;  ///< nothing lies between them
};

double farthestApart(const SurfaceFunction& function, const zq_surface& fit, const Compared& inU,
                     const Compared& inV) {
    /// How far they are apart at the places of a grid, squared: row by row. Empty where one isn't known.
    const auto apartOn = [&](const std::vector<double>& u, const std::vector<double>& v) {
        const auto exact = function.lines(false, u);
        SurfaceLines made(fit, false, u);
        std::vector<double> there(3 * u.size()), here(3 * u.size()), apart;
        apart.reserve(u.size() * v.size());
        for (const double at : v) {
            if (!exact(at, there.data())) return std::vector<double>();
            made.at(at, false, here.data());
            for (size_t i = 0; i < u.size(); ++i) apart.push_back(zq_v_dist2(&there[3 * i], &here[3 * i], 3));
        }
        return apart;
    };
    const std::vector<double>&u = inU.places, &v = inV.places;
    const std::vector<double> coarse = apartOn(u, v);
    if (coarse.empty()) return HUGE_VAL;
    double most = std::ranges::max(coarse);
    if (!(most > 0 && most < HUGE_VAL)) return std::sqrt(most);
    // Closer by: the neighbours on both sides bound where it can be.
    const auto around = [](const Compared& compared, double at) -> std::vector<double> {
        constexpr int kParts = 4;
        if (compared.isAll) return {at};
        const std::vector<double>& places = compared.places;
        const auto here = std::ranges::lower_bound(places, at);
        std::vector<double> all{at};
        for (const auto& other :
             {here == places.begin() ? here : here - 1, here + 1 == places.end() ? here : here + 1})
            for (int k = 1; k < kParts && *other != at; ++k)
                all.push_back(std::lerp(at, *other, 1. * k / kParts));
        std::ranges::sort(all);
        return all;
    };
    // A narrow bump may rise highest where the grid has seen little of it.
    constexpr double kShare2 = 0.1;
    constexpr size_t kMostPeaks = 16;
    std::vector<size_t> peaks;
    for (size_t j = 0; j < v.size(); ++j)
        for (size_t i = 0; i < u.size(); ++i) {
            const size_t at = j * u.size() + i;
            if (coarse[at] >= kShare2 * most && (i == 0 || coarse[at - 1] <= coarse[at]) &&
                (i + 1 == u.size() || coarse[at + 1] < coarse[at]) &&
                (j == 0 || coarse[at - u.size()] <= coarse[at]) &&
                (j + 1 == v.size() || coarse[at + u.size()] < coarse[at]))
                peaks.push_back(at);
        }
    std::ranges::sort(peaks, std::greater(), [&](size_t at) { return coarse[at]; });
    peaks.resize(std::min(peaks.size(), kMostPeaks));
    for (const size_t at : peaks) {
        const std::vector<double> near =
            apartOn(around(inU, u[at % u.size()]), around(inV, v[at / u.size()]));
        most = near.empty() ? HUGE_VAL : std::max(most, std::ranges::max(near));
    }
    return std::sqrt(most);
}

}  // namespace

double nurbs::largestDistance(const SurfaceFunction& function, const zq_surface& fit) {
    return farthestApart(function, fit, {denseIn(function.over.u, fit.u), false},
                         {denseIn(function.over.v, fit.v), false});
}

namespace {

/// The largest turn between the normals of two surfaces.
double largestTurn(const zq_surface& a, const zq_surface& b) {
    double most = 0;
    const std::vector<double> places = denseIn(a.u, b.u);
    for (const double v : denseIn(a.v, b.v))
        for (const double u : places) {
            double M[3], N[3];
            if (zq_eval_srf_n(u, v, &a, M) == 0 && zq_eval_srf_n(u, v, &b, N) == 0)
                most = std::max(most, 2 * std::asin(std::min(1.0, zq_v_dist(M, N, 3) / 2)));
        }
    return most;
}

struct SeamSlopes {
    std::vector<double> start, end;
};
/// The derivatives that a function has at both ends of its domain, where it runs on from one into the other. Where a line bends otherwise
/// from its seam on, its offset also runs faster or slower there.
SeamSlopes slopesAtSeam(const FittedFunction& f, double step) {
    constexpr double kDifferences[] = {-11 / 6.0, 3, -1.5, 1 / 3.0};
    std::vector<double> value(f.size), start(f.size), end(f.size);
    for (int k = 0; k < 4; ++k) {
        if (!f.value(f.from + k * step, value.data())) return {};
        zq_V_ApbB(start.data(), kDifferences[k] / step, value.data(), start.data(), f.size);
        if (!f.value(f.to - k * step, value.data())) return {};
        zq_V_ApbB(end.data(), -kDifferences[k] / step, value.data(), end.data(), f.size);
    }
    constexpr double kSame = 1e-5, kCorner = 0.2;
    const double apart = zq_v_dist(start.data(), end.data(), f.size), speed = zq_v_len(start.data(), f.size),
                 other = zq_v_len(end.data(), f.size);
    if (apart < kSame * speed) {
        for (int c = 0; c < f.size; ++c) start[c] = end[c] = (start[c] + end[c]) / 2;
    } else if (!(apart * apart < (speed - other) * (speed - other) + kCorner * kCorner * speed * other)) {
        return {};
    }
    return {std::move(start), std::move(end)};
}

/// Rows of points as a function of one direction.
std::optional<Polygon> fitAlong(const SurfaceFunction& function, bool v, double tolerance, int mostSpans,
                                const std::function<bool(double, double*)>& value, size_t size) {
    const Direction& d = directionOf(function.over, v);
    FittedFunction rows;
    rows.value = value;
    rows.from = d.start(), rows.to = d.end();
    rows.size = static_cast<int>(size), rows.dim = 3;
    rows.periodic = d.form == ZQ_FORM_PERIODIC;
    SeamSlopes atSeam;
    if (d.form == ZQ_FORM_CLOSED) atSeam = slopesAtSeam(rows, 1e-3 * (rows.to - rows.from) / d.spans);
    if (!atSeam.start.empty())
        rows.startDerivative = atSeam.start.data(), rows.endDerivative = atSeam.end.data();

    const std::span<const double> knots(d.knots.data() + d.degree, d.spans - 1);
    const auto fit = [&](int leastCopies, int most) {
        rows.joints.clear();
        for (auto knot = knots.begin(); knot != knots.end();) {
            const auto next = std::upper_bound(knot, knots.end(), *knot);
            if (next - knot >= leastCopies) rows.joints.push_back(*knot);
            knot = next;
        }
        auto polygon = fitFunction(rows, tolerance, most);
        if (polygon && polygon->spans > most) polygon.reset();
        return polygon;
    };
    if (!function.hasSoftJoints || d.degree < 3 || d.spans < 2) return fit(1, mostSpans);
    // A spline with double knots at such joints, or one as smooth as cubics are, which needs short spans beside them.
    auto jointed = fit(1, mostSpans);
    auto smooth = fit(d.degree - 1, jointed ? jointed->spans - 1 : mostSpans);
    return smooth ? std::move(smooth) : std::move(jointed);
}

/// First the lines along u, at places across that are dense enough to tell all of them; then their control points as
/// functions of v.
ZqOwned<zq_surface> fitBicubic(const SurfaceFunction& function, double tolerance, int mostU, int mostV,
                               int linesInSpan) {
    const zq_surface& over = function.over;
    const std::vector<double> across =
        placesIn(layoutOf(over.v), over.v.form == ZQ_FORM_PERIODIC, linesInSpan);
    const auto alongU =
        fitAlong(function, false, tolerance, mostU, function.lines(true, across), 3 * across.size());
    if (!alongU) return nullptr;

    // As a matrix, since very many lines go through it. Slopes have to go on over a seam, and take more places to tell.
    const bool hasSeam = over.u.form == ZQ_FORM_CLOSED;
    const SampledFit toPoints(*alongU, over.u.form == ZQ_FORM_PERIODIC, hasSeam,
                              alongU->degree + (hasSeam ? 4 : 0));
    const int places = static_cast<int>(toPoints.places().size());
    std::vector<double> each(static_cast<size_t>(places) * places);
    for (int i = 0; i < places; ++i) each[static_cast<size_t>(i) * (places + 1)] = 1;
    Polygon points;
    if (!toPoints.fit(each, places, points)) return nullptr;
    const Eigen::Map<const Rows> matrix(points.cvs.data(), points.cvCount(), places);
    Rows samples(places, 3);
    const auto line = function.lines(false, toPoints.places());
    const auto controlPoints = [&](double v, double* out) {
        if (!line(v, samples.data())) return false;
        Eigen::Map<Rows>(out, matrix.rows(), 3).noalias() = matrix * samples;
        return true;
    };
    auto alongV = fitAlong(function, true, tolerance, mostV, controlPoints, 3 * alongU->cvCount());
    if (!alongV) return nullptr;

    ZqOwned<zq_surface> fit(zq_bld_srf(3, 3, 3, alongU->spans, alongV->spans, 0, over.u.form, over.v.form));
    if (!fit) return nullptr;
    fit->u.knots = alongU->knots;
    fit->v.knots = std::move(alongV->knots);
    fit->cvs = std::move(alongV->cvs);
    return fit;
}

}  // namespace

SurfaceFunction nurbs::functionOf(const zq_surface& surface) {
    return {surface, [&surface](bool alongV, std::vector<double> places) -> SurfaceFunction::Line {
                return [lines = SurfaceLines(surface, alongV, std::move(places))](double constant,
                                                                                  double* out) mutable {
                    lines.at(constant, false, out);
                    return true;
                };
            }};
}

ZqOwned<zq_surface> nurbs::fitFunction(const SurfaceFunction& function, double tolerance, int mostU,
                                       int mostV, double& deviation) {
    // What both directions are off adds up only in a few places.
    constexpr double kShare = 1;
    constexpr int kRounds = 5;
    double asked = kShare * tolerance;
    ZqOwned<zq_surface> best;
    for (int round = 0; round < kRounds; ++round) {
        const int linesInSpan = std::max(2, function.over.v.degree) + 2 * round;
        ZqOwned<zq_surface> fit = fitBicubic(function, asked, mostU, mostV, linesInSpan);
        if (!fit) break;
        const double off = largestDistance(function, *fit);
        if (!best || off < deviation) deviation = off, best = std::move(fit);
        if (off <= tolerance || !std::isfinite(off)) break;
        asked *= std::clamp(0.9 * tolerance / off, 0.3, 0.9);
    }
    if (best) zq_set_poleuv(best.get());
    return best;
}

namespace {

/// Corners of a net that is finer than the surface laid through it, which are taken for measured points.
bool areMeasured(const Polygon& layout, const Direction& source) {
    return source.degree == 1 && 2 * source.spans > layout.spans * (layout.degree + 2) + 2;
}

std::vector<double> cornersOf(const Direction& net) {
    std::vector<double> corners(net.knots.begin(), net.knots.end() - (net.form == ZQ_FORM_PERIODIC));
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    return corners;
}

/// Nobody has measured the lines between points: a smooth surface through these passes by them, however near it is.
Compared comparedWith(const Polygon& layout, const Direction& fit, const Direction& source) {
    if (areMeasured(layout, source)) return {cornersOf(source), true};
    return {denseIn(source, fit), false};
}

/// For all that a source does along one direction.
SampledFit sampledLike(const Polygon& layout, const Direction& source, bool keepsSlopes) {
    const bool isPeriodic = source.form == ZQ_FORM_PERIODIC;
    constexpr int kLeast = 5;  // points of a ring with a slope at its seam: with fewer, all lie on that line
    keepsSlopes &= source.form != ZQ_FORM_CLOSED || layout.cvCount() >= kLeast;
    if (areMeasured(layout, source)) {
        std::vector<double> corners = cornersOf(source);
        // An end that is held keeps the noise of its point. But an edge that is a point stays one.
        return {layout, isPeriodic, std::move(corners), (source.pole & 1) != 0, (source.pole & 2) != 0};
    }
    const int inPart = (source.spans * source.degree + layout.spans - 1) / layout.spans;
    return {layout, isPeriodic, int(keepsSlopes), std::max(inPart, layout.degree + 3)};
}

/// A seam that two ends have met freely.
void close(zq_surface& s, bool v) {
    const int last = (v ? s.v : s.u).cvCount() - 1, count = (v ? s.u : s.v).cvCount();
    for (int i = 0; i < count; ++i) {
        double *one = v ? s.cv(i, 0) : s.cv(0, i), *other = v ? s.cv(i, last) : s.cv(last, i);
        for (int c = 0; c < 3; ++c) one[c] = other[c] = (one[c] + other[c]) / 2;
    }
}

}  // namespace

ZqOwned<zq_surface> nurbs::fitLike(const zq_surface& other, const SurfaceFunction& function,
                                   double& deviation, bool keepsSlopes) {
    const Polygon layoutU = layoutOf(other.u), layoutV = layoutOf(other.v);
    const SampledFit alongU = sampledLike(layoutU, function.over.u, keepsSlopes),
                     alongV = sampledLike(layoutV, function.over.v, keepsSlopes);
    ZqOwned<zq_surface> result(zq_srf_copy(&other));
    if (!result) return nullptr;
    result->u.knots = layoutU.knots, result->v.knots = layoutV.knots;
    const int countU = static_cast<int>(alongU.places().size()),
              countV = static_cast<int>(alongV.places().size());
    const auto line = function.lines(false, alongU.places());
    std::vector<double> samples(3 * static_cast<size_t>(countU) * countV);
    for (int j = 0; j < countV; ++j)
        if (!line(alongV.places()[j], &samples[3 * static_cast<size_t>(j) * countU])) return nullptr;
    if (other.rational) {
        // With weights it is the weighted points that are sums of basis functions.
        const std::vector<double> rows = alongV.at(polygonOf(*result, true));
        const Polygon lines{other.u.degree, other.u.spans, countV * other.stride(), layoutU.knots,
                            transposed(rows, other.u.cvCount(), countV, other.stride())};
        const std::vector<double> weighted = alongU.at(lines);
        for (int j = 0; j < countV; ++j)
            for (int i = 0; i < countU; ++i)
                for (int c = 0; c < 3; ++c)
                    samples[3 * (static_cast<size_t>(j) * countU + i) + c] *=
                        weighted[4 * (static_cast<size_t>(i) * countV + j) + 3];
    }
    Polygon inV, inU;
    if (!alongV.fit(samples, 3 * countU, inV)) return nullptr;
    const int rows = inV.cvCount();
    if (!alongU.fit(transposed(inV.cvs, countU, rows, 3), 3 * rows, inU)) return nullptr;
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < inU.cvCount(); ++i) std::copy_n(inU.cv(i) + 3 * j, 3, result->cv(i, j));
    for (const bool v : {false, true}) {
        const Direction& source = directionOf(function.over, v);
        if (source.form == ZQ_FORM_CLOSED && areMeasured(v ? layoutV : layoutU, source)) close(*result, v);
    }
    zq_boxdel(result.get());
    zq_set_poleuv(result.get());
    deviation = farthestApart(function, *result, comparedWith(layoutU, result->u, function.over.u),
                              comparedWith(layoutV, result->v, function.over.v));
    return result;
}

zq_surface* zq_srf_fit_pts_norm_lsq(const zq_surface* surface, double tolerance, double cosine) {
    if (!isSound(surface) || surface->dim != 3 || !(tolerance > 0) || std::isnan(cosine)) return nullptr;
    const double turn = std::acos(std::clamp(cosine, -1.0, 1.0));
    constexpr int kRounds = 12, kMostSpans = 500, kPerSpan = 8;
    const int mostU = std::max(kMostSpans, kPerSpan * surface->u.spans),
              mostV = std::max(kMostSpans, kPerSpan * surface->v.spans);
    double lastTurn = HUGE_VAL;
    // Normals follow once the surface is near enough, but for places where there are none.
    for (int round = 0; round < kRounds; ++round) {
        double off = 0;
        ZqOwned<zq_surface> fit =
            fitFunction(functionOf(*surface), std::ldexp(tolerance, -round), mostU, mostV, off);
        if (!fit || off > tolerance) return nullptr;
        const double turned = turn < M_PI ? largestTurn(*surface, *fit) : 0;
        if (turned <= turn) return fit.release();
        if (turned > 0.8 * lastTurn) return nullptr;
        lastTurn = turned;
    }
    return nullptr;
}

Direction nurbs::spacedEvenly(const Direction& d, EvenSpans even) {
    Direction spaced = d;
    if (even.spans < 1 || even.degree < 1 || even.degree > kMaxDegree) return spaced;
    spaced.degree = even.degree, spaced.spans = even.spans;
    spaced.knots.clear();
    const double span = (d.end() - d.start()) / even.spans;
    for (int i = 0; i < spaced.knotCount(); ++i) {
        int place = i - even.degree + 1;
        if (d.form != ZQ_FORM_PERIODIC) place = std::clamp(place, 0, even.spans);
        spaced.knots.push_back(place == even.spans ? d.end() : d.start() + span * place);
    }
    return spaced;
}

zq_surface* nurbs::rebuilt(const zq_surface& surface, EvenSpans u, EvenSpans v, double* deviation) {
    if (!isSound(&surface) || surface.dim != 3) return nullptr;
    if ((u.spans > 0 && u.degree > kMaxDegree) || (v.spans > 0 && v.degree > kMaxDegree)) return nullptr;
    const Direction alongU = spacedEvenly(surface.u, u), alongV = spacedEvenly(surface.v, v);
    for (const Direction& along : {alongU, alongV})
        if (along.form > ZQ_FORM_OPEN && !canGoRound(along)) return nullptr;
    const ZqOwned<zq_surface> like(
        zq_bld_srf(3, alongU.degree, alongV.degree, alongU.spans, alongV.spans, 0, alongU.form, alongV.form));
    if (!like) return nullptr;
    like->u.knots = alongU.knots, like->v.knots = alongV.knots;
    double off = 0;
    ZqOwned<zq_surface> result = fitLike(*like, functionOf(surface), off);
    if (deviation) *deviation = off;
    return result.release();
}

namespace {

/// Control points of a Hermite surface: a third of the way into the patches beside a knot, or on its end or crease.
struct HermiteRow {
    double t, step;
    Side side;
};

std::vector<HermiteRow> hermiteRows(const zq_surface& surface, bool inV) {
    const Direction& d = inV ? surface.v : surface.u;
    std::vector<double> places(d.knots.begin() + d.degree - 1, d.knots.end() - d.degree + 1);
    places.erase(std::unique(places.begin(), places.end()), places.end());
    std::vector<HermiteRow> rows;
    for (size_t i = 0; i < places.size(); ++i) {
        const bool isFirst = i == 0, isLast = i + 1 == places.size();
        const double t = places[i];
        if (!isFirst) rows.push_back({t, (places[i - 1] - t) / 3, Side::Left});
        if (isFirst || isLast || slopesLeapAt(surface, inV, t))
            rows.push_back({t, 0, isLast ? Side::Left : Side::Right});
        if (!isLast) rows.push_back({t, (places[i + 1] - t) / 3, Side::Right});
    }
    return rows;
}

}  // namespace

zq_surface* zq_srf_hrm_knot(const zq_surface* surface) {
    if (!isSound(surface) || surface->dim != 3) return nullptr;
    const std::vector<HermiteRow> u = hermiteRows(*surface, false), v = hermiteRows(*surface, true);
    const int countU = static_cast<int>(u.size()), countV = static_cast<int>(v.size());
    const auto form = [](const Direction& d) { return d.form == ZQ_FORM_PERIODIC ? ZQ_FORM_CLOSED : d.form; };
    zq_surface* result = zq_bld_srf(3, 3, 3, countU - 3, countV - 3, 0, form(surface->u), form(surface->v));
    if (!result) return nullptr;
    const auto setKnots = [](Direction& d, const std::vector<HermiteRow>& rows) {
        d.knots.assign(1, rows.front().t);
        for (const HermiteRow& row : rows) d.knots.push_back(row.t);
        d.knots.push_back(rows.back().t);
    };
    setKnots(result->u, u), setKnots(result->v, v);

    const SurfaceView view(*surface);
    for (int j = 0; j < countV; ++j)
        for (int i = 0; i < countU; ++i) {
            const double du = u[i].step, dv = v[j].step;
            double at[18];
            if (!evaluate(view, u[i].t, v[j].t, 2, at, u[i].side, v[j].side)) {
                zq_delete(&result);
                return nullptr;
            }
            for (int c = 0; c < 3; ++c)
                result->cv(i, j)[c] = at[c] + du * at[3 + c] + dv * at[6 + c] + du * dv * at[12 + c];
        }
    zq_set_poleuv(result);
    return result;
}
