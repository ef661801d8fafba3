// Whether users have cut along all that bodies draw on each other, or only up to something else.
#pragma once
#include <vector>

struct MO_Curve_on_Surface;

/// Users have picked what lies beside these lines only up to another one, as a label's, and have left the rest. What they have picked tells,
/// as the other line may be elsewhere by now. Lines of other bodies don't: their commands cut by themselves.
bool MO_are_cut_in_part(const std::vector<const MO_Curve_on_Surface*>& lines);
