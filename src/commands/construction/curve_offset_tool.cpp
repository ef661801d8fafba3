#include "commands/construction/curve_offset_tool.h"

#include <algorithm>

#include "commands/registry.h"
#include "commands/results_of.h"
#include "nurbs/rings.h"

namespace {

const CommandRow row(CurveOffsetTool::kNumber, kDrawsOnSurfaces, makeCommand<CurveOffsetTool>);

std::vector<ZqOwned<zq_spline>> piecesOf(const zq_curve* curve) {
    std::vector<ZqOwned<zq_spline>> pieces;
    if (curve)
        zq_for_ring(curve->first, [&](const zq_spline* piece) { pieces.emplace_back(zq_bs_copy(piece)); });
    return pieces;
}

}  // namespace

/// What can't be offset any more keeps its last results.
int CurveOffsetTool::run() {
    const std::vector<MoMultiContact> chains = chainsOf(curves, curveCounts);
    if (chains.empty()) return NoChains;
    bool areAllMade = true;
    deviation = 0;
    for (size_t i = 0; i < chains.size(); ++i) {
        const double by = i < flips.size() && flips[i] ? -distance : distance;
        areAllMade &= offset(chains[i], static_cast<int32_t>(2 * i), by);
        if (bothSides) areAllMade &= offset(chains[i], static_cast<int32_t>(2 * i + 1), -by);
    }
    removeOthers(static_cast<int32_t>(2 * chains.size()));
    gatherSides(bothSides);
    return areAllMade ? 0 : NotAllMade;
}

bool CurveOffsetTool::offset(const MoMultiContact& chain, int32_t key, double by) {
    double off = 0;
    const auto measured = [&](ZqOwned<zq_curve> made) {
        if (made) deviation = std::max(deviation, off);
        return piecesOf(made.get());
    };
    if (const zq_surface* surface = chain.commonSurface()) {
        const ZqOwned<zq_spline> uvCurve = chain.uvCurve();
        const MO_CosOffset how{
            .distance = by, .tolerance = tolerance, .connection = connection, .cutLoops = cutLoops};
        UvCurves made;
        if (uvCurve)
            for (ZqOwned<zq_spline>& piece :
                 measured(MO_cos_offset_spline(uvCurve.get(), *surface, how, &off)))
                made.push_back({std::move(piece)});
        return !made.empty() && command_fields::showFor(key, onSurfaces, onSurfacesOf, [&](auto& its) {
            return showOn(chain[0].node(), its, std::move(made));
        });
    }
    const ZqOwned<zq_spline> curve = chain.spaceCurve();
    if (!curve) return false;
    MC_Offset how{.distance = by,
                  .normal = normal,
                  .tolerance = tolerance,
                  .connection = connection,
                  .cutLoops = cutLoops,
                  .cornerRadius = cornerRadius};
    sides.choose(key / 2, *curve, chain[0].instance().worldMatrix(), findsPlane, how);
    std::vector<ZqOwned<zq_spline>> made = measured(MC_offset_bs(curve.get(), how, &off));
    return !made.empty() && command_fields::showFor(key, results, resultsOf, [&](auto& its) {
        return showAll(its, std::move(made), "offset");
    });
}

/// A second side that isn't wanted any more goes, and what belongs to chains that are gone.
void CurveOffsetTool::removeOthers(int32_t keys) {
    const auto remove = [&](auto& made, std::vector<int32_t>& madeOf) {
        const std::vector<int32_t> all = madeOf;
        for (const int32_t key : all)
            if (key >= keys || (key % 2 && !bothSides))
                command_fields::showFor(key, made, madeOf, [&](auto& its) {
                    keepFirst(0, its);
                    return true;
                });
    };
    remove(results, resultsOf), remove(onSurfaces, onSurfacesOf);
}
