// A patch between four neighbours: docs/corner-patches.md says what closes it.
#pragma once
#include "nurbs/build.h"

/// Edges are numbered 0 v start, 1 u end, 2 v end, 3 u start.
struct PatchNeighbour {
    const zq_surface* surface = nullptr;  ///< null: the edge is free
    int continuity = 1;                   ///< 0 position, 1 tangent plane, 2 curvature
};

struct PatchTask {
    PatchNeighbour neighbours[4];
    double angle = 0.01;       ///< in degrees
    double curvature = 0.001;  ///< as a share of one over the patch's size
    int mostSpans = 8;         ///< in either direction
};

/// The largest deviations along a joint, its corners included.
struct PatchJoint {
    double gap = 0;
    double angle = 0;      ///< between the tangent planes, in degrees
    double curvature = 0;  ///< across the joint, as a share of one over the patch's size
};

struct CornerPatch {
    ZqOwned<zq_surface> surface;  ///< null for a start or neighbours that can't be used
    PatchJoint joints[4];
    bool closed = false;  ///< all joints are within the tolerances
};

/// Moves the inner control vertices of a patch without weights, whose edges lie on its neighbours already. Spans are halved
/// only while that helps. Where the neighbours contradict each other, the result is the nearest by least squares.
CornerPatch fitCornerPatch(const zq_surface* start, const PatchTask& task);
