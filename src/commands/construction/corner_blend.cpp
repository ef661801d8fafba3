#include "commands/construction/corner_blend.h"

#include "commands/registry.h"
#include "geometry/world_copies.h"
#include "shapes/fillets/corner.h"

namespace {

const CommandRow row(CornerBlend::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<CornerBlend>);

}  // namespace

void endAt(SurfaceEnd& end, CornerCut cut) {
    end.curves.push_back({std::move(cut.line)});
    end.behind.emplace_back(cut.behind[0], cut.behind[1]);
}

int CornerBlend::run() {
    if (blends.size() + base.size() != 4 || base.size() > 1) return WrongCount;
    std::vector<ZqOwned<zq_surface>> shapes;
    for (const auto* inputs : {&blends, &base})
        for (Dag_node* node : *inputs)
            if (!shapes.emplace_back(MO_copy_world_surface(node))) return NoCorner;
    std::vector<const zq_surface*> sides;
    for (const auto& shape : shapes) sides.push_back(shape.get());
    CornerOptions options;
    options.order = JointOrder(continuity), options.meetsBase = meetsBase;
    options.setback = setback, options.planarRows = planarRows;
    options.tolerances = {tolerance, get_continuity_angle_tolerance(), get_curvature_tolerance()};
    ClosedCorner corner = MS_close_corner(std::span(sides).first(blends.size()),
                                          base.empty() ? nullptr : sides.back(), options);
    if (!corner.surface) return corner.fault == CornerFault::NoPatch ? NoPatch : NoCorner;
    const bool isSmooth = corner.left.gap <= tolerance && corner.left.angle <= options.tolerances.angle;
    show(patch, corner.surface.release(), "cornerblend");

    SurfaceEnds ends, baseEnds;
    for (size_t i = 0; i < corner.cuts.size(); ++i) {
        const bool isBase = i == blends.size();
        endAt(isBase ? baseEnds[base[0]] : ends[blends[i]], std::move(corner.cuts[i]));
    }
    showEnds(cuts, std::move(ends), trim);
    showEnds(baseCuts, std::move(baseEnds), baseTrim);
    return isSmooth ? 0 : NotSmooth;
}
