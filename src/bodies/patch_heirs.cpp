/*
 * Matches the patches that leave a cage with those that come, by the place they cover in the cage
 * and not by their surfaces. `whichTakePlaces` first picks the coming faces that count,
 * `PatchCells` turns both sets into quadrilaterals with a search tree, and `findPatchHeirs` looks
 * up the middles of one set in the other. The index of a patch in its `PatchCells` is also what a
 * search returns, so results address the lists directly.
 */
#include "bodies/patch_heirs.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "base/groups.h"
#include "meshes/closest.h"

using qxLinear::Point;

namespace qxDMD {

namespace {

using Cell = std::array<Point, 4>;
// A cell stands for one patch, in the order of the face's `patches`. Four corners give one cell,
// any other number one for each corner: a triangle gives three, each going from its corner over
// the middle of one edge and the middle of the face to the middle of the other edge.
std::vector<Cell> cellsOf(const Subdiv::Cage& cage, int32_t face) {
    std::vector<Point> corners;
    for (const int32_t v : cage.corners(face)) corners.push_back(cage.vertex(v));
    const size_t count = corners.size();
    if (count == 4) return {{corners[0], corners[1], corners[2], corners[3]}};
    const auto between = [](const Point& a, const Point& b) { return a + (b - a) / 2; };
    Point middle;
    for (const Point& corner : corners) middle += qxLinear::Vector(corner) / double(count);
    std::vector<Cell> cells;
    for (size_t i = 0; i < count; ++i)
        cells.push_back({corners[i], between(corners[i], corners[(i + 1) % count]), middle,
                         between(corners[i], corners[(i + count - 1) % count])});
    return cells;
}

/// Those that hang together with a corner that was there before.
std::vector<SubdivFaceRef> whichTakePlaces(const Subdiv::Cage& before, std::span<const SubdivFaceRef> leaving,
                                           const Subdiv::Cage& after, std::span<const SubdivFaceRef> coming) {
    std::unordered_set<int32_t> corners;
    for (const SubdivFaceRef& face : leaving)
        if (before.hasFace(face->id))
            for (const int32_t v : before.corners(face->id)) corners.insert(v);
    // Faces that share a vertex fall into one group, so a face without an old corner still counts
    // through its neighbours. If face 0 has an old corner, 1 shares a new one with 0, and 2 shares
    // none, then 0 and 1 are taken and 2 isn't.
    qx::Groups<> groups(coming.size());
    std::unordered_map<int32_t, int32_t> firstAt;
    std::vector<bool> touch(coming.size());
    for (size_t i = 0; i < coming.size(); ++i)
        for (const int32_t v : after.corners(coming[i]->id)) {
            if (corners.contains(v)) touch[i] = true;
            const auto [first, isNew] = firstAt.emplace(v, int32_t(i));
            if (!isNew) groups.join(first->second, int32_t(i));
        }
    std::unordered_set<int32_t> taking;
    for (size_t i = 0; i < coming.size(); ++i)
        if (touch[i]) taking.insert(groups.of(int32_t(i)));
    std::vector<SubdivFaceRef> all;
    for (size_t i = 0; i < coming.size(); ++i)
        if (taking.contains(groups.of(int32_t(i)))) all.push_back(coming[i]);
    return all;
}

/// Patches by what they cover.
class PatchCells {
 public:
    PatchCells(const Subdiv::Cage& cage, std::span<const SubdivFaceRef> faces) {
        for (const SubdivFaceRef& face : faces) {
            if (!cage.hasFace(face->id)) continue;
            const std::vector<Cell> its = cellsOf(cage, face->id);
            // Cells and patches are paired by index, as far as both go.
            for (size_t i = 0; i < its.size() && i < face->patches.size(); ++i) add(face->patches[i], its[i]);
        }
        m_sorted = qxGeom::meshOctree(m_mesh);
    }
    const std::vector<PatchInCage>& patches() const { return m_patches; }
    const Point& middleOf(size_t patch) const { return m_middles[patch]; }
    std::optional<size_t> nearest(const Point& place) const {
        qxGeom::MeshCoordinate found;
        if (!qxGeom::meshClosestPoint(m_mesh, m_sorted, place.data(), HUGE_VAL, found)) return {};
        // `add` puts in two triangles for each patch, so triangles 6 and 7 both belong to patch 3.
        return size_t(found.triangle / 2);
    }

 private:
    void add(Dag_node* patch, const Cell& cell) {
        const auto first = int32_t(m_mesh.vertices.size());
        Point middle;
        for (const Point& p : cell) {
            m_mesh.vertices.push_back({float(p[0]), float(p[1]), float(p[2])});
            middle += qxLinear::Vector(p) / 4;
        }
        m_mesh.triangles.push_back({first, first + 1, first + 2});
        m_mesh.triangles.push_back({first, first + 2, first + 3});
        m_patches.push_back({patch, cell}), m_middles.push_back(middle);
    }
    std::vector<PatchInCage> m_patches;
    std::vector<Point> m_middles;
    qxGeom::CompactMesh m_mesh;  ///< two triangles for each
    qx::BoxTree m_sorted;
};

}  // namespace

std::vector<PatchHeirs> findPatchHeirs(const Subdiv::Cage& before, std::span<const SubdivFaceRef> leaving,
                                       const Subdiv::Cage& after, std::span<const SubdivFaceRef> coming) {
    const PatchCells former(before, leaving), next(after, whichTakePlaces(before, leaving, after, coming));
    std::vector<PatchHeirs> all;
    for (const PatchInCage& patch : former.patches()) all.push_back({patch, {}});
    for (size_t i = 0; i < next.patches().size(); ++i)
        if (const auto its = former.nearest(next.middleOf(i))) all[*its].heirs.push_back(next.patches()[i]);
    // Where two patches became one, the loop above gave it to only one of them. The other finds it
    // here, so the same patch can be heir to several. If `next` has no patches, the heirs stay
    // empty.
    for (size_t i = 0; i < all.size(); ++i)  // several have become one
        if (all[i].heirs.empty())
            if (const auto its = next.nearest(former.middleOf(i)))
                all[i].heirs.push_back(next.patches()[*its]);
    return all;
}

}  // namespace qxDMD
