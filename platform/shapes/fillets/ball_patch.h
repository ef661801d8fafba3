// The part of a ball between three fillets of its size.
#pragma once
#include <span>

#include "shapes/fillets/fillet_ends.h"

/// Null where the ends aren't arcs on one ball that the fillets touch there.
ZqOwned<zq_surface> MS_ball_patch(std::span<const FilletEdge> ends, const FilletOptions& options);
