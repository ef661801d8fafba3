#include "commands/surfaces/tube_surface.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/transform.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/segments.h"
#include "shapes/sweeps/tube.h"
#include "warps/rest_box.h"

namespace {

const CommandRow row(TubeSurface::kNumber, kMakesSurfaces, makeCommand<TubeSurface>);

}  // namespace

template class CommandOf<TubeSurface>;

int TubeSurface::run() {
    const MoMultiContact chain(rail);
    ZqOwned<zq_spline> along = chain.spaceCurve();
    if (!along || radius.samples.empty()) return NoRail;
    along.reset(MC_without_rests(*along));
    // Built as its rail was drawn, a tube turns with it, and so does what lies on it.
    qxLinear::AffineMatrix drawn = qxWarp::drawnSpace(rail[0]->instance().worldMatrix());
    if (drawn.det3x3() < 0) drawn.scale(1, 1, -1);  // its outside stays outside in a mirror
    double toWorld[4][4], fromWorld[4][4];
    drawn.get(toWorld), drawn.inverse()->get(fromWorld);
    zq_transform(along.get(), fromWorld);
    const bool isRing = chain.isClosedSmooth();
    MO_ValueLaw radii = isRing ? radius.onRing() : radius;
    const zq_spline* law = radii.samples.size() > 1 ? radii.buildSpline(isRing) : nullptr;
    const RailWays ways(*along);
    const auto radiusAt = [&](double t) {
        double value = radius.samples[0].value;
        if (law) zq_eval_bs_0(std::clamp(ways.shareAt(t), law->start(), law->end()), law, &value);
        return value;
    };
    ZqOwned<zq_surface> tube = MO_tube_surface(*along, radiusAt, {tolerance, isSingleSpan});
    if (tube) zq_transform(tube.get(), toWorld);
    return show(surface, tube.release(), "tubeSurface") ? 0 : NoTube;
}
