// How a curve meets itself.
#pragma once

enum curveFormType : int {
    kClosed = 0,  ///< its ends meet
    kOpen = 1,
    kPeriodic = 2,      ///< smoothly joined: the first control vertices are the last ones too
    kInvalidCurve = 3,  ///< the answer of wrappers that stand for no curve, where they have one
};
