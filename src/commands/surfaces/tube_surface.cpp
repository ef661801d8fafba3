#include "commands/surfaces/tube_surface.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/sweeps/tube.h"

namespace {

const CommandRow row(TubeSurface::kNumber, kMakesSurfaces, makeCommand<TubeSurface>);

}  // namespace

int TubeSurface::run() {
    const MoMultiContact chain(rail);
    const ZqOwned<zq_spline> along = chain.spaceCurve();
    if (!along || radius.samples.empty()) return NoRail;
    const zq_spline* law = radius.samples.size() > 1 ? radius.buildSpline(chain.isClosedSmooth()) : nullptr;
    const RailWays ways(*along);
    const auto radiusAt = [&](double t) {
        double value = radius.samples[0].value;
        if (law) zq_eval_bs_0(std::clamp(ways.shareAt(t), law->start(), law->end()), law, &value);
        return value;
    };
    return show(surface, MO_tube_surface(*along, radiusAt, {tolerance, isSingleSpan}).release(),
                "tubeSurface")
               ? 0
               : NoTube;
}
