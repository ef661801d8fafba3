// A face as triangles: inside, rectangular cells as large as the bending allows (cells.cpp), each cut into triangles on its
// own; between them and the boundary a strip, triangulated in the parameters (numbers/triangulation.h). Then edges that still
// lie too far from the surface are halved. Corners lie on a lattice of whole numbers, so that neighbours agree to the last bit.
#include "nurbs/triangles/mesh_face.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/triangulation.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/triangles/cells.h"

namespace nurbs {
namespace {

/// The corners of cells, in lattice order, and who lies next to whom on every line of the lattice.
class Corners {
 public:
    struct Key {
        int x, y;
    };
    explicit Corners(const std::vector<Cell>& cells, const Cells& lattice, bool seamU, bool seamV);

    size_t size() const { return m_keys.size(); }
    Key key(int i) const { return m_keys[i]; }
    int of(int x, int y) const {
        const auto found = std::lower_bound(m_packed.begin(), m_packed.end(), pack(x, y));
        return static_cast<int>(found - m_packed.begin());
    }
    const std::array<int, 4>& ofCell(size_t cell) const {
        return m_cells[cell];
    }  ///< counter-clockwise from the lowest

    /// Appends the corners from one to another along a line of the lattice, the last one left out.
    void along(int from, int to, std::vector<int>& out) const;
    /// Whether nothing lies between two corners on a line.
    bool adjacent(int from, int to, bool vertical) const {
        return vertical ? to == from + 1 : m_rank[to] == m_rank[from] + 1;
    }
    int above(int i) const { return i + 1; }
    int rightOf(int i) const { return m_byRow[m_rank[i] + 1]; }

 private:
    static uint64_t pack(int x, int y) { return uint64_t(uint32_t(x)) << 32 | uint32_t(y); }

    std::vector<Key> m_keys;
    std::vector<uint64_t> m_packed;
    std::vector<std::array<int, 4>> m_cells;
    std::vector<int> m_byRow, m_rank;  ///< corner numbers in row order, and each corner's place there
};

/// Sorts by the low 48 bits' digits that differ at all.
void radixSort(std::vector<std::pair<uint64_t, int>>& items) {
    constexpr int kBits = 11, kSize = 1 << kBits;
    uint64_t all = 0;
    for (const auto& item : items) all |= item.first;
    std::vector<std::pair<uint64_t, int>> other(items.size());
    for (int shift = 0; shift < 64; shift += kBits) {
        if ((all >> shift & (kSize - 1)) == 0) continue;
        std::array<int, kSize + 1> start{};
        for (const auto& item : items) ++start[(item.first >> shift & (kSize - 1)) + 1];
        for (int i = 0; i < kSize; ++i) start[i + 1] += start[i];
        for (const auto& item : items) other[start[item.first >> shift & (kSize - 1)]++] = item;
        items.swap(other);
    }
}

Corners::Corners(const std::vector<Cell>& cells, const Cells& lattice, bool seamU, bool seamV) {
    std::vector<std::pair<uint64_t, int>> items;
    items.reserve(4 * cells.size() + 64);
    const int right = lattice.u.size(), top = lattice.v.size();
    for (size_t i = 0; i < cells.size(); ++i) {
        const Cell& c = cells[i];
        const int corners[4][2] = {{c.x0, c.y0}, {c.x1, c.y0}, {c.x1, c.y1}, {c.x0, c.y1}};
        for (int k = 0; k < 4; ++k) {
            const auto [x, y] = corners[k];
            items.push_back({pack(x, y), static_cast<int>(4 * i + k)});
            // What lies on one side of a seam lies on the other one too.
            if (seamU && (x == 0 || x == right)) items.push_back({pack(right - x, y), -1});
            if (seamV && (y == 0 || y == top)) items.push_back({pack(x, top - y), -1});
        }
    }
    radixSort(items);

    m_cells.resize(cells.size());
    for (const auto& [packed, owner] : items) {
        if (m_packed.empty() || m_packed.back() != packed) {
            m_packed.push_back(packed);
            m_keys.push_back({int(packed >> 32), int(packed & 0xffffffff)});
        }
        if (owner >= 0) m_cells[owner / 4][owner % 4] = static_cast<int>(m_keys.size()) - 1;
    }
    items.clear();
    for (size_t i = 0; i < m_keys.size(); ++i)
        items.push_back({pack(m_keys[i].y, m_keys[i].x), static_cast<int>(i)});
    radixSort(items);
    m_rank.resize(m_keys.size());
    for (size_t i = 0; i < items.size(); ++i) {
        m_byRow.push_back(items[i].second);
        m_rank[items[i].second] = static_cast<int>(i);
    }
}

void Corners::along(int from, int to, std::vector<int>& out) const {
    if (m_keys[from].x == m_keys[to].x) {
        for (int i = from; i != to; i += from < to ? 1 : -1) out.push_back(i);
        return;
    }
    const int first = m_rank[from], last = m_rank[to];
    for (int i = first; i != last; i += first < last ? 1 : -1) out.push_back(m_byRow[i]);
}

/// A triangle is folded when its normal and the surface's at a corner have a smaller cosine.
constexpr double kFolded = 0.3;

class FaceMesher {
 public:
    FaceMesher(const zq_surface* surface, const Rectangle& r, const std::vector<BoundaryLoop>& loops,
               const MeshLimits& limits, bool evenly, FaceMesh& mesh)
        : m_surface(surface),
          m_view(*surface),
          m_rectangle(r),
          m_loops(loops),
          m_limits(limits),
          m_evenly(evenly),
          m_mesh(mesh) {}

    MeshStatus run(std::vector<std::pair<int, int>>* finer);

 private:
    MeshVertex vertexAt(double u, double v) const;
    int addVertex(const MeshVertex& vertex);
    int addVertex(double u, double v) { return addVertex(vertexAt(u, v)); }

    /// What a triangle of the strip looks like in space.
    struct Facet {
        const MeshVertex* corner[3];
        double normal[3], twiceArea;
        int longest = -1;  ///< of the sides that aren't fixed
        bool folded = false;
    };
    Facet facetOf(const Triangulation::Triangle& triangle) const;
    int sideToHalve(const Facet& facet, const Bending::Errors& error, unsigned fixedSides) const;
    void findSeams(const Bending& bending);
    void addCorners(const Corners& corners, const Cells& cells);
    void triangulateCells(const Corners& corners, const Cells& cells, const Bending& bending);
    void triangulatePolygon(std::vector<int>& polygon, const Corners& corners, const Bending& bending);
    MeshStatus fillStrip(const Corners& corners, const Bending& bending,
                         std::vector<std::pair<int, int>>* finer);
    void refine(Triangulation& strip, const Bending& bending);
    void addTriangle(int a, int b, int c);

    /// Where a corner of the plain rectangle lies: the first corner that is the same point in space.
    Corners::Key placeOf(Corners::Key k, const Cells& cells) const;

    Triangulation::Point snap(const double* uv) const {
        return {static_cast<int32_t>(std::lround((uv[0] - m_centre[0]) * m_scale[0])),
                static_cast<int32_t>(std::lround((uv[1] - m_centre[1]) * m_scale[1]))};
    }

    const zq_surface* m_surface;
    const SurfaceView m_view;
    const Rectangle m_rectangle;
    const std::vector<BoundaryLoop>& m_loops;
    MeshLimits m_limits;
    const bool m_evenly;
    FaceMesh& m_mesh;
    bool m_seamU = false, m_seamV = false;
    bool m_pole[4] = {};  ///< lowest v, highest u, highest v, lowest u
    double m_centre[2], m_scale[2];
    std::vector<int> m_polygon;
    std::vector<std::pair<int, int>>
        m_owner;                  ///< loop and number of the strip's points that lie on the boundary
    std::vector<int> m_vertexOf;  ///< of the strip's points
    std::vector<bool> m_sideUp, m_sideRight;  ///< edges from a corner that only one cell uses
};

MeshVertex FaceMesher::vertexAt(double u, double v) const {
    MeshVertex vertex;
    double d[9];
    evaluate(m_view, u, v, 1, d);
    zq_V_copy(d, vertex.point, 3);
    zq_V_AxB(d + 3, d + 6, vertex.normal);
    // At a pole one derivative is rounding only, and so is its product with the other.
    const double su = zq_v_len(d + 3, 3) * (m_rectangle.u1 - m_rectangle.u0);
    const double sv = zq_v_len(d + 6, 3) * (m_rectangle.v1 - m_rectangle.v0),
                 area = zq_v_len(vertex.normal, 3);
    const double speeds = zq_v_len(d + 3, 3) * zq_v_len(d + 6, 3);
    constexpr double kPole = 1e-9;      // of the other speed
    constexpr double kParallel = 1e-8;  // the sine of the angle between both
    if (std::min(su, sv) > kPole * std::max(su, sv) && area > kParallel * speeds)
        zq_V_aA(1 / area, vertex.normal, vertex.normal, 3);
    else if (zq_eval2_normal(u, v, m_surface, ZQ_AFTER, vertex.normal) != 0)
        zq_V_set3(0, 0, 1, vertex.normal);
    vertex.uv[0] = u, vertex.uv[1] = v;
    return vertex;
}

int FaceMesher::addVertex(const MeshVertex& vertex) {
    const int i = static_cast<int>(m_mesh.vertices.size());
    m_mesh.vertices.push_back(vertex);
    m_mesh.vertices.back().place = -1 - i;
    return i;
}

/// Which sides of the plain rectangle are one line, and which are one point.
void FaceMesher::findSeams(const Bending& b) {
    const Rectangle& r = m_rectangle;
    const auto together = [&](const std::vector<double>& at, auto place, auto other) {
        for (const double t : at) {
            double p[3], q[3];
            const auto [u, v] = place(t);
            const auto [s, w] = other(t);
            evaluate(m_view, u, v, 0, p), evaluate(m_view, s, w, 0, q);
            // Far from the origin rounding alone is more than the tolerance.
            if (!zq_q_dist(p, q, std::max(ZQ_tol_dist, kRounding * zq_v_len(p, 3)), 3)) return false;
        }
        return true;
    };
    using At = std::pair<double, double>;
    m_pole[0] = together(
        b.u,
        [&](double t) {
            return At{t, r.v0};
        },
        [&](double) {
            return At{r.u0, r.v0};
        });
    m_pole[2] = together(
        b.u,
        [&](double t) {
            return At{t, r.v1};
        },
        [&](double) {
            return At{r.u0, r.v1};
        });
    m_pole[1] = together(
        b.v,
        [&](double t) {
            return At{r.u1, t};
        },
        [&](double) {
            return At{r.u1, r.v0};
        });
    m_pole[3] = together(
        b.v,
        [&](double t) {
            return At{r.u0, t};
        },
        [&](double) {
            return At{r.u0, r.v0};
        });
    m_seamU = together(
        b.v,
        [&](double t) {
            return At{r.u0, t};
        },
        [&](double t) {
            return At{r.u1, t};
        });
    m_seamV = together(
        b.u,
        [&](double t) {
            return At{t, r.v0};
        },
        [&](double t) {
            return At{t, r.v1};
        });
}

Corners::Key FaceMesher::placeOf(Corners::Key k, const Cells& cells) const {
    const int right = cells.u.size(), top = cells.v.size();
    if (m_seamU && k.x == right) k.x = 0;
    if (m_seamV && k.y == top) k.y = 0;
    if ((m_pole[0] && k.y == 0) || (m_pole[2] && k.y == top)) k.x = 0;
    if ((m_pole[1] && k.x == right) || (m_pole[3] && k.x == 0)) k.y = 0;
    return k;
}

void FaceMesher::addCorners(const Corners& corners, const Cells& cells) {
    m_mesh.vertices.reserve(corners.size() + 64);
    const int right = cells.u.size(), top = cells.v.size();
    int column = -1;
    double u = 0;
    for (int i = 0; i < static_cast<int>(corners.size()); ++i) {
        const Corners::Key k = corners.key(i);
        if (k.x != column) column = k.x, u = cells.u.at(k.x);
        addVertex(u, cells.v.at(k.y));
        if (!m_loops.empty() || (k.x != 0 && k.y != 0 && k.x != right && k.y != top)) continue;
        const Corners::Key same = placeOf(k, cells);
        if (same.x == k.x && same.y == k.y) continue;
        const MeshVertex& first = m_mesh.vertices[corners.of(same.x, same.y)];
        MeshVertex& vertex = m_mesh.vertices.back();
        vertex.place = first.place;
        zq_V_copy(first.point, vertex.point, 3);
    }
}

void FaceMesher::addTriangle(int a, int b, int c) {
    const auto& v = m_mesh.vertices;
    if (v[a].place == v[b].place || v[b].place == v[c].place || v[c].place == v[a].place)
        return;  // at a pole
    m_mesh.triangles.push_back({a, b, c});
}

void FaceMesher::triangulateCells(const Corners& corners, const Cells& cells, const Bending& bending) {
    m_mesh.triangles.reserve(2 * cells.cells.size() + cells.cells.size() / 2);
    m_sideUp.assign(corners.size(), false), m_sideRight.assign(corners.size(), false);
    std::vector<int> polygon;
    for (size_t i = 0; i < cells.cells.size(); ++i) {
        const Cell& cell = cells.cells[i];
        const auto& c = corners.ofCell(i);
        const bool plain = corners.adjacent(c[0], c[1], false) && corners.adjacent(c[3], c[2], false) &&
                           corners.adjacent(c[0], c[3], true) && corners.adjacent(c[1], c[2], true);
        if (plain) {
            if (cell.rising)
                addTriangle(c[0], c[1], c[2]), addTriangle(c[0], c[2], c[3]);
            else
                addTriangle(c[0], c[1], c[3]), addTriangle(c[1], c[2], c[3]);
            if (m_loops.empty()) continue;
        }
        polygon.clear();
        for (int k = 0; k < 4; ++k) corners.along(c[k], c[(k + 1) % 4], polygon);
        for (size_t k = 0; k < polygon.size(); ++k) {
            const int a = polygon[k], b = polygon[(k + 1) % polygon.size()];
            const bool vertical = corners.key(a).x == corners.key(b).x;
            auto& used = vertical ? m_sideUp : m_sideRight;
            const int low = vertical ? std::min(a, b) : corners.key(a).x < corners.key(b).x ? a : b;
            used[low] = !used[low];
        }
        if (plain) continue;
        triangulatePolygon(polygon, corners, bending);
    }
}

/// Cuts corners off a cell with neighbours' corners on its sides, always where the new edge lies nearest to the surface.
/// When even so one lies too far off, all triangles meet in a new corner in the middle.
void FaceMesher::triangulatePolygon(std::vector<int>& polygon, const Corners& corners,
                                    const Bending& bending) {
    const auto area = [&](int a, int b, int c) {
        const Corners::Key A = corners.key(a), B = corners.key(b), C = corners.key(c);
        return int64_t{B.x - A.x} * (C.y - A.y) - int64_t{B.y - A.y} * (C.x - A.x);
    };
    const auto uvOf = [&](int i) { return m_mesh.vertices[i].uv; };
    int low = polygon[0], high = polygon[0];
    int64_t left = 0;
    for (const int i : polygon) low = std::min(low, i), high = std::max(high, i);
    for (size_t i = 1; i + 1 < polygon.size(); ++i) left += area(polygon[0], polygon[i], polygon[i + 1]);
    const double middle[2] = {0.5 * (uvOf(low)[0] + uvOf(high)[0]), 0.5 * (uvOf(low)[1] + uvOf(high)[1])};
    const auto spanU = Bending::around(bending.u, uvOf(low)[0], uvOf(high)[0]);
    const auto spanV = Bending::around(bending.v, uvOf(low)[1], uvOf(high)[1]);

    const size_t before = m_mesh.triangles.size();
    std::vector<int>& rest = m_polygon;
    rest = polygon;
    while (rest.size() > 3) {
        const size_t n = rest.size();
        double lowest = HUGE_VAL;
        size_t best = n;
        int64_t bestArea = 0;
        for (size_t i = 0; i < n; ++i) {
            const int a = rest[(i + n - 1) % n], b = rest[i], c = rest[(i + 1) % n];
            const int64_t cut = area(a, b, c);
            if (cut <= 0 || cut == left) continue;  // nothing to cut off, or nothing would be left
            const double step[2] = {uvOf(c)[0] - uvOf(a)[0], uvOf(c)[1] - uvOf(a)[1]};
            if (const double error = bending.ofStep(step, spanU, spanV); error < lowest)
                lowest = error, best = i, bestArea = cut;
        }
        if (best == n || lowest > 1) {
            m_mesh.triangles.resize(before);
            const int centre = addVertex(middle[0], middle[1]);
            for (size_t i = 0; i < polygon.size(); ++i)
                addTriangle(polygon[i], polygon[(i + 1) % polygon.size()], centre);
            return;
        }
        addTriangle(rest[(best + n - 1) % n], rest[best], rest[(best + 1) % n]);
        rest.erase(rest.begin() + best);
        left -= bestArea;
    }
    addTriangle(rest[0], rest[1], rest[2]);
}

/// The ground between the boundary and the cells.
MeshStatus FaceMesher::fillStrip(const Corners& corners, const Bending& bending,
                                 std::vector<std::pair<int, int>>* finer) {
    const Rectangle& r = m_rectangle;
    const double size[2] = {r.u1 - r.u0, r.v1 - r.v0};
    const double needed[2] = {size[0] * bending.densityU, size[1] * bending.densityV};
    m_centre[0] = 0.5 * (r.u0 + r.u1), m_centre[1] = 0.5 * (r.v0 + r.v1);
    for (int c = 0; c < 2; ++c) {
        // The narrow direction keeps its part of the lattice, however stretched the domain is.
        const double least = m_evenly ? 1.0 / 8 : 1.0 / 1024;
        const double share = std::max(needed[c] / std::max(needed[0], needed[1]), least);
        m_scale[c] = share * (2.0 * Triangulation::kLimit - 2) / size[c];
    }

    size_t count = corners.size() / 4;
    for (const BoundaryLoop& loop : m_loops) count += loop.size();
    Triangulation strip(count);
    const auto remember = [&](int point, int vertex) {
        if (point >= static_cast<int>(m_vertexOf.size())) m_vertexOf.resize(point + 1, -1);
        if (m_vertexOf[point] < 0) m_vertexOf[point] = vertex;
    };

    std::vector<std::vector<int>> rings;
    std::vector<std::pair<int, int>>& owner = m_owner;
    for (size_t i = 0; i < m_loops.size(); ++i) {
        auto& ring = rings.emplace_back();
        int last = 0;
        for (size_t k = 0; k < m_loops[i].size(); ++k) {
            const BoundaryPoint& p = m_loops[i][k];
            last = strip.add(snap(p.uv), last);
            if (last >= static_cast<int>(m_vertexOf.size()) || m_vertexOf[last] < 0) {
                const int vertex = addVertex(p.uv[0], p.uv[1]);
                zq_V_copy(p.point, m_mesh.vertices[vertex].point, 3);
                m_mesh.vertices[vertex].place = p.place;
                remember(last, vertex);
                owner.resize(last + 1, {-1, -1});
                owner[last] = {static_cast<int>(i), static_cast<int>(k)};
            }
            ring.push_back(last);
        }
    }
    bool crossing = false;
    for (size_t i = 0; i < rings.size(); ++i)
        for (size_t k = 0; k < rings[i].size(); ++k) {
            const int a = rings[i][k], b = rings[i][(k + 1) % rings[i].size()];
            int other = -1;
            if (a == b || strip.fix(a, b, true, &other)) continue;
            crossing = true;
            if (finer)
                finer->push_back({static_cast<int>(i), static_cast<int>(k)}), finer->push_back(owner[other]);
        }
    if (crossing) return MeshStatus::Crossing;

    // The cells' outermost edges are borders too.
    std::vector<int> pointOf(corners.size(), -1);
    int last = 0;
    const auto point = [&](int corner) {
        if (pointOf[corner] < 0) {
            last = pointOf[corner] = strip.add(snap(m_mesh.vertices[corner].uv), last);
            remember(last, corner);
        }
        return pointOf[corner];
    };
    std::vector<std::pair<int, int>> edges;
    for (int i = 0; i < static_cast<int>(corners.size()); ++i) {
        if (m_sideUp[i]) edges.push_back({point(i), point(corners.above(i))});
        if (m_sideRight[i]) edges.push_back({point(i), point(corners.rightOf(i))});
    }
    for (const auto& [a, b] : edges)
        if (!strip.fix(a, b, true)) return MeshStatus::Crossing;

    // Creases run on between the points that lie on them.
    for (int c = 0; c < 2; ++c)
        for (const double t : c ? bending.creases.v : bending.creases.u) {
            const double uv[2] = {t, t};
            const Triangulation::Point line = snap(uv);
            std::vector<std::pair<int, int>> on;
            for (int i = Triangulation::kFirst; i < static_cast<int>(strip.points().size()); ++i) {
                const Triangulation::Point p = strip.points()[i];
                if ((c ? p.y : p.x) == (c ? line.y : line.x)) on.push_back({c ? p.x : p.y, i});
            }
            std::sort(on.begin(), on.end());
            for (size_t i = 1; i < on.size(); ++i) strip.fix(on[i - 1].second, on[i].second, false);
        }

    strip.markInside();
    refine(strip, bending);
    for (const Triangulation::Triangle& t : strip.triangles()) {
        if (!t.inside) continue;
        addTriangle(m_vertexOf[t.corner[0]], m_vertexOf[t.corner[1]], m_vertexOf[t.corner[2]]);
        // Where the material is narrower than the boundary's chords are exact, only finer chords help.
        if (finer && (t.fixed & t.border) && facetOf(t).folded)
            for (const int corner : t.corner)
                if (corner < static_cast<int>(m_owner.size())) finer->push_back(m_owner[corner]);
    }
    return MeshStatus::Done;
}

FaceMesher::Facet FaceMesher::facetOf(const Triangulation::Triangle& triangle) const {
    Facet f;
    for (int i = 0; i < 3; ++i) f.corner[i] = &m_mesh.vertices[m_vertexOf[triangle.corner[i]]];
    double side[3][3], length = 0;
    for (int i = 0; i < 3; ++i) {
        zq_V_AmB(f.corner[(i + 2) % 3]->point, f.corner[(i + 1) % 3]->point, side[i], 3);
        const double here = zq_v_dot(side[i], side[i], 3);
        if (!(triangle.fixed >> i & 1) && here > length) length = here, f.longest = i;
    }
    zq_V_AxB(side[0], side[1], f.normal);
    f.twiceArea = zq_v_len(f.normal, 3);
    for (const MeshVertex* corner : f.corner)
        f.folded = f.folded || zq_v_dot(f.normal, corner->normal, 3) < kFolded * f.twiceArea;
    return f;
}

/// The side to halve where the estimated error leaves a doubt and the surface itself confirms it; -1 when all is well or
/// can't be helped. The larger the estimate, the more places are looked at, so that no wave hides between them.
int FaceMesher::sideToHalve(const Facet& f, const Bending::Errors& error, unsigned fixedSides) const {
    constexpr int kMostPlaces = 16;
    if (f.folded) return f.longest;
    double normal[3];
    for (int c = 0; c < 3; ++c)
        normal[c] = f.corner[0]->normal[c] + f.corner[1]->normal[c] + f.corner[2]->normal[c];
    if (zq_V_unit(normal, 3) != 0) return f.longest;
    // Across the surface only: points may slide within it, which is no error.
    const auto isNear = [&](const double* share) {
        double uv[2] = {}, flat[3] = {}, p[3];
        for (int i = 0; i < 3; ++i) {
            for (int c = 0; c < 2; ++c) uv[c] += share[i] * f.corner[i]->uv[c];
            for (int c = 0; c < 3; ++c) flat[c] += share[i] * f.corner[i]->point[c];
        }
        return evaluate(m_view, uv[0], uv[1], 0, p) &&
               std::abs(zq_v_difdot(p, flat, normal, 3)) <= 0.9 * m_limits.chord;
    };
    for (int side = 0; side < 3; ++side) {
        if (error.atSide[side] <= 1 || fixedSides >> side & 1) continue;
        const int places = std::clamp(static_cast<int>(std::sqrt(error.atSide[side])) | 1, 3, kMostPlaces);
        for (int i = 1; i <= places; ++i) {
            double share[3] = {};
            share[(side + 1) % 3] = double(i) / (places + 1),
                               share[(side + 2) % 3] = 1 - share[(side + 1) % 3];
            if (!isNear(share)) return side;
        }
    }
    const double centre[3] = {1 / 3., 1 / 3., 1 / 3.};
    return error.inMiddle <= 1 || isNear(centre) ? -1 : f.longest;
}

/// Halves edges that lie too far from the surface until none is left that can be helped.
void FaceMesher::refine(Triangulation& strip, const Bending& bending) {
    // A new point has to lie left of every edge around it. Fixed ones stay as they are: in space too the point must not
    // come to lie beyond them.
    const auto accepts = [&](Triangulation::Point p, const MeshVertex& vertex, int a, int b, bool fixed,
                             double leastHeight) {
        const auto A = strip.points()[a], B = strip.points()[b];
        const double ax = double(A.x) - p.x, ay = double(A.y) - p.y, bx = double(B.x) - p.x,
                     by = double(B.y) - p.y;
        if (!(ax * by - ay * bx > 0)) return false;
        if (!fixed) return true;
        double toA[3], toB[3], normal[3];
        zq_V_AmB(m_mesh.vertices[m_vertexOf[a]].point, vertex.point, toA, 3);
        zq_V_AmB(m_mesh.vertices[m_vertexOf[b]].point, vertex.point, toB, 3);
        zq_V_AxB(toA, toB, normal);
        const double area = zq_v_len(normal, 3);
        const double length =
            zq_v_dist(m_mesh.vertices[m_vertexOf[a]].point, m_mesh.vertices[m_vertexOf[b]].point, 3);
        return area > leastHeight * length && zq_v_dot(normal, vertex.normal, 3) > kFolded * area;
    };
    const size_t most = 40 * strip.points().size() + 10000;
    std::vector<int> open, changed;
    for (size_t i = 0; i < strip.triangles().size(); ++i)
        if (strip.triangles()[i].inside) open.push_back(static_cast<int>(i));
    strip.takeChanged(changed);
    while (!open.empty() && strip.points().size() < most) {
        const Triangulation::Triangle triangle = strip.triangles()[open.back()];
        open.pop_back();
        if (!triangle.inside || triangle.fixed == 7) continue;
        const Facet facet = facetOf(triangle);
        double uv[3][2];
        for (int i = 0; i < 3; ++i) std::copy_n(facet.corner[i]->uv, 2, uv[i]);
        const int side = sideToHalve(facet, bending.ofTriangle(uv), triangle.fixed);
        if (side < 0) continue;
        const int from = (side + 1) % 3, to = (side + 2) % 3;
        const MeshVertex middle = vertexAt(0.5 * (uv[from][0] + uv[to][0]), 0.5 * (uv[from][1] + uv[to][1]));
        // The halves of an edge this short can't lie further off than they are long.
        if (zq_q_dist(middle.point, facet.corner[from]->point, 0.5 * m_limits.chord, 3)) continue;

        const int a = triangle.corner[from], b = triangle.corner[to], apex = triangle.corner[side];
        const auto A = strip.points()[a], B = strip.points()[b];
        const Triangulation::Point place{(A.x + B.x) / 2, (A.y + B.y) / 2};
        const Triangulation::Triangle& across = strip.triangles()[triangle.neighbour[side]];
        int back = 0;
        while (across.corner[back] == a || across.corner[back] == b) ++back;
        const int beyond = across.corner[back];  // the corners there run beyond, b, a
        // Nearer to a fixed edge than that one lies off its curve it would only make slivers, which are still better than a
        // fold.
        const double height = facet.folded ? 1e-3 * m_limits.chord : 0.5 * m_limits.chord;
        if (!accepts(place, middle, apex, a, triangle.fixed >> to & 1, height) ||
            !accepts(place, middle, b, apex, triangle.fixed >> from & 1, height) ||
            !accepts(place, middle, a, beyond, across.fixed >> (back + 1) % 3 & 1, height) ||
            !accepts(place, middle, beyond, b, across.fixed >> (back + 2) % 3 & 1, height))
            continue;
        if (strip.add(place, a) < static_cast<int>(m_vertexOf.size())) continue;
        m_vertexOf.push_back(addVertex(middle));
        strip.takeChanged(changed);
        open.insert(open.end(), changed.begin(), changed.end());
    }
}

MeshStatus FaceMesher::run(std::vector<std::pair<int, int>>* finer) {
    const Bending bending(m_view, m_rectangle, m_limits);
    if (!bending.usable) return MeshStatus::NoSurface;
    if (m_limits.isStrict && bending.takesTooManyCells) return MeshStatus::TooFine;
    m_limits.chord = bending.chord;
    Outline outline;
    for (const BoundaryLoop& loop : m_loops)
        for (size_t i = 0; i < loop.size(); ++i) outline.add(loop[i].uv, loop[(i + 1) % loop.size()].uv);
    outline.index(m_rectangle);

    MeshLimits limits = m_limits;
    if (m_loops.empty()) {
        findSeams(bending);
        if ((m_pole[0] && m_pole[1]) || (m_pole[2] && m_pole[3])) return MeshStatus::Empty;
        // Fewer would fall together where the surface closes, or between two poles.
        const auto least = [](bool seam, bool poles) { return seam ? 3 : poles ? 2 : 1; };
        limits.minCellsU = std::max(limits.minCellsU, least(m_seamU, m_pole[1] && m_pole[3]));
        limits.minCellsV = std::max(limits.minCellsV, least(m_seamV, m_pole[0] && m_pole[2]));
    }
    const Cells cells(bending, m_rectangle, outline, limits);
    const Corners corners(cells.cells, cells, m_seamU, m_seamV);
    addCorners(corners, cells);
    triangulateCells(corners, cells, bending);
    return m_loops.empty() ? MeshStatus::Done : fillStrip(corners, bending, finer);
}

}  // namespace

MeshStatus meshFace(const zq_surface* surface, const Rectangle& r, const std::vector<BoundaryLoop>& loops,
                    const MeshLimits& limits, FaceMesh& mesh, std::vector<std::pair<int, int>>* finer,
                    bool evenly) {
    mesh.vertices.clear(), mesh.triangles.clear();
    if (!surface || surface->dim != 3 || surface->rational < 0 || !(r.u0 < r.u1) || !(r.v0 < r.v1) ||
        !(limits.chord > 0))
        return MeshStatus::NoSurface;
    return FaceMesher(surface, r, loops, limits, evenly, mesh).run(finer);
}

}  // namespace nurbs
