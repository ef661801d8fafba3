// Whoever walks along a part of a curve, and turns left wherever he can, goes round one region.
#include "shapes/regions/uv_net.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/groups.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/uv_domain.h"

using uvnet::distance;
using uvnet::Point;
using uvnet::pointAt;

namespace {

using Spline = ZqOwned<zq_spline>;

// Splits the curves that cut a face into parts between common places, walks round each region
// these enclose, and builds one face per outline. `add` comes first for each cutter and fills
// `m_places`, `m_parts` and `m_between`; `faces` then sorts the ways at each place, walks them
// into `m_loops` and builds from those. Cutters that are boundaries have to be added before the
// others, since a curve that runs along one is only matched with parts already there. Parts,
// places and loops refer to each other by index, so `m_leaving` and `m_loops` are worthless once
// parts have been erased, until `sortWays` and `walk` have run again.
class Net {
 public:
    Net(const zq_face& face, double tolerance, std::vector<UvOverlap>& overlaps)
        : m_face(face),
          m_domain(*face.surface),
          m_region(face.outer),
          m_tolerance(tolerance),
          m_overlaps(overlaps) {}

    // Cuts the curve at its meetings and hands over each piece. The cutter's own list changes: the
    // end of the curve is added and the list is sorted. With meetings 0.5 and 0.5 on a curve from
    // 0 to 1, the second 0.5 is passed over, and the parts are 0 to 0.5 and 0.5 to 1.
    void add(UvCutter& cutter) {
        const zq_spline& curve = *cutter.curve;
        std::vector<double>& cuts = cutter.meetings;
        cuts.push_back(curve.end());
        std::ranges::sort(cuts);
        const double least = ZQ_tol_knot * std::min(1., curve.end() - curve.start());
        // Where a meeting has been led to another point, that point counts instead of the one on
        // the curve. The parameter must be exactly the one noted in `ledTo`, as it is compared
        // without tolerance.
        const auto placeOf = [&](double t) {
            const auto led = std::ranges::find(cutter.ledTo, t, [](const auto& its) { return its.first; });
            return led != cutter.ledTo.end() ? led->second : pointAt(curve, t);
        };
        double from = curve.start();
        for (double to : cuts) {
            // A cut just before the end becomes the end itself, so no sliver is left over, and the
            // true end that follows is then skipped as a duplicate.
            if (to > curve.end() - least) to = curve.end();
            if (to - from <= least) continue;
            const Point start = placeOf(from), end = placeOf(to), middle = middleOf(curve, from, to);
            const bool isShort =
                distance(start, end) <= m_tolerance && distance(start, middle) <= m_tolerance;
            // `from` stays where it was, so the next part takes this short piece in and no gap
            // opens. At the end of the curve there is no next part, and the piece is left out.
            if (isShort && to < curve.end()) continue;
            if (!isShort) addPart(Spline(zq_bs_trim(from, to, &curve)), start, end, middle, cutter);
            from = to;
        }
    }

    // An empty answer means that the boundaries don't close or that no loop runs
    // counter-clockwise. Call it once, after the last `add`: erasing parts makes the indices in
    // `m_between` stale.
    std::vector<zq_face*> faces() {
        std::erase_if(m_parts, [](const Part& part) { return !part.curve; });
        // What has the same region on both sides doesn't cut it.
        const auto isIdle = [](const Part& part) { return !part.isBoundary && part.loop[0] == part.loop[1]; };
        // Taking away an idle part joins what its neighbours lead to and shifts the indices, so
        // everything is sorted and walked again. The last round erases nothing, which is why the
        // loops that `build` reads still fit the parts.
        do {
            sortWays();
            if (!walk()) return {};
        } while (std::erase_if(m_parts, isIdle) > 0);
        return build();
    }

 private:
    // A piece of a cutter between two places, with no cut in between. `loop` and `edges` are both
    // indexed by direction, 0 along the curve and 1 against it; for a boundary, entry 1 stays
    // unset.
    struct Part {
        Spline curve;
        int ends[2];
        bool isBoundary;
        // 0 where no drawn curve lies here, and negative where a curve on a seam runs against the
        // boundary part that took it over.
        int number;
        double tolerance;
        int loop[2] = {-1, -1};  ///< that goes along it, and that comes back
        zq_tedge* edges[2] = {};
    };
    /// One way along a part: forwards (0) or back (1).
    struct Way {
        int part = -1;
        bool back = false;
        bool operator==(const Way&) const = default;
    };
    struct Loop {
        std::vector<Way> ways;
        zq_boundary* boundary = nullptr;
        // Signed: positive for a loop that runs counter-clockwise, an outline, and otherwise a
        // hole.
        double area = 0;
    };

    /// A place between the ends, where the curve may rest.
    Point middleOf(const zq_spline& curve, double from, double to) const {
        // A curve that comes back to its start halfway has nothing to tell at 0.5, so 0.25 and
        // further shares are tried until one lies clear of both ends. If none does, the plain
        // middle has to do.
        const Point start = pointAt(curve, from), end = pointAt(curve, to);
        for (const double share : {0.5, 0.25, 0.75, 0.125, 0.875}) {
            const Point middle = pointAt(curve, std::lerp(from, to, share));
            if (distance(start, middle) > m_tolerance && distance(middle, end) > m_tolerance) return middle;
        }
        return pointAt(curve, (from + to) / 2);
    }

    void addPart(Spline curve, const Point& start, const Point& end, const Point& middle,
                 const UvCutter& cutter) {
        if (!curve) return;
        const int from = placeAt(start), to = placeAt(end);
        // Ends in one place alone don't make a part void, since a closed curve has them too; its
        // middle must also be near.
        if (from == to && distance(start, middle) <= 4 * m_tolerance) return;  // all of it is one place
        if (!cutter.isBoundary) {
            if (Part* const other = partBelow(from, to, middle)) {
                // Number 0 marks what wasn't drawn, and such a part overlaps nothing worth
                // telling. Two parts of the same curve aren't noted either.
                const bool areDrawn = other->number != 0 && cutter.number != 0;  // else one closes a gap
                if (!other->isBoundary && areDrawn && other->number != cutter.number)
                    noteOverlap(*other, *curve, cutter.number);
                // Either way the curve isn't added a second time: the part already there stands
                // for both.
                return markSeam(*other, *curve, from, cutter);
            }
            // The middle decides whether the part lies in the face, because its ends often lie on
            // the boundary itself, where the answer could go either way.
            if (!m_region.contains(middle[0], middle[1], 0)) return;
        } else if (Part* const other = partBelow(from, to, middle); other && other->ends[0] == to) {
            // Nothing lies between them, as next to the place where two boundaries touch.
            other->curve.reset();
            // The emptied part keeps its slot, so that the indices in `m_between` still hold.
            // `partBelow` passes it over, and `faces` erases it.
            return;
        }
        endAt(*curve, from, to);
        // The size before the push is the index of the new part. Pushing may move all parts, so no
        // pointer from `partBelow` may be used after it.
        m_between[key(from, to)].push_back(static_cast<int>(m_parts.size()));
        m_parts.push_back({std::move(curve), {from, to}, cutter.isBoundary, cutter.number, cutter.tolerance});
    }

    /// All parts of a place end there exactly. What is led there from beside it keeps its direction.
    void endAt(zq_spline& curve, int from, int to) const {
        const int last = curve.cvCount() - 1;
        for (const int which : {0, 1}) {
            double *cv = curve.cv(which ? last : 0), *next = curve.cv(which ? last - 1 : 1);
            const double weight = curve.weightOf(cv);
            const Point &place = m_places[which ? to : from], before = {cv[0] / weight, cv[1] / weight};
            // Moving the neighbouring control point by the same offset keeps the first leg of the
            // control polygon, and with it the tangent. Coordinates are stored times their weight:
            // for an offset of 0.1 and weight 2, the stored value changes by 0.2. With only three
            // control points both ends would share that neighbour, so it is left alone.
            if (last > 2 && distance(before, place) > 2 * m_tolerance)
                for (const int c : {0, 1}) next[c] += (place[c] - before[c]) * curve.weightOf(next);
            for (const int c : {0, 1}) cv[c] = place[c] * weight;
        }
        // The control points have moved, so a box kept from before no longer fits.
        zq_boxdel(&curve);
    }

    /// Curves may run along each other, or along the boundary.
    Part* partBelow(int from, int to, const Point& middle) {
        // Equal ends aren't enough, as the two halves of a circle share both. The middle must also
        // lie within ten tolerances of the other part. The key ignores direction, so callers
        // compare `ends` themselves.
        const auto others = m_between.find(key(from, to));
        if (others == m_between.end()) return nullptr;
        const auto other = std::ranges::find_if(others->second, [&](int other) {
            double t;
            const double target[3] = {middle[0], middle[1], 0};
            return m_parts[other].curve && zq_cls_pt_bs(m_parts[other].curve.get(), target, &t) &&
                   distance(pointAt(*m_parts[other].curve, t), middle) <= 10 * m_tolerance;
        });
        return other != others->second.end() ? &m_parts[*other] : nullptr;
    }

    void noteOverlap(const Part& part, const zq_spline& along, int number) {
        const zq_spline& its = *part.curve;
        // The quarter points tell the direction, not the ends, which coincide on a closed part. If
        // the part runs from 10 to 20 evenly against the curve, 0.75 lands at 12.5 and 0.25 at
        // 17.5, so it is reversed.
        const auto parameterBeside = [&](double share) {
            const Point at = pointAt(along, std::lerp(along.start(), along.end(), share));
            const double target[3] = {at[0], at[1], 0};
            double t = its.start();
            zq_cls_pt_bs(&its, target, &t);
            return t;
        };
        m_overlaps.push_back({part.number,
                              number,
                              {its.start(), its.end()},
                              {along.start(), along.end()},
                              parameterBeside(0.75) < parameterBeside(0.25)});
    }

    /// The boundary ends the surface, but for a seam, where it goes on: there it is an edge along the curve from now on.
    void markSeam(Part& part, const zq_spline& along, int from, const UvCutter& cutter) const {
        // A boundary part takes over a curve only once: after that its number is no longer 0.
        if (!part.isBoundary || part.number != 0) return;
        const int c = seamBelow(*part.curve);
        if (c < 0) return;
        // The boundary part must keep its direction, as only its forward way is walked. A curve
        // that runs the other way is therefore turned round, and the minus sign in `number`
        // remembers it.
        const bool isAgainst = from != part.ends[0];
        Spline curve(zq_bs_copy(&along));
        if (isAgainst) zq_bs_dir_rev(curve.get());
        for (int i = 0; i < curve->cvCount(); ++i) {
            double* cv = curve->cv(i);
            // The curve may stray from the seam by some tolerances and still have been matched.
            // Setting this coordinate on each control point, times its weight, puts it exactly on
            // the seam.
            cv[c] = m_places[from][c] * curve->weightOf(cv);
        }
        endAt(*curve, part.ends[0], part.ends[1]);
        part.curve = std::move(curve);
        part.number = isAgainst ? -cutter.number : cutter.number;
    }
    /// The coordinate that is constant along it, or -1 where it is none.
    int seamBelow(const zq_spline& curve) const {
        const zq_mmbox& box = *zq_box(&curve);
        for (const int c : {0, 1}) {
            const auto isAt = [&](double side) {
                // Both sides of the box must lie at the same end of the domain, so the curve is
                // flat there. With u closed from 0 to 1, a line at u = 0 answers 0, and one at u =
                // 0.5 answers -1.
                return std::abs(box.min[c] - side) <= ZQ_tol_knot &&
                       std::abs(box.max[c] - side) <= ZQ_tol_knot;
            };
            if (m_domain.closes(c) && (isAt(m_domain.start(c)) || isAt(m_domain.end(c)))) return c;
        }
        return -1;
    }

    static uint64_t key(int a, int b) {
        // The smaller index goes in the upper half, so that (5, 2) and (2, 5) give the same key.
        return static_cast<uint64_t>(std::min(a, b)) << 32 | static_cast<uint32_t>(std::max(a, b));
    }

    /// Points within the tolerance are one place.
    int placeAt(const Point& point) {
        // Cells are wider than the 2 tolerances within which points join, so the cell and its
        // eight neighbours hold each candidate. With tolerance 0.001 a cell is 0.004 wide: 0.0039
        // and 0.0041 fall into different cells and still become one place. Different cells with
        // the same hash do no harm, as the distance is checked.
        const double cell = 4 * m_tolerance;
        const auto cellOf = [cell](double x) { return static_cast<int64_t>(std::floor(x / cell)); };
        const auto hash = [](int64_t i, int64_t j) {
            return static_cast<uint64_t>(i) * 0x9E3779B97F4A7C15ull ^ static_cast<uint64_t>(j);
        };
        const int64_t i = cellOf(point[0]), j = cellOf(point[1]);
        for (const int64_t di : {0, -1, 1})
            for (const int64_t dj : {0, -1, 1}) {
                const auto near = m_cells.find(hash(i + di, j + dj));
                if (near == m_cells.end()) continue;
                for (const int place : near->second)
                    if (distance(m_places[place], point) <= 2 * m_tolerance) return place;
            }
        // The first point fixes the coordinates of the place for good; later ones are drawn to it
        // by `endAt`.
        m_places.push_back(point);
        m_cells[hash(i, j)].push_back(static_cast<int>(m_places.size()) - 1);
        return static_cast<int>(m_places.size()) - 1;
    }

    // ---- Walking

    void sortWays() {
        // Each part leaves its start forwards and its end backwards, so a closed one is listed
        // twice at its place. Two ways have the same cyclic order whichever comes first, so
        // sorting starts at three.
        m_leaving.assign(m_places.size(), {});
        for (size_t i = 0; i < m_parts.size(); ++i)
            for (const bool back : {false, true})
                m_leaving[m_parts[i].ends[back]].push_back({static_cast<int>(i), back});
        for (size_t i = 0; i < m_places.size(); ++i)
            if (m_leaving[i].size() > 2) sortAround(m_places[i], m_leaving[i]);
    }

    /// The ways that leave a place, counter-clockwise: by their tangents, where these tell. Otherwise by the directions in which they
    /// reach a circle around it. Inside the circle none ends, so this is their order however closely they touch at the place itself.
    void sortAround(const Point& place, std::vector<Way>& ways) const {
        if (sortByTangents(place, ways)) return;
        struct Leaving {
            Way way;
            std::vector<Point> points;  // along it, from the place on
            double reach = 0, angle = 0;
        };
        std::vector<Leaving> all;
        for (const Way& way : ways) {
            Leaving& leaving = all.emplace_back(Leaving{way, {}});
            const zq_spline& curve = *m_parts[way.part].curve;
            const int steps = 16 * curve.spans;
            for (int step = 0; step <= steps; ++step) {
                const double share = static_cast<double>(way.back ? steps - step : step) / steps;
                leaving.points.push_back(pointAt(curve, std::lerp(curve.start(), curve.end(), share)));
                leaving.reach = std::max(leaving.reach, distance(leaving.points.back(), place));
            }
        }
        // Half the smallest reach, so that each way gets as far as the circle: reaches of 3, 1 and
        // 2 give a radius of 0.5.
        const double radius = std::ranges::min(all, {}, &Leaving::reach).reach / 2;
        for (Leaving& leaving : all) {
            const Point there = firstAt(radius, place, leaving.way, leaving.points);
            leaving.angle = std::atan2(there[1] - place[1], there[0] - place[0]);
        }
        std::ranges::sort(all, {}, &Leaving::angle);
        std::ranges::transform(all, ways.begin(), &Leaving::way);
    }

    /// False, and no change, where two ways leave in nearly the same direction, or one is too short to have a sure one.
    bool sortByTangents(const Point& place, std::vector<Way>& ways) const {
        constexpr double kApart = 0.01;  // radians
        std::vector<std::pair<double, Way>> all;
        for (const Way& way : ways) {
            const zq_spline& curve = *m_parts[way.part].curve;
            // `endAt` has put the end control point on the place, so the direction to its
            // neighbour is the tangent. Too near a neighbour would let small shifts turn that
            // direction.
            const double* cv = curve.cv(way.back ? curve.cvCount() - 2 : 1);
            const double weight = curve.weightOf(cv);
            const Point next = {cv[0] / weight, cv[1] / weight};
            if (distance(next, place) < 1000 * m_tolerance) return false;
            all.emplace_back(std::atan2(next[1] - place[1], next[0] - place[0]), way);
        }
        std::ranges::sort(all, {}, [](const auto& each) { return each.first; });
        // Starting from the last angle less a full turn compares the first way with the last
        // across the jump at pi. Angles of -3.14 and 3.14 are only about 0.003 apart and give
        // false.
        double before = all.back().first - 2 * std::numbers::pi;
        for (const auto& [angle, way] : all)
            if (angle - std::exchange(before, angle) < kApart) return false;
        std::ranges::transform(all, ways.begin(), [](const auto& each) { return each.second; });
        return true;
    }

    Point firstAt(double radius, const Point& place, Way way, const std::vector<Point>& points) const {
        // Finds the first sample outside the circle, then halves the step before it 40 times.
        // `outside` stays on the far side throughout. Positions count along the way: with 16
        // steps, 3.5 is share 0.21875 forwards and 0.78125 back.
        size_t step = 1;
        while (step + 1 < points.size() && distance(points[step], place) < radius) ++step;
        const zq_spline& curve = *m_parts[way.part].curve;
        const double count = static_cast<double>(points.size() - 1);
        const auto parameter = [&](double at) {
            return std::lerp(curve.start(), curve.end(), way.back ? 1 - at / count : at / count);
        };
        double inside = static_cast<double>(step) - 1, outside = static_cast<double>(step);
        for (int i = 0; i < 40; ++i) {
            const double middle = (inside + outside) / 2;
            (distance(pointAt(curve, parameter(middle)), place) < radius ? inside : outside) = middle;
        }
        return pointAt(curve, parameter(outside));
    }

    // The region lies on the left of a boundary's forward way, so nothing is ever walked on its
    // other side.
    bool isOpen(Way way) const { return !way.back || !m_parts[way.part].isBoundary; }

    /// The next way with the same region on its left: the first one clockwise from where this one came in.
    std::optional<Way> after(Way way) const {
        // A forward way arrives at `ends[1]`, one back at `ends[0]`. From there the list is read
        // backwards: with ways a, b, c and arrival along a, it tries c, then b, and last a itself,
        // which turns round at a dead end. Nothing is left only where none of them is open.
        const std::vector<Way>& ways = m_leaving[m_parts[way.part].ends[!way.back]];
        const size_t came = std::ranges::find(ways, Way{way.part, !way.back}) - ways.begin();
        for (size_t i = 1; i <= ways.size(); ++i) {
            const Way next = ways[(came + ways.size() - i) % ways.size()];
            if (isOpen(next)) return next;
        }
        return {};
    }

    /// False when boundaries don't close. They come first: whoever meets one of their ways again has come from outside, along a curve
    /// that touches them there, and that curve goes.
    bool walk() {
        for (;;) {
            const std::optional<Loop> stray = walkOnce();
            if (!stray) return true;
            const size_t before = m_parts.size();
            std::vector<bool> goes(before, false);
            // Only curves go, never boundaries. If the stray way held none, nothing would change
            // in another round, so the answer is false. Otherwise each round has fewer parts, and
            // the loop ends.
            for (const Way& way : stray->ways) goes[way.part] = !m_parts[way.part].isBoundary;
            size_t number = 0;
            // The predicate sees the parts in order, and the counter, held by reference, keeps
            // step with them.
            std::erase_if(m_parts, [&](const Part&) { return goes[number++]; });
            if (m_parts.size() == before) return false;
            sortWays();
        }
    }

    /// The way round that ends in another one, if there is one.
    std::optional<Loop> walkOnce() {
        m_loops.clear();
        for (Part& part : m_parts) part.loop[0] = part.loop[1] = -1;
        for (size_t i = 0; i < m_parts.size(); ++i)
            for (const bool back : {false, true}) {
                const Way first{static_cast<int>(i), back};
                if (!isOpen(first) || m_parts[i].loop[back] >= 0) continue;
                const int number = static_cast<int>(m_loops.size());
                Loop loop;
                std::optional<Way> way = first;
                do {
                    int& its = m_parts[way->part].loop[way->back];
                    // The way already belongs to a loop, and it isn't the one this round began
                    // with, so this round can't close. `m_loops` is then incomplete, and `walk`
                    // starts over or gives up.
                    if (its >= 0) return loop;
                    its = number;
                    loop.ways.push_back(*way);
                    way = after(*way);
                } while (way && *way != first);
                if (!way) return loop;
                m_loops.push_back(std::move(loop));
            }
        return {};
    }

    // ---- Faces

    zq_tedge* newEdge(Way way) {
        Part& part = m_parts[way.part];
        zq_spline* curve = zq_bs_copy(part.curve.get());
        if (way.back) zq_bs_dir_rev(curve);
        // The edge that goes the other way along the same part is passed as partner. It is null
        // for the first of the two to be built, and for a boundary.
        zq_tedge* edge = zq_bld_te(nullptr, nullptr, nullptr, nullptr, 0, 0, 0, 0, zq_crv_bs(curve),
                                   part.tolerance, part.edges[!way.back]);
        // The sign tells whether the edge runs with the drawn curve. A seam part whose number is
        // -7 gives its forward edge the mark -7.
        edge->mark = way.back ? -part.number : part.number;
        return part.edges[way.back] = edge;
    }

    void buildBoundary(Loop& loop) {
        std::vector<zq_tedge*> edges;
        for (const Way& way : loop.ways) edges.push_back(newEdge(way));
        for (size_t i = 0; i < edges.size(); ++i) {
            // The remainder closes the ring; a loop of a single edge follows itself.
            zq_tedge* next = edges[(i + 1) % edges.size()];
            edges[i]->next = next;
            next->prev = edges[i];
        }
        loop.boundary = zq_bld_bnd(nullptr, nullptr, nullptr, 0, edges[0]);
        // The polygon of some samples is enough to tell which loop lies inside which.
        for (const Way& way : loop.ways) {
            const zq_spline& curve = *m_parts[way.part].curve;
            const int steps = 8 * curve.spans;
            Point from = pointAt(curve, way.back ? curve.end() : curve.start());
            for (int i = 1; i <= steps; ++i) {
                const double share = static_cast<double>(i) / steps;
                const Point to =
                    pointAt(curve, std::lerp(curve.start(), curve.end(), way.back ? 1 - share : share));
                // Each chord adds the signed area of its triangle with the origin.
                // Counter-clockwise round the unit square these are 0, 0.5, 0.5 and 0, which makes
                // 1; the other way round it is -1.
                loop.area += (from[0] * to[1] - from[1] * to[0]) / 2;
                from = to;
            }
        }
    }

    /// Which places hang together.
    qx::Groups<int> groups() const {
        qx::Groups<int> groups(m_places.size());
        for (const Part& part : m_parts) groups.join(part.ends[0], part.ends[1]);
        return groups;
    }

    std::vector<zq_face*> build() {
        for (Loop& loop : m_loops) buildBoundary(loop);
        std::vector<zq_face*> faces;
        std::vector<const Loop*> outlines;
        for (Loop& loop : m_loops)
            if (loop.area > 0) outlines.push_back(&loop);
        // With the smallest first, the first outline found around a hole is also the innermost.
        std::ranges::sort(outlines, {}, &Loop::area);
        std::vector<nurbs::Region> insides;
        std::vector<zq_mmbox> boxes;
        for (const Loop* outline : outlines) {
            insides.emplace_back(outline->boundary);
            boxes.push_back(*zq_box(outline->boundary));
            faces.push_back(
                zq_bld_face(nullptr, nullptr, nullptr, m_face.surface, m_face.flipNormal, m_face.type));
            adopt(faces.back(), outline->boundary);
        }
        // A hole belongs to the smallest outline around it; those that it touches lie on its other side.
        qx::Groups<int> places = groups();
        // One part is enough, as a loop hangs together. Two regions side by side give two outlines
        // and one clockwise loop around both; all three share a group, so that loop can't become a
        // hole in either.
        const auto groupOf = [&](const Loop& loop) { return places.of(m_parts[loop.ways[0].part].ends[0]); };
        for (const Loop& loop : m_loops) {
            if (loop.area > 0) continue;
            const Point& place = m_places[m_parts[loop.ways[0].part].ends[0]];
            size_t i = 0;
            const auto isAround = [&](size_t o) {
                const zq_mmbox& box = boxes[o];
                return place[0] >= box.min[0] && place[0] <= box.max[0] && place[1] >= box.min[1] &&
                       place[1] <= box.max[1] && groupOf(*outlines[o]) != groupOf(loop) &&
                       insides[o].contains(place[0], place[1], 0);
            };
            while (i < outlines.size() && !isAround(i)) ++i;
            if (i < outlines.size()) {
                adopt(faces[i], loop.boundary);
                continue;
            }
            // No outline holds this loop, so no face will own its boundary, and it is deleted
            // here.
            zq_boundary* stray = loop.boundary;
            zq_delete(&stray);
        }
        return faces;
    }

    static void adopt(zq_face* face, zq_boundary* boundary) {
        // Each outline is adopted as its face is made, before any hole is joined to the same ring.
        zq_join_ring(face->outer, boundary);
        boundary->face = face;
        zq_set_bnd_mono(boundary);
    }

    const zq_face& m_face;
    const nurbs::UvDomain m_domain;
    const nurbs::Region m_region;  ///< without its repetitions on a closed surface
    const double m_tolerance;
    std::vector<UvOverlap>& m_overlaps;
    std::vector<Point> m_places;
    // `m_cells` lists places by the hash of their cell, `m_between` parts by the key of their two
    // ends.
    std::unordered_map<uint64_t, std::vector<int>> m_cells, m_between;
    std::vector<Part> m_parts;
    std::vector<std::vector<Way>> m_leaving;
    std::vector<Loop> m_loops;
};

}  // namespace

// Cutters are added in the order given, boundaries first. Their meetings are changed on the way,
// and overlaps are appended to what the list already holds, even where the answer is empty.
std::vector<zq_face*> MO_uv_net_faces(const zq_face& face, std::vector<UvCutter>& cutters, double tolerance,
                                      std::vector<UvOverlap>& overlaps) {
    Net net(face, tolerance, overlaps);
    for (UvCutter& cutter : cutters) net.add(cutter);
    return net.faces();
}
