// Users cut out a window that lies over a part of another one, and that has been cut along, too. It is whole all the same: it is cut out
// nowhere else, and its other sides take no part in that.
#pragma once
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "geometry/trims/trim_records.h"

using CurveSet = std::unordered_set<const MO_Curve_on_Surface*>;

class OverlappedWindows {
 public:
    /// The stage has to stay for as long.
    explicit OverlappedWindows(const TrimStage& stage);
    /// Nobody has picked what lies in the window beside the others.
    bool contain(const CurveSet& window) const;

 private:
    std::unordered_map<const MO_Curve_on_Surface*, std::vector<const trim_selector*>> m_picksWithin;
    CurveSet m_pickedAround;
};
