// The user's tolerances as they were when a command was made: its runs read no others, or later settings would change old surfaces.
//
//     Tolerances tolerances;
//     io("tolerances", tolerances);
//
// A kind whose files have had a tolerance of their own, or more, lists `tolerances.gap` in that place, and all `Since` the next version.
#pragma once
#include "application/tolerances.h"
#include "base/fields.h"
#include "shapes/joints/joints.h"

struct Tolerances {
    double gap = get_crv_fit_tolerance();  ///< of results
    double angle = get_continuity_angle_tolerance();
    double curvature = get_curvature_tolerance();
    int32_t mostSpans = get_max_surf_spans();
    double lines = get_crv_fit_tolerance();           ///< of curves that are drawn on the way
    double apart = get_max_continuity_gap();          ///< so far from each other neighbours still touch
    double together = get_topological_G0();           ///< ends and borders this near lie in one place
    double crossing = get_crv_intersect_tolerance();  ///< curves that pass this near cross
    double cutting = get_cos_gap();  ///< curves on a surface that come this near cut it together

    /// As joints are measured.
    JointDeviation joint() const { return {gap, angle, curvature, 5 * curvature}; }

    bool operator==(const Tolerances&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("gap", gap, AtLeast(1e-6));
        io("angle", angle, AtLeast(0));
        io("curvature", curvature, AtLeast(0));
        io("mostSpans", mostSpans, AtLeast(1));
        io("lines", lines, AtLeast(1e-6), Since(2));
        io("apart", apart, AtLeast(0), Since(2));
        io("together", together, AtLeast(0), Since(2));
        io("crossing", crossing, AtLeast(0), Since(2));
        io("cutting", cutting, AtLeast(0), Since(2));
    }
};
