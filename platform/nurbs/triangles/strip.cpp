#include "nurbs/triangles/strip.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/finite.h"
#include "nurbs/numbers/triangulation.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/triangles/measured_cell.h"
#include "nurbs/triangles/mesh_edges.h"

namespace nurbs {

namespace {

/// A triangle is folded when its normal and the surface's at a corner have a smaller cosine.
constexpr double kFolded = 0.3;

/// `normal` is as long as `size`. Where the surface has no normal nothing can be told.
bool facesAway(const double* normal, double size, const double* ofSurface) {
    return zq_v_dot(ofSurface, ofSurface, 3) > 0 && zq_v_dot(normal, ofSurface, 3) < kFolded * size;
}

class Strip {
 public:
    Strip(GrowingMesh& mesh, const Bending& bending, size_t expectedPoints);

    /// False when it crosses itself. `finer` gets the points around those places.
    bool addBoundary(const std::vector<BoundaryLoop>& loops, std::vector<std::pair<int, int>>* finer);
    bool addCellEdges(const std::vector<std::pair<int, int>>& cellEdges);
    void addCrossings(const std::vector<std::array<double, 2>>& crossings);
    /// Creases run on between the points that lie on them.
    void joinCreases();
    /// So do lines of steps: what they cut off is a cell's part, as fine as a whole one.
    void joinSteps(const Lattice& lattice);
    void joinAlongCrease(int from, int to, int halvings);
    /// Halves edges that lie too far from the surface until none is left that can be helped.
    void refine();
    void addTriangles(std::vector<std::pair<int, int>>* finer);

 private:
    using Triangle = Triangulation::Triangle;

    /// What a triangle looks like in space.
    struct Facet {
        const MeshVertex* corner[3];
        double surfaceNormal[3][3];  ///< at each corner
        double normal[3], twiceArea;
        int longest = -1;  ///< of the sides that aren't fixed
        bool isTooLong = false;
        bool folded = false;
    };
    unsigned heldSides(const Triangle& triangle) const;
    Facet facetOf(const Triangle& triangle) const;
    void normalAt(const MeshVertex& vertex, const Triangulation::Point (&triangle)[3], double* normal) const;
    bool isTurned(const double* normal, double size, const MeshVertex& corner, const MeshVertex& second,
                  const MeshVertex& third, double* ofSurface) const;
    int sideToHalve(const Facet& facet, unsigned heldSides, unsigned creases) const;
    bool leavesChord(const MeshVertex& from, const MeshVertex& to) const;
    bool leavesCrease(const MeshVertex& from, const MeshVertex& to) const;
    bool halve(const Triangle& triangle, const Facet& facet, int side);
    bool accepts(Triangulation::Point p, const MeshVertex& vertex, int a, int b, bool fixed,
                 double leastHeight) const;

    /// Where the surface has an edge, on the lattice and in the parameters.
    struct Crease {
        int32_t place;
        double t;
    };
    static const Crease* creaseAt(const std::vector<Crease>& creases, int32_t place) {
        const auto found = std::ranges::lower_bound(creases, place, {}, &Crease::place);
        return found != creases.end() && found->place == place ? &*found : nullptr;
    }

    Triangulation::Point snap(const double* uv) const {
        return {static_cast<int32_t>(std::lround((uv[0] - m_centre[0]) * m_scale[0])),
                static_cast<int32_t>(std::lround((uv[1] - m_centre[1]) * m_scale[1]))};
    }
    bool hasVertex(int point) const {
        return point < static_cast<int>(m_vertexOf.size()) && m_vertexOf[point] >= 0;
    }
    void setVertex(int point, int vertex) {
        if (point >= static_cast<int>(m_vertexOf.size())) m_vertexOf.resize(point + 1, -1);
        m_vertexOf[point] = vertex;
    }
    const MeshVertex& vertexOf(int point) const { return m_mesh.vertices[m_vertexOf[point]]; }

    GrowingMesh& m_mesh;
    const Bending& m_bending;
    Triangulation m_net;
    double m_centre[2], m_scale[2];
    std::vector<Crease> m_creasesU, m_creasesV;
    double m_short;                             ///< an edge of about this length isn't halved any more
    std::vector<int> m_vertexOf;                ///< of the net's points
    std::vector<std::pair<int, int>> m_origin;  ///< loop and number of those on the boundary
};

Strip::Strip(GrowingMesh& mesh, const Bending& bending, size_t expectedPoints)
    : m_mesh(mesh), m_bending(bending), m_net(expectedPoints), m_short(bending.chord) {
    if (bending.perLongest2 > 0) m_short = std::min(m_short, 1 / std::sqrt(bending.perLongest2) / 16);
    const Rectangle& r = mesh.rectangle;
    const double size[2] = {r.u1 - r.u0, r.v1 - r.v0};
    const double needed[2] = {size[0] * bending.densityU, size[1] * bending.densityV};
    m_centre[0] = 0.5 * (r.u0 + r.u1), m_centre[1] = 0.5 * (r.v0 + r.v1);
    for (int c = 0; c < 2; ++c) {
        // The narrow direction keeps its part of the lattice, however stretched the domain is.
        constexpr double kLeast = 1.0 / 1024;
        const double share = std::max(needed[c] / std::max(needed[0], needed[1]), kLeast);
        m_scale[c] = share * (2.0 * Triangulation::kLimit - 2) / size[c];
    }
    const Creases creases = Creases::withSides(mesh.view, r);
    for (const double u : creases.u) m_creasesU.push_back({snap(std::array{u, r.v0}.data()).x, u});
    for (const double v : creases.v) m_creasesV.push_back({snap(std::array{r.u0, v}.data()).y, v});
}

bool Strip::addBoundary(const std::vector<BoundaryLoop>& loops, std::vector<std::pair<int, int>>* finer) {
    std::vector<std::vector<int>> rings;
    for (size_t i = 0; i < loops.size(); ++i) {
        auto& ring = rings.emplace_back();
        int last = 0;
        for (size_t k = 0; k < loops[i].size(); ++k) {
            const BoundaryPoint& p = loops[i][k];
            last = m_net.add(snap(p.uv), last);
            ring.push_back(last);
            if (hasVertex(last)) {
                if (vertexOf(last).place != p.place)
                    m_mesh.onePlace.push_back({vertexOf(last).place, p.place});
                continue;
            }
            const int vertex = m_mesh.addVertex(p.uv[0], p.uv[1]);
            zq_V_copy(p.point, m_mesh.vertices[vertex].point, 3);
            m_mesh.vertices[vertex].place = p.place;
            setVertex(last, vertex);
            m_origin.resize(last + 1, {-1, -1});
            m_origin[last] = {static_cast<int>(i), static_cast<int>(k)};
        }
    }
    bool isSound = true;
    std::vector<int> passed;
    for (size_t i = 0; i < rings.size(); ++i)
        for (size_t k = 0; k < rings[i].size(); ++k) {
            const int a = rings[i][k], b = rings[i][(k + 1) % rings[i].size()];
            int other = -1;
            passed.clear();
            if (a == b || m_net.fix(a, b, true, &other, &passed)) {
                for (const int point : passed)
                    m_mesh.passed.push_back(
                        {static_cast<int>(i), static_cast<int>(k), vertexOf(point).place});
                continue;
            }
            isSound = false;
            if (!finer) continue;
            finer->push_back({static_cast<int>(i), static_cast<int>(k)});
            finer->push_back(m_origin[other]);
        }
    return isSound;
}

bool Strip::addCellEdges(const std::vector<std::pair<int, int>>& cellEdges) {
    std::vector<int> pointOf(m_mesh.vertices.size(), -1);
    int last = 0;
    const auto point = [&](int corner) {
        if (pointOf[corner] < 0) {
            last = pointOf[corner] = m_net.add(snap(m_mesh.vertices[corner].uv), last);
            if (!hasVertex(last)) setVertex(last, corner);
        }
        return pointOf[corner];
    };
    std::vector<std::pair<int, int>> edges;
    for (const auto& [from, to] : cellEdges) edges.push_back({point(from), point(to)});
    return std::ranges::all_of(edges,
                               [&](const auto& edge) { return m_net.fix(edge.first, edge.second, true); });
}

/// A crease that runs round a bend is divided first: triangles across its chords would fold, and points beside them be turned down.
void Strip::joinAlongCrease(int from, int to, int halvings) {
    if (m_net.isFixed(from, to)) return;
    const MeshVertex &a = vertexOf(from), &b = vertexOf(to);
    if (halvings > 0 && leavesCrease(a, b)) {
        const double u = 0.5 * (a.uv[0] + b.uv[0]), v = 0.5 * (a.uv[1] + b.uv[1]);
        const Triangulation::Point A = m_net.points()[from], B = m_net.points()[to];
        const int middle = m_net.add({A.x + (B.x - A.x) / 2, A.y + (B.y - A.y) / 2}, from);
        if (!hasVertex(middle)) setVertex(middle, m_mesh.addVertex(u, v));
        if (middle != from && middle != to) {
            joinAlongCrease(from, middle, halvings - 1);
            joinAlongCrease(middle, to, halvings - 1);
            return;
        }
    }
    m_net.fix(from, to, false);
}

void Strip::addCrossings(const std::vector<std::array<double, 2>>& crossings) {
    int last = 0;
    for (const auto& uv : crossings) {
        last = m_net.add(snap(uv.data()), last);
        if (!hasVertex(last)) setVertex(last, m_mesh.addVertex(uv[0], uv[1]));
    }
}

void Strip::joinCreases() {
    constexpr int kMostHalvings = 12;
    for (int c = 0; c < 2; ++c)
        for (const Crease& crease : c ? m_creasesV : m_creasesU) {
            std::vector<std::pair<int, int>> on;
            for (int i = Triangulation::kFirst; i < static_cast<int>(m_net.points().size()); ++i) {
                const Triangulation::Point p = m_net.points()[i];
                if ((c ? p.y : p.x) == crease.place) on.push_back({c ? p.x : p.y, i});
            }
            std::sort(on.begin(), on.end());
            for (size_t i = 1; i < on.size(); ++i)
                joinAlongCrease(on[i - 1].second, on[i].second, kMostHalvings);
        }
}

void Strip::joinSteps(const Lattice& lattice) {
    if (lattice.steps.empty()) return;
    std::vector<int32_t> places[2];
    const Rectangle& r = m_mesh.rectangle;
    for (const double u : lattice.steps.u)
        if (u >= r.u0 && u <= r.u1) places[0].push_back(snap(std::array{u, r.v0}.data()).x);
    for (const double v : lattice.steps.v)
        if (v >= r.v0 && v <= r.v1) places[1].push_back(snap(std::array{r.u0, v}.data()).y);
    for (int c = 0; c < 2; ++c) {
        std::vector<std::array<int32_t, 3>> on;  // line, place along it, point
        for (int i = Triangulation::kFirst; i < static_cast<int>(m_net.points().size()); ++i) {
            const Triangulation::Point p = m_net.points()[i];
            const int32_t place = c ? p.y : p.x;
            if (std::ranges::binary_search(places[c], place)) on.push_back({place, c ? p.x : p.y, i});
        }
        std::ranges::sort(on);
        // Where several lines are crossed without a point lie whole cells, or nothing.
        const auto linesBetween = [&](int32_t from, int32_t to) {
            return std::ranges::lower_bound(places[1 - c], to) -
                   std::ranges::upper_bound(places[1 - c], from);
        };
        for (size_t i = 1; i < on.size(); ++i)
            if (on[i][0] == on[i - 1][0] && linesBetween(on[i - 1][1], on[i][1]) <= 1)
                m_net.fix(on[i - 1][2], on[i][2], false);
    }
}

/// The surface's normal at a triangle's first corner. On an edge of the surface it has two: that of the triangle's side counts.
void Strip::normalAt(const MeshVertex& vertex, const Triangulation::Point (&triangle)[3],
                     double* normal) const {
    zq_V_copy(vertex.normal, normal, 3);
    const auto& [at, b, c] = triangle;
    const Crease *onU = creaseAt(m_creasesU, at.x), *onV = creaseAt(m_creasesV, at.y);
    if (!onU && !onV) return;
    const bool isBeforeU = onU && int64_t{b.x} + c.x < 2 * int64_t{at.x},
               isBeforeV = onV && int64_t{b.y} + c.y < 2 * int64_t{at.y};
    m_mesh.normalAt(onU ? onU->t : vertex.uv[0], onV ? onV->t : vertex.uv[1], quadrant(isBeforeU, isBeforeV),
                    normal);
}

/// Whether a triangle is folded at a corner. Where the surface stands still, or nearly, its normal there tells nothing of the triangle:
/// then the one a little further inside counts, and is answered.
bool Strip::isTurned(const double* normal, double size, const MeshVertex& corner, const MeshVertex& second,
                     const MeshVertex& third, double* ofSurface) const {
    if (!facesAway(normal, size, ofSurface)) return false;
    constexpr double kInside = 0.1;
    double uv[2], steps[2];
    for (int c = 0; c < 2; ++c) {
        const auto [low, high] = std::minmax({corner.uv[c], second.uv[c], third.uv[c]});
        uv[c] = corner.uv[c] + kInside * (second.uv[c] + third.uv[c] - 2 * corner.uv[c]);
        steps[c] = high - low;
    }
    normalOfPart(m_mesh.view, uv, steps, m_bending.chord, ofSurface);
    return facesAway(normal, size, ofSurface);
}

/// Sides that others share as they are. Creases inside stay lines of edges, but may run round a bend, and are halved for that.
unsigned Strip::heldSides(const Triangle& triangle) const {
    unsigned held = triangle.fixed;
    for (int i = 0; i < 3; ++i) {
        const bool isInside =
            triangle.inside && triangle.neighbour[i] >= 0 && m_net.triangles()[triangle.neighbour[i]].inside;
        if (isInside && !(triangle.border >> i & 1)) held &= ~(1u << i);
    }
    return held;
}

Strip::Facet Strip::facetOf(const Triangle& triangle) const {
    Facet f;
    const unsigned held = heldSides(triangle);
    for (int i = 0; i < 3; ++i) {
        const auto place = [&](int k) { return m_net.points()[triangle.corner[(i + k) % 3]]; };
        f.corner[i] = &vertexOf(triangle.corner[i]);
        normalAt(*f.corner[i], {place(0), place(1), place(2)}, f.surfaceNormal[i]);
    }
    double side[3][3], length2 = 0;
    for (int i = 0; i < 3; ++i) {
        zq_V_AmB(f.corner[(i + 2) % 3]->point, f.corner[(i + 1) % 3]->point, side[i], 3);
        const double here = zq_v_dot(side[i], side[i], 3);
        if (!(held >> i & 1) && here > length2) length2 = here, f.longest = i;
    }
    f.isTooLong = length2 * m_bending.perLongest2 > 1;
    zq_V_AxB(side[0], side[1], f.normal);
    f.twiceArea = zq_v_len(f.normal, 3);
    if (m_bending.isFolded) return f;
    for (int i = 0; i < 3; ++i)
        f.folded |= isTurned(f.normal, f.twiceArea, *f.corner[i], *f.corner[(i + 1) % 3],
                             *f.corner[(i + 2) % 3], f.surfaceNormal[i]);
    return f;
}

bool Strip::leavesChord(const MeshVertex& from, const MeshVertex& to) const {
    return std::ranges::any_of(std::array{0.5, 0.25, 0.75}, [&](double share) {
        double p[3];
        return evaluate(m_mesh.view, std::lerp(from.uv[0], to.uv[0], share),
                        std::lerp(from.uv[1], to.uv[1], share), 0, p) &&
               offChord2(p, from.point, to.point) > m_bending.chord * m_bending.chord;
    });
}

/// Creases are seen as lines: the chord has to keep to them within the surface, too.
bool Strip::leavesCrease(const MeshVertex& from, const MeshVertex& to) const {
    double way[3];
    zq_V_AmB(to.point, from.point, way, 3);
    const double length = zq_v_len(way, 3);
    for (const double share : {0.5, 0.25, 0.75}) {
        double p[3], off[3], across[3];
        if (!evaluate(m_mesh.view, std::lerp(from.uv[0], to.uv[0], share),
                      std::lerp(from.uv[1], to.uv[1], share), 0, p))
            continue;
        zq_V_AmB(p, from.point, off, 3);
        zq_V_AxB(way, off, across);
        const bool isRing = length <= m_bending.chord;  // it ends where it began
        if (isRing ? zq_v_len(off, 3) > 2 * m_bending.chord : zq_v_len(across, 3) > m_bending.chord * length)
            return true;
    }
    return false;
}

/// The side to halve where the estimated error leaves a doubt and the surface itself confirms it; -1 when all is well or
/// can't be helped. The larger the estimate, the more places are looked at, so that no wave hides between them.
int Strip::sideToHalve(const Facet& f, unsigned heldSides, unsigned creases) const {
    constexpr int kMostPlaces = 16;
    if (f.folded || f.isTooLong) return f.longest;
    for (int side = 0; side < 3; ++side)
        if (creases >> side & 1 && leavesCrease(*f.corner[(side + 1) % 3], *f.corner[(side + 2) % 3]))
            return side;
    double normal[3];
    for (int c = 0; c < 3; ++c)
        normal[c] = f.surfaceNormal[0][c] + f.surfaceNormal[1][c] + f.surfaceNormal[2][c];
    if (m_bending.isFolded || zq_V_unit(normal, 3) != 0) {
        for (int side = 0; side < 3; ++side)
            if (!(heldSides >> side & 1) && leavesChord(*f.corner[(side + 1) % 3], *f.corner[(side + 2) % 3]))
                return side;
        return -1;
    }
    // Across the surface only: points may slide within it, which is no error.
    const auto isNear = [&](const double* share) {
        double uv[2] = {}, flat[3] = {}, p[3];
        for (int i = 0; i < 3; ++i) {
            for (int c = 0; c < 2; ++c) uv[c] += share[i] * f.corner[i]->uv[c];
            for (int c = 0; c < 3; ++c) flat[c] += share[i] * f.corner[i]->point[c];
        }
        return evaluate(m_mesh.view, uv[0], uv[1], 0, p) &&
               std::abs(zq_v_difdot(p, flat, normal, 3)) <= 0.9 * m_bending.chord;
    };
    double corners[3][2];
    for (int i = 0; i < 3; ++i) std::copy_n(f.corner[i]->uv, 2, corners[i]);
    const Bending::Errors error = m_bending.ofTriangle(corners);
    for (int side = 0; side < 3; ++side) {
        if (error.atSide[side] <= 1 || heldSides >> side & 1) continue;
        const int places =
            std::min(qx::wholeWithin(std::sqrt(error.atSide[side]), 3, kMostPlaces) | 1, kMostPlaces);
        for (int i = 1; i <= places; ++i) {
            double share[3] = {};
            share[(side + 1) % 3] = double(i) / (places + 1);
            share[(side + 2) % 3] = 1 - share[(side + 1) % 3];
            if (!isNear(share)) return side;
        }
    }
    const double centre[3] = {1 / 3., 1 / 3., 1 / 3.};
    return error.inMiddle <= 1 || isNear(centre) ? -1 : f.longest;
}

/// A new point has to lie left of every edge around it. Fixed ones stay as they are: in space too the point must not come to lie
/// beyond them.
bool Strip::accepts(Triangulation::Point p, const MeshVertex& vertex, int a, int b, bool fixed,
                    double leastHeight) const {
    const auto A = m_net.points()[a], B = m_net.points()[b];
    const double ax = double(A.x) - p.x, ay = double(A.y) - p.y;
    const double bx = double(B.x) - p.x, by = double(B.y) - p.y;
    if (!(ax * by - ay * bx > 0)) return false;
    if (!fixed) return true;
    double toA[3], toB[3], normal[3], surfaceNormal[3];
    zq_V_AmB(vertexOf(a).point, vertex.point, toA, 3);
    zq_V_AmB(vertexOf(b).point, vertex.point, toB, 3);
    zq_V_AxB(toA, toB, normal);
    const double area = zq_v_len(normal, 3), length = zq_v_dist(vertexOf(a).point, vertexOf(b).point, 3);
    normalAt(vertex, {p, A, B}, surfaceNormal);
    return area > leastHeight * length && !facesAway(normal, area, surfaceNormal);
}

bool Strip::halve(const Triangle& triangle, const Facet& facet, int side) {
    const int from = (side + 1) % 3, to = (side + 2) % 3;
    const double *uvFrom = facet.corner[from]->uv, *uvTo = facet.corner[to]->uv;
    const MeshVertex middle = m_mesh.vertexAt(0.5 * (uvFrom[0] + uvTo[0]), 0.5 * (uvFrom[1] + uvTo[1]));
    // The halves of an edge this short can't lie further off than they are long.
    if (zq_q_dist(middle.point, facet.corner[from]->point, 0.5 * m_short, 3)) return false;

    const int a = triangle.corner[from], b = triangle.corner[to], apex = triangle.corner[side];
    const auto A = m_net.points()[a], B = m_net.points()[b];
    const Triangulation::Point place{(A.x + B.x) / 2, (A.y + B.y) / 2};
    const Triangle& across = m_net.triangles()[triangle.neighbour[side]];
    int back = 0;
    while (across.corner[back] == a || across.corner[back] == b) ++back;
    const int beyond = across.corner[back];  // the corners there run beyond, b, a
    const unsigned held = heldSides(triangle), heldAcross = heldSides(across);
    // Nearer to a fixed edge than that one lies off its curve it would only make slivers, which are still better than a fold or a long
    // edge.
    const double height = (facet.folded || facet.isTooLong ? 1e-3 : 0.5) * m_short;
    if (!accepts(place, middle, apex, a, held >> to & 1, height) ||
        !accepts(place, middle, b, apex, held >> from & 1, height) ||
        !accepts(place, middle, a, beyond, heldAcross >> (back + 1) % 3 & 1, height) ||
        !accepts(place, middle, beyond, b, heldAcross >> (back + 2) % 3 & 1, height))
        return false;
    if (m_net.add(place, a) < static_cast<int>(m_vertexOf.size())) return false;
    m_vertexOf.push_back(m_mesh.addVertex(middle));
    return true;
}

void Strip::refine() {
    m_net.markInside();
    const size_t most = 40 * m_net.points().size() + 10000;
    std::vector<int> open, changed;
    for (size_t i = 0; i < m_net.triangles().size(); ++i)
        if (m_net.triangles()[i].inside) open.push_back(static_cast<int>(i));
    m_net.takeChanged(changed);
    while (!open.empty() && m_net.points().size() < most) {
        const Triangle triangle = m_net.triangles()[open.back()];
        open.pop_back();
        const unsigned held = heldSides(triangle);
        if (!triangle.inside || held == 7) continue;
        const Facet facet = facetOf(triangle);
        const int side = sideToHalve(facet, held, triangle.fixed & ~held);
        if (side < 0 || !halve(triangle, facet, side)) continue;
        m_net.takeChanged(changed);
        open.insert(open.end(), changed.begin(), changed.end());
    }
}

void Strip::addTriangles(std::vector<std::pair<int, int>>* finer) {
    double covered = 0;
    for (const Triangle& t : m_net.triangles()) {
        if (!t.inside) continue;
        const auto &a = m_net.points()[t.corner[0]], &b = m_net.points()[t.corner[1]],
                   &c = m_net.points()[t.corner[2]];
        covered +=
            0.5 * ((double(b.x) - a.x) * (double(c.y) - a.y) - (double(b.y) - a.y) * (double(c.x) - a.x));
        m_mesh.addTriangle(m_vertexOf[t.corner[0]], m_vertexOf[t.corner[1]], m_vertexOf[t.corner[2]]);
        // Where the material is narrower than the boundary's chords are exact, only finer chords help.
        if (finer && (t.fixed & t.border) && facetOf(t).folded)
            for (const int corner : t.corner)
                if (corner < static_cast<int>(m_origin.size())) finer->push_back(m_origin[corner]);
    }
    m_mesh.covered += covered / (m_scale[0] * m_scale[1]);
}

}  // namespace

MeshStatus fillStrip(GrowingMesh& mesh, const std::vector<BoundaryLoop>& loops, const Lattice& lattice,
                     const Bending& bending, std::vector<std::pair<int, int>>* finer) {
    size_t count = mesh.vertices.size() / 4;
    for (const BoundaryLoop& loop : loops) count += loop.size();
    Strip strip(mesh, bending, count);
    if (!strip.addBoundary(loops, finer) || !strip.addCellEdges(lattice.cellEdges))
        return MeshStatus::Crossing;
    strip.addCrossings(lattice.crossings);
    strip.joinCreases();
    strip.joinSteps(lattice);
    strip.refine();
    strip.addTriangles(finer);
    return MeshStatus::Done;
}

}  // namespace nurbs
