#include "geometry/trims/drawn_together.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <tuple>

#include "geometry/trims/cut.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

using Curves = std::vector<MO_Curve_on_Surface*>;

bool mayGoOn(const TrimStage& stage) {
    return stage.owner == 0 && !stage.isForGood && !stage.isStencil;
}

/// Some curve of it goes on beyond what was picked.
bool leavesLines(const TrimStage& stage) {
    constexpr double kWhole = 1 - 1e-6;
    const auto isPartlyUsed = [](const trim_selector::Edge& edge) {
        double used = 0;
        for (const TrimEdgeRange& range : edge.ranges) used += range.high - range.low;
        return used < kWhole;
    };
    return std::ranges::any_of(stage.picks, [&](const trim_selector& pick) {
        return std::ranges::any_of(pick.edges, isPartlyUsed);
    });
}

double areaOf(const zq_face* faces) {
    constexpr double kExact = 1e-3;
    double area = 0;
    zq_for_ring(faces, [&](const zq_face* face) { area += zq_mp_area_fac(face, kExact); });
    return area;
}

/// The edge lies along a whole end of its curve: there an outline may go on with another one.
bool isAtEnd(const zq_tedge* edge, const Curves& curves, bool atEnd) {
    const zq_spline &curve = *curves[std::abs(edge->mark) - 1]->spline, &part = *edge->pedge->first;
    const bool isLast = atEnd == (edge->mark > 0);
    const double room = ZQ_tol_knot * (curve.end() - curve.start());
    return isLast ? part.end() > curve.end() - room : part.start() < curve.start() + room;
}

bool isBounded(const UvRegion& region) {
    bool isBounded = false;
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) { isBounded |= edge->mark != 0; });
    return isBounded;
}

/// A stage that the points mean, and which of the other curves it is cut along then.
struct MeantStage {
    int number;
    Curves further;
};

/// The last stage whose curves bound the cell in which the point lies, among them and the others. Cut is what was there before it: curves
/// that run along what they have left would only cut slivers off.
std::optional<MeantStage> findMeant(Dag_node* surface, const TrimCut& others, double whole,
                                    const std::pair<double, double>& point) {
    const auto region = others.regionAt(point.first, point.second);
    if (!region) return std::nullopt;
    const size_t own = others.curves.size();
    const bool isIsland = others.regions.size() > 1 && !isBounded(others.regions[*region]);
    for (int stage = DAG_get_trim_face_list(surface); stage > 0; --stage) {
        const TrimStage& its = *MO_trim_record_stage(DAG_get_trim_face(surface), stage);
        if (!mayGoOn(its) || !(isIsland || leavesLines(its))) continue;
        Curves all = others.curves;
        std::ranges::copy(MO_trim_boundaries(surface, stage), std::back_inserter(all));
        const auto before = trimFacesAt(surface, stage - 1);
        const TrimCut together(surface, before ? before->ring.get() : nullptr, all);
        const auto cell = together.regionAt(point.first, point.second);
        if (!cell) return std::nullopt;
        std::set<size_t> needed;
        bool isIts = false, goesOn = false;  // with an outline of which the stage has taken a part
        zq_for_ring_edges(together.regions[*cell].get(), [&](const zq_tedge* edge) {
            if (edge->mark == 0) return;
            const size_t number = std::abs(edge->mark) - 1;
            if (number < own) needed.insert(number);
            isIts |= number >= own;
            const zq_tedge* const next = edge->next;
            goesOn |= next->mark != 0 && (number < own) != (size_t(std::abs(next->mark)) - 1 < own) &&
                      isAtEnd(edge, all, true) && isAtEnd(next, all, false);
        });
        if (!isIts) continue;
        constexpr double kMost = 0.5;
        const double size = areaOf(together.regions[*cell].get()),
                     taken = areaOf(others.regions[*region].get());
        if (!isIsland && !goesOn && !(size < kMost * taken && taken > kMost * whole)) return std::nullopt;
        MeantStage meant{stage, {}};
        for (const size_t number : needed) meant.further.push_back(all[number]);
        return meant;
    }
    return std::nullopt;
}

}  // namespace

std::optional<EarlierStage> MO_stage_that_goes_on(Dag_node* surface, const TrimWish& wish) {
    const int last = DAG_get_trim_face_list(surface);
    const Trim_info* const trims = DAG_get_trim_face(surface);
    const zq_face* const shown = DAG_get_first_trim_region(surface);
    bool mayBe = shown && shown->next != shown;  // islands
    for (int stage = 1; stage <= last && !mayBe; ++stage)
        mayBe = leavesLines(*MO_trim_record_stage(trims, stage));
    const auto present = mayBe ? trimFacesAt(surface, last) : nullptr;
    if (!present || !present->ring) return std::nullopt;
    const TrimCut others(surface, present->ring.get(), MO_curves_cutting_at_stage(surface, last + 1));
    const double whole = areaOf(present->ring.get());
    std::optional<MeantStage> meant;
    for (const auto& point : wish.points) {
        auto its = findMeant(surface, others, whole, point);
        if (!its || (meant && meant->number != its->number)) return std::nullopt;
        if (!meant)
            meant = std::move(its);
        else
            for (MO_Curve_on_Surface* curve : its->further)
                if (std::ranges::find(meant->further, curve) == meant->further.end())
                    meant->further.push_back(curve);
    }
    if (!meant) return std::nullopt;

    Curves curves = MO_trim_boundaries(surface, meant->number);
    curves.insert(curves.end(), meant->further.begin(), meant->further.end());
    const auto before = trimFacesAt(surface, meant->number - 1), behind = trimFacesAt(surface, meant->number);
    if (!behind || !behind->ring) return std::nullopt;
    const TrimCut cut(surface, before ? before->ring.get() : nullptr, curves);
    const TrimStage& its = *MO_trim_record_stage(trims, meant->number);
    std::vector<std::pair<double, double>> picked = wish.points;
    for (const trim_selector& pick : its.picks) picked.emplace_back(pick.u, pick.v);
    EarlierStage made{meant->number, {}};
    made.wish.side = wish.side == TrimSide::Keep ? wish.side : its.side;
    made.wish.further = std::move(meant->further);
    for (size_t i = 0; i < cut.regions.size(); ++i) {
        const auto isHeld = [&](const auto& at) { return cut.holds(i, at.first, at.second, 0); };
        const bool isPicked = std::ranges::any_of(wish.points, isHeld);
        double u, v;
        if (const auto point = std::ranges::find_if(picked, isHeld); point != picked.end())
            std::tie(u, v) = *point;
        else if (!zq_uv_f_act(cut.regions[i].get(), &u, &v, 100 * ZQ_tol_knot))
            continue;
        const bool wasThere = ZQI_isParameterValueActive(behind->ring.get(), u, v) == 1,
                   stays = wasThere && isPicked == (wish.side == TrimSide::Keep);
        if (stays == (made.wish.side == TrimSide::Keep)) made.wish.points.emplace_back(u, v);
    }
    return made;
}
