// Surfaces rebuilt as users ask for it, and how far from each other two surfaces are.
#pragma once
#include "nurbs/build.h"

enum class SurfaceRebuildWay : int32_t {
    Match = 1,  ///< on the knots of others
    Uniform,
    SingleKnots,
    Reduce,       ///< without the knots that the tolerance doesn't need
    NonRational,  ///< without weights, and with so many even spans that the tolerance holds; where none do, on the surface's own knots
    CubicFit,     ///< the two ways of PlainCubic
    CubicHermite,
    Plain,  ///< as `Uniform`, without weights
};

struct SurfaceRebuild {
    SurfaceRebuildWay way = SurfaceRebuildWay::Uniform;
    double tolerance = 1e-3;
    double angle = 0;  ///< in radians: how much the cubics' normals may turn; 0 for any
    /// Degrees of 0 are the surface's own. Spans of 0 leave the number of control points; negative ones are shares of the spans that
    /// it had, so -0.5 makes half of them.
    int32_t degreeU = 0, degreeV = 0;
    double spansU = 0, spansV = 0;
    bool inU = true, inV = true;  ///< the other direction stays as it is, where the way allows that
};

/// The patterns are for `Match`; null keeps the surface's own knots. Null for what can't be done.
ZqOwned<zq_surface> MS_rebuilt(const zq_surface& surface, const SurfaceRebuild& how,
                               const zq_surface::Direction* patternU = nullptr,
                               const zq_surface::Direction* patternV = nullptr);

struct SurfaceGap {
    double distance = 0;
    double u = 0, v = 0;  ///< where, on the first one
};
/// The largest distance between a surface and another one, from both sides.
SurfaceGap MS_apart_at_most(const zq_surface& surface, const zq_surface& other);
