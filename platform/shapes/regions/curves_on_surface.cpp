/*
 * Measures and classifies curves that lie in a surface's parameters, and makes such curves from
 * ones in space. Lengths come from integrating the speed of the curve as carried onto the surface,
 * span by span. Questions about sides are answered from control points alone, by combining the
 * answers for single places. Curves that are returned are copies, which the caller owns.
 */
#include "shapes/regions/curves_on_surface.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "shapes/splines.h"

double MO_uv_curve_length(const zq_spline* uvCurve, const zq_surface* surface, double from, double to) {
    if (!nurbs::isSound(uvCurve) || uvCurve->dim > 3 || !surface) return 0;
    // The speed is the length of the derivative in space, not in the parameters. Where evaluation
    // fails it counts as 0.
    const auto speed = [&](double t) {
        double P[3], P1[3] = {};
        return qxZQ::evaluate(uvCurve, t, surface, P, P1) ? zq_v_len(P1, 3) : 0;
    };
    // The first knot of the domain is at index degree - 1, so for a cubic the spans start at index
    // 2.
    const double* knots = uvCurve->knots.data() + uvCurve->degree - 1;
    struct Stretch {
        double start, end, estimate;
    };
    std::vector<Stretch> stretches;
    double whole = 0;
    // Integrating within single spans keeps the breaks between them out of the smooth stretches
    // that Gauss needs.
    for (int span = 0; span < uvCurve->spans; ++span) {
        const double start = std::max(from, knots[span]), end = std::min(to, knots[span + 1]);
        if (start >= end) continue;
        stretches.push_back({start, end, nurbs::gauss16(speed, start, end)});
        whole += stretches.back().estimate;
    }
    // Spans without length, and surfaces that are small for their place, leave little but noise to measure: so what may be
    // off, and the effort, are those of the whole curve.
    constexpr double kShare = 1e-10;
    // With no stretch left the loop below doesn't run, so nothing is divided by 0. A length of 50
    // over 5 stretches allows each an error of 1e-9.
    const int count = static_cast<int>(stretches.size());
    int halvings = 4000 + 64 * count;
    double length = 0;
    for (const Stretch& s : stretches)
        length +=
            nurbs::integrate(speed, s.start, s.end, s.estimate, kShare * whole / count, 1e-15, 40, halvings);
    return length;
}

int MO_uv_point_sides(double u, double v, const zq_surface* surface, double tolerance) {
    if (!surface) return 0;
    const auto side = [=](double at, const zq_surface::Direction& direction, int low, int high) {
        // In a domain from 0 to 1 with a tolerance of 0.01, the place (0.005, 0.995) gives
        // UV_LOW_U | UV_HIGH_V, which is 513. The low side wins where both would match.
        return at < direction.start() + tolerance ? low : at + tolerance > direction.end() ? high : 0;
    };
    return side(u, surface->u, UV_LOW_U, UV_HIGH_U) | side(v, surface->v, UV_LOW_V, UV_HIGH_V);
}

int MO_uv_bs_on_domain_side(const zq_spline* uvCurve, const zq_surface* surface, double tolerance) {
    if (!nurbs::isSound(uvCurve) || uvCurve->dim < 2) return 0;
    // Starts with all sides and keeps those shared by every control point: a corner with 65 (low u
    // and low v) followed by a place with 1 leaves 1, low u.
    int sides = UV_LOW_U | UV_HIGH_U | UV_LOW_V | UV_HIGH_V;
    for (int i = 0; i < uvCurve->cvCount() && sides; ++i) {
        const qxLinear::Point uv = nurbs::controlPoint(*uvCurve, i);
        sides &= MO_uv_point_sides(uv.x(), uv.y(), surface, tolerance);
    }
    return sides;
}

bool MC_curve_is_isoparametric(const zq_curve* uvCurve, double tolerance) {
    return uvCurve && !zq_find_in_ring(uvCurve->first, [=](const zq_spline* piece) {
               return !MC_query_iso_u(piece, tolerance, nullptr, nullptr, nullptr) &&
                      !MC_query_iso_v(piece, tolerance, nullptr, nullptr, nullptr);
           });
}

ZqOwned<zq_spline> MC_spline_at_param(const zq_curve* curve, double t, bool nearest) {
    const zq_spline* found = nullptr;
    // Without `nearest` only a distance of 0 is accepted. With it, t = 1.4 between pieces over [0,
    // 1] and [2, 3] picks the first, 0.4 away. On a tie the earlier piece stays.
    double least = nearest ? HUGE_VAL : 0;
    if (curve)
        zq_for_ring(curve->first, [&](const zq_spline* piece) {
            const double distance = std::max({0.0, piece->start() - t, t - piece->end()});
            if (distance < least || (!found && distance == 0)) found = piece, least = distance;
        });
    return ZqOwned<zq_spline>(zq_copy(found));
}

ZqOwned<zq_spline> MC_bs_cvs_to_uv(const zq_spline* curve, const zq_surface* surface) {
    const nurbs::SurfaceSearch search(surface);
    if (!nurbs::isSound(curve) || curve->dim != 3 || !search.isUsable()) return nullptr;
    ZqOwned<zq_spline> uvCurve(zq_bs_copy(curve));
    zq_bs_dim_down(uvCurve.get());
    for (int i = 0; i < curve->cvCount(); ++i) {
        const double weight = curve->weight(i);
        nurbs::SurfacePoint nearest;
        if (!search.closest(nurbs::controlPoint(*curve, i).data(), nearest)) return nullptr;
        // Control points are stored multiplied by their weight: weight 2 and the place (0.3, 0.5)
        // give (0.6, 1).
        uvCurve->cv(i)[0] = weight * nearest.u, uvCurve->cv(i)[1] = weight * nearest.v;
    }
    // The box was copied along with the curve and still describes it in space.
    zq_boxdel(uvCurve.get());
    return uvCurve;
}
