#include "commands/trim/ends.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "base/in_order.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/recording.h"
#include "commands/trim/before_trims.h"
#include "commands/trim/counted_stages.h"
#include "commands/trim/switched_trims.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

CurvesByNode takeCurves(SurfaceEnds& ends) {
    CurvesByNode curves;
    for (auto& [surface, end] : ends) curves.emplace_back(surface, std::exchange(end.curves, {}));
    return curves;
}

namespace {

using CurvesDrawn = std::map<const Dag_node*, std::vector<MO_Curve_on_Surface*>>;

uint64_t ownerOfStages() {
    MO_Command& its = *MO_cmd_current();
    if (its.trimOwner == 0) its.trimOwner = MO_new_trim_owner();
    return its.trimOwner;
}

/// What lies behind stays there, also when it comes back.
void leaveStage(Dag_node* surface, int stage) {
    TrimWish keepsPlace{.side = TrimSide::Discard, .points = {}, .owner = ownerOfStages()};
    keepsPlace.mayTakeAll = true;
    replaceTrimStages(surface, stage, 1, {&keepsPlace, 1});
}

/// Not where the curves cut nothing off for a while, as when another command gives a part back that they end at. Nor where it still knows
/// its regions by curves that have gone: those that were left then didn't cut anything off. Nor where it keeps what these take.
bool followsCurves(const Dag_node* surface, int stage) {
    const TrimStage* const its = MO_trim_record_stage(DAG_get_trim_face(surface), stage);
    const auto isFollowed = [=](const trim_selector::Edge& edge) {
        return edge.curve->surfaceNode == surface && !DAG_is_curve_waiting(edge.curve) &&
               MO_trim_lies_inside(edge) != true;
    };
    return its && std::ranges::all_of(its->picks, [&](const trim_selector& pick) {
               return !pick.edges.empty() && std::ranges::all_of(pick.edges, isFollowed);
           });
}

bool isThere(const TrimFaces& left, const std::pair<double, double>& place) {
    return zq_find_in_ring(left.ring.get(), [&](const zq_face* face) {
        return ZQI_isParameterValueActive(face, place.first, place.second) == 1;
    });
}

/// Curves on a surface that was drawn anew in other parameters may run there as if they had only moved, with the other side behind them.
bool takesWhatStays(const Dag_node* surface, int stage, const SurfaceEnd& end) {
    const auto left = trimFacesAt(surface, stage);
    if (!left) return false;
    std::shared_ptr<const TrimFaces> before;
    return std::ranges::any_of(end.behind, [&](const auto& place) {
        if (isThere(*left, place)) return false;
        if (!before) before = trimFacesAt(surface, stage - 1);
        return !before || isThere(*before, place);
    });
}

/// True where the command at work has come before others, and runs once more: it has read what they had left.
bool comeBeforeYounger(const SurfaceEnds& ends, const CurvesDrawn& drawn) {
    MO_Command* const command = MO_cmd_current();
    if (!command) return false;
    bool isAny = false;
    for (const auto& [surface, end] : ends) {
        const auto its = drawn.find(surface);
        const auto isAlong = [&, surface = surface](const auto* curve) {
            return MO_is_trimmed_along(surface, curve);
        };
        if (its == drawn.end() || std::ranges::any_of(its->second, isAlong) ||
            qxDMD::MultiSurfacePatch::isMultiSurfacePatch(surface) || MO_stage_left(command, surface))
            continue;
        isAny |= MO_come_before_younger_ends(*command, surface, ownerOfStages());
    }
    if (isAny) MO_cmd_after_work(*command, [=] { command->runNow(); });
    return isAny;
}

/// Users have switched its trims off.
bool isSwitchedOff(const MO_Command& command) {
    const auto* const its = dynamic_cast<const SwitchesTrims*>(command.object.get());
    return its && !its->isToTrim();
}

}  // namespace

std::optional<int> MO_stage_left(const MO_Command* command, const Dag_node* surface) {
    const Trim_info* const trims = command && command->trimOwner != 0 ? DAG_get_trim_face(surface) : nullptr;
    if (!trims || isSwitchedOff(*command)) return std::nullopt;
    const auto stage = std::ranges::find_if(trims->stages, [=](const auto& stage) {
        return stage->owner == command->trimOwner && stage->keepsPlace();
    });
    return stage == trims->stages.end() ? std::nullopt
                                        : std::optional(static_cast<int>(stage - trims->stages.begin()) + 1);
}

void MO_trim_ends(const SurfaceEnds& ends, std::span<const Output<MO_Curve_on_Surface*>> drawn,
                  const std::map<Dag_node*, int>& before) {
    CurvesDrawn curves;
    for (MO_Curve_on_Surface* curve : drawn)
        if (curve && !DAG_is_curve_waiting(curve)) curves[curve->surfaceNode].push_back(curve);
    if (comeBeforeYounger(ends, curves)) return;
    for (const auto& [surface, end] : ends) {
        TrimWish wish{TrimSide::Keep, end.behind};
        wish.curves = curves[surface];
        wish.meansIslands = true;
        if (wish.curves.empty()) continue;
        if (wish.points.empty()) wish.mayTakeAll = true, wish.owner = ownerOfStages();
        const auto own = std::ranges::find_if(wish.curves, [&, surface = surface](const auto* curve) {
            return MO_is_trimmed_along(surface, curve);
        });
        const auto count = before.find(surface);
        if (own == wish.curves.end()) {
            // Stages of a patch that do nothing keep a place for those of its patchwork.
            const int last = DAG_get_trim_face_list(surface);
            const bool isPatch = qxDMD::MultiSurfacePatch::isMultiSurfacePatch(surface);
            const std::optional<int> left = MO_stage_left(MO_cmd_current(), surface);
            const int stage = isPatch ? last + 1 : left ? *left : vacantTrimStage(surface);
            replaceTrimStages(surface, stage, stage <= last, {&wish, 1});
            if (MO_Command* const command = MO_cmd_current())
                MO_come_behind_earlier_trims(*command, surface, stage);
            // A panel that takes another one's place may have come to those who read it before it came here.
            MO_window_has_come(surface, DAG_get_trim_face_list(surface) - last, {}, MO_cmd_current());
        } else {
            const int stage = static_cast<int>((*own)->trimStage) + 1;
            const bool wasThere = !MO_trims_leave_nothing(DAG_get_trim_face(surface), stage);
            const bool areSeveral = count != before.end() && (count->second > 1 || wish.curves.size() > 1);
            if (!areSeveral && !wish.points.empty() && wasThere && followsCurves(surface, stage) &&
                !takesWhatStays(surface, stage, end))
                continue;
            const bool isLeftBefore = !MO_trims_leave_nothing(DAG_get_trim_face(surface), stage - 1);
            // Along its border nothing is cut off: what had gone is whole again.
            if (replaceTrimStages(surface, stage, 1, {&wish, 1}) == TrimStatus::NothingCutOff && !wasThere &&
                isLeftBefore && !qxDMD::MultiSurfacePatch::isMultiSurfacePatch(surface))
                leaveStage(surface, stage);
        }
    }
}

bool MO_leave_ends(std::span<const Output<MO_Curve_on_Surface*>> drawn) {
    MapInOrder<Dag_node*, std::set<int>> stages;
    for (MO_Curve_on_Surface* curve : drawn)
        if (curve && MO_is_trimmed_along(curve->surfaceNode, curve) && !(curve->flags & COS_USERS_TRIM))
            stages[curve->surfaceNode].insert(static_cast<int>(curve->trimStage) + 1);
    for (const auto& [surface, its] : stages)
        if (!qxDMD::MultiSurfacePatch::isMultiSurfacePatch(
                surface))  // the patchwork's stages have one number
            for (const int stage : its) leaveStage(surface, stage);
    // It has read what there was before its own stages, and is to read all of them now.
    if (MO_Command* const command = MO_cmd_current(); !stages.empty() && command && isSwitchedOff(*command))
        MO_cmd_after_work(*command, [=] { command->touch(); });
    return !stages.empty();
}
