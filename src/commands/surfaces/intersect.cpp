#include "commands/surfaces/intersect.h"

#include <algorithm>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/fillets/other_edges.h"
#include "commands/registry.h"
#include "commands/surfaces/copied_cuts.h"
#include "commands/surfaces/cut_as_meant.h"
#include "commands/surfaces/drawn_on_each.h"
#include "commands/surfaces/flush_faces.h"
#include "commands/surfaces/group_bounds.h"
#include "commands/surfaces/left_open.h"
#include "commands/surfaces/meant_parts.h"
#include "commands/surfaces/met_lines.h"
#include "commands/surfaces/met_surfaces.h"
#include "commands/surfaces/other_meetings.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/surfaces/walls_met.h"
#include "commands/trim/beside_sheet.h"
#include "commands/trim/further_faces.h"
#include "display/entities/displayables.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/boxes.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/project.h"

using qxLinear::Vector;

namespace {

const CommandRow row(Intersect::kNumber, kDrawsOnSurfaces | kReadsBranches, makeCommand<Intersect>);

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

constexpr double kWide = 100;  ///< times the tolerance: what users take for joined

/// One of the two that meet, and what the command keeps of it from one run to the next.
struct Side {
    const Dag_node* whole;  ///< null for a plane
    EnclosingSheets& sheets;
    DrawnCurves& drawn;
    std::vector<int32_t>& counts;
    DrawnSources& sources;  ///< the other's surfaces
    UncutFaces& uncut;
    std::vector<BodyCuts::Other> others = {};  ///< what other commands have drawn on it
    std::vector<MetSurface> surfaces = {};
    std::optional<CutPart> meant = {};  ///< to go, where nothing was cut off it
    bool hasCome = false;               ///< it has taken another one's place since the last run
    bool hasGone = false;               ///< two bodies don't meet any more, and it is what they had in common
    bool isPartedThere = false;         ///< the sheet lies in a gap between its pieces

    MeetingBody meeting() { return {whole, drawn, uncut, meant}; }
    bool isGroup() const { return !surfaces.empty() && surfaces[0].its.node != whole; }
    bool doesEnclose() const {
        const std::vector<size_t> windows = sheets.windowsOf(surfaces, surfaces.size());
        return std::ranges::find(windows, DrawnOnEach::kNoWindow) == windows.end();
    }
};

/// By surfaces. Of each curve, `inputs` gets the number of what cuts there.
CurvesByNode takeLines(std::vector<MetSurface>& surfaces, std::vector<std::vector<size_t>>& inputs) {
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

/// None of its surfaces was there when the command last ran: another body has taken the place of that one.
bool hasComeSince(const Side& side, const Side& other) {
    if (other.sources.empty()) return other.drawn.empty();  // older scenes don't know them
    const auto isOf = [&](const DrawnSource& source) {
        return source.isListed && std::ranges::any_of(side.surfaces, [&](const MetSurface& its) {
                   return DrawnSource(DagNodeInstance(its.its.node)).isSame(source);
               });
    };
    return std::ranges::none_of(other.sources, isOf);
}

/// All copies of an array had gone, and there are some again, under other names. The first ones go on as the first.
void letReturn(const DrawnSources& now, DrawnSources& sources) {
    const auto isThere = [&](const DrawnSource& its) {
        return its.isListed ||
               std::ranges::any_of(now, [&](const DrawnSource& each) { return each.isSame(its); });
    };
    if (std::ranges::any_of(sources, isThere)) return;
    for (size_t i = 0; i < std::min(now.size(), sources.size()); ++i)
        sources[i].node = now[i].node, sources[i].place = now[i].place;
}

/// They run where the face was cut off before it came into this body, or beyond. Once it is cut along others, all of them tell which of its
/// pieces lie inside, also those that come to no line. So do lines between two such pieces.
void leaveOutLinesOnNothing(Side& side, bool isNew, AmongCutters& amongCutters) {
    for (MetSurface& surface : side.surfaces) {
        const auto left = surface.lines.empty() ? nullptr : MO_left_below(side.whole, surface.its.node);
        if (!left) continue;
        const auto isOnNothing = [&](const MetLine& line) {
            return !MO_runs_through(*line.curve.spline, left->ring.get());
        };
        const bool areAll = std::ranges::all_of(surface.lines, isOnNothing);
        if (areAll ? amongCutters(surface).isBehind.has_value() : isNew)
            std::erase_if(surface.lines, isOnNothing);
    }
}

/// Of a face that others have cut below the group, what they have left is what there is, however often it was cut since.
void takeFacesBelow(Side& side) {
    for (MetSurface& surface : side.surfaces) {
        if (!MO_is_met_below(side.whole, surface.its.node)) continue;
        const auto left = MO_left_below(side.whole, surface.its.node);
        surface.faces = left ? std::shared_ptr<const zq_face>(left, left->ring.get()) : nullptr;
    }
}

/// For each surface whether all of its body lies behind the sheet. Nothing where some of that doesn't. What lies in the sheet tells nothing.
std::vector<std::optional<bool>> sidesOfBodies(const std::vector<MetSurface>& surfaces,
                                               const std::vector<size_t>& bodies,
                                               AmongCutters& amongCutters) {
    std::vector<std::set<std::optional<bool>>> ofBodies(surfaces.size());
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

/// False where the other one meets nothing of it, and all stays as it is.
bool drawOn(Side& side, const Side& other, bool areBodies, bool isNew, double together,
            const DrawingOfCommand& drawing) {
    std::vector<MetSurface>& surfaces = side.surfaces;
    if (areBodies)
        drawing.keepFirst(MO_take_flush_lines(surfaces, side.uncut, side.drawn, side.counts), side.drawn);
    AmongCutters amongCutters(other.surfaces, other.doesEnclose(), together / kWide);
    if (areBodies && side.others.empty()) leaveOutLinesOnNothing(side, isNew, amongCutters);
    UncutFaces::Former former = side.uncut.formerOf(side.drawn);
    former.isOther = side.hasCome;
    if (!former.cutOff && side.uncut.isInsideGone)
        former.cutOff = CutPart{TrimSide::Discard, *side.uncut.isInsideGone};
    const bool isWall = !areBodies && isWallOfWindow(side.drawn);
    const bool isHalved =
        !areBodies && !isWall && side.isGroup() && !other.doesEnclose() && !surfaces[0].isCopy();
    MO_leave_out_touched(surfaces, side.uncut, side.drawn, isHalved && side.doesEnclose());
    std::optional<EdgesOfBody> edges;
    if (other.hasCome && !isNew) edges.emplace(side.drawn, side.sources);
    DrawnSources now;
    for (const MetSurface& cutter : other.surfaces) now.emplace_back(DagNodeInstance(cutter.its.node));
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
        bodies.isCutForGroup = [&](const Dag_node* face) {
            return MO_stages_before_groups(side.whole, face) < DAG_get_trim_face_count(face);
        };
        bodies.isFlush = [&](const Dag_node* face) { return side.uncut.isFlush(face); };
        if (side.drawn.empty() && !isNew) bodies.elsewhere = MO_lines_elsewhere(other.whole, side.sources);
    }

    std::unordered_map<const Dag_node*, size_t> numbers;
    for (size_t i = 0; i < surfaces.size(); ++i) numbers.emplace(surfaces[i].its.node, i);
    ofCutters.isInside = [&](Dag_node* node) -> std::optional<bool> {
        if (isWall) return std::nullopt;
        const auto its = numbers.find(node);
        if (its != numbers.end()) return amongCutters(surfaces[its->second]).isBehind;
        return MO_has_gone_below(side.whole, node) ? std::optional(false) : std::nullopt;
    };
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
    CurvesByNode lines = takeLines(surfaces, ofCutters.inputs);
    const bool isCut = isHalved && former.cutOff;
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
        return isAllLeft && !closed.empty();
    }
    if (!isDrawn && !isOnlyLooking) return false;
    if (surfaces.size() > (areBodies ? 0 : 1) && !surfaces[0].isCopy() && !isWall)
        side.uncut.follow(MO_faces_of_body(side.whole, surfaces, amongCutters, side.drawn, together / kWide),
                          former, {side.drawn, side.counts, side.sources.size()}, bodiesAmong, side.meant);
    return isDrawn;
}

/// The sheet has come into a gap that parts the body, and touches nothing of it.
bool liesBetween(const std::vector<MetSurface>& sheets, const std::vector<MetSurface>& faces,
                 double tolerance) {
    AmongCutters amongSheets(sheets, false, tolerance);
    std::set<std::optional<bool>> sides;
    for (const MetSurface& face : faces) sides.insert(amongSheets(face).isBehind);
    return sides.size() > 1;
}

/// No copy ends elsewhere than its original any more. What was cut off some of them goes by where these lie.
void letLieBeside(Side& copies, const Side& body, AmongCutters& amongCutters) {
    for (const MetSurface& copy : copies.surfaces)
        for (MO_Curve_on_Surface* line : copies.drawn)
            if (line && line->surfaceNode == copy.its.node && MO_cos_is_trim_boundary(line))
                if (const std::optional<bool> isInside = amongCutters(copy).isBehind)
                    DAG_let_curve_lie_beside(line, *isInside);
    if (copies.sources.empty())
        for (const MetSurface& cutter : body.surfaces)
            copies.sources.emplace_back(DagNodeInstance(cutter.its.node));
}

/// Lines are drawn on the body alone, but for copies that end elsewhere on it than their original. False where these lack what only that
/// has lost.
bool followOnCopies(Side& copies, const Side& body, double together, const DrawingOfCommand& drawing) {
    AmongCutters amongCutters(body.surfaces, true, together / kWide);
    std::vector<FaceOfBody> going;
    bool areAllThere = true, areAnyMet = false;
    for (MetSurface& copy : copies.surfaces) {
        if (!copy.isCopy()) continue;
        const bool isMet = !copy.lines.empty();
        areAllThere = MO_leave_further_lines(copy, together) && areAllThere;
        areAnyMet |= !copy.lines.empty();
        if (isMet || DAG_get_disp_invisible(copy.its.node)) continue;
        const AmongCutters::Place beside = amongCutters(copy);
        if (beside.isBehind == copy.isInsideGone)
            going.push_back({.node = copy.its.node, .isInside = beside.isBehind, .cutter = beside.cutter});
        else if (beside.isBehind == false && DAG_get_curves_on_surface(copy.its.node))
            areAllThere = false;
    }
    if (!areAnyMet && going.empty() && copies.drawn.empty()) return areAllThere;
    if (areAnyMet) {
        if (!drawOn(copies, body, true, true, together, drawing)) return false;
        MO_cut_copies(copies.surfaces, copies.drawn);
    } else {
        letLieBeside(copies, body, amongCutters);
    }
    LinesOnFaces lines{copies.drawn, copies.counts, copies.sources.size()};
    for (const FaceOfBody& face : going) {
        const auto isOnIt = [&](const auto& line) { return line && line->surfaceNode == face.node; };
        if (std::ranges::none_of(copies.drawn, isOnIt))
            MO_cut_whole_face(face, {TrimSide::Discard, *face.isInside}, lines);
    }
    return areAllThere;
}

}  // namespace

template class CommandOf<Intersect>;

void Intersect::read(ioReadContext& io) {
    WithHand::read(io);
    firstSheets.settle(first.place()), targetSheets.settle(target.place());
}

void Intersect::learn() {
    uncutTarget.learn(onTarget), uncutFirst.learn(onFirst);
}

int Intersect::validate() const {
    if (!target || (!plane && !first)) return -1;
    if (plane && !plane->value) return -1;
    return !plane && first.value == target.value ? -2 : 0;
}

bool Intersect::replace(const CommandThing& input, const CommandThing& replacement) {
    if (plane && input.displayable == plane->value && replacement.node) {
        if (replacement.node == target.value) return false;
        first = replacement.node;
        plane.reset();
        return true;
    }
    if (input.node && replacement.displayable) {
        qxLinear::AffineMatrix place;
        const bool isTarget = input.node == target.value;
        if ((!isTarget && input.node != first.value) || !replacement.displayable->plane(place)) return false;
        if (isTarget && !first) return false;
        if (isTarget) {
            target = first;
            std::swap(onTarget, onFirst);
        }
        first = nullptr;
        plane = replacement.displayable;
        return true;
    }
    return LedByGroups::replace(input, replacement);
}

bool Intersect::onNewParameters(Dag_node* node, const NewParameters& now) {
    const bool hasFirst = firstSheets.follow(node, now), hasTarget = targetSheets.follow(node, now);
    return flushChoice.follow(node, now) || hasFirst || hasTarget;
}

void Intersect::forget(const void* record) {
    CommandOf::forget(record);
    for (EnclosingSheets* const its : {&firstSheets, &targetSheets}) its->forget(record);
    toolStages.forget(record);
    uncutTarget.forget(record), uncutFirst.forget(record);
    flushChoice.forget(record);
}

SourceOfCurve Intersect::sourcesOfCurves() const {
    SourceOfCurve found;
    MO_find_sources(onTarget, targetCounts, cutTarget, found);
    MO_find_sources(onFirst, firstCounts, cutFirst, found);
    return found;
}

bool Intersect::doesPartBoth(const Dag_node* surface, const Dag_node* other) const {
    const auto isBelow = [](const Dag_node* node, const Dag_node* whole) {
        while (node && node != whole) node = DAG_get_parent(node);
        return node != nullptr;
    };
    const auto areBelow = [&](const Dag_node* whole) {
        return whole && isBelow(surface, whole) && isBelow(other, whole);
    };
    if (areBelow(target)) return plane || firstSheets.doOnlyPart(first.place());
    return isOnBoth && areBelow(first) && targetSheets.doOnlyPart(target.place());
}

bool Intersect::isBeyondSheet(const Dag_node* face) const {
    if (!doesPartBoth(face, face)) return false;
    const auto isBoundary = [=](const auto& line) {
        return line.value && line->surfaceNode == face && MO_cos_is_trim_boundary(line);
    };
    if (DAG_is_trimmed_away(face))
        return std::ranges::any_of(onTarget, isBoundary) || std::ranges::any_of(onFirst, isBoundary);
    return isHiddenThere(face);
}

bool Intersect::isHiddenThere(const Dag_node* face) const {
    return uncutTarget.isHiddenThere(face, onTarget) || uncutFirst.isHiddenThere(face, onFirst);
}

bool Intersect::isMeantHidden() const {
    return !plane && isOnBoth && uncutTarget.isToldByHidden(onTarget, uncutFirst, onFirst);
}

bool Intersect::isToldMore() const {
    if (command()->status == kLeftOpen) return true;
    if (uncutTarget.flush.empty() && uncutFirst.flush.empty()) return false;  // users cut all of it by hand
    return isOnBoth && !plane && (uncutTarget.isToldMore(onTarget) || uncutFirst.isToldMore(onFirst)) &&
           !firstSheets.doOnlyPart(first.place()) && !targetSheets.doOnlyPart(target.place());
}

void Intersect::lookBack() {
    if (isToLookAt) MO_look_at_what_is_left(*this);
}

bool Intersect::turnSheet() {
    if (!plane && !DAG_get_zq_surface(first)) return false;
    isFirstTurned = !isFirstTurned;
    return true;
}

/// The ways through them go along where all is moved as one.
void Intersect::followMoves() {
    std::vector<DagNodeInstance> all;
    for (const DagNodeInstance& whole : {target.place(), first.place()})
        if (whole.isValid()) std::ranges::move(MO_surface_nodes_below(whole), std::back_inserter(all));
    const auto move = groupMoves.followThrow(all);
    for (DrawnSources* const sources : {&cutTarget, &cutFirst})
        for (DrawnSource& its : *sources)
            if (move) its.through = its.through * *move;
}

bool Intersect::goAlong(const qxLinear::AffineMatrix&) {
    followMoves();
    return true;
}

/// Where the other surface isn't, there is no curve.
int Intersect::run() {
    followMoves();
    isToLookAt = isOnBoth && !plane;
    Side below{target, targetSheets, onTarget, targetCounts, cutTarget, uncutTarget},
        above{plane ? nullptr : first.value, firstSheets, onFirst, firstCounts, cutFirst, uncutFirst};
    const bool isNew = cutTarget.empty();  // users haven't cut anything along its lines yet
    const bool haveOthers = isOnBoth && !plane && !isNew;
    if (haveOthers)
        for (Side* const its : {&below, &above}) its->others = MO_lines_of_other_meetings(its->whole);
    const bool isMeantKnown = below.uncut.isInsideGone || above.uncut.isInsideGone || isMeantHidden();
    const auto hasCut = [&](const Side& its, const Side& other) {
        return isMeantKnown || MO_are_trimmed_along(other.drawn) || !other.others.empty() ||
               (haveOthers && !MO_cuts_by_other_meetings(its.whole).empty());
    };
    const auto surfacesOf = [&](const DagNodeInstance& whole, Side& its, const Side& other) {
        std::vector<SurfaceInWorld> all = MO_surfaces_below(whole, its.drawn, !its.others.empty(),
                                                            hasCut(its, other) ? &toolStages : nullptr);
        const size_t gone = std::erase_if(
            all, [&](const SurfaceInWorld& each) { return MO_has_gone_below(its.whole, each.node); });
        its.hasGone = gone > 0 && all.empty() && MO_are_trimmed_along(other.drawn);
        return all;
    };
    const std::vector<SurfaceInWorld> targets = surfacesOf(target.place(), below, above);
    std::vector<SurfaceInWorld> cutters;
    if (!plane)
        cutters = surfacesOf(first.place(), above, below);
    else if (auto sheet = sheetOf(***plane, targets))
        cutters.push_back({nullptr, std::move(sheet)});
    if (cutters.empty() && !above.hasGone) {  // a row of one has no copies: holes along theirs wait for them
        MO_follow_sources({}, cutTarget, targetCounts, onTarget);
        keepFirst(MO_take_off(onTarget, targetCounts), onTarget);
        return 1;
    }

    below.surfaces = MO_surfaces_to_meet(target, targets, isTargetTurned, areSidesAsSeen(), toolStages,
                                         hasCut(below, above));
    above.surfaces = MO_surfaces_to_meet(above.whole, cutters, isFirstTurned, areSidesAsSeen(), toolStages,
                                         hasCut(above, below));
    if (isOnBoth && !plane)
        for (Side* const its : {&below, &above}) takeFacesBelow(*its);
    if (isNew && isOnBoth)
        for (const Side* const its : {&below, &above}) MO_let_meetings_learn(its->whole, its->surfaces);
    const auto cuts = !isOnBoth && !plane && below.isGroup() ? MO_cuts_by_other_meetings(target)
                                                             : std::vector<const MO_Curve_on_Surface*>();
    const bool areCopies = MO_tell_cut_copies(cuts, above.surfaces);
    above.hasCome = hasComeSince(above, below), below.hasCome = hasComeSince(below, above);
    const double together = kWide * tolerance;
    if (above.isGroup()) firstSheets.turnTogether(above.surfaces, !above.hasCome, together);
    if ((isOnBoth || areCopies) && below.isGroup())
        targetSheets.turnTogether(below.surfaces, !below.hasCome, together);
    for (Side* const its : {&below, &above}) {
        MO_let_bodies_enclose(its->surfaces);
        if (its->isGroup())
            MO_tell_what_bounds_group(its->surfaces,
                                      its->sheets.windowsOf(its->surfaces, its->surfaces.size()), tolerance);
    }
    const bool areBodies = isOnBoth && !plane && above.doesEnclose() && below.doesEnclose();

    const bool isTargetHalved = below.doesEnclose(),
               isOneOpen = isOnBoth && !plane && isTargetHalved != above.doesEnclose();
    Side &halved = isTargetHalved ? below : above, &sheet = isTargetHalved ? above : below;
    if (isOneOpen) halved.meant = halved.uncut.partHidden(halved.drawn);
    const bool isHalving = isOneOpen && (isTargetHalved ? firstSheets.doOnlyPart(first.place())
                                                        : targetSheets.doOnlyPart(target.place()));

    const bool haveWalls = isOnBoth ? areBodies || isHalving : above.isGroup() && above.doesEnclose();
    FlushPairs flush;
    const bool areAllMet =
        MO_meet_surfaces(below.surfaces, above.surfaces,
                         {tolerance, isOnBoth, isFirstTurned != isTargetTurned, areBodies, haveWalls}, flush);
    if (areBodies) {
        MO_tell_what_is_meant(below.meeting(), above.meeting(), flushChoice);
        for (const Side* const its : {&below, &above})
            if (its->others.empty() || MO_are_trimmed_along(its->drawn))
                its->uncut.learn(its->drawn, its->meant);
        MO_leave_out_idle_lines({below.surfaces, onTarget, uncutTarget, below.meant},
                                {above.surfaces, onFirst, uncutFirst, above.meant}, flush, tolerance,
                                flushChoice);
    }
    const auto isMet = [](const Side& side) {
        return std::ranges::any_of(side.surfaces, [](const MetSurface& its) { return !its.lines.empty(); });
    };
    const bool isBetween = isHalving && isMet(halved) && !isMet(sheet) &&
                           liesBetween(sheet.surfaces, halved.surfaces, tolerance);
    halved.isPartedThere = isBetween;
    const bool isSheetHidden =
        isHalving && !sheet.uncut.isInsideGone && MO_is_sheet_hidden_beside(sheet.uncut, sheet.drawn);
    // Where a sheet parts a body, places tell what goes. Copies in arrays go by their lines until the sheet lies in a face or a gap, or users
    // have hidden it.
    const auto isCopy = [](const MetSurface& its) { return MO_is_in_array(its.its.node); };
    if (isHalving && (!flush.empty() || isBetween || isSheetHidden || halved.uncut.isInsideGone ||
                      std::ranges::none_of(halved.surfaces, isCopy))) {
        halved.uncut.learn(halved.drawn, halved.meant);
        // The outline of a face that it lies in is drawn by the walls beside that, and tells nothing.
        constexpr CutPart kOutside{TrimSide::Discard, false};
        const bool isCutAround =
            isSheetHidden || (!flush.empty() && MO_parts_cut_off(sheet.drawn).contains(kOutside));
        sheet.uncut.learn(sheet.drawn, isCutAround ? std::optional(kOutside) : std::nullopt);
    }
    const bool isHalved = isHalving && halved.uncut.isInsideGone,
               isInFaceUncut = isHalving && !isHalved && !flush.empty();
    if (isOneOpen)
        MO_leave_faces_to_sheet({halved.surfaces, halved.drawn, halved.uncut, halved.meant}, isTargetHalved,
                                flush, tolerance);
    if (isHalving)
        for (MetSurface& its : sheet.surfaces) MO_leave_out_touches_along_others(its, tolerance);
    const bool isOtherMet = areBodies && isMet(above), isAnyMet = isMet(below) || isOtherMet || isBetween;
    // A pin with a round end as wide as itself has no line.
    const bool isOnlyOtherMet = isOtherMet && onTarget.empty(),
               isOnlyTargetMet = areBodies && !isOtherMet && onFirst.empty();
    const bool doOverlap = areCopies && MO_do_copies_overlap(cuts, above.surfaces, below.surfaces, tolerance);
    const DrawingOfCommand drawing{
        [this, isBetween](Dag_node* node, auto& outputs, UvCurves its, DrawnOfInputs* known) {
            // What one alone has drawn is known by where it lies, but for a pin through two walls.
            const bool isPlaceEnough =
                known->inputCount == 1 && !isBetween && !MO_are_on_both_walls(its, outputs);
            return showOn(node, outputs, std::move(its), isPlaceEnough ? nullptr : known);
        },
        [this](size_t count, auto& outputs) { keepFirst(count, outputs); }};
    if (!drawOn(below, above, areBodies, isNew, together, drawing) && !isOnlyOtherMet && !isBetween) {
        if (areBodies ? onTarget.empty() && onFirst.empty() : isOnBoth && !plane)
            drawOn(above, below, areBodies, isNew, together, drawing);
        return 1;
    }
    bool areOthersDone = true;
    if (areCopies)
        areOthersDone = !below.doesEnclose() || followOnCopies(above, below, together, drawing);
    else if (isOnBoth && !plane)
        areOthersDone =
            drawOn(above, below, areBodies, isNew, together, drawing) || isOnlyTargetMet || isBetween;
    else
        keepFirst(MO_take_off(onFirst, firstCounts), onFirst);
    if (areBodies)
        for (const auto& [its, other] : {std::pair(&below, &above), std::pair(&above, &below)})
            areOthersDone = MO_cut_as_meant(its->whole, its->surfaces, other->surfaces, tolerance, its->drawn,
                                            its->others, its->uncut) &&
                            areOthersDone;
    if (isHalving && !isHalved)
        sheet.uncut.flush =
            isBetween || !flush.empty()
                ? MO_sheets_beside_all(sheet.surfaces, halved.surfaces, sheet.drawn, tolerance)
                : std::vector<Dag_node*>();
    if (isHalved && isAnyMet)
        MO_cut_as_meant(halved.whole, halved.surfaces, sheet.surfaces, tolerance, halved.drawn, halved.others,
                        halved.uncut, 0, false);
    if (isHalved && sheet.uncut.isInsideGone == false)  // what lies in the body closes it
        MO_cut_as_meant(sheet.whole, sheet.surfaces, halved.surfaces, tolerance, sheet.drawn, sheet.others,
                        sheet.uncut, (*halved.uncut.isInsideGone ? 10 : -10) * tolerance);
    return areAllMet && !isInFaceUncut && isAnyMet && areOthersDone && !doOverlap ? 0 : 1;
}
