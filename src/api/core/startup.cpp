// How the library is started by a program.
#include <mutex>

#include "api/core/friend.h"
#include "api/core/guards.h"
#include "api/core/records/deleted_records.h"
#include "api/core/records/dictionary.h"
#include "base/os/memory.h"
#include "base/os/system.h"
#include "base/report.h"
#include "display/views/unit_options.h"
#include "events/events.h"
#include "files/translation/dt_options.h"
#include "universe/universe.h"
#include "vorel/VoMessage.h"
#include "vorel/VoPtrTable.h"
#include "vorel/VoUniverse.h"

namespace {

// Set once by initialize() and not taken back here.
bool started = false;
// Calls of initMessages() that finiMessages() hasn't matched yet.
int messageUsers = 0;

/// Rooms that have something to prepare file an initializer while the library is being loaded.
void apiGeneralInit() {
    MA_init();
    MSG_initTrace();
    VO_initialize();
    MO_publish_construction_options();
    DT_takeSymbols();  // preferences have been read
    publishDataTransferOptions();
}

}  // namespace

VoStatusCode VoUniverse::initialize(int, bool) {
    if (started) return kAlreadyCreated;
    VoPtrTable* trimCurves = VoFriend::getVoUniverseTrimCurveTable();
    // Comes before the rest is prepared, so that a failure leaves the library unstarted and a
    // program can call again.
    if (!trimCurves || trimCurves->setSize(VoPtrTable::kFirstSize) != kSuccess) return kNotCreated;
    apiGeneralInit();
    started = true;
    VoFriend::initMessages();
    setVorelLocation();
    return kSuccess;
}

bool VoUniverse::isInitialized() {
    return started;
}

// Tells two cases apart: once the library is started, a missing scene is a plain failure; before
// that, the hint is printed a single time while error 102 is raised on each call.
VoStatusCode api::noScene() {
    if (started) return kFailure;
    static std::once_flag told;
    std::call_once(told,
                   [] { qxUtilPrint("VoUniverse::initialize() has to be called before anything else.\n"); });
    return fail(102);
}

void VoFriend::initMessages() {
    // The first user sees 0 and installs the hooks; a second sees 1 and leaves them alone.
    if (messageUsers++) return;
    installDeletionHooks();
    VoMessage::startMessageHandlers();
}

void VoFriend::finiMessages() {
    // With two users the count goes from 2 to 1 and the hooks stay; the next call brings it to 0
    // and removes them. A call at 0 stops before the decrement, so the count can't become
    // negative.
    if (!messageUsers || --messageUsers) return;
    removeDeletionHooks();
}

void* VoFriend::setPostFunction(VoMessageType type, void* function) {
    return VoMessage::setPostFunction(type, function);
}
