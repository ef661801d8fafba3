// Curves as lists of points, and how far curves are from each other.
//
// Points carry their parameter behind their coordinates: with the usual layout a point in space is x, y, z, t. What can't be
// sampled gives an empty list, what can't be measured -1.
#pragma once
#include <vector>

#include "nurbs/curves/points.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/nearest_pair.h"

/// Where in a point the parameter stands, and how many numbers a point has.
struct SampleLayout {
    int parameter = 3;
    int size = 4;
};

/// So many points inside of every span, those at its knots, and the end.
zq_cpl MC_cpl_sample_bs(const zq_spline* spline, int inSpan, SampleLayout layout = {});
/// Points at equal lengths from the start, or from the end backwards, and the other end. Steps that would be more than 100,000 are
/// longer than asked for.
zq_cpl MC_cpl_sample_crv_by_length(const zq_curve* curve, double step, SampleLayout layout = {},
                                   bool fromEnd = false);

/// Gives every point the parameter of the spline's nearest place. False when there is none.
bool MC_cpl_set_cls_params(const zq_spline* spline, zq_cpl& points, int parameter = 3);
/// Puts points at their parameters of a curve that lies on a surface.
bool MC_cpl_eval_srf(const zq_spline* uvCurve, const zq_surface* surface, zq_cpl& points);

/// Adds the tips at which a curve turns back between two of its parameters: there it may stick out of all that those tell.
void MC_add_tips(const zq_spline& spline, std::vector<double>& parameters);

/// The largest distance of a point from the curve's place at its parameter, and that parameter.
double MC_cpl_max_dev_crv(const zq_spline* spline, const zq_cpl& points, double* at = nullptr);
double MC_cpl_max_dev_srf_crv(const zq_spline* uvCurve, const zq_surface* surface, const zq_cpl& points,
                              double* at = nullptr);
/// The largest distance of a spline's samples from the nearest places of another one, and the other one's parameter there.
double MO_crv_deviation(const zq_spline* spline, const zq_spline* reference, int inSpan,
                        double* at = nullptr);
/// The same with as many samples as both curves' spans ask for.
double MC_off_at_most(const zq_spline* spline, const zq_spline* reference);
/// From both sides: also what one curve has and the other one lacks.
double MC_apart_at_most(const zq_spline* a, const zq_spline* b);

/// Where two splines meet, and the least distance between them, whether they do or not.
struct MO_CurveMeeting {
    std::vector<zq_ccxd> hits;  ///< at a knot's place with that knot as parameter
    double gap = -1;
    NearestPair nearest;  ///< where there are no hits
};
MO_CurveMeeting MO_intersect_curves_scaled(const zq_spline* a, const zq_spline* b, double tolerance);

/// Moves a cubic's control points so that it passes the points, one at each knot, with these derivatives at its ends. Null
/// leaves an end free. Weights become 1. False, and no change, for other splines or numbers of points.
bool MC_bs_cubic_interp_cpl(zq_spline* spline, const zq_cpl& points, const double* startDerivative = nullptr,
                            const double* endDerivative = nullptr);
/// Moves the control points as near as possible to the points at their parameters. With `keepEnds` it starts in the first
/// point and ends in the last.
bool MC_bs_fit_cpl(zq_spline* spline, const zq_cpl& points, bool keepEnds, int parameter = 3);

inline bool MO_pt_near_plane(const double* point, const double* origin, const double* normal,
                             double tolerance) {
    return std::abs(zq_d_pt_to_pln(point, origin, normal)) < tolerance;
}
/// 1 with the unit normal when all control points lie within the tolerance of one plane, 0 when not. -1 when they lie on a
/// line, which many planes hold.
int MO_bs_plane_normal(const zq_spline* spline, double* normal, double tolerance);
