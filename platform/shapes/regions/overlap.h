// Where curves lie on each other, and what is nearest where they don't.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/curves/points.h"
#include "nurbs/meeting/intersect.h"
#include "shapes/regions/uv_clip.h"

struct MC_Overlap {
    CurveStretch onA, onB;  ///< b's in ascending order, whichever way it runs
};
struct MC_OverlapSearch {
    double tolerance = 1e-3;
    double shortest = 1e-6;  ///< curves shorter than that lie on others as a whole
    int inSpan = 5;          ///< so many places are looked at in each span
    /// Seen from a and from b, the stretches may differ a little: what both have in common, or all that one has.
    bool intersect = true;
};
/// The longest stretch, or the one that holds the parameter of a. Nothing when there is none; `gap` (may be null) then tells
/// the least distance between the curves.
std::optional<MC_Overlap> MC_curve_overlap_ranges(const zq_spline* a, const zq_spline* b,
                                                  const MC_OverlapSearch& search = {},
                                                  std::optional<double> start = {}, double* gap = nullptr);

/// Where a spline meets a surface. Where it only comes within the tolerance, the nearest of these places alone.
std::vector<zq_csxd> MC_intersect_bs_srf_or_closest(const zq_surface* surface, const zq_spline* spline,
                                                    double tolerance);

/// The places that two searches have in common, within the tolerance: rows of the middle between both, and both parameters
/// of each.
zq_cpl MC_cpl_intersection_midpoints(std::span<const zq_ccxd> a, std::span<const zq_ccxd> b,
                                     double tolerance);
/// The number of the point nearest to a place; -1 for an empty list.
int MC_cpl_nearest_point(const zq_cpl& points, const double* place);
