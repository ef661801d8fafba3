// Drawings that are their own mirror image but for what their curves were fitted to.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "shapes/networks/drawn_curve.h"

namespace curvenet {

/// Gives a piece's edge its curve.
using FitPiece = std::function<void(Piece&)>;
/// Fits all pieces. Both halves of such a drawing first become exact mirror images, by their mean: where faces have two ways to be smooth,
/// each half would take its own. That moves no place farther than half the tolerance for each of up to three mirrors.
void fitHalvesAlike(std::span<Piece> pieces, std::vector<Vertex>& vertices, double tolerance,
                    const FitPiece& fit);

}  // namespace curvenet
