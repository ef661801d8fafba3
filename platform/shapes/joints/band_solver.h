// Linear equations in which only neighbours have something to do with each other.
#pragma once
#include <algorithm>
#include <vector>

class BandSolver {
 public:
    struct Entry {
        int row, column;
        double value;
    };

    /// Entries in the same place add up. False when the equations have no solution, or many.
    bool setEquations(int rows, std::vector<Entry> entries);
    int rows() const { return m_rows; }
    /// One right side, or three at once: their numbers for a row stand together.
    std::vector<double> solve(std::vector<double> right) const;

 private:
    double* row(int i) { return &m_factors[static_cast<size_t>(i) * m_stride + m_reach - i]; }
    const double* row(int i) const { return &m_factors[static_cast<size_t>(i) * m_stride + m_reach - i]; }
    int endOf(int i) const { return std::min(m_rows, i + 2 * m_reach + 1); }
    bool factor();
    template <int sides>
    void substitute(double* right) const;
    template <int sides>
    std::vector<double> solveSides(std::vector<double> right) const;

    int m_rows = 0, m_reach = 0, m_stride = 0;
    std::vector<Entry> m_entries;
    /// Of each row what lies up to `reach` to the left and twice that to the right.
    std::vector<double> m_factors;
    std::vector<int> m_pivots;
};
