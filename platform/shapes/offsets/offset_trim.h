// What is left of an offset where the distance is more than a curve has room for: it crosses itself there, or comes out inside
// out.
#pragma once
#include <vector>

#include "shapes/offsets/offset_check.h"

/// For pieces that aren't joined: inside of corners they end where they cross. Those that have no room between two corners go.
void MC_end_inside_corners(std::vector<ZqOwned<zq_spline>>& pieces, bool closed, const MC_OffsetCheck& check);

/// The parts of an offset that stand, each in one piece with a corner wherever something between is gone, rounded where
/// there is a radius. None where nothing stands.
std::vector<ZqOwned<zq_spline>> MC_trim_offset(ZqOwned<zq_spline> moved, bool closed,
                                               const MC_OffsetCheck& check, double cornerRadius);
