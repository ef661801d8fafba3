// Tools that make nodes from others.
#include "vorel/VoModelTool.h"

#include <unordered_set>
#include <vector>

#include "api/core/guards.h"
#include "geometry/meshes/mesh_nodes.h"
#include "scene/edits.h"
#include "scene/shapes/polysets.h"
#include "system/nesting.h"
#include "universe/universe.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoStitchExt.h"

// What a tool works on and what it made. nodes are borrowed from the caller. made owns the
// wrappers that the tool created, and results lists plain pointers to them, or to the caller's own
// wrappers after a stitch.
struct VoModelTool::State {
    std::list<VoDagNode*> nodes, results;
    std::vector<std::unique_ptr<VoDagNode>> made;  ///< of the results

    void reset() {
        nodes.clear();
        // Emptied before made frees the wrappers, so the list never holds dead pointers. Pointers
        // that a caller took from getResult() earlier end here as well.
        results.clear();
        made.clear();
    }
    void add(VoDagNode* result) {
        if (!result) return;
        made.emplace_back(result);
        results.push_back(result);
    }
    /// Each once. Nothing when one is gone.
    std::vector<Dag_node*> records() const {
        std::vector<Dag_node*> records;
        std::unordered_set<const Dag_node*> known;
        for (const VoDagNode* node : nodes) {
            auto* record = recordOf<Dag_node>(node);
            // One dead node empties the whole answer. The execute() methods that use it take that
            // as failure, so they never work on a part of the input.
            if (!record) return {};
            // insert() tells whether the record is new, so two wrappers of one node count once and
            // the order stays: A, B, A gives A, B.
            if (known.insert(record).second) records.push_back(record);
        }
        return records;
    }
    template <class Node>
    std::list<Node*> resultsAs(Node* (VoObject::*cast)()) const {
        std::list<Node*> found;
        // A result may have been deleted since the run, so validity is checked before the cast.
        // Nodes of another kind give null and are left out.
        for (VoDagNode* node : results)
            if (Node* fitting = VoFriend::isValid(node) ? (node->*cast)() : nullptr) found.push_back(fitting);
        return found;
    }
};

// The state is shared by copies of a tool: a node added to one is seen by the other, and a reset
// empties both.
VoModelTool::VoModelTool() : m_state(std::make_shared<State>()) {}
VoModelTool::VoModelTool(const VoModelTool&) = default;
VoModelTool& VoModelTool::operator=(const VoModelTool&) = default;
VoModelTool::~VoModelTool() = default;

VoStatusCode VoModelTool::addNode(VoDagNode* node) {
    if (!VoFriend::isValid(node)) return kInvalidArgument;
    m_state->nodes.push_back(node);
    return kSuccess;
}
VoStatusCode VoModelTool::setNodes(const std::list<VoDagNode*>& nodes) {
    m_state->nodes = nodes;
    // Only null is dropped here. Unlike addNode(), this does not check that the nodes still exist.
    m_state->nodes.remove(nullptr);
    return kSuccess;
}
const std::list<VoDagNode*>& VoModelTool::getNodes() const {
    return m_state->nodes;
}
const std::list<VoDagNode*>& VoModelTool::getResult() const {
    return m_state->results;
}
VoStatusCode VoModelTool::reset() {
    m_state->reset();
    return kSuccess;
}

// ---- Surfaces to meshes

VoToolMeshFromNurbs::VoToolMeshFromNurbs(const VoTessParams& params, bool, bool shells, bool bare,
                                         bool keepInputs)
    : m_params(params), m_bare(bare), m_keepInputs(keepInputs) {
    // False does not switch shells off; it leaves what params asked for.
    if (shells) m_params.setTessellateShells(true);
}
VoToolMeshFromNurbs::~VoToolMeshFromNurbs() = default;

VoStatusCode VoToolMeshFromNurbs::execute() {
    const std::vector<Dag_node*> sources = m_state->records();
    if (sources.empty() || !VO_getWorld()) return kFailure;
    const nesting::Postponed messages;
    const std::vector<Dag_node*> made = qxDMA::makeMeshNodes(sources, {m_params.params(), m_bare});
    // The inputs are forgotten here, which is why sources was collected first. Another execute()
    // needs nodes added anew.
    m_state->reset();
    for (size_t i = 0; i < made.size(); ++i) {
        if (!made[i]) continue;
        m_state->add(VoFriend::constructMeshNode(made[i]));
        // made runs parallel to sources, with null where no mesh came out. Only a source that was
        // replaced is deleted.
        if (!m_keepInputs) DAG_delete_node(sources[i]);
    }
    return m_state->results.empty() ? kFailure : kSuccess;
}
std::list<VoMeshNode*> VoToolMeshFromNurbs::getMeshes() const {
    return m_state->resultsAs(&VoObject::asMeshNodePtr);
}

// ---- Meshes to one

VoToolMeshMerge::VoToolMeshMerge(bool keepInputs) : m_keepInputs(keepInputs) {}
VoToolMeshMerge::~VoToolMeshMerge() = default;

VoStatusCode VoToolMeshMerge::execute() {
    std::vector<Dag_node*> meshes = m_state->records();
    // The first node receives the others, so it has to be a mesh itself.
    if (meshes.empty() || !DAG_get_mesh(meshes[0])) return kFailure;
    const nesting::Postponed messages;
    Dag_node* target = meshes[0];
    meshes.erase(meshes.begin());
    // Other nodes that are not meshes are skipped. Being off the list, they also escape the
    // deletion at the end.
    std::erase_if(meshes, [](const Dag_node* node) { return !DAG_get_mesh(node); });
    qxDMA::mergeMeshes(target, meshes);
    m_state->reset();
    // The target is an input and the result at once, so it is never among the deleted nodes.
    m_state->add(VoFriend::constructMeshNode(target));
    if (!m_keepInputs)
        for (Dag_node* node : meshes) DAG_delete_node(node);
    return kSuccess;
}
VoMeshNode* VoToolMeshMerge::getMesh() const {
    const std::list<VoMeshNode*> meshes = m_state->resultsAs(&VoObject::asMeshNodePtr);
    return meshes.empty() ? nullptr : meshes.front();
}

// ---- Surfaces to shells

VoToolStitch::VoToolStitch(bool keepInputs, bool detachSingleCurveBoundaries, bool detachPeriodic,
                           double tolerance)
    : m_keepInputs(keepInputs),
      m_detachSingleCurveBoundaries(detachSingleCurveBoundaries),
      m_detachPeriodic(detachPeriodic),
      m_tolerance(tolerance) {}
VoToolStitch::~VoToolStitch() = default;

VoStatusCode VoToolStitch::execute() {
    std::list<VoDagNode*> found;
    VoStitchExt::stitchDagList(m_state->nodes, m_keepInputs, m_detachSingleCurveBoundaries, m_detachPeriodic,
                               false, m_tolerance, found);
    // The stitch may hand back wrappers that it was given. These sets tell them from new ones, and
    // show which earlier results are still needed.
    const std::unordered_set<const VoDagNode*> given(m_state->nodes.begin(), m_state->nodes.end());
    const std::unordered_set<const VoDagNode*> stay(found.begin(), found.end());
    // What it had made before may have been handed over again.
    std::erase_if(m_state->made, [&](const auto& before) { return !stay.contains(before.get()); });
    m_state->results.clear();
    // A given wrapper is only listed, because the caller or made already owns it; adding it to
    // made would free it twice. New wrappers go through add(), which takes ownership.
    for (VoDagNode* node : found)
        if (given.contains(node))
            m_state->results.push_back(node);
        else
            m_state->add(node);
    return found.empty() ? kFailure : kSuccess;
}
std::list<VoShellNode*> VoToolStitch::getShells() const {
    return m_state->resultsAs(&VoObject::asShellNodePtr);
}
