// Single spans on their own: Bezier pieces, and pieces given by the coefficients of their powers.
// A piece lies on its span's part of the domain; its powers count from 0 at the start of the piece to 1 at its end.
#pragma once
#include "nurbs/records.h"

/// `zq_spline::type` of a piece whose control points are coefficients, without and with weights.
enum ZqPowerBasis { ZQ_POWER = 101, ZQ_POWER_RATIONAL = 102 };

/// A piece on [0, 1] with all numbers 0 (weights 1). `zq_Bez_ret` frees it and clears the pointer.
zq_spline* zq_bld_bs_Bez(int dim, int degree, int rational);
zq_spline* zq_Bez_get(int degree, int rational, int form, int dim);
void zq_Bez_ret(zq_spline** piece);

/// Raises every knot inside to the degree: each span becomes a Bezier piece in place.
int zq_bs_Bez_spans(zq_spline* spline);
/// One span as a Bezier piece, or as powers, in a piece that is made over for it. -1 for a span that is empty or
/// isn't there.
int zq_bs_sp_to_Bez(const zq_spline* spline, int span, zq_spline* piece);
int zq_bs_sp_to_pow(const zq_spline* spline, int span, zq_spline* piece);
int zq_bs_Bez_to_pow(zq_spline* piece);
int zq_bs_pow_to_Bez(zq_spline* piece);

/// Point and derivatives up to `order` (at most 3) of a piece in powers, one after the other, with respect to the
/// place s between its start (0) and its end (1).
int zq_eval_pow(double s, const zq_spline* piece, int order, double* out);
