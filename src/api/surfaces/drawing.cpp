// VoSurface: curves that are drawn on it by projecting a curve or by cutting another surface.
#include <cmath>

#include "api/core/guards.h"
#include "commands/commands.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "geometry/tolerance_record.h"
#include "scene/places/instance.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoSurface.h"

namespace {

/// Installed, the command goes on drawing the curves anew; else they stay as they are.
template <class Kind>
VoStatusCode draw(std::unique_ptr<Kind> kind, bool keepHistory) {
    kind->tolerance = MO_trim_crv_fit_tolerance();
    MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(kind));
    if (!command) return kNotCreated;
    const bool isDrawn = MO_cmd_execute(command) == 0;
    if (isDrawn && keepHistory && MO_cmd_install(command)) return kSuccess;
    MO_cmd_free(&command);
    return isDrawn ? kSuccess : kFailure;
}

template <class Kind>
std::unique_ptr<Kind> projection(const VoCurveNode* curve, Dag_node* surface) {
    auto made = std::make_unique<Kind>();
    made->curves = {MoContact(DagNodeInstance(VoFriend::getDagNode(curve)))};
    made->surface = surface;
    return made;
}

}  // namespace

VoStatusCode VoSurface::project(const VoCurveNode* curve, const double direction[3], bool keepHistory) {
    if (!VoIsValid(this)) return kInvalidWrapper;
    if (!VoIsValid(curve)) return fail(47051, kInvalidArgument);
    Dag_node* const node = VoFriend::getSurfaceDagNode(this);
    if (!node) return fail(47052, kInvalidArgument);
    const double length = direction ? std::hypot(direction[0], direction[1], direction[2]) : 0;
    if (!(length > 0) || !std::isfinite(length)) return fail(47053, kInvalidArgument);
    auto made = projection<Project>(curve, node);
    for (int i = 0; i < 3; ++i) made->direction[i] = direction[i] / length;
    return draw(std::move(made), keepHistory);
}

VoStatusCode VoSurface::projectNormal(const VoCurveNode* curve, bool keepHistory) {
    if (!VoIsValid(this)) return kInvalidWrapper;
    Dag_node* const node = VoFriend::getSurfaceDagNode(this);
    if (!VoIsValid(curve) || !node) return kInvalidArgument;
    return draw(projection<ProjectNormal>(curve, node), keepHistory);
}

VoStatusCode VoSurface::intersect(const VoSurface* other, bool keepHistory) {
    if (!VoIsValid(this)) return kInvalidWrapper;
    auto made = std::make_unique<Intersect>();
    made->first = VoIsValid(other) ? VoFriend::getSurfaceDagNode(other) : nullptr;
    made->target = VoFriend::getSurfaceDagNode(this);
    if (!made->first || !made->target) return kInvalidArgument;
    made->isOnBoth = true;
    return draw(std::move(made), keepHistory);
}
