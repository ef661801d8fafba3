#include "commands/surfaces/accelerated_surface.h"

#include <map>
#include <utility>

#include "commands/registry.h"
#include "commands/trim/stage.h"
#include "commands/trim/trim_surface.h"
#include "construction/contacts/contact_chain.h"
#include "scene/records.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/sweeps/accelerated.h"

namespace {

const CommandRow row(AcceleratedSurface::kNumber, kMakesSurfaces, makeCommand<AcceleratedSurface>);

struct Left {
    UvCurves curves;
    std::vector<std::pair<double, double>> behind;  ///< what stays of the surface
};

}  // namespace

int AcceleratedSurface::run() {
    const MoMultiContact chain(contacts);
    if (!chain.isComplete()) return NoCurves;
    AcceleratedOptions options;
    options.length = length, options.turn = qxLinear::toRadians(turn), options.setback = setback;
    options.gap = tolerance, options.angle = get_continuity_angle_tolerance(),
    options.curvature = get_curvature_tolerance();
    std::vector<ZqOwned<zq_surface>> made;
    std::map<Dag_node*, Left> left;
    for (const MoContact& contact : chain) {
        const zq_spline* line = contact.uvCurve();
        const zq_surface* ground = contact.surface(true);
        if (!line || !ground) return NoCurves;
        // One side of the whole chain, whichever way the surfaces face
        options.isLeft = contact.instance().isFlipped() == isTurned;
        Accelerated part = MO_accelerated_surface(*ground, *line, options);
        if (!part.surface) return NoSurface;
        made.push_back(std::move(part.surface));
        Left& own = left[contact.node()];
        own.curves.push_back({std::move(part.start)});
        own.behind.emplace_back(part.behind[0], part.behind[1]);
    }
    if (!showAll(surfaces, std::move(made), "accelerated")) return NoSurface;
    gather(group, {surfaces.begin(), surfaces.end()}, "Accelerated_Group");

    std::vector<Output<MO_Curve_on_Surface*>> before = std::exchange(starts, {}), shown;
    for (auto& [node, own] : left) {
        if (trim == Trim::None || setback == 0) break;
        std::vector<Output<MO_Curve_on_Surface*>> here;
        std::erase_if(before, [&](const auto& curve) {
            const bool isHere = curve.value && curve->surfaceNode == node;
            if (isHere) here.push_back(curve);
            return isHere;
        });
        showOn(node, here, std::move(own.curves));
        shown.insert(shown.end(), here.begin(), here.end());
        // Once it is trimmed there, the trim follows the curves by itself.
        const bool isTrimmed =
            std::ranges::any_of(here, [&](const auto& curve) { return MO_is_trimmed_along(node, curve); });
        if (trim == Trim::Surfaces && !isTrimmed) mo_trim_node_with_picks(node, TrimSide::Keep, own.behind);
    }
    starts = std::move(before);
    keepFirst(0, starts);
    starts = std::move(shown);
    return 0;
}
