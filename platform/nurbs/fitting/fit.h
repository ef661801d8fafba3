// Splines through points, and splines near points, curves and surfaces.
//
// Points are given in order; all their coordinates count, and the spline has as many. Neighbours that coincide count once.
// Parameters run with the chords' length from 0 unless something else is said. Directions at the ends point forward along
// the curve and may have any length; null leaves an end free.
//
// Builders answer null for input that makes no curve: null, fewer than two points, all in one place, numbers that aren't
// finite. Status results are 0 or -1, with nothing changed.
#pragma once
#include "nurbs/curves/points.h"
#include "nurbs/records.h"

// Through all points

/// A cubic with continuous curvature and a knot at every point; the knots are 0, 1, 2 ... when `uniform` is set.
zq_spline* zq_bs_cub_intp_cpl(const zq_cpl* points, const double* startDirection = nullptr,
                              const double* endDirection = nullptr, bool uniform = false);
/// Moves a cubic's control points so that it has these points at its knots: as many as there are, each once inside. The
/// ends take derivatives, not directions.
int zq_bs_cub_intp_kn(const zq_cpl* points, zq_spline* spline, const double* startDerivative = nullptr,
                      const double* endDerivative = nullptr);
/// The same for a periodic cubic, whose last knot is its first one again: one point less.
int zq_bsp_cub_coef(const zq_cpl* points, zq_spline* spline);
/// The spline of degree 2 k + 1 that has k derivatives at each of its points. `values` holds for one parameter after the
/// other the point and its derivatives, `dim` doubles each.
zq_spline* zq_bs_hrm_intp(int dim, int derivatives, int count, const double* parameters,
                          const double* values);

/// A cubic on [0, 1] from one point to another, with these derivatives.
inline zq_spline* zq_bs_cub_ph(const double* P, const double* P1, const double* Q, const double* Q1,
                               int dim = 3) {
    const double ends[] = {0, 1};
    std::vector<double> values;
    for (const double* part : {P, P1, Q, Q1}) values.insert(values.end(), part, part + dim);
    return zq_bs_hrm_intp(dim, 1, 2, ends, values.data());
}

// Within a tolerance, with few spans

/// A cubic that passes every point within the tolerance, the first and the last exactly. Its curvature is continuous; a corner
/// is rounded between the two points beside it.
zq_spline* zq_bs_cub_fit_cpl(const zq_cpl* points, double tolerance, const double* startDirection = nullptr,
                             const double* endDirection = nullptr);
/// The same in another degree, from 2 on. Null when it takes more than so many spans; 0 sets no limit.
zq_spline* zq_bs_fit_cpl(const zq_cpl* points, int degree, int mostSpans, double tolerance,
                         const double* startDirection = nullptr, const double* endDirection = nullptr);
/// A periodic cubic. The first point may or may not be repeated at the end.
zq_spline* zq_bsp_cub_fit_cpl(const zq_cpl* points, double tolerance);
zq_curve* zq_crv_cub_fit_cpl(const zq_cpl* points, double tolerance);

/// The curve in space that a parameter-plane curve on the surface stands for, at each parameter within the tolerance. It
/// is exact where the surface has it as a line of constant u or v. `error` (may be null) becomes 0, or -1 with null.
zq_curve* zq_crv_fit_bs_uv(const zq_spline* uvSpline, const zq_surface* surface, double tolerance,
                           int* error = nullptr);
zq_curve* zq_crv_fit_bs_uv(const zq_curve* uvCurve, const zq_surface* surface, double tolerance,
                           int* error = nullptr);

// Least squares on given knots

/// What a fit keeps at its ends; null leaves it free.
struct ZqHeldEnds {
    const double* startPoint = nullptr;
    const double* startDerivative = nullptr;
    const double* endPoint = nullptr;
    const double* endDerivative = nullptr;
};
/// Moves the control points of a spline as near as possible to points at their parameters. `bend` and `twist` keep its
/// second and third derivatives low, on the scale of a domain of length 1. Weights become 1.
int zq_bs_lsq_fit_1(zq_spline* spline, int count, const double* const* points, const double* parameters,
                    const ZqHeldEnds& ends = {}, double bend = 0, double twist = 0);

// Surfaces near surfaces, without weights and at the same parameters. Collapsed edges stay collapsed and closed directions
// closed.

/// A bicubic within the tolerance, its normals turned by no more than the angle with this cosine. Where the surface has an
/// edge, so has the fit.
zq_surface* zq_srf_fit_pts_norm_lsq(const zq_surface* surface, double tolerance, double cosine = -1);
/// The bicubic that has the surface's points, derivatives and twists where its knots cross.
zq_surface* zq_srf_hrm_knot(const zq_surface* surface);

namespace nurbs {

struct Polygon;
/// The cubic with continuous curvature through points at ascending parameters. A periodic one has its first point again as
/// the last.
Polygon cubicThrough(std::vector<double> parameters, const zq_cpl& points, bool periodic,
                     const double* startDerivative = nullptr, const double* endDerivative = nullptr);

/// The same with a small rounding between points that have a corner between them, each told by the point before it. The curve
/// through all points would swing to and fro on both sides of it. `roundings` receives the knots that shape them.
Polygon cubicAroundCorners(const std::vector<double>& parameters, const zq_cpl& points,
                           const std::vector<int>& corners, const double* startDerivative,
                           const double* endDerivative, std::vector<double>& roundings);

/// How a direction of a surface is to be: this degree, with so many spans of the same length. No spans: it stays as it is.
struct EvenSpans {
    int degree = 0, spans = 0;
};
zq_surface::Direction spacedEvenly(const zq_surface::Direction& direction, EvenSpans even);
/// The nearest surface of that kind by least squares; its corners are exact. `deviation` (may be null) tells how near. Null where a
/// closed direction has too few points left to go round.
zq_surface* rebuilt(const zq_surface& surface, EvenSpans u, EvenSpans v, double* deviation = nullptr);

/// The points without those nearer to the one before than that, or than rounding can tell apart. Empty for null and numbers
/// that aren't finite.
zq_cpl distinctPoints(const zq_cpl* points, double apart = 0);

}  // namespace nurbs
