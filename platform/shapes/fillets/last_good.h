// How far something holds on a way.
#pragma once
#include <cmath>

/// Halves a stretch until both ends are as near; `isGood` holds at the first one.
template <class IsGood>
double lastGood(double good, double bad, double exact, const IsGood& isGood) {
    while (std::abs(bad - good) > exact) {
        const double middle = (good + bad) / 2;
        if (middle == good || middle == bad) break;
        (isGood(middle) ? good : bad) = middle;
    }
    return good;
}
