/*
 * Keeps the trim stages of a patchwork in step with the lists of stages that its patches have of
 * their own. For each stage of the whole, `stageMap` names the patches it has changed, with the
 * number of own stages before it there, so its own stage is that number plus one. A trim paints
 * the pieces that are meant, turns them into one wish per patch, and puts these into the patches'
 * lists. The record is changed in a copy and set at the end, whereas the patches change at once.
 * Going back and cutting back follow the same map.
 */
#include "commands/trim/patchwork_trims.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/in_order.h"
#include "bodies/patchwork_pieces.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/counted_stages.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_patchwork.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/boxes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxDMD::MsfTrimInfo;
using qxDMD::MsfTrimStage;
using qxDMD::MultiSurface;

// Counts from the nearest stage that has changed the patch. If stage 5 has and has 3 before it,
// stage 3 is two earlier and has 1. If no such stage follows, it counts on from the last one
// before: with 2 own stages, the last from stage 3, stage 6 gets 2 + 6 - 1 - 3 = 4. That is more
// than there are, so who reads faces by it must cap it, and who adds a stage must fill the gap.
int MO_msf_own_stages_before(const MsfTrimInfo& trims, Dag_node* patch, int stage) {
    const int there = DAG_get_trim_face_list(patch), count = static_cast<int>(trims.stages.size());
    for (int next = stage; next <= count; ++next)
        if (const auto its = trims.stages[next - 1].stageMap.find(patch);
            its != trims.stages[next - 1].stageMap.end())
            return std::clamp(its->second - (next - stage), 0, there);
    // `stage` may lie beyond the last one, as for a stage about to be added.
    int last = std::min(stage - 1, count);
    while (last > 0 && !trims.stages[last - 1].stageMap.contains(patch)) --last;
    return there + stage - 1 - last;
}

MsfBefore MO_msf_before_stage(const MultiSurface& whole, int stage,
                              std::span<MO_Curve_on_Surface* const> curves) {
    std::unordered_map<const Dag_node*, std::vector<MO_Curve_on_Surface*>> curvesOn;
    // Curves without spans have nothing to cut along.
    for (MO_Curve_on_Surface* curve : curves)
        if (curve->spline && curve->spline->spans > 0) curvesOn[curve->surfaceNode].push_back(curve);
    // Holds `whole` by reference, so that must outlive the function. The trims are read when it is
    // called, not now: once stages have changed it gives another answer.
    return [&whole, stage, curvesOn = std::move(curvesOn)](Dag_node* patch) {
        MsfUncutPatch uncut;
        const int own = MO_msf_own_stages_before(whole.getTrimInfo(), patch, stage);
        if (const auto faces = trimFacesAt(patch, std::min(own, DAG_get_trim_face_list(patch)))) {
            // The plain pointer to the ring lives as long as the faces, which therefore go with
            // it. Faces without a ring mean that all has been cut away; no faces at all mean an
            // untrimmed patch.
            uncut.faces = {faces, faces->ring.get()};
            uncut.isGone = !faces->ring;
        }
        if (const auto its = curvesOn.find(patch); its != curvesOn.end()) uncut.curves = its->second;
        return uncut;
    };
}

namespace {

const TrimStage* ownStage(const MsfTrimStage& stage, const Dag_node* patch) {
    const auto its = stage.stageMap.find(const_cast<Dag_node*>(patch));
    // The map counts from 0 and the record from 1.
    return its == stage.stageMap.end() ? nullptr
                                       : MO_trim_record_stage(DAG_get_trim_face(patch), its->second + 1);
}

TrimWish keepsAll() {
    // To discard at no point takes nothing. Such stages also fill the gaps in a patch's list.
    return {.side = TrimSide::Discard, .points = {}, .mayTakeAll = true};
}
TrimWish takesAll() {
    // To keep at no point leaves nothing.
    return {.side = TrimSide::Keep, .points = {}, .mayTakeAll = true};
}

/// What is to become of the patches. Those that aren't named stay as they are.
using Wishes = std::vector<std::pair<Dag_node*, TrimWish>>;

/// Nothing where the picks mean nothing, or all that there is.
std::optional<Wishes> wishesFor(const MultiSurface& whole, TrimSide side, MsfPaintRegions& pieces) {
    const std::vector<MsfPaintRegions::Painted> painted = pieces.painted();
    // Checked before any patch is touched, so a refused trim changes nothing.
    if (painted.empty() || pieces.isAllPainted()) return std::nullopt;
    Wishes wishes;
    // A patch with just some of its pieces painted is cut at its own points. One that is painted
    // as a whole goes with Discard, and needs no wish with Keep.
    for (const MsfPaintRegions::Painted& its : painted)
        if (!its.isWhole)
            wishes.emplace_back(its.patch, TrimWish{.side = side,
                                                    .points = its.points,
                                                    .curves = pieces.curvesOf(its.patch),
                                                    .mayTakeAll = true});
        else if (side == TrimSide::Discard)
            wishes.emplace_back(its.patch, takesAll());
    // With Keep, patches without any painted piece have to go too. Those gone before are left out,
    // as there is nothing to take.
    if (side == TrimSide::Keep)
        for (Dag_node* patch : whole.getPatchNodes())
            if (!pieces.isPainted(patch) && !pieces.isGone(patch)) wishes.emplace_back(patch, takesAll());
    return wishes;
}

/// Puts it in the stage's place, or there first.
bool trimPatch(MsfTrimInfo& trims, Dag_node* patch, int stage, const TrimWish& wish) {
    // With 2 own stages and 4 that should come before, two stages that keep all are put in, then
    // the wish: own stages 3, 4 and 5, and the map gets 4. With 3 there and 1 before, own stage 2
    // is replaced and the list keeps its length.
    const int before = MO_msf_own_stages_before(trims, patch, stage), there = DAG_get_trim_face_list(patch);
    std::vector<TrimWish> wishes(std::max(before - there, 0), keepsAll());
    wishes.push_back(wish);
    const int first = std::min(before, there) + 1;
    const TrimStatus status = replaceTrimStages(patch, first, before < there, wishes);
    // The map stays as it was, so a patch whose trim fails doesn't count as changed by the stage.
    if (status != TrimStatus::Done && status != TrimStatus::PartlyDone) return false;
    std::vector<WindowStage> elsewhere;
    for (const auto& [other, number] : trims.stages[stage - 1].stageMap)
        if (other != patch) elsewhere.push_back({other, number});
    trims.stages[stage - 1].stageMap[patch] = before;
    // The list has grown by the fillers and the new stage, or by nothing where a stage was
    // replaced. `elsewhere` tells where else the same stage lies.
    MO_window_has_come(patch, DAG_get_trim_face_list(patch) - there, elsewhere, MO_cmd_current());
    return true;
}

void showAllStages(const MultiSurface& whole) {
    // After going back, a patch may show fewer stages than its list has. New ones come behind the
    // last, so the rest are shown first.
    for (Dag_node* patch : whole.getPatchNodes())
        if (const int last = DAG_get_trim_face_list(patch); DAG_get_trim_face_count(patch) < last)
            showTrimStage(patch, last);
}

}  // namespace

std::vector<MO_Curve_on_Surface*> MO_msf_stage_curves(const Dag_node* node, int stage) {
    std::vector<MO_Curve_on_Surface*> curves;
    const MultiSurface* whole = MultiSurface::find(node);
    if (!whole || stage < 1 || stage > static_cast<int>(whole->getTrimInfo().stages.size())) return curves;
    const MsfTrimStage& its = whole->getTrimInfo().stages[stage - 1];
    for (Dag_node* patch : whole->getPatchNodes()) {
        if (!DAG_get_curves_on_surface(patch)) continue;
        if (const auto own = its.stageMap.find(patch); own != its.stageMap.end())
            std::ranges::copy(MO_trim_boundaries(patch, own->second + 1), std::back_inserter(curves));
    }
    return curves;
}

bool MO_msf_has_trim_stages(const Dag_node* node) {
    const MultiSurface* whole = MultiSurface::find(node);
    return whole && !whole->getTrimInfo().stages.empty();
}

// ---- A new stage

bool MO_msf_trim(Dag_node* node, TrimSide side, const PatchworkPicks& picks) {
    MultiSurface* whole = MultiSurface::find(node);
    if (!whole || picks.empty() || (side != TrimSide::Keep && side != TrimSide::Discard)) return false;
    const DagNodeInstance instance(node);
    const qxLinear::AffineMatrix toWorld = instance.worldMatrix();
    MsfPaintRegions pieces(instance);
    // Picks are in the space of the whole; painting by point wants them in the world.
    for (const qxLinear::Point& pick : picks) pieces.paint(pick * toWorld);
    const std::optional<Wishes> wishes = wishesFor(*whole, side, pieces);
    if (!wishes) return false;

    showAllStages(*whole);
    MsfTrimInfo trims = whole->getTrimInfo();
    // The entry has to be there before the patches are trimmed, since `trimPatch` writes into its
    // map.
    trims.stages.push_back({static_cast<int32_t>(side), picks, {}});
    trims.currentStage = static_cast<int32_t>(trims.stages.size());
    for (const auto& [patch, wish] : *wishes) trimPatch(trims, patch, trims.currentStage, wish);
    // No patch could be trimmed. The copy is dropped, and the whole keeps its former record.
    if (trims.stages.back().stageMap.empty()) return false;
    whole->setTrimInfo(std::move(trims));
    return true;
}

// ---- Again

namespace {

/// It has left what the wish says already.
bool isAsWished(const TrimStage& own, const TrimWish& wish) {
    // Holds just for stages that take all or nothing. A wish with points is carried out again each
    // time, since the curves may have moved beneath it.
    return wish.points.empty() && own.picks.empty() && own.side == wish.side;
}

/// A ring may have left all patches that it lay on, for others that knew nothing of it: there its inside is meant, if that was it before.
/// Where it is thrown onto several places, the nearest one counts.
void paintWhereRingsHaveGone(MsfPaintRegions& pieces, const MultiSurface& whole, const MsfTrimStage& stage,
                             std::span<MO_Curve_on_Surface* const> curves) {
    const std::unordered_set<const MO_Curve_on_Surface*> cutting(curves.begin(), curves.end());
    std::unordered_set<const MO_Curve_on_Surface*> known;
    CurveDrawings drawings;
    std::unordered_set<const Dag_node*> there;  // sources of those that still tell their sides
    std::unordered_map<const Dag_node*, const trim_selector::Edge*> gone;
    for (const Dag_node* patch : whole.getPatchNodes())
        if (const TrimStage* own = ownStage(stage, patch))
            for (const trim_selector& pick : own->picks)
                for (const trim_selector::Edge& edge : pick.edges) {
                    // `known` lets a curve through once, and later tells which curves the picks
                    // have named already.
                    if (!MO_trim_lies_inside(edge) || !known.insert(edge.curve).second) continue;
                    const Dag_node* source = drawings.sourceOf(edge.curve);
                    // A ring that still cuts speaks for its source; one that doesn't is remembered
                    // with its edge, and so with the side that was picked.
                    if (cutting.contains(edge.curve))
                        there.insert(source);
                    else if (source)
                        gone.emplace(source, &edge);
                }
    // Only now, as a ring that is still there may come after one of the same source that has gone.
    std::erase_if(gone, [&](const auto& ring) { return there.contains(ring.first); });
    if (gone.empty()) return;

    MapInOrder<const Dag_node*, std::pair<double, MO_Curve_on_Surface*>> nearest;
    for (MO_Curve_on_Surface* curve : curves) {
        // Picks have spoken for known curves already, and a curve that encloses nothing has no
        // inside to mean.
        if (known.contains(curve) || MO_cos_inside(curve) == CosInside::Unknown) continue;
        const auto ring = gone.find(drawings.sourceOf(curve));
        if (ring == gone.end()) continue;
        // Measured in the world, since the two may lie on different patches, whose parameters
        // can't be compared.
        const double far = distance(MO_middle_in_world(curve), MO_middle_in_world(ring->second->curve));
        const auto [at, isNew] = nearest.try_emplace(ring->first, far, curve);
        if (!isNew && far < at->second.first) at->second = {far, curve};
    }
    for (const auto& [source, found] : nearest) {
        trim_selector pick;
        // The side is carried over: if the outside of the old ring was picked, it is the outside
        // of the new one.
        pick.edges.push_back(MO_trim_edge_beside(found.second, *MO_trim_lies_inside(*gone[source])));
        pieces.paint(found.second->surfaceNode, pick);
    }
}

}  // namespace

bool MO_msf_is_all_inside_picked(const Dag_node* node, int stage,
                                 std::span<MO_Curve_on_Surface* const> curves) {
    const MultiSurface* whole = MultiSurface::find(node);
    if (!whole || stage < 1 || stage > static_cast<int>(whole->getTrimInfo().stages.size())) return false;
    const MsfTrimStage& its = whole->getTrimInfo().stages[stage - 1];
    std::unordered_map<const MO_Curve_on_Surface*, bool> arePicked;
    for (const auto& [patch, number] : its.stageMap)
        if (const TrimStage* own = ownStage(its, patch))
            arePicked.merge(MO_are_insides_picked(own->picks, true));
    // For curves that no pick names. They don't count against the answer if the stage has taken
    // all of their patch, or if they run beside what earlier stages had left. On a patch that the
    // stage hasn't changed, or that was untrimmed before it, they do.
    const auto isIdle = [&](const MO_Curve_on_Surface* curve) {
        const auto number = its.stageMap.find(curve->surfaceNode);
        if (number == its.stageMap.end()) return false;
        const TrimStage* const own = ownStage(its, curve->surfaceNode);
        if (own && own->side == TrimSide::Keep && own->picks.empty()) return true;  // all has gone there
        // The number in the map is that of the own stages before, so these are the faces that this
        // stage found.
        const auto before = trimFacesAt(curve->surfaceNode, number->second);
        return before && (!before->ring || !MO_runs_through(*curve->spline, before->ring.get()));
    };
    // Without any known pick, curves that are all idle, or no curves at all, would otherwise pass
    // as picked.
    return !arePicked.empty() && std::ranges::all_of(curves, [&](const MO_Curve_on_Surface* curve) {
        const auto known = arePicked.find(curve);
        return known != arePicked.end() ? known->second : isIdle(curve);
    });
}

/// One in each piece, where it takes the most of a patch.
static PatchworkPicks placesIn(MsfPaintRegions& pieces, const qxLinear::AffineMatrix& fromWorld) {
    struct Largest {
        // Below any area, so that a piece gets a place even where its area is 0.
        double area = -1;
        qxLinear::Point place;
    };
    std::map<size_t, Largest> found;
    for (const MsfPaintRegions::Painted& its : pieces.painted())
        for (size_t i = 0; i < its.points.size(); ++i) {
            const auto& [u, v] = its.points[i];
            Largest& largest = found[its.pieces[i]];
            const double area = pieces.areaAt(its.patch, u, v);
            if (area <= largest.area) continue;
            const qxLinear::Point place = nurbs::pointAt(*DAG_get_zq_surface(its.patch), u, v);
            // From the patch by way of the world into the space of the whole, as picks are kept.
            largest = {area, place * DagNodeInstance(its.patch).worldMatrix() * fromWorld};
        }
    PatchworkPicks places;
    for (const auto& [piece, largest] : found) places.push_back(largest.place);
    return places;
}

// Repeats a stage in its place after its curves have changed. The pieces are divided as before the
// stage, then found as `known` says: by cells that `isPicked` accepts, by the sides recorded in
// the patches' own stages, or by points. Patches with a wish are trimmed anew, and those that the
// stage has changed but no wish names are set to keep all.
bool MO_msf_trim_again(Dag_node* node, int stage, TrimSide side, const PatchworkPicks& picks,
                       std::span<MO_Curve_on_Surface* const> curves, PiecesKnownBy known,
                       PatchworkPicks& lastPlaces, const MsfPaintRegions::AtPlace& isPicked) {
    MultiSurface* whole = MultiSurface::find(node);
    if (!whole || stage < 1 || stage > static_cast<int>(whole->getTrimInfo().stages.size())) return false;
    MsfTrimInfo trims = whole->getTrimInfo();
    const int shown = trims.currentStage;

    const DagNodeInstance instance(node);
    MsfPaintRegions pieces(instance, MO_msf_before_stage(*whole, stage, curves));
    // Asks the places on the patches with curves. Painted ones are skipped, as their piece has
    // been found already.
    for (const MO_Curve_on_Surface* curve : curves)
        if (known == PiecesKnownBy::Cells && !pieces.isGone(curve->surfaceNode))
            for (const auto& [u, v] : pieces.places(curve->surfaceNode))
                if (!pieces.isPainted(curve->surfaceNode, u, v) && isPicked(curve->surfaceNode, u, v))
                    pieces.paint(curve->surfaceNode, u, v);
    // With their patches, and not because the curves have moved on.
    bool haveSidesGone = known == PiecesKnownBy::Sides;
    if (known == PiecesKnownBy::Sides) {
        // `haveSidesGone` stays true only if no patch has a recorded pick left for this stage.
        for (Dag_node* patch : whole->getPatchNodes())
            if (const TrimStage* own = ownStage(trims.stages[stage - 1], patch))
                for (const trim_selector& pick : own->picks) pieces.paint(patch, pick), haveSidesGone = false;
        paintWhereRingsHaveGone(pieces, *whole, trims.stages[stage - 1], curves);
    }
    if (pieces.painted().empty() && (known == PiecesKnownBy::Sides || known == PiecesKnownBy::Picks)) {
        // If the sides have gone with their patches, the places last found come first. If there
        // are sides but they paint nothing, the curves have moved on, and the user's picks count
        // instead.
        const bool areKnownByPlaces = haveSidesGone && !lastPlaces.empty();
        for (const qxLinear::Point& place : areKnownByPlaces ? lastPlaces : picks)
            pieces.paint(place * instance.worldMatrix());
    }
    std::optional<Wishes> wishes = wishesFor(*whole, side, pieces);
    // What is to be discarded may have been taken by earlier stages. An empty list of wishes then
    // leaves the stage standing, and every patch it had changed is set to keep all.
    const bool hasGoneBefore =
        pieces.painted().empty() && known == PiecesKnownBy::Cells && side == TrimSide::Discard;
    if ((hasGoneBefore && !curves.empty()) || known == PiecesKnownBy::Nothing) wishes.emplace();
    if (!wishes) return false;
    // Kept from the last time that something was found, as the way back once the sides are lost.
    if (!pieces.painted().empty()) lastPlaces = placesIn(pieces, instance.inverseWorldMatrix());

    trims.stages[stage - 1].side = static_cast<int32_t>(side);
    trims.stages[stage - 1].pickPoints = picks;
    // Patches that this stage has cut before. Those without a wish now would otherwise keep their
    // old cut.
    SetInOrder<Dag_node*> spared;
    for (Dag_node* patch : whole->getPatchNodes())
        if (trims.stages[stage - 1].stageMap.contains(patch)) spared.insert(patch);
    for (const auto& [patch, wish] : *wishes) {
        spared.erase(patch);
        const TrimStage* own = ownStage(trims.stages[stage - 1], patch);
        // Skipping what is as wished spares the patch a needless replay.
        if (!own || !isAsWished(*own, wish)) trimPatch(trims, patch, stage, wish);
    }
    for (Dag_node* patch : spared) {
        const TrimStage* own = ownStage(trims.stages[stage - 1], patch);
        if (own && !isAsWished(*own, keepsAll())) trimPatch(trims, patch, stage, keepsAll());
    }
    whole->setTrimInfo(std::move(trims));
    // Trimming may have changed what the patches show; they go back to the stage that the user was
    // at.
    if (shown < static_cast<int>(whole->getTrimInfo().stages.size())) MO_msf_trim_set_stage(node, shown);
    return true;
}

// ---- Back and forth

bool MO_msf_trim_set_stage(Dag_node* node, int stage) {
    MultiSurface* whole = MultiSurface::find(node);
    if (!whole || stage < 0 || stage > static_cast<int>(whole->getTrimInfo().stages.size())) return false;
    MsfTrimInfo trims = whole->getTrimInfo();
    std::unordered_map<Dag_node*, int> shown;  // of the patches that later stages have changed
    // Runs from the last stage down, so the earliest later one has the final word. If stages 3 and
    // 5 have 2 and 3 own ones before them, going to stage 2 writes 3, then 2, and the patch shows
    // 2.
    for (size_t later = trims.stages.size(); later > static_cast<size_t>(stage); --later)
        for (const auto& [patch, number] : trims.stages[later - 1].stageMap) shown[patch] = number;
    // Patches that no later stage has changed show all they have; `try_emplace` leaves the others
    // alone.
    for (int applied = 0; applied < stage; ++applied)
        for (const auto& [patch, number] : trims.stages[applied].stageMap)
            shown.try_emplace(patch, DAG_get_trim_face_list(patch));
    for (const auto& [patch, own] : shown) showTrimStage(patch, std::min(own, DAG_get_trim_face_list(patch)));
    // Comes after the patches have been shown, since `MO_msf_trim_again` calls this with the stage
    // unchanged to set them right.
    if (trims.currentStage == stage) return true;
    trims.currentStage = stage;
    whole->setTrimInfo(std::move(trims));
    return true;
}

/// With the places for stages that never came to the patch.
static void takeBack(const MsfTrimInfo& trims, Dag_node* patch, int own) {
    const int there = DAG_get_trim_face_list(patch);
    if (own > there) return;
    // `own` counts from 1. An earlier stage with number n is own stage n + 1, so n + 2 is the
    // first that may go. With n = 0 and `own` 4 at the end of the list, fillers at 3 and 2 go
    // along: `first` becomes 2, and three stages are removed.
    int first = own, least = 1;
    for (const MsfTrimStage& earlier : trims.stages)
        if (const auto its = earlier.stageMap.find(patch); its != earlier.stageMap.end())
            least = its->second + 2;
    const auto isPlace = [=](int stage) {
        const TrimStage* its = MO_trim_record_stage(DAG_get_trim_face(patch), stage);
        // Looks like `keepsAll`: it takes nothing, so the shape doesn't change without it.
        return its && its->side == TrimSide::Discard && its->picks.empty() && !its->isForGood;
    };
    while (own == there && first > least && isPlace(first - 1)) --first;
    replaceTrimStages(patch, first, own - first + 1, {});
}

bool MO_msf_trim_truncate(Dag_node* node, int keep) {
    MultiSurface* whole = MultiSurface::find(node);
    // To keep as many as there are is refused as well, so callers check for that.
    if (!whole || keep < 0 || keep >= static_cast<int>(whole->getTrimInfo().stages.size())) return false;
    MsfTrimInfo trims = whole->getTrimInfo();
    const int shown = std::min(trims.currentStage, keep);
    // From the last one down, so that the numbers in the remaining maps still fit the patches'
    // lists.
    while (static_cast<int>(trims.stages.size()) > keep) {
        MO_msf_trim_cmd_end(node, static_cast<int>(trims.stages.size()));
        const MsfTrimStage last = std::move(trims.stages.back());
        // Removed before `takeBack`, which must find just the earlier stages when it looks how far
        // it may go.
        trims.stages.pop_back();
        for (const auto& [patch, number] : last.stageMap) takeBack(trims, patch, number + 1);
    }
    // Set first, as `MO_msf_trim_set_stage` reads the record from the node again and shows the
    // patches by it.
    whole->setTrimInfo(std::move(trims));
    return MO_msf_trim_set_stage(node, shown);
}

bool MO_msf_trim_drop_last_stage(Dag_node* node) {
    const MultiSurface* whole = MultiSurface::find(node);
    // Without stages this asks to keep -1, which is refused, so the answer is false.
    return whole && MO_msf_trim_truncate(node, static_cast<int>(whole->getTrimInfo().stages.size()) - 1);
}
