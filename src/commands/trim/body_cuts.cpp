#include "commands/trim/body_cuts.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/fillets/edge_parts.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/pick_insides.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_stages.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

enum class CutOff { Unknown, Inside, Outside };

/// Unknown where users have left some of it, or have cut along other lines as well.
CutOff cutOffBy(const TrimStage& stage, const std::unordered_set<const MO_Curve_on_Surface*>& lines) {
    if (stage.owner != 0 || stage.isForGood || stage.side > TrimSide::Discard) return CutOff::Unknown;
    CutOff all = CutOff::Unknown;
    for (const trim_selector& pick : stage.picks)
        for (const trim_selector::Edge& edge : pick.edges) {
            if (edge.ranges.empty() || !edge.curve->surfaceNode) continue;
            const std::optional<bool> isInside = MO_trim_lies_inside(edge);
            if (!isInside || !lines.contains(edge.curve) || (*isInside && pick.sparesOthers))
                return CutOff::Unknown;
            const CutOff its =
                *isInside == (stage.side == TrimSide::Discard) ? CutOff::Inside : CutOff::Outside;
            if (all != CutOff::Unknown && all != its) return CutOff::Unknown;
            all = its;
        }
    return all;
}

BodyCuts::Lines linesThere(BodyCuts::Lines lines) {
    std::erase_if(lines, DAG_is_curve_waiting);
    return lines;
}

}  // namespace

BodyCuts::BodyCuts(const std::vector<Other>& others) {
    for (const Other& its : others)  // holes are known one by one
        (MO_trim_course(*its.line).isClosed() ? m_rings : m_others)[its.line->surfaceNode].push_back(its);
}

void BodyCuts::know(const Dag_node* face, const Lines& drawn) {
    if (!face || !MO_trim_cmd_find(face) || qxDMD::MultiSurfacePatch::isMultiSurfacePatch(face)) return;
    const MO_Curve_on_Surface* bound = nullptr;  // any of those that the face was cut along
    std::unordered_set<const MO_Curve_on_Surface*> there;
    bool hasBothSides = false;
    for (const MO_Curve_on_Surface* line : drawn) {
        const bool isThere = !DAG_is_curve_waiting(line);
        if (isThere) there.insert(line);
        if (MO_cos_is_trim_boundary(line)) {
            if (bound && bound->trimStage != line->trimStage) return;
            bound = line;
        } else if (isThere && !MO_runs_along_border(line)) {
            hasBothSides = true;
        }
    }
    std::unordered_set<const MO_Curve_on_Surface*> all(drawn.begin(), drawn.end());
    std::vector<Other> others;
    if (const auto its = m_others.find(face); its != m_others.end())
        for (const Other& other : its->second) {
            all.insert(other.line);
            if (!MO_cos_is_trim_boundary(other.line)) continue;
            if (bound && bound->trimStage != other.line->trimStage) {
                if (others.empty()) continue;  // users have cut along it by itself
                return;
            }
            bound = other.line;
            others.push_back(other);
        }
    const TrimStage* const stage = bound ? MO_trim_stage_along(bound) : nullptr;
    const CutOff cutOff = stage ? cutOffBy(*stage, all) : CutOff::Unknown;
    if (cutOff == CutOff::Unknown) return;
    const int number = static_cast<int>(bound->trimStage) + 1;
    const bool isInsideGone = cutOff == CutOff::Inside;
    // Between a plate and the boss that stands on it nothing has gone. Else users have left some of the face.
    if (hasBothSides && !isCutBeside(face, number, linesThere(drawn), isInsideGone)) return;
    // Where one of the others has come off a silhouette, it encloses further places, and these are meant, too.
    std::unordered_set<const MO_Command*> drawers;
    for (const Other& its : others) drawers.insert(MO_cos_drawer(its.line));
    if (const auto rings = m_rings.find(face); isInsideGone && rings != m_rings.end())
        std::ranges::copy_if(rings->second, std::back_inserter(others),
                             [&](const Other& ring) { return drawers.contains(MO_cos_drawer(ring.line)); });
    m_cuts[face] = {number, isInsideGone, std::move(others), std::move(there)};
}

bool BodyCuts::isCutWithOthers(const Dag_node* face) const {
    const auto its = m_cuts.find(face);
    return its != m_cuts.end() && !its->second.others.empty();
}

bool BodyCuts::cut(Dag_node* face, const Lines& drawn) const {
    const auto its = m_cuts.find(face);
    if (its == m_cuts.end()) return false;
    const auto& [stage, isInsideGone, others, before] = its->second;
    Lines there, away;
    for (MO_Curve_on_Surface* line : drawn) (DAG_is_curve_waiting(line) ? away : there).push_back(line);
    const bool areSame = there.size() == before.size() &&
                         std::ranges::all_of(there, [&](const auto* line) { return before.contains(line); });
    if (areSame && others.empty()) return false;
    if (std::ranges::any_of(others, &Other::isToMove)) {  // who runs last sees all of them
        for (MO_Curve_on_Surface* line : there)
            if (!MO_cos_is_trim_boundary(line)) DAG_let_curve_join_trim(line, uint32_t(stage - 1));
        return true;
    }
    for (const Other& other : others) (DAG_is_curve_waiting(other.line) ? away : there).push_back(other.line);
    const auto enclosesNothing = [](const MO_Curve_on_Surface* line) {
        return MO_cos_inside(line) == CosInside::Unknown;
    };
    if (there.empty() || std::ranges::any_of(there, enclosesNothing)) return false;
    MO_cmd_current()->object->declare();  // picks ask who draws the curves
    for (MO_Curve_on_Surface* line : away) {
        if (!MO_cos_is_trim_boundary(line) && !DAG_is_ground_inside(line)) continue;
        DAG_let_curve_wait(line, false);  // the face no longer lies beside it altogether
        DAG_let_curve_leave_trims(line);
    }
    return trimAgainBeside(face, stage, there, isInsideGone) == TrimStatus::Done;
}
