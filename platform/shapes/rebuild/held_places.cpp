#include "shapes/rebuild/held_places.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/basis.h"

using Eigen::MatrixXd;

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
    if (moving < orders) return false;
    int first = 0;  // those that matter most at the place
    for (int i = 1; i + moving <= count; ++i)
        if (basis.row(0).segment(i, moving).sum() > basis.row(0).segment(first, moving).sum() + 1e-12)
            first = i;
    const MatrixXd moves = basis.middleCols(first, moving).completeOrthogonalDecomposition().solve(off);
    const bool isMet = moves.allFinite() &&
                       (basis.middleCols(first, moving) * moves - off).norm() <= 1e-9 * (1 + off.norm());
    if (!isMet) return false;
    for (int i = 0; i < moving; ++i) {
        for (int same = (span + first + i) % around; same < curve.cvCount(); same += around) {
            double* cv = curve.cv(same);
            const double weight = curve.weightOf(cv);
            for (int c = 0; c < 3; ++c) cv[c] += weight * moves(i, c);
        }
    }
    zq_boxdel(&curve);
    return true;
}
