#include "commands/trim/uncut_faces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <set>
#include <unordered_map>
#include <utility>

#include "base/in_order.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/fillets/edge_parts.h"
#include "commands/trim/counted_stages.h"
#include "commands/trim/cut_in_part.h"
#include "commands/trim/further_faces.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/pick_insides.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_curves.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/curves_on_surface.h"

using DrawnLines = std::vector<Output<MO_Curve_on_Surface*>>;

namespace {

std::pair<double, double> middleOf(const zq_surface& surface) {
    return {std::midpoint(surface.u.start(), surface.u.end()),
            std::midpoint(surface.v.start(), surface.v.end())};
}

bool isLeftWhole(const MO_Curve_on_Surface* line) {
    return !DAG_is_curve_waiting(line) && !MO_cos_is_trim_boundary(line) && !MO_runs_along_border(line);
}

/// Also once the trims along other lines of the face have followed.
bool runsThroughWhatIsLeft(const MO_Curve_on_Surface* line) {
    const auto left = trimFacesAt(line->surfaceNode, DAG_get_trim_face_list(line->surfaceNode));
    return !left || (left->ring && MO_runs_through(*line->spline, left->ring.get()));
}

/// What lies on both sides of it is there.
bool isLeftOnBothSides(const MO_Curve_on_Surface* line) {
    return isLeftWhole(line) && runsThroughWhatIsLeft(line);
}

/// So it was when the other body left the face, and the line waits for that.
bool wasLeftOnBothSides(const MO_Curve_on_Surface* line) {
    return DAG_is_curve_waiting(line) && !MO_cos_is_trim_boundary(line) && !MO_has_left_trim(line);
}

using ConstLines = std::vector<const MO_Curve_on_Surface*>;

double lengthOf(const MO_Curve_on_Surface* line) {
    const zq_spline& its = *line->spline;
    return MO_uv_curve_length(&its, DAG_get_zq_surface(line->surfaceNode), its.start(), its.end());
}

/// All but the largest of the pieces into which the lines part the face. Without end where users see that there are several.
double areaPartedOff(const Dag_node* face, const std::vector<const zq_spline*>& lines) {
    const auto left = trimFacesAt(face, DAG_get_trim_face_list(face));
    if (left && !left->ring) return 0;
    const ZqOwnedFaces whole(left ? nullptr : zq_face_srf(DAG_get_zq_surface(face)));
    double most = 0, all = 0;
    for (const UvRegion& region :
         MO_uv_regions(left ? left->ring.get() : whole.get(), lines, MO_trim_gap(face))) {
        double area = 0;
        zq_for_ring(region.get(), [&](const zq_face* its) { area += zq_mp_area_fac(its, 1e-3); });
        all += area, most = std::max(most, area);
    }
    constexpr double kUnseen = 0.01;
    return all - most < kUnseen * all ? all - most : HUGE_VAL;
}

/// Where no more than the tip of a corner comes out, users don't see that something is left of it. Lines beside such slivers tell nothing.
bool doLeaveOnlySlivers(const ConstLines& lines) {
    std::map<const Dag_node*, std::vector<const zq_spline*>> left;
    for (const MO_Curve_on_Surface* const line : lines)
        if (isLeftOnBothSides(line)) left[line->surfaceNode].push_back(line->spline);
    if (left.empty()) return false;
    // What was cut along a part of a line may be left along the rest.
    for (const MO_Curve_on_Surface* const line : lines)
        if (const auto its = left.find(line->surfaceNode);
            its != left.end() && MO_cos_is_trim_boundary(line) && !DAG_is_curve_waiting(line) &&
            runsThroughWhatIsLeft(line))
            its->second.push_back(line->spline);
    double lengthLeft = 0, lengthCut = 0;
    for (const MO_Curve_on_Surface* const line : lines) {
        if (isLeftWhole(line)) lengthLeft += lengthOf(line);
        if (MO_cos_is_trim_boundary(line) && !DAG_is_curve_waiting(line)) lengthCut += lengthOf(line);
    }
    if (lengthLeft > lengthCut / 2) return false;
    double area = 0;
    for (const auto& [face, its] : left) area += areaPartedOff(face, its);
    constexpr double kSmall = 0.004;  // of what the lines that users have cut along would enclose
    return area < kSmall * lengthCut * lengthCut / (4 * M_PI);
}

/// Which side of the other body users have cut off one, all along. Nothing where they have left a face whole, or have done both.
std::optional<CutPart> partCutOff(ConstLines lines) {
    if (doLeaveOnlySlivers(lines))
        std::erase_if(lines, isLeftWhole);
    else if (MO_do_trims_spare_others(lines) || MO_are_cut_in_part(lines))
        return std::nullopt;
    if (std::ranges::any_of(lines, isLeftOnBothSides) || std::ranges::any_of(lines, wasLeftOnBothSides))
        return std::nullopt;
    const std::set<CutPart> parts = MO_parts_cut_off(lines);
    const auto isAsFirst = [&](const CutPart& part) {
        return part.isInsideGone() == parts.begin()->isInsideGone();
    };
    return !parts.empty() && std::ranges::all_of(parts, isAsFirst) ? std::optional(*parts.begin())
                                                                   : std::nullopt;
}

/// A hidden sole is neither cut nor left whole. Others were cut before all of their body was hidden.
std::optional<CutPart> partCutOffKnown(std::vector<const MO_Curve_on_Surface*> lines) {
    std::erase_if(lines, [](const MO_Curve_on_Surface* line) {
        return !MO_cos_is_trim_boundary(line) && DAG_get_disp_invisible(line->surfaceNode);
    });
    return partCutOff(lines);
}

/// The stage, which may be a further one, is its user's, like those of the other faces.
void cutAlong(const std::vector<MO_Curve_on_Surface*>& lines, int number, TrimStage stage) {
    Dag_node* const surface = lines[0]->surfaceNode;
    for (MO_Curve_on_Surface* const line : lines) line->flags |= COS_USERS_TRIM;
    TrimReplay replay(surface);
    replay.replace(number, std::move(stage));
    replay.cutTo(number);
    replay.install();
    MO_trim_cmd_ensure(surface, true);
}

/// A stage that takes all of the surface or nothing, by where that lies, and is cut once the line is drawn.
void trimBesideLine(MO_Curve_on_Surface* line, const CutPart& part, bool isSurfaceInside) {
    Dag_node* const surface = line->surfaceNode;
    MO_record_trim_selectors_from_faces(surface);
    const int stage = DAG_get_trim_face_list(surface) + 1;
    DAG_let_curve_join_trim(line, uint32_t(stage - 1));
    DAG_let_curve_lie_beside(line, isSurfaceInside);
    const auto [u, v] = middleOf(*DAG_get_zq_surface(surface));
    cutAlong({line}, stage, {part.side, {{u, v, {MO_trim_edge_beside(line, part.isInside)}}}});
}

MO_Curve_on_Surface* newLineBeside(const FaceOfBody& face, const CutPart& part) {
    const zq_surface& ground = *DAG_get_zq_surface(face.node);
    const double u = middleOf(ground).first;
    zq_spline* const across = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
    for (const int i : {0, 1}) {
        across->cv(i)[0] = u, across->cv(i)[1] = i == 0 ? ground.v.start() : ground.v.end();
        across->cv(i)[2] = 0;
    }
    MO_Curve_on_Surface* const line = DAG_create_curve_on_surface(face.node, across);
    if (!line) return nullptr;
    line->ownerKey = MO_cmd_current();
    MO_cos_set_sides(line, {CosInside::Left});
    const int before = DAG_get_trim_face_list(face.node);
    trimBesideLine(line, part, *face.isInside);
    MO_window_has_come(face.node, DAG_get_trim_face_list(face.node) - before, {}, MO_cmd_current());
    return line;
}

/// It has lines, and none of it was cut off. Where faces of both bodies lie in each other users keep one, and hide the other one.
bool isOtherKept(const Dag_node* face, const std::vector<const MO_Curve_on_Surface*>& lines) {
    return DAG_get_disp_invisible(face) && std::ranges::none_of(lines, MO_cos_is_trim_boundary);
}

}  // namespace

MO_Curve_on_Surface* MO_cut_whole_face(const FaceOfBody& face, const CutPart& part, LinesOnFaces& lines) {
    MO_Curve_on_Surface* const line = newLineBeside(face, part);
    if (!line) return nullptr;
    lines.drawn.emplace_back(line);
    lines.counts.resize(lines.counts.size() + lines.inputCount);
    lines.counts[lines.counts.size() - lines.inputCount + face.cutter] = 1;
    return line;
}

UncutFaces::Former UncutFaces::formerOf(const DrawnLines& drawn) const {
    std::vector<const MO_Curve_on_Surface*> lines;
    for (const MO_Curve_on_Surface* line : drawn)
        if (line && line->surfaceNode) lines.push_back(line);
    if (std::ranges::none_of(lines, MO_cos_is_trim_boundary)) return {};
    Former former{{}, {}, partCutOffKnown(telling(drawn))};
    auto& faces = doLeaveOnlySlivers(lines) ? former.leftAsSlivers : former.leftWhole;
    for (const MO_Curve_on_Surface* line : lines)
        if (!faces.contains(line->surfaceNode) && isLeftOnBothSides(line)) faces.insert(line->surfaceNode);
    return former;
}

bool UncutFaces::isHiddenSince(const Dag_node* face) const {
    return DAG_get_disp_invisible(face) && std::ranges::find(hidden, face) == hidden.end();
}

bool UncutFaces::isHiddenThere(const Dag_node* face, const DrawnLines& drawn) const {
    const auto isCutThere = [=](const auto& line) {
        return line && line->surfaceNode == face && MO_cos_is_trim_boundary(line);
    };
    if (!isHiddenSince(face) || std::ranges::any_of(drawn, isCutThere)) return false;
    const std::optional<CutPart> part =
        isInsideGone ? CutPart{TrimSide::Discard, *isInsideGone} : partCutOffKnown(telling(drawn));
    const std::vector<Dag_node*>& there = part && part->isInsideGone() ? inside : outside;
    // If it was hidden only later, it went with something else, as the half beyond a sheet.
    const bool isFlushHidden =
        isFlush(face) && (!isInsideGone || std::ranges::find(hiddenAsCut, face) != hiddenAsCut.end());
    return part && (isFlushHidden || std::ranges::find(there, face) != there.end());
}

std::optional<CutPart> UncutFaces::partMeant(const DrawnLines& drawn) const {
    const auto isCutOrKept = [&](const MO_Curve_on_Surface* line) {
        return line && line->surfaceNode && !isFlush(line->surfaceNode) &&
               std::ranges::find(touched, line->surfaceNode) == touched.end() &&
               (MO_cos_is_trim_boundary(line) ||
                (isLeftWhole(line) && !DAG_get_disp_invisible(line->surfaceNode)));
    };
    if (std::ranges::any_of(drawn, isCutOrKept)) return std::nullopt;
    const auto isAny = [&](const std::vector<Dag_node*>& faces, bool isShown) {
        return std::ranges::any_of(faces, [&](const Dag_node* face) {
            return !isFlush(face) && (isShown ? !DAG_get_disp_invisible(face) : isHiddenSince(face));
        });
    };
    const bool isInsideLeft = isAny(inside, true), isOutsideLeft = isAny(outside, true);
    if (isInsideLeft != isOutsideLeft) return CutPart{TrimSide::Discard, isOutsideLeft};
    const bool hasInsideGone = isAny(inside, false), hasOutsideGone = isAny(outside, false);
    if (isInsideLeft || hasInsideGone == hasOutsideGone) return std::nullopt;
    return CutPart{TrimSide::Discard, hasInsideGone};
}

std::optional<CutPart> UncutFaces::partHidden(const DrawnLines& drawn) const {
    const std::optional<CutPart> part = partMeant(drawn);
    const auto isHidden = [this](const Dag_node* face) { return isHiddenSince(face); };
    return part && std::ranges::any_of(part->isInsideGone() ? inside : outside, isHidden) ? part
                                                                                          : std::nullopt;
}

bool UncutFaces::isFlush(const Dag_node* face) const {
    return std::ranges::find(flush, face) != flush.end();
}

std::vector<const MO_Curve_on_Surface*> UncutFaces::telling(const DrawnLines& drawn) const {
    std::vector<const MO_Curve_on_Surface*> all, beside;
    for (const MO_Curve_on_Surface* line : drawn) {
        if (!line || !line->surfaceNode) continue;
        all.push_back(line);
        if (!isFlush(line->surfaceNode)) beside.push_back(line);
    }
    return std::ranges::any_of(beside, MO_cos_is_trim_boundary) ? beside : all;
}

bool UncutFaces::isCrossed(const DrawnLines& drawn) const {
    return std::ranges::any_of(drawn, [this](const MO_Curve_on_Surface* line) {
        return line && line->surfaceNode && isLeftWhole(line) && !isFlush(line->surfaceNode);
    });
}

bool UncutFaces::isToldByHidden(const DrawnLines& drawn, const UncutFaces& other,
                                const DrawnLines& drawnOnOther) const {
    const auto isAnyHidden = [](const UncutFaces& its) {
        const auto isHidden = [&](const Dag_node* face) { return its.isHiddenSince(face); };
        return std::ranges::any_of(its.inside, isHidden) || std::ranges::any_of(its.outside, isHidden);
    };
    // Users hide one face after the other.
    const auto isHalfDone = [](const UncutFaces& its) {
        return std::ranges::any_of(std::array{&its.inside, &its.outside}, [&](const auto* there) {
            std::set<bool> states;
            for (const Dag_node* const face : *there)
                if (!its.isFlush(face)) states.insert(its.isHiddenSince(face));
            return states.size() > 1;
        });
    };
    return (isAnyHidden(*this) || isAnyHidden(other)) && !isHalfDone(*this) && !isHalfDone(other) &&
           !isCrossed(drawn) && !other.isCrossed(drawnOnOther) && partMeant(drawn) &&
           other.partMeant(drawnOnOther);
}

/// Something was cut off along it, and users have taken that back.
static bool isCutTakenBack(const MO_Curve_on_Surface* line) {
    return line && line->flags & COS_USERS_TRIM && isLeftOnBothSides(line);
}

static MapInOrder<Dag_node*, std::vector<MO_Curve_on_Surface*>> linesOnHidden(const DrawnLines& drawn) {
    MapInOrder<Dag_node*, std::vector<MO_Curve_on_Surface*>> lines;
    for (MO_Curve_on_Surface* const line : drawn)
        if (line && line->surfaceNode && DAG_get_disp_invisible(line->surfaceNode) &&
            !DAG_is_curve_waiting(line) && MO_cos_inside(line) != CosInside::Unknown)
            lines[line->surfaceNode].push_back(line);
    return lines;
}

void UncutFaces::learn(const DrawnLines& drawn, const std::optional<CutPart>& meant) {
    if (isInsideGone && std::ranges::any_of(drawn, isCutTakenBack)) {
        if (!MO_are_trimmed_along(drawn)) isInsideGone.reset();
        for (const auto& line : drawn)
            if (isCutTakenBack(line) && std::ranges::find(spared, line->surfaceNode) == spared.end())
                spared.push_back(line->surfaceNode);
    }
    const std::optional<CutPart> part = meant ? meant : partCutOffKnown(telling(drawn));
    if (!part) return;
    if (!isInsideGone) {
        SetInOrder<Dag_node*> there;
        for (const std::vector<Dag_node*>* const faces : {&flush, &inside, &outside})
            for (Dag_node* const face : *faces) there.insert(face);
        std::ranges::copy_if(there, std::back_inserter(hiddenAsCut),
                             [this](const Dag_node* face) { return isHiddenSince(face); });
        for (const auto& [face, lines] : linesOnHidden(drawn))
            if (!there.contains(face) && isHiddenSince(face) && liesOnSide(face, lines, part->isInsideGone()))
                hiddenAsCut.push_back(face);
    }
    isInsideGone = part->isInsideGone();
    for (Dag_node* const face : *isInsideGone ? inside : outside)  // users go on hiding one after the other
        if (isHiddenSince(face) && std::ranges::find(hiddenAsCut, face) == hiddenAsCut.end())
            hiddenAsCut.push_back(face);
}

bool UncutFaces::isToldMore(const DrawnLines& drawn) const {
    const auto isCutBesideFlush = [this](const MO_Curve_on_Surface* line) {
        return line && MO_cos_is_trim_boundary(line) && !isFlush(line->surfaceNode);
    };
    return !isInsideGone && std::ranges::any_of(drawn, isCutBesideFlush) && partCutOffKnown(telling(drawn));
}

void UncutFaces::meetTouched(bool isAnyCut, const DrawnLines& drawn) {
    std::unordered_set<const Dag_node*> stay;
    for (const Dag_node* face : touched)
        if (!isAnyCut) stay.insert(face);
    for (const auto& line : drawn)
        if (line.value && line->surfaceNode && MO_are_built_on({line})) stay.insert(line->surfaceNode);
    for (const Dag_node* face : touched)
        if (stay.contains(face)) std::erase(inside, face), std::erase(outside, face);
    touched.clear();
}

namespace {

using LinesByFace = std::unordered_map<const Dag_node*, std::vector<const MO_Curve_on_Surface*>>;

/// The other body has come to cross it, and nobody has cut it yet.
void cutOff(const CutPart& part, Dag_node* face, const DrawnLines& drawn) {
    std::vector<MO_Curve_on_Surface*> lines;
    std::vector<trim_selector> picks;
    for (MO_Curve_on_Surface* line : drawn)
        if (line && line->surfaceNode == face && !DAG_is_curve_waiting(line) && !MO_runs_along_border(line) &&
            MO_cos_inside(line) != CosInside::Unknown) {
            lines.push_back(line);
            picks.emplace_back().edges.push_back(MO_trim_edge_beside(line, part.isInside));
        }
    if (std::ranges::none_of(lines, isLeftWhole)) return;
    MO_cmd_current()->object->declare();  // picks ask who draws the curves
    if (!DAG_get_trim_face(face)) {
        trimBeside(face, part.side, picks);
        return;
    }
    // Others have still to cut it where it is now. What has gone by their last cut may be needed then, and was no part of this one.
    const auto cut = std::ranges::find_if(lines, MO_cos_is_trim_boundary);
    const int stage = cut != lines.end() ? int((*cut)->trimStage) + 1 : DAG_get_trim_face_list(face) + 1;
    for (MO_Curve_on_Surface* const line : lines) DAG_let_curve_join_trim(line, uint32_t(stage - 1));
    cutAlong(lines, stage, {part.side, std::move(picks)});
}

using WereInside = std::unordered_map<const Dag_node*, bool>;

/// An array has got further copies since. Where they lie nothing is left of the others: they are hidden, as users do.
void hideFurtherCopies(const std::vector<FaceOfBody>& faces, const WereInside& wereInside,
                       const std::unordered_set<const Dag_node*>& areSpared, const LinesByFace& linesOn,
                       const std::vector<const MO_Curve_on_Surface*>& telling) {
    const auto isFurther = [&](const FaceOfBody& face) {
        return face.isCopy && face.isInside && !linesOn.contains(face.node) &&
               !wereInside.contains(face.node) && !areSpared.contains(face.node);
    };
    if (std::ranges::none_of(faces, isFurther)) return;
    const std::optional<CutPart> part = partCutOffKnown(telling);
    if (!part) return;
    const auto isLeft = [&](const Dag_node* face) {
        return !linesOn.contains(face) && !DAG_get_disp_invisible(face) && !DAG_is_hidden_by_ancestor(face);
    };
    const auto isLeftThere = [&](const auto& face) {
        return face.second == part->isInsideGone() && isLeft(face.first);
    };
    if (std::ranges::any_of(areSpared, isLeft) || std::ranges::any_of(wereInside, isLeftThere)) return;
    for (const FaceOfBody& face : faces)
        if (isFurther(face) && *face.isInside == part->isInsideGone())
            DAG_set_disp_invisible(face.node, true);
}

/// Faces that hang together, with what is drawn on them.
struct Body {
    std::vector<const MO_Curve_on_Surface*> lines;
    bool isHidden = false;  ///< some face that was cut is: users have their own reasons then
    std::optional<std::optional<CutPart>> partCut = {};  ///< once somebody has asked

    const std::optional<CutPart>& cutOff() {
        if (!partCut) partCut = partCutOff(lines);
        return *partCut;
    }
};
std::unordered_map<size_t, Body> bodiesOf(const std::vector<FaceOfBody>& faces,
                                          const std::vector<size_t>& numbers, const LinesByFace& linesOn,
                                          const WereInside& uncut,
                                          const std::unordered_set<const Dag_node*>& wereFlush) {
    std::unordered_map<size_t, Body> bodies;
    for (size_t i = 0; i < faces.size(); ++i) {
        const Dag_node* const face = faces[i].node;
        const auto its = linesOn.find(face);
        if (its == linesOn.end() || isOtherKept(face, its->second)) continue;
        Body& body = bodies[numbers[i]];
        body.lines.insert(body.lines.end(), its->second.begin(), its->second.end());
        body.isHidden |= !uncut.contains(face) && !wereFlush.contains(face) && DAG_get_disp_invisible(face) &&
                         !faces[i].isHiddenByOthers;
    }
    return bodies;
}

}  // namespace

void UncutFaces::follow(const std::vector<FaceOfBody>& faces, const Former& former, LinesOnFaces lines,
                        const std::function<std::vector<size_t>()>& bodies,
                        const std::optional<CutPart>& meant) {
    LinesByFace linesOn;
    for (const MO_Curve_on_Surface* line : lines.drawn)
        if (line) linesOn[line->surfaceNode].push_back(line);
    WereInside wereInside;
    for (const Dag_node* face : inside) wereInside.emplace(face, true);
    for (const Dag_node* face : outside) wereInside.emplace(face, false);
    const std::unordered_set<const Dag_node*> wereFlush(flush.begin(), flush.end());
    std::unordered_set<const Dag_node*> areSpared(spared.begin(), spared.end());
    const auto spare = [&](Dag_node* face) {
        if (areSpared.insert(face).second) spared.push_back(face);
    };

    const auto isCut = [&](const Dag_node* face) {
        const auto its = linesOn.find(face);
        return its != linesOn.end() && std::ranges::any_of(its->second, MO_cos_is_trim_boundary);
    };

    // It had gone before its part came into this body, and is back.
    const auto isFurther = [&](const FaceOfBody& face) {
        if (!face.isOfPart || wereInside.contains(face.node) || former.leftWhole.contains(face.node) ||
            std::ranges::find(hidden, face.node) != hidden.end())
            return false;
        return !isCut(face.node);
    };
    const auto isOfHeir = [&](const FaceOfBody& face) {
        return isInsideGone && former.isOther && face.isInside && !face.isForUsers && !face.isCopy &&
               !linesOn.contains(face.node) && !DAG_get_disp_invisible(face.node);
    };
    std::vector<size_t> moved;
    for (size_t i = 0; i < faces.size(); ++i) {
        const FaceOfBody& face = faces[i];
        const bool isMet = linesOn.contains(face.node);
        if (!isMet && former.leftWhole.contains(face.node) && !wereFlush.contains(face.node))
            spare(face.node);
        if (face.isForUsers && DAG_get_disp_invisible(face.node)) continue;
        // Users haven't chosen yet. What the other faces tell would cut both of them.
        if (face.isForUsers && isMet && wereFlush.contains(face.node) && !isCut(face.node)) continue;
        const auto before = wereInside.find(face.node);
        // Lines along its edges part nothing that could be shown again.
        const auto staysHidden = [&] {
            return face.isTouched && face.isInside == before->second && DAG_get_disp_invisible(face.node);
        };
        if (before == wereInside.end()
                ? isFurther(face) || isOfHeir(face) || (!isMet && former.leftAsSlivers.contains(face.node))
                : (isMet && !staysHidden()) ||
                      (wereFlush.contains(face.node) && face.isInside && !face.isForUsers) ||
                      face.isInside.value_or(before->second) != before->second)
            moved.push_back(i);
    }
    if (!moved.empty() && lines.counts.size() == linesOn.size() * lines.inputCount) {
        const std::vector<size_t> numbers = bodies();
        std::unordered_map<size_t, Body> all = bodiesOf(faces, numbers, linesOn, wereInside, wereFlush);
        for (const size_t i : moved) {
            const FaceOfBody& face = faces[i];
            Body& body = all[numbers[i]];
            std::optional<CutPart> part = meant;
            if (!part && isInsideGone) part = CutPart{TrimSide::Discard, *isInsideGone};
            if (!part) part = body.cutOff();
            if (!part) part = former.cutOff;
            if (!part || areSpared.contains(face.node)) continue;
            const bool isMet = linesOn.contains(face.node);
            if (!isMet && !face.isInside) continue;  // earlier cuts have left pieces of it on both sides
            const auto before = wereInside.find(face.node);
            const bool wasGone = before != wereInside.end() && !face.isHiddenByOthers &&
                                 before->second == part->isInsideGone(),
                       isHidden = DAG_get_disp_invisible(face.node) && !face.isHiddenByOthers;
            if (wereFlush.contains(face.node)) {  // where it was says nothing
                if (isHidden && std::ranges::find(hiddenAsCut, face.node) == hiddenAsCut.end()) continue;
            } else {
                if (wasGone && !isHidden && !isCut(face.node)) spare(face.node);
                if (wasGone != isHidden || (isHidden && body.isHidden)) continue;
            }
            if (isHidden) DAG_set_disp_invisible(face.node, false);  // that was to the same end
            if (isMet) {
                cutOff(*part, face.node, lines.drawn);
                continue;
            }
            if (const MO_Curve_on_Surface* const line = MO_cut_whole_face(face, *part, lines))
                linesOn[face.node].push_back(line);
        }
    }

    for (const FaceOfBody& face : faces)
        if (!wereInside.contains(face.node) && !wereFlush.contains(face.node) &&
            !linesOn.contains(face.node) && DAG_get_disp_invisible(face.node) &&
            std::ranges::find(hidden, face.node) == hidden.end())
            hidden.push_back(face.node);
    hideFurtherCopies(faces, wereInside, areSpared, linesOn, telling(lines.drawn));

    // What has gone with another body meanwhile is still hidden where it comes back.
    std::unordered_set<const Dag_node*> areHere;
    for (const FaceOfBody& face : faces) areHere.insert(face.node);
    for (std::vector<Dag_node*>* const there : {&inside, &outside})
        std::erase_if(*there, [&](const Dag_node* face) {
            return areHere.contains(face) || !DAG_get_disp_invisible(face);
        });
    touched.clear(), flush.clear();
    for (const FaceOfBody& face : faces) {
        // Users have hidden it there, and nothing tells that it is elsewhere.
        const bool isStillHidden =
            !face.isInside && wereFlush.contains(face.node) && DAG_get_disp_invisible(face.node);
        if (face.isFlush || isStillHidden) flush.push_back(face.node);
        const auto before = wereInside.find(face.node);
        const std::optional<bool> isInside =
            face.isInside || before == wereInside.end() ? face.isInside : before->second;
        if (isInside && (face.isInside || !linesOn.contains(face.node)))
            (*isInside ? inside : outside).push_back(face.node);
        if (isInside && face.isTouched) touched.push_back(face.node);
    }
}

void UncutFaces::forget(const void* record) {
    for (std::vector<Dag_node*>* const its :
         {&inside, &outside, &touched, &spared, &hidden, &hiddenAsCut, &flush})
        std::erase(*its, record);
    besideSheet.forget(record);
}
