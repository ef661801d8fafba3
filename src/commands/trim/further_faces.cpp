/*
 * Finds which side users have cut off along a sheet's lines, and cuts faces that the sheet has
 * newly come to in the same way. Old lines are registered with `know` first, then the redrawn ones
 * go to `cut`. There, faces that were known or are already trimmed tell their cut parts, and the
 * others take theirs from faces whose lines touch, after that from faces of the same body. A part
 * is passed on only where the faces asked agree on exactly one. Each new face then ends in one
 * call of `trimBeside`.
 */
#include "commands/trim/further_faces.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>

#include "base/in_order.h"
#include "base/linear/points.h"
#include "commands/commands.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Point;

namespace {

struct Line {
    MO_Curve_on_Surface* curve;
    size_t sheet;
    bool isFurther;
};

/// Where a line runs in the world.
class Course {
 public:
    explicit Course(const MO_Curve_on_Surface* curve)
        : m_curve(MO_copy_world_curve_on_surface(curve)), m_search(m_curve.get()) {
        // Without a world copy `m_ends` stays empty, so this line ends on no other.
        if (!m_curve) return;
        // The splines form a ring, so the one before the first is the last.
        const zq_spline &first = *m_curve->first, &last = *m_curve->first->prev;
        m_ends = {nurbs::pointAt(first, first.start()), nurbs::pointAt(last, last.end())};
    }
    /// The line over a bore's wall ends on that over the face around it, which was drawn before there was a hole.
    bool endsOn(const Course& other, double joint) const {
        nurbs::CurvePoint found;
        return std::ranges::any_of(
            m_ends, [&](const Point& end) { return other.m_search.closest(end.data(), found, joint); });
    }

 private:
    // Has to stay declared before `m_search`, which is built from its pointer.
    ZqOwned<zq_curve> m_curve;
    nurbs::CurveSearch m_search;
    std::vector<Point> m_ends;
};

}  // namespace

/// Of its curve.
static double shareOf(const trim_selector::Edge& edge) {
    // An edge without ranges stands for the whole curve. Ranges from 0.1 to 0.3 and from 0.5 to
    // 0.6 give 0.3.
    double share = edge.ranges.empty() ? 1 : 0;
    for (const TrimEdgeRange& range : edge.ranges) share += range.high - range.low;
    return share;
}

void MO_add_parts_cut_off(const MO_Curve_on_Surface* curve,
                          const std::unordered_set<const MO_Curve_on_Surface*>& lines,
                          std::set<CutPart>& parts) {
    const Trim_info* const trims = DAG_get_trim_face(curve->surfaceNode);
    if (!MO_cos_is_trim_boundary(curve) || !trims || curve->trimStage >= trims->stages.size()) return;
    const TrimStage& stage = *trims->stages[curve->trimStage];
    // Stages that a command has made for itself carry its owner number; what they cut off is no
    // wish of users.
    if (stage.owner != 0) return;
    // Several picks may hold pieces of one line, so shares are summed for each line before its two
    // sides are compared.
    std::map<const MO_Curve_on_Surface*, std::array<double, 2>> shares;  // outside and inside
    for (const trim_selector& pick : stage.picks)
        for (const trim_selector::Edge& edge : pick.edges)
            if (const std::optional<bool> isInside = MO_trim_lies_inside(edge);
                isInside && lines.contains(edge.curve))
                shares[edge.curve][*isInside] += shareOf(edge);
    // Lines that touch were fitted, and may cross there for a little. Nobody sees what lies between them.
    constexpr double kUnseen = 0.01;
    // With 0.995 inside and 0.005 outside only the inside is added, as 0.005 is less than 0.01 *
    // 0.995. With 0.6 and 0.4 both are. A side without any share never is.
    for (const auto& [line, its] : shares)
        for (const bool isInside : {false, true})
            if (its[isInside] > kUnseen * its[!isInside]) parts.insert({stage.side, isInside});
}

std::set<CutPart> MO_parts_cut_off(const std::vector<const MO_Curve_on_Surface*>& lines) {
    std::set<CutPart> parts;
    // Several lines may bound one stage. The first of them reads it for the rest, as it is given
    // all lines.
    std::set<std::pair<const Dag_node*, uint32_t>> stages;
    // One that has come instead of another is known to the stage by that.
    const std::unordered_set<const MO_Curve_on_Surface*> all(lines.begin(), lines.end());
    for (const MO_Curve_on_Surface* line : lines)
        if (MO_cos_is_trim_boundary(line) && stages.emplace(line->surfaceNode, line->trimStage).second)
            MO_add_parts_cut_off(line, all, parts);
    return parts;
}

std::set<CutPart> MO_parts_cut_off(const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    std::vector<const MO_Curve_on_Surface*> lines;
    for (const MO_Curve_on_Surface* line : drawn)
        if (line) lines.push_back(line);
    return MO_parts_cut_off(lines);
}

void FurtherFaces::know(const MO_Curve_on_Surface* curve, size_t sheet) {
    // Surface and sheet count together: a face known from one sheet is still new to another.
    m_known.emplace(curve->surfaceNode, sheet);
}

void FurtherFaces::cut(const std::vector<std::pair<MO_Curve_on_Surface*, size_t>>& drawn) const {
    std::vector<Line> lines;
    std::map<Face, std::set<CutPart>> parts;
    for (const auto& [curve, sheet] : drawn) {
        // A line that bounds a trim is never a further one, even on a face that wasn't registered:
        // it has a cut to tell about.
        const bool isFurther =
            !m_known.contains({curve->surfaceNode, sheet}) && !MO_cos_is_trim_boundary(curve);
        if (!isFurther && DAG_get_disp_invisible(curve->surfaceNode)) continue;  // as the sole of a boss
        // This makes an entry even if nothing is added to it. An empty set means a face left
        // whole, on which `common` gives up.
        if (!isFurther) MO_add_parts_cut_off(curve, {curve}, parts[{curve->surfaceNode, sheet}]);
        // A line whose inside is unknown can't say on which side to cut. What its face has told
        // above still counts for the body.
        if (!DAG_is_curve_waiting(curve) && MO_cos_inside(curve) != CosInside::Unknown)
            lines.push_back({curve, sheet, isFurther});
    }
    if (parts.empty() || std::ranges::none_of(lines, &Line::isFurther)) return;
    std::vector<Course> courses;
    for (const Line& line : lines) courses.emplace_back(line.curve);
    // `courses` runs parallel to `lines`, and the index comes from the address. Both arguments
    // must be references to elements of `lines`, not copies.
    const auto doMeet = [&](const Line& a, const Line& b) {
        const Course &its = courses[&a - lines.data()], &other = courses[&b - lines.data()];
        return a.sheet == b.sheet && a.curve->surfaceNode != b.curve->surfaceNode &&
               (its.endsOn(other, m_joint) || other.endsOn(its, m_joint));
    };
    // A face that users have left whole speaks against it.
    const auto common = [](const std::vector<const std::set<CutPart>*>& ofFaces) -> std::optional<CutPart> {
        std::set<CutPart> all;
        for (const std::set<CutPart>* const its : ofFaces) {
            if (its->empty()) return std::nullopt;
            all.insert(its->begin(), its->end());
        }
        // Nothing comes out either where no face was asked, or where two of them differ.
        return all.size() == 1 ? std::optional(*all.begin()) : std::nullopt;
    };
    const auto partBeside = [&](const Line& line) {
        std::vector<const std::set<CutPart>*> beside;
        for (const Line& other : lines)
            if (const auto its = parts.find({other.curve->surfaceNode, other.sheet});
                its != parts.end() && doMeet(line, other))
                beside.push_back(&its->second);
        return common(beside);
    };
    // Asks all faces of the body that have an entry for this sheet, also those that were decided a
    // moment ago.
    const auto partOfBody = [&](const Line& line) {
        std::vector<const std::set<CutPart>*> its;
        for (const auto& [face, part] : parts)
            if (face.second == line.sheet && m_areOneBody(face.first, line.curve->surfaceNode))
                its.push_back(&part);
        return common(its);
    };
    SetInOrder<Face> further;
    const auto goOn = [&](const auto& partFor) {
        // Each face that is decided may pass its part on, so this repeats until a pass adds none.
        // Where A is cut, B touches A and C touches B, but C's line comes first, the first pass
        // finds B, the second C, and the third ends it.
        for (size_t before = SIZE_MAX; before != further.size();) {
            before = further.size();
            for (const Line& line : lines) {
                const Face face{line.curve->surfaceNode, line.sheet};
                // What users have done, or an earlier line has decided, must not be overwritten.
                if (parts.contains(face)) continue;
                if (const std::optional<CutPart> part = partFor(line))
                    parts[face] = {*part}, further.insert(face);
            }
        }
    };
    // Touching lines go first and to their end. The body is asked only about faces that they leave
    // open.
    goOn(partBeside);
    if (m_areOneBody) goOn(partOfBody);
    if (further.empty()) return;
    MO_cmd_current()->object->declare();  // picks ask who draws the curves
    for (const Face& face : further) {
        // `goOn` has stored exactly one part for each of these faces.
        const CutPart part = *parts[face].begin();
        std::vector<trim_selector> picks;
        // Every line on the face gets a pick of its own, with one edge on the side that the part
        // names. Whether that side goes or stays is up to `part.side`.
        for (const Line& line : lines)
            if (Face(line.curve->surfaceNode, line.sheet) == face)
                picks.emplace_back().edges.push_back(MO_trim_edge_beside(line.curve, part.isInside));
        trimBeside(face.first, part.side, picks);
    }
}
