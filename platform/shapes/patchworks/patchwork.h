// Faces that are to be one smooth surface with two sides: which of them are turned against the first one, and where they part.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// How a face lies in its patchwork. The numbers are those of stored sets.
enum class PatchSense : unsigned { Along = 0, Turned = 1, Apart = 2 };

/// Where two faces meet.
struct PatchJoint {
    std::array<int, 2> faces;
    std::vector<qxLinear::Point> places;  ///< along it
};

struct Patchwork {
    std::vector<PatchSense> faces;  ///< by the side that was chosen
    std::vector<PatchJoint> joints;
    double gap = 0;           ///< the largest along the joints
    double angle = 0;         ///< the largest between tangent planes there, in radians
    bool hasGaps = false;     ///< some faces don't hang together with the first one
    bool hasBreaks = false;   ///< the angle is above the tolerance
    bool isOneSided = false;  ///< a ring comes back reversed

    bool hasSides() const { return !faces.empty() && !hasGaps && !isOneSided; }
    bool isSmooth() const { return hasSides() && !hasBreaks; }
    /// What to tell the user; null for a smooth one.
    const char* message() const;
};

/// `isFlipped`: the other side of the first face is meant. Null faces are apart. The faces stay as they are.
Patchwork MS_patchwork(std::span<const zq_face* const> faces, bool isFlipped, double gap, double angle);

/// A number for each face: the same for those that run on into each other without an edge of more than the angle. Two that meet at one have
/// different numbers, also where they come together smoothly on another way, as round a drop.
std::vector<int> MS_smooth_groups(std::span<const zq_face* const> faces, double gap, double angle);
