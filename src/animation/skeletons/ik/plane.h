// The plane that a single chain bends in, told by three angles: two of them turn one of the axes into the plane's vector, the
// third is the twist. The chain bends at right angles to `vector x way`, turned about the way to its end by the twist; at 90
// degrees that is at right angles to the vector itself.
#pragma once
#include <optional>

#include "animation/skeletons/ik/solvers.h"

struct TikPlane {
    qxLinear::Vector degrees;
    int axis = 0;  ///< the one that two of the angles turn; the third is the twist about it
};

/// The angles for the plane that the chain rests in. The matrix leads there from the root's own space.
TikPlane IK_rest_plane(const TsingleChainData& reach, const qxLinear::AffineMatrix& root);
/// The vector that such angles stand for.
qxLinear::Vector IK_plane_vector(const TikPlane& plane);
/// Those that turn an axis into a direction.
qxLinear::Vector IK_angles_from_direction(const qxLinear::Normal& direction, int axis);

/// The twist of a chain that stands, from 0 to 360 degrees. None when the vector or the chain's own normal lies along the way.
std::optional<double> IK_twist_angle(const TsingleChainData& reach, const qxLinear::Vector& vector,
                                     const qxLinear::Vector& way, const qxLinear::AffineMatrix& root);

/// The shortest turn from one direction to another.
qxLinear::AffineMatrix IK_turn_between(const qxLinear::Vector& from, const qxLinear::Vector& to);
/// Radians from one vector to another about an axis, as seen along it.
std::optional<double> IK_angle_about(const qxLinear::Normal& axis, const qxLinear::Vector& from,
                                     const qxLinear::Vector& to);
