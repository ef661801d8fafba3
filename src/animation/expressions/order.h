// The order in which the expressions of a scene are evaluated: each has a number, behind those of the expressions that drive what
// it reads. It is that of fields, not of items: a node's height may depend on its own width.
#pragma once

struct Aa_Channel;

/// Gives a channel a place, and those who read it and stood too early another one. False, with nothing changed, when there is none:
/// the channel would read its own value in a circle. Who reads what has to be noted before (AX_Readers).
bool AX_find_place(Aa_Channel* channel);
void AX_leave_place(Aa_Channel* channel);
