// All that two curves have in common, or one curve with itself. `meetings.h` tells the method.
#pragma once
#include "nurbs/meeting/meetings.h"

namespace nurbs {

struct CurveMeetings {
    std::vector<Stretch> found;
    bool isWhole = true;  ///< false when the search had to be given up
};

CurveMeetings findMeetings(const CurveView& a, const CurveView& b, double tolerance);

/// Each crossing once, t before `other`. Where the curve hangs together, at joints and sharp corners, is none.
CurveMeetings findSelfMeetings(const CurveView& curve, double tolerance);

/// Brings two splines together between parameters. Answers the distance left.
double approachCurves(const SplineView& a, const SplineView& b, const double* from, const double* to,
                      double* st);

}  // namespace nurbs
