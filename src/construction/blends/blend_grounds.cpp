#include "construction/blends/blend_grounds.h"

#include <algorithm>

#include "application/tolerances.h"
#include "construction/contacts/contact.h"
#include "construction/points/points_on_nodes.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/curves_on_surface.h"

using qxLinear::Point;
using qxLinear::Vector;

template <class Shape, class Copy>
std::shared_ptr<const Shape> BlendGrounds::shapeOf(const DagNodeInstance& node, Copy copy) {
    const auto known = std::ranges::find(m_shapes, node, [](const auto& each) { return each.first; });
    if (known != m_shapes.end()) return std::static_pointer_cast<const Shape>(known->second);
    const std::shared_ptr<const Shape> shape = copy(node.node(), node.path());
    m_shapes.emplace_back(node, shape);
    return shape;
}

BlendGround BlendGrounds::of(const MO_Blend_Curve_Pt& point) {
    const auto* base = dynamic_cast<const qxDMD::GroundedPoint*>(point.place->base().get());
    if (!base || !base->isValid()) return {};
    BlendGround ground;
    ground.node = base->instance();
    if (const auto* onCurve = dynamic_cast<const qxDMD::DagCurvePoint*>(base)) {
        ground.curve = shapeOf<zq_spline>(ground.node, MO_copy_world_spline);
        ground.t = onCurve->parameter();
    } else if (const auto* onSurface = dynamic_cast<const qxDMD::SurfacePoint*>(base)) {
        ground.surface = shapeOf<zq_surface>(ground.node, MO_copy_world_surface);
        ground.u = onSurface->uv()[0], ground.v = onSurface->uv()[1];
    } else if (const auto* onBoth = dynamic_cast<const qxDMD::CurveOnSurfacePoint*>(base)) {
        double uv[3] = {};
        ground.onCurve = onBoth->curveOnSurface();
        ground.t = onBoth->parameter();
        if (zq_eval_bs_0(ground.t, DAG_cos_get_spline(ground.onCurve), uv) != 0) return {};
        ground.surface = shapeOf<zq_surface>(ground.node, MO_copy_world_surface);
        ground.u = uv[0], ground.v = uv[1];
    }
    return ground;
}

std::shared_ptr<const zq_spline> BlendGrounds::curveInSpace(const BlendGround& ground) {
    return MO_cos_piece_3d_at_param(ground.onCurve, ground.t, true, ground.node.path());
}

// ---- Corners

namespace {

bool isAt(const Point& place, const double* P) {
    return distance(place, Point(P)) <= get_crv_fit_tolerance();
}

/// The two lines of constant u and v, where both end.
std::vector<BlendEdge> sidesAt(const BlendGround& ground, const Point& place) {
    const zq_surface& s = *ground.surface;
    if (s.u.form != ZQ_FORM_OPEN || s.v.form != ZQ_FORM_OPEN) return {};
    for (const double u : {s.u.start(), s.u.end()})
        for (const double v : {s.v.start(), s.v.end()}) {
            double P[3], along[2][3];
            if (zq_eval2_1(u, v, &s, P, along[0], along[1]) == 0 && isAt(place, P))
                return {{qxLinear::Normal(along[0]), nullptr, 0}, {qxLinear::Normal(along[1]), nullptr, 0}};
        }
    return {};
}

std::vector<BlendEdge> trimsAt(const BlendGround& ground, const Point& place) {
    constexpr double kSameWay = 1e-6;
    std::vector<BlendEdge> found;
    const auto add = [&](zq_tedge* edge) {
        const MoContact contact(ground.node, edge);
        const zq_spline* drawn = contact.xyzCurve(true);
        if (!drawn || zq_q_bs_clsd(drawn)) return;
        std::shared_ptr<const zq_spline> curve;
        for (const double t : {drawn->start(), drawn->end()}) {
            double P[3] = {}, along[3] = {};
            if (zq_eval_bs_1(t, drawn, P, along) != 0 || !isAt(place, P)) continue;
            const Vector direction = qxLinear::Normal(along);
            const bool isKnown = std::ranges::any_of(found, [&](const BlendEdge& other) {
                return cross(other.direction, direction).length() < kSameWay;
            });
            if (isKnown) continue;
            if (!curve) curve = ZqOwned<zq_spline>(zq_copy(drawn));
            found.push_back({direction, curve, t});
        }
    };
    zq_for_ring_edges(DAG_get_first_trim_region(ground.node.node()), add);
    if (found.size() < 2) found.clear();
    return found;
}

}  // namespace

std::vector<BlendEdge> MO_blend_edges_at(const BlendGround& ground, const Point& place) {
    if (!ground.surface) return {};
    return DAG_get_first_trim_region(ground.node.node()) ? trimsAt(ground, place) : sidesAt(ground, place);
}
