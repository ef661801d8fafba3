/*
 * Fills Pascal's triangle once, at the first call; later calls only hand out pointers into its
 * rows.
 */
#include "nurbs/numbers/bezier_weights.h"

#include <array>

namespace nurbs {

const double* binomials(int n) {
    static constexpr int kRows = 2 * kMaxDegree + 1;
    static const auto table = [] {
        std::array<std::array<double, kRows>, kRows> rows{};
        for (int i = 0; i < kRows; ++i) {
            rows[i][0] = 1;
            // At j = i the zero-filled entry above adds nothing, so the row ends in 1.
            for (int j = 1; j <= i; ++j) rows[i][j] = rows[i - 1][j - 1] + rows[i - 1][j];
        }
        return rows;
    }();
    return table[n].data();
}

}  // namespace nurbs
