#include "commands/surfaces/flush_faces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <set>
#include <unordered_set>

#include "commands/drawn_curves.h"
#include "commands/trim/further_faces.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/selectors.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/curves/segments.h"
#include "shapes/regions/uv_regions.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

std::set<CutPart> partsCutOff(const MetBody& body) {
    if (body.meant) return {*body.meant};
    if (body.uncut.isInsideGone) return {CutPart{TrimSide::Discard, *body.uncut.isInsideGone}};
    return MO_parts_cut_off(body.uncut.telling(body.drawn));
}

bool isOutsideGone(const std::set<CutPart>& parts) {
    return std::ranges::any_of(parts, [](const CutPart& part) { return !part.isInsideGone(); });
}

/// Faces lay in each other where they no longer do.
bool haveParted(const MetBody& target, const MetBody& first, const FlushChoice& choice, double near) {
    const auto pointAt = [](const std::vector<MetSurface>& faces, const FlushChoice::Place& place) {
        const auto its =
            std::ranges::find(faces, place.face, [](const MetSurface& each) { return each.its.node; });
        return its == faces.end() ? std::nullopt
                                  : std::optional(nurbs::pointAt(*its->its.surface, place.u, place.v));
    };
    for (size_t i = 0; i < std::min(choice.onTarget.size(), choice.onFirst.size()); ++i) {
        const auto a = pointAt(target.faces, choice.onTarget[i]), b = pointAt(first.faces, choice.onFirst[i]);
        if (a && b && distance(*a, *b) > near) return true;
    }
    return false;
}

void chooseLarger(const MetBody& target, const MetBody& first, const FlushPairs& pairs, double tolerance,
                  FlushChoice& choice) {
    using Kept = FlushChoice::Kept;
    const std::set<CutPart> offTarget = partsCutOff(target), offFirst = partsCutOff(first);
    if (!offTarget.empty() && !offFirst.empty() && choice.isOpen() &&
        haveParted(target, first, choice, tolerance))
        choice.kept = Kept::First;  // users have left both, and go on
    const bool isOutsideOff = isOutsideGone(offTarget), areAlike = isOutsideOff == isOutsideGone(offFirst),
               isToChoose = offTarget.empty() || offFirst.empty() || choice.isOpen();
    const bool areUnited = !isOutsideOff && !isOutsideGone(offFirst);
    bool isTargetLarger = isOutsideOff && !areAlike;
    if (!areAlike && !isToChoose)
        choice = {};  // of what is cut out neither stays
    else if (choice.kept == Kept::Unknown)
        choice.note(target.faces, first.faces, pairs, tolerance);
    else  // united bodies keep the larger one's faces, and what both have in common has the smaller one's
        isTargetLarger = (choice.kept == Kept::Target) != isOutsideOff;
    for (const auto& [inTarget, inFirst] : pairs) {
        MetSurface &its = target.faces[inTarget], &others = first.faces[inFirst];
        its.flush = others.flush = {.tolerance = tolerance, .areUnited = areUnited};
        if (isToChoose) continue;
        its.flush->isLarger = isTargetLarger, others.flush->isLarger = !isTargetLarger;
    }
}

/// On which sides of a line the other body lies. Nothing where that isn't the same on all of these parts.
struct BehindLine {
    bool onLeft, onRight;
    bool operator==(const BehindLine&) const = default;
};
std::optional<BehindLine> behindLine(const zq_spline& line, const std::vector<CurveStretch>& parts,
                                     const MetSurface& ground, double aside, AmongCutters& amongCutters) {
    const zq_surface& surface = *ground.its.surface;
    const auto isBehind = [&](const Point& beside) {
        double uv[2];
        const bool isFound = zq_cls_pt_srf(&surface, beside.data(), uv) == 1;
        return isFound ? amongCutters.isBehind(ground, nurbs::pointAt(surface, uv[0], uv[1])) : std::nullopt;
    };
    std::optional<BehindLine> all;
    for (const CurveStretch& part : parts)
        for (const double share : {0.1, 0.5, 0.9}) {
            constexpr double kStep = 0.01;
            const Point uv = nurbs::pointAt(line, std::lerp(part.from, part.to, share)),
                        next = nurbs::pointAt(line, std::lerp(part.from, part.to, share + kStep)),
                        place = nurbs::pointAt(surface, uv[0], uv[1]);
            Vector left = cross(nurbs::normalAt(surface, uv[0], uv[1]),
                                nurbs::pointAt(surface, next[0], next[1]) - place);
            if (!left.normalize()) return std::nullopt;
            const auto onLeft = isBehind(place + aside * left), onRight = isBehind(place - aside * left);
            if (!onLeft || !onRight ||
                all.value_or(BehindLine{*onLeft, *onRight}) != BehindLine{*onLeft, *onRight})
                return std::nullopt;
            all = {*onLeft, *onRight};
        }
    return all;
}

/// As far from a line as it takes to see on which side of it the faces part.
double lookAside(const zq_surface& other, bool isTouched, double tolerance) {
    return isTouched ? MO_look_aside(other, tolerance) : 10 * tolerance;
}

/// It meets the other face where that ends, or where trims have left no more of it.
bool runsAlongEdge(const zq_spline& line, const zq_surface& ground, const MetSurface& other,
                   double tolerance) {
    const zq_surface& surface = *other.its.surface;
    const Point uv = nurbs::pointAt(line, std::midpoint(line.start(), line.end())),
                place = nurbs::pointAt(ground, uv[0], uv[1]);
    double at[2];
    if (zq_cls_pt_srf(&surface, place.data(), at) != 1) return false;
    const double near = 10 * tolerance;
    const nurbs::UvDomain domain(surface);
    const Point next = nurbs::pointAt(surface, at[0], at[1]);
    const auto isNearSide = [&](int d, double side) {
        double onSide[] = {at[0], at[1]};
        onSide[d] = side;
        return distance(next, nurbs::pointAt(surface, onSide[0], onSide[1])) < near;
    };
    const bool isOnSide = std::ranges::any_of(std::array{0, 1}, [&](int d) {
        return !domain.closes(d) && (isNearSide(d, domain.start(d)) || isNearSide(d, domain.end(d)));
    });
    return isOnSide || MO_is_at_edge(other, at[0], at[1], near);
}

bool runsAsOther(const zq_spline& line, const zq_spline& other, const zq_surface& ground, double near) {
    const nurbs::CurveSearch search(&other);
    return std::ranges::all_of(std::array{0., 0.5, 1.}, [&](double share) {
        const Point uv = nurbs::pointAt(line, std::lerp(line.start(), line.end(), share));
        nurbs::CurvePoint next;
        if (!search.closest(uv.data(), next)) return false;
        const Point on = nurbs::pointAt(other, next.t);
        return distance(nurbs::pointAt(ground, uv[0], uv[1]), nurbs::pointAt(ground, on[0], on[1])) < near;
    });
}

/// Another wall of the same body comes to the face there, too.
bool isDoubled(const zq_spline& line, const MetSurface& face, double near) {
    constexpr double kRoom = 1e-3;  // of its length
    zq_mmbox around = *zq_box(&line);
    const double room = kRoom * (around.max[0] - around.min[0] + around.max[1] - around.min[1]);
    for (const int c : {0, 1}) around.min[c] -= room, around.max[c] += room;
    return std::ranges::any_of(face.lines, [&](const MetLine& each) {
        const zq_spline& other = *each.curve.spline;
        return &other != &line && zq_box_box_meet(zq_box(&other), &around, 2) &&
               runsAsOther(line, other, *face.its.surface, near);
    });
}

/// A body that comes up to the face with an edge lies on neither side of that. One that comes up to it with the bottom of a groove lies on
/// both. So does a round wall, but only little by little.
bool isOnlyEdgeTouched(const zq_spline& line, const MetSurface& face, const MetSurface& other,
                       double tolerance, AmongCutters& amongCutters) {
    if (face.flush ||
        !(runsAlongEdge(line, *face.its.surface, other, tolerance) || isDoubled(line, face, 10 * tolerance)))
        return false;
    for (const bool isTouched : {false, true})
        if (const auto behind = behindLine(line, {{line.start(), line.end()}}, face,
                                           lookAside(*other.its.surface, isTouched, tolerance), amongCutters))
            return behind->onLeft == behind->onRight;
    return false;
}

/// Where another line ends on this one, other faces may go on beside it.
std::vector<CurveStretch> partsBetweenOthers(const zq_spline& line, const MetSurface& face,
                                             double tolerance) {
    const zq_surface& surface = *face.its.surface;
    const nurbs::CurveSearch search(&line);
    std::vector<double> places{line.start(), line.end()};
    for (const MetLine& other : face.lines) {
        const zq_spline& its = *other.curve.spline;
        for (const double end : {its.start(), its.end()}) {
            const Point uv = nurbs::pointAt(its, end);
            nurbs::CurvePoint next;
            if (&its == &line || !search.closest(uv.data(), next)) continue;
            const Point on = nurbs::pointAt(line, next.t);
            if (distance(nurbs::pointAt(surface, uv[0], uv[1]), nurbs::pointAt(surface, on[0], on[1])) <
                10 * tolerance)
                places.push_back(next.t);
        }
    }
    std::ranges::sort(places);
    std::vector<CurveStretch> parts;
    const double least = 1e-3 * (line.end() - line.start());
    for (const double place : places)
        if (parts.empty())
            parts.push_back({place, place});
        else if (place - parts.back().from > least)
            parts.back().to = place, parts.push_back({place, place});
    parts.pop_back();
    return parts;
}

/// Whether the other body lies on one side of it only. Among flush faces that is on another side than their normals tell.
bool partsFace(MetLine& line, const MetSurface& face, const MetSurface& other, double tolerance,
               AmongCutters& amongCutters) {
    const zq_spline& curve = *line.curve.spline;
    if (!face.flush) return !line.doTouch && !isOnlyEdgeTouched(curve, face, other, tolerance, amongCutters);
    if (!line.doTouch && !face.flush->isLarger) return true;
    const auto behind = behindLine(curve, partsBetweenOthers(curve, face, tolerance), face,
                                   lookAside(*other.its.surface, line.doTouch, tolerance), amongCutters);
    if (!behind) return true;
    line.curve.sides.inside = behind->onLeft ? CosInside::Left : CosInside::Right;
    return behind->onLeft != behind->onRight;
}

/// Two faces of the other body may meet in this one, along the edge between them. That is one line.
void leaveOutDoubled(MetSurface& face, const std::vector<MetSurface>& others, double tolerance) {
    const zq_surface& ground = *face.its.surface;
    std::vector<const zq_spline*> alongEdges;
    std::erase_if(face.lines, [&](const MetLine& line) {
        const zq_spline& its = *line.curve.spline;
        if (!runsAlongEdge(its, ground, others[line.cutter], tolerance)) return false;
        const auto isSame = [&](const zq_spline* other) {
            return runsAsOther(its, *other, ground, 10 * tolerance) &&
                   runsAsOther(*other, its, ground, 10 * tolerance);
        };
        if (std::ranges::any_of(alongEdges, isSame)) return true;
        alongEdges.push_back(&its);
        return false;
    });
}

void leaveOutIdle(const MetBody& body, const std::vector<MetSurface>& others, double tolerance) {
    AmongCutters amongCutters(others, true, tolerance);
    std::unordered_set<const Dag_node*> areCut;
    for (const MO_Curve_on_Surface* line : body.drawn)
        if (line && MO_cos_is_trim_boundary(line)) areCut.insert(line->surfaceNode);
    const auto leaveWhatParts = [&](MetSurface& face) {
        std::vector<MetLine> parting;
        std::vector<char> doPart;
        for (MetLine& line : face.lines)
            doPart.push_back(partsFace(line, face, others[line.cutter], tolerance, amongCutters));
        for (size_t i = 0; i < doPart.size(); ++i)
            if (doPart[i]) parting.push_back(std::move(face.lines[i]));
        face.lines = std::move(parting);
    };
    for (MetSurface& face : body.faces) {
        std::vector<MetLine> alongOwnEdges;
        for (MetLine& line : std::exchange(face.lines, {})) {
            const bool isAlong = !face.flush && MO_runs_along_edges(*line.curve.spline, face, 2 * tolerance);
            (isAlong ? alongOwnEdges : face.lines).push_back(std::move(line));
        }
        leaveWhatParts(face);
        // They part no piece of the face. Where nothing else is drawn, they tell that it is cut by where its pieces lie.
        const auto liesOnBothSides = [&] { return body.uncut.isInsideGone && !amongCutters(face).isBehind; };
        if (face.lines.empty() && !alongOwnEdges.empty() &&
            (areCut.contains(face.its.node) || liesOnBothSides())) {
            face.lines = std::move(alongOwnEdges);
            leaveWhatParts(face);
        }
        leaveOutDoubled(face, others, tolerance);
    }
}

}  // namespace

void MO_leave_out_idle_lines(const MetBody& target, const MetBody& first, const FlushPairs& pairs,
                             double tolerance, FlushChoice& choice) {
    chooseLarger(target, first, pairs, tolerance, choice);
    leaveOutIdle(target, first.faces, tolerance);
    leaveOutIdle(first, target.faces, tolerance);
}

void MO_leave_out_touches_along_others(MetSurface& sheet, double tolerance) {
    std::vector<const zq_spline*> crossing;
    for (const MetLine& line : sheet.lines)
        if (!line.doTouch) crossing.push_back(line.curve.spline.get());
    std::erase_if(sheet.lines, [&](const MetLine& line) {
        return line.doTouch && std::ranges::any_of(crossing, [&](const zq_spline* other) {
                   return runsAsOther(*line.curve.spline, *other, *sheet.its.surface, 10 * tolerance);
               });
    });
}

void MO_leave_faces_to_sheet(const MetBody& body, bool isTarget, const FlushPairs& pairs, double tolerance) {
    const std::optional<CutPart> part = body.meant ? body.meant : body.uncut.formerOf(body.drawn).cutOff;
    const bool isBehindGone = part && part->isInsideGone();  // whichever way the face looks
    for (const auto& [inTarget, inFirst] : pairs)
        body.faces[isTarget ? inTarget : inFirst].flush = {
            .tolerance = tolerance,
            .isLarger = part ? std::optional(!isBehindGone) : std::nullopt,
            .areUnited = isBehindGone};
}

std::vector<Dag_node*> MO_sheets_beside_all(const std::vector<MetSurface>& sheets,
                                            const std::vector<MetSurface>& body, const DrawnCurves& drawn,
                                            double tolerance) {
    AmongCutters amongFaces(body, true, tolerance);
    std::vector<Dag_node*> besideAll;
    for (const MetSurface& sheet : sheets) {
        std::vector<const zq_spline*> lines;
        for (const MO_Curve_on_Surface* const line : drawn)
            if (line && line->surfaceNode == sheet.its.node && !DAG_is_curve_waiting(line))
                lines.push_back(line->spline);
        const ZqOwnedFaces whole(zq_face_srf(DAG_get_zq_surface(sheet.its.node)));
        bool isAnyInBody = false;
        for (const UvRegion& region : MO_uv_regions(whole.get(), lines, MO_trim_gap(sheet.its.node))) {
            double u, v;
            if (!region_shapes::findInside(region.get(), u, v)) continue;
            isAnyInBody =
                isAnyInBody || amongFaces.isBehind(sheet, nurbs::pointAt(*sheet.its.surface, u, v)) == true;
        }
        if (!isAnyInBody) besideAll.push_back(sheet.its.node);
    }
    return besideAll;
}

size_t MO_take_flush_lines(const std::vector<MetSurface>& faces, const UncutFaces& uncut, DrawnCurves& drawn,
                           std::vector<int32_t>& counts) {
    std::unordered_set<const Dag_node*> going(uncut.inside.begin(), uncut.inside.end());
    going.insert(uncut.outside.begin(), uncut.outside.end());
    for (const MetSurface& face : faces)
        if (face.flush && !face.flush->isLarger) going.erase(face.its.node);
    if (going.empty()) return drawn.size();
    std::vector<const Dag_node*> inOrder;
    std::unordered_set<const Dag_node*> known;
    for (const auto& line : drawn) {
        if (!line.value || !line->surfaceNode) return drawn.size();
        if (going.contains(line->surfaceNode) &&
            (DAG_is_curve_waiting(line) || MO_are_built_on({line.value})))
            going.erase(line->surfaceNode);
        if (known.insert(line->surfaceNode).second) inOrder.push_back(line->surfaceNode);
    }
    if (inOrder.empty() || counts.size() % inOrder.size() != 0) return drawn.size();
    const size_t inputCount = counts.size() / inOrder.size();
    std::vector<int32_t> left;
    for (size_t i = 0; i < inOrder.size(); ++i)
        if (!going.contains(inOrder[i]))
            left.insert(left.end(), counts.begin() + ptrdiff_t(i * inputCount),
                        counts.begin() + ptrdiff_t((i + 1) * inputCount));
    counts = std::move(left);
    const auto rest = std::ranges::stable_partition(
        drawn, [&](const auto& line) { return !going.contains(line->surfaceNode); });
    return size_t(rest.begin() - drawn.begin());
}
