#include "geometry/trims/drawn_together.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <iterator>
#include <set>
#include <tuple>

#include "commands/surfaces/other_meetings.h"
#include "commands/trim/drawers.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/other_pieces.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/trim_stages.h"
#include "geometry/trims/window_rings.h"
#include "nurbs/boxes.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

using Curves = std::vector<MO_Curve_on_Surface*>;

bool mayGoOn(const TrimStage& stage) {
    return stage.owner == 0 && !stage.isForGood && !stage.isStencil;
}

/// Users have cut it for another body than these commands have meet the surface. Its own command goes on cutting it, by itself.
bool isOfOtherBody(const Curves& stage, const std::set<const MO_Command*>& drawers) {
    return !stage.empty() && std::ranges::all_of(stage, [&](const MO_Curve_on_Surface* curve) {
        return !drawers.contains(MO_cos_drawer(curve)) && MO_is_cut_as_meant(curve);
    });
}

/// Some curve of it goes on beyond what was picked, or round something that this has left. A ring that bounded nothing of that lies elsewhere,
/// as on the far wall of a tube.
bool leavesLines(const TrimStage& stage) {
    constexpr double kWhole = 1 - 1e-6;
    const auto isPartlyUsed = [&](const trim_selector::Edge& edge) {
        if (edge.ranges.empty() && edge.course.isClosed()) return false;
        if (stage.side == TrimSide::Discard && MO_trim_lies_inside(edge) == false) return true;
        double used = 0;
        for (const TrimEdgeRange& range : edge.ranges) used += range.high - range.low;
        return used < kWhole;
    };
    return std::ranges::any_of(stage.picks, [&](const trim_selector& pick) {
        return std::ranges::any_of(pick.edges, isPartlyUsed);
    });
}

/// Its command has drawn all of a ring there, which needs no sides of others.
bool isOfWholeRing(const MO_Curve_on_Surface* curve) {
    const MO_Command* const drawer = MO_cos_drawer(curve);
    Curves drawn;
    for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(curve->surfaceNode); its; its = its->next)
        if (drawer && its->spline && !DAG_is_curve_waiting(its) && MO_cos_drawer(its) == drawer)
            drawn.push_back(its);
    return drawn.size() > 1 && std::ranges::any_of(MO_rings_of_pieces(drawn), [=](const PieceRing& ring) {
               return std::ranges::find(ring, curve, &RingPiece::curve) != ring.end();
           });
}

/// It goes on where a ring of the stage ends, which comes in parts. Where two of these meet, as in a corner, the ring is closed, and others
/// only come up to it.
bool isRestOfRing(const MO_Curve_on_Surface* curve, const Curves& stage) {
    if (MO_cos_inside(curve) == CosInside::Unknown) return false;
    const zq_surface& ground = *DAG_get_zq_surface(curve->surfaceNode);
    std::vector<qxLinear::Point> ends;
    for (const MO_Curve_on_Surface* const line : stage)
        if (MO_cos_inside(line) != CosInside::Unknown)
            std::ranges::copy(MO_ends_in_space(ground, *line->spline), std::back_inserter(ends));
    const zq_mmbox& box = *zq_box(&ground);
    const double near = 1e-3 * zq_v_dist(box.min, box.max, 3);
    const bool goesOn =
        std::ranges::any_of(MO_ends_in_space(ground, *curve->spline), [&](const qxLinear::Point& its) {
            const auto isThere = [&](const qxLinear::Point& end) { return distance(end, its) <= near; };
            return std::ranges::count_if(ends, isThere) % 2 == 1;
        });
    const auto isOfSame = [=](const auto* line) { return MO_cos_drawer(line) == MO_cos_drawer(curve); };
    return goesOn && (std::ranges::any_of(stage, isOfSame) || !isOfWholeRing(curve));
}

/// The nearest line first that may run past the point: whoever looks for one needn't look at all, mostly.
Curves nearestFirst(Curves lines, const std::pair<double, double>& point) {
    const auto wayTo = [&](const MO_Curve_on_Surface* line) {
        const zq_mmbox& box = *zq_box(line->spline);
        const double du = std::max({0., box.min[0] - point.first, point.first - box.max[0]}),
                     dv = std::max({0., box.min[1] - point.second, point.second - box.max[1]});
        return std::hypot(du, dv);
    };
    std::ranges::stable_sort(lines, {}, wayTo);
    return lines;
}

/// The last stage whose curves, among the others, close a cell around the point that the others alone would leave open: that is the cell
/// which the user sees. An island has none but those around it, which would no longer know it once they have moved. Cut is what was there
/// before the stage: curves that run along what they have left would only cut slivers off.
std::optional<MeantStages> findMeant(Dag_node* surface, const TrimCut& others,
                                     const std::pair<double, double>& point) {
    constexpr double kSame = 0.999;  // of the area
    const auto region = others.regionAt(point.first, point.second);
    if (!region) return std::nullopt;
    const size_t own = others.curves.size();
    const std::set<size_t> bounds = others.boundsOf(*region);
    const bool isIsland = others.regions.size() > 1 && bounds.empty();
    std::set<const MO_Command*> drawers;
    for (const size_t bound : bounds) drawers.insert(MO_cos_drawer(others.curves[bound]));
    double open = others.areaOf(*region);
    const auto furtherOf = [&](const std::set<size_t>& needed) {
        Curves further;
        for (const size_t number : needed)
            if (number < own) further.push_back(others.curves[number]);
        return further;
    };
    const auto cutWith = [&](const Curves& lines, int stage) {
        Curves all = others.curves;
        all.insert(all.end(), lines.begin(), lines.end());
        const auto before = trimFacesAt(surface, stage - 1);
        return TrimCut(surface, before ? before->ring.get() : nullptr, all);
    };

    std::optional<MeantStages> meant, around;
    std::vector<Curves> ofStages(DAG_get_trim_face_list(surface));
    for (MO_Curve_on_Surface* line : MO_trim_boundaries(surface))
        if (line->trimStage < ofStages.size()) ofStages[line->trimStage].push_back(line);
    std::vector<int> closing;
    for (int stage = static_cast<int>(ofStages.size()); stage > 0; --stage) {
        const TrimStage& its = *MO_trim_record_stage(DAG_get_trim_face(surface), stage);
        if (!mayGoOn(its)) continue;
        const Curves& lines = ofStages[stage - 1];
        const bool hasRest = std::ranges::any_of(
            bounds, [&](size_t bound) { return isRestOfRing(others.curves[bound], lines); });
        if (!(isIsland || hasRest || leavesLines(its)) || isOfOtherBody(lines, drawers)) continue;
        const bool mayClose =
            hasRest || std::ranges::any_of(nearestFirst(lines, point), [&](const MO_Curve_on_Surface* curve) {
                return MO_runs_through(*curve->spline, others.regions[*region].get());
            });
        if (mayClose) closing.push_back(stage);
        if (meant || (!mayClose && (!isIsland || around))) continue;
        const TrimCut together = cutWith(lines, stage);
        const auto cell = together.regionAt(point.first, point.second);
        if (!cell) continue;
        const std::set<size_t> needed = together.boundsOf(*cell);
        const bool isIts = hasRest || (!needed.empty() && *needed.rbegin() >= own);
        const bool isClosed = hasRest || together.areaOf(*cell) < kSame * open;
        if (!isIts || !(isClosed || (isIsland && !around))) continue;
        (isClosed ? meant : around) = {stage, stage, furtherOf(needed)};
        if (isClosed) open = together.areaOf(*cell);
    }
    if (!meant) meant = std::move(around);
    if (closing.size() < 2) return meant;

    // Each may have taken some of the lines that close the cell.
    Curves lines;
    for (const int stage : closing)
        lines.insert(lines.end(), ofStages[stage - 1].begin(), ofStages[stage - 1].end());
    const TrimCut seen = cutWith(lines, closing.back());
    const auto cell = seen.regionAt(point.first, point.second);
    if (!cell || seen.areaOf(*cell) >= kSame * open) return meant;
    const std::set<size_t> needed = seen.boundsOf(*cell);
    MeantStages all{INT_MAX, 0, furtherOf(needed)};
    for (const size_t number : needed)
        if (number >= own) {
            const int stage = static_cast<int>(seen.curves[number]->trimStage) + 1;
            all.first = std::min(all.first, stage), all.last = std::max(all.last, stage);
        }
    for (int stage = all.first; stage <= all.last; ++stage)
        if (!mayGoOn(*MO_trim_record_stage(DAG_get_trim_face(surface), stage))) return meant;
    return all.last > 0 ? all : meant;
}

/// The stages whose lines close the cells that the points lie in. Nothing where each point means others.
std::optional<MeantStages> findMeantByAll(Dag_node* surface, UvPoints points, const Curves& free) {
    const int last = DAG_get_trim_face_list(surface);
    const Trim_info* const trims = DAG_get_trim_face(surface);
    const zq_face* const shown = DAG_get_first_trim_region(surface);
    bool mayBe = shown && shown->next != shown;  // islands
    for (int stage = 1; stage <= last && !mayBe; ++stage)
        mayBe = leavesLines(*MO_trim_record_stage(trims, stage));
    const auto present = mayBe ? trimFacesAt(surface, last) : nullptr;
    if (!present || !present->ring) return std::nullopt;
    const TrimCut others(surface, present->ring.get(), free);
    std::optional<MeantStages> meant;
    for (const auto& point : points) {
        auto its = findMeant(surface, others, point);
        if (!its || (meant && !meant->isSameAs(*its))) return std::nullopt;
        if (!meant)
            meant = std::move(its);
        else
            for (MO_Curve_on_Surface* curve : its->further)
                if (std::ranges::find(meant->further, curve) == meant->further.end())
                    meant->further.push_back(curve);
    }
    return meant;
}

}  // namespace

std::optional<EarlierStage> MO_stage_that_goes_on(Dag_node* surface, const TrimWish& wish) {
    const Trim_info* const trims = DAG_get_trim_face(surface);
    const Curves free = MO_curves_active_at_stage(surface, DAG_get_trim_face_list(surface) + 1);
    std::optional<MeantStages> meant = findMeantByAll(surface, wish.points, free);
    if (!meant && wish.side == TrimSide::Discard)
        meant = MO_stages_of_other_pieces(surface, wish.points, free);
    if (!meant) return std::nullopt;

    for (int stage = meant->first + 1; stage <= meant->last; ++stage)
        std::ranges::copy(MO_trim_boundaries(surface, stage), std::back_inserter(meant->further));
    Curves curves = MO_trim_boundaries(surface, meant->first);
    curves.insert(curves.end(), meant->further.begin(), meant->further.end());
    // What the same drawings enclose on the far wall of a tube isn't meant: the picks have to know of it.
    std::set<std::pair<const MO_Command*, CosWall>> farWalls;
    for (const MO_Curve_on_Surface* curve : curves)
        if (const CosWall wall = MO_cos_sides(curve).wall; wall != CosWall::Unknown && MO_cos_drawer(curve))
            farWalls.emplace(MO_cos_drawer(curve), MO_other_wall(wall));
    for (MO_Curve_on_Surface* curve : free)
        if (farWalls.contains({MO_cos_drawer(curve), MO_cos_sides(curve).wall}) &&
            std::ranges::find(curves, curve) == curves.end()) {
            meant->further.push_back(curve);
            curves.push_back(curve);
        }
    const auto before = trimFacesAt(surface, meant->first - 1), behind = trimFacesAt(surface, meant->last);
    if (!behind || !behind->ring) return std::nullopt;
    const TrimCut cut(surface, before ? before->ring.get() : nullptr, curves);
    std::vector<nurbs::Region> left;
    zq_for_ring(behind->ring.get(), [&](const zq_face* face) { left.emplace_back(face); });
    std::vector<std::pair<double, double>> picked = wish.points;
    EarlierStage made{meant->first, meant->last - meant->first + 1, {}};
    made.wish.side = wish.side;
    for (int stage = meant->first; stage <= meant->last; ++stage) {
        const TrimStage& its = *MO_trim_record_stage(trims, stage);
        for (const trim_selector& pick : its.picks) picked.emplace_back(pick.u, pick.v);
        if (its.side == TrimSide::Keep) made.wish.side = TrimSide::Keep;
    }
    made.wish.further = std::move(meant->further);
    for (size_t i = 0; i < cut.regions.size(); ++i) {
        const auto isHeld = [&](const auto& at) { return cut.regionAt(at.first, at.second) == i; };
        const bool isPicked = std::ranges::any_of(wish.points, isHeld);
        double u, v;
        if (const auto point = std::ranges::find_if(picked, isHeld); point != picked.end())
            std::tie(u, v) = *point;
        else if (!zq_uv_f_act(cut.regions[i].get(), &u, &v, 100 * ZQ_tol_knot))
            continue;
        const bool wasThere = std::ranges::any_of(
            left, [&](const nurbs::Region& face) { return face.contains(u, v, ZQ_tol_knot); });
        const bool stays = wasThere && isPicked == (wish.side == TrimSide::Keep);
        if (stays == (made.wish.side == TrimSide::Keep)) made.wish.points.emplace_back(u, v);
    }
    return made;
}
