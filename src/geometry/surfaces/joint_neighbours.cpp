/*
 * Builds neighbours for a joint, each a surface with a function that turns a share of the edge,
 * from 0 to 1, into uv on that surface. The surface is either the one under a contact or a sheet
 * made here, ruled between two curves or extruded along a direction. The functions own what they
 * need: a made sheet lives only as long as a copy of its function, because the surface pointer
 * beside it doesn't own it.
 */
#include "geometry/surfaces/joint_neighbours.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "application/tolerances.h"
#include "base/linear.h"
#include "construction/contact.h"
#include "geometry/curves/refit.h"
#include "geometry/surfaces/boundary_rows.h"
#include "geometry/surfaces/edge_samples.h"
#include "nurbs/curves/knots.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"

using qxLinear::Point;
using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

JointNeighbour contactAt(const MoContact& contact) {
    if (!contact.isOnSurface()) {
        const zq_spline& curve = *contact.xyzCurve(true);
        return curveAsNeighbour(curve, curve.start(), curve.end());
    }
    return {contact.surface(true), [contact](double share, double* uv) {
                const zq_spline& line = *contact.uvCurve();
                const zq_surface& surface = *contact.surface(true);
                zq_eval_bs_0(MC_param_at_share(line, share), &line, uv);
                uv[0] = std::clamp(uv[0], surface.u.start(), surface.u.end());
                uv[1] = std::clamp(uv[1], surface.v.start(), surface.v.end());
            }};
}

// Follows the nearest places on the contact instead of equal shares, and falls back to equal
// shares as soon as one of the 33 probes lies farther away than the continuity gap.
JointNeighbour touchedAt(const MoContact& moving, const MoContact& contact) {
    const JointNeighbour sameShares = contactAt(contact);
    const EdgeSampler places(contact);
    const auto nearestShare = [moving, places](double s, double* gap = nullptr) {
        const zq_spline& own = *moving.xyzCurve(true);
        const double t = places.nearest(MC_point_at(own, MC_param_at_share(own, s)), gap);
        return (t - places.start()) / (places.end() - places.start());
    };
    const double closing = distance(places.at(places.start()).point, places.at(places.end()).point);
    const bool isRing = closing <= get_point_coincident_tol();
    constexpr int kPlaces = 32;
    for (int i = 0; i <= kPlaces; ++i) {
        double gap = 0;
        nearestShare(static_cast<double>(i) / kPlaces, &gap);
        if (gap > get_max_continuity_gap()) return sameShares;
    }
    if (isRing)
        return {sameShares.surface, [=](double s, double* uv) {
                    // On a ring a share past the seam wraps round: 1.02 becomes 0.02, and -0.02
                    // becomes 0.98.
                    const double share = nearestShare(s);
                    sameShares.at(share - std::floor(share), uv);
                }};
    // Ends that nearly meet do meet: cut off there, the places would stand still for a moment.
    const auto toEnd = [&](double s) {
        // Gives the shift that brings a nearly reached end onto it: 0.995 yields 0.005, while 0.97
        // yields 0. Choosing the closer end also covers edges that run in opposite directions.
        const double share = nearestShare(s), end = share < 0.5 ? 0 : 1;
        return std::abs(share - end) < 1e-2 ? end - share : 0;
    };
    // Both shifts are found once and blended along the edge, so the correction fades instead of
    // jumping. With -0.006 at the start and 0 at the end, the middle moves by -0.003.
    return {sameShares.surface, [=, atStart = toEnd(0), atEnd = toEnd(1)](double s, double* uv) {
                sameShares.at(std::clamp(nearestShare(s) + std::lerp(atStart, atEnd, s), 0.0, 1.0), uv);
            }};
}

JointNeighbour between(Spline a, Spline b, std::function<double(double share)> way) {
    // The share is used directly as u, so both curves have to run from 0 to 1 before they are
    // ruled.
    for (const Spline* curve : {&a, &b}) zq_bs_chv_ln01(curve->get());
    const std::shared_ptr<zq_surface> sheet(zq_srf_rule(a.get(), b.get(), 0, 1), ZqDelete());
    return {sheet.get(), [sheet, way = std::move(way)](double share, double* uv) {
                const auto at = [&](double v) {
                    Point place;
                    zq_eval_srf_0(share, v, sheet.get(), place.data());
                    return place;
                };
                // Weights pull the middle of a line to one side.
                const double length = distance(at(0), at(1)), middle = distance(at(0), at(0.5)),
                             w = way(share);
                // The ratio of the two halves gives the ratio of the weights, and the formula for
                // v undoes it. With length 4 and the middle at 3, pull is 3; w = 0.5 then gives v
                // = 0.25, which lies halfway in space. Where the ratio can't be formed, pull is 1
                // and v equals w.
                const double pull = length > 0 && middle < length ? middle / (length - middle) : 1;
                uv[0] = share;
                uv[1] = w / (pull * (1 - w) + w);
            }};
}

JointNeighbour alongLines(const MoContact& moving, const double* direction, Spline target) {
    const std::shared_ptr<const zq_spline> from(zq_copy(moving.xyzCurve(true)), ZqDelete()),
        to(target.release(), ZqDelete());
    Vector unit(direction);
    unit.normalize();
    const auto way = [from, to, unit](double t) {
        const Point place = MC_point_at(*from, t);
        Point onLine = place;
        // Since onLine starts at place, a search that writes nothing yields a distance of 0.
        MO_cls_pt_bs_along_dir(to.get(), place.data(), unit.data(), nullptr, nullptr, onLine.data());
        return dot(onLine - place, unit);
    };
    double reach = 1;
    // Twice the largest sampled distance leaves room for larger ones between samples: 3 gives a
    // reach of 6.
    for (int i = 0; i <= 64; ++i)
        reach = std::max(reach, 2 * std::abs(way(MC_param_at_share(*from, i / 64.0))));
    const Spline start(zq_copy(from.get()));
    // Starting the sheet one reach behind the moving curve puts v = 0 on that curve, so v is the
    // signed distance along the direction.
    const Vector back = unit * -reach;
    zq_translate(start.get(), back.data());
    const std::shared_ptr<zq_surface> sheet(
        zq_srf_extr_bs(start.get(), unit.data(), 2 * reach, -reach, reach), ZqDelete());
    return {sheet.get(), [from, sheet, way, reach](double share, double* uv) {
                uv[0] = MC_param_at_share(*from, share);
                uv[1] = std::clamp(way(uv[0]), -reach, reach);
            }};
}
