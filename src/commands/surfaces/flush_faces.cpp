#include "commands/surfaces/flush_faces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <set>
#include <unordered_set>

#include "commands/fillets/parted_edges.h"
#include "commands/trim/further_faces.h"
#include "geometry/trims/selectors.h"
#include "nurbs/evaluate/places.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

std::set<CutPart> partsCutOff(const DrawnCurves& drawn) {
    const std::unordered_set<const MO_Curve_on_Surface*> all(drawn.begin(), drawn.end());
    std::set<CutPart> parts;
    for (const MO_Curve_on_Surface* line : drawn)
        if (line) MO_add_parts_cut_off(line, all, parts);
    return parts;
}

bool isOutsideGone(const std::set<CutPart>& parts) {
    return std::ranges::any_of(parts, [](const CutPart& part) { return !part.isInsideGone(); });
}

/// Users have kept these where the others lie in them.
std::unordered_set<const Dag_node*> leftWhole(const DrawnCurves& drawn) {
    std::unordered_set<const Dag_node*> faces;
    for (const MO_Curve_on_Surface* line : drawn)
        if (line && !MO_cos_is_trim_boundary(line) && !MO_has_left_trim(line) && !MO_runs_along_border(line))
            faces.insert(line->surfaceNode);
    return faces;
}

/// All along it, the other body lies on both sides, or on none.
bool isIdle(const UvCurve& line, const MetSurface& ground, AmongCutters& amongCutters) {
    const zq_surface& surface = *ground.its.surface;
    const double aside = 10 * ground.flush->tolerance;
    const auto placeAt = [&](double share) {
        const Point uv =
            nurbs::pointAt(*line.spline, std::lerp(line.spline->start(), line.spline->end(), share));
        return std::pair(nurbs::pointAt(surface, uv[0], uv[1]), nurbs::normalAt(surface, uv[0], uv[1]));
    };
    return std::ranges::all_of(std::array{0.1, 0.5, 0.9}, [&](double share) {
        constexpr double kStep = 0.01;
        const auto [place, normal] = placeAt(share);
        Vector across = cross(normal, placeAt(share + kStep).first - place);
        if (!across.normalize()) return false;
        const auto isBehind = amongCutters.isBehind(ground, place + aside * across);
        return isBehind && isBehind == amongCutters.isBehind(ground, place - aside * across);
    });
}

}  // namespace

void MO_choose_larger(const MetBody& first, const MetBody& second, const FlushPairs& pairs,
                      double tolerance) {
    if (pairs.empty()) return;
    const std::set<CutPart> offFirst = partsCutOff(first.drawn), offSecond = partsCutOff(second.drawn);
    if (offFirst.empty() && offSecond.empty()) return;
    const bool isFirstLarger = isOutsideGone(offFirst) && !isOutsideGone(offSecond);
    const auto areKept = leftWhole(isFirstLarger ? second.drawn : first.drawn);
    for (const auto& [inFirst, inSecond] : pairs) {
        MetSurface &its = first.faces[inFirst], &others = second.faces[inSecond];
        if (areKept.contains((isFirstLarger ? others : its).its.node)) continue;
        its.flush = {isFirstLarger, tolerance}, others.flush = {!isFirstLarger, tolerance};
    }
}

void MO_leave_out_idle_lines(std::vector<MetSurface>& faces, AmongCutters& amongCutters) {
    for (MetSurface& face : faces) {
        if (!face.flush) continue;
        UvCurves drawn;
        std::vector<size_t> cutters;
        for (size_t i = 0; i < face.drawn.size(); ++i) {
            if (isIdle(face.drawn[i], face, amongCutters)) continue;
            drawn.push_back(std::move(face.drawn[i]));
            cutters.push_back(face.cutters[i]);
        }
        face.drawn = std::move(drawn), face.cutters = std::move(cutters);
    }
}
