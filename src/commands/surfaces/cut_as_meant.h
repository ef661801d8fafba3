// Once users have cut a body, all of it that lies in the other one goes, or all that lies outside, wherever both are by now.
#pragma once
#include <vector>

#include "commands/surfaces/met_surfaces.h"
#include "commands/trim/body_cuts.h"

/// Each command cuts a face by itself, along what it has drawn there: so that is the same however it came to lie so. `others` is what further
/// commands have drawn on the body. `before`: the faces count as lying so far before themselves, as a sheet does that halves a body, and lies
/// in a face of that. False where a face can't be cut so.
bool MO_cut_as_meant(const Dag_node* body, const std::vector<MetSurface>& faces,
                     const std::vector<MetSurface>& cutters, double tolerance, const DrawnCurves& drawn,
                     const std::vector<BodyCuts::Other>& others, UncutFaces& uncut, double before = 0,
                     bool doEnclose = true);
