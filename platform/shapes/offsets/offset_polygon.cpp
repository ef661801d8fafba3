/*
 * Moves a control polygon sideways in the plane of a normal, and judges what came of such a move.
 * A point goes to the corner where its two shifted sides meet, so the number of points and their
 * weights stay. The checks compare the old polygon with the moved one index by index, or measure
 * what a way encloses; they change neither.
 */
#include "shapes/offsets/offset_polygon.h"

#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Vector;

// A positive distance goes along cross(normal, leg): with the normal up, to the left of the
// curve's way. The length of the normal doesn't matter, as sides are normalized. Where false comes
// back the spline is untouched.
bool MO_offset_control_polygon(zq_spline* spline, const Vector& normal, double distance) {
    if (!nurbs::isSound(spline) || spline->dim > 3) return false;
    const int count = spline->cvCount();
    const auto place = [&](int i) { return nurbs::controlPoint(*spline, i); };
    const bool isClosed = spline->form > ZQ_FORM_OPEN || (place(0) - place(count - 1)).length() < ZQ_tol_dist;
    // To which side the curve's polygon goes before and behind each point. Points in one place are one corner.
    std::vector<Vector> arriving(count), leaving(count);
    // A leg within the tolerance, or along the normal, leaves zero vectors here, which isKnown
    // tells apart below.
    for (int i = 0; i + 1 < count; ++i) {
        const Vector leg = place(i + 1) - place(i);
        Vector side = cross(normal, leg);
        if (leg.length() > ZQ_tol_dist && side.normalize()) leaving[i] = arriving[i + 1] = side;
    }
    const auto isKnown = [](const Vector& side) { return side.length2() > 0; };
    for (int i = 1; i < count; ++i)
        if (!isKnown(arriving[i])) arriving[i] = arriving[i - 1];
    for (int i = count - 2; i >= 0; --i)
        if (!isKnown(leaving[i])) leaving[i] = leaving[i + 1];
    const Vector first = leaving.front(), last = arriving.back();
    if (!isKnown(first)) return false;

    std::vector<qxLinear::Point> moved;
    for (int i = 0; i < count; ++i) {
        // At its ends a closed curve borrows the side from its other end, so that both move to one
        // corner; an open one goes straight out there.
        const Vector before = isKnown(arriving[i]) ? arriving[i]
                              : isClosed           ? last
                                                   : first,
                     behind = isKnown(leaving[i]) ? leaving[i]
                              : isClosed          ? first
                                                  : last;
        // Where the sides meet; where they all but turn back, that is anywhere.
        constexpr double kSharpest = 0.01;
        // Straight on this is 2 and the point moves by the distance; at a right angle it is 1 and
        // the move 1.41 distances. The limit of 0.01 holds the move to about 14.
        const double cosine = 1 + dot(before, behind);
        moved.push_back(place(i) + (cosine > kSharpest ? (before + behind) / cosine : before) * distance);
    }
    // cv holds coordinates times weight. Writing waits for the last corner, as place reads the
    // same points.
    for (int i = 0; i < count; ++i) {
        const double weight = spline->weight(i);
        for (int c = 0; c < spline->dim; ++c) spline->cv(i)[c] = moved[i][c] * weight;
    }
    zq_boxdel(spline);
    return true;
}

bool MC_keeps_sides(const zq_spline& polygon, const zq_spline& moved, const Vector& normal, double cosine) {
    // Seen along the normal: heights stay, whatever length a side has then.
    const auto sideOf = [&](const zq_spline& spline, int i) {
        return cross(normal, nurbs::controlPoint(spline, i + 1) - nurbs::controlPoint(spline, i));
    };
    for (int i = 0; i + 1 < polygon.cvCount(); ++i) {
        const Vector before = sideOf(polygon, i), after = sideOf(moved, i);
        // The negated test also fails a side that has shrunk to nothing, where 0 > 0 is false.
        if (before.length() > ZQ_tol_dist * normal.length() &&
            !(dot(before, after) > cosine * before.length() * after.length()))
            return false;
    }
    return true;
}

bool MC_has_sharp_corners(const zq_spline& polygon, const zq_spline& moved, const Vector& normal,
                          double distance) {
    // Passed where the polygon turns by more than about 96 degrees.
    constexpr double kSharp = 1.5;
    for (int i = 0; i < polygon.cvCount(); ++i) {
        const Vector way = cross(normal, nurbs::controlPoint(moved, i) - nurbs::controlPoint(polygon, i));
        if (way.length() > kSharp * std::abs(distance) * normal.length()) return true;
    }
    return false;
}

bool MC_encloses_nothing(std::span<const Vector> places, double width) {
    Vector area;
    double length = 0;
    for (size_t i = 1; i < places.size(); ++i) {
        const Vector before = places[i - 1] - places[0], now = places[i] - places[0];
        area += cross(before, now) / 2, length += (now - before).length();
    }
    return area.length() <= width * length;
}
