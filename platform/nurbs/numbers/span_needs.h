// Where a spline needs its spans, told by how it bends.
#pragma once
#include <algorithm>
#include <vector>

#include "nurbs/numbers/polygon.h"

namespace nurbs {

/// How many spans the parts of a spline take, up to a factor. The last derivative, of a cubic the third, is constant in each
/// span; how it jumps between them tells the next one, which the error goes by.
class SpanNeeds {
 public:
    /// Others have the `fixed` knots as well, so that it takes nothing to follow the jumps there.
    explicit SpanNeeds(const Polygon& polygon, const std::vector<double>& fixed = {});

    /// What passes through points that are somewhat off bends to and fro.
    bool isNoise() const { return 3 * m_turns > static_cast<int>(m_bounds.size()); }
    double whole() const { return m_sums.back(); }
    double upTo(double t) const { return between(m_bounds, m_sums, t); }
    double placeOf(double sum) const { return between(m_sums, m_bounds, sum); }

 private:
    static double between(const std::vector<double>& from, const std::vector<double>& to, double x) {
        const auto next = std::upper_bound(from.begin() + 1, from.end() - 1, x);
        const auto i = next - from.begin();
        return to[i - 1] + (to[i] - to[i - 1]) * (x - from[i - 1]) / (from[i] - from[i - 1]);
    }

    std::vector<double> m_bounds, m_sums{0.0};
    int m_turns = 0;
};

}  // namespace nurbs
