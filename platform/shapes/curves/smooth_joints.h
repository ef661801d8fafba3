// Curves that were joined from pieces, each drawn at its own speed.
#pragma once
#include "nurbs/fwd.h"

/// From then on the curve goes on as fast as it came wherever it does so smoothly, and its knots there allow no corner any more. Its shape
/// stays within the tolerance, and so do corners and their parameters. False where all its joints are corners.
bool MC_pass_joints_smoothly(zq_spline& curve, double tolerance);
