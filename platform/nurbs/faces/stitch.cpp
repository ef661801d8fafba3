#include "nurbs/faces/stitch.h"

#include <algorithm>
#include <numeric>

#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"

using namespace nurbs;

namespace {

struct Neighbour {
    size_t face;
    bool isOnSameSide;
};
using Neighbours = std::vector<std::vector<Neighbour>>;

/// Only faces whose boxes are close along the longest way through all of them meet at all.
Neighbours joinAll(const std::vector<zq_face*>& faces, double tolerance, int checkpoints) {
    std::vector<size_t> order(faces.size());
    std::iota(order.begin(), order.end(), size_t{0});
    std::erase_if(order, [&](size_t i) { return !zq_box(faces[i]); });
    zq_mmbox all;
    zq_set_box_init(&all, 3);
    for (const size_t i : order) zq_box_box_join(&all, zq_box(faces[i]), &all, 3);
    int axis = 0;
    for (const int c : {1, 2})
        if (all.max[c] - all.min[c] > all.max[axis] - all.min[axis]) axis = c;
    std::ranges::sort(order, {}, [&](size_t i) { return zq_box(faces[i])->min[axis]; });
    Neighbours neighbours(faces.size());
    for (const double step : joiningSteps(tolerance)) {
        std::vector<size_t> open;
        for (const size_t i : order) {
            const double start = zq_box(faces[i])->min[axis] - step;
            std::erase_if(open, [&](size_t j) { return zq_box(faces[j])->max[axis] < start; });
            for (const size_t j : open) {
                int sameSide = 0;
                if (joinFaces(faces[i], faces[j], step, checkpoints, sameSide) == 0) continue;
                neighbours[i].push_back({j, sameSide >= 0});
                neighbours[j].push_back({i, sameSide >= 0});
            }
            open.push_back(i);
        }
    }
    return neighbours;
}

}  // namespace

std::vector<ZqOwned<zq_shell>> nurbs::stitched(const std::vector<zq_face*>& faces, double tolerance,
                                               int checkpoints) {
    for (zq_face* face : faces) {
        zq_leave_ring(face);
        if (!face->outer && (face->outer = zq_bld_srf_bnd(face->surface, 1))) face->outer->face = face;
        // What neighbours have had in common they will have again.
        zq_for_face_edges(face, [&](zq_tedge* edge) {
            const zq_boundary* other = edge->twin ? edge->twin->boundary : nullptr;
            if (edge->twin && (!other || other->face != face)) edge->twin = nullptr;
        });
        zq_face_join_seams(face, tolerance, checkpoints);
    }
    const Neighbours neighbours = joinAll(faces, tolerance, checkpoints);
    for (zq_face* face : faces) closeTinyEdges(face, tolerance);

    std::vector<ZqOwned<zq_shell>> shells;
    std::vector<bool> isDone(faces.size(), false);
    for (size_t first = 0; first < faces.size(); ++first) {
        if (isDone[first]) continue;
        std::vector<size_t> members{first};
        isDone[first] = true;
        std::vector<bool> turned(1, false);
        for (size_t i = 0; i < members.size(); ++i)
            for (const Neighbour& next : neighbours[members[i]]) {
                if (isDone[next.face]) continue;
                isDone[next.face] = true;
                members.push_back(next.face);
                turned.push_back(turned[i] != !next.isOnSameSide);
            }
        for (size_t i = 0; i < members.size(); ++i)
            if (turned[i]) faces[members[i]]->flipNormal = !faces[members[i]]->flipNormal;

        std::ranges::sort(members);
        zq_face* ring = nullptr;
        for (const size_t member : members) zq_join_ring(ring, faces[member]);
        shells.emplace_back(zq_sh_face(ring));
        shells.back()->closed = zq_n_sh_null_twin(shells.back().get(), 1) == 0;
    }
    return shells;
}
