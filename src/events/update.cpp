// The update cycle.
#include <utility>

#include "application/application.h"
#include "application/undo.h"
#include "base/signals.h"
#include "events/events.h"
#include "events/sending.h"
#include "system/nesting.h"

namespace {

constinit unsigned lastSerial = 0;
constinit unsigned passRequests = 0;
constinit bool keepPending = false;
constinit bool suspended = false;
constinit int runningCycles = 0;
constinit bool isRecorded = true;      ///< what the cycle was started by, or the one around it
constinit int32_t programsAround = 0;  ///< whose handlers were at work when that began

/// A handler may start a cycle inside the running one. The outer cycle then still has its own requests, its
/// pending work stays marked, and undo stays off until it has ended too.
class Cycle {
 public:
    Cycle() : m_outerRequests(std::exchange(passRequests, 0)) {
        const bool isOutermost = runningCycles++ == 0;
        if (isOutermost) keepPending = false;
        // Recording rests within a cycle, but for what programs do: they may read a scene aside, which is in no history.
        if (!isOutermost && nesting::programHandlers == programsAround) return;
        isRecorded = m_unrecorded.wasOn();
        programsAround = nesting::programHandlers;
    }
    ~Cycle() {
        isRecorded = m_outerRecorded;
        programsAround = m_outerPrograms;
        passRequests = m_outerRequests;
        if (!keepPending) qxHearthBase_clear_update_pending();
        --runningCycles;
    }
    Cycle(const Cycle&) = delete;
    Cycle& operator=(const Cycle&) = delete;

 private:
    const unsigned m_outerRequests;
    const bool m_outerRecorded = isRecorded;
    const int32_t m_outerPrograms = programsAround;
    const qxHearthBase::Unrecorded m_unrecorded;
};

unsigned sendPass(qxRTB::Signal<int, int>& signal, int code, int serial) {
    passRequests = 0;
    signal.send(code, serial);
    return passRequests;
}

}  // namespace

unsigned MSG_send_update() {
    if (suspended) return 0;
    events::trace(events::rows::update);

    const int serial = static_cast<int>(++lastSerial);
    const Cycle cycle;
    MSG_signal_update().send(MSG_code_update, serial);

    // Solvers and expressions settle before commands run, and again after every command that asks for it.
    unsigned total = 0;
    for (bool settled = false; !settled;) {
        while (const unsigned requests =
                   sendPass(MSG_signal_update_prepass(), MSG_code_update_prepass, serial))
            total += requests;
        const unsigned requests = sendPass(MSG_signal_update_pass(), MSG_code_update_pass, serial);
        total += requests;
        settled = requests == 0;
    }

    MSG_signal_update_done().send(MSG_code_update_done, serial);
    return total;
}

unsigned MSG_sendUpdateIfPending() {
    return qxHearthBase_get_update_pending() ? MSG_send_update() : 0;
}

bool MSG_isCycleRecorded() {
    return runningCycles ? isRecorded : !VO_undo_is_creation_disabled();
}
void MSG_requestUpdatePass(int count) {
    passRequests += static_cast<unsigned>(count);
}
void MSG_keepUpdatePending() {
    keepPending = true;
}

void MSG_suspendUpdates() {
    suspended = true;
}
void MSG_resumeUpdates() {
    if (std::exchange(suspended, false)) MSG_send_update();
}
bool MSG_isUpdateSuspended() {
    return suspended;
}
