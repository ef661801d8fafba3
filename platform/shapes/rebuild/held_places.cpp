/*
 * Moves a few control points of a curve so that it takes a given place and derivatives at a
 * parameter. `MC_hold_place` writes this as linear equations for the moves, with a column for each
 * point and a row for each order. `keepSmooth` adds rows, and columns where needed, for smooth
 * joints that the moves would bend. The smallest moves are then solved for, and the curve is
 * changed only if they meet all the equations.
 */
#include "shapes/rebuild/held_places.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/basis.h"

using Eigen::MatrixXd;

namespace {

/// What is asked of control points, a column for each, and how much of it is missing.
struct Conditions {
    // Column i of `asked` belongs to points[i]. Its rows go with those of `off`, which has x, y
    // and z as columns.
    std::vector<int> points;
    MatrixXd asked, off;

    size_t columnOf(int point) {
        const auto known = std::ranges::find(points, point);
        if (known != points.end()) return known - points.begin();
        points.push_back(point);
        asked.conservativeResize(asked.rows(), asked.cols() + 1);
        // Zeros, so that the rows already there don't depend on the new point.
        asked.rightCols(1).setZero();
        return points.size() - 1;
    }
};

/// Where a curve can have a corner.
struct Joint {
    int before, at, behind;  ///< its control points
};

/// At knots that part it, and at the start of a ring.
std::vector<Joint> jointsOf(const zq_spline& curve, int around) {
    std::vector<Joint> joints;
    const int m = curve.degree, count = curve.cvCount();
    // As many equal knots as the degree put the curve onto a control point. With degree 3 and the
    // knots 0 0 0 1 1 1 2 2 2 this is point 3, between 2 and 4.
    for (int i = 1; i + 1 < count; ++i)
        if (curve.knots[i] == curve.knots[i + m - 1]) joints.push_back({i - 1, i, (i + 1) % around});
    const bool sharesEnds = curve.form != ZQ_FORM_PERIODIC && around < count;
    if (sharesEnds) joints.push_back({around - 1, 0, 1});
    return joints;
}

/// A joint that is smooth stays so: the points on both sides and the one between stay in line.
void keepSmooth(const zq_spline& curve, const Joint& joint, bool maySidesMove, Conditions& all) {
    const int points[] = {joint.before, joint.at, joint.behind};
    const auto moves = [&](int point) { return std::ranges::find(all.points, point) != all.points.end(); };
    if (std::ranges::none_of(points, moves)) return;
    const qxLinear::Point place = nurbs::controlPoint(curve, joint.at);
    const qxLinear::Vector in = place - nurbs::controlPoint(curve, joint.before),
                           out = nurbs::controlPoint(curve, joint.behind) - place;
    constexpr double kSmooth = 1e-3;
    // The cross product over both lengths is the sine of the angle, so up to about 0.06 degrees
    // count as smooth. Corners and coinciding points ask for nothing.
    if (dot(in, out) <= 0 || cross(in, out).length() > kSmooth * in.length() * out.length()) return;
    for (const int point : points)
        if (maySidesMove || point == joint.at) all.columnOf(point);
    // Both legs have to change in the ratio of their lengths. With legs of 2 and 4 the shares are
    // 2, -3 and 1: if the joint moves by 1 and the point before it stays, the one behind moves by
    // 3. Points without a column count as still.
    const double ratio = out.length() / in.length(), shares[] = {ratio, -1 - ratio, 1};
    const Eigen::Index row = all.asked.rows();
    all.asked.conservativeResize(row + 1, Eigen::NoChange), all.asked.row(row).setZero();
    all.off.conservativeResize(row + 1, Eigen::NoChange), all.off.row(row).setZero();
    for (const int i : {0, 1, 2})
        if (moves(points[i])) all.asked(row, Eigen::Index(all.columnOf(points[i]))) = shares[i];
}

/// Those beside the place, and then their neighbours, which come into it where the degree is 2.
void keepSmooth(const zq_spline& curve, int around, Conditions& all) {
    if (curve.degree < 2) return;
    std::vector<Joint> joints = jointsOf(curve, around);
    const std::vector<int> moving = all.points;
    const auto isBeside = [&](const Joint& joint) {
        return std::ranges::any_of(std::array{joint.before, joint.at, joint.behind}, [&](int point) {
            return std::ranges::find(moving, point) != moving.end();
        });
    };
    // Joints that touch the first points may take in both their sides. The others may only add
    // their middle, so the change doesn't run on along the curve.
    const auto others = std::ranges::stable_partition(joints, isBeside);
    for (auto joint = joints.begin(); joint != joints.end(); ++joint)
        keepSmooth(curve, *joint, joint < others.begin(), all);
}

}  // namespace

bool MC_hold_place(zq_spline& curve, double t, std::span<const qxLinear::Vector> asked, int mostPoints) {
    const int orders = static_cast<int>(asked.size()), m = curve.degree;
    if (!nurbs::isSound(&curve) || curve.dim != 3 || curve.rational < 0 || orders == 0 || orders > 3 ||
        orders > m + 1)
        return false;
    t = std::clamp(t, curve.start(), curve.end());
    const int span = nurbs::findSpan(curve.knots.data(), m, curve.spans, t);
    double table[3 * (nurbs::kMaxDegree + 1)];
    nurbs::basisDerivatives(curve.knots.data(), m, span, t, orders - 1, table);
    MatrixXd basis(orders, m + 1);
    for (int k = 0; k < orders; ++k)
        for (int i = 0; i <= m; ++i) basis(k, i) = table[k * (m + 1) + i] * curve.weight(span + i);
    if (curve.rational) {  // basis functions are quotients then
        const Eigen::VectorXd w = basis.rowwise().sum();
        constexpr int choose[3][3] = {{1}, {1, 1}, {1, 2, 1}};
        for (int k = 0; k < orders; ++k) {
            // The quotient rule: each row needs the finished ones of lower order, so they go
            // upwards. The sums in `w` have to be taken before the rows change.
            for (int j = 1; j <= k; ++j) basis.row(k) -= choose[k][j] * w[j] * basis.row(k - j);
            basis.row(k) /= w[0];
        }
    }
    MatrixXd off(orders, 3);
    for (int k = 0; k < orders; ++k) {
        Eigen::RowVector3d now = Eigen::RowVector3d::Zero();
        for (int i = 0; i <= m; ++i) {
            const double* cv = curve.cv(span + i);
            now += basis(k, i) * Eigen::Map<const Eigen::RowVector3d>(cv) / curve.weightOf(cv);
        }
        off.row(k) = Eigen::Map<const Eigen::RowVector3d>(asked[k].data()) - now;
    }
    // Of a short ring the last ones are the first ones again.
    const int around = nurbs::pointsAround(curve), count = std::min(m + 1, around);
    for (int i = count; i <= m; ++i) basis.col(i - around) += basis.col(i);
    const int moving = std::min(mostPoints, count);
    // There have to be at least as many free points as conditions.
    if (moving < orders) return false;
    int first = 0;  // those that matter most at the place
    // In the middle of an even cubic span the values are 1/48, 23/48, 23/48 and 1/48, so if two
    // may move, it is the middle ones. The 1e-12 gives ties to the first group, whatever the
    // rounding.
    for (int i = 1; i + moving <= count; ++i)
        if (basis.row(0).segment(i, moving).sum() > basis.row(0).segment(first, moving).sum() + 1e-12)
            first = i;
    Conditions all{{}, basis.middleCols(first, moving), off};
    for (int i = 0; i < moving; ++i) all.points.push_back((span + first + i) % around);
    keepSmooth(curve, around, all);
    // This gives the smallest moves where many would do, but only the nearest miss where none
    // does. So the result is checked before the curve is touched.
    const MatrixXd moves = all.asked.completeOrthogonalDecomposition().solve(all.off);
    const bool isMet =
        moves.allFinite() && (all.asked * moves - all.off).norm() <= 1e-9 * (1 + all.off.norm());
    if (!isMet) return false;
    for (size_t i = 0; i < all.points.size(); ++i) {
        // The repeated points of a ring have to move along with the first ones. Coordinates are
        // stored times their weight: at a weight of 0.5, a move of 2 adds 1.
        for (int same = all.points[i]; same < curve.cvCount(); same += around) {
            double* cv = curve.cv(same);
            const double weight = curve.weightOf(cv);
            for (int c = 0; c < 3; ++c) cv[c] += weight * moves(i, c);
        }
    }
    // The box belongs to the old control points.
    zq_boxdel(&curve);
    return true;
}
