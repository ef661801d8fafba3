// What follows a change, and when: while animation plays, while the user drags something, and after that. The options belong to
// the process, and whoever evaluates things asks them.
#pragma once
#include "base/question.h"

struct PerformanceOptions {
    struct Following {
        bool afterModification = true;
        bool duringXform = true;
        bool duringPlayback = true;
    };
    Following expressions{.duringXform = false};
    Following constraints;
    Following ik;
    Following constructionHistory{.duringXform = false};
    Following clusters;
    Following displayables;
    Following actionWindow{.afterModification = false, .duringXform = false};

    bool blendCurveUpdates = true;
    bool blendDuringPlayback = true;
    bool constructionHistoryRound = false;
    bool drawTrimBoundaries = true;
    bool trimBoundariesDuringPlayback = false;
    bool cloudUpdates = true;
    int evaluationsPerUpdate = 1;
};
inline constinit PerformanceOptions MO_performance;
/// What a playback has left off goes on where it is to follow modifications now. While animation plays, that waits for its end.
void MO_follow_modifications();

/// What playback switches on and off beside expressions and commands.
struct PlaybackAsks {
    Question<void(bool on)> constraints, ik, blendCurves, trimBoundaries, clusters, displayables;
};
extern const PlaybackAsks playbackAsks;
