// Several commands may have bodies meet each other, as where a block has a boss and a pocket. Each sees to its own two. What users have left
// of all closes as long as nothing comes between: dragged into the boss, the pocket's walls would have to be cut by that, and nobody has
// drawn lines there.
#pragma once

struct Intersect;

/// Once all trims have followed the lines: those of them that have run, or were open before, get the status `Intersect::kLeftOpen` where
/// something is.
void MO_look_at_what_is_left(const Intersect& command);
