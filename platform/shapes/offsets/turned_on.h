// Surfaces that were turned about an axis, and go on round it.
#pragma once
#include "shapes/offsets/offset_surface.h"

/// Beyond its sides a part of a turn goes on to where these would meet on the other side of the axis, and a little farther. Round a tip
/// sheets that lie beside the axis leave that much of its offset. Others stay as they are.
void MS_turn_on(zq_surface& surface, const OffsetPole& pole, double tolerance);
