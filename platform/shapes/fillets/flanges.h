// Sheets that leave a line on other surfaces at an angle: rolled edges with their flanges, and walls. u leads away from the line, v
// runs along it, by length.
#pragma once
#include <functional>
#include <optional>

#include "nurbs/build.h"
#include "shapes/fillets/surface_fillets.h"
#include "shapes/joints/joints.h"

/// A value along the line, by the share of its length.
using FlangeLaw = std::function<double(double share)>;
inline FlangeLaw MS_even_law(double value) {
    return [value](double) { return value; };
}

struct FlangeOptions {
    double gap = 1e-3;
    double angle = 1.7e-4;    ///< in radians
    double from = 0, to = 1;  ///< which part of the line
    int mostSpans = 400;
    bool isClosed = false;
};

struct RolledEdge {
    ZqOwned<zq_surface> roll;   ///< null where the roll fills a bend of its line, or can't be followed
    ZqOwned<zq_surface> sheet;  ///< goes on straight from there; null where no length was asked for
    double deviation = 0;
};
/// Leaves the surface in its tangent planes, off it where it ends, and turns with the radius by an angle, in radians, up to a whole turn.
/// Where a `direction` is given, the angle is what is left between it and the sheet. `isTurned`: it rolls to the side of u x v.
RolledEdge MS_roll_edge(const Joint& line, const FlangeLaw& radius, const FlangeLaw& turn,
                        const FlangeLaw& length, bool isTurned,
                        const std::optional<qxLinear::Vector>& direction, const FlangeOptions& options);

struct WallTask {
    /// Between the wall and the surface's normal, or the pull direction where there is one; in radians, outwards.
    FlangeLaw angle = MS_even_law(0);
    std::optional<qxLinear::Vector> pull = {};
    FlangeLaw length = MS_even_law(10);
    const FaceSide* target = nullptr;        ///< it ends there, whatever its length
    bool isTurned = false;                   ///< it stands on the other side of the surface
    std::optional<SectionCrown> crown = {};  ///< it bulges, to the side to which it leans outwards
};
/// Null where the target is out of reach, or the line runs along the pull direction.
ZqOwned<zq_surface> MS_wall(const Joint& line, const WallTask& task, const FlangeOptions& options);
/// The first wall ends where the second one begins, at a corner of their rail: both get the end that leads to where their far edges would
/// meet. False, and no change, where these run on into each other.
bool MS_mitre_walls(zq_surface& first, zq_surface& second);
/// One line of the wall, for previews: where it begins and ends.
std::optional<std::array<qxLinear::Point, 2>> MS_wall_line(const Joint& line, const WallTask& task,
                                                           double share);

/// What lies off the wall by a distance that changes along it, on the side of its normals or the other one.
ZqOwned<zq_surface> MS_shifted_wall(const zq_surface& wall, bool isTurned, const FlangeLaw& distance,
                                    const FlangeOptions& options);

/// A fillet between a panel and a wall, and what stands of the wall behind it.
struct FilletedWall {
    SurfaceFillet fillet;
    ZqOwned<zq_surface> flange;  ///< null without a length, and where the wall is too short
};
/// `isWallTurned`: the fillet lies against the wall's u x v. With a `gap`, both keep that far off the wall, as a panel does that faces
/// another one. Nothing where no ball fits.
std::optional<FilletedWall> MS_fillet_wall(const FaceSide& panel, const zq_surface& wall, bool isWallTurned,
                                           double gap, const FlangeLaw& length, const FilletOptions& options);

/// Whole circles about a line that runs beside the given one: so many radii off the surface's edge, and above the surface.
/// Null where the line bends more narrowly than the tube.
ZqOwned<zq_surface> MS_offset_tube(const Joint& line, const FlangeLaw& radius, double aside, double above,
                                   const FlangeOptions& options);
