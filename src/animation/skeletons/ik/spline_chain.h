// Chains that lie along a curve: each joint turns so that the next one comes to lie on it.
#pragma once
#include <cstdint>
#include <optional>

#include "animation/skeletons/ik/group.h"
#include "nurbs/fwd.h"

/// How the twist grows from joint to joint.
enum class IK_Spread : int32_t {
    None,         ///< neither twist nor roll
    Even,         ///< the same from joint to joint
    SteepStart,   ///< a radian for each joint, there
    SteepEnd,     ///< the same at the end
    LevelAtBoth,  ///< slowly away from either end
};
enum class IK_StartFrame : int32_t { Off, Up, Curvature };

struct TikSplineSolve {
    const zq_spline* curve = nullptr;  ///< in the world

    /// Where the root goes on the curve, from 0 to 100. Without a start it stays, or moves to the nearest place when it is to
    /// snap. Roots that can't be shifted stay anyway.
    std::optional<double> start;
    bool snaps = false;
    /// Whether the hundredths are of the curve's length, or of its domain.
    bool startsByLength = false, endsByLength = false;

    double roll = 0;   ///< of the whole chain, radians
    double twist = 0;  ///< from the root to the last joint that turns
    IK_Spread spread = IK_Spread::None;
    bool sparesFirst = false;  ///< the twist begins behind the first joint

    /// Lets the root take the frame of the curve, whose second axis points up or to where the curve bends.
    IK_StartFrame frame = IK_StartFrame::Off;
    int normalAxis = 1, tangentAxis = 2;  ///< of the root, along the frame's axes

    // Found by the solve, where root and end lie on the curve
    std::optional<double> rootAt, endAt;
};

/// Takes a group with a single handle and TikMotion::None. Joints that the curve is too short for go on straight. False, and
/// nothing changes, without a chain or a curve of some length.
bool IK_solve_spline_chain(TikHandleGroup& group, TikSplineSolve& solve);
