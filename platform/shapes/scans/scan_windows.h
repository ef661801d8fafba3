// Where a surface is off the points of a scan, as far as their noise can't explain it.
#pragma once
#include <vector>

/// Of a point over a surface whose domain is the unit square.
struct ScanHeight {
    double x, y, height, weight = 1;
};

struct ScanOff {
    double x, y;  ///< of the surface's domain
    double much;
};

/// Looks at windows of all sizes, down to a few points: a surface may be off in a corner alone, or by less than the noise all over. None
/// where there are too few points to tell.
std::vector<ScanOff> scanOffs(std::vector<ScanHeight> heights);
