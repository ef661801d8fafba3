// Arc lengths, and the parameters that lie at them. Lengths are right to about the last digits whatever tolerance
// the caller can live with. `error` (may be null) becomes 0, or -1 for a null or unusable object, an error that the
// result 0 then stands for. Lengths below 0 or beyond the end mean the start or the end.
#pragma once
#include <span>
#include <vector>

#include "nurbs/records.h"

double zq_len_bs(const zq_spline* spline, double tolerance, int* error = nullptr);
double zq_len_crv(const zq_curve* curve, double tolerance, int* error = nullptr);
double zq_len_sp(const zq_spline* spline, int span, double tolerance, int* error = nullptr);
/// Between two parameters of a spline, which needn't lie in one span.
double zq_len_seg_Rom(const zq_spline* spline, double t0, double t1, double tolerance);

/// The area that a closed curve encloses, seen along a unit normal: for one that crosses itself, less what it goes round the other
/// way. -1 in `error` as well for one that doesn't close.
double zq_area_crv(const zq_curve* curve, const double* normal, double tolerance, int* error = nullptr);

/// The length from the start to a parameter.
double zq_crvd_fs_bs(const zq_spline* spline, double t, double tolerance, int* error = nullptr);
double zq_crvd_fs_crv(const zq_curve* curve, double t, double tolerance, int* error = nullptr);

/// Point and parameter at a length from the start, or at a fraction of the whole. Either output may be null. The
/// answer is 0 inside, -1 at or before the start and 1 at or behind the end.
int zq_crvp_fs_bs(const zq_spline* spline, double length, double tolerance, double* point, double* t,
                  int* error = nullptr);
int zq_crvp_fs_crv(const zq_curve* curve, double length, double tolerance, double* point, double* t,
                   int* error = nullptr);
int zq_crvp_fs_sp(const zq_spline* spline, int span, double length, double tolerance, double* point,
                  double* t, int* error = nullptr);
int zq_crvp_fract_bs(const zq_spline* spline, double fraction, double tolerance, double* point, double* t,
                     int* error = nullptr);
int zq_crvp_fract_crv(const zq_curve* curve, double fraction, double tolerance, double* point, double* t,
                      int* error = nullptr);

/// The length of every span, kept on the spline since it was last measured; null when it wasn't. `zq_boxdel` drops it
/// as well.
const std::vector<double>* zq_sub_str_get(const zq_spline* spline);
void zq_sub_str_clr(zq_spline* spline);

/// Gives each span of a spline in Bezier pieces a share of [0, total] that fits its length.
int zq_bs_Bez_to_pc_al(zq_spline* spline, double total);

/// The integral of a function, to the tolerance or as near as it can be had; `error` becomes -1 when that is not near.
double zq_integ_fn(double (*function)(double), double a, double b, double tolerance, int* error = nullptr);

namespace nurbs {

/// The places at ascending lengths from a curve's start, in one walk along it. None for an unusable curve.
struct LengthPlace {
    const zq_spline* piece;
    double t;
};
std::vector<LengthPlace> placesAtLengths(const zq_curve* curve, std::span<const double> lengths);

}  // namespace nurbs
