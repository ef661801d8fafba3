// Wrappers made from records: which class, and what it remembers.
#include <algorithm>
#include <iterator>
#include <string_view>

#include "api/core/classes.h"
#include "api/core/friend.h"
#include "api/core/kinds.h"
#include "scene/described/curve_attributes.h"
#include "scene/flags.h"
#include "scene/hanging/metadata.h"
#include "scene/node.h"
#include "scene/viewing/cameras.h"

namespace {

// The key says which record the wrapper stands for; the remembered values go along to
// VoFriend::construct without being part of the key.
template <class Wrapper, class... Remembered>
Wrapper* make(const VoHashKey& key, Remembered... remembered) {
    if constexpr (Complete<Wrapper>) return VoFriend::construct<Wrapper>(key, remembered...);
    return nullptr;
}

// Unlike make, this takes no key: it's for wrappers that aren't identified by a record.
template <class Class, class... Args>
Class* allocateIfKnown(Args... args) {
    if constexpr (Complete<Class>) return VoFriend::allocate<Class>(args...);
    return nullptr;
}

// The values for the last argument of PART: with Needed, a missing parent gives null; with
// Optional, the wrapper is made with a null parent.
enum Need { Optional, Needed };

/// A message handler may have deleted the node that an operation is about to answer.
bool isThere(const Dag_node* node) {
    return node && !DAG_is_deleted(node);
}
// For other records, null is the only test. Nodes take the overload above, since a plain function
// wins over an equally good template. Keep the const: with Record* this one would match a
// Dag_node* better, and deleted nodes would pass.
template <class Record>
bool isThere(const Record* record) {
    return record;
}

}  // namespace

#define WRAPPER(name, types, Record)                                          \
    Vo##name* VoFriend::construct##name(Record* record) {                     \
        return isThere(record) ? make<Vo##name>(VoHashKey(record)) : nullptr; \
    }
// An entry without types to cast by. Construction doesn't use the types, so the argument can stay
// empty.
#define UNCAST(name, Record) WRAPPER(name, , Record)
// The key is made from the record alone, so the same record gives the same key whatever parent it
// comes with.
#define PART(name, types, Record, Parent, need)                           \
    Vo##name* VoFriend::construct##name(Record* record, Parent* parent) { \
        if (!record || (need == Needed && !parent)) return nullptr;       \
        return make<Vo##name>(VoHashKey(record), parent);                 \
    }
#include "api/core/wrappers.def"

// ---- By rules of their own

VoDagNode* VoFriend::constructNullDagNode(Dag_node* node) {
    // Makes a plain VoDagNode for a node of whatever type, where constructDagNode picks a class by
    // type and answers null for types it doesn't list.
    return isThere(node) ? make<VoDagNode>(VoHashKey(node)) : nullptr;
}

VoAttributes* VoFriend::constructGeneralAttributes(Attributes* attributes, Spline_surface* parent) {
    return attributes && parent ? make<VoAttributes>(VoHashKey(attributes), parent) : nullptr;
}

VoCurve* VoFriend::constructCurve(Spline_surface* curve, bool wrapperOwnsCurve) {
    return curve ? make<VoCurve>(VoHashKey(curve), wrapperOwnsCurve) : nullptr;
}

VoSurfaceCurve* VoFriend::constructSurfaceCurve(Spline_surface* surface, double parameter,
                                                VoSurfaceCurveType direction) {
    // The key names only the surface; which curve on it is meant is told by the parameter and the
    // direction.
    return make<VoSurfaceCurve>(VoHashKey(surface), parameter, direction);
}

VoTrimCurve* VoFriend::constructTrimCurve(zq_tedge* edge, zq_spline* spline, Spline_surface* parent) {
    // The spline must be there but isn't kept: the wrapper is keyed by the edge and remembers only
    // the parent.
    return edge && spline ? make<VoTrimCurve>(VoHashKey(edge), parent) : nullptr;
}

// Both a null handle and a handle of -1 mean that there is no keyframe. Otherwise the key joins
// the action and the handle's value: a handle of 4 gives (action, 4), so keyframes of one action
// stay distinct.
VoKeyframe* VoFriend::constructKeyframe(Aa_Action* action, const int* handle) {
    constexpr int kNoKeyframe = -1;
    if (!action || !handle || *handle == kNoKeyframe) return nullptr;
    return make<VoKeyframe>(VoHashKey(action, *handle));
}

VoLayer* VoFriend::constructLayer(int number) {
    // A layer is known by number, not by record, so the pointer in the key is null and the ID made
    // from the number identifies it.
    return make<VoLayer>(VoHashKey(nullptr, createLayerIDForSetData(number)));
}

// Item, node and kind together form the key, so the same item under another node is another
// member. The set is only remembered, and only the item is required.
VoSetMember* VoFriend::constructSetMember(Set* set, int itemKind, void* item, Dag_node* node) {
    return item ? make<VoSetMember>(VoHashKey(item, node, itemKind), set) : nullptr;
}

VoToolMetaData* VoFriend::constructMetaData(Dag_node* node, const char* name) {
    if (!name) return nullptr;
    // The braces make a range of one from the address of the parameter, so the search is confined
    // to this node. No metadata of that name gives null.
    const qxDMD::DagNodeMetadata* metadata = qxDMD::DagNodeMetadata::findByName(name, {&node, 1});
    return metadata ? make<VoToolMetaData>(VoHashKey(metadata)) : nullptr;
}

VoTessellation* VoFriend::constructTessellation(qxGeom::CompactMesh* mesh) {
    return allocateIfKnown<VoTessellation>(mesh);
}

VoUserPickItem* VoFriend::constructVoUserPickItem(int kind, void* data, Dag_node* node) {
    // Calls allocate without the test for completeness, so the full class has to be declared for
    // this to compile.
    return allocate<VoUserPickItem>(kind, data, node);
}

// ---- By the record's kind

VoDagNode* VoFriend::constructDagNode(Dag_node* node) {
    // The node's type picks the wrapper class. Each result goes through seen, which makes it a
    // VoDagNode* or, for a class that is only declared, null; a plain return wouldn't compile for
    // such a class.
    switch (DAG_get_type(node)) {
        case DAG_GROUP_EMPTY:
        case DAG_GROUP:
            return seen(constructGroupNode(node));
        case DAG_CURVE:
        case DAG_CURVE_2:
            return seen(constructCurveNode(node));
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            return seen(constructSurfaceNode(node));
        case DAG_FACE:
            return seen(constructFaceNode(node));
        case DAG_LIGHT:
        case DAG_HANDLE:
            // The type alone doesn't prove that the node belongs to a light, so isLightNode
            // decides. Null is passed on otherwise, and the answer is null.
            return seen(constructLightNode(isLightNode(node) ? node : nullptr));
        case DAG_CAMERA_EYE:
        case DAG_CAMERA_VIEW:
        case DAG_CAMERA_UP:
            return seen(constructCameraNode(node));
        case DAG_CLUSTER:
            return seen(constructClusterNode(node));
        case DAG_TEXTURE:
            return seen(constructTextureNode(node));
        case DAG_POLYSET:
            // Two classes share this type, and having a mesh tells them apart, so this test must
            // come before the polyset node.
            if (DAG_get_mesh(node)) return seen(constructMeshNode(node));
            return seen(constructPolysetNode(node));
        case DAG_SHELL:
            return seen(constructShellNode(node));
        case DAG_IK_HANDLE:
            return seen(constructIKHandleNode(node));
        default:
            return nullptr;
    }
}

VoCameraNode* VoFriend::constructCameraNode(Dag_node* node) {
    // One class serves three types of node, so each wrapper is told which it is: DAG_CAMERA_VIEW,
    // for example, gives a VoCameraNode that remembers kCameraViewType.
    const auto typed = [&](VoObjectType type) { return make<VoCameraNode>(VoHashKey(node), type); };
    switch (DAG_get_type(node)) {
        case DAG_CAMERA_EYE:
            return typed(kCameraEyeType);
        case DAG_CAMERA_VIEW:
            return typed(kCameraViewType);
        case DAG_CAMERA_UP:
            return typed(kCameraUpType);
        default:
            return nullptr;
    }
}

VoCamera* VoFriend::constructCamera(AR_camera_info* camera) {
    // Whatever isn't a perspective camera goes to the orthographic constructor, and so does null.
    if (camera && camera->kind == AR_camera_info::Perspective)
        return seen(constructPerspectiveCamera(camera));
    return seen(constructOrthographicCamera(camera));
}

namespace {

// Returns VoLight* for every class, so that all instances have the one signature that the function
// pointer in LightClass needs.
template <class Class>
VoLight* makeLight(AR_LightInfo* light) {
    return seen(make<Class>(VoHashKey(light)));
}

struct LightClass {
    std::string_view name;
    VoLight* (*make)(AR_LightInfo*);
};
constexpr LightClass kLightClasses[] = {
    {"directional", makeLight<VoDirectionLight>},
    {"point", makeLight<VoPointLight>},
    {"spot", makeLight<VoSpotLight>},
    {"linear", makeLight<VoLinearLight>},
    {"area", makeLight<VoAreaLight>},
    {"ambient", makeLight<VoAmbientLight>},
};

// Volume lights share one type name, so a second number picks the class: 2 gives a
// VoCylinderLight. An unlisted number still gives a plain VoLight, not null.
VoLight* makeVolumeLight(AR_LightInfo* light) {
    switch (recordKinds.ofVolumeLight(light)) {
        case 0:
            return makeLight<VoBoxLight>(light);
        case 1:
            return makeLight<VoSphereLight>(light);
        case 2:
            return makeLight<VoCylinderLight>(light);
        case 3:
            return makeLight<VoConeLight>(light);
        case 4:
            return makeLight<VoTorusLight>(light);
        default:
            return makeLight<VoLight>(light);
    }
}

}  // namespace

VoLight* VoFriend::constructLight(AR_LightInfo* light) {
    const char* type = light ? recordKinds.ofLight(light) : nullptr;
    if (!type) return nullptr;
    // Handled before the table, because this name alone doesn't settle the class. The string_view
    // makes the comparison go by text, not by address.
    if (type == std::string_view("volume")) return makeVolumeLight(light);
    // "spot" finds the third entry and calls makeLight<VoSpotLight>. A name that isn't in the
    // table ends in a plain VoLight, so a light of an unlisted type still gets a wrapper.
    const auto* known = std::ranges::find(kLightClasses, std::string_view(type), &LightClass::name);
    return known == std::end(kLightClasses) ? makeLight<VoLight>(light) : known->make(light);
}

VoAttributes* VoFriend::constructAttributes(Attributes* attributes, Spline_surface* parent) {
    if (!attributes) return nullptr;
    // Axis and line attributes share a class. Kinds without a class of their own become plain
    // VoAttributes, for which a missing parent gives null.
    switch (attributes->kind) {
        case ATTRIBUTE_ARC:
            return seen(constructArcAttributes(attributes, parent));
        case ATTRIBUTE_AXIS:
        case ATTRIBUTE_LINE:
            return seen(constructLineAttributes(attributes, parent));
        case ATTRIBUTE_CONIC:
            return seen(constructConicAttributes(attributes, parent));
        case ATTRIBUTE_CURVE:
            return seen(constructCurveAttributes(attributes, parent));
        case ATTRIBUTE_PLANE:
            return seen(constructPlaneAttributes(attributes, parent));
        case ATTRIBUTE_REVOLVED:
            return seen(constructRevSurfAttributes(attributes, parent));
        default:
            return constructGeneralAttributes(attributes, parent);
    }
}

VoPoint* VoFriend::constructPoint(VO_Displayable* displayable) {
    if (!displayable) return nullptr;
    switch (recordKinds.ofDisplayable(displayable)) {
        case 1:
            return seen(constructSpacePoint(displayable));
        case 2:
            return seen(constructCurvePoint(displayable));
        case 3:
            return seen(constructSurfacePoint(displayable));
        case 6:
            return seen(constructCurveOnSurfacePoint(displayable));
        default:
            return nullptr;
    }
}

VoConstructionEntity* VoFriend::constructConstructionEntity(VO_Displayable* displayable) {
    if (!displayable) return nullptr;
    switch (recordKinds.ofDisplayable(displayable)) {
        case 22:
            return seen(constructConstructionVector(displayable));
        case 23:
            return seen(constructConstructionPlane(displayable));
        default:
            // Other kinds are tried as points: kind 3 becomes a surface point by way of
            // constructPoint, while kind 8, a locator, gives null there.
            return seen(constructPoint(displayable));
    }
}

VoLocator* VoFriend::constructLocator(VO_Displayable* displayable) {
    if (!displayable) return nullptr;
    // The numbers are the same kinds that constructPoint and constructConstructionEntity switch
    // on, so one displayable is matched by at most one of the families.
    switch (recordKinds.ofDisplayable(displayable)) {
        case 8:
            return seen(constructDistanceLocator(displayable));
        case 9:
            return seen(constructAngleLocator(displayable));
        case 10:
            return seen(constructAnnotationLocator(displayable));
        case 11:
            return seen(constructDeviationLocator(displayable));
        case 12:
            return seen(constructMinmaxLocator(displayable));
        case 13:
            return seen(constructRadialLocator(displayable));
        default:
            return nullptr;
    }
}

VoAction* VoFriend::constructAction(Aa_Action* action) {
    if (!action) return nullptr;
    // The number chooses the class, and an action of a kind not listed here gets no wrapper.
    // Unlike with lights, there is no general class to fall back on.
    switch (recordKinds.ofAction(action)) {
        case 0:
            return seen(constructParamAction(action));
        case 1:
            return seen(constructMotionAction(action));
        default:
            return nullptr;
    }
}

VoConstraint* VoFriend::constructConstraint(MO_constraint_s* constraint) {
    if (!constraint) return nullptr;
    // The numbering starts at 1 here, so 0 gives null like any other kind that isn't listed.
    switch (recordKinds.ofConstraint(constraint)) {
        case 1:
            return seen(constructPointConstraint(constraint));
        case 2:
            return seen(constructOrientationConstraint(constraint));
        case 3:
            return seen(constructAimConstraint(constraint));
        default:
            return nullptr;
    }
}
