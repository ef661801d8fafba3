// Knots for an edge that has to follow its neighbour.
#pragma once
#include <vector>

#include "geometry/surfaces/edge_alignment.h"
#include "nurbs/records.h"

/// Where the joint crosses a knot of the neighbour, as a share of the edge, and how many derivatives go on there.
struct Crossing {
    double share;
    int smooth;
    bool atV;  ///< a knot in v
};
std::vector<Crossing> crossedKnots(const JointNeighbour& neighbour);

/// The knot that helps a span most: one that the neighbour has there, one more at an end where the neighbour bends
/// suddenly, or else the middle.
double helpfulKnot(const zq_surface::Direction& along, double from, double to,
                   const std::vector<Crossing>& crossings);
