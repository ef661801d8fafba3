#include "nurbs/faces/stitch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <unordered_map>

#include "base/linear/points.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/one_side.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"
#include "nurbs/triangles/tessellate.h"

using namespace nurbs;

namespace {

/// Faces with edges in common, each way round. Where some edges of two faces say that they show the same side, and others not, the longer
/// ones count.
Neighbours neighboursAmong(const std::vector<zq_face*>& faces, const std::vector<EdgeJoint>& joints) {
    std::unordered_map<const zq_face*, size_t> numbers;
    for (size_t i = 0; i < faces.size(); ++i) numbers[faces[i]] = i;
    struct Vote {
        std::pair<size_t, size_t> faces;
        double length;  ///< below 0 where they show different sides
    };
    std::vector<Vote> votes;
    for (const EdgeJoint& joint : joints) {
        const zq_face *a = joint.edges[0]->boundary->face, *b = joint.edges[1]->boundary->face;
        const bool isOnSameSide = joint.runsAgainst() == (!a->flipNormal == !b->flipNormal);
        if (a != b)
            votes.push_back(
                {std::minmax(numbers[a], numbers[b]), isOnSameSide ? joint.length : -joint.length});
    }
    std::ranges::sort(votes, {}, &Vote::faces);
    Neighbours neighbours(faces.size());
    for (auto vote = votes.begin(); vote != votes.end();) {
        const auto [a, b] = vote->faces;
        double sum = 0;
        for (; vote != votes.end() && vote->faces == std::pair(a, b); ++vote) sum += vote->length;
        neighbours[a].push_back({std::abs(sum), b, sum < 0});
        neighbours[b].push_back({std::abs(sum), a, sum < 0});
    }
    return neighbours;
}

/// The area by half of the way round. 0 where that can't be told.
double widthOf(const zq_face* face, double chord) {
    const Tessellation made = tessellateFace(face, {.chord = chord});
    if (!made.done() || made.faces.empty()) return 0;
    const FaceMesh& mesh = made.faces[0];
    const auto point = [&](int corner) { return qxLinear::Point(mesh.vertices[corner].point); };
    double area = 0, round = 0;
    std::map<std::pair<int, int>, int> uses;
    for (const std::array<int, 3>& t : mesh.triangles) {
        area += cross(point(t[1]) - point(t[0]), point(t[2]) - point(t[0])).length() / 2;
        for (int k = 0; k < 3; ++k) ++uses[std::minmax({t[k], t[(k + 1) % 3]})];
    }
    for (const auto& [edge, count] : uses)
        if (count == 1) round += distance(point(edge.first), point(edge.second));
    return round > 0 ? 2 * area / round : 0;
}

/// Each of its edges runs back along the others.
bool enclosesNothing(const zq_face* face, double apart) {
    std::vector<TrimCurve> edges;
    zq_for_face_edges(face, [&](const zq_tedge* edge) { edges.emplace_back(edge); });
    const auto isBesideAnother = [&](const TrimCurve& edge, double share) {
        double uv[2], p[3];
        return edge.at(std::lerp(edge.start(), edge.end(), share), uv, p) &&
               std::ranges::any_of(edges, [&](const TrimCurve& other) {
                   double distance = HUGE_VAL;
                   if (&other != &edge) other.nearest(p, other.start(), other.end(), &distance);
                   return distance <= apart;
               });
    };
    return std::ranges::all_of(edges, &TrimCurve::operator bool) &&
           std::ranges::all_of(edges, [&](const TrimCurve& edge) {
               return std::ranges::all_of(std::array{0.25, 0.5, 0.75},
                                          [&](double share) { return isBesideAnother(edge, share); });
           });
}

}  // namespace

double nurbs::reachAmong(const std::vector<zq_face*>& faces, double most) {
    constexpr double kOfWidth = 0.25, kWide = 0.01;
    double reach = most;
    for (const zq_face* face : faces) {
        const double width = widthOf(face, most);
        if (width > 0) reach = std::min(reach, kOfWidth * width);
    }
    return std::max(reach, kWide * most);
}

std::vector<ZqOwned<zq_shell>> nurbs::stitched(const std::vector<zq_face*>& faces, double tolerance) {
    for (zq_face* face : faces) {
        zq_leave_ring(face);
        // What neighbours have had in common they will have again.
        zq_for_face_edges(face, [&](zq_tedge* edge) {
            const zq_boundary* other = edge->twin ? edge->twin->boundary : nullptr;
            if (edge->twin && (!other || other->face != face)) edge->twin = nullptr;
        });
    }
    std::vector<EdgeJoint> joints = edgesTogether(faces, tolerance);
    // Next to nothing may run anywhere. Where longer edges meet it goes.
    constexpr double kNothing = 0.05;  // of the tolerance
    std::erase_if(joints, [&](const EdgeJoint& joint) { return joint.length <= kNothing * tolerance; });
    const Neighbours neighbours = neighboursAmong(faces, joints);
    joinEdges(joints);
    std::vector<zq_face*> rest;
    for (zq_face* face : faces)
        if (hasTinyEdges(face, tolerance) && enclosesNothing(face, kNothing * tolerance))
            delete face;
        else
            rest.push_back(face);
    if (rest.size() < faces.size()) return stitched(rest, tolerance);
    for (zq_face* face : faces) closeTinyEdges(face, tolerance);

    std::vector<ZqOwned<zq_shell>> shells;
    std::vector<bool> isDone(faces.size(), false);
    for (size_t first = 0; first < faces.size(); ++first) {
        if (isDone[first]) continue;
        std::vector<size_t> members;
        forHangingTogether(neighbours, first, isDone, [&](size_t face, bool isTurned) {
            members.push_back(face);
            if (isTurned) faces[face]->flipNormal = !faces[face]->flipNormal;
        });

        std::ranges::sort(members);
        zq_face* ring = nullptr;
        for (const size_t member : members) zq_join_ring(ring, faces[member]);
        shells.emplace_back(zq_sh_face(ring));
        shells.back()->closed = zq_n_sh_null_twin(shells.back().get(), 1) == 0;
    }
    return shells;
}
