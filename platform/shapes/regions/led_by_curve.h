// Ways over a surface that run below or above a curve, at its own parameters. They bend as the curve does, and take few spans more than
// that.
#pragma once
#include "base/linear/points.h"
#include "nurbs/build.h"

/// The same as a way that was found in the surface's parameters: each of its places lies where a direction, or without one the surface's
/// normal, leads to the curve. `beside` has the curve's parameters at those of the way; null where they are the same. Null where the way
/// turns back below the curve, and where this takes no fewer spans.
ZqOwned<zq_spline> MO_led_by_curve(const zq_spline& found, const zq_spline* beside, const zq_spline& curve,
                                   const zq_surface& surface, const qxLinear::Vector* direction,
                                   double tolerance);
