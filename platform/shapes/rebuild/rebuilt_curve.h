// Curves rebuilt as users ask for it, in space or in a surface's parameters.
#pragma once
#include "nurbs/build.h"

enum class CurveRebuildWay : int32_t {
    Curvature = 1,  ///< spans where the curve bends, as many as the tolerance needs
    Match,          ///< on another curve's knots
    Uniform,
    SingleKnots,
    Copy,
    Reduce,  ///< without the knots that the tolerance doesn't need
};

struct CurveRebuild {
    CurveRebuildWay way = CurveRebuildWay::Uniform;
    double tolerance = 1e-3;
    int32_t degree = 0;  ///< for `Curvature` and `Uniform`; 0: the curve's
    /// For the same two; the most for `Curvature`. 0: there are as many control points as before. Negative: a share of the spans that
    /// it had, so -0.5 makes half of them.
    double spans = 0;
};

/// `pattern` is for `Match`. Null for what can't be done: no knots of others, too many spans needed.
ZqOwned<zq_spline> MC_rebuilt(const zq_spline& curve, const CurveRebuild& how,
                              const zq_spline* pattern = nullptr);
/// Of a curve in the parameters of a surface. The tolerance counts in space.
ZqOwned<zq_spline> MC_rebuilt_on(const zq_spline& uvCurve, const zq_surface& surface, const CurveRebuild& how,
                                 const zq_spline* pattern = nullptr);
