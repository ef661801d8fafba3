// Edges at which a surface leaves what they lie on at an angle, and not smoothly.
#pragma once
#include <array>
#include <functional>
#include <optional>

#include "shapes/joints/joints.h"

/// Angles are seen from the side to which the ground's normals pointed when it came here, and are mirrored with it.
struct GroundSide {
    bool isTurned = false, isMirrored = false;

    qxLinear::Vector normal(const qxLinear::Vector& now) const { return isTurned != isMirrored ? -now : now; }
    /// To the right of a line along the edge.
    qxLinear::Vector outwards(const qxLinear::Vector& along, const qxLinear::Vector& normal) const {
        return isMirrored ? cross(normal, along) : cross(along, normal);
    }
};

/// Degrees at the start and at the end; between them the angle runs evenly. It is 0 where the surface goes on to the right of the edge, and
/// grows as it goes down from there.
using EdgeAngles = std::array<double, 2>;

/// The ground turned about the edge, so that a surface which runs on into it leaves the real one at these angles. `along` answers the
/// edge's way, of length 1, at a share of the joint; nothing where it has none.
Joint MO_leaning_joint(Joint joint, std::function<std::optional<qxLinear::Vector>(double share)> along,
                       GroundSide side, EdgeAngles angles);
