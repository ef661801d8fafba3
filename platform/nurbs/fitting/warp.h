// Shapes that follow a warp of space. Neighbours that met, or ran on into each other, still do, though none knows of the other.
#pragma once
#include <functional>
#include <span>

#include "base/linear/points.h"
#include "nurbs/build.h"

namespace nurbs {

/// Moves points in place, each for itself; false where it has no place for one, which ends the fit. Called on several threads.
using Warp = std::function<bool(std::span<qxLinear::Point> points)>;

/// About this place a warp changes within that length. Where it bends no more than a small part of a shape, nobody would look there
/// without being told.
struct WarpFocus {
    qxLinear::Point at;
    double size = 0;
};

enum class WarpKnots {
    Own,       ///< those of the shape
    ForEdges,  ///< more where edges need them to keep the tolerance
    AsNeeded   ///< more wherever the shape does
};

/// A surface with the parameters, degrees and weights of the old one, and knots as said: raise its degrees first to let it bend more
/// smoothly. `deviation` tells how far it is off at most, which is more than the tolerance where knots may not be added, or where
/// the warp has an edge, or where it would take more spans than allowed along an edge or inside. Null for unusable surfaces, and where
/// the warp fails.
constexpr int kAnySpans = 10'000;
ZqOwned<zq_surface> fitWarped(const zq_surface& surface, const Warp& warp, WarpKnots knots, double tolerance,
                              double& deviation, int mostSpans = kAnySpans,
                              std::span<const WarpFocus> foci = {});
/// The same for a curve. Edges of surfaces come out as it does.
ZqOwned<zq_spline> fitWarped(const zq_spline& spline, const Warp& warp, WarpKnots knots, double tolerance,
                             double& deviation, int mostSpans = kAnySpans,
                             std::span<const WarpFocus> foci = {});

/// What is to bend smoothly needs a degree that can. Periodic directions keep theirs. False where they can't be raised.
bool raiseDegrees(zq_surface& surface, int least);
bool raiseDegrees(zq_spline& spline, int least);

}  // namespace nurbs
