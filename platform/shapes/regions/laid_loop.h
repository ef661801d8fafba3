// Loops of curves in space as loops in the parameters of the surface that they lie on.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// The curves follow each other, and so do the results, from wherever the loop begins best. It runs on across the seams of closed
/// surfaces, beyond the domain; what runs back along a seam is on its other side. Empty where a curve can't be laid down.
std::vector<ZqOwned<zq_spline>> loopOnSurface(const zq_surface& surface,
                                              std::vector<ZqOwned<zq_spline>> inSpace, double tolerance);
