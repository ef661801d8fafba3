#include "commands/construction/skin_tool.h"

#include "application/tolerances.h"
#include "commands/registry.h"
#include "geometry/joint_neighbours.h"
#include "shapes/curves/turned_alike.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/sweep.h"

namespace {

const CommandRow row(SkinTool::kNumber, kMakesSurfaces, makeCommand<SkinTool>);

}  // namespace

int SkinTool::run() {
    const std::vector<MoMultiContact> chains = chainsOf(sections, sectionCounts);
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
    meetEnds(*made, chains);
    showAll(surfaces, MS_parts_between_creases(std::move(made)), "skin");
    gather(group, {surfaces.begin(), surfaces.end()}, "Skin");
    return 0;
}

void SkinTool::meetEnds(zq_surface& made, const std::vector<MoMultiContact>& chains) {
    gap = angle = curvature = 0;
    if (isClosed) return;
    std::vector<JointTask> tasks;
    for (const bool atEnd : {false, true}) {
        const JointOrder order = atEnd ? atLast : atFirst;
        const MoMultiContact& chain = atEnd ? chains.back() : chains.front();
        if (order == JointOrder::Position || !chain.anyOnSurface()) continue;
        const SurfaceEdge edge{true, atEnd};
        const Joint beside = jointBeside(chainAsNeighbour({chain.begin(), chain.end()}), made, edge);
        if (beside) tasks.push_back({edge, beside, order});
    }
    if (tasks.empty()) return;
    const JointAlignment joined = MO_join_sweep(made, tasks,
                                                {get_max_continuity_gap(), get_continuity_angle_tolerance(),
                                                 get_curvature_tolerance(), 5 * get_curvature_tolerance()},
                                                std::max({get_max_surf_spans(), made.u.spans, made.v.spans}));
    gap = joined.left.gap, angle = joined.left.angle, curvature = joined.left.curvature;
}
