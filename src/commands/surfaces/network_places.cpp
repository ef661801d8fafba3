#include "commands/surfaces/network_places.h"

#include <algorithm>

NetworkOutline curvesOf(const NetworkPlace& place) {
    NetworkOutline curves;
    for (const NamedStretch& its : place.round)
        if (curves.empty() || curves.back() != its.curve) curves.push_back(its.curve);
    return curves;
}

namespace {

/// Rings go on over their seams.
double overlap(const NamedStretch& a, const NamedStretch& b) {
    double sum = 0;
    for (const int turn : {-1, 0, 1})
        sum += std::max(0., std::min(a.to, b.to + turn) - std::max(a.from, b.from + turn));
    return sum;
}

/// How many of the curves round one place bound the other as well. None where they lie beside each other along one of them.
double countShared(const NetworkPlace& a, const NetworkPlace& b) {
    constexpr double kBeside = 0.01;
    double shared = 0;
    for (auto its = a.round.begin(); its != a.round.end();) {
        const int32_t curve = its->curve;
        double both = 0, one = 0, other = 0;
        for (; its != a.round.end() && its->curve == curve; ++its) {
            one += its->to - its->from, other = 0;
            for (const NamedStretch& beside : b.round)
                if (beside.curve == curve) other += beside.to - beside.from, both += overlap(*its, beside);
        }
        if (other <= 0) continue;
        const double share = std::min(1., both / std::min(one, other));
        if (share < kBeside) return 0;
        shared += share;
    }
    return shared;
}

}  // namespace

std::vector<size_t> surfacesFor(const std::vector<NetworkPlace>& places,
                                const std::vector<KnownSurface>& known) {
    std::vector<NetworkOutline> outlines, homes;
    for (const NetworkPlace& its : places) outlines.push_back(curvesOf(its));
    for (const KnownSurface& its : known) homes.push_back(curvesOf(its.home));
    std::vector<size_t> given(places.size(), kNewSurface);
    std::vector<char> isGiven(known.size());
    constexpr double kNot = -1;
    const auto give = [&](auto suits) {
        for (size_t f = 0; f < places.size(); ++f) {
            if (given[f] != kNewSurface) continue;
            double best = kNot;
            for (size_t i = 0; i < known.size(); ++i)
                if (const double its = isGiven[i] ? kNot : suits(i, f); its > best) best = its, given[f] = i;
            if (given[f] != kNewSurface) isGiven[given[f]] = true;
        }
    };
    const auto isHome = [&](size_t i, size_t f) {
        return homes[i] == outlines[f] && known[i].home.part == places[f].part;
    };
    const auto nearness = [&](size_t i, size_t f) {
        const double shared = countShared(known[i].home, places[f]),
                     size = static_cast<double>(std::min(homes[i].size(), outlines[f].size()));
        return shared > 0 && 2 * shared >= size ? shared / size : kNot;
    };
    const auto wasThere = [&](size_t i, size_t f) { return known[i].last == outlines[f]; };
    give([&](size_t i, size_t f) { return isHome(i, f) ? nearness(i, f) : kNot; });
    give([&](size_t i, size_t f) { return wasThere(i, f) ? nearness(i, f) : kNot; });
    give([&](size_t i, size_t f) {
        constexpr double kRather = 0.1;
        const double its = nearness(i, f);
        return known[i].isBuiltOn && its > 0 ? its + kRather : its;
    });
    give([&](size_t i, size_t f) {  // all curves may have changed, or what they cross
        if (isHome(i, f)) return 2.;
        if (wasThere(i, f)) return 1.;
        return known[i].mayReturn && known[i].isBuiltOn ? kNot : 0.;
    });
    return given;
}
