// Stages that have nothing to do with each other are cut at once.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "geometry/trims/cut.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/uv_regions.h"

/// Holes of one stage, and how far they reach. A stencil has no curves.
struct TrimReplay::HoleStage {
    int number;
    TrimStage value;
    std::vector<MO_Curve_on_Surface*> curves;
    zq_mmbox box;
};

/// The holes of a stencil that has all of the surface around them; else none.
static std::vector<const zq_boundary*> holesOf(const TrimFaces& stencil) {
    const zq_face* const face = stencil.ring.get();
    const zq_boundary* const outline = face && face->next == face ? zq_outermost(face) : nullptr;
    const auto isWithin = [](const zq_tedge* edge) { return zq_te_on_srf_e(edge) < 0; };
    if (!outline || zq_find_in_ring(outline->first, isWithin)) return {};
    std::vector<const zq_boundary*> holes = zq_ring_members<const zq_boundary>(face->outer);
    std::erase(holes, outline);
    return holes;
}

/// Nothing has happened to what it is cut along since it was picked, but that some has moved. `cutAgain` knows of all else: of curves that
/// have come or lie elsewhere, and of regions that lay beside others by then.
static bool hasOnlyMoved(const std::vector<trim_selector>& picks,
                         const std::vector<MO_Curve_on_Surface*>& curves) {
    std::unordered_set<const MO_Curve_on_Surface*> known;
    for (const trim_selector& pick : picks) {
        if (pick.edges.empty() || !MO_lies_as_picked(pick) || MO_is_trim_window_open(pick)) return false;
        for (const trim_selector::Edge& edge : pick.edges) known.insert(edge.curve);
    }
    return std::ranges::all_of(curves, [&](const MO_Curve_on_Surface* curve) {
        return known.contains(curve) && !DAG_is_ground_inside(curve) && !MO_is_left_behind(curve);
    });
}

/// The stages from this one on that discard what their curves enclose, each in a place of its own.
std::vector<TrimReplay::HoleStage> TrimReplay::holesFrom(int stage, int last) const {
    constexpr double kMargin = 0.005;  // lest one reaches for its neighbour to close a gap: rings have none
    constexpr double kRingMargin = 1e-6;
    double d[4];
    if (stage > last || leavesNothing() || zq_domain(surface(), d) != 0) return {};
    const double size = std::min(d[2] - d[0], d[3] - d[1]);
    const auto isRing = [=](const MO_Curve_on_Surface* curve) {
        double start[4] = {}, end[4] = {};
        zq_eval_bs_0(curve->spline->start(), curve->spline, start);
        zq_eval_bs_0(curve->spline->end(), curve->spline, end);
        return std::hypot(end[0] - start[0], end[1] - start[1]) <= kRingMargin * size;
    };
    std::vector<std::vector<MO_Curve_on_Surface*>> curves(last + 1);
    for (MO_Curve_on_Surface* curve : MO_trim_boundaries(m_surface))
        if (static_cast<int>(curve->trimStage) < last) curves[curve->trimStage + 1].push_back(curve);
    std::vector<HoleStage> stages;
    for (; stage <= last; ++stage) {
        HoleStage next{stage, *record->stages[stage - 1], std::move(curves[stage]), {}};
        const bool isStencil = next.value.isStencil;
        if (next.curves.empty() != isStencil || next.value.picks.empty() != isStencil ||
            next.value.side != TrimSide::Discard || !hasOnlyMoved(next.value.picks, next.curves))
            break;
        zq_set_box_init(&next.box, 2);
        if (isStencil) {
            const std::vector<const zq_boundary*> holes = holesOf(*next.value.faces);
            if (holes.empty()) break;
            for (const zq_boundary* hole : holes) zq_box_box_join(&next.box, zq_box(hole), &next.box, 2);
        } else {
            next.value.faces = nullptr;
        }
        MO_trim_follow(next.value.picks);
        for (const MO_Curve_on_Surface* curve : next.curves)
            zq_box_box_join(&next.box, zq_box(curve->spline), &next.box, 2);
        const double margin = size * (std::ranges::all_of(next.curves, isRing) ? kRingMargin : kMargin);
        for (const int axis : {0, 1}) next.box.min[axis] -= margin, next.box.max[axis] += margin;
        const auto reachesTo = [&](const HoleStage& other) {
            return zq_box_box_meet(&other.box, &next.box, 2) != 0;
        };
        if (std::ranges::any_of(stages, reachesTo)) break;
        stages.push_back(std::move(next));
        if (!stages.back().value.divisions.empty()) break;  // later ones cut its parts
    }
    return stages;
}

/// Cuts stencils out at once, which takes a time that grows with them and not with their square. False, with nothing changed, where it
/// isn't plain that each takes away what it would alone.
bool TrimReplay::cutOutTogether(std::span<const HoleStage> stages) {
    std::vector<const zq_spline*> outlines;
    for (const HoleStage& stage : stages)
        for (const zq_boundary* hole : holesOf(*stage.value.faces))
            zq_for_ring(hole->first, [&](const zq_tedge* edge) {
                zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                            [&](const zq_spline* piece) { outlines.push_back(piece); });
            });
    const ZqOwnedFaces whole(faces() ? nullptr : zq_face_srf(surface()));
    std::vector<UvRegion> regions =
        MO_uv_regions(faces() ? faces() : whole.get(), outlines, MO_trim_gap(m_surface));
    std::vector<bool> isCutting(outlines.size() + 1, false);
    isCutting[0] = true;
    for (const UvRegion& region : regions)
        zq_for_ring_edges(region.get(),
                          [&](zq_tedge* edge) { isCutting[std::abs(std::exchange(edge->mark, 0))] = true; });
    if (std::ranges::find(isCutting, false) != isCutting.end()) return false;

    const size_t before = regions.size();
    std::erase_if(regions, [&](const UvRegion& region) {
        const auto isBeyond = [&](const HoleStage& stage) {
            return zq_find_in_ring(region.get(), [&](const zq_face* face) {
                return !zq_box_Xin(zq_box(face->outer), &stage.box, 2);
            });
        };
        const auto stage = std::ranges::find_if_not(stages, isBeyond);
        double u, v;
        return stage != stages.end() && (!zq_uv_f_act(region.get(), &u, &v, 100 * ZQ_tol_knot) ||
                                         !nurbs::Region(stage->value.faces->ring.get()).contains(u, v, 0));
    });
    if (regions.empty() || before - regions.size() < stages.size()) return false;
    setFaces(MO_join_uv_regions(std::move(regions)));
    return true;
}

/// The same for those that have their curves.
bool TrimReplay::cutTogether(std::span<HoleStage> stages) {
    std::vector<MO_Curve_on_Surface*> curves;
    double gap = 0;
    for (const HoleStage& stage : stages) {
        std::ranges::copy(stage.curves, std::back_inserter(curves));
        gap = std::max(gap, stage.value.gap);
    }
    TrimCut cut(m_surface, faces(), std::move(curves), gap);
    if (!cut.idleCurves().empty() || !cut.regionsApart().empty()) return false;

    std::vector<bool> isHole(cut.regions.size(), false);
    std::vector<std::pair<trim_selector*, std::vector<size_t>>> found;
    for (HoleStage& stage : stages)
        for (trim_selector& pick : stage.value.picks) {
            const std::vector<size_t>& its = found.emplace_back(&pick, cut.regionsOf(pick)).second;
            const auto isWithin = [&](size_t number) {
                return !zq_find_in_ring(cut.regions[number].get(), [&](const zq_face* face) {
                    return !zq_box_Xin(zq_box(face->outer), &stage.box, 2);
                });
            };
            if (its.empty() || !std::ranges::all_of(its, isWithin)) return false;
            for (const size_t number : its) isHole[number] = true;
        }
    if (std::ranges::find(isHole, false) == isHole.end()) return false;

    std::vector<const trim_selector*> picks;
    for (const auto& [pick, numbers] : found) cut.remember(*pick, numbers), picks.push_back(pick);
    std::vector<size_t> left;
    for (size_t i = 0; i < cut.regions.size(); ++i)
        if (!isHole[i]) left.push_back(i);
    setFaces(cut.take(left));
    for (CurveRole& role : cut.rolesAlong(m_faces->ring.get(), picks, 1)) {
        role.trimStage = role.curve->trimStage;
        roles.push_back(role);
    }
    for (HoleStage& stage : stages)
        record->stages[stage.number - 1] = std::make_shared<const TrimStage>(std::move(stage.value));
    return true;
}

/// All of them are stencils, or none is. Where they can't be cut together, halves of them may.
bool TrimReplay::cutHoles(std::span<HoleStage> stages) {
    if (stages.empty()) return true;
    if (stages.size() == 1) return cutAgain(stages[0].number);
    if (stages[0].value.isStencil ? cutOutTogether(stages) : cutTogether(stages)) return true;
    const size_t half = stages.size() / 2;
    const bool isFirstWhole = cutHoles(stages.first(half));
    return cutHoles(stages.subspan(half)) && isFirstWhole;
}

bool TrimReplay::cutNext(int last) {
    // Before the last one, whose faces users are likely to change next.
    std::vector<HoleStage> holes = holesFrom(m_done + 1, last - 1);
    if (holes.empty()) return cutAgain(++m_done);
    m_done += static_cast<int>(holes.size());
    const auto isStencil = [](const HoleStage& stage) { return stage.value.isStencil; };
    const auto drawn = std::ranges::stable_partition(holes, isStencil);
    const bool areStencilsWhole = cutHoles({holes.begin(), drawn.begin()});
    return cutHoles(drawn) && areStencilsWhole;
}
