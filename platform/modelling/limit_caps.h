// The surfaces around points where a cage has no regular pieces: in the middle of other than four faces, of faces with other than four
// corners, and where creases end or turn.
//
// Each face there gets a cell with a few knots of its own. What its control points are is settled once for each kind of corner, for
// every shape: by least squares that ask for equal tangent planes and curvature where cells meet, and for a polynomial over them all.
#pragma once
#include <array>
#include <complex>
#include <memory>
#include <vector>

#include "modelling/limit_pieces.h"

namespace qxDGA {

class LimitCap {
 public:
    /// The one for all fans of this kind. It is made at its first use.
    static const LimitCap& of(const LimitFan& fan);

    /// Knots of a cell, counted from the point, as shares of its size. Control points beyond them follow from the pieces around.
    static constexpr int kKnots = 3;
    static constexpr int kSide = kKnots + 4;
    /// As the kernel has them: the cell's, and those of the pieces behind it.
    static const std::array<double, kSide + 2>& knots();

    static constexpr int kRing = 48;
    /// From the `addToRing` of all sectors to kSide * kSide control points for each sector, (i, j) at [kSide * i + j]. Neighbours get the
    /// same on their common edge, to the last bit.
    std::vector<qxLinear::Point> fill(const std::vector<qxLinear::Point>& ring) const;

 private:
    struct Maker;
    friend struct Maker;

    int m_count = 0;
    bool m_isClosed = false;
    bool m_isRound = false;  ///< all sectors are alike: one row of blocks tells all
    std::vector<double> m_weights;
};

/// The control points of the three pieces around a sector's cell, kRing of them, in its directions.
void addToRing(const LimitPieces& pieces, const LimitSector& sector, std::vector<qxLinear::Point>& ring);

/// Weights of the four control points of a cubic span for its blossom. `knots` are the six about it; it lies between the middle two.
void blossomWeights(const double* knots, const double* arguments, double* weights);

}  // namespace qxDGA
