// Which ends of curves lie near a place? Curves that are taken don't count any more. For those who chain curves.
#pragma once
#include <cmath>
#include <optional>
#include <span>
#include <tuple>
#include <vector>

#include "shapes/chains/curve_ends.h"

/// Ends are sorted by their places along a direction: what comes next in a chain lies right there. Ways past taken curves get
/// shorter each time, so that many may meet in one place.
class FreeEnds {
 public:
    struct End {
        int piece, end;
    };
    explicit FreeEnds(std::span<const MC_CurveEnds> pieces);

    bool isFree(int piece) const { return !m_isTaken[piece]; }
    void take(int piece) { m_isTaken[piece] = 1; }

    /// Visits free ends on both sides of a place, with their distances. `visit` answers within which distance others still count:
    /// below 0 none do.
    template <class Visit>
    void visitFrom(const qxLinear::Point& place, double within, Visit visit);

    /// The nearest one that `mayBe` lets, no further away than `within`; of several the first. Null when there is none.
    template <class MayBe>
    std::optional<End> nearest(const qxLinear::Point& place, double within, MayBe mayBe);

 private:
    static double alongOf(const qxLinear::Point& place);
    /// The border between ends that lie before a place and the others.
    size_t borderAt(double along) const;
    /// The next border, upwards or downwards, beside which an end is free.
    size_t free(std::vector<size_t>& next, size_t border, int step);

    const std::span<const MC_CurveEnds> m_pieces;
    std::vector<End> m_ends;
    std::vector<double> m_along;  ///< where each end lies
    std::vector<char> m_isTaken;
    std::vector<size_t> m_above, m_below;
};

template <class Visit>
void FreeEnds::visitFrom(const qxLinear::Point& place, double within, Visit visit) {
    const double at = alongOf(place);
    const size_t start = borderAt(at);
    // The ends up to `below` and from `above` on are still to be looked at.
    size_t above = free(m_above, start, 1), below = free(m_below, start, -1);
    while (above < m_ends.size() || below > 0) {
        const double up = above < m_ends.size() ? m_along[above] - at : HUGE_VAL;
        const double down = below > 0 ? at - m_along[below - 1] : HUGE_VAL;
        if (!(std::min(up, down) <= within)) return;
        const End end = m_ends[up <= down ? above : below - 1];
        const double away = distance(m_pieces[end.piece][end.end], place);
        if (isFree(end.piece)) within = visit(end, std::isnan(away) ? HUGE_VAL : away);
        up <= down ? above = free(m_above, above + 1, 1) : below = free(m_below, below - 1, -1);
    }
}

template <class MayBe>
std::optional<FreeEnds::End> FreeEnds::nearest(const qxLinear::Point& place, double within, MayBe mayBe) {
    std::optional<End> found;
    visitFrom(place, within, [&](const End& end, double away) {
        const bool isBefore =
            !found || std::tie(away, end.piece, end.end) < std::tie(within, found->piece, found->end);
        if (away <= within && isBefore && mayBe(end)) found = end, within = away;
        return found && within == 0 ? -1 : within;  // those in one place come in their order
    });
    return found;
}
