// Splines and surfaces that follow a function at each parameter: curves on surfaces, offsets, rebuilt shapes.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/numbers/span_search.h"

namespace nurbs {

/// A function's derivative before a place or behind it; false where it has none.
using SlopeBeside = std::function<bool(double t, bool isBehind, double* slope)>;

struct FittedFunction {
    /// Writes `size` doubles; false where there is no value, which ends the fit.
    std::function<bool(double t, double* out)> value;
    /// Where values take long: hears which are about to be asked for, and may work them out at the same time.
    std::function<void(std::span<const double> places)> expect = nullptr;
    double from = 0, to = 1;
    int size = 3;
    int dim = 3;  ///< of the single points among them, whose distances are held to the tolerance
    bool periodic = false;
    /// Where the function may have a corner or a jump of its second derivative. Whether it has is found out.
    std::vector<double> joints = {};
    /// Where it is smooth, but its second derivative may jump.
    std::vector<double> leaps = {};
    /// Where it gets a knot in any case, as where a cubic has one that the function follows.
    std::vector<double> knots = {};
    /// Derivatives at the ends, met exactly; null leaves them free.
    const double* startDerivative = nullptr;
    const double* endDerivative = nullptr;
    /// The same for second ones, where there are first ones. They only count from degree 5 on: below it a single span has no room for them.
    const double* startBend = nullptr;
    const double* endBend = nullptr;
    /// Where given, the spline also leaves its corners as the function does: each side alone would leave a smooth one by an angle.
    SlopeBeside slopeBeside = nullptr;
    /// What else is asked of a spline within the tolerance: raises its spans' errors, of which 1 is the most that is allowed. Those that
    /// fail are divided, as long as that is possible.
    std::function<void(const Polygon& spline, std::span<double> errors)> alsoAsked = nullptr;
    int degree = 3;
    bool isSameBackwards = false;  ///< the spline of the function run backwards is this one run backwards
    bool mayLeap = false;          ///< then the spline goes over in next to no time; else there is none
};

/// The knots between two parameters that leave room for a corner, or a jump of the second derivative.
std::vector<double> softKnots(std::span<const double> knots, int degree, double from, double to);

/// The spline starts and ends exactly where the function does, and keeps within the tolerance all along. Nothing when the
/// function has no value somewhere or takes more spans than that. `deviation` (may be null) tells how far the spline is off at
/// most.
std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans = 4000,
                                   double* deviation = nullptr);
/// Where the spline may have a corner it was fitted on each side alone, and would leave a smooth curve by a small angle. With the
/// function's derivatives before and behind it, it doesn't. The spline moves by less than it is off.
void alignCorners(Polygon& spline, const FittedFunction& function, const SlopeBeside& slope);
/// Writes the control points beside an end in which a spline has these derivatives. `second` may be null, and leaves one of them.
void leadEnd(Polygon& spline, bool atEnd, const double* first, const double* second);
/// A polygon without weights as a spline of its own.
zq_spline* asSpline(Polygon&& polygon, bool periodic = false);

/// A surface that is known by its points alone. It goes over the parameters of one that is there, has its forms, and is smooth
/// but at its knots.
struct SurfaceFunction {
    const zq_surface& over;
    /// Writes the points of a line at one u (or v); false where there is one missing.
    using Line = std::function<bool(double constant, double* out)>;
    /// Lines through these places along v, or along u.
    std::function<Line(bool alongV, std::vector<double> places)> lines;
    /// At simple knots it may be a little less smooth than a cubic. It is then made as smooth, where that doesn't take more spans.
    bool hasSoftJoints = false;
};
SurfaceFunction functionOf(const zq_surface& surface);
/// How far a surface is off at most, at equal parameters.
double largestDistance(const SurfaceFunction& function, const zq_surface& surface);

/// A bicubic without weights. Null where it takes more spans than that in a direction. `deviation` tells how far it is off at most,
/// which may be more than the tolerance where the function's own knots don't tell what happens between them.
ZqOwned<zq_surface> fitFunction(const SurfaceFunction& function, double tolerance, int mostU, int mostV,
                                double& deviation);
/// The nearest surface with the degrees, knots and weights of another one, over the same parameters. The corners are exact, and
/// the edges depend on the function's edges alone. Where it has fewer spans than a function over degree 1, the corners of that
/// are taken for measured points: all count alike, and none is met exactly.
/// Without `keepsSlopes`, which neighbours need to stay joined, few spans come nearer.
ZqOwned<zq_surface> fitLike(const zq_surface& other, const SurfaceFunction& function, double& deviation,
                            bool keepsSlopes = true);

}  // namespace nurbs
