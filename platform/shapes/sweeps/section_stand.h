// How sections stand between two rails. For two_rails.cpp.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "shapes/sweeps/rail_mitres.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/rail_way.h"
#include "shapes/sweeps/sweep_steps.h"

namespace sweeping {

struct Axes {
    Vector x, y, z;
};
/// From one rail to the other.
struct Span {
    Point from, to;
    Vector ways[2], x;
    double width;

    /// Beside a rail it counts more than the other one.
    Vector wayAt(double share) const { return ways[0] * (1 - share) + ways[1] * share; }
    Axes axes(double share) const;
};

/// The rails and their partners have to live as long.
class SectionStand {
 public:
    struct Profiles {
        std::span<const Curve> curves;
        std::span<const RailPair> places;
        RailMitres::Profile keeps;
    };
    SectionStand(const zq_spline& first, const zq_spline& second, const RailPairs& partners,
                 RailWay::Turns turns, const Profiles& profiles);
    SectionStand(const SectionStand&) = delete;

    Span spanAt(const RailPair& at) const;
    /// Where the rails meet, it faces as it does beside there: what keeps its height needs that.
    Span spanBetween(const RailPair& at) const;

    const zq_spline &first, &second;
    const RailPairs& partners;
    const std::vector<RailWay> ways;
    const RailMitres mitres;

 private:
    std::array<double, 2> heightsOf(const Profiles& profiles) const;
};

}  // namespace sweeping
