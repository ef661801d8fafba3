#include "commands/construction/corner_blend.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/commands.h"
#include "commands/plain_surfaces.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "commands/trim/stage_read.h"
#include "commands/trim/trim_surface.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fillets/corner.h"

using qxLinear::Point;

namespace {

const CommandRow row(CornerBlend::kNumber, kDrawsOnSurfaces, makeCommand<CornerBlend>);

/// Fillets are longer than wide.
bool runsInV(const zq_surface& blend) {
    const auto at = [&](double u, double v) {
        Point place;
        zq_eval_srf_0(std::lerp(blend.u.start(), blend.u.end(), u),
                      std::lerp(blend.v.start(), blend.v.end(), v), &blend, place.data());
        return place;
    };
    return distance(at(0.5, 0), at(0.5, 1)) > distance(at(0, 0.5), at(1, 0.5));
}

}  // namespace

template class CommandOf<CornerBlend>;

CornerOfBlends MO_close_corner(std::span<const zq_surface* const> blends, const zq_surface* base,
                               const CornerOptions& options) {
    CornerOfBlends corner{MS_close_corner(blends, base, options), std::vector<bool>(blends.size(), false)};
    // Small ones that end before their corner may still pass each other closely.
    const auto isSmooth = [&](const ClosedCorner& its) {
        return its.surface && its.left.gap <= options.tolerances.gap &&
               its.left.angle <= options.tolerances.angle;
    };
    if (isSmooth(corner) || (!corner.surface && corner.fault != CornerFault::Apart)) return corner;
    std::vector<ZqOwned<zq_surface>> longer;
    std::vector<const zq_surface*> sides;
    for (const zq_surface* blend : blends) {
        longer.emplace_back(zq_copy(blend));
        MO_lengthen_surface(*longer.back(), runsInV(*blend), kCornerGrowth);
        sides.push_back(longer.back().get());
    }
    ClosedCorner further = MS_close_corner(sides, base, options);
    for (size_t i = 0; i < blends.size() && further.surface; ++i)
        if (MS_passes_end(*blends[i], further.cuts[i], false))
            further.surface = nullptr, further.fault = CornerFault::NoPatch;
    if (corner.surface && !isSmooth(further)) return corner;
    static_cast<ClosedCorner&>(corner) = std::move(further);
    for (size_t i = 0; i < blends.size() && corner.surface; ++i)
        corner.grows[i] = MS_passes_end(*blends[i], corner.cuts[i], true);
    return corner;
}

void endAt(SurfaceEnd& end, CornerCut cut) {
    end.curves.push_back({std::move(cut.line)});
    end.behind.emplace_back(cut.behind[0], cut.behind[1]);
}

void TakenPlaces::add(Dag_node* node, const zq_surface& surface, const CornerCut& cut) {
    double uv[3];
    if (zq_eval_bs_0(std::midpoint(cut.line->start(), cut.line->end()), cut.line.get(), uv) != 0) return;
    constexpr double kBeside = 1e-3;
    const zq_surface::Direction &u = surface.u, &v = surface.v;
    const double off[] = {uv[0] - cut.behind[0], uv[1] - cut.behind[1]},
                 step = kBeside / std::hypot(off[0] / (u.end() - u.start()), off[1] / (v.end() - v.start()));
    const std::array place{uv[0] + step * off[0], uv[1] + step * off[1]};
    if (place[0] > u.start() && place[0] < u.end() && place[1] > v.start() && place[1] < v.end())
        m_places.emplace_back(node, place);
}

bool TakenPlaces::areLeft(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) const {
    return std::ranges::any_of(m_places, [&](const auto& its) {
        return LeftAlong(its.first, drawn).isThere(its.second[0], its.second[1]);
    });
}

bool CornerBlend::shortens(size_t blend) const {
    return trim == Trim::Shorten && !MO_faces_read(blends[blend]->node()) && standsOnce(blend);
}

bool CornerBlend::standsOnce(size_t blend) const {
    const Dag_node* const node = blends[blend]->node();
    const auto isIt = [=](const DagNodeInstance& other) { return other.node() == node; };
    return std::ranges::count_if(blends, isIt) == 1;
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
    CornerOfBlends corner = MO_close_corner(std::span(sides).first(blends.size()),
                                            base.empty() ? nullptr : sides.back(), options);
    if (!corner.surface) return corner.fault == CornerFault::NoPatch ? NoPatch : NoCorner;
    bool isSmooth =
        MO_make_plain(corner.surface.get(), command()->surfaces, {tolerances.gap, tolerances.angle}) &&
        corner.left.gap <= tolerances.gap && corner.left.angle <= tolerances.angle &&
        corner.left.curvature <= tolerances.curvature;
    show(patch, corner.surface.release(), "cornerblend");

    // It may have trimmed them before it was to shorten them.
    const auto getsOwnEnd = [&](size_t blend) {
        return corner.grows[blend] ? standsOnce(blend) : shortens(blend);
    };
    const auto isCut = [&](const auto& cut) {
        for (size_t i = 0; i < blends.size(); ++i)
            if (cut.value && cut->surfaceNode == blends[i]->node() && getsOwnEnd(i)) return true;
        return false;
    };
    if (std::ranges::any_of(cuts, isCut)) showEnds(cuts, {}, EndTrim::None);
    SurfaceEnds ends, baseEnds;
    TakenPlaces gone, goneOfBase;
    for (size_t i = 0; i < corner.cuts.size(); ++i) {
        CornerCut& cut = corner.cuts[i];
        const bool isBase = i == blends.size();
        Dag_node* const node = isBase ? base[0]->node() : blends[i]->node();
        if (!isBase && getsOwnEnd(i) &&
            shortened.of(node).shorten(cut, options.tolerances, corner.grows[i] ? kCornerGrowth : 0))
            continue;
        isSmooth &= isBase || !corner.grows[i];
        if (!isBase) shortened.of(node).restore();
        if (isBase ? baseTrim == EndTrim::None : trim == Trim::None) continue;
        (isBase ? goneOfBase : gone).add(node, *shapes[i], cut);
        endAt(isBase ? baseEnds[node] : ends[node], std::move(cut));
    }
    showEnds(cuts, std::move(ends), trim == Trim::Shorten ? EndTrim::Surfaces : EndTrim(trim));
    showEnds(baseCuts, std::move(baseEnds), baseTrim);
    if (!isSmooth) return NotSmooth;
    const bool isLeft = (trim >= Trim::Surfaces && gone.areLeft(cuts)) ||
                        (baseTrim == EndTrim::Surfaces && goneOfBase.areLeft(baseCuts));
    return isLeft ? NotTrimmed : 0;
}

int CornerBlend::undo() {
    const int status = CommandOf::undo();
    MO_cmd_delete(command());
    return status;
}
