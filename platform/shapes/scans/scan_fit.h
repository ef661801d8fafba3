// Surfaces laid onto scans: up to millions of measured points, with noise, strays and holes.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "meshes/flat.h"
#include "nurbs/build.h"

struct ScanFitTask {
    /// How far the surface may lie from the middle of the points around a place, as far as their noise lets anybody tell.
    double tolerance = 0.01;
    int mostSpans = 32;  ///< in each direction; knots come where they are needed. Those that there are stay.
    /// The surface moves only along it, of length 1, and looks the same from there. Distances count along it, too.
    std::optional<qxLinear::Vector> along = {};
};

struct ScanFit {
    double noise = 0;  ///< of the points
    double deviation =
        0;  ///< of the surface from the middle of the points around a place, at most; of a region's both ways
};

/// Each surface goes from where it is to the points. Those beyond its edges don't count, nor do strays, and of several layers the
/// farther ones. Where faces trim it, only they are pulled. Nothing, and no change, where too few lie near it. One that doesn't come to its
/// points stays where it is, and tells how far off that is. Edges that met go on meeting, with a common tangent plane where they had one.
std::vector<std::optional<ScanFit>> MS_fit_all_to_scan(std::span<zq_surface* const> surfaces,
                                                       std::span<const qxLinear::Point> points,
                                                       const ScanFitTask& task,
                                                       std::span<const zq_face* const> faces = {});

struct ScanRegion {
    std::span<const qxLinear::Point> points;
    std::span<const qxGeom::Triangle> triangles;  ///< of several parts the largest counts
    /// On its outline, from (0, 0) of the surface on along u and round it. None: where the outline turns, or else comes nearest to the
    /// corners of a box around it.
    std::span<const qxLinear::Point> corners = {};
    /// Along which that box stands. None: as the outline lies.
    std::optional<std::array<qxLinear::Vector, 2>> axes = {};
};

struct ScanSurface {
    /// Null where the region has no outline, or not four corners. Its domain is [0, 1] x [0, 1].
    ZqOwned<zq_surface> surface;
    std::vector<qxLinear::Point> corners;
    ScanFit fit;
};

/// One surface for a region, its sides on the outline. Holes take over the shape around them. Spans are those to begin with.
ScanSurface MS_surface_from_scan(const ScanRegion& region, int degree, int spans, const ScanFitTask& task);
