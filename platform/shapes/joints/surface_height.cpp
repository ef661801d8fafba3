/*
 * Describes a surface near a place by its height over a plane through it: the second and third
 * derivatives there. SurfaceHeight::around samples the surface, fits a polynomial to the heights
 * and repeats that in a smaller range; only if both agree on the bend does it return a result.
 * second, third and strongest then work on the stored numbers alone, without the surface.
 */
#include "shapes/joints/surface_height.h"

#include <Eigen/Dense>
#include <cmath>
#include <numbers>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"

using Eigen::Vector2d;
using Eigen::Vector3d;

namespace {

struct Range {
    double from, to;
    double at(double share) const { return std::lerp(from, to, share); }
};

/// From the place into the surface, as far as it is one polynomial.
Range inwards(const zq_surface::Direction& d, double t) {
    // Narrows the domain to the nearest knots on both sides of t, then takes the longer side. With
    // knots 0, 2 and 10 and t = 3 that is 3 to 10. At the end of the domain nothing lies after t,
    // so the range runs backwards.
    double before = d.start(), after = d.end();
    for (const double knot : d.knots) {
        if (knot < t && knot > before) before = knot;
        if (knot > t && knot < after) after = knot;
    }
    return {t, after - t >= t - before ? after : before};
}

// For degree 7 that is 8 * 9 / 2 - 1 = 35 terms. The constant one is left out, as the height at
// the place itself is 0.
constexpr int kDegree = 7, kTerms = (kDegree + 1) * (kDegree + 2) / 2 - 1;

struct Fit {
    /// Makes the part of the plane in which it was sought as wide as long, about 1 each.
    Eigen::Matrix2d stretch;
    Eigen::VectorXd terms;  ///< the coefficients of x, y, xx, xy, yy, xxx and so on of what was stretched

    // Deriving xx twice gives the factor 2, while xy gives its coefficient once for each mixed
    // entry.
    Eigen::Matrix2d second() const {
        return Eigen::Matrix2d{{2 * terms[2], terms[3]}, {terms[3], 2 * terms[4]}};
    }
    // The polynomial is one of stretched coordinates, so the stretch comes in on both sides: with
    // 20 in each direction, 0.01 becomes 4.
    Eigen::Matrix2d bend() const { return stretch.transpose() * second() * stretch; }
};

/// The polynomial that is nearest to the surface within these parameters.
std::optional<Fit> fit(const zq_surface& surface, const Range& u, const Range& v, const Vector3d& place,
                       const Eigen::Matrix3d& axes) {
    // 196 samples for 35 terms, so the fit is a least squares one.
    constexpr int kSamples = 14;
    Eigen::Matrix3Xd points(3, kSamples * kSamples);
    for (int i = 0; i < points.cols(); ++i) {
        // Closer together towards the ends, as polynomials like it
        const auto share = [](int k) { return (1 - std::cos((k + 0.5) * std::numbers::pi / kSamples)) / 2; };
        double P[3];
        if (zq_eval_srf_0(u.at(share(i / kSamples)), v.at(share(i % kSamples)), &surface, P) != 0)
            return std::nullopt;
        points.col(i) = axes * (Vector3d(P[0], P[1], P[2]) - place);
    }
    const Eigen::Matrix2d spread = points.topRows<2>() * points.topRows<2>().transpose() / points.cols();
    Fit found;
    // With spread = L * L^T, the inverse of L gives the samples a mean square of 1 in both
    // directions. High powers of very small or uneven coordinates would make the equations hard to
    // solve.
    found.stretch = spread.llt().matrixL().solve(Eigen::Matrix2d::Identity());
    // Samples without any width can make the inverse infinite.
    if (!found.stretch.allFinite()) return std::nullopt;

    const Eigen::Matrix2Xd flat = found.stretch * points.topRows<2>();
    Eigen::MatrixXd powers(points.cols(), kTerms);
    // Terms 0 and 1 are linear, 2 to 4 quadratic, 5 to 8 cubic. Fit::second and the third
    // derivatives in around rely on this order.
    for (int column = 0, degree = 1; degree <= kDegree; ++degree)
        for (int k = 0; k <= degree; ++k, ++column)
            powers.col(column) = flat.row(0).array().pow(degree - k) * flat.row(1).array().pow(k);
    found.terms = powers.colPivHouseholderQr().solve(points.row(2).transpose());
    return found.terms.allFinite() ? std::optional(found) : std::nullopt;
}

}  // namespace

std::optional<SurfaceHeight> SurfaceHeight::around(const zq_surface& surface, const std::array<double, 2>& uv,
                                                   const std::array<bool, 2>& whole,
                                                   const qxLinear::Vector& up) {
    double P[3];
    if (zq_eval_srf_0(uv[0], uv[1], &surface, P) != 0) return std::nullopt;
    const Vector3d normal(up.data());
    Eigen::Matrix3d axes;
    // Any direction across `up` will do for the first axis. `up` has to be of unit length, or the
    // second axis and the heights would be scaled.
    axes.row(0) = normal.unitOrthogonal();
    axes.row(1) = normal.cross(axes.row(0).transpose());
    axes.row(2) = normal;
    const auto within = [&](double share) {
        const auto range = [&](const zq_surface::Direction& d, int k) {
            // A direction taken whole ignores the share. If both are, the two fits are the same
            // and the comparison below passes.
            if (whole[k]) return Range{d.start(), d.end()};
            const Range all = inwards(d, uv[k]);
            return Range{all.from, all.at(share)};
        };
        return fit(surface, range(surface.u, 0), range(surface.v, 1), Vector3d(P[0], P[1], P[2]), axes);
    };
    constexpr double kNear = 0.05, kNearer = 0.0125, kSettled = 0.1, kFlat = 1e-6;
    const auto near = within(kNear), nearer = within(kNearer);
    if (!near || !nearer) return std::nullopt;
    const Eigen::Matrix2d bend = near->bend(), change = nearer->bend() - bend;
    // A bend of norm 2 may change by about 0.2. The second term lets nearly flat surfaces pass,
    // where rounding alone would exceed a tenth of almost nothing.
    if (change.norm() > kSettled * bend.norm() + kFlat * near->stretch.norm()) return std::nullopt;

    const auto third = [&](double x, double y) {
        const Vector2d way = near->stretch * Vector2d(x, y);
        const double a = way[0], b = way[1];
        // Along a line the cubic terms grow with the cube of the distance, and the third
        // derivative of that is 6.
        return 6 * near->terms.segment<4>(5).dot(Eigen::Vector4d(a * a * a, a * a * b, a * b * b, b * b * b));
    };
    return SurfaceHeight(qxLinear::Vector(axes(0, 0), axes(0, 1), axes(0, 2)),
                         qxLinear::Vector(axes(1, 0), axes(1, 1), axes(1, 2)),
                         {bend(0, 0), bend(0, 1), bend(1, 1)},
                         SurfaceHeight::changesAlong(third(1, 0), third(0, 1), third(1, 1), third(1, -1)));
}

// Gets the mixed derivatives from those along the two diagonals. For 1, 2, 3, 4 the sum is 1 + 6 +
// 9 + 4 = 20 and the difference 1 - 6 + 9 - 4 = 0, so (20 - 0 - 8) / 6 = 2 and (20 + 0 - 2) / 6 =
// 3.
std::array<double, 4> SurfaceHeight::changesAlong(double x, double y, double sum, double difference) {
    return {x, (sum - difference - 2 * y) / 6, (sum + difference - 2 * x) / 6, y};
}

qxLinear::Vector SurfaceHeight::second(const qxLinear::Vector& way) const {
    // What `way` has along the normal drops out here. The product of the result with `way` is the
    // second derivative along it.
    const double x = dot(m_x, way), y = dot(m_y, way);
    return (m_bend[0] * x + m_bend[1] * y) * m_x + (m_bend[1] * x + m_bend[2] * y) * m_y;
}

qxLinear::Vector SurfaceHeight::third(const qxLinear::Vector& way) const {
    // `way` goes in twice, so doubling it makes the result four times as long.
    const double x = dot(m_x, way), y = dot(m_y, way);
    return (x * x * m_change[0] + 2 * x * y * m_change[1] + y * y * m_change[2]) * m_x +
           (x * x * m_change[1] + 2 * x * y * m_change[2] + y * y * m_change[3]) * m_y;
}

double SurfaceHeight::strongest() const {
    // The principal values are mean plus and minus the root. For 2, 0, -6 they are -2 + 4 and -2 -
    // 4, so the strongest is 6.
    const double mean = (m_bend[0] + m_bend[2]) / 2, half = (m_bend[0] - m_bend[2]) / 2;
    return std::abs(mean) + std::hypot(half, m_bend[1]);
}
