#include "shapes/joints/band_solver.h"

#include <algorithm>
#include <cmath>

bool BandSolver::setEquations(int rows, std::vector<Entry> entries) {
    m_rows = rows;
    m_entries = std::move(entries);
    m_reach = 0;
    for (const Entry& e : m_entries) m_reach = std::max(m_reach, std::abs(e.row - e.column));
    m_stride = 3 * m_reach + 1;  // exchanged rows reach farther
    m_factors.assign(static_cast<size_t>(rows) * m_stride, 0);
    for (const Entry& e : m_entries) row(e.row)[e.column] += e.value;
    return factor();
}

/// Gauss elimination, with the largest pivot below. What was subtracted stays where it made a zero.
bool BandSolver::factor() {
    m_pivots.resize(m_rows);
    for (int i = 0; i < m_rows; ++i) {
        const int below = std::min(m_rows, i + m_reach + 1), end = endOf(i);
        int pivot = i;
        for (int k = i + 1; k < below; ++k)
            if (std::abs(row(k)[i]) > std::abs(row(pivot)[i])) pivot = k;
        m_pivots[i] = pivot;
        double* const upper = row(i);
        if (pivot != i) std::swap_ranges(upper + i, upper + end, row(pivot) + i);
        if (!(std::abs(upper[i]) > 0)) return false;
        for (int k = i + 1; k < below; ++k) {
            double* const lower = row(k);
            if (lower[i] == 0) continue;
            const double share = lower[i] /= upper[i];
            for (int j = i + 1; j < end; ++j) lower[j] -= share * upper[j];
        }
    }
    return true;
}

void BandSolver::substitute(Eigen::MatrixXd& right) const {
    for (int i = 0; i < m_rows; ++i) {
        if (m_pivots[i] != i) right.row(i).swap(right.row(m_pivots[i]));
        for (int k = i + 1; k < std::min(m_rows, i + m_reach + 1); ++k)
            if (const double share = row(k)[i]; share != 0) right.row(k) -= share * right.row(i);
    }
    for (int i = m_rows - 1; i >= 0; --i) {
        const double* const upper = row(i);
        for (int j = i + 1; j < endOf(i); ++j)
            if (upper[j] != 0) right.row(i) -= upper[j] * right.row(j);
        right.row(i) /= upper[i];
    }
}

Eigen::MatrixXd BandSolver::solve(const Eigen::MatrixXd& right) const {
    Eigen::MatrixXd found = right, left = right;
    substitute(found);
    for (const Entry& e : m_entries) left.row(e.row) -= e.value * found.row(e.column);
    substitute(left);
    return found + left;  // with what rounding had left
}
