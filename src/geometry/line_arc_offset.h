// Offsets of curves that were built of lines and circular arcs: exact, and again lines and arcs.
#pragma once
#include "base/linear/points.h"
#include "nurbs/fwd.h"

struct Attributes;

/// To the left of the curve at this distance, seen from where the normal points to; to the right when negative. The new
/// spline has at least the degree, and a list of its own. Null, for the general offset to take over, when the list holds
/// something else, pieces that meet at a corner aren't both lines, or a piece would shrink to nothing. A circle that does is
/// turned inside out.
zq_spline* MC_offset_line_arc_curve(const Attributes* list, double distance, const qxLinear::Vector& normal,
                                    int degree = 3);
