// Domes as half a ball: what lies on an ellipsoid, a paraboloid or their like is one, seen from the middle of its rim.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "base/linear/points.h"

namespace curvenet {

class HalfBall {
 public:
    /// Near the places, and as round as they let it be. `middle` and `up` are those of the rim, on which it may have to stand upright.
    /// Nothing where no such shape suits them.
    static std::optional<HalfBall> near(std::span<const qxLinear::Point> places,
                                        const qxLinear::Point& middle, const qxLinear::Vector& up,
                                        bool isUpright);

    /// From its middle, with the top at (0, 0, 1) and the rim level with the middle: on the ball all of them are of length 1.
    qxLinear::Vector onBall(const qxLinear::Point& place) const;

    /// From a place near the rim up by an angle, as seen from the middle, on a ball that goes through it.
    qxLinear::Point beside(const qxLinear::Point& place, double angle) const;

    /// Spread out flat, from its top, with the rim at 1: as high as the place lies below the ball.
    qxLinear::Point spread(const qxLinear::Point& place) const;
    /// Back from there: three coordinates and their weight, as control points have them. `square` is x^2 + y^2.
    std::array<double, 4> bent(const qxLinear::Point& spread, double square) const;

 private:
    qxLinear::Point m_middle;
    std::array<qxLinear::Vector, 3> m_rows, m_columns;  ///< of the way to the ball, and of the way back
    qxLinear::Vector m_nearing;                         ///< what lies further this way looks larger
};

}  // namespace curvenet
