#include "commands/surfaces/intersect.h"

#include "commands/registry.h"
#include "commands/trim/trim_surface.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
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
                                const zq_surface& other, UvCurves& shown) {
            ZqOwned<zq_spline> its(zq_bs_trim(part.from, part.to, &curve));
            const CosInside inside = MO_inside_of_body(other, surface, *its);
            shown.push_back({std::move(its), inside});
        };
        for (const CurveStretch& part : MO_meeting_within_faces(nullptr, its, facesOfB.get(), others))
            addPart(part, its, *a, *b, shownOnA);
        for (const CurveStretch& part : MO_meeting_within_faces(facesOfA.get(), its, nullptr, others))
            addPart(part, others, *b, *a, shownOnB);
    }
    if (!showOn(target, onTarget, std::move(shownOnA))) return 1;
    if (!isOnBoth)
        keepFirst(0, onFirst);
    else if (!showOn(first, onFirst, std::move(shownOnB)))
        return 1;
    return 0;
}
