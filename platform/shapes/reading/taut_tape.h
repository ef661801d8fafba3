// How far round the front of a vehicle it is from the ground, as pedestrian protection measures it (UN Regulation 127): along a tape that
// is held in a vertical plane, taut, and begins on the ground below the foremost place.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

struct TapeFrame {
    qxLinear::Point ground;                            ///< any place on it
    qxLinear::Vector up{0, 0, 1}, rearwards{1, 0, 0};  ///< at right angles, and 1 long
};

class TautTape {
 public:
    /// The curves in which one such plane cuts the vehicle, in any order. What lies behind others, seen from the front and above,
    /// doesn't touch the tape. `step` is how densely the outline is looked at.
    TautTape(std::span<const zq_spline* const> section, const TapeFrame& frame, double step);

    /// Where the tape ends on the outline when it is so long. None where it is too short, too long, or ends over a gap.
    std::optional<qxLinear::Point> end(double length) const;

 private:
    struct Place {
        qxLinear::Point point;
        double length;  ///< of the tape up to there
        bool isJoined;  ///< with the place before
    };
    std::vector<Place> m_outline;
};
