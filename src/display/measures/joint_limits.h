// How well shapes have to meet, and in what they fail.
#pragma once
#include <cmath>
#include <cstdint>

#include "application/tolerances.h"

enum DISP_JointFault : uint32_t { DISP_GAP = 1, DISP_KINK = 2, DISP_CURVATURE_LEAP = 4 };

struct DISP_JointLimits {
    double gap = get_max_continuity_gap();
    double angle = get_continuity_angle_tolerance();  ///< in radians
    double curvature = get_curvature_tolerance();
    /// What is farther off isn't meant to meet, and no fault.
    double mostGap = HUGE_VAL, mostAngle = HUGE_VAL, mostCurvature = HUGE_VAL;

    static DISP_JointLimits upToTopological() {
        DISP_JointLimits limits;
        limits.mostGap = get_topological_G0(), limits.mostAngle = get_topological_G1();
        limits.mostCurvature = get_topological_G2();
        return limits;
    }
    /// Negative values weren't measured.
    uint32_t faultsOf(double foundGap, double foundAngle, double foundCurvature) const {
        uint32_t faults = 0;
        if (foundGap > gap && foundGap <= mostGap) faults |= DISP_GAP;
        if (foundAngle > angle && foundAngle <= mostAngle) faults |= DISP_KINK;
        if (foundCurvature > curvature && foundCurvature <= mostCurvature) faults |= DISP_CURVATURE_LEAP;
        return faults;
    }
};

template <class Io>
void fields(Io& io, DISP_JointLimits& limits) {
    io("gap", limits.gap);
    io("angle", limits.angle);
    io("curvature", limits.curvature);
    io("mostGap", limits.mostGap);
    io("mostAngle", limits.mostAngle);
    io("mostCurvature", limits.mostCurvature);
}
