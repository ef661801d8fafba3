// Windows that lie over the border of a surface are open there. What their pieces are drawn from still closes a ring in space.
#pragma once
#include <unordered_map>
#include <vector>

#include "geometry/trims/window_rings.h"

/// What the piece's window encloses, beside each of its pieces on the surface. Empty where they close none, as while they are moved one by
/// one.
std::vector<RingPiece> MO_sides_in_space(const MO_Curve_on_Surface* piece);
/// All pieces of the window have left its surface: beside each of them, whether all of that lies within the window, or for one that doesn't
/// know what it encloses, to its left. Empty where they close none.
std::unordered_map<const MO_Curve_on_Surface*, bool> MO_ground_beside_window(
    const MO_Curve_on_Surface* piece);
/// What is drawn on its surface now from those that close a ring in space with the source of this one, which has left it. On a tube, only
/// what is drawn in the same wall.
std::vector<MO_Curve_on_Surface*> MO_others_of_window(const MO_Curve_on_Surface* piece);
