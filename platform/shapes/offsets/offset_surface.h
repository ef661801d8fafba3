// A surface at a distance from another one: each point lies on the other's normal.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"

struct SurfaceOffset {
    /// Towards the normal, which is u direction cross v direction; away from it when negative.
    double distance = 0;
    /// In its place the distances at the corners, even between them: at the start of u and v, at the end of u, at both ends, at the end
    /// of v. A closed surface opens where they differ.
    std::optional<std::array<double, 4>> corners = {};
    double tolerance = 1e-3;
    /// A direction may have so many times its spans; then the offset is as near as these allow.
    double spanFactor = 5;
};

struct OffsetSurface {
    enum Status {
        Made,
        Folded,   ///< the surface bends more sharply somewhere than the distance allows
        Creased,  ///< its sides come apart at a crease: it has to be cut there first
        Failed,   ///< unusable input, or places without a normal
    };
    Status status = Failed;
    ZqOwned<zq_surface> surface;  ///< null, unless it was made
    double deviation = 0;         ///< how far it is off at most, as measured
};

/// Where the offset ends in a pole of its own: beside a pointed one of the surface it runs through itself, or leaves a hole.
struct OffsetPole {
    bool inV;         ///< v ends there, not u
    bool atEnd;       ///< not at the start
    double from, at;  ///< the parameters of the surface's pole, and of the line above which the offset's lies
    double room;      ///< up to that line its rings are too narrow to tell whether they fold
    qxLinear::Point place;  ///< of the surface's pole
    qxLinear::Vector axis;  ///< from there to that of the offset, of length 1

    /// The offset goes on beyond the surface, straight to its pole.
    bool isBeyond() const { return atEnd ? at > from : at < from; }
};

/// Over the same parameters. Where they do, it has the surface's own knots and weights, otherwise it is a bicubic; periodic
/// directions stay periodic. Flat facets are moved each along its own normal, and stay joined. `poles`: those at which the surface was cut.
OffsetSurface MS_offset_surface_fit(const zq_surface& surface, const SurfaceOffset& offset,
                                    std::span<const OffsetPole> poles = {});

/// The largest angle of a crease, in radians, over which an offset still hangs together within its tolerance. At most a degree.
double MS_crease_angle(const SurfaceOffset& offset);
/// The inner knots in u (or v) along which the surface has a crease of more than an angle.
std::vector<double> MS_creases(const zq_surface& surface, bool inV, double angle);
/// Where it has to be cut for its smooth parts to come apart. A ring with only one crease, perhaps at its seam, has a cut opposite, too.
std::vector<double> MS_cuts_between_parts(const zq_surface& surface, bool inV, double angle);

/// Moves the facets of the control net by the distance: exact for spheres, cylinders and tori, and nearly so for fine nets. Knots
/// and weights stay. False, and no change, where the net has no normal.
bool MO_offset_control_net(zq_surface& surface, double distance);
