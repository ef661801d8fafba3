/*
 * Fills the kernel's global tolerances at start-up and hands two of them out. Initialisation runs
 * from top to bottom, so a base must stand above what is derived from it; changing ZQ_tol_dist
 * later leaves ZQ_tol_dist2 as it was.
 */
#include "nurbs/numbers/tolerances.h"

#include <cmath>

#include "application/tolerances.h"

double ZQ_tol_dist = get_bspline_tolerance();
double ZQ_tol_dist2 = ZQ_tol_dist * ZQ_tol_dist;
double ZQ_tol_dist10 = 10 * ZQ_tol_dist;
double ZQ_tol_knot = get_knot_tolerance();
double ZQ_tol_knot2 = ZQ_tol_knot * ZQ_tol_knot;
double ZQ_tol_mach = get_machine_tolerance();
double ZQ_tol_mach2 = ZQ_tol_mach * ZQ_tol_mach;
double ZQ_tol_mach10 = 10 * ZQ_tol_mach;
double ZQ_tol_machsqrt = std::sqrt(ZQ_tol_mach);
double ZQ_tol_parall = std::cos(1e-6);
double ZQ_tol_cfit = 0.001;

int Zq_get_fitting_tolerance(double* tolerance) {
    if (!tolerance) return -1;
    *tolerance = get_crv_fit_tolerance();
    return 0;
}

int Zq_get_object_tolerance(double* tolerance) {
    if (!tolerance) return -1;
    *tolerance = ZQ_tol_dist;
    return 0;
}
