#include "files/translation/trim_edges.h"

#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

const zq_surface* surfaceOf(const zq_tedge* edge) {
    return edge->boundary && edge->boundary->face ? edge->boundary->face->surface : nullptr;
}

zq_curve* sideOf(const zq_surface* surface, int side) {
    switch (side) {
        case 0:
            return zq_crv_srf_v(surface->v.start(), surface);
        case 1:
            return zq_crv_srf_u(surface->u.end(), surface);
        case 2:
            return zq_crv_srf_v(surface->v.end(), surface);
        case 3:
            return zq_crv_srf_u(surface->u.start(), surface);
        default:
            return nullptr;
    }
}

}  // namespace

DT_EdgeCurve DT_edgeModelCurve(const zq_tedge* edge, bool withPoles) {
    if (!edge) return {};
    if (const zq_curve* curve = zq_edge_of_te(edge)) return {curve, zq_te_runs_back(edge), nullptr};
    if (!withPoles || !zq_q_te_sing(edge)) return {};
    ZqOwned<zq_curve> made(sideOf(surfaceOf(edge), zq_te_on_srf_e(edge)));
    return {made.get(), false, std::move(made)};
}
