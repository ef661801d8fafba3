// VoUniverse: walking what lies beside the graph.
#include "api/construction/displayables.h"
#include "api/core/guards.h"
#include "api/core/kinds.h"
#include "api/scene/record_walks.h"
#include "events/asks.h"

using api::RecordWalk;

namespace {

// Gives programs their walks through the scene's lists of records: first and next wrappers, steps
// in place, iterators, counts and deletion of a whole kind. Each walk is a constant RecordWalk
// that joins a list, a function that constructs the wrapper and, where several kinds share a list,
// a filter. The methods of VoUniverse only pick a walk and settle what happens before the library
// is started. Filters such as this one run on every step, so records of other kinds are passed
// over.
template <int kind>
bool isEntry(const IR_ShaderEntry* entry) {
    return eventAsks.shaderEntryKind(entry) == kind;
}
bool isConstructionEntity(const VO_Displayable* displayable) {
    const int kind = recordKinds.ofDisplayable(displayable);
    // Kinds 1, 2, 3, 6, 22 and 23 belong: 3 is in, 4 and 5 are out, 6 is in again. None of them
    // lies in the locators' range, so no displayable turns up in both walks.
    return (kind >= 1 && kind <= 3) || kind == 6 || kind == 22 || kind == 23;
}
bool isLocator(const VO_Displayable* displayable) {
    const int kind = recordKinds.ofDisplayable(displayable);
    // Both ends count, so 8 and 13 are locators while 7 and 14 are not.
    return kind >= 8 && kind <= 13;
}

// The walks keep references to these lists and no copies, so they can be constants while records
// come and go.
constexpr const SceneRecords& all = sceneRecords;
// With no filter given, the default of RecordWalk accepts every record of the list.
constexpr RecordWalk kActions{all.actions, VoFriend::constructAction};
constexpr RecordWalk kBlendCurves{all.blendCurves, VoFriend::constructBlendCurve};
constexpr RecordWalk kCameras{all.cameras, VoFriend::constructPerspectiveCamera};
constexpr RecordWalk kCanvases{all.canvases, VoFriend::constructCanvas};
constexpr RecordWalk kCategories{all.categories, VoFriend::constructCategory};
constexpr RecordWalk kChannels{all.channels, VoFriend::constructChannel};
constexpr RecordWalk kClouds{all.clouds, VoFriend::constructCloud};
constexpr RecordWalk kClusters{all.clusters, VoFriend::constructCluster};
constexpr RecordWalk kEntities{all.displayables, VoFriend::constructConstructionEntity, isConstructionEntity};
// Environments, layered shaders, shaders and switch shaders share one list and differ by the kind
// in the template argument. With entries of kinds 1, 3, 5, 3, this walk visits the second and the
// fourth.
constexpr RecordWalk kEnvironments{all.shaderEntries, VoFriend::constructEnvironment, isEntry<3>};
constexpr RecordWalk kFileSets{all.referenceFileSets, VoFriend::constructReferenceFileSet};
constexpr RecordWalk kLayeredShaders{all.shaderEntries, VoFriend::constructLayeredShader, isEntry<5>};
constexpr RecordWalk kLocators{all.displayables, VoFriend::constructLocator, isLocator};
constexpr RecordWalk kShaders{all.shaderEntries, VoFriend::constructShader, isEntry<1>};
constexpr RecordWalk kSwitchShaders{all.shaderEntries, VoFriend::constructSwitchShader, isEntry<6>};
constexpr RecordWalk kWindows{all.windows, VoFriend::constructWindow};

}  // namespace

// Before the library is started, first() returns null without looking at the list.
#define FIRST(Wrapper, operation, walk) \
    Wrapper* VoUniverse::operation() {  \
        return walk.first();            \
    }
FIRST(VoAction, firstAction, kActions)
FIRST(VoBlendCurve, firstBlendCurve, kBlendCurves)
FIRST(VoPerspectiveCamera, firstCamera, kCameras)
FIRST(VoCanvas, firstCanvas, kCanvases)
FIRST(VoCategory, firstCategory, kCategories)
FIRST(VoChannel, firstChannel, kChannels)
FIRST(VoCloud, firstCloud, kClouds)
FIRST(VoCluster, firstCluster, kClusters)
FIRST(VoConstructionEntity, firstConstructionEntity, kEntities)
FIRST(VoEnvironment, firstEnvironment, kEnvironments)
FIRST(VoReferenceFileSet, firstReferenceFileSet, kFileSets)
FIRST(VoLayeredShader, firstLayeredShader, kLayeredShaders)
FIRST(VoLocator, firstLocator, kLocators)
FIRST(VoShader, firstShader, kShaders)
FIRST(VoSwitchShader, firstSwitchShader, kSwitchShaders)
FIRST(VoWindow, firstWindow, kWindows)

#define NEXT(Wrapper, operation, walk)                      \
    Wrapper* VoUniverse::operation(const Wrapper* before) { \
        return walk.next(before);                           \
    }
NEXT(VoAction, nextAction, kActions)
NEXT(VoPerspectiveCamera, nextCamera, kCameras)
NEXT(VoCanvas, nextCanvas, kCanvases)
NEXT(VoCategory, nextCategory, kCategories)
NEXT(VoChannel, nextChannel, kChannels)
NEXT(VoConstructionEntity, nextConstructionEntity, kEntities)
NEXT(VoEnvironment, nextInactiveEnvironment, kEnvironments)
NEXT(VoReferenceFileSet, nextReferenceFileSet, kFileSets)
NEXT(VoLayeredShader, nextLayeredShader, kLayeredShaders)
NEXT(VoLocator, nextLocator, kLocators)
NEXT(VoShader, nextShader, kShaders)
NEXT(VoSwitchShader, nextSwitchShader, kSwitchShaders)

VoEnvironment* VoUniverse::firstInactiveEnvironment() {
    if (!isInitialized()) return nullptr;
    // The first environment is left out, and the walk begins with the second. With one environment
    // or none, recordAfter gives null and so does the record passed on. nextInactiveEnvironment
    // continues along the same walk.
    return VoFriend::constructEnvironment(kEnvironments.recordAfter(kEnvironments.firstRecord()));
}

// ---- In place

VoStatusCode VoUniverse::nextCameraD(VoPerspectiveCamera* camera) {
    // Moves the caller's wrapper on to the next record instead of making a new one. The first
    // number is the error before the library is started, the second the one behind the last
    // camera; in both cases the wrapper keeps its record.
    return kCameras.moveOn(camera, 54019, 54020);
}
VoStatusCode VoUniverse::nextChannelD(VoChannel* channel) {
    return kChannels.moveOn(channel, 54011, 54012);
}
VoStatusCode VoUniverse::nextShaderD(VoShader* shader) {
    return kShaders.moveOn(shader, 54017, 54018);
}
VoStatusCode VoUniverse::nextReferenceFileSetD(VoReferenceFileSet* fileSet) {
    // The 0 means that reaching the end is a plain kFailure with no error number.
    return kFileSets.moveOn(fileSet, 54017, 0);
}
VoStatusCode VoUniverse::nextCanvasD(VoCanvas* canvas) {
    // Folds the kInvalidArgument that moveOn gives for a wrapper without a record into kFailure.
    return kCanvases.moveOn(canvas, 0, 0) == kSuccess ? kSuccess : kFailure;
}

// ---- With iterators

#define APPLY(operation, walk)                                                  \
    VoStatusCode VoUniverse::operation(VoIterator* iterator, int& result) {     \
        return isInitialized() ? walk.apply(iterator, result) : api::noScene(); \
    }
// A walk stops at the first nonzero result of the iterator and still returns kSuccess, so callers
// must look at result. With an empty list result is not written.
APPLY(applyIteratorToActions, kActions)
APPLY(applyIteratorToBlendCurves, kBlendCurves)
APPLY(applyIteratorToChannels, kChannels)
APPLY(applyIteratorToClouds, kClouds)
APPLY(applyIteratorToClusters, kClusters)
APPLY(applyIteratorToShaders, kShaders)

// These two succeed before the library is started: there is nothing to walk.
VoStatusCode VoUniverse::applyIteratorToLocators(VoIterator* iterator, int& result) {
    // A null iterator is refused even then, because apply tests it before it asks for the first
    // record.
    return kLocators.apply(iterator, result);
}
VoStatusCode VoUniverse::applyIteratorToWindows(VoIterator* iterator, int& result) {
    return kWindows.apply(iterator, result);
}

// ---- All of a kind

int VoUniverse::numberOfBlendCurves() {
    // Counts by walking the list each time, so the cost grows with its length.
    return kBlendCurves.count();
}
int VoUniverse::numberOfClouds() {
    return kClouds.count();
}
VoStatusCode VoUniverse::deleteAllConstructionEntities() {
    // Wrappers for the whole list are collected before the first deletion. The first failure ends
    // the work, and what was deleted by then stays deleted.
    return kEntities.deleteAll();
}
VoStatusCode VoUniverse::deleteAllLocators() {
    const VoStatusCode status = kLocators.deleteAll();
    // The marks go only after every locator could be deleted; a failure part of the way leaves
    // them.
    if (status == kSuccess) api::deleteMarksOfJoints();
    return status;
}

// ---- Windows

VoWindow* VoUniverse::currentWindow() {
    return nullptr;
}
VoWindow* VoUniverse::sbdWindow() {
    // The scene's records are asked only once the library is started.
    return isInitialized() ? VoFriend::constructWindow(sceneRecords.sbdWindow()) : nullptr;
}
