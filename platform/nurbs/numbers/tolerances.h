// The kernel's tolerances, read at each use. Callers may change one for a call and put it back.
#pragma once

extern double ZQ_tol_dist;      ///< two points this close are one
extern double ZQ_tol_dist2;     ///< its square
extern double ZQ_tol_dist10;    ///< ten times it
extern double ZQ_tol_knot;      ///< two knots this close are one
extern double ZQ_tol_knot2;     ///< its square
extern double ZQ_tol_mach;      ///< what rounding leaves behind
extern double ZQ_tol_mach2;     ///< its square
extern double ZQ_tol_mach10;    ///< ten times it
extern double ZQ_tol_machsqrt;  ///< its root
extern double ZQ_tol_parall;    ///< cosine from which two directions are parallel
extern double ZQ_tol_cfit;      ///< how far a fitted curve may stay off

/// What a new fit is held to, and how exact objects are. 0; -1 for null.
int Zq_get_fitting_tolerance(double* tolerance);
int Zq_get_object_tolerance(double* tolerance);
