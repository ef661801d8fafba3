// What form a spline has and what its numbers mean: open, closed, periodic; rational or not; how many coordinates.
// Edits happen in place and answer 0, or -1 for a null spline or numbers that don't fit; it is then unchanged.
#pragma once
#include "nurbs/records.h"

/// The form the geometry has: periodic when knots and control points repeat within the tolerances (degree 2 and up),
/// closed when the ends meet, else open.
int zq_q_bsp(const zq_spline* spline, double knotTolerance, double distanceTolerance);
int zq_q_bs_clsd(const zq_spline* spline);  ///< 1 when the ends meet, whatever the form
int zq_q_bs_mek(const zq_spline* spline);   ///< 1 when both end knots are as multiple as the degree

/// How many derivatives run on across the seam: -1 for an open spline, 0 for one that only closes, degree - 1 for a
/// periodic one.
int zq_bs_seam_conti(zq_spline* spline);

/// The spline's form, found out when it isn't known.
int zq_get_form_bs(zq_spline* spline);
/// Finds it out again. A periodic spline stays so while it repeats at all.
int zq_set_form_bs(zq_spline* spline);
int zq_set_form_bs_value(zq_spline* spline, int form);
int zq_set_form_bs_invalid(zq_spline* spline);

/// A curve whose pieces don't meet, in space or in their parameters, has the form -1.
int zq_get_form_crv(zq_curve* curve);
int zq_set_form_crv(zq_curve* curve);
int zq_set_form_crv_value(zq_curve* curve, int form);
int zq_set_form_crv_invalid(zq_curve* curve);

/// Gives every control point the weight 1. Nothing to do for a rational spline.
int zq_bs_make_rat(zq_spline* spline);
/// Multiplies all weights so that the first one gets this value. The shape stays.
int zq_bs_wtab(zq_spline* spline, double first);
/// Rational splines count their weight as one more plain coordinate and back, for work that adds points up.
int zq_bs_to_hom(zq_spline* spline);
int zq_bs_to_real(zq_spline* spline);

/// One more coordinate with the same value everywhere; the first `dim` coordinates only.
int zq_bs_dim_up(zq_spline* spline, double value = 0);
int zq_bs_dim_down(zq_spline* spline, int dim = 2);
int zq_crv_dim_up(zq_curve* curve, double value = 0);
int zq_crv_dim_down(zq_curve* curve, int dim = 2);

/// The point at the start (0) or the end (1), out of its weight.
int zq_set_pt_soe_bs(const zq_spline* spline, int end, double* point);
int zq_set_pt_soe_crv(const zq_curve* curve, int end, double* point);
/// Moves the point beside an end so that the curve leaves (0) or arrives (1) with this derivative. Clamps the end.
int zq_bs_set_end_der(zq_spline* spline, int end, const double* derivative);

namespace nurbs {

/// Calls `edit` for each piece of a curve until one answers something else than 0, which is the result.
template <class Edit>
int forEachPiece(zq_curve* curve, Edit edit) {
    if (!curve || !curve->first) return -1;
    zq_spline* piece = curve->first;
    do {
        if (const int status = edit(piece)) return status;
        piece = piece->next;
    } while (piece && piece != curve->first);
    return 0;
}

/// How many control points a spline, or one direction of a surface, has of its own: periodic ones repeat their first ones at
/// the end.
template <class Row>
int ownPoints(const Row& row) {
    return row.form == ZQ_FORM_PERIODIC ? row.spans : row.cvCount();
}
/// After how many control points a curve comes back to its first one: a closed one by its shape, whatever its form says. An open one has no
/// more than these.
int pointsAround(const zq_spline& spline);
/// Whether a ring with these points can go round something: with fewer than three of its own it lies flat on itself.
template <class Row>
bool canGoRound(const Row& row) {
    return ownPoints(row) >= (row.form == ZQ_FORM_PERIODIC ? 3 : 4);
}
/// Calls `visit` with the place of every control point that is the same one as the i-th.
template <class Row, class Visit>
void forSamePoints(const Row& row, int i, Visit visit) {
    const int apart = ownPoints(row);
    for (int same = i % apart; same < row.cvCount(); same += apart) visit(same);
}

}  // namespace nurbs
