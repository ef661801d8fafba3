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

/// Even steps, and both sides of lines on which the surface may have a kink: folds begin there.
std::vector<double> placesAlong(const zq_surface::Direction& way, double beside) {
    const int steps = std::clamp(6 * way.spans, 10, 30);
    const double length = way.end() - way.start();
    std::vector<double> places;
    for (int i = 0; i < steps; ++i)
        places.push_back(way.start() + length * std::lerp(beside, 1 - beside, double(i) / (steps - 1)));
    constexpr double kBesideKink = 1e-3;
    for (size_t i = way.degree; i + 2 * way.degree <= way.knots.size(); ++i)
        if (way.knots[i] == way.knots[i + way.degree - 1])
            for (const double step : {-kBesideKink, kBesideKink})
                places.push_back(way.knots[i] + step * length);
    std::ranges::sort(places);
    return places;
}

}  // namespace

bool foldsBack(const zq_surface& surface, double beside, bool hasNose) {
    const int halvings = hasNose ? 6 : 0;
    const std::vector<double> us = placesAlong(surface.u, beside), vs = placesAlong(surface.v, beside);
    std::vector<Place> before(vs.size());
    for (size_t i = 0; i < us.size(); ++i)
        for (size_t j = 0; j < vs.size(); ++j) {
            const auto place = placeOn(surface, us[i], vs[j]);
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
