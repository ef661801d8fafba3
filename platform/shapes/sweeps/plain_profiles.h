// Profiles on no more knots than their shapes need: however they are described, a sweep through them is the same.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"

namespace sweeping {

/// Curves on common knots lose those that none of them needs. Where that holds them all, polylines get degree 1, others 3 at most, and
/// those with weights 2. No lower ones: drawn cubics that happen to be parabolas would be taken for raised ones.
void makePlain(std::span<const ZqOwned<zq_spline>> curves);

/// Without knots and a degree above 3 that its shape doesn't need. Periodic curves stay as they are.
void lowerDegree(zq_spline& curve);

/// The inner knots that its shape needs, each once.
std::vector<double> jointsOf(const zq_spline& curve);

}  // namespace sweeping
