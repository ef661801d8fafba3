// What bounds a trimmed surface: 144 with 142, and 143 with 141.
#pragma once
#include "files/iges/reading/reasons.h"
#include "files/iges/reading/shapes.h"

namespace iges {

/// One boundary, both ways.
struct Loop {
    struct Edge {
        Ref inSpace;
        bool isReversed;
        Refs inParameters;
    };
    std::vector<Edge> edges;
    bool prefersSpace = false;
};

struct Trims {
    Ref surface = Ref::None;
    std::vector<Loop> loops = {};
    bool hasOutline = true;  ///< else the surface's own sides are it
    Reason reason = Reason::None;
};
Trims trimsOf(const File& file, const Entity& entity);

/// Its pieces, in the order of the file. None when one is missing.
Splines inSpace(const Shapes& shapes, const Loop& loop);
Splines inParameters(const Shapes& shapes, const Loop& loop);

void append(Splines& loop, Splines added);
void turnRound(Splines& loop);

}  // namespace iges
