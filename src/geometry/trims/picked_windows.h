// What somebody has picked among closed curves, told by whole windows: all that lies in one of them and not on its islands. Windows that
// overlapped by then may part, and others may come to overlap.
#pragma once
#include <optional>
#include <vector>

#include "geometry/trims/trim_records.h"

struct PickedWindow {
    MO_Curve_on_Surface* curve;
    std::vector<MO_Curve_on_Surface*> islands;
};
/// Nothing where something else was picked, as a part of a window.
std::optional<std::vector<PickedWindow>> MO_picked_windows(const std::vector<trim_selector>& picks);
