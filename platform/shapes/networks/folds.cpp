#include "shapes/networks/folds.h"

#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Vector;

namespace curvenet {

bool foldsBack(const zq_surface& surface) {
    constexpr int kSteps = 10;
    Vector normals[kSteps][kSteps];
    for (int i = 0; i < kSteps; ++i)
        for (int j = 0; j < kSteps; ++j) {
            double P[4], u[4], v[4];
            if (zq_eval2_1(std::lerp(surface.u.start(), surface.u.end(), (i + 0.5) / kSteps),
                           std::lerp(surface.v.start(), surface.v.end(), (j + 0.5) / kSteps), &surface, P, u,
                           v) != 0)
                continue;
            normals[i][j] = cross(Vector(u), Vector(v));
            if ((i > 0 && dot(normals[i][j], normals[i - 1][j]) < 0) ||
                (j > 0 && dot(normals[i][j], normals[i][j - 1]) < 0))
                return true;
        }
    return false;
}

bool wouldFold(const Graph& graph, const Face& face) {
    ZqOwned<zq_spline> curves[4];
    for (int i = 0; i < 4; ++i) {
        curves[i] = graph.curveOf(i < 2 ? face.sides[i] : face.sides[i].turned());
        if (!curves[i]) return false;
    }
    const ZqOwned<zq_surface> plain(
        zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
    return plain && foldsBack(*plain);
}

}  // namespace curvenet
