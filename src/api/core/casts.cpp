// The down-casts of VoObject.
#include <initializer_list>

#include "api/core/classes.h"

namespace {

// Goes by the object's own type() and casts at the first match. The test for completeness must be
// if constexpr, since the static_cast wouldn't compile for a class that is only declared.
template <class Class>
Class* seenAs(VoObject* object, std::initializer_list<VoObjectType> types) {
    if constexpr (Complete<Class>) {
        const VoObjectType type = object->type();
        for (const VoObjectType each : types)
            if (type == each) return static_cast<Class*>(object);
    }
    return nullptr;
}

}  // namespace

// Turns a list in parentheses into one in braces. The parentheses keep the commas of the list from
// splitting a macro argument: TYPES (a, b) becomes { a, b }.
#define TYPES(...) \
    { __VA_ARGS__ }
#define FAMILY(name, types)                         \
    Vo##name* VoObject::as##name##Ptr() {           \
        return seenAs<Vo##name>(this, TYPES types); \
    }
#define WRAPPER(name, types, record) FAMILY(name, types)
// Parent and need matter only for construction, so both kinds of entry give the same cast here.
#define PART(name, types, record, parent, need) FAMILY(name, types)
#include "api/core/wrappers.def"

// ---- What several classes can do: bases that they have beside VoObject

namespace {

// The caller decides by type whether the object has the ability. The cast must be dynamic, because
// it goes sideways from VoObject to a base beside it, which static_cast can't do.
template <class Ability>
Ability* abilityOf(VoObject* object, bool has) {
    if constexpr (Complete<Ability>) return has ? dynamic_cast<Ability*>(object) : nullptr;
    return nullptr;
}

bool isControlPoint(VoObject* object) {
    const VoObjectType type = object->type();
    return type == kCurveCVType || type == kSurfaceCVType || type == kPolysetVertexType;
}

/// Mesh nodes are VoDagNodes, but can only be picked.
bool isNodeOrControlPoint(VoObject* object) {
    return isControlPoint(object) || (object->asDagNodePtr() && object->type() != kMeshNodeType);
}

bool isShading(VoObject* object) {
    const VoObjectType type = object->type();
    return type == kShaderType || type == kTextureType || type == kEnvironmentType;
}

}  // namespace

VoClusterable* VoObject::asClusterablePtr() {
    return abilityOf<VoClusterable>(this, isNodeOrControlPoint(this));
}
VoSettable* VoObject::asSettablePtr() {
    return abilityOf<VoSettable>(this, isNodeOrControlPoint(this) || type() == kPerspectiveCameraType);
}
VoPickable* VoObject::asPickablePtr() {
    // Mesh nodes are added back here because isNodeOrControlPoint leaves them out.
    return abilityOf<VoPickable>(this, isNodeOrControlPoint(this) || type() == kMeshNodeType ||
                                           type() == kCurveOnSurfaceType || type() == kPerspectiveCameraType);
}
VoAnimatable* VoObject::asAnimatablePtr() {
    // The calls of asLightPtr and asConstraintPtr serve as tests for a whole family of types.
    return abilityOf<VoAnimatable>(this, isNodeOrControlPoint(this) || asLightPtr() || isShading(this) ||
                                             asConstraintPtr() || type() == kPerspectiveCameraType ||
                                             type() == kClusterMemberType || type() == kWindowType ||
                                             type() == kIKHandleType);
}

VoSubdiv* VoObject::asSubdivPtr() {
    // Not a cast by type like the others: the answer is looked up from the group node, and an
    // object that isn't one gives null without a lookup.
    const VoGroupNode* group = asGroupNodePtr();
    return group ? VoSubdiv::getSubdiv(group) : nullptr;
}
