// Surfaces that close the gap between two lines on whatever lies there, and run on into it. u leads from the first line to the
// second, v along them.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/joints/joints.h"

/// Where a blend leaves a side in this direction, seen in its tangent plane, as the side's own edges do. 0: as it would by itself.
struct BlendLead {
    double share = 0;  ///< of its part of the line
    qxLinear::Vector way;
};

struct BlendOptions {
    JointOrder orders[2] = {JointOrder::Tangent, JointOrder::Tangent};
    double shapes[2] = {1, 1};  ///< how far sections run along each side: 1 as a round one would
    double form = 0;            ///< above 0: the radius in the middle, by a round section's
    SectionCrown crown;         ///< of sections without tangents
    double from[2] = {0, 0}, to[2] = {1, 1};  ///< which part of each line
    /// A side that ends there goes on as it is, wherever the other one lies.
    std::array<bool, 2> leavesStraight{};
    bool staysBetween =
        false;  ///< where one side lies deep below the other, sections don't run past it first
    bool staysInWedge =
        false;  ///< sections keep between the sides' tangent planes, however unequal the gap to where these meet
    const Joint* across =
        nullptr;  ///< from there others come to the second line: sections stay clear of them, too
    std::vector<BlendLead> leads[2];  ///< between them, sections turn over little by little
    JointDeviation tolerances = kCloseJoint;
    int mostSpans = 400;
    int evenSpans = 0;          ///< exactly so many; 0 for as few as it takes
    bool isShownRough = false;  ///< where it takes more spans, it comes as near as these allow
    /// The first line, where places go by its length: if its knots and weights do, the blend has them, and is round between round lines.
    const zq_spline* firstLine = nullptr;
};

struct SurfaceBlend {
    ZqOwned<zq_surface> surface;  ///< null where a line has no ground, or the blend can't follow it
    double deviation = 0;         ///< from the exact sections, at most
    JointDeviation left;          ///< of what its sides ask, beside the gap
    bool isRough = false;         ///< it takes more spans than allowed
    bool isPinched =
        false;  ///< sections cross or turn back: there is no room for them as they were asked for

    double offProfiles = 0;  ///< how far one of them stays away from a side

    bool isWithin(const JointDeviation& tolerances) const;
};
/// Profiles (may be none) give sections their shape where they lie, in the order of the lines; in between it changes smoothly. They are
/// followed as far as the sides' tangents and curvatures let them.
SurfaceBlend MS_blend_joints(const Joint& first, const Joint& second, const BlendOptions& options,
                             std::span<const zq_spline* const> profiles = {}, bool isClosed = false);

/// Through all of these rings, which begin together and lie apart. Of the options, orders, tolerances and those for spans count. `isEven`:
/// rings count as equally far apart.
SurfaceBlend MS_blend_rings(std::span<const Joint> rings, const BlendOptions& options, bool isEven = false);
