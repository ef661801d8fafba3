#include "commands/trim/windows_beside.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "commands/commands.h"
#include "commands/references.h"
#include "commands/trim/drawers.h"
#include "commands/trim/windows_in_space.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_stages.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

/// The picked region goes on without those that it lay on the same side of as all of the surface does now, and is gone with any other.
/// Where nothing would be left by that, its last cut stays.
void leavePick(const trim_selector& pick, TrimSide side, const GroundBeside& beside) {
    bool isGone = false, isStillBound = false, isKnown = true;
    for (const trim_selector::Edge& edge : pick.edges) {
        if (edge.ranges.empty()) continue;
        const auto its = beside.find(edge.curve);
        const std::optional<bool> isGroundWithin =
            its != beside.end() ? its->second : DAG_is_ground_inside(edge.curve);
        const std::optional<bool> isWithin = MO_trim_lies_within(edge);
        if (isGroundWithin && isWithin)
            isGone |= isGroundWithin != isWithin;
        else if (DAG_stays_curve_behind(edge.curve))
            isKnown = false;
        else
            isStillBound = true;
    }
    const bool isAnythingLeft =
        side == TrimSide::Keep ? isKnown && !isGone : isGone || (isKnown && isStillBound);
    for (const trim_selector::Edge& edge : pick.edges)
        if (const auto its = beside.find(edge.curve); isAnythingLeft && its != beside.end())
            DAG_let_curve_lie_beside(edge.curve, its->second);
        else if (!isAnythingLeft && DAG_is_ground_inside(edge.curve))
            DAG_let_curve_wait(edge.curve, false);
}

const TrimStage* usersStage(const MO_Curve_on_Surface* curve) {
    const TrimStage* const stage = MO_cos_is_trim_boundary(curve) ? MO_trim_stage_along(curve) : nullptr;
    return stage && stage->owner == 0 ? stage : nullptr;
}

/// It stays behind, and all of the surface lies on one side of it.
bool liesBeside(const MO_Curve_on_Surface* piece, const Dag_node* surface) {
    return piece->surfaceNode == surface && DAG_stays_curve_behind(piece) && DAG_is_ground_inside(piece);
}

/// Other sides of a window have come to the surface than those that have left it, as when it was turned round: it is cut out along these.
void cutOutAlongOthers(Dag_node* surface) {
    std::vector<trim_selector> picks;
    std::unordered_set<const MO_Curve_on_Surface*> known;
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        const TrimStage* const stage = liesBeside(curve, surface) ? usersStage(curve) : nullptr;
        if (!stage || stage->side != TrimSide::Discard) continue;
        const std::vector<MO_Curve_on_Surface*> others = MO_others_of_window(curve);
        const auto isReady = [&](const MO_Curve_on_Surface* other) {
            return known.insert(other).second && !MO_cos_is_trim_boundary(other) &&
                   MO_cos_inside(other) != CosInside::Unknown;
        };
        if (others.empty() || !std::ranges::all_of(others, isReady)) continue;
        trim_selector& inside = picks.emplace_back();
        for (MO_Curve_on_Surface* other : others) inside.edges.push_back(MO_trim_edge_beside(other, true));
    }
    if (picks.empty()) return;
    MO_cmd_current()->object->declare();  // picks ask who draws the curves
    trimBeside(surface, TrimSide::Discard, picks);
}

/// They may have left one by one, and only the last of them tells.
void letWindowsLeave(const Dag_node* surface) {
    std::unordered_set<const MO_Curve_on_Surface*> known;
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next) {
        if (!DAG_stays_curve_behind(curve) || !usersStage(curve) || known.contains(curve)) continue;
        std::vector<const MO_Curve_on_Surface*> pieces = MO_pieces_of_window(curve);
        std::erase_if(pieces, [=](const MO_Curve_on_Surface* piece) {
            return piece->surfaceNode != surface || !usersStage(piece);
        });
        known.insert(pieces.begin(), pieces.end());
        if (!std::ranges::all_of(pieces, DAG_stays_curve_behind)) continue;
        const GroundBeside beside = MO_ground_beside_window(curve);
        SetInOrder<const TrimStage*> stages;
        for (const MO_Curve_on_Surface* piece : pieces)
            if (beside.contains(piece)) stages.insert(usersStage(piece));
        MO_let_leave_picks(stages, beside);
    }
}

}  // namespace

void MO_let_leave_picks(const SetInOrder<const TrimStage*>& stages, const GroundBeside& beside) {
    for (const TrimStage* const stage : stages)
        for (const trim_selector& pick : stage->picks) leavePick(pick, stage->side, beside);
}

void MO_let_windows_leave(const MO_Command& drawer) {
    for (const MO_CmdReference* its = drawer.constructors; its; its = its->next)
        if (its->node && DAG_get_zq_surface(its->node) && DAG_get_trim_face(its->node))
            letWindowsLeave(its->node), cutOutAlongOthers(its->node);
}

void MO_let_windows_come_back(Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    bool isAnyBeside = false;
    for (const MO_Curve_on_Surface* its = DAG_get_curves_on_surface(surface); its; its = its->next)
        isAnyBeside = isAnyBeside || liesBeside(its, surface);
    if (!isAnyBeside) return;
    for (const auto& output : drawn)
        if (output.value && output->surfaceNode == surface)
            for (const MO_Curve_on_Surface* piece : MO_pieces_of_window(output))
                if (liesBeside(piece, surface) && MO_cos_drawer(piece) != MO_cmd_current())
                    DAG_let_curve_wait(const_cast<MO_Curve_on_Surface*>(piece), false);
    cutOutAlongOthers(surface);
}
