// The smooth surface that a cage stands for, as splines.
//
// Nearly everywhere it consists of bicubic pieces, which one spline holds exactly. Only around irregular points it is our own
// (`limit_caps.h`): true to 0.001 of an edge for five faces, 0.008 for eight, and smoother than the limit would be.
#pragma once
#include <span>
#include <vector>

#include "modelling/cage.h"
#include "nurbs/evaluate/compact.h"

namespace qxLinear {
class Plane;
}

namespace qxDGA {

/// One spline for a face with four corners, running from its first corner along its first side; n for one with n, each of which starts
/// at a corner and runs along the side behind it.
int limitSurfaceCount(const qxDGD::SubdivControlCage& cage, int32_t face);

/// Those of the faces, in their order. The same cage gives the same numbers to the last bit, whichever faces are asked for together. No
/// splines at all where the cage is no surface.
///
/// With a mirror, border edges on it run on into their own reflection.
struct CageMirror {
    const qxLinear::Plane& plane;
    double tolerance;
};
std::vector<qxZQ::zqCompactSurface> limitSurfaces(const qxDGD::SubdivControlCage& cage,
                                                  std::span<const int32_t> faces,
                                                  const CageMirror* mirror = nullptr);

/// Where vertices lie on the limit surface.
std::vector<qxLinear::Point> limitPoints(const qxDGD::SubdivControlCage& cage,
                                         std::span<const int32_t> vertices,
                                         const CageMirror* mirror = nullptr);
/// Moves them so that their limit points reach the places. False, with nothing changed, where that can't be.
bool moveLimitPoints(qxDGD::SubdivControlCage& cage, std::span<const int32_t> vertices,
                     std::span<const qxLinear::Point> places, const CageMirror* mirror = nullptr);

/// The faces whose surfaces may change with those whose corners or neighbours have changed, in ascending order.
std::vector<int32_t> facesThatFollow(const qxDGD::SubdivControlCage& cage, std::span<const int32_t> changed);

}  // namespace qxDGA
