// Knots for an edge that has to follow its neighbour.
#pragma once
#include <vector>

#include "nurbs/records.h"
#include "shapes/joints/edge_alignment.h"

/// Where the joint crosses a knot of the neighbour, as a share of the edge, and how many derivatives go on there.
struct Crossing {
    double share;
    int smooth;
    bool atV;  ///< a knot in v
};
std::vector<Crossing> crossedKnots(const JointNeighbour& neighbour);

/// A knot for each span that is off, where it helps most: one that the neighbour has there, one more at an end where the neighbour
/// bends suddenly, or else the middle.
std::vector<double> helpfulKnots(const zq_surface::Direction& along, const std::vector<char>& isOff,
                                 const std::vector<Crossing>& crossings);
