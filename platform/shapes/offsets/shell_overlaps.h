// Sheets that have no room for their thickness: it runs into that of others, or of another part of the same one.
#pragma once
#include <array>
#include <vector>

#include "shapes/offsets/shell_layout.h"

/// As in a channel that is narrower than both its walls are thick. No edge needs to be open there. `sides` are the pieces of the layout at
/// the distance. Sheets that don't hang together may lie in each other.
bool MS_shell_overlaps(const ShellLayout& layout, const ShellOffset& offset,
                       const std::array<std::vector<ShellPiece>, 2>& sides);
/// Another one of the pieces at a distance lies on all of this one, no farther off than `near` and turned against it: nothing is left
/// between them.
bool MS_is_covered(const ShellLayout& layout, std::span<const ShellPiece> made, size_t piece, double near);
