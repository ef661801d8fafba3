// Weighted sums of four by four points. They make up most of a surface around an irregular corner.
#pragma once
#include <array>

#include "base/linear/points.h"

namespace qxDGA {

/// Each weight stands three times, once for each coordinate: so processors add several at a time.
class NetWeights {
 public:
    void set(int row, int column, double weight) {
        for (int c = 0; c < 3; ++c) m_rows[row][3 * column + c] = weight;
    }
    double at(int row, int column) const { return m_rows[row][3 * column]; }

    /// Each row of points begins so many behind the one before.
    qxLinear::Point sum(const qxLinear::Point* from, int stride) const {
        static_assert(sizeof(qxLinear::Point) == 3 * sizeof(double));
        double sums[12] = {};
        for (int row = 0; row < 4; ++row) {
            const double* points = from[stride * row].data();
            for (int i = 0; i < 12; ++i) sums[i] += m_rows[row][i] * points[i];
        }
        qxLinear::Point point;
        for (int c = 0; c < 3; ++c) point[c] = (sums[c] + sums[3 + c]) + (sums[6 + c] + sums[9 + c]);
        return point;
    }

 private:
    std::array<std::array<double, 12>, 4> m_rows = {};
};

}  // namespace qxDGA
