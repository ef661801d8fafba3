#include "commands/trim/ends.h"

#include <algorithm>
#include <utility>

#include "geometry/trims/stages.h"
#include "commands/trim/trim_surface.h"
#include "scene/records.h"

CurvesByNode takeCurves(SurfaceEnds& ends) {
    CurvesByNode curves;
    for (auto& [surface, end] : ends) curves.emplace_back(surface, std::exchange(end.curves, {}));
    return curves;
}

void MO_trim_ends(const SurfaceEnds& ends, std::span<const Output<MO_Curve_on_Surface*>> drawn) {
    for (const auto& [surface, end] : ends) {
        const bool isTrimmed = std::ranges::any_of(drawn, [&](const auto& curve) {
            return curve.value && curve->surfaceNode == surface && MO_is_trimmed_along(surface, curve);
        });
        if (!isTrimmed) mo_trim_node_with_picks(surface, TrimSide::Keep, end.behind);
    }
}
