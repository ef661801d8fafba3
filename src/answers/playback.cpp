// What playback switches on and off.
#include "commands/playback.h"

#include "animation/clusters/moved_shapes.h"

constinit const PlaybackAsks playbackAsks = {
    .constraints = notBuilt,     // animation/skeletons/
    .ik = notBuilt,              // animation/skeletons/
    .curveNetworks = notBuilt,   // geometry/networks/
    .blendCurves = notBuilt,     // construction/
    .trimBoundaries = notBuilt,  // display/
    .clusters = CL_set_apply_clusters,
    .displayables = notBuilt,  // display/
};
