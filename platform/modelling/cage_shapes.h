// Cages made from curves, moved, and smoothed by hand.
#pragma once
#include "base/linear/shapes.h"
#include "modelling/cage.h"
#include "nurbs/fwd.h"

namespace qxDGD {

struct CageRevolve {
    qxLinear::Line axis{{}, qxLinear::Normal::zAxis};
    double from = 0, to = 360;  ///< degrees about the axis
    int facesAround = 12;
    int facesAlong = 6;  ///< about so many where the curve has sharp corners: faces end there
    /// How far faces go by the way that the curve turns in, and not by its length.
    double byBending = 0.8;
};
/// The limit surface passes through the curve wherever it stops on its way round, and its sharp corners are creases. Where the curve ends on
/// the axis, it closes there. A closed one has its outside outside, whichever way that runs. Empty where it meets the axis elsewhere or isn't
/// sound, and for no turn.
SubdivControlCage revolvedCage(const zq_spline& curve, const CageRevolve& how);

/// All faces show their other side, and creases are drawn as before.
void turnCageRound(SubdivControlCage& cage);
/// Its outside stays outside: of a mirror image all faces run the other way round. True for those.
bool placeCage(SubdivControlCage& cage, const qxLinear::AffineMatrix& matrix);

/// Vertices of the face, and less so those next to it, go towards the middle of their neighbours: by the whole way for 1. On borders and
/// creases those along them count alone, and corners stay.
void smoothCage(SubdivControlCage& cage, int32_t face, double amount);
/// The same within the surface, and along creases: faces become more alike, and its shape stays. Borders stay unless they may move along
/// themselves.
void relaxCage(SubdivControlCage& cage, int32_t face, double amount, bool movesBorders);

}  // namespace qxDGD
