// Offsets of surfaces that hang together: what met goes on meeting, at sharp edges too.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "shapes/offsets/offset_pieces.h"

/// All of a surface, or what trims have left of it.
struct ShellPart {
    const zq_surface* surface;
    zq_face* faces = nullptr;
    bool isTurned = false;  ///< its normals count as if they pointed to the other side
};

/// Distances count towards the normal of the first surface among those that hang together; the others go to the same side.
struct ShellOffset : SurfaceOffset {
    double gap = 1e-3;        ///< edges no farther apart than this meet
    bool isTwoSided = false;  ///< it is there on the other side, too
    bool hasWalls = false;    ///< from free edges to where they have gone, or from one side to the other
};

struct ShellPiece : OffsetPiece {
    size_t part;  ///< that it was made of
};
/// From free edges to where these have gone, or at a corner between two of them.
struct ShellWall {
    struct Foot {
        size_t part;
        qxLinear::Point place;  ///< on it: in the middle of the edge, or the corner
    };
    ZqOwned<zq_surface> surface;
    std::vector<Foot> feet;  ///< one for each edge
};
struct OffsetShell {
    std::array<std::vector<ShellPiece>, 2> sides;  ///< failures tell why; spent rounds are `Made` as nothing
    std::vector<ShellWall> walls;
    std::vector<char> areTurned;  ///< parts whose normals point away from the common side
    bool isOfBody = false;        ///< what it was made of has no free edge
    bool isOpen = false;    ///< with its walls, or without a free edge, it leaves an edge without a neighbour
    bool overlaps = false;  ///< with its walls, or without a free edge, it runs into itself
};
/// Surfaces reach further, or less far, where they meet at an angle: their offsets meet there as well.
OffsetShell MS_offset_shell(std::span<const ShellPart> parts, const ShellOffset& offset);
