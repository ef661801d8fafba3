#include "vorel/VoUndo.h"

#include "api/core/messages/updates.h"
#include "application/undo.h"

VoUndoStep::VoUndoStep(const char* name) {
    qxUndo::getInstalledManager()->openGroup(name ? name : "");
}
VoUndoStep::~VoUndoStep() {
    qxUndo::getInstalledManager()->closeGroup();
}

namespace {

/// What the step made from its changes comes back with it. What was made from them later, outside of any step, follows now.
bool followed(bool replayed) {
    if (replayed) performUpdate();
    return replayed;
}

}  // namespace

bool VoUndo::undo() {
    return canUndo() && !qxHearthBase::RecordsStay::now() && followed(qxUndo::getInstalledManager()->undo());
}
bool VoUndo::redo() {
    return canRedo() && !qxHearthBase::RecordsStay::now() && followed(qxUndo::getInstalledManager()->redo());
}
bool VoUndo::canUndo() {
    return qxUndo::getInstalledManager()->canUndo();
}
bool VoUndo::canRedo() {
    return qxUndo::getInstalledManager()->canRedo();
}
bool VoUndo::isRunning() {
    return qxUndo::getInstalledManager()->isRunning();
}
void VoUndo::clear() {
    qxUndo::getInstalledManager()->clear();
}
