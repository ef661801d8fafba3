#include "vorel/VoMotionAction.h"

#include "animation/motion_path.h"
#include "animation/skeletons/chains.h"
#include "api/core/guards.h"
#include "scene/node.h"
#include "vorel/VoCurveNode.h"

VoMotionAction::VoMotionAction() = default;

VoObjectType VoMotionAction::type() const {
    return kMotionActionType;
}
VoObject* VoMotionAction::copyWrapper() const {
    return VoFriend::constructMotionAction(recordOf<Aa_Action>(this));
}

VoStatusCode VoMotionAction::create(const VoCurveNode* curve) {
    Dag_node* node = VoIsValid(curve) ? VoFriend::getDagNode(curve) : nullptr;
    if (!node) return kInvalidArgument;
    if (DAG_get_type(node) == DAG_FACE) return fail(36000);
    if (!AI_is_motion_path_curve(node) || IK_node_is_driven(node)) return fail(36001);
    Aa_MotionPath* path = Aa_motion_path_create(node);
    return path && setData(static_cast<Aa_Action*>(path)) ? kSuccess : kNotCreated;
}

VoCurveNode* VoMotionAction::motionCurve() const {
    const Aa_MotionPath* path = Aa_motion_path(recordOf<Aa_Action>(this));
    return path && path->curve() ? VoFriend::constructCurveNode(path->curve()) : nullptr;
}
