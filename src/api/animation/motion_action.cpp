#include "vorel/VoMotionAction.h"

#include "animation/clusters/clusters.h"
#include "animation/motion_path.h"
#include "animation/skeletons/chains.h"
#include "api/core/guards.h"
#include "scene/node.h"
#include "scene/walks/cv_walker.h"
#include "vorel/VoCurveNode.h"

VoMotionAction::VoMotionAction() = default;

VoObjectType VoMotionAction::type() const {
    return kMotionActionType;
}
VoObject* VoMotionAction::copyWrapper() const {
    return VoFriend::constructMotionAction(recordOf<Aa_Action>(this));
}

/// By itself, with a group, or some of its control vertices.
static bool isInCluster(Dag_node* node) {
    if (!CL_clusters_over(node).empty()) return true;
    for (DagCVWalker walk(node, false, true); walk.notAtEnd(); walk.next())
        if (!CL_clusters_of_item(ITEM_CURVE_CV, walk.currentZqSplineCV()).empty()) return true;
    return false;
}

VoStatusCode VoMotionAction::create(const VoCurveNode* curve) {
    Dag_node* node = VoIsValid(curve) ? VoFriend::getDagNode(curve) : nullptr;
    if (!node) return kInvalidArgument;
    if (DAG_get_type(node) == DAG_FACE) return fail(36000);
    if (!AI_is_motion_path_curve(node) || IK_node_is_driven(node) || isInCluster(node)) return fail(36001);
    Aa_MotionPath* path = Aa_motion_path_create(node);
    return path && setData(static_cast<Aa_Action*>(path)) ? kSuccess : kNotCreated;
}

VoCurveNode* VoMotionAction::motionCurve() const {
    const Aa_MotionPath* path = Aa_motion_path(recordOf<Aa_Action>(this));
    return path && path->curve() ? VoFriend::constructCurveNode(path->curve()) : nullptr;
}
