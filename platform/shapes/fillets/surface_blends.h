// Surfaces that close the gap between two lines on whatever lies there, and run on into it. u leads from the first line to the
// second, v along them.
#pragma once
#include <span>

#include "nurbs/build.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/joints/joints.h"

struct BlendOptions {
    JointOrder orders[2] = {JointOrder::Tangent, JointOrder::Tangent};
    double shapes[2] = {1, 1};  ///< how far sections run along each side: 1 as a round one would
    SectionCrown crown;         ///< of sections without tangents
    double from[2] = {0, 0}, to[2] = {1, 1};  ///< which part of each line
    JointDeviation tolerances{1e-3, 1.7e-4, 0.01};
    int mostSpans = 400;
};

struct SurfaceBlend {
    ZqOwned<zq_surface> surface;  ///< null where a line has no ground, or the blend can't follow it
    double deviation = 0;         ///< from the exact sections, at most
};
/// Profiles (may be none) give sections their shape where they lie, in the order of the lines; in between it changes smoothly. They are
/// followed as far as the sides' tangents and curvatures let them.
SurfaceBlend MS_blend_joints(const Joint& first, const Joint& second, const BlendOptions& options,
                             std::span<const zq_spline* const> profiles = {}, bool isClosed = false);
