// A face as triangles: inside, rectangular cells as large as the bending allows (cells.h), each cut into triangles on its own;
// between them and the boundary a strip (strip.h).
#include "nurbs/triangles/mesh_face.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/triangles/corners.h"
#include "nurbs/triangles/strip.h"

namespace nurbs {
namespace {

// Corner i of the cells is also vertex i of the mesh, because addCorners fills the empty mesh in
// that order before anything else adds a vertex. Triangles, side flags and the edges handed to
// fillStrip all use these numbers without translating them, so no vertex may be put in before or
// between the corners.
class FaceMesher {
 public:
    FaceMesher(const zq_surface& surface, const Rectangle& r, const std::vector<BoundaryLoop>& loops,
               const MeshLimits& limits, FaceMesh& mesh)
        : m_loops(loops), m_limits(limits), m_mesh(surface, r, mesh) {
        if (!loops.empty()) m_steps = StepLines(m_mesh.view, limits);
    }

    MeshStatus run(std::vector<std::pair<int, int>>* finer);

 private:
    void findSeams(const Bending& bending);
    /// Where a corner of the plain rectangle lies: the first corner that is the same point in space.
    Corners::Key placeOf(Corners::Key k, const Cells& cells) const;
    void addCorners(const Corners& corners, const Cells& cells);
    void triangulateCells(const Corners& corners, const Cells& cells, const Bending& bending);
    void triangulatePolygon(std::vector<int>& polygon, const Corners& corners, const Bending& bending);
    bool applySteps(MeshLimits& limits) const;
    std::vector<std::pair<int, int>> outermostEdges(const Corners& corners) const;

    const std::vector<BoundaryLoop>& m_loops;
    const MeshLimits m_limits;
    GrowingMesh m_mesh;
    StepLines m_steps;  ///< of parts alone: the whole rectangle has nothing else
    // Found only when there are no loops. For a trimmed part these and the poles stay false, and
    // corners on opposite sides remain separate points.
    bool m_seamU = false, m_seamV = false;
    bool m_pole[4] = {};  ///< lowest v, highest u, highest v, lowest u
    std::vector<int> m_polygon;
    std::vector<bool> m_sideUp, m_sideRight;  ///< edges from a corner that only one cell uses
};

/// Which sides of the plain rectangle are one line, and which are one point.
void FaceMesher::findSeams(const Bending& b) {
    // True when both places agree in space at each sampled parameter. Comparing a side with one
    // fixed corner finds a pole, comparing it with the opposite side finds a seam. Only the
    // samples of the bending are looked at, not the line between them.
    const auto together = [&](const std::vector<double>& at, auto place, auto other) {
        return std::ranges::all_of(at, [&](double t) {
            const auto [u, v] = place(t);
            const auto [s, w] = other(t);
            double p[3], q[3];
            evaluate(m_mesh.view, u, v, 0, p), evaluate(m_mesh.view, s, w, 0, q);
            // Far from the origin rounding alone is more than the tolerance.
            return zq_q_dist(p, q, std::max(ZQ_tol_dist, kRounding * zq_v_len(p, 3)), 3) != 0;
        });
    };
    using Place = std::pair<double, double>;
    const auto alongU = [](double v) { return [v](double t) { return Place(t, v); }; };
    const auto alongV = [](double u) { return [u](double t) { return Place(u, t); }; };
    const auto point = [](double u, double v) { return [u, v](double) { return Place(u, v); }; };
    const Rectangle& r = m_mesh.rectangle;
    m_pole[0] = together(b.u, alongU(r.v0), point(r.u0, r.v0));
    m_pole[1] = together(b.v, alongV(r.u1), point(r.u1, r.v0));
    m_pole[2] = together(b.u, alongU(r.v1), point(r.u0, r.v1));
    m_pole[3] = together(b.v, alongV(r.u0), point(r.u0, r.v0));
    m_seamU = together(b.v, alongV(r.u0), alongV(r.u1));
    m_seamV = together(b.u, alongU(r.v0), alongU(r.v1));
}

// Seams come first, then a pole draws its whole side to one end. With right = 8, top = 4, a seam
// in u and a pole at the highest v, (8, 2) becomes (0, 2) and (5, 4) becomes (0, 4). Neither
// coordinate ever grows, which addCorners relies on.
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
        m_mesh.addVertex(u, cells.v.at(k.y));
        // Only corners on the rim of a plain rectangle can coincide with another one; inner
        // corners and trimmed parts keep the place that addVertex gave them.
        if (!m_loops.empty() || (k.x != 0 && k.y != 0 && k.x != right && k.y != top)) continue;
        const Corners::Key same = placeOf(k, cells);
        if (same.x == k.x && same.y == k.y) continue;
        // The equal corner is already a vertex, since corners are numbered column by column and
        // upwards, and placeOf only moves towards lower numbers. Its point is copied rather than
        // trusted to a second evaluation, so that rounding opens no gap at the seam. The
        // parameters stay those of this corner.
        const MeshVertex& first = m_mesh.vertices[corners.of(same.x, same.y)];
        MeshVertex& vertex = m_mesh.vertices.back();
        vertex.place = first.place;
        zq_V_copy(first.point, vertex.point, 3);
    }
}

void FaceMesher::triangulateCells(const Corners& corners, const Cells& cells, const Bending& bending) {
    m_mesh.triangles.reserve(2 * cells.cells.size() + cells.cells.size() / 2);
    m_sideUp.assign(corners.size(), false), m_sideRight.assign(corners.size(), false);
    std::vector<int> polygon;
    for (size_t i = 0; i < cells.cells.size(); ++i) {
        const Cell& cell = cells.cells[i];
        const auto& c = corners.ofCell(i);
        m_mesh.covered +=
            (cells.u.at(cell.x1) - cells.u.at(cell.x0)) * (cells.v.at(cell.y1) - cells.v.at(cell.y0));
        // Plain means that no neighbour has a corner inside one of the four sides, so two
        // triangles are enough. With such a corner, a triangle along the whole side would pass it
        // by and leave a crack between the cells.
        const bool plain = corners.adjacent(c[0], c[1], false) && corners.adjacent(c[3], c[2], false) &&
                           corners.adjacent(c[0], c[3], true) && corners.adjacent(c[1], c[2], true);
        if (plain) {
            if (cell.rising)
                m_mesh.addTriangle(c[0], c[1], c[2]), m_mesh.addTriangle(c[0], c[2], c[3]);
            else
                m_mesh.addTriangle(c[0], c[1], c[3]), m_mesh.addTriangle(c[1], c[2], c[3]);
            // The side flags are read only for the strip, so without loops a plain cell is
            // finished. With loops it still has to walk its sides below.
            if (m_loops.empty()) continue;
        }
        polygon.clear();
        for (int k = 0; k < 4; ++k) corners.along(c[k], c[(k + 1) % 4], polygon);
        for (size_t k = 0; k < polygon.size(); ++k) {
            const int a = polygon[k], b = polygon[(k + 1) % polygon.size()];
            const bool vertical = corners.key(a).x == corners.key(b).x;
            auto& used = vertical ? m_sideUp : m_sideRight;
            const int low = vertical ? std::min(a, b) : corners.key(a).x < corners.key(b).x ? a : b;
            // Each cell flips the flag of every piece of its sides. A piece between two cells is
            // flipped twice and ends up false, one on the rim stays true. This needs both cells to
            // name a piece by the same end, hence the lower or left one.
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
    // Twice the signed area, positive when counter-clockwise, in whole grid steps instead of
    // parameters. It is exact, so the comparisons with 0 and with the area left need no tolerance.
    const auto area = [&](int a, int b, int c) {
        const Corners::Key A = corners.key(a), B = corners.key(b), C = corners.key(c);
        return int64_t{B.x - A.x} * (C.y - A.y) - int64_t{B.y - A.y} * (C.x - A.x);
    };
    const auto uvOf = [&](int i) { return m_mesh.vertices[i].uv; };
    int low = polygon[0], high = polygon[0];
    int64_t left = 0;
    // Numbers grow with the column and then with the row, so the lowest is the cell's lower left
    // corner and the highest its upper right one. The middle is worked out now because uvOf points
    // into the vertices, which may move when one is added.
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
            // A corner inside a straight side gives 0. The other case: of (0,0), (1,0), (2,0),
            // (0,2) with area 4, cutting off (0,2) takes all 4 and would leave three corners on
            // one line. Cutting off (0,0) takes 2 and leaves a proper triangle.
            if (cut <= 0 || cut == left) continue;  // nothing to cut off, or nothing would be left
            const double step[2] = {uvOf(c)[0] - uvOf(a)[0], uvOf(c)[1] - uvOf(a)[1]};
            if (const double error = bending.ofStep(step, spanU, spanV); error < lowest)
                lowest = error, best = i, bestArea = cut;
        }
        // Errors are measured so that 1 is the most allowed. The triangles cut so far are dropped,
        // and the fan starts again from the whole polygon, not from the rest, so that the
        // neighbours' corners on the sides are all kept. The centre gets a number behind all
        // corners and disturbs none of them.
        if (best == n || lowest > 1) {
            m_mesh.triangles.resize(before);
            const int centre = m_mesh.addVertex(middle[0], middle[1]);
            for (size_t i = 0; i < polygon.size(); ++i)
                m_mesh.addTriangle(polygon[i], polygon[(i + 1) % polygon.size()], centre);
            return;
        }
        m_mesh.addTriangle(rest[(best + n - 1) % n], rest[best], rest[(best + 1) % n]);
        rest.erase(rest.begin() + best);
        left -= bestArea;
    }
    m_mesh.addTriangle(rest[0], rest[1], rest[2]);
}

std::vector<std::pair<int, int>> FaceMesher::outermostEdges(const Corners& corners) const {
    std::vector<std::pair<int, int>> edges;
    for (int i = 0; i < static_cast<int>(corners.size()); ++i) {
        if (m_sideUp[i]) edges.push_back({i, corners.above(i)});
        if (m_sideRight[i]) edges.push_back({i, corners.rightOf(i)});
    }
    return edges;
}

/// Steps for each span become cells of the part that is meshed. False where no memory holds as many.
bool FaceMesher::applySteps(MeshLimits& limits) const {
    const SurfaceView& s = m_mesh.view;
    const Rectangle& r = m_mesh.rectangle;
    // With 4 steps, 3 spans and half of the domain this gives 4 * 3 * 0.5 = 6 cells. Taking off
    // 1e-6 before rounding up keeps a result like 6.0000000001 from becoming 7. Steps of 0 give 0,
    // which leaves the minimum below as it was.
    const auto cellsOf = [](int steps, int spans, const double* domain, double from, double to) {
        return std::ceil(steps * spans * std::min((to - from) / (domain[spans] - domain[0]), 1e3) - 1e-6);
    };
    const double u = cellsOf(limits.stepsU, s.spansU, s.knotsU + s.degreeU - 1, r.u0, r.u1);
    const double v = cellsOf(limits.stepsV, s.spansV, s.knotsV + s.degreeV - 1, r.v0, r.v1);
    constexpr double kMostCells = 1e7;
    if (u * v > kMostCells) return false;
    limits.minCellsU = std::max(limits.minCellsU, static_cast<int>(u));
    limits.minCellsV = std::max(limits.minCellsV, static_cast<int>(v));
    return true;
}

// The order matters: seams and poles raise the least number of cells, so they are found before the
// cells are made, and corners are numbered only once the cells are final. The strip comes after
// the cells, because it starts from their outermost edges, and normals are completed last, when
// all vertices exist.
MeshStatus FaceMesher::run(std::vector<std::pair<int, int>>* finer) {
    Bending bending(m_mesh.view, m_mesh.rectangle, m_limits);
    if (!bending.usable) return MeshStatus::NoSurface;
    if (m_limits.isStrict && bending.takesTooManyCells) return MeshStatus::TooFine;
    Outline outline;
    for (const BoundaryLoop& loop : m_loops)
        for (size_t i = 0; i < loop.size(); ++i) outline.add(loop[i].uv, loop[(i + 1) % loop.size()].uv);
    outline.index(m_mesh.rectangle);

    MeshLimits limits = m_limits;
    limits.chord = bending.chord;
    if (!applySteps(limits)) return MeshStatus::TooFine;
    if (m_loops.empty()) {
        findSeams(bending);
        if ((m_pole[0] && m_pole[1]) || (m_pole[2] && m_pole[3])) return MeshStatus::Empty;
        // Fewer would fall together where the surface closes, or between two poles.
        const auto least = [](bool seam, bool poles) { return seam ? 3 : poles ? 2 : 1; };
        limits.minCellsU = std::max(limits.minCellsU, least(m_seamU, m_pole[1] && m_pole[3]));
        limits.minCellsV = std::max(limits.minCellsV, least(m_seamV, m_pole[0] && m_pole[2]));
    }
    Cells cells(bending, m_mesh.rectangle, outline, limits, m_steps);
    // Unless the limits are strict, the demand on bending is lowered and the cells are made anew,
    // at most ten times. The chord is read again each time, so that cells and bending keep to the
    // same one.
    for (int round = 0; cells.areTooMany; ++round) {
        constexpr int kMostRounds = 10;
        if (m_limits.isStrict || round == kMostRounds) return MeshStatus::TooFine;
        bending.bendLess(0.25);
        limits.chord = bending.chord;
        cells = Cells(bending, m_mesh.rectangle, outline, limits, m_steps);
    }
    const Corners corners(cells.cells, cells, m_seamU, m_seamV);
    addCorners(corners, cells);
    triangulateCells(corners, cells, bending);
    const MeshStatus status =
        m_loops.empty()
            ? MeshStatus::Done
            : fillStrip(m_mesh, m_loops, {outermostEdges(corners), m_steps, cells.crossings}, bending, finer);
    if (std::ranges::any_of(bending.samples, &Bending::Sample::isTight)) m_mesh.mendNormals(bending.chord);
    m_mesh.giveMissingNormals();
    return status;
}

}  // namespace

MeshStatus meshFace(const zq_surface* surface, const Rectangle& r, const std::vector<BoundaryLoop>& loops,
                    const MeshLimits& limits, FaceMesh& mesh, std::vector<std::pair<int, int>>* finer) {
    // A mesh can be used again: what it held goes first, even if the call then fails. Vertex
    // numbers have to start at 0 to match the corners, and covered is summed up from 0.
    mesh.vertices.clear(), mesh.triangles.clear(), mesh.onePlace.clear(), mesh.passed.clear();
    mesh.covered = 0;
    // Written as negated comparisons so that a NaN in the rectangle or the chord is turned away
    // too, along with empty and reversed ranges.
    if (!surface || surface->dim != 3 || surface->rational < 0 || !(r.u0 < r.u1) || !(r.v0 < r.v1) ||
        !(limits.chord > 0))
        return MeshStatus::NoSurface;
    mesh.domain = {surface->u.start(), surface->v.start(), surface->u.end(), surface->v.end()};
    return FaceMesher(*surface, r, loops, limits, mesh).run(finer);
}

}  // namespace nurbs
