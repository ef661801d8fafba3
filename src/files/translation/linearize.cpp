#include "files/translation/linearize.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"

namespace {

using Place = std::array<double, 3>;

/// The parameters between the ends of a range at which its spans begin, and the ends.
std::vector<double> spanBounds(const std::vector<double>& knots, int degree) {
    std::vector<double> bounds(knots.begin() + degree - 1, knots.end() - degree + 1);
    bounds.erase(std::unique(bounds.begin(), bounds.end()), bounds.end());
    return bounds;
}

/// Halves every stretch until all lines are straight on it: `line(i, t, place)` tells where the i-th one is at t.
template <class Line>
std::vector<double> corners(const std::vector<double>& bounds, size_t lines, double tolerance, Line line) {
    constexpr int kMostHalvings = 10;
    const auto isStraight = [&](double from, double to) {
        for (size_t i = 0; i < lines; ++i) {
            Place a{}, b{}, p{};
            if (!line(i, from, a) || !line(i, to, b)) return true;
            for (const double share : {0.25, 0.5, 0.75}) {
                if (!line(i, std::lerp(from, to, share), p)) return true;
                Place chord;
                for (int c = 0; c < 3; ++c) chord[c] = std::lerp(a[c], b[c], share);
                if (zq_v_dist(p.data(), chord.data(), 3) > tolerance) return false;
            }
        }
        return true;
    };
    std::vector<double> found{bounds.front()};
    for (size_t i = 1; i < bounds.size(); ++i) {
        double from = bounds[i - 1], length = bounds[i] - from;
        const double least = length * std::ldexp(1, -kMostHalvings);
        while (from < bounds[i] - least / 2) {
            while (length > least && !isStraight(from, std::min(from + length, bounds[i]))) length /= 2;
            from = std::min(from + length, bounds[i]);
            found.push_back(from);
            length *= 2;
        }
        found.back() = bounds[i];
    }
    return found;
}

/// Where the other direction is looked at: its knots, and between them.
std::vector<double> crossLines(const std::vector<double>& bounds) {
    std::vector<double> places;
    for (size_t i = 1; i < bounds.size(); ++i)
        for (const double share : {0.0, 0.5}) places.push_back(std::lerp(bounds[i - 1], bounds[i], share));
    places.push_back(bounds.back());
    return places;
}

}  // namespace

zq_spline* DT_linearized(const zq_spline* curve, double tolerance) {
    if (!curve || curve->dim != 3 || curve->spans < 1 || !(tolerance > 0)) return nullptr;
    const std::vector<double> knots =
        corners(spanBounds(curve->knots, curve->degree), 1, tolerance,
                [&](size_t, double t, Place& place) { return zq_eval_bs_0(t, curve, place.data()) == 0; });
    std::vector<double> points(3 * knots.size());
    for (size_t i = 0; i < knots.size(); ++i)
        if (zq_eval_bs_0(knots[i], curve, &points[3 * i]) != 0) return nullptr;
    return zq_bs_data(3, 1, static_cast<int>(knots.size()) - 1, 0, knots.data(), points.data());
}

zq_surface* DT_linearized(const zq_surface* surface, double tolerance) {
    if (!surface || surface->dim != 3 || surface->u.spans < 1 || surface->v.spans < 1 || !(tolerance > 0))
        return nullptr;
    const std::vector<double> boundsU = spanBounds(surface->u.knots, surface->u.degree),
                              boundsV = spanBounds(surface->v.knots, surface->v.degree);
    const std::vector<double> acrossU = crossLines(boundsV), acrossV = crossLines(boundsU);
    const auto at = [&](double u, double v, double* place) {
        return zq_eval_srf_0(u, v, surface, place) == 0;
    };
    const std::vector<double> us =
        corners(boundsU, acrossU.size(), tolerance,
                [&](size_t i, double t, Place& place) { return at(t, acrossU[i], place.data()); });
    const std::vector<double> vs =
        corners(boundsV, acrossV.size(), tolerance,
                [&](size_t i, double t, Place& place) { return at(acrossV[i], t, place.data()); });
    std::vector<double> points(3 * us.size() * vs.size());
    for (size_t j = 0; j < vs.size(); ++j)
        for (size_t i = 0; i < us.size(); ++i)
            if (!at(us[i], vs[j], &points[3 * (j * us.size() + i)])) return nullptr;
    return zq_srf_from_array(3, 0, 1, 1, static_cast<int>(us.size()) - 1, static_cast<int>(vs.size()) - 1,
                             ZQ_FORM_OPEN, ZQ_FORM_OPEN, points.data(), us.data(), vs.data());
}
