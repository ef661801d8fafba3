/*
 * Walks through the wrappers in the dictionary, valid and invalid ones apart, and can print a line
 * for each. The caller's VoIterator is put inside a VoDebugIterator, which passes on only the
 * entries that are VoObjects and copies each answer into the caller's result. The walk over all
 * wrappers takes the valid ones first and goes on to the invalid ones only if result is still 0.
 * The usage listing is built on that walk with an iterator of its own.
 */
#include "api/core/guards.h"
#include "api/core/records/dictionary.h"
#include "system/user_messages.h"
#include "vorel/VoDebug.h"
#include "vorel/VoIterator.h"
#include "vorel/VoObject.h"
#include "vorel/VoUniverse.h"

VoStatusCode VoDebug::setErrorReportingFunction(ErrorReportingFunction function) {
    // The function is handed on as it is, null included, and the answer is kSuccess in either
    // case.
    api_set_message_function(function);
    return kSuccess;
}

void VoDebug::checkpoint() {}

// ---- Wrappers

namespace {

// Adapts a VoIterator to the dictionary's own kind of iterator. It keeps references to the
// iterator and to the caller's result, so it must not outlive the call that makes it.
class VoDebugIterator final : public VoDictionaryIterator {
 public:
    VoDebugIterator(VoIterator& iterator, int& result) : m_iterator(iterator), m_result(result) {}
    int func(VoHashable* filed) override {
        auto* wrapper = dynamic_cast<VoObject*>(filed);  // null for data of programs
        // Stores the answer and returns it at once: if the iterator answers 5, result becomes 5
        // and the dictionary gets 5 too. Entries that aren't wrappers answer 0 and leave result
        // alone.
        return wrapper ? m_result = m_iterator.func(wrapper) : 0;
    }

 private:
    VoIterator& m_iterator;
    int& m_result;
};

/// As programs know them from earlier versions: later types have no name here.
const char* wrapperTypeName(VoObjectType type) {
    switch (type) {
#define NAMED(type) \
    case type:      \
        return #type;
        // The macro makes both the case and its text from one word: this line becomes case
        // kAmbientLightType with the answer "kAmbientLightType".
        NAMED(kAmbientLightType)
        NAMED(kAreaLightType)
        NAMED(kBoxLightType)
        NAMED(kCameraEyeType)
        NAMED(kCameraType)
        NAMED(kCameraUpType)
        NAMED(kCameraViewType)
        NAMED(kClusterNodeType)
        NAMED(kClusterType)
        NAMED(kClusterMemberType)
        NAMED(kConeLightType)
        NAMED(kCurveNodeType)
        NAMED(kCurveOnSurfaceType)
        NAMED(kCurveType)
        NAMED(kCurveCVType)
        NAMED(kCylinderLightType)
        NAMED(kDagNodeType)
        NAMED(kDirectionLightType)
        NAMED(kFaceNodeType)
        NAMED(kFaceType)
        NAMED(kGroupNodeType)
        NAMED(kLightLookAtNodeType)
        NAMED(kLightNodeType)
        NAMED(kLightType)
        NAMED(kLightUpNodeType)
        NAMED(kLinearLightType)
        NAMED(kNonAmbientLightType)
        NAMED(kOrthographicCameraType)
        NAMED(kPerspectiveCameraType)
        NAMED(kPointLightType)
        NAMED(kSetType)
        NAMED(kSetMemberType)
        NAMED(kSphereLightType)
        NAMED(kSpotLightType)
        NAMED(kSurfaceNodeType)
        NAMED(kSurfaceType)
        NAMED(kSurfaceCVType)
        NAMED(kTorusLightType)
        NAMED(kVolumeLightType)
        NAMED(kWindowType)
        NAMED(kChannelType)
        NAMED(kActionType)
        NAMED(kParamActionType)
        NAMED(kMotionActionType)
        NAMED(kKeyframeType)
        NAMED(kEnvironmentType)
        NAMED(kShaderType)
        NAMED(kTextureType)
        NAMED(kPolysetNodeType)
        NAMED(kPolysetType)
        NAMED(kPolygonType)
        NAMED(kPolysetVertexType)
        NAMED(kJointType)
        NAMED(kConstraintType)
        NAMED(kPointConstraintType)
        NAMED(kOrientationConstraintType)
        NAMED(kAimConstraintType)
        NAMED(kTextureNodeType)
        NAMED(kShellNodeType)
        NAMED(kShellType)
        NAMED(kTrimRegionType)
        NAMED(kTrimBoundaryType)
        NAMED(kTrimCurveType)
        NAMED(kCommandType)
        NAMED(kCommandRefType)
        NAMED(kContactType)
        NAMED(kIKHandleType)
        NAMED(kIKHandleNodeType)
        NAMED(kLocatorType)
        NAMED(kAnnotationLocatorType)
        NAMED(kDistanceLocatorType)
        NAMED(kAngleLocatorType)
        NAMED(kRadialLocatorType)
        NAMED(kDeviationLocatorType)
        NAMED(kMinmaxLocatorType)
        NAMED(kConstructionEntityType)
        NAMED(kConstructionVectorType)
        NAMED(kConstructionPlaneType)
        NAMED(kPointType)
        NAMED(kSpacePointType)
        NAMED(kCurvePointType)
        NAMED(kSurfacePointType)
        NAMED(kCurveOnSurfacePointType)
        NAMED(kCloudType)
#undef NAMED
        case kAttributesType:
            // Written out because the text differs from the enumerator: NAMED would give
            // "kAttributesType", with an s. The same holds for the six that follow.
            return "kAttributeType";
        case kArcAttributesType:
            return "kArcAttributeType";
        case kLineAttributesType:
            return "kLineAttributeType";
        case kCurveAttributesType:
            return "kCurveAttributeType";
        case kPlaneAttributesType:
            return "kPlaneAttributeType";
        case kConicAttributesType:
            return "kConicAttributeType";
        case kRevSurfAttributesType:
            return "kRevSurfAttributeType";
        default:
            // Types without an entry end here, kMeshNodeType for one.
            return "UNKNOWN";
    }
}

class VoDebugOutputIterator final : public VoIterator {
 public:
    explicit VoDebugOutputIterator(VoOutputType where) : m_where(where) {}
    int func(VoObject* wrapper) override {
        // The type is read before the test for validity, because the line for an invalid wrapper
        // shows it too. The name is asked for only once the wrapper has proved valid.
        const char* type = wrapperTypeName(wrapper->type());
        // The format %p expects a void pointer, so the conversion is made here.
        const void* address = wrapper;
        if (!VoIsValid(wrapper))
            VoPrintf(m_where, "[ %p ] type: %-24s\tnot valid.\n", address, type);
        else if (const char* name = wrapper->name())
            VoPrintf(m_where, "[ %p ] type: %-24s\tname: \"%s\"\n", address, type, name);
        else
            VoPrintf(m_where, "[ %p ] type: %-24s\tname: (undefined)\n", address, type);
        // A nonzero answer would end up in result and make applyIteratorToAll leave out the
        // invalid wrappers.
        return 0;
    }

 private:
    const VoOutputType m_where;
};

}  // namespace

VoStatusCode VoDebug::applyIteratorToValid(VoIterator* iterator, int& result) {
    // Both early returns leave result untouched, so a caller may read it only after kSuccess.
    if (!VoUniverse::isInitialized()) return api::noScene();
    if (!iterator) return kInvalidArgument;
    // Set before the walk, since an iterator that is never called sets nothing. With no wrappers,
    // or no dictionary at all, the answer is kSuccess with result 0.
    result = 0;
    VoDebugIterator each(*iterator, result);
    if (VoDictionary* dictionary = VoDictionary::current()) dictionary->applyToValid(each);
    return kSuccess;
}

VoStatusCode VoDebug::applyIteratorToInvalid(VoIterator* iterator, int& result) {
    if (!VoUniverse::isInitialized()) return api::noScene();
    if (!iterator) return kInvalidArgument;
    result = 0;
    VoDebugIterator each(*iterator, result);
    // Called on the class, so unlike the walk over valid wrappers it needs no current dictionary.
    VoDictionary::applyToInvalid(each);
    return kSuccess;
}

VoStatusCode VoDebug::applyIteratorToAll(VoIterator* iterator, int& result) {
    const VoStatusCode status = applyIteratorToValid(iterator, result);
    // Reads as (status || result) ? status : the second walk, and relies on kSuccess being 0. If
    // the first walk leaves 3 in result, kSuccess is returned and the 3 is kept; a second walk
    // would set it back to 0.
    return status || result ? status : applyIteratorToInvalid(iterator, result);
}

VoStatusCode VoDebug::cleanUpUniverse() {
    // Collects only when there is both a universe and a dictionary; otherwise there is nothing to
    // do, which counts as success too.
    if (VoUniverse::isInitialized() && VoDictionary::current()) VoDictionary::collect();
    return kSuccess;
}

VoStatusCode VoDebug::outputWrapperUsage(VoOutputType where) {
    VoDebugOutputIterator lines(where);
    // Needed only for the call: the printing iterator answers 0 for every wrapper, so this stays 0
    // and both walks run.
    int result = 0;
    return applyIteratorToAll(&lines, result);
}
