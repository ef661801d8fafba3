#include "universe/box_manager.h"

#include <unordered_map>

#include "base/signals.h"
#include "events/events.h"
#include "scene/contents.h"
#include "scene/places/bounding_boxes.h"
#include "scene/places/instance.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

using qxGeom::BoundingBox;

namespace {

struct Kept {
    BoundingBox box;
    bool isStale = true;
};

class BBmgrImpl final : public qxDMD::BBmgr {
 public:
    BBmgrImpl() {
        const auto mark = [this](int, Dag_node* node) { markNode(node); };
        MSG_signal_dag_modified().connect(&m_client, [this](int, Dag_node* node, bool outermost) {
            if (outermost) markNode(node);
        });
        MSG_signal_dag_modified_geometry().connect(&m_client, mark);
        MSG_signal_dag_replace_geometry().connect(&m_client, mark);
        MSG_signal_dag_undeleted().connect(&m_client, mark);
        MSG_signal_dag_inserted().connect(&m_client, mark);
        MSG_signal_dag_instanced().connect(&m_client,
                                           [this](int, Dag_node* node, Dag_node*) { markNode(node); });
        MSG_signal_dag_tessellated().connect(&m_client, mark);
        MSG_signal_cl_member_modified().connect(&m_client, mark);
        MSG_signal_joint_modified().connect(&m_client, mark);
        MSG_signal_light_modified().connect(
            &m_client, [this](int, const AR_LightInfo* light) { markNode(light ? light->node : nullptr); });
        MSG_signal_camera_modified().connect(&m_client, [this](int, const AR_camera_info* camera) {
            if (!camera) return;
            for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode}) markNode(node);
        });
        MSG_signal_dag_deleted().connect(&m_client, [this](int, const Dag_node* node) {
            markSummaries(node);
            m_ofNodes.erase(node);
        });
        MSG_signal_delete_all().connect(&m_client, [this](int, int) {
            m_ofNodes.clear();
            m_geometry.isStale = m_others.isStale = m_nodes.isStale = m_scene.isStale = true;
        });
    }

    const BoundingBox& sceneBox() override {
        if (m_scene.isStale) {
            m_scene.box = nodesBox();
            m_scene.box.extend({});
            m_scene.isStale = false;
        }
        return m_scene.box;
    }
    const BoundingBox& nodesBox() override {
        if (m_nodes.isStale) {
            m_nodes.box = geometryNodesBox();
            m_nodes.box.extend(otherNodesBox());
            m_nodes.isStale = false;
        }
        return m_nodes.box;
    }
    const BoundingBox& geometryNodesBox() override {
        return boxOfAll(m_geometry, [](const Dag_node* node) { return DAG_kind(node).isGeometry; });
    }
    const BoundingBox& otherNodesBox() override {
        return boxOfAll(m_others, [](const Dag_node* node) {
            return !DAG_is_group_type(node) && !DAG_kind(node).isGeometry;
        });
    }

    const BoundingBox& nodeBox(Dag_node* node) override {
        Kept& kept = m_ofNodes[node];
        if (!kept.isStale) return kept.box;
        const MO_Box* box = MO_bbox_record(node);
        if (box && MO_bbox_compute(node, MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_CAMERAS | MO_BOX_HIDDEN))
            kept.box = {box->min, box->max};
        kept.isStale = false;
        return kept.box;
    }

 private:
    template <class Belongs>
    const BoundingBox& boxOfAll(Kept& kept, Belongs belongs) {
        if (!kept.isStale) return kept.box;
        kept.isStale = false;
        const Dag_node* world = universe()->world;
        if (!world || !world->next) return kept.box;
        bool isFirst = true;
        for (DagWalker walk(world->next, true); walk.notAtEnd(); walk.next()) {
            Dag_node* node = walk.current();
            if (!belongs(node)) continue;
            BoundingBox box = nodeBox(node);
            box.transform(walk.currentInstance().worldMatrix());
            isFirst ? void(kept.box = box) : kept.box.extend(box);
            isFirst = false;
        }
        return kept.box;
    }

    /// A group moves whatever lies in it.
    void markSummaries(const Dag_node* node) {
        m_nodes.isStale = m_scene.isStale = true;
        m_geometry.isStale |= DAG_is_group_type(node) || DAG_kind(node).isGeometry;
        m_others.isStale |= !DAG_kind(node).isGeometry;
    }
    /// Above a stale box all are stale already.
    void markNode(const Dag_node* node) {
        if (!node) return;
        markSummaries(node);
        for (; node; node = node->parent) {
            const auto kept = m_ofNodes.find(node);
            if (kept == m_ofNodes.end()) continue;
            if (kept->second.isStale) return;
            kept->second.isStale = true;
        }
    }

    std::unordered_map<const Dag_node*, Kept> m_ofNodes;
    Kept m_geometry, m_others, m_nodes, m_scene;
    qxRTB::SignalClient m_client;
};

}  // namespace

qxDMD::BBmgr* qxDMD::BBmgr::instance() {
    return static_cast<BBmgr*>(getPerUniverseManager(
        PerUniverseSlot::BoundingBoxes, [] { return std::unique_ptr<PerUniverseManager>(new BBmgrImpl); }));
}
