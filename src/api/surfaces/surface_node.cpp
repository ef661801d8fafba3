#include "vorel/VoSurfaceNode.h"

#include "api/core/guards.h"
#include "api/scene/graph.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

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
    if (!VO_getWorld()) return api::noScene();
    Dag_node* node = api::newNodeWith(record, DAG_SURFACE);
    if (!node || !setData(node)) return kNotCreated;
    DAG_update_trim_info(node);
    DAG_get_render_info(node, true);
    return kSuccess;
}

VoSurface* VoSurfaceNode::surface() const {
    return VoFriend::constructSurface(api::recordIn(dagNode(), ZqKind::Surface));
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
