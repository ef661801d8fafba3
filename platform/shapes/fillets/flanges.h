// Sheets along a line on other surfaces: rolled edges with their flanges, and fillets onto walls. u leads away from the line, v runs along
// it, by length.
#pragma once
#include <optional>

#include "nurbs/build.h"
#include "shapes/fillets/surface_fillets.h"
#include "shapes/fillets/walls.h"
#include "shapes/joints/joints.h"

struct RolledEdge {
    ZqOwned<zq_surface> roll;   ///< null where the roll fills a bend of its line, or can't be followed
    ZqOwned<zq_surface> sheet;  ///< goes on straight from there; null where no length was asked for
    double deviation = 0;
    bool isRough = false;  ///< it takes more spans than allowed
};
/// How a roll bends.
struct RollForm {
    bool meetsCurvatures =
        false;  ///< it runs on into that of the surface, and into the flat sheet; for up to half a turn
    double middle = 0.7;  ///< the radius in its middle then, by the roll's: up to 0.78
};
/// Leaves the surface in its tangent planes, off it where it ends, and turns with the radius by an angle, in radians, up to a whole turn.
/// Where a `direction` is given, the angle is what is left between it and the sheet. `isTurned`: it rolls to the side of u x v.
RolledEdge MS_roll_edge(const Joint& line, const FlangeLaw& radius, const FlangeLaw& turn,
                        const FlangeLaw& length, bool isTurned, const DirectionLaw& direction,
                        const FlangeOptions& options, const RollForm& form = {});

/// The surface that the line lies on is on the other side of the wall than its normals. `side`: see FlangeOptions.
bool MS_lies_behind(const Joint& line, const zq_surface& wall, int side);

/// So far up the wall a fillet reaches, with a little room: less where the wall leans away from the panel. Walls shouldn't be much higher,
/// as their lines may meet in the line's bends. `behind`: the radius of another one on the wall's other side. `side`: see FlangeOptions.
double MS_room_for_fillet(const Joint& line, const WallTask& wall, int side, double radius,
                          double behind = 0);

/// A fillet between a panel and a wall, and what stands of the wall behind it.
struct FilletedWall {
    SurfaceFillet
        fillet;  ///< not whole where it stops inside the panel, as before a bend that is too narrow for it
    ZqOwned<zq_surface> flange;  ///< null without a length, and where the wall is too short
};
/// `isWallTurned`: the fillet lies against the wall's u x v. With a `gap`, both keep that far off the wall, as a panel does that faces
/// another one. `shifted`: so far, at most, the wall itself was moved off the line that ends with the panel. Lengths and radii go by the
/// wall's v. Nothing where no ball fits.
std::optional<FilletedWall> MS_fillet_wall(const FaceSide& panel, const zq_surface& wall, bool isWallTurned,
                                           double gap, const FlangeLaw& length, const FilletOptions& options,
                                           double shifted = 0);
/// The same balls, but the flange leaves them as another wall would stand: the task counts from the panel's normals on their side. All laws
/// go by the v of the wall that the fillet lies against.
std::optional<FilletedWall> MS_lead_flange(const FaceSide& panel, const SurfaceFillet& fillet,
                                           const zq_surface& wall, WallTask stand, const FlangeLaw& length,
                                           const FilletOptions& options);
