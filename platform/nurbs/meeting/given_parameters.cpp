/*
 * Carries places, directions and curves between a surface's given parameters and its steady ones.
 * Places and directions are converted one by one, while curves are fitted anew, because a change
 * of parameters doesn't in general leave a spline a spline of the same kind. Both curve directions
 * share one fitting routine and differ in the move they hand it and in which surface counts as the
 * old one.
 */
#include "nurbs/meeting/given_parameters.h"

#include <algorithm>
#include <array>
#include <span>

#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {

namespace {

void moveBack(const SteadySurface& surface, double* uv, double* change = nullptr) {
    for (const int v : {0, 1}) {
        const auto [t, speed] = surface.givenAt(v, uv[v]);
        uv[v] = t;
        // The chain rule: speed is how fast the given parameter runs against the steady one, so
        // moveOn() divides by it.
        if (change) change[v] *= speed;
    }
}

void moveOn(const SteadySurface& surface, double* uv, double* change) {
    for (const int v : {0, 1}) {
        // The place has to be moved first, because the speed below is looked up by the steady
        // parameter.
        uv[v] = surface.steadyAt(v, uv[v]);
        change[v] /= surface.givenAt(v, uv[v]).speed;
    }
}

/// `move` takes a place and the way on from it into the other parameters.
template <class Move>
ZqOwned<zq_spline> drawnAnew(const zq_spline& piece, const zq_surface& from, const zq_surface& to,
                             double tolerance, Move move) {
    HermiteTask task;
    task.dim = 2, task.tolerance = tolerance, task.runsOn = true;
    // Takes the knots of the curve's own range, from index degree - 1 on, and drops repeated ones,
    // so that each break comes once.
    std::ranges::unique_copy(std::span(piece.knots).subspan(piece.degree - 1, piece.spans + 1),
                             std::back_inserter(task.breaks));
    const SplineView view(piece);
    const SurfaceView old(from), now(to);
    task.at = [&](double t, const double*, HermiteNode& node) {
        std::array<double, 6> before, after;  // lines on surfaces may have a third coordinate
        double *const wayBefore = before.data() + piece.dim, *const wayAfter = after.data() + piece.dim;
        // Both sides are evaluated because the direction may jump at a break. The node keeps one
        // place with a way in and a way out, so corners survive the fit.
        if (!evaluate(view, t, 1, before.data(), Side::Left) || !evaluate(view, t, 1, after.data()))
            return false;
        move(before.data(), wayBefore), move(after.data(), wayAfter);
        node.t = t;
        std::copy_n(after.data(), 2, node.place);
        std::copy_n(wayBefore, 2, node.before);
        std::copy_n(wayAfter, 2, node.after);
        return true;
    };
    task.off = [&](double t, const double* place) {
        double uv[3], is[3], should[3];
        const bool isThere = evaluate(view, t, 0, uv) && evaluate(old, uv[0], uv[1], 0, should) &&
                             evaluate(now, place[0], place[1], 0, is);
        // The error is measured in space, between the old curve on the old surface and the new
        // place on the new one. A failed evaluation counts as infinitely far off.
        return isThere ? zq_v_dist(is, should, 3) : HUGE_VAL;
    };
    return ZqOwned<zq_spline>(hermiteFit(task));
}

}  // namespace

ZqOwned<zq_spline> toSteadyParameters(const SteadySurface& surface, const zq_spline& curve,
                                      double tolerance) {
    return drawnAnew(curve, surface.given(), surface.surface(), tolerance,
                     [&](double* uv, double* change) { moveOn(surface, uv, change); });
}
ZqOwned<zq_spline> toGivenParameters(const SteadySurface& surface, const zq_spline& curve, double tolerance) {
    return drawnAnew(curve, surface.surface(), surface.given(), tolerance,
                     [&](double* uv, double* change) { moveBack(surface, uv, change); });
}

namespace {

/// The curve stays where the surface was steady.
bool drawBack(const SteadySurface& surface, zq_curve*& curve, double tolerance) {
    if (surface.isGiven() || !curve) return true;
    ZqOwned<zq_curve> drawn(zq_bld_crv(2, curve->form));
    const zq_spline* piece = curve->first;
    do {
        ZqOwned<zq_spline> back = toGivenParameters(surface, *piece, tolerance);
        if (!back || zq_crv_app_bs(drawn.get(), back.release()) != 0) return false;
        piece = piece->next;
    } while (piece != curve->first);
    // The old curve goes only after every piece has been drawn, since the loop walks its ring of
    // pieces. On failure it is still in place.
    zq_delete(&curve);
    curve = drawn.release();
    return true;
}

}  // namespace

bool toGivenParameters(zq_Hsegs& meeting, const SteadySurface& first, const SteadySurface& second,
                       double tolerance) {
    for (zq_xtouch& touch : meeting.touches) moveBack(first, touch.uv1), moveBack(second, touch.uv2);
    // Stops at the first curve that can't be drawn, so after false the meeting is partly in given
    // and partly in steady parameters. A second call would move the places again.
    return std::ranges::all_of(meeting.segments, [&](zq_xseg& segment) {
        for (zq_xseg::Point& point : segment.points)
            moveBack(first, point.uv1, point.duv1), moveBack(second, point.uv2, point.duv2);
        return drawBack(first, segment.curve1, tolerance) && drawBack(second, segment.curve2, tolerance);
    });
}

}  // namespace nurbs
