/*
 * Builds joints, which answer for a share from 0 to 1 with a place that a boundary is brought to.
 * Contacts on a surface are met through their parameter line, others through their curve in space,
 * and contactAt lets a function choose which share of the contact is met. touchedAt uses this to
 * follow the nearest places and falls back to passedAt or contactAsNeighbour when the two are too
 * far apart. between and alongLines make a sheet of their own and describe a way across it.
 * Closures outlive the calls here, so they hold copies or shared ownership of what they read.
 */
#include "geometry/joint_neighbours.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "application/tolerances.h"
#include "base/linear.h"
#include "commands/trim/stage_read.h"
#include "construction/contacts/contact.h"
#include "construction/contacts/edge_samples.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "scene/records.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/rebuild/refit.h"

using qxLinear::Point;
using qxLinear::Vector;
using Spline = ZqOwned<zq_spline>;

namespace {

using WayOnSurface = std::function<void(double share, double* uv)>;

/// On which side of the contact's line trims have left nothing of its surface: 1 for the left, in its parameters, and 0 for neither or
/// both. What was cut along something that the command at work has made may still lie where that was before.
int endOf(const MoContact& contact) {
    const auto left = contact.node() ? MO_faces_read(contact.node()) : nullptr;
    const zq_spline& line = *contact.uvCurve();
    // Takes the parameters u and v in the first two places and their derivatives from the third
    // on.
    double at[5];
    if (!left || zq_eval_bs_1(MC_param_at_share(line, 0.5), &line, at, at + 2) != 0) return 0;
    const auto &u = contact.surface(true)->u, &v = contact.surface(true)->v;
    // Measured in shares of the domain, so that the step aside is a thousandth of it however
    // differently u and v are scaled.
    const double wide = u.end() - u.start(), high = v.end() - v.start(),
                 speed = std::hypot(at[2] / wide, at[3] / high);
    if (!(speed > 0)) return 0;
    constexpr double kBeside = 1e-3;
    // The direction of the line turned left by a quarter. On a unit domain, a line along u gives
    // du = 0 and dv = 0.001, so side 1 tests just above it.
    const double du = -kBeside * at[3] / high / speed * wide, dv = kBeside * at[2] / wide / speed * high;
    const auto isThere = [&](int side) {
        return ZQI_isParameterValueActive(left.get(), at[0] + side * du, at[1] + side * dv) == 1;
    };
    // With only the right still there this is 1 - 0 = 1, with only the left 0 - 1 = -1. Equal
    // answers cancel to 0.
    return isThere(-1) - isThere(1);
}

/// On the contact's surface, met at these shares of its curve.
Joint onSurface(const MoContact& contact, const std::function<double(double share)>& place) {
    const zq_surface& surface =
        *contact.surface(true);  // drawn once, it is the copy's as well, and lives as long
    // Fills u, v and their derivatives along the line. It holds its own copy of the contact, which
    // keeps the referenced surface alive.
    const auto wayAt = [=, &surface](double share, double* way) {
        const zq_spline& line = *contact.uvCurve();
        zq_eval_bs_1(MC_param_at_share(line, place(share)), &line, way, way + 2);
        // Only open directions are clamped, since in the others a line may run on across the seam.
        if (surface.u.form == ZQ_FORM_OPEN) way[0] = std::clamp(way[0], surface.u.start(), surface.u.end());
        if (surface.v.form == ZQ_FORM_OPEN) way[1] = std::clamp(way[1], surface.v.start(), surface.v.end());
    };
    Joint joint = jointOn(surface, [=](double share, double* uv) {
        double way[5];
        wayAt(share, way);
        std::copy_n(way, 2, uv);
    });
    const int end = joint ? endOf(contact) : 0;
    // Without a trimmed side the joint stays as jointOn made it.
    if (end == 0) return joint;
    // Replaces the function to add the direction in which the surface is missing. That needs the
    // tangent of the line, which the plain way to u and v doesn't pass on.
    joint.at = [=, &surface](double share, JointOrder order) {
        double way[5], P[3];
        wayAt(share, way);
        auto ground = groundOn(surface, way, order);
        Vector u, v;
        if (!ground || order == JointOrder::Position ||
            zq_eval2_1(way[0], way[1], &surface, P, u.data(), v.data()) != 0)
            return ground;
        // The tangent in space comes from the chain rule: du times the u derivative plus dv times
        // the v derivative. Its cross product with the normal points left of the line, and an end
        // of -1 turns it to the right.
        ground->beyond = end * cross(ground->normal, way[2] * u + way[3] * v);
        ground->beyond.normalize();
        return ground;
    };
    return joint;
}

/// The contact as a joint whose places are met in another order.
Joint contactAt(const MoContact& contact, std::function<double(double share)> share) {
    if (contact.isOnSurface()) return onSurface(contact, share);
    Joint joint = contactAsNeighbour(contact);
    joint.at = [at = joint.at, share](double s, JointOrder order) { return at(share(s), order); };
    // Breaks are shares of the contact's own curve and mean nothing once another function chooses
    // the places.
    joint.breaks.clear();
    return joint;
}

}  // namespace

std::vector<Crossing> MO_knots_of_line(const MoContact& contact) {
    std::vector<Crossing> knots;
    const zq_spline* const line = contact.uvCurve();
    if (!line) return knots;
    // Starting behind the start knot and stopping before the end one leaves only knots inside the
    // domain.
    for (auto knot = std::ranges::upper_bound(line->knots, line->start());
         knot != line->knots.end() && *knot < line->end();) {
        const auto next = std::upper_bound(knot, line->knots.end(), *knot);
        // Smoothness is the degree less the multiplicity. A cubic over 0 to 4 with a double knot
        // at 1 gives share 0.25 and smoothness 1.
        knots.push_back({(*knot - line->start()) / (line->end() - line->start()),
                         line->degree - static_cast<int>(next - knot)});
        knot = next;
    }
    return knots;
}

Joint contactAsNeighbour(const MoContact& contact) {
    if (contact.isOnSurface()) {
        Joint joint = onSurface(contact, [](double share) { return share; });
        // A line that was drawn as one bends where a row of its pieces does.
        if (joint)
            std::ranges::copy_if(MO_knots_of_line(contact), std::back_inserter(joint.breaks),
                                 [](const Crossing& knot) { return knot.smooth < 2; });
        // The knots were appended behind whatever breaks the joint had already, so the order has
        // to be restored.
        std::ranges::sort(joint.breaks, {}, &Crossing::share);
        return joint;
    }
    const zq_spline& curve = *contact.xyzCurve(true);
    return jointOnCurve(curve, curve.start(), curve.end());
}

Joint chainAsNeighbour(const std::vector<MoContact>& chain) {
    std::vector<Joint> parts;
    std::vector<double> ends;
    double length = 0;
    for (const MoContact& contact : chain) {
        const auto range = contact.domain();
        // Tested before the contact is turned into a joint, which needs the curve.
        if (!range || !contact.xyzCurve(true)) return {};
        parts.push_back(contactAsNeighbour(contact));
        // Running sums of the parameter lengths, taken as absolute values because a range may run
        // backwards. Lengths 1 and 3 give 1 and 4, which become 0.25 and 1 below.
        ends.push_back(length += std::abs(range->to - range->from));
    }
    if (chain.size() == 1) return parts[0];
    for (double& end : ends) end /= length;
    return jointInRow(std::move(parts), std::move(ends));
}

namespace {

// Projects both curves onto a plane across the direction and looks for the nearest point there.
// Where the projections meet, a line along the direction passes through both curves.
Joint passedAt(const MoContact& moving, const MoContact& contact, const double* direction) {
    Vector unit(direction);
    unit.normalize();
    // Seen along the direction, a line is a point.
    const auto flat = [unit](const MoContact& from) {
        // A copy, since its control points are about to be moved.
        std::shared_ptr<zq_spline> curve(zq_copy(from.xyzCurve(true)), ZqDelete());
        for (int i = 0; i < curve->cvCount(); ++i) {
            double* cv = curve->cv(i);
            // Taking away the height is a linear step, so it comes out the same whether or not
            // points are multiplied by their weights.
            const double height = dot(Vector(cv), unit);
            for (int c = 0; c < 3; ++c) cv[c] -= height * unit[c];
        }
        return curve;
    };
    const std::shared_ptr<const zq_spline> own = flat(moving), other = flat(contact);
    // Shared, so that copies of the closure use one search. The closure holds the flattened curve
    // too, as the search was given only a bare pointer to it.
    const auto search = std::make_shared<const nurbs::CurveSearch>(other.get());
    return contactAt(contact, [=](double share) {
        nurbs::CurvePoint found;
        search->closest(nurbs::pointAt(*own, MC_param_at_share(*own, share)).data(), found);
        return (found.t - other->start()) / (other->end() - other->start());
    });
}

}  // namespace

Joint touchedAt(const MoContact& moving, const MoContact& contact, double touching, const double* direction) {
    const EdgeSampler places(contact);
    // Turns a share of the moving curve into the share of the contact nearest to it, and reports
    // the gap on request.
    const auto nearestShare = [moving, places](double s, double* gap = nullptr) {
        const zq_spline& own = *moving.xyzCurve(true);
        const double t = places.nearest(nurbs::pointAt(own, MC_param_at_share(own, s)), gap);
        return (t - places.start()) / (places.end() - places.start());
    };
    const double closing = distance(places.at(places.start()).point, places.at(places.end()).point);
    const bool isRing = closing <= get_point_coincident_tol();
    constexpr int kPlaces = 32;
    // Tests 33 places, both ends included. A single one beyond the limit is enough to give up
    // following the nearest places.
    for (int i = 0; i <= kPlaces; ++i) {
        double gap = 0;
        nearestShare(static_cast<double>(i) / kPlaces, &gap);
        if (gap > touching)
            return direction ? passedAt(moving, contact, direction) : contactAsNeighbour(contact);
    }
    if (isRing)
        return contactAt(contact, [=](double s) {
            // A ring has no ends to stop at, so shares wrap round: 1.25 becomes 0.25 and -0.25
            // becomes 0.75.
            const double share = nearestShare(s);
            return share - std::floor(share);
        });
    // Ends that nearly meet do meet: cut off there, the places would stand still for a moment.
    const auto toEnd = [&](double s) {
        // The shift that brings a nearly reached end fully there. A share of 0.006 gives -0.006
        // and one of 0.995 gives 0.005. Either end of the contact will do, so curves that run
        // against each other work too.
        const double share = nearestShare(s), end = share < 0.5 ? 0 : 1;
        return std::abs(share - end) < 1e-2 ? end - share : 0;
    };
    // The shifts at both ends are found once and blended along the curve, so that no jump arises.
    // The clamp catches what the blend pushes past an end.
    return contactAt(contact, [=, atStart = toEnd(0), atEnd = toEnd(1)](double s) {
        return std::clamp(nearestShare(s) + std::lerp(atStart, atEnd, s), 0.0, 1.0);
    });
}

namespace {

/// Keeps the sheet for as long as the joint.
Joint onSheet(const std::shared_ptr<const zq_surface>& sheet, const WayOnSurface& way) {
    // A sheet that could not be built ends here as an empty joint, so callers needn't test for it.
    if (!sheet) return {};
    Joint joint = jointOn(*sheet, way);
    joint.at = [sheet, at = joint.at](double share, JointOrder order) { return at(share, order); };
    return joint;
}

}  // namespace

Joint between(Spline a, Spline b, std::function<double(double share)> way) {
    // The share serves directly as u on the sheet, so both curves must run from 0 to 1.
    for (const Spline* curve : {&a, &b}) zq_bs_chv_ln01(curve->get());
    const std::shared_ptr<const zq_surface> sheet(zq_srf_rule(a.get(), b.get(), 0, 1), ZqDelete());
    // The way gets a bare pointer, as onSheet keeps the sheet for as long as the joint.
    return onSheet(sheet, [sheet = sheet.get(), way = std::move(way)](double share, double* uv) {
        const auto at = [&](double v) { return nurbs::pointAt(*sheet, share, v); };
        // Weights pull the middle of a line to one side.
        const double length = distance(at(0), at(1)), middle = distance(at(0), at(0.5)), w = way(share);
        // The pull is the ratio of the two end weights, read off from where v = 0.5 lands. If that
        // is three quarters along, the pull is 3, and half the way needs v = 0.5 / (3 * 0.5 + 0.5)
        // = 0.25. A line without length takes 1, which leaves v equal to the share.
        const double pull = length > 0 && middle < length ? middle / (length - middle) : 1;
        uv[0] = share;
        uv[1] = w / (pull * (1 - w) + w);
    });
}

Joint alongLines(const MoContact& moving, const double* direction, Spline target) {
    // Both curves are shared because the closures end up in a std::function, which must be
    // copyable.
    const std::shared_ptr<const zq_spline> from(zq_copy(moving.xyzCurve(true)), ZqDelete()),
        to(target.release(), ZqDelete());
    Vector unit(direction);
    unit.normalize();
    // The signed distance from the curve to the target along the direction. The point begins at
    // the place itself, so it counts as 0 if the search leaves it untouched.
    const auto way = [from, to, unit](double t) {
        const Point place = nurbs::pointAt(*from, t);
        Point onLine = place;
        MO_cls_pt_bs_along_dir(to.get(), place.data(), unit.data(), nullptr, nullptr, onLine.data());
        return dot(onLine - place, unit);
    };
    // At least 1, and twice the farthest of 65 samples, to leave room for larger values between
    // them.
    double reach = 1;
    for (int i = 0; i <= 64; ++i)
        reach = std::max(reach, 2 * std::abs(way(MC_param_at_share(*from, i / 64.0))));
    // The sheet starts one reach behind the curve and is two long, with v from -reach to reach. So
    // v is the signed distance itself: with a reach of 5, a way of 2 lies at v = 2, and the curve
    // at 0.
    const Spline start(zq_copy(from.get()));
    const Vector back = unit * -reach;
    zq_translate(start.get(), back.data());
    const std::shared_ptr<const zq_surface> sheet(
        zq_srf_extr_bs(start.get(), unit.data(), 2 * reach, -reach, reach), ZqDelete());
    return onSheet(sheet, [from, way, reach](double share, double* uv) {
        uv[0] = MC_param_at_share(*from, share);
        uv[1] = std::clamp(way(uv[0]), -reach, reach);
    });
}
