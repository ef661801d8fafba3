#include "commands/surfaces/shapes_below.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <unordered_set>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/inputs.h"
#include "commands/other_grounds.h"
#include "commands/trim/absent.h"
#include "commands/trim/body_cuts.h"
#include "commands/trim/drawers.h"
#include "commands/trim/further_faces.h"
#include "commands/trim/next_faces.h"
#include "commands/trim/rims_over_joints.h"
#include "commands/trim/tool_stages.h"
#include "commands/trim/trim_patchwork.h"
#include "commands/trim/window_pieces.h"
#include "commands/trim/windows_on_plates.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_stages.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "scene/walks/walkers.h"

/// Where a walk that has begun at the whole has met it.
static Dag_path pathOf(const DagNodeInstance& whole, const DagWalker& walk) {
    Dag_path path = whole.path() ? *whole.path() : Dag_path();
    if (const DagNodeInstance below = walk.currentInstance(); below.path())
        path.nodes.insert(path.nodes.end(), below.path()->nodes.begin(), below.path()->nodes.end());
    return path;
}

static bool isPartOfAbsent(const Dag_node* node) {
    while (node && !MO_is_absent(node)) node = DAG_get_parent(node);
    return node;
}

std::vector<SurfaceInWorld> MO_surfaces_below(const DagNodeInstance& picked,
                                              const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
                                              bool areCutByOthers, const ToolStages* tools) {
    Dag_node* const whole = picked.node();
    const bool mayComeBack = areCutByOthers || MO_are_trimmed_along(drawn);
    std::vector<SurfaceInWorld> found;
    std::unordered_set<const Dag_node*> known;
    const auto hasLeft = [](const Dag_node* node) {
        const auto* const patch = qxDMD::MultiSurfacePatch::find(node);
        return patch && !patch->owner();
    };
    const auto hasCutBefore = [=](Dag_node* node) {
        return tools && !isPartOfAbsent(node) && tools->isLeft(node);
    };
    const auto add = [&](Dag_node* node, const Dag_path* path) {
        if (!DAG_get_zq_surface(node) || hasLeft(node) || !known.insert(node).second) return;
        if (node != whole && !mayComeBack && DAG_is_trimmed_away(node) &&
            !MO_stages_before_trims_along(MO_cmd_current(), node) && !hasCutBefore(node))
            return;
        if (auto surface = MO_copy_world_surface(node, path))
            found.push_back({node, std::move(surface), DagNodeInstance(node, path).isMirrored()});
    };
    if (DAG_get_zq_surface(whole)) {
        add(whole, picked.path());
        return found;
    }
    for (DagWalker below(whole); below.notAtEnd(); below.next()) {
        const Dag_path path = pathOf(picked, below);
        add(below.current(), &path);
    }
    qxDMD::MultiSurface::forEachPatchNode(whole, [&](Dag_node* patch) { add(patch, picked.path()); });
    return found;
}

static std::vector<DagNodeInstance> nodesBelow(const DagNodeInstance& whole,
                                               bool (*accepts)(const Dag_node*)) {
    std::vector<DagNodeInstance> found;
    for (DagWalker below(whole.node()); below.notAtEnd(); below.next()) {
        if (!accepts(below.current())) continue;
        const Dag_path path = pathOf(whole, below);
        found.emplace_back(below.current(), &path);
    }
    return found;
}
std::vector<DagNodeInstance> MO_curve_nodes_below(const DagNodeInstance& whole) {
    return nodesBelow(whole, [](const Dag_node* node) { return DAG_get_zq_spline(node) != nullptr; });
}
std::vector<DagNodeInstance> MO_surface_nodes_below(const DagNodeInstance& whole) {
    return nodesBelow(whole, [](const Dag_node* node) { return DAG_get_zq_surface(node) != nullptr; });
}
std::vector<DagNodeInstance> MO_scans_below(const DagNodeInstance& whole) {
    return nodesBelow(whole,
                      [](const Dag_node* node) { return DAG_get_mesh(node) || DAG_get_zq_spline(node); });
}

std::vector<ZqOwned<zq_spline>> MO_curves_below(const DagNodeInstance& whole) {
    std::vector<ZqOwned<zq_spline>> found;
    for (const DagNodeInstance& each : MO_curve_nodes_below(whole))
        if (const auto curve = MO_copy_world_curve(each.node(), each.path()))
            zq_for_ring(curve->first, [&](const zq_spline* its) { found.emplace_back(zq_copy(its)); });
    return found;
}

namespace {

struct DrawnOnOne {
    DrawingOfCommand::Outputs curves;
    std::vector<int32_t> counts;  ///< of each input; none where they aren't known
};

/// Lines are none. A window may have been open when it was drawn last, as while its pieces are moved one by one.
void addWindows(const DrawnOnOne& drawn, const DrawnOnEach& ofInputs, DrawnWindows& windows) {
    const auto isOfWindow = [&](const MO_Curve_on_Surface* curve, size_t window) {
        if (curve->flags & COS_WINDOW_PIECE) return true;  // other commands draw the rest
        return window != DrawnOnEach::kNoWindow && (MO_cos_inside(curve) != CosInside::Unknown ||
                                                    std::ranges::count(ofInputs.windows, window) > 1);
    };
    auto curve = drawn.curves.begin();
    for (size_t input = 0; input < drawn.counts.size(); ++input) {
        const size_t window = ofInputs.windows.empty() ? input : ofInputs.windows[input];
        const bool isNew = input < ofInputs.areNew.size() && ofInputs.areNew[input];
        for (int32_t left = drawn.counts[input]; left > 0 && curve != drawn.curves.end(); --left, ++curve)
            if (isOfWindow(*curve, window))
                windows.push_back({*curve, window == DrawnOnEach::kNoWindow ? input : window, isNew});
    }
}

/// The surface is no part any more of what the command draws on.
bool hasLostGround(const DrawnOnOne& drawn) {
    return !drawn.curves.empty() && MO_has_lost_ground(*MO_cmd_current(), drawn.curves[0]);
}

template <class Visit>
void forEachDrawn(const DrawnOnOne& drawn, Visit visit) {
    auto curve = drawn.curves.begin();
    for (size_t input = 0; input < drawn.counts.size(); ++input)
        for (int32_t left = drawn.counts[input]; left > 0 && curve != drawn.curves.end(); --left)
            visit(input, (*curve++).value);
}

/// Of each input that draws a part of a window, while other commands draw the rest.
using PieceSides = std::vector<std::optional<CosSides>>;
PieceSides sidesOfPieces(const std::vector<DrawnOnOne*>& drawn, size_t inputs) {
    PieceSides sides(inputs);
    for (const DrawnOnOne* its : drawn)
        forEachDrawn(*its, [&](size_t input, const MO_Curve_on_Surface* curve) {
            if (curve->flags & COS_WINDOW_PIECE) sides[input] = MO_cos_sides(curve);
        });
    return sides;
}

/// It is one on the next plate, too, and takes its side along where nothing else tells that. On the plate's back it is the other one.
void goOnAsPieces(const DrawnOnOne& drawn, const PieceSides& former) {
    forEachDrawn(drawn, [&](size_t input, MO_Curve_on_Surface* curve) {
        if (!former[input]) return;
        curve->flags |= COS_WINDOW_PIECE;
        const CosSides before = *former[input], now = MO_cos_sides(curve);
        const bool areWallsKnown = now.wall != CosWall::Unknown && before.wall != CosWall::Unknown;
        if (now.inside != CosInside::Unknown || !areWallsKnown) return;
        MO_cos_set_sides(curve,
                         {now.wall == before.wall ? before.inside : MO_other_side(before.inside), now.wall});
    });
}

/// The trims along its windows go on without them, until they come back. Where all of the plate is on one side of what cut it, so are the
/// pieces that were picked there.
void letLeavePlate(const DrawnOnOne& drawn, const DrawnOnEach& ofInputs) {
    Dag_node* const plate = drawn.curves.empty() ? nullptr : drawn.curves[0]->surfaceNode;
    for (MO_Curve_on_Surface* const curve : drawn.curves)
        DAG_let_curve_stay_behind(curve, false);           // others of its command are drawn elsewhere
    if (ofInputs.bodies && isPartOfAbsent(plate)) return;  // a copy that waits comes back as it was
    if (ofInputs.isInside && !qxDMD::MultiSurfacePatch::isMultiSurfacePatch(plate))
        if (const std::optional<bool> isInside = ofInputs.isInside(plate)) {
            for (MO_Curve_on_Surface* const curve : drawn.curves)
                if (MO_cos_is_trim_boundary(curve)) DAG_let_curve_lie_beside(curve, *isInside);
            return;
        }
    DrawnWindows windows;
    addWindows(drawn, ofInputs, windows);
    for (const DrawnWindow& its : windows)
        if (!qxDMD::MultiSurfacePatch::isMultiSurfacePatch(its.curve->surfaceNode) &&
            MO_cos_is_trim_boundary(its.curve)) {
            DAG_let_curve_wait(its.curve, false);  // it may have left while the window was open
            DAG_let_curve_leave_trims(its.curve);
        }
}

/// All of the surface lay beside what cut it, and others of that cut it now. The trims go on along these.
void comeBackAsOthers(const DrawnOnOne& drawn, const DrawnOnEach& ofInputs) {
    const auto windowOf = [&](size_t input) {
        const bool isWindow = !ofInputs.windows.empty() && ofInputs.windows[input] != DrawnOnEach::kNoWindow;
        return isWindow ? ofInputs.windows[input] : input;
    };
    std::unordered_set<size_t> there;
    bool isAnyFurther = false;  // as the next copy of a drill, where a former one has gone
    forEachDrawn(drawn, [&](size_t input, const MO_Curve_on_Surface* curve) {
        if (DAG_is_curve_waiting(curve)) return;
        there.insert(windowOf(input));
        isAnyFurther |=
            input < ofInputs.areNew.size() && ofInputs.areNew[input] && MO_cos_is_trim_boundary(curve);
    });
    forEachDrawn(drawn, [&](size_t input, MO_Curve_on_Surface* curve) {
        if (!DAG_is_ground_inside(curve) || !(isAnyFurther || there.contains(windowOf(input)))) return;
        DAG_let_curve_wait(curve, false);
        DAG_let_curve_leave_trims(curve);
    });
}

/// A body that has come to a face beside others, as the second plate to the wall of a drill, cuts it like these.
std::vector<bool> newOn(const DrawnOnOne& face, const DrawnOnEach& ofInputs) {
    std::vector<bool> areNew = ofInputs.areNew;
    if (!ofInputs.bodies || ofInputs.windows.empty() || areNew.size() != face.counts.size()) return areNew;
    std::unordered_set<size_t> known;
    for (size_t input = 0; input < face.counts.size(); ++input)
        if (face.counts[input] > 0) known.insert(ofInputs.windows[input]);
    for (size_t input = 0; input < areNew.size(); ++input)
        areNew[input] = areNew[input] || !known.contains(ofInputs.windows[input]);
    return areNew;
}

/// The bodies don't meet any more, and it is known of all surfaces that were cut whether they lie in the other one.
bool doAllLieBeside(const std::vector<DrawnOnOne*>& drawn, const DrawnOnEach& ofInputs) {
    const auto isCut = [](const DrawnOnOne* its) { return MO_are_trimmed_along(its->curves); };
    return ofInputs.bodies &&
           (ofInputs.bodies->isPartMeant || !ofInputs.bodies->others.empty() ||
            std::ranges::any_of(drawn, isCut)) &&
           std::ranges::all_of(drawn, [&](const DrawnOnOne* its) {
               return hasLostGround(*its) || ofInputs.isInside(its->curves[0]->surfaceNode).has_value();
           });
}

/// Of curves whose inputs have left the surface: whether all of it lies within these, or to the left of lines.
using Beside = std::unordered_map<const MO_Curve_on_Surface*, bool>;

/// The picked region goes on without those that it lay on the same side of as all of the surface does now, and is gone with any other.
/// Where nothing would be left by that, its last cut stays.
void leavePick(const trim_selector& pick, TrimSide side, const Beside& beside) {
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

/// Nothing is drawn anywhere. A surface is whole where all of it lies on the side that was left.
void letInputsLeave(const DrawnOnOne& drawn, const DrawnOnEach& ofInputs) {
    if (!ofInputs.liesWithin || DAG_is_trimmed_away(drawn.curves[0]->surfaceNode)) return;
    Beside beside;
    std::set<const TrimStage*> stages;
    forEachDrawn(drawn, [&](size_t input, MO_Curve_on_Surface* curve) {
        if (!MO_cos_is_trim_boundary(curve) || curve->flags & COS_WINDOW_PIECE) return;
        const TrimStage* const stage = MO_trim_stage_along(curve);
        if (!stage || stage->owner != 0) return;
        stages.insert(stage);
        if (const std::optional<bool> isWithin = ofInputs.liesWithin(input, *curve))
            beside.emplace(curve, *isWithin);
        else if (DAG_is_ground_inside(curve))
            DAG_let_curve_wait(curve, false);
    });
    for (const TrimStage* const stage : stages)
        for (const trim_selector& pick : stage->picks) leavePick(pick, stage->side, beside);
}

/// Answers the faces that are cut by that: nobody else has to see to them.
std::unordered_set<const Dag_node*> cutBodies(const BodyCuts& bodies,
                                              const DrawingOfCommand::Outputs& drawn) {
    std::unordered_map<const Dag_node*, size_t> numbers;
    std::vector<BodyCuts::Lines> onFaces;
    for (MO_Curve_on_Surface* const line : drawn) {
        const auto [its, isFirst] = numbers.try_emplace(line->surfaceNode, onFaces.size());
        if (isFirst) onFaces.emplace_back();
        onFaces[its->second].push_back(line);
    }
    std::unordered_set<const Dag_node*> areCut;
    for (const BodyCuts::Lines& its : onFaces)
        if (bodies.cut(its[0]->surfaceNode, its)) areCut.insert(its[0]->surfaceNode);
    return areCut;
}

}  // namespace

bool MO_draw_on_each(std::vector<Output<MO_Curve_on_Surface*>>& outputs, CurvesByNode curves,
                     const DrawnOnEach& ofInputs, const DrawingOfCommand& drawing) {
    std::map<Dag_node*, DrawnOnOne> standing;
    std::vector<DrawnOnOne*> inOrder;
    const std::unordered_set<const MO_Curve_on_Surface*> wereThere(outputs.begin(), outputs.end());
    for (const auto& output : outputs) {
        if (!output.value || !output->surfaceNode) continue;
        DrawnOnOne& its = standing[output->surfaceNode];
        if (its.curves.empty()) inOrder.push_back(&its);
        its.curves.push_back(output);
    }
    const size_t count = ofInputs.inputCount;
    const bool areKnown = ofInputs.counts.size() == count * inOrder.size();
    DrawnWindows windows;
    for (size_t i = 0; i < inOrder.size(); ++i) {
        inOrder[i]->counts.resize(count);
        if (areKnown)
            std::copy_n(ofInputs.counts.begin() + ptrdiff_t(i * count), count, inOrder[i]->counts.begin());
        addWindows(*inOrder[i], ofInputs, windows);
    }
    if (ofInputs.bodies)
        for (const auto& [curve, input] : ofInputs.bodies->elsewhere)
            if (ofInputs.windows[input] != DrawnOnEach::kNoWindow)
                windows.push_back({curve, ofInputs.windows[input]});
    FurtherFaces further(ofInputs.joint, ofInputs.areOneBody);
    const auto isSheet = [&](size_t input) {
        return ofInputs.joint > 0 && ofInputs.windows[input] == DrawnOnEach::kNoWindow;
    };
    for (const DrawnOnOne* its : inOrder)
        forEachDrawn(*its, [&](size_t input, const MO_Curve_on_Surface* curve) {
            if (isSheet(input)) further.know(curve, input);
        });
    BodyCuts bodies(ofInputs.bodies.value_or(DrawnOnEach::Bodies()).others);
    if (ofInputs.bodies || ofInputs.areSheetsCutByBody) {
        for (const auto& [face, its] : standing) bodies.know(face, {its.curves.begin(), its.curves.end()});
        for (const auto& [face, its] : curves)
            if (!standing.contains(face)) bodies.know(face, {});
    }
    const PieceSides pieces = sidesOfPieces(inOrder, count);
    const WindowsOnPlates former(windows);
    const SparedCurves spared = former.spared();
    const bool areOnOne = standing.size() < 2 && std::ranges::all_of(curves, [&](const auto& its) {
                              return standing.contains(its.first);
                          });
    const RimsOverJoints rims(areOnOne ? DrawnWindows() : windows, ofInputs.ways);

    DrawingOfCommand::Outputs shown;
    std::vector<DrawnFrom> onNewGround;
    std::vector<int32_t> counts;
    windows.clear();
    std::vector<std::pair<MO_Curve_on_Surface*, size_t>> ofSheets;
    const auto add = [&](const DrawnOnOne& its) {
        addWindows(its, ofInputs, windows);
        forEachDrawn(its, [&](size_t input, MO_Curve_on_Surface* curve) {
            if (isSheet(input)) ofSheets.emplace_back(curve, input);
        });
        shown.insert(shown.end(), its.curves.begin(), its.curves.end());
        counts.insert(counts.end(), its.counts.begin(), its.counts.end());
    };
    for (size_t i = 0; i < curves.size(); ++i) {
        DrawnOnOne own = standing[curves[i].first];
        const bool isNewGround = std::ranges::all_of(own.curves, DAG_is_curve_waiting);
        if (areKnown)
            MO_pass_to_next_faces(*DAG_get_zq_surface(curves[i].first), curves[i].second, ofInputs.inputs[i],
                                  ofInputs.windows, ofInputs.courses, own.curves, own.counts);
        DrawnOfInputs known{ofInputs.inputs[i], own.counts, count, newOn(own, ofInputs)};
        known.courses = ofInputs.courses, known.ways = ofInputs.ways, known.spared = &spared;
        known.areDrawnWhole = bodies.isCutWithOthers(curves[i].first);
        if (!drawing.showOn(curves[i].first, own.curves, std::move(curves[i].second), &known)) continue;
        if (count == 1) own.counts = {static_cast<int32_t>(own.curves.size())};
        standing.erase(curves[i].first);
        if (areKnown) goOnAsPieces(own, pieces);
        comeBackAsOthers(own, ofInputs);
        add(own);
        if (isNewGround)
            std::ranges::move(MO_name_inputs(own.curves, own.counts), std::back_inserter(onNewGround));
    }
    if (shown.empty() && !doAllLieBeside(inOrder, ofInputs)) {
        for (const DrawnOnOne* its : inOrder) {
            if (hasLostGround(*its)) continue;
            MO_let_stay_behind(its->curves);
            letInputsLeave(*its, ofInputs);
        }
        return false;
    }
    std::vector<DrawnOnOne> left;  // on what another surface has taken the place of
    for (auto& [surface, its] : standing) {
        if (hasLostGround(its)) {
            if (DAG_is_deleted(surface) ||
                MO_is_ground_replaced(MO_name_inputs(its.curves, its.counts), onNewGround))
                left.push_back(std::move(its));
            else
                add(its);  // it has left its group, and keeps its cuts
            continue;
        }
        letLeavePlate(its, ofInputs);
        drawing.keepFirst(MO_let_all_wait(its.curves, its.counts, spared), its.curves);
        if (!its.curves.empty()) add(its);
    }
    for (const auto& output : shown)
        if (!wereThere.contains(output)) MO_msf_gets_curve(output->surfaceNode);
    outputs = shown, ofInputs.counts = counts;
    for (const DrawnOnOne& its : left) {
        outputs.insert(outputs.end(), its.curves.begin(), its.curves.end());
        ofInputs.counts.insert(ofInputs.counts.end(), its.counts.begin(), its.counts.end());
    }
    for (DrawnOnOne& its : left) {
        MO_go_over(MO_name_inputs(its.curves, its.counts), onNewGround);
        letLeavePlate(its, ofInputs);
        drawing.keepFirst(MO_let_all_wait(its.curves, its.counts), its.curves);
        // Those on a deleted surface have gone with it, and files don't know them.
        if (!its.curves.empty() && !DAG_is_deleted(its.curves[0]->surfaceNode)) add(its);
    }
    outputs = std::move(shown), ofInputs.counts = std::move(counts);
    if (!areKnown) return true;
    const auto isCut = [areCut = cutBodies(bodies, outputs)](const MO_Curve_on_Surface* curve) {
        return areCut.contains(curve->surfaceNode);
    };
    DrawnWindows onOthers = windows;
    std::erase_if(onOthers, [&](const DrawnWindow& its) { return isCut(its.curve); });
    std::erase_if(ofSheets, [&](const auto& its) { return isCut(its.first); });
    former.cutOut(onOthers);
    rims.goOn(windows);
    further.cut(ofSheets);
    return true;
}
