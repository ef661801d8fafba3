// What playback switches on and off.
#include "commands/playback.h"

constinit const PlaybackAsks playbackAsks = {
    .constraints = notBuilt,     // animation/skeletons/
    .ik = notBuilt,              // animation/skeletons/
    .curveNetworks = notBuilt,   // geometry/networks/
    .blendCurves = notBuilt,     // construction/
    .trimBoundaries = notBuilt,  // display/
    .clusters = notBuilt,        // animation/clusters/
    .displayables = notBuilt,    // display/
};
