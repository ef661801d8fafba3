// Surfaces from the arrays of programs: what is checked, and which errors are reported.
#pragma once
#include "nurbs/fwd.h"
#include "vorel/VoCurveFormType.h"
#include "vorel/VoStatusCode.h"

namespace api {

struct SurfaceArrays {
    struct Direction {
        int degree;
        curveFormType form;
        const double* knots;
        int CVs;
        int knotCount = 0;  ///< only where the knots are those that bound the spans
    };

    // Both take their arguments in the order in which programs give them.

    SurfaceArrays(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm, const double* uKnots,
                  const double* vKnots, int uCVs, int vCVs, const double (*controlPoints)[4])
        : u{uDegree, uForm, uKnots, uCVs},
          v{vDegree, vForm, vKnots, vCVs},
          points(controlPoints),
          allKnots(true) {}
    SurfaceArrays(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm, int uKnotCount,
                  int vKnotCount, const double* uKnots, const double* vKnots, int uCVs, int vCVs,
                  const double (*controlPoints)[4])
        : u{uDegree, uForm, uKnots, uCVs, uKnotCount},
          v{vDegree, vForm, vKnots, vCVs, vKnotCount},
          points(controlPoints),
          allKnots(false) {}

    Direction u, v;
    const double (*points)[4];  ///< row by row, v runs faster
    bool allKnots;              ///< or those that bound the spans
};

/// The surface is new. Null, and the status, for arrays that make none.
zq_surface* makeSurface(const SurfaceArrays& arrays, VoStatusCode& status);
/// With the checks alone that the kernel can't do without, and without reporting errors. Takes all knots.
zq_surface* makeSurfaceUnchecked(const SurfaceArrays& arrays);

}  // namespace api
