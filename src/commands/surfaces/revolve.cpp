#include "commands/surfaces/revolve.h"

#include <cmath>

#include "commands/registry.h"
#include "geometry/transforms.h"

namespace {

const CommandRow row(Revolve::kNumber, "Revolve", kKeepsDirection | kRestoresDirections,
                     makeCommand<Revolve>);

}  // namespace

int Revolve::validate() const {
    const bool isProfileTurned = !profiles.empty() && (points.empty() || points.size() == 2);
    if (!isProfileTurned && !isArc()) return -3;
    if (points.size() != 2 && !(qxLinear::Vector(direction).length() > qxLinear::epsilonTol)) return -6;
    return CommandOf::validate();
}

RevolveAxis Revolve::axis() const {
    if (points.size() == 2) {
        const qxLinear::Point from = (*points[0])->position();
        return {from, (*points[1])->position() - from};
    }
    const qxLinear::AffineMatrix toWorld =
        axisNode ? DagNodeInstance(*axisNode).worldMatrix() : qxLinear::AffineMatrix();
    return {qxLinear::Point(point) * toWorld, qxLinear::Vector(direction) * toWorld};
}

ZqOwned<zq_surface> Revolve::turn(const zq_spline& profile, const RevolveAxis& about, int32_t piece) const {
    RevolveSweep part = *this;
    part.from = std::lerp(from, to, static_cast<double>(piece) / pieces);
    part.to = std::lerp(from, to, static_cast<double>(piece + 1) / pieces);
    ZqOwned<zq_surface> surface = MO_revolve_surface(profile, about, part, tolerance);
    if (!surface || pitch == 0) return surface;
    const qxLinear::Vector climb =
        qxLinear::Normal(about.direction) * (pitch * (part.from - from) / (2 * std::numbers::pi));
    qxLinear::AffineMatrix up;
    up.translate(climb);
    double matrix[4][4];
    up.get(matrix);
    MO_transform_zq_surface(matrix, surface.get());
    return surface;
}

int Revolve::run() {
    const RevolveAxis about = axis();
    ZqOwned<zq_spline> arc;
    std::vector<const zq_spline*> curves;
    for (const Input<MoContact>& profile : profiles) curves.push_back(profile->xyzCurve(true));
    if (isArc()) {
        std::array<qxLinear::Point, 5> places;
        for (size_t i = 0; i < places.size(); ++i) places[i] = (*points[i])->position();
        arc = MO_revolve_profile_arc(places, about, arcFrom, arcTo);
        curves.push_back(arc.get());
    }
    std::vector<ZqOwned<zq_surface>> made;
    for (const zq_spline* curve : curves)
        for (int32_t piece = 0; piece < pieces; ++piece) {
            if (curve) made.push_back(turn(*curve, about, piece));
            if (!curve || !made.back()) return 1;
        }
    return showAll(surfaces, std::move(made), "revolve") ? 0 : 1;
}
