// How the moved segments of a curve become one offset.
#pragma once
#include <vector>

#include "shapes/offsets/offset.h"

/// Lets each piece go on round the outside of the corner behind its segment: by arcs, or as `draw` has them. With a check, corners
/// are cut off where they would come too near to another part of the curve.
void MC_go_round_corners(std::vector<ZqOwned<zq_spline>>& pieces,
                         const std::vector<const zq_spline*>& segments, bool closed, const MC_Offset& offset,
                         const MC_GoRound& draw, const MC_OffsetCheck* check);

/// Joins the pieces that meet, and with a connection the others, too.
void MC_join_offset(std::vector<ZqOwned<zq_spline>>& pieces, bool closed, const MC_Offset& offset);
