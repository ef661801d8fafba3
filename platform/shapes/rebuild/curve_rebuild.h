// Curves rebuilt on other knots: the nearest splines by least squares. The new ones belong to the caller, the
// given ones stay as they are. Null for what can't be rebuilt.
//
// Places keep their shares of the parameters, but for arcs that lose their weights: they come nearer by the angle.
//
// `keepEnds` makes the result start and end exactly where the curve does. Periodic curves have no ends.
#pragma once
#include "nurbs/fwd.h"

/// Even spans with the knots 0, 1, 2 ... A polyline's corners lie on the curve, at equal lengths from each other.
/// Weights are kept where they come nearer: an arc stays one. All others have none.
zq_spline* MC_rebuild_curve_uniform(const zq_spline* curve, int spans, int degree, bool keepEnds);
/// Degree, knots and domain of another one.
zq_spline* MC_rebuild_curve_match(const zq_spline* curve, const zq_spline* reference, bool keepEnds);
/// Its own degree, and each of its inner knots once. A curve without multiple ones is copied.
zq_spline* MC_remove_multiknots(const zq_spline* curve, bool keepEnds);

/// Where the other curve closes without a corner, this one does so, too. It has to be closed already. Those above see to that themselves.
void MC_smooth_seam(zq_spline& curve, const zq_spline& like);
