// Where a surface turns over within next to no length: its sections cross there, or come to a point.
#pragma once
#include "nurbs/fwd.h"

/// Sections run along u, and less than a hundredth of their width counts as nothing. Corners at knots are no pinches.
bool MS_is_pinched(const zq_surface& surface);

/// Sections cross one above the other: a surface that runs along them turns over about them within a twentieth of their length, though
/// smoothly.
bool MS_twists_over(const zq_surface& surface);

/// Both ends of its sections lie on lines that cross: behind that place sections lead the other way. Ends that are as near as `gap` are
/// together.
bool MS_ends_cross(const zq_surface& surface, double gap);
