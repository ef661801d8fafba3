// Curves that a surface is to run between, or along: made anew with the same degree and the same knots.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"

struct CommonKnots {
    int degree = 3;
    double tolerance = 1e-3;
    int mostSpans = 0;  ///< 0 for no limit
    int spans =
        0;  ///< so many even ones, however near the curves come with them; 0: as many as the tolerance needs
    std::vector<double> at = {};  ///< shares of the way, ascending, at which there is a knot in any case
    bool pairsCorners = false;    ///< where all have as many, these get the same parameters
    /// Shares of the parameters, ascending: what lies there goes together, and the speed may leap.
    std::vector<double> paired = {};
    bool keepsPlaces = false;  ///< else a corner keeps what has its parameter, as in rings
    bool keepsLeaps =
        false;  ///< of curvature, as beside arcs: one knot lets them, where others come near with many
    bool isMeasured = true;  ///< takes longer than the fit, whose own deviation is told otherwise
};

struct CurvesOnKnots {
    /// Open and from 0 to 1, in the order they came in. Empty where that can't be done, or takes more spans.
    std::vector<ZqOwned<zq_spline>> curves;
    double deviation = 0;  ///< of all, at most
    bool lacksSpans = false;
};

/// Places at the same share of the ways along them get the same parameter, but where a number of spans is given that can't follow this:
/// then each curve comes as near as they let it. Ends keep their places and tangents.
CurvesOnKnots MC_on_common_knots(std::span<const zq_spline* const> curves, const CommonKnots& how);
/// The same on the knots of a curve that keeps its shape and its parameters, and comes first. It may get more knots, and a higher
/// degree.
CurvesOnKnots MC_on_knots_of(const zq_spline& kept, std::span<const zq_spline* const> others,
                             const CommonKnots& how);
/// Two curves that keep their shapes, or don't.
CurvesOnKnots MC_make_alike(const zq_spline& a, bool keepsA, const zq_spline& b, bool keepsB,
                            const CommonKnots& how);
