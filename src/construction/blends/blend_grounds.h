// What the points of a blend curve lie on, as it stands in the world.
#pragma once
#include <array>
#include <map>
#include <memory>
#include <vector>

#include "construction/blends/blend_curves.h"
#include "nurbs/fwd.h"
#include "scene/places/instance.h"

struct BlendGround {
    std::shared_ptr<const zq_spline> curve;     ///< at t
    std::shared_ptr<const zq_surface> surface;  ///< or at (u, v)
    double t = 0, u = 0, v = 0;

    // Of a surface
    DagNodeInstance node;
    const MO_Curve_on_Surface* onCurve = nullptr;  ///< which the point keeps to, at t

    bool isThere() const { return curve || surface; }
};

/// Shapes are copied once, however many points lie on them.
class BlendGrounds {
 public:
    /// Nothing for a free point, and where there is no such place any more.
    BlendGround of(const MO_Blend_Curve_Pt& point);
    /// The curve on surface as it runs in space, with the same parameters.
    static std::shared_ptr<const zq_spline> curveInSpace(const BlendGround& ground);

 private:
    std::vector<std::pair<DagNodeInstance, std::shared_ptr<const zq_ob>>> m_shapes;
    template <class Shape, class Copy>
    std::shared_ptr<const Shape> shapeOf(const DagNodeInstance& node, Copy copy);
};

/// An edge that ends in a surface's corner.
struct BlendEdge {
    qxLinear::Vector direction;              ///< 1 long
    std::shared_ptr<const zq_spline> curve;  ///< of a trimmed surface, and where on it the corner is
    double t = 0;
};
/// Those that meet in the place, none where there is no corner.
std::vector<BlendEdge> MO_blend_edges_at(const BlendGround& ground, const qxLinear::Point& place);
