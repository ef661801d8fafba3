// A surface between four sides, and how it goes from one to the other.
#pragma once
#include <array>

#include "shapes/joints/corner_patch.h"

struct SquareShape {
    /// At which share of the way in u, and in v, opposite sides count alike: from 0.17 to 0.83.
    std::array<double, 2> halfway = {0.5, 0.5};
    /// Sides that may get other knots, so that the surface has fewer of them. Others keep theirs.
    std::array<bool, 4> mayChange = {};

    /// The inside follows from the sides alone, with what they have across them. Else it is as calm as they let it.
    bool isFromSides = false;
    std::array<double, 4> reaches = {1, 1, 1, 1};  ///< how far tangents across a side reach inwards
    std::array<double, 2> weights = {1, 1};        ///< how much lines along u count there, and those along v
};

/// What lies evenly between them, in the fewest spans. Null where they don't close.
ZqOwned<zq_surface> MS_surface_between(const zq_spline* const sides[4]);
/// Sides have the numbers of a patch's edges. Each runs in any direction; one may be null, for a point.
CornerPatch MS_square(const zq_spline* const sides[4], const PatchTask& task, const SquareShape& shape = {});
bool MS_square_folds(const zq_surface& patch);
