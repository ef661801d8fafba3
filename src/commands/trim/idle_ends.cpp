#include "commands/trim/idle_ends.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "commands/commands.h"
#include "commands/tolerances.h"
#include "commands/trim/trim_surface.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_matching.h"
#include "geometry/trims/up_to_date.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/distances/distances.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/chains/pieces.h"

using qxLinear::Point, qxLinear::Vector;

LeftAlong::LeftAlong(const Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
                     bool isByThen)
    : m_surface(DAG_get_zq_surface(surface)),
      m_faces(DAG_get_first_trim_region(surface)),
      m_isNothing(DAG_is_trimmed_away(surface)) {
    const MO_Command* const trim = MO_trim_cmd_find(surface);
    if (!trim || (!isByThen && (!trim->isStale() || MO_are_trims_up_to_date(surface)))) return;
    int stage = 0;
    for (const MO_Curve_on_Surface* curve : drawn)
        if (MO_is_trimmed_along(surface, curve))
            stage = std::max(stage, static_cast<int>(curve->trimStage) + 1);
    if (stage == 0) return;
    m_cut = trimFacesAt(surface, stage);
    m_faces = m_cut ? m_cut->ring.get() : nullptr, m_isNothing = m_cut && !m_faces;
}

bool LeftAlong::isThere(double u, double v) const {
    const auto isBeyond = [](const zq_surface::Direction& d, double t) {
        return d.form == ZQ_FORM_OPEN && (t < d.start() || t > d.end());
    };
    if (m_isNothing || isBeyond(m_surface->u, u) || isBeyond(m_surface->v, v)) return false;
    return !m_faces || zq_find_in_ring(m_faces, [=](const zq_face* face) {
        return ZQI_isParameterValueActive(face, u, v) == 1;
    });
}

ZqOwnedFaces LeftAlong::copyInWorld(const DagNodeInstance& surface) const {
    if (m_isNothing) return nullptr;
    if (m_faces) return MO_copy_world_face_list(m_faces, surface.node(), true, surface.path());
    return ZqOwnedFaces(zq_face_srf(MO_copy_world_surface(surface.node(), surface.path()).get()));
}

namespace {

/// In the world. Mostly the way to its middle tells.
bool isLonger(const MO_Curve_on_Surface& curve, double length) {
    const zq_spline& line = *curve.spline;
    double uv[4], from[4], middle[4];
    const auto place = [&](double t, double* P) {
        return zq_eval_bs_0(t, &line, uv) == 0 &&
               zq_eval_srf_0(uv[0], uv[1], DAG_get_zq_surface(curve.surfaceNode), P) == 0;
    };
    if (place(line.start(), from) && place(std::midpoint(line.start(), line.end()), middle)) {
        const Vector way =
            Vector(Point(middle) - Point(from)) * DagNodeInstance(curve.surfaceNode).worldMatrix();
        if (way.length() > length) return true;
    }
    return MO_cos_length(&curve) > length;
}

/// What was to go is shown beside the line's middle, by a little more than surfaces may be apart. Where nothing tells which side that is, both
/// are.
bool isStillShown(const MO_Curve_on_Surface& curve, const LeftAlong& left, double reach) {
    const zq_spline& line = *curve.spline;
    double uv[4], way[4], P[4];  // curves on surfaces may have a third coordinate
    Vector du, dv;
    if (zq_eval_bs_1(std::midpoint(line.start(), line.end()), &line, uv, way) != 0 ||
        zq_eval2_1(uv[0], uv[1], DAG_get_zq_surface(curve.surfaceNode), P, du.data(), dv.data()) != 0)
        return false;
    const double far = (way[0] * dv - way[1] * du).length();
    if (!(far > 0)) return false;
    const double u = -way[1] * reach / far, v = way[0] * reach / far;
    const CosInside goes = MO_cos_inside(&curve);
    return (goes == CosInside::Right || left.isThere(uv[0] + u, uv[1] + v)) &&
           (goes == CosInside::Left || left.isThere(uv[0] - u, uv[1] - v));
}

/// Edges of what is shown, which run along lines that a command has drawn.
using DrawnEdges = std::set<const zq_tedge*>;

/// Where a surface comes back to its start, what is shown goes on beyond its edge.
bool isSeam(const zq_tedge& edge) {
    const int side = zq_te_on_srf_e(&edge);
    return side >= 0 && nurbs::UvDomain(*edge.boundary->face->surface).closes(side % 2 == 0);
}

/// Beside that place, in parameters.
double stretchWithin(double width, const zq_spline& line, double at, const nurbs::CurveSearch& other) {
    const auto isNear = [&](double t) {
        nurbs::CurvePoint found;
        return other.closest(nurbs::pointAt(line, t).data(), found, width);
    };
    double stretch = 0;
    for (const double end : {line.start(), line.end()}) {
        // Step by step, as a ring may come back to there.
        constexpr double kFirst = 1e-6;
        constexpr int kHalvings = 20;
        double near = 0, far = kFirst;  // shares of the way
        const auto isNearAt = [&](double share) { return isNear(std::lerp(at, end, share)); };
        while (near < 1 && isNearAt(far)) near = far, far = std::min(1., 2 * far);
        for (int i = 0; i < kHalvings && near < 1; ++i) {
            const double middle = std::midpoint(near, far);
            (isNearAt(middle) ? near : far) = middle;
        }
        stretch += near * std::abs(end - at);
    }
    return stretch;
}

/// Lines that only graze each other leave a neck there: they part with the square of the way. A strip stays as wide.
bool runAlike(const zq_spline& line, double at, const zq_curve* other, double width) {
    const nurbs::CurveSearch search(other);
    constexpr double kParts = 1.5;  // where they graze it is at least 2
    return stretchWithin(8 * width, line, at, search) < kParts * stretchWithin(2 * width, line, at, search);
}

/// What is left between the edge and a border that was there before has no width. Between two lines of the command that is as asked.
bool leavesSliver(const zq_tedge& edge, const DrawnEdges& drawn, double width) {
    const ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(zq_edge_of_te(&edge)));
    if (!whole) return false;
    const zq_mmbox& box = *zq_box(whole.get());
    if (distance(Point(box.min), Point(box.max)) < width)
        return false;  // a crumb, next to both its neighbours
    // Towards its ends, others of its own boundary may be as near as they like.
    constexpr double kMiddle = 0.49;
    const ZqOwned<zq_spline> inner(zq_bs_trim(std::lerp(whole->start(), whole->end(), kMiddle),
                                              std::lerp(whole->end(), whole->start(), kMiddle), whole.get()));
    bool isNear = false;
    zq_for_face_edges(edge.boundary->face, [&](const zq_tedge* other) {
        const zq_spline* const own = (other->boundary == edge.boundary ? inner : whole).get();
        const zq_curve* const line = zq_edge_of_te(other);
        const bool goesOn = other == &edge || other == edge.next || other == edge.prev;
        if (isNear || goesOn || !own || !line || !zq_box_Xover(zq_box(own), zq_box(line), 3, width) ||
            drawn.contains(other) || isSeam(*other))
            return;
        const auto nearest = nurbs::leastDistance(nurbs::Measured(own), nurbs::Measured(line));
        isNear = nearest && nearest->distance < width && runAlike(*whole, nearest->at[0][0], line, width);
    });
    return isNear;
}

bool leaveUncut(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const Tolerances& tolerances,
                bool isByThen) {
    const double reach = 2 * tolerances.together;
    DrawnEdges edges;
    std::map<const Dag_node*, LeftAlong> surfaces;
    for (const MO_Curve_on_Surface* curve : drawn) {
        if (!curve || DAG_is_curve_waiting(curve)) continue;  // nothing ends there now
        if (!DAG_get_zq_surface(curve->surfaceNode) || !isLonger(*curve, reach)) continue;
        const LeftAlong& left =
            surfaces.try_emplace(curve->surfaceNode, curve->surfaceNode, drawn, isByThen).first->second;
        bool boundsAny = false;  // a trim may wait for the curve to cut something off again
        zq_for_ring_edges(left.faces(), [&](zq_tedge* edge) {
            if (edge->pedge && zq_box_Xover(zq_box(curve->spline), zq_box(edge->pedge), 2, ZQ_tol_dist) &&
                MO_uv_curve_match_trim_edge(curve->spline, edge))
                edges.insert(edge), boundsAny = true;
        });
        if (!boundsAny && isStillShown(*curve, left, reach)) return true;
    }
    return std::ranges::any_of(
        edges, [&](const zq_tedge* edge) { return leavesSliver(*edge, edges, tolerances.together); });
}

}  // namespace

bool MO_leave_uncut(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const Tolerances& tolerances) {
    // Later trims may end right beside its own, and leave what looks like a strip.
    return leaveUncut(drawn, tolerances, false) && leaveUncut(drawn, tolerances, true);
}
