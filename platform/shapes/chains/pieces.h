// Curves of several pieces as splines.
#pragma once
#include "nurbs/fwd.h"

/// The whole curve as one new spline over the same parameters. Null without pieces.
zq_spline* MC_merge_to_single_bspline(const zq_curve* curve);

/// A closed curve of a chain of splines, which it takes over. Lines bridge the gaps between them. Null, with the splines
/// still the caller's, when they can't be closed.
zq_curve* DT_closeCurve(zq_spline* pieces);

/// Orders the pieces so that each begins as near as possible to where the one before ends, turned round where its end is
/// nearer. The first one stays. With `join`, pieces that meet within the tolerance become one.
void DT_chainCurvePieces(zq_curve* curve, bool join, double tolerance);

// ---- Loops in the parameters of a surface

/// Above 0 for one that runs counter-clockwise. A line closes an open one.
double DT_loopArea(const zq_curve* loop);
/// It runs back on itself, however large it is.
bool DT_loopHasNoArea(const zq_curve* loop);
/// The box reaches every side of the surface's domain, or beyond one, by more than the tolerance.
bool DT_boxCoversDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance);
bool DT_boxLeavesDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance);
