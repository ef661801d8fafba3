// How well two surfaces meet along a boundary that they share: where they gape, where they have an edge, and where their
// curvature leaps.
#pragma once
#include <vector>

#include "construction/contacts/edge_samples.h"

/// Two places that face each other. What wasn't measured is -1.
struct MS_CheckResult {
    MS_EdgeSample first, second;      ///< the normals on the same side of both surfaces
    double curvatures[2] = {-1, -1};  ///< across the joint, bent towards those normals
    double gap = 0;
    double angle =
        -1;  ///< by which the second surface turns away where the first one runs on into it; from 0 to pi
    double curvature = -1;  ///< how much they differ: see `MO_G2_deviation_across`
};

struct MS_CheckSettings {
    bool angles = true, curvatures = true;
    int inSpan = 5;   ///< how many places within each span, on either side
    double step = 0;  ///< or places at this distance from each other, when it is more than 0
};

/// In the order in which they lie along the first contact. Where one boundary goes on beyond the end of the other there are
/// none, and nothing at all unless both contacts lie on surfaces. The same line of constant u or v twice checks the surface against itself
/// there.
std::vector<MS_CheckResult> MS_check_joint(const MoContact& first, const MoContact& second,
                                           const MS_CheckSettings& settings = {});

/// The first one of the largest gaps, angles or curvatures. Null without any.
const MS_CheckResult* MS_worst_of(const std::vector<MS_CheckResult>& results,
                                  double MS_CheckResult::*measure);
