// Each section is one polynomial: it has the place, direction and bend of the exact one at both ends. On flat ground its curvature is off
// an even growth by 0.1 % when it turns by 30 degrees, by 0.6 % at 90, and its length by 0.004 %.
#include "shapes/sweeps/accelerated.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/standstills.h"
#include "shapes/joints/joints.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Leaving {
    JointGround ground;
    Vector way;  ///< of length 1
};

/// In a section's own plane: along the way, and towards the normal.
using Flat = Eigen::Vector2d;

/// The exact section, as long as 1: it starts with this bend, and gains so much of it.
struct Growing {
    double bend, growth;

    Flat wayAt(double s) const {
        const double angle = (bend + growth * s / 2) * s;
        return {std::cos(angle), std::sin(angle)};
    }
    /// Where it is after each quarter.
    std::array<Flat, 4> quarters() const {
        constexpr double kPlaces[] = {0.046910077030668, 0.230765344947158, 0.5, 0.769234655052842,
                                      0.953089922969332},
                         kWeights[] = {0.118463442528095, 0.239314335249683, 0.284444444444444,
                                       0.239314335249683, 0.118463442528095};  // Gauss's
        std::array<Flat, 4> places;
        Flat place = Flat::Zero();
        for (int i = 0; i < 4; ++i) {
            for (int k = 0; k < 5; ++k) place += kWeights[k] / 4 * wayAt((i + kPlaces[k]) / 4);
            places[i] = place;
        }
        return places;
    }
};

/// Control points. Sections that leave the ends as the exact one does differ in their speed there, and in how that grows: these come
/// next to it in between.
std::array<Flat, 6> sectionOf(const Growing& exact) {
    const std::array<Flat, 4> quarters = exact.quarters();
    const Flat along[] = {exact.wayAt(0), exact.wayAt(1)};
    Flat bends[2];
    for (const int end : {0, 1})
        bends[end] = (exact.bend + end * exact.growth) / 20 * Flat(-along[end].y(), along[end].x());
    const auto pointsWith = [&](const Eigen::Vector4d& speeds) {
        std::array<Flat, 6> points{Flat::Zero()};
        points[5] = quarters[3];
        for (const int end : {0, 1}) {
            const int first = end ? 5 : 0, step = end ? -1 : 1;
            const double speed = speeds[2 * end], growth = speeds[2 * end + 1];
            points[first + step] = points[first] + step * speed / 5 * along[end];
            points[first + 2 * step] = 2 * points[first + step] - points[first] + speed * speed * bends[end] +
                                       growth / 20 * along[end];
        }
        return points;
    };
    constexpr double kShares[3][6] = {{243, 405, 270, 90, 15, 1},  // Bernstein's, times 1024
                                      {32, 160, 320, 320, 160, 32},
                                      {1, 15, 90, 270, 405, 243}};
    const Eigen::Vector4d even(1, 0, 1, 0);
    const std::array<Flat, 6> points = pointsWith(even);
    Eigen::Matrix<double, 6, 4> changes;
    Eigen::Matrix<double, 6, 1> off;
    for (int i = 0; i < 3; ++i) {
        Flat left = quarters[i];
        for (int k = 0; k < 6; ++k) left -= kShares[i][k] / 1024 * points[k];
        off.segment<2>(2 * i) = left;
        for (const int end : {0, 1}) {
            const double second = kShares[i][end ? 4 : 1] / 1024, third = kShares[i][end ? 3 : 2] / 1024;
            changes.block<2, 1>(2 * i, 2 * end) =
                (end ? -1 : 1) * (second + 2 * third) / 5 * along[end] + 2 * third * bends[end];
            changes.block<2, 1>(2 * i, 2 * end + 1) = third / 20 * along[end];
        }
    }
    const Eigen::Vector4d better = (changes.transpose() * changes).ldlt().solve(changes.transpose() * off);
    return pointsWith(even + better);
}

}  // namespace

ZqOwned<zq_surface> MO_accelerated_surface(const zq_surface& ground, const zq_spline& uvCurve,
                                           const AcceleratedOptions& options) {
    if (!nurbs::isSound(&uvCurve) || !(options.length > 0) || !std::isfinite(options.turn)) return nullptr;
    const auto leavingAt = [&](double t) -> std::optional<Leaving> {
        double uv[4];
        if (zq_eval_bs_0(t, &uvCurve, uv) != 0) return std::nullopt;
        const auto there = groundOn(ground, uv, JointOrder::Curvature);
        if (!there) return std::nullopt;
        Vector way = cross(there->normal, nurbs::directionOn(ground, uvCurve, t));
        if (!way.normalize()) return std::nullopt;
        return Leaving{*there, options.isLeft ? way : -way};
    };
    const auto section = [&](double t, double* out) {
        const auto leaving = leavingAt(t);
        if (!leaving) return false;
        const auto& [there, way] = *leaving;
        const double length = options.length, bend = length * dot(there.height.second(way), way);
        for (const Flat& point : sectionOf({bend, 2 * options.turn}))
            out = std::copy_n((there.place + length * (point.x() * way + point.y() * there.normal)).data(), 3,
                              out);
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
