// Knots of single splines: how they are spaced, and the repairs for what fits, merges and files leave behind. Repairs happen
// in place; null and unusable splines are left alone.
#pragma once
#include <vector>

#include "nurbs/curves/knots.h"

/// Spans that aren't empty.
inline int MC_count_spans(const zq_spline* spline) {
    return zq_n_sp_in_bs(spline);
}
/// 1 when all spans have the same length, which leaves no room for multiple knots inside.
int MC_query_knot_uniform(const zq_spline* spline);
/// How many nodes from this one on have its knot, each within the tolerance of the one before.
int MS_knot_start_multiplicity(const zq_cnode* node, double tolerance);
/// t, moved to an end it lies beyond or to a neighbouring knot. The tolerance is relative to the largest knot.
double MC_snap_to_knot(const zq_spline* spline, double t, double relativeTolerance);
/// The same for any list of knots, with the domain from start to end.
double snapToKnot(const std::vector<double>& knots, double start, double end, double t,
                  double relativeTolerance);

/// Takes away knots in excess of the degree, one control point each: of those that lie at the knot one of the two nearest to
/// each other. Knots closer than the tolerance become one, in any case. 1 when something went. A periodic spline with such knots is open
/// afterwards.
int MC_remove_excess_knots(zq_spline* spline, double tolerance);
/// The same with a millionth of the mean span as the tolerance.
int MC_remove_excess_knots_rel(zq_spline* spline);
/// Makes both end knots as multiple as the degree: in the same shape, or with `collapse` by moving all knots before the
/// domain to the first one, and likewise at its end. 1 when there was something to do. Periodic splines stay.
int MC_fix_end_multiplicity(zq_spline* spline, bool collapse = false);
/// Raises multiple knots to the degree and takes away what is in excess of it; 1 when something went.
int MC_normalise_knot_multiplicities(zq_spline* spline);
/// Puts a damaged spline right: knots that fall back are mirrored at the one before, a domain without length gets even spans,
/// weights near or below 0 become 1, knots in excess go.
void MC_verify_spline(zq_spline* spline);

/// The same for any list of knots. Copies move together.
void mirrorFallenKnots(std::vector<double>& knots);

/// Takes copies of multiple knots away while the shape stays within the tolerance, which shrinks with a spline below size 1.
void MC_remove_redundant_knots(zq_spline* spline, double tolerance);
/// Takes all copies away, whatever that does to the shape; it changes as little as it can. Where it has to, weights become 1.
/// False, and no change, for unusable splines.
bool MC_remove_multiple_knots(zq_spline* spline);
/// Raises every multiple knot to the degree.
void MC_fill_multiple_knots(zq_spline* spline);
/// Puts a knot in the middle of every span; how many there were to put.
int MC_split_spans_in_half(zq_spline* spline);

/// Moves distinct knots apart that lie closer than this share of all knots' range; what follows moves along. With
/// `multiple`, copies of inner knots too. The shape changes.
void MC_spread_knots(zq_spline* spline, double share, bool multiple = false);
/// The same after giving every span the length 1 on average, where they are shorter or in any case.
void MC_reparam_and_spread_knots(zq_spline* spline, double share, bool always);

/// Control points of a curve in a surface's parameters that lie next to one of its knot lines move onto it.
void MC_snap_uv_cvs_to_surface_knots(zq_spline* uvSpline, const zq_surface* surface);

/// 1 when the spline has at least this degree afterwards. A raised one is clamped.
int MC_raise_degree_to(int degree, zq_spline* spline);
int MC_raise_to_common_degree(zq_spline* a, zq_spline* b);
