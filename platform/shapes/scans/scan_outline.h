// The outlines of a scan's regions, and what makes them fit for a surface.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "meshes/compact_mesh.h"

/// Triangles that hang together.
struct ScanPart {
    std::vector<qxLinear::Point> points;
    std::vector<qxGeom::Triangle> triangles;
};

/// The longest way round it: numbers of points.
std::vector<int32_t> MS_scan_outline(const ScanPart& part);

/// Places on the outline where it turns, if they are four, in its order.
std::optional<std::array<size_t, 4>> MS_sharp_corners(const ScanPart& part,
                                                      const std::vector<int32_t>& outline);

/// A tube is cut open from end to end. Answers the ends of the cut, as they follow each other on the outline: the first two lie in one
/// place, and so do the others. Nothing, and no change, for other parts.
std::optional<std::array<int32_t, 4>> MS_open_tube(ScanPart& part);

/// The same for a tube, or a ring, that is open already, where the edges of the cut lie on each other. How far they are apart, at most, is
/// small beside its triangles.
struct ScanSeam {
    std::array<int32_t, 4> ends;
    double gap;
};
std::optional<ScanSeam> MS_find_seam(const ScanPart& part, const std::vector<int32_t>& outline);
