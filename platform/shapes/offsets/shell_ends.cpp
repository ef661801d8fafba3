// How far surfaces that hang together go on beyond their ends, and which way, for their offsets to meet there.
#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/curves/queries.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/offsets/calm_extension.h"
#include "shapes/offsets/shell_layout.h"
#include "shapes/offsets/turned_on.h"

/// Beyond a short last span, its polynomial soon runs wild. Off an end that stands still it leads nowhere.
void ShellLayout::lengthen() {
    // The shape's own surface keeps its range; each change goes to the copy in longer, made when a
    // step first needs it and used again by later ones. Here an end that stands still gets one
    // more whole parameter length: a range from 0 to 2 is led on to 4, or back to -2.
    for (ShellGround& piece : m_pieces)
        for (const bool v : {false, true})
            for (const bool atEnd : {false, true}) {
                const zq_surface::Direction& d = nurbs::directionOf(*piece.shape.surface, v);
                const double end = atEnd ? d.end() : d.start(), length = d.end() - d.start();
                if (d.form == ZQ_FORM_PERIODIC || !nurbs::standsStill(*piece.shape.surface, v, end)) continue;
                if (!piece.longer) piece.longer.reset(zq_srf_copy(piece.shape.surface.get()));
                MS_extend_calmly(*piece.longer, v, atEnd, end + (atEnd ? length : -length));
            }
    turnOn();
    straighten();
    std::vector<UvBox> boxes(m_pieces.size());
    // The second one only counts when the offset goes to both sides. Both widen the same boxes, so
    // that one lengthened surface serves either side.
    const OffsetEdges sides[] = {edgesAt(m_offset.distance), edgesAt(-m_offset.distance)};
    for (const OffsetEdges& edges : std::span(sides, m_offset.isTwoSided ? 2 : 1)) {
        const ShellReaches reaches = reachesOf(m_loops, edges, m_offset.gap);
        for (size_t i = 0; i < m_loops.size(); ++i)
            if (m_loops[i].hasSharp()) boxes[m_loops[i].piece].include(m_loops[i], reaches[i], edges);
        // This has to come after the loops of the same side, because it only pulls ends in, and a
        // place included later would widen the box again.
        for (size_t i = 0; i < boxes.size(); ++i) boxes[i].endAt(edges.polesOf(int(i)));
    }
    for (size_t i = 0; i < m_pieces.size(); ++i)
        for (const bool v : {false, true})
            for (const bool atEnd : {false, true}) {
                const zq_surface::Direction& d = nurbs::directionOf(*m_pieces[i].shape.surface, v);
                if (d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED) continue;
                // It is signed: above zero past the end, below zero past the start.
                const double end = atEnd ? d.end() : d.start(),
                             beyond = atEnd ? boxes[i].to[v] - end : boxes[i].from[v] - end;
                // The nearest knot strictly inside, which gives the length of the outermost span.
                // Up to that length the surface's own polynomial is left to go on; only a longer
                // way is extended. With knots 0, 1 and 4, going 2 beyond the end changes nothing,
                // while 5 exceeds the span of 3 and leads to 4 + 1.2 * 5 = 10.
                const double inside = atEnd ? *(std::ranges::lower_bound(d.knots, end) - 1)
                                            : *std::ranges::upper_bound(d.knots, end);
                if (!std::isfinite(beyond) || (atEnd ? beyond <= end - inside : beyond >= end - inside))
                    continue;
                constexpr double kRoom = 1.2;
                if (!m_pieces[i].longer)
                    m_pieces[i].longer.reset(zq_srf_copy(m_pieces[i].shape.surface.get()));
                MS_extend_calmly(*m_pieces[i].longer, v, atEnd, end + kRoom * beyond);
            }
}

namespace {

constexpr double kOn = 1e-5;  // of a surface: trims are fitted

// The tolerance grows with the box in that direction: one 100 wide lets 0.001 pass. In a box
// without any width only equal values are near.
bool isNear(double a, double b, const UvBox& box, bool v) {
    return std::abs(a - b) <= kOn * (box.to[v] - box.from[v]);
}

}  // namespace

/// Where the offset of a bend would turn back over its hollow.
struct ShellLayout::CurlingEnd {
    // An index into the loops, not the pieces. It holds only until they are laid out anew.
    size_t loop;
    bool inV, atEnd;
    double at;
};

// The boxes have to be those of the loops, in their order. One end can come up several times, once
// for each sharp stretch along it and for each side of the offset, so callers have to bear
// repeats.
std::vector<ShellLayout::CurlingEnd> ShellLayout::curlingEnds(std::span<const UvBox> boxes) const {
    std::vector<CurlingEnd> ends;
    for (const double distance : {m_offset.distance, -m_offset.distance}) {
        if (distance != m_offset.distance && !m_offset.isTwoSided) continue;
        const OffsetEdges edges = edgesAt(distance);
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (const EdgeStretch& stretch : m_loops[i].stretches) {
                if (stretch.kind != EdgeStretch::Sharp) continue;
                UvBox its;
                its.include(stretch);
                for (const bool v : {false, true})
                    for (const bool atEnd : {false, true}) {
                        // The whole stretch must lie on the border of its loop's box, hence both
                        // its lowest and highest values are compared. One that only touches the
                        // border with a corner, or runs across, doesn't count.
                        const double at = atEnd ? boxes[i].to[v] : boxes[i].from[v];
                        if (!isNear(its.from[v], at, boxes[i], v) || !isNear(its.to[v], at, boxes[i], v))
                            continue;
                        std::array<double, 2> out{};
                        out[v] = atEnd ? 1 : -1;
                        if (edges.curlsBeyond(stretch, out)) ends.push_back({i, v, atEnd, at});
                    }
            }
    }
    return ends;
}

// One box for each loop, by the same index, from the trims as they are and without any reach
// beyond them. A piece with several boundaries has several of these.
std::vector<UvBox> ShellLayout::boxesOfLoops() const {
    std::vector<UvBox> boxes(m_loops.size());
    for (size_t i = 0; i < m_loops.size(); ++i)
        for (const EdgeStretch& stretch : m_loops[i].stretches) boxes[i].include(stretch);
    return boxes;
}

/// A pipe whose lower half has its seam at the bottom is two faces with an opening between them. Each has to go on into that its own way.
bool ShellLayout::cutOpenings(std::vector<Cuts>& cuts) const {
    // Only a ring of two or more faces on one surface counts. A single face points to itself as
    // the next.
    const auto isInParts = [](const ShellGround& piece) {
        return piece.shape.faces && piece.shape.faces->next != piece.shape.faces.get();
    };
    if (std::ranges::none_of(m_pieces, isInParts)) return false;
    bool areMore = false;
    const std::vector<UvBox> boxes = boxesOfLoops();
    for (const CurlingEnd& end : curlingEnds(boxes)) {
        const bool v = end.inV;
        double next = HUGE_VAL;  // as far from there begins another one
        for (size_t i = 0; i < m_loops.size(); ++i) {
            if (i == end.loop || m_loops[i].piece != m_loops[end.loop].piece) continue;
            // Both are measured outwards from the end. A loop with far at or below zero lies
            // wholly behind it and is passed over. One that begins before the end and reaches past
            // it makes next zero or less, and then there is no opening to cut.
            const double near = end.atEnd ? boxes[i].from[v] - end.at : end.at - boxes[i].to[v],
                         far = end.atEnd ? boxes[i].to[v] - end.at : end.at - boxes[i].from[v];
            if (far > 0) next = std::min(next, near);
        }
        if (!std::isfinite(next) || !(next > 0)) continue;
        // Cuts are kept by part, since the pieces are made anew from the parts afterwards and
        // their numbers can change.
        std::vector<double>& its = cuts[m_pieces[m_loops[end.loop].piece].part].inOpenings[v];
        // The middle of the opening. Between an end at 2 and a loop from 3 to 5, next is 1 and the
        // cut is at 2.5. Seen from the other side, from 3 downwards, it comes out at the same
        // place, and the comparison below keeps it from being entered twice.
        const double cut = end.at + (end.atEnd ? next : -next) / 2;
        if (std::ranges::none_of(its, [&](double t) { return isNear(t, cut, boxes[end.loop], v); }))
            its.push_back(cut), areMore = true;
    }
    return areMore;
}

/// Where a pipe has flanges, the offset inside it leaves it straight, and doesn't close above it.
void ShellLayout::straighten() {
    if (std::ranges::none_of(m_loops, &ShellLoop::hasSharp)) return;
    const std::vector<UvBox> boxes = boxesOfLoops();
    for (const CurlingEnd& end : curlingEnds(boxes)) {
        const int number = m_loops[end.loop].piece;
        const bool v = end.inV;
        // The extent of all loops of the piece together. Ends of inner loops are not its outermost
        // ones and are left alone.
        double from = HUGE_VAL, to = -HUGE_VAL;
        for (size_t i = 0; i < m_loops.size(); ++i)
            if (m_loops[i].piece == number)
                from = std::min(from, boxes[i].from[v]), to = std::max(to, boxes[i].to[v]);
        // Comparing exactly is right here: both values are taken from equal boxes without any
        // arithmetic on them.
        if (end.at != (end.atEnd ? to : from)) continue;
        ShellGround& piece = m_pieces[number];
        piece.endsStraight = true;
        if (!piece.longer) piece.longer.reset(zq_srf_copy(piece.shape.surface.get()));
        const zq_surface::Direction& d = nurbs::directionOf(*piece.longer, v);
        const bool isRing = d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED;
        // An open direction loses only what lies beyond the curling end and keeps the other one,
        // with what it was lengthened by. A ring has to be cut at both. As the cut comes first, an
        // end that is listed twice isn't lengthened twice.
        nurbs::partIn(*piece.longer, v, isRing || !end.atEnd ? from : d.start(),
                      isRing || end.atEnd ? to : d.end());
        // It goes on by the full extent of the trims: from 0 to 3, an end at 3 is led on to 6.
        MS_extend_evenly(*piece.longer, v, end.atEnd, end.at + (end.atEnd ? to - from : from - to));
    }
}

/// Sheets that pass the tip of a cone's offset cut it where the cone has ended.
void ShellLayout::turnOn() {
    constexpr double kSame = 0.1;  // of the tolerance
    for (const double distance : {m_offset.distance, -m_offset.distance}) {
        if (distance != m_offset.distance && !m_offset.isTwoSided) continue;
        const OffsetEdges edges = edgesAt(distance);
        for (const ShellLoop& loop : m_loops)
            for (size_t k = 0; k < loop.stretches.size(); ++k) {
                // A tip only comes back for a stretch between two sharp ones, whose neighbours are
                // the sheets that pass it.
                const OffsetPole* const tip = loop.tipPassed(k, edges);
                if (!tip) continue;
                ShellGround& piece = m_pieces[loop.piece];
                if (!piece.longer) piece.longer.reset(zq_srf_copy(piece.shape.surface.get()));
                MS_turn_on(*piece.longer, *tip, kSame * m_offset.tolerance);
            }
    }
}
