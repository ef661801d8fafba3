// Moving kernel objects in space: splines, curves, surfaces, faces with their surface and space curves, shells.
// Everything happens in place. The answer is 1, or 0 when the object or the numbers can't be used.
//
// Matrices multiply rows from the right: p' = p M, with the translation in the last row.
#pragma once
#include "nurbs/fwd.h"

int zq_transform(zq_ob* object, const double (*matrix)[4]);
int zq_transform_4x4(zq_ob* object, const double (*matrix)[4]);
int zq_translate(zq_ob* object, const double* vector);
int zq_scale(zq_ob* object, const double* centre, double factor);
int zq_rotate(zq_ob* object, const double* point, const double* axis,
              double angle);  ///< radians, right-handed

int zq_tr_bs_scl(zq_spline* spline,
                 const double* factors);  ///< each coordinate by its own factor, about the origin
int zq_tr_srf_scl(zq_surface* surface, const double* factors);
int zq_tr_bs_trn(zq_spline* spline, const double* vector);

int zq_curve_transform_fmatrix(const float* matrix, zq_spline* spline);  ///< 16 numbers, row by row
int zq_surface_transform_fmatrix(const float* matrix, zq_surface* surface);
