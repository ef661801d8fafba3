// A user may have turned or mirrored an input before a copy takes its place, as it was drawn. What the command was told of sides and ways
// is then about the shape, and not about how that stands in the world.
#pragma once
#include <optional>

#include "commands/places_over.h"

class DagNodeInstance;

/// How a copy that stands elsewhere lies to the input whose place it takes.
struct CopyElsewhere {
    qxLinear::AffineMatrix move;  ///< brings the input there
    Turns turns;                  ///< and makes it run as the copy does
};
/// Nothing where the other one lies in the input's place, or is another shape: these are compared as they stand.
std::optional<CopyElsewhere> MO_copy_elsewhere(const DagNodeInstance& input, const DagNodeInstance& other);
