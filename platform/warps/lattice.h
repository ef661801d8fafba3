// A box of vertices that users move, and what lies in it with them.
#pragma once
#include <array>
#include <vector>

#include "base/linear.h"
#include "nurbs/fitting/warp.h"

namespace qxWarp {

struct Lattice {
    qxLinear::AffineMatrix place;  ///< of the box whose edges are the axes
    std::array<int, 3> counts{4, 4, 4};
    std::vector<qxLinear::Vector> moves;  ///< of the vertices, x running fastest; as many as there are

    bool isValid() const;
    int degree(int axis) const { return std::min(3, counts[axis] - 1); }
    /// Where a vertex lies at rest: nearer to the sides than a third, so that lattices moved, turned and scaled as a whole take all
    /// along alike.
    qxLinear::Point rest(int x, int y, int z) const;
};

template <class Io>
void fields(Io& io, Lattice& lattice) {
    io("place", lattice.place);
    io("counts", lattice.counts);
    io("moves", lattice.moves);
}

/// Moves what lies inside. Where what is to be warped reaches beyond a side of the box, moves fade out behind that side, else they
/// end with it. The reach is that seen from the box, whose corners are 0 and 1.
nurbs::Warp latticeWarp(const Lattice& lattice, const qxLinear::Range3d& reach);

}  // namespace qxWarp
