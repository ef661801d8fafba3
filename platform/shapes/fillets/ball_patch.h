// The part of a ball between three or four fillets of its size.
#pragma once
#include <optional>
#include <span>

#include "shapes/fillets/fillet_ends.h"

/// Null where the ends aren't arcs on one ball that the fillets touch there.
ZqOwned<zq_surface> MS_ball_patch(std::span<const FilletEdge> ends, const FilletOptions& options);

/// Between the ends of two fillets a ball has come to rest on a rounding of its own size: the part of it that shows there.
struct RestingBall {
    ZqOwned<zq_surface> surface;
    ZqOwned<zq_spline> across;  ///< where it touches the rounding
};
/// Nothing where the balls at both ends aren't one.
std::optional<RestingBall> MS_resting_ball(const FilletEdge& first, const FilletEdge& second,
                                           const FilletOptions& options);
