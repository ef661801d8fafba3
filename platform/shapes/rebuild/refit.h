// Splines that follow other curves on knots of their own, and curves looked at along a direction.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// Which parameters of two curves stand for the same place.
struct MC_Correspondence {
    double onTarget = 0, knot = 0;
};

/// Moves a spline's control points as near as possible to a target; its knots stay. `source` tells what its parameters mean:
/// places at the same share of both curves' lengths, or places of the target next to the source's. With the continuity 1 it
/// starts and ends where the target does, with 2 it has the target's tangents there too. Answers how far the spline is off
/// the target at most; -1, and no change, when it can't be done.
double MC_refit_to_curve(zq_spline* spline, const zq_spline* target, const zq_spline* source, bool byLength,
                         int continuity, std::vector<MC_Correspondence>* atKnots = nullptr);

/// Gives a spline the shape and the domain of a source; its degree and knots stay as they are spaced. Where the source is is
/// told by its length, and each further pass looks again where the places have come to lie. It starts and ends where the
/// source does. Answers how far it is off at most; -1, and no change, when it can't be done.
double MC_bs_mvls_fit_crv(const zq_spline* source, zq_spline* target, int passes);

/// Moves a spline towards a reference until it lies within the tolerance, or comes no nearer. Its ends and knots stay. With
/// a direction, its control points move only along that. Answers how far it is off at most; -1, and no change, without a
/// curve.
double MC_mvls_align_to_curve(zq_spline* spline, const zq_spline* reference, double tolerance,
                              const double* direction = nullptr);

/// Moves the points beside the ends onto the lines through the ends in these directions. Null leaves one where it is.
void MC_project_end_legs(zq_spline* spline, const double* startDirection, const double* endDirection);

/// The place of a spline that comes nearest to a line, and the line's place next to it. The line leads through the point;
/// without a direction the point alone counts. False when there is none.
bool MO_cls_pt_bs_along_dir(const zq_spline* spline, const double* point, const double* direction, double* t,
                            double* onCurve = nullptr, double* onLine = nullptr);
