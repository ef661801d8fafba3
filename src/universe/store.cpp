/*
 * Stores the scene, or its picked part, after a check that there is something to store, and sets
 * two options to zero for that time on demand.
 */
#include "universe/store.h"

#include "base/system.h"
#include "events/events.h"
#include "files/native/entry.h"
#include "options/global.h"
#include "scene/upper_rooms.h"
#include "system/user_messages.h"

namespace {

/// Files are stored without their images for the time of one store.
class WithoutBaking {
 public:
    // The members below have read the user's values before this body runs, so zero can't be what
    // is put back.
    explicit WithoutBaking(bool off) : m_off(off) {
        if (off) set(0, 0);
    }
    ~WithoutBaking() {
        if (m_off) set(m_bake, m_installed);
    }
    WithoutBaking(const WithoutBaking&) = delete;
    WithoutBaking& operator=(const WithoutBaking&) = delete;

 private:
    static void set(int bake, int installed) {
        tuiSetInteger(nullptr, "mo_wire_bake", bake);
        tuiSetInteger(nullptr, "mo_wire_bake_installed_images", installed);
    }
    const bool m_off;
    const int m_bake = tuiGetIntegerValue("mo_wire_bake");
    const int m_installed = tuiGetIntegerValue("mo_wire_bake_installed_images");
};

// The environment variable lets a store of active objects through with nothing picked.
bool storePrecheck(StoreScope scope) {
    if (scope == StoreScope::All || DAG_upperRooms.isAnythingPicked()) return true;
    if (qxOS::GetEnv("VOREL_VIEW_BOOKMARK_PUBLISHING")) return true;
    api_error_printf("No active objects. Nothing saved.");
    return false;
}

}  // namespace

bool storeSceneDriver(const char* fileName, StoreScope scope, bool noBake) {
    // It needs its name: a temporary would put the options back before the store begins.
    const WithoutBaking withoutBaking(noBake);
    return storePrecheck(scope) && hpf_store(fileName ? fileName : "", scope == StoreScope::Active, noBake);
}
