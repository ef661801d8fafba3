// A curve passed at an even speed: its places by the way along it.
#pragma once
#include <optional>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"

class EvenSpeed {
 public:
    /// The curve has to be sound and to live as long.
    explicit EvenSpeed(const zq_spline& curve);

    double length() const { return m_ways.back(); }
    /// The curve's parameter at a way. It changes smoothly where the curve does, and is right to a thousandth of a span.
    double parameterAt(double way) const;
    /// Where the curve's inner knots lie.
    const std::vector<double>& joints() const { return m_joints; }

    /// The curve's shape within the tolerance, over the way along it, with its end tangents. `degree` 1 is a polyline.
    /// Nothing where that takes more spans, or the curve has no length.
    std::optional<nurbs::Polygon> fit(int degree, double tolerance, int mostSpans) const;

 private:
    /// The parameter on a stretch as a polynomial of the way's share in it.
    struct Stretch {
        double coefficients[6];
    };
    void addStretch(double from, double to, double length, int depth = 0);

    const nurbs::SplineView m_curve;
    std::vector<Stretch> m_stretches;
    std::vector<double> m_ways{0}, m_joints;
};
