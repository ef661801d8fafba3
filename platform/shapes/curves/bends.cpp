/*
 * Curves are judged here by evaluating them: their curvature on both sides of a knot or seam,
 * their directions along a stretch, and their places against a chord. A leap in curvature has to
 * pass leaps(), which weighs it against both curvatures and the size of the curve, and then a
 * share of the largest leap at the inner knots. The seam is held to the same two tests, so it and
 * inner knots can be compared.
 */
#include "shapes/curves/bends.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// Of joined lines the curvatures are next to nothing, and differ by as much.
bool leaps(const Vector& before, const Vector& behind, double size) {
    constexpr double kSame = 1e-2;
    const double leap = (behind - before).length();
    // Curvature times size squared is a length. From a line into an arc of radius 10 the leap is
    // 0.1, which at size 50 makes 250. A curve without a box has size 0 and so no leaps.
    return leap > kSame * std::max(before.length(), behind.length()) && leap * size * size > ZQ_tol_dist;
}
/// Right at the knot: beside it an S has some, and seems to bend otherwise wherever it was joined in its middle.
std::optional<Vector> curvatureAt(const zq_spline& curve, double t, nurbs::Side side) {
    double d[3 * 4];
    if (!nurbs::evaluate(nurbs::SplineView(curve), t, 2, d, side)) return std::nullopt;
    const Vector way(d + 3), bend(d + 6);
    if (!(way.length() > 0)) return std::nullopt;
    // Only the part of the second derivative across the way counts, over the speed squared, so the
    // parameters drop out: a circle of radius 2 passed at speed 4 gives 8 / 16 = 0.5.
    return (bend - dot(bend, way) / way.length2() * way) / way.length2();
}
/// Fitted sides bend a little wherever they were joined: a share of what the curve's other bends leap by.
constexpr double kSlight = 1e-3;

double mostOf(const std::vector<CurveBend>& bends) {
    double most = 0;
    for (const CurveBend& bend : bends) most = std::max(most, bend.leap.length());
    return most;
}
double sizeOf(const zq_spline& curve) {
    const zq_mmbox* box = zq_box(&curve);
    return box ? distance(Point(box->min), Point(box->max)) : 0;
}

}  // namespace

std::vector<double> MC_corners_along(const zq_spline& curve) {
    // This cosine belongs to about 0.002 radians, or 0.11 degrees.
    return nurbs::kinks(&curve, kSeenCorner);
}

std::vector<CurveBend> MC_bends_along(const zq_spline& curve) {
    std::vector<CurveBend> bends;
    const double size = sizeOf(curve);
    for (const double t : nurbs::softKnots(curve.knots, curve.degree, curve.start(), curve.end())) {
        const auto before = curvatureAt(curve, t, nurbs::Side::Left),
                   behind = curvatureAt(curve, t, nurbs::Side::Right);
        if (!before || !behind || !leaps(*before, *behind, size)) continue;
        const Vector leap = *behind - *before;
        // leaps() has made sure that the divisor is above 0. A line into an arc of radius 10 gives
        // 0.1 / 0.1 = 1, and an S of two such arcs 0 / 0.2 = 0.
        bends.push_back({t, leap, (behind->length() - before->length()) / leap.length()});
    }
    // The largest leap is known only after all knots were seen. If it is 0.1, those below 1e-4 go.
    const double least = kSlight * mostOf(bends);
    std::erase_if(bends, [=](const CurveBend& bend) { return bend.leap.length() < least; });
    return bends;
}

std::optional<Vector> MC_bend_at_seam(const zq_spline& ring) {
    Vector last, first;
    if (zq_curva_V_bs(ring.end(), &ring, last.data()) != 0 ||
        zq_curva_V_bs(ring.start(), &ring, first.data()) != 0 || !leaps(last, first, sizeOf(ring)))
        return std::nullopt;
    // The start of the ring comes behind its end, so the sign is that of the inner leaps.
    const Vector leap = first - last;
    if (leap.length() < kSlight * mostOf(MC_bends_along(ring))) return std::nullopt;
    return leap;
}

double MC_turn_between(const zq_spline& curve, double from, double to) {
    constexpr int kSteps = 16;
    constexpr double kInside = 1e-9;
    double turned = 0;
    Vector last;
    for (int i = 0; i <= kSteps; ++i) {
        // At a corner the way might be that of the neighbouring stretch, so both ends are taken a
        // hair inside. Small steps are summed because an arc of 270 degrees, here 16 times 16.875,
        // has end directions only 90 apart.
        const double share = std::clamp(static_cast<double>(i) / kSteps, kInside, 1 - kInside);
        const Vector way = nurbs::wayAt(curve, std::lerp(from, to, share));
        if (i > 0) turned += angle(last, way);
        last = way;
    }
    return turned;
}

bool MC_is_line(const zq_spline& curve, double from, double to) {
    constexpr int kSteps = 8;
    constexpr double kStraight = 1e-5;
    const Point start = nurbs::pointAt(curve, from);
    const Vector way = nurbs::pointAt(curve, to) - start;
    for (int k = 1; k < kSteps; ++k) {
        const double share = double(k) / kSteps;
        const Point place = nurbs::pointAt(curve, std::lerp(from, to, share));
        // Each place is held against the same share of the chord. A straight curve that is at 60
        // of 100 halfway fails, as only 0.001 is allowed there.
        if (distance(place, start + share * way) > kStraight * way.length()) return false;
    }
    return true;
}

bool MC_turns_alike(double a, double b) {
    constexpr double kSame = 1e-3;  // fitted arcs miss theirs by less
    return std::abs(a - b) < kSame;
}
