// Curves of several pieces as splines.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// The whole curve as one new spline over the same parameters. Null without pieces.
zq_spline* MC_merge_to_single_bspline(const zq_curve* curve);

/// A closed curve of a chain of splines, which it takes over. Lines bridge the gaps between them. Null, with the splines
/// still the caller's, when they can't be closed.
zq_curve* DT_closeCurve(zq_spline* pieces);

/// Orders the pieces so that each begins as near as possible to where the one before ends, turned round where its end is
/// nearer. The first one stays. With `join`, pieces that meet within the tolerance become one.
void DT_chainCurvePieces(zq_curve* curve, bool join, double tolerance);

// ---- Loops of other programs

using DT_Pieces = std::vector<ZqOwned<zq_spline>>;
/// Some list the pieces of a boundary in any order, and each in its own direction. Left alone unless another order closes it.
void DT_putInOrder(DT_Pieces& loop);
/// An open chain in its order, some of whose pieces run against the others: these are turned round. Left alone unless all meet then.
void DT_turnToMeet(DT_Pieces& chain);
/// Closed, as far as lines can do that. Null where they can't.
ZqOwned<zq_curve> DT_closeLoop(DT_Pieces loop);

// ---- Loops in the parameters of a surface

/// Above 0 for one that runs counter-clockwise. A line closes an open one.
double DT_loopArea(const zq_curve* loop);
/// It runs back on itself, however large it is.
bool DT_loopHasNoArea(const zq_curve* loop);
/// The box reaches every side of the surface's domain, or beyond one, by more than the tolerance.
bool DT_boxCoversDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance);
bool DT_boxLeavesDomain(const zq_mmbox& box, const zq_surface& surface, double tolerance);
