#include "commands/replaced_by_copy.h"

#include <cmath>
#include <iterator>

#include "application/tolerances.h"
#include "construction/contacts/contact.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"

using qxLinear::AffineMatrix, qxLinear::Normal, qxLinear::Point;

namespace {

constexpr double kShares[] = {0.05, 0.3, 0.55, 0.8};

void bring(const AffineMatrix& move, zq_surface* surface) {
    MO_transform_zq_surface(move, surface);
}
void bring(const AffineMatrix& move, zq_spline* curve) {
    MO_transform_zq_spline(move, curve);
}

/// How far places of the former shape are from the other one, in the mean.
double gapBetween(const zq_spline& before, const zq_spline& now) {
    double gaps = 0;
    for (const double share : kShares) {
        const Point place = nurbs::pointAt(before, std::lerp(before.start(), before.end(), share));
        double next;
        if (!zq_cls_pt_bs(&now, place.data(), &next)) return HUGE_VAL;
        gaps += distance(place, nurbs::pointAt(now, next));
    }
    return gaps / std::size(kShares);
}
double gapBetween(const zq_surface& before, const zq_surface& now) {
    const nurbs::SurfaceSearch search(&now);
    double gaps = 0;
    for (const double alongU : kShares)
        for (const double alongV : kShares) {
            const Point place = nurbs::pointAt(before, std::lerp(before.u.start(), before.u.end(), alongU),
                                               std::lerp(before.v.start(), before.v.end(), alongV));
            nurbs::SurfacePoint next;
            if (!search.closest(place.data(), next)) return HUGE_VAL;
            gaps += distance(place, nurbs::pointAt(now, next.u, next.v));
        }
    return gaps / (std::size(kShares) * std::size(kShares));
}

/// What was turned may lie nearly where it did, as rings do. So the better one of both places counts.
template <class Shape>
std::optional<CopyElsewhere> copyElsewhere(ZqOwned<Shape> shape, const ZqOwned<Shape>& other,
                                           const AffineMatrix& move) {
    if (!shape || !other) return {};
    const double gap = MO_turns_drawn_anew(*shape, *other) ? gapBetween(*shape, *other) : HUGE_VAL;
    if (gap <= get_max_continuity_gap()) return {};
    bring(move, shape.get());
    const auto turns = MO_turns_drawn_anew(*shape, *other);
    if (!turns || (gap < HUGE_VAL && gapBetween(*shape, *other) >= gap)) return {};
    return CopyElsewhere{move, *turns};
}

}  // namespace

std::optional<CopyElsewhere> MO_copy_elsewhere(const DagNodeInstance& input, const DagNodeInstance& other) {
    const AffineMatrix from = MO_drawn_to_world(input), to = MO_drawn_to_world(other);
    const auto back = from.inverse();
    if (from == to || !back) return {};
    const AffineMatrix move = *back * to;
    const auto surface = copyElsewhere(MO_copy_world_surface(input.node(), input.path()),
                                       MO_copy_world_surface(other.node(), other.path()), move);
    return surface ? surface
                   : copyElsewhere(MO_copy_world_spline(input.node(), input.path()),
                                   MO_copy_world_spline(other.node(), other.path()), move);
}

Normal MO_moved_normal(const Normal& normal, const AffineMatrix& move) {
    const Normal its = normal * move.normalMatrix();
    return move.det3x3() < 0 ? -its : its;
}

double MO_normals_agree(const MoContact& input, const MoContact& other,
                        const std::optional<CopyElsewhere>& copy) {
    MoContact its = input, now = other;
    its.clearCurves(), now.clearCurves();  // as the surfaces are now, whatever was drawn of them before
    const auto domain = its.isOnSurface() && now.isOnSurface() ? its.domain() : std::nullopt;
    if (!domain || !now.xyzCurve(true)) return 0;
    double sum = 0;
    for (const double share : kShares) {
        const double t = std::lerp(domain->from, domain->to, share);
        const auto at = its.evaluateDerivatives(t);
        const auto normal = its.evaluateNormal(t);
        if (!at || !normal) continue;
        const Point place = copy ? at->point * copy->move : at->point;
        double nearest;
        if (!zq_cls_pt_bs(now.xyzCurve(true), place.data(), &nearest)) continue;
        if (const auto there = now.evaluateNormal(nearest))
            sum += dot(copy ? MO_moved_normal(*normal, copy->move) : *normal, *there);
    }
    return sum / std::size(kShares);
}
