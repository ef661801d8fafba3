// Shows the scene at one frame after the other:
//
//     VoPlayFrame player;
//     for (double frame = 1; frame <= 30; ++frame) {
//         player.viewFrame(frame, true);
//         // Everything is where the animation has it, and what follows from that is built.
//     }
#pragma once
#include <memory>

#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoPlayFrame {
 public:
    /// Looks through the animation: what is animated later isn't shown. What is deleted meanwhile drops out. Copies show the
    /// same. The argument has no effect.
    explicit VoPlayFrame(bool = false);

    /// On: everything is written anew, also what holds still.
    void setShowSameFrame(bool on);
    /// With `update`, all that depends on what has moved follows at once: surfaces, expressions, boxes. Always kSuccess.
    VoStatusCode viewFrame(double frame, bool update);

 private:
    struct Scene;
    std::shared_ptr<Scene> m_scene;
    bool m_showSameFrame = false;
};
