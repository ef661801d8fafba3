// Where curves stop and run back the way they came.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// The parameters of such places inside the spans of a sound curve, in ascending order. Those at knots are corners like others.
std::vector<double> MC_reversals(const zq_spline& curve);
