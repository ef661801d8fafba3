#include "commands/surfaces/intersect.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "commands/drawn_curves.h"
#include "commands/surfaces/copied_cuts.h"
#include "commands/surfaces/cut_as_meant.h"
#include "commands/surfaces/flush_faces.h"
#include "commands/surfaces/group_bounds.h"
#include "commands/surfaces/meeting_side.h"
#include "commands/surfaces/met_lines.h"
#include "commands/surfaces/other_meetings.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/surfaces/walls_met.h"
#include "commands/trim/beside_sheet.h"
#include "display/entities/displayables.h"
#include "geometry/trims/replay.h"
#include "nurbs/boxes.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Vector;

namespace {

/// The part of the plane that may meet one of the surfaces.
ZqOwned<zq_surface> sheetOf(const VO_Displayable& plane, const std::vector<SurfaceInWorld>& surfaces) {
    qxLinear::AffineMatrix place;
    Vector normal;
    if (surfaces.empty() || !plane.plane(place) || !plane.direction(normal)) return nullptr;
    zq_mmbox box;
    zq_set_box_init(&box, 3);
    for (const SurfaceInWorld& each : surfaces) zq_box_box_join(&box, zq_box(each.surface.get()), &box, 3);
    const double margin = 0.1 * zq_v_dist(box.min, box.max, 3);
    for (const int axis : {0, 1, 2}) box.min[axis] -= margin, box.max[axis] += margin;
    return ZqOwned<zq_surface>(zq_srf_ipl(place.translation().data(), normal.data(), &box));
}

/// None of its surfaces was there when the command last ran: another body has taken the place of that one.
bool hasComeSince(const MeetingSide& side, const MeetingSide& other) {
    if (other.sources.empty()) return other.drawn.empty();  // older scenes don't know them
    const auto isOf = [&](const DrawnSource& source) {
        return source.isListed && std::ranges::any_of(side.surfaces, [&](const MetSurface& its) {
                   return DrawnSource(DagNodeInstance(its.its.node)).isSame(source);
               });
    };
    return std::ranges::none_of(other.sources, isOf);
}

/// Of a face that others have cut below the group, what they have left is what there is, however often it was cut since.
void takeFacesBelow(MeetingSide& side) {
    for (MetSurface& surface : side.surfaces) {
        if (!MO_is_met_below(side.whole, surface.its.node)) continue;
        const auto left = MO_left_below(side.whole, surface.its.node);
        surface.faces = left ? std::shared_ptr<const zq_face>(left, left->ring.get()) : nullptr;
    }
}

/// The sheet has come into a gap that parts the body, and touches nothing of it.
bool liesBetween(const std::vector<MetSurface>& sheets, const std::vector<MetSurface>& faces,
                 double tolerance) {
    AmongCutters amongSheets(sheets, false, tolerance);
    std::set<std::optional<bool>> sides;
    for (const MetSurface& face : faces) sides.insert(amongSheets(face).isBehind);
    return sides.size() > 1;
}

bool isMet(const MeetingSide& side) {
    return std::ranges::any_of(side.surfaces, [](const MetSurface& its) { return !its.lines.empty(); });
}

}  // namespace

/// One run, step by step. What a step finds out is there for those behind it.
struct Intersect::Run {
    Intersect& its;
    MeetingSide below{its.target,       its.targetSheets, its.onTarget,
                      its.targetCounts, its.cutTarget,    its.uncutTarget};
    MeetingSide above{its.plane ? nullptr : its.first.value,
                      its.firstSheets,
                      its.onFirst,
                      its.firstCounts,
                      its.cutFirst,
                      its.uncutFirst};
    const bool areBothCut = its.isOnBoth && !its.plane;
    MeetingKind kind{false, its.cutTarget.empty(), its.tolerance};
    std::vector<SurfaceInWorld> targets = {}, cutters = {};
    std::vector<const MO_Curve_on_Surface*> cutsOfCopies =
        {};  ///< along which the originals of copies were cut
    bool areCopies = false;
    FlushPairs flush = {};

    // One of both encloses something, and the other one is a sheet.
    bool isOneOpen = false, isTargetHalved = false;
    bool isHalving = false;  ///< the sheet goes through the body
    bool isBetween = false;  ///< it lies in a gap of that
    MeetingSide& halved() { return isTargetHalved ? below : above; }
    MeetingSide& sheet() { return isTargetHalved ? above : below; }

    bool findSurfaces();
    void tellWhatEncloses();
    bool meet();
    void learnOfBodies();
    void learnOfSheet();
    std::optional<bool> draw();
    bool cutBodiesAsMeant();
    void cutHalvesAsMeant(bool isAnyMet);
    int operator()();
};

/// False where there is nothing to meet the target with.
bool Intersect::Run::findSurfaces() {
    const bool haveOthers = areBothCut && !kind.isNew;
    if (haveOthers)
        for (MeetingSide* const side : {&below, &above})
            side->others = MO_lines_of_other_meetings(side->whole);
    const bool isMeantKnown = below.uncut.isInsideGone || above.uncut.isInsideGone || its.isMeantHidden();
    const auto hasCut = [&](const MeetingSide& side, const MeetingSide& other) {
        return isMeantKnown || MO_are_trimmed_along(other.drawn) || !other.others.empty() ||
               (haveOthers && !MO_cuts_by_other_meetings(side.whole).empty());
    };
    const auto surfacesOf = [&](const DagNodeInstance& whole, MeetingSide& side, const MeetingSide& other) {
        std::vector<SurfaceInWorld> all = MO_surfaces_below(whole, side.drawn, !side.others.empty(),
                                                            hasCut(side, other) ? &its.toolStages : nullptr);
        const size_t gone = std::erase_if(
            all, [&](const SurfaceInWorld& each) { return MO_has_gone_below(side.whole, each.node); });
        side.hasGone = gone > 0 && all.empty() && MO_are_trimmed_along(other.drawn);
        return all;
    };
    targets = surfacesOf(its.target.place(), below, above);
    if (!its.plane)
        cutters = surfacesOf(its.first.place(), above, below);
    else if (auto sheet = sheetOf(***its.plane, targets))
        cutters.push_back({nullptr, std::move(sheet)});
    if (cutters.empty() && !above.hasGone) return false;

    below.surfaces = MO_surfaces_to_meet(its.target, targets, its.isTargetTurned, its.areSidesAsSeen(),
                                         its.toolStages, hasCut(below, above));
    above.surfaces = MO_surfaces_to_meet(above.whole, cutters, its.isFirstTurned, its.areSidesAsSeen(),
                                         its.toolStages, hasCut(above, below));
    if (areBothCut)
        for (MeetingSide* const side : {&below, &above}) takeFacesBelow(*side);
    return true;
}

void Intersect::Run::tellWhatEncloses() {
    if (kind.isNew && its.isOnBoth)
        for (const MeetingSide* const side : {&below, &above})
            MO_let_meetings_learn(side->whole, side->surfaces);
    if (!its.isOnBoth && !its.plane && below.isGroup()) cutsOfCopies = MO_cuts_by_other_meetings(its.target);
    areCopies = MO_tell_cut_copies(cutsOfCopies, above.surfaces);
    above.hasCome = hasComeSince(above, below), below.hasCome = hasComeSince(below, above);
    if (above.isGroup()) its.firstSheets.turnTogether(above.surfaces, !above.hasCome, kind.together());
    if ((its.isOnBoth || areCopies) && below.isGroup())
        its.targetSheets.turnTogether(below.surfaces, !below.hasCome, kind.together());
    for (MeetingSide* const side : {&below, &above}) {
        MO_let_bodies_enclose(side->surfaces);
        if (side->isGroup())
            MO_tell_what_bounds_group(
                side->surfaces, side->sheets.windowsOf(side->surfaces, side->surfaces.size()), its.tolerance);
    }
    isTargetHalved = below.doesEnclose();
    kind.areBodies = areBothCut && isTargetHalved && above.doesEnclose();
    isOneOpen = areBothCut && isTargetHalved != above.doesEnclose();
    if (isOneOpen) halved().meant = halved().uncut.partHidden(halved().drawn);
    isHalving = isOneOpen && (isTargetHalved ? its.firstSheets.doOnlyPart(its.first.place())
                                             : its.targetSheets.doOnlyPart(its.target.place()));
}

/// False where some of the lines can't be found.
bool Intersect::Run::meet() {
    const bool haveWalls =
        its.isOnBoth ? kind.areBodies || isHalving : above.isGroup() && above.doesEnclose();
    return MO_meet_surfaces(
        below.surfaces, above.surfaces,
        {its.tolerance, its.isOnBoth, its.isFirstTurned != its.isTargetTurned, kind.areBodies, haveWalls},
        flush);
}

void Intersect::Run::learnOfBodies() {
    MO_tell_what_is_meant(below.meeting(), above.meeting(), its.flushChoice);
    for (const MeetingSide* const side : {&below, &above})
        if (side->others.empty() || MO_are_trimmed_along(side->drawn))
            side->uncut.learn(side->drawn, side->meant);
    MO_leave_out_idle_lines({below.surfaces, below.drawn, below.uncut, below.meant},
                            {above.surfaces, above.drawn, above.uncut, above.meant}, flush, its.tolerance,
                            its.flushChoice);
}

void Intersect::Run::learnOfSheet() {
    MeetingSide &body = halved(), &sheet = this->sheet();
    if (isHalving) {
        isBetween = isMet(body) && !isMet(sheet) && liesBetween(sheet.surfaces, body.surfaces, its.tolerance);
        body.isPartedThere = isBetween;
        const bool isSheetHidden =
            !sheet.uncut.isInsideGone && MO_is_sheet_hidden_beside(sheet.uncut, sheet.drawn);
        // Where a sheet parts a body, places tell what goes. Copies in arrays go by their lines until the sheet lies in a face or a gap, or users
        // have hidden it.
        const auto isCopy = [](const MetSurface& each) { return MO_is_in_array(each.its.node); };
        if (!flush.empty() || isBetween || isSheetHidden || body.uncut.isInsideGone ||
            std::ranges::none_of(body.surfaces, isCopy)) {
            body.uncut.learn(body.drawn, body.meant);
            // The outline of a face that it lies in is drawn by the walls beside that, and tells nothing.
            constexpr CutPart kOutside{TrimSide::Discard, false};
            const bool isCutAround =
                isSheetHidden || (!flush.empty() && MO_parts_cut_off(sheet.drawn).contains(kOutside));
            sheet.uncut.learn(sheet.drawn, isCutAround ? std::optional(kOutside) : std::nullopt);
        }
    }
    MO_leave_faces_to_sheet({body.surfaces, body.drawn, body.uncut, body.meant}, isTargetHalved, flush,
                            its.tolerance);
    if (isHalving)
        for (MetSurface& each : sheet.surfaces) MO_leave_out_touches_along_others(each, its.tolerance);
}

/// Nothing where both don't meet, and false where what they draw isn't all that is needed.
std::optional<bool> Intersect::Run::draw() {
    const bool isOtherMet = kind.areBodies && isMet(above);
    // A pin with a round end as wide as itself has no line.
    const bool isOnlyOtherMet = isOtherMet && below.drawn.empty(),
               isOnlyTargetMet = kind.areBodies && !isOtherMet && above.drawn.empty();
    const bool doOverlap =
        areCopies && MO_do_copies_overlap(cutsOfCopies, above.surfaces, below.surfaces, its.tolerance);
    const DrawingOfCommand drawing{
        [this](Dag_node* node, auto& outputs, UvCurves curves, DrawnOfInputs* known) {
            // What one alone has drawn is known by where it lies, but for a pin through two walls.
            const bool isPlaceEnough =
                known->inputCount == 1 && !isBetween && !MO_are_on_both_walls(curves, outputs);
            return its.showOn(node, outputs, std::move(curves), isPlaceEnough ? nullptr : known);
        },
        [this](size_t count, auto& outputs) { its.keepFirst(count, outputs); }};
    if (!MO_draw_on_side(below, above, kind, drawing) && !isOnlyOtherMet && !isBetween) {
        if (kind.areBodies ? below.drawn.empty() && above.drawn.empty() : areBothCut)
            MO_draw_on_side(above, below, kind, drawing);
        return std::nullopt;
    }
    if (areCopies)
        return (!below.doesEnclose() || MO_follow_on_copies(above, below, its.tolerance, drawing)) &&
               !doOverlap;
    if (areBothCut) return MO_draw_on_side(above, below, kind, drawing) || isOnlyTargetMet || isBetween;
    its.keepFirst(MO_take_off(above.drawn, above.counts), above.drawn);
    return true;
}

bool Intersect::Run::cutBodiesAsMeant() {
    bool areDone = true;
    for (const auto& [side, other] : {std::pair(&below, &above), std::pair(&above, &below)})
        areDone = MO_cut_as_meant(side->whole, side->surfaces, other->surfaces, its.tolerance, side->drawn,
                                  side->others, side->uncut) &&
                  areDone;
    return areDone;
}

void Intersect::Run::cutHalvesAsMeant(bool isAnyMet) {
    MeetingSide &body = halved(), &sheet = this->sheet();
    const std::optional<bool> isInsideGone = body.uncut.isInsideGone;
    if (!isInsideGone) {
        sheet.uncut.flush = isBetween || !flush.empty() ? MO_sheets_beside_all(sheet.surfaces, body.surfaces,
                                                                               sheet.drawn, its.tolerance)
                                                        : std::vector<Dag_node*>();
        return;
    }
    if (isAnyMet)
        MO_cut_as_meant(body.whole, body.surfaces, sheet.surfaces, its.tolerance, body.drawn, body.others,
                        body.uncut, 0, false);
    if (sheet.uncut.isInsideGone == false)  // what lies in the body closes it
        MO_cut_as_meant(sheet.whole, sheet.surfaces, body.surfaces, its.tolerance, sheet.drawn, sheet.others,
                        sheet.uncut, (*isInsideGone ? 10 : -10) * its.tolerance);
}

int Intersect::Run::operator()() {
    if (!findSurfaces()) {  // a row of one has no copies: holes along theirs wait for them
        MO_follow_sources({}, below.sources, below.counts, below.drawn);
        its.keepFirst(MO_take_off(below.drawn, below.counts), below.drawn);
        return 1;
    }
    tellWhatEncloses();
    const bool areAllMet = meet();
    if (kind.areBodies) learnOfBodies();
    if (isOneOpen) learnOfSheet();
    const bool isAnyMet = isMet(below) || (kind.areBodies && isMet(above)) || isBetween;
    const bool isInFaceUncut = isHalving && !halved().uncut.isInsideGone && !flush.empty();
    const std::optional<bool> areAllDrawn = draw();
    if (!areAllDrawn) return 1;
    const bool areAllCut = !kind.areBodies || cutBodiesAsMeant();
    if (isHalving) cutHalvesAsMeant(isAnyMet);
    return areAllMet && !isInFaceUncut && isAnyMet && *areAllDrawn && areAllCut ? 0 : 1;
}

/// Where the other surface isn't, there is no curve.
int Intersect::run() {
    followMoves();
    isToLookAt = isOnBoth && !plane;
    return Run{*this}();
}
