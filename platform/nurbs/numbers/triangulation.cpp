// Points come one by one; sides are flipped until every triangle's circle is empty (Lawson). A fixed edge flips away what it
// crosses, one side after the other (Sloan). Sums of products of whole numbers tell all of it: where doubles leave a doubt,
// 128 bits decide.
#include "nurbs/numbers/triangulation.h"

#include <cmath>
#include <cstdlib>

namespace nurbs {
namespace {

constexpr int next(int i) {
    return i == 2 ? 0 : i + 1;
}
constexpr int prev(int i) {
    return i == 0 ? 2 : i - 1;
}

/// What `locate` says beside a side's number.
constexpr int kWithin = -1, kOnCorner = 3;

enum Flag : unsigned { kFixed = 1, kBorder = 2 };

}  // namespace

Triangulation::Triangulation(size_t expectedPoints) {
    m_points.reserve(expectedPoints + kFirst);
    m_triangleOf.reserve(expectedPoints + kFirst);
    m_triangles.reserve(2 * expectedPoints + 8);
    constexpr int32_t far = 2 * kLimit - 1;
    m_points = {{-far, -far}, {far, -far}, {far, far}, {-far, far}};
    m_triangles.resize(2);
    m_triangleOf = {0, 0, 0, 1};
    setTriangle(0, 0, 1, 2, -1, 1, -1, 0, false);
    setTriangle(1, 0, 2, 3, -1, -1, 0, 0, false);
}

/// Positive when p lies to the left of the way from a to b. Coordinates stay below 2^29, so nothing overflows.
int64_t Triangulation::turn(int a, int b, Point p) const {
    const Point &A = m_points[a], &B = m_points[b];
    return (int64_t{B.x} - A.x) * (int64_t{p.y} - A.y) - (int64_t{B.y} - A.y) * (int64_t{p.x} - A.x);
}

bool Triangulation::inCircle(int a, int b, int c, int d) const {
    const Point &A = m_points[a], &B = m_points[b], &C = m_points[c], &D = m_points[d];
    const int64_t ax = int64_t{A.x} - D.x, ay = int64_t{A.y} - D.y, bx = int64_t{B.x} - D.x,
                  by = int64_t{B.y} - D.y, cx = int64_t{C.x} - D.x, cy = int64_t{C.y} - D.y;
    const int64_t a2 = ax * ax + ay * ay, b2 = bx * bx + by * by, c2 = cx * cx + cy * cy;
    const int64_t bc = bx * cy - by * cx, ca = cx * ay - cy * ax, ab = ax * by - ay * bx;
    const double rough = double(a2) * double(bc) + double(b2) * double(ca) + double(c2) * double(ab);
    const double size = double(a2) * std::abs(double(bc)) + double(b2) * std::abs(double(ca)) +
                        double(c2) * std::abs(double(ab));
    // The factors are exact; only their rounding and the sums' can mislead.
    constexpr double kRounded = 1e-15;  // five roundings of half a last digit each
    if (std::abs(rough) > kRounded * size) return rough > 0;
    return __int128{a2} * bc + __int128{b2} * ca + __int128{c2} * ab > 0;
}

void Triangulation::setTriangle(int t, int a, int b, int c, int na, int nb, int nc, unsigned flags,
                                bool inside) {
    Triangle& triangle = m_triangles[t];
    triangle = {{a, b, c}, {na, nb, nc}, 0, 0, inside};
    for (int i = 0; i < 3; ++i) {
        if (flags >> (2 * i) & kFixed) triangle.fixed |= 1 << i;
        if (flags >> (2 * i) & kBorder) triangle.border |= 1 << i;
    }
    m_triangleOf[a] = m_triangleOf[b] = m_triangleOf[c] = t;
    m_changed.push_back(t);
}

unsigned Triangulation::flagsOf(int t, int side) const {
    const Triangle& triangle = m_triangles[t];
    return (triangle.fixed >> side & 1) * kFixed | (triangle.border >> side & 1) * kBorder;
}

void Triangulation::replaceNeighbour(int t, int from, int to) {
    if (t < 0) return;
    for (int& n : m_triangles[t].neighbour)
        if (n == from) {
            n = to;
            return;
        }
}

/// The side that runs between these two corners, which the triangle has.
int Triangulation::sideOf(int t, int from, int to) const {
    const int* corner = m_triangles[t].corner;
    if (corner[1] == from && corner[2] == to) return 0;
    return corner[2] == from && corner[0] == to ? 1 : 2;
}

int Triangulation::locate(Point p, int start, int* side) const {
    int t = start, came = -1;
    const int limit = 1000 + static_cast<int>(4 * std::sqrt(m_triangles.size()));
    for (int step = 0;; ++step) {
        const Triangle& triangle = m_triangles[t];
        int zero = kWithin, zeros = 0, leave = -1;
        for (int k = 0; k < 3 && leave < 0; ++k) {
            const int i = (k + step) % 3;  // another first side each time: no walk in circles
            if (triangle.neighbour[i] == came && came >= 0) continue;
            const int64_t where = turn(triangle.corner[next(i)], triangle.corner[prev(i)], p);
            if (where < 0 && triangle.neighbour[i] >= 0) leave = i;
        }
        if (leave >= 0 && step < limit) {
            came = t;
            t = triangle.neighbour[leave];
            continue;
        }
        if (leave >= 0) {  // fixed lines can lead the walk astray; then every triangle is asked
            for (t = 0; t < static_cast<int>(m_triangles.size()); ++t) {
                const int* c = m_triangles[t].corner;
                if (turn(c[0], c[1], p) >= 0 && turn(c[1], c[2], p) >= 0 && turn(c[2], c[0], p) >= 0) break;
            }
        }
        const Triangle& found = m_triangles[t];
        for (int i = 0; i < 3; ++i)
            if (turn(found.corner[next(i)], found.corner[prev(i)], p) == 0) zero = i, ++zeros;
        if (zeros == 2)  // the corner that both sides share
            for (int i = 0; i < 3; ++i) {
                const Point& q = m_points[found.corner[i]];
                if (q.x == p.x && q.y == p.y) zero = kOnCorner + i;
            }
        *side = zero;
        return t;
    }
}

int Triangulation::add(Point point, int near) {
    int side;
    const int t = locate(point, m_triangleOf[near], &side);
    if (side >= kOnCorner) return m_triangles[t].corner[side - kOnCorner];
    const int p = static_cast<int>(m_points.size());
    m_points.push_back(point);
    m_triangleOf.push_back(t);
    if (side == kWithin)
        splitTriangle(t, p);
    else
        splitSide(t, side, p);
    legalize();
    return p;
}

void Triangulation::splitTriangle(int t, int p) {
    const Triangle old = m_triangles[t];
    const int u = static_cast<int>(m_triangles.size()), v = u + 1;
    m_triangles.resize(v + 1);
    const int *c = old.corner, *n = old.neighbour;
    const unsigned f0 = flagsOf(t, 0), f1 = flagsOf(t, 1), f2 = flagsOf(t, 2);
    setTriangle(t, p, c[1], c[2], n[0], u, v, f0, old.inside);
    setTriangle(u, p, c[2], c[0], n[1], v, t, f1, old.inside);
    setTriangle(v, p, c[0], c[1], n[2], t, u, f2, old.inside);
    replaceNeighbour(n[1], t, u);
    replaceNeighbour(n[2], t, v);
    m_suspects.insert(m_suspects.end(), {{t, 0}, {u, 0}, {v, 0}});
}

void Triangulation::splitSide(int t, int side, int p) {
    const Triangle old = m_triangles[t];
    const int a = old.corner[side], b = old.corner[next(side)], c = old.corner[prev(side)];
    const int o = old.neighbour[side];
    const unsigned line = flagsOf(t, side), fb = flagsOf(t, next(side)), fc = flagsOf(t, prev(side));
    const int nb = old.neighbour[next(side)], nc = old.neighbour[prev(side)];
    const Triangle across = m_triangles[o];
    const int back = sideOf(o, c, b), d = across.corner[back];
    // Beyond the side the corners run d, c, b.
    const unsigned fc2 = flagsOf(o, next(back)), fb2 = flagsOf(o, prev(back));
    const int nc2 = across.neighbour[next(back)], nb2 = across.neighbour[prev(back)];

    const int u = static_cast<int>(m_triangles.size()), v = u + 1;
    m_triangles.resize(v + 1);
    // t: p a b, u: p c a, o: p d c, v: p b d
    setTriangle(t, p, a, b, nc, v, u, fc | line << 2, old.inside);
    setTriangle(u, p, c, a, nb, t, o, fb | line << 4, old.inside);
    setTriangle(o, p, d, c, nb2, u, v, fb2 | line << 2, across.inside);
    setTriangle(v, p, b, d, nc2, o, t, fc2 | line << 4, across.inside);
    replaceNeighbour(nb, t, u);
    replaceNeighbour(nc2, o, v);
    m_suspects.insert(m_suspects.end(), {{t, 0}, {u, 0}, {o, 0}, {v, 0}});
}

/// Exchanges the diagonal of the two triangles at a side. Afterwards both have the corner opposite to it first.
void Triangulation::flip(int t, int side) {
    const Triangle one = m_triangles[t];
    const int n = one.neighbour[side];
    const Triangle two = m_triangles[n];
    const int a = one.corner[side], p = one.corner[next(side)], q = one.corner[prev(side)];
    const int back = sideOf(n, q, p), d = two.corner[back];
    const int np = one.neighbour[next(side)], nq = one.neighbour[prev(side)];
    const int nq2 = two.neighbour[next(back)], np2 = two.neighbour[prev(back)];
    const unsigned fp = flagsOf(t, next(side)), fq = flagsOf(t, prev(side));
    const unsigned fq2 = flagsOf(n, next(back)), fp2 = flagsOf(n, prev(back));
    setTriangle(t, a, p, d, nq2, n, nq, fq2 | fq << 4, one.inside);
    setTriangle(n, a, d, q, np2, np, t, fp2 | fp << 2, one.inside);
    replaceNeighbour(nq2, n, t);
    replaceNeighbour(np, t, n);
}

/// Flips sides that look towards the new point until every circle is empty.
void Triangulation::legalize() {
    while (!m_suspects.empty()) {
        const auto [t, side] = m_suspects.back();
        m_suspects.pop_back();
        const Triangle& triangle = m_triangles[t];
        const int n = triangle.neighbour[side];
        if (n < 0 || triangle.fixed >> side & 1) continue;
        const int back = sideOf(n, triangle.corner[prev(side)], triangle.corner[next(side)]);
        if (!inCircle(triangle.corner[0], triangle.corner[1], triangle.corner[2],
                      m_triangles[n].corner[back]))
            continue;
        flip(t, side);
        m_suspects.push_back({t, 0});
        m_suspects.push_back({n, 0});
    }
}

/// The triangle to the left of an edge, -1 when there is no such edge.
int Triangulation::triangleWith(int from, int to, int* side) const {
    // Round the point one way and, at the frame's corners, back the other way.
    const int first = m_triangleOf[from];
    for (const bool back : {false, true}) {
        int t = first;
        do {
            const Triangle& triangle = m_triangles[t];
            const int k = triangle.corner[0] == from ? 0 : triangle.corner[1] == from ? 1 : 2;
            if (triangle.corner[next(k)] == to) {
                *side = prev(k);
                return t;
            }
            t = triangle.neighbour[back ? prev(k) : next(k)];
        } while (t != first && t >= 0);
        if (t == first) break;
    }
    return -1;
}

void Triangulation::setFlags(int t, int side, bool border) {
    const int n = m_triangles[t].neighbour[side];
    const int back = sideOf(n, m_triangles[t].corner[prev(side)], m_triangles[t].corner[next(side)]);
    for (const auto& [triangle, i] : {std::pair{t, side}, std::pair{n, back}}) {
        m_triangles[triangle].fixed |= 1 << i;
        if (border) m_triangles[triangle].border ^= 1 << i;
    }
}

Triangulation::Exit Triangulation::exitTowards(int from, Point target) const {
    for (int t = m_triangleOf[from];;) {
        const Triangle& triangle = m_triangles[t];
        const int k = triangle.corner[0] == from ? 0 : triangle.corner[1] == from ? 1 : 2;
        const int right = triangle.corner[next(k)], left = triangle.corner[prev(k)];
        const int64_t ofRight = turn(from, right, target), ofLeft = turn(from, left, target);
        const Point &F = m_points[from], &R = m_points[right];
        const int64_t ahead = (int64_t{R.x} - F.x) * (int64_t{target.x} - F.x) +
                              (int64_t{R.y} - F.y) * (int64_t{target.y} - F.y);
        if (ofRight == 0 && ahead > 0) return {t, k, right};
        if (ofRight > 0 && ofLeft < 0) return {t, k};
        t = triangle.neighbour[next(k)];
    }
}

/// Lists the edges in the way up to the next point on the line, and answers that. At an edge that has to stay the answer is -1, and that
/// edge the last one.
int Triangulation::findCrossed(int from, int to, Exit exit, Edges& crossed) const {
    auto [t, side, end] = exit;
    while (end < 0) {
        const Triangle& triangle = m_triangles[t];
        const int right = triangle.corner[next(side)], left = triangle.corner[prev(side)];
        crossed.push_back({right, left});
        if (triangle.fixed >> side & 1) return -1;
        const int n = triangle.neighbour[side], back = sideOf(n, left, right);
        const int apex = m_triangles[n].corner[back];
        const int64_t where = apex == to ? 0 : turn(from, to, m_points[apex]);
        if (where == 0) end = apex;
        // Corners beyond run apex, left, right: the line leaves between the apex and the one on its other side.
        side = where > 0 ? next(back) : prev(back);
        t = n;
    }
    return end;
}

/// Flips away the edges between two points one by one, those in a corner that is not yet open later. Answers those that have come.
Triangulation::Edges Triangulation::flipAway(int from, int to, Edges& crossed) {
    Edges made;
    for (size_t i = 0; i < crossed.size(); ++i) {
        const auto [p, q] = crossed[i];
        int side;
        const int owner = triangleWith(p, q, &side);
        const int a = m_triangles[owner].corner[side], n = m_triangles[owner].neighbour[side];
        const int d = m_triangles[n].corner[sideOf(n, q, p)];
        if (turn(a, p, m_points[d]) <= 0 || turn(d, q, m_points[a]) <= 0) {
            crossed.push_back({p, q});
            continue;
        }
        flip(owner, side);
        const bool crosses = a != from && a != to && d != from && d != to &&
                             (turn(from, to, m_points[a]) > 0) != (turn(from, to, m_points[d]) > 0);
        (crosses ? crossed : made).push_back({a, d});
    }
    return made;
}

/// Lets these edges, and those that change with them, follow the rule of empty circles as far as fixed ones let them.
void Triangulation::legalize(Edges& edges) {
    for (size_t i = 0; i < edges.size(); ++i) {
        const auto [p, q] = edges[i];
        int side;
        const int owner = triangleWith(p, q, &side);
        if (owner < 0 || m_triangles[owner].fixed >> side & 1) continue;
        const int n = m_triangles[owner].neighbour[side], a = m_triangles[owner].corner[side];
        if (n < 0) continue;
        const int d = m_triangles[n].corner[sideOf(n, q, p)];
        if (!inCircle(a, p, q, d)) continue;
        flip(owner, side);
        edges.insert(edges.end(), {{a, p}, {p, d}, {d, q}, {q, a}});
    }
}

bool Triangulation::fix(int from, int to, bool border, int* crossed, std::vector<int>* passed) {
    while (from != to) {
        int side, end = to;
        Edges inTheWay, made;
        int owner = triangleWith(from, to, &side);
        if (owner < 0) {
            end = findCrossed(from, to, exitTowards(from, m_points[to]), inTheWay);
            if (end < 0) {
                if (crossed) *crossed = inTheWay.back().first;
                return false;
            }
            made = flipAway(from, end, inTheWay);
            owner = triangleWith(from, end, &side);
        }
        setFlags(owner, side, border);
        legalize(made);
        if (passed && end != to) passed->push_back(end);
        from = end;
    }
    return true;
}

bool Triangulation::isFixed(int from, int to) const {
    int side;
    const int owner = triangleWith(from, to, &side);
    return owner >= 0 && m_triangles[owner].fixed >> side & 1;
}

void Triangulation::markInside() {
    std::vector<int> open{m_triangleOf[0]};
    std::vector<bool> seen(m_triangles.size());
    seen[open[0]] = true;
    m_triangles[open[0]].inside = false;
    while (!open.empty()) {
        const int t = open.back();
        open.pop_back();
        const Triangle& triangle = m_triangles[t];
        for (int i = 0; i < 3; ++i) {
            const int n = triangle.neighbour[i];
            if (n < 0 || seen[n]) continue;
            seen[n] = true;
            m_triangles[n].inside = triangle.inside != (triangle.border >> i & 1);
            open.push_back(n);
        }
    }
}

}  // namespace nurbs
