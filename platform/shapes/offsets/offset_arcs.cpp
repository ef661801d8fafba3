#include "shapes/offsets/offset_arcs.h"

#include <cmath>

#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kSame = 1e-9;

/// Parabolas and conics that meet in double knots
bool isInPieces(const zq_spline& curve) {
    if (curve.degree != 2 || curve.dim != 3 || curve.spans % 2 == 0 || curve.form == ZQ_FORM_PERIODIC)
        return false;
    for (int i = 0; i < curve.knotCount(); i += 2)
        if (curve.knots[i] != curve.knots[i + 1]) return false;
    return true;
}

/// The cosine of half the angle that an arc turns by is the weight in its middle, where its ends have none.
bool isArc(const zq_spline& curve, int first, const Vector& out, const Vector& in) {
    const double half = std::sqrt((1 + dot(out, in)) / 2), weight = curve.weight(first + 1);
    const Point from = nurbs::controlPoint(curve, first), top = nurbs::controlPoint(curve, first + 1),
                to = nurbs::controlPoint(curve, first + 2);
    return std::abs(distance(from, top) - distance(top, to)) <= kSame * distance(from, to) &&
           std::abs(weight * weight - half * half * curve.weight(first) * curve.weight(first + 2)) <= kSame;
}

}  // namespace

ZqOwned<zq_spline> MC_offset_arcs(const zq_spline& curve, const Vector& normal, double distance) {
    Vector up = normal;
    if (!isInPieces(curve) || !up.normalize()) return nullptr;
    ZqOwned<zq_spline> made(zq_bs_copy(&curve));
    const auto put = [&](int i, const Point& place) {
        for (int c = 0; c < 3; ++c) made->cv(i)[c] = place[c] * curve.weight(i);
    };
    for (int i = 0; i + 2 < curve.cvCount(); i += 2) {
        const Point from = nurbs::controlPoint(curve, i), top = nurbs::controlPoint(curve, i + 1),
                    to = nurbs::controlPoint(curve, i + 2);
        Vector out = top - from, in = to - top;
        if (!out.normalize() || !in.normalize() || std::abs(dot(out, up)) > kSame ||
            std::abs(dot(in, up)) > kSame)
            return nullptr;
        const bool isStraight = cross(out, in).length() <= kSame && dot(out, in) > 0;
        if (!isStraight && !isArc(curve, i, out, in)) return nullptr;
        const Vector left = cross(up, out), leftBehind = cross(up, in);
        const Point begin = from + left * distance, end = to + leftBehind * distance,
                    middle = top + (left + leftBehind) * (distance / (1 + dot(left, leftBehind)));
        const bool isSmooth =
            i == 0 || qxLinear::distance(begin, nurbs::controlPoint(*made, i)) <= ZQ_tol_dist10;
        if (!isSmooth || dot(middle - begin, out) <= 0) return nullptr;
        if (i == 0) put(i, begin);
        put(i + 1, middle), put(i + 2, end);
    }
    return made;
}
