// Curves that were joined from pieces, each drawn at its own speed.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// Where a piece begins or ends, by the curve's old parameters and by its new ones.
struct PassedJoint {
    double before, now;
};

/// From then on the curve goes on as fast as it came wherever it does so smoothly, and its knots there allow no corner any more: some go.
/// Its shape stays within the tolerance, and so do corners and their parameters. Nothing where all its joints are corners.
std::vector<PassedJoint> MC_pass_joints_smoothly(zq_spline& curve, double tolerance);

/// What was drawn in pieces, as it would have been in one: where a line, an arc or any other span goes on as the same one beyond a joint,
/// that one goes, whatever speeds and weights the pieces have. So do knots and a degree that the shape doesn't need. Shape and ends stay.
/// Between the joints that are left it takes as much of the parameters as it does of the way. Both ends and all joints are told in their
/// order, between which its parameters run on evenly: nothing where arcs have come to be others.
std::vector<PassedJoint> MC_join_pieces(zq_spline& curve);

/// Where a curve's old parameter has come to lie.
double MC_passed(double before, const std::vector<PassedJoint>& joints);
