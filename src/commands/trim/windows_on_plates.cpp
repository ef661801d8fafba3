#include "commands/trim/windows_on_plates.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>

#include "base/in_order.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/fillets/edge_parts.h"
#include "commands/trim/counted_stages.h"
#include "commands/trim/trim_surface.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/overlapped_windows.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "nurbs/boxes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

bool isCut(const DrawnWindow& its) {
    return MO_cos_is_trim_boundary(its.curve);
}

/// Patchworks are trimmed as one, and see to that themselves. What touches a border from the next plate encloses nothing there, while a
/// window may have been cut out along its own side on that border.
bool isOnPlate(const DrawnWindow& its) {
    return !qxDMD::MultiSurfacePatch::isMultiSurfacePatch(its.curve->surfaceNode) &&
           (isCut(its) || !MO_runs_along_border(its.curve));
}

/// There may be thousands of windows: who needs it asks later whether the stage was picked beside this one.
std::shared_ptr<const TrimStage> usersStage(const MO_Curve_on_Surface* curve) {
    if (!MO_cos_is_trim_boundary(curve) && !(DAG_is_curve_waiting(curve) && MO_has_left_trim(curve)))
        return nullptr;
    const Trim_info* const trims = DAG_get_trim_face(curve->surfaceNode);
    if (!trims || curve->trimStage >= trims->stages.size() || !MO_trim_cmd_find(curve->surfaceNode))
        return nullptr;
    const std::shared_ptr<const TrimStage>& stage = trims->stages[curve->trimStage];
    return stage->owner == 0 && !stage->picks.empty() ? stage : nullptr;
}

/// It came later than the cut along others, was cut out with them, and has gone. Those that users have left whole are known to the stage.
bool hasLeftUnknown(const MO_Curve_on_Surface* curve) {
    const Trim_info* const trims = DAG_get_trim_face(curve->surfaceNode);
    if (!DAG_is_curve_waiting(curve) || !trims || curve->trimStage >= trims->stages.size()) return false;
    const auto isKnown = [=](const trim_selector& pick) {
        const auto& edges = (pick.asPicked ? *pick.asPicked : pick).edges;
        return std::ranges::find(edges, curve, &trim_selector::Edge::curve) != edges.end();
    };
    const std::vector<trim_selector>& picks = trims->stages[curve->trimStage]->picks;
    return !picks.empty() && std::ranges::none_of(picks, isKnown);
}

bool encloses(const Dag_node* plate, const DrawnWindows& window, const MO_Curve_on_Surface& other) {
    zq_mmbox box;
    zq_set_box_init(&box, 2);
    std::vector<MO_Curve_on_Surface*> curves;
    for (const DrawnWindow& its : window) {
        curves.push_back(its.curve);
        zq_box_box_join(&box, zq_box(its.curve->spline), &box, 2);
    }
    if (!zq_box_Xin(zq_box(other.spline), &box, 2)) return false;
    const TrimCut cut(plate, nullptr, curves);
    double uv[4] = {};
    zq_eval_bs_0(other.spline->start(), other.spline, uv);
    const std::optional<size_t> region = cut.regionAt(uv[0], uv[1]);
    const std::vector<size_t> inside = cut.regionsInside(0);
    return region && std::ranges::find(inside, *region) != inside.end();
}

/// Without those that lie within others, but for what is within these again.
void leaveIslands(const Dag_node* plate, std::vector<const DrawnWindows*>& windows) {
    const std::vector<const DrawnWindows*> all = windows;
    std::erase_if(windows, [&](const DrawnWindows* its) {
        return std::ranges::count_if(all,
                                     [=](const DrawnWindows* other) {
                                         return other != its && encloses(plate, *other, *(*its)[0].curve);
                                     }) %
                   2 !=
               0;
    });
}

bool doPart(const Dag_node* plate, const std::vector<MO_Curve_on_Surface*>& curves) {
    return TrimCut(plate, nullptr, curves).regions.size() > 1;
}

/// A line across what earlier trims have left of a plate parts that, though not the whole surface.
bool doPartWhatIsLeft(const Dag_node* plate, const std::vector<MO_Curve_on_Surface*>& curves) {
    const zq_face* const left = DAG_get_first_trim_region(plate);
    size_t count = 0;
    zq_for_ring(left, [&](const zq_face*) { ++count; });
    return left && TrimCut(plate, left, curves).regions.size() > count;
}

}  // namespace

WindowsOnPlates::WindowsOnPlates(const DrawnWindows& drawn, const IsPlate& isFlush) {
    for (const DrawnWindow& its : drawn) {
        if (!isOnPlate(its)) continue;
        const bool isWaiting = DAG_is_curve_waiting(its.curve);
        std::shared_ptr<const TrimStage> stage = usersStage(its.curve);
        if (!stage && MO_cos_inside(its.curve) == CosInside::Unknown) continue;  // a piece without the others
        if (!stage && hasLeftUnknown(its.curve)) continue;
        m_windows.emplace(its.curve, its.window);
        m_former.push_back({its.curve, its.window, MO_middle_in_world(its.curve), isWaiting, std::move(stage),
                            its.curve->trimStage, its.curve->surfaceNode, MO_cos_sides(its.curve)});
    }
    forgetOverlapped();
    forgetPieces(isFlush);
    for (const Former& its : m_former) m_there[its.plate].insert(its.window);
}

SparedCurves WindowsOnPlates::spared() const {
    std::map<size_t, std::unordered_set<const Dag_node*>> cutOutOf;
    for (const Former& its : m_former)
        if (its.stage) cutOutOf[its.window].insert(its.plate);
    SparedCurves spared;
    for (const Former& its : m_former)
        if (const auto plates = cutOutOf.find(its.window);
            plates != cutOutOf.end() && !plates->second.contains(its.plate))
            spared.insert(its.curve);
    return spared;
}

void WindowsOnPlates::forgetOverlapped() {
    std::map<std::pair<size_t, const Dag_node*>, CurveSet> windows;
    for (const Former& its : m_former) windows[{its.window, its.plate}].insert(its.curve);
    std::unordered_map<const TrimStage*, OverlappedWindows> stages;
    for (Former& its : m_former) {
        if (!its.stage) continue;
        CurveSet window = windows.at({its.window, its.plate});
        if (its.curve->flags & COS_WINDOW_PIECE)
            for (const MO_Curve_on_Surface* piece : MO_pieces_of_window(its.curve)) window.insert(piece);
        if (stages.try_emplace(its.stage.get(), *its.stage).first->second.contain(window))
            its.stage = nullptr;
    }
}

/// While the pieces of a window are moved one after the other, the first ones enclose nothing where they have come to. A plate
/// that was deleted meanwhile has no surface. Across what earlier trims have left of a plate, users see lines that they can cut along: there
/// it is left whole until they do, unless they have hidden it, or only choose which of two flush ones stays.
void WindowsOnPlates::forgetPieces(const IsPlate& isFlush) {
    std::map<std::pair<size_t, const Dag_node*>, std::vector<MO_Curve_on_Surface*>> whole;
    Windows cutOut;
    for (const Former& its : m_former)
        if (its.stage)
            cutOut.insert(its.window);
        else if (!its.isWaiting && DAG_get_zq_surface(its.plate))
            whole[{its.window, its.plate}].push_back(its.curve);
    const auto isForOthers = [&](const Dag_node* plate) {
        return DAG_get_disp_invisible(plate) || (isFlush && isFlush(plate));
    };
    for (const auto& [its, curves] : whole)
        if (cutOut.contains(its.first) && !doPart(its.second, curves) &&
            (isForOthers(its.second) || !doPartWhatIsLeft(its.second, curves)))
            std::erase_if(m_former, [&](const Former& former) {
                return std::ranges::find(curves, former.curve) != curves.end();
            });
}

/// Where it is thrown through several plates, one above the other, each goes on as the one next to it.
const WindowsOnPlates::Former* WindowsOnPlates::formerOf(const DrawnWindows& its) const {
    const Former* nearest = nullptr;
    double least = HUGE_VAL;
    for (const bool isWaiting : {false, true})
        for (const Former& former : m_former) {
            if (former.window != its[0].window || former.isWaiting != isWaiting) continue;
            if (nearest && nearest->isWaiting != isWaiting) break;
            for (const DrawnWindow& each : its)
                if (const double far = distance(former.middle, MO_middle_in_world(each.curve)); far < least)
                    nearest = &former, least = far;
        }
    return nearest;
}

/// One that was left whole, and has gone since, counts as well.
bool WindowsOnPlates::areAllCutOut() const {
    std::unordered_set<const TrimStage*> stages;
    std::unordered_set<const MO_Curve_on_Surface*> cutOut, known;
    for (const Former& its : m_former) {
        if (!its.isWaiting && !its.stage) known.insert(its.curve);
        if (!its.stage || its.stage->side != TrimSide::Discard || !stages.insert(its.stage.get()).second)
            continue;
        for (const trim_selector& pick : its.stage->picks)
            for (const trim_selector::Edge& edge : (pick.asPicked ? *pick.asPicked : pick).edges)
                (edge.ranges.empty() ? known : cutOut).insert(edge.curve);
    }
    return !cutOut.empty() &&
           std::ranges::all_of(known, [&](const auto* curve) { return cutOut.contains(curve); });
}

/// What lies within some of the windows has stayed, as in the middle of a "0".
bool WindowsOnPlates::areIslandsLeft() const {
    std::unordered_set<const TrimStage*> stages;
    std::unordered_set<const MO_Curve_on_Surface*> around, within;
    for (const Former& its : m_former) {
        if (!its.stage || !stages.insert(its.stage.get()).second) continue;
        for (const trim_selector& pick : its.stage->picks)
            for (const trim_selector::Edge& edge : (pick.asPicked ? *pick.asPicked : pick).edges)
                if (const std::optional<bool> isInside = MO_trim_lies_inside(edge))
                    (*isInside ? within : around).insert(edge.curve);
    }
    return std::ranges::any_of(around, [&](const auto* curve) { return !within.contains(curve); });
}

/// Each lies on the same sides of these windows.
std::vector<trim_selector> WindowsOnPlates::picksAs(const TrimStage& stage, const DrawnWindows& there,
                                                    const Windows& arrived) const {
    std::vector<trim_selector> picks;
    for (const trim_selector& pick : stage.picks) {
        std::map<size_t, bool> areInside;
        for (const trim_selector* its : {pick.asPicked.get(), &pick})
            for (const trim_selector::Edge& edge : its ? its->edges : std::vector<trim_selector::Edge>()) {
                const auto window = m_windows.find(edge.curve);
                const std::optional<bool> isInside = MO_trim_lies_inside(edge);
                if (window != m_windows.end() && isInside) areInside.emplace(window->second, *isInside);
            }
        trim_selector its;
        bool isNew = false, isInside = false;
        for (const DrawnWindow& each : there) {
            const auto side = areInside.find(each.window);
            if (side == areInside.end() || MO_cos_inside(each.curve) == CosInside::Unknown) continue;
            its.edges.push_back(MO_trim_edge_beside(each.curve, side->second));
            isNew |= arrived.contains(each.window), isInside |= side->second;
        }
        const bool wasInside = std::ranges::any_of(areInside, [](const auto& side) { return side.second; });
        if (isNew && isInside == wasInside) picks.push_back(std::move(its));
    }
    return picks;
}

/// Other parts of the window may have come back to the plate than those that have left it: it is cut out by all of them.
void WindowsOnPlates::joinTrims(Dag_node* plate, const DrawnWindows& its) const {
    const bool isPartlyCut = std::ranges::any_of(its, isCut);
    bool isFurther = false;
    for (const DrawnWindow& each : its) {
        if (isCut(each) || MO_cos_inside(each.curve) == CosInside::Unknown) continue;
        const auto former = std::ranges::find_if(m_former, [&](const Former& former) {
            return former.stage && former.window == each.window && former.plate == plate &&
                   former.sides.areOnWallOf(MO_cos_sides(each.curve)) &&
                   !(isPartlyCut && std::ranges::any_of(former.stage->picks, &trim_selector::sparesOthers));
        });
        if (former == m_former.end()) continue;
        DAG_let_curve_join_trim(each.curve, former->number);
        isFurther = true;
    }
    if (isFurther) MO_trim_cmd_ensure(plate);
}

/// Who counts the stages that a plate had when he picked it.
void WindowsOnPlates::tellReaders(Dag_node* plate, int added,
                                  const std::shared_ptr<const TrimStage>& stage) const {
    std::vector<WindowStage> elsewhere;
    const MO_Command* cutter = nullptr;
    for (const Former& its : m_former)
        if (its.stage == stage)
            elsewhere.push_back({its.plate, int(its.number)}), cutter = MO_trim_cmd_find(its.plate);
    MO_window_has_come(plate, added, elsewhere, cutter);
}

void WindowsOnPlates::cutOut(const DrawnWindows& drawn) const {
    MapInOrder<Dag_node*, std::map<size_t, DrawnWindows>> plates;
    for (const DrawnWindow& its : drawn)
        if (isOnPlate(its) && !DAG_is_curve_waiting(its.curve))
            plates[its.curve->surfaceNode][its.window].push_back(its);
    for (const auto& [plate, windows] : plates) {
        const auto before = m_there.find(plate);
        MapInOrder<std::shared_ptr<const TrimStage>, Windows> arrived;
        std::vector<const DrawnWindows*> furtherWindows;
        DrawnWindows windowsThere;
        for (const auto& [window, its] : windows) {
            std::ranges::copy(its, std::back_inserter(windowsThere));
            if (before != m_there.end() && before->second.contains(window)) {
                joinTrims(plate, its);
                continue;
            }
            if (std::ranges::any_of(its, isCut)) continue;
            if (const Former* const former = formerOf(its)) {
                if (former->stage) arrived[former->stage].insert(window);
            } else if (its[0].isNew && areAllCutOut()) {
                furtherWindows.push_back(&its);
            }
        }
        if (furtherWindows.size() > 1 && areIslandsLeft()) leaveIslands(plate, furtherWindows);
        std::vector<trim_selector> further;
        for (const DrawnWindows* const its : furtherWindows) {
            trim_selector& inside = further.emplace_back();
            for (const DrawnWindow& each : *its)
                if (MO_cos_inside(each.curve) != CosInside::Unknown)
                    inside.edges.push_back(MO_trim_edge_beside(each.curve, true));
        }
        if (!arrived.empty() || !further.empty())
            MO_cmd_current()->object->declare();  // picks ask who draws the curves
        for (const auto& [stage, its] : arrived) {
            const int before = DAG_get_trim_face_list(plate);
            trimBeside(plate, stage->side, picksAs(*stage, windowsThere, its));
            tellReaders(plate, DAG_get_trim_face_list(plate) - before, stage);
        }
        trimBeside(plate, TrimSide::Discard, further);
    }
}
