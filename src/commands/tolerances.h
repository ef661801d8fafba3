// How near the results of a command have to come: the user's settings at the time when it was made. Later ones change no old surface.
//
//     Tolerances tolerances;
//     io("tolerances", tolerances);
//
// A kind whose files have had a tolerance of their own, or more, lists `tolerances.gap` in that place, and all of them `Since` the next version.
#pragma once
#include "application/tolerances.h"
#include "base/fields.h"
#include "shapes/joints/joints.h"

struct Tolerances {
    double gap = get_crv_fit_tolerance();
    double angle = get_continuity_angle_tolerance();
    double curvature = get_curvature_tolerance();
    int32_t mostSpans = get_max_surf_spans();

    /// As joints are measured.
    JointDeviation joint() const { return {gap, angle, curvature, 5 * curvature}; }

    bool operator==(const Tolerances&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("gap", gap, AtLeast(1e-6));
        io("angle", angle, AtLeast(0));
        io("curvature", curvature, AtLeast(0));
        io("mostSpans", mostSpans, AtLeast(1));
    }
};
