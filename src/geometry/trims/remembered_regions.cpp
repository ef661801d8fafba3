// What picks come to know of the regions that they stand for, to find them again once the curves have moved.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>
#include <ranges>
#include <set>
#include <utility>

#include "commands/trim/drawers.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/edge_ranges.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/window_rings.h"
#include "nurbs/boxes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_ranges;
using namespace region_shapes;

/// Curves that it was cut out with bound all of it.
static bool isDrawnAround(const UvRegion& region) {
    bool isDrawn = true;
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) { isDrawn &= edge->mark != 0; });
    return isDrawn;
}

bool TrimCut::liesBesideOthers(size_t curve, const TrimEdgeRange& stretch,
                               const std::vector<bool>& these) const {
    constexpr double kAside = 1e-4;  // of the curve's parameters
    const zq_spline& its = *curves[curve]->spline;
    // Only one place is looked at, beside the middle of the stretch. Stretches count in shares of
    // the curve: 0.2 to 0.6 of one from 0 to 10 gives t = 4 and a step of 0.001, negative on the
    // right.
    const double t = std::lerp(its.start(), its.end(), std::midpoint(stretch.low, stretch.high)),
                 step = (stretch.increasing ? kAside : -kAside) * (its.end() - its.start());
    double at[4] = {}, along[4] = {};
    zq_eval_bs_1(t, &its, at, along);
    const nurbs::UvPoint aside =
        EndsOnSurface(*DAG_get_zq_surface(m_surface)).aside({step * along[0], step * along[1]});
    for (size_t i = 0; i < regions.size(); ++i)
        if (!these[i] && holds(i, at[0] + aside[0], at[1] + aside[1], 0)) return true;
    return false;
}

/// Lines that end in one place were fitted, and may cross just before it. Nobody sees what lies between them there.
static void leaveOutSpecks(Ranges& ranges) {
    constexpr double kSpeck = 1e-4;
    double onLeft = 0, onRight = 0;
    for (const TrimEdgeRange& range : ranges) (range.increasing ? onLeft : onRight) += range.high - range.low;
    // If the left has 0.5 and the right 0.00002, the right is below 0.00005 and goes. With more
    // than that both sides are real, and all of it stays.
    if (std::min(onLeft, onRight) > kSpeck * std::max(onLeft, onRight)) return;
    std::erase_if(ranges, [=](const TrimEdgeRange& range) { return range.increasing != (onLeft > onRight); });
}

/// What a selector comes to know of the regions that it stands for.
class TrimCut::Memory {
 public:
    // Has to come before `noteStretches`, which changes the edges: `m_known` must be what the
    // selector lay along until now. An edge without ranges is one that it knows of but doesn't lie
    // along. The cut, the selector and the numbers are only referred to, and have to outlive this.
    Memory(const TrimCut& cut, trim_selector& selector, const std::vector<size_t>& numbers)
        : m_cut(cut), m_selector(selector), m_numbers(numbers), m_areMeant(cut.regions.size(), false) {
        for (const size_t i : numbers) m_areMeant[i] = true;
        for (const trim_selector::Edge& edge : selector.edges)
            if (!edge.ranges.empty()) m_known.insert(edge.curve);
    }

    const std::vector<bool>& areMeant() const { return m_areMeant; }
    /// The stretches of a curve along which they lie, if any. `isNew` where the selector knew no curves before.
    void noteStretches(size_t curve, bool isNew);
    /// What else was drawn with these curves.
    void noteDrawings();
    /// A window that is drawn in pieces may have sides along older holes, or along a border.
    void noteIdleSides();
    /// Regions that none of its curves bounds lie among them, and aren't meant.
    bool sparesIslands() const;

 private:
    bool tellsBefore(const Side& a, const Side& b) const;
    bool isToldByOthers(size_t curve, const Stretch& stretch) const;
    Ranges stretchesOfThese(size_t curve) const;
    Ranges stretchesOfOthers(size_t curve) const;
    Ranges withCovered(size_t curve, const Ranges& ranges) const;
    bool mayBeBeside(const trim_selector::Edge& further, size_t known) const;
    bool haveRoomFor(const std::vector<bool>& areIslands) const;

    const TrimCut& m_cut;
    trim_selector& m_selector;
    const std::vector<size_t>& m_numbers;
    std::vector<bool> m_areMeant;                  ///< of all regions
    std::set<const MO_Curve_on_Surface*> m_known;  ///< that they lay along before
};

/// Where several curves run along each other, each region lies along one of them, as if there were a gap between windows side by side, and
/// round a small one that comes to the rim of a large one. Lines enclose nothing, and tell as much as the window beside them.
bool TrimCut::Memory::tellsBefore(const Side& a, const Side& b) const {
    const MO_Curve_on_Surface *const first = m_cut.curves[a.curve], *const second = m_cut.curves[b.curve];
    // A curve that the selector lay along before goes first, or it could change over to another as
    // soon as the two touch.
    if (m_known.contains(first) != m_known.contains(second)) return m_known.contains(first);
    if (a.isInside != b.isInside) return a.isInside;
    if (MO_cos_inside(first) == CosInside::Unknown || MO_cos_inside(second) == CosInside::Unknown)
        return false;
    const auto sizeOf = [](const Side& its, const MO_Curve_on_Surface* curve) {
        const zq_mmbox& box = *zq_box(curve->spline);
        return std::pair(std::hypot(box.max[0] - box.min[0], box.max[1] - box.min[1]), its.curve);
    };
    // With diagonals of 1 and 5, the small one tells of a region inside both, the large one of a
    // region outside both. Equal sizes go by the number of the curve.
    return (sizeOf(a, first) < sizeOf(b, second)) == a.isInside;
}

bool TrimCut::Memory::isToldByOthers(size_t curve, const Stretch& stretch) const {
    return std::ranges::any_of(stretch.others, [&, own = Side{curve, m_cut.liesInside(curve, stretch.range)}](
                                                   const Side& other) { return tellsBefore(other, own); });
}

Ranges TrimCut::Memory::stretchesOfThese(size_t curve) const {
    struct Bound {
        int side = 0;  // what lies between two of them doesn't bound them
        bool isToldByOthers = true;
    };
    // The key is the exact pair of ends, so the two sides of a stretch cancel only if they end at
    // the same places. Meant regions on both sides of 0.2 to 0.5 add 1 and -1, and the stretch
    // goes. It also goes if other curves tell of all the meant regions there.
    std::map<std::pair<double, double>, Bound> bounds;
    for (const Stretch& its : m_cut.m_stretches[curve]) {
        if (!m_areMeant[its.region]) continue;
        Bound& bound = bounds[{its.range.low, its.range.high}];
        bound.side += its.range.increasing ? 1 : -1;
        bound.isToldByOthers &= isToldByOthers(curve, its);
    }
    Ranges ranges;
    for (const auto& [range, bound] : bounds)
        if (bound.side != 0 && !bound.isToldByOthers)
            ranges.push_back({range.first, range.second, bound.side > 0});
    leaveOutSpecks(ranges);
    return ranges;
}

Ranges TrimCut::Memory::stretchesOfOthers(size_t curve) const {
    Ranges ranges;
    for (const Stretch& its : m_cut.m_stretches[curve])
        if (!m_areMeant[its.region]) ranges.push_back(its.range);
    return ranges;
}

/// They lie on that side also of what is covered by now, but for where another curve that runs there has others.
Ranges TrimCut::Memory::withCovered(size_t curve, const Ranges& ranges) const {
    // There has to be a range, and the first one tells the side for all.
    const bool isLeft = ranges[0].increasing;
    Ranges taken, all = ranges;
    // Taken is where another region lies along this curve, or one of these that another curve
    // tells of.
    for (const Stretch& its : m_cut.m_stretches[curve])
        (m_areMeant[its.region] == isToldByOthers(curve, its) ? taken : all).push_back(its.range);
    // Whatever has a region noted must be in here, so that only the covered gaps are probed for
    // others.
    all.insert(all.end(), taken.begin(), taken.end());
    std::ranges::copy_if(
        rest(isLeft, std::move(all)), std::back_inserter(taken),
        [&](const TrimEdgeRange& gap) { return m_cut.liesBesideOthers(curve, gap, m_areMeant); });
    // With the region at 0.2 to 0.6, others at 0.8 to 1 on the same side and no others beside the
    // gaps, this comes to 0 to 0.8.
    return rest(isLeft, std::move(taken));
}

void TrimCut::Memory::noteStretches(size_t number, bool isNew) {
    Ranges ranges = stretchesOfThese(number);
    if (ranges.empty()) return;
    MO_Curve_on_Surface* const curve = m_cut.curves[number];
    std::vector<trim_selector::Edge>& edges = m_selector.edges;
    const auto known = std::ranges::find(edges, curve, &trim_selector::Edge::curve);
    const bool isOfOther = m_selector.sparesOthers && known != edges.end() && known->ranges.empty();
    if (isOfOther && MO_cos_sides(curve).wall != CosWall::Unknown)
        return;  // they have run into each other for now, and their walls will tell them apart
    trim_selector::Edge& edge = known != edges.end() ? *known : edges.emplace_back(KnownCurve(curve));
    if (isNew) edge.ranges = withCovered(number, ranges);
    // What the edge had is kept and joined with what is there now, but only while both are on one
    // side. If the region has changed sides, the older ranges are dropped.
    if (areOnOneSide(ranges, edge.ranges)) ranges = joined(std::move(ranges), edge.ranges);
    edge = {KnownCurve(curve), std::move(ranges), m_cut.m_courses.of(*curve)};
    MO_note_places(edge);
}

void TrimCut::Memory::noteDrawings() {
    std::vector<trim_selector::Edge>& edges = m_selector.edges;
    const size_t known = edges.size();
    edges.reserve(m_cut.curves.size());
    MO_trim_follow_drawings(m_selector, m_cut.curves, *m_cut.m_drawings, m_cut.m_courses, true);
    // Edges from `known` on were added just now. One that can't come to lie beside these regions
    // stays without ranges, and `sparesOthers` then looks whether its inside was left out.
    for (size_t i = known; i < edges.size(); ++i)
        if (!mayBeBeside(edges[i], known)) edges[i].ranges.clear();
}

void TrimCut::Memory::noteIdleSides() {
    std::vector<MO_Curve_on_Surface*> idle = m_cut.idleCurves(), pieces;
    std::erase_if(idle, [](const auto* curve) { return !(curve->flags & COS_WINDOW_PIECE); });
    for (const trim_selector::Edge& edge : m_selector.edges) {
        if (MO_trim_lies_inside(edge) == true && edge.curve->flags & COS_WINDOW_PIECE)
            pieces.push_back(edge.curve);
        std::erase(idle, edge.curve);
    }
    if (idle.empty() || pieces.empty()) return;
    const size_t known = pieces.size();
    // The known pieces come first, so `known` tells where the idle ones begin. A ring counts only
    // if it has one of the known, and then its idle sides join the selector.
    pieces.insert(pieces.end(), idle.begin(), idle.end());
    for (const auto& ring : MO_rings_of_pieces(pieces)) {
        const auto isIn = [&](const auto* curve) {
            return std::ranges::find(ring, curve, &RingPiece::curve) != ring.end();
        };
        if (std::any_of(pieces.begin(), pieces.begin() + std::ptrdiff_t(known), isIn))
            for (MO_Curve_on_Surface* side : idle)
                if (isIn(side)) m_selector.edges.push_back(MO_trim_edge_beside(side, true));
    }
}

/// They may come to lie along a curve that was drawn with the `known` first ones.
bool TrimCut::Memory::mayBeBeside(const trim_selector::Edge& further, size_t known) const {
    const CosSides sides = MO_cos_sides(further.curve);
    const bool isLeft = further.ranges[0].increasing, isInside = isLeft == (sides.inside == CosInside::Left);
    const auto isThere = [=](const TrimEdgeRange& other) { return other.increasing == isLeft; };
    const auto isOnOtherWall = [=](const trim_selector::Edge& its) {
        const CosWall wall = MO_cos_sides(its.curve).wall;
        return wall != CosWall::Unknown && sides.wall == MO_other_wall(wall);
    };
    const size_t number = *m_cut.numberOf(further.curve);
    // No for an idle side, for a curve that has a region not meant on the same side, and for the
    // inside of one wall where the selector already has the other.
    return !m_cut.isIdleSide(number) && std::ranges::none_of(stretchesOfOthers(number), isThere) &&
           !(isInside && std::ranges::any_of(m_selector.edges | std::views::take(known), isOnOtherWall));
}

bool TrimCut::Memory::sparesIslands() const {
    // Begins with all regions that aren't meant and takes off those that touch a curve of the
    // selector. Each of its curves must be in this cut.
    std::vector<bool> areIslands = m_areMeant;
    areIslands.flip();
    std::vector<MO_Curve_on_Surface*> its;
    for (const trim_selector::Edge& edge : m_selector.edges) {
        its.push_back(edge.curve);
        for (const Stretch& stretch : m_cut.m_stretches[*m_cut.numberOf(edge.curve)])
            areIslands[stretch.region] = false;
    }
    if (its.empty() || !haveRoomFor(areIslands)) return false;
    // Cut with the selector's curves alone, the surface shows what it means without regard to
    // other curves. A candidate that lies in there is an island. Boxes are compared before the
    // regions themselves.
    const TrimCut whole(m_cut.m_surface, nullptr, std::move(its), m_cut.gap);
    const std::vector<size_t> meant = whole.regionsOf(m_selector);
    std::vector<zq_mmbox> boxes;
    for (const size_t i : meant) boxes.push_back(boxOf(whole.regions[i]));
    const auto mayLieThere = [&](size_t i) {
        return std::ranges::any_of(boxes, [its = boxOf(m_cut.regions[i])](const zq_mmbox& box) {
            return zq_box_box_meet(&box, &its, 2) != 0;
        });
    };
    return std::ranges::any_of(std::views::iota(size_t{0}, areIslands.size()), [&](size_t i) {
        return areIslands[i] && mayLieThere(i) && m_cut.liesIn(i, whole, meant);
    });
}

/// Nothing lies within regions that have curves all around, unless their boxes have it.
bool TrimCut::Memory::haveRoomFor(const std::vector<bool>& areIslands) const {
    if (std::ranges::find(areIslands, true) == areIslands.end()) return false;
    // If anything but such curves bounds one of them, the boxes aren't asked and the answer is
    // yes.
    if (!std::ranges::all_of(m_numbers, [this](size_t i) { return isDrawnAround(m_cut.regions[i]); }))
        return true;
    std::vector<zq_mmbox> own;
    for (const size_t i : m_numbers) own.push_back(boxOf(m_cut.regions[i]));
    return std::ranges::any_of(std::views::iota(size_t{0}, areIslands.size()), [&](size_t i) {
        return areIslands[i] &&
               std::ranges::any_of(own, [its = boxOf(m_cut.regions[i])](const zq_mmbox& box) {
                   return zq_box_Xin(&its, &box, 2) != 0;
               });
    });
}

// Brings a selector up to date with the regions `numbers`, of which there must be at least one.
// For a new selector the order counts: stretches, then what was drawn with them, then idle sides,
// since whether it spares others is read from all these edges. One that knew curves before has its
// stretches renewed and other walls left out, no more.
void TrimCut::remember(trim_selector& selector, const std::vector<size_t>& numbers) const {
    // The place is kept while it lies in one of the regions, within `m_near`. Otherwise one is
    // looked for in the first.
    if (std::ranges::none_of(numbers, [&](size_t i) { return holds(i, selector.u, selector.v, m_near); }))
        findInside(regions[numbers[0]].get(), selector.u, selector.v);
    // Read before the edges of curves that have gone are erased: a selector that has lost them all
    // isn't new, and mustn't take up other drawings.
    const bool isNew = selector.edges.empty();
    std::erase_if(selector.edges, [](const trim_selector::Edge& edge) { return !edge.curve->surfaceNode; });
    Memory memory(*this, selector, numbers);
    for (size_t i = 0; i < curves.size(); ++i) memory.noteStretches(i, isNew);
    MO_trim_leave_other_walls(selector);
    if (!isNew) return;
    memory.noteDrawings();
    memory.noteIdleSides();
    selector.sparesOthers = sparesOthers(selector, memory.areMeant());
    MO_trim_pick_among(selector, idleCurves());
    selector.sparesIslands = selector.sparesIslands || memory.sparesIslands();
}

// For a selector that knows no curves: cuts again with idle curves alone, and if a region of this
// cut lies outside the one found at its place, it remembers that one.
void TrimCut::rememberAcrossGaps(trim_selector& selector, size_t number) const {
    if (!selector.edges.empty() || regions.size() < 2) return;
    std::vector<MO_Curve_on_Surface*> idle = idleCurves();
    std::erase_if(idle, MO_cos_is_trim_boundary);
    if (idle.empty()) return;
    const TrimCut whole(m_surface, nullptr, std::move(idle), gap);
    const std::optional<size_t> its = whole.regionAt(selector.u, selector.v);
    // Takes `its` for granted, so it may run only after the test for it.
    const auto isParted = [&](size_t other) { return other != number && !liesIn(other, whole, {*its}); };
    if (its && std::ranges::any_of(std::views::iota(size_t{0}, regions.size()), isParted))
        whole.remember(selector, {*its});
}

void TrimCut::meanOthersWith(trim_selector& selector, const std::vector<bool>& arePicked) const {
    if (!selector.sparesOthers) return;
    // Asked again with all that is picked: what one pick had to spare may be meant by another.
    selector.sparesOthers = sparesOthers(selector, arePicked);
    const auto isKnownToOthers = [this](const trim_selector::Edge& edge) {
        const std::optional<size_t> curve = numberOf(edge.curve);
        return edge.ranges.empty() && curve && !regionsInside(*curve).empty();
    };
    if (selector.sparesOthers) return;
    // Only now, as `sparesOthers` looks at just the edges without ranges, and would find less to
    // spare if these had gone before.
    std::erase_if(selector.edges, isKnownToOthers);
    selector.edges.shrink_to_fit();  // most are gone
}

// A curve that bounds nothing here, while another of the same drawing and the same wall does.
bool TrimCut::isIdleSide(size_t curve) const {
    const auto isOfItsRing = [&](size_t other) {
        return !m_stretches[other].empty() &&
               m_drawings->of(curves[other]) == m_drawings->of(curves[curve]) &&
               MO_cos_sides(curves[other]).wall == MO_cos_sides(curves[curve]).wall;
    };
    return m_stretches[curve].empty() &&
           std::ranges::any_of(std::views::iota(size_t{0}, curves.size()), isOfItsRing);
}

// Only edges without ranges count, which the selector knows but doesn't lie along. It spares
// others if such a curve bounds nothing here, or has a region on its inner side that isn't meant:
// with Left as the inside, one along an increasing stretch. Idle sides and curves with no known
// inside tell nothing.
bool TrimCut::sparesOthers(const trim_selector& selector, const std::vector<bool>& areMeant) const {
    return std::ranges::any_of(selector.edges, [&](const trim_selector::Edge& edge) {
        const CosInside inside = MO_cos_inside(edge.curve);
        const std::optional<size_t> its = numberOf(edge.curve);
        if (!edge.ranges.empty() || inside == CosInside::Unknown || !its) return false;
        if (isIdleSide(*its)) return false;
        const std::vector<Stretch>& stretches = m_stretches[*its];
        return stretches.empty() || std::ranges::any_of(stretches, [&](const Stretch& stretch) {
                   return stretch.range.increasing == (inside == CosInside::Left) &&
                          !areMeant[stretch.region];
               });
    });
}
