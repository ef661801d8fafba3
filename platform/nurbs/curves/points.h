// Lists of points: samples of curves, corners of polylines, parameters to cut at. Callers keep what they like behind
// the coordinates of a point, a parameter mostly.
#pragma once
#include <cstddef>
#include <vector>

#include "nurbs/fwd.h"

struct zq_cpl {
    int dim = 3;  ///< doubles per point
    std::vector<double> values;

    int count() const { return static_cast<int>(values.size()) / dim; }
    double* point(int i) { return values.data() + static_cast<size_t>(i) * dim; }
    const double* point(int i) const { return values.data() + static_cast<size_t>(i) * dim; }
};

/// `count` points of zeros to begin with. Null for a dimension below 1.
zq_cpl* zq_bld_cpl(int dim, int count = 0);
void zq_db_cpl(zq_cpl** list);
inline void zq_delete(zq_cpl** list) {
    zq_db_cpl(list);
}

/// Appends a copy of a point (zeros for null) and answers it; it moves with the next one.
double* zq_cpl_app_pt(zq_cpl* list, const double* point);
/// Puts a point where the first coordinates ascend.
double* zq_cpl_ins(zq_cpl* list, const double* point);
void zq_cpl_set_n(zq_cpl* list, int count);  ///< drops points at the end, or adds zeros

/// Drops every point that lies within the tolerance of the one kept before it, the last point excepted: that one stays
/// for it. `coordinates` are compared, all of them for 0. Answers how many went.
int zq_cpl_rem_dup(zq_cpl* list, double tolerance, int coordinates = 0);
/// Drops points that the polyline through the others passes within the tolerance.
int zq_cpl_rem_red(zq_cpl* list, double tolerance);

/// The plane that fits points in space best: their middle and its unit normal, which points upwards, or else along y or x. -1 for fewer
/// than three, or points on a line.
int zq_plane_pts(const double* const* points, int count, double* origin, double* normal);
int zq_plane_cpl(const zq_cpl* list, double* origin, double* normal);

/// The polyline through the points, its parameter the way along it. Null when they are all in one place.
zq_spline* zq_bs_linear(const zq_cpl* list);
/// Clamped knots for a spline with a span between each two points: uniform (0) or spaced like the points (1).
int zq_set_bs_kn(zq_spline* spline, const zq_cpl* list, int spaced);
/// The points as a spline's control points, with the weight 1. Their numbers have to agree.
int zq_set_lin_coef(zq_spline* spline, const zq_cpl* list);
