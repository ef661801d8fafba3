#include "api/core/friend.h"

#include "api/core/dictionary.h"
#include "universe/universe.h"
#include "vorel/VoStatusHandler.h"

int VoFriend::applyToAll(const VoHashKey& key, VoDictionaryIterator& iterator) {
    VoDictionary* dictionary = VoDictionary::current();
    return dictionary ? dictionary->applyToAll(key, iterator) : -1;
}

void VoFriend::invalidateAll(const VoHashKey& key) {
    struct Invalidator final : VoDictionaryIterator {
        int func(VoHashable* wrapper) override {
            wrapper->invalidate();
            return 0;
        }
    } invalidator;
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = VO_getNextUniverse(universe))
        if (universe->wrappers) universe->wrappers->applyToAll(key, invalidator);
}

void VoFriend::setStatusHandler(VoStatusCode status, int errorNumber) {
    VoStatusHandler::set(status, errorNumber);
}
