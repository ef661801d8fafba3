// What commands make along curves and edges. Each settles its own lengths by the drawing's place.
#pragma once
#include "operations.h"

namespace turned {

void walls(Task& task);      ///< along a curve, higher and higher
void flanges(Task& task);    ///< off an edge of a surface
void rolls(Task& task);      ///< edges that run on into a sheet
void tubes(Task& task);      ///< on an edge
void profiles(Task& task);   ///< upright along a curve
void linedSkin(Task& task);  ///< between a curve and its copy

}  // namespace turned
