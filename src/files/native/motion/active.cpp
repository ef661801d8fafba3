#include "files/native/motion/active.h"

#include "animation/channels.h"
#include "animation/clusters/attachments.h"
#include "animation/clusters/moved_shapes.h"
#include "animation/constraints/constraints.h"
#include "animation/data.h"
#include "animation/expressions/nodes.h"
#include "animation/item_channels.h"
#include "animation/motion_path.h"
#include "animation/skeletons/handles.h"
#include "display/views/camera_list.h"
#include "display/views/windows.h"
#include "scene/flags.h"
#include "scene/shapes/vertices.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "universe/universe.h"

namespace {

class Needs {
 public:
    std::vector<Dag_node*> nodes;

    void addSkeleton(const Dag_node* node) {
        if (const IK_handle* handle = DAG_get_ik_handle(node)) {
            nodes.push_back(handle->root);
            nodes.push_back(handle->end_effector);
            nodes.push_back(handle->curve);
        }
        if (DAG_get_joint(node))
            for (const IK_handle* handle : IK_handles_at(node)) nodes.push_back(handle->node);
        for (const MO_constraint_s* constraint : CN_node_constraints(node))
            nodes.push_back(constraint->destination);
    }

    void addClusters(const Dag_node* node) {
        for (const Cl_Cluster* cluster : CL_clusters_of_item(ITEM_NODE, node)) nodes.push_back(cluster->node);
        if (const Cl_Shape* shape = CL_get_shape(node))
            for (const Cl_Pre_tm& frame : shape->frames)
                if (frame.vertices) nodes.push_back(frame.cluster->node);
        const Cl_Cluster* cluster = DAG_get_cluster(node);
        if (!cluster) return;
        for (const DAG_ClusterMember& group : CL_members_of_node(cluster->node)) {
            nodes.push_back(group.node);
            if (group.kind == ITEM_NODE)
                for (void* item : group.items) nodes.push_back(static_cast<Dag_node*>(item));
        }
        for (const Cl_Cluster_node* member = cluster->members; member; member = member->next)
            addAnimation({ITEM_CLUSTER_PERCENTAGE, const_cast<Cl_Cluster_node*>(member)});
    }

    void addSkin(const DF_Attachment& skin) {
        for (const DF_JointCluster& joint : skin.joints) {
            nodes.push_back(joint.cluster->node);
            for (const Cl_Cluster* bulge : joint.bulges) nodes.push_back(bulge->node);
        }
    }

    void addAnimation(const AI_Item& item) {
        for (const AI_Item& each : hpfAnimationNeeds(item)) nodes.push_back(AI_node_of(each));
    }
};

}  // namespace

std::vector<AI_Item> hpfAnimationNeeds(const AI_Item& item) {
    const AI_AnimNode* animation = AI_anim_node(item);
    if (!animation) return {};
    std::vector<AI_Item> needs;
    for (const auto& channel : animation->channels) {
        for (Aa_Action* action : Aa_channel_actions(channel.get()))
            if (const Aa_MotionPath* path = Aa_motion_path(action))
                if (Dag_node* curve = path->curve()) needs.push_back({ITEM_NODE, curve});
        if (!channel->expression) continue;
        AR_walk(*channel->expression, [&](const RR_ExpNode& part) {
            if (const auto* field = dynamic_cast<const AX_FieldNode*>(&part))
                needs.push_back(field->param.item);
        });
    }
    return needs;
}

hpfMotionNeeds::hpfMotionNeeds(hpfWriteInterface&) {
    if (!VO_getDeformAttachments()) return;
    for (const auto& skin : VO_getDeformAttachments()->all())
        for (const DF_JointCluster& joint : skin->joints) {
            m_skins.emplace(joint.cluster, skin.get());
            for (const Cl_Cluster* bulge : joint.bulges) m_skins.emplace(bulge, skin.get());
        }
}

std::vector<Dag_node*> hpfMotionNeeds::of(const Dag_node* node) {
    Needs needs;
    needs.addSkeleton(node);
    needs.addClusters(node);
    if (const Cl_Cluster* cluster = DAG_get_cluster(node)) {
        const auto [first, last] = m_skins.equal_range(cluster);
        for (auto skin = first; skin != last; ++skin)
            if (m_taken.insert(skin->second).second) needs.addSkin(*skin->second);
    }
    needs.addAnimation({ITEM_NODE, const_cast<Dag_node*>(node)});
    if (AR_camera_info* camera = DAG_get_camera(node)) needs.addAnimation({ITEM_CAMERA, camera});
    if (AR_LightInfo* light = DAG_get_light(node)) needs.addAnimation({ITEM_LIGHT, light});
    for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next)
        for (const AI_Item& vertex : AI_animated_vertices(ss->geometry)) needs.addAnimation(vertex);
    return std::move(needs.nodes);
}

std::vector<Dag_node*> hpfCamerasOverTime(VO_Window* window) {
    const AI_AnimNode* animation = window ? AI_anim_node({ITEM_WINDOW, window}) : nullptr;
    if (!animation) return {};
    std::vector<const AR_camera_info*> cameras = {window->camera};
    for (const auto& channel : animation->channels)
        for (Aa_Action* action : Aa_channel_actions(channel.get()))
            if (const Aa_ParamCurve* curve = Aa_param_curve(action))
                for (const uint32_t key : curve->keys.keys())
                    cameras.push_back(CAM_find_by_id(AI_whole_number(Aa_keyframe_record(key)->value)));
    std::vector<Dag_node*> nodes;
    for (const AR_camera_info* camera : cameras)
        if (camera)
            for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode})
                if (node) nodes.push_back(node);
    return nodes;
}
