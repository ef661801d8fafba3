// What goes on following changes while animation plays, that is, while there is a VoPlayFrame. "DuringPlayback" is looked at when it
// begins. When it ends, what was off goes on again, unless "AfterModification" is off: then it does so once that is switched on.
// "DuringXform", "actionWindow" and "constructionHistoryRound" are for programs that let their users drag things: the library only keeps
// them.
//
// The switches belong to the process.
#pragma once
#include "vorel/export.h"

/// Of how much detail is drawn. Nothing is drawn here.
enum VoPrecisionType : int { kPrecisionNone = 0 };

class VOREL_API VoPerformance {
 public:
    static bool expressionsAfterModification();
    static void setExpressionsAfterModification(bool on);
    static bool expressionsDuringXform();  ///< off from the start
    static void setExpressionsDuringXform(bool on);
    static bool expressionsDuringPlayback();
    static void setExpressionsDuringPlayback(bool on);

    static bool constraintsAfterModification();
    static void setConstraintsAfterModification(bool on);
    static bool constraintsDuringXform();
    static void setConstraintsDuringXform(bool on);
    static bool constraintsDuringPlayback();
    static void setConstraintsDuringPlayback(bool on);

    static bool ikAfterModification();
    static void setIkAfterModification(bool on);
    static bool ikDuringXform();
    static void setIkDuringXform(bool on);
    static bool ikDuringPlayback();
    static void setIkDuringPlayback(bool on);

    static bool constructionHistoryAfterModification();
    static void setConstructionHistoryAfterModification(bool on);
    static bool constructionHistoryDuringXform();  ///< off from the start
    static void setConstructionHistoryDuringXform(bool on);
    static bool constructionHistoryDuringPlayback();
    static void setConstructionHistoryDuringPlayback(bool on);
    static bool constructionHistoryRound();  ///< off from the start
    static void setConstructionHistoryRound(bool on);

    static bool displayablesAfterModification();
    static void setDisplayablesAfterModification(bool on);
    static bool displayablesDuringXform();
    static void setDisplayablesDuringXform(bool on);
    static bool displayablesDuringPlayback();
    static void setDisplayablesDuringPlayback(bool on);

    static bool actionWindowAfterModification();  ///< off from the start
    static void setActionWindowAfterModification(bool on);
    static bool actionWindowDuringXform();  ///< off from the start
    static void setActionWindowDuringXform(bool on);

    static bool blendDuringPlayback();
    static void setBlendDuringPlayback(bool on);
    static bool drawTrimBoundaries();
    static void setDrawTrimBoundaries(bool on);
    static bool trimBoundariesDuringPlayback();  ///< off from the start
    static void setTrimBoundariesDuringPlayback(bool on);

    /// How often an expression may be evaluated in one update. It needs a second time when constraints, handles or history
    /// change what it reads after the first. In circles, each time goes once round.
    static int evaluationsPerUpdate();
    /// From 1 to 10: other counts become the nearest of these. VoUniverse::deleteAll goes back to 1.
    static void setEvaluationsPerUpdate(int count);

    // These have no effect, and answer kPrecisionNone.
    static VoPrecisionType motionPrecision();
    static void setMotionPrecision(VoPrecisionType precision);
    static VoPrecisionType redrawPrecision();
    static void setRedrawPrecision(VoPrecisionType precision);
};
