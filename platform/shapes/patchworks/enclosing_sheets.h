// Sheets that enclose something together, whichever way each of them was drawn.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/fwd.h"

/// Which of the sheets have their normals on the inside. Those that hang together, with edges no further apart than `together`, have one
/// inside, also where it is open. Where nothing is enclosed it is behind the first one. What is `known` of some stays, and others go by it.
std::vector<bool> MS_sheets_facing_inwards(std::span<const zq_face* const> sheets,
                                           std::span<const std::optional<bool>> known, double together);

/// For each sheet the first of those that it closes something with, edge to edge, as the walls of a box do, or a pipe and its
/// lids. Its own number where it doesn't.
std::vector<size_t> MS_sheets_in_rings(std::span<const zq_face* const> sheets, double together);

/// For each sheet the first of those that it hangs together with.
std::vector<size_t> MS_sheets_together(std::span<const zq_face* const> sheets, double together);
