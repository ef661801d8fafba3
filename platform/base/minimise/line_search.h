// How far to go in one direction so that a function falls well and levels out: bracketing, then sectioning with cubics.
#pragma once
#include <functional>
#include <limits>

/// A function of one variable at one place.
struct LinePoint {
    double step = 0;
    double value = 0;
    double slope = 0;
};

struct LineRange {
    double first;     ///< the first step to try
    double shortest;  ///< closer places are the same
    double longest = std::numeric_limits<double>::infinity();
    double floor = -std::numeric_limits<double>::infinity();  ///< the function never falls below it
    double levelled = 0.1;                                    ///< how much of the first slope may be left
};

/// A place lower than the start, which has to slope down, or the start when none is found. Values that aren't finite count as
/// too high.
LinePoint searchLine(const LineRange& range, const LinePoint& start,
                     const std::function<LinePoint(double step)>& at);
