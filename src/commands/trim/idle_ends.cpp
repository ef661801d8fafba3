#include "commands/trim/idle_ends.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/command.h"
#include "commands/tolerances.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Vector;

namespace {

bool isShownAt(const Dag_node* node, double u, double v) {
    const zq_surface& s = *DAG_get_zq_surface(node);
    const auto isBeyond = [](const zq_surface::Direction& d, double t) {
        return d.form == ZQ_FORM_OPEN && (t < d.start() || t > d.end());
    };
    if (isBeyond(s.u, u) || isBeyond(s.v, v)) return false;
    zq_face* const faces = DAG_get_first_trim_region(node);
    return !faces || zq_find_in_ring(faces, [=](const zq_face* face) {
        return ZQI_isParameterValueActive(face, u, v) == 1;
    });
}

/// Beside its middle, by a little more than surfaces may be apart.
bool isShownOnBothSides(const MO_Curve_on_Surface& curve, double reach) {
    const zq_spline& line = *curve.spline;
    double uv[4], way[4], P[4];  // curves on surfaces may have a third coordinate
    Vector du, dv;
    if (zq_eval_bs_1(std::midpoint(line.start(), line.end()), &line, uv, way) != 0 ||
        zq_eval2_1(uv[0], uv[1], DAG_get_zq_surface(curve.surfaceNode), P, du.data(), dv.data()) != 0)
        return false;
    const double far = (way[0] * dv - way[1] * du).length();
    if (!(far > 0)) return false;
    const double u = -way[1] * reach / far, v = way[0] * reach / far;
    return isShownAt(curve.surfaceNode, uv[0] + u, uv[1] + v) &&
           isShownAt(curve.surfaceNode, uv[0] - u, uv[1] - v);
}

}  // namespace

bool MO_leave_uncut(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const Tolerances& tolerances) {
    const double reach = 2 * tolerances.together;
    return std::ranges::any_of(drawn, [=](const MO_Curve_on_Surface* curve) {
        return curve && !MO_cos_is_trim_boundary(curve) && DAG_get_zq_surface(curve->surfaceNode) &&
               MO_cos_length(curve) > reach && isShownOnBothSides(*curve, reach);
    });
}
