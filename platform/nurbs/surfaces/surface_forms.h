// What a surface's numbers mean: open, closed, periodic, collapsed edges; rational or not; planar or of a known
// shape. Edits happen in place and answer 0, or -1 for null.
//
// Edges are numbered 0 v start, 1 u end, 2 v end, 3 u start.
#pragma once
#include "nurbs/records.h"

/// The forms the geometry has: periodic when knots and control points repeat within the tolerances (degree 2 and up),
/// closed when the edges meet, else open.
int zq_q_srfp(const zq_surface* surface, double knotTolerance, double distanceTolerance, int* formU,
              int* formV);
int zq_q_srf_u_per(const zq_surface* surface);  ///< 1 when the geometry is periodic, whatever the form says
int zq_q_srf_v_per(const zq_surface* surface);
int zq_q_srf_clsd_u_eps(const zq_surface* surface, double tolerance);  ///< 1 when the edges meet
int zq_q_srf_clsd_v_eps(const zq_surface* surface, double tolerance);
int zq_q_srf_mek_u(const zq_surface* surface);  ///< 1 when both end knots are as multiple as the degree
int zq_q_srf_mek_v(const zq_surface* surface);

/// Find forms and poles out again. A periodic direction stays so while it repeats at all.
int zq_set_formuv(zq_surface* surface);
int zq_set_poleuv(zq_surface* surface);
/// Finds out again which directions close. Periodic ones stay, and none becomes periodic: these count their control points in another way.
int zq_set_closeduv(zq_surface* surface);
int zq_q_srf_sing(const zq_surface* surface,
                  int edge);  ///< 1 when the edge is one point, within `ZQ_tol_dist`

/// Gives every control point the weight 1. Nothing to do for a rational surface.
int zq_srf_to_rat(zq_surface* surface);
/// Rational surfaces count their weight as one more plain coordinate and back, for work that adds points up.
int zq_srf_to_hom(zq_surface* surface);
int zq_srf_to_real(zq_surface* surface);

/// 1 when all of the surface lies within the tolerance of a plane: a point on it and its unit normal, which goes with
/// the surface's own. 0 otherwise, and for a surface without extent.
int zq_q_srf_plnr(const zq_surface* surface, double tolerance, double* point, double* normal);

/// Shapes with rings about an axis have parameter lines along their lines of curvature.
enum ZqSurfaceType {
    ZQ_SRF_GENERAL = 0,
    ZQ_SRF_PLANE = 1,
    ZQ_SRF_CYLINDER = 2,
    ZQ_SRF_CONE = 3,
    ZQ_SRF_SPHERE = 4,
    ZQ_SRF_TORUS = 5,
    ZQ_SRF_REVOLVED = 6
};
/// What the surface is, within `ZQ_tol_dist`.
int zq_get_srf_type(const zq_surface* surface);
