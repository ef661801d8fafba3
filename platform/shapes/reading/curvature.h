// How surfaces bend at a place, and the lines along which they bend alike.
#pragma once
#include "nurbs/build.h"

namespace qxUtil {
class Progress;
}

/// The numbers that callers keep these by.
enum class CurvatureKind : int { Mean = 0, Gaussian = 1, Least = 2, Most = 3 };

/// Least and most go by magnitude.
struct SurfaceCurvatures {
    double values[4] = {};  ///< by `CurvatureKind`
    double point[3] = {};
};
/// Near a pole, the curvatures from a little inside. All are 0 where the surface has none.
SurfaceCurvatures MS_curvatures_at(const zq_surface* surface, double u, double v);

/// A direction as a unit vector in space, and as the step of the parameters that it takes.
struct SurfaceDirection {
    double space[3] = {}, uv[2] = {};
};
enum class BendShape : int { Saddle = -1, Flat = 0, Dome = 1 };  ///< a cylinder counts as flat
struct PrincipalCurvatures {
    double point[3] = {};
    double values[2] = {};  ///< the larger one first; positive where the surface bends towards its normal
    SurfaceDirection directions[2];
    /// Along these the surface doesn't bend: none on a dome, one on a cylinder, two on a saddle.
    SurfaceDirection asymptotes[2];
    int asymptoteCount = 0;
    BendShape shape = BendShape::Flat;
};
/// False at poles and folds, where there is no answer.
bool MS_principal_curvatures_at_uv(const zq_surface* surface, double u, double v, PrincipalCurvatures& found);

/// Where a curvature has the value, in the surface's parameters: dimension 2, a piece for each line. Null when it has it
/// nowhere. Where it leaps over the value, across a knot, there is no line.
ZqOwned<zq_curve> MS_curvature_contour(const zq_surface* surface, CurvatureKind kind, double value,
                                       double tolerance, int density, int depth,
                                       qxUtil::Progress* progress = nullptr);
