// Sheet metal that was scanned on both sides.
#pragma once
#include <vector>

#include "shapes/scans/scan_pull.h"

/// Of two skins that lie over each other only one remains: the one that is nearer to the surface as a whole, however close they are. Points
/// have the places of the surface that they are nearest to.
void keepNearestSkin(const zq_surface& surface, std::vector<ScanPoint>& points);
