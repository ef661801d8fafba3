// Curves of several pieces as splines.
#pragma once
#include "nurbs/fwd.h"

/// The whole curve as one new spline over the same parameters. Null without pieces.
zq_spline* MC_merge_to_single_bspline(const zq_curve* curve);
