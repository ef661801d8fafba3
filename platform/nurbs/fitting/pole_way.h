// How a surface leaves a pole.
#pragma once
#include <functional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

namespace nurbs {

/// The derivative across a section that is a mere point, as a row of control points for one with the weights of the section beside it. `asked`
/// tells at each of that one's parameters where to. The way there is as near to this as the section is moved, turned and stretched, but never
/// turned over: so lines that leave the pole don't cross, however unlike the sections behind are.
std::vector<double> wayFromPole(const zq_spline& beside,
                                const std::function<qxLinear::Vector(double)>& asked);

}  // namespace nurbs
