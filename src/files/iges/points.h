// Control points as files have them: the kernel keeps them multiplied by their weights.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace iges {

/// Of a spline or surface, out of their weights. Flat curves lie in the plane z = 0.
template <class Record>
std::vector<double> pointsOf(const Record& record, int dim = 3) {
    const auto stride = static_cast<size_t>(record.stride());
    std::vector<double> points;
    points.reserve(record.cvs.size() / stride * dim);
    for (size_t at = 0; at + stride <= record.cvs.size(); at += stride) {
        const double* cv = &record.cvs[at];
        const double weight = record.weightOf(cv);
        for (int c = 0; c < dim; ++c) points.push_back(c < record.dim ? cv[c] / weight : 0);
    }
    return points;
}

/// Of a matrix whose rows are points, with the translation in the last one: files have it the other way round.
inline std::array<double, 12> rowsOf(const double (*matrix)[4]) {
    std::array<double, 12> rows;
    for (int i = 0; i < 12; ++i) rows[i] = matrix[i % 4][i / 4];
    return rows;
}

/// With the outermost ones, which the kernel leaves out.
inline std::vector<double> knotsOf(const std::vector<double>& knots) {
    std::vector<double> all{knots.front()};
    all.reserve(knots.size() + 2);
    all.insert(all.end(), knots.begin(), knots.end());
    all.push_back(knots.back());
    return all;
}

class Weights {
 public:
    template <class Record>
    explicit Weights(const Record& record) : m_all(record.cvs.size() / record.stride(), 1) {
        if (!record.rational) return;
        for (size_t i = 0; i < m_all.size(); ++i) m_all[i] = record.cvs[i * record.stride() + record.dim];
        // What only rounding tells from 1 is 1.
        constexpr double kRounding = 1e-13;
        m_areOne = std::ranges::all_of(m_all, [](double w) { return std::abs(w - 1) <= kRounding; });
        if (m_areOne) std::ranges::fill(m_all, 1);
    }
    const std::vector<double>& all() const { return m_all; }
    bool areOne() const { return m_areOne; }

 private:
    std::vector<double> m_all;
    bool m_areOne = true;
};

}  // namespace iges
