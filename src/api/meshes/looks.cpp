// What meshes, polysets and single polygons look like.
#include "api/core/guards.h"
#include "api/look/combined.h"
#include "api/look/worn.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/look/render_info.h"
#include "scene/shapes/polysets.h"
#include "shading/assignment.h"
#include "shading/render_info.h"
#include "vorel/VoMesh.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"

namespace {

// In the methods written out below, meshes hand the first number to the shared assigning code even
// for layered and switch shaders, while polysets hand over the second for those two.
constexpr int kNoNode = 41009, kNoNodeToLayer = 41017;
// Bounds the list numbers that assignShader() takes, so 63 is the highest.
constexpr int kMostLists = 64;

/// Made when there is none yet.
AR_ObjectInfo* infoOf(const VoMesh* mesh) {
    return DAG_get_render_info(VoFriend::parentOf(mesh), true);
}
AR_ObjectInfo* infoOf(const VoPolyset* polyset) {
    return DAG_get_render_info(VoFriend::parentOf(polyset), true);
}

/// Null for a list that there isn't.
AR_ObjectInfo* listOf(const VoPolyset* polyset, int list) {
    // List 0 is the render info itself and list n is parts[n - 1]: with two parts, lists 0, 1 and
    // 2 exist and 3 gives null. The pointer is borrowed, since the info keeps owning its parts.
    AR_ObjectInfo* info = VoIsValid(polyset) ? infoOf(polyset) : nullptr;
    if (!info || list < 0 || list > std::ssize(info->parts)) return nullptr;
    return list ? info->parts[list - 1].get() : info;
}

}  // namespace

#define NODE_OF(wrapper) VoFriend::parentOf(wrapper)

// worn.def is included once for each class and takes the class, its render info and its error
// numbers from these macros, so they must be set before each include.
#define WORN_CLASS VoMesh
#define INFO_OF(mesh) infoOf(mesh)
#define ASSIGN_ERROR kNoNode
#define LAYER_ERROR kNoNodeToLayer
#include "api/look/worn.def"

#define WORN_CLASS VoPolyset
#define INFO_OF(polyset) infoOf(polyset)
#define ASSIGN_ERROR kNoNode
#define LAYER_ERROR kNoNodeToLayer
#include "api/look/worn.def"

VoStatusCode VoMesh::assignLayeredShader(const VoLayeredShader* shader) {
    return isValid() ? api::assignShader(m_parent, shader, kNoNode) : kInvalidWrapper;
}
VoStatusCode VoMesh::assignSwitchShader(const VoSwitchShader* shader) {
    return isValid() ? api::assignShader(m_parent, shader, kNoNode) : kInvalidWrapper;
}
VoStatusCode VoPolyset::assignLayeredShader(const VoLayeredShader* shader) {
    return isValid() ? api::assignShader(m_parent, shader, kNoNodeToLayer) : kInvalidWrapper;
}
VoStatusCode VoPolyset::assignSwitchShader(const VoSwitchShader* shader) {
    return isValid() ? api::assignShader(m_parent, shader, kNoNodeToLayer) : kInvalidWrapper;
}

// ---- Shaders of single polygons

int VoPolyset::numberOfShaderLists() const {
    if (!isValid()) return -1;
    const AR_ObjectInfo* info = infoOf(this);
    // One more than the parts, because list 0 is the info itself: two parts make 3.
    return info ? static_cast<int>(info->parts.size()) + 1 : 0;
}

VoStatusCode VoPolyset::assignShader(int list, const VoShader* shader) {
    if (!isValid()) return kInvalidWrapper;
    if (!VoIsValid(shader)) return kInvalidArgument;
    if (!m_parent) return fail(41011);
    if (list < 0 || list >= kMostLists) return fail(41012);
    // The number just past the last list is let through: with three lists, 3 is passed on and 4
    // fails. Reading through listOf() is stricter and finds nothing at 3.
    if (list > numberOfShaderLists()) return fail(41013);
    return Ir_assign_shader_to_list(m_parent, list, api::infoOf(shader)) ? kSuccess : kFailure;
}

VoShader* VoPolyset::firstShader(int list) const {
    // A dead wrapper or a number out of range arrives in the shared code as a null list, here and
    // in the two methods below.
    return api::firstShader(listOf(this, list));
}
VoShader* VoPolyset::nextShader(int list, const VoShader* shader) const {
    return api::nextShader(listOf(this, list), shader);
}
VoStatusCode VoPolyset::nextShaderD(int list, VoShader* shader) const {
    return isValid() ? api::moveToNext(listOf(this, list), shader) : kInvalidWrapper;
}

int VoPolygon::shaderIndex() const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    // The polyset keeps just a list number for each polygon; the shaders behind that number belong
    // to the node's render info.
    return polygon ? polygon->polyset->polygonLook(polygon->index) : -1;
}
VoStatusCode VoPolygon::setShaderIndex(int list) {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (!m_parent) return fail(40007);
    if (!DAG_get_polyset(m_parent)) return fail(40008);
    // The node is needed only for the range check, as the number itself is stored in the polyset.
    // With two parts, 0 to 2 are accepted.
    const AR_ObjectInfo* info = DAG_get_render_info(m_parent, true);
    if (list < 0 || list > std::ssize(info->parts)) return kInvalidArgument;
    polygon->polyset->setPolygonLook(polygon->index, list);
    return kSuccess;
}

// ---- What is drawn of them

namespace {

/// The bit of a polyset's draw modes that shows its vertices.
constexpr int kDrawVertices = 4;

bool isOfGeometry(VoDisplayModeType mode) {
    return mode == kDisplayHull || mode == kDisplayEditPoints || mode == kDisplayKeyPoints ||
           mode == kDisplayCVs;
}

}  // namespace

VoStatusCode VoPolyset::setDisplayMode(VoDisplayModeType mode, bool on) {
    auto* polyset = recordOf<PS_Polyset>(this);
    if (!polyset) return kInvalidWrapper;
    if (!isOfGeometry(mode)) return kInvalidArgument;
    // The other three modes of geometry are accepted and change nothing, and isDisplayModeSet()
    // answers false for them.
    if (mode == kDisplayCVs) polygonAsks.setDrawMode(polyset, kDrawVertices, on);
    return kSuccess;
}
bool VoPolyset::isDisplayModeSet(VoDisplayModeType mode) const {
    const auto* polyset = recordOf<PS_Polyset>(this);
    return polyset && mode == kDisplayCVs && polygonAsks.getDrawMode(polyset, kDrawVertices);
}
