// Areas and curvatures of surfaces, and directions carried between the parameter plane and space. Status results are
// 0, or -1 for null, unusable objects and places where there is no answer; outputs are then untouched.
#pragma once
#include "nurbs/fwd.h"

/// The area of the whole surface, right to the tolerance (at most a millionth of the area) and usually to many more
/// digits; one that folds back on itself, to about 1e-8 of the area. `error` (may be null) becomes 0, or -1 for a null or
/// unusable surface, an error that the result 0 then stands for.
double zq_area_srf(const zq_surface* surface, double tolerance, int* error = nullptr);
/// The area within the boundaries of a face, just as right. With `moved`, that of the same part of another surface: a copy
/// of the face's own that lies elsewhere.
double zq_mp_area_fac(const zq_face* face, double tolerance, int* error = nullptr,
                      const zq_surface* moved = nullptr);

/// Principal curvatures of a surface or a face's surface, the larger one first. Positive where the surface bends towards
/// its normal. The directions they go with are unit vectors in space; at umbilics any two at right angles.
int zq_curva_srf(double u, double v, const zq_ob* object, double* k1, double* k2,
                 double* direction1 = nullptr, double* direction2 = nullptr);
/// Curvature of the section along a direction in space, which is laid into the surface first. `reversed` looks at it
/// from behind.
int zq_curva_srf_ns(double u, double v, const zq_ob* object, const double* direction, int reversed,
                    double* curvature);

/// Where a step in the parameter plane leads in space, and the point it starts from.
int zq_srf_duv_map_dV(double u, double v, const zq_surface* surface, const double* duv, double* point,
                      double* dV);
/// The step in the parameter plane that leads as near as possible to a direction in space.
int zq_srf_dV_map_duv(double u, double v, const zq_surface* surface, const double* dV, double* duv);
