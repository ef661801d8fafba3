// A ball that touches three sides has one way to roll. All feet lie on the circle in which it touches the tube that it leaves behind:
// the arc through them is the fillet's section.
#include "shapes/fillets/bridge.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/fillets/ball_paths.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/fillets/surface_fillets.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The ball that touches the bridge here, and the sides as nearly as one can tell from their tangent planes.
std::optional<BallContact> startOn(const BallTask& task, int face, double u, double v) {
    constexpr double kInside = 1e-7;
    BallContact contact;
    // The face and place on the third side are settled first, because the estimates for both other
    // sides start from this foot and its normal.
    contact.faces[2] = face, contact.uv[2][0] = u, contact.uv[2][1] = v;
    Foot& under = contact.feet[2];
    if (!task.third->footAt(face, contact.uv[2], under) || task.beyond(contact, 2) > kInside)
        return std::nullopt;
    double radii[2] = {};
    // Each of the two sides gets a radius of its own, found by turns: the foot nearest to the
    // present centre gives a radius, and that radius moves the centre. It begins at radius 0, with
    // the centre on the bridge itself.
    for (const int i : {0, 1}) {
        constexpr int kSteps = 8;
        for (int step = 0; step < kSteps; ++step) {
            const auto foot = task.side(i).nearest(under.at + radii[i] * under.normal, HUGE_VAL);
            if (!foot || !task.side(i).footAt(foot->face, foot->uv, contact.feet[i])) return std::nullopt;
            contact.faces[i] = foot->face;
            std::copy_n(foot->uv, 2, contact.uv[i]);
            const Vector& normal = contact.feet[i].normal;
            // Both feet are one radius from the same centre, so under.at - foot.at = r * (normal -
            // under.normal). Multiplied by the foot's normal this yields r. With the bridge's
            // normal upright and a wall 3 away whose normal points back, it is 3 / (1 - 0) = 3.
            // Normals that agree make the divisor 0, which the next check turns away, as it does
            // negative radii and NaN.
            radii[i] = dot(under.at - contact.feet[i].at, normal) / (1 - dot(under.normal, normal));
            if (!(radii[i] > 0) || !std::isfinite(radii[i])) return std::nullopt;
        }
    }
    // The two radii need not agree yet, so their mean is no more than a guess, which is handed to
    // place before the contact is returned.
    contact.radius = (radii[0] + radii[1]) / 2;
    contact.middle = under.at + contact.radius * under.normal;
    // All feet stay as far from the centre as each other.
    Vector ahead = cross(contact.feet[0].normal - under.normal, contact.feet[1].normal - under.normal);
    if (!ahead.normalize() || task.place({contact.middle, ahead}, 0, contact) == BallStep::End)
        return std::nullopt;
    return contact;
}

// Tries a grid of 25 places on each face, its middle first, and takes the first ball that is
// found. Shares are turned into parameters by the face's domain: 0.3 of 0 to 10 is 3.
std::optional<BallContact> startOf(const BallTask& task) {
    constexpr std::array kShares = {0.5, 0.3, 0.7, 0.1, 0.9};
    for (int face = 0; face < task.third->count(); ++face)
        for (const double u : kShares)
            for (const double v : kShares) {
                const double *from = task.third->domainStart(face), *to = task.third->domainEnd(face);
                if (const auto contact =
                        startOn(task, face, std::lerp(from[0], to[0], u), std::lerp(from[1], to[1], v)))
                    return contact;
            }
    return std::nullopt;
}

/// Two quintics: together they can go half way round and further. Their speeds agree in the middle.
constexpr int kPoints = 10;
bool sectionOf(const BallContact& contact, double* out) {
    const Vector a = contact.feet[0].at - contact.middle, b = contact.feet[2].at - contact.middle,
                 c = contact.feet[1].at - contact.middle;
    // The order first side, bridge, second side gives the axis its sign, so that turning about it
    // from the first foot passes the bridge before it reaches the second. Feet in one line have no
    // such circle, and the section fails.
    Vector axis = cross(b - a, c - b);
    if (!axis.normalize()) return false;
    const Vector shift = axis * dot(axis, a);  // the circle's own middle
    const Point middle = contact.middle + shift;
    const Vector from = a - shift, to = c - shift;
    const double radius = from.length();
    double angle = std::atan2(dot(cross(from, to), axis), dot(from, to));
    // An arc of more than half a turn comes out of atan2 as negative: 270 degrees as -90. Adding a
    // full turn keeps it on the side where the bridge's foot lies.
    if (angle < 0) angle += 2 * M_PI;
    const auto at = [&](double turn) {
        SectionEnd end;
        const Vector out = std::cos(turn) * from + std::sin(turn) * cross(axis, from);
        end.at = middle + out, end.normal = -out / radius;
        end.into = cross(axis, out) / radius;
        return end;
    };
    Point halves[2][6];
    for (const int i : {0, 1}) {
        SectionEnd ends[] = {at(i * angle / 2), at((i + 1) * angle / 2)};
        // Both ends have to point into their half of the arc, while at() points the way the angle
        // grows.
        ends[1].into = -ends[1].into;
        if (!MS_round_section(ends, radius, SectionOrder::Tangent, halves[i])) return false;
    }
    // The point where the halves meet is left out: halves[0][5] and halves[1][0] are the same. The
    // knot of multiplicity 4 in emptySection puts the curve there by itself, midway between the
    // control points on both sides.
    for (int k = 0; k < kPoints; ++k)
        std::copy_n((k < 5 ? halves[0][k] : halves[1][k - 4]).data(), 3, out + 3 * k);
    return true;
}

ZqOwned<zq_spline> emptySection() {
    ZqOwned<zq_spline> section(zq_bld_bs(3, nullptr, nullptr, 0, 5, kPoints - 5, 0, ZQ_FORM_OPEN));
    for (size_t i = 0; i < section->knots.size(); ++i) section->knots[i] = i < 5 ? 0 : i < 9 ? 0.5 : 1;
    return section;
}

}  // namespace

TouchingFillet MS_bridge_fillet(const FaceSide& first, const FaceSide& second, const FaceSide& bridge,
                                const BridgeOptions& options) {
    TouchingFillet fillet;
    BallTask task{first, second};
    // The third side has to be set before startOf, which walks over its faces.
    task.reach = options.reach, task.third = &bridge;
    const auto start = startOf(task);
    if (!start) return fillet;
    const BallPath path = MS_ball_path_through(task, *start);
    if (path.stops.size() < 2) return fillet;
    const auto contactAt = [&](double way) {
        BallContact contact;
        return path.contactAt(task, way, contact) ? std::optional(contact) : std::nullopt;
    };
    const ZqOwned<zq_spline> section = emptySection();
    Sections sections{*section, [&](double way, double* points) {
                          const auto contact = contactAt(way);
                          return contact && sectionOf(*contact, points);
                      }};
    sections.from = path.from(), sections.to = path.to(), sections.closed = path.isClosed;
    fillet.surface = fitSections(sections, {options.gap, options.angle, 0.01}, options.mostSpans).surface;
    if (!fillet.surface) return fillet;
    fillet.isClosed = path.isClosed;
    // Taken from the path's stops, not from places between them.
    const auto [least, most] =
        std::ranges::minmax(path.stops, {}, [](const BallPath::Stop& stop) { return stop.contact.radius; });
    fillet.radii[0] = least.contact.radius, fillet.radii[1] = most.contact.radius;
    for (const int i : {0, 1}) {
        ContactWay way = MS_contact_way(task, path, i);
        way.tolerance = options.gap;
        fillet.contacts[i] = MS_fillet_contacts(way, fillet.isRough);
        std::erase_if(fillet.contacts[i], [](const FilletContact& contact) { return !contact.line; });
    }
    // The line on the bridge is fitted apart from the surface, through the third feet of the same
    // balls. If that fails, the surface is still returned and bridge stays null.
    nurbs::FittedFunction line;
    line.value = [&](double way, double* out) {
        const auto contact = contactAt(way);
        if (contact) std::copy_n(contact->feet[2].at.data(), 3, out);
        return contact.has_value();
    };
    line.from = path.from(), line.to = path.to(), line.periodic = path.isClosed;
    if (auto polygon = nurbs::fitFunction(line, options.gap))
        fillet.bridge.reset(nurbs::asSpline(std::move(*polygon), line.periodic));
    return fillet;
}
