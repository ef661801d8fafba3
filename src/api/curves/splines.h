// What the curve classes ask of the records behind them.
#pragma once
#include "api/core/friend.h"
#include "nurbs/records.h"
#include "scene/node.h"
#include "vorel/VoCurveFormType.h"

namespace api {

// Kind numbers of picked items
constexpr int kCurveCVItem = 69;
constexpr int kCurveOnSurfaceItem = 81;

/// kOpen without a spline.
curveFormType formOf(zq_spline* spline);

// ---- Control vertices by their place, counted from 0

/// Those that a periodic curve, or the boundary of a face, repeats at its end count once. 0 without a spline.
int vertexCount(const Spline_surface* curve);
/// In the node's own space, before clusters move it.
const double* unaffectedPosition(zq_spline* spline, int i);
/// Of a wrapper's control node; -1 when the curve doesn't have it any more, or repeats it.
int vertexIndex(const Spline_surface* curve, const zq_cnode* vertex);
/// The vertices that are the same one move along.
void setVertex(const Spline_surface* curve, zq_spline* spline, int i, const double position[4]);
void setUnaffectedVertex(const Spline_surface* curve, zq_spline* spline, int i, const double position[4]);

/// x, y, z and w through a matrix; the two may be the same.
void transformed(const double* position, const double (*matrix)[4], double* out);

/// A copy of the spline on a new node of the scene. Null without a scene.
VoCurve* curveCopyFromZQSpline(const zq_spline* spline);

}  // namespace api
