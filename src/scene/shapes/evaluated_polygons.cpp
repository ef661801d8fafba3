#include "scene/shapes/evaluated_polygons.h"

#include <algorithm>
#include <utility>

#include "base/finite.h"
#include "base/os/memory.h"
#include "meshes/polyset.h"
#include "scene/hanging/hangers.h"

bool EvaluatedPolygons::isSound() const {
    const size_t count = points.size() / 3;
    const auto isFor = [=](size_t numbers, size_t each) { return numbers == 0 || numbers == count * each; };
    const auto areThere = [=](const std::vector<int32_t>& list) {
        return std::ranges::all_of(list, [=](int32_t at) { return at >= 0 && size_t(at) < count; });
    };
    size_t sum = 0;
    for (const int32_t size : sizes) {
        if (size < 0) return false;
        sum += size_t(size);
    }
    return points.size() == 3 * count && isFor(normals.size(), 3) && isFor(sts.size(), 2) &&
           isFor(scalars.size(), 1) && isFor(colours.size(), 3) && isFor(marks.size(), 1) &&
           triangles.size() % 3 == 0 && quads.size() % 4 == 0 && sum == corners.size() &&
           areThere(triangles) && areThere(quads) && areThere(corners) && qx::areFinite(points) &&
           qx::areFinite(normals) && qx::areFinite(sts) && qx::areFinite(scalars);
}

void MO_release_evaluated_polygons(Hanger* hanger) {
    qx::freeRecord(static_cast<EvaluatedPolygons*>(hanger->data));
}

const EvaluatedPolygons* MO_evaluated_polygons(const PS_Polyset* polyset) {
    const Hanger* hanger = polyset ? MO_find_hanger(polyset->hangers, EVALUATED_POLYGONS_HANGER) : nullptr;
    return hanger ? static_cast<const EvaluatedPolygons*>(hanger->data) : nullptr;
}

bool MO_keep_evaluated_polygons(PS_Polyset* polyset, EvaluatedPolygons polygons) {
    if (!polyset || !polygons.isSound()) return false;
    MO_drop_evaluated_polygons(polyset);
    auto* const kept = qx::newRecord<EvaluatedPolygons>();
    *kept = std::move(polygons);
    polyset->hangers = insert_hanger(polyset->hangers, EVALUATED_POLYGONS_HANGER, -1, kept);
    return true;
}

void MO_drop_evaluated_polygons(PS_Polyset* polyset) {
    Hanger* const hanger = polyset ? MO_find_hanger(polyset->hangers, EVALUATED_POLYGONS_HANGER) : nullptr;
    if (hanger) polyset->hangers = MO_remove_hanger(polyset->hangers, hanger);
}
