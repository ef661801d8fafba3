#include "animation/clusters/rebuilt_curves.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "animation/clusters/moved_shapes.h"
#include "application/undo.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"

namespace {

constexpr double kLengthTolerance = 1e-6;  // of the whole

/// So many percentages as the rebuilt curve has vertices. Along its length they are what they were.
std::vector<double> percentagesOn(const zq_spline& rebuilt, const zq_spline& former,
                                  const std::vector<double>& percentages) {
    const auto [least, most] = std::ranges::minmax(percentages);
    if (least == most) return std::vector<double>(rebuilt.cvCount(), least);
    const ZqOwned<zq_spline> before(zq_bs_copy(&former)), now(zq_bs_copy(&rebuilt));
    for (int i = 0; i < before->cvCount(); ++i) {
        const double at[] = {percentages[i], 0, 0, 1};
        std::copy_n(at, before->stride(), before->cv(i));
    }
    const double tolerance = kLengthTolerance * zq_len_bs(&rebuilt, kLengthTolerance);
    const int steps = 4 * now->cvCount();
    std::vector<double> parameters, values(3 * (steps + 1));
    std::vector<const double*> points;
    for (int i = 0; i <= steps; ++i) {
        double t = former.start(), s = rebuilt.start(), value[4] = {};
        zq_crvp_fract_bs(&former, double(i) / steps, tolerance, nullptr, &t);
        zq_crvp_fract_bs(&rebuilt, double(i) / steps, tolerance, nullptr, &s);
        zq_eval_bs_0(t, before.get(), value);
        values[3 * i] = value[0];
        parameters.push_back(s), points.push_back(&values[3 * i]);
    }
    std::vector<double> all;
    if (zq_bs_lsq_fit_1(now.get(), steps + 1, points.data(), parameters.data()) != 0) return all;
    constexpr double kNone = 1e-3;  // a fit leaves as much where nothing moved
    for (int i = 0; i < now->cvCount(); ++i) {
        const double share = now->cv(i)[0];
        all.push_back(std::abs(share) < kNone ? 0 : share);
    }
    return all;
}

}  // namespace

std::vector<Cl_FormerCurve> CL_former_curves(const Cl_Shape& shape, const std::vector<Cl_Grid>& grids) {
    std::vector<Cl_FormerCurve> all;
    for (const Cl_Grid& grid : grids) {
        if (grid.kind != ITEM_CURVE_CV) continue;
        Cl_FormerCurve& its = all.emplace_back();
        its.curve.reset(zq_bs_copy(static_cast<const zq_spline*>(grid.geometry)));
        for (const Cl_Pre_tm& frame : shape.frames) {
            Cl_FormerCurve::Mover mover{frame.cluster, false, {}};
            for (int i = 0; frame.vertices && i < grid.columns; ++i) {
                void* const vertex = grid.vertex(i % grid.ownColumns, 0);
                const Cl_Share* share = CL_find_share(CL_get_percent(grid.kind, vertex), frame.cluster);
                mover.percentages.push_back(share ? share->percentage : 0);
                mover.hadVertices |= CL_find_member(frame.cluster, grid.kind, vertex) != nullptr;
            }
            if (frame.vertices) its.movers.push_back(std::move(mover));
        }
    }
    return all;
}

std::vector<std::pair<void*, std::vector<CL_Following>>> CL_followed_by_rebuilt(
    const Cl_Shape& shape, const std::vector<Cl_FormerCurve>& before, const std::vector<Cl_Grid>& grids) {
    std::vector<std::pair<void*, std::vector<CL_Following>>> all;
    if (before.size() != grids.size() || VO_undo_is_active()) return all;  // they come back as members
    const std::unordered_set<const void*> former(shape.order.begin(), shape.order.end());
    for (size_t n = 0; n < grids.size(); ++n) {
        const Cl_Grid& grid = grids[n];
        if (grid.kind != ITEM_CURVE_CV) continue;
        const size_t first = all.size();
        for (int i = 0; i < grid.ownColumns; ++i) all.push_back({grid.vertex(i, 0), {}});
        if (std::any_of(all.begin() + first, all.end(),
                        [&](const auto& each) { return former.contains(each.first); })) {
            all.resize(first);
            continue;
        }
        for (const bool hadVertices : {true, false})  // members bring the vertex to others
            for (const Cl_FormerCurve::Mover& mover : before[n].movers) {
                if (mover.hadVertices != hadVertices) continue;
                const std::vector<double> now = percentagesOn(*static_cast<const zq_spline*>(grid.geometry),
                                                              *before[n].curve, mover.percentages);
                for (int i = 0; i < std::min(grid.ownColumns, int(now.size())); ++i)
                    all[first + i].second.push_back({mover.cluster, now[i], hadVertices});
            }
    }
    return all;
}
