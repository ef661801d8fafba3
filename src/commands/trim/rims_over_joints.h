// Flanges, walls and pipes round a window that one command draws on several surfaces, as on the plates of a group or the patches of a body.
// Who goes along all of the window does so wherever that lies: also on surfaces that it has never come to.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "commands/commands.h"
#include "commands/trim/windows_on_plates.h"

class RimsOverJoints {
 public:
    /// As they are before the command draws them anew.
    explicit RimsOverJoints(const DrawnWindows& drawn);
    void goOn(const DrawnWindows& drawn) const;

 private:
    struct Rim {
        MO_Command* reader;
        size_t window;
        std::vector<MO_Curve_on_Surface*> pieces;  ///< that it reads
        qxLinear::Point middle;
        CosSides sides;
    };
    const CommandsInUse m_inUse;
    std::vector<Rim> m_rims;
};
