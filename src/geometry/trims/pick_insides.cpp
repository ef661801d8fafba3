#include "geometry/trims/pick_insides.h"

#include <algorithm>
#include <iterator>

#include "geometry/trims/cut.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/replay.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/uv_regions.h"

/// Of each region, whether any of the curves has it on its inside. Earlier trims may have parted it from all of them.
static std::vector<bool> areInsideAny(const Dag_node* surface, const TrimCut& cut) {
    const auto insidesOf = [](const TrimCut& its) {
        std::vector<size_t> numbers;
        for (size_t i = 0; i < its.curves.size(); ++i)
            std::ranges::copy(its.regionsInside(i), std::back_inserter(numbers));
        return numbers;
    };
    std::vector<bool> areInside(cut.regions.size(), false);
    for (const size_t region : insidesOf(cut)) areInside[region] = true;
    const std::vector<size_t> apart = cut.regionsApart();
    if (apart.empty()) return areInside;
    const TrimCut whole(surface, nullptr, cut.curves);
    const std::vector<size_t> insides = insidesOf(whole);
    for (const size_t region : apart) areInside[region] = cut.liesIn(region, whole, insides);
    return areInside;
}

bool isCutBeside(const Dag_node* surface, int stage, const std::vector<MO_Curve_on_Surface*>& curves,
                 bool areInsidesGone) {
    const auto before = trimFacesAt(surface, stage - 1), after = trimFacesAt(surface, stage);
    if ((before && !before->ring) || !after || !after->ring) return false;
    const TrimCut cut(surface, before ? before->ring.get() : nullptr, curves);
    std::vector<nurbs::Region> left;
    zq_for_ring(after->ring.get(), [&](const zq_face* face) { left.emplace_back(face); });
    const std::vector<bool> areInside = areInsideAny(surface, cut);
    for (size_t i = 0; i < cut.regions.size(); ++i) {
        double u, v;
        if (!region_shapes::findInside(cut.regions[i].get(), u, v)) continue;
        const bool isLeft =
            std::ranges::any_of(left, [&](const nurbs::Region& face) { return face.contains(u, v, 0); });
        if (isLeft == (areInside[i] == areInsidesGone)) return false;
    }
    return true;
}

bool liesOnSide(const Dag_node* surface, const std::vector<MO_Curve_on_Surface*>& curves, bool isInside) {
    const auto left = trimFacesAt(surface, DAG_get_trim_face_list(surface));
    if (left && !left->ring) return false;
    const TrimCut cut(surface, left ? left->ring.get() : nullptr, curves);
    const std::vector<bool> areInside = areInsideAny(surface, cut);
    double there = 0, all = 0;
    for (size_t i = 0; i < cut.regions.size(); ++i) {
        all += cut.areaOf(i);
        if (areInside[i] == isInside) there += cut.areaOf(i);
    }
    constexpr double kUnseen = 0.01;
    return there > (1 - kUnseen) * all;
}

TrimStatus trimAgainBeside(Dag_node* surface, int stage, const std::vector<MO_Curve_on_Surface*>& curves,
                           bool areInsidesGone) {
    TrimReplay replay(surface);
    replay.cutTo(stage - 1);
    if (replay.leavesNothing()) return TrimStatus::NothingCutOff;
    const TrimCut cut(surface, replay.faces(), curves);
    const std::vector<bool> areInside = areInsideAny(surface, cut);
    TrimWish wish{TrimSide::Discard, {}};
    for (size_t i = 0; i < cut.regions.size(); ++i)
        if (double u, v;
            areInside[i] == areInsidesGone && region_shapes::findInside(cut.regions[i].get(), u, v))
            wish.points.emplace_back(u, v);
    for (MO_Curve_on_Surface* curve : curves)
        if (!MO_cos_is_trim_boundary(curve) || int(curve->trimStage) + 1 != stage)
            wish.further.push_back(curve);
    const bool isThere = stage <= DAG_get_trim_face_list(surface);
    return replaceTrimStages(surface, stage, isThere ? 1 : 0, {&wish, 1});
}
