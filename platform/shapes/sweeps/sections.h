// The surface through a row of sections, each known exactly: what sweeps, tubes, fillets, flanges and walls have in common.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

struct Sections {
    const zq_spline& section;  ///< all have its degree, knots and weights
    /// Writes where the section's control points lie at t, three numbers each and not multiplied by weights. False where there is
    /// no section. Sections have to follow each other without a leap.
    std::function<bool(double t, double* points)> at;
    double from = 0, to = 1;
    bool closed = false;  ///< runs on smoothly where it ends
    /// Gives the surface its degree, knots and weights: what has the same all along is exact, as the rail itself. Where that isn't
    /// near enough its spans are divided. At knots as multiple as its degree there may be corners; where it has knots alone, of
    /// dimension 1, slight ones are evened out. Null: the degree below, and knots where they help.
    const zq_spline* rail = nullptr;
    /// On a rail: where the way that the sections take may bend otherwise. Knots there spare many even parts.
    std::vector<double> bends = {};
    /// Without a rail: where the way that the sections take may bend otherwise all at once.
    std::vector<double> joints = {};
    /// Leaves them in exactly the directions in which sections do, so that smooth ways have no creases there. That may take more spans.
    bool leavesJointsExactly = false;
    /// Its ends run and bend exactly as sections do there, so that what goes on from them depends on these alone: a surface that is only
    /// near them may bend otherwise by a tenth.
    bool leavesEndsExactly = false;
    /// Without a rail: what else is asked of a surface within the gap, as `nurbs::FittedFunction` has it for spans along v.
    std::function<void(const zq_surface& surface, std::span<double> errors)> alsoAsked = nullptr;
    int degree = 5;  ///< without a rail
};

/// The same ones, each of which is worked out but once: fits come back to many places, and most of all those that follow each other. They
/// belong to one thread.
Sections remembered(Sections sections);

struct SectionFit {
    ZqOwned<zq_surface> surface;  ///< u along the section, v with t; null where there is none within the gap
    double deviation = 0;         ///< at most, beside the way that the sections take
};

/// Within the gap; on a rail that would take more spans it comes as near as those allow. Where there is an angle, the surface also leaves
/// both edges (the first and the last control point's) as the sections do, within that and the share of curvature. An angle of 0 leaves
/// the edges free.
SectionFit fitSections(const Sections& sections, const JointDeviation& tolerances, int mostSpans = 4000);

/// On its rail. Where that has no corner but the surface would have one, or where that leads away from the sections, without it: knots of
/// smooth rails may be as multiple as those of corners, and what lies beside a rail that bends all at once needs others. Where both rail
/// and sections come back to where they began, the seam is smooth as well.
SectionFit fitSmoothly(const Sections& sections, double tolerance, int mostSpans = 4000);

/// Where a section reaches further than the way bends, or has room between two corners, it runs backwards there, or a part of it does. One
/// that lies along the way turns over. So many places of each section are looked at. The rail has the surface's v.
bool foldsAlong(const zq_surface& surface, const zq_spline& rail, int across = 4);
