// Regions of a trimmed surface that were divided along lines of constant parameter stay so when it is trimmed anew.
#pragma once
#include <span>

#include "geometry/trims/trim_records.h"

/// Divides a region that the record shows where u (direction 1) or v (2) has this value, and notes it in the present stage. Without undo.
/// Answers how many parts there are, as `MO_face_split_along_line` does.
int MO_divide_trim_region(Trim_info& trims, zq_face* region, int direction, double t);
/// The same again: the region is the one that has the place where it was divided, else the one of its number.
void MO_divide_trim_again(zq_face* faces, std::span<const TrimDivision> divisions);
