// Where copies stand in rows or rings.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "base/fields.h"
#include "base/linear/matrix.h"

struct GridPlaces {
    enum Type : int32_t { Grid, Polar };
    enum Axes : int32_t { XY, XZ, YZ };

    Type type = Grid;
    Axes axes = XY;
    // The first direction, and the second one. In a polar array the first leads from ring to ring, the second round them, in degrees.
    int32_t count[2] = {1, 1};  ///< with the original
    double spacing[2] = {20, 20};
    double endScale[2] = {1, 1};  ///< of the last one in the direction; those between have their share
    double shift[2] = {0, 0};     ///< along the direction, for each step in the other one
    int32_t period[2] = {0, 0};   ///< after so many steps, sizes and shifts start again; 0: never
    bool goesBothWays[2] = {false, false};  ///< of a grid
    bool ringsGrow = false;                 ///< ring r has r times as many copies
    bool spacingFollowsSize = false;        ///< smaller copies stand nearer to each other
    bool turnsCopies = false;               ///< round the centre of a polar array
    bool isAtCentre = true;                 ///< the original; else it stands on the first ring
};

template <class Io>
void fields(Io& io, GridPlaces& grid) {
    io("type", grid.type, Range(GridPlaces::Grid, GridPlaces::Polar));
    io("axes", grid.axes, Range(GridPlaces::XY, GridPlaces::YZ));
    io("count", grid.count, Range(0, 100000));
    io("spacing", grid.spacing);
    io("endScale", grid.endScale);
    io("shift", grid.shift);
    io("period", grid.period, Range(0, 100000));
    io("goesBothWays", grid.goesBothWays);
    io("ringsGrow", grid.ringsGrow);
    io("spacingFollowsSize", grid.spacingFollowsSize);
    io("turnsCopies", grid.turnsCopies);
    io("isAtCentre", grid.isAtCentre);
}

inline constexpr size_t kMostCopies = 100000;

/// Steps from the original in the first and the second direction.
using GridSteps = std::array<int32_t, 2>;

/// From the original, which stands at the origin. Without its own place. Ends soon where there are too many.
std::vector<qxLinear::AffineMatrix> MS_grid_places(const GridPlaces& grid,
                                                   std::vector<GridSteps>* steps = nullptr);
