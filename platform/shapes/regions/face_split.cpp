/*
 * Cuts trimmed faces by working on their boundary loops in the surface's parameters. A cut first
 * divides the edges where they meet the line, sorts them into chains on its two sides, and closes
 * the chains again with new edges along the line. Detaching a periodic face builds on this:
 * outlines are moved so that holes don't lie over their ends, the face is cut at the seams, the
 * parts are shifted into the domain, and edges that face each other there become twins. New faces
 * go directly behind the one they were cut from, and the code that collects the parts depends on
 * that order.
 */
#include "shapes/regions/face_split.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/uv_domain.h"
#include "nurbs/transform.h"

namespace {

using Edges = std::vector<zq_tedge*>;

/// A face without boundaries is its whole surface: it gets the surface's sides.
bool hasBoundary(zq_face* face) {
    // The sides are put into the face itself and stay there, even if the line then passes the face
    // by.
    if (!face || !face->surface) return false;
    if (face->outer) return true;
    face->outer = zq_bld_srf_bnd(face->surface, 1);
    if (face->outer) face->outer->face = face;
    return face->outer;
}

std::vector<Edges> loopsOf(const zq_face* face) {
    std::vector<Edges> loops;
    zq_for_ring(face->outer,
                [&](const zq_boundary* boundary) { loops.push_back(zq_ring_members(boundary->first)); });
    return loops;
}

/// Gives the edges an end wherever they meet the line where u (c = 0) or v (1) is t.
void divideAtLine(const Edges& loop, int c, double t) {
    // The loop is a list made beforehand, so the edges that dividing adds to the ring are not
    // visited here. Callers have to read the ring again afterwards.
    for (zq_tedge* edge : loop) {
        const nurbs::TrimCurve curve(edge);
        if (!curve) continue;
        std::vector<double> crossings;
        curve.addCrossings({t}, c, crossings);
        // Where a corner touches the line, or a stretch along it begins
        for (const double knot : curve.breaks()) {
            double uv[2];
            if (curve.at(knot, uv, nullptr) && std::abs(uv[c] - t) <= ZQ_tol_knot) crossings.push_back(knot);
        }
        // The highest comes first: the same edge is divided again and again, so the places still
        // to come have to lie on the stretch that it keeps.
        std::ranges::sort(crossings, std::greater());
        for (const double crossing : crossings) zq_te_divide(edge, crossing);
    }
}

enum class End { Start, Finish };

/// u or v where the edge begins or ends.
double coordinateAt(const zq_tedge* edge, End end, int c) {
    const nurbs::TrimCurve curve(edge);
    // An edge without a usable curve answers 0.
    double uv[2] = {};
    if (curve) curve.at(end == End::Finish ? curve.end() : curve.start(), uv, nullptr);
    return uv[c];
}

/// An edge along the line where u (c = 0) or v (1) is t.
zq_tedge* lineEdge(int c, double t, double from, double to) {
    // The other coordinate has the index !c. With c = 0, t = 2, from = 1 and to = 5 the line runs
    // from (2, 1) to (2, 5); with c = 1 it runs from (1, 2) to (5, 2).
    double start[2], end[2];
    start[c] = end[c] = t;
    start[!c] = from;
    end[!c] = to;
    return zq_bld_te(nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 3, zq_crv_line_2pt(start, end, 2),
                     ZQ_tol_knot);
}

void linkRing(const Edges& loop) {
    // The last edge leads back to the first, and a single edge to itself. Whatever the edges were
    // linked to before is overwritten.
    for (size_t i = 0; i < loop.size(); ++i) {
        zq_tedge* next = loop[(i + 1) % loop.size()];
        loop[i]->next = next;
        next->prev = loop[i];
    }
}

/// One cut: a line where one parameter is constant, along which the other one runs.
class Cut {
 public:
    Cut(zq_face* face, bool v, double t) : m_face(face), m_across(v ? 1 : 0), m_t(t) {}

    // Up to build() the face keeps its boundaries and at most has more edges in them. So the tests
    // come first: an outermost boundary that doesn't run counterclockwise, or chains that can't be
    // joined, give 0, and a side without any edges gives 1.
    int make() {
        if (zq_get_bnd_dir(zq_outermost(m_face)) <= 0) return 0;
        for (const Edges& loop : loopsOf(m_face)) divideAtLine(loop, m_across, m_t);
        sortEdges();
        if (m_parts[kAbove].chains.empty() && m_parts[kAbove].loops.empty()) return 1;
        if (m_parts[kBelow].chains.empty() && m_parts[kBelow].loops.empty()) return 1;
        for (Part& part : m_parts)
            if (!part.joinable()) return 0;
        return build();
    }

 private:
    enum Side { kAbove, kBelow };

    struct Chain {
        Edges edges;
        double from, to;  ///< where it leaves the line and comes back
    };
    struct Part {
        std::vector<Edges> loops;
        std::vector<Chain> chains;
        double sense = 1;  ///< which way its boundary runs along the line: the material has to be on the left

        /// Sorted along the line, the way back to it and the way on from it take turns.
        std::vector<const Chain*> sorted(double Chain::*end) const {
            // Only pointers are sorted, so that the same chain can be found again in both orders.
            // They hold as long as the chains are neither added to nor moved.
            std::vector<const Chain*> order;
            for (const Chain& chain : chains) order.push_back(&chain);
            std::ranges::sort(order, std::less(), [&](const Chain* chain) { return sense * (chain->*end); });
            return order;
        }
        bool joinable() const {
            // The way back number i is joined to the way on number i, which must not lie behind it
            // in the direction of the sense. Above a line of constant v, a rectangle from u = 0 to
            // 4 comes back at 0 and goes on at 4, so 4 - 0 passes. The other way round, the new
            // edge would run against the material.
            const auto ends = sorted(&Chain::to), starts = sorted(&Chain::from);
            for (size_t i = 0; i < ends.size(); ++i)
                if (sense * (starts[i]->from - ends[i]->to) < -ZQ_tol_knot) return false;
            return true;
        }
    };

    double along(const zq_tedge* edge, End end) const { return coordinateAt(edge, end, !m_across); }

    /// Where the edge is furthest from the line. One that runs along it belongs to the part that it bounds.
    Side sideOf(const zq_tedge* edge) const {
        // After divideAtLine an edge meets the line only at its ends, so seven places between them
        // are enough to tell the side, and the ends themselves are left out.
        const nurbs::TrimCurve curve(edge);
        double furthest = 0;
        for (int i = 1; i < 8; ++i) {
            double uv[2];
            if (!curve || !curve.at(std::lerp(curve.start(), curve.end(), i / 8.0), uv, nullptr)) continue;
            if (std::abs(uv[m_across] - m_t) > std::abs(furthest)) furthest = uv[m_across] - m_t;
        }
        // An edge on the line is told by its direction. On a line of constant v, one that runs
        // towards larger u has the material above it: its positive length times the sense 1 gives
        // kAbove.
        if (std::abs(furthest) <= ZQ_tol_knot)
            furthest = (along(edge, End::Finish) - along(edge, End::Start)) * m_parts[kAbove].sense;
        return furthest > 0 ? kAbove : kBelow;
    }

    void sortEdges() {
        // Material on the left of an edge along constant v lies above when u grows, but along
        // constant u it lies at larger u when v falls. Hence the opposite signs.
        m_parts[kAbove].sense = m_across ? 1 : -1;
        m_parts[kBelow].sense = -m_parts[kAbove].sense;
        for (Edges& loop : loopsOf(m_face)) {
            std::vector<Side> sides;
            for (const zq_tedge* edge : loop) sides.push_back(sideOf(edge));
            const auto change = std::ranges::adjacent_find(sides, std::not_equal_to());
            if (change == sides.end()) {
                m_parts[sides[0]].loops.push_back(std::move(loop));
                continue;
            }
            // Begins the list right after a change of sides, so that no chain is torn apart at its
            // end. Above, above, below, below, above turns into below, below, above, above, above:
            // two chains instead of three.
            std::ranges::rotate(loop, loop.begin() + (change - sides.begin()) + 1);
            std::ranges::rotate(sides, change + 1);
            for (size_t i = 0; i < loop.size();) {
                const Side side = sides[i];
                Chain chain;
                for (; i < loop.size() && sides[i] == side; ++i) chain.edges.push_back(loop[i]);
                chain.from = along(chain.edges.front(), End::Start);
                chain.to = along(chain.edges.back(), End::Finish);
                m_parts[side].chains.push_back(std::move(chain));
            }
        }
    }

    /// An edge along the line. The neighbour's edge there is its twin.
    zq_tedge* newEdge(double from, double to) {
        zq_tedge* edge = lineEdge(m_across, m_t, from, to);
        // The two parts run along the same stretch in opposite directions, so the ends are
        // compared crosswise: an edge from 0 to 4 is the twin of one from 4 to 0.
        for (const auto& [other, itsFrom, itsTo] : m_cuts)
            if (std::abs(itsFrom - to) <= ZQ_tol_knot && std::abs(itsTo - from) <= ZQ_tol_knot)
                edge->twin = other;
        m_cuts.push_back({edge, from, to});
        return edge;
    }

    /// The part's chains, joined along the line.
    void closeChains(Part& part) {
        // Both lists hold the same chains, so going from a way back to the way on beside it, and
        // then to where that chain comes back, returns to the first one. Below a cut through both
        // legs of a U, with legs from 0 to 1 and 3 to 4, the outer chain comes back at 4, an edge
        // leads to 3, the inner chain comes back at 1, and an edge leads to 0, where the outer
        // chain begins: one loop. Above the cut, each leg closes by itself.
        const auto ends = part.sorted(&Chain::to), starts = part.sorted(&Chain::from);
        std::vector<bool> used(ends.size(), false);
        for (size_t first = 0; first < ends.size(); ++first) {
            if (used[first]) continue;
            Edges loop;
            for (size_t i = first; !used[i];) {
                used[i] = true;
                const Chain* next = starts[i];
                // Chains that already touch on the line need no edge between them, which would
                // have no length.
                if (std::abs(next->from - ends[i]->to) > ZQ_tol_knot)
                    loop.push_back(newEdge(ends[i]->to, next->from));
                loop.insert(loop.end(), next->edges.begin(), next->edges.end());
                i = std::ranges::find(ends, next) - ends.begin();
            }
            part.loops.push_back(std::move(loop));
        }
    }

    static zq_boundary* newBoundary(const Edges& loop) {
        linkRing(loop);
        return zq_bld_bnd(nullptr, nullptr, nullptr, 0, loop[0]);
    }

    int build() {
        // The new loops have to be complete before the old boundaries go, because the chains were
        // read from those.
        for (Part& part : m_parts) closeChains(part);
        // The boundaries go, their edges live on in the new ones.
        zq_for_ring(m_face->outer, [](zq_boundary* boundary) { boundary->first = nullptr; });
        while (m_face->outer) delete m_face->outer;

        int count = 0;
        zq_face* last = m_face;
        for (const Part& part : m_parts) {
            std::vector<zq_boundary*> outlines, holes;
            for (const Edges& loop : part.loops) {
                // A loop that runs counterclockwise bounds a face from outside, one that runs
                // clockwise is a hole.
                zq_boundary* boundary = newBoundary(loop);
                (zq_get_bnd_dir(boundary) > 0 ? outlines : holes).push_back(boundary);
            }
            for (zq_boundary* outline : outlines) {
                const nurbs::Region inside(outline);
                // The first outline stays with the face that was given, and as the part above
                // comes first, that is where it lies. Further faces are linked in behind the last
                // one, so that they follow without gaps.
                if (count++)
                    last = zq_bld_face(last->next, last, m_face->shell, m_face->surface, m_face->flipNormal,
                                       m_face->type);
                adopt(last, outline);
                // A hole leaves the list once it is adopted, so that no second outline gets it.
                std::erase_if(holes, [&](zq_boundary* hole) {
                    if (!inside.contains(hole)) return false;
                    return adopt(last, hole), true;
                });
            }
            for (zq_boundary* stray : holes) delete stray;
        }
        return count;
    }

    static void adopt(zq_face* face, zq_boundary* boundary) {
        zq_join_ring(face->outer, boundary);
        boundary->face = face;
        // The stored box was that of the boundaries before.
        zq_boxdel(face);
    }

    struct Made {
        zq_tedge* edge;
        double from, to;
    };

    zq_face* m_face;
    const int m_across;  ///< the coordinate that is constant
    const double m_t;
    Part m_parts[2];
    std::vector<Made> m_cuts;
};

void moveAlong(zq_tedge* edge, int coordinate, double distance) {
    double way[3] = {};
    way[coordinate] = distance;
    // Moves the parameter curve only, not a curve in space: by whole periods the edge stays at the
    // same place on the surface.
    zq_for_ring(edge->pedge->first, [&](zq_spline* piece) { zq_tr_bs_trn(piece, way); });
    zq_boxdel(edge);
}
void moveAlong(zq_boundary* boundary, int coordinate, double distance) {
    zq_for_ring(boundary->first, [&](zq_tedge* edge) { moveAlong(edge, coordinate, distance); });
    zq_boxdel(boundary);
}

void moveIntoDomain(zq_face* face, int coordinate, double start, double period) {
    const nurbs::Region region(face);
    // The middle decides, not the lower end, so that a face beginning a rounding error before the
    // domain stays where it is. With start 0 and period 1, a face from 2.1 to 2.6 has its middle
    // at 2.35 and moves by -2; one from -0.4 to -0.1 moves by +1.
    const double middle = (region.min()[coordinate] + region.max()[coordinate]) / 2;
    const double periods = std::floor((middle - start) / period);
    if (periods == 0) return;
    zq_for_ring(face->outer,
                [&](zq_boundary* boundary) { moveAlong(boundary, coordinate, -periods * period); });
    zq_boxdel(face);
}

/// Lets an outline that goes once round, from `start` on, begin at another place: what lies before that goes behind its
/// end. False, and the same outline, where it doesn't pass the place just once on each of its two ways.
bool beginAt(zq_boundary* outline, int c, double start, double period, double begin) {
    // Afterwards no edge runs across one of these three lines, so that an edge can be told by its
    // box alone.
    for (const double t : {start, begin, start + period}) divideAtLine(zq_ring_members(outline->first), c, t);
    Edges loop = zq_ring_members(outline->first);

    const auto isSide = [=](const zq_tedge* edge) {
        zq_mmbox box;
        return zq_box_get(edge->pedge, &box) == 0 &&
               (box.max[c] - start <= ZQ_tol_knot || start + period - box.min[c] <= ZQ_tol_knot);
    };
    const auto isBefore = [=](const zq_tedge* edge) {
        zq_mmbox box;
        return zq_box_get(edge->pedge, &box) == 0 && (box.min[c] + box.max[c]) / 2 < begin;
    };
    const auto side = std::ranges::find_if(loop, isSide);
    if (side == loop.end()) return false;
    // The list now ends with a side, so that each way is followed by one and none is torn apart at
    // the end of the list.
    std::ranges::rotate(loop, side + 1);
    Edges sides, both;
    int ways = 0;
    for (auto way = loop.begin(); way != loop.end();) {
        const auto end = std::find_if(way, loop.end(), isSide);
        if (way != end) {
            // A way consists of one stretch on this side of the place and one beyond it, which
            // change places. With start 0, period 1 and begin 0.3, the way 0 to 0.3 to 1 becomes
            // 0.3 to 1 and then 0 to 0.3, which is later moved to 1 to 1.3. The way back, 1 to 0.3
            // to 0, becomes 1.3 to 1 to 0.3.
            const bool first = isBefore(*way);
            const auto isOther = [&](const zq_tedge* edge) { return isBefore(edge) != first; };
            const auto change = std::find_if(way, end, isOther);
            if (change == end || !std::all_of(change, end, isOther)) return false;
            both.insert(both.end(), change, end);
            both.insert(both.end(), way, change);
            ++ways;
        }
        way = std::find_if_not(end, loop.end(), isSide);
        sides.insert(sides.end(), end, way);
    }
    // Up to here only ends have been added to edges, so the outline can still be left as it is.
    // What follows can't be undone.
    if (ways != 2) return false;

    for (zq_tedge* edge : both)
        if (isBefore(edge)) moveAlong(edge, c, period);
    for (const zq_tedge* old : sides) delete old;
    Edges whole;
    // Where the ways no longer meet, at 0.3 and 1.3 in the example, new sides take the place of
    // the old ones.
    for (size_t i = 0; i < both.size(); ++i) {
        whole.push_back(both[i]);
        const double from = coordinateAt(both[i], End::Finish, !c);
        const double to = coordinateAt(both[(i + 1) % both.size()], End::Start, !c);
        if (std::abs(to - from) <= ZQ_tol_knot) continue;
        whole.push_back(lineEdge(c, coordinateAt(both[i], End::Finish, c), from, to));
        whole.back()->boundary = outline;
    }
    linkRing(whole);
    outline->first = whole[0];
    zq_boxdel(outline);
    return true;
}

/// Holes may lie over the place where an outline that goes once round begins and ends. It then begins where no hole is.
void beginBesideHoles(zq_face* face, int coordinate, double period) {
    zq_boundary* const outline = zq_outermost(face);
    zq_mmbox whole;
    if (!outline || outline->next == outline || zq_box_get(outline, &whole) != 0) return;
    const double start = whole.min[coordinate], end = whole.max[coordinate];
    const auto near = [](double a, double b) { return std::abs(a - b) <= ZQ_tol_knot; };
    // Only an outline exactly one period wide has ends that can be chosen freely.
    if (!near(end - start, period)) return;
    // If the edges are either sides or lines along the period, the outline looks the same anywhere
    // and is simply moved. Otherwise its ways have to be taken apart.
    bool isRectangle = true;
    zq_for_ring(outline->first, [&](const zq_tedge* edge) {
        zq_mmbox box;
        isRectangle = isRectangle && zq_box_get(edge->pedge, &box) == 0 &&
                      (near(box.min[!coordinate], box.max[!coordinate]) || near(box.max[coordinate], start) ||
                       near(box.min[coordinate], end));
    });

    std::vector<std::pair<double, double>> taken;
    bool reachesOver = false;
    zq_for_ring(face->outer, [&](zq_boundary* hole) {
        zq_mmbox box;
        if (hole == outline || zq_box_get(hole, &box) != 0) return;
        const double from = box.min[coordinate], to = box.max[coordinate];
        reachesOver |= from < start - ZQ_tol_knot || to > end + ZQ_tol_knot;
        // Brings the beginning of the hole into the first period. With start 0 and period 1, a
        // hole from -0.2 to 0.1 counts as 0.8 to 1.1.
        const double low = from - std::floor((from - start) / period) * period;
        taken.emplace_back(low, low + to - from);
    });
    if (!reachesOver) return;
    std::ranges::sort(taken);
    // What reaches beyond the end covers the beginning too: 1.1 becomes 0.1. With a second hole
    // from 0.5 to 0.6, the gaps are 0.4 and 0.2 wide, and the outline begins in the middle of the
    // wider one, at 0.3.
    double reach = std::ranges::max(taken, {}, &std::pair<double, double>::second).second - period;
    double widest = ZQ_tol_knot, begin = start;
    for (const auto& [low, high] : taken) {
        if (low - reach > widest) widest = low - reach, begin = (low + reach) / 2;
        reach = std::max(reach, high);
    }
    // No gap was wider than the tolerance, so there is no better place.
    if (begin == start) return;
    // The gap may have been found before the start: a single hole from 1.2 to 1.5 gives -0.15,
    // which becomes 0.85.
    begin -= std::floor((begin - start) / period) * period;
    if (isRectangle)
        moveAlong(outline, coordinate, begin - start);
    else if (!beginAt(outline, coordinate, start, period, begin))
        return;
    // The holes follow into the period that now begins at the new place. From 0.3 on, the hole
    // from -0.2 to 0.1 moves to 0.8 to 1.1.
    zq_for_ring(face->outer, [&](zq_boundary* hole) {
        zq_mmbox box;
        if (hole == outline || zq_box_get(hole, &box) != 0) return;
        moveAlong(hole, coordinate, -std::floor((box.min[coordinate] - begin) / period) * period);
    });
    zq_face_join_seams(face, ZQ_tol_dist);
    zq_boxdel(face);
}

/// Both sides of a seam, or of a cut, are one edge: they run against each other along the same stretch of a line.
void joinSides(const std::vector<zq_face*>& parts, const nurbs::UvDomain& domain) {
    struct Side {
        zq_tedge* edge;
        double at, from, to;
        int line;
        double middle() const { return (from + to) / 2; }
    };
    const auto near = [](double a, double b) { return std::abs(a - b) <= ZQ_tol_knot; };
    for (const int across : {0, 1}) {
        std::vector<Side> sides;
        const auto add = [&](zq_tedge* edge) {
            zq_mmbox box;
            if (edge->twin || zq_box_get(edge->pedge, &box) != 0 || !near(box.min[across], box.max[across]))
                return;
            // The end of a closed direction counts as its start, so that edges on both sides of
            // the seam get onto the same line.
            const bool isSeam = domain.closes(across) && near(box.min[across], domain.end(across));
            const double from = coordinateAt(edge, End::Start, !across),
                         to = coordinateAt(edge, End::Finish, !across);
            if (!near(from, to) && !zq_q_te_sing(edge))
                sides.push_back({edge, isSeam ? domain.start(across) : box.min[across], from, to, 0});
        };
        for (zq_face* part : parts)
            for (const Edges& loop : loopsOf(part)) std::ranges::for_each(loop, add);

        // Lines are numbered first, because places that differ by a rounding error would otherwise
        // keep edges apart that belong together. Within a line, the middles then bring the two
        // partners next to each other.
        std::ranges::sort(sides, {}, &Side::at);
        for (size_t i = 1; i < sides.size(); ++i)
            sides[i].line = sides[i - 1].line + !near(sides[i - 1].at, sides[i].at);
        std::ranges::sort(sides, {}, [](const Side& side) { return std::pair(side.line, side.middle()); });
        for (size_t i = 1; i < sides.size(); ++i) {
            const Side &a = sides[i - 1], &b = sides[i];
            if (!a.edge->twin && a.line == b.line && near(a.from, b.to) && near(a.to, b.from))
                a.edge->twin = b.edge;
        }
    }
}

/// The face and those that a cut has put behind it.
std::vector<zq_face*> facesFrom(zq_face* face, int count) {
    // Goes by the order in the ring, so nothing else may have been put between the parts.
    std::vector<zq_face*> faces;
    for (; count > 0; --count, face = face->next) faces.push_back(face);
    return faces;
}

}  // namespace

int MO_face_split_along_line(zq_face* face, int direction, double t) {
    if (direction < 1 || direction > 2 || !std::isfinite(t) || !hasBoundary(face)) return 0;
    const int count = Cut(face, direction == 2, t).make();
    // Boxes and what is known of the boundaries' course have to be found again for the new loops.
    if (count > 1)
        for (zq_face* part : facesFrom(face, count)) {
            zq_for_ring(part->outer, [](zq_boundary* boundary) {
                zq_boxdel(boundary);
                zq_set_bnd_mono(boundary);
            });
        }
    return count;
}

int MO_face_detach_periodic(zq_face* face) {
    if (!face || !face->surface) return 0;
    if (!face->outer) return 1;
    const nurbs::UvDomain domain(*face->surface);
    // This has to come before the region is measured, as it can move outlines and holes.
    int count = 1;
    for (const bool v : {false, true})
        if (domain.closes(v)) beginBesideHoles(face, v, domain.size(v));
    const nurbs::Region region(face);
    for (const bool v : {false, true}) {
        constexpr double kMostRounds = 100;  // nobody means more
        const double start = domain.start(v), period = domain.size(v);
        // Moved inwards by the tolerance, so that a face that just ends on a seam isn't cut there.
        // In a domain from 0 to 1, a face from -0.3 to 0.6 is cut at 0 only, and one from 0 to 1
        // not at all.
        const double low = region.min()[v] + ZQ_tol_knot, high = region.max()[v] - ZQ_tol_knot;
        // Written as a negation, so that a width that is not a number is passed over as well.
        if (!domain.closes(v) || !(high - low < kMostRounds * period)) continue;
        // The parts are listed anew for each seam, since the last one may have added some. A part
        // that can't be cut answers 0 and counts as one that stays whole.
        for (double seam = start + std::ceil((low - start) / period) * period; seam < high; seam += period)
            for (zq_face* part : facesFrom(face, count))
                count += std::max(MO_face_split_along_line(part, v ? 2 : 1, seam), 1) - 1;
        for (zq_face* part : facesFrom(face, count)) moveIntoDomain(part, v, start, period);
    }
    // Only after the parts have been moved do the edges lie on the domain's sides, where their
    // partners are looked for.
    if (domain.closesAnywhere()) joinSides(facesFrom(face, count), domain);
    return count;
}

void MO_face_own_surface(zq_face* face) {
    if (!face || !face->surface) return;
    // The copy is made before the face lets go of the surface that it shared.
    zq_surface* whole = std::exchange(face->surface, zq_srf_copy(face->surface));
    zq_db_srf(&whole);
    zq_face_sub_trim(face);
    // What held for the whole surface at its poles and in its form need not hold for the piece
    // that is left.
    zq_set_poleuv(face->surface);
    zq_set_formuv(face->surface);
}

bool MO_face_split_single_boundaries(zq_face* face) {
    bool isSplit = false;
    if (!face) return false;
    for (const Edges& loop : loopsOf(face)) {
        double range[2];
        // Divided in the middle of its parameters: a range from 2 to 6 gives 4. Loops of more
        // edges stay as they are.
        if (loop.size() == 1 && zq_domain(loop[0]->pedge, range) == 0)
            isSplit |= zq_te_divide(loop[0], (range[0] + range[1]) / 2) != nullptr;
    }
    return isSplit;
}
