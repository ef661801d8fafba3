#include "commands/surfaces/intersect.h"

#include "commands/registry.h"
#include "commands/trim/trim_surface.h"
#include "geometry/curves/uv_clip.h"
#include "geometry/engines/project.h"
#include "geometry/surfaces/world_copies.h"
#include "nurbs/curves/curves.h"

namespace {

const CommandRow row(Intersect::kNumber, "Intersect",
                     kRunsWhenTrimmed | kRunsWhenUntrimmed | kDependsOnTrimStages, makeCommand<Intersect>);

}  // namespace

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
        for (const CurveStretch& part : MO_meeting_within_faces(nullptr, *onA[i], facesOfB.get(), *onB[i]))
            shownOnA.emplace_back(zq_bs_trim(part.from, part.to, onA[i].get()));
        for (const CurveStretch& part : MO_meeting_within_faces(facesOfA.get(), *onA[i], nullptr, *onB[i]))
            shownOnB.emplace_back(zq_bs_trim(part.from, part.to, onB[i].get()));
    }
    if (!showOn(target, onTarget, std::move(shownOnA))) return 1;
    if (!isOnBoth)
        keepFirst(0, onFirst);
    else if (!showOn(first, onFirst, std::move(shownOnB)))
        return 1;
    return 0;
}
