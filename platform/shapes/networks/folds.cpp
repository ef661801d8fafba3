#include "shapes/networks/folds.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Vector;

namespace curvenet {

namespace {

struct Place {
    double u, v;
    Vector normal{};
};
std::optional<Place> placeOn(const zq_surface& surface, double u, double v) {
    double P[4], alongU[4], alongV[4];
    if (zq_eval2_1(u, v, &surface, P, alongU, alongV) != 0) return std::nullopt;
    return Place{u, v, cross(Vector(alongU), Vector(alongV))};
}

bool foldsBetween(const zq_surface& surface, const Place& a, const Place& b, int halvings) {
    if (!(dot(a.normal, b.normal) < 0)) return false;
    if (halvings == 0) return true;
    const auto middle = placeOn(surface, (a.u + b.u) / 2, (a.v + b.v) / 2);
    return !middle || foldsBetween(surface, a, *middle, halvings - 1) ||
           foldsBetween(surface, *middle, b, halvings - 1);
}

}  // namespace

bool foldsBack(const zq_surface& surface, double beside, bool hasNose) {
    const int halvings = hasNose ? 6 : 0;
    const auto stepsFor = [](int spans) { return std::clamp(6 * spans, 10, 30); };
    const int along = stepsFor(surface.u.spans), across = stepsFor(surface.v.spans);
    const auto parameter = [&](const zq_surface::Direction& d, int i, int steps) {
        return std::lerp(d.start(), d.end(), std::lerp(beside, 1 - beside, double(i) / (steps - 1)));
    };
    std::vector<Place> before(across);
    for (int i = 0; i < along; ++i)
        for (int j = 0; j < across; ++j) {
            const auto place =
                placeOn(surface, parameter(surface.u, i, along), parameter(surface.v, j, across));
            if (!place) continue;
            if ((i > 0 && foldsBetween(surface, before[j], *place, halvings)) ||
                (j > 0 && foldsBetween(surface, before[j - 1], *place, halvings)))
                return true;
            before[j] = *place;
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
