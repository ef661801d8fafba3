// How far numbers can be trusted: shares of a size, so that searches work alike at any size and place. How near callers want
// things to be the same is another question, which tolerances.h answers.
#pragma once
#include <algorithm>

namespace nurbs {

/// Of a parameter or length: what is smaller changes its last digit at most, so that no step is worth it.
constexpr double kLastDigit = 4e-16;
/// Of a point's distance from the origin: what evaluating a shape there may be off by.
constexpr double kRounding = 1e-14;
/// Of a domain: parameters found in different ways differ by less where they mean one place, and no span is as short.
constexpr double kSameParameter = 1e-9;
/// The same for angles, which callers work out from points.
constexpr double kSameAngle = 1e-9;
/// Of knots and control points: what was periodic stays so within this, far above what edits and files leave behind.
constexpr double kStillPeriodic = 1e-5;

/// How exactly an integral is worth measuring, when that much is asked for: beyond eight digits creased surfaces take for ever,
/// and with fewer than six errors show.
inline double worthMeasuring(double tolerance, double integral) {
    return std::clamp(tolerance, 1e-8 * integral, 1e-6 * integral);
}

}  // namespace nurbs
