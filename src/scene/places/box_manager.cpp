/*
 * Adds up the boxes of nodes to boxes in the world, from what MO_KeptBoxes holds in the nodes' own
 * spaces. A question about the scene goes through refresh, which does nothing while the change
 * count is the same. Otherwise partsOf walks down from each node that follows the world node, and
 * takes over the sum of a group whose version and place are unchanged. Geometry and other nodes
 * are summed apart all the way. Boxes of references have a change count of their own.
 */
#include "scene/places/box_manager.h"

#include <unordered_map>
#include <utility>
#include <vector>

#include "events/events.h"
#include "references/boxes.h"
#include "references/placements.h"
#include "scene/contents.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

using qxGeom::BoundingBox;
using qxLinear::AffineMatrix;

namespace {

/// What lies in one place of the world. What has become empty keeps the box it had.
struct Part {
    BoundingBox box;
    bool isEmpty = true;

    void add(const BoundingBox& other) {
        // The first box replaces what is there, so the one that an empty part starts with never
        // gets into the sum.
        isEmpty ? void(box = other) : box.extend(other);
        isEmpty = false;
    }
    void add(const Part& other) {
        if (!other.isEmpty) add(other.box);
    }
};
struct Parts {
    Part geometry, others;
    void add(const Parts& other) {
        geometry.add(other.geometry);
        others.add(other.others);
    }
};

/// All that lies in a group, as long as neither the group nor its place in the world changes.
struct InGroup {
    uint64_t version = 0;  ///< of the group's own box
    AffineMatrix place;
    Parts parts;
};

class BBmgrImpl final : public qxDMD::BBmgr {
 public:
    BBmgrImpl() {
        m_ofNodes.listen();
        m_withoutCameras.listen();
        // The sums of destroyed groups are dropped, so that m_inGroups doesn't go on holding nodes
        // that are gone.
        MSG_signal_dag_destroyed().connect(&m_client,
                                           [this](int, Dag_node* node) { m_inGroups.erase(node); });
    }

    const BoundingBox& sceneBox() override {
        m_scene = nodesBox();
        m_scene.extend({});
        m_scene.extend(referenceBox());
        return m_scene;
    }
    const BoundingBox& nodesBox() override {
        refresh();
        m_nodes = m_all.geometry.box;
        m_nodes.extend(m_all.others.box);
        return m_nodes;
    }
    const BoundingBox& geometryNodesBox() override {
        refresh();
        return m_all.geometry.box;
    }
    const BoundingBox& otherNodesBox() override {
        refresh();
        return m_all.others.box;
    }

    const BoundingBox& referenceBox() override {
        const qxDMD::RefUniverse* references = qxDMD::RefUniverse::find(universe());
        // Without references, or with unchanged ones, the last box stands. The count begins at 0,
        // so references that are still at 0 give the default box.
        if (!references || references->changes == m_referenceChanges) return m_references;
        m_referenceChanges = references->changes;
        return toBox(m_references, REF_all_range(*references));
    }
    // This and the next three share m_ofReference: whoever compares two of these boxes has to copy
    // the first.
    const BoundingBox& refFilesetBox(const qxDMD::RefFileset& fileset) override {
        return toBox(m_ofReference, REF_fileset_range(fileset, true));
    }
    const BoundingBox& refFileBox(const qxDMD::RefFile& file) override {
        return toBox(m_ofReference, REF_file_range(file, true));
    }
    const BoundingBox& refLayerBox(const qxDMD::RefLayer& layer) override {
        return toBox(m_ofReference, REF_layer_range(layer, true));
    }
    const BoundingBox& refObjectBox(const qxDMD::RefObject& object) override {
        return toBox(m_ofReference, REF_object_range(object, true));
    }

    // For null the answer is that of the last question.
    const BoundingBox& nodeBox(Dag_node* node) override {
        if (node) m_ofNode = boxOf(node);
        return m_ofNode;
    }
    const MO_KeptBoxes::Kept& withoutCameras(Dag_node* node) override { return m_withoutCameras.find(node); }

 private:
    static const BoundingBox& toBox(BoundingBox& box, const qxLinear::Range3d& range) {
        return box = range.isEmpty() ? BoundingBox() : BoundingBox(range.min().data(), range.max().data());
    }

    BoundingBox boxOf(Dag_node* node) {
        // hasBox isn't looked at: a node that has none gives the last box it had, or zeros if it
        // never had one.
        const MO_Box& box = m_ofNodes.find(node).box;
        return {box.min, box.max};
    }

    void refresh() {
        const Dag_node* world = universe()->world;
        if (m_changes == m_ofNodes.changes() || !world) return;
        Parts found;
        for (Dag_node* node = world->next; node; node = node->next) found.add(partsOf(node));
        for (auto [now, kept] : {std::pair(&found.geometry, &m_all.geometry), {&found.others, &m_all.others}})
            if (!now->isEmpty) *kept = *now;
        // Read after the walk, because find can itself announce changes of lights and clusters. A
        // count from before would make the next question walk again for nothing.
        m_changes = m_ofNodes.changes();
    }

    Parts partsOfLeaf(Dag_node* node, const AffineMatrix& place) {
        BoundingBox box = boxOf(node);
        box.transform(place);
        Parts parts;
        (DAG_kind(node).isGeometry ? parts.geometry : parts.others).add(box);
        return parts;
    }

    /// Goes down only where something has changed, and into groups that have moved.
    Parts partsOf(Dag_node* top) {
        struct Open {
            Dag_node* group;
            Dag_node* nextChild;
            InGroup found;
        };
        std::vector<Open> open;
        Parts whole;
        const auto enter = [&](Dag_node* node, const AffineMatrix& parent) {
            const AffineMatrix place = MO_local_affine(node) * parent;
            Parts& above = open.empty() ? whole : open.back().found.parts;
            if (!DAG_is_group_type(node)) return above.add(partsOfLeaf(node, place));
            const uint64_t version = m_ofNodes.find(node).version;
            const InGroup& kept = m_inGroups[node];
            // Both have to agree. If a leaf in B in A changes, B and A get new versions, while a
            // group beside B is taken as kept. If A moves, B keeps its version but has another
            // place, so it is entered again. A new entry has version 0, which find never gives.
            if (kept.version == version && kept.place == place) return above.add(kept.parts);
            open.push_back({node, DAG_get_first_child(node), {version, place, {}}});
        };
        enter(top, AffineMatrix());
        while (!open.empty()) {
            Open& last = open.back();
            if (Dag_node* child = last.nextChild) {
                // Moved on before enter is called, since that can grow open and leave last
                // dangling.
                last.nextChild = child->next;
                enter(child, AffineMatrix(last.found.place));
                continue;
            }
            const InGroup done = last.found;
            m_inGroups[last.group] = done;
            open.pop_back();
            (open.empty() ? whole : open.back().found.parts).add(done.parts);
        }
        return whole;
    }

    // These feed the boxes in the world and nodeBox. The others below have to keep the scope that
    // MO_bbox_update uses without a manager.
    MO_KeptBoxes m_ofNodes{MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_CAMERAS | MO_BOX_HIDDEN};
    MO_KeptBoxes m_withoutCameras{MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_HIDDEN};
    std::unordered_map<const Dag_node*, InGroup> m_inGroups;
    Parts m_all;
    // Starts at the highest number, so that the first question finds a difference even when no
    // change was counted.
    uint64_t m_changes = ~uint64_t{0};  ///< that have been looked at
    uint64_t m_referenceChanges = 0;
    BoundingBox m_nodes, m_scene, m_ofNode, m_references, m_ofReference;
    qxRTB::SignalClient m_client;
};

}  // namespace

qxDMD::BBmgr* qxDMD::BBmgr::instance() {
    return static_cast<BBmgr*>(getPerUniverseManager(
        PerUniverseSlot::BoundingBoxes, [] { return std::unique_ptr<PerUniverseManager>(new BBmgrImpl); }));
}
