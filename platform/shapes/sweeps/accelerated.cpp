// Each section is one polynomial: it has the place, direction and bend of the exact one at both ends. Its curvature is off an even growth
// by 0.4 % when it turns by 30 degrees, by 4 % at 90.
#include "shapes/sweeps/accelerated.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/joints/joints.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Leaving {
    JointGround ground;
    Vector way;  ///< of length 1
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

ZqOwned<zq_surface> MO_accelerated_surface(const zq_surface& ground, const zq_spline& uvCurve,
                                           const AcceleratedOptions& options) {
    if (!nurbs::isSound(&uvCurve) || !(options.length > 0) || !std::isfinite(options.turn)) return nullptr;
    const double growth = 2 * options.turn / (options.length * options.length);
    const auto leavingAt = [&](double t) -> std::optional<Leaving> {
        double uv[4], along[4];
        Point P;
        Vector u, v;
        if (zq_eval_bs_1(t, &uvCurve, uv, along) != 0 ||
            zq_eval2_1(uv[0], uv[1], &ground, P.data(), u.data(), v.data()) != 0)
            return std::nullopt;
        const auto there = groundOn(ground, uv, JointOrder::Curvature);
        Vector way = cross(cross(u, v), u * along[0] + v * along[1]);
        if (!there || !way.normalize()) return std::nullopt;
        return Leaving{*there, options.isLeft ? way : -way};
    };
    const auto section = [&](double t, double* out) {
        const auto leaving = leavingAt(t);
        if (!leaving) return false;
        const auto& [there, way] = *leaving;
        const double bend = dot(there.height.second(way), way);
        for (const Flat& point : sectionOf(bend, growth, options.length))
            out = std::copy_n((there.place + way * point.x + there.normal * point.y).data(), 3, out);
        return true;
    };
    const auto start = leavingAt(uvCurve.start()), end = leavingAt(uvCurve.end());
    if (!start || !end) return nullptr;
    const bool isClosed = distance(start->ground.place, end->ground.place) <= options.gap &&
                          angle(start->way, end->way) <= options.angle &&
                          angle(start->ground.normal, end->ground.normal) <= options.angle;
    const ZqOwned<zq_spline> quintic(zq_bld_bs_kn(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
    const Sections sections{
        .section = *quintic, .at = section, .from = uvCurve.start(), .to = uvCurve.end(), .closed = isClosed};
    const Joint line = jointOn(ground, [&](double share, double* uv) {
        double place[4] = {};
        zq_eval_bs_0(std::lerp(uvCurve.start(), uvCurve.end(), share), &uvCurve, place);
        std::copy_n(place, 2, uv);
    });
    // An edge that winds about the line within the gap still leans to both sides.
    constexpr int kRounds = 4;
    JointDeviation asked{options.gap, options.angle, options.curvature};
    for (int round = 1;; ++round, asked.gap /= 3) {
        ZqOwned<zq_surface> made = fitSections(sections, asked).surface;
        if (!made || round == kRounds) return made;
        const double off = measureJoint(*made, {false, false}, line).angle;
        if (std::min(off, std::numbers::pi - off) <= options.angle)
            return made;  // it may go back over the ground
    }
}
