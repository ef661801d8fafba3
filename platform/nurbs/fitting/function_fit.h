// Splines that follow a function at each parameter: curves on surfaces, offsets, rows of surfaces.
#pragma once
#include <functional>
#include <optional>

#include "nurbs/numbers/span_search.h"

namespace nurbs {

struct FittedFunction {
    /// Writes `size` doubles; false where there is no value, which ends the fit.
    std::function<bool(double t, double* out)> value;
    double from = 0, to = 1;
    int size = 3;
    int dim = 3;  ///< of the single points among them, whose distances are held to the tolerance
    bool periodic = false;
    /// Where the function may have a corner or a jump of its second derivative. Whether it has is found out.
    std::vector<double> joints = {};
    /// Derivatives at the ends, met exactly; null leaves them free.
    const double* startDerivative = nullptr;
    const double* endDerivative = nullptr;
    int degree = 3;
};

/// The spline starts and ends exactly where the function does, and keeps within the tolerance all along. Nothing when the
/// function has no value somewhere or takes more spans than that.
std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans = 4000);

}  // namespace nurbs
