// Faces that close the ends of a groove between two seams, which meet at a rail.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

/// One between the end of each seam and the way over the groove's mouth; none where the seam runs along that. Seams (one may be null)
/// lead from their side to the rail with u, and along it with v.
std::vector<ZqOwned<zq_surface>> MS_close_groove(const zq_surface* const (&seams)[2], const Joint& rail,
                                                 bool atEnd, double tolerance);
