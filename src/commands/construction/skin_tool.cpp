#include "commands/construction/skin_tool.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/fillets/chain_on_faces.h"
#include "commands/fillets/chain_ways.h"
#include "commands/fillets/whole_posts.h"
#include "commands/registry.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/fillets/ring_pairs.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/joints/joint_shares.h"
#include "shapes/reading/pinches.h"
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
    return ChainOnFaces(chain).joint();
}

/// How far the joint is at most from where the skin's edge has the same share.
double apartBy(const Joint& beside, const zq_surface& skin, SurfaceEdge edge) {
    constexpr int kPlaces = 16;
    const double v = edge.atEnd ? skin.v.end() : skin.v.start();
    double most = 0;
    for (int i = 0; i < kPlaces; ++i) {
        const double share = (i + 0.5) / kPlaces;
        const auto ground = beside ? beside.at(share, JointOrder::Position) : std::nullopt;
        if (!ground) return HUGE_VAL;
        const auto place = nurbs::pointAt(skin, std::lerp(skin.u.start(), skin.u.end(), share), v);
        most = std::max(most, distance(ground->place, place));
    }
    return most;
}

/// Between its knots the edge passes the joint evenly.
Joint ledAtKnots(const Joint& beside, const zq_surface& skin, SurfaceEdge edge) {
    if (!beside) return {};
    constexpr double kSame = 1e-5;
    std::vector<double> from{0}, to{0};
    const double v = edge.atEnd ? skin.v.end() : skin.v.start();
    for (const double knot : skin.u.knots) {
        const double share = (knot - skin.u.start()) / (skin.u.end() - skin.u.start());
        if (!(share > from.back() && share < 1)) continue;
        from.push_back(share), to.push_back(shareNearest(beside, nurbs::pointAt(skin, knot, v)));
        for (const Crossing& corner : beside.breaks)  // on its other side lies another wall
            if (std::abs(corner.share - to.back()) < kSame) to.back() = corner.share;
        if (!(to.back() > to.end()[-2] && to.back() < 1)) return {};
    }
    from.push_back(1), to.push_back(1);
    return jointLedBetween(beside, from, to);
}

/// What the skin's edge lies on. Where sections don't go together by their parameters, the skin has them by their lengths, and from corner
/// to corner.
Joint besideEdge(const MoMultiContact& chain, const ChainWays& ways, const zq_surface& skin,
                 SurfaceEdge edge) {
    const Joint its = contactsOf(chain);
    Joint nearest;
    double least = HUGE_VAL;
    const auto tryOne = [&](const Joint& beside) {
        const double apart = apartBy(beside, skin, edge);
        if (apart < least) least = apart, nearest = beside;
        return least <= ZQ_tol_dist;
    };
    const Joint own = jointBeside(its, skin, edge);
    if (tryOne(own)) return nearest;
    const Joint byLength = jointBeside(ways.byLength(its), skin, edge);
    if (!tryOne(byLength) && !tryOne(ledAtKnots(own, skin, edge))) tryOne(ledAtKnots(byLength, skin, edge));
    return nearest;
}

/// Its lines cross from section to section, or turn back.
bool isPinchedAlong(const zq_surface& skin) {
    const ZqOwned<zq_surface> turned(zq_srf_copy(&skin));
    zq_srf_trns(turned.get());
    return MS_is_pinched(*turned);
}

/// In place of a ruled skin: its lines leave what both sections lie on smoothly, and bend all the way.
SurfaceBlend bridgeOver(const zq_surface& ruled, const std::vector<MoMultiContact>& chains,
                        BlendOptions options) {
    Joint sides[2];
    for (const bool atEnd : {false, true}) {
        const SurfaceEdge edge{true, atEnd};
        const bool isFree = options.orders[atEnd] == JointOrder::Position;
        sides[atEnd] = isFree ? jointOnEdge(ruled, edge)
                              : besideEdge(chains[atEnd], ChainWays(chains[atEnd]), ruled, edge);
    }
    options.isShownRough = options.staysInWedge = true;
    SurfaceBlend made = MS_blend_joints(sides[0], sides[1], options);
    if (made.surface) zq_srf_trns(made.surface.get());
    return made;
}

/// Through rings, smooth with what the first and the last one lie on.
SurfaceBlend funnelThrough(const std::vector<MoMultiContact>& chains, BlendOptions options, bool isEven) {
    const std::vector<ChainWays> ways(chains.begin(), chains.end());
    std::vector<Joint> rings;
    for (size_t i = 0; i < chains.size(); ++i) {
        // What lies beside the others says nothing about the way through them.
        const bool isEnd = i == 0 || i + 1 == chains.size();
        const ZqOwned<zq_spline> line = chains[i].spaceCurve();
        rings.push_back(ways[i].byLength(isEnd ? contactsOf(chains[i])
                                               : jointOnCurve(*line, line->start(), line->end())));
    }
    const RingRow row = MS_bring_in_row(rings);
    const ZqOwned<zq_spline> line = chains[0].spaceCurve();
    MC_begin_at(*line, ways[0].fractionAt(row.start));
    options.leavesStraight = row.mayLeaveStraight, options.isShownRough = true;
    options.firstLine = line.get();
    SurfaceBlend made = rings.size() == 2 ? MS_blend_joints(rings[0], rings[1], options, {}, true)
                                          : MS_blend_rings(rings, options, isEven);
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
    const auto isPoint = [](const zq_spline* section) { return MO_is_point(*section); };
    const auto isRing = [](const MoMultiContact& chain) { return chain.isClosed(); };
    const bool isBlend = !isFree && std::ranges::none_of(all, isPoint);
    const bool isFunnel = isBlend && std::ranges::all_of(chains, isRing) &&
                          (chains.size() == 2 || (!isLinear && !(tolerance > 0)));
    gap = angle = curvature = 0;
    bool isFolded = false;
    ZqOwned<zq_surface> made;
    const auto take = [&](SurfaceBlend blend) {
        if (!blend.surface) return false;
        gap = blend.deviation, angle = blend.left.angle, curvature = blend.left.curvature,
        isFolded = blend.isPinched;
        made = std::move(blend.surface);
        MO_subdivide_skin(*made, subdivisions);
        return true;
    };
    BlendOptions options;
    std::ranges::copy(orders, options.orders), options.tolerances = tolerances.joint();
    if (!isFunnel || !take(funnelThrough(chains, options, isEven))) {
        MC_turn_alike(all);
        CalmSkin plain = MO_calm_skin({all.begin(), all.end()}, *this);
        made = std::move(plain.surface), isFolded = plain.turnsOver;
        const bool isBridge = isBlend && chains.size() == 2;
        SurfaceBlend bridge = made && isBridge ? bridgeOver(*made, chains, options) : SurfaceBlend();
        const bool isClear = bridge.surface && !bridge.isPinched;
        // A gap may be too narrow for sections that lead aside.
        if (made && !isFree && !isClear) {
            meetEnds(*made, chains, all, orders);
            isFolded = MS_is_pinched(*made);
        }
        if (isClear || (bridge.surface && isPinchedAlong(*made))) take(std::move(bridge));
    }
    if (!made) return NoSurface;
    const WholePosts posts(surfaces);
    showAll(surfaces, MS_parts_between_creases(std::move(made), tolerances.angle), "skin");
    posts.goOn(surfaces);
    gather(group, {surfaces.begin(), surfaces.end()}, "Skin");
    const bool isSmooth = gap <= tolerances.apart && angle <= tolerances.angle;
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
