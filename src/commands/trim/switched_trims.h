// Kinds whose users switch on and off that surfaces end at their results.
#pragma once

struct SwitchesTrims {
    virtual ~SwitchesTrims() = default;
    /// While it isn't to trim anything, it reads surfaces as all others have left them.
    virtual bool isToTrim() const = 0;
};
