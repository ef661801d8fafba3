// Each section is one polynomial: it has the place, direction and bend of the exact one at both ends. Its curvature is off an even growth
// by 0.4 % when it turns by 30 degrees, by 4 % at 90.
#include "shapes/sweeps/accelerated.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/joints/joints.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A place of the ground, and the way in which the surface leaves it.
struct Leaving {
    double uv[2];
    Vector way;
};

class Ground {
 public:
    Ground(const zq_surface& surface, const zq_spline& uvCurve, const AcceleratedOptions& options)
        : m_surface(surface), m_curve(uvCurve), m_options(options) {}

    std::optional<Leaving> at(double t) const {
        double place[4], velocity[4];
        Point P;
        Vector u, v;
        if (zq_eval_bs_1(t, &m_curve, place, velocity) != 0) return std::nullopt;
        Leaving leaving{{place[0], place[1]}, {}};
        if (zq_eval2_1(place[0], place[1], &m_surface, P.data(), u.data(), v.data()) != 0)
            return std::nullopt;
        const Vector normal = cross(u, v);
        leaving.way = cross(normal, u * velocity[0] + v * velocity[1]);
        if (!leaving.way.normalize()) return std::nullopt;
        if (!m_options.isLeft) leaving.way = -leaving.way;
        return goBack(leaving) ? std::optional(leaving) : std::nullopt;
    }

 private:
    /// Straight on over the surface, against the way.
    bool goBack(Leaving& leaving) const {
        constexpr int kSteps = 16;
        const double step = -m_options.setback / kSteps;
        for (int i = 0; i < kSteps && step != 0; ++i) {
            double uv[2] = {leaving.uv[0], leaving.uv[1]};
            const auto slope = move(leaving.uv, leaving.way);
            if (!slope) return false;
            for (const int c : {0, 1}) uv[c] += step / 2 * (*slope)[c];  // half way tells how to go
            const auto middle = move(uv, leaving.way);
            if (!middle) return false;
            for (const int c : {0, 1}) leaving.uv[c] += step * (*middle)[c];
            Point P;
            Vector u, v;
            zq_eval2_1(leaving.uv[0], leaving.uv[1], &m_surface, P.data(), u.data(), v.data());
            Vector normal = cross(u, v);
            if (!normal.normalize()) return false;
            leaving.way -= normal * dot(normal, leaving.way);
            if (!leaving.way.normalize()) return false;
        }
        return true;
    }
    /// How parameters change along a way.
    std::optional<std::array<double, 2>> move(const double* uv, const Vector& way) const {
        Point P;
        Vector u, v;
        if (zq_eval2_1(uv[0], uv[1], &m_surface, P.data(), u.data(), v.data()) != 0) return std::nullopt;
        const double uu = dot(u, u), mixed = dot(u, v), vv = dot(v, v), det = uu * vv - mixed * mixed;
        if (!(det > 1e-18 * uu * vv)) return std::nullopt;
        const double a = dot(u, way), b = dot(v, way);
        return std::array{(a * vv - b * mixed) / det, (b * uu - a * mixed) / det};
    }

    const zq_surface& m_surface;
    const zq_spline& m_curve;
    const AcceleratedOptions& m_options;
};

/// In its own plane: along the way, and towards the normal.
struct Flat {
    double x = 0, y = 0;
};
/// Control points of the section that starts with this bend, and gains so much of it by length.
std::array<Flat, 6> sectionOf(double bend, double growth, double length) {
    const auto angle = [=](double s) { return (bend + growth * s / 2) * s; };
    Flat end;
    constexpr int kParts = 32;  // by Simpson's rule
    for (int i = 0; i <= kParts; ++i) {
        const double weight = (i == 0 || i == kParts ? 1 : i % 2 ? 4 : 2) * length / (3 * kParts);
        const double a = angle(length * i / kParts);
        end.x += weight * std::cos(a), end.y += weight * std::sin(a);
    }
    const double a = angle(length), last = (bend + growth * length) * length * length;
    const Flat second[] = {{0, bend * length * length}, {-last * std::sin(a), last * std::cos(a)}};
    std::array<Flat, 6> points;
    points[1] = {length / 5, 0};
    points[2] = {2 * points[1].x + second[0].x / 20, second[0].y / 20};
    points[5] = end;
    points[4] = {end.x - length * std::cos(a) / 5, end.y - length * std::sin(a) / 5};
    points[3] = {2 * points[4].x - end.x + second[1].x / 20, 2 * points[4].y - end.y + second[1].y / 20};
    return points;
}

}  // namespace

Accelerated MO_accelerated_surface(const zq_surface& surface, const zq_spline& uvCurve,
                                   const AcceleratedOptions& options) {
    if (!nurbs::isSound(&uvCurve) || !(options.length > 0) || !std::isfinite(options.turn + options.setback))
        return {};
    const Ground ground(surface, uvCurve, options);
    const auto section = [&](double t, double* out) {
        const auto leaving = ground.at(t);
        const auto there = leaving ? groundOn(surface, leaving->uv, JointOrder::Curvature) : std::nullopt;
        if (!there) return false;
        const double bend = dot(there->height.second(leaving->way), leaving->way),
                     growth = 2 * options.turn / (options.length * options.length);
        for (const Flat& point : sectionOf(bend, growth, options.length))
            out =
                std::copy_n((there->place + leaving->way * point.x + there->normal * point.y).data(), 3, out);
        return true;
    };
    const ZqOwned<zq_spline> quintic(zq_bld_bs_kn(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
    Accelerated made;
    made.surface =
        fitSections({.section = *quintic, .at = section, .from = uvCurve.start(), .to = uvCurve.end()},
                    {options.gap, options.angle, options.curvature})
            .surface;
    if (!made.surface) return {};

    if (options.setback == 0) {
        made.start.reset(zq_copy(&uvCurve));
    } else {
        nurbs::FittedFunction function;
        function.value = [&](double t, double* out) {
            const auto leaving = ground.at(t);
            if (leaving) std::copy_n(leaving->uv, 2, out);
            return leaving.has_value();
        };
        function.from = uvCurve.start(), function.to = uvCurve.end(), function.size = function.dim = 2;
        const double size =
            std::hypot(surface.u.end() - surface.u.start(), surface.v.end() - surface.v.start());
        auto fitted = nurbs::fitFunction(function, 1e-7 * size);
        if (!fitted) return {};
        made.start.reset(nurbs::asSpline(std::move(*fitted)));
    }
    AcceleratedOptions further = options;
    further.setback += 0.01 * options.length;
    if (const auto behind = Ground(surface, uvCurve, further).at((uvCurve.start() + uvCurve.end()) / 2))
        std::copy_n(behind->uv, 2, made.behind);
    return made;
}
