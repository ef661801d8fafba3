/*
 * Decides when dependents of a changed model follow: at once, when the outermost edit ends, or
 * when updates are switched on again. Two gates apply: a wrapper's own flags first, then
 * areUpdatesOn for the whole universe, with updateNeeded remembering what either held back.
 */
#include "api/core/messages/updates.h"

#include <utility>

#include "application/application.h"
#include "application/undo.h"
#include "commands/history.h"
#include "events/events.h"
#include "vorel/VoUniverse.h"

namespace {

bool areUpdatesOn = true;
bool updateNeeded = false;

}  // namespace

int ModelEdit::s_depth = 0;
// m_stay is destroyed after this body, so the records still stay while the update runs.
ModelEdit::~ModelEdit() {
    if (--s_depth == 0) performUpdate();
}

// With no other edit open, this temporary takes the depth to 1 and back to 0, which sends the
// update of the open step before the lasting edit begins.
LastingEdit::LastingEdit() {
    { const ModelEdit before; }
    m_whole.emplace();
}
LastingEdit::~LastingEdit() {
    // Must exist before the reset, so that the update sent by the outermost edit's end goes
    // unrecorded.
    const qxHearthBase::Unrecorded lasting;
    m_whole.reset();
}

void performUpdate() {
    updateNeeded = !areUpdatesOn;
    if (areUpdatesOn) MSG_send_update();
}

void performUpdateIfPending() {
    if (qxHearthBase_get_update_pending()) performUpdate();
}

void performUpdate(bool immediate, bool& pending) {
    pending = !immediate;
    if (immediate) return performUpdate();
    updateNeeded = true;
}

VoStatusCode VoUniverse::doUpdates(bool on) {
    areUpdatesOn = on;
    if (on && updateNeeded) performUpdate();
    return kSuccess;
}

bool VoUniverse::updatesOn() {
    return areUpdatesOn;
}

void performGeometryUpdate(Dag_node* node, bool immediate, bool& pending) {
    if (!node) return;
    MSG_send_dag_modified_geometry(node);
    performUpdate(immediate, pending);
}

void performLastingUpdate(Dag_node* node, bool immediate, bool& pending) {
    if (!node) return;
    MO_cmd_changes_for_good(node);
    {
        const qxHearthBase::Unrecorded lasting;  // as what others answer at once
        MSG_send_dag_modified_geometry(node);
    }
    performUpdate(immediate, pending);
}

void performNodeUpdate(Dag_node* node, bool immediate, bool& pending) {
    if (!node) return;
    if (immediate) MSG_send_dag_modified(node);
    performUpdate(immediate, pending);
}

void setGeometryDoUpdates(bool& immediate, bool& pending, bool on) {
    immediate = on;
    if (on && std::exchange(pending, false)) performUpdate();
}

void setNodeDoUpdates(Dag_node* node, bool& immediate, bool& pending, bool on) {
    // Has to come first, as the next call clears pending.
    if (on && pending) MSG_send_dag_modified(node);
    setGeometryDoUpdates(immediate, pending, on);
}
