// Windows on a patchwork may overlap, and all be drawn before the first is cut. As on single surfaces (geometry/trims/drawn_together.h), a
// stage that has taken lines which a later pick needs goes on with that.
#include <algorithm>
#include <climits>
#include <iterator>
#include <memory>
#include <unordered_map>

#include "bodies/patchwork_pieces.h"
#include "bodies/patchwork_search.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_patchwork.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxDMD::MsfTrimInfo;
using qxDMD::MultiSurface;

namespace {

std::shared_ptr<const TrimFaces> facesLeftBy(const MsfTrimInfo& trims, Dag_node* patch, int stage) {
    // What a stage leaves is what there is before the next one, hence `stage + 1`. The number may
    // go beyond the patch's list, where later stages haven't touched it, so it is capped.
    const int own = MO_msf_own_stages_before(trims, patch, stage + 1);
    return trimFacesAt(patch, std::min(own, DAG_get_trim_face_list(patch)));
}

/// What a stage has left of all patches, whatever becomes of them.
class LeftByStage {
 public:
    LeftByStage(const MultiSurface& whole, int stage) {
        // A patch without faces isn't trimmed and gets no entry, which `holds` takes as all there.
        // One with faces but no regions in them gets an entry that holds nothing.
        for (Dag_node* patch : whole.getPatchNodes())
            if (Patch its{facesLeftBy(whole.getTrimInfo(), patch, stage), {}}; its.faces) {
                zq_for_ring(its.faces->ring.get(),
                            [&](const zq_face* face) { its.insides.emplace_back(face); });
                m_trimmed.emplace(patch, std::move(its));
            }
    }
    bool holds(const Dag_node* patch, double u, double v) const {
        const auto its = m_trimmed.find(patch);
        return its == m_trimmed.end() || std::ranges::any_of(its->second.insides, [=](const auto& inside) {
                   return inside.contains(u, v, 0);
               });
    }

 private:
    struct Patch {
        std::shared_ptr<const TrimFaces> faces;
        std::vector<nurbs::Region> insides;
    };
    std::unordered_map<const Dag_node*, Patch> m_trimmed;
};

/// For each stage, from 1 on, its command. Null where that can't go on.
std::vector<MO_Command*> commandsThatGoOn(const Dag_node* whole, int stages) {
    // Indexed by stage, so place 0 stays null and ends any walk back.
    std::vector<MO_Command*> commands(stages + 1);
    for (MO_Command* user : MO_cmd_users(whole, NodeUse::Read))
        if (const auto* its = dynamic_cast<const TrimPatchwork*>(user->object.get());
            its && its->whole.value == whole && its->stage > 0 && its->stage <= stages &&
            its->side != TrimSide::Divided)
            commands[its->stage] = user;
    return commands;
}

}  // namespace

/// Those that have taken lines around the cell that the user sees.
std::optional<TrimPatchwork::EarlierStages> TrimPatchwork::findEarlier(Dag_node* whole,
                                                                       const PatchworkPicks& picks) {
    const MultiSurface& patchwork = *MultiSurface::find(whole);
    const MsfTrimInfo& trims = patchwork.getTrimInfo();
    const int last = static_cast<int>(trims.stages.size());
    const std::vector<MO_Command*> commands = commandsThatGoOn(whole, last);
    int first = last + 1;
    while (first > 1 && commands[first - 1]) --first;
    if (first > last) return std::nullopt;

    // A curve knows its stage on its own patch, and `stageMap` tells which stage of the whole that
    // is. 0 stands for curves that bound no trim, and for those of stages before `first`, which
    // can't go on.
    const auto stageOf = [&](const MO_Curve_on_Surface* curve) {
        for (int stage = last; stage >= first && MO_cos_is_trim_boundary(curve); --stage) {
            const auto& own = trims.stages[stage - 1].stageMap;
            if (const auto its = own.find(curve->surfaceNode);
                its != own.end() && its->second == static_cast<int>(curve->trimStage))
                return stage;
        }
        return 0;
    };
    std::vector<MO_Curve_on_Surface*> lines;
    for (Dag_node* patch : patchwork.getPatchNodes()) {
        // What is drawn but not cut yet, and with it the borders that the stages from `first` on
        // have cut.
        std::ranges::copy(MSF_before_next_trim(patch).curves, std::back_inserter(lines));
        std::ranges::copy_if(MO_trim_boundaries(patch), std::back_inserter(lines), [&](const auto* curve) {
            return stageOf(curve) > 0 && !MSF_is_waiting(*curve);
        });
    }
    const DagNodeInstance instance(whole);
    // The picks are painted as if none of the stages from `first` on had been cut, with their
    // borders back among the lines. So the cell can reach over ground that is gone by now.
    MsfPaintRegions cell(instance, MO_msf_before_stage(patchwork, first, lines));
    for (const qxLinear::Point& pick : picks) cell.paint(pick * instance.worldMatrix());
    const LeftByStage left(patchwork, last);
    const auto between =
        cell.curvesAround([&](const Dag_node* patch, double u, double v) { return left.holds(patch, u, v); });
    // Neutral values for `min` and `max` below; `last` remains 0 if no stage is found.
    EarlierStages found{INT_MAX, 0, {}, nullptr};
    const auto take = [&](int stage) {
        if (stage > 0) found.first = std::min(found.first, stage), found.last = std::max(found.last, stage);
    };
    CurveDrawings drawings;
    for (MO_Curve_on_Surface* curve : between) {
        // Lines of a stage widen the range of stages. The others are new, and are handed to the
        // command that goes on.
        take(stageOf(curve));
        if (stageOf(curve) > 0) continue;
        found.curves.push_back(curve);
        const auto isOfDrawing = [&, source = drawings.sourceOf(curve)](const MO_Curve_on_Surface* other) {
            return source && drawings.sourceOf(other) == source;
        };
        for (const MO_Curve_on_Surface* line : lines)  // the rest of a ring, on other patches
            if (stageOf(line) > 0 && isOfDrawing(line)) take(stageOf(line));
    }
    // An island has no lines but those around it, and nothing else would know it again once they have moved.
    const auto isAllPicked = [&](Dag_node* patch) {
        // Ground that is gone, or that the last stage hasn't left, needs no pick.
        return cell.isGone(patch) || std::ranges::all_of(cell.places(patch), [&](const auto& at) {
                   return cell.isPainted(patch, at.first, at.second) ||
                          !left.holds(patch, at.first, at.second);
               });
    };
    if (between.empty() && !std::ranges::all_of(patchwork.getPatchNodes(), isAllPicked))
        for (const MO_Curve_on_Surface* curve : cell.curvesAround([](auto...) { return true; }))
            found.first = found.last = std::max(found.last, stageOf(curve));
    if (found.last == 0) return std::nullopt;
    // To redo the first of several stages, all behind it are dropped, and not just those found.
    // With 2 and 3 found among 5, the range becomes 2 to 5, and the borders of 3 to 5 are gathered
    // below so that stage 2 can cut along them too. With a single stage the later ones stay, and
    // that filter lets nothing through.
    if (found.first < found.last) found.last = last;
    // Trims are ignored since the cell may lie on ground that has been cut away, and a point there
    // must still find its place.
    MsfClosestPoint search(instance, MsfClosestPoint::Trims::AreIgnored);
    const auto isInCell = [&](const qxLinear::Point& point) {
        const auto place = search.find(point);
        return place && cell.isPainted(place->patch.node(), place->u, place->v);
    };
    std::ranges::copy(MSF_curves_along_joints(instance, isInCell), std::back_inserter(found.curves));
    for (Dag_node* patch : patchwork.getPatchNodes())
        std::ranges::copy_if(
            MO_trim_boundaries(patch), std::back_inserter(found.curves),
            [&](const auto* curve) { return stageOf(curve) > found.first && stageOf(curve) <= found.last; });
    // Not null: `stageOf` gives stages from the local `first` on, and these have commands without
    // a gap.
    found.command = commands[found.first];
    return found;
}

/// Among all its lines it picks what was gone, and what is to go now.
void TrimPatchwork::goOnWith(TrimSide otherSide, const PatchworkPicks& others,
                             const MsfPaintRegions::AtPlace& wasThere) {
    findCurves();
    const MultiSurface& patchwork = *MultiSurface::find(whole);
    const MsfBefore amongItsLines = MO_msf_before_stage(patchwork, stage, cuttingCurves());
    const DagNodeInstance instance(whole);
    const qxLinear::AffineMatrix fromWorld = instance.inverseWorldMatrix();
    // Both have the same cells. `other` marks what the new picks mean, `all` marks the cells that
    // already have a pick in the new list.
    MsfPaintRegions other(instance, amongItsLines), all(instance, amongItsLines);
    for (const qxLinear::Point& pick : others) other.paint(pick * instance.worldMatrix());
    if (otherSide == TrimSide::Keep) side = TrimSide::Keep;
    picks.clear();
    for (Dag_node* patch : patchwork.getPatchNodes()) {
        if (all.isGone(patch)) continue;
        for (const auto& [u, v] : all.places(patch)) {
            // What was gone stays gone. Of the rest, with Discard a cell under the new picks goes
            // and its neighbours stay; with Keep it is the other way round.
            const bool stays =
                wasThere(patch, u, v) && other.isPainted(patch, u, v) == (otherSide == TrimSide::Keep);
            // With Keep the list names what stays, with Discard what goes. Painting the cell at
            // once gives it one pick, however many places it has.
            if (stays != (side == TrimSide::Keep) || all.isPainted(patch, u, v)) continue;
            all.paint(patch, u, v);
            double place[4] = {};
            zq_eval_srf_0(u, v, DAG_get_zq_surface(patch), place);
            // Picks are held in the space of the whole, but the point has been evaluated in that
            // of its patch.
            picks.push_back(qxLinear::Point(place) * DagNodeInstance(patch).worldMatrix() * fromWorld);
        }
    }
}

MO_Command* TrimPatchwork::letEarlierGoOn(Dag_node* whole, TrimSide side, const PatchworkPicks& picks) {
    const MultiSurface* const patchwork = MultiSurface::find(whole);
    if (!patchwork || (side != TrimSide::Keep && side != TrimSide::Discard)) return nullptr;
    const std::optional<EarlierStages> earlier = findEarlier(whole, picks);
    if (!earlier) return nullptr;
    // Has to be read before stages are dropped, as it looks up trims that cutting back removes.
    const LeftByStage left(*patchwork, earlier->last);
    MO_msf_trim_set_stage(whole, static_cast<int>(patchwork->getTrimInfo().stages.size()));
    // Stage `first` itself remains, for its command to redo. With stages 2 to 5 found, 3 to 5 go.
    if (earlier->first < earlier->last) MO_msf_trim_truncate(whole, earlier->first);
    MO_cmd_edit(earlier->command, [&](BaseCommand& object) {
        auto& its = static_cast<TrimPatchwork&>(object);
        // The curves have to be there before `goOnWith`, which divides the ground along them and
        // derives the new picks from its cells.
        its.curves.insert(its.curves.end(), earlier->curves.begin(), earlier->curves.end());
        its.goOnWith(side, picks,
                     [&](const Dag_node* patch, double u, double v) { return left.holds(patch, u, v); });
        return true;
    });
    earlier->command->runNow();
    return earlier->command;
}
