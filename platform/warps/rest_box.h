// How shapes lie before they are bent or laid onto others.
#pragma once
#include <optional>
#include <span>

#include "base/linear.h"

namespace qxWarp {

/// A box about them that stands as they were drawn, wherever they have been moved and turned.
struct RestBox {
    qxLinear::AffineMatrix frame;  ///< from its middle. z leads across its flattest side
    qxLinear::Vector size;         ///< along the frame's axes
};

/// The space in which shapes were drawn, at right angles and without a scale; mirrored where they are. What is worked out there is the same
/// wherever they stand.
qxLinear::AffineMatrix drawnSpace(const qxLinear::AffineMatrix& drawn);

/// Along the axes of `drawn`, or, where shapes lie much flatter than that tells, as they lie. The last two say where x and z lead, as
/// nearly as the box has it; 0 where nothing does. None without points.
std::optional<RestBox> restBox(std::span<const qxLinear::Point> points, const qxLinear::AffineMatrix& drawn,
                               const qxLinear::Vector& along, const qxLinear::Vector& up);

}  // namespace qxWarp
