/*
 * Reads and writes the shared MO_performance record for VoPerformance, with two macros writing out
 * the pairs of getters and setters. A setter changes the record at once, and those for the time
 * after a modification also call MO_follow_modifications. Motion and redraw precision are not
 * kept: their setters ignore the value and their getters answer kPrecisionNone.
 */
#include "vorel/VoPerformance.h"

#include <algorithm>

#include "commands/playback.h"

// The option is pasted behind MO_performance, so it may be a path of members: ik.duringPlayback
// becomes MO_performance.ik.duringPlayback.
#define SWITCH(getter, setter, option)    \
    bool VoPerformance::getter() {        \
        return MO_performance.option;     \
    }                                     \
    void VoPerformance::setter(bool on) { \
        MO_performance.option = on;       \
    }
// Makes four methods from one line: FOLLOWING(ik, setIk, ik) gives ikAfterModification,
// setIkAfterModification, ikDuringXform and setIkDuringXform. The flag is stored before
// MO_follow_modifications is called, so that call finds the new value.
#define FOLLOWING(getter, setter, option)                    \
    bool VoPerformance::getter##AfterModification() {        \
        return MO_performance.option.afterModification;      \
    }                                                        \
    void VoPerformance::setter##AfterModification(bool on) { \
        MO_performance.option.afterModification = on;        \
        MO_follow_modifications();                           \
    }                                                        \
    SWITCH(getter##DuringXform, setter##DuringXform, option.duringXform)

FOLLOWING(expressions, setExpressions, expressions)
FOLLOWING(constraints, setConstraints, constraints)
FOLLOWING(ik, setIk, ik)
FOLLOWING(constructionHistory, setConstructionHistory, constructionHistory)
FOLLOWING(displayables, setDisplayables, displayables)
FOLLOWING(actionWindow, setActionWindow, actionWindow)
SWITCH(expressionsDuringPlayback, setExpressionsDuringPlayback, expressions.duringPlayback)
SWITCH(constraintsDuringPlayback, setConstraintsDuringPlayback, constraints.duringPlayback)
SWITCH(ikDuringPlayback, setIkDuringPlayback, ik.duringPlayback)
SWITCH(constructionHistoryDuringPlayback, setConstructionHistoryDuringPlayback,
       constructionHistory.duringPlayback)
SWITCH(displayablesDuringPlayback, setDisplayablesDuringPlayback, displayables.duringPlayback)
SWITCH(constructionHistoryRound, setConstructionHistoryRound, constructionHistoryRound)
SWITCH(blendDuringPlayback, setBlendDuringPlayback, blendDuringPlayback)
SWITCH(drawTrimBoundaries, setDrawTrimBoundaries, drawTrimBoundaries)
SWITCH(trimBoundariesDuringPlayback, setTrimBoundariesDuringPlayback, trimBoundariesDuringPlayback)

int VoPerformance::evaluationsPerUpdate() {
    return MO_performance.evaluationsPerUpdate;
}
void VoPerformance::setEvaluationsPerUpdate(int count) {
    // Counts outside 1 to 10 are moved to the nearer end, not refused: 0 is stored as 1 and 25 as
    // 10.
    MO_performance.evaluationsPerUpdate = std::clamp(count, 1, 10);
}

VoPrecisionType VoPerformance::motionPrecision() {
    return kPrecisionNone;
}
void VoPerformance::setMotionPrecision(VoPrecisionType) {}
VoPrecisionType VoPerformance::redrawPrecision() {
    return kPrecisionNone;
}
void VoPerformance::setRedrawPrecision(VoPrecisionType) {}
