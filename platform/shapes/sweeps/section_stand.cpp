/*
 * Finds the line from one rail to the other at a pair of places, and the axes in which a section
 * stands on it. What spanAt finds is the base for the rest: spanBetween mends its direction where
 * the rails meet, and heightsOf measures profiles against it. The constructor needs those heights
 * for the mitres, so it measures before they exist. Rails that touch away from the ends of the
 * first one are refused.
 */
#include "shapes/sweeps/section_stand.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/tolerances.h"

namespace sweeping {
namespace {

std::vector<double> onFirst(std::span<const RailPair> places) {
    std::vector<double> all;
    for (const RailPair& place : places) all.push_back(place.first);
    return all;
}

}  // namespace

// `x` must have length 1, or the part along it isn't taken out fully. Ways that are opposed cancel
// out halfway, so each rail's own way is tried next.
Axes Span::axes(double share) const {
    for (const Vector& way : {wayAt(share), ways[0], ways[1]})
        if (Vector y = way - x * dot(x, way); y.normalize()) return {x, y, cross(x, y)};
    refuse(RailsNotAligned);
}

// heightsOf runs while `mitres` is being made. It may use only the rails and `ways`, which have to
// stay declared before it.
SectionStand::SectionStand(const zq_spline& first, const zq_spline& second, const RailPairs& partners,
                           RailWay::Turns turns, const Profiles& profiles)
    : first(first),
      second(second),
      partners(partners),
      ways{RailWay(first, turns), RailWay(second, turns)},
      mitres(first, second, ways, partners, onFirst(profiles.places), heightsOf(profiles), profiles.keeps) {}

Span SectionStand::spanAt(const RailPair& at) const {
    Span span{pointAt(first, at.first),
              pointAt(second, at.second),
              {ways[0].at(at.first), ways[1].at(at.second)},
              {},
              0};
    span.x = span.to - span.from;
    span.width = span.x.length();
    // Rails may meet in an end, and stand still there.
    if (!(span.width > ZQ_tol_dist)) {
        // Measured by distance, not by parameter, so places very near the end pass too.
        if (distance(span.from, pointAt(first, at.first < 0.5 ? 0 : 1)) > ZQ_tol_dist) refuse(RailsTouch);
        // Some direction across the way stands in, so that axes can still be found. The width of 0
        // tells callers that the rails meet.
        span.x = span.ways[0].orthogonalVector(), span.width = 0;
    } else {
        span.x = span.x / span.width;
    }
    return span;
}

Span SectionStand::spanBetween(const RailPair& at) const {
    Span span = spanAt(at);
    if (span.width > 0) return span;
    constexpr double kBeside = 1e-5;
    // 0 becomes 0.00001, and 1 becomes 0.99999.
    const double beside = std::clamp(at.first, kBeside, 1 - kBeside);
    const Span next = spanAt({beside, partners.secondAt(beside)});
    // Only directions are taken over: the ends and the width of 0 stay those of the meeting point.
    span.x = next.x;
    std::ranges::copy(next.ways, span.ways);
    return span;
}

/// How far profiles reach below what lies between the rails, and above it: in shares of their distance, if heights grow with that.
std::array<double, 2> SectionStand::heightsOf(const Profiles& profiles) const {
    constexpr int kLooks = 32;
    // Starting from 0, the range always includes the line between the rails.
    std::array<double, 2> heights{};
    for (size_t k = 0; k < profiles.curves.size(); ++k) {
        const zq_spline& profile = *profiles.curves[k];
        const Span span = spanAt(profiles.places[k]);
        const bool grows = profiles.keeps == RailMitres::Profile::Shape && span.width > 0;
        // A height of 3 over a width of 6 counts as 0.5. Where rails meet it stays a plain length,
        // as there is no width to divide by.
        const Vector up = span.axes(0.5).z / (grows ? span.width : 1);
        for (int i = 0; i <= kLooks; ++i) {
            const Point at = pointAt(profile, std::lerp(profile.start(), profile.end(), double(i) / kLooks));
            const double height = dot(at - span.from, up);
            heights = {std::min(heights[0], height), std::max(heights[1], height)};
        }
    }
    return heights;
}

}  // namespace sweeping
