/*
 * Sets up one system of equations for a copy of a curve or surface, in which each thing a place is
 * told stands as a symbol instead of a number. A constructor copies the shape and hands solve the
 * conditions for its edges; solve returns the status and leaves the result in m_solution. The
 * setters only put values for symbols into m_solution, so they need a status of Ready.
 * ordersOfTangents picks the derivatives for solve and tangentsAt alike, so what tangentsAt reads
 * has the meaning that the tangent setters expect.
 */
#include "shapes/rebuild/shape_pull.h"

#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/rebuild/pulled_net.h"

using qxLinear::Vector;

namespace {

enum Derivative { kPoint, kTangentU, kTangentV, kDerivatives };
// Each place has a block of three numbers, so tangent V of place 2 is 3 * 2 + 2 = 8. solve and the
// setters have to number alike.
int symbolFor(size_t place, Derivative which) {
    return kDerivatives * int(place) + which;
}

/// Which derivatives they are: how often along u, and along v.
using Orders = std::array<std::array<int, 2>, 2>;
Orders ordersOfTangents(const zq_spline&, const PullPlace&) {
    return {{{1, 0}, {0, 1}}};
}
Orders ordersOfTangents(const zq_surface& surface, const PullPlace& place) {
    // Along an edge that is drawn together into a point, the derivative along it is 0 and gives no
    // direction, so the mixed one takes its place: a pole at v start gives {1, 1} and {0, 1}. The
    // comparisons are exact, so a place just beside the pole keeps its plain derivatives.
    const auto isPole = [&](int edge, bool isThere) { return isThere && zq_q_srf_sing(&surface, edge); };
    const bool alongU = isPole(0, place.v == surface.v.start()) || isPole(2, place.v == surface.v.end());
    const bool alongV = isPole(3, place.u == surface.u.start()) || isPole(1, place.u == surface.u.end());
    return {{{1, alongU}, {alongV, 1}}};
}

}  // namespace

std::array<Vector, 2> tangentsAt(const zq_surface& surface, const PullPlace& place) {
    double point[4] = {}, u[4] = {}, v[4] = {}, uu[4] = {}, uv[4] = {}, vv[4] = {};
    zq_eval2_2(place.u, place.v, &surface, point, u, v, uu, uv, vv);
    const auto orders = ordersOfTangents(surface, place);
    return {Vector(orders[0][1] ? uv : u), Vector(orders[1][0] ? uv : v)};
}

template <class Shape, class HoldEdges>
PullStatus ShapePull::solve(const Shape& shape, std::span<const PullPlace> places, HoldEdges holdEdges) {
    const bool isCurve = m_curve != nullptr;
    const auto model = isCurve ? zq_mvls_ob(m_curve.get()) : zq_mvls_ob(m_surface.get());
    if (!model || places.empty()) return PullStatus::Unusable;
    PulledNet net(shape);
    for (const PullPlace& place : places)
        if (!net.follow(place)) return PullStatus::Unusable;
    zq_mvls_con_mvs(model.get(), 0);
    net.release(model.get());
    holdEdges(model.get());
    if (zq_mvls_fix(model.get()) != 0) return PullStatus::Contradicts;
    net.holdTogether(model.get());

    for (size_t i = 0; i < places.size(); ++i)
        for (const Derivative which : {kPoint, kTangentU, kTangentV}) {
            if (which != kPoint && !places[i].hasTangents) continue;
            if (which == kTangentV && isCurve) continue;
            const auto [du, dv] =
                which == kPoint ? std::array{0, 0} : ordersOfTangents(shape, places[i])[which - kTangentU];
            // The derivative at the place less its symbol is to be 0, which leaves the target open
            // until a setter gives it.
            ZqEquation equation;
            zq_mvls_peq_dPi(equation, {0, places[i].u, places[i].v, du, dv}, 1);
            zq_mvls_peq_sym(equation, symbolFor(i, which), -1);
            const int status = zq_mvls_submit_hc(model.get(), equation);
            // Two places with the same parameters would ask for one derivative under two symbols,
            // which can't both be free.
            if (status == ZQ_MVLS_DEPENDENT) return PullStatus::Contradicts;
            if (status != 0) return PullStatus::Unsolved;
        }
    zq_mvls_haze_same(model.get(), 0, 1);
    m_solution = zq_mvls_solve_sym(model.get());
    return m_solution ? PullStatus::Ready : PullStatus::Unsolved;
}

ShapePull::ShapePull(const zq_spline& curve, std::span<const PullPlace> places)
    : m_curve(zq_bs_copy(&curve)) {
    zq_set_form_bs(m_curve.get());  // a scene doesn't note which curves are closed
    m_status = solve(*m_curve, places, [&](zq_mvls* model) {
        if (m_curve->form == ZQ_FORM_PERIODIC) zq_mvls_eq_per(model, 0);
        if (m_curve->form == ZQ_FORM_CLOSED) zq_mvls_eq_wrap_bnd(model, 0, 1);
    });
}

ShapePull::ShapePull(const zq_surface& surface, std::span<const PullPlace> places,
                     const std::array<int, 4>& heldRows)
    : m_surface(zq_srf_copy(&surface)) {
    // The edges count as in ordersOfTangents: 0 is v start, 1 u end, 2 v end, 3 u start.
    m_status = solve(surface, places, [&](zq_mvls* model) {
        zq_mvls_con_srf_bnd_1(model, 0, heldRows[0], heldRows[1], heldRows[2], heldRows[3]);
        zq_mvls_eq_srf_form_pole(model, 0);
    });
}

void ShapePull::setPoint(size_t place, const double* target) {
    zq_mvls_mod_set(m_solution.get(), symbolFor(place, kPoint), target);
}
// Without hasTangents at this place, solve has made no equation with this symbol.
void ShapePull::setTangentU(size_t place, const double* target) {
    zq_mvls_mod_set(m_solution.get(), symbolFor(place, kTangentU), target);
}
void ShapePull::setTangentV(size_t place, const double* target) {
    zq_mvls_mod_set(m_solution.get(), symbolFor(place, kTangentV), target);
}
