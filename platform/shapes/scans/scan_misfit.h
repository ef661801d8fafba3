// How far a surface is off the points that it was pulled to, as far as their noise can't explain it, and where knots would help.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "shapes/scans/scan_pull.h"

struct ScanMisfit {
    double most = 0;
    /// In u and v: the middles of the spans that are off by more than the tolerance, each in the direction in which that changes.
    std::array<std::vector<double>, 2> knots;
};

/// Points have their places on the surface, how far they are from it there, and their weights. Where they are too few to tell noise from
/// misfit, all of it counts.
ScanMisfit scanMisfit(const zq_surface& surface, std::span<const ScanPoint> points, double tolerance);

// Spans as both this and the pull itself count them

int spanOf(const zq_surface::Direction& direction, double t);
/// In rows along u.
size_t spanOf(const zq_surface& surface, double u, double v);
