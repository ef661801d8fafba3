// Tubes beside a line on other surfaces, as for seals and beading. u runs round them, v along the line, by length.
#pragma once
#include <span>
#include <vector>

#include "shapes/fillets/walls.h"

/// How a tube's circles are made, and where they lie.
struct TubeSection {
    int degree = 5, spans = 8;
    double seam = 0;              ///< how far it is turned, in radians, from the line's upper outer side
    double aside = 0, above = 0;  ///< radii, off the surface's edge and over the surface

    /// How far it is off a circle of radius 1: few spans are only next to one.
    double deviation() const;
};

/// What one tube goes along, with its own part of the radii.
struct TubeSide {
    Joint line;
    FlangeLaw radius;
    FlangeOptions options;
};

/// Along the sides of a line with corners. Neighbours end on each other, in the plane that halves their corner; those that can't are open,
/// and end square to their line there. `isClosed`: the last one meets the first. All are null where one bends more narrowly than its tube.
std::vector<SheetAlong> MS_offset_tubes(std::span<const TubeSide> sides, bool isClosed,
                                        const TubeSection& section);
