#include "commands/fillets/edge_parts.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>
#include <utility>

#include "commands/trim/absent.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_surface.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_matching.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/curves_on_surface.h"
#include "shapes/regions/uv_clip.h"

namespace edge_parts {

bool isPart(const MoContact& edge) {
    const MO_CmdContact& place = edge.contact();
    return place.type == MO_CmdContact::CurveOnSurface && place.max > place.min;
}

CurveStretch stretchOf(const MoContact& edge) {
    const MO_CmdContact& place = edge.contact();
    const zq_spline& its = *place.curve->spline;
    if (!isPart(edge)) return {its.start(), its.end()};
    const double length = its.end() - its.start();
    return {its.start() + place.min * length, its.start() + place.max * length};
}

MoContact alongStretch(const MoContact& edge, MO_Curve_on_Surface* curve, const CurveStretch& stretch,
                       bool keepsToFaces) {
    const double start = curve->spline->start(), length = curve->spline->end() - start;
    MO_CmdContact place = edge.contact();
    place.curve = curve, place.value = std::midpoint(stretch.from, stretch.to);
    place.min = (stretch.from - start) / length, place.max = (stretch.to - start) / length;
    MoContact its(PickRecord{place, edge.instance(), edge.isReversed()}, edge.trimStage(), keepsToFaces);
    its.setJoined(edge.isChained());
    return its;
}

MoContact allOf(MO_Curve_on_Surface* curve, const MoContact& standing, std::optional<int> lastStage) {
    const MO_CmdContact place{.type = MO_CmdContact::CurveOnSurface, .curve = curve};
    if (standing.node() != curve->surfaceNode)
        return MoContact(PickRecord{place, DagNodeInstance(curve->surfaceNode), standing.isReversed()},
                         lastStage);
    return MoContact(PickRecord{place, standing.instance(), standing.isReversed()}, standing.trimStage());
}

bool areOverBothWalls(const SourceCourse& course) {
    const double nothing = 1e-6 * (course.end - course.start);
    std::vector<const zq_spline*> parts;
    for (const MO_Curve_on_Surface* its : course.parts) parts.push_back(its->spline);
    std::ranges::sort(parts, {}, [](const zq_spline* its) { return its->start(); });
    double reached = course.start;
    for (const zq_spline* its : parts)
        if (its->start() < std::exchange(reached, its->end()) - nothing) return true;
    return reached > course.end + nothing;
}

/// What there was of its surface when the edge was picked: null where that was nothing, and none where it was all.
static std::optional<std::shared_ptr<zq_face>> facesPicked(const MoContact& edge) {
    // Where trims follow no curves, they are as they are shown. There may be thousands of holes, so nobody copies them.
    const Dag_node* const surface = edge.node();
    zq_face* const shown = DAG_get_first_trim_region(surface);
    if (shown && edge.trimStage() == DAG_get_trim_face_count(surface) && !MO_trim_cmd_find(surface))
        return std::shared_ptr<zq_face>(std::shared_ptr<void>(), shown);
    const auto left = trimFacesAt(surface, edge.trimStage());
    if (!left) return std::nullopt;
    return std::shared_ptr<zq_face>(left, left->ring.get());
}

bool isCovered(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    if (!curve || !MO_cos_is_trim_boundary(curve)) return false;
    const auto left = facesPicked(edge);
    return left && MO_cos_trim_edge_matches(left->get(), curve->spline).empty() &&
           MO_uv_stretches_in_faces(curve->spline, left->get()).empty();
}

std::vector<EdgeOfCourse> edgesOf(const SourceCourse& course, const MoContact& picked) {
    std::vector<EdgeOfCourse> edges;
    const auto left = facesPicked(picked);
    const bool areCut = left && std::ranges::any_of(course.parts, MO_cos_is_trim_boundary);
    for (MO_Curve_on_Surface* curve : course.parts) {
        if (!areCut) edges.push_back({curve, {curve->spline->start(), curve->spline->end()}});
        for (const TrimMatch& edge :
             areCut ? MO_cos_trim_edge_matches(left->get(), curve->spline) : std::vector<TrimMatch>())
            edges.push_back({curve, {std::min(edge.from, edge.to), std::max(edge.from, edge.to)}});
    }
    return edges;
}

bool isAway(const MO_Curve_on_Surface* curve) {
    return DAG_is_curve_waiting(curve) || MO_is_left_behind(curve) || MO_is_absent(curve->surfaceNode);
}

std::vector<CurveStretch> stretchesApart(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    if (!curve || isPart(edge) || !MO_cos_is_trim_boundary(curve)) return {};
    const auto left = facesPicked(edge);
    if (!left) return {};
    const zq_spline& its = *curve->spline;
    const double length = its.end() - its.start(), nothing = kHair * length;
    std::vector<CurveStretch> edges, apart;
    for (const TrimMatch& match : MO_cos_trim_edge_matches(left->get(), &its))
        edges.push_back({std::min(match.from, match.to), std::max(match.from, match.to)});
    std::ranges::sort(edges, {}, &CurveStretch::from);
    for (const CurveStretch& next : edges) {
        if (apart.empty() || next.from > apart.back().to + nothing)
            apart.push_back(next);
        else
            apart.back().to = std::max(apart.back().to, next.to);
    }
    if (apart.size() > 1 && zq_q_bs_clsd(&its) &&
        apart.front().from + length <= apart.back().to + nothing) {  // one runs on over its seam
        apart.back().to = apart.front().to + length;
        apart.erase(apart.begin());
    }
    return apart.size() > 1 ? apart : std::vector<CurveStretch>();
}

}  // namespace edge_parts

using namespace edge_parts;

bool MO_runs_along_border(const MO_Curve_on_Surface* curve) {
    const zq_surface* const ground = DAG_get_zq_surface(curve->surfaceNode);
    if (!ground) return false;
    const int open = (ground->u.form == ZQ_FORM_OPEN ? UV_LOW_U | UV_HIGH_U : 0) |
                     (ground->v.form == ZQ_FORM_OPEN ? UV_LOW_V | UV_HIGH_V : 0);
    const double size = std::min(ground->u.end() - ground->u.start(), ground->v.end() - ground->v.start());
    constexpr double kNext = 1e-6;
    return MO_cos_on_domain_side(curve, kNext * size) & open;
}

/// A window that ends on the border has no rim there.
static bool isAnythingBeside(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    const auto left = trimFacesAt(edge.node(), edge.trimStage());
    if (!left) return true;
    const zq_surface& ground = *DAG_get_zq_surface(edge.node());
    double uv[4] = {};
    zq_eval_bs_0(std::midpoint(curve->spline->start(), curve->spline->end()), curve->spline, uv);
    constexpr double kInwards = 1e-3;
    const auto inwards = [](double t, const zq_surface::Direction& d) {
        return std::lerp(t, std::midpoint(d.start(), d.end()), kInwards);
    };
    const double u = inwards(uv[0], ground.u), v = inwards(uv[1], ground.v);
    bool isAny = false;
    zq_for_ring(left->ring.get(),
                [&](const zq_face* face) { isAny |= nurbs::Region(face).contains(u, v, 0); });
    return isAny;
}

/// It waits, or lies on such a curve or on a surface that waits, or nothing is left beside it.
static bool isAway(const MoContact& edge) {
    if (MO_is_absent(edge.node())) return true;
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    return curve &&
           (isAway(curve) || isCovered(edge) || (MO_runs_along_border(curve) && !isAnythingBeside(edge)));
}

std::vector<MoContact> MO_edges_there(const MoContact& edge) {
    const SourceCourse course = isPart(edge) ? MO_cos_course(edge.contact().curve) : SourceCourse();
    std::vector<MoContact> there;
    if (!(course.end > course.start)) {
        if (!isAway(edge)) there.push_back(edge);
        return there;
    }
    const CurveStretch picked = stretchOf(edge);
    const double nothing = 1e-6 * (course.end - course.start);
    const zq_spline& own = *edge.contact().curve->spline;
    // Over the silhouette of a tube the same stretch may be there once more, in the other wall.
    const auto isOther = [&](const zq_spline& its) {
        return &its != &own && std::min(its.end(), own.end()) - std::max(its.start(), own.start()) > nothing;
    };
    for (const auto& [curve, stretch] : edgesOf(course, edge)) {
        if (isAway(curve) || isOther(*curve->spline)) continue;
        CurveStretch both{std::max(stretch.from, picked.from), std::min(stretch.to, picked.to)};
        const double hair = 2 * kHair * (picked.to - picked.from);
        if (both.from - stretch.from < hair) both.from = stretch.from;
        if (stretch.to - both.to < hair) both.to = stretch.to;
        if (both.to - both.from > nothing) there.push_back(alongStretch(edge, curve, both, false));
    }
    return there;
}
