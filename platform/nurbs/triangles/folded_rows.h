// Panels that were folded by moving rows of control points together. The surface stands still on such a fold, so derivatives there tell
// nothing of it.
#pragma once
#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

/// Whether the rows that meet at the knot before a span lie together, and the surface comes there another way than it goes on. The line
/// is one of constant u for `alongV`. Ways between rows that are shorter than `rounding` lead nowhere, as at poles.
bool isFoldedAlongRows(const SurfaceView& surface, bool alongV, int span, int multiplicity, double rounding);

}  // namespace nurbs
