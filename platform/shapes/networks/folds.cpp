#include "shapes/networks/folds.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Vector;

namespace curvenet {

bool foldsBack(const zq_surface& surface, double beside) {
    const auto stepsFor = [](int spans) { return std::clamp(6 * spans, 10, 30); };
    const int along = stepsFor(surface.u.spans), across = stepsFor(surface.v.spans);
    const auto parameter = [&](const zq_surface::Direction& d, int i, int steps) {
        return std::lerp(d.start(), d.end(), std::lerp(beside, 1 - beside, double(i) / (steps - 1)));
    };
    std::vector<Vector> before(across);
    for (int i = 0; i < along; ++i)
        for (int j = 0; j < across; ++j) {
            double P[4], u[4], v[4];
            if (zq_eval2_1(parameter(surface.u, i, along), parameter(surface.v, j, across), &surface, P, u,
                           v) != 0)
                continue;
            const Vector normal = cross(Vector(u), Vector(v));
            if ((i > 0 && dot(normal, before[j]) < 0) || (j > 0 && dot(normal, before[j - 1]) < 0))
                return true;
            before[j] = normal;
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
