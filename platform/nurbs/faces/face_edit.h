// Edits of a face that change its surface and its trims together. Faces of one ring that lie on one surface change with
// it. Status results are 0, or -1 for null or unusable input, which then stays as it was.
#pragma once
#include "nurbs/fwd.h"

/// Maps the domain linearly onto [a, b], in u (direction 0) or v (1).
int zq_face_chv_ln(zq_face* face, double a, double b, int direction);
/// Cuts a surface down to a part of its domain.
int zq_srf_sub_trim(zq_surface* surface, double u0, double v0, double u1, double v1);
/// Cuts the surface down to what the faces on it use.
int zq_face_sub_trim(zq_face* face);

/// Puts in the edges along seams and poles that boundaries of a closed surface leave out where they only go on across
/// them. Answers how many there were to add; gaps that lie elsewhere stay.
int zq_face_add_seams(zq_face* face);

/// Gives a parameter-plane curve a knot wherever it crosses a knot line of the surface: those of constant u
/// (directions 0), of constant v (1) or all (2). Answers how many were added.
int zq_crv_uv_knots_at_srf_knots(zq_curve* curve, const zq_surface* surface, int directions);
int zq_face_pedges_add_iso_kn(zq_face* face, int directions);  ///< the same for every edge

/// The curve in space that a parameter-plane curve draws, piece by piece, within the tolerance. The caller owns it.
zq_curve* zq_crv_srf_xyz_uv(const zq_surface* surface, const zq_curve* uvCurve, double tolerance);
/// Draws the space curves of a ring of faces: all of them anew, or those that neither an edge nor its twin has. Answers
/// how many couldn't be drawn.
int ZQI_update3dBoundaries(zq_face* faces);
int ZQI_updateNull3dBoundaries(zq_face* faces);

namespace qxZQ {

/// Adds missing seams, removes edges without length and boundaries without area, closes small gaps between edges, puts the outermost
/// boundary first and turns all of them so that the material lies to their left.
int zqCleanupFace(zq_face* face);
int zqCleanupShell(zq_shell* shell);

}  // namespace qxZQ
