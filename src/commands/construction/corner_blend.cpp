#include "commands/construction/corner_blend.h"

#include <algorithm>

#include "commands/commands.h"
#include "commands/registry.h"
#include "geometry/world_copies.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fillets/corner.h"

namespace {

const CommandRow row(CornerBlend::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<CornerBlend>);

}  // namespace

void endAt(SurfaceEnd& end, CornerCut cut) {
    end.curves.push_back({std::move(cut.line)});
    end.behind.emplace_back(cut.behind[0], cut.behind[1]);
}

bool CornerBlend::shortens(size_t blend) const {
    return trim == Trim::Shorten && !DAG_get_first_trim_region(blends[blend]);
}

/// It shortens surfaces that it reads.
void CornerBlend::declare() {
    command_fields::Things things;
    command_fields::eachThingOf(*this, [&](auto& thing) { things(thing); });
    for (size_t i = 0; i < blends.size(); ++i)
        if (shortens(i)) things.targets.push_back(blends[i].value);
    MO_cmd_set_references(command(), things.constructors, things.targets);
}

int CornerBlend::run() {
    if (blends.size() + base.size() != 4 || base.size() > 1) return WrongCount;
    for (size_t i = 0; i < std::min(former.size(), shortened.size()); ++i) {
        if (!former[i] || (i < blends.size() && former[i] == blends[i].value)) continue;
        shortened[i].takeOver(former[i]), shortened[i].restore(former[i]);
        shortened[i] = {};
    }
    former.assign(blends.begin(), blends.end());
    shortened.resize(blends.size());
    std::vector<ZqOwned<zq_surface>> shapes;
    for (size_t i = 0; i < blends.size(); ++i) {
        shortened[i].takeOver(blends[i]);
        shapes.push_back(shortened[i].inWorld(blends[i]));
    }
    for (Dag_node* node : base) shapes.push_back(MO_copy_world_surface(node));
    std::vector<const zq_surface*> sides;
    for (const auto& shape : shapes) sides.push_back(shape.get());
    if (std::ranges::find(sides, nullptr) != sides.end()) return NoCorner;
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
        CornerCut& cut = corner.cuts[i];
        const bool isBase = i == blends.size();
        if (!isBase && shortens(i) && shortened[i].shorten(blends[i], cut, options.tolerances)) continue;
        if (!isBase) shortened[i].restore(blends[i]);
        if (isBase ? baseTrim == EndTrim::None : trim == Trim::None) continue;
        SurfaceEnd& end = isBase ? baseEnds[base[0]] : ends[blends[i]];
        end.curves.push_back({std::move(cut.line)});
        end.behind.emplace_back(cut.behind[0], cut.behind[1]);
    }
    showEnds(cuts, std::move(ends), trim == Trim::Shorten ? EndTrim::Surfaces : EndTrim(trim));
    showEnds(baseCuts, std::move(baseEnds), baseTrim);
    return isSmooth ? 0 : NotSmooth;
}

void CornerBlend::forget(const void* record) {
    CommandOf::forget(record);
    std::ranges::replace_if(
        former, [=](const Dag_node* node) { return node == record; }, nullptr);
}

int CornerBlend::undo() {
    for (size_t i = 0; i < shortened.size() && i < blends.size(); ++i)
        shortened[i].takeOver(blends[i]), shortened[i].restore(blends[i]);
    return CommandOf::undo();
}
