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

/// How far its faces reach in its parameters.
zq_mmbox reachOf(const MetSurface& its) {
    const zq_surface& surface = *its.its.surface;
    if (!its.faces) return {{surface.u.start(), surface.v.start()}, {surface.u.end(), surface.v.end()}};
    zq_mmbox reach;
    zq_set_box_init(&reach, 2);
    zq_for_ring(its.faces.get(), [&](const zq_face* face) {
        zq_for_ring(face->outer,
                    [&](const zq_boundary* outline) { zq_box_box_join(&reach, zq_box(outline), &reach, 2); });
    });
    return reach;
}

/// From 0 to 1 in each direction.
std::array<double, 2> placeIn(const zq_mmbox& reach, double u, double v) {
    return {std::lerp(reach.min[0], reach.max[0], u), std::lerp(reach.min[1], reach.max[1], v)};
}

/// The part of the one's parameters beside which the other one lies. Both may have no more than a narrow strip in common.
zq_mmbox reachBeside(const MetSurface& one, const MetSurface& other) {
    const zq_mmbox own = reachOf(one), others = reachOf(other);
    zq_mmbox beside;
    zq_set_box_init(&beside, 2);
    constexpr int kSteps = 4;
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; j <= kSteps; ++j) {
            const auto [u, v] = placeIn(others, double(i) / kSteps, double(j) / kSteps);
            double at[2];
            if (zq_cls_pt_srf(one.its.surface.get(), nurbs::pointAt(*other.its.surface, u, v).data(), at) !=
                1)
                continue;
            for (const int c : {0, 1}) {
                const double inside = std::clamp(at[c], own.min[c], own.max[c]);
                beside.min[c] = std::min(beside.min[c], inside);
                beside.max[c] = std::max(beside.max[c], inside);
            }
        }
    return beside;
}

struct Common {
    std::array<double, 2> onOne;
    double onOther[2];
};
/// Where a net of places on the one comes upon the other. Nothing for faces that look at each other, or only touch.
std::optional<Common> commonPlace(const MetSurface& one, const MetSurface& other, double near) {
    const zq_surface &its = *one.its.surface, &others = *other.its.surface;
    const zq_mmbox reach = reachBeside(one, other);
    if (reach.min[0] > reach.max[0]) return std::nullopt;
    const auto pointAt = [&](double u, double v) {
        const auto at = placeIn(reach, u, v);
        return nurbs::pointAt(its, at[0], at[1]);
    };
    const Point middle = pointAt(0.5, 0.5);
    if (!(distance(middle, pointAt(0, 0.5)) > near && distance(middle, pointAt(0.5, 0)) > near))
        return std::nullopt;
    constexpr int kSteps = 12;
    for (int i = 0; i < kSteps * kSteps; ++i) {
        Common at{placeIn(reach, (i % kSteps + 0.43) / kSteps, (i / kSteps + 0.57) / kSteps), {}};
        const auto [u, v] = at.onOne;
        const Point place = nurbs::pointAt(its, u, v);
        if (zq_cls_pt_srf(&others, place.data(), at.onOther) != 1 ||
            distance(place, nurbs::pointAt(others, at.onOther[0], at.onOther[1])) >= near)
            continue;
        const double along =
            dot(nurbs::normalAt(its, u, v), nurbs::normalAt(others, at.onOther[0], at.onOther[1]));
        if ((along > 0) != (one.isTurned == other.isTurned)) return std::nullopt;
        if (isWithin(one.faces.get(), u, v) && isWithin(other.faces.get(), at.onOther[0], at.onOther[1]))
            return at;
    }
    return std::nullopt;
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
        const MetSurface &target = targets[inTarget], &first = firsts[inFirst];
        const std::optional<Common> at = commonPlace(target, first, near);
        if (!at) continue;
        onTarget.push_back({target.its.node, at->onOne[0], at->onOne[1]});
        onFirst.push_back({first.its.node, at->onOther[0], at->onOther[1]});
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
