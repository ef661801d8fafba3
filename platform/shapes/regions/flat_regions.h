// Which parts of a plane closed curves bound.
#pragma once
#include <span>

#include "nurbs/faces/faces.h"

/// A loop inside another one is a hole, and one inside a hole an island, with a face of its own. One that reaches out of a larger one, or
/// is the same, is a hole as well: holes that cross are one, and those across the border leave a notch. Loops that come no farther into
/// each other than the gap lie side by side. Each has one piece, and runs in the parameters of the plane, which are places in it. Null
/// where nothing is left, and when one encloses nothing.
ZqOwnedFaces MO_flat_regions(const zq_surface& plane, std::span<const zq_curve* const> loops, double gap);
