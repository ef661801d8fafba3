/*
 * Builds the surfaces that close a shell between its two sides. run() turns the free edges that
 * still have an offset into Walls and records in m_ends where they run into a crease.
 * closeCorners() then pairs these ends, which can shorten a Wall and adds small patches to
 * m_narrow. The long walls are fitted only after that, because wallAlong() reads the shortened
 * shares. Places on either side come from pointOn(), which turns a share of an edge into a point;
 * with a one-sided offset, side 1 is the original surface.
 */
#include "shapes/offsets/shell_walls.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <utility>

#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/segments.h"
#include "shapes/patchworks/continuing_surfaces.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

using Uv = std::array<double, 2>;

// Indices into the layout's loops and into the stretches of that loop. The reaches are indexed by
// the same pair.
struct EdgeNumber {
    size_t loop, stretch;
};

struct Wall {
    EdgeNumber edge;
    double from[2] = {0, 0}, to[2] = {1, 1};  ///< the shares between which it stands, on both sides

    // Exact comparison is enough: the shares keep these literal values until closeStep() writes
    // another one.
    bool isWhole() const { return from[0] == 0 && from[1] == 0 && to[0] == 1 && to[1] == 1; }
};

/// Where a free edge runs into a crease.
struct WallEnd {
    // An index, not a pointer, because m_walls still grows while ends are being recorded.
    size_t wall;
    EdgeNumber crease;
    EdgeReach reach[2] = {};  ///< of the crease, on both sides
    bool isLast;              ///< of its edge
    Point corner = {};
    Point at[2] = {};        ///< on both sides
    Point atCrease[2] = {};  ///< where that begins. Edges that run on along the crease have a step there
};

// Holds references to all its inputs, so these must outlive it. Meant for a single run(), which
// fills m_walls and m_ends and moves the contents of m_narrow out.
class ShellWalls {
 public:
    ShellWalls(const ShellLayout& layout, const ShellOffset& offset,
               const std::array<std::vector<ShellPiece>, 2>& sides,
               const std::array<ShellReaches, 2>& reaches)
        : m_layout(layout),
          m_loops(layout.loops()),
          m_offset(offset),
          m_sides(sides),
          m_reaches(reaches),
          m_count(offset.isTwoSided ? 2 : 1),
          m_apart(std::max(2 * offset.tolerance, offset.gap)) {
        // Side 0 lies at plus the distance and side 1, if there is one, at minus the distance.
        for (int side = 0; side < m_count; ++side)
            m_edges.push_back(layout.edgesAt(side ? -offset.distance : offset.distance));
    }

    std::vector<ShellWall> run() {
        for (size_t i = 0; i < m_loops.size(); ++i)
            for (size_t k = 0; k < m_loops[i].stretches.size(); ++k) {
                // An edge lost on either made side gets no wall of its own. The second reaches are
                // read only when there are two sides.
                const bool isLost = m_reaches[0][i][k].isLost || (m_count > 1 && m_reaches[1][i][k].isLost);
                const bool isFree = m_loops[i].stretches[k].kind == EdgeStretch::Free;
                if ((isFree || isOpenTip({i, k})) && !isLost) addEdge({i, k});
            }
        // Needs the ends of all edges, since it counts how many meet at a corner, and has to come
        // before wallAlong(), since it may change the shares of a Wall.
        closeCorners();
        // These look up the corners in m_ends, so they too have to wait until every edge has been
        // added.
        for (const EdgeStretch& edge : m_layout.spentEdges()) closeSpent(edge);
        for (const ShellLoop& loop : m_loops)
            for (const EdgeStretch& edge : loop.stretches)
                if (edge.kind == EdgeStretch::Free && !m_sides[0][edge.piece].made.surface) closeSpent(edge);
        std::vector<ZqOwned<zq_surface>> along;
        std::vector<ShellWall::Foot> feet;
        // A foot is added only together with its surface, so both lists keep the same indices.
        // Edges whose wall could not be fitted drop out of both.
        for (const Wall& wall : m_walls)
            if (ZqOwned<zq_surface> its = wallAlong(wall))
                along.push_back(std::move(its)), feet.push_back(footOn(stretchOf(wall.edge)));
        // Joining can merge several walls into one. partOf tells for each wall that went in which
        // one it became, so a joined wall collects the feet of all its parts.
        std::vector<size_t> partOf;
        along = MS_join_continuing(std::move(along), m_offset.tolerance, JoinedEdges::StayApart, nullptr,
                                   &partOf);
        std::vector<ShellWall> made;
        for (ZqOwned<zq_surface>& wall : along) made.push_back({std::move(wall), {}});
        for (size_t i = 0; i < feet.size(); ++i) made[partOf[i]].feet.push_back(feet[i]);
        // Corner patches are appended after the joining and so stay separate surfaces.
        std::ranges::move(m_narrow, std::back_inserter(made));
        return made;
    }

 private:
    const EdgeStretch& stretchOf(EdgeNumber edge) const { return m_loops[edge.loop].stretches[edge.stretch]; }
    // Names the part an edge belongs to and takes the middle of the stretch, on the layout's own
    // curve, as its place.
    ShellWall::Foot footOn(const EdgeStretch& edge) const {
        ShellWall::Foot foot{m_layout.pieces()[edge.piece].part, {}};
        double uv[2];
        edge.curve.at(std::midpoint(edge.from, edge.to), uv, foot.place.data());
        return foot;
    }
    ShellWall::Foot cornerOf(const WallEnd& end) const {
        return {m_layout.pieces()[stretchOf(end.crease).piece].part, end.corner};
    }

    // A side that was not made is the original surface, which has no reach of its own, so it gets
    // a default one.
    EdgeReach reachOn(EdgeNumber edge, int side) const {
        return side < m_count ? m_reaches[side][edge.loop][edge.stretch] : EdgeReach{};
    }
    /// A share of what it is on a side.
    bool pointOn(EdgeNumber edge, int side, double share, double* point) const {
        // The share runs over the reach on that side, not over the stretch itself: with a reach
        // from -0.25 to 1, share 0.2 is the stretch's own start. Where the side was not made, the
        // original surface is evaluated with the edges of side 0. False if there is no surface, no
        // parameters or no point.
        const EdgeStretch& stretch = stretchOf(edge);
        const bool isMade = side < m_count;
        const zq_surface* surface = isMade ? m_sides[side][stretch.piece].made.surface.get()
                                           : m_layout.pieces()[stretch.piece].shape.surface.get();
        const EdgeReach reach = reachOn(edge, side);
        if (!surface) return false;
        const auto uv = m_edges[side % m_count].at(stretch, std::lerp(reach.from, reach.to, share));
        return uv && zq_eval_srf_0((*uv)[0], (*uv)[1], surface, point) == 0;
    }

    /// Between free edges, one place of the surface has become an edge.
    bool isOpenTip(EdgeNumber edge) const {
        // Asks whether a pole between two free edges has been pulled open by the offset: its two
        // ends on side 0 are then further apart than m_apart. Such a gap needs a wall just like a
        // free edge does.
        const std::vector<EdgeStretch>& all = m_loops[edge.loop].stretches;
        const size_t count = all.size();
        if (all[edge.stretch].kind != EdgeStretch::Pole ||
            all[(edge.stretch + 1) % count].kind != EdgeStretch::Free ||
            all[(edge.stretch + count - 1) % count].kind != EdgeStretch::Free)
            return false;
        Point from, to;
        return pointOn(edge, 0, 0, from.data()) && pointOn(edge, 0, 1, to.data()) &&
               distance(from, to) > m_apart;
    }

    // Adds the whole edge as a Wall and looks at the stretches before and after it. Only where
    // such a neighbour is a crease is a WallEnd recorded.
    void addEdge(EdgeNumber edge) {
        m_walls.push_back({edge});
        const EdgeStretch& stretch = stretchOf(edge);
        const size_t all = m_loops[edge.loop].stretches.size();
        for (const bool isLast : {false, true}) {
            // Adding all - 1 steps back without going below zero: of 4 stretches, the one before
            // number 0 is (0 + 3) % 4 = 3.
            const EdgeNumber beside{edge.loop, (edge.stretch + (isLast ? 1 : all - 1)) % all};
            if (stretchOf(beside).kind != EdgeStretch::Sharp) continue;
            WallEnd end{.wall = m_walls.size() - 1, .crease = beside, .isLast = isLast};
            for (int side = 0; side < m_count; ++side)
                end.reach[side] = m_reaches[side][beside.loop][beside.stretch];
            Uv uv;
            bool isKnown = stretch.curve.at(isLast ? stretch.to : stretch.from, uv.data(), end.corner.data());
            for (const int side : {0, 1}) {
                // isLast serves as the share here, 0 for the start of the edge and 1 for its end.
                isKnown = isKnown && pointOn(edge, side, isLast, end.at[side].data());
                end.atCrease[side] = end.at[side];
                // The crease touches this edge with its opposite end: one that follows begins
                // here, one that precedes ends here. On a side that was not made atCrease stays
                // equal to at, so no step is seen there.
                if (side < m_count)
                    isKnown = isKnown && pointOn(beside, side, !isLast, end.atCrease[side].data());
            }
            // An end with an unknown place is left out, and closeCorners() and closeSpent() will
            // not find it.
            if (isKnown) m_ends.push_back(end);
        }
    }

    // ---- Corners

    bool areTogether(const WallEnd& a, const WallEnd& b) const {
        return distance(a.corner, b.corner) <= m_offset.gap;
    }
    void closeCorners() {
        // Each pair is visited once, with j below i. The count includes the end itself, so 2 means
        // exactly these two meet.
        for (size_t i = 0; i < m_ends.size(); ++i)
            for (size_t j = 0; j < i; ++j) {
                if (!areTogether(m_ends[i], m_ends[j])) continue;
                // Of several sheets it can't be told which ones go together.
                if (std::ranges::count_if(
                        m_ends, [&](const WallEnd& its) { return areTogether(m_ends[i], its); }) != 2)
                    continue;
                // Puts the wall that ends at the corner first and the one that begins there
                // second; i + j - last is the index of the other one.
                const size_t last = m_ends[i].isLast ? i : j;
                closeCorner(m_ends[last], m_ends[i + j - last]);
            }
    }

    // Takes copies, because closeStep() moves the places in `at` to the crease and the recorded
    // ends must keep theirs for closeSpent().
    void closeCorner(WallEnd a, WallEnd b) {
        // On one side this wall reaches further, on the other one that: in between they come together.
        auto [onA, onB] = nearestPlaces(a.at, b.at);
        // Lines that miss each other by no more than the tolerance are made to share the point
        // halfway, so that the patches on both sides meet there.
        if (distance(onA, onB) <= m_offset.tolerance) onA = onB = onA + (onB - onA) / 2;
        // Steps come first: they may close the corner entirely, and otherwise slitWall() has to
        // start from the places closeStep() has moved to the crease.
        for (const auto& [own, other] : {std::pair(&a, &b), {&b, &a}})
            if (closeStep(*own, *other, own == &a ? onA : onB)) return;
        for (const int side : {0, 1})
            if (ZqOwned<zq_surface> wall = slitWall(a, b, onA, onB, side))
                m_narrow.push_back({std::move(wall), {cornerOf(a)}});
    }

    /// A panel stands on a part of another one's edge, and the offset of that has a step at either end of it. On the inner side the panel's
    /// own wall comes out of the step, and stands on that. True where nothing else is left to close.
    bool closeStep(WallEnd& own, const WallEnd& other, const Point& foot) {
        const auto hasStep = [&](int side) { return distance(own.at[side], own.atCrease[side]) > m_apart; };
        for (const int side : {0, 1})
            if (const auto share = hasStep(side) ? shareOverStep(own, other, side) : std::nullopt) {
                // The other wall stops at the step on the opposite side. This changes the stored
                // Wall, which wallAlong() fits later; the patch below fills what the shortening
                // leaves open.
                Wall& wall = m_walls[other.wall];
                (other.isLast ? wall.to : wall.from)[1 - side] = *share;
                Point out;
                if (pointOn(wall.edge, 1 - side, *share, out.data()))
                    addNarrow(own, own.at[side], out, own.at[1 - side], other.at[1 - side]);
                return true;
            }
        for (const int side : {0, 1}) {
            if (!hasStep(side)) continue;
            // Passing the foot twice lets the patch shrink to a point there, a triangle between
            // the step and the place where both walls come together.
            addNarrow(own, own.at[side], own.atCrease[side], foot, foot);
            // From here on the wall counts as ending at the crease, which is where slitWall() has
            // to join it.
            own.at[side] = own.atCrease[side];
        }
        return false;
    }

    /// Where the other wall's edge, on the other side, crosses the line of a step. None where it leads away from that.
    std::optional<double> shareOverStep(const WallEnd& own, const WallEnd& other, int side) const {
        const EdgeNumber edge = m_walls[other.wall].edge;
        // Counts shares from the corner, whichever end of the other edge lies there.
        const auto onEdge = [&](double share, double* point) {
            return pointOn(edge, 1 - side, other.isLast ? 1 - share : share, point);
        };
        // Only the part of the way at right angles to the step matters. `up` is where the other
        // edge leads from the corner, and `high` how far the step lies in that direction. Zero or
        // less means the edge leads away from the step or is there already.
        const Point &from = other.at[1 - side], &onStep = own.at[side];
        Vector along = own.atCrease[side] - onStep;
        Point inside;
        if (!along.normalize() || !onEdge(kSome, inside.data())) return {};
        const auto across = [&](const Vector& way) { return way - along * dot(way, along); };
        Vector up = across(inside - from);
        if (!up.normalize()) return {};
        const double high = dot(onStep - from, up);
        if (high <= m_offset.tolerance) return {};
        // For a straight edge of length 10 that leaves at right angles to a step 2 higher, this
        // finds 0.2. The place found must also lie within m_apart of the step's line, or the edge
        // passes beside it.
        const auto share = shareAt(from + up * high, from, onEdge);
        Point there;
        if (!share || !onEdge(*share, there.data()) || across(there - onStep).length() > m_apart) return {};
        // Turns the share back into the edge's own direction: 0.2 from the corner is 0.8 if the
        // corner is its last end.
        return other.isLast ? 1 - *share : *share;
    }

    /// Between the lines from a to b and from c to d.
    void addNarrow(const WallEnd& end, const Point& a, const Point& b, const Point& c, const Point& d) {
        // Where both lines are no longer than m_apart, the gap is within what corners may be off,
        // and no patch is made.
        if (std::max(distance(a, b), distance(c, d)) > m_apart)
            m_narrow.push_back(
                {ZqOwned<zq_surface>(zq_srf_bilin(a.data(), c.data(), b.data(), d.data())), {cornerOf(end)}});
    }

    /// Of two lines.
    static std::pair<Point, Point> nearestPlaces(const Point (&a)[2], const Point (&b)[2]) {
        // Solves for the shares at which the lines through both pairs come nearest, counted from
        // side 1. For a from (0,0,0) to (2,0,0) and b from (1,-1,1) to (1,3,1), the shares are
        // 32/64 = 0.5 and 16/64 = 0.25, which gives (1,0,0) and (1,0,1).
        const Vector u = a[0] - a[1], v = b[0] - b[1], w = a[1] - b[1];
        const double uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), det = uu * vv - uv * uv;
        // Each share is clamped by itself, so both places stay between the two sides. Parallel
        // lines have a det of zero and take the places on side 1.
        const auto share = [&](double value) { return det > 0 ? std::clamp(value / det, 0., 1.) : 0; };
        return {a[1] + u * share(uv * dot(v, w) - vv * dot(u, w)),
                b[1] + v * share(uu * dot(v, w) - uv * dot(u, w))};
    }

    /// From where both walls come together to the crease of the side.
    ZqOwned<zq_surface> slitWall(const WallEnd& a, const WallEnd& b, const Point& onA, const Point& onB,
                                 int side) const {
        // Nothing to fill if the walls already meet on this side, or if they come together right
        // at it.
        const double high = std::max(distance(onA, a.at[side]), distance(onB, b.at[side]));
        if (distance(a.at[side], b.at[side]) <= m_apart || high <= m_offset.tolerance) return nullptr;
        // The face that reaches further has the crease between them.
        const auto isFurther = [&](const WallEnd& end, const WallEnd& other) {
            // A point just inside the crease shows which way it sets off. If that is towards the
            // other wall, this crease bounds the slit.
            Point inside;
            return pointOn(end.crease, side, end.isLast ? kSome : 1 - kSome, inside.data()) &&
                   dot(inside - end.at[side], other.at[side] - end.at[side]) > 0;
        };
        const bool isA = isFurther(a, b);
        if (!isA && !isFurther(b, a)) return nullptr;
        const WallEnd &longer = isA ? a : b, &shorter = isA ? b : a;
        // Counts from the corner: the crease after a last end starts there, the one before a first
        // end finishes there.
        const auto onCrease = [&](double share, double* point) {
            return pointOn(longer.crease, side, longer.isLast ? share : 1 - share, point);
        };
        // None if the crease ends before the shorter wall. The slit is then bounded by the
        // straight line between both places.
        const std::optional<double> reach = shareAt(shorter.at[side], longer.at[side], onCrease);

        const ZqOwned<zq_spline> section(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1)),
            line(zq_bs_line_2pt(a.at[side].data(), b.at[side].data()));
        zq_bs_chv_ln01(line.get());
        // Parameter 0 lies at wall a and 1 at wall b. Each section goes from the line between the
        // two nearest places to the crease, whose share runs backwards when b is the longer wall.
        Sections sections{.section = *section, .at = [&](double t, double* points) {
                              const Point foot = onA + (onB - onA) * t;
                              const Point straight = a.at[side] + (b.at[side] - a.at[side]) * t;
                              std::copy_n(foot.data(), 3, points),
                                  std::copy_n(straight.data(), 3, points + 3);
                              return !reach || onCrease(*reach * (isA ? t : 1 - t), points + 3);
                          }};
        sections.rail = line.get();
        SectionFit wall = fitSections(sections, {.gap = m_offset.tolerance}, 1);
        // The straight line was only a guess for the crease. The fit is kept if it stays within
        // the tolerance; otherwise it is repeated without the rail.
        if (!reach || (wall.surface && wall.deviation <= m_offset.tolerance)) return std::move(wall.surface);
        sections.rail = nullptr;
        // Beyond its own end a crease goes straight on.
        for (const double end : {0., 1.}) {
            const EdgeReach& its = longer.reach[side];
            // Finds where the crease's own ends fall within the slit, as the direction may change
            // there. With a reach from -0.25 to 1, its start is at 0.25 / 1.25 = 0.2; if the slit
            // takes up 0.5 of the crease, the joint is at 0.4, or at 0.6 when b is the longer
            // wall.
            const double there = (end - its.from) / (its.to - its.from),
                         away = longer.isLast ? there : 1 - there;
            if (away > 0 && away < *reach) sections.joints.push_back(isA ? away / *reach : 1 - away / *reach);
        }
        // The ends are visited from 0 to 1, which is the reverse order in the slit where the
        // crease is counted backwards.
        std::ranges::sort(sections.joints);
        return fitSections(sections, {.gap = m_offset.tolerance}).surface;
    }

    /// How far along a crease, which starts at `from`, a place on it is. None where it ends before that.
    template <class OnCrease>
    static std::optional<double> shareAt(const Point& place, const Point& from, OnCrease onCrease) {
        // Secant steps towards the plane through the place, at right angles to the way. For a
        // straight edge of length 10 and a place 2 away, the offsets at shares 0 and 0.001 are -4
        // and -3.98, and the next share is 0.2.
        const Vector way = place - from;
        double before = 0, offBefore = -way.length2(), share = 1e-3;
        constexpr int kMostSteps = 30;
        constexpr double kThere = 1e-9;
        for (int i = 0; i < kMostSteps; ++i) {
            Point at;
            if (!onCrease(share, at.data())) return {};
            const double off = dot(at - place, way);
            if (std::abs(off) <= kThere * way.length2()) return share;
            // No progress. This also ends the search on an edge that is too short: the share is
            // clamped to 1 twice and gives the same offset again. It guards the division below,
            // too.
            if (off == offBefore) return {};
            const double next = std::clamp(share - off * (share - before) / (off - offBefore), 0., 1.);
            before = std::exchange(share, next), offBefore = off;
        }
        return {};
    }

    /// The free edge of what has nothing left on the other side leads to the one point where the walls beside it meet.
    void closeSpent(const EdgeStretch& edge) {
        const WallEnd* ends[2] = {};
        for (const int i : {0, 1}) {
            double uv[2];
            Point corner;
            if (!edge.curve.at(i ? edge.to : edge.from, uv, corner.data())) return;
            // Both ends of the edge have to lie at corners already recorded by addEdge(), or it is
            // left open.
            const auto end = std::ranges::find_if(
                m_ends, [&](const WallEnd& its) { return distance(its.corner, corner) <= m_offset.gap; });
            if (end == m_ends.end()) return;
            ends[i] = &*end;
        }
        // Only if the walls beside it meet on side 0 is there a single point to lead to.
        if (distance(ends[0]->at[0], ends[1]->at[0]) > m_apart) return;
        const auto at = [&](double t, double* points) {
            double uv[2];
            // The second end of every section is that one point, so the wall narrows to it.
            std::copy_n(ends[0]->at[0].data(), 3, points + 3);
            return edge.curve.at(std::lerp(edge.from, edge.to, t), uv, points);
        };
        const ZqOwned<zq_spline> line = lineAlong(edge);
        if (ZqOwned<zq_surface> wall = wallThrough(at, line.get(), {}))
            m_narrow.push_back({std::move(wall), {footOn(edge)}});
    }

    // ---- Walls

    /// Through straight sections. `joints`: where their way may bend.
    ZqOwned<zq_surface> wallThrough(std::function<bool(double t, double* points)> at, const zq_spline* rail,
                                    std::vector<double> joints) const {
        const ZqOwned<zq_spline> section(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
        Sections sections{
            .section = *section, .at = std::move(at), .rail = rail, .joints = std::move(joints)};
        sections.leavesJointsExactly = true;  // a ball that rounds the wall's edge would rest on a crease
        const double near = m_offset.tolerance / 2;  // the offset's own edge is off its surface, too
        return fitSections(sections, {.gap = near}).surface;
    }

    ZqOwned<zq_surface> wallAlong(const Wall& wall) const {
        const EdgeStretch& stretch = stretchOf(wall.edge);
        const auto at = [&](int side, double t, double* point) {
            return pointOn(wall.edge, side, std::lerp(wall.from[side], wall.to[side], t), point);
        };
        // A piece that goes on straight beyond its own end may change direction there, so the
        // stretch's ends become joints wherever the reach goes past them.
        const bool mayLeaveBend = m_layout.pieces()[stretch.piece].endsStraight;
        bool leavesBend = false;
        std::vector<double> joints;
        for (const int side : {0, 1}) {
            const EdgeReach reach = reachOn(wall.edge, side);
            std::vector<double> shares = breaksOf(stretch, reach);
            for (const double end : {0., 1.})
                if (mayLeaveBend && reach.from < end && end < reach.to)
                    shares.push_back(end), leavesBend = true;
            for (const double share : shares) {
                // From a share of the stretch to one of the reach, then to the wall's parameter.
                // With a reach from -0.25 to 1 and a wall from 0 to 0.8, the stretch's start is at
                // 0.2 of the reach and at t = 0.25.
                const double on = (share - reach.from) / (reach.to - reach.from),
                             t = (on - wall.from[side]) / (wall.to[side] - wall.from[side]);
                // Both sides often break at the same place. One joint is kept for it, and none at
                // the wall's ends.
                const auto isThere = [=](double other) { return std::abs(other - t) <= ZQ_tol_knot; };
                if (t > ZQ_tol_knot && t < 1 - ZQ_tol_knot && std::ranges::none_of(joints, isThere))
                    joints.push_back(t);
            }
        }
        // The surface's line covers just the stretch itself, so it can guide only a wall that is
        // neither shortened nor led past a bend.
        const ZqOwned<zq_spline> line = wall.isWhole() && !leavesBend ? lineAlong(stretch) : nullptr;
        std::ranges::sort(joints);
        // Side 1 comes first in each section and side 0 second. Swapping them would turn the
        // surface around.
        return wallThrough([&](double t, double* points) { return at(1, t, points) && at(0, t, points + 3); },
                           line.get(), std::move(joints));
    }

    /// The surface's own line, over 0 to 1, where the stretch runs along one. Null elsewhere.
    ZqOwned<zq_spline> lineAlong(const EdgeStretch& stretch) const {
        // Start, middle and end have to share one parameter, and the middle must be halfway in the
        // other. Otherwise places along the line would not match the wall's parameter.
        Uv places[3];
        Point point;
        for (const int i : {0, 1, 2})
            if (!stretch.curve.at(std::lerp(stretch.from, stretch.to, i / 2.), places[i].data(),
                                  point.data()))
                return nullptr;
        const auto& [start, middle, end] = places;
        const zq_surface& surface = *m_layout.pieces()[stretch.piece].shape.surface;
        for (const int constant : {0, 1}) {
            const int along = 1 - constant;
            if (std::abs(start[constant] - end[constant]) > ZQ_tol_knot ||
                std::abs(start[constant] - middle[constant]) > ZQ_tol_knot ||
                std::abs((start[along] + end[along]) / 2 - middle[along]) > ZQ_tol_knot)
                continue;
            const auto [low, high] = std::minmax(start[along], end[along]);
            const ZqOwned<zq_spline> whole(zq_bs_srf_u_v(constant, start[constant], &surface));
            ZqOwned<zq_spline> part(MC_bs_segment(low, high, whole.get()));
            // The segment is cut upwards from low to high, so it is reversed where the stretch
            // runs down.
            if (part && end[along] < start[along]) zq_bs_dir_rev(part.get());
            if (part) zq_bs_chv_ln01(part.get());
            return part;
        }
        return nullptr;
    }

    static constexpr double kSome = 1e-3;  ///< of an edge, inside

    const ShellLayout& m_layout;
    const std::vector<ShellLoop>& m_loops;
    const ShellOffset& m_offset;
    const std::array<std::vector<ShellPiece>, 2>& m_sides;
    const std::array<ShellReaches, 2>& m_reaches;
    const int m_count;
    /// Each side of a corner may be off by the tolerance, and edges that meet may be as far apart as the gap.
    const double m_apart;
    std::vector<OffsetEdges> m_edges;
    std::vector<Wall> m_walls;
    std::vector<WallEnd> m_ends;
    std::vector<ShellWall> m_narrow;  ///< at corners
};

}  // namespace

std::vector<ShellWall> MS_shell_walls(const ShellLayout& layout, const ShellOffset& offset,
                                      const std::array<std::vector<ShellPiece>, 2>& sides,
                                      const std::array<ShellReaches, 2>& reaches) {
    return ShellWalls(layout, offset, sides, reaches).run();
}
