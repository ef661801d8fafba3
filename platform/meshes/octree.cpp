/*
 * Sorts the triangles of a mesh into a tree of boxes and finds with it the place on the mesh
 * nearest to a point. The builder reorders one list of triangle numbers in place, so that a leaf
 * is a run in that list. The search goes down into the nearest box first and drops boxes further
 * away than the best place so far. The tree refers to triangles by number, so it must be used with
 * the mesh it was built from.
 */
#include "meshes/octree.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/finite.h"

namespace qxGeom {

namespace {

constexpr int32_t kFew = 8;   // triangles that aren't worth another division
constexpr int kDeepest = 40;  // far below what single precision can tell apart

}  // namespace

// ---- Sorting the triangles

struct Octree::Builder {
    const CompactMesh& mesh;
    Octree& tree;
    // Indexed by the triangle's number in the mesh, not by its position in `m_triangles`, which
    // `part` shuffles.
    std::vector<Float3> middles;

    // Whole triangles count, not their middles, so the boxes of neighbouring cells may overlap.
    void enclose(Cell& cell) const {
        cell.min.fill(HUGE_VALF);
        cell.max.fill(-HUGE_VALF);
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
            for (const int32_t corner : mesh.triangles[tree.m_triangles[i]])
                for (int k = 0; k < 3; ++k) {
                    cell.min[k] = std::min(cell.min[k], mesh.vertices[corner][k]);
                    cell.max[k] = std::max(cell.max[k], mesh.vertices[corner][k]);
                }
    }

    /// Lays the triangles on one side of a plane before those on the other. Answers where the latter begin.
    int32_t part(int32_t first, int32_t last, int axis, float plane) {
        const auto at = tree.m_triangles.begin();
        return int32_t(
            std::partition(at + first, at + last, [&](int32_t i) { return middles[i][axis] < plane; }) - at);
    }

    void divide(int32_t index, int depth) {
        // A copy, as adding children may move the cells in memory.
        const Cell cell = tree.m_cells[index];
        if (cell.count <= kFew || depth == kDeepest) return;
        Float3 low, high;
        low.fill(HUGE_VALF);
        high.fill(-HUGE_VALF);
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
            for (int k = 0; k < 3; ++k) {
                const float middle = middles[tree.m_triangles[i]][k];
                low[k] = std::min(low[k], middle);
                high[k] = std::max(high[k], middle);
            }
        // Through the middle of the middles: flat and long parts of a mesh aren't cut across where nothing lies.
        int32_t bounds[9] = {cell.first, 0, 0, 0, 0, 0, 0, 0, cell.first + cell.count};
        // The first round sets bounds[4] by x, the second bounds[2] and [6] by y, the third the
        // odd ones by z. Child 5, from bounds[5] to bounds[6], thus has the upper x, the lower y
        // and the upper z.
        for (int axis = 0, step = 4; axis < 3; ++axis, step /= 2)
            for (int i = 0; i < 8; i += 2 * step)
                bounds[i + step] = part(bounds[i], bounds[i + 2 * step], axis, (low[axis] + high[axis]) / 2);

        const auto firstChild = int32_t(tree.m_cells.size());
        for (int i = 0; i < 8; ++i) {
            if (bounds[i] == bounds[i + 1]) continue;
            Cell& child = tree.m_cells.emplace_back();
            child.first = bounds[i];
            child.count = bounds[i + 1] - bounds[i];
            enclose(child);
        }
        const auto children = int32_t(tree.m_cells.size()) - firstChild;
        // A single child would hold the same triangles as its parent, and dividing it would gain
        // nothing. The parent stays a leaf instead, even with more than `kFew`.
        if (children == 1) {  // all in one place
            tree.m_cells.pop_back();
            return;
        }
        // From here on `first` and `count` tell of child cells, no longer of triangles. The
        // children lie in one run because they are all added before one of them is divided.
        tree.m_cells[index].first = firstChild;
        tree.m_cells[index].count = children;
        tree.m_cells[index].isLeaf = false;
        for (int32_t i = 0; i < children; ++i) divide(firstChild + i, depth + 1);
    }
};

Octree::Octree(const CompactMesh& mesh) {
    Builder builder{mesh, *this, std::vector<Float3>(mesh.triangles.size())};
    for (size_t i = 0; i < mesh.triangles.size(); ++i) {
        const Triangle& t = mesh.triangles[i];
        Float3& middle = builder.middles[i];
        // Divided before adding, so that large coordinates don't overflow the sum.
        for (int k = 0; k < 3; ++k)
            middle[k] = mesh.vertices[t[0]][k] / 3 + mesh.vertices[t[1]][k] / 3 + mesh.vertices[t[2]][k] / 3;
        // A corner that is infinite or not a number spoils the middle; such a triangle is left out
        // and can't be found.
        if (qx::areFinite(middle)) m_triangles.push_back(int32_t(i));
    }
    if (m_triangles.empty()) return;
    Cell& all = m_cells.emplace_back();
    all.count = int32_t(m_triangles.size());
    builder.enclose(all);
    builder.divide(0, 0);
    m_cells.shrink_to_fit();
}

size_t Octree::sizeInBytes() const {
    return sizeof *this + m_cells.capacity() * sizeof(Cell) + m_triangles.capacity() * sizeof(int32_t);
}

// ---- The nearest place

namespace {

double dot(const double* a, const double* b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

}  // namespace

TrianglePlace nearestOnTriangle(const double* b, const double* c, const double* p) {
    const auto placeAt = [&](double s, double t) {
        const double away[] = {p[0] - s * b[0] - t * c[0], p[1] - s * b[1] - t * c[1],
                               p[2] - s * b[2] - t * c[2]};
        return TrianglePlace{{1 - s - t, s, t}, dot(away, away)};
    };
    const double bb = dot(b, b), bc = dot(b, c), cc = dot(c, c), bp = dot(b, p), cp = dot(c, p);
    const double area = bb * cc - bc * bc;
    const double s = cc * bp - bc * cp, t = bb * cp - bc * bp;
    if (area > 0 && s >= 0 && t >= 0 && s + t <= area) return placeAt(s / area, t / area);
    // Else on one of the sides; triangles without an area have nothing else.
    const auto share = [](double along, double length2) {
        return length2 > 0 ? std::clamp(along / length2, 0.0, 1.0) : 0;
    };
    // `between` runs from b to c. For p = (4, 4, 0) over the same triangle it is 16 / 32 = 0.5,
    // which gives a squared distance of 8 against 16 on the other two sides.
    const double onB = share(bp, bb), onC = share(cp, cc),
                 between = share(cp - bp + bb - bc, bb - 2 * bc + cc);
    const TrianglePlace sides[] = {placeAt(onB, 0), placeAt(0, onC), placeAt(1 - between, between)};
    return *std::ranges::min_element(sides, {}, &TrianglePlace::distance2);
}

namespace {

// Nought inside the box. No triangle of the cell can be nearer than this, which lets the search
// skip it whole.
double distance2(const Octree::Cell& cell, const double* p) {
    double sum = 0;
    for (int k = 0; k < 3; ++k) {
        const double away = std::max({cell.min[k] - p[k], p[k] - cell.max[k], 0.0});
        sum += away * away;
    }
    return sum;
}

}  // namespace

bool meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const double* point, double maxDistance,
                      MeshCoordinate& nearest) {
    const std::vector<Octree::Cell>& cells = octree.cells();
    if (cells.empty() || !(maxDistance >= 0)) return false;
    double best = maxDistance * maxDistance;
    TrianglePlace place{};
    int32_t found = -1;

    std::vector<std::pair<double, int32_t>> waiting{{distance2(cells[0], point), 0}};
    while (!waiting.empty()) {
        const auto [away, index] = waiting.back();
        waiting.pop_back();
        if (away > best) continue;
        const Octree::Cell& cell = cells[index];
        if (!cell.isLeaf) {
            const size_t before = waiting.size();
            for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
                if (const double its = distance2(cells[i], point); its <= best) waiting.emplace_back(its, i);
            std::sort(waiting.begin() + before, waiting.end(), std::greater());  // the nearest one is next
            continue;
        }
        for (int32_t i = cell.first; i < cell.first + cell.count; ++i) {
            const int32_t triangle = octree.triangles()[i];
            const Triangle& t = mesh.triangles[triangle];
            const Float3& a = mesh.vertices[t[0]];
            double b[3], c[3], p[3];
            for (int k = 0; k < 3; ++k) {
                b[k] = double(mesh.vertices[t[1]][k]) - a[k];
                c[k] = double(mesh.vertices[t[2]][k]) - a[k];
                p[k] = point[k] - a[k];
            }
            const TrianglePlace here = nearestOnTriangle(b, c, p);
            // The limit itself counts: with a maximum of 2, a first triangle at exactly 2 is
            // taken, a second one as far isn't.
            if (here.distance2 > best || (found >= 0 && here.distance2 == best)) continue;
            best = here.distance2;
            place = here;
            found = triangle;
        }
    }
    if (found < 0) return false;
    nearest.triangle = found;
    nearest.distance = std::sqrt(best);
    std::ranges::copy(place.weights, nearest.weights);
    for (int k = 0; k < 3; ++k) {
        nearest.point[k] = 0;
        for (int corner = 0; corner < 3; ++corner)
            nearest.point[k] += place.weights[corner] * mesh.vertices[mesh.triangles[found][corner]][k];
    }
    return true;
}

}  // namespace qxGeom
