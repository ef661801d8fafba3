// The evaluation that models ask for most: first derivatives of a bicubic surface, with weights or without.
#pragma once
#include "nurbs/fwd.h"

namespace nurbs {

/// Point and first derivatives, each where it is wanted. False, and nothing is written, when the surface is of
/// another kind, the parameters lie on or outside the border, or the knots are spaced too unevenly to find the span
/// in one step: the general evaluation handles these.
bool evaluateBicubic(const zq_surface& surface, double u, double v, double* P, double* Pu, double* Pv);

}  // namespace nurbs
