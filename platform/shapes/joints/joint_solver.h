// One step of bringing a surface onto its joints: knots and degrees stay.
#pragma once
#include <span>

#include "shapes/joints/joints.h"

/// Brings an edge onto its joint, by parameters or at even speed, and so many rows with it. Where that isn't near enough, places may
/// slip along.
void fitEdge(zq_surface& surface, const JointTask& task, bool evenly, int lastRow, double enough);

struct SolverTask {
    std::span<const JointTask> tasks;
    JointDeviation tolerances;
    /// The surface before its edges moved: the whole inside moves, as calmly as the joints let it, counted from there. Null moves only the
    /// rows that the orders need.
    const zq_surface* before = nullptr;
    bool planarRows = false;
    /// Control points that stay where they are in the tangent planes, as near as a gap may be wide: the others of their rows follow.
    std::span<const int> held{};
};
constexpr double kMuchWork = 2e9;  ///< multiplications: half a second
/// Moves control points until tangent planes and all that follows hold. Edges stay. Answers about how many multiplications that took.
double solveJoints(zq_surface& surface, const SolverTask& task);

/// Rows behind an edge, counted inwards, take the way across with the least bend between their neighbours.
void calmRows(zq_surface& surface, SurfaceEdge edge, int first, int count);
