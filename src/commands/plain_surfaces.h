// Surfaces without weights and of degree 3 at most, for commands that were told to make such ones.
#pragma once
#include "commands/commands.h"
#include "nurbs/fwd.h"
#include "shapes/rebuild/plain_cubic.h"

/// `show` does this with every surface. Kinds whose surfaces run on into others do it before, by their own tolerances, and measure
/// afterwards: an angle holds normals along the edges as well. False where that isn't within the tolerances.
bool MO_make_plain(zq_surface* surface, CommandSurfaces kind, const PlainCubicTask& task);
