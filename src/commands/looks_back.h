// Trims follow the lines that commands draw, and come later in an update. Some commands have to look at what came of it.
#pragma once

struct LooksBack {
    virtual ~LooksBack() = default;
    /// All of the update is done in which it has run. It may set its status.
    virtual void lookBack() = 0;
};
