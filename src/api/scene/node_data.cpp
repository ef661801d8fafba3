// VoDagNode: its layer, how it is drawn, and what programs keep on it.
#include <algorithm>
#include <iterator>

#include "animation/clusters/clusters.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/core/records/blind_data.h"
#include "geometry/edits/node_transforms.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/metadata.h"
#include "scene/hanging/program_data.h"
#include "scene/item_kinds.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/look/render_info.h"
#include "scene/places/bounding_boxes.h"
#include "scene/places/world_matrices.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/symmetry/symmetry_view.h"
#include "scene/undo.h"
#include "system/nesting.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoPersistentID.h"

// ---- The layer

VoLayer* VoDagNode::layer() const {
    const Dag_node* node = dagNode();
    return node ? VoFriend::constructLayer(LY_node_layer_number(node)) : nullptr;
}

VoStatusCode VoDagNode::setLayer(int number) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    {
        const nesting::Postponed messages;
        if (!layer_assign_node(node, number)) return kFailure;
        MO_symm_assign_layer(node);
    }
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}
VoStatusCode VoDagNode::setLayer(const VoLayer* layer) {
    if (!dagNode()) return kInvalidWrapper;
    return VoFriend::isValid(layer) ? setLayer(layer->number()) : kInvalidArgument;
}

VoStatusCode VoDagNode::createSymmetricGeometry(VoDagNode*& created) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    created = nullptr;
    const bool isReflected =
        MO_symm_wrapper(node) && LY_layer_effectively_symmetric_of(LY_node_layer_number(node));
    if (!isReflected) return fail(20012);
    created = VoFriend::constructDagNode(MO_symm_create_geometry(node));
    return created ? kSuccess : fail(20011);
}
VoStatusCode VoDagNode::createSymmetricGeometry() {
    VoDagNode* created = nullptr;
    const VoStatusCode status = createSymmetricGeometry(created);
    delete created;
    return status;
}

// ---- Drawing

namespace {

struct DisplayMode {
    VoDisplayModeType mode;
    bool (*isSet)(const Dag_node* node);
    bool (*set)(Dag_node* node, bool on);
    int error;  ///< when it can't be set; 0 for none
};

template <void (*setter)(Dag_node*, bool)>
bool setAlways(Dag_node* node, bool on) {
    setter(node, on);
    return true;
}
template <DU_DisplayType type>
bool setWithBranch(Dag_node* node, bool on) {
    return DU_set_dagnode_display_type(node, type, on);
}

constexpr DisplayMode kDisplayModes[] = {
    {kDisplayBoundingBox, DAG_get_disp_bounding_box, setWithBranch<DU_BOUNDING_BOX>, 20007},
    {kDisplayInvisible, DAG_get_disp_invisible, setWithBranch<DU_INVISIBLE>, 20007},
    {kDisplayTemplate, DAG_get_templated, setWithBranch<DU_TEMPLATE>, 20007},
    {kDisplayDashed, DAG_get_disp_dashed, MO_set_dashed, 0},
    {kDisplayConstructionPlane, DAG_get_disp_const_plane, setAlways<DAG_set_disp_const_plane>, 0},
    {kDisplayCompressed, DAG_get_disp_sbd_compressed, setAlways<DAG_set_disp_sbd_compressed>, 0},
};

const DisplayMode* find(VoDisplayModeType mode) {
    const auto* found = std::ranges::find(kDisplayModes, mode, &DisplayMode::mode);
    return found == std::end(kDisplayModes) ? nullptr : found;
}

}  // namespace

bool VoDagNode::isDisplayModeSet(VoDisplayModeType mode) const {
    const DisplayMode* known = find(mode);
    return known && known->isSet(dagNode());
}

VoStatusCode VoDagNode::setDisplayMode(VoDisplayModeType mode, bool on) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    const DisplayMode* known = find(mode);
    if (!known) return kInvalidArgument;
    if (mode == kDisplayBoundingBox && DAG_get_disp_invisible(node)) return fail(20005);
    {
        const nesting::Postponed messages;
        if (!known->set(node, on)) return known->error ? fail(known->error) : kFailure;
    }
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}

VoStatusCode VoDagNode::getSurfaceOrientation(bool& turned) const {
    const Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    turned = DAG_get_surface_orientation(node);
    return kSuccess;
}
static uint32_t setOrientation(Dag_node* node, uint32_t mask, bool turned) {
    DAG_set_surface_orientation(node, turned);
    return mask;
}
VoStatusCode VoDagNode::setSurfaceOrientation(bool turned) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (DAG_get_surface_orientation(node) != turned) dagUndoSetFlag(setOrientation, node, 0, turned);
    return kSuccess;
}

VoStatusCode VoDagNode::boundingBox(double corners[8][4]) const {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (!DAG_get_disp_bounding_box(node)) return fail(20002);
    if (!corners) return kInvalidArgument;
    if (DAG_get_type(node) == DAG_CLUSTER && CL_members_of_node(node).empty()) return fail(20003);
    MO_bbox_update(node);
    const MO_Box& box = *MO_bbox_record(node);
    const qxLinear::AffineMatrix toWorld = MO_global_affine(node, true);
    for (int i = 0; i < 8; ++i) {
        const qxLinear::Point corner(box.corner(i & 4)[0], box.corner(i & 2)[1], box.corner(i & 1)[2]);
        const qxLinear::HPoint inWorld(corner * toWorld);
        std::copy_n(inWorld.data(), 4, corners[i]);
    }
    return kSuccess;
}

// ---- A program's own data

namespace {

constexpr int kAnyIndex = -1;

}  // namespace

VoStatusCode VoDagNode::blindData(int userType, long& size, const char*& data) const {
    return blindDataOn(ITEM_NODE, dagNode(), userType, size, data);
}
VoStatusCode VoDagNode::setBlindData(int userType, long size, const char* data) {
    return setBlindDataOn(ITEM_NODE, dagNode(), userType, size, data);
}
VoStatusCode VoDagNode::removeBlindData(int userType) {
    return removeBlindDataOn(ITEM_NODE, dagNode(), userType);
}

VoStatusCode VoDagNode::comment(long& size, const char*& text) const {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    getHangerData(ITEM_NODE, node, HL_DATA_BLOCK, kAnyIndex, size, text);
    return kSuccess;
}
VoStatusCode VoDagNode::setComment(long size, const char* text) {
    Dag_node* node = dagNode();
    return node ? setHangerData(ITEM_NODE, node, HL_DATA_BLOCK, kAnyIndex, size, text) : kInvalidWrapper;
}
VoStatusCode VoDagNode::removeComment() {
    Dag_node* node = dagNode();
    return node ? removeHangerData(ITEM_NODE, node, HL_DATA_BLOCK, kAnyIndex) : kInvalidWrapper;
}

// ---- Identifiers

namespace {

constexpr int kIndexOfLibrary = 1;

}  // namespace

VoStatusCode VoDagNode::hasPersistentID(int index) const {
    const Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    return MO_node_get_pid(node, index) ? kSuccess : kFailure;
}

VoStatusCode VoDagNode::persistentID(VoPersistentID*& id, int index) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (index == kIndexOfLibrary) MO_node_set_pid(node, index);
    const MO_PersistentId* found = MO_node_get_pid(node, index);
    if (!found) return kFailure;
    id = VoFriend::allocate<VoPersistentID>(found->words[0], found->words[1], found->words[2],
                                            found->words[3]);
    return id ? kSuccess : kNotCreated;
}

VoStatusCode VoDagNode::setPersistentID(const VoPersistentID& id, int index) {
    Dag_node* node = dagNode();
    if (!node) return kInvalidWrapper;
    if (index == kIndexOfLibrary) return kInvalidArgument;
    MO_PersistentId stored;
    id.id(stored.words[0], stored.words[1], stored.words[2], stored.words[3]);
    MO_node_replace_pid(node, index, stored);
    return kSuccess;
}

// ---- Notes of tools

VoToolMetaData* VoDagNode::createToolMetaData(const char* name) {
    Dag_node* node = dagNode();
    if (!name || !DAG_kind(node).isGeometry || hasToolMetaData()) return nullptr;
    qxDMD::DagNodeMetadata::getOrCreate(node, name);
    return getToolMetaData(name);
}
VoToolMetaData* VoDagNode::getToolMetaData(const char* name) const {
    return VoFriend::constructMetaData(dagNode(), name);
}
bool VoDagNode::hasToolMetaData() const {
    return qxDMD::DagNodeMetadata::exists(dagNode());
}
