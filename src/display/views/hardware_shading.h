// How the scene's windows are shaded interactively. Each scene has one such record; the display alone reads it, and says what
// the numbers stand for.
#pragma once
#include <cstdint>

#include "base/fields.h"

struct HardwareShadeOptions {
    int32_t modes[5] = {1, 11, 0, 54, 46};
    double sizes[2] = {0.1, 10};
    double fraction = 0.5;
    bool ownSwitch = true;  ///< stays when options come from elsewhere
    bool switches[16] = {true,  false, false, false, false, false, false, false,
                         false, false, false, false, false, false, false, true};

    /// Puts right what has no meaning, and tells the user how much that was. Answers the same.
    int validate();
};

template <class Io>
void fields(Io& io, HardwareShadeOptions& o) {
    io("modes", o.modes);
    io("sizes", o.sizes);
    io("fraction", o.fraction);
    io("ownSwitch", o.ownSwitch, NotCopied);
    io("switches", o.switches);
}
