#include "commands/fillets/meant_sides.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "commands/fillets/edge_parts.h"
#include "commands/picked_lines.h"
#include "commands/trim/drawers.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/drawings.h"
#include "geometry/trims/trim_matching.h"
#include "nurbs/curves/forms.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_parts;

namespace {

/// All that the line has of a course, one behind the other.
std::vector<size_t> picksOf(const PickedLine& line, const SourceCourse& course) {
    std::vector<size_t> picks;
    for (size_t i = 0; i < line.size(); ++i)
        if (std::ranges::find(course.parts, line[i].contact().curve) != course.parts.end())
            picks.push_back(i);
    std::ranges::sort(picks, {}, [&](size_t i) { return stretchOf(line[i]).from; });
    return picks;
}

/// Whoever has picked all edges that there are goes along the rest of the course, too. `isLed`: its curves run at the source's parameters.
bool takeAllOf(const PickedLine& line, const SourceCourse& course, bool isLed, const MoContact& first) {
    const std::vector<size_t> picks = picksOf(line, course);
    const auto isPicked = [&](const EdgeOfCourse& edge) {
        const double middle = std::midpoint(edge.stretch.from, edge.stretch.to);
        return std::ranges::any_of(picks, [&](size_t i) {
            const CurveStretch stretch = stretchOf(line[i]);
            return middle >= stretch.from && middle <= stretch.to;
        });
    };
    const std::vector<EdgeOfCourse> edges = edgesOf(course, first);
    if (edges.empty() || !std::ranges::all_of(edges, isPicked)) return false;
    // Over the silhouette of a tube the rest lies in the other wall.
    std::vector<MO_Curve_on_Surface*> ring = course.parts;
    MO_add_those_over_silhouettes(first.node(), ring, OverSilhouettes::All);
    if (std::ranges::any_of(ring, [&](const auto* its) {
            return std::ranges::find(course.parts, its) == course.parts.end() && !line.find(its);
        }))
        return false;
    if (!isLed && !line.hasResultsOfEach) {  // nothing tells later which part of the window is there
        line[picks[0]] = allOf(course.parts[0], line[picks[0]]);
        for (size_t i = line.size(); i-- > 0;)
            if (i != picks[0] && line[i].contact().curve == course.parts[0]) line.erase(i);
        return true;
    }
    for (size_t i = 0; i < picks.size(); ++i) {
        MoContact& its = line[picks[i]];
        if (!isPart(its)) continue;
        const double from = i == 0 ? course.start : stretchOf(its).from;
        const double to = i + 1 < picks.size() ? stretchOf(line[picks[i + 1]]).from : course.end;
        its = alongStretch(its, its.contact().curve, {from, to}, true);
    }
    return true;
}

/// An earlier cut may have taken some of its sides.
bool mayBeCovered(const MO_Curve_on_Surface* curve) {
    return curve->trimStage > 0 && MO_cos_is_trim_boundary(curve) && !zq_q_bs_clsd(curve->spline);
}

/// Of those that bound the same trim, all that hang together with the curve, which comes first.
std::vector<MO_Curve_on_Surface*> windowAlong(MO_Curve_on_Surface* curve) {
    constexpr double kNear = 2e-4;
    std::vector<MO_Curve_on_Surface*> window{curve}, others;
    const Dag_node* const surface = curve->surfaceNode;
    for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(surface); its; its = its->next)
        if (its != curve && its->trimStage == curve->trimStage && mayBeCovered(its)) others.push_back(its);
    for (size_t i = 0; i < window.size(); ++i)
        std::erase_if(others, [&, &ground = *DAG_get_zq_surface(surface)](MO_Curve_on_Surface* its) {
            const bool goesOn = MO_do_ends_meet(ground, *window[i]->spline, *its->spline, kNear);
            if (goesOn) window.push_back(its);
            return goesOn;
        });
    return window;
}

/// Which of these the edge runs along, if any.
MO_Curve_on_Surface* curveAlong(const MoContact& edge) {
    const MO_CmdContact& place = edge.contact();
    if (place.type != MO_CmdContact::TrimEdge)
        return place.curve && mayBeCovered(place.curve) ? place.curve : nullptr;
    for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(edge.node()); its; its = its->next)
        if (mayBeCovered(its) && MO_uv_curve_match_trim_edge(its->spline, place.edge)) return its;
    return nullptr;
}

/// Nobody can pick the sides of a window that an earlier cut has taken. Who goes along all others goes along them as well: there may be
/// something of them later.
void takeCoveredSides(std::vector<Input<MoContact>>& line) {
    std::vector<MO_Curve_on_Surface*> along, known, ofEdges;
    for (const MoContact& edge : line) {
        along.push_back(curveAlong(edge));
        if (!along.back() || (!isPart(edge) && edge.contact().curve)) continue;
        const std::vector<MO_Curve_on_Surface*> course = MO_cos_course(along.back()).parts;
        ofEdges.insert(ofEdges.end(), course.begin(), course.end());  // stretches reach over all of them
    }
    for (size_t i = 0; i < along.size(); ++i) {
        if (!along[i] || std::ranges::find(known, along[i]) != known.end()) continue;
        const std::vector<MO_Curve_on_Surface*> window = windowAlong(along[i]);
        known.insert(known.end(), window.begin(), window.end());
        std::vector<Input<MoContact>> covered;
        const bool areAllPicked = std::ranges::all_of(window, [&](MO_Curve_on_Surface* its) {
            if (std::ranges::find(along, its) != along.end() ||
                std::ranges::find(ofEdges, its) != ofEdges.end())
                return true;
            covered.push_back(allOf(its, line[i]));
            return isCovered(covered.back());
        });
        if (areAllPicked) line.insert(line.end(), covered.begin(), covered.end());
    }
}

}  // namespace

void MO_go_along_covered_sides(BaseCommand& object) {
    MO_each_picked_line(object, [](const PickedLine& line) {
        if (line.plain && !line.isBuiltOn) takeCoveredSides(*line.plain);
    });
}

bool MO_go_along_hidden_sides(BaseCommand& object) {
    bool areAny = false;
    MO_each_picked_line(object, [&](const PickedLine& line) {
        std::vector<MO_Curve_on_Surface*> known;
        for (size_t i = 0; i < line.size(); ++i) {
            const MoContact its = line[i];
            if (!isPart(its) || std::ranges::find(known, its.contact().curve) != known.end()) continue;
            SourceCourse course = MO_cos_course(its.contact().curve);
            const bool isLed = !course.parts.empty() && !areOverBothWalls(course);
            if (!isLed)
                course = {its.contact().curve->spline->start(),
                          its.contact().curve->spline->end(),
                          {its.contact().curve}};
            areAny |= takeAllOf(line, course, isLed, its);
            known.insert(known.end(), course.parts.begin(), course.parts.end());
        }
    });
    return areAny;
}

void MO_keep_to_picked_curves(BaseCommand& object) {
    MO_each_picked_line(object, [](const PickedLine& line) {
        std::vector<MO_Curve_on_Surface*> known;
        for (size_t first = 0; first < line.size(); ++first) {
            MO_Curve_on_Surface* const curve = line[first].contact().curve;
            if (!curve || !MO_cos_is_trim_boundary(curve) || isPart(line[first]) ||
                std::ranges::find(known, curve) != known.end())
                continue;
            std::vector<MO_Curve_on_Surface*> ring{curve};
            MO_add_those_over_silhouettes(curve->surfaceNode, ring, OverSilhouettes::All);
            known.insert(known.end(), ring.begin(), ring.end());
            const auto isPicked = [&](const auto* its) { return line.find(its).has_value(); };
            if (std::ranges::all_of(ring, isPicked)) continue;
            for (size_t i = 0; i < line.size(); ++i) {
                MoContact& its = line[i];
                MO_Curve_on_Surface* const own = its.contact().curve;
                if (!own || isPart(its) || std::ranges::find(ring, own) == ring.end()) continue;
                // A stretch that is all of the source would count as all of the window.
                const double start = own->spline->start(), end = own->spline->end(),
                             hair = MO_runs_over_both_walls(own) ? kHair * (end - start) : 0;
                its = alongStretch(its, own, {start + hair, end - hair}, true);
            }
        }
    });
}
