/*
 * Finds free ends near a place without comparing all pairs. The constructor sorts them by one
 * number, their place along a slanted direction, and searches walk up and down from there past
 * taken ones. The span of pieces is only referred to, so what it shows must outlive the object.
 */
#include "shapes/chains/free_ends.h"

#include <algorithm>
#include <numeric>

FreeEnds::FreeEnds(std::span<const MC_CurveEnds> pieces) : m_pieces(pieces), m_isTaken(pieces.size()) {
    for (int i = 0; i < static_cast<int>(pieces.size()); ++i)
        for (const int end : {0, 1}) m_ends.push_back({i, end});
    const auto along = [this](const End& end) { return alongOf(m_pieces[end.piece][end.end]); };
    std::ranges::stable_sort(m_ends, {}, along);
    std::ranges::transform(m_ends, std::back_inserter(m_along), along);
    m_above.resize(m_ends.size() + 1), m_below.resize(m_ends.size() + 1);
    std::iota(m_above.begin(), m_above.end(), 0);
    std::iota(m_below.begin(), m_below.end(), 0);
}

/// A direction that ends of drawings and grids don't share, shorter than 1: no end lies further along it than it is away.
double FreeEnds::alongOf(const qxLinear::Point& p) {
    const double along = 0.6179 * p.x() + 0.5436 * p.y() + 0.5678 * p.z();
    // A NaN would break the order that sorting and searching rely on.
    return std::isfinite(along) ? along : 0;  // damaged pieces are chained, too
}

size_t FreeEnds::borderAt(double along) const {
    return std::ranges::lower_bound(m_along, along) - m_along.begin();
}

// Border i lies between ends i - 1 and i. With ends 3 and 4 taken, the way up from 3 leads to 5,
// and the next time in one step. Such links stay valid because no piece is ever freed again.
size_t FreeEnds::free(std::vector<size_t>& next, size_t border, int step) {
    const size_t last = step > 0 ? m_ends.size() : 0;
    while (border != last) {
        if (next[border] != border)
            border = next[border] = next[next[border]];
        else if (m_isTaken[m_ends[step > 0 ? border : border - 1].piece])
            next[border] = border + step;
        else
            break;
    }
    return border;
}
