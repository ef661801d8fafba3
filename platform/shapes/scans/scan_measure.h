// How far a surface and the scan that it was made for are apart.
#pragma once
#include <span>

#include "meshes/flat.h"
#include "nurbs/build.h"
#include "shapes/scans/scan_outline.h"

/// Both ways: places of the scan that the surface leaves out, and places of the surface with no scan beside them. 0 where noise, strays,
/// holes and the size of the triangles explain it. `flat` is where the scan's points lie in a square.
double MS_off_scan(const zq_surface& surface, const ScanPart& part, std::span<const qxGeom::FlatPoint> flat,
                   double noise);

/// How far it runs on past its own edges, to fold back to them where there is nothing of the scan: all points may lie on it then, too. 0 up
/// to the tolerance. A tube has no edges but its ends, where v starts and ends.
double MS_past_edges(const zq_surface& surface, const ScanPart& part, bool isTube, double tolerance);
