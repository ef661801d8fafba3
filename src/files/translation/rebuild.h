// Curves and surfaces made fit for formats that know neither weights nor high degrees.
#pragma once
#include "nurbs/fwd.h"

enum DT_RebuildMode : int { DT_WITHOUT_WEIGHTS = 1, DT_AT_MOST_CUBIC = 2, DT_PLAIN_CUBIC = 3 };

/// Weights within 1e-5 of 1 count as 1.
bool DT_curveNeedsRebuild(const zq_spline* curve, int mode);
bool DT_surfaceNeedsRebuild(const zq_surface* surface, int mode);

/// In place, as a cubic without weights; parameters stay. False, and no change, when nothing near enough can be had. A tolerance that makes
/// no sense counts as 0.01. It is a share of the object's size where the environment says DT_REBUILD_RELATIVE.
bool DT_rebuildCurve(zq_spline* curve, int mode, double tolerance);
bool DT_rebuildSurface(zq_surface* surface, int mode, double tolerance);
