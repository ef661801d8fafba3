// Where a curve bends otherwise all at once, as where a line becomes an arc.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

struct CurveBend {
    double t;
    qxLinear::Vector leap;  ///< of its curvature
    double tightens = 0;    ///< 1 where a line goes on into an arc, -1 where one ends, 0 in an S
};
/// Inner knots where it turns so that one sees it. Curves that were fitted one by one, as on a panel, and then joined turn a little at every
/// joint: there they bend like others that are smooth.
std::vector<double> MC_corners_along(const zq_spline& curve);
inline constexpr double kSeenCorner = 1 - 2e-6;  ///< the cosine from which nobody sees it

/// At inner knots. Corners may be among them.
std::vector<CurveBend> MC_bends_along(const zq_spline& curve);
/// The same leap where a ring that is smooth there begins.
std::optional<qxLinear::Vector> MC_bend_at_seam(const zq_spline& ring);

/// By which angle a curve turns between two places, which may be corners. There are none between them.
double MC_turn_between(const zq_spline& curve, double from, double to);
/// Straight there, and passed evenly.
bool MC_is_line(const zq_spline& curve, double from, double to);
/// Arcs of other angles have other weights: a surface between them has edges.
bool MC_turns_alike(double a, double b);
