// How far a surface lies from a cell's two triangles, measured on the surface itself. Where it turns on a way no longer than the
// tolerance, as beside poles that aren't quite one point, derivatives tell nothing of the places next to them.
#pragma once
#include "nurbs/triangles/bending.h"

namespace nurbs {

/// The normal of a part of the surface that reaches so far in u and v. It is 0 where the part is no broader than the chord: however
/// it turns, triangles there are as good as a line.
void normalOfPart(const SurfaceView& surface, const double* uv, const double* steps, double chord,
                  double* normal);

struct MeasuredCell {
    /// Which diagonals may part it: from the lowest to the highest corner, and the other one.
    bool rising, falling;
    bool splitU;  ///< the way to halve it where neither may
};

/// At so many places, at least, in each direction.
MeasuredCell measureCell(const SurfaceView& surface, const Rectangle& cell, int placesU, int placesV,
                         double chord, double turn);

}  // namespace nurbs
