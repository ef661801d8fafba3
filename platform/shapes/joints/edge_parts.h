// Parts of a surface's edge, changed as if they were all there is.
#pragma once
#include "shapes/joints/joints.h"

/// `alignEdges` for a part of one edge, between two parameters. The joint is asked for shares of that part. The spans next to it keep
/// hold of its ends, and may get a crease there.
JointAlignment alignEdgePart(zq_surface& surface, double from, double to, const JointTask& task,
                             const JointDeviation& tolerances, int maxSpans = 64);

/// Makes the tangents across a part of an edge so many times as long (order Tangent), or adds so many of them to the second
/// derivatives (Curvature). The amount changes evenly. Tangent planes stay, and in the second case curvatures, too. False, and no
/// change, without such rows.
bool stretchEdge(zq_surface& surface, SurfaceEdge edge, double from, double to, JointOrder order,
                 double atStart, double atEnd);

/// The part of a surface between two parameters along an edge. Null where that is all of it.
zq_surface* MS_trim_to_edge_range(const zq_surface* surface, SurfaceEdge edge, double from, double to);
