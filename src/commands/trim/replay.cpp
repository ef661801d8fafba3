/*
 * Makes the trim stages of a surface again in its parameter space, with the boundary curves where
 * they lie now, and gathers the faces left and the roles of the curves. It starts behind the last
 * stage whose faces were kept, or with the untrimmed surface, and goes up in order, since each
 * stage cuts what the ones before have left. Stages in a row that discard holes clear of each
 * other are cut at once; where that fails they are halved, down to single stages. One TrimsAgain
 * is handed through all steps, and null faces in it stand for the whole surface.
 */
#include "commands/trim/replay.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "commands/trim/cut.h"
#include "commands/trim/stage.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/regions/uv_clip.h"

// Stages count from 1 here and from 0 on the curves: asking for stage 3 finds those with trimStage
// 2. Internal curves are left out either way.
std::vector<MO_Curve_on_Surface*> MO_trim_boundaries(const Dag_node* surface, std::optional<int> stage) {
    std::vector<MO_Curve_on_Surface*> curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_is_trim_boundary(curve) && !MO_cos_is_internal(curve) &&
            (!stage || static_cast<int>(curve->trimStage) == *stage - 1))
            curves.push_back(curve);
    return curves;
}

namespace {

/// The last stage that was kept because nobody can make it again, or 0.
int lastKeptStage(const Trim_info& trims, int last) {
    while (last > 0 && !MO_trim_record_stage_faces(&trims, last)) --last;
    return last;
}

/// Whether some of the curve has the faces on both sides. Along their boundaries it has them on one.
bool runsThrough(const zq_spline& curve, const zq_face* faces) {
    constexpr int kPlaces = 16;
    // Probes both sides of the curve. The short chord to the next place is turned by a quarter, so
    // a chord of (0.01, 0) gives probes at (0, 0.01) and (0, -0.01) from the place.
    const auto isThrough = [&](double t, double step) {
        double at[4] = {}, next[4] = {};
        zq_eval_bs_0(t, &curve, at);
        zq_eval_bs_0(t + step, &curve, next);
        const double aside[] = {at[1] - next[1], next[0] - at[0]};
        return ZQI_isParameterValueActive(faces, at[0] + aside[0], at[1] + aside[1]) != 0 &&
               ZQI_isParameterValueActive(faces, at[0] - aside[0], at[1] - aside[1]) != 0;
    };
    // Each stretch is tried in the middles of 16 equal parts: one from 0 to 1 at 0.03125 first and
    // at 0.96875 last. Its ends are never tried, as the curve may meet a boundary there. One place
    // with faces on both sides is enough.
    for (const CurveStretch& stretch : MO_uv_stretches_in_faces(&curve, faces))
        for (int i = 0; i < kPlaces; ++i)
            if (isThrough(std::lerp(stretch.from, stretch.to, (i + 0.5) / kPlaces),
                          1e-5 * (stretch.to - stretch.from)))
                return true;
    return false;
}

// The record goes on owning the selectors, so what is remembered in them later is written into the
// record itself.
std::vector<trim_selector*> selectorsOf(const TrimsAgain& trims, int stage) {
    std::vector<trim_selector*> selectors;
    for (const auto& selector : trims.record->selectors)
        if (selector->stage == stage - 1) selectors.push_back(selector.get());
    return selectors;
}

/// False when curves no longer cut off what was picked. That is there again then, and waits for them to come back.
bool trimAgain(const Dag_node* surface, TrimsAgain& trims, int stage) {
    const std::vector<trim_selector*> selectors = selectorsOf(trims, stage);
    // Stages without selectors, or with a side beyond Discard, count as done and leave the faces
    // as they are.
    if (selectors.empty() || selectors[0]->side > static_cast<uint32_t>(TrimSide::Discard)) return true;

    std::vector<MO_Curve_on_Surface*> curves = MO_trim_boundaries(surface, stage);
    for (trim_selector* selector : selectors) MO_trim_follow_drawers(*selector, curves);
    // A hole that has come to lie in an older one cuts nothing, for as long as it is there.
    const auto isInFaces = [&](const MO_Curve_on_Surface* curve) {
        return !trims.faces || runsThrough(*curve->spline, trims.faces.get());
    };
    const auto idle = std::stable_partition(curves.begin(), curves.end(), isInFaces);
    std::vector<CurveRole> roles;
    // Idle curves stay with their stage, but no longer as edges of the trim.
    for (auto curve = idle; curve != curves.end(); ++curve)
        roles.push_back({*curve, ((*curve)->flags & ~COS_TRIM_EDGE) | COS_TRIM_CURVE, uint32_t(stage - 1)});
    // Has to be asked before the erase, which makes `idle` invalid.
    const bool areSomeIdle = idle != curves.end();
    curves.erase(idle, curves.end());

    TrimCut cut(surface, trims.faces.get(), std::move(curves));
    bool areAllCutting = true;
    const auto lostCurves = [&] {  // have bounded the trim before
        std::vector<MO_Curve_on_Surface*> lost = cut.idleCurves();
        std::erase_if(lost, [](const auto* curve) { return !(curve->flags & COS_TRIM_EDGE); });
        return lost;
    };
    // Without one curve another may no longer close a loop, so the cut is made again until no
    // former edge is idle. Idle curves that were no edge before don't count as lost and stay in
    // the cut.
    for (auto lost = lostCurves(); !lost.empty(); lost = lostCurves()) {
        areAllCutting = false;
        std::erase_if(cut.curves, [&](auto* curve) { return std::ranges::find(lost, curve) != lost.end(); });
        cut = TrimCut(surface, trims.faces.get(), std::move(cut.curves));
    }
    std::vector<bool> isPicked(cut.regions.size(), false);
    std::vector<std::vector<size_t>> picked;
    bool areSomeMeant = false;  // older holes may have taken others
    const std::vector<size_t> apart = trims.faces ? cut.regionsApart() : std::vector<size_t>();
    std::optional<TrimCut> whole;
    // For regions apart, all curves of the stage, idle ones too, are laid on the untrimmed surface
    // as well. A region apart that lies in what a selector means there counts as picked here.
    if (!apart.empty()) whole.emplace(surface, nullptr, MO_trim_boundaries(surface, stage));
    for (const trim_selector* selector : selectors) {
        std::vector<size_t>& found = picked.emplace_back(cut.regionsOf(*selector));
        if (whole && !selector->edges.empty()) {
            const auto isOutside = [&, meant = whole->regionsOf(*selector)](size_t number) {
                return !cut.liesIn(number, *whole, meant);
            };
            std::ranges::remove_copy_if(apart, std::back_inserter(found), isOutside);
        }
        const auto isCutting = [&](const trim_selector::Edge& edge) {
            return std::ranges::find(cut.curves, edge.curve) != cut.curves.end();
        };
        // None of the selector's curves takes part in this cut. It finds nothing then, but that
        // alone is no reason to leave out the stage.
        const bool isWaiting = !selector->edges.empty() && std::ranges::none_of(selector->edges, isCutting);
        areSomeMeant |= !found.empty() || isWaiting;
        for (const size_t number : found) isPicked[number] = true;
    }
    if (!areSomeMeant) return false;
    // The first selector's side holds for the whole stage.
    const bool picksStay = selectors[0]->side == static_cast<uint32_t>(TrimSide::Keep);
    // Counts the regions whose mark equals picksStay: with Discard and 2 of 5 regions picked,
    // these are the 3 unmarked ones.
    const auto staying = static_cast<size_t>(std::ranges::count(isPicked, picksStay));
    // A stage must not take away everything. One that takes away nothing passes only if idle
    // curves account for it. Faces and roles are still untouched here.
    if (staying == 0 || (staying == cut.regions.size() && !areSomeIdle)) return false;

    // Comes before the regions are moved out below. A selector that found nothing keeps what it
    // remembered, so that it can find its piece again later.
    for (size_t i = 0; i < selectors.size(); ++i)
        if (!picked[i].empty()) cut.remember(*selectors[i], picked[i]);
    std::vector<UvRegion> left;
    for (size_t i = 0; i < cut.regions.size(); ++i)
        if (isPicked[i] == picksStay) left.push_back(std::move(cut.regions[i]));
    trims.faces = MO_join_uv_regions(std::move(left));
    std::ranges::move(roles, std::back_inserter(trims.roles));
    // The roles are told from the new faces, so these must be joined first.
    std::ranges::move(MO_trim_roles(cut.curves, trims.faces.get(), stage), std::back_inserter(trims.roles));
    // May be false although the faces have changed: the stage was then cut with the curves that
    // were left.
    return areAllCutting;
}

// ---- Stages that have nothing to do with each other

/// Holes of one stage, and how far they reach.
struct HoleStage {
    std::vector<trim_selector*> selectors;
    std::vector<MO_Curve_on_Surface*> curves;
    // In parameter space, and already widened by the margin when it is compared.
    zq_mmbox box;
};

/// The stages from this one on that discard what their curves enclose, each in a place of its own.
std::vector<HoleStage> holesFrom(const Dag_node* surface, const TrimsAgain& trims, int stage, int last) {
    constexpr double kMargin = 0.005;  // lest one reaches for its neighbour to close a gap
    double d[4];
    if (zq_domain(DAG_get_zq_surface(surface), d) != 0) return {};
    // Both boxes are widened, so holes must be two margins apart: on a domain of 1 by 2 the margin
    // is 0.005 and the gap at least 0.01.
    const double margin = kMargin * std::min(d[2] - d[0], d[3] - d[1]);
    std::vector<HoleStage> stages;
    for (; stage <= last; ++stage) {
        HoleStage next{selectorsOf(trims, stage), MO_trim_boundaries(surface, stage), {}};
        const auto discards = [](const trim_selector* selector) {
            return selector->side == static_cast<uint32_t>(TrimSide::Discard) && !selector->edges.empty();
        };
        // Ends the row instead of skipping the stage, since later ones must not be cut before it.
        if (next.curves.empty() || next.selectors.empty() || !std::ranges::all_of(next.selectors, discards))
            break;
        zq_set_box_init(&next.box, 2);
        for (const MO_Curve_on_Surface* curve : next.curves)
            zq_box_box_join(&next.box, zq_box(curve->spline), &next.box, 2);
        for (const int axis : {0, 1}) next.box.min[axis] -= margin, next.box.max[axis] += margin;
        const auto reachesTo = [&](const HoleStage& other) {
            return zq_box_box_meet(&other.box, &next.box, 2) != 0;
        };
        if (std::ranges::any_of(stages, reachesTo)) break;
        stages.push_back(std::move(next));
    }
    return stages;
}

/// Cuts them out at once, which takes a time that grows with them and not with their square. False, with nothing changed, where it
/// isn't plain that each takes away what it would alone.
bool cutTogether(const Dag_node* surface, TrimsAgain& trims, std::span<const HoleStage> stages) {
    std::vector<MO_Curve_on_Surface*> curves;
    for (const HoleStage& stage : stages) std::ranges::copy(stage.curves, std::back_inserter(curves));
    TrimCut cut(surface, trims.faces.get(), std::move(curves));
    // Idle curves and regions apart need the care that trimAgain takes with a single stage.
    if (!cut.idleCurves().empty() || !cut.regionsApart().empty()) return false;

    std::vector<bool> isHole(cut.regions.size(), false);
    std::vector<std::pair<trim_selector*, std::vector<size_t>>> found;
    for (const HoleStage& stage : stages)
        for (trim_selector* selector : stage.selectors) {
            const std::vector<size_t>& its = found.emplace_back(selector, cut.regionsOf(*selector)).second;
            // What a stage's curves enclose can't reach out of their box. A region that does is
            // not that stage's hole alone.
            const auto isWithin = [&](size_t number) {
                return !zq_find_in_ring(cut.regions[number].get(), [&](const zq_face* face) {
                    return !zq_box_Xin(zq_box(face->outer), &stage.box, 2);
                });
            };
            if (its.empty() || !std::ranges::all_of(its, isWithin)) return false;
            for (const size_t number : its) isHole[number] = true;
        }
    // Nothing would be left. Cut one by one, the earlier stages can still hold, and only the one
    // that takes the last region is left out.
    if (std::ranges::find(isHole, false) == isHole.end()) return false;

    // All checks are behind, so the selectors may be changed now, while the regions are still in
    // place.
    for (const auto& [selector, numbers] : found) cut.remember(*selector, numbers);
    std::vector<UvRegion> left;
    for (size_t i = 0; i < cut.regions.size(); ++i)
        if (!isHole[i]) left.push_back(std::move(cut.regions[i]));
    trims.faces = MO_join_uv_regions(std::move(left));
    // The 1 only fills the parameter: the curves come from several stages, so each role gets the
    // stage of its own curve, which counts from 0 already.
    for (CurveRole& role : MO_trim_roles(cut.curves, trims.faces.get(), 1)) {
        role.trimStage = role.curve->trimStage;
        trims.roles.push_back(role);
    }
    return true;
}

/// Where they can't be cut together, halves of them may.
void cutHoles(const Dag_node* surface, TrimsAgain& trims, std::span<const HoleStage> stages, int first) {
    // `first` is the number of the first stage in the span, which must not be empty. Only single
    // stages can clear areWhole, as a joint cut either succeeds for all or changes nothing.
    if (stages.size() == 1) {
        trims.areWhole &= trimAgain(surface, trims, first);
    } else if (!cutTogether(surface, trims, stages)) {
        // Five stages from 3 on are parted into 3 and 4, then 5 to 7. The first half goes first,
        // because the second is cut from the faces that it leaves.
        const size_t half = stages.size() / 2;
        cutHoles(surface, trims, stages.first(half), first);
        cutHoles(surface, trims, stages.subspan(half), first + static_cast<int>(half));
    }
}

}  // namespace

TrimsAgain MO_trims_again(Dag_node* surface, int last, ZqOwnedFaces first) {
    TrimsAgain trims{MO_trims_to_go_on_with(surface), {}, {}};
    // The faces handed in are put down as those kept for stage 1, so that stage isn't cut again.
    if (first) {
        trims.record->face = first.release();
        MO_trim_record_set_stage_faces(trims.record.get(), 1);
        MO_face_ring_free(trims.record.get());
    }
    // The latest kept stage wins: with last = 5 and faces kept at 1 and 3, only 4 and 5 are made
    // again, and `first` has no say in the faces.
    int stage = lastKeptStage(*trims.record, last);
    // A copy, since the faces are replaced from stage to stage while the record needs its own for
    // the next time.
    if (stage > 0)
        trims.faces.reset(TR_face_list_copy(MO_trim_record_stage_faces(trims.record.get(), stage)));
    for (++stage; stage <= last;) {
        // Asked anew after each row, so a stage that ended one row may begin the next. A stage
        // that can't begin one is cut alone, and the loop moves on in either case.
        const std::vector<HoleStage> holes = holesFrom(surface, trims, stage, last);
        if (holes.empty())
            trims.areWhole &= trimAgain(surface, trims, stage++);
        else
            cutHoles(surface, trims, holes, std::exchange(stage, stage + static_cast<int>(holes.size())));
    }
    return trims;
}
