// Curves on surfaces whose command finds nowhere to draw them for a while: what was trimmed along them is known by them once they are back.
#pragma once
#include <cstdint>
#include <optional>

struct MO_Curve_on_Surface;

/// No trim is made along it for as long, and nobody sees it. Undoable.
void DAG_let_curve_wait(MO_Curve_on_Surface* curve, bool waits);
/// The same, and the trims along it go on as if it had been deleted.
void DAG_let_curve_leave_trims(MO_Curve_on_Surface* curve);
/// A new curve takes part in a stage, or one that has left it. Undoable.
void DAG_let_curve_join_trim(MO_Curve_on_Surface* curve, uint32_t stage);
/// The trim along it becomes another stage. If it waits, it goes on doing so. Undoable.
void DAG_move_curve_to_stage(MO_Curve_on_Surface* curve, uint32_t stage);
bool DAG_is_curve_waiting(const MO_Curve_on_Surface* curve);

/// Nothing of it is left on its surface, all of which has come to lie inside or outside of what it is drawn with. So has whatever
/// was cut along it, until it is drawn there again. Undoable.
void DAG_let_curve_lie_beside(MO_Curve_on_Surface* curve, bool isSurfaceInside);
/// Nothing for one that doesn't.
std::optional<bool> DAG_is_ground_inside(const MO_Curve_on_Surface* curve);

/// Its command finds nowhere to draw it, and leaves it where it was last: a trim goes on without it for as long as others of its window are
/// there. Undoable.
void DAG_let_curve_stay_behind(MO_Curve_on_Surface* curve, bool staysBehind);
bool DAG_stays_curve_behind(const MO_Curve_on_Surface* curve);
