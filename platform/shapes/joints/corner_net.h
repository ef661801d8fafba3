// The inner control vertices of a corner patch, from what its neighbours ask of all four edges at once.
#pragma once
#include "shapes/joints/corner_patch.h"

inline SurfaceEdge patchEdge(int number) {
    return {number % 2 == 0, number == 1 || number == 2};
}

/// Moves them until all joints are as smooth as asked, or as near as they come. The edges lie on the neighbours already and
/// stay, and so do knots and weights. Joints along which the patch runs back over its neighbour are marked. False, and no change,
/// where there is no result.
bool closeJoints(zq_surface& patch, const PatchTask& task, bool* folded);
