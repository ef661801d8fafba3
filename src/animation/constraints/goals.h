// What constraints ask of their node.
#pragma once
#include <optional>

#include "animation/constraints/constraints.h"
#include "base/linear/matrix.h"

/// Looks at the destination anew. Where there is none, or no such place on it, the goal stays.
void CN_constraint_apply(MO_constraint_s& constraint);

/// The place that the point constraints of a node agree on. None without any that counts.
std::optional<qxLinear::Point> CN_point_goal(const CN_Constraints& constraints);
/// The frame that the orientation and aim constraints agree on.
std::optional<qxLinear::AffineMatrix> CN_orientation_goal(const CN_Constraints& constraints);
/// The frame of a node that points at its destination, as far upright as that allows.
std::optional<qxLinear::AffineMatrix> CN_aim_frame(const MO_constraint_s& constraint);
