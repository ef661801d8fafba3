// Curves on surfaces as they are shown.
#include <algorithm>

#include "base/linear/matrix.h"
#include "geometry/meshes/shown.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Point;

namespace {

// Kept in the curve's `drawCache`. The surface's life is held weakly, so a curve that was drawn
// once can't keep it going after the surface has let go of it.
struct ShownCurve final : DAG_DrawCache {
    std::weak_ptr<const char> surfaceLife;
    double tolerance = 0;
    std::shared_ptr<const MO_CurveLines> lines;
};

/// Each knot once. Those that a curve has just beside the surface count as on its border.
std::vector<Point> editPointsOf(const zq_spline& curve, const zq_surface& surface, const zq_face* faces) {
    constexpr double kBeside = 0.003;  // of the domain
    const zq_surface::Direction* directions[] = {&surface.u, &surface.v};
    std::vector<Point> points;
    for (int i = 0; i <= curve.spans; ++i) {
        // The domain begins `degree - 1` knots in: with degree 3 and 2 spans, these are the knots
        // 2, 3 and 4.
        const double* knot = &curve.knots[curve.degree - 1 + i];
        double uv[5];
        // A multiple knot gives one point. `i > 0` keeps the look backwards from leaving the
        // domain, or the array where the degree is 1.
        if ((i > 0 && knot[0] == knot[-1]) || zq_eval_bs_0(*knot, &curve, uv) != 0) continue;
        bool isInside = true;
        for (const int c : {0, 1}) {
            const double from = directions[c]->start(), to = directions[c]->end();
            // On a domain from 0 to 10 the slack is 0.03: a u of 10.02 becomes 10 and stays, 10.05
            // is dropped. The clamped values are what the trims and the surface are asked about
            // next.
            const double clamped = std::clamp(uv[c], from, to);
            isInside = isInside && std::abs(uv[c] - clamped) <= kBeside * (to - from);
            uv[c] = clamped;
        }
        Point point;
        if (isInside && (!faces || ZQI_isParameterValueActive(faces, uv[0], uv[1])) &&
            zq_eval_srf_0(uv[0], uv[1], &surface, point.data()) == 0)
            points.push_back(point);
    }
    return points;
}

}  // namespace

std::shared_ptr<const MO_CurveLines> MO_shown_curve(MO_Curve_on_Surface* curve, double worldTolerance) {
    Dag_node* const node = MO_cos_get_surface_node(curve);
    const zq_surface* const surface = DAG_get_zq_surface(node);
    if (!surface || !curve->spline) return nullptr;
    const double tolerance = MO_tess_params_in(node, {.tolerance = worldTolerance}).tolerance;
    auto* kept = static_cast<ShownCurve*>(curve->drawCache.get());
    // A life that has ended locks to null and so can't equal the current one.
    const std::shared_ptr<const char> life = MO_shown_life(DAG_get_spline_surface(node));
    // The tolerance comes out of the node's matrix, so it is compared relatively: a mere turn of
    // the node must not cause new lines.
    constexpr double kRounding = 1e-9;  // of matrices that turn
    if (kept && !(curve->flags & COS_CHANGED) && kept->surfaceLife.lock() == life &&
        std::abs(kept->tolerance - tolerance) <= kRounding * tolerance)
        return kept->lines;

    const auto made = std::make_shared<MO_CurveLines>();
    // Otherwise the result stays empty but is kept all the same, so that the next call needn't ask
    // again. Null is left for a missing surface or spline.
    if (!DAG_is_trimmed_away(node) && !DAG_is_curve_waiting(curve)) {
        const ZqOwned<zq_curve> parts = MO_clip_uv_curve_for_node(node, curve->spline);
        made->lines = qxTess::drawLinesOnSurface(
            parts.get(), surface, {.tolerance = tolerance, .leastParts = MO_least_line_parts()});
        // Taken from the whole curve, not from the clipped parts, whose ends would look like
        // knots.
        made->editPoints = editPointsOf(*curve->spline, *surface, DAG_get_first_trim_region(node));
    }
    auto fresh = std::make_unique<ShownCurve>();
    fresh->surfaceLife = life, fresh->tolerance = tolerance, fresh->lines = made;
    curve->drawCache = std::move(fresh);
    curve->flags &= ~COS_CHANGED;
    return made;
}
