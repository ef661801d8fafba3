/*
 * Carries curves drawn over a flat box to the parameters of a surface, the sides of the box going
 * to the ends of the parameter ranges. A point's shares of the box are taken either as shares of
 * those ranges or as shares of length along the surface's parameter lines. The first is done on
 * the control points, and its result also tells which stretches of the curve lie in the domain.
 * The second solves for the place at single points and fits a new curve to them, stretch by
 * stretch.
 */
#include "shapes/regions/surface_mapping.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/fitting/within_edges.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/regions/uv_clip.h"

// Keeps the divisions in shareAt away from zero. Only the size of a side counts, so a box may run
// backwards: with minU 5 and maxU 1, a point at 4 has the share 0.25.
bool MappedBox::isUsable() const {
    constexpr double kNarrowest = 1e-6;
    const auto isAxis = [](int axis) { return axis >= 0 && axis <= 2; };
    return isAxis(axisU) && isAxis(axisV) && std::abs(maxU - minU) >= kNarrowest &&
           std::abs(maxV - minV) >= kNarrowest;
}

// Looks for the u that divides its line of constant v by shareU, and the v that divides its line
// of constant u by shareV. As each line depends on the other parameter, the two are solved in
// turn, starting from plain shares of the ranges. False when a line can't be divided or 100 rounds
// don't settle; `uv` is then left as it was.
bool MS_arclen_params_at_fractions(const zq_surface& surface, double shareU, double shareV, double tolerance,
                                   double* uv) {
    constexpr int kMostSteps = 100;
    double at[2] = {std::lerp(surface.u.start(), surface.u.end(), shareU),
                    std::lerp(surface.v.start(), surface.v.end(), shareV)};
    // In a pole lines have no length: there, shares are those of lines right beside it.
    constexpr double kBeside = 1e-7;
    // Only the choice of the line is moved inwards. The parameters found on it are not, so a
    // result may still lie on the very edge.
    const auto besidePoles = [](const zq_surface::Direction& d, double t) {
        const double beside = kBeside * (d.end() - d.start());
        return std::clamp(t, d.start() + beside, d.end() - beside);
    };
    ZqOwned<zq_spline> line;
    // Along the line of constant v, then along that of constant u there, until neither has a way to go.
    for (int step = 0; step < kMostSteps; ++step) {
        double moved = 0;
        for (const bool v : {false, true}) {
            const zq_surface::Direction& along = v ? surface.v : surface.u;
            // The u just found already picks the line for v. The former line is released into the
            // call, and reset takes over the one that comes back.
            line.reset(v ? zq_bs_srf_u(besidePoles(surface.u, at[0]), &surface, line.release())
                         : zq_bs_srf_v(besidePoles(surface.v, at[1]), &surface, line.release()));
            double t = at[v];
            int error = 0;
            zq_crvp_fract_bs(line.get(), v ? shareV : shareU, tolerance, nullptr, &t, &error);
            if (error) return false;
            // Measured as a share of the range, so that u and v weigh alike and one tolerance fits
            // both.
            moved = std::max(moved, std::abs(t - at[v]) / (along.end() - along.start()));
            at[v] = t;
        }
        if (moved <= tolerance) return std::copy_n(at, 2, uv), true;
    }
    return false;
}

namespace {

using Share = std::array<double, 2>;

Share shareAt(const double* point, const MappedBox& box) {
    return {(point[box.axisU] - box.minU) / (box.maxU - box.minU),
            (point[box.axisV] - box.minV) / (box.maxV - box.minV)};
}

/// By its parameters the surface is as the box is, so the control points tell all.
ZqOwned<zq_spline> mappedEvenly(const zq_spline& curve, const zq_surface& surface, const MappedBox& box) {
    ZqOwned<zq_spline> mapped(zq_copy(&curve));
    for (int i = 0; i < mapped->cvCount(); ++i) {
        double* cv = mapped->cv(i);
        // Control points are stored multiplied by their weight: a share of 0.25 on a range 0 to 8
        // gives u = 2, and with weight 2 the stored number is 4.
        const double weight = curve.weight(i);
        const Share share = shareAt(nurbs::controlPoint(curve, i).data(), box);
        cv[0] = weight * std::lerp(surface.u.start(), surface.u.end(), share[0]);
        cv[1] = weight * std::lerp(surface.v.start(), surface.v.end(), share[1]);
        cv[2] = 0;
    }
    zq_boxdel(mapped.get());
    return mapped;
}

// An estimate from 9 by 9 places of how far a step in u or v goes in space. Dividing by it turns a
// tolerance in space into one in parameters.
double largestSpeed(const zq_surface& surface) {
    constexpr int kSteps = 8;
    double most = 0;
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; j <= kSteps; ++j) {
            double P[3], Pu[3], Pv[3];
            zq_eval2_1(std::lerp(surface.u.start(), surface.u.end(), double(i) / kSteps),
                       std::lerp(surface.v.start(), surface.v.end(), double(j) / kSteps), &surface, P, Pu,
                       Pv);
            most = std::max({most, std::hypot(Pu[0], Pu[1], Pu[2]), std::hypot(Pv[0], Pv[1], Pv[2])});
        }
    return most;
}

/// Of a part that lies within the box.
ZqOwned<zq_spline> mappedByLength(const zq_spline& curve, const CurveStretch& part, const zq_surface& surface,
                                  const MappedBox& box, double tolerance) {
    const double speed = largestSpeed(surface);
    // Also true when the speed is no number; the divisions below need it above 0.
    if (!(speed > 0)) return nullptr;
    const double domain = std::max(surface.u.end() - surface.u.start(), surface.v.end() - surface.v.start());
    // A tenth of the tolerance, taken from space to parameters and then to a share of the larger
    // range: 0.01 at speed 10 and range 2 gives 0.00005.
    const double near = std::max(0.1 * tolerance / speed / domain, 1e-12);
    const auto placeAt = [&](double t, double* uv) {
        double point[3];
        if (zq_eval_bs_0(t, &curve, point) != 0) return false;
        const Share share = shareAt(point, box);
        uv[2] = 0;
        // Rounding at the ends of a stretch may put a share just outside of 0 to 1, where no
        // length could be found for it.
        return MS_arclen_params_at_fractions(surface, std::clamp(share[0], 0.0, 1.0),
                                             std::clamp(share[1], 0.0, 1.0), near, uv);
    };
    constexpr double kFit = 0.25;  // of the tolerance: the rest is for what leaves the surface
    // The curve's own knots go along as joints, since its smoothness may break there. With
    // tolerance 0.01 and speed 10, the fit may use 0.00025 of the 0.001 in parameters, which
    // leaves 0.00075 as room below.
    auto polygon =
        nurbs::fitFunction({.value = placeAt,
                            .from = part.from,
                            .to = part.to,
                            .joints = {curve.knots.begin() + curve.degree, curve.knots.end() - curve.degree}},
                           kFit * tolerance / speed);
    if (!polygon) return nullptr;
    // What fills its box stays on the surface, also where that closes: it runs along the seam, and not over it.
    const double room = (1 - kFit) * tolerance / speed;
    ZqOwned<zq_spline> mapped(nurbs::asSpline(std::move(*polygon)));
    nurbs::keepWithin(*mapped, 0, surface.u.start(), surface.u.end(), room);
    nurbs::keepWithin(*mapped, 1, surface.v.start(), surface.v.end(), room);
    return mapped;
}

}  // namespace

std::optional<UvCurves> MO_map_onto_surface(const zq_spline& curve, const zq_surface& surface,
                                            const MappedBox& box, bool byLength, double tolerance) {
    // No value means that the mapping failed or the input was unfit; an empty list means that no
    // stretch of the curve lies in the domain.
    if (!box.isUsable() || !nurbs::isSound(&curve) || curve.dim != 3) return std::nullopt;
    const ZqOwned<zq_spline> mapped = mappedEvenly(curve, surface, box);
    UvCurves found;
    // Stretches found on the even mapping serve by length too: in both, the box's sides go to the
    // ends of the domain, and the copy keeps the curve's parameters.
    for (const CurveStretch& part : MO_uv_stretches_in_domain(mapped.get(), &surface)) {
        ZqOwned<zq_spline> its = byLength ? mappedByLength(curve, part, surface, box, tolerance)
                                          : ZqOwned<zq_spline>(zq_bs_trim(part.from, part.to, mapped.get()));
        // One failed stretch gives up the whole result, so the caller never gets a curve with a
        // part silently left out.
        if (!its) return std::nullopt;
        found.push_back({std::move(its)});
    }
    return found;
}
