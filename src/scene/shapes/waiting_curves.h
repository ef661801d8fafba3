// Curves on surfaces whose command finds nowhere to draw them for a while: what was trimmed along them is known by them when they come back.
#pragma once

struct MO_Curve_on_Surface;

/// No trim is made along it for as long. Undoable.
void DAG_let_curve_wait(MO_Curve_on_Surface* curve, bool waits);
bool DAG_is_curve_waiting(const MO_Curve_on_Surface* curve);
