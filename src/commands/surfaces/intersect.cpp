#include "commands/surfaces/intersect.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/drawn_curves.h"
#include "commands/history.h"
#include "commands/registry.h"
#include "commands/surfaces/copied_cuts.h"
#include "commands/surfaces/flush_faces.h"
#include "commands/surfaces/met_surfaces.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/trim/further_faces.h"
#include "display/entities/displayables.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/patchworks/enclosing_sheets.h"
#include "shapes/regions/body_sides.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;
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

/// Those that are known stay as they are, and the others go by them.
EnclosingSheets enclosingAmong(const std::vector<MetSurface>& sheets, const EnclosingSheets& known,
                               double tolerance) {
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<std::optional<bool>> areKnown;
    std::vector<size_t> firsts;
    for (const MetSurface& sheet : sheets) {
        const std::optional<bool> isInwards =
            known.has(sheet.its.node) ? std::optional(known.turned.has(sheet.its.node) != sheet.isTurned)
                                      : std::nullopt;
        firsts.push_back(faces.size());
        for (ZqOwnedFaces& face : MO_faces_in_world(sheet)) {
            faces.push_back(owned.emplace_back(std::move(face)).get());
            areKnown.push_back(isInwards);
        }
    }
    const std::vector<bool> areInwards = MS_sheets_facing_inwards(faces, areKnown, kWide * tolerance);
    const std::vector<size_t> rings = MS_sheets_in_rings(faces, kWide * tolerance);
    const auto sheetOfFace = [&](size_t face) {
        return size_t(std::ranges::upper_bound(firsts, face) - firsts.begin()) - 1;
    };
    EnclosingSheets all;
    all.areAsDrawn = true;
    all.areWallsParts = known.sheets.empty() || known.areWallsParts;
    for (size_t i = 0; i < sheets.size(); ++i) {
        all.sheets.push_back(sheets[i].its.node);
        const bool isInRing = std::ranges::count(rings, rings[firsts[i]]) > 1;
        all.rings.push_back(isInRing ? sheets[sheetOfFace(rings[firsts[i]])].its.node : nullptr);
        all.turned.set(sheets[i].its.node, areInwards[firsts[i]] != sheets[i].isTurned);
    }
    return all;
}

/// What is behind each sheet of a group lies in what they enclose. Older scenes have `drawn` curves by the normals of each, and go on so.
void turnTogether(std::vector<MetSurface>& sheets, EnclosingSheets& known, const DrawnCurves& drawn,
                  double tolerance) {
    if (known.sheets.empty() && !drawn.empty()) return;
    const auto isKnown = [&](const MetSurface& sheet) { return known.has(sheet.its.node); };
    if (sheets.size() != known.sheets.size() || known.rings.size() != known.sheets.size() ||
        !std::ranges::all_of(sheets, isKnown))
        known = enclosingAmong(sheets, known, tolerance);
    for (MetSurface& sheet : sheets) {
        sheet.isTurned ^= known.turned.has(sheet.its.node);
        sheet.isAlone = !known.areWallsParts || !known.ringOf(sheet.its.node);
    }
}

/// Pipes cut windows, and so do the walls of a box together. Other sheets and planes only part what they meet. Behind the
/// cutters stand those that have left the group.
std::vector<size_t> windowsOf(const std::vector<MetSurface>& cutters, const EnclosingSheets& sheets,
                              size_t count) {
    std::vector<size_t> windows(count);
    std::iota(windows.begin(), windows.end(), size_t{0});
    for (size_t i = 0; i < cutters.size(); ++i) {
        const Dag_node* const ring = sheets.ringOf(cutters[i].its.node);
        const auto first =
            std::ranges::find(cutters, ring, [](const MetSurface& cutter) { return cutter.its.node; });
        if (ring && first != cutters.end())
            windows[i] = size_t(first - cutters.begin());
        else if (!nurbs::UvDomain(*cutters[i].its.surface).closesAnywhere())
            windows[i] = DrawnOnEach::kNoWindow;
    }
    return windows;
}

CurvesByNode takeDrawn(std::vector<MetSurface>& grounds, DrawnOnEach& ofInputs) {
    CurvesByNode all;
    for (MetSurface& ground : grounds) {
        if (ground.drawn.empty()) continue;
        all.emplace_back(ground.its.node, std::move(ground.drawn));
        ofInputs.inputs.push_back(std::move(ground.cutters));
    }
    return all;
}

/// One of the two that meet, and what the command keeps of it from one run to the next.
struct Side {
    std::vector<MetSurface> surfaces;
    EnclosingSheets& sheets;
    DrawnCurves& drawn;
    std::vector<int32_t>& counts;
    DrawnSources& sources;  ///< the other's surfaces
    UncutFaces& uncut;
    const Dag_node* node;
    std::optional<CutPart> meant = {};         ///< to go, where nothing was cut off it
    std::vector<BodyCuts::Other> others = {};  ///< see `DrawnOnEach`

    bool isGroup(const Dag_node* whole) const { return !surfaces.empty() && surfaces[0].its.node != whole; }
    bool doesEnclose() const {
        const std::vector<size_t> windows = windowsOf(surfaces, sheets, surfaces.size());
        return std::ranges::find(windows, DrawnOnEach::kNoWindow) == windows.end();
    }
};

/// Calls `visit` with each other command that meets this body with another one, and with whether it is its first.
template <class Visit>
void forEachAlongside(const Dag_node* body, Visit visit) {
    for (const MO_Command* user : MO_cmd_users(body, NodeUse::Read)) {
        if (user == MO_cmd_current() || user->row.number != Intersect::kNumber) continue;
        const auto& its = static_cast<const Intersect&>(*user->object);
        if (its.isOnBoth && (its.first == body || its.target == body)) visit(its, its.first == body);
    }
}

/// What they have drawn on the body, where users have cut it along that.
std::vector<BodyCuts::Other> linesOfOthers(const Dag_node* body) {
    std::vector<BodyCuts::Other> lines;
    bool isAnyCut = false;
    forEachAlongside(body, [&](const Intersect& its, bool isFirst) {
        for (MO_Curve_on_Surface* line : isFirst ? its.onFirst : its.onTarget) {
            if (!line || !line->surfaceNode) continue;
            lines.push_back({line, its.command()->isStale()});
            isAnyCut |= MO_cos_is_trim_boundary(line);
        }
    });
    return isAnyCut ? lines : std::vector<BodyCuts::Other>();
}

/// Something else was cut along what the body has drawn there.
bool isToolOfOthers(const Dag_node* body) {
    bool isAny = false;
    forEachAlongside(body, [&](const Intersect& its, bool isFirst) {
        isAny |= std::ranges::any_of(isFirst ? its.onTarget : its.onFirst, [](const auto& line) {
            return line.value && MO_cos_is_trim_boundary(line);
        });
    });
    return isAny;
}

/// What the same cutters have drawn on other bodies, with their numbers among these.
std::vector<std::pair<MO_Curve_on_Surface*, size_t>> linesElsewhere(const Dag_node* cutters,
                                                                    const DrawnSources& among) {
    std::vector<std::pair<MO_Curve_on_Surface*, size_t>> lines;
    forEachAlongside(cutters, [&](const Intersect& its, bool isFirst) {
        const DrawnCurves& drawn = isFirst ? its.onTarget : its.onFirst;
        const DrawnSources& sources = isFirst ? its.cutTarget : its.cutFirst;
        SourceOfCurve known;
        MO_find_sources(drawn, isFirst ? its.targetCounts : its.firstCounts, sources, known);
        for (MO_Curve_on_Surface* line : drawn) {
            const auto found = known.find(line);
            const DrawnSource* const source = found != known.end()  ? found->second
                                              : sources.size() == 1 ? &sources[0]
                                                                    : nullptr;
            if (!source || !line || !line->surfaceNode) continue;
            const auto number =
                std::ranges::find_if(among, [=](const DrawnSource& each) { return each.isSame(*source); });
            if (number != among.end()) lines.emplace_back(line, size_t(number - among.begin()));
        }
    });
    return lines;
}

struct MeetingOptions {
    double tolerance;
    bool isOnBoth, areTurned, areBodies;
    /// Where faces lie on each other, the walls beside them draw the outline of what they have in common.
    bool haveWalls;
};

/// All along it both have one tangent plane. The stretch has the same parameters on both.
bool doOnlyTouch(const zq_surface& a, const zq_spline& onA, const zq_surface& b, const zq_spline& onB,
                 const CurveStretch& stretch) {
    constexpr double kSlant = 0.01;
    for (const double share : {0.1, 0.5, 0.9}) {
        const double t = std::lerp(stretch.from, stretch.to, share);
        const Point inA = nurbs::pointAt(onA, t), inB = nurbs::pointAt(onB, t);
        if (cross(nurbs::normalAt(a, inA[0], inA[1]), nurbs::normalAt(b, inB[0], inB[1])).length() > kSlant)
            return false;
    }
    return true;
}

/// False where some of them can't be met.
bool meet(std::vector<MetSurface>& below, std::vector<MetSurface>& above, const MeetingOptions& options,
          FlushPairs& flush) {
    const auto addPart = [&](const CurveStretch& part, const zq_spline& curve, MetSurface& surface,
                             const std::vector<MetSurface>& others, MetSurface& other,
                             const zq_spline& onOther) {
        ZqOwned<zq_spline> its(zq_bs_trim(part.from, part.to, &curve));
        if (!its) return;  // no more than a point of it lies within the face
        const bool doTouch =
            options.areBodies && doOnlyTouch(*surface.its.surface, curve, *other.its.surface, onOther, part);
        if (options.areTurned) zq_bs_dir_rev(its.get());
        const auto sideBehind = other.isAlone ? MO_side_behind : MO_side_behind_face;
        const CosInside inside = sideBehind(*other.its.surface, other.isTurned, *surface.its.surface, *its);
        surface.drawn.push_back({std::move(its), inside, other.its.surface.get()});
        surface.cutters.push_back(size_t(&other - others.data()));
        surface.areTouched.push_back(doTouch);
        if (!doTouch) MO_note_normals(other, onOther, part);
    };
    const double tolerance = options.tolerance;
    // A face that ends on the other surface meets it all along that edge: a spoke that was cut off at its hub, and its copies.
    // Both curves are fitted, and maybe not by one tolerance.
    const double beside = 10 * tolerance;
    bool areAllMet = true;
    for (MetSurface& a : below)
        for (MetSurface& b : above) {
            const zq_surface &onto = *a.its.surface, &cutter = *b.its.surface;
            zq_mmbox reach = *zq_box(&onto);
            for (const int axis : {0, 1, 2}) reach.min[axis] -= tolerance, reach.max[axis] += tolerance;
            if (a.its.node == b.its.node || !zq_box_box_meet(&reach, zq_box(&cutter), 3)) continue;
            UvCurves onA, onB;
            bool lieTogether = false;
            if (!MO_intersect_surfaces(onto, cutter, tolerance, onA, onB, &lieTogether)) {
                areAllMet = areAllMet && lieTogether && options.haveWalls;
                if (lieTogether) flush.emplace_back(&a - below.data(), &b - above.data());
                continue;
            }
            for (size_t i = 0; i < onA.size(); ++i) {
                const zq_spline &its = *onA[i].spline, &others = *onB[i].spline;
                for (const CurveStretch& part :
                     MO_meeting_within_faces(nullptr, its, b.faces.get(), others, beside))
                    addPart(part, its, a, above, b, others);
                if ((options.isOnBoth || b.isInsideGone) && b.its.node)
                    for (const CurveStretch& part :
                         MO_meeting_within_faces(a.faces.get(), its, nullptr, others, beside))
                        addPart(part, others, b, below, a, its);
            }
        }
    return areAllMet;
}

/// Bodies that were joined where they are flush, so that one of them has no cut walls, or neither has.
void tellWhatIsMeant(Side& a, Side& b) {
    const auto isCut = [](const Side& its) {
        return std::ranges::any_of(
            its.drawn, [](const auto& line) { return line.value && MO_cos_is_trim_boundary(line); });
    };
    const bool isAnyCut = isCut(a) || isCut(b) || (a.uncut.isContactHidden() && b.uncut.isContactHidden());
    for (Side* const its : {&a, &b}) {
        if (isAnyCut) its->meant = its->uncut.partMeant(its->drawn);
        its->uncut.meetTouched(its->meant || isCut(*its), its->drawn);
    }
}

/// What other bodies were cut along where they meet this one.
CutsOfOriginals cutsAlong(const Dag_node* body) {
    std::vector<const MO_Curve_on_Surface*> lines;
    forEachAlongside(body, [&](const Intersect& its, bool isFirst) {
        for (const MO_Curve_on_Surface* line : isFirst ? its.onTarget : its.onFirst)
            if (line && line->surfaceNode && MO_cos_is_trim_boundary(line)) lines.push_back(line);
    });
    return CutsOfOriginals(lines);
}

/// False where the other one meets nothing of it, and all stays as it is.
bool drawOn(Side& its, const Side& other, bool areBodies, bool isNew, double tolerance,
            const DrawingOfCommand& drawing) {
    const double joint = kWide * tolerance;
    std::vector<MetSurface>& surfaces = its.surfaces;
    if (areBodies)
        drawing.keepFirst(MO_take_flush_lines(surfaces, its.uncut, its.drawn, its.counts), its.drawn);
    const auto wereLeftWhole = UncutFaces::leftWhole(its.drawn);
    if (surfaces.size() > 1) MO_leave_out_touched(surfaces, its.uncut, its.drawn);
    DrawnSources now;
    for (const MetSurface& cutter : other.surfaces) now.emplace_back(DagNodeInstance(cutter.its.node));
    const std::vector<bool> areNew = MO_follow_sources(now, its.sources, its.counts, its.drawn);
    DrawnOnEach ofCutters{its.counts, its.sources.size(), areNew};
    ofCutters.windows = windowsOf(other.surfaces, other.sheets, its.sources.size());
    ofCutters.ways = MO_ways_through(other.surfaces, ofCutters.windows);
    ofCutters.joint = joint;
    ofCutters.isPartMeant = its.meant.has_value();
    ofCutters.areBodies = areBodies;
    if (areBodies) ofCutters.others = its.others;
    if (areBodies && its.drawn.empty() && !isNew)
        ofCutters.elsewhere = linesElsewhere(other.node, its.sources);
    AmongCutters amongCutters(other.surfaces, !other.sheets.sheets.empty() && other.doesEnclose());
    std::unordered_map<const Dag_node*, size_t> numbers;
    for (size_t i = 0; i < surfaces.size(); ++i) numbers.emplace(surfaces[i].its.node, i);
    ofCutters.isInside = [&](const Dag_node* node) {
        const auto its = numbers.find(node);
        return its == numbers.end() ? std::nullopt : amongCutters(surfaces[its->second]).isBehind;
    };
    std::vector<size_t> known;
    const auto bodies = [&]() -> const std::vector<size_t>& {
        if (known.empty()) known = MO_bodies_among(surfaces, joint);
        return known;
    };
    ofCutters.areOneBody = [&](const Dag_node* a, const Dag_node* b) {
        if (qxDMD::MultiSurfacePatch::isMultiSurfacePatch(a)) return false;  // patchworks are trimmed as one
        const auto first = numbers.find(a), second = numbers.find(b);
        return first != numbers.end() && second != numbers.end() &&
               bodies()[first->second] == bodies()[second->second];
    };
    CurvesByNode drawn = takeDrawn(surfaces, ofCutters);
    if (!MO_draw_on_each(its.drawn, std::move(drawn), ofCutters, drawing)) return false;
    if (surfaces.size() > 1 && !surfaces[0].isInsideGone)
        its.uncut.follow(MO_faces_of_body(surfaces, amongCutters, its.drawn), wereLeftWhole,
                         {its.drawn, its.counts, its.sources.size()}, bodies, its.meant);
    return true;
}

}  // namespace

template class CommandOf<Intersect>;

const Dag_node* EnclosingSheets::ringOf(const Dag_node* node) const {
    const auto its = std::ranges::find(sheets, node);
    return its == sheets.end() || rings.size() != sheets.size() ? nullptr : rings[its - sheets.begin()];
}

void EnclosingSheets::forget(const void* record) {
    if (const auto its = std::ranges::find(sheets, record); its != sheets.end()) {
        if (rings.size() == sheets.size()) rings.erase(rings.begin() + (its - sheets.begin()));
        sheets.erase(its);
        // The ring goes by its first sheet.
        if (const auto next = std::ranges::find(rings, record); next != rings.end()) {
            Dag_node* const now = sheets[next - rings.begin()];
            std::ranges::replace_if(
                rings, [=](const Dag_node* ring) { return ring == record; }, now);
        }
    }
    turned.forget(record);
}

void EnclosingSheets::settle(const DagNodeInstance& group) {
    if (std::exchange(areAsDrawn, true)) return;
    for (Dag_node* sheet : sheets)
        if (DagNodeInstance(sheet).isMirrored() != group.isMirrored()) turned.set(sheet, !turned.has(sheet));
}

void Intersect::read(ioReadContext& io) {
    WithHand::read(io);
    firstSheets.settle(first.place()), targetSheets.settle(target.place());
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
    return CommandOf::replace(input, replacement);
}

bool Intersect::onNewParameters(Dag_node* node, const NewParameters& now) {
    const bool hasFirst = firstSheets.follow(node, now), hasTarget = targetSheets.follow(node, now);
    return hasFirst || hasTarget;
}

void Intersect::forget(const void* record) {
    CommandOf::forget(record);
    for (EnclosingSheets* const its : {&firstSheets, &targetSheets}) its->forget(record);
    toolStages.forget(record);
    uncutTarget.forget(record), uncutFirst.forget(record);
}

SourceOfCurve Intersect::sourcesOfCurves() const {
    SourceOfCurve found;
    MO_find_sources(onTarget, targetCounts, cutTarget, found);
    MO_find_sources(onFirst, firstCounts, cutFirst, found);
    return found;
}

/// Lines are drawn on the body alone, but for copies that end elsewhere on it than their original. False where these lack what only that
/// has lost.
static bool followOnCopies(Side& copies, const Side& body, double tolerance,
                           const DrawingOfCommand& drawing) {
    AmongCutters amongCutters(body.surfaces, true);
    std::vector<FaceOfBody> apart;
    bool areAllThere = true, areAnyMet = false;
    for (MetSurface& copy : copies.surfaces) {
        if (!copy.isInsideGone) continue;
        const bool isMet = !copy.drawn.empty();
        areAllThere = MO_leave_further_lines(copy, tolerance) && areAllThere;
        areAnyMet |= !copy.drawn.empty();
        if (isMet || DAG_get_disp_invisible(copy.its.node)) continue;
        const AmongCutters::Place beside = amongCutters(copy);
        if (beside.isBehind == copy.isInsideGone)
            apart.push_back({.node = copy.its.node, .isInside = beside.isBehind, .cutter = beside.cutter});
        else if (beside.isBehind == false && DAG_get_curves_on_surface(copy.its.node))
            areAllThere = false;
    }
    if (!areAnyMet && apart.empty() && copies.drawn.empty()) return areAllThere;
    if (areAnyMet) {
        if (!drawOn(copies, body, true, true, tolerance, drawing)) return false;
        MO_cut_copies(copies.surfaces, copies.drawn);
    } else {
        for (const MetSurface& copy : copies.surfaces)
            for (MO_Curve_on_Surface* line : copies.drawn)
                if (line && line->surfaceNode == copy.its.node && MO_cos_is_trim_boundary(line))
                    if (const std::optional<bool> isInside = amongCutters(copy).isBehind)
                        DAG_let_curve_lie_beside(line, *isInside);
        if (copies.sources.empty())
            for (const MetSurface& cutter : body.surfaces)
                copies.sources.emplace_back(DagNodeInstance(cutter.its.node));
    }
    LinesOnFaces lines{copies.drawn, copies.counts, copies.sources.size()};
    for (const FaceOfBody& face : apart)
        if (std::ranges::none_of(copies.drawn,
                                 [&](const auto& line) { return line && line->surfaceNode == face.node; }))
            MO_cut_whole_face(face, {TrimSide::Discard, *face.isInside}, lines);
    return areAllThere;
}

/// Where the other surface isn't, there is no curve.
int Intersect::run() {
    const bool isNew = cutTarget.empty();  // users haven't cut anything along its lines yet
    const bool haveOthers = isOnBoth && !plane && !isNew;
    std::vector<BodyCuts::Other> besideTarget, besideFirst;
    if (haveOthers) besideTarget = linesOfOthers(target), besideFirst = linesOfOthers(first);
    const std::vector<SurfaceInWorld> targets =
        MO_surfaces_below(target.place(), onTarget, !besideTarget.empty());
    std::vector<SurfaceInWorld> cutters;
    if (!plane)
        cutters = MO_surfaces_below(first.place(), onFirst, !besideFirst.empty());
    else if (auto sheet = sheetOf(***plane, targets))
        cutters.push_back({nullptr, std::move(sheet)});

    if (cutters.empty()) {  // a row of one has no copies: holes along theirs wait for them
        MO_follow_sources({}, cutTarget, targetCounts, onTarget);
        keepFirst(MO_take_off(onTarget, targetCounts), onTarget);
        return 1;
    }
    const auto areCutAlong = [&](const Dag_node* body, const DrawnCurves& drawn, const auto& others) {
        const auto isCut = [](const auto& line) { return line.value && MO_cos_is_trim_boundary(line); };
        return std::ranges::any_of(drawn, isCut) || !others.empty() || (haveOthers && isToolOfOthers(body));
    };
    Side below{MO_surfaces_to_meet(targets, isTargetTurned, areSidesAsSeen(), toolStages,
                                   areCutAlong(target, onFirst, besideFirst)),
               targetSheets,
               onTarget,
               targetCounts,
               cutTarget,
               uncutTarget,
               target};
    Side above{MO_surfaces_to_meet(cutters, isFirstTurned, areSidesAsSeen(), toolStages,
                                   areCutAlong(first, onTarget, besideTarget)),
               firstSheets,
               onFirst,
               firstCounts,
               cutFirst,
               uncutFirst,
               first};
    below.others = std::move(besideTarget), above.others = std::move(besideFirst);
    const bool mayBeCopies = !isOnBoth && !plane && below.isGroup(target);
    if (mayBeCopies) cutsAlong(target).tell(above.surfaces);
    const bool areCopies = mayBeCopies && std::ranges::any_of(above.surfaces, [](const MetSurface& its) {
                               return its.isInsideGone.has_value();
                           });
    const bool isAnyGroup = !plane && isOnBoth && (above.isGroup(first) || below.isGroup(target));
    if (!plane && above.isGroup(first)) turnTogether(above.surfaces, firstSheets, onTarget, tolerance);
    if ((isOnBoth || areCopies) && below.isGroup(target))
        turnTogether(below.surfaces, targetSheets, onFirst, tolerance);
    const bool areBodies = isAnyGroup && above.doesEnclose() && below.doesEnclose();

    const bool haveWalls = isOnBoth ? areBodies : !plane && above.isGroup(first) && above.doesEnclose();
    FlushPairs flush;
    const bool areAllMet =
        meet(below.surfaces, above.surfaces,
             {tolerance, isOnBoth, isFirstTurned != isTargetTurned, areBodies, haveWalls}, flush);
    if (areBodies) {
        tellWhatIsMeant(below, above);
        MO_leave_out_idle_lines({below.surfaces, onTarget, below.meant},
                                {above.surfaces, onFirst, above.meant}, flush, tolerance);
    }
    const bool isAnyMet =
        std::ranges::any_of(below.surfaces, [](const MetSurface& its) { return !its.drawn.empty(); });
    const DrawingOfCommand drawing{[this](Dag_node* node, auto& outputs, UvCurves its, DrawnOfInputs* known) {
                                       // What one alone has drawn is known by where it lies.
                                       return showOn(node, outputs, std::move(its),
                                                     known->inputCount == 1 ? nullptr : known);
                                   },
                                   [this](size_t count, auto& outputs) { keepFirst(count, outputs); }};
    if (!drawOn(below, above, areBodies, isNew, tolerance, drawing)) return 1;
    const bool areCopiesCut =
        !areCopies || !below.doesEnclose() || followOnCopies(above, below, kWide * tolerance, drawing);
    if (areCopies) return areAllMet && isAnyMet && areCopiesCut ? 0 : 1;
    if (!isOnBoth || plane)
        keepFirst(MO_take_off(onFirst, firstCounts), onFirst);
    else if (!drawOn(above, below, areBodies, isNew, tolerance, drawing))
        return 1;
    return areAllMet && isAnyMet ? 0 : 1;
}
