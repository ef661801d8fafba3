// The regular pieces of a cage's limit surface, and the corners where it has none. By OpenSubdiv.
#pragma once
#include <array>
#include <utility>
#include <vector>

#include "base/linear/points.h"

namespace qxDGA {

/// Some faces of a cage, in plain arrays.
struct CagePart {
    std::vector<qxLinear::Point> points;
    std::vector<int> sides;      ///< of each face
    std::vector<int> corners;    ///< of all faces, one after the other
    std::vector<char> isWanted;  ///< of each face; the others are there for these
    struct Crease {
        int from, to;
        float sharpness;
    };
    std::vector<Crease> creases;
    std::vector<int> sharpPoints;
    bool hasSharpCorners = true;  ///< those of a sheet
    int level = kFanLevel;        ///< so often it is halved towards points without regular pieces
    /// Fans begin after so many halvings; after one more beside faces with other than four corners, and only where all creases have
    /// become smooth, which takes as many as they are sharp.
    static constexpr int kFanLevel = 2;
};

/// A uniform bicubic piece. Control point (i, j), i along u, is at [4 * i + j].
struct LimitPiece {
    double u, v, size;  ///< where in its square
    std::array<qxLinear::Point, 16> points;
};

/// A corner of a square. Directions at a corner count from its own: x runs along the side that starts there, y along the one that
/// ends there.
struct LimitSector {
    int square, corner;
};
/// The squares around a point without regular pieces, counter-clockwise: all around, or between two sharp edges.
struct LimitFan {
    std::vector<LimitSector> sectors;
    bool isClosed;
    bool isSharp = false;     ///< the two edges that bound it don't run on into each other
    bool endsCrease = false;  ///< a sharp edge ends in the middle, before the first sector
};

/// A face with four corners is one square, others have one in each corner. Each goes from (0, 0) to (1, 1).
struct LimitPieces {
    std::vector<LimitPiece> pieces;  ///< of one square after the other
    std::vector<int> first;          ///< of each square's, and the end
    std::vector<char> isWanted;
    std::vector<std::array<double, 4>> cells;  ///< how large a part the fan takes of each corner; 0: none
    std::vector<LimitFan> fans;                ///< around wanted faces

    /// The piece that holds a place; null where a fan lies.
    const LimitPiece* at(int square, double u, double v) const;
};

/// False when the part is no surface.
bool limitPieces(const CagePart& part, LimitPieces& result);

/// From a sector's directions to those of the square.
inline std::pair<double, double> placeInSquare(int corner, double x, double y) {
    switch (corner) {
        case 0:
            return {x, y};
        case 1:
            return {1 - y, x};
        case 2:
            return {1 - x, 1 - y};
        default:
            return {y, 1 - x};
    }
}

}  // namespace qxDGA
