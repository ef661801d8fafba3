#include "commands/surfaces/tube_surface.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/transform.h"
#include "scene/places/drawn_space.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/segments.h"
#include "shapes/sweeps/tube.h"
#include "warps/rest_box.h"

namespace {

const CommandRow row(TubeSurface::kNumber, kPlainCommand, makeCommand<TubeSurface>);

}  // namespace

template class CommandOf<TubeSurface>;

bool TubeSurface::wouldChangeSides() const {
    return !rail.empty() &&
           (rail[0]->instance().isMirrored() || MO_drawn_to_own(rail[0]->node()) != qxLinear::AffineMatrix());
}

int TubeSurface::run() {
    const MoMultiContact chain(rail);
    ZqOwned<zq_spline> along = chain.spaceCurve();
    if (!along || radius.samples.empty()) return NoRail;
    along.reset(MC_without_rests(*along));
    // Built as its rail was drawn, a tube turns with it, and so does what lies on it.
    const DagNodeInstance first = rail[0]->instance();
    qxLinear::AffineMatrix drawn =
        qxWarp::drawnSpace(areSidesAsSeen() ? first.worldMatrix() : MO_drawn_to_world(first));
    const bool isMirrored = drawn.det3x3() < 0;
    if (isMirrored && areSidesAsSeen()) drawn.scale(1, 1, -1);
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
    auto [tube, deviation] = MO_tube_surface(*along, radiusAt, {tolerance, isSingleSpan});
    if (tube) zq_transform(tube.get(), toWorld);
    if (tube && isMirrored && !areSidesAsSeen())
        MO_turn_surface(tube.get(), UvChange::ReverseU);  // its outside stays outside
    if (!show(surface, tube.release(), "tubeSurface")) return NoTube;
    return deviation > tolerance * 1.01 ? StaysOff : 0;
}
