// Walls that go on beyond the end of their line.
#pragma once
#include "nurbs/fwd.h"

/// Moves an end of v outwards to t. The foot bends on as it does there, up to a right angle, and the wall's lines turn with it: so a wall
/// with an angle to a pull direction keeps that.
void MS_turn_on(zq_surface& wall, bool atEnd, double t);
