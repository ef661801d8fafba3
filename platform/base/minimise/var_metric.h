// The lowest value of a smooth function of many variables, each within its limits. A variable at a limit stays there until the
// function falls away from it; the others move by what the last steps told of the function's curvature (BFGS).
#pragma once
#include <cstdint>
#include <functional>
#include <limits>
#include <span>

#include "base/minimise/limits.h"

class TvarMetric {
 public:
    enum class Status {
        None,
        Converged,      ///< the function is level, or rises towards the limits
        ReachedFloor,   ///< within the tolerance of the lowest value possible
        NoProgress,     ///< no step lowers the function any more by what counts
        Iterations,     ///< there were too many
        OutsideLimits,  ///< where it was to start
    };

    double functionTolerance = 1e-5;  ///< differences of values that don't matter
    double stepTolerance = 1e-6;      ///< distances of variables that don't matter
    double maxStep = 1;               ///< the longest one towards a limit
    double initialStep = 0.25;        ///< the first one that is tried
    uint64_t maxIterations = std::numeric_limits<uint32_t>::max();
    bool strictLineSearch = false;  ///< follows each direction nearly to its lowest place
    /// The function never falls below it. Near it the search ends.
    double floor = -std::numeric_limits<double>::infinity();
    /// Called with the variables after every step that lowered the function.
    std::function<void(std::span<const double> x)> postLineAction;

    Status status = Status::None;  ///< of the last call

    // Each starts at x, leaves the best place there and answers its value. The first limits, as many as there are equalities,
    // are values that their variables have.

    using Evaluate = std::function<double(std::span<const double> x, std::span<double> gradient)>;
    /// The scales tell how readily each variable moves; none: all alike.
    double minimizeVariableMetric(std::span<const TvarLimit> limits, size_t equalities, std::span<double> x,
                                  const Evaluate& evaluate, std::span<const double> scales = {});

    /// The Hessian has a row for each variable; it is empty when nobody wants it.
    using EvaluateHessian = std::function<double(std::span<const double> x, std::span<double> gradient,
                                                 std::span<double> hessian)>;
    /// Where the Hessian has blocks along its diagonal and nothing beside them, their sizes save time.
    double minimizeNewton(std::span<const TvarLimit> limits, size_t equalities, std::span<double> x,
                          std::span<const size_t> blocks, const EvaluateHessian& evaluate);

    /// For sums of squares. With a row of the Jacobian for each variable and a column for each residual, the gradient is
    /// jacobian * residuals, and the curvature nearly jacobian * weights * jacobian^T. The weights are a symmetric matrix, of
    /// which the upper triangle is given row by row.
    using EvaluateResiduals = std::function<double(std::span<const double> x, std::span<double> residuals,
                                                   std::span<double> weights, std::span<double> jacobian)>;
    double minimizeLeastSquares(std::span<const TvarLimit> limits, size_t equalities, std::span<double> x,
                                size_t residuals, const EvaluateResiduals& evaluate);
};
