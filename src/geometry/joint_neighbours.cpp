#include "geometry/joint_neighbours.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "application/tolerances.h"
#include "base/linear.h"
#include "construction/contacts/contact.h"
#include "construction/contacts/edge_samples.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "scene/records.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/refit.h"
#include "shapes/joints/boundary_rows.h"

using qxLinear::Point;
using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

namespace {

/// Trimmed surfaces end where they are cut off.
JointNeighbour withTrims(JointNeighbour neighbour, const MoContact& contact) {
    const Trim_info* trims = DAG_get_trim_face(contact.node());
    if (!trims || !trims->face) return neighbour;
    const auto &u = neighbour.surface->u, &v = neighbour.surface->v;
    const double size[] = {u.end() - u.start(), v.end() - v.start()};
    double at[2], before[2], after[2];
    neighbour.at(0.5, at);
    neighbour.at(0.499, before);
    neighbour.at(0.501, after);
    const double way[] = {(after[0] - before[0]) / size[0], (after[1] - before[1]) / size[1]};
    const double length = std::hypot(way[0], way[1]);
    if (!(length > 0)) return neighbour;
    const double step[] = {-way[1] / length * size[0] * 1e-3, way[0] / length * size[1] * 1e-3};
    const auto isThere = [&](int side) {
        return ZQI_isParameterValueActive(trims->face, at[0] + side * step[0], at[1] + side * step[1]) == 1;
    };
    const int beyond = isThere(-1) - isThere(1);
    for (const int c : {0, 1}) neighbour.beyond[c] = beyond * step[c];
    return neighbour;
}

}  // namespace

JointNeighbour contactAsNeighbour(const MoContact& contact) {
    if (!contact.isOnSurface()) {
        const zq_spline& curve = *contact.xyzCurve(true);
        return curveAsNeighbour(curve, curve.start(), curve.end());
    }
    const auto at = [contact](double share, double* uv) {
        const zq_spline& line = *contact.uvCurve();
        const zq_surface& surface = *contact.surface(true);
        zq_eval_bs_0(MC_param_at_share(line, share), &line, uv);
        uv[0] = std::clamp(uv[0], surface.u.start(), surface.u.end());
        uv[1] = std::clamp(uv[1], surface.v.start(), surface.v.end());
    };
    return withTrims({contact.surface(true), at}, contact);
}

namespace {

JointNeighbour passedAt(const MoContact& moving, const MoContact& contact, const double* direction) {
    Vector unit(direction);
    unit.normalize();
    // Seen along the direction, a line is a point.
    const auto flat = [unit](const MoContact& from) {
        std::shared_ptr<zq_spline> curve(zq_copy(from.xyzCurve(true)), ZqDelete());
        for (int i = 0; i < curve->cvCount(); ++i) {
            double* cv = curve->cv(i);
            const double height = dot(Vector(cv), unit);
            for (int c = 0; c < 3; ++c) cv[c] -= height * unit[c];
        }
        return curve;
    };
    const std::shared_ptr<const zq_spline> own = flat(moving), other = flat(contact);
    const auto search = std::make_shared<const nurbs::CurveSearch>(other.get());
    const JointNeighbour places = contactAsNeighbour(contact);
    return {places.surface,
            [=](double share, double* uv) {
                nurbs::CurvePoint found;
                search->closest(MC_point_at(*own, MC_param_at_share(*own, share)).data(), found);
                places.at((found.t - other->start()) / (other->end() - other->start()), uv);
            },
            {places.beyond[0], places.beyond[1]}};
}

}  // namespace

JointNeighbour touchedAt(const MoContact& moving, const MoContact& contact, const double* direction) {
    const JointNeighbour sameShares = contactAsNeighbour(contact);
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
        if (gap > get_max_continuity_gap())
            return direction ? passedAt(moving, contact, direction) : sameShares;
    }
    const auto atShare = [&](auto share) {
        const auto at = [=](double s, double* uv) { sameShares.at(share(s), uv); };
        return contact.isOnSurface() ? withTrims({sameShares.surface, at}, contact)
                                     : JointNeighbour{sameShares.surface, at};
    };
    if (isRing)
        return atShare([=](double s) {
            const double share = nearestShare(s);
            return share - std::floor(share);
        });
    // Ends that nearly meet do meet: cut off there, the places would stand still for a moment.
    const auto toEnd = [&](double s) {
        const double share = nearestShare(s), end = share < 0.5 ? 0 : 1;
        return std::abs(share - end) < 1e-2 ? end - share : 0;
    };
    return atShare([=, atStart = toEnd(0), atEnd = toEnd(1)](double s) {
        return std::clamp(nearestShare(s) + std::lerp(atStart, atEnd, s), 0.0, 1.0);
    });
}

JointNeighbour between(Spline a, Spline b, std::function<double(double share)> way) {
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
        MO_cls_pt_bs_along_dir(to.get(), place.data(), unit.data(), nullptr, nullptr, onLine.data());
        return dot(onLine - place, unit);
    };
    double reach = 1;
    for (int i = 0; i <= 64; ++i)
        reach = std::max(reach, 2 * std::abs(way(MC_param_at_share(*from, i / 64.0))));
    const Spline start(zq_copy(from.get()));
    const Vector back = unit * -reach;
    zq_translate(start.get(), back.data());
    const std::shared_ptr<zq_surface> sheet(
        zq_srf_extr_bs(start.get(), unit.data(), 2 * reach, -reach, reach), ZqDelete());
    return {sheet.get(), [from, sheet, way, reach](double share, double* uv) {
                uv[0] = MC_param_at_share(*from, share);
                uv[1] = std::clamp(way(uv[0]), -reach, reach);
            }};
}
