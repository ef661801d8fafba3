// The order in which the expressions of a scene are evaluated: each has a number, behind those of the expressions that drive what
// it reads. It is that of fields, not of items: a node's height may depend on its own width.
#pragma once

#include "animation/channels.h"

/// Gives a channel a place, and those who read it and stood too early another one. With nothing changed where there is none: the
/// channel would read its own value in a circle. Who reads what has to be noted before (AX_Readers).
AA_Status AX_find_place(Aa_Channel* channel);
void AX_leave_place(Aa_Channel* channel);
