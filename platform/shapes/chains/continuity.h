// Joints of curves with continuous curvature: how far they are from it, and what an end has to become for it.
#pragma once
#include <optional>

#include "base/linear/points.h"

struct SplineEnd;

// How much two curvatures differ

/// The numbers are those that programs set. The process starts with the mean, or with the difference where the environment
/// has VOREL_G2_CONTINUITY_USE_RATIO=false.
enum G2Measure : int {
    G2_DIFFERENCE = 0,  ///< of their amounts
    G2_LARGER = 1,      ///< that difference over the larger one
    G2_MEAN = 2,        ///< the same over the mean of both; every other number means this, too
};
int MO_get_G2_deviation_mode();
void MO_set_G2_deviation_mode(int mode);
inline bool MO_G2_deviation_uses_ratio() {
    return MO_get_G2_deviation_mode() != G2_DIFFERENCE;
}

/// By the present measure. Amounts next to each other don't differ.
double MO_G2_deviation(double curvature1, double curvature2);
/// How a surface bends at a joint.
struct MO_JointBend {
    double across = 0;     ///< the joint; positive towards one side of both surfaces
    double strongest = 0;  ///< in any direction, without a sign
};
/// Of surfaces: how much they differ across, as a share of how much they bend there at all. Reflections show that much of it: what is a
/// large share of next to nothing can't be seen.
double MO_G2_deviation_across(const MO_JointBend& a, const MO_JointBend& b);
/// With a limit, what lies beyond it counts as well: an edge that is meant to be one. `deviation` may be null.
bool MO_G2_within(double curvature1, double curvature2, double tolerance, double* deviation = nullptr,
                  std::optional<double> limit = {});

// What the end of a curve has to become

struct MO_EndDerivatives {
    qxLinear::Vector first, second;
};
/// What it is to run on into: a curve, or a surface, whose derivatives across the joint then leave more room.
struct MO_ContinuityTarget {
    MO_EndDerivatives along;
    struct Across {
        qxLinear::Vector first, second, mixed;
    };
    std::optional<Across> across;
};
/// The target's first derivatives with these factors make the first derivative of the end; those of the second one follow,
/// with some of the first ones added.
struct MO_ContinuityFactors {
    double alpha = 0, beta = 0;   ///< along and across
    double gamma = 0, kappa = 0;  ///< what is added, along and across
};
MO_EndDerivatives MO_continuity_compose(const MO_ContinuityTarget& target,
                                        const MO_ContinuityFactors& factors);

/// The factors that change an end least: of its tangent (order 1), or of its curvature too (2). Alpha is 0 where the end
/// stands at right angles to the target.
MO_ContinuityFactors MO_continuity_target_derivs(const MO_EndDerivatives& present,
                                                 const MO_ContinuityTarget& target, int order);
/// The same for the curvature, with the speed chosen so that the two points beside the end move least. The points are those of
/// end_derivatives.h.
MO_ContinuityFactors MO_continuity_target_search(const SplineEnd& end, const double* P0, const double* P1,
                                                 const double* P2, const MO_ContinuityTarget& target);
