// Pulls a part of a patchwork somewhere else. The space around it is bent, and every surface follows by itself: what was smooth stays so,
// however surfaces meet. An edge may lie against parts of several others, and parameters needn't agree.
#pragma once
#include <span>
#include <vector>

#include "shapes/networks/mirrors.h"

struct BulgePull {
    PatchworkPlace from;
    qxLinear::Point to;
    int curve;  ///< pulls of one agree with each other
};
struct BulgeTask {
    std::span<zq_surface* const> surfaces;  ///< at least those within the reach of two bulges
    const PatchworkEdges& edges;
    const PatchworkWays& ways;
    std::span<const zq_surface* const> neighbours;  ///< stay, and the patchwork runs on into them
    std::span<const MirrorPlane> mirrors;           ///< reflected in them, it goes on smoothly
    double gap;                                     ///< so near places are the same
};

/// How far a bulge reaches where the surfaces under it are so wide.
constexpr double bulgeReach(double width) {
    return 1.5 * width;
}
/// Open edges stay where they are. False, with nothing changed, where they leave no room, or nothing needs to move.
bool bulge(const BulgeTask& task, std::span<const BulgePull> pulls, double width);
