// Curves that have to pass a place in a given way, while all else about them stays as it can.
#pragma once
#include <span>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// Gives a curve in space this place at t, and these derivatives, as many as there are. Only so many control points move, those next to
/// it, and as little as possible; beside smooth joints, as at a ring's start, a few more do, so that these stay smooth. Weights stay.
/// False, and no change, where too few points may move.
bool MC_hold_place(zq_spline& curve, double t, std::span<const qxLinear::Vector> placeAndDerivatives,
                   int mostPoints);
