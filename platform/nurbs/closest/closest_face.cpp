#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

using namespace nurbs;

namespace {

/// Closes in on the nearest place around t, which lies no further than `step` from it.
double closeIn(const TrimCurve& curve, const double* point, double t, double step, double from, double to) {
    double uv[2], p[3], d[3];
    // Where the curve comes nearer the slope is negative, where it leaves again positive.
    double low = std::max(from, t - step), high = std::min(to, t + step);
    for (int i = 0; i < 60 && high - low > 1e-15 * (std::abs(low) + std::abs(high)); ++i) {
        const double middle = 0.5 * (low + high);
        if (!curve.at(middle, uv, p, nullptr, d)) break;
        (zq_v_difdot(p, point, d, 3) > 0 ? high : low) = middle;
    }
    return 0.5 * (low + high);
}

}  // namespace

bool nurbs::closestOnEdges(const zq_face& face, const double* point, SurfacePoint& found) {
    bool any = false;
    zq_for_face_edges(&face, [&](const zq_tedge* edge) {
        const TrimCurve curve(edge->pedge, face.surface);
        if (!curve) return;
        const std::vector<double> breaks = curve.breaks();
        for (size_t i = 1; i < breaks.size(); ++i) {
            const double from = breaks[i - 1], to = breaks[i], step = (to - from) / 32;
            double distance, uv[2], p[3], q[3];
            const double t = curve.nearest(point, from, to, &distance);
            if (!curve.at(std::max(from, t - step), uv, p) || !curve.at(std::min(to, t + step), uv, q))
                continue;
            if (distance - zq_v_dist(p, q, 3) >= found.distance) continue;
            for (const double place : {t, closeIn(curve, point, t, step, from, to)}) {
                if (!curve.at(place, uv, p) || !(zq_v_dist(p, point, 3) < found.distance)) continue;
                found = {uv[0], uv[1], zq_v_dist(p, point, 3)};
                any = true;
            }
        }
    });
    return any;
}

namespace {

/// The place of a face that lies nearer than `within`.
bool closestOnFace(const zq_face* face, const double* point, SurfacePoint& found, double within) {
    if (!face) return false;
    const SurfaceSearch search(face->surface, SurfaceSearch::Use::Once);
    SurfacePoint place;
    if (!search.closest(point, place, within)) return false;
    const Region region(face);
    const auto isInside = [&](double u, double v) { return region.contains(u, v, ZQ_tol_knot); };
    if (region.empty() || isInside(place.u, place.v)) {
        found = place;
        return true;
    }
    // The surface comes nearest where the face isn't: its edges, or another of the surface's hills and hollows.
    const SurfaceSearch::Accept accept = isInside;
    SurfacePoint best;
    best.distance = within;
    bool any = closestOnEdges(*face, point, best);
    if (search.closest(point, place, best.distance, nullptr, &accept)) best = place, any = true;
    if (any) found = best;
    return any;
}

}  // namespace

int zq_cls_pt_face(const zq_face* face, const double* point, double* uv, int* error) {
    SurfacePoint found;
    const bool any = closestOnFace(face, point, found, 1e300);
    if (any && uv) uv[0] = found.u, uv[1] = found.v;
    if (error) *error = any ? 0 : -1;
    return any;
}

zq_face* zq_cls_pt_sh(const zq_shell* shell, const double* point, double* uv, double* distance) {
    zq_face* nearest = nullptr;
    SurfacePoint best;
    best.distance = 1e300;
    if (shell)
        zq_for_ring(shell->first, [&](zq_face* face) {
            if (closestOnFace(face, point, best, best.distance)) nearest = face;
        });
    if (!nearest) return nullptr;
    if (uv) uv[0] = best.u, uv[1] = best.v;
    if (distance) *distance = best.distance;
    return nearest;
}
