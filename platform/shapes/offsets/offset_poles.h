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

/// Edges that lead round one of these poles go on to where the offset's lies beyond it. Poles whose place trims have taken away are dropped.
void MS_lead_to_tips(zq_face* faces, std::vector<OffsetPole>& poles);

/// How far the offset comes apart at a tip that has none of these poles. 0 where all are closed, or trimmed away.
double MS_widest_open_tip(const SurfacePiece& piece, double distance, double tolerance,
                          std::span<const OffsetPole> poles);
