#include "commands/construction/corner_blend.h"

#include <algorithm>

#include "commands/commands.h"
#include "commands/plain_surfaces.h"
#include "commands/registry.h"
#include "commands/trim/trim_surface.h"
#include "geometry/world_copies.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fillets/corner.h"

namespace {

const CommandRow row(CornerBlend::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<CornerBlend>);

}  // namespace

template class CommandOf<CornerBlend>;

void endAt(SurfaceEnd& end, CornerCut cut) {
    end.curves.push_back({std::move(cut.line)});
    end.behind.emplace_back(cut.behind[0], cut.behind[1]);
}

bool CornerBlend::shortens(size_t blend) const {
    const Dag_node* const node = blends[blend]->node();
    const auto isIt = [=](const DagNodeInstance& other) { return other.node() == node; };
    return trim == Trim::Shorten && !MO_faces_to_draw_with(node, cuts) &&
           std::ranges::count_if(blends, isIt) == 1;
}

int CornerBlend::run() {
    if (blends.size() + base.size() != 4 || base.size() > 1) return WrongCount;
    std::vector<ZqOwned<zq_surface>> shapes;
    for (const DagNodeInstance& blend : blends) {
        ShortenedSurface& its = shortened.of(blend.node());
        its.takeOver();
        shapes.push_back(its.inWorld(blend));
    }
    for (const DagNodeInstance& its : base) shapes.push_back(MO_copy_world_surface(its.node(), its.path()));
    std::vector<const zq_surface*> sides;
    for (const auto& shape : shapes) sides.push_back(shape.get());
    if (std::ranges::find(sides, nullptr) != sides.end()) return NoCorner;
    CornerOptions options;
    options.order = JointOrder(continuity), options.meetsBase = meetsBase;
    options.setback = setback, options.planarRows = planarRows;
    options.tolerances = {tolerances.gap, tolerances.angle, tolerances.curvature};
    ClosedCorner corner = MS_close_corner(std::span(sides).first(blends.size()),
                                          base.empty() ? nullptr : sides.back(), options);
    if (!corner.surface) return corner.fault == CornerFault::NoPatch ? NoPatch : NoCorner;
    const bool isSmooth =
        MO_make_plain(corner.surface.get(), command()->surfaces, {tolerances.gap, tolerances.angle}) &&
        corner.left.gap <= tolerances.gap && corner.left.angle <= tolerances.angle;
    show(patch, corner.surface.release(), "cornerblend");

    // It may have trimmed them before it was to shorten them.
    const auto isCut = [&](const auto& cut) {
        for (size_t i = 0; i < blends.size(); ++i)
            if (cut.value && cut->surfaceNode == blends[i]->node() && shortens(i)) return true;
        return false;
    };
    if (std::ranges::any_of(cuts, isCut)) showEnds(cuts, {}, EndTrim::None);
    SurfaceEnds ends, baseEnds;
    for (size_t i = 0; i < corner.cuts.size(); ++i) {
        CornerCut& cut = corner.cuts[i];
        const bool isBase = i == blends.size();
        Dag_node* const node = isBase ? base[0]->node() : blends[i]->node();
        if (!isBase && shortens(i) && shortened.of(node).shorten(cut, options.tolerances)) continue;
        if (!isBase) shortened.of(node).restore();
        if (isBase ? baseTrim == EndTrim::None : trim == Trim::None) continue;
        SurfaceEnd& end = isBase ? baseEnds[node] : ends[node];
        end.curves.push_back({std::move(cut.line)});
        end.behind.emplace_back(cut.behind[0], cut.behind[1]);
    }
    showEnds(cuts, std::move(ends), trim == Trim::Shorten ? EndTrim::Surfaces : EndTrim(trim));
    showEnds(baseCuts, std::move(baseEnds), baseTrim);
    return isSmooth ? 0 : NotSmooth;
}

int CornerBlend::undo() {
    const int status = CommandOf::undo();
    MO_cmd_delete(command());
    return status;
}
