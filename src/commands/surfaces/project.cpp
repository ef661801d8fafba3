#include "commands/surfaces/project.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/drawn_curves.h"
#include "commands/registry.h"
#include "display/entities/displayables.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "shapes/regions/uv_clip.h"

namespace {

const CommandRow along(Project::kNumber, kDrawsOnSurfaces, makeCommand<Project>);
const CommandRow normal(ProjectNormal::kNumber, kDrawsOnSurfaces, makeCommand<ProjectNormal>);

}  // namespace

template class CommandOf<Project>;
template class CommandOf<ProjectNormal>;

template <class Kind>
int ProjectionOf<Kind>::run() {
    const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(surface);
    if (!inWorld) return 1;
    UvCurves onSurface;
    DrawnOfInputs ofInputs{{}, partCounts, curves.size()};
    for (size_t i = 0; i < curves.size(); ++i)
        if (const zq_spline* spline = curves[i]->xyzCurve(true))
            for (UvCurve& part : this->self().thrown(*spline, *inWorld))
                onSurface.push_back(std::move(part)), ofInputs.inputs.push_back(i);

    std::vector<ZqOwned<zq_spline>> inSpace;
    if (isInSpace) {
        const zq_spline* first = matchesInput ? curves.front()->xyzCurve(true) : nullptr;
        const nurbs::EvenSpans wanted{first ? first->degree : degree, first ? first->spans : spans};
        for (const UvCurve& curve : std::exchange(onSurface, {}))
            if (const ZqOwned<zq_curve> shown = MO_clip_uv_curve_for_node(surface, curve.spline.get()))
                zq_for_ring(shown->first, [&](const zq_spline* part) {
                    if (auto made = MO_uv_curve_in_space(*part, *inWorld, tolerance, wanted))
                        inSpace.push_back(std::move(made));
                });
    }
    if (!(isInSpace ? this->showAll(curvesInSpace, std::move(inSpace), "projected_curve")
                    : this->showOn(surface, results, std::move(onSurface), &ofInputs)))
        return 1;
    isInSpace ? this->keepFirst(0, results) : this->keepFirst(0, curvesInSpace);
    return 0;
}

int Project::validate() const {
    return vector || qxLinear::Vector(direction).length2() > 0 ? ProjectionOf::validate() : -3;
}
void Project::followMoves() {
    std::vector<DagNodeInstance> all{DagNodeInstance(surface)};
    for (const Input<MoContact>& curve : curves) all.push_back(curve->instance());
    const auto move = moves.followAll(all);
    if (!move || vector) return;
    const qxLinear::Vector before(direction);
    qxLinear::Vector now = before * *move;
    if (!now.normalize()) return;
    now = now * std::sqrt(before.length2());
    std::copy_n(now.data(), 3, direction);
}
int Project::run() {
    followMoves();
    if (qxLinear::Vector way; vector && (*vector)->direction(way) && way.normalize())
        std::copy_n(way.data(), 3, direction);
    return ProjectionOf::run();
}
bool Project::onDisplayableDeleted(VO_Displayable* displayable) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& project = static_cast<Project&>(object);
        const bool wasLed = project.vector && project.vector->value == displayable;
        if (wasLed) project.vector.reset();
        return wasLed;
    });
}
UvCurves Project::thrown(const zq_spline& curve, const zq_surface& onto) const {
    return MO_project_along(curve, onto, qxLinear::Vector(direction), tolerance);
}
UvCurves ProjectNormal::thrown(const zq_spline& curve, const zq_surface& onto) const {
    return MO_project_normal(curve, onto, tolerance);
}

template struct ProjectionOf<Project>;
template struct ProjectionOf<ProjectNormal>;

static bool showsStatusInfo = true;

bool mo_set_project_status_info(bool show) {
    return std::exchange(showsStatusInfo, show);
}
bool mo_project_status_info() {
    return showsStatusInfo;
}
