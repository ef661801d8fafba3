// Bends the edge of a surface to its neighbour in position, tangent plane and curvature, and measures such joints. Both
// surfaces are given in the same space.
//
// Each order has a control row of its own, counted from the edge inwards, and moving that row leaves the lower orders as they
// are. With a common edge and common tangent planes, curvatures agree all round as soon as they agree across the edge. So
// each row has one condition to meet, whichever of the four edges it is.
#pragma once
#include <functional>

#include "nurbs/fwd.h"

/// One of a surface's four edges.
struct SurfaceEdge {
    bool constantV = false;  ///< v stays the same along it, not u
    bool atEnd = false;      ///< of the domain
};

/// The neighbour, and its parameters where the joint has run this share (0 to 1) of the aligned edge. An edge, a curve on
/// the surface or a trim edge can stand behind it, in either direction.
struct JointNeighbour {
    const zq_surface* surface = nullptr;
    std::function<void(double share, double* uv)> at;
    /// A step in its parameters that leads off it from the middle of the joint. 0 where its domain tells, or it goes on.
    double beyond[2] = {0, 0};
};

/// The largest ones along a joint; infinite where one of the two has no tangent plane.
struct JointDeviation {
    double gap = 0;
    /// Between the tangent planes, in radians. Pi where the surface folds back over its neighbour.
    double angle = 0;
    /// Across the joint, as a share of the larger one. What is below a tenth of the largest one along the joint, or a radius
    /// beyond 100 joint lengths, counts as flat.
    double curvature = 0;
};

enum class JointOrder : int { Position, Tangent, Curvature };

/// How the rows move.
struct JointManner {
    /// Control vertices move only along it. By default, tangents across the edge turn and keep their length.
    const double* direction = nullptr;
    bool evenLengths = false;  ///< tangents across the edge get longer or shorter evenly from end to end
    /// How far tangents across the edge lean over from the right angle to it, at its start and its end.
    const double* leans = nullptr;
    bool takesAllRows = false;  ///< the whole surface follows its edge
    bool keepsEdge = false;     ///< a gap stays as it is
};

JointDeviation measureJoint(const zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour);

struct JointAlignment {
    bool reached = false;  ///< all that the order asks for is within the tolerances
    JointDeviation left;
};
/// Moves as many rows as the order needs, and no others. Knots are added along the edge only where the tolerances ask for
/// them, up to so many spans, and first where the neighbour has some; a degree too low for the order is raised. Where the
/// tolerances can't be reached, the surface comes as near as it can. One that has no such edge stays as it is.
JointAlignment alignEdge(zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour,
                         JointOrder order, const JointDeviation& tolerances, int maxSpans = 64,
                         const JointManner& manner = {});
/// The same for a part of the edge, between two parameters. The neighbour is asked for shares of that part. The
/// spans next to it keep hold of its ends, and may get a crease there.
JointAlignment alignEdgePart(zq_surface& surface, SurfaceEdge edge, double from, double to,
                             const JointNeighbour& neighbour, JointOrder order,
                             const JointDeviation& tolerances, int maxSpans = 64,
                             const JointManner& manner = {});

/// Makes the tangents across a part of an edge so many times as long (order Tangent), or adds so many of them to the second
/// derivatives (Curvature). The amount changes evenly. Tangent planes stay, and in the second case curvatures, too. False, and no
/// change, without such rows.
bool stretchEdge(zq_surface& surface, SurfaceEdge edge, double from, double to, JointOrder order,
                 double atStart, double atEnd);

/// The part of a surface between two parameters along an edge. Null where that is all of it.
zq_surface* MS_trim_to_edge_range(const zq_surface* surface, SurfaceEdge edge, double from, double to);
