// The control points at an end of a spline, and the derivatives that it has there. At its last point derivatives are by the
// growing parameter too.
//
// Points are as splines store them: rational ones multiplied by their weight, which follows. Weights are never computed: who asks
// for a point has its weight in place.
#pragma once
#include "nurbs/fwd.h"

struct SplineEnd {
    int degree = 3;
    int dim = 3;
    bool rational = false;
    double knots[3] = {0, 1, 1};  ///< at the end, and where the first two spans stop, seen from there
};
/// The start (0) or the end (1) of a clamped spline.
SplineEnd MO_spline_end(const zq_spline& spline, int end);

// Derivatives from the end's own point and its neighbours
void MO_end_deriv1(const SplineEnd& end, const double* P0, const double* P1, double* derivative);
void MO_end_deriv2(const SplineEnd& end, const double* P0, const double* P1, const double* P2,
                   double* derivative);

// Points from derivatives
void MO_cv1_from_deriv1(const SplineEnd& end, const double* P0, const double* derivative, double* P1);
void MO_cv0_from_deriv1(const SplineEnd& end, const double* P1, const double* derivative, double* P0);
/// False for degree 1, whose second derivative is always 0: P2 stays.
bool MO_cv2_from_deriv2(const SplineEnd& end, const double* P0, const double* first, const double* second,
                        double* P1, double* P2);
