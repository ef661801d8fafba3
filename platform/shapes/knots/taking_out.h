// Curves and surfaces with fewer control vertices or edit points. False, and no change, where no curve or surface would be left.
#pragma once
#include "nurbs/fwd.h"

/// The others stay. A knot next to it goes as well; of a single span the degree. `endsInFirst`: the curve is a boundary whose last
/// vertex is its first.
bool MC_take_out_cv(zq_spline& spline, int vertex, bool endsInFirst = false);
/// All vertices with the same number in u (or v).
bool MS_take_out_row(zq_surface& surface, bool inV, int row);

/// The other edit points stay, and so do the directions at the ends. Without an end the curve begins, or ends, in the next one. A
/// parameter that is no knot's changes nothing.
bool MC_take_out_edit_point(zq_spline& spline, double t, bool endsInFirst = false);
