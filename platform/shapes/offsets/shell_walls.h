// Walls between both sides of a shell: from its free edges to where these have gone.
#pragma once
#include <array>
#include <vector>

#include "shapes/offsets/shell_layout.h"

/// Where there is one side alone, the surfaces themselves are the other one.
std::vector<ShellWall> MS_shell_walls(const ShellLayout& layout, const ShellOffset& offset,
                                      const std::array<std::vector<ShellPiece>, 2>& sides,
                                      const std::array<ShellReaches, 2>& reaches);
