#include "shapes/offsets/offset_polygon.h"

#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Vector;

bool MO_offset_control_polygon(zq_spline* spline, const Vector& normal, double distance) {
    if (!nurbs::isSound(spline) || spline->dim > 3) return false;
    const int count = spline->cvCount();
    const auto place = [&](int i) { return nurbs::controlPoint(*spline, i); };
    // To which side each leg of the polygon goes. Legs without a length go with the one before.
    std::vector<Vector> sides;
    Vector latest;
    for (int i = 0; i + 1 < count; ++i) {
        Vector side = cross(normal, place(i + 1) - place(i));
        if (side.normalize()) latest = side;
        sides.push_back(latest);
    }
    if (!(latest.length2() > 0)) return false;
    for (auto side = sides.rbegin(); side != sides.rend(); ++side)
        if (side->length2() > 0)
            latest = *side;
        else
            *side = latest;

    const bool isClosed = spline->form > ZQ_FORM_OPEN || (place(0) - place(count - 1)).length() < ZQ_tol_dist;
    std::vector<qxLinear::Point> moved;
    for (int i = 0; i < count; ++i) {
        const Vector& before = i > 0 ? sides[i - 1] : isClosed ? sides.back() : sides.front();
        const Vector& behind = i + 1 < count ? sides[i] : isClosed ? sides.front() : sides.back();
        // Where the sides meet; where they all but turn back, that is anywhere.
        constexpr double kSharpest = 0.01;
        const double cosine = 1 + dot(before, behind);
        moved.push_back(place(i) + (cosine > kSharpest ? (before + behind) / cosine : before) * distance);
    }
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
        if (before.length() > ZQ_tol_dist * normal.length() &&
            !(dot(before, after) > cosine * before.length() * after.length()))
            return false;
    }
    return true;
}

bool MC_has_sharp_corners(const zq_spline& polygon, const zq_spline& moved, const Vector& normal,
                          double distance) {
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
