// Splines as powers, span by span: the quickest way to many of their points.
#pragma once
#include <array>
#include <vector>

#include "nurbs/numbers/basis.h"
#include "tessellation/follow.h"

namespace qxTess {

/// Coordinates times their weight, and the weight.
using Weighted = std::array<double, 4>;

/// One direction of knots. What leads from control points to powers is worked out once for all that have them.
class SpanPowers {
 public:
    SpanPowers(const double* knots, int degree, int spans);

    /// Appends the polyline that follows the spline of these control points through a part of its domain. See `LineLimits`.
    void draw(const std::vector<Weighted>& cvs, double from, double to, double tolerance, int leastParts,
              std::vector<qxLinear::Point>& points) const;

 private:
    /// `put` gets what tells a point at a parameter, and the part's ends in that parameter.
    template <class Put>
    void inSpan(const std::vector<Weighted>& cvs, int span, double from, double to, const Put& put) const;
    /// Beyond this degree powers cancel each other out.
    static constexpr int kMostDegree = 15;

    const double* const m_knots;  ///< the end of span 0 is the one at the degree
    const int m_degree, m_spans;
    std::vector<double> m_tables;
};

}  // namespace qxTess
