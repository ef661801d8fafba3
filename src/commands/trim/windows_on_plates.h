// Windows that one command draws on several surfaces, as on the plates of a group. Who cuts one out means it wherever it goes:
// also on a plate that it has never come to.
#pragma once
#include <functional>
#include <memory>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/linear/points.h"
#include "commands/drawn_curves.h"
#include "geometry/trims/trim_records.h"

struct DrawnWindow {
    MO_Curve_on_Surface* curve;
    size_t window;       ///< its number: what one input draws, or several that close a ring
    bool isNew = false;  ///< its input is
};
using DrawnWindows = std::vector<DrawnWindow>;

class WindowsOnPlates {
 public:
    using IsPlate = std::function<bool(const Dag_node*)>;
    /// As they are before the command draws them anew. Where a plate is flush with one of those that draw the windows, or hidden, lines that
    /// nobody has cut along tell nothing.
    explicit WindowsOnPlates(const DrawnWindows& drawn, const IsPlate& isFlush = {});
    /// What was drawn where somebody has left such a window whole: it stays so there, wherever it goes meanwhile.
    SparedCurves spared() const;
    /// Those that have come to other plates are cut out there as they were before, and new ones where all others are.
    void cutOut(const DrawnWindows& drawn) const;

 private:
    struct Former {
        MO_Curve_on_Surface* curve;
        size_t window;
        qxLinear::Point middle;
        bool isWaiting;
        std::shared_ptr<const TrimStage> stage;  ///< null unless users have cut it out
        uint32_t number;                         ///< the stage's
        const Dag_node* plate;                   ///< the curve may have gone since
        CosSides sides;
    };
    using Windows = std::unordered_set<size_t>;
    void forgetOverlapped();
    void forgetPieces(const IsPlate& isFlush);
    void joinTrims(Dag_node* plate, const DrawnWindows& its) const;
    void tellReaders(Dag_node* plate, int added, const std::shared_ptr<const TrimStage>& stage) const;
    const Former* formerOf(const DrawnWindows& its) const;
    bool areAllCutOut() const;
    bool areIslandsLeft() const;
    std::vector<trim_selector> picksAs(const TrimStage& stage, const DrawnWindows& there,
                                       const Windows& arrived) const;

    std::vector<Former> m_former;
    std::unordered_map<const MO_Curve_on_Surface*, size_t> m_windows;
    std::unordered_map<const Dag_node*, Windows>
        m_there;  ///< on each plate, also those that may come back to it
};
