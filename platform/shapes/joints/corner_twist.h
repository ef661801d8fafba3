// The twist in a surface's corner, which decides whether tangent planes close there: docs/corner-patches.md.
#pragma once
#include <array>

#include "shapes/joints/joints.h"

/// The four control vertices in a corner, the knot distances across them and the surface's degrees.
struct CornerCell {
    double p00[3], p10[3], p01[3], p11[3];
    double spanU = 1, spanV = 1;
    int degreeU = 1, degreeV = 1;
};

void cornerTwist(const CornerCell& cell, double* twist);
/// Moves the diagonal vertex.
void setCornerTwist(CornerCell& cell, const double* twist);

/// Moves the diagonal vertex along the normal so that the tangent planes of both neighbours are met as well as can be.
/// `normalU` is how the unit normal of the neighbour at the edge along u changes with u, `normalV` likewise. Answers by
/// how many radians per length each joint leaves its neighbour's tangent plane: 0 where the neighbours agree. -1, and
/// no change, where the edges have no plane.
double closeCorner(CornerCell& cell, const double* normalU, const double* normalV);

// The same for a surface without weights, at the start and the end of one of its edges.

std::array<CornerCell, 2> MS_edge_corner_cells(const zq_surface& surface, SurfaceEdge edge);
void MS_corner_twist_vectors(const zq_surface& surface, SurfaceEdge edge, double* atStart, double* atEnd);
/// Gives corners these twists; null leaves one as it is. With `rescale`, only their directions count: a twist becomes what it has
/// of itself in that direction.
void MS_corner_twist_apply(zq_surface& surface, SurfaceEdge edge, const double* atStart, const double* atEnd,
                           bool rescale);
