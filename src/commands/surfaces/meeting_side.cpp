/*
 * Brings the lines along which two bodies, or a body and sheets, meet onto the surfaces of one of
 * them, and finds out which of its parts go. `MO_draw_on_side` first prunes the lines and matches
 * the cutters with those of the last run, then fills `DrawnOnEach` with callbacks that tell where
 * a face lies, and has the lines drawn. What it learns ends up in `side.uncut` for the next run.
 * `MO_follow_on_copies` does this for copies, and cuts off whole those that no line reaches.
 * Drawing moves the lines out of the surfaces, so whatever reads them has to come before.
 */
#include "commands/surfaces/meeting_side.h"

#include <algorithm>
#include <set>
#include <unordered_map>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/drawn_curves.h"
#include "commands/fillets/other_edges.h"
#include "commands/surfaces/copied_cuts.h"
#include "commands/surfaces/flush_faces.h"
#include "commands/surfaces/other_meetings.h"
#include "commands/surfaces/walls_met.h"
#include "commands/trim/beside_sheet.h"
#include "commands/trim/further_faces.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/trim_records.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Vector;

namespace {

/// By surfaces. Of each curve, `inputs` gets the number of what cuts there.
CurvesByNode takeLines(std::vector<MetSurface>& surfaces, std::vector<std::vector<size_t>>& inputs) {
    // Entries of `inputs` and of the result go together by position: a surface without lines gets
    // neither. The lines are moved out, so `surface.lines` is empty afterwards.
    CurvesByNode all;
    for (MetSurface& surface : surfaces) {
        if (surface.lines.empty()) continue;
        UvCurves& curves = all.emplace_back(surface.its.node, UvCurves()).second;
        std::vector<size_t>& cutters = inputs.emplace_back();
        for (MetLine& line : std::exchange(surface.lines, {}))
            curves.push_back(std::move(line.curve)), cutters.push_back(line.cutter);
    }
    return all;
}

/// All copies of an array had gone, and there are some again, under other names. The first ones go on as the first.
void letReturn(const DrawnSources& now, DrawnSources& sources) {
    const auto isThere = [&](const DrawnSource& its) {
        return its.isListed ||
               std::ranges::any_of(now, [&](const DrawnSource& each) { return each.isSame(its); });
    };
    // One source that is still there is enough to leave all as they are. Otherwise they are paired
    // by position up to the shorter list: with three former sources and two now, the third keeps
    // its old node.
    if (std::ranges::any_of(sources, isThere)) return;
    for (size_t i = 0; i < std::min(now.size(), sources.size()); ++i)
        sources[i].node = now[i].node, sources[i].place = now[i].place;
}

/// They run where the face was cut off before it came into this body, or beyond. Once it is cut along others, all of them tell which of its
/// pieces lie inside, also those that come to no line. So do lines between two such pieces.
void leaveOutLinesOnNothing(MeetingSide& side, bool isNew, AmongCutters& amongCutters) {
    for (MetSurface& surface : side.surfaces) {
        const auto left = surface.lines.empty() ? nullptr : MO_left_below(side.whole, surface.its.node);
        if (!left) continue;
        const auto isOnNothing = [&](const MetLine& line) {
            return !MO_runs_through(*line.curve.spline, left->ring.get());
        };
        // Where every line misses the face, all go once its place among the cutters is known, and
        // stay if that can't be told. Where just some miss it, they go in a new run alone.
        const bool areAll = std::ranges::all_of(surface.lines, isOnNothing);
        if (areAll ? amongCutters(surface).isBehind.has_value() : isNew)
            std::erase_if(surface.lines, isOnNothing);
    }
}

/// For each surface whether all of its body lies behind the sheet. Nothing where some of that doesn't. What lies in the sheet tells nothing.
std::vector<std::optional<bool>> sidesOfBodies(const std::vector<MetSurface>& surfaces,
                                               const std::vector<size_t>& bodies,
                                               AmongCutters& amongCutters) {
    std::vector<std::set<std::optional<bool>>> ofBodies(surfaces.size());
    // Bodies are numbered by one of their surfaces, so as many sets as surfaces are enough. A set
    // with one entry means that all agree. Faces that say true, true and nothing give two entries,
    // and so no side.
    for (size_t i = 0; i < surfaces.size(); ++i)
        if (!surfaces[i].flush) ofBodies[bodies[i]].insert(amongCutters(surfaces[i]).isBehind);
    std::vector<std::optional<bool>> sides;
    for (const size_t body : bodies)
        sides.push_back(ofBodies[body].size() == 1 ? *ofBodies[body].begin() : std::nullopt);
    return sides;
}

/// Several sheets cut a window out together: what none of them meets lies beside that, on whichever side of each.
bool isWallOfWindow(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    return std::ranges::any_of(
        drawn, [](const MO_Curve_on_Surface* line) { return line && line->flags & COS_WINDOW_PIECE; });
}

/// No copy ends elsewhere than its original any more. What was cut off some of them goes by where these lie.
void letLieBeside(MeetingSide& copies, const MeetingSide& body, AmongCutters& amongCutters) {
    // Only trim boundaries are set, and only where the copy as a whole lies on one side. Where its
    // places disagree, the line keeps what it had.
    for (const MetSurface& copy : copies.surfaces)
        for (MO_Curve_on_Surface* line : copies.drawn)
            if (line && line->surfaceNode == copy.its.node && MO_cos_is_trim_boundary(line))
                if (const std::optional<bool> isInside = amongCutters(copy).isBehind)
                    DAG_let_curve_lie_beside(line, *isInside);
    if (copies.sources.empty())
        for (const MetSurface& cutter : body.surfaces)
            copies.sources.emplace_back(DagNodeInstance(cutter.its.node));
}

}  // namespace

bool MO_draw_on_side(MeetingSide& side, const MeetingSide& other, const MeetingKind& kind,
                     const DrawingOfCommand& drawing) {
    const bool areBodies = kind.areBodies, isNew = kind.isNew;
    const double together = kind.together();
    std::vector<MetSurface>& surfaces = side.surfaces;
    if (areBodies)
        drawing.keepFirst(MO_take_flush_lines(surfaces, side.uncut, side.drawn, side.counts), side.drawn);
    AmongCutters amongCutters(other.surfaces, other.doesEnclose(), kind.tolerance);
    if (areBodies && side.others.empty()) leaveOutLinesOnNothing(side, isNew, amongCutters);
    // Taken before drawing changes `side.drawn`, since `follow` compares with it at the end. Where
    // the lines don't tell which part was cut off, the one noted as gone in `uncut` stands in.
    UncutFaces::Former former = side.uncut.formerOf(side.drawn);
    former.isOther = side.hasCome;
    if (!former.cutOff && side.uncut.isInsideGone)
        former.cutOff = CutPart{TrimSide::Discard, *side.uncut.isInsideGone};
    const bool isWall = !areBodies && isWallOfWindow(side.drawn);
    // Whole sides of a group of sheets can go where the other one doesn't enclose anything. Walls
    // of a window and copies are left out of that. `isGroup` has to come before `surfaces[0]`, as
    // it also tells that there is one.
    const bool isHalved =
        !areBodies && !isWall && side.isGroup() && !other.doesEnclose() && !surfaces[0].isCopy();
    MO_leave_out_touched(surfaces, side.uncut, side.drawn, isHalved && side.doesEnclose());
    std::optional<EdgesOfBody> edges;
    // The edges are noted while `side.sources` still names the former cutters; below, the sources
    // are changed to the present ones.
    if (other.hasCome && !isNew) edges.emplace(side.drawn, side.sources);
    DrawnSources now;
    for (const MetSurface& cutter : other.surfaces) now.emplace_back(DagNodeInstance(cutter.its.node));
    // The other one has no surfaces here: sources that are listed stand for themselves.
    if (now.empty()) std::ranges::copy_if(side.sources, std::back_inserter(now), &DrawnSource::isListed);
    letReturn(now, side.sources);
    const std::vector<bool> areNew = MO_follow_sources(now, side.sources, side.counts, side.drawn);
    DrawnOnEach ofCutters{side.counts, side.sources.size(), areNew};
    ofCutters.windows = other.sheets.windowsOf(other.surfaces, side.sources.size());
    ofCutters.ways = MO_ways_through(other.surfaces, ofCutters.windows);
    // In older files nothing tells on which wall users have cut along a line: they go on by its place.
    const auto hasWay = [](const DrawnSource& its) { return its.through != Vector(); };
    if (!areBodies && (std::ranges::any_of(side.sources, hasWay) || !MO_are_built_on(side.drawn))) {
        MO_keep_ways(ofCutters.ways, ofCutters.windows, side.sources);
        MO_tell_walls_met(surfaces, ofCutters.windows, ofCutters.ways);
    }
    ofCutters.joint = together;
    const bool areCopies = std::ranges::any_of(other.surfaces, &MetSurface::isCopy) && other.doesEnclose();
    ofCutters.areSheetsCutByBody = other.isGroup() && other.doesEnclose() && !side.doesEnclose();
    ofCutters.areLinesInGap = side.isPartedThere;
    ofCutters.mayCloseWindows = !areBodies && !isHalved && !ofCutters.areSheetsCutByBody;
    if (areBodies || areCopies) {
        DrawnOnEach::Bodies& bodies = ofCutters.bodies.emplace();
        bodies.isPartMeant = side.meant.has_value();
        bodies.others = side.others;
        // True where the face has more trims than it had before the groups: 1 stage then and a
        // count of 3 now, but not 1 and 1.
        bodies.isCutForGroup = [&](const Dag_node* face) {
            return MO_stages_before_groups(side.whole, face) < DAG_get_trim_face_count(face);
        };
        bodies.isFlush = [&](const Dag_node* face) { return side.uncut.isFlush(face); };
        if (side.drawn.empty() && !isNew) bodies.elsewhere = MO_lines_elsewhere(other.whole, side.sources);
    }

    std::unordered_map<const Dag_node*, size_t> numbers;
    for (size_t i = 0; i < surfaces.size(); ++i) numbers.emplace(surfaces[i].its.node, i);
    ofCutters.isInside = [&](Dag_node* node) -> std::optional<bool> {
        // No answer on a window's wall. A face among the surfaces of this run answers by its place
        // among the cutters, and one that isn't but has gone below answers false. Without either
        // there is no answer.
        if (isWall) return std::nullopt;
        const auto its = numbers.find(node);
        if (its != numbers.end()) return amongCutters(surfaces[its->second]).isBehind;
        return MO_has_gone_below(side.whole, node) ? std::optional(false) : std::nullopt;
    };
    // Worked out on the first call and kept, as several callbacks below ask for the same numbers
    // and sides, and some runs never do.
    std::vector<size_t> known;
    const auto bodiesAmong = [&]() -> const std::vector<size_t>& {
        if (known.empty()) known = MO_bodies_among(surfaces, together);
        return known;
    };
    std::vector<std::optional<bool>> sides;
    const auto sidesBeside = [&]() -> const std::vector<std::optional<bool>>& {
        if (sides.empty()) sides = sidesOfBodies(surfaces, bodiesAmong(), amongCutters);
        return sides;
    };
    if (!ofCutters.bodies)
        ofCutters.liesWithin = [&](size_t, const MO_Curve_on_Surface& former) {
            // Halved sheets go as whole bodies: a former line takes the side that all faces joined
            // with its own agree on, so one body isn't split between two answers. Elsewhere the
            // face answers for itself.
            const auto its = numbers.find(former.surfaceNode);
            return isHalved && its != numbers.end() ? sidesBeside()[its->second]
                                                    : ofCutters.isInside(former.surfaceNode);
        };
    ofCutters.areOneBody = [&](const Dag_node* a, const Dag_node* b) {
        if (qxDMD::MultiSurfacePatch::isMultiSurfacePatch(a)) return false;  // patchworks are trimmed as one
        const auto first = numbers.find(a), second = numbers.find(b);
        return first != numbers.end() && second != numbers.end() &&
               bodiesAmong()[first->second] == bodiesAmong()[second->second];
    };
    // From here on the surfaces have no lines left. `ofCutters.inputs` keeps which cutter each one
    // came from.
    CurvesByNode lines = takeLines(surfaces, ofCutters.inputs);
    const bool isCut = isHalved && former.cutOff;
    // Taken out of `uncut`, and put back only where nothing gets drawn, so that it doesn't outlive
    // a run that draws.
    BesideSheet beside = std::exchange(side.uncut.besideSheet, {});
    if (isCut && beside.isBeside)
        beside.settle(side.drawn, former.cutOff->isInsideGone());
    else if (isCut)
        beside = BesideSheet::asMet(side.uncut, side.drawn);
    const bool isDrawn = MO_draw_on_each(side.drawn, std::move(lines), ofCutters, drawing);
    if (isDrawn && edges) {
        std::vector<Dag_node*> faces;
        for (const MetSurface& cutter : other.surfaces) faces.push_back(cutter.its.node);
        edges->goOnAs(side.drawn, faces);
    }
    const bool isOnlyLooking =
        areBodies && side.drawn.empty();  // where they lie tells what is meant once they meet
    if (!isDrawn && isCut) {
        // Nothing is drawn, but users have cut a side off. `isAllLeft` holds while every face that
        // isn't flush belongs to a body on the side that stays: with the inside gone, each must
        // answer false. A single true or no answer ends it, and then no faces are handed over as
        // closed.
        const bool isInsideGone = former.cutOff->isInsideGone();
        std::vector<const Dag_node*> closed;  // by the sheet, which lies in them
        bool isAllLeft = true;
        for (size_t i = 0; i < surfaces.size(); ++i)
            if (surfaces[i].flush)
                closed.push_back(surfaces[i].its.node);
            else
                isAllLeft = isAllLeft && sidesBeside()[i] == !isInsideGone;
        beside.settle(side.drawn, isInsideGone, isAllLeft ? &closed : nullptr);
        side.uncut.besideSheet = std::move(beside);
        // Counts as done though no line was drawn, as long as all is left and there are flush
        // faces to close.
        return isAllLeft && !closed.empty();
    }
    if (!isDrawn && !isOnlyLooking) return false;
    // Bodies are followed from one surface on, sheets only from two on. Either way `surfaces[0]`
    // exists past the first test, and it stands for all of them in telling whether they are
    // copies.
    if (surfaces.size() > (areBodies ? 0 : 1) && !surfaces[0].isCopy() && !isWall)
        side.uncut.follow(MO_faces_of_body(side.whole, surfaces, amongCutters, side.drawn, kind.tolerance),
                          former, {side.drawn, side.counts, side.sources.size()}, bodiesAmong, side.meant);
    return isDrawn;
}

bool MO_follow_on_copies(MeetingSide& copies, const MeetingSide& body, double tolerance,
                         const DrawingOfCommand& drawing) {
    // The cutters are taken as enclosing, so a copy beyond their common box is outside without a
    // closer look.
    AmongCutters amongCutters(body.surfaces, true, tolerance);
    const MeetingKind kind{true, true, tolerance};
    std::vector<FaceOfBody> going;
    bool areAllThere = true, areAnyMet = false;
    for (MetSurface& copy : copies.surfaces) {
        if (!copy.isCopy()) continue;
        const bool isMet = !copy.lines.empty();
        // The call comes first so that each copy sheds its further lines even after one has
        // failed. With `areAllThere` in front, the rest would be skipped.
        areAllThere = MO_leave_further_lines(copy, kind.together()) && areAllThere;
        areAnyMet |= !copy.lines.empty();
        if (isMet || DAG_get_disp_invisible(copy.its.node)) continue;
        // A visible copy that had no lines lies on one side as a whole. On the side that was cut
        // off it goes entirely. One that stays outside but bears curves makes the result false.
        const AmongCutters::Place beside = amongCutters(copy);
        if (beside.isBehind == copy.isInsideGone)
            going.push_back({.node = copy.its.node, .isInside = beside.isBehind, .cutter = beside.cutter});
        else if (beside.isBehind == false && DAG_get_curves_on_surface(copy.its.node))
            areAllThere = false;
    }
    if (!areAnyMet && going.empty() && copies.drawn.empty()) return areAllThere;
    if (areAnyMet) {
        if (!MO_draw_on_side(copies, body, kind, drawing)) return false;
        MO_cut_copies(copies.surfaces, copies.drawn);
    } else {
        letLieBeside(copies, body, amongCutters);
    }
    // Made only now, since drawing may change how many sources there are.
    LinesOnFaces lines{copies.drawn, copies.counts, copies.sources.size()};
    for (const FaceOfBody& face : going) {
        const auto isOnIt = [&](const auto& line) { return line && line->surfaceNode == face.node; };
        // A copy that already bears one of these lines isn't cut as a whole on top of it.
        if (std::ranges::none_of(copies.drawn, isOnIt))
            MO_cut_whole_face(face, {TrimSide::Discard, *face.isInside}, lines);
    }
    return areAllThere;
}
