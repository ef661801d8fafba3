// Walls: lines that leave a rail at an angle to the surface it lies on, or to a pull direction. u leads away from the rail, v runs
// along it, by length.
#pragma once
#include <array>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/fillets/face_side.h"
#include "shapes/joints/joints.h"

/// A value along the line, by the share of its length.
using FlangeLaw = std::function<double(double share)>;
inline FlangeLaw MS_even_law(double value) {
    return [value](double) { return value; };
}
/// The same for directions, which may have any length.
using DirectionLaw = std::function<qxLinear::Vector(double share)>;
inline DirectionLaw MS_even_direction(const qxLinear::Vector& direction) {
    return [direction](double) { return direction; };
}

struct FlangeOptions {
    double gap = 1e-3;
    double angle = 1.7e-4;    ///< in radians
    double from = 0, to = 1;  ///< which part of the line
    int mostSpans = 400;
    bool isShownRough = false;  ///< where it takes more spans, it comes as near as these allow
    bool isClosed = false;
    bool leavesEndsExactly =
        false;  ///< as `Sections` have it: for walls that fillets lean on beyond their ends
    /// Where the line's surface ends, or goes on to be cut off: 1 for the side of along x normal, -1 for the other one. 0: the line's
    /// ground tells.
    int side = 0;
    std::vector<Crossing> bends = {};  ///< where laws change their way, in ascending order: knots help there
};

/// What goes along a line.
struct SheetAlong {
    ZqOwned<zq_surface> surface;  ///< null where there is none
    double deviation = 0;         ///< from the exact sections, at most
    bool isRough = false;         ///< it takes more spans than allowed
    bool isOpen = false;          ///< it doesn't meet its neighbour in a corner
};

struct WallTask {
    /// What has the angle to a pull direction.
    enum class Lean {
        Across,  ///< the wall's lines, which lie across the rail, to what is left of the direction there
        Draft,  ///< the wall itself, in all places: moulds ask for that, and rails as steep as the wall have none
        Radial  ///< its lines, which stand across the rail as seen along the direction
    };

    FlangeLaw angle = MS_even_law(0);  ///< in radians, outwards
    DirectionLaw pull = {};            ///< without one the angle is that to the surface's normal
    Lean lean = Lean::Across;
    /// Without a pull direction: the wall's lines lie in planes of this direction and the normal, not across the rail.
    std::optional<qxLinear::Vector> lead = {};
    FlangeLaw length = MS_even_law(10);
    bool isHeight = false;             ///< the length is that along the normal or the pull direction
    const FaceSide* target = nullptr;  ///< it ends there, whatever its length
    bool isTurned = false;             ///< it goes the other way, or stands on the other side of the surface
    double lowest = 0, highest = 1;    ///< in lengths: below 0 it goes on beyond the rail
    FlangeLaw beside = {};  ///< it touches balls of this radius about the line, on their outer side
    std::optional<SectionCrown> crown = {};  ///< it bulges, to the side to which it leans outwards
};

/// Null where the target is out of reach, or the line runs along the pull direction.
SheetAlong MS_wall(const Joint& line, const WallTask& task, const FlangeOptions& options);

/// Along the sides of a rail with corners, each with its own part of the laws. Neighbours share their ends, where they meet: each
/// stays in the surface that it would be without them. `isClosed`: the last one meets the first.
struct WallSide {
    Joint line;
    WallTask task;
    FlangeOptions options;
};
std::vector<SheetAlong> MS_walls(std::span<const WallSide> sides, bool isClosed);

/// One line of the wall at a parameter of the rail, for previews: where it begins and ends.
std::optional<std::array<qxLinear::Point, 2>> MS_wall_line(const Joint& line, const WallTask& task, double t,
                                                           int side = 0);

/// What lies off the wall by a distance that changes along it, on the side of its normals or the other one.
ZqOwned<zq_surface> MS_shifted_wall(const zq_surface& wall, bool isTurned, const FlangeLaw& distance,
                                    const FlangeOptions& options);
