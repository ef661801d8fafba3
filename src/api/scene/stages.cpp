// VoUniverse: stages.
#include <memory>
#include <string_view>

#include "api/core/guards.h"
#include "application/undo.h"
#include "universe/stages.h"
#include "universe/universe.h"
#include "vorel/VoList.h"
#include "vorel/VoNameItem.h"
#include "vorel/VoUniverse.h"

namespace {

// Lets programs create, rename, merge, show and delete stages by name. Most of the work is done by
// the VO_StageAPI functions, whose success or failure is turned into a status here. Names go out
// as pointers into the stages' own strings, so a caller should copy one before it renames or
// deletes that stage.
VoStatusCode done(bool success) {
    return success ? kSuccess : kFailure;
}

// No universe gives a null name, which lets callers pass on a lookup that found nothing.
const char* nameOf(const VO_Universe* universe) {
    return universe ? universe->name.c_str() : nullptr;
}

}  // namespace

VoStatusCode VoUniverse::createNewStage(const char* name, const char*& actualName) {
    if (!name) return kInvalidArgument;
    // Declared before the creation so that it is in force until the return, while universe is
    // still being used.
    const qxHearthBase::RecordsStay stay;
    const VO_Universe* universe = VO_StageAPI_create(name);
    if (!VO_isListed(universe)) return kFailure;  // a program that heard of it deleted it
    actualName = nameOf(universe);
    // kNameMadeUnique is a success too: the stage exists, but under the name in actualName.
    return universe->name == name ? kSuccess : kNameMadeUnique;
}

const char* VoUniverse::currentStage() {
    return nameOf(VO_getUniverse());
}

VoStatusCode VoUniverse::setCurrentStage(const char* name) {
    return done(VO_StageAPI_setActive(name));
}

VoStatusCode VoUniverse::renameStage(const char* name, const char* newName) {
    if (!newName) return kInvalidArgument;
    // Looked up before the renaming, since the old name would no longer find it afterwards. A null
    // name means the current stage.
    const VO_Universe* universe = name ? VO_findUniverse(name) : VO_getUniverse();
    const std::string request = newName;  // it may be the stage's own
    if (!VO_StageAPI_rename(name, request.c_str())) return kFailure;
    return universe->name == request ? kSuccess : kNameMadeUnique;
}

VoStatusCode VoUniverse::deleteStage(const char* name) {
    return done(VO_StageAPI_delete(name));
}
VoStatusCode VoUniverse::deleteAllStages() {
    return done(VO_StageAPI_deleteAll());
}

VoStatusCode VoUniverse::mergeStage(const char* name) {
    return done(VO_StageAPI_merge(name));
}
VoStatusCode VoUniverse::mergeAllStages() {
    return done(VO_StageAPI_mergeAll());
}

// The caller owns the returned list. Until release, the unique_ptr frees it if an append throws.
VoList* VoUniverse::stageNames() {
    auto names = std::make_unique<VoList>();
    for (const VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each))
        names->append(new VoNameItem(nameOf(each)));
    return names.release();
}

VoStatusCode VoUniverse::stageVisibility(const char* name, bool& visible) {
    return done(VO_StageAPI_visibility(name, &visible));
}
VoStatusCode VoUniverse::setStageVisibility(const char* name, bool visible) {
    return done(VO_StageAPI_setVisibility(name, visible));
}

const char* VoUniverse::stageWindowSource() {
    const VO_Stage* stage = VO_Stage::windowStage();
    // Without a window stage the answer is null, not an empty name.
    return stage ? stage->name().c_str() : nullptr;
}
VoStatusCode VoUniverse::setStageWindowSource(const char* name) {
    return done(VO_StageAPI_setWindowSource(name));
}
const char* VoUniverse::stageBackgroundSource() {
    return nameOf(VO_getEnvironmentUniverse());
}
VoStatusCode VoUniverse::setStageBackgroundSource(const char* name) {
    return done(VO_StageAPI_setBackgroundSource(name));
}

const char* VoUniverse::stageWireFileName(const char* name) {
    return VO_StageAPI_wireFile(VO_Stage::find(name));
}
VoStatusCode VoUniverse::setStageWireFileName(const char* name, const char* fileName) {
    if (!name || !fileName) return kInvalidArgument;
    VO_Stage* stage = VO_Stage::find(name);
    // An unknown stage and a refused file name have separate error numbers, 54009 and 54010. Null
    // arguments are turned away earlier with no number.
    if (!stage) return fail(54009);
    return VO_StageAPI_setWireFile(stage, fileName) ? kSuccess : fail(54010);
}
