// Arcs that were drawn in pieces, as where a ring begins in the middle of a round corner.
#pragma once
#include "nurbs/fwd.h"

/// Each arc is drawn as one, and has the weights that it has in other curves. A ring that changes begins where one of them does, or a line.
/// Whether anything has changed.
bool MC_join_arcs(zq_spline& curve);
/// A smooth ring that begins anywhere has a knot there, which says nothing: it begins at its next one, and loses that.
void MC_begin_at_joint(zq_spline& ring);
