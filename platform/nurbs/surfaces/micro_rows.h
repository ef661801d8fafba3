// Surfaces with rows of patches that are too narrow to mean anything.
#pragma once
#include "nurbs/fwd.h"

/// Takes out the rows that are narrower than the tolerance all along. What lies behind one moves up, in space and in its parameter, and
/// runs on from what lies before it. A surface always keeps a row. Answers how many rows went; -1, and no change, for an unusable surface.
int as_srf_rm_micro_rows(zq_surface* surface, double tolerance);

namespace nurbs {

/// Only the parameters: the rows' spans are empty then, and all others as they will be without them.
int closeMicroSpans(zq_surface& surface, double tolerance);

}  // namespace nurbs
