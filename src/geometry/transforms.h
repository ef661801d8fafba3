// Moving kernel geometry together with what hangs on it: the descriptions of what it was built as, and the places that
// clusters remember for its control points. Everything happens in place; null geometry is left alone.
//
// Matrices multiply rows from the right: p' = p M, with the translation in the last row.
#pragma once
#include "base/linear/matrix.h"
#include "nurbs/fwd.h"

struct MO_Curve_on_Surface;
struct Spline_surface;

void MO_transform_zq_spline(const double (*matrix)[4], zq_spline* spline);
/// The control points alone, nothing that hangs on them.
void MO_transform_zq_spline_cvs(const double (*matrix)[4], zq_spline* spline);
void MO_transform_zq_curve(const double (*matrix)[4], zq_curve* curve);
/// The splines of a curve on surface and of all that follow it, in the parameter plane.
void MO_transform_cos_list(const double (*matrix)[4], MO_Curve_on_Surface* first);
/// The surface is rational afterwards.
void MO_transform_zq_surface(const double (*matrix)[4], zq_surface* surface);

/// The edges of a ring of faces: their curves in space, or in the parameter plane.
void MO_transform_face_list_curves(const double (*matrix)[4], zq_face* first, bool inSpace);
/// The shell has a box of its new place at once.
void MO_transform_zq_shell(const double (*matrix)[4], zq_shell* shell);

/// What a geometry record holds; a surface with the edges of its trims.
void MO_transform_ss_shell(const double (*matrix)[4], Spline_surface* ss);
void MO_transform_ss_surface(const double (*matrix)[4], Spline_surface* ss);

// The same with a matrix of its own type

inline void MO_transform_zq_spline(const qxLinear::AffineMatrix& matrix, zq_spline* spline) {
    MO_transform_zq_spline(qxLinear::ProjMatrix(matrix).array(), spline);
}
inline void MO_transform_zq_curve(const qxLinear::AffineMatrix& matrix, zq_curve* curve) {
    MO_transform_zq_curve(qxLinear::ProjMatrix(matrix).array(), curve);
}
inline void MO_transform_zq_surface(const qxLinear::AffineMatrix& matrix, zq_surface* surface) {
    MO_transform_zq_surface(qxLinear::ProjMatrix(matrix).array(), surface);
}
inline void MO_transform_face_list_curves(const qxLinear::AffineMatrix& matrix, zq_face* first,
                                          bool inSpace) {
    MO_transform_face_list_curves(qxLinear::ProjMatrix(matrix).array(), first, inSpace);
}

/// The matrix that carries one box onto another. False, with the identity, when they agree. An axis along which the
/// first box has no extent stays as it is.
bool MO_box_map_matrix(double (*matrix)[4], const double* min1, const double* max1, const double* min2,
                       const double* max2);
