/*
 * Works on triangles that hang together, given as points and triples of their numbers: it follows
 * their borders, finds four corners on an outline, and cuts a tube open from end to end. Borders
 * come from the mesh as closed rings, sorted by length; the outline is the first of them, and the
 * ends of a tube are the first two. Corners and seams are looked for on an outline that the caller
 * passes in, by distances along it and across it. Cutting adds points and renumbers corners of
 * triangles, so an outline taken before the cut no longer fits the part.
 */
#include "shapes/scans/scan_outline.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <queue>
#include <span>
#include <unordered_map>

#include "base/linear/points.h"
#include "meshes/flat.h"
#include "nurbs/numbers/median.h"

using qxGeom::Triangle;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// A closed border: the last vertex is joined to the first, and the length includes that edge.
// Vertices are numbers of points in the part.
struct Ring {
    std::vector<int32_t> vertices;
    double length = 0;
};
/// The longest one first.
std::vector<Ring> ringsOf(const ScanPart& part) {
    // The mesh gets as many vertices as there are points, but not their places: borders follow
    // from the numbers in the triangles, and lengths are measured on the part itself.
    qxGeom::CompactMesh mesh;
    mesh.vertices.resize(part.points.size());
    mesh.triangles = part.triangles;
    std::vector<Ring> rings;
    for (std::vector<int32_t>& vertices : qxGeom::meshBoundaries(mesh)) {
        // Starts with the edge that closes the ring, from its last vertex to its first; the loop
        // adds the others.
        double length = distance(part.points[vertices.back()], part.points[vertices[0]]);
        for (size_t i = 1; i < vertices.size(); ++i)
            length += distance(part.points[vertices[i]], part.points[vertices[i - 1]]);
        rings.push_back({std::move(vertices), length});
    }
    std::ranges::sort(rings, std::greater(), &Ring::length);
    return rings;
}

}  // namespace

// A part without a border, such as a closed shell, has an empty outline. Shorter rings, such as
// those round holes, are dropped.
std::vector<int32_t> MS_scan_outline(const ScanPart& part) {
    std::vector<Ring> rings = ringsOf(part);
    return rings.empty() ? std::vector<int32_t>() : std::move(rings.front().vertices);
}

// ---- Corners

namespace {

// A cosine of 0.9 allows for a bend of about 26 degrees. Where a step has no direction because its
// points coincide, the answer is no.
bool isStraightOn(const Point& from, const Point& through, const Point& to) {
    constexpr double kStraight = 0.9;  // a cosine
    Vector in = through - from, out = to - through;
    return in.normalize() && out.normalize() && dot(in, out) > kStraight;
}

/// An outline by the way along it, past its strays: to these it leads out and back. To an acute corner both sides lead as they run.
class OutlineWays {
 public:
    // Goes round once and visits the first vertex again at the end, so that the last way is the
    // length of the whole round. Places are taken modulo the number of vertices, so the outline
    // must not be empty.
    OutlineWays(const ScanPart& part, const std::vector<int32_t>& outline) {
        const size_t count = outline.size();
        const auto at = [&](size_t i) { return part.points[outline[i % count]]; };
        for (size_t i = 0; i <= count; ++i) {
            const double there = distance(at(i + count - 1), at(i)), back = distance(at(i), at(i + 1));
            // A stray's neighbours are nearer to each other than the mean of the two steps to it:
            // with steps of 1 and 1, nearer than 1, which is an angle below 60 degrees. An acute
            // corner looks the same, but there the outline runs straight for two steps on both
            // sides, which clears it.
            m_isStray.push_back(distance(at(i + count - 1), at(i + 1)) < (there + back) / 2 &&
                                !(isStraightOn(at(i + count - 2), at(i + count - 1), at(i)) &&
                                  isStraightOn(at(i), at(i + 1), at(i + 2))));
            // The first vertex and its repetition stay even if they are strays: ways have to begin
            // at 0 and to close.
            if (!m_isStray.back() || i == 0 || i == count) {
                m_ways.push_back(m_ways.empty() ? 0 : m_ways.back() + distance(at(i), m_points.back()));
                m_points.push_back(at(i));
            }
            // A stray gets the way of the last point that was kept, so ways don't grow on the trip
            // out and back.
            m_wayTo.push_back(m_ways.back());
        }
    }
    double length() const { return m_ways.back(); }
    double wayTo(size_t i) const { return m_wayTo[i]; }
    bool isStray(size_t i) const { return m_isStray[i]; }

    // The median of each coordinate at seven places, in the middles of seven equal parts: from 0
    // to 7 these are 0.5, 1.5 and so on to 6.5. Up to three places that are far off can't carry it
    // away, as they would a mean. Both ends may lie outside of the round, since pointAt wraps
    // them.
    Point middleOf(double from, double to) const {
        constexpr int kPlaces = 7;
        double places[3][kPlaces];
        for (int i = 0; i < kPlaces; ++i) {
            const Point at = pointAt(std::lerp(from, to, (i + 0.5) / kPlaces));
            for (int c = 0; c < 3; ++c) places[c][i] = at[c];
        }
        Point middle;
        for (int c = 0; c < 3; ++c) middle[c] = nurbs::median(places[c]);
        return middle;
    }

 private:
    // Ways wrap round the outline: on a length of 10, -0.5 becomes 9.5.
    Point pointAt(double way) const {
        way -= length() * std::floor(way / length());
        // The end of the piece that holds the way. At least the first point and its repetition are
        // there, so the clamp has a valid range, and it also catches a way that rounding has put
        // on the very end.
        const size_t i =
            std::clamp<size_t>(std::ranges::upper_bound(m_ways, way) - m_ways.begin(), 1, m_ways.size() - 1);
        const double step = m_ways[i] - m_ways[i - 1];
        // Points that coincide make a piece without length, which must not be divided by.
        return step > 0 ? m_points[i - 1] + (m_points[i] - m_points[i - 1]) * ((way - m_ways[i - 1]) / step)
                        : m_points[i];
    }
    // The points that were kept, with the first one again at the end. The ways in m_ways belong to
    // these; m_wayTo and m_isStray have an entry for each vertex of the outline, and one more for
    // the return to the first.
    std::vector<Point> m_points;
    std::vector<double> m_ways, m_wayTo;  ///< to these points, and to all
    std::vector<char> m_isStray;
};

/// Where the outline turns, if that is in four places: a window on both sides tells.
std::optional<std::array<size_t, 4>> sharpCorners(const ScanPart& part, const std::vector<int32_t>& outline,
                                                  const OutlineWays& ways, double window) {
    // About 40 degrees.
    constexpr double kSharp = 0.7;  // radians
    const double length = ways.length();
    std::vector<double> turns(outline.size());
    for (size_t i = 0; i < outline.size(); ++i) {
        const double at = ways.wayTo(i);
        // Each direction leads from the middle of one half window to that of the next: with a
        // window of 10 at way 50, from 40..45 to 45..50 before it, and from 50..55 to 55..60 after
        // it. Where one of them has no length, the turn stays 0.
        Vector in = ways.middleOf(at - window / 2, at) - ways.middleOf(at - window, at - window / 2),
               out = ways.middleOf(at + window / 2, at + window) - ways.middleOf(at, at + window / 2);
        if (in.normalize() && out.normalize()) turns[i] = std::acos(std::clamp(dot(in, out), -1., 1.));
    }
    // The shorter way round: on a length of 100, places at 5 and 95 are 10 apart.
    const auto apart = [&](size_t i, size_t k) {
        const double way = std::abs(ways.wayTo(i) - ways.wayTo(k));
        return std::min(way, length - way);
    };
    // Around a corner all see it: it is what reaches out furthest.
    const auto tipAt = [&](size_t place) {
        // The cross product is the distance from the line between both sides times the length of
        // that line, which is the same for all candidates, so it needs no division. If nothing
        // reaches out, the place itself is the tip.
        const double at = ways.wayTo(place);
        const Point from = ways.middleOf(at - window, at - window / 2),
                    to = ways.middleOf(at + window / 2, at + window);
        size_t tip = place;
        double most = 0;
        for (size_t i = 0; i < outline.size(); ++i) {
            if (ways.isStray(i) || apart(i, place) > window / 2) continue;
            const double out = cross(part.points[outline[i]] - from, to - from).length();
            if (out > most) most = out, tip = i;
        }
        return tip;
    };
    std::array<size_t, 4> corners;
    // Takes the sharpest turn that is left, then blots out what lies within two windows of it, as
    // that sees the same corner. Tips lie within half a window of their turns, so two of them
    // can't fall together. A fifth sharp turn means that there aren't four corners, just as a lack
    // of the fourth does.
    for (size_t found = 0;; ++found) {
        const size_t sharpest = std::ranges::max_element(turns) - turns.begin();
        if (turns[sharpest] < kSharp) {
            if (found != 4) return {};
            // They were found by sharpness, but the caller gets them in the outline's order.
            std::ranges::sort(corners);
            return corners;
        }
        if (found == 4) return {};
        corners[found] = tipAt(sharpest);
        for (size_t i = 0; i < outline.size(); ++i)
            if (apart(i, sharpest) < 2 * window) turns[i] = 0;
    }
}

}  // namespace

// The widest window that sees four says which: noise turns it least. Strips have corners that lie close together.
std::optional<std::array<size_t, 4>> MS_sharp_corners(const ScanPart& part,
                                                      const std::vector<int32_t>& outline) {
    // Strays and ways don't depend on the window, so one set serves all three.
    const OutlineWays ways(part, outline);
    constexpr size_t kFewest = 4;  // vertices
    // A narrower window needs four vertices on average: a hundredth of the length is tried from
    // about 400 vertices on, a three-hundredth from about 1200. The widest is tried however few
    // there are.
    for (const double share : {1. / 30, 1. / 100, 1. / 300})
        if (share * double(outline.size()) >= kFewest || share == 1. / 30)
            if (const auto corners = sharpCorners(part, outline, ways, share * ways.length())) return corners;
    return {};
}

// ---- Tubes

namespace {

using Edge = std::pair<int32_t, int32_t>;

/// The triangle that runs along each edge between some vertices, by the edge's ends in its order.
std::map<Edge, int32_t> trianglesAlong(const ScanPart& part, std::span<const std::vector<int32_t>> rows) {
    // Triangles that run the same way round pass their common edge in opposite directions, so both
    // keep an entry of their own: {5, 7, 9} is found by 5 to 7, 7 to 9 and 9 to 5.
    std::vector<char> isMeant(part.points.size());
    for (const std::vector<int32_t>& row : rows)
        for (const int32_t v : row) isMeant[v] = 1;
    std::map<Edge, int32_t> along;
    for (size_t i = 0; i < part.triangles.size(); ++i)
        for (int k = 0; k < 3; ++k) {
            const int32_t a = part.triangles[i][k], b = part.triangles[i][(k + 1) % 3];
            if (isMeant[a] && isMeant[b]) along[{a, b}] = int32_t(i);
        }
    return along;
}

/// At the end of a tube the surface leaves all of the ring in one direction, at a hole in all of them.
bool isTubeEnd(const ScanPart& part, const Ring& ring, const std::map<Edge, int32_t>& along) {
    // Adds up, for each edge, the direction across it into its triangle, weighted by the edge's
    // length. Round the end of a straight tube these agree and their sum comes near the ring's
    // length; round a hole in a plane they cancel out to about 0.
    Vector sum;
    const size_t count = ring.vertices.size();
    for (size_t i = 0; i < count; ++i) {
        const int32_t a = ring.vertices[i], b = ring.vertices[(i + 1) % count];
        // The ring may run against its triangles, so both directions are tried.
        auto found = along.find({a, b});
        if (found == along.end()) found = along.find({b, a});
        if (found == along.end()) continue;
        const Triangle& triangle = part.triangles[found->second];
        // The third corner is what remains of the sum: 5 + 7 + 9 - 5 - 7 = 9.
        const int32_t tip = triangle[0] + triangle[1] + triangle[2] - a - b;
        Vector edge = part.points[b] - part.points[a], inwards = part.points[tip] - part.points[a];
        const double length = edge.length();
        if (edge.normalize()) inwards -= edge * dot(edge, inwards);
        if (inwards.normalize()) sum += inwards * length;
    }
    constexpr double kOneWay = 0.7;
    return sum.length() > kOneWay * ring.length;
}

/// Along edges.
std::vector<int32_t> shortestWay(const ScanPart& part, const Ring& from, const Ring& to) {
    // Dijkstra's search, begun from the whole of one ring at once. The first vertex of the other
    // ring that leaves the queue is the nearest, so the path meets each ring in a single vertex.
    // It is traced backwards: its front lies on the ring it leads to, its back on the one it came
    // from. Empty if the rings don't hang together.
    std::vector<std::vector<int32_t>> neighbours(part.points.size());
    for (const Triangle& t : part.triangles)
        for (int k = 0; k < 3; ++k)
            neighbours[t[k]].push_back(t[(k + 1) % 3]), neighbours[t[(k + 1) % 3]].push_back(t[k]);
    std::vector<double> ways(part.points.size(), HUGE_VAL);
    std::vector<int32_t> before(part.points.size(), -1);
    std::vector<char> isGoal(part.points.size());
    for (const int32_t v : to.vertices) isGoal[v] = 1;
    std::priority_queue<std::pair<double, int32_t>, std::vector<std::pair<double, int32_t>>, std::greater<>>
        next;
    for (const int32_t v : from.vertices) ways[v] = 0, next.emplace(0, v);
    while (!next.empty()) {
        const auto [way, v] = next.top();
        next.pop();
        // A shorter way was found after this entry was queued.
        if (way > ways[v]) continue;
        if (isGoal[v]) {
            std::vector<int32_t> path{v};
            while (before[path.back()] >= 0) path.push_back(before[path.back()]);
            return path;
        }
        for (const int32_t other : neighbours[v])
            if (const double there = way + distance(part.points[v], part.points[other]); there < ways[other])
                ways[other] = there, before[other] = v, next.emplace(there, other);
    }
    return {};
}

}  // namespace

std::optional<std::array<int32_t, 4>> MS_open_tube(ScanPart& part) {
    const std::vector<Ring> rings = ringsOf(part);
    constexpr double kAlike = 0.2;  // a cone's ends differ
    // Rings are sorted, so the second is the only other candidate for an end, and any further ones
    // count as holes. Beside a ring of 100, one of 19 is too short.
    if (rings.size() < 2 || rings[1].length < kAlike * rings[0].length) return {};
    const std::vector<int32_t> ends[] = {rings[0].vertices, rings[1].vertices};
    const std::map<Edge, int32_t> besideEnds = trianglesAlong(part, ends);
    if (!isTubeEnd(part, rings[0], besideEnds) || !isTubeEnd(part, rings[1], besideEnds)) return {};
    const std::vector<int32_t> path = shortestWay(part, rings[0], rings[1]);
    // No path, or a vertex that both rings share: there is nothing to cut along.
    if (path.size() < 2) return {};
    const std::map<Edge, int32_t> along = trianglesAlong(part, {&path, 1});

    // What lies to the left of the path gets vertices of its own there.
    std::vector<std::vector<int32_t>> fans(path.size());
    std::unordered_map<int32_t, size_t> places;
    for (size_t i = 0; i < path.size(); ++i) places[path[i]] = i;
    for (size_t i = 0; i < part.triangles.size(); ++i)
        for (int k = 0; k < 3; ++k)
            if (const auto place = places.find(part.triangles[i][k]); place != places.end())
                fans[place->second].push_back(int32_t(i));
    // Corners are replaced while the loop runs, so neighbours are looked up in the triangles as
    // they were: otherwise those at the next place would no longer share their vertices.
    const std::vector<Triangle> uncut = part.triangles;
    const auto isOnPath = [&](int32_t a, int32_t b) {
        const auto first = places.find(a), second = places.find(b);
        return first != places.end() && second != places.end() &&
               std::max(first->second, second->second) - std::min(first->second, second->second) == 1;
    };
    for (size_t i = 0; i < path.size(); ++i) {
        // The last vertex of the path has no edge that leads on, so it takes the one that leads to
        // it: on a path of three, the edges begin at 0, 1 and 1.
        const size_t start = std::min(i, path.size() - 2);
        const auto left = along.find({path[start], path[start + 1]});
        if (left == along.end()) return {};
        // Grows from the triangle on the left round the vertex, through edges that end there. It
        // doesn't step over the path's own edges, which keeps it on one side.
        std::vector<int32_t> mine{left->second};
        for (size_t done = 0; done < mine.size(); ++done)
            for (const int32_t other : fans[i]) {
                if (std::ranges::find(mine, other) != mine.end()) continue;
                const bool isBeside = std::ranges::any_of(std::array{0, 1, 2}, [&](int k) {
                    const int32_t corner = uncut[other][k];
                    const Triangle& t = uncut[mine[done]];
                    return corner != path[i] && !isOnPath(corner, path[i]) &&
                           (t[0] == corner || t[1] == corner || t[2] == corner);
                });
                if (isBeside) mine.push_back(other);
            }
        // Twins are appended in the order of the path, which the answer below relies on.
        const int32_t twin = int32_t(part.points.size());
        part.points.push_back(part.points[path[i]]);
        for (const int32_t t : mine)
            for (int32_t& corner : part.triangles[t])
                if (corner == path[i]) corner = twin;
    }
    // With 100 points and a path of five, the twins are 100 to 104: the answer is the path's
    // front, 100, 104 and the path's back.
    const int32_t count = int32_t(part.points.size()), length = int32_t(path.size());
    return std::array{path.front(), count - length, count - 1, path.back()};
}

// ---- Tubes that are open

namespace {

/// For each place of the outline another one that lies there, -1 for none.
std::vector<int> twinsOn(const ScanPart& part, const std::vector<int32_t>& outline) {
    // A twin lies within a tenth of the usual step. Twins needn't be mutual: each place takes the
    // nearest one it is offered, and it is the caller that checks whether they match.
    const int count = int(outline.size());
    const auto at = [&](int i) { return part.points[outline[(i + count) % count]]; };
    std::vector<double> steps;
    for (int i = 0; i < count; ++i) steps.push_back(distance(at(i), at(i + 1)));
    constexpr double kTogether = 0.1;
    const double reach = kTogether * nurbs::median(steps);
    // Sorted along a direction in which people draw nothing
    const Vector along(0.48, 0.62, 0.62);
    std::vector<std::pair<double, int>> sorted;
    for (int i = 0; i < count; ++i) sorted.emplace_back(dot(Vector(at(i)), along), i);
    std::ranges::sort(sorted);
    std::vector<int> twins(count, -1);
    std::vector<double> nearest(count, reach);
    const auto offer = [&](int i, int other, double off) {
        if (off <= nearest[i]) nearest[i] = off, twins[i] = other;
    };
    for (size_t i = 0; i < sorted.size(); ++i)
        for (size_t k = i + 1; k < sorted.size() && sorted[k].first <= sorted[i].first + reach; ++k) {
            const int a = sorted[i].second, b = sorted[k].second;
            // Neighbours on the outline, also across its end, are joined by an edge and are no
            // twins.
            if (const int apart = std::abs(a - b); apart == 1 || apart == count - 1) continue;
            const double off = distance(at(a), at(b));
            offer(a, b, off), offer(b, a, off);
        }
    return twins;
}

}  // namespace

// Looks for two runs of places with twins, where one runs against the other. With ten places and
// the twins 1-8, 2-7 and 3-6, the runs are 1..3 and 6..8, and the ends are the vertices at 8, 1, 3
// and 6.
std::optional<ScanSeam> MS_find_seam(const ScanPart& part, const std::vector<int32_t>& outline) {
    const std::vector<int> twins = twinsOn(part, outline);
    const int count = int(outline.size());
    const auto next = [=](int i) { return (i + 1) % count; };
    // The cut leads along it twice, there and back.
    std::vector<std::pair<int, int>> runs;
    for (int i = 0; i < count; ++i) {
        // A run begins behind a place without a twin. That place also ends the walk below, and
        // where all places have twins no run begins.
        if (twins[i] < 0 || twins[(i + count - 1) % count] >= 0) continue;
        int last = i;
        while (twins[next(last)] >= 0) {
            // One step forward here has to be one step back on the other side.
            if (next(twins[next(last)]) != twins[last]) return {};
            last = next(last);
        }
        runs.emplace_back(i, last);
    }
    // A single pair that touches is no seam.
    if (runs.size() != 2 || runs[0].first == runs[0].second) return {};
    const auto [first, last] = runs[0];
    if (twins[first] != runs[1].second || twins[last] != runs[1].first) return {};
    ScanSeam seam{{outline[twins[first]], outline[first], outline[last], outline[twins[last]]}, 0};
    // A run may pass the end of the outline, so it is followed by steps, not by comparing places.
    for (int i = first; i != next(last); i = next(i))
        seam.gap = std::max(seam.gap, distance(part.points[outline[i]], part.points[outline[twins[i]]]));
    return seam;
}
