// Lines, circles and the other conics as splines, and what they are made of. All are exact. Builders answer null for
// points and numbers that make no such curve; `dim` is 2 or 3, and then points have as many numbers.
//
// Angles are radians, counted right-handed about the normal. Curves between two angles have these as their domain; one
// that turns backwards has the angles with changed sign. Other curves run from 0 to 1.
#pragma once
#include "nurbs/fwd.h"

zq_spline* zq_bs_line_2pt(const double* from, const double* to, int dim = 3);
zq_spline* zq_bs_line_t2pt(double t0, double t1, const double* from, const double* to, int dim = 3);
zq_curve* zq_crv_line_2pt(const double* from, const double* to, int dim = 3);
zq_curve* zq_crv_line_t2pt(double t0, double t1, const double* from, const double* to, int dim = 3);

/// Angles count from the direction to `start`, which needn't lie at the radius.
zq_spline* zq_bs_carc_ang(const double* centre, const double* normal, double radius, const double* start,
                          double angle0, double angle1, int dim = 3);
zq_curve* zq_crv_carc_ang(const double* centre, const double* normal, double radius, const double* start,
                          double angle0, double angle1, int dim = 3);
/// From the direction of one point, round the centre, to that of another; a whole turn where they agree.
zq_spline* zq_bs_carc_radius(const double* start, const double* end, const double* centre,
                             const double* normal, double radius, int dim = 3, int* error = nullptr);
zq_spline* zq_bs_carc_3pt(const double* start, const double* middle, const double* end, int dim = 3);
/// Whole circles.
zq_spline* zq_bs_cir_3pt(const double* a, const double* b, const double* c, int dim = 3);
zq_spline* zq_bs_cir_CrN(const double* centre, double radius, const double* normal, int dim = 3,
                         int* error = nullptr);

/// About the z axis at distance 1, climbing by the pitch in a whole turn, from height 0 on. No spline does that exactly:
/// the distance is, the height within the tolerance.
zq_spline* zq_bs_helix(double pitch, double angle0, double angle1, double tolerance);

/// centre + cos t A + sin t B, for t from t0 to t1.
zq_spline* zq_bs_ell(const double* centre, const double* A, const double* B, double t0, double t1,
                     int dim = 3);
/// centre +- a cosh t U + b sinh t V, on the branch and between the heights along V of two points.
zq_spline* zq_bs_hyper(const double* centre, const double* U, const double* V, double a, double b,
                       const double* from, const double* to, int dim = 3);
/// vertex + t^2 / (4 focal) U + t V, between the heights along V of two points.
zq_spline* zq_bs_parab(const double* vertex, const double* U, const double* V, double focal,
                       const double* from, const double* to, int dim = 3);
/// From A, leaving along TA, to B, arriving along TB: a circle where both tangents are equally long, else the conic next
/// to one. Null when the tangents don't meet between the points.
zq_spline* zq_bs_cnc_rr_bl(const double* A, const double* TA, const double* B, const double* TB, int dim,
                           int* error = nullptr);

/// Kinds of a x^2 + b x y + c y^2 + d x + e y + f = 0.
enum ZqConic {
    ZQ_CONIC_NONE = 0,
    ZQ_CONIC_LINE = 1,
    ZQ_CONIC_PARABOLA = 2,
    ZQ_CONIC_CIRCLE = 3,
    ZQ_CONIC_ELLIPSE = 4,
    ZQ_CONIC_HYPERBOLA = 5
};
/// What the equation is. Centre (of a parabola the vertex), unit axes and their half lengths: the longer one of an
/// ellipse first, a hyperbola's towards its branches, a parabola's to its focus, with the distance. Lines and nothing
/// leave the outputs as they were; any output may be null.
int zq_coef_type(const double* coefficients, int dim, double* centre, double* U, double* V, double* a,
                 double* b);
/// The equation's six coefficients. 0, or -1 for lengths and axes that make none.
int zq_coef_ell_hyp(const double* centre, const double* U, double a, const double* V, double b, int hyperbola,
                    int dim, double* coefficients);
int zq_coef_parab(const double* direction, const double* vertex, double focal, int dim, double* coefficients);

/// Centre and radius of curvature. 1, and no output, where the curve is straight; -1 without a tangent.
int zq_cen_rad_bs(const zq_spline* spline, double t, double* centre, double* radius);
/// 1 when the spline is a circular arc within `ZQ_tol_dist2`, with the normal it turns about. Outputs may be null.
int zq_pro_cir(const zq_spline* spline, double* centre, double* radius, double* normal);
/// Unit tangent at the first of three points on a circle. -1 for points on a line.
int zq_set_cir_tan_3pt(const double* a, const double* b, const double* c, double* tangent);

namespace nurbs {

/// Centre, unit normal and radius of the circle through three points. False for points on a line.
bool circleThrough(const double* a, const double* b, const double* c, double* centre, double* normal,
                   double* radius);

}  // namespace nurbs
