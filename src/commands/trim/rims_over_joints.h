// Flanges, walls and pipes round a window that one command draws on several surfaces, as on the plates of a group or the patches of a body.
// Who goes along all of its rim does so wherever that lies: also on surfaces that it has never come to. What goes through a body has a rim
// where it enters and one where it leaves. Over the body's border both are one line, and each is what lies on its own side of that.
#pragma once
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "commands/commands.h"
#include "commands/trim/windows_on_plates.h"

class RimsOverJoints {
 public:
    /// As they are before the command draws them anew. `ways`: of each window, see `DrawnOnEach`.
    RimsOverJoints(const DrawnWindows& drawn, std::span<const qxLinear::Vector> ways);
    void goOn(const DrawnWindows& drawn) const;

 private:
    struct Rim {
        MO_Command* reader;
        size_t window;
        std::vector<MO_Curve_on_Surface*> rim;
        qxLinear::Point middle;
        CosSides sides;
    };
    qxLinear::Vector wayThrough(size_t window) const;
    const CommandsInUse m_inUse;
    const std::span<const qxLinear::Vector> m_ways;
    std::vector<Rim> m_rims;
};
