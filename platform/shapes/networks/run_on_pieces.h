// Curves that were drawn in pieces from crossing to crossing, bent so that they run on into each other there.
#pragma once
#include <span>
#include <vector>

#include "shapes/networks/curve_network.h"

struct RunOnPieces {
    struct Piece {
        ZqOwned<zq_spline> curve;  ///< from one crossing to the next
        int number = 0;            ///< of the curve that it is a part of
    };
    std::vector<Piece> pieces;
    std::vector<qxLinear::Point> irregular;  ///< crossings whose pieces stayed as they were
};

/// Regular are crossings of two lines, and those at a border. There pieces that all but go on get a common direction, and a common
/// curvature unless they only ask for tangent planes; those that end on a neighbour run on into that. They keep their ends. What lies
/// on neighbours doesn't give way, and creases stay as they are.
RunOnPieces MS_run_on_pieces(std::span<const NetworkCurve> curves, double gap = kCloseJoint.gap);
