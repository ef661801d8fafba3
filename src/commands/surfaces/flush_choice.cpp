#include "commands/surfaces/flush_choice.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "commands/surfaces/met_surfaces.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Point;

namespace {

bool isWithin(const zq_face* faces, double u, double v) {
    const zq_mmbox here{{u, v, 0}, {u, v, 0}};
    bool isIn = !faces;
    zq_for_ring(faces,
                [&](const zq_face* face) { isIn = isIn || nurbs::Region(face, here).contains(u, v, 0); });
    return isIn;
}

struct Common {
    double its[2], others[2];
};
/// Where a net of places on the one comes upon the other. Nothing for faces that look at each other.
std::optional<Common> commonPlace(const MetSurface& one, const MetSurface& other, double near) {
    const zq_surface &its = *one.its.surface, &others = *other.its.surface;
    constexpr int kSteps = 12;
    for (int i = 0; i < kSteps * kSteps; ++i) {
        Common at{{std::lerp(its.u.start(), its.u.end(), (i % kSteps + 0.43) / kSteps),
                   std::lerp(its.v.start(), its.v.end(), (i / kSteps + 0.57) / kSteps)},
                  {}};
        const Point place = nurbs::pointAt(its, at.its[0], at.its[1]);
        if (zq_cls_pt_srf(&others, place.data(), at.others) != 1 ||
            distance(place, nurbs::pointAt(others, at.others[0], at.others[1])) >= near)
            continue;
        const double along = dot(nurbs::normalAt(its, at.its[0], at.its[1]),
                                 nurbs::normalAt(others, at.others[0], at.others[1]));
        if ((along > 0) != (one.isTurned == other.isTurned)) return std::nullopt;
        if (isWithin(one.faces.get(), at.its[0], at.its[1]) &&
            isWithin(other.faces.get(), at.others[0], at.others[1]))
            return at;
    }
    return std::nullopt;
}

/// The smaller one may lie between all places of the other's net.
std::array<const MetSurface*, 2> bySize(const MetSurface* a, const MetSurface* b) {
    const auto sizeOf = [](const MetSurface* its) {
        const zq_mmbox& box = *zq_box(its->its.surface.get());
        return zq_v_dist(box.min, box.max, 3);
    };
    return sizeOf(a) < sizeOf(b) ? std::array{a, b} : std::array{b, a};
}

bool isShownAt(const FlushChoice::Place& place) {
    return place.face && !DAG_get_disp_invisible(place.face) && !DAG_is_trimmed_away(place.face) &&
           isWithin(DAG_get_first_trim_region(place.face), place.u, place.v);
}

}  // namespace

void FlushChoice::note(const std::vector<MetSurface>& targets, const std::vector<MetSurface>& firsts,
                       const FlushPairs& pairs, double near) {
    onTarget.clear(), onFirst.clear();
    for (const auto& [inTarget, inFirst] : pairs) {
        const MetSurface *const target = &targets[inTarget], *const first = &firsts[inFirst];
        std::optional<Common> at;
        for (const MetSurface* const one : bySize(target, first))
            if (!at && (at = commonPlace(*one, one == target ? *first : *target, near)) && one == first)
                std::swap(at->its, at->others);
        if (!at) continue;
        onTarget.push_back({target->its.node, at->its[0], at->its[1]});
        onFirst.push_back({first->its.node, at->others[0], at->others[1]});
    }
}

void FlushChoice::settle() {
    if (kept != Kept::Unknown) return;
    int more = 0;
    for (size_t i = 0; i < std::min(onTarget.size(), onFirst.size()); ++i)
        more += int(isShownAt(onTarget[i])) - int(isShownAt(onFirst[i]));
    if (more != 0) kept = more > 0 ? Kept::Target : Kept::First;
}

bool FlushChoice::isOpen() const {
    for (size_t i = 0; kept == Kept::Unknown && i < std::min(onTarget.size(), onFirst.size()); ++i)
        if (isShownAt(onTarget[i]) && isShownAt(onFirst[i])) return true;
    return false;
}

bool FlushChoice::follow(const Dag_node* face, const NewParameters& now) {
    bool isThere = false;
    for (std::vector<Place>* const places : {&onTarget, &onFirst})
        for (Place& its : *places)
            if (its.face == face) {
                const auto [u, v] = now.place(its.u, its.v);
                its.u = u, its.v = v, isThere = true;
            }
    return isThere;
}

void FlushChoice::forget(const void* record) {
    for (std::vector<Place>* const places : {&onTarget, &onFirst})
        for (Place& its : *places)
            if (its.face == record) its.face = nullptr;
}
