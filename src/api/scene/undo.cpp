#include "application/undo.h"

#include "vorel/VoUndo.h"

VoUndoStep::VoUndoStep(const char* name) {
    qxUndo::getInstalledManager()->openGroup(name ? name : "");
}
VoUndoStep::~VoUndoStep() {
    qxUndo::getInstalledManager()->closeGroup();
}

bool VoUndo::undo() {
    return canUndo() && !qxHearthBase::RecordsStay::now() && qxUndo::getInstalledManager()->undo();
}
bool VoUndo::redo() {
    return canRedo() && !qxHearthBase::RecordsStay::now() && qxUndo::getInstalledManager()->redo();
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
