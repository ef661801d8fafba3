// Playing animation in the windows of a program. This library has none: nothing here has an effect. VoPlayFrame shows frames.
#pragma once
#include "vorel/export.h"

class VOREL_API VoPlayBack {
 public:
    /// Leaves the arguments as they are.
    static void getStartEndBy(double& start, double& end, double& by);
    static void gotoStart();
    static void gotoEnd();
    static void gotoFrame(double frame);
    static void nextFrame();
    static void previousFrame();
    static void nextKeyframe();
    static void previousKeyframe();
    static void playForward();
    static void playReverse();
    static void stop();
    /// Always false.
    static bool inPlayBack();
    /// Always null: there was none before.
    static void (*setCallBack(void (*callback)()))();
};
