/*
 * Makes curves from plain numbers and points, with no state kept between calls. The circle, the
 * polyline and the helix all end in `uniformArc` and differ in degree, pitch and whether a whole
 * turn closes into a periodic curve. The other functions work out control values and knots
 * themselves, or prepare the input for a library routine that makes the curve. Curves passed in
 * are only read.
 */
#include "shapes/drawn/builders.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/rebuild/curvature_rebuild.h"

using qxLinear::Point;
using qxLinear::Vector;
using std::numbers::pi;

namespace {

/// Control points at equal angles, on a circle as large as it takes for the knots to lie at the radius. Heights that rise
/// evenly from point to point do so along the curve as well.
zq_spline* uniformArc(double radius, double pitch, int spans, double from, double to, int degree,
                      bool isWhole) {
    // The negated comparison also turns away a radius that is not a number.
    if (!(radius > 0) || !std::isfinite(radius) || !std::isfinite(pitch) || !std::isfinite(to - from) ||
        from == to || spans < 1)
        return nullptr;
    // Negative when `to` is less than `from`; the arc then runs clockwise, which is why the limit
    // below looks at the absolute value.
    const double step = (to - from) / spans;
    constexpr double kWidest = 2 * pi / 3 + 1e-9;
    if (degree > 1 && std::abs(step) > kWidest) return nullptr;
    zq_spline* arc =
        zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 1, isWhole ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN, 0);
    if (!arc) return nullptr;

    // `reach` is the part of the control circle's radius at which the knots lie. With degree 2 and
    // steps of 90 degrees the shares are 1/2, 1/2 and 0, so it is cos 45 = 0.707, and the control
    // points go out to 1.414 times the radius. With degree 1 it is 1.
    double share[nurbs::kMaxDegree + 1], reach = 0;
    nurbs::basisValues(arc->knots.data(), degree, 0, arc->start(), share);
    const double middle = (degree - 1) / 2.0;
    for (int i = 0; i <= degree; ++i) reach += share[i] * std::cos((i - middle) * step);
    constexpr double kRounding = 1e-15;
    // The sine of pi comes out near 1e-16 rather than 0; such remainders become an exact 0 before
    // they are scaled.
    const auto place = [&](double value) { return std::abs(value) < kRounding ? 0 : radius / reach * value; };
    for (int i = 0; i < arc->cvCount(); ++i) {
        // The last points of a periodic curve repeat the first ones. Taking the index modulo the
        // spans makes them equal to the last bit, which angles a whole turn further on would not.
        const int k = isWhole ? i % spans : i;
        // Shifted back by `middle` steps, so that the first knot, not the first control point,
        // lies at `from`.
        const double angle = from + (k - middle) * step;
        const double point[] = {place(std::cos(angle)), place(std::sin(angle)), pitch * angle / (2 * pi), 1};
        std::copy_n(point, 4, arc->cv(i));
    }
    if (!isWhole) zq_bs_mek(arc);
    return arc;
}

}  // namespace

zq_spline* MO_circle_bs(double radius, int spans, double from, double to, int degree) {
    constexpr double kNearlyWhole = 1e-5;
    // From 1e-5 short of a whole turn upwards, the sweep becomes exactly one turn in the same
    // direction: 0 to -7 becomes 0 to -2 pi. This has to come before the step is worked out, or
    // the ends would not meet.
    const bool isWhole = std::abs(to - from) > 2 * pi - kNearlyWhole;
    if (isWhole) to = from + std::copysign(2 * pi, to - from);
    if (degree == 1) return MO_circle_polyline(radius, spans, from, to);
    return uniformArc(radius, 0, spans, from, to, degree, isWhole);
}
zq_spline* MO_circle_polyline(double radius, int spans, double from, double to) {
    // Built as an open curve even for a whole turn, so several turns can follow each other. The
    // limit on the step doesn't apply to degree 1.
    zq_spline* polyline = uniformArc(radius, 0, spans, from, to, 1, false);
    zq_set_form_bs(polyline);
    return polyline;
}
zq_spline* MO_helix(double radius, double pitch, int spans, double from, double to, int degree) {
    // Never periodic, since the ends lie at different heights. With a pitch of 10, angles from 0
    // to 4 pi climb from 0 to 20.
    return uniformArc(radius, pitch, spans, from, to, degree, false);
}

zq_spline* MO_arc_tangent_to_crv(const zq_spline* curve, double t, int side, const double* end, bool cubic,
                                 MC_Arc* arc) {
    if (!nurbs::isSound(curve) || curve->dim != 3 || !(t >= curve->start() && t <= curve->end()))
        return nullptr;
    Point start;
    Vector leaving;
    if (zq_eval1_0tk(t, curve, -1, start.data(), leaving.data()) != 0 || !leaving.normalize()) return nullptr;
    const Vector way = Point(end) - start;
    if (side < 0) leaving = -leaving;
    // An arc turns by twice the angle between its tangent and its chord: an end point at a right
    // angle to the tangent gives a half circle.
    double turn = 2 * angle(leaving, way);  // by the tangent, from the start to the end
    const bool isHalf = std::abs(turn - pi) < 1e-6;
    // Half circles go on from the curve's ends.
    if (side == 0 && (isHalf ? t - curve->start() < 1e-6 : turn > pi)) {
        // Leaving the other way replaces the angle by its supplement, so a turn of 270 degrees
        // becomes one of 90. For a half circle both are equally long, and only at the start of the
        // curve is the direction reversed.
        leaving = -leaving;
        turn = 2 * pi - turn;
    }
    qxLinear::Normal axis;
    // Without an angle between the tangent and the way there is no plane for the arc and no finite
    // radius. That holds for points straight behind as well.
    if (turn < qx::kNothing || turn > 2 * pi - qx::kNothing || !axis.set(cross(leaving, way))) return nullptr;

    // Half the chord over the sine of half the turn: a chord of 2 and a half circle give the
    // radius 1.
    const double radius = way.length() / (2 * std::sin(turn / 2));
    // `axis` is perpendicular to both directions, so its cross product with the tangent points to
    // the side where the end lies.
    const Point centre = start + cross(axis, leaving) * radius;
    zq_spline* made = zq_bs_carc_ang(centre.data(), axis.data(), radius, start.data(), 0, turn);
    if (made && cubic) zq_set_deg_bs(made, 3);
    if (made && arc) {
        arc->radius = radius;
        arc->sweep = qxLinear::toDegrees(turn);
        std::copy_n(centre.data(), 3, arc->centre);
        std::copy_n(start.data(), 3, arc->start);
        std::copy_n(end, 3, arc->end);
        std::copy_n(axis.data(), 3, arc->normal);
    }
    return made;
}

zq_spline* MO_bs_from_points(std::span<const Point> points, int degree, MO_Spacing spacing) {
    const int count = static_cast<int>(points.size()), spans = count - degree;
    if (degree < 1 || spans < 1) return nullptr;
    std::vector<double> ways{0};
    for (int i = 1; i < count; ++i) {
        const double chord = (points[i] - points[i - 1]).length();
        ways.push_back(ways.back() + (spacing == SPACED_BY_CHORD  ? chord
                                      : spacing == SPACED_BY_ROOT ? std::sqrt(chord)
                                                                  : 1));
    }
    const double length = ways.back();
    if (!(length > 0) || !std::isfinite(length)) return nullptr;
    // Points in one place would leave a span empty.
    constexpr double kLeast = 1e-4;
    // Each way grows by at least a ten-thousandth of the mean step, so coinciding points still get
    // ascending knots. The last entry grows too, hence `ways.back()` below rather than `length`.
    for (int i = 1; i < count; ++i) ways[i] += i * kLeast * length / count;

    zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 1, ZQ_FORM_OPEN, 1);
    if (!spline) return nullptr;
    // A knot lies in the middle of the points that its span shares with the one before.
    for (int i = 0; i < spline->knotCount(); ++i) {
        // The first and the last `degree` knots fall on the ends. Five points evenly spaced with
        // degree 3 have two spans and, but for the small addition above, the knots 0, 0, 0, 2, 4,
        // 4, 4, where 2 is the mean of 1, 2 and 3.
        const int span = std::clamp(i - (degree - 1), 0, spans);
        double sum = 0;
        for (int k = span; k < span + degree; ++k) sum += ways[k];
        spline->knots[i] = span == 0 ? 0 : span == spans ? ways.back() : sum / degree;
    }
    for (int i = 0; i < count; ++i) {
        std::copy_n(points[i].data(), 3, spline->cv(i));
        spline->cv(i)[3] = 1;
    }
    return spline;
}

zq_spline* MO_bs_linear_from_cpl(const zq_cpl& points, int parameter) {
    if (points.count() < 2 || parameter < 1 || parameter >= points.dim) return nullptr;
    // Equal neighbours are refused too, as they would make an empty span; so are values that are
    // not numbers.
    for (int i = 1; i < points.count(); ++i)
        if (!(points.point(i)[parameter] > points.point(i - 1)[parameter])) return nullptr;
    // The number of the parameter's coordinate is also the dimension: the coordinates before it
    // are kept, those after it are dropped.
    zq_spline* line =
        zq_bld_bs(parameter, nullptr, nullptr, points.count() == 2, 1, points.count() - 1, 0, ZQ_FORM_OPEN);
    if (!line) return nullptr;
    for (int i = 0; i < points.count(); ++i) {
        std::copy_n(points.point(i), line->dim, line->cv(i));
        line->knots[i] = points.point(i)[parameter];
    }
    return line;
}

zq_spline* MO_bs_arc_length_param(const zq_spline* curve, double tolerance) {
    zq_spline* even;
    // A polyline stays one, so that it keeps its corners; anything else becomes cubic.
    AM_curvature_rebuild(curve, &even, {curve && curve->degree == 1 ? 1 : 3, 0, tolerance});
    zq_bs_chv_ln01(even);
    return even;
}

zq_spline* MC_cubic_slope_function(double slopeAtEnd, double slopeAtStart) {
    // At its ends a cubic in this form has three times the difference of its outer two values as
    // slope, hence the thirds. Slopes of 0 give 0, 0, 1, 1, a soft step; slopes of 1 give the
    // straight line. The slope at the end is the first argument, but the third value.
    const double knots[] = {0, 1}, values[] = {0, slopeAtStart / 3, 1 - slopeAtEnd / 3, 1};
    return zq_bs_data(1, 3, 1, 0, knots, values);
}
