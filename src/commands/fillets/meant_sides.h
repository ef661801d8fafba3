// Who picks the sides of a window that there are means those as well that nobody can pick, as beyond a panel's border or below a fillet.
#pragma once

class BaseCommand;

/// Trim edges that were just picked are parts of curves now, and each part is a stretch of what its curve was drawn from. Who has picked
/// all that there are along a window means all of it: the stretches go on over what lies beyond the border, or along it.
bool MO_go_along_hidden_sides(BaseCommand& object);
/// Who has just picked all sides of a window that are there means those as well that an earlier cut has taken, as below a fillet.
void MO_go_along_covered_sides(BaseCommand& object);
/// Over the silhouette of a tube a window's line is in several curves. Whoever has just picked some of these alone keeps to them, wherever
/// the window is moved.
void MO_keep_to_picked_curves(BaseCommand& object);
