/*
 * Sweeps a profile about an axis into a surface, as a plain turn or, with a pitch, as a helix.
 */
#include "geometry/engines/revolve.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"

ZqOwned<zq_surface> MO_revolve_surface(const zq_spline& profile, const RevolveAxis& axis,
                                       const RevolveSweep& sweep, double tolerance) {
    qxLinear::Vector direction = axis.direction;
    // Endless or equal angles, or an axis without a direction, give null.
    const bool isTurn = std::isfinite(sweep.from) && std::isfinite(sweep.to) && sweep.from != sweep.to;
    if (!isTurn || !direction.normalize()) return nullptr;
    const double* const point = axis.point.data();
    ZqOwned<zq_surface> surface(
        std::abs(sweep.pitch) <= ZQ_tol_dist
            ? zq_srf_rev_seg_fit(&profile, point, direction.data(), sweep.from, sweep.to)
            : zq_srf_rev_seg_fit_helix(&profile, point, direction.data(), sweep.pitch, sweep.from, sweep.to,
                                       tolerance));
    // The larger degree is taken, so v is only ever raised: a wanted 5 over 2 gives 5, a wanted 1
    // leaves 2.
    if (surface)
        zq_srf_up_mu_mv(surface.get(), surface->u.degree, std::max<int>(sweep.degree, surface->v.degree));
    return surface;
}
