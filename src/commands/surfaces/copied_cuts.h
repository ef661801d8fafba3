// Copies in an array have the cut of their original, which ends where that meets a plate. Some of them come over the plate's border, or
// to a recess in it, and end there. Who draws the row on the plate alone means this, too.
#pragma once
#include <vector>

#include "commands/surfaces/met_surfaces.h"
#include "commands/trim/uncut_faces.h"

/// Tells the copies of what was cut along these lines, where it meets the plate: see `MetSurface::isInsideGone`. False where there are
/// none.
bool MO_tell_cut_copies(const std::vector<const MO_Curve_on_Surface*>& cuts,
                        std::vector<MetSurface>& surfaces);

/// Some come into each other, or into their original. Nobody has cut them off there. `cuts` as above; `plate` has the lines of all copies.
bool MO_do_copies_overlap(const std::vector<const MO_Curve_on_Surface*>& cuts,
                          const std::vector<MetSurface>& copies, const std::vector<MetSurface>& plate,
                          double tolerance);

/// Leaves those of its lines by which a copy is cut further than its original. False where it lacks what only its original has lost.
bool MO_leave_further_lines(MetSurface& copy, double tolerance);
/// Users have cut nothing along such lines: it is cut like its original.
void MO_cut_copies(const std::vector<MetSurface>& copies, const DrawnCurves& drawn);
