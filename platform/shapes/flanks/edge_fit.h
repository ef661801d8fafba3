// Splines along the borders of meshes, with as few spans as it takes.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/flanks/border_line.h"

struct EdgeFit {
    int degree = 5;
    int spans = 1;  ///< at least
    double tolerance = 0.01;
};
/// By the way along the line, from 0 to 1. It has no kinks, but its curvature may jump: where a straight side of an opening runs into a
/// round corner, many spans would be needed to imitate that. The ends of a ring meet without a kink, too.
ZqOwned<zq_spline> MS_fit_edge(const BorderLine& line, const EdgeFit& fit);

/// The parameters at which a spline is compared with points: enough in each span, and at least so many in all.
std::vector<double> MS_edge_samples(const zq_spline& edge, size_t least = 0);
/// The control points move to where the spline is nearest to points at its samples. Its ends are the first and the last one; those of a
/// ring get one direction.
bool MS_move_edge(zq_spline& edge, std::span<const double> samples, std::span<const qxLinear::Point> points,
                  bool isRing);
