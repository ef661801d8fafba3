#include "commands/surfaces/accelerated_surface.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/evaluate/places.h"
#include "shapes/sweeps/accelerated.h"

namespace {

const CommandRow row(AcceleratedSurface::kNumber, kMakesSurfaces, makeCommand<AcceleratedSurface>);

qxLinear::Vector normalAt(const zq_surface& ground, const zq_spline& line, double t) {
    const qxLinear::Point uv = nurbs::pointAt(line, t);
    return nurbs::normalAt(ground, uv.x(), uv.y());
}

}  // namespace

int AcceleratedSurface::run() {
    const MoMultiContact chain(contacts);
    if (!chain.isComplete()) return NoCurves;
    AcceleratedOptions options;
    options.length = length, options.setback = setback;
    options.gap = tolerance, options.angle = get_continuity_angle_tolerance(),
    options.curvature = get_curvature_tolerance();
    std::vector<ZqOwned<zq_surface>> made;
    SurfaceEnds ends;
    bool isBehind = chain[0].instance().isFlipped();
    qxLinear::Vector last;
    for (const MoContact& contact : chain) {
        const zq_spline* line = contact.uvCurve();
        const zq_surface* ground = contact.surface(true);
        if (!line || !ground) return NoCurves;
        // One side of the whole chain, whichever way the surfaces face
        if (dot(last, normalAt(*ground, *line, line->start())) < 0) isBehind = !isBehind;
        last = normalAt(*ground, *line, line->end());
        options.isLeft = isBehind == isTurned;
        options.turn = qxLinear::toRadians(isBehind ? -turn : turn);
        Accelerated part = MO_accelerated_surface(*ground, *line, options);
        if (!part.surface) return NoSurface;
        made.push_back(std::move(part.surface));
        SurfaceEnd& own = ends[contact.node()];
        own.curves.push_back({std::move(part.start)});
        own.behind.emplace_back(part.behind[0], part.behind[1]);
    }
    if (!showAll(surfaces, std::move(made), "accelerated")) return NoSurface;
    gather(group, {surfaces.begin(), surfaces.end()}, "Accelerated_Group");

    showEnds(starts, std::move(ends), setback == 0 ? EndTrim::None : trim);
    return 0;
}
