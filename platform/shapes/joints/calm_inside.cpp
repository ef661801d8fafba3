/*
 * Reduces a quadratic form over many points to its first few by block elimination. The constructor
 * factors the block of the points inside and subtracts their share from the block of the others.
 * Then pulls() brings a right side down to the others, and follow() takes the moves solved from it
 * back to all points, so both need the same pulls on all points.
 */
#include "shapes/joints/calm_inside.h"

#include <algorithm>
#include <limits>

using Eigen::Matrix3Xd;
using Eigen::MatrixXd;

CalmInside::CalmInside(const Form& whole, int others)
    : m_between(whole.bottomLeftCorner(whole.rows() - others, others)),
      m_form(whole.topLeftCorner(others, others).triangularView<Eigen::Upper>()) {
    const Eigen::Index inside = m_between.rows();
    // With no points inside nothing is factored, so solve() has to return before it asks for the
    // factor's state.
    if (inside == 0) return;
    constexpr double kRounding = 1e-14;
    // Scales the diagonal up by a hair before factoring, so that rounding is less likely to make a
    // pivot negative.
    m_inside.setShift(0, 1 + kRounding);
    m_inside.compute(whole.bottomRightCorner(inside, inside));
    if (m_inside.info() != Eigen::Success) return;
    const Form lower = m_inside.matrixL(), between = m_inside.permutationP() * m_between;
    // A few columns at once, in rows that lie together, stay in the cache.
    constexpr int kColumns = 64;
    using Rows = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
    MatrixXd halves(inside, others);
    for (int first = 0; first < others; first += kColumns) {
        const int count = std::min(kColumns, others - first);
        Rows part = between.middleCols(first, count);
        for (int i = 0; i < inside; ++i) {
            // Columns of the lower factor start with their diagonal entry: divide by it, then
            // clear the rows below.
            Form::InnerIterator below(lower, i);
            part.row(i) /= below.value();
            for (++below; below; ++below) part.row(below.row()) -= below.value() * part.row(i);
        }
        halves.middleCols(first, count) = part;
    }
    MatrixXd form = m_form;
    form.selfadjointView<Eigen::Upper>().rankUpdate(halves.transpose(), -1);
    m_form = form.sparseView();
}

Matrix3Xd CalmInside::solve(const Matrix3Xd& right) const {
    if (right.cols() == 0) return right;
    if (m_inside.info() != Eigen::Success)
        return Matrix3Xd::Constant(3, right.cols(), std::numeric_limits<double>::quiet_NaN());
    return m_inside.solve(right.transpose()).transpose();
}

Matrix3Xd CalmInside::pulls(const Matrix3Xd& all) const {
    return all.leftCols(m_form.cols()) - solve(all.rightCols(m_between.rows())) * m_between;
}

Matrix3Xd CalmInside::follow(const Matrix3Xd& pulls, const Matrix3Xd& moves) const {
    Matrix3Xd all(3, pulls.cols());
    // The inside is where its own pulls and those passed on by the moves cancel.
    all << moves, -solve(pulls.rightCols(m_between.rows()) + moves * m_between.transpose());
    return all;
}
