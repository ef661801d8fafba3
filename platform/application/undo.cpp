#include "application/undo.h"

namespace {
bool recordingDisabled = false;
}

qxUndo::Group* qxHearthBase::undoGetGroup() {
    return recordingDisabled ? nullptr : qxUndo::getInstalledManager()->current();
}

void VO_undo_call_supported(const char*) {}

void VO_undo_call_unsupported(const char*) { qxUndo::getInstalledManager()->noteUnrecordedChange(); }

void VO_undo_creation_disable(bool disable) { recordingDisabled = disable; }
