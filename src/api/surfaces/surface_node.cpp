#include "vorel/VoSurfaceNode.h"

#include "api/core/guards.h"
#include "application/undo.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

VoSurfaceNode::VoSurfaceNode() = default;
VoSurfaceNode::~VoSurfaceNode() = default;

VoObjectType VoSurfaceNode::type() const {
    return kSurfaceNodeType;
}

VoObject* VoSurfaceNode::copyWrapper() const {
    return VoFriend::construct<VoSurfaceNode>(key());
}

VoStatusCode VoSurfaceNode::create(VoSurface* surface) {
    Spline_surface* record = VoFriend::getSplineSurfacePtr(surface);
    if (!record) return kInvalidArgument;
    if (DAG_ss_get_dag_node(record)) return kFailure;
    const qxHearthBase::RecordsStay stay;
    if (const VoStatusCode status = VoDagNode::create()) return status;

    Dag_node* node = dagNode();
    DAG_swap_contents(node, DAG_SURFACE, record, "VoSurfaceNode::create");
    pk_reset_display_toggles(node);
    DAG_update_trim_info(node);
    DAG_get_render_info(node, true);
    return isValid() ? kSuccess : kNotCreated;  // a message handler may have deleted it
}

VoSurface* VoSurfaceNode::surface() const {
    return VoFriend::constructSurface(DAG_get_spline_surface(dagNode()));
}

VoSurface* VoSurfaceNode::surface(VoTM& tm) const {
    VoSurface* found = surface();
    if (found) affectedTransformationMatrix(tm, tm);
    return found;
}

int VoSurfaceNode::patchPrecision() const {
    return dagNode() ? DAG_get_patch_precision(dagNode()) : -1;
}

VoStatusCode VoSurfaceNode::setPatchPrecision(int precision) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!DAG_get_disp_invisible(node)) DAG_set_patch_precision(node, precision);
    return kSuccess;
}
