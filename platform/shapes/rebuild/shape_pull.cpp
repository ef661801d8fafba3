#include "shapes/rebuild/shape_pull.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {

/// The knots of a curve, or of a surface in one direction.
struct Knots {
    const std::vector<double>& all;
    int degree, spans, form;

    double start() const { return all[degree - 1]; }
    double end() const { return all[degree - 1 + spans]; }
    /// The mean of what decides about a control point.
    double middleOf(int point) const {
        return std::accumulate(all.begin() + point, all.begin() + point + degree, 0.0) / degree;
    }
};

struct PointRange {
    int first, last;
};

/// The control points that follow a place: those that have a say there, as far as they are wanted.
PointRange followers(const Knots& knots, double t, int reach, bool hasTangents) {
    int span = knots.spans - 1;  // the last one that begins before t, or there
    while (span > 0 && (knots.all[span + knots.degree - 1] > t ||
                        knots.all[span + knots.degree] <= knots.all[span + knots.degree - 1]))
        --span;
    const auto copies = int(std::ranges::count(knots.all, t));
    PointRange range{span, span + knots.degree};
    if (t >= knots.end())
        range.first = range.last - knots.degree + std::min(copies, knots.degree);
    else
        range.last -= std::min(copies, knots.degree);
    const int least = hasTangents ? 2 : 1, size = range.last - range.first + 1;
    if (size < least) {
        t < knots.end() ? ++range.last : --range.first;
    } else if (reach > 0 && std::max(reach, least) < size) {
        const int wanted = std::max(reach, least);
        const auto off = [&](int first) {
            double middle = 0;
            for (int i = first; i < first + wanted; ++i) middle += knots.middleOf(i) / wanted;
            return std::abs(middle - t);
        };
        int best = range.first;
        for (int first = range.first; first + wanted <= range.last + 1; ++first)
            if (off(first) < off(best)) best = first;
        range = {best, best + wanted - 1};
    }
    return range;
}

/// A periodic shape has some points twice.
template <class Visit>
void forEachFollower(const Knots& knots, PointRange range, Visit visit) {
    for (int i = range.first; i <= range.last; ++i) {
        visit(i);
        if (knots.form != ZQ_FORM_PERIODIC) continue;
        if (i < knots.degree) visit(i + knots.spans);
        if (i >= knots.spans) visit(i - knots.spans);
    }
}

Knots knotsOf(const zq_surface::Direction& d) {
    return {d.knots, d.degree, d.spans, d.form};
}

enum Derivative { kPoint, kTangentU, kTangentV, kDerivatives };
int symbolFor(size_t place, Derivative which) {
    return kDerivatives * int(place) + which;
}

}  // namespace

template <class HoldEdges>
PullStatus ShapePull::solve(std::span<const PullPlace> places, HoldEdges holdEdges) {
    const bool isCurve = m_curve != nullptr;
    const auto model = isCurve ? zq_mvls_ob(m_curve.get()) : zq_mvls_ob(m_surface.get());
    if (!model || places.empty()) return PullStatus::Unusable;
    const Knots alongU =
        isCurve ? Knots{curve().knots, curve().degree, curve().spans, curve().form} : knotsOf(surface().u);
    zq_mvls_con_mvs(model.get(), 0);
    for (const PullPlace& place : places) {
        if (!(place.u >= alongU.start() && place.u <= alongU.end())) return PullStatus::Unusable;
        const PointRange u = followers(alongU, place.u, place.reachU, place.hasTangents);
        if (isCurve) {
            forEachFollower(alongU, u, [&](int i) { zq_mvls_var_mx(model.get(), 0, i); });
            continue;
        }
        const Knots alongV = knotsOf(surface().v);
        if (!(place.v >= alongV.start() && place.v <= alongV.end())) return PullStatus::Unusable;
        const PointRange v = followers(alongV, place.v, place.reachV, place.hasTangents);
        forEachFollower(alongU, u, [&](int i) {
            forEachFollower(alongV, v, [&](int j) { zq_mvls_var_mx(model.get(), 0, i, j); });
        });
    }
    holdEdges(model.get());
    if (zq_mvls_fix(model.get()) != 0) return PullStatus::Contradicts;

    for (size_t i = 0; i < places.size(); ++i)
        for (const Derivative which : {kPoint, kTangentU, kTangentV}) {
            if (which != kPoint && !places[i].hasTangents) continue;
            if (which == kTangentV && isCurve) continue;
            ZqEquation equation;
            zq_mvls_peq_dPi(equation, {0, places[i].u, places[i].v, which == kTangentU, which == kTangentV},
                            1);
            zq_mvls_peq_sym(equation, symbolFor(i, which), -1);
            const int status = zq_mvls_submit_hc(model.get(), equation);
            if (status == ZQ_MVLS_DEPENDENT) return PullStatus::Contradicts;
            if (status != 0) return PullStatus::Unsolved;
        }
    zq_mvls_haze_same(model.get(), 0, 1);
    m_solution = zq_mvls_solve_sym(model.get());
    return m_solution ? PullStatus::Ready : PullStatus::Unsolved;
}

ShapePull::ShapePull(const zq_spline& curve, std::span<const PullPlace> places)
    : m_curve(zq_bs_copy(&curve)) {
    m_status = solve(places, [&](zq_mvls* model) {
        if (curve.form == ZQ_FORM_PERIODIC) zq_mvls_eq_per(model, 0);
    });
}

ShapePull::ShapePull(const zq_surface& surface, std::span<const PullPlace> places,
                     const std::array<int, 4>& heldRows)
    : m_surface(zq_srf_copy(&surface)) {
    m_status = solve(places, [&](zq_mvls* model) {
        zq_mvls_con_srf_bnd_1(model, 0, heldRows[0], heldRows[1], heldRows[2], heldRows[3]);
        zq_mvls_eq_srf_form_pole(model, 0);
    });
}

void ShapePull::setPoint(size_t place, const double* target) {
    zq_mvls_mod_set(m_solution.get(), symbolFor(place, kPoint), target);
}
void ShapePull::setTangentU(size_t place, const double* target) {
    zq_mvls_mod_set(m_solution.get(), symbolFor(place, kTangentU), target);
}
void ShapePull::setTangentV(size_t place, const double* target) {
    zq_mvls_mod_set(m_solution.get(), symbolFor(place, kTangentV), target);
}
