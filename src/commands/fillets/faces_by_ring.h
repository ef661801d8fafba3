// What fillets round a post take of a side in many patches: also those in its middle, which none of their lines cross.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "commands/fillets/picked_side.h"

/// Where faces without lines are, as far as that can be told from what they hang together with.
enum class ByRing : char { Unknown, Within, Outside };

/// For each face of the side; none for fillets that end somewhere: what stands behind a wall is another room. `isCut`: of which faces lines
/// tell what stays. `which`: on what side of the fillets they lie.
std::vector<ByRing> MO_faces_by_ring(const PickedSide& side, std::span<const FilletCover> fillets, int which,
                                     const std::function<bool(int face)>& isCut, double tolerance);
