/*
 * Answers nearest-point questions by checking the records, handing the search to closestOnSpline,
 * SurfaceSearch or walkDown, and turning the result into return codes and optional outputs.
 * Splines and curves go through the two closest helpers, surfaces through a search built for a
 * single use. Functions that start from a given (u, v) walk to a local minimum, and
 * closestPointNearUV falls back on the global search when that minimum lies too far off. Return
 * conventions differ: the zq_cls functions answer 1 or 0, the rma and qxZQ ones 0 or -1.
 */
#include "nurbs/closest/closest.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest_search.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

using namespace nurbs;

namespace {

int report(bool found, int* error) {
    if (error) *error = found ? 0 : -1;
    return found;
}

// The record has to pass isSound before a view is made of it, and the view's dimension tells how
// many of the point's numbers to check.
bool closest(const zq_spline* spline, const double* point, CurvePoint& found, double within = 1e300) {
    if (!isSound(spline)) return false;
    const SplineView view(*spline);
    return qx::areFinite(point, view.dim) && closestOnSpline(view, point, found, within);
}

// Goes round the pieces, which may form a ring or end in null. Each hit lowers the bar for the
// pieces after it, so `found` ends up with the nearest, and its t belongs to that piece's own
// knots. A hit is nearer than the bar, so a bar still at 1e300 means that there was none.
bool closest(const zq_curve* curve, const double* point, CurvePoint& found) {
    if (!curve || !curve->first) return false;
    double within = 1e300;
    const zq_spline* piece = curve->first;
    do {
        if (closest(piece, point, found, within)) within = found.distance;
        piece = piece->next;
    } while (piece && piece != curve->first);
    return within < 1e300;
}

/// Where the spline, going one way from a place on it, has left the point behind by more than the tolerance. The domain's
/// end when it never does.
double leave(const SplineView& spline, const double* point, double t, double end, double tolerance) {
    double values[2 * 5];
    if (!evaluate(spline, t, 1, values)) return end;
    const double speed = zq_v_len(values + spline.dim, spline.dim);
    const double smallest = kSameParameter * std::abs(end - t), direction = end < t ? -1 : 1;
    // The first step covers about four tolerances at the present speed: with speed 10 and
    // tolerance 0.01 it is 0.004, and a straight line is then 0.04 away, more than the 0.02 asked
    // for. The lower limit keeps a zero tolerance from giving a zero step, which doubling would
    // never enlarge. Speed zero gives an endless step, and so the end.
    for (double step = std::max(4 * tolerance / speed, smallest); step < std::abs(end - t); step *= 2) {
        if (!evaluate(spline, t + direction * step, 0, values)) return end;
        if (zq_v_dist(values, point, spline.dim) > 2 * tolerance) return t + direction * step;
    }
    return end;
}

}  // namespace

int zq_cls_pt_bs(const zq_spline* spline, const double* point, double* t, int* error) {
    CurvePoint found;
    const bool any = closest(spline, point, found);
    if (any && t) *t = found.t;
    return report(any, error);
}

int zq_cls_pt_crv(const zq_curve* curve, const double* point, double* t, int* error) {
    CurvePoint found;
    const bool any = closest(curve, point, found);
    if (any && t) *t = found.t;
    return report(any, error);
}

int zq_cls_pt_srf(const zq_surface* surface, const double* point, double* uv, int* error) {
    SurfacePoint found;
    const bool any = SurfaceSearch(surface, SurfaceSearch::Use::Once).closest(point, found);
    if (any && uv) uv[0] = found.u, uv[1] = found.v;
    return report(any, error);
}

int zq_close_point(const zq_ob* object, const double* point, double* parameters, int* error) {
    // Null is treated as a shell, which has no case here and so ends in the error report.
    switch (object ? object->kind : ZqKind::Shell) {
        case ZqKind::Spline:
            return zq_cls_pt_bs(static_cast<const zq_spline*>(object), point, parameters, error);
        case ZqKind::Curve:
            return zq_cls_pt_crv(static_cast<const zq_curve*>(object), point, parameters, error);
        case ZqKind::Surface:
            return zq_cls_pt_srf(static_cast<const zq_surface*>(object), point, parameters, error);
        case ZqKind::Face:
            return zq_cls_pt_face(static_cast<const zq_face*>(object), point, parameters, error);
        default:
            return report(false, error);
    }
}

int zq_pt_on_bs(const double* point, const zq_spline* spline, double tolerance, double* t) {
    CurvePoint found;
    if (!closest(spline, point, found)) return 0;
    // Written before the tolerance is tested, so the caller gets the closest parameter even when
    // the answer is 0.
    if (t) *t = found.t;
    return found.distance <= tolerance;
}

int zq_pt_on_bs_eps(const double* point, const zq_spline* spline, double tolerance, double t[2]) {
    CurvePoint first, second;
    // A search only accepts places nearer than its bar. The next larger number lets a distance of
    // exactly the tolerance through.
    const double within = std::nextafter(tolerance, HUGE_VAL);
    constexpr double kLeast = 1e-3;  // within no more than rounding leaves, a search ends before it has begun
    // The search may have been given the wider kLeast, so its distance has to be held against the
    // real tolerance again.
    if (!t || !closest(spline, point, first, std::max(within, kLeast)) || !(first.distance <= tolerance))
        return 0;
    t[0] = first.t;

    const SplineView view(*spline);
    // Cuts the stretch around the first passage out of the domain, since its neighbours lie within
    // the tolerance too and would count as a second one. If the first passage is the start of a
    // closed spline, `before` equals the start and that side is skipped, while the search from
    // `after` on finds the joint again at the end.
    const double before = leave(view, point, first.t, spline->start(), tolerance);
    const double after = leave(view, point, first.t, spline->end(), tolerance);
    second.distance = within;
    bool again = before > spline->start() &&
                 closestOnSpline(view, point, second, second.distance, spline->start(), before);
    // The right side of |= runs even if the earlier part had a hit. second.distance is by then the
    // bar, so this part only replaces it with something nearer.
    again |=
        after < spline->end() && closestOnSpline(view, point, second, second.distance, after, spline->end());
    if (!again) return 1;
    t[1] = second.t;
    return 2;
}

int zq_pt_on_srf_eps(const zq_surface* surface, const double* point, double* uv, double* distance,
                     double tolerance, int* onSurface) {
    SurfacePoint found;
    if (!SurfaceSearch(surface, SurfaceSearch::Use::Once).closest(point, found)) return -1;
    if (uv) uv[0] = found.u, uv[1] = found.v;
    if (onSurface) *onSurface = found.distance <= tolerance;
    if (!distance) return 0;

    *distance = found.distance;
    double place[3], normal[3];
    // The sign needs a normal in three dimensions. Where there is none, the plain distance written
    // above stands.
    if (surface->dim == 3 && zq_eval2_0(found.u, found.v, surface, place) == 0 &&
        zq_eval2_normal(found.u, found.v, surface, ZQ_AFTER, normal) == 0) {
        // Beyond an edge the offset leans away from the normal, and no side is meant.
        constexpr double kUpright = 1 - 1e-6;  // the cosine
        const double height = zq_v_difdot(point, place, normal, 3);
        // A point 2 straight behind the surface has height -2 and gets -2. If the offset leans 45
        // degrees from the normal, the height is about -1.41, short of 2 * kUpright, and the
        // distance stays +2.
        if (-height >= found.distance * kUpright) *distance = -found.distance;
    }
    return 0;
}

int zq_pt_on_srf(const zq_surface* surface, const double* point, double* uv, double* distance,
                 double tolerance, int* onSurface) {
    return zq_pt_on_srf_eps(surface, point, uv, distance, tolerance, onSurface);
}

double zq_pt_to_srf_error(const zq_surface* surface, const double* point, const double* uv) {
    double place[5];
    if (!point || !uv || zq_eval2_0(uv[0], uv[1], surface, place) != 0) return -1;
    return zq_v_dist(point, place, surface->dim);
}

int rma_clspt_srf(const zq_surface* surface, const double* point, int start, double* uv) {
    SurfacePoint found;
    // uv is both guess and result: it is read only when `start` is set, and overwritten only after
    // a hit.
    if (!uv ||
        !SurfaceSearch(surface, SurfaceSearch::Use::Once).closest(point, found, 1e300, start ? uv : nullptr))
        return -1;
    uv[0] = found.u, uv[1] = found.v;
    return 0;
}

int rma_clspt_crv(const zq_ob* curve, const double* point, double* t) {
    // Other kinds are turned away because a surface or face would write two parameters, and t is
    // meant to hold one.
    if (!curve || (curve->kind != ZqKind::Spline && curve->kind != ZqKind::Curve)) return -1;
    return zq_close_point(curve, point, t) ? 0 : -1;
}

int zq_pt_nrm_srf_it3(const zq_surface* surface, const double* point, double* uv) {
    double domain[4], place[5];
    if (!uv || !surface || surface->dim > 3 || surface->rational < 0 || !qx::areFinite(point, surface->dim))
        return -1;
    // `place` isn't used any further: the evaluation only tests that the surface has a point at
    // uv. The domain comes as least u, least v, greatest u, greatest v.
    if (zq_eval2_0(uv[0], uv[1], surface, place) != 0 || zq_domain(surface, domain) != 0) return -1;
    const Window window = {{domain[0], domain[1]}, {domain[2], domain[3]}};
    const SurfacePoint foot =
        walkDown(SurfaceView(*surface), point, window, std::clamp(uv[0], domain[0], domain[2]),
                 std::clamp(uv[1], domain[1], domain[3]), ZQ_tol_mach);
    uv[0] = foot.u, uv[1] = foot.v;
    return 0;
}

namespace qxZQ {

int closestPoint(const zq_surface* surface, const double* point, double* uv) {
    return zq_cls_pt_srf(surface, point, uv) ? 0 : -1;
}
int closestPoint(const zq_face* face, const double* point, double* uv) {
    return zq_cls_pt_face(face, point, uv) ? 0 : -1;
}
int closestPoint(const zq_spline* spline, const double* point, double* t) {
    return zq_cls_pt_bs(spline, point, t) ? 0 : -1;
}

/// A place that ends at a seam may go on behind it.
static void passSeams(const zq_surface& surface, const double* point, double* uv) {
    for (const int c : {0, 1}) {
        const zq_surface::Direction& way = c ? surface.v : surface.u;
        // An exact comparison will do, as the walk is clamped to the domain and stops right on its
        // border. On a closed domain from 0 to 1, a walk stuck at u = 0 is tried again from u = 1
        // and may end at 0.98. It is taken only if strictly nearer, and the v direction then goes
        // on from there.
        const bool isAtStart = uv[c] == way.start();
        if (way.form == ZQ_FORM_OPEN || (!isAtStart && uv[c] != way.end())) continue;
        double behind[] = {uv[0], uv[1]};
        behind[c] = isAtStart ? way.end() : way.start();
        if (zq_pt_nrm_srf_it3(&surface, point, behind) == 0 &&
            zq_pt_to_srf_error(&surface, point, behind) < zq_pt_to_srf_error(&surface, point, uv))
            std::copy_n(behind, 2, uv);
    }
}

// The first walk also rules out a null surface, which passSeams dereferences. If the global search
// fails in the end, uv keeps the local minimum although the answer is -1.
int closestPointNearUV(const zq_surface* surface, const double* point, double* uv, double tolerance) {
    if (zq_pt_nrm_srf_it3(surface, point, uv) != 0) return -1;
    passSeams(*surface, point, uv);
    if (tolerance < 0 || zq_pt_to_srf_error(surface, point, uv) <= tolerance) return 0;
    return rma_clspt_srf(surface, point, 1, uv);
}

}  // namespace qxZQ
