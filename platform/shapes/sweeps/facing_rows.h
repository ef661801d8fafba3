// Edges whose cross direction comes from the curves at their ends: it runs evenly from the one to the other.
#pragma once
#include <array>

#include "nurbs/fwd.h"

struct FacingRows {
    /// How many rows of control points beside each edge: at the start and the end of u, then of v. 1 for the direction, 2 for how it goes
    /// on.
    std::array<int, 4> rows = {};
    double middle = 0.5;  ///< the share of u at which both ends count alike
    /// The surface was swept by one curve: at the end of u it leaves the edges as it does at the start.
    bool hasOneProfile = false;
};
/// Edges stay where they are. False, with nothing changed, where the surface can't be used.
bool MO_take_facing_rows(zq_surface& surface, const FacingRows& how);
