// The keyframes of a node's transform, together.
#pragma once
#include "vorel/export.h"

class VoAnimatable;

class VOREL_API VoAnimatableExt {
 public:
    VoAnimatableExt() = delete;

    /// Where a node is at a time. Fields that no channel drives are as if there were no transform.
    struct FrameParameters {
        double time = 0;
        double translation[3] = {0, 0, 0};
        double scale[3] = {1, 1, 1};
        double rotation[3] = {0, 0, 0};  ///< degrees
    };

    struct VOREL_API AnimationParameters {
        virtual ~AnimationParameters();
        /// From 0 to before `frameCount`, in the order of time.
        virtual FrameParameters& frame(int index) = 0;

        bool animated = false;              ///< a channel of the node has keyframes
        double rotatePivot[3] = {0, 0, 0};  ///< in the space of the node's group, as the next
        double scalePivot[3] = {0, 0, 0};
        long frameCount = 0;
    };

    /// A frame for each time at which any channel of the node has a keyframe; the other channels have the value there that they
    /// reach between theirs. A new record, for the caller to delete. It is empty for objects that aren't nodes.
    static AnimationParameters* animationParameters(const VoAnimatable* object);
};
