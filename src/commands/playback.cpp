#include "commands/playback.h"

#include "animation/expressions/expressions.h"
#include "commands/commands.h"
#include "events/events.h"

namespace {

void start(const PerformanceOptions& options) {
    const bool history = options.constructionHistory.duringPlayback;
    const CommandPlayback commands{.blends = options.blendDuringPlayback, .others = history};
    MO_cmd_set_animation(&commands);

    if (!options.expressions.duringPlayback) AX_set_expressions_enabled(false);
    if (!options.constraints.duringPlayback) playbackAsks.constraints(false);
    if (!options.ik.duringPlayback) playbackAsks.ik(false);
    if (!history && !options.blendDuringPlayback) MO_cmd_set_updates_disabled(true);
    if (!history || !options.blendCurveUpdates) playbackAsks.blendCurves(false);
    playbackAsks.trimBoundaries(options.trimBoundariesDuringPlayback && options.drawTrimBoundaries);
    if (!options.clusters.duringPlayback) playbackAsks.clusters(false);
    if (!options.displayables.duringPlayback) playbackAsks.displayables(false);
}

/// What was switched off stays so unless it is to follow modifications.
void goOn(const PerformanceOptions& options) {
    if (options.expressions.afterModification) AX_set_expressions_enabled(true);
    if (options.constraints.afterModification) playbackAsks.constraints(true);
    if (options.ik.afterModification) playbackAsks.ik(true);
    if (options.constructionHistory.afterModification) MO_cmd_set_updates_disabled(false);
    if (options.clusters.afterModification) playbackAsks.clusters(true);
    if (options.displayables.afterModification) playbackAsks.displayables(true);
}

void end(const PerformanceOptions& options) {
    MO_cmd_set_animation(nullptr);
    if (options.blendCurveUpdates) playbackAsks.blendCurves(true);
    playbackAsks.trimBoundaries(options.drawTrimBoundaries);
    goOn(options);
}

constinit bool isPlaying = false;

}  // namespace

void MO_playback_listen() {
    MSG_connect_anim_playback([](int, int playing) {
        isPlaying = playing;
        (playing ? start : end)(MO_performance);
    });
}
void MO_follow_modifications() {
    if (!isPlaying) goOn(MO_performance);
}
