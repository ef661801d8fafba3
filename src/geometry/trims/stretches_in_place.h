// A line may be cut off elsewhere than when a region was picked beside it, and a ring comes in parts once it lies over a border. Then the
// same shares of them are other places.
#pragma once
#include <span>
#include <vector>

struct MO_Curve_on_Surface;
struct trim_selector;

/// What the picked regions lay along they still do, where the curves run by now: also where others among these are parts of the same drawing.
/// Curves that were only moved, or turned, keep their stretches.
void MO_trim_keep_stretches_in_place(std::span<trim_selector> picks,
                                     const std::vector<MO_Curve_on_Surface*>& curves);
