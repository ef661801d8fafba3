// What shows users the side that they have picked: a place on each surface, and the way from there to that side.
#pragma once
#include <vector>

#include "base/linear/points.h"

class PickedSide;
struct Dag_node;

struct SideMarker {
    Dag_node* surface = nullptr;
    qxLinear::Point point;  ///< where trims have left something
    qxLinear::Vector normal, along,
        across;  ///< towards the side, and along u and v; of length 1, in the world
};

/// In the order of the surfaces. None for those that don't hang together with the first: nobody knows their side.
std::vector<SideMarker> MO_side_markers(const PickedSide& side);
