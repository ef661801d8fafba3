/*
 * Finds a place for a new knot and puts it into a curve on a surface and its curve in space alike.
 * MC_insert_split_knot tries the place asked for first and falls back on MC_knot_split_param.
 */
#include "shapes/knots/split_knots.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/curves/knots.h"
#include "shapes/curves/picked_places.h"

std::optional<double> MC_knot_split_param(const zq_spline* curve, double t) {
    if (!nurbs::isSound(curve)) return {};
    const auto first = curve->knots.begin() + curve->degree - 1;
    std::vector<double> knots(first, first + curve->spans + 1);
    // Copies count as one knot, or an empty span could pass for a neighbour.
    knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
    const auto nearest = std::min_element(
        knots.begin(), knots.end(), [t](double a, double b) { return std::abs(a - t) < std::abs(b - t); });
    // A side without a neighbour counts 0. For knots 0, 1, 4 and t = 1.2 the spans beside 1
    // measure 1 and 3, which gives 2.5.
    const double before = nearest == knots.begin() ? 0 : *nearest - nearest[-1];
    const double after = nearest + 1 == knots.end() ? 0 : nearest[1] - *nearest;
    return after > before ? *nearest + after / 2 : *nearest - before / 2;
}

bool MC_insert_split_knot(double t, zq_spline* uvCurve, zq_spline* spaceCurve, bool inTheMiddle) {
    if (!nurbs::isSound(uvCurve) || !nurbs::isSound(spaceCurve)) return false;
    const auto insert = [&](double knot) {
        const bool inside = knot > std::max(uvCurve->start(), spaceCurve->start()) &&
                            knot < std::min(uvCurve->end(), spaceCurve->end());
        // The curve in space goes first: if it refuses the knot, the other one hasn't been
        // touched.
        if (!inside || zq_bs_add_kn(knot, 1, spaceCurve) != 0) return false;
        zq_bs_add_kn(knot, 1, uvCurve);
        return true;
    };
    return insert(inTheMiddle ? MC_span_middle(uvCurve, t) : t) || insert(*MC_knot_split_param(uvCurve, t));
}
