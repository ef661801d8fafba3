#include "commands/surfaces/revolve.h"

#include <cmath>

#include "commands/registry.h"
#include "geometry/transforms.h"

namespace {

const CommandRow row(Revolve::kNumber, "Revolve", kKeepsDirection | kRestoresDirections,
                     makeCommand<Revolve>);

}  // namespace

int Revolve::validate() const {
    if (profiles.empty()) return -3;
    if (!(qxLinear::Vector(direction).length() > qxLinear::epsilonTol)) return -6;
    return CommandOf::validate();
}

int Revolve::run() {
    const RevolveAxis axis{qxLinear::Point(point), qxLinear::Vector(direction)};
    std::vector<ZqOwned<zq_surface>> made;
    for (const Input<MoContact>& profile : profiles) {
        const zq_spline* curve = profile->xyzCurve(true);
        if (!curve) return 1;
        for (int32_t piece = 0; piece < pieces; ++piece) {
            RevolveSweep part = sweep;
            part.from = std::lerp(sweep.from, sweep.to, static_cast<double>(piece) / pieces);
            part.to = std::lerp(sweep.from, sweep.to, static_cast<double>(piece + 1) / pieces);
            made.push_back(MO_revolve_surface(*curve, axis, part, tolerance));
            if (!made.back()) return 1;
            if (sweep.pitch == 0) continue;
            const double climb = sweep.pitch * (part.from - sweep.from) / (2 * std::numbers::pi);
            qxLinear::Vector up = axis.direction;
            up.normalize();
            double shift[4][4] = {{1, 0, 0, 0},
                                  {0, 1, 0, 0},
                                  {0, 0, 1, 0},
                                  {up.x() * climb, up.y() * climb, up.z() * climb, 1}};
            MO_transform_zq_surface(shift, made.back().get());
        }
    }
    return showAll(surfaces, std::move(made), "revolve") ? 0 : 1;
}
