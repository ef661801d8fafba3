// Where a ball lies that touches three sides: they part space, and it has to have all of them round it.
#pragma once
#include <array>

#include "shapes/fillets/face_side.h"

/// Which of the three to turn towards it. Of several such rooms it is the one that most of the three surrounds: each counts by the share of
/// its area, however it is divided. Where two are even, the normals tell.
std::array<bool, 3> MS_turned_to_ball(const std::array<const FaceSide*, 3>& sides);
