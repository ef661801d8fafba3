/*
 * Finds what hangs together with a surface by a breadth-first search over edges that lie together.
 * World copies of the faces of the seed and the candidates go into one list, with a table that
 * tells which appearance owns each face. The joints found among the edges are turned into links
 * between appearances through that table. The search then follows the links from index 0, the
 * seed, so the answer begins with it and goes outwards.
 */
#include "geometry/joined_surfaces.h"

#include <algorithm>

#include "geometry/meshes/tessellation.h"
#include "geometry/world_copies.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"

namespace {

bool isSurface(const Dag_node* node) {
    return DAG_get_zq_surface(node) != nullptr;
}

}  // namespace

std::vector<DagNodeInstance> MO_surfaces_joined_to(const DagNodeInstance& seed, double tolerance) {
    if (!seed.isValid() || !isSurface(seed.node())) return {};
    std::vector<DagNodeInstance> all{seed};
    // Side 0 goes with either side, while sides that are both set must be equal.
    const int side = seed.symmetrySide();
    for (DagNodeInstance& shown : MO_shown_appearances(nullptr, isSurface))
        if (const int its = shown.symmetrySide();
            !(shown == seed) && !DAG_get_templated(shown.node()) && (side == 0 || its == 0 || its == side))
            all.push_back(std::move(shown));

    std::vector<zq_face*> faces;
    std::vector<std::pair<const zq_face*, size_t>> owners;
    for (size_t i = 0; i < all.size(); ++i) {
        MO_copy_world_faces(all[i], faces);
        // The owners trail the faces, so what was just added belongs to appearance i. Two faces
        // and then three give 0, 0, 1, 1, 1.
        for (size_t k = owners.size(); k < faces.size(); ++k) owners.emplace_back(faces[k], i);
    }
    const std::vector<ZqOwnedFaces> owned(faces.begin(), faces.end());
    // Sorted by face pointer, as the binary search below needs it.
    std::ranges::sort(owners);
    std::vector<std::vector<size_t>> neighbours(all.size());
    for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(faces, tolerance)) {
        size_t sides[2];
        for (const int i : {0, 1}) {
            const zq_face* face = joint.edges[i]->boundary->face;
            sides[i] =
                std::ranges::lower_bound(owners, face, {}, &decltype(owners)::value_type::first)->second;
        }
        neighbours[sides[0]].push_back(sides[1]), neighbours[sides[1]].push_back(sides[0]);
    }

    std::vector<size_t> order{0};
    std::vector<char> isFound(all.size(), false);
    isFound[0] = true;
    // The order is queue and result at once and grows during the walk, hence an index and no
    // iterator.
    for (size_t next = 0; next < order.size(); ++next)
        for (const size_t neighbour : neighbours[order[next]])
            if (!std::exchange(isFound[neighbour], true)) order.push_back(neighbour);
    std::vector<DagNodeInstance> joined;
    for (const size_t i : order) joined.push_back(all[i]);
    return joined;
}
