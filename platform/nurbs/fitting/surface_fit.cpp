#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;
using Direction = zq_surface::Direction;

namespace {

/// What turns samples along one direction into the control points of the nearest spline with its knots.
struct Projection {
    /// The polygon tells degree, spans and knots.
    Projection(Polygon layout, bool periodic) {
        const double* knot = layout.knots.data() + layout.degree - 1;
        const int inSpan = layout.degree + 2;
        for (int i = 0; i < layout.spans; ++i)
            for (int k = 0; k < inSpan && knot[i + 1] > knot[i]; ++k)
                places.push_back(knot[i] + (knot[i + 1] - knot[i]) * (k + 0.5) / inSpan);
        if (!periodic) places.insert(places.begin(), layout.start()), places.push_back(layout.end());

        const int count = static_cast<int>(places.size()), points = layout.cvCount();
        layout.size = count;
        layout.cvs.assign(static_cast<size_t>(points) * count, 0.0);
        NormalEquations equations(layout, periodic);
        std::vector<double> one(count);
        for (int k = 0; k < count; ++k) {
            one[k] = 1;
            equations.add(places[k], 0, one.data(), 1.0 / inSpan);
            one[k] = 0;
        }
        if (!periodic) {
            layout.cv(0)[0] = layout.cv(points - 1)[count - 1] = 1;
            equations.hold(0), equations.hold(points - 1);
        }
        isUsable = equations.solve(layout);
        matrix = Eigen::Map<const Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>>(
            layout.cvs.data(), points, count);
    }

    std::vector<double> places;
    Eigen::MatrixXd matrix;  ///< a row for each control point
    bool isUsable = false;
};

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

void setDirection(Direction& to, const Direction& from, const Polygon& layout) {
    to.degree = layout.degree, to.spans = layout.spans, to.knots = layout.knots;
    to.form = from.form;
}

/// The largest distance between two surfaces at the same parameters, and the largest turn between their normals.
struct Difference {
    double distance = 0, turn = 0;
};
Difference difference(const zq_surface& a, const zq_surface& b, bool normals) {
    const auto places = [](const Direction& one, const Direction& other) {
        std::vector<double> bounds;
        for (const Direction* d : {&one, &other})
            bounds.insert(bounds.end(), d->knots.begin() + d->degree - 1, d->knots.end() - d->degree + 1);
        std::sort(bounds.begin(), bounds.end());
        std::vector<double> result;
        for (size_t i = 1; i < bounds.size(); ++i)
            for (int k = 0; k < 5 && bounds[i] > bounds[i - 1]; ++k)
                result.push_back(bounds[i - 1] + (bounds[i] - bounds[i - 1]) * (k + 0.03) / 5);
        result.push_back(bounds.back());
        return result;
    };
    Difference most;
    for (const double v : places(a.v, b.v))
        for (const double u : places(a.u, b.u)) {
            double P[3], Q[3], M[3], N[3];
            if (zq_eval_srf_0(u, v, &a, P) != 0 || zq_eval_srf_0(u, v, &b, Q) != 0)
                return {HUGE_VAL, HUGE_VAL};
            most.distance = std::max(most.distance, zq_v_dist(P, Q, 3));
            if (normals && zq_eval_srf_n(u, v, &a, M) == 0 && zq_eval_srf_n(u, v, &b, N) == 0)
                most.turn = std::max(most.turn, 2 * std::asin(std::min(1.0, zq_v_dist(M, N, 3) / 2)));
        }
    return most;
}

/// Samples of the surface along one direction, at places across it.
bool sample(const SurfaceView& view, bool alongV, double across, const std::vector<double>& places,
            double* out) {
    for (const double t : places) {
        if (!evaluate(view, alongV ? across : t, alongV ? t : across, 0, out)) return false;
        out += view.dim;
    }
    return true;
}

std::optional<Polygon> fitAcross(const zq_surface& surface, bool v, double tolerance,
                                 const std::function<bool(double, double*)>& value, int size) {
    const Direction& d = directionOf(surface, v);
    FittedFunction rows;
    rows.value = value;
    rows.from = d.start(), rows.to = d.end();
    rows.size = size, rows.dim = surface.dim;
    rows.periodic = d.form == ZQ_FORM_PERIODIC;
    rows.joints.assign(d.knots.begin() + d.degree, d.knots.end() - d.degree);
    return fitFunction(rows, tolerance, 500);
}

/// First the lines along u, at places across that are dense enough to tell all of them; then their control points as
/// functions of v.
zq_surface* fitBicubic(const zq_surface& surface, double tolerance) {
    const SurfaceView view(surface);
    const int dim = surface.dim;
    const std::vector<double> across =
        Projection(layoutOf(surface.v), surface.v.form == ZQ_FORM_PERIODIC).places;
    const auto alongU = fitAcross(
        surface, false, tolerance / 2,
        [&](double u, double* out) { return sample(view, true, u, across, out); },
        static_cast<int>(across.size()) * dim);
    if (!alongU) return nullptr;

    const Projection toPoints(*alongU, surface.u.form == ZQ_FORM_PERIODIC);
    if (!toPoints.isUsable) return nullptr;
    using Rows = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
    Rows samples(toPoints.places.size(), dim);
    const auto controlPoints = [&](double v, double* out) {
        if (!sample(view, false, v, toPoints.places, samples.data())) return false;
        Eigen::Map<Rows>(out, toPoints.matrix.rows(), dim).noalias() = toPoints.matrix * samples;
        return true;
    };
    auto alongV = fitAcross(surface, true, tolerance / 2, controlPoints, alongU->cvCount() * dim);
    if (!alongV) return nullptr;

    zq_surface* fit = zq_bld_srf(dim, 3, 3, alongU->spans, alongV->spans, 0, surface.u.form, surface.v.form);
    if (!fit) return nullptr;
    fit->u.knots = alongU->knots;
    fit->v.knots = std::move(alongV->knots);
    fit->cvs = std::move(alongV->cvs);
    return fit;
}

}  // namespace

zq_surface* zq_srf_fit_pts_norm_lsq(const zq_surface* surface, double tolerance, double cosine) {
    if (!isSound(surface) || surface->dim != 3 || !(tolerance > 0) || std::isnan(cosine)) return nullptr;
    const double turn = std::acos(std::clamp(cosine, -1.0, 1.0));
    constexpr int kRounds = 12;
    double lastTurn = HUGE_VAL;
    // Normals follow once the surface is near enough, but for places where there are none.
    for (int round = 0; round < kRounds; ++round) {
        zq_surface* fit = fitBicubic(*surface, std::ldexp(tolerance, -round));
        if (!fit) return nullptr;
        const Difference off = difference(*surface, *fit, turn < M_PI);
        if (off.distance <= tolerance && off.turn <= turn) {
            zq_set_poleuv(fit);
            return fit;
        }
        zq_delete(&fit);
        if (off.distance <= tolerance && off.turn > 0.8 * lastTurn) return nullptr;
        lastTurn = off.turn;
    }
    return nullptr;
}

zq_surface* nurbs::rebuilt(const zq_surface& surface, EvenSpans u, EvenSpans v, double* deviation) {
    if (!isSound(&surface)) return nullptr;
    const auto layout = [](const Direction& d, EvenSpans even) {
        if (even.spans < 1 || even.degree < 1 || even.degree > kMaxDegree) return layoutOf(d);
        Polygon p;
        p.degree = even.degree, p.spans = even.spans;
        const double span = (d.end() - d.start()) / even.spans;
        for (int i = 0; i < even.spans + 2 * even.degree - 1; ++i) {
            const int place = i - even.degree + 1;
            const bool periodic = d.form == ZQ_FORM_PERIODIC;
            p.knots.push_back(place == even.spans
                                  ? d.end()
                                  : d.start() + span * (periodic ? place : std::clamp(place, 0, even.spans)));
        }
        return p;
    };
    const Polygon layoutU = layout(surface.u, u), layoutV = layout(surface.v, v);
    const Projection alongU(layoutU, surface.u.form == ZQ_FORM_PERIODIC);
    const Projection alongV(layoutV, surface.v.form == ZQ_FORM_PERIODIC);
    zq_surface* result = zq_bld_srf(surface.dim, layoutU.degree, layoutV.degree, layoutU.spans, layoutV.spans,
                                    0, surface.u.form, surface.v.form);
    if (!result || !alongU.isUsable || !alongV.isUsable) {
        zq_delete(&result);
        return nullptr;
    }
    setDirection(result->u, surface.u, layoutU);
    setDirection(result->v, surface.v, layoutV);

    const SurfaceView view(surface);
    Eigen::MatrixXd samples(alongU.places.size(), alongV.places.size());
    std::vector<double> points(alongU.places.size() * alongV.places.size() * surface.dim);
    for (size_t j = 0; j < alongV.places.size(); ++j)
        sample(view, false, alongV.places[j], alongU.places,
               points.data() + j * alongU.places.size() * surface.dim);
    for (int c = 0; c < surface.dim; ++c) {
        for (Eigen::Index j = 0, k = c; j < samples.cols(); ++j)
            for (Eigen::Index i = 0; i < samples.rows(); ++i, k += surface.dim) samples(i, j) = points[k];
        const Eigen::MatrixXd controls = alongU.matrix * samples * alongV.matrix.transpose();
        for (int j = 0; j < result->v.cvCount(); ++j)
            for (int i = 0; i < result->u.cvCount(); ++i) result->cv(i, j)[c] = controls(i, j);
    }
    zq_set_poleuv(result);
    if (deviation) *deviation = difference(surface, *result, false).distance;
    return result;
}

zq_surface* zq_srf_hrm_knot(const zq_surface* surface) {
    if (!isSound(surface) || surface->dim != 3) return nullptr;
    const auto placesOf = [](const Direction& d) {
        std::vector<double> places(d.knots.begin() + d.degree - 1, d.knots.end() - d.degree + 1);
        places.erase(std::unique(places.begin(), places.end()), places.end());
        return places;
    };
    const std::vector<double> u = placesOf(surface->u), v = placesOf(surface->v);
    const int countU = static_cast<int>(u.size()), countV = static_cast<int>(v.size());
    const auto form = [](const Direction& d) { return d.form == ZQ_FORM_PERIODIC ? ZQ_FORM_CLOSED : d.form; };
    zq_surface* result =
        zq_bld_srf(3, 3, 3, 2 * countU - 3, 2 * countV - 3, 0, form(surface->u), form(surface->v));
    if (!result) return nullptr;
    const auto setKnots = [](Direction& d, const std::vector<double>& places) {
        d.knots.assign(1, places.front());
        for (const double t : places) d.knots.insert(d.knots.end(), 2, t);
        d.knots.push_back(places.back());
    };
    setKnots(result->u, u), setKnots(result->v, v);

    // Around each crossing lie four control points, a third of the way into the patches on their side.
    const SurfaceView view(*surface);
    for (int j = 0; j < 2 * countV; ++j)
        for (int i = 0; i < 2 * countU; ++i) {
            const int atU = i / 2, atV = j / 2;
            const auto step = [](const std::vector<double>& places, int at, int side) {
                const int other = std::clamp<int>(at + (side ? 1 : -1), 0, places.size() - 1);
                return (places[other] - places[at]) / 3;
            };
            const double du = step(u, atU, i % 2), dv = step(v, atV, j % 2);
            double at[18];
            if (!evaluate(view, u[atU], v[atV], 2, at, i % 2 ? Side::Right : Side::Left,
                          j % 2 ? Side::Right : Side::Left)) {
                zq_delete(&result);
                return nullptr;
            }
            for (int c = 0; c < 3; ++c)
                result->cv(i, j)[c] = at[c] + du * at[3 + c] + dv * at[6 + c] + du * dv * at[12 + c];
        }
    zq_set_poleuv(result);
    return result;
}
