/*
 * Takes curves given in a surface's u and v and works out their course, frames and lengths in
 * space and how they lie in the surface's domain. To build a curve or a piece in space, the uv
 * curve is first clipped to the domain and each part is then fitted to the surface; frames and
 * lengths evaluate curve and surface together instead, without fit or clipping. The tests in the
 * parameters leave their input as it is. The last two functions go towards the surface: one lays
 * new curves along a constant parameter, the other finds u and v for a curve in space.
 */
#include "geometry/curves/curves_on_surface.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "geometry/curves/pieces.h"
#include "geometry/curves/uv_clip.h"
#include "geometry/surfaces/world_copies.h"
#include "geometry/transforms.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/asks.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/splines.h"

using qxLinear::Vector;

namespace {

const zq_surface* surfaceOf(const MO_Curve_on_Surface* curve) {
    return curve ? DAG_get_zq_surface(curve->surfaceNode) : nullptr;
}

/// The pieces in space, at least cubic and rational.
ZqOwned<zq_curve> drawn(const zq_spline* uvCurve, const zq_surface* surface, double tolerance) {
    const ZqOwned<zq_spline> flat(MC_copy_to_xy(uvCurve));
    ZqOwned<zq_curve> inSpace(zq_crv_fit_bs_uv(flat.get(), surface, tolerance));
    if (inSpace)
        zq_for_ring(inSpace->first, [](zq_spline* piece) {
            // Pieces of degree 1 or 2 are raised to 3; one of degree 5 keeps its degree.
            if (piece->degree < 3) zq_set_deg_bs(piece, 3);
            zq_bs_make_rat(piece);
        });
    return inSpace;
}

}  // namespace

// In space

std::vector<zq_cpl> MO_cos_3d_polyline(const MO_Curve_on_Surface* curve, const UvSampling& sampling) {
    std::vector<zq_cpl> runs;
    for (const UvRun& run : MO_cos_to_uv_polyline(curve, sampling)) {
        zq_cpl points{4, {}};
        for (const UvSample& sample : run) {
            double* point = zq_cpl_app_pt(&points, nullptr);
            zq_eval_srf_0(sample.u, sample.v, surfaceOf(curve), point);
            point[3] = sample.t;
        }
        runs.push_back(std::move(points));
    }
    return runs;
}

ZqOwned<zq_curve> MO_cos_build_3d_curve(const MO_Curve_on_Surface* curve, double tolerance,
                                        const qxLinear::AffineMatrix& matrix) {
    const zq_surface* own = surfaceOf(curve);
    if (!own) return nullptr;
    const auto parts = MO_clip_uv_curve_to_domain(curve->spline, own, true);
    if (!parts) return nullptr;
    // The node keeps its own surface, so the matrix moves a copy. It does so before the fit, not
    // after, so that the tolerance holds in the space of the result: with a scale of 10, a curve
    // fitted to 0.01 and moved afterwards could be off by 0.1.
    const ZqOwned<zq_surface> surface(zq_copy(own));
    double m[4][4];
    matrix.get(m);
    MO_transform_zq_surface(m, surface.get());
    ZqOwned<zq_curve> whole(zq_bld_crv(3));
    zq_for_ring(parts->first, [&](const zq_spline* part) {
        // A part whose fit fails is left out and the others go on; null comes back only if none is
        // left.
        if (const auto inSpace = drawn(part, surface.get(), tolerance))
            zq_crv_app_bs(whole.get(), zq_bs_crv(inSpace.get()));
    });
    if (!whole->first) return nullptr;
    return whole;
}

ZqOwned<zq_spline> MO_cos_piece_3d_at_param(const MO_Curve_on_Surface* curve, double t, bool inWorld,
                                            const Dag_path* path) {
    const zq_surface* own = surfaceOf(curve);
    if (!own) return nullptr;
    const auto parts = MO_clip_uv_curve_to_domain(curve->spline, own);
    // What lies outside the domain is already clipped off, so a parameter from such a stretch
    // finds no piece and the result is null.
    const auto part = MC_spline_at_param(parts.get(), t);
    if (!part) return nullptr;
    const auto inTheWorld = inWorld ? MO_copy_world_surface(curve->surfaceNode, path) : nullptr;
    const auto inSpace = drawn(part.get(), inWorld ? inTheWorld.get() : own, get_crv_fit_tolerance());
    return ZqOwned<zq_spline>(MC_merge_to_single_bspline(inSpace.get()));
}

std::optional<MO_CurveFrame> MO_cos_frame_at(const MO_Curve_on_Surface* curve, double t,
                                             const zq_surface* surface) {
    if (!surface) surface = surfaceOf(curve);
    double uv[3], duv[3], P[3], Su[3], Sv[3], N[3];
    if (!surface || !MC_eval_snapped_deriv(t, curve->spline, uv, duv) ||
        zq_eval2_1normal(uv[0], uv[1], surface, ZQ_AFTER, P, Su, Sv, N) != 0)
        return std::nullopt;
    double T[3];
    // The chain rule: the curve's derivative in space is du * Su + dv * Sv. A curve that runs
    // along u alone, with duv = (1, 0), gets Su itself.
    zq_V_aApbB(duv[0], Su, duv[1], Sv, T, 3);
    if (zq_V_unit_eps(T, 3, 0) != 0) return std::nullopt;
    const Vector normal(N), tangent(T);
    // The tangent lies in the tangent plane, at right angles to the normal, and both have length
    // 1, so their cross product needs no scaling.
    return MO_CurveFrame{qxLinear::Point(P), normal, tangent, cross(tangent, normal)};
}

double MO_cos_length(const MO_Curve_on_Surface* curve, const Dag_path* path) {
    if (!surfaceOf(curve) || !nurbs::isSound(curve->spline)) return 0;
    const auto surface = MO_copy_world_surface(curve->surfaceNode, path);
    // Measures the whole spline from start to end, not only what lies in the surface's domain.
    return MO_uv_curve_length(curve->spline, surface.get(), curve->spline->start(), curve->spline->end());
}

double MO_uv_curve_length(const zq_spline* uvCurve, const zq_surface* surface, double from, double to) {
    if (!nurbs::isSound(uvCurve) || uvCurve->dim > 3 || !surface) return 0;
    // Speed of the point in space, whose integral over t is the length. A place that can't be
    // evaluated counts as speed 0.
    const auto speed = [&](double t) {
        double P[3], P1[3] = {};
        return qxZQ::evaluate(uvCurve, t, surface, P, P1) ? zq_v_len(P1, 3) : 0;
    };
    // The domain begins at knot degree - 1. With degree 3, two spans and the knots 0 0 0 1 2 2 2,
    // this points at the third 0, and knots[0] to knots[2] read 0, 1, 2.
    const double* knots = uvCurve->knots.data() + uvCurve->degree - 1;
    double length = 0;
    for (int span = 0; span < uvCurve->spans; ++span) {
        // Spans are integrated one by one because the speed may break at a knot. From 0.5 to 5
        // over the knots 0, 1, 2 this gives 0.5 to 1 and 1 to 2; a span outside the range, or a
        // range given backwards, adds nothing.
        const double start = std::max(from, knots[span]), end = std::min(to, knots[span + 1]);
        constexpr double kShare = 1e-10;  // of the length
        // A first estimate of the span's length turns the share into an absolute tolerance, so
        // that tiny and huge curves are measured equally well.
        if (start < end)
            length += nurbs::integrate(speed, start, end, kShare * nurbs::gauss16(speed, start, end));
    }
    return length;
}

// In the parameters

int MO_uv_point_sides(double u, double v, const zq_surface* surface, double tolerance) {
    if (!surface) return 0;
    // The low side is tested first and wins where the domain is narrower than the tolerance. In a
    // domain of 0 to 1 with tolerance 0.01, u = 0.005 is low, u = 1.2 is high and u = 0.5 gives 0.
    // The bits of both directions add up: high u and low v make 8 | 64 = 72.
    const auto side = [=](double at, const zq_surface::Direction& direction, int low, int high) {
        return at < direction.start() + tolerance ? low : at + tolerance > direction.end() ? high : 0;
    };
    return side(u, surface->u, UV_LOW_U, UV_HIGH_U) | side(v, surface->v, UV_LOW_V, UV_HIGH_V);
}

int MO_uv_bs_on_domain_side(const zq_spline* uvCurve, const zq_surface* surface, double tolerance) {
    if (!nurbs::isSound(uvCurve) || uvCurve->dim < 2) return 0;
    // Begins with all four sides, and each control point takes away those it isn't next to. A
    // curve with positive weights stays within the hull of its control points, so a side that is
    // left holds for the whole curve.
    int sides = UV_LOW_U | UV_HIGH_U | UV_LOW_V | UV_HIGH_V;
    for (int i = 0; i < uvCurve->cvCount() && sides; ++i) {
        const double* cv = uvCurve->cv(i);
        // Control points are stored multiplied by their weight, which has to be divided out before
        // they can be compared with the domain.
        const double weight = uvCurve->rational > 0 ? cv[uvCurve->dim] : 1;
        sides &= MO_uv_point_sides(cv[0] / weight, cv[1] / weight, surface, tolerance);
    }
    return sides;
}

int MO_cos_on_domain_side(const MO_Curve_on_Surface* curve, double tolerance) {
    return curve ? MO_uv_bs_on_domain_side(curve->spline, surfaceOf(curve), tolerance) : 0;
}

bool MC_curve_is_isoparametric(const zq_curve* uvCurve, double tolerance) {
    // Looks for a piece that keeps to neither direction. Pieces may differ: one along u followed
    // by one along v still passes.
    return uvCurve && !zq_find_in_ring(uvCurve->first, [=](const zq_spline* piece) {
               return !MC_query_iso_u(piece, tolerance, nullptr, nullptr, nullptr) &&
                      !MC_query_iso_v(piece, tolerance, nullptr, nullptr, nullptr);
           });
}

ZqOwned<zq_spline> MC_spline_at_param(const zq_curve* curve, double t, bool nearest) {
    const zq_spline* found = nullptr;
    // Starting from 0, no distance can be less, so without `nearest` only a piece that holds t is
    // taken.
    double least = nearest ? HUGE_VAL : 0;
    if (curve)
        zq_for_ring(curve->first, [&](const zq_spline* piece) {
            const double distance = std::max({0.0, piece->start() - t, t - piece->end()});
            // On a tie the first piece in the ring stays, as at a joint where one ends and the
            // next starts. With pieces over 0 to 1 and 2 to 3, t = 1.4 is 0.4 and 0.6 away:
            // `nearest` gives the first, otherwise there is none.
            if (distance < least || (!found && distance == 0)) found = piece, least = distance;
        });
    return ZqOwned<zq_spline>(zq_copy(found));
}

std::vector<MO_Curve_on_Surface*> MO_cos_iso_curve_create(Dag_node* node, double value, bool constantV) {
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (!surface) return {};
    // A knot for each of the surface's: the curve is drawn as finely as the surface is.
    const zq_surface::Direction& along = constantV ? surface->u : surface->v;
    std::vector<double> knots(along.knots.begin() + along.degree - 1, along.knots.end() - along.degree + 1);
    // Multiple knots would make spans of no length in a line of degree 1.
    knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
    std::vector<double> points;
    // One control point at each knot, so the line's own parameter equals the u or v that it runs
    // along.
    for (const double knot : knots)
        points.insert(points.end(), {constantV ? knot : value, constantV ? value : knot});
    const ZqOwned<zq_spline> line(
        zq_bs_data(2, 1, static_cast<int>(knots.size()) - 1, 0, knots.data(), points.data()));
    const auto made = MO_cos_create_from_uv_curve(node, line.get());
    sceneAsks.drawCurvesOnSurface(node);
    DAG_update_trim_info(node);
    return made;
}

// Moves the control points only: between them the result need not follow the curve's nearest
// places on the surface. A single point without a nearest place makes the whole result null.
ZqOwned<zq_spline> MC_bs_cvs_to_uv(const zq_spline* curve, const zq_surface* surface) {
    const nurbs::SurfaceSearch search(surface);
    if (!nurbs::isSound(curve) || curve->dim != 3 || !search.isUsable()) return nullptr;
    ZqOwned<zq_spline> uvCurve(zq_bs_copy(curve));
    zq_bs_dim_down(uvCurve.get());
    for (int i = 0; i < curve->cvCount(); ++i) {
        const double weight = curve->rational > 0 ? curve->cv(i)[3] : 1;
        double place[3];
        zq_V_aA(1 / weight, curve->cv(i), place, 3);
        nurbs::SurfacePoint nearest;
        if (!search.closest(place, nearest)) return nullptr;
        // The weight is multiplied in again. A point stored as (4, 2, 0) with weight 2 stands at
        // (2, 1, 0); if the nearest place is u = 0.5, v = 0.25, it is stored as (1, 0.5).
        uvCurve->cv(i)[0] = weight * nearest.u, uvCurve->cv(i)[1] = weight * nearest.v;
    }
    // The box came along with the copy and no longer fits the changed points.
    zq_boxdel(uvCurve.get());
    return uvCurve;
}
