// Cubic splines through places with given derivatives, made as fine as a tolerance asks.
#pragma once
#include <functional>
#include <vector>

#include "nurbs/fwd.h"

namespace nurbs {

/// A place of the spline to be. Where it has a corner, the derivatives before and behind differ.
struct HermiteNode {
    double t = 0;
    double place[3] = {}, before[3] = {}, after[3] = {};
};

/// Null for fewer than two nodes. Smooth to the first order but at corners.
zq_spline* hermiteSpline(const std::vector<HermiteNode>& nodes, int dim);

struct HermiteTask {
    int dim = 3;
    std::vector<double> breaks;  ///< ascending: where a span has to end
    /// The place at t with its derivatives. `near` is what the cubic has there so far, null at first.
    std::function<bool(double t, const double* near, HermiteNode& node)> at;
    /// How far a place at t is off.
    std::function<double(double t, const double* place)> off;
    double tolerance = 0;
    int spans = 0;  ///< the most there may be; 0 for no limit
    /// It never runs beyond the next node, and back, though that may be close: where a surface stands still, all places are.
    bool runsOn = false;
};
/// Null where a place can't be had, or the spans don't suffice; `reached` then tells up to where they did.
zq_spline* hermiteFit(const HermiteTask& task, double* reached = nullptr);

}  // namespace nurbs
