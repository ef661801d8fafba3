// Parts of curves, and parts joined again. The new curves belong to the caller.
#pragma once
#include <span>

#include "nurbs/fwd.h"

/// Part of a curve, by its parameters.
struct CurveStretch {
    double from = 0, to = 0;
};

/// Where a parameter lies on a curve: exactly at its start (0) or its end (1), or elsewhere (2).
int MO_crv_end_at_param(const zq_spline* curve, double t);
/// The part between two parameters; it runs backwards for a > b. On a periodic curve that means across the seam instead.
/// Where they are next to each other it is a lone point. Null without a curve.
zq_spline* MC_bs_segment(double a, double b, const zq_spline* curve);
/// The part between them, which on a closed curve may go on beyond its end.
zq_spline* MC_stretch_of(const zq_spline& curve, CurveStretch stretch);
/// As a segment, through a place on it: of a closed curve that is one of two arcs.
zq_spline* MC_arc_through(double a, double b, double place, const zq_spline& curve);
/// Both parameters lie at the curve's ends, or beyond them.
bool MC_is_whole_segment(double a, double b, const zq_spline* curve);
/// A copy that stands still exactly where it nearly does: there its control points lie in one place but for what counts as nothing.
zq_spline* MC_with_exact_rests(const zq_spline& curve);
/// A copy without the spans in which it stays in one place, as between points that were drawn twice: whatever runs along it would lie in
/// folds there. Nor does it come to rest, as in corners of several points in one place. Other spans keep their lengths. One that never leaves
/// its place stays as it is.
zq_spline* MC_without_rests(const zq_spline& curve);
/// At which end of the longer of both parts a place lies: 0 when that is the part behind it.
int MO_crv_longer_end(const zq_spline* curve, double t);
/// That part.
zq_spline* MO_crv_longer_piece(const zq_spline* curve, double t, int* end);
/// The piece that holds t between the cuts next to it, given in ascending order. A closed curve runs on across its seam.
/// Null without a cut inside of the curve.
zq_spline* MC_piece_between_cuts(const zq_spline* curve, double t, std::span<const double> cuts);

// Joined smoothly. The joint keeps so many copies of its knot: 1 for the smoothest, as many as the degree for a corner.
// Where the curves don't run on into each other, they change beside the joint, as little as that takes.

/// b behind a, as a new curve on a's parameters. `matchSpeed` has b start as fast as a ends.
zq_spline* MC_merge_with_continuity(const zq_spline* a, const zq_spline* b, int copies,
                                    bool matchSpeed = false);
/// A copy with a multiple knot made simple. Null where there is none.
zq_spline* MC_remerge_at_knot(const zq_spline* curve, double t);
/// Moves the start (0) or the end (1) of b's parameters to t, at a speed there like a's at t. False where either one stands
/// still.
bool MC_match_end_speed(zq_spline* b, int end, const zq_spline* a, double t);
