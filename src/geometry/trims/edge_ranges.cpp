#include "geometry/trims/edge_ranges.h"

#include <algorithm>

#include "nurbs/numbers/tolerances.h"

using edge_ranges::Ranges;

bool edge_ranges::areOnOneSide(const Ranges& a, const Ranges& b) {
    const auto isOther = [&](const TrimEdgeRange& range) { return range.increasing != a[0].increasing; };
    return !a.empty() && std::ranges::none_of(a, isOther) && std::ranges::none_of(b, isOther);
}

Ranges edge_ranges::joined(Ranges ranges, const Ranges& more) {
    ranges.insert(ranges.end(), more.begin(), more.end());
    std::ranges::sort(ranges, {}, &TrimEdgeRange::low);
    size_t last = 0;
    for (const TrimEdgeRange& range : ranges)
        if (range.low <= ranges[last].high + ZQ_tol_knot)
            ranges[last].high = std::max(ranges[last].high, range.high);
        else
            ranges[++last] = range;
    ranges.resize(last + 1);
    return ranges;
}

Ranges edge_ranges::rest(bool increasing, Ranges others) {
    std::erase_if(others, [=](const TrimEdgeRange& range) { return range.increasing != increasing; });
    std::ranges::sort(others, {}, &TrimEdgeRange::low);
    others.push_back({1, 1});
    Ranges left;
    double from = 0;
    for (const TrimEdgeRange& other : others) {
        if (other.low > from + ZQ_tol_knot) left.push_back({from, other.low, increasing});
        from = std::max(from, other.high);
    }
    return left;
}

double edge_ranges::common(const TrimEdgeRange& a, const TrimEdgeRange& b) {
    return std::max(0., std::min(a.high, b.high) - std::max(a.low, b.low));
}
double edge_ranges::lengthOf(const Ranges& ranges) {
    double length = 0;
    for (const TrimEdgeRange& range : ranges) length += range.high - range.low;
    return length;
}
