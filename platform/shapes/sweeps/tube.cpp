/*
 * Lays a round tube about a curve from circular sections whose radius a callback gives. The curve
 * is first probed span by span, and one place where the ball doesn't fit ends the work with an
 * empty result. After that a unit circle, scaled and shifted for each parameter, goes through the
 * corner handling, which supplies both the sections and the rail for the fit. The same ball
 * computation serves the probing and the sections, so both see the same radius and growth.
 */
#include "shapes/sweeps/tube.h"

#include <cmath>
#include <vector>

#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/sweeps/corner_sections.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The ball touches the tube beside its own middle where it grows.
struct Ball {
    double radius = 0, growth = 0;  ///< by length
    bool fits = false;
};

Ball ballAt(const zq_spline& rail, const std::function<double(double)>& radius, double t) {
    Point place;
    Vector first, second;
    zq_eval_bs_2(t, &rail, place.data(), first.data(), second.data());
    const double step = 1e-5 * (rail.end() - rail.start()), speed = first.length();
    const double from = std::max(t - step, rail.start()), to = std::min(t + step, rail.end());
    Ball ball{radius(t), 0, false};
    // Without speed there is neither a direction nor a bend to divide by; the ball then counts as
    // not fitting.
    if (!(speed > 0)) return ball;
    Point before, behind;
    zq_eval_bs_0(from, &rail, before.data()), zq_eval_bs_0(to, &rail, behind.data());
    // At an end of the rail one of the two chords has length 0, and the difference becomes
    // one-sided.
    ball.growth = (radius(to) - radius(from)) / (distance(before, place) + distance(place, behind));
    const double bend = cross(first, second).length() / (speed * speed * speed);
    // At a growth of 1 the circle of contact would shrink to a point, and where bend times radius
    // reaches 1 the inner side would stand still. A radius of 2 thus needs a bend of less than
    // 0.4995.
    ball.fits = ball.radius > 0 && std::abs(ball.growth) < 0.99 && bend * ball.radius < 0.999;
    return ball;
}

}  // namespace

SectionFit MO_tube_surface(const zq_spline& rail, const std::function<double(double t)>& radius,
                           const TubeOptions& options) {
    if (!nurbs::isSound(&rail) || rail.dim != 3 || rail.rational < 0) return {};
    constexpr int kLooks = 8;  // within each span: knots may be corners
    const double* knot = rail.knots.data() + rail.degree - 1;
    for (int i = 0; i < rail.spans; ++i)
        for (int k = 0; k < kLooks && knot[i + 1] > knot[i]; ++k)
            if (!ballAt(rail, radius, std::lerp(knot[i], knot[i + 1], (k + 0.5) / kLooks)).fits) return {};

    const double centre[3] = {}, up[] = {0, 0, 1};
    const ZqOwned<zq_spline> circle(zq_bs_cir_CrN(centre, 1, up));
    const RailFrames frames(rail);
    double reach = 0;
    // Outer knots may lie beyond the curve's ends, where the radius isn't to be asked for.
    for (const double t : rail.knots)
        reach = std::max(reach, radius(std::clamp(t, rail.start(), rail.end())));
    const RailCorners corners(rail, [&](double t, nurbs::Side side) { return frames.at(t, side); }, {reach});
    const auto pointsAt = [&](double t) {
        const Ball ball = ballAt(rail, radius, t);
        // Radius 2 and growth 0.5 give a circle of about 1.732, set back by 1: its points are
        // still 2 from the middle.
        const double around = ball.radius * std::sqrt(std::max(0.0, 1 - ball.growth * ball.growth));
        std::vector<Vector> points;
        for (int i = 0; i < circle->cvCount(); ++i) {
            // Control points come multiplied by their weights, so these are divided out before
            // scaling.
            const double *cv = circle->cv(i), weight = circle->weight(i);
            points.emplace_back(around * cv[0] / weight, around * cv[1] / weight, -ball.radius * ball.growth);
        }
        return points;
    };
    const CornerSections along(corners, *circle, pointsAt, options.tolerance);
    const auto section = [&](double t, double* out) {
        along.at(t, out);
        return true;
    };
    const double start = rail.start(), end = rail.end();
    const ZqOwned<zq_spline> oneSpan(zq_bld_bs_kn(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
    if (options.isSingleSpan && zq_bs_chv_ln(oneSpan.get(), start, end) != 0) return {};
    Sections sections{.section = along.section(),
                      .at = section,
                      .from = start,
                      .to = end,
                      .closed = corners.isEndless(),
                      .rail = &along.rail()};
    if (options.isSingleSpan) sections.closed = false, sections.rail = oneSpan.get();
    if (options.isSingleSpan) return fitSections(sections, {.gap = options.tolerance}, 1);
    SectionFit tube = fitSmoothly(sections, options.tolerance);
    constexpr int kAround = 16;
    // The probing looked at one place at a time; this looks at the finished surface.
    if (tube.surface && foldsAlong(*tube.surface, along.rail(), kAround)) return {};
    return tube;
}
