#include "commands/construction/skin_tool.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/registry.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/fillets/ring_pairs.h"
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

/// What a skin runs on into. None where that isn't asked for, or the chain lies on nothing.
Joint besideOf(const MoMultiContact& chain, JointOrder order) {
    return order == JointOrder::Position || !chain.anyOnSurface() ? Joint() : contactsOf(chain);
}

/// Between two rings, sections leave what ends there straight on: joints that only turn them would let them run askew round a bend.
void leaveStraight(zq_surface& tube, const Joint (&ends)[2]) {
    const int count = tube.u.cvCount(), last = tube.v.cvCount() - 1;
    if (last != 3) return;
    struct Section {
        qxLinear::Point at[2];
        qxLinear::Vector off[2];
    };
    std::vector<Section> sections(count);
    qxLinear::Vector middleWay;
    double turn = 0;
    for (int i = 0; i < count; ++i) {
        Section& its = sections[i];
        const auto knot = tube.u.knots.begin() + i;
        const double middle = std::accumulate(knot, knot + tube.u.degree, 0.) / tube.u.degree,
                     share = std::clamp((middle - tube.u.start()) / (tube.u.end() - tube.u.start()), 0., 1.);
        for (const int end : {0, 1}) its.at[end] = nurbs::controlPoint(tube, i, end * last);
        const qxLinear::Vector way = its.at[1] - its.at[0];
        middleWay += way / count;
        for (const int end : {0, 1}) {
            its.off[end] = end ? -way : way;
            constexpr double kBeside = 1e-6;  // where a pipe closes, it ends in two directions
            for (const double near : {share, share < 0.5 ? share + kBeside : share - kBeside})
                if (const auto ground = ends[end] ? ends[end].at(near, JointOrder::Tangent) : std::nullopt;
                    ground && ground->beyond.length2() > 0)
                    its.off[end] = ground->beyond;
            its.off[end].normalize();
        }
        turn += std::acos(std::clamp(-dot(its.off[0], its.off[1]), -1., 1.)) / count;
    }
    if (!middleWay.normalize()) return;
    // As long as those of an arc. Lengths that change evenly with the places leave no edge where arcs of the rings meet.
    const double share = 1 / (3 * std::pow(std::cos(turn / 4), 2));
    for (int i = 0; i < count; ++i)
        for (const int end : {0, 1}) {
            const Section& its = sections[i];
            const double leg = share * dot(its.at[1] - its.at[0], middleWay);
            double* const cv = tube.cv(i, end ? last - 1 : 1);
            const qxLinear::Point to = its.at[end] + its.off[end] * leg;
            for (int c = 0; c < 3; ++c) cv[c] = to[c] * (tube.rational ? cv[3] : 1);
        }
    zq_boxdel(&tube);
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
    const Joint ends[] = {besideOf(chains.front(), atFirst), besideOf(chains.back(), atLast)};
    const bool areRings = chains.size() == 2 && !isClosed && (ends[0] || ends[1]) && chains[0].isClosed() &&
                          chains[1].isClosed();
    const RingPair pair = areRings ? MS_pair_rings(contactsOf(chains[0]), contactsOf(chains[1]))
                                   : RingPair{.mayLeaveStraight = false};
    const bool isTube = pair.mayLeaveStraight;
    if (isTube) {
        if (pair.isOpposite) zq_bs_dir_rev(all[1]);
        MC_begin_alike(all);
    } else {
        MC_turn_alike(all);
    }
    ZqOwned<zq_surface> made = MO_skin_surface({all.begin(), all.end()}, *this);
    if (!made) return NoSurface;
    meetEnds(*made, ends, all, isTube);
    showAll(surfaces, MS_parts_between_creases(std::move(made), tolerances.angle), "skin");
    gather(group, {surfaces.begin(), surfaces.end()}, "Skin");
    return 0;
}

void SkinTool::meetEnds(zq_surface& made, const Joint (&ends)[2], const std::vector<zq_spline*>& curves,
                        bool isTube) {
    gap = angle = curvature = 0;
    if (isClosed) return;
    std::vector<JointTask> tasks;
    Joint beside[2];
    for (const bool atEnd : {false, true}) {
        if (!ends[atEnd] || MO_is_point(atEnd ? *curves.back() : *curves.front())) continue;
        const SurfaceEdge edge{true, atEnd};
        beside[atEnd] = jointBeside(ends[atEnd], made, edge);
        if (beside[atEnd]) tasks.push_back({edge, beside[atEnd], atEnd ? atLast : atFirst});
    }
    if (tasks.empty()) return;
    if (isTube) leaveStraight(made, beside);
    std::optional<std::array<double, 2>> room;
    if (curves.size() > 2) room = {shareOf(*curves[1], made), 1 - shareOf(*curves.end()[-2], made)};
    JointDeviation wanted = tolerances.joint();
    wanted.gap = tolerances.apart;
    const JointAlignment joined = MO_join_sweep(
        made, tasks, wanted, std::max({tolerances.mostSpans, made.u.spans, made.v.spans}), room);
    gap = joined.left.gap, angle = joined.left.angle, curvature = joined.left.curvature;
}
