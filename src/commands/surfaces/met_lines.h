// The lines along which surfaces of two bodies meet.
#pragma once
#include <vector>

#include "commands/surfaces/flush_choice.h"

struct MetSurface;

struct MeetingOptions {
    double tolerance;
    bool isOnBoth, areTurned, areBodies;
    /// Where faces lie on each other, the walls beside them draw the outline of what they have in common.
    bool haveWalls;
};

/// Each surface gets its lines. False where some of them can't be met.
bool MO_meet_surfaces(std::vector<MetSurface>& below, std::vector<MetSurface>& above,
                      const MeetingOptions& options, FlushPairs& flush);
