#include "commands/construction/skin_tool.h"

#include <algorithm>
#include <numeric>

#include "commands/registry.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/sweep.h"

namespace {

const CommandRow row(SkinTool::kNumber, kMakesSurfaces, makeCommand<SkinTool>);

/// Of v, where the skin passes its section.
double shareOf(const zq_spline& section, const zq_surface& skin) {
    const qxLinear::Point middle = nurbs::pointAt(section, std::midpoint(section.start(), section.end()));
    double uv[2] = {skin.u.start(), skin.v.start()};
    zq_cls_pt_srf(&skin, middle.data(), uv);
    return (uv[1] - skin.v.start()) / (skin.v.end() - skin.v.start());
}

}  // namespace

template class CommandOf<SkinTool>;

int SkinTool::run() {
    const std::vector<MoMultiContact> chains = chainsOf(sections);
    if (chains.size() < 2) return TooFewSections;
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<zq_spline*> all;
    for (const MoMultiContact& chain : chains) {
        all.push_back(curves.emplace_back(chain.spaceCurve()).get());
        if (!all.back()) return NoSurface;
    }
    MC_turn_alike(all);
    ZqOwned<zq_surface> made = MO_skin_surface({all.begin(), all.end()}, *this);
    if (!made) return NoSurface;
    meetEnds(*made, chains, all);
    showAll(surfaces, MS_parts_between_creases(std::move(made), tolerances.angle), "skin");
    gather(group, {surfaces.begin(), surfaces.end()}, "Skin");
    return 0;
}

void SkinTool::meetEnds(zq_surface& made, const std::vector<MoMultiContact>& chains,
                        const std::vector<zq_spline*>& curves) {
    gap = angle = curvature = 0;
    if (isClosed) return;
    std::vector<JointTask> tasks;
    for (const bool atEnd : {false, true}) {
        const JointOrder order = atEnd ? atLast : atFirst;
        const MoMultiContact& chain = atEnd ? chains.back() : chains.front();
        if (order == JointOrder::Position || !chain.anyOnSurface()) continue;
        if (MO_is_point(atEnd ? *curves.back() : *curves.front())) continue;
        const SurfaceEdge edge{true, atEnd};
        const Joint beside = jointBeside(chainAsNeighbour({chain.begin(), chain.end()}), made, edge);
        if (beside) tasks.push_back({edge, beside, order});
    }
    if (tasks.empty()) return;
    std::optional<std::array<double, 2>> room;
    if (curves.size() > 2) room = {shareOf(*curves[1], made), 1 - shareOf(*curves.end()[-2], made)};
    JointDeviation wanted = tolerances.joint();
    wanted.gap = tolerances.apart;
    const JointAlignment joined = MO_join_sweep(
        made, tasks, wanted, std::max({tolerances.mostSpans, made.u.spans, made.v.spans}), room);
    gap = joined.left.gap, angle = joined.left.angle, curvature = joined.left.curvature;
}
