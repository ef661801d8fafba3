// Space round an axis, rolled out: arcs about that are straight there, and what is turned is drawn out.
#pragma once
#include <Eigen/Core>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"

namespace curvenet {

class TurnedSpace {
 public:
    /// Nothing where the curve is no arc, or nearly straight.
    static std::optional<TurnedSpace> round(const zq_spline& arc, double tolerance);

    /// How arcs run there.
    static qxLinear::Vector way() { return {0, 1, 0}; }
    /// Nothing for what comes too near to the axis.
    ZqOwned<zq_spline> rolledOut(const zq_spline& curve, double tolerance) const;

    static constexpr int kDegree = 5;
    std::vector<double> knots() const { return knotsOf(m_spans); }
    /// Control points of the arc between two places that are given rolled out.
    std::vector<qxLinear::Vector> arcBetween(const qxLinear::Vector& from, const qxLinear::Vector& to) const;

 private:
    static std::vector<double> knotsOf(int spans);
    static Eigen::MatrixXd placesByPoints(int spans);
    /// How far from the axis, how far round it, how far along it.
    qxLinear::Vector rolledOut(const qxLinear::Vector& place) const;

    qxLinear::Vector m_centre, m_out, m_round, m_axis;
    double m_radius = 0;
    int m_spans = 1;
    Eigen::MatrixXd m_pointsByPlaces;
};

}  // namespace curvenet
