#include "commands/surfaces/intersect.h"

#include <optional>

#include "commands/registry.h"
#include "commands/trim/trim_surface.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

namespace {

const CommandRow row(Intersect::kNumber, kDrawsOnSurfaces, makeCommand<Intersect>);

}  // namespace

template class CommandOf<Intersect>;

int Intersect::validate() const {
    return first.value == target.value ? -2 : CommandOf::validate();
}

/// The normal of the surface in the world, at the place of it that is nearest to another.
static std::optional<qxLinear::Vector> normalNear(const Dag_node* node, const qxLinear::Point& place) {
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(node);
    const double target[] = {place[0], place[1], place[2]};
    double uv[2], at[4], normal[4];
    if (!surface || !zq_cls_pt_srf(surface.get(), target, uv)) return std::nullopt;
    zq_eval2_0normal(uv[0], uv[1], surface.get(), at, normal);
    return qxLinear::Vector(normal);
}

/// What replaces a surface may have its normals on the other side.
bool Intersect::replace(const CommandThing& input, const CommandThing& replacement) {
    const Dag_node* const before[] = {first, target};
    const bool isReplaced = CommandOf::replace(input, replacement);
    const auto follow = [&](const Dag_node* old, const Dag_node* now, bool& isTurned) {
        const ZqOwned<zq_surface> surface = old != now ? MO_copy_world_surface(old) : nullptr;
        if (!surface) return;
        const zq_mmbox& box = *zq_box(surface.get());
        const qxLinear::Point middle = qxLinear::Point(box.min) +
                                       (qxLinear::Point(box.max) - qxLinear::Point(box.min)) * 0.5;
        const auto its = normalNear(old, middle), others = normalNear(now, middle);
        if (its && others && dot(*its, *others) < 0) isTurned = !isTurned;
    };
    follow(before[0], first, isFirstTurned);
    follow(before[1], target, isTargetTurned);
    return isReplaced;
}

/// Where the other surface isn't, there is no curve.
int Intersect::run() {
    const ZqOwned<zq_surface> a = MO_copy_world_surface(target);
    const ZqOwned<zq_surface> b = MO_copy_world_surface(first);
    const auto facesOfA = MO_faces_to_draw_with(target, onTarget),
               facesOfB = MO_faces_to_draw_with(first, onFirst);
    UvCurves onA, onB;
    if (!a || !b || !MO_intersect_surfaces(*a, *b, tolerance, onA, onB)) return 1;
    UvCurves shownOnA, shownOnB;
    for (size_t i = 0; i < onA.size(); ++i) {
        const zq_spline &its = *onA[i].spline, &others = *onB[i].spline;
        const auto addPart = [](const CurveStretch& part, const zq_spline& curve, const zq_surface& surface,
                                const zq_surface& other, bool isTurned, UvCurves& shown) {
            ZqOwned<zq_spline> its(zq_bs_trim(part.from, part.to, &curve));
            const CosInside inside = MO_side_behind(other, isTurned, surface, *its);
            shown.push_back({std::move(its), inside});
        };
        for (const CurveStretch& part : MO_meeting_within_faces(nullptr, its, facesOfB.get(), others))
            addPart(part, its, *a, *b, isFirstTurned, shownOnA);
        for (const CurveStretch& part : MO_meeting_within_faces(facesOfA.get(), its, nullptr, others))
            addPart(part, others, *b, *a, isTargetTurned, shownOnB);
    }
    if (!showOn(target, onTarget, std::move(shownOnA))) return 1;
    if (!isOnBoth)
        keepFirst(0, onFirst);
    else if (!showOn(first, onFirst, std::move(shownOnB)))
        return 1;
    return 0;
}
