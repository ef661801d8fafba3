#include "meshes/deviation.h"

#include <cmath>

#include "base/os/tasks.h"
#include "base/progress.h"
#include "meshes/places.h"

namespace qxGeom {

std::vector<float> meshDeviation(const CompactMesh& tested, std::span<const CompactMesh> references,
                                 qxUtil::Progress* progress) {
    struct Reference {
        explicit Reference(const CompactMesh& its) : mesh(its), tree(meshOctree(its)), places(its) {}
        const CompactMesh& mesh;
        const qx::BoxTree tree;
        const MeshPlaces places;
    };
    std::vector<Reference> all;
    for (const CompactMesh& reference : references)
        if (!reference.triangles.empty()) all.emplace_back(reference);
    if (all.empty()) return {};

    std::vector<float> values(tested.vertices.size());
    constexpr size_t kGrain = 64;
    qxUtil::parallelFor(values.size(), kGrain, [&](size_t from, size_t to) {
        if (progress && progress->cancelled()) return;
        for (size_t i = from; i < to; ++i) {
            const qxLinear::Point point(tested.vertices[i].data());
            MeshCoordinate nearest;
            nearest.distance = HUGE_VAL;
            const Reference* owner = nullptr;
            for (const Reference& each : all)
                if (meshClosestPoint(each.mesh, each.tree, point.data(), nearest.distance, nearest))
                    owner = &each;
            if (!owner) continue;
            const qxLinear::Vector way = point - qxLinear::Point(nearest.point);
            const bool isInside = dot(way, meshOutward(owner->mesh, owner->places, nearest, false)) < 0;
            values[i] = static_cast<float>(isInside ? -nearest.distance : nearest.distance);
        }
        if (progress) progress->advance(static_cast<double>(to - from) / static_cast<double>(values.size()));
    });
    if (progress && progress->cancelled()) return {};
    return values;
}

}  // namespace qxGeom
