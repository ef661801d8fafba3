// Where the edges of surfaces that hang together begin and end on their offsets.
#include <algorithm>
#include <cmath>
#include <optional>

#include "shapes/offsets/shell_layout.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The second one begins where the first one ends.
bool meet(const OffsetEdges& edges, const EdgeStretch& before, const EdgeStretch& behind) {
    // An end that can't be found on the offset counts as not meeting.
    const auto a = edges.at(before, 1), b = edges.at(behind, 0);
    return a && b && edges.areTogether(before.piece, *a, *b);
}

// Looks at one loop by itself, in two passes: the first cuts neighbours at their common corners,
// the second drops stretches for which that leaves no room. An empty loop gives an empty result.
std::vector<EdgeReach> reachesWithin(const ShellLoop& loop, const OffsetEdges& edges) {
    const size_t count = loop.stretches.size();
    std::vector<EdgeReach> reaches(count);
    for (size_t i = 0; i < count; ++i) {
        const size_t next = (i + 1) % count;
        const EdgeStretch &before = loop.stretches[i], &behind = loop.stretches[next];
        // A corner between two edges that stay in place is where it was, so the shares 1 and 0
        // stand.
        if (!edges.isMoved(before) && !edges.isMoved(behind)) continue;
        if (loop.tipPassed(i, edges) || loop.tipPassed(next, edges)) continue;
        if (const auto corner = cornerBetween(edges, before, behind))
            reaches[i].to = corner->first, reaches[next].from = corner->second;
    }
    for (size_t i = 0; i < count; ++i) {
        const EdgeStretch &its = loop.stretches[i], &last = loop.stretches[(i + count - 1) % count],
                          &next = loop.stretches[(i + 1) % count];
        // Only after the first pass are both ends known, since the start of the first stretch is
        // set by the last corner. From 0.7 to 0.4 gives 0.3: the ends have passed each other and
        // nothing is left between them.
        const double over = reaches[i].from - reaches[i].to;
        const bool isFree = its.kind == EdgeStretch::Free && over >= 0;
        // Sheets through a cone's tip pass beside that of its offset.
        const bool isTip = its.kind == EdgeStretch::Pole && last.kind == EdgeStretch::Sharp &&
                           next.kind == EdgeStretch::Sharp;
        const bool isSpent = its.kind == EdgeStretch::Spent;
        if ((!isFree && !isTip && !isSpent) || loop.tipPassed(i, edges)) continue;
        auto corner = cornerBetween(edges, last, next);
        if (!corner && isTip && meet(edges, last, next)) corner.emplace(1, 0);  // one sheet leads past it
        if (corner) {
            // The neighbours now meet each other instead of this stretch, so the ends they got
            // from it are replaced. Later turns of the loop already see these values.
            reaches[(i + count - 1) % count].to = corner->first,
                                      reaches[(i + 1) % count].from = corner->second;
            reaches[i].isLost = true;
            // Turns the share into a length: 0.3 of a stretch 10 long is 3.
            if (isFree) reaches[i].parted = over * its.length();
        } else if (isSpent) {
            // The neighbours don't meet, so the stretch isn't lost and its whole length lies
            // between them.
            reaches[i].parted = its.length();
        }
    }
    return reaches;
}

/// One end of a stretch.
struct StretchEnd {
    // The first two are indices into the loops and their stretches; `isLast` picks the end at
    // share 1 rather than the one at 0.
    size_t loop, stretch;
    bool isLast;
};

/// Shares as far beyond an end as others are beyond theirs, where both stretches run along the same edge.
double shareBeside(const EdgeStretch& its, bool isItsLast, double share, const EdgeStretch& own,
                   bool isLast) {
    // Length covered per share, and the point there as a by-product. At share 1 the derivative is
    // taken from the left, so that it belongs to this stretch and not to what follows a kink.
    const auto speedAt = [](const EdgeStretch& stretch, double at, Point& point) {
        double uv[2], way[2];
        Vector along;
        stretch.curve.at(std::lerp(stretch.from, stretch.to, at), uv, point.data(), way, along.data(),
                         at == 1 ? nurbs::Side::Left : nurbs::Side::Right);
        return along.length() * (stretch.to - stretch.from);
    };
    Point point;
    // Positive outside the stretch, whichever end it is: 1.2 at the last end and -0.2 at the first
    // both give 0.2.
    double beyond = isItsLast ? share - 1 : -share;
    if (beyond >= 0) {
        // Shares of the two differ in length, so they are converted: 0.2 at a speed of 10 is 0.4
        // at a speed of 5, which gives 1.4 at a last end and -0.4 at a first one.
        beyond *= speedAt(its, isItsLast, point) / speedAt(own, isLast, point);
        return isLast ? 1 + beyond : -beyond;
    }
    // Within the stretch both curves exist, so the point itself is looked up on the other one.
    // Only the point is wanted from this call; the equal share, 0.8 or 0.2 for 0.2 inside, merely
    // starts the search.
    speedAt(its, share, point);
    const double guess = std::lerp(own.from, own.to, isLast ? 1 + beyond : -beyond);
    double gap;
    return (own.curve.nearestFrom(point.data(), guess, &gap) - own.from) / (own.to - own.from);
}

/// Edges that run on into each other, and have gone apart: their own face can't tell where they end, but those beside it can.
class EndsBeside {
 public:
    EndsBeside(std::span<const ShellLoop> loops, const OffsetEdges& edges, double gap)
        : m_loops(loops), m_edges(edges), m_gap(gap) {}

    void addTo(ShellReaches& reaches) const {
        // All ends are derived from this copy, so a loop changed early doesn't influence those
        // after it and their order has no effect.
        const ShellReaches within = reaches;
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (size_t k = 0; k < m_loops[i].stretches.size(); ++k) {
                const size_t next = (k + 1) % m_loops[i].stretches.size();
                if (m_loops[i].tipPassed(k, m_edges)) goRound(i, k, within, reaches[i]);
                if (!isApart(i, k, next, within)) continue;
                // Each end is settled by itself: where no matching edge is found beside it, the
                // reach from its own loop stays.
                if (const auto to = shareOf({i, k, true}, within)) reaches[i][k].to = *to;
                if (const auto from = shareOf({i, next, false}, within)) reaches[i][next].from = *from;
            }
    }

 private:
    /// A pole all round which its surface goes on, up to where the sheets beside it meet.
    void goRound(size_t loop, size_t k, const ShellReaches& within, std::vector<EdgeReach>& reaches) const {
        const std::vector<EdgeStretch>& all = m_loops[loop].stretches;
        const size_t last = (k + all.size() - 1) % all.size(), next = (k + 1) % all.size();
        const auto to = shareOf({loop, last, true}, within), from = shareOf({loop, next, false}, within);
        // Both sheets beside the tip are needed; with only one known, nothing is changed.
        if (!to || !from) return;
        reaches[last].to = *to, reaches[next].from = *from;
        const auto start = m_edges.at(all[k], 0), end = m_edges.at(all[k], 1),
                   comes = m_edges.at(all[last], *to), goes = m_edges.at(all[next], *from);
        if (!start || !end || !comes || !goes) return;
        // The stretch round the pole is measured in the parameter that changes more along it,
        // which also keeps the division below away from the one that hardly changes.
        const int c = std::abs((*end)[0] - (*start)[0]) > std::abs((*end)[1] - (*start)[1]) ? 0 : 1;
        const auto shareAt = [&](double t) { return (t - (*start)[c]) / ((*end)[c] - (*start)[c]); };
        // If it runs from 0 to 4 and the neighbours arrive at 1 and leave at 3, it reaches from
        // 0.25 to 0.75.
        reaches[k].from = shareAt((*comes)[c]), reaches[k].to = shareAt((*goes)[c]);
    }

    bool isApart(size_t loop, size_t k, size_t next, const ShellReaches& reaches) const {
        const EdgeStretch &before = m_loops[loop].stretches[k], &behind = m_loops[loop].stretches[next];
        const auto isBetween = [](const EdgeStretch& its) {
            return its.kind == EdgeStretch::Smooth || its.kind == EdgeStretch::Sharp;
        };
        if (!isBetween(before) || !isBetween(behind)) return false;
        // At least one of the two must be sharp, and both must have a face beside them that can
        // tell.
        if (before.kind != EdgeStretch::Sharp && behind.kind != EdgeStretch::Sharp) return false;
        const auto a = m_edges.at(before, reaches[loop][k].to),
                   b = m_edges.at(behind, reaches[loop][next].from);
        // Ends that can't be found on the offset don't count as apart, so they are left as they
        // are.
        return a && b && !m_edges.areTogether(before.piece, *a, *b);
    }

    std::optional<double> shareOf(StretchEnd own, const ShellReaches& reaches) const {
        const EdgeStretch& stretch = m_loops[own.loop].stretches[own.stretch];
        const auto beside = endBeside(stretch, own.isLast);
        if (!beside) return {};
        const EdgeReach& its = reaches[beside->loop][beside->stretch];
        return shareBeside(m_loops[beside->loop].stretches[beside->stretch], beside->isLast,
                           beside->isLast ? its.to : its.from, stretch, own.isLast);
    }

    /// By where the stretches end: both faces have them from corner to corner.
    std::optional<StretchEnd> endBeside(const EdgeStretch& stretch, bool isLast) const {
        // Places are compared on the surfaces before the offset, where the edges of both faces
        // still coincide within the gap.
        const Point here = placeOf(stretch, isLast), there = placeOf(stretch, !isLast);
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (size_t k = 0; m_loops[i].piece == stretch.other && k < m_loops[i].stretches.size(); ++k) {
                const EdgeStretch& its = m_loops[i].stretches[k];
                // The neighbour must point back to this piece with the same kind of edge. A piece
                // that closes on itself is its own neighbour, so the stretch itself has to be
                // ruled out.
                if (its.other != stretch.piece || its.kind != stretch.kind || &its == &stretch) continue;
                // Faces may run along a common edge in opposite directions, so either end may be
                // the matching one. The far ends must agree too, or another edge from the same
                // corner could be taken.
                for (const bool last : {false, true})
                    if (distance(placeOf(its, last), here) <= m_gap &&
                        distance(placeOf(its, !last), there) <= m_gap)
                        return StretchEnd{i, k, last};
            }
        return {};
    }
    static Point placeOf(const EdgeStretch& its, bool last) {
        double uv[2];
        Point point;
        its.curve.at(last ? its.to : its.from, uv, point.data());
        return point;
    }

    const std::span<const ShellLoop> m_loops;
    const OffsetEdges& m_edges;
    const double m_gap;
};

}  // namespace

ShellReaches reachesOf(std::span<const ShellLoop> loops, const OffsetEdges& edges, double gap) {
    ShellReaches reaches;
    // All loops have to be done before the next step, which reads the reaches of neighbouring
    // ones. The result has one entry per loop, in their order.
    for (const ShellLoop& loop : loops) reaches.push_back(reachesWithin(loop, edges));
    EndsBeside(loops, edges, gap).addTo(reaches);
    return reaches;
}
