#include "commands/construction/skin_tool.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/fillets/chain_ways.h"
#include "commands/registry.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/fillets/ring_pairs.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/joints/joint_shares.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/sweep.h"

namespace {

const CommandRow row(SkinTool::kNumber, kPlainCommand, makeCommand<SkinTool>);

/// Of v, where the skin passes its section.
double shareOf(const zq_spline& section, const zq_surface& skin) {
    const qxLinear::Point middle = nurbs::pointAt(section, std::midpoint(section.start(), section.end()));
    double uv[2] = {skin.u.start(), skin.v.start()};
    zq_cls_pt_srf(&skin, middle.data(), uv);
    return (uv[1] - skin.v.start()) / (skin.v.end() - skin.v.start());
}

Joint contactsOf(const MoMultiContact& chain) {
    return chainAsNeighbour({chain.begin(), chain.end()});
}

/// What the skin's edge lies on. Where sections don't go together by their parameters, the skin has them made anew by their lengths.
Joint besideEdge(const MoMultiContact& chain, const ChainWays& ways, const zq_surface& skin,
                 SurfaceEdge edge) {
    const Joint its = contactsOf(chain);
    Joint beside = jointBeside(its, skin, edge);
    constexpr int kPlaces = 16;
    const double v = edge.atEnd ? skin.v.end() : skin.v.start();
    for (int i = 0; beside && i < kPlaces; ++i) {
        const double share = (i + 0.5) / kPlaces;
        const auto ground = beside.at(share, JointOrder::Position);
        const auto place = nurbs::pointAt(skin, std::lerp(skin.u.start(), skin.u.end(), share), v);
        if (!ground || distance(ground->place, place) > ZQ_tol_dist)
            return jointBeside(ways.byLength(its), skin, edge);
    }
    return beside;
}

/// Between two rings, smooth with what they lie on.
SurfaceBlend funnelBetween(const MoMultiContact& first, const MoMultiContact& second, BlendOptions options) {
    const ChainWays ways[] = {ChainWays(first), ChainWays(second)};
    Joint rings[] = {ways[0].byLength(contactsOf(first)), ways[1].byLength(contactsOf(second))};
    const RingPair pair = MS_pair_rings(rings[0], rings[1]);
    MS_bring_together(rings, pair);
    const ZqOwned<zq_spline> line = first.spaceCurve();
    MC_begin_at(*line, ways[0].fractionAt(pair.first));
    options.leavesStraight = pair.mayLeaveStraight, options.isShownRough = true;
    options.firstLine = line.get();
    SurfaceBlend made = MS_blend_joints(rings[0], rings[1], options, {}, true);
    if (made.surface) zq_srf_trns(made.surface.get());
    return made;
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
    const auto orderAt = [&](size_t i, JointOrder asked) {
        return isClosed || !chains[i].anyOnSurface() || MO_is_point(*all[i]) ? JointOrder::Position : asked;
    };
    const std::array orders{orderAt(0, atFirst), orderAt(chains.size() - 1, atLast)};
    const bool isFree = orders == std::array{JointOrder::Position, JointOrder::Position};
    const auto isRing = [&](int i) { return chains[i].isClosed() && !MO_is_point(*all[i]); };
    gap = angle = curvature = 0;
    bool isFolded = false;
    ZqOwned<zq_surface> made;
    if (!isFree && chains.size() == 2 && isRing(0) && isRing(1)) {
        BlendOptions options;
        std::ranges::copy(orders, options.orders), options.tolerances = tolerances.joint();
        SurfaceBlend funnel = funnelBetween(chains[0], chains[1], options);
        gap = funnel.deviation, angle = funnel.turned, isFolded = funnel.isPinched;
        made = std::move(funnel.surface);
        if (made) MO_subdivide_skin(*made, subdivisions);
    }
    if (!made) {
        MC_turn_alike(all);
        made = MO_skin_surface({all.begin(), all.end()}, *this);
        if (made && !isFree) meetEnds(*made, chains, all, orders);
    }
    if (!made) return NoSurface;
    showAll(surfaces, MS_parts_between_creases(std::move(made), tolerances.angle), "skin");
    gather(group, {surfaces.begin(), surfaces.end()}, "Skin");
    constexpr double kNear = 2;  // tolerances
    const bool isSmooth = gap <= kNear * tolerances.apart && angle <= kNear * tolerances.angle;
    return isSmooth && !isFolded ? 0 : IsNotSmooth;
}

void SkinTool::meetEnds(zq_surface& made, const std::vector<MoMultiContact>& chains,
                        const std::vector<zq_spline*>& curves, const std::array<JointOrder, 2>& orders) {
    const ChainWays ways[] = {ChainWays(chains.front()), ChainWays(chains.back())};
    std::vector<JointTask> tasks;
    for (const bool atEnd : {false, true})
        if (const SurfaceEdge edge{true, atEnd}; orders[atEnd] != JointOrder::Position)
            if (Joint beside = besideEdge(atEnd ? chains.back() : chains.front(), ways[atEnd], made, edge))
                tasks.push_back({edge, std::move(beside), orders[atEnd]});
    if (tasks.empty()) return;
    std::optional<std::array<double, 2>> room;
    if (curves.size() > 2) room = {shareOf(*curves[1], made), 1 - shareOf(*curves.end()[-2], made)};
    JointDeviation wanted = tolerances.joint();
    wanted.gap = tolerances.apart;
    const JointAlignment joined = MO_join_sweep(
        made, tasks, wanted, std::max({tolerances.mostSpans, made.u.spans, made.v.spans}), room);
    gap = joined.left.gap, angle = joined.left.angle, curvature = joined.left.curvature;
}
