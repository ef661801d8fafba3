// Where copies stand across surfaces: in rows that begin on a path, to one side of it or both.
#pragma once
#include <array>
#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "shapes/arrays/path_places.h"

struct SurfacePlaces {
    enum Across : int32_t { BySpacing, ByCount, BySpacingAtMost };
    enum Sides : int32_t { First, Second, Both };
    enum Direction : int32_t { AlongU, AlongV, AcrossPath };

    Across across = ByCount;
    int32_t count = 1;  ///< across, with the one on the path. At most so many beside it, by spacing
    double spacing = 10;
    bool isFitted = false;  ///< the last one stands at the end of the row
    /// How much of the way to the surface's end is used. The first side lies to the left of the path, or towards higher parameters.
    double extent[2] = {0, 1};
    Sides sides = Both;
    Direction direction = AlongU;
    double endScale = 1;                 ///< of the outermost one; both sides share the way there
    double rotationStep[3] = {0, 0, 0};  ///< from copy to copy across
    double shift = 0;                    ///< across, for each row
    bool shiftsEveryOther = false;       ///< odd rows alone, and not more from row to row
    double stagger = 0;                  ///< along the path, of every other copy in a row
    bool keepsOutside = true;            ///< also where the surface is trimmed away

    /// What lay on the first side lies on the second.
    void turnRound() {
        if (sides != Both) sides = sides == First ? Second : First;
        std::swap(extent[0], extent[1]);
        for (double& angle : rotationStep) angle = -angle;
        shift = -shift;
    }
};

template <class Io>
void fields(Io& io, SurfacePlaces& places) {
    io("across", places.across, Range(SurfacePlaces::BySpacing, SurfacePlaces::BySpacingAtMost));
    io("count", places.count, Range(1, 10000));
    io("spacing", places.spacing, AtLeast(0.0001));
    io("isFitted", places.isFitted);
    io("extent", places.extent, Range(0, 1));
    io("sides", places.sides, Range(SurfacePlaces::First, SurfacePlaces::Both));
    io("direction", places.direction, Range(SurfacePlaces::AlongU, SurfacePlaces::AcrossPath));
    io("endScale", places.endScale);
    io("rotationStep", places.rotationStep);
    io("shift", places.shift);
    io("shiftsEveryOther", places.shiftsEveryOther);
    io("stagger", places.stagger);
    io("keepsOutside", places.keepsOutside);
}

struct SurfaceSpot {
    size_t surface = 0;
    double u = 0, v = 0;
};

/// How copies see a surface that has been turned round, or mirrored without them, since they came to it.
struct SurfaceWays {
    bool isTurned = false;  ///< they stand on its other side
    bool isMirrored = false;
    std::array<double, 2> u = {1, 0}, v = {0, 1};  ///< what counts as these, in its parameters
};

/// A path, and the surfaces that it lies on.
struct SurfaceTrack {
    const zq_spline& path;
    std::span<const zq_surface* const> surfaces;
    std::function<std::optional<SurfaceSpot>(double t)> spotAt;  ///< of a parameter of the path
    std::function<bool(const SurfaceSpot&)>
        isInFace;                        ///< may be empty: all of them are whole. Else rows end at its border
    double gap = 0.01;                   ///< rows go on to a surface that is no further away
    std::vector<SurfaceWays> ways = {};  ///< of each surface, or none
};

/// For an original at the origin. Ends soon where there are too many.
std::vector<qxLinear::AffineMatrix> MS_surface_places(const SurfaceTrack& track, const PathStretch& rows,
                                                      const PathPlaces& inRow, const SurfacePlaces& across);
