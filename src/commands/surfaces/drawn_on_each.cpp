#include "commands/surfaces/drawn_on_each.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/in_order.h"
#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/other_grounds.h"
#include "commands/trim/absent.h"
#include "commands/trim/further_faces.h"
#include "commands/trim/next_faces.h"
#include "commands/trim/rims_over_joints.h"
#include "commands/trim/trim_patchwork.h"
#include "commands/trim/window_pieces.h"
#include "commands/trim/window_sides.h"
#include "commands/trim/windows_beside.h"
#include "commands/trim/windows_on_plates.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_stages.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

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
        DAG_let_curve_stay_behind(curve, false);                 // others of its command are drawn elsewhere
    if (ofInputs.bodies && MO_is_part_of_absent(plate)) return;  // a copy that waits comes back as it was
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

/// Nothing is drawn anywhere. A surface is whole where all of it lies on the side that was left.
void letInputsLeave(const DrawnOnOne& drawn, const DrawnOnEach& ofInputs) {
    if (!ofInputs.liesWithin || DAG_is_trimmed_away(drawn.curves[0]->surfaceNode)) return;
    GroundBeside beside;
    SetInOrder<const TrimStage*> stages;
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
    MO_let_leave_picks(stages, beside);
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

bool isSheet(size_t input, const DrawnOnEach& ofInputs) {
    return ofInputs.joint > 0 && ofInputs.windows[input] == DrawnOnEach::kNoWindow;
}

/// What a command has drawn before, surface by surface.
struct Standing {
    using Outputs = DrawingOfCommand::Outputs;
    Standing(const Outputs& outputs, const DrawnOnEach& ofInputs);

    DrawnWindows windows(const DrawnOnEach& ofInputs) const;
    FurtherFaces sheets(const DrawnOnEach& ofInputs) const;
    BodyCuts bodies(const CurvesByNode& curves, const DrawnOnEach& ofInputs) const;
    /// The command stays on the one surface that it has drawn on.
    bool isOnOne(const CurvesByNode& curves) const {
        return onEach.size() < 2 &&
               std::ranges::all_of(curves, [this](const auto& its) { return onEach.contains(its.first); });
    }

    MapInOrder<Dag_node*, DrawnOnOne> onEach;
    std::vector<DrawnOnOne*> inOrder;
    bool areKnown;  ///< which input has drawn which
};

Standing::Standing(const Outputs& outputs, const DrawnOnEach& ofInputs) {
    for (const auto& output : outputs) {
        if (!output.value || !output->surfaceNode) continue;
        DrawnOnOne& its = onEach[output->surfaceNode];
        if (its.curves.empty()) inOrder.push_back(&its);
        its.curves.push_back(output);
    }
    const size_t count = ofInputs.inputCount;
    areKnown = ofInputs.counts.size() == count * inOrder.size();
    for (size_t i = 0; i < inOrder.size(); ++i) {
        inOrder[i]->counts.resize(count);
        if (areKnown)
            std::copy_n(ofInputs.counts.begin() + ptrdiff_t(i * count), count, inOrder[i]->counts.begin());
    }
}

DrawnWindows Standing::windows(const DrawnOnEach& ofInputs) const {
    DrawnWindows windows;
    for (const DrawnOnOne* its : inOrder) addWindows(*its, ofInputs, windows);
    if (ofInputs.bodies)
        for (const auto& [curve, input] : ofInputs.bodies->elsewhere)
            if (ofInputs.windows[input] != DrawnOnEach::kNoWindow)
                windows.push_back({curve, ofInputs.windows[input]});
    return windows;
}

FurtherFaces Standing::sheets(const DrawnOnEach& ofInputs) const {
    FurtherFaces further(ofInputs.joint, ofInputs.areOneBody);
    for (const DrawnOnOne* its : inOrder)
        forEachDrawn(*its, [&](size_t input, const MO_Curve_on_Surface* curve) {
            if (isSheet(input, ofInputs)) further.know(curve, input);
        });
    return further;
}

BodyCuts Standing::bodies(const CurvesByNode& curves, const DrawnOnEach& ofInputs) const {
    BodyCuts bodies(ofInputs.bodies.value_or(DrawnOnEach::Bodies()).others);
    if (!ofInputs.bodies && !ofInputs.areSheetsCutByBody) return bodies;
    for (const auto& [face, its] : onEach) bodies.know(face, {its.curves.begin(), its.curves.end()});
    for (const auto& [face, its] : curves)
        if (!onEach.contains(face)) bodies.know(face, {});
    return bodies;
}

class DrawingOnEach {
 public:
    DrawingOnEach(DrawingOfCommand::Outputs& outputs, const CurvesByNode& curves, const DrawnOnEach& ofInputs,
                  const DrawingOfCommand& drawing)
        : m_outputs(outputs),
          m_ofInputs(ofInputs),
          m_drawing(drawing),
          m_standing(outputs, ofInputs),
          m_bodies(m_standing.bodies(curves, ofInputs)),
          m_sheets(m_standing.sheets(ofInputs)),
          m_pieces(sidesOfPieces(m_standing.inOrder, ofInputs.inputCount)),
          m_plates(m_standing.windows(ofInputs),
                   ofInputs.bodies ? ofInputs.bodies->isFlush : WindowsOnPlates::IsPlate()),
          m_spared(m_plates.spared()),
          m_rims(m_standing.isOnOne(curves) ? DrawnWindows() : m_standing.windows(ofInputs), ofInputs.ways) {}

    bool run(CurvesByNode curves);

 private:
    void drawOn(Dag_node* surface, UvCurves curves, const std::vector<size_t>& inputs);
    void add(const DrawnOnOne& drawn);
    /// They have nothing to show. Answers those whose place another surface has taken.
    std::vector<DrawnOnOne> leaveOthers();
    void goOverFrom(std::vector<DrawnOnOne> left);
    /// As users have cut the surfaces that were there before.
    void cutNewGround();

    DrawingOfCommand::Outputs& m_outputs;
    const DrawnOnEach& m_ofInputs;
    const DrawingOfCommand& m_drawing;

    Standing m_standing;  ///< less and less of it, as it is drawn anew
    const BodyCuts m_bodies;
    const FurtherFaces m_sheets;
    const PieceSides m_pieces;
    const WindowsOnPlates m_plates;
    const SparedCurves m_spared;
    const RimsOverJoints m_rims;

    DrawingOfCommand::Outputs m_shown;
    std::vector<int32_t> m_counts;
    DrawnWindows m_windows;
    std::vector<std::pair<MO_Curve_on_Surface*, size_t>> m_ofSheets;
    std::vector<DrawnFrom> m_onNewGround;
};

void DrawingOnEach::add(const DrawnOnOne& drawn) {
    addWindows(drawn, m_ofInputs, m_windows);
    forEachDrawn(drawn, [&](size_t input, MO_Curve_on_Surface* curve) {
        if (isSheet(input, m_ofInputs)) m_ofSheets.emplace_back(curve, input);
    });
    m_shown.insert(m_shown.end(), drawn.curves.begin(), drawn.curves.end());
    m_counts.insert(m_counts.end(), drawn.counts.begin(), drawn.counts.end());
}

void DrawingOnEach::drawOn(Dag_node* surface, UvCurves curves, const std::vector<size_t>& inputs) {
    DrawnOnOne own = m_standing.onEach[surface];
    const bool isNewGround = std::ranges::all_of(own.curves, DAG_is_curve_waiting);
    if (m_standing.areKnown)
        MO_pass_to_next_faces(*DAG_get_zq_surface(surface), curves, inputs, m_ofInputs.windows,
                              m_ofInputs.courses, own.curves, own.counts);
    DrawnOfInputs known{inputs, own.counts, m_ofInputs.inputCount, newOn(own, m_ofInputs)};
    known.courses = m_ofInputs.courses, known.ways = m_ofInputs.ways, known.spared = &m_spared;
    const auto& bodies = m_ofInputs.bodies;
    known.areDrawnWhole = m_ofInputs.areLinesInGap || m_bodies.isCutWithOthers(surface) ||
                          (bodies && bodies->isCutForGroup && bodies->isCutForGroup(surface));
    if (!m_drawing.showOn(surface, own.curves, std::move(curves), &known)) return;
    if (m_ofInputs.inputCount == 1) own.counts = {static_cast<int32_t>(own.curves.size())};
    m_standing.onEach.erase(surface);
    if (m_standing.areKnown) goOnAsPieces(own, m_pieces);
    comeBackAsOthers(own, m_ofInputs);
    add(own);
    if (isNewGround)
        std::ranges::move(MO_name_inputs(own.curves, own.counts), std::back_inserter(m_onNewGround));
}

std::vector<DrawnOnOne> DrawingOnEach::leaveOthers() {
    std::vector<DrawnOnOne> left;
    for (auto& [surface, its] : m_standing.onEach) {
        if (hasLostGround(its)) {
            if (DAG_is_deleted(surface) ||
                MO_is_ground_replaced(MO_name_inputs(its.curves, its.counts), m_onNewGround))
                left.push_back(std::move(its));
            else
                add(its);  // it has left its group, and keeps its cuts
            continue;
        }
        letLeavePlate(its, m_ofInputs);
        m_drawing.keepFirst(MO_let_all_wait(its.curves, its.counts, m_spared), its.curves);
        if (!its.curves.empty()) add(its);
    }
    return left;
}

/// While others go over, they find both: what is shown now, and what has been left.
void DrawingOnEach::goOverFrom(std::vector<DrawnOnOne> left) {
    m_outputs = m_shown, m_ofInputs.counts = m_counts;
    for (const DrawnOnOne& its : left) {
        m_outputs.insert(m_outputs.end(), its.curves.begin(), its.curves.end());
        m_ofInputs.counts.insert(m_ofInputs.counts.end(), its.counts.begin(), its.counts.end());
    }
    for (DrawnOnOne& its : left) {
        MO_go_over(MO_name_inputs(its.curves, its.counts), m_onNewGround);
        letLeavePlate(its, m_ofInputs);
        m_drawing.keepFirst(MO_let_all_wait(its.curves, its.counts), its.curves);
        // Those on a deleted surface have gone with it, and files don't know them.
        if (!its.curves.empty() && !DAG_is_deleted(its.curves[0]->surfaceNode)) add(its);
    }
    m_outputs = std::move(m_shown), m_ofInputs.counts = std::move(m_counts);
}

void DrawingOnEach::cutNewGround() {
    const auto isCut = [areCut = cutBodies(m_bodies, m_outputs)](const MO_Curve_on_Surface* curve) {
        return areCut.contains(curve->surfaceNode);
    };
    DrawnWindows onOthers = m_windows;
    std::erase_if(onOthers, [&](const DrawnWindow& its) { return isCut(its.curve); });
    std::erase_if(m_ofSheets, [&](const auto& its) { return isCut(its.first); });
    m_plates.cutOut(onOthers);
    m_rims.goOn(m_windows);
    m_sheets.cut(m_ofSheets);
}

bool DrawingOnEach::run(CurvesByNode curves) {
    const std::unordered_set<const MO_Curve_on_Surface*> wereThere(m_outputs.begin(), m_outputs.end());
    for (size_t i = 0; i < curves.size(); ++i)
        drawOn(curves[i].first, std::move(curves[i].second), m_ofInputs.inputs[i]);
    if (m_shown.empty() && !doAllLieBeside(m_standing.inOrder, m_ofInputs)) {
        for (const DrawnOnOne* its : m_standing.inOrder) {
            if (hasLostGround(*its)) continue;
            MO_let_stay_behind(its->curves);
            letInputsLeave(*its, m_ofInputs);
        }
        if (m_ofInputs.mayCloseWindows) {
            MO_close_windows_beside(*MO_cmd_current());
            MO_let_windows_leave(*MO_cmd_current());
        }
        return false;
    }
    std::vector<DrawnOnOne> left = leaveOthers();
    for (const auto& output : m_shown)
        if (!wereThere.contains(output)) MO_msf_gets_curve(output->surfaceNode);
    goOverFrom(std::move(left));
    if (m_standing.areKnown) cutNewGround();
    return true;
}

}  // namespace

bool MO_draw_on_each(std::vector<Output<MO_Curve_on_Surface*>>& outputs, CurvesByNode curves,
                     const DrawnOnEach& ofInputs, const DrawingOfCommand& drawing) {
    DrawingOnEach all(outputs, curves, ofInputs, drawing);
    return all.run(std::move(curves));
}
