// Polygons with their corners on a small grid run along each other, fold back and pass one place many times. What they
// have in common follows from whole numbers.
#include <gtest/gtest.h>

#include <sstream>

#include "../nurbs/meeting_fixtures.h"
#include "nurbs/meeting/intersect.h"
#include "rounds.h"

namespace {

// Works out in nearly exact arithmetic where two polygons, or one and itself, meet, and holds the
// intersector's hits against it. makePolygon() draws corners, curveOf() makes a curve of them, and
// Truth computes the expected places and overlaps edge by edge. compare() strikes out each
// expected meeting that a hit agrees with; hits without a partner are invented, and what remains
// is missed. Both sides speak in parameters that count edges, so 2.5 is the middle of the third
// edge.
struct Corner {
    int x, y;
    bool operator==(const Corner&) const = default;
};
using Polygon = std::vector<Corner>;

constexpr double kExact = 1e-9, kTolerance = 1e-6;

/// From (t, s) to (t1, s1), which are the same for a place.
struct Meeting {
    double t, s, t1, s1;
    bool isOverlap = false;
};

/// A polygon's parameters count its edges. On the joint of a closed one they have two values.
struct Joint {
    explicit Joint(const Polygon& p) : edges(p.size() - 1), isClosed(p.front() == p.back()) {}
    bool isSame(double a, double b, double exact) const {
        // On a closed polygon of 4 edges, 0 and 4 are the same corner and differ by just the
        // number of edges.
        return std::abs(a - b) <= exact || (isClosed && std::abs(std::abs(a - b) - edges) <= exact);
    }
    double edges;
    bool isClosed;
};

class Truth {
 public:
    // Overlaps go straight into found, while places are gathered first and sifted once the
    // overlaps of all edges are known.
    Truth(const Polygon& a, const Polygon& b, bool isSelf) : m_a(a), m_b(b), m_isSelf(isSelf) {
        std::vector<Meeting> places;
        // On itself, starting at i + 1 takes each pair of edges once and no edge with itself.
        for (size_t i = 0; i + 1 < a.size(); ++i)
            for (size_t j = isSelf ? i + 1 : 0; j + 1 < b.size(); ++j) meetEdges(a, b, i, j, places);
        // Sifting has to come before joinOverlaps(). Joining removes the ends at inner corners,
        // and places found there would then look new.
        std::vector<Meeting> left;
        for (const Meeting& place : places)
            if (!isKnown(place, left)) left.push_back(place);
        joinOverlaps();
        found.insert(found.end(), left.begin(), left.end());
    }

    /// Whether they tell the same; on itself a curve may have the two sides of its joint the other way round.
    bool agree(const Meeting& a, const Meeting& b, double exact) const {
        if (a.isOverlap != b.isOverlap) return false;
        // Overlaps have to match end for end, without regard to joints or to swapped sides.
        if (a.isOverlap)
            return std::abs(a.t - b.t) <= exact && std::abs(a.t1 - b.t1) <= exact &&
                   std::abs(a.s - b.s) <= exact && std::abs(a.s1 - b.s1) <= exact;
        return (m_a.isSame(a.t, b.t, exact) && m_b.isSame(a.s, b.s, exact)) ||
               (m_isSelf && m_a.isSame(a.t, b.s, exact) && m_b.isSame(a.s, b.t, exact));
    }

    std::vector<Meeting> found;

 private:
    // Solves a[i] + t d = b[j] + s e with cross products of whole numbers, so parallel edges are
    // recognised exactly. With d = (2, 0), e = (0, 2) and w = (1, -1) the area is 4, and t and s
    // are both 0.5.
    void meetEdges(const Polygon& a, const Polygon& b, size_t i, size_t j, std::vector<Meeting>& places) {
        const int dx = a[i + 1].x - a[i].x, dy = a[i + 1].y - a[i].y;
        const int ex = b[j + 1].x - b[j].x, ey = b[j + 1].y - b[j].y;
        const int wx = b[j].x - a[i].x, wy = b[j].y - a[i].y;
        const double area = dx * ey - dy * ex;
        if (area != 0) {
            const double t = (wx * ey - wy * ex) / area, s = (wx * dy - wy * dx) / area;
            if (t >= 0 && t <= 1 && s >= 0 && s <= 1) places.push_back({i + t, j + s, i + t, j + s});
        } else if (wx * dy == wy * dx) {
            const double size = dx * dx + dy * dy;
            // Where the other edge starts and ends, measured along this one. For (0,0) to (4,0)
            // and (6,0) to (2,0) that is 1.5 and 0.5; cut to 0..1 they share 0.5 to 1, while s
            // falls from 1 to 0.5. The size can't be zero, since makePolygon() never repeats a
            // corner at once.
            const double start = (wx * dx + wy * dy) / size, end = start + (ex * dx + ey * dy) / size;
            const double from = std::max(0., std::min(start, end)), to = std::min(1., std::max(start, end));
            const auto other = [&](double t) { return j + (t - start) / (end - start); };
            if (from < to)
                found.push_back({i + from, other(from), i + to, other(to), true});
            else if (from == to)
                places.push_back({i + from, other(from), i + from, other(from)});
        }
    }

    /// At a corner of both, four edges find the same; so they do where an overlap ends.
    bool isKnown(const Meeting& place, const std::vector<Meeting>& places) const {
        // Neighbouring edges of one polygon always share their corner, which is no meeting of the
        // curve with itself.
        if (m_isSelf && m_a.isSame(place.t, place.s, kExact)) return true;
        const auto isHere = [&](double t, double s) { return agree(place, {t, s, t, s}, kExact); };
        return std::ranges::any_of(places, [&](const Meeting& m) { return isHere(m.t, m.s); }) ||
               std::ranges::any_of(found,
                                   [&](const Meeting& m) { return isHere(m.t, m.s) || isHere(m.t1, m.s1); });
    }

    /// Edges that follow each other are one overlap, as long as both polygons lead on the same way.
    void joinOverlaps() {
        // Compares plain parameters, so an overlap that runs over the joint of a closed polygon
        // stays in two.
        const auto follows = [](const Meeting& a, const Meeting& b) {
            return std::abs(a.t1 - b.t) < kExact && std::abs(a.s1 - b.s) < kExact &&
                   (a.s < a.s1) == (b.s < b.s1);
        };
        for (size_t i = 0; i < found.size(); ++i)
            for (size_t k = 0; k < found.size(); ++k) {
                if (i == k || !follows(found[i], found[k])) continue;
                found[i].t1 = found[k].t1, found[i].s1 = found[k].s1;
                found.erase(found.begin() + k);
                // Erasing has shifted the indices, so the search starts over: -1 wraps round in
                // size_t and the loop's ++i makes it 0.
                i = -1;
                break;
            }
    }

    const Joint m_a, m_b;
    const bool m_isSelf;
};

Polygon makePolygon(std::mt19937& random) {
    const auto number = [&](int count) { return static_cast<int>(random() % count); };
    const int grid = 3 + number(4), corners = 2 + number(9);
    const bool isAligned = number(2);
    Polygon p{{number(grid), number(grid)}};
    while (static_cast<int>(p.size()) < corners) {
        Corner next{number(grid), number(grid)};
        // Keeps one coordinate of the last corner, so edges run along the grid and often fall on
        // each other.
        if (isAligned) (number(3) ? next.y = p.back().y : next.x = p.back().x);
        if (next != p.back()) p.push_back(next);
    }
    // About a third are closed. With two corners that gives a path there and back, which overlaps
    // itself entirely.
    if (number(3) == 0 && p.back() != p[0]) p.push_back(p[0]);
    return p;
}

// Corner i has to lie at parameter i, or Truth's numbers wouldn't fit the curve's.
Curve curveOf(const Polygon& p) {
    const int edges = static_cast<int>(p.size()) - 1;
    zq_spline* s = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, edges, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i <= edges; ++i) s->cv(i)[0] = p[i].x, s->cv(i)[1] = p[i].y;
    return Curve(zq_crv_bs(s));
}

std::ostream& operator<<(std::ostream& out, const Polygon& p) {
    for (const Corner& c : p) out << " " << c.x << "," << c.y;
    return out;
}
std::ostream& operator<<(std::ostream& out, const Meeting& m) {
    return out << (m.isOverlap ? " overlap " : " place ") << m.t << " to " << m.t1 << " | " << m.s << " to "
               << m.s1;
}

/// What differs; empty when all is told, and nothing else.
std::string compare(const Polygon& a, const Polygon& b, bool isSelf) {
    const Curve first = curveOf(a), second = curveOf(b);
    const auto header = zq_bld_ccxh_eps(first.get(), second.get(), kTolerance);
    std::ostringstream out;
    if ((isSelf ? zq_x_crv_self(header.get()) : zq_x_crv_crv_eps(header.get())) != 0) out << " unfinished";
    Truth truth(a, b, isSelf);
    for (const zq_ccxd& hit : header->hits) {
        // A place repeats its start as its end, as Truth writes it.
        const Meeting told{hit.t1, hit.t2, hit.overlap ? hit.end1 : hit.t1, hit.overlap ? hit.end2 : hit.t2,
                           hit.overlap};
        const auto known = std::ranges::find_if(
            truth.found, [&](const Meeting& m) { return truth.agree(m, told, 8 * kTolerance); });
        // A match is used up, so the same meeting told twice counts as invented the second time.
        if (known == truth.found.end())
            out << "\n    invented" << told;
        else
            truth.found.erase(known);
    }
    for (const Meeting& missed : truth.found) out << "\n    missed" << missed;
    return out.str();
}

TEST(GridPolygons, WithEachOtherAndThemselves) {
    int wrong = 0;
    std::ostringstream failures;
    for (int round = 0; round < rounds(1000); ++round) {
        std::mt19937 random(round);
        const Polygon a = makePolygon(random), b = makePolygon(random);
        const struct {
            const Polygon &first, &second;
            bool isSelf;
        } pairs[] = {{a, b, false}, {b, a, false}, {a, a, true}};
        for (const auto& [first, second, isSelf] : pairs) {
            const std::string difference = compare(first, second, isSelf);
            // Each wrong pair counts, but only the first ten are described.
            if (difference.empty() || ++wrong > 10) continue;
            failures << "\n  round " << round << (isSelf ? " itself" : "") << ":" << first << " with"
                     << second << difference;
        }
    }
    EXPECT_EQ(wrong, 0) << failures.str();
}

}  // namespace
