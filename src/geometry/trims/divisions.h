// Regions of a trimmed surface that were divided stay so when it is trimmed anew.
#pragma once
#include <span>

#include "geometry/trims/trim_records.h"

/// Divides a region, along a line where u or v is t, and notes it in the present stage of the record that shows it, if any. Without undo.
/// Answers more than 1 where there was something to divide, and 0 for regions that make no sense.
int MO_divide_trim_region(Trim_info* trims, zq_face* region, TrimDivisionWay way, double t = 0);
/// The same again: the region is the one that has the place where it was divided, else the one of its number.
void MO_divide_trim_again(zq_face* faces, std::span<const TrimDivision> divisions);
