/*
 * Ties the model's commands to the installed undo manager and replays changes of single fields.
 * The flag recordingDisabled decides whether undoGetGroup looks for a group at all, and so whether
 * runData leaves its command to a group or destroys it after one run. Commands given to
 * RecordsStay::finish wait in a shared list until the outermost RecordsStay ends.
 */
#include "application/undo.h"

#include <utility>
#include <vector>

#include "application/undo_data.h"

namespace {
bool recordingDisabled = false;
}

namespace qxHearthBase {

qxUndo::Group* undoGetGroup() {
    return recordingDisabled ? nullptr : qxUndo::getInstalledManager()->current();
}

void undoForgetUse(uint64_t lastUse) {
    qxUndo::getInstalledManager()->forgetUse(lastUse);
}

void undoForget(const void* record) {
    qxUndo::getInstalledManager()->forget(record);
}

// The flag says disabled while m_wasOn says enabled, hence both negations. Scopes nest: an
// Unrecorded inside another finds recording off and leaves it off.
Recording::Recording(bool on) : m_wasOn(!std::exchange(recordingDisabled, !on)) {}

Recording::~Recording() {
    recordingDisabled = !m_wasOn;
}

int RecordsStay::s_depth = 0;

namespace {
std::vector<std::unique_ptr<qxUndo::Command>> finished;
}

void RecordsStay::finish(std::unique_ptr<qxUndo::Command> command) {
    finished.push_back(std::move(command));
}

RecordsStay::~RecordsStay() {
    // What goes may send events too, and let more go.
    if (s_depth == 1 && !finished.empty()) {
        const qxUndo::Covered covered;
        // The index and the size read anew each round allow for a destructor that calls finish and
        // makes the vector grow. Each command leaves its slot before it is destroyed.
        for (size_t i = 0; i < finished.size(); ++i) std::exchange(finished[i], nullptr).reset();
        finished.clear();
    }
    // Lowered last: a RecordsStay made by one of those destructors then reaches depth 2 and starts
    // no second pass over the list.
    --s_depth;
}

bool UndoCmdData::apply() {
    m_data->apply();
    afterApply();
    return true;
}

bool UndoCmdData::undo() {
    m_data->undo();
    afterUndo();
    return true;
}

bool UndoCmdDataList::apply() {
    for (auto& data : m_data) data->apply();
    afterApply();
    return true;
}

// Backwards, so that a field named twice gets its first value back.
bool UndoCmdDataList::undo() {
    for (auto data = m_data.rbegin(); data != m_data.rend(); ++data) (*data)->undo();
    afterUndo();
    return true;
}

size_t UndoCmdDataList::getNumBytesUsed() const {
    constexpr size_t kDataObject = 32;  // an ordinary field's
    return kDataObject * (m_data.size() + 2);
}

void UndoCmdDataMixin::runData(std::unique_ptr<UndoDataInterface> data) const {
    qxUndo::Covered covered;
    qxUndo::Group* group = undoGetGroup();
    std::unique_ptr<UndoCmdData> command = makeCommand(group, std::move(data));
    if (group)
        command.release()->doIt();
    else
        command->doIt();
}

std::unique_ptr<UndoCmdData> UndoCmdDataMixin::makeCommand(qxUndo::Group* group,
                                                           std::unique_ptr<UndoDataInterface> data) const {
    return std::make_unique<UndoCmdData>(group, editedRecord(), std::move(data));
}

}  // namespace qxHearthBase

void VO_undo_call_unsupported(const char*, bool endsHistory) {
    if (endsHistory && !recordingDisabled) qxUndo::getInstalledManager()->noteUnrecordedChange();
}

// Writes the flag that Recording restores, so a call made during a Recording's life is overwritten
// when that ends.
void VO_undo_creation_disable(bool disable) {
    recordingDisabled = disable;
}

bool VO_undo_is_creation_disabled() {
    return recordingDisabled;
}

bool VO_undo_is_active() {
    return qxUndo::getInstalledManager()->isRunning();
}
