// A user may have turned or mirrored an input before a copy takes its place, as it was drawn. What the command was told of sides and ways
// is then about the shape, and not about how that stands in the world.
#pragma once
#include <optional>

#include "commands/places_over.h"

class DagNodeInstance;
class MoContact;

/// How a copy that stands elsewhere lies to the input whose place it takes.
struct CopyElsewhere {
    qxLinear::AffineMatrix move;  ///< brings the input there
    Turns turns;                  ///< and makes it run as the copy does
};
/// Nothing where the other one lies in the input's place, or is another shape: these are compared as they stand.
std::optional<CopyElsewhere> MO_copy_elsewhere(const DagNodeInstance& input, const DagNodeInstance& other);

/// The normal of a surface once that has been moved. In a mirror it is the other one, as the surface's own ways are mirrored.
qxLinear::Normal MO_moved_normal(const qxLinear::Normal& normal, const qxLinear::AffineMatrix& move);
inline constexpr double kUpright = 0.01;  ///< the cosine between normals that tell no sides
/// Along both lines, each place of one with the nearest of the other; 0 where they lie on no surfaces.
double MO_normals_agree(const MoContact& input, const MoContact& other,
                        const std::optional<CopyElsewhere>& copy);
