/*
 * Solves linear equations whose entries lie near the diagonal, for one or three right sides at
 * once. `setEquations` has to come first and succeed: it factors the matrix in place into a band
 * of its own, which `solve` then only reads, so one factoring serves many right sides. The entries
 * are kept as well, since each solution is improved once against them.
 */
#include "shapes/joints/band_solver.h"

#include <algorithm>
#include <cmath>
#include <utility>

bool BandSolver::setEquations(int rows, std::vector<Entry> entries) {
    m_rows = rows;
    m_entries = std::move(entries);
    m_reach = 0;
    for (const Entry& e : m_entries) m_reach = std::max(m_reach, std::abs(e.row - e.column));
    // A pivot row can come from m_reach rows below and bring entries up to 2 * m_reach right of
    // the diagonal. With m_reach to the left and the diagonal itself, a reach of 2 needs 7 places.
    m_stride = 3 * m_reach + 1;  // exchanged rows reach farther
    m_factors.assign(static_cast<size_t>(rows) * m_stride, 0);
    // Entries for the same place add up.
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
        // Only from column i on: the shares to the left stay in their rows, so `substitute` must
        // exchange at the same step as here, not all beforehand.
        if (pivot != i) std::swap_ranges(upper + i, upper + end, row(pivot) + i);
        // No usable pivot, zero or NaN: the matrix can't be solved, and the factors are left half
        // done.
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

// The right sides lie interleaved, `sides` values for each row. Forward through the shares first,
// then backward through the upper triangle.
template <int sides>
void BandSolver::substitute(double* right) const {
    const auto take = [right](int from, double share, int what) {
        for (int c = 0; c < sides; ++c) right[sides * from + c] -= share * right[sides * what + c];
    };
    for (int i = 0; i < m_rows; ++i) {
        if (const int pivot = m_pivots[i]; pivot != i)
            std::swap_ranges(&right[sides * i], &right[sides * i] + sides, &right[sides * pivot]);
        for (int k = i + 1; k < std::min(m_rows, i + m_reach + 1); ++k)
            if (const double share = row(k)[i]; share != 0) take(k, share, i);
    }
    for (int i = m_rows - 1; i >= 0; --i) {
        const double* const upper = row(i);
        for (int j = i + 1; j < endOf(i); ++j)
            if (upper[j] != 0) take(i, upper[j], j);
        for (int c = 0; c < sides; ++c) right[sides * i + c] /= upper[i];
    }
}

template <int sides>
std::vector<double> BandSolver::solveSides(std::vector<double> right) const {
    std::vector<double> found = right;
    substitute<sides>(found.data());
    // `right` turns into what the solution leaves over, taken from the original entries because
    // the factors carry the rounding. Solving for that gives the correction.
    for (const Entry& e : m_entries)
        for (int c = 0; c < sides; ++c) right[sides * e.row + c] -= e.value * found[sides * e.column + c];
    substitute<sides>(right.data());
    for (size_t i = 0; i < found.size(); ++i) found[i] += right[i];  // what rounding had left
    return found;
}

// The size tells which: one value for each row, or else three.
std::vector<double> BandSolver::solve(std::vector<double> right) const {
    const bool isOne = right.size() == static_cast<size_t>(m_rows);
    return isOne ? solveSides<1>(std::move(right)) : solveSides<3>(std::move(right));
}
