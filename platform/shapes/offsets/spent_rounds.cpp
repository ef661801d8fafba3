/*
 * Finds out where offsetting a surface by a distance turns it inside out because it bends more
 * tightly than that. spentBetween() samples curvature over a rectangle of parameters and clears
 * each direction that some place speaks against. MS_spent_round() asks it about the whole surface,
 * MS_cuts_beside_spent() about one knot span after another, cutting where the answer changes.
 */
#include "shapes/offsets/spent_rounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Vector;

namespace {

/// `spent`: which ways it may be.
SpentRound spentBetween(const nurbs::SurfaceView& view, const std::array<double, 2>& from,
                        const std::array<double, 2>& to, SpentRound spent, double distance,
                        double tolerance) {
    constexpr int kPlaces = 6;
    // Rounds are fitted: one that is as large as the distance may bend a little less here and there.
    const double kLeft = std::min(tolerance / std::abs(distance), 0.01);
    // Samples the centres of a 6 by 6 grid, so never the border, where a side may have shrunk to a
    // point. Stops once both directions are ruled out; a place without a normal rules out both at
    // once.
    for (int i = 0; i < kPlaces * kPlaces && spent; ++i) {
        const double u = (i % kPlaces + 0.5) / kPlaces, v = (i / kPlaces + 0.5) / kPlaces;
        double d[18];
        if (!nurbs::evaluate(view, std::lerp(from[0], to[0], u), std::lerp(from[1], to[1], v), 2, d))
            return {};
        const Vector ways[] = {Vector(d + 3), Vector(d + 6)};
        Vector normal = cross(ways[0], ways[1]);
        if (!normal.normalize()) return {};
        // First and second fundamental forms, from which the mean and the product of 1 - distance
        // * curvature follow. For a cylinder of radius 2 moved 3 towards its axis, these factors
        // are -0.5 and 1, so the mean is 0.25 and the product -0.5.
        const double E = ways[0].length2(), F = dot(ways[0], ways[1]), G = ways[1].length2(),
                     area2 = E * G - F * F, L = dot(Vector(d + 9), normal), M = dot(Vector(d + 12), normal),
                     N = dot(Vector(d + 15), normal);
        // Of what both curvatures leave of a length of 1: the mean, and the product.
        const double mean = 1 - distance * (E * N - 2 * F * M + G * L) / (2 * area2),
                     product = 2 * mean - 1 + distance * distance * (L * N - M * M) / area2;
        const double left[] = {1 - distance * L / E, 1 - distance * N / G};
        const bool isOneTurned = product <= kLeft, areBothTurned = mean <= kLeft && product >= -kLeft;
        // Lines across a round that ends at a mitre lean: those along it tell.
        for (const int c : {0, 1}) spent.across[c] &= left[1 - c] > kLeft ? isOneTurned : areBothTurned;
    }
    return spent;
}

}  // namespace

SpentRound MS_spent_round(const zq_surface& surface, double distance, double tolerance) {
    SpentRound spent;
    // Only an open direction has two ends to go across between.
    for (const bool v : {false, true}) spent.across[v] = nurbs::directionOf(surface, v).form == ZQ_FORM_OPEN;
    return spentBetween(nurbs::SurfaceView(surface), {surface.u.start(), surface.v.start()},
                        {surface.u.end(), surface.v.end()}, spent, distance, tolerance);
}

std::vector<double> MS_cuts_beside_spent(const zq_surface& surface, bool inV, double distance,
                                         double tolerance) {
    const zq_surface::Direction& d = nurbs::directionOf(surface, inV);
    const nurbs::SurfaceView view(surface);
    std::array from{surface.u.start(), surface.v.start()}, to{surface.u.end(), surface.v.end()};
    SpentRound across;
    across.across[inV] = true;
    std::vector<double> cuts;
    bool isFirst = true, wasSpent = false;
    for (size_t i = 1; i < d.knots.size(); ++i) {
        // Knots can lie outside the surface's range, so spans are clipped to it and empty ones
        // skipped. The other direction keeps its full range.
        from[inV] = std::max(d.knots[i - 1], d.start()), to[inV] = std::min(d.knots[i], d.end());
        if (!(to[inV] - from[inV] > ZQ_tol_knot)) continue;
        const bool isSpent = bool(spentBetween(view, from, to, across, distance, tolerance));
        // The first span has nothing before it to differ from. With knots 0, 1, 2, 3 and only the
        // middle span spent, the cuts are 1 and 2.
        if (!std::exchange(isFirst, false) && isSpent != wasSpent) cuts.push_back(from[inV]);
        wasSpent = isSpent;
    }
    return cuts;
}
