// Edges that are stretches of curves on a surface, and what there is of them after later cuts.
#pragma once
#include <optional>
#include <vector>

#include "commands/inputs.h"
#include "shapes/curves/segments.h"

struct MO_Curve_on_Surface;
struct SourceCourse;

/// What there is of an edge now: of such a stretch, each edge along it. Nothing while its curve or its surface waits, or where it lies on the
/// border with nothing beside it.
std::vector<MoContact> MO_edges_there(const MoContact& edge);
/// All of it does, and none of it along a seam.
bool MO_runs_along_border(const MO_Curve_on_Surface* curve);

namespace edge_parts {

/// Of a stretch: a picked one lacks so much at its ends, and goes along it all the same.
inline constexpr double kHair = 1e-5;

bool isPart(const MoContact& edge);
/// In the parameters of the source, as its curves have them.
CurveStretch stretchOf(const MoContact& edge);
MoContact alongStretch(const MoContact& edge, MO_Curve_on_Surface* curve, const CurveStretch& stretch,
                       bool keepsToFaces);
/// It runs on as the one that is gone along already. `lastStage`: on another surface, what has been cut there by then counts.
MoContact allOf(MO_Curve_on_Surface* curve, const MoContact& standing, std::optional<int> lastStage = {});

struct EdgeOfCourse {
    MO_Curve_on_Surface* curve;
    CurveStretch stretch;
};
/// What there is of them on the surface as it was when they were picked. Where nothing is cut along them any more, that is all.
std::vector<EdgeOfCourse> edgesOf(const SourceCourse& course, const MoContact& picked);
/// Over the silhouette of a tube parts run on from one wall to the other, and beyond the source's parameters: nothing tells then which part
/// each one is.
bool areOverBothWalls(const SourceCourse& course);

/// It bounds a trim, but nothing of the surface lies along it: an earlier cut has taken that, as below a fillet that the window crosses.
bool isCovered(const MoContact& edge);
/// It waits on its surface or together with that, or its window has left it behind.
bool isAway(const MO_Curve_on_Surface* curve);
/// Where another window has cut the rim that the curve bounds, that comes in several stretches. Nothing where it comes in one.
std::vector<CurveStretch> stretchesApart(const MoContact& edge);

}  // namespace edge_parts
