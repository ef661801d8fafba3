// Steps along a curve or surface from knot to knot, and to places beside them.
#pragma once
#include <optional>

#include "nurbs/records.h"

enum class KnotSide { Before, Behind };

/// Away from the next knot on that side of t, by a share of the way to it: where t lies on a knot or close to it, what is asked there is
/// asked of one span alone. Behind the last knot, and before the first, the other side counts. Nothing without a knot to step from.
std::optional<double> MC_step_off_knot(const zq_spline* spline, double t, KnotSide side, double share = 0.5);
std::optional<double> MC_step_off_knot(const zq_surface::Direction& direction, double t, KnotSide side,
                                       double share = 0.5);

// To the nearest control node with another knot. Periodic curves go on at their other end. Null where there is none.

zq_cnode* MC_next_knot_node(zq_cnode* node);
zq_cnode* MC_prev_knot_node(zq_cnode* node);
/// To the nearest knot where the curve may have a corner; of the nodes there, the last one. With `wrap`, periodic curves go on at their
/// other end.
zq_cnode* MC_next_break_node(zq_cnode* node, bool wrap);
zq_cnode* MC_prev_break_node(zq_cnode* node, bool wrap);
