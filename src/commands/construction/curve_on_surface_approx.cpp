/*
 * Turns a chain of curves on surfaces into curves in space. Each contact's parameter curve is
 * fitted in space on its surface, and the results are combined, merged, split at corners and
 * rebuilt piece by piece with the degree and spans asked for.
 */
#include "commands/construction/curve_on_surface_approx.h"

#include "commands/registry.h"
#include "nurbs/curves/curves.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "shapes/rebuild/curvature_rebuild.h"

namespace {

const CommandRow row(CurveOnSurfaceApprox::kNumber, kPlainCommand, makeCommand<CurveOnSurfaceApprox>);

/// As near as it comes with so many spans. Null without a length.
zq_spline* rebuiltNearest(const zq_spline* piece, AM_Rebuild how, double* off) {
    constexpr int kAttempts = 40;
    zq_spline* rebuilt = nullptr;
    // Each refusal for want of spans makes the tolerance half as large again: 0.005 becomes
    // 0.0075, then 0.01125.
    for (int i = 0; i < kAttempts && AM_curvature_rebuild(piece, &rebuilt, how, off) == REBUILD_NEEDS_SPANS;
         ++i)
        how.tolerance *= 1.5;
    return rebuilt;
}

}  // namespace

template class CommandOf<CurveOnSurfaceApprox>;

int CurveOnSurfaceApprox::run() {
    const MoMultiContact contacts(chain);
    if (!contacts.isValid() || !contacts[0].isOnSurface()) return NoChain;
    // Half of the tolerance for what lies on the surfaces, half for fewer spans.
    const double half = tolerance / 2;
    ZqOwned<zq_curve> whole;
    for (const MoContact& contact : contacts) {
        const zq_spline* uvCurve = contact.uvCurve();
        const zq_surface* surface = contact.surface(true);
        zq_curve* drawn = uvCurve && surface ? zq_crv_fit_bs_uv(uvCurve, surface, half) : nullptr;
        if (!drawn) return NoCurve;
        if (!whole) {
            whole.reset(drawn);
            continue;
        }
        zq_crv_combine(whole.get(), drawn);
        zq_delete(&drawn);
    }
    // Merging goes before splitting, so that pieces end at corners and not wherever two contacts
    // met smoothly.
    zq_crv_bs_merge(0, whole.get());
    zq_crv_split_bs_G1(whole.get());

    std::vector<ZqOwned<zq_spline>> made;
    double most = 0;
    bool areAllMade = true;
    zq_for_ring(whole->first, [&](const zq_spline* piece) {
        double off = 0;
        zq_spline* const rebuilt =
            rebuiltNearest(piece, {.degree = degree, .mostSpans = maxSpans, .tolerance = half}, &off);
        areAllMade &= rebuilt != nullptr;
        made.emplace_back(rebuilt), most = std::max(most, off);
    });
    // Checked before anything is shown, so a failed piece leaves the curves of the last run alone.
    if (!areAllMade) return NoCurve;
    deviation = half + most;
    if (!showAll(curves, std::move(made), "cos_approx")) return NoCurve;
    // With a tolerance of 0.01, the sum of both stages may reach 0.0101 before it counts as off.
    return deviation > tolerance * 1.01 ? StaysOff : 0;
}
