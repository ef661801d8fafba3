// A command draws on another surface than before, as when a panel is replaced by a better one: who goes on from its curves goes along.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "commands/drawn_curves.h"

/// A curve, and the number of the input that it is drawn from. All have the same one where that isn't known.
struct DrawnFrom {
    MO_Curve_on_Surface* curve;
    size_t input = 0;
};
/// `counts` are as in `DrawnOfInputs`.
std::vector<DrawnFrom> MO_name_inputs(const CurveOutputs& outputs, const std::vector<int32_t>& counts = {});

/// The command draws the curve, and reads neither its surface any more nor what that is a part of.
bool MO_has_lost_ground(const MO_Command& drawer, const MO_Curve_on_Surface* curve);
/// Others go along such a curve.
bool MO_is_followed_on_lost_ground(const MO_Command& drawer);
/// The command draws in their place now, on another surface: on one that it was given instead, or that has come into its group.
bool MO_is_ground_replaced(const std::vector<DrawnFrom>& left, const std::vector<DrawnFrom>& onNewGround);
/// Whoever goes along one of the curves that are left goes along what is drawn in its place now.
void MO_go_over(const std::vector<DrawnFrom>& left, const std::vector<DrawnFrom>& now);
