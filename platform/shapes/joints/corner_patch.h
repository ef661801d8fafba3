// A patch between up to four neighbours: docs/corner-patches.md says what closes it.
#pragma once
#include "nurbs/build.h"
#include "shapes/joints/joints.h"

struct PatchNeighbour {
    /// Without one the edge is free. The joint may run in either direction.
    Joint joint;
    JointOrder order = JointOrder::Tangent;
    /// How far the patch's parameter lines lean over from the right angle to the edge, at its start and its end: see `JointManner`.
    /// Null lets them.
    const double* leans = nullptr;
};

/// Edges are numbered 0 v start, 1 u end, 2 v end, 3 u start.
SurfaceEdge MS_patch_edge(int number);

struct PatchTask {
    PatchNeighbour neighbours[4];
    JointDeviation tolerances = kCloseJoint;
    int mostSpans = 16;       ///< in either direction
    bool planarRows = false;  ///< inner rows along u lie in planes, as far as the joints let them
};

struct CornerPatch {
    ZqOwned<zq_surface> surface;  ///< null for a start or neighbours that can't be used
    JointDeviation joints[4];
    /// The patch runs back over its neighbour somewhere along the joint. Only known where that one ends there.
    bool folded[4] = {};
    bool closed = false;      ///< all joints are within the tolerances, and none is folded
    bool lacksSpans = false;  ///< more of them than allowed would perhaps have closed it
};

/// Fits the edges of the start to the neighbours where they aren't there yet, and moves the inner control vertices until
/// the joints are as smooth as asked. Weights stay. Knots are added only while that helps. Where the neighbours contradict
/// each other, the result is the nearest by least squares.
CornerPatch MS_fit_corner_patch(const zq_surface* start, const PatchTask& task);
