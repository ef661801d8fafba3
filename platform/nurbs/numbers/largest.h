// The largest value of a function that is known by its values alone, such as how far a fit is off.
#pragma once
#include <algorithm>
#include <array>
#include <span>

namespace nurbs {

/// The places where `largestOver` looks first, with how far apart they lie.
template <class Visit>
void forPlacesInSpans(std::span<const double> knots, int placesInSpan, const Visit& visit) {
    for (size_t i = 1; i < knots.size(); ++i) {
        const double step = (knots[i] - knots[i - 1]) / placesInSpan;
        for (int k = 0; k <= placesInSpan && step > 0; ++k)
            visit(k == placesInSpan ? knots[i] : knots[i - 1] + k * step, step);
    }
}

/// Over the spans between ascending knots: at so many places in each, and closer by where it is largest. That is right within a few per
/// cent where the function has no more than some hills in a span.
template <class Function>
double largestOver(std::span<const double> knots, int placesInSpan, const Function& value) {
    struct Place {
        double t, step, value;
    };
    std::array<Place, 4> hills{};  // the largest first
    forPlacesInSpans(knots, placesInSpan, [&](double t, double step) {
        const double height = value(t);
        auto lower = std::ranges::find_if(hills, [&](const Place& hill) { return height > hill.value; });
        if (lower == hills.end()) return;
        std::move_backward(lower, hills.end() - 1, hills.end());
        *lower = {t, step, height};
    });
    double most = hills[0].value;
    for (const Place& hill : hills) {
        double at = hill.t, height = hill.value;
        for (double step = hill.step / 2; hill.step > 0 && step > hill.step / 40; step /= 2)
            for (const double t : {at - step, at + step}) {
                if (t < knots.front() || t > knots.back()) continue;
                if (const double other = value(t); other > height) at = t, height = other;
            }
        most = std::max(most, height);
    }
    return most;
}

}  // namespace nurbs
