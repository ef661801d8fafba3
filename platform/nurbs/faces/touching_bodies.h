// Bodies that touch, as the halves of a car do, where each has a wall of its own: which wall belongs to which.
#pragma once
#include <span>
#include <vector>

#include "nurbs/fwd.h"

namespace nurbs {

/// A stretch along which two faces have an edge each.
struct Border {
    int faces[2];  ///< numbers
    double length;
    bool isCrowded;  ///< others run there, too
};

struct TouchingBodies {
    std::vector<int> bodyOf;   ///< of each face, a number
    std::vector<char> isWall;  ///< another face lies in it, with the same outline
};

/// Empty where no walls lie in each other. `around` has the length of each face's outline.
TouchingBodies touchingBodies(std::span<const zq_face* const> faces, std::span<const double> around,
                              std::span<const Border> borders, double tolerance);

}  // namespace nurbs
