// Beside a pointed pole of what was turned about an axis, the offset towards that axis runs through itself. What is left without that part
// ends in a pole of its own.
#pragma once
#include <span>
#include <vector>

#include "shapes/offsets/offset_pieces.h"

/// None at poles that their offset keeps, and where nothing is left.
std::vector<OffsetPole> MS_offset_poles(const zq_surface& surface, double distance, double tolerance);

/// What of a surface lies between these poles. No surface where trims have left nothing there.
SurfacePiece MS_between_poles(const zq_surface& surface, const zq_face* faces,
                              std::span<const OffsetPole> poles);
