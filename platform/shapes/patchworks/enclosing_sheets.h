// Sheets that enclose something together, whichever way each of them was drawn.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/fwd.h"

/// Which of the sheets have their normals on the inside. Those that hang together have one inside, also where some of it is open; one that
/// encloses nothing shows its back there. What is `known` of some stays, and the others go by it.
std::vector<bool> MS_sheets_facing_inwards(std::span<const zq_face* const> sheets,
                                           std::span<const std::optional<bool>> known, double together);
