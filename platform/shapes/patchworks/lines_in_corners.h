// Lines beside a chain that turns off in a corner: there they meet as well.
#pragma once
#include "shapes/patchworks/line_beside.h"

/// Both lie on one surface. The first one ends where the second one begins: where they cross, or would if they went on. False where
/// they do so nowhere within `reach` of their ends.
bool MS_meet_in_corner(const zq_surface& ground, BesideLine& before, BesideLine& behind, double reach);
