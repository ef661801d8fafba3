#include "shapes/networks/strips.h"

#include <map>
#include <vector>

#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/records.h"
#include "shapes/joints/boolean_sum.h"

namespace curvenet {
namespace {

/// A whole side of a face, and which way it runs along the edge.
struct Beside {
    int face, side;
    bool isReversed;
};

}  // namespace

void shareKnots(const Graph& graph, std::span<const NetworkFace> surfaces) {
    std::map<std::pair<const zq_spline*, std::array<double, 2>>, std::vector<Beside>> edges;
    for (size_t f = 0; f < surfaces.size(); ++f)
        for (int side = 0; surfaces[f].surface && side < 4; ++side)
            if (const std::vector<Part>& parts = graph.faces[f].sides[side].parts; parts.size() == 1)
                edges[{graph.edges[parts[0].edge].curve.get(), {parts[0].from, parts[0].to}}].push_back(
                    {static_cast<int>(f), side, parts[0].isReversed});

    for (const int alongV : {0, 1}) {
        qx::Groups<int> rows(surfaces.size());
        for (const auto& [edge, its] : edges)  // opposite sides run against each other round their faces
            if (its.size() == 2 && its[0].side % 2 == alongV && its[1].side == (its[0].side + 2) % 4 &&
                its[0].isReversed != its[1].isReversed)
                rows.join(its[0].face, its[1].face);
        std::map<int, std::vector<zq_surface*>> strips;
        for (size_t f = 0; f < surfaces.size(); ++f)
            if (surfaces[f].surface)
                strips[rows.of(static_cast<int>(f))].push_back(surfaces[f].surface.get());
        std::vector<std::vector<zq_surface*>> all;
        for (auto& [first, strip] : strips) all.push_back(std::move(strip));
        qxUtil::parallelFor(all.size(), 1, [&](size_t i) {
            const auto make = alongV ? MS_make_compatible_V : MS_make_compatible_U;
            const auto knotsOf = [&](zq_surface * its) -> auto& {
                return (alongV ? its->v : its->u).knots;
            };
            zq_surface* const first = all[i][0];  // it gathers the knots, and then hands them out
            for (const bool isGathered : {false, true})
                for (zq_surface* its : all[i])
                    if (its != first && make(its, first) == 0 && isGathered)
                        knotsOf(its) = knotsOf(first);  // to the last bit
        });
    }
}

}  // namespace curvenet
