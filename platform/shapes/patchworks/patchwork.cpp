/*
 * Finds where the edges of faces run together, and judges from these joints how the faces turn
 * against each other and which ones run on smoothly. Both entry points work on copies, whose
 * addresses a table leads back to the numbers of the input; the copies have to outlive the joints,
 * which point to their edges. One spreads a sense from the first face over a graph of neighbours,
 * the other merges groups over smooth joints and then parts faces that meet at a sharp one.
 */
#include "shapes/patchworks/patchwork.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_map>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Neighbour {
    int face;
    bool isTurned;
};

bool placeOn(const zq_tedge& edge, double t, double uv[2]) {
    double place[3];
    if (zq_eval1_0(t, edge.pedge, place) != 0) return false;
    std::copy_n(place, 2, uv);
    return true;
}

/// The largest angle between the tangent planes of two faces along a joint.
double angleAlong(const nurbs::EdgeJoint& joint, const zq_surface& first, const zq_surface& second) {
    constexpr int kPlaces = 16;
    // Places that can't be evaluated are skipped; if all of them are, the joint counts as having
    // no angle.
    double most = 0;
    for (int i = 0; i <= kPlaces; ++i) {
        const double share = double(i) / kPlaces;
        double uv[2], its[2], P[3], N[3], M[3];
        if (!placeOn(*joint.edges[0], std::lerp(joint.from[0], joint.to[0], share), uv) ||
            !placeOn(*joint.edges[1], std::lerp(joint.from[1], joint.to[1], share), its) ||
            zq_eval2_0normal(uv[0], uv[1], &first, P, N) != 0)
            continue;
        // Both edges may pass their places at different speeds.
        if (qxZQ::closestPointNearUV(&second, P, its, -1) != 0 ||
            zq_eval2_0normal(its[0], its[1], &second, nullptr, M) != 0)
            continue;
        // The sine has no sign, so faces turned against each other still compare as planes:
        // normals 170 degrees apart give 10, and nothing exceeds a right angle.
        most = std::max(most, std::asin(std::min(1., cross(Vector(N), Vector(M)).length())));
    }
    return most;
}

std::vector<Point> placesAlong(const nurbs::EdgeJoint& joint, const zq_surface& first) {
    std::vector<Point> places;
    for (const double share : {0.05, 0.25, 0.5, 0.75, 0.95}) {
        double uv[2], P[4];
        if (placeOn(*joint.edges[0], std::lerp(joint.from[0], joint.to[0], share), uv) &&
            zq_eval_srf_0(uv[0], uv[1], &first, P) == 0)
            places.emplace_back(P);
    }
    return places;
}

/// Between faces, and long enough to tell how these lie: each end may be off by the gap, so crumbs of edges at a corner run any way.
std::vector<nurbs::EdgeJoint> jointsBetween(const std::vector<zq_face*>& faces, double gap) {
    std::vector<nurbs::EdgeJoint> joints = nurbs::edgesTogether(faces, gap);
    // A seam where a face meets itself says nothing about neighbours. With a gap of 0.01, a joint
    // of 0.02 goes and one of 0.03 stays.
    std::erase_if(joints, [=](const nurbs::EdgeJoint& joint) {
        return joint.edges[0]->boundary->face == joint.edges[1]->boundary->face || joint.length <= 2 * gap;
    });
    return joints;
}

}  // namespace

const char* Patchwork::message() const {
    if (faces.empty()) return "Empty multi-surface is not allowed.";
    if (hasGaps && hasBreaks)
        return "The surface set contains gap(s) and tangent break(s). Please re-select.";
    if (hasBreaks) return "The surface set contains tangent break(s). Please re-select.";
    if (hasGaps) return "The surface set contains gap(s). Please re-select.";
    return isOneSided ? "The surface set has only one side. Please re-select." : nullptr;
}

Patchwork MS_patchwork(std::span<const zq_face* const> faces, bool isFlipped, double gap, double angle) {
    Patchwork patchwork;
    // Apart also marks the faces that the walk below hasn't reached yet.
    patchwork.faces.assign(faces.size(), PatchSense::Apart);
    // To be compared edges are drawn, and become neighbours: that is done to copies.
    std::vector<ZqOwnedFaces> copies;
    std::vector<zq_face*> all;
    // Null faces have no copy, so positions differ: of {A, null, B}, B is at 1 in `all`, but its
    // number is 2.
    std::unordered_map<const zq_face*, int> numbers;
    for (size_t i = 0; i < faces.size(); ++i) {
        zq_face* copy = faces[i] ? copies.emplace_back(zq_copy(faces[i])).get() : nullptr;
        if (!copy) continue;
        numbers[copy] = static_cast<int>(i);
        all.push_back(copy);
    }
    if (all.empty()) {
        patchwork.hasGaps = !faces.empty();
        return patchwork;
    }

    std::vector<std::vector<Neighbour>> neighbours(faces.size());
    for (const nurbs::EdgeJoint& joint : jointsBetween(all, gap)) {
        const zq_face *a = joint.edges[0]->boundary->face, *b = joint.edges[1]->boundary->face;
        const int i = numbers[a], k = numbers[b];
        // Faces with the same side up run along a shared edge in opposite directions; the same
        // direction means that one is turned.
        const bool isTurned = !joint.runsAgainst();
        neighbours[i].push_back({k, isTurned}), neighbours[k].push_back({i, isTurned});
        patchwork.joints.push_back({{i, k}, placesAlong(joint, *a->surface)});
        patchwork.gap = std::max(patchwork.gap, joint.gap);
        patchwork.angle = std::max(patchwork.angle, angleAlong(joint, *a->surface, *b->surface));
    }
    patchwork.hasBreaks = patchwork.angle > angle;
    // Faces on one surface have its normals, also where a door is cut free in its panel.
    std::unordered_map<const zq_surface*, int> lastOn;
    for (const zq_face* face : all) {
        const int i = numbers[face];
        // Each face is linked to the last one before it on the same surface, so A, B and C hang
        // together as A-B and B-C. Gap and angle stay as the joints left them.
        if (const auto [last, isFirst] = lastOn.try_emplace(faces[i]->surface, i); !isFirst) {
            neighbours[i].push_back({last->second, false}), neighbours[last->second].push_back({i, false});
            last->second = i;
        }
    }

    const auto turned = [](PatchSense sense) {
        return sense == PatchSense::Along ? PatchSense::Turned : PatchSense::Along;
    };
    const int first = numbers[all.front()];
    patchwork.faces[first] = isFlipped ? PatchSense::Turned : PatchSense::Along;
    std::vector<int> reached{first};
    for (size_t next = 0; next < reached.size(); ++next) {
        const PatchSense own = patchwork.faces[reached[next]];
        for (const Neighbour& neighbour : neighbours[reached[next]]) {
            PatchSense& its = patchwork.faces[neighbour.face];
            const PatchSense wanted = neighbour.isTurned ? turned(own) : own;
            // A face that has its sense is only checked. In a ring of 0, 1 and 2 where just the
            // link 2-0 is turned, 1 becomes Along and 2 Turned, but 1 wants 2 to be Along.
            if (its == PatchSense::Apart)
                its = wanted, reached.push_back(neighbour.face);
            else if (its != wanted)
                patchwork.isOneSided = true;
        }
    }
    // Null faces are never reached, so they count as gaps too.
    patchwork.hasGaps = reached.size() < faces.size();
    return patchwork;
}

std::vector<int> MS_smooth_groups(std::span<const zq_face* const> faces, double gap, double angle) {
    std::vector<int> groups(faces.size());
    std::iota(groups.begin(), groups.end(), 0);
    std::vector<ZqOwnedFaces> copies;
    std::vector<zq_face*> all;
    std::unordered_map<const zq_face*, int> numbers;
    for (const zq_face* face : faces) {
        numbers[copies.emplace_back(zq_copy(face)).get()] = static_cast<int>(all.size());
        all.push_back(copies.back().get());
    }
    // Sharp joints wait until all merging is done, as their faces may still come together by
    // another way.
    std::vector<std::pair<int, int>> apart;
    for (const nurbs::EdgeJoint& joint : jointsBetween(all, gap)) {
        const zq_face *a = joint.edges[0]->boundary->face, *b = joint.edges[1]->boundary->face;
        const int i = numbers[a], k = numbers[b];
        // The whole group of k takes the number of i's. Both numbers are copied for this, since
        // references into `groups` would change during the replacement.
        if (angleAlong(joint, *a->surface, *b->surface) > angle)
            apart.emplace_back(i, k);
        else if (groups[i] != groups[k])
            std::ranges::replace(groups, int(groups[k]), int(groups[i]));
    }
    const auto size = [&](int face) {
        const zq_mmbox& box = *zq_box(all[face]->surface);
        return distance(qxLinear::Point(box.min), qxLinear::Point(box.max));
    };
    // The face whose surface has the larger box leaves the group, or i if they are equal. An
    // earlier split may have parted the two already.
    for (const auto& [i, k] : apart) {
        if (groups[i] != groups[k]) continue;
        const int alone = size(i) < size(k) ? k : i, other = alone == i ? k : i;
        // Each group has the number of one of its faces.
        if (groups[alone] == alone) std::ranges::replace(groups, alone, other);
        groups[alone] = alone;
    }
    return groups;
}
