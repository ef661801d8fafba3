#include "commands/surfaces/project.h"

#include <utility>

#include "commands/registry.h"
#include "geometry/engines/project.h"
#include "geometry/surfaces/world_copies.h"

namespace {

const CommandRow along(Project::kNumber, "Project", kRunsWhenTrimmed | kDependsOnTrimStages,
                       makeCommand<Project>);
const CommandRow normal(ProjectNormal::kNumber, "ProjectNormal", kRunsWhenTrimmed | kDependsOnTrimStages,
                        makeCommand<ProjectNormal>);

template <class Throw>
UvCurves throwAll(const std::vector<Input<MoContact>>& curves, Dag_node* node, Throw throwOne) {
    UvCurves all;
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(node);
    for (const Input<MoContact>& curve : curves)
        if (const zq_spline* spline = surface ? curve->xyzCurve(true) : nullptr)
            for (ZqOwned<zq_spline>& part : throwOne(*spline, *surface)) all.push_back(std::move(part));
    return all;
}

}  // namespace

int Project::validate() const {
    if (curves.empty()) return -2;
    return qxLinear::Vector(direction).length2() > 0 ? CommandOf::validate() : -3;
}

int Project::run() {
    const auto throwOne = [&](const zq_spline& curve, const zq_surface& onto) {
        return MO_project_along(curve, onto, qxLinear::Vector(direction), tolerance);
    };
    return showOn(surface, results, throwAll(curves, surface, throwOne)) ? 0 : 1;
}

int ProjectNormal::validate() const {
    return curves.empty() ? -2 : CommandOf::validate();
}

int ProjectNormal::run() {
    const auto throwOne = [&](const zq_spline& curve, const zq_surface& onto) {
        return MO_project_normal(curve, onto, tolerance);
    };
    return showOn(surface, results, throwAll(curves, surface, throwOne)) ? 0 : 1;
}

static bool showsStatusInfo = true;

bool mo_set_project_status_info(bool show) {
    return std::exchange(showsStatusInfo, show);
}
bool mo_project_status_info() {
    return showsStatusInfo;
}
