/*
 * Creates, names, deletes and walks sets of scene items. A wrapper is turned into its Set record
 * on every call, and where that gives null the methods report an invalid wrapper, -1 or null.
 * Members are visited in the order of the set's items: firstMember() takes the first, and
 * VoSetMember finds each one after it.
 */
#include "vorel/VoSet.h"

#include <string>

#include "api/core/guards.h"
#include "api/scene/walks.h"
#include "scene/sets/sets.h"
#include "vorel/VoSetMember.h"

VoSet::VoSet() = default;

VoStatusCode VoSet::create(bool exclusive) {
    Set* set = ST_createSet(nullptr);
    if (!set) return kNotCreated;
    // Here ST_canBeExclusive isn't asked, unlike in setExclusive(), which deals with sets that may
    // have members already.
    if (exclusive) ST_setExclusive(set, true);
    setData(set);
    return kSuccess;
}

VoObjectType VoSet::type() const {
    return kSetType;
}
const char* VoSet::name() const {
    const auto* set = recordOf<Set>(this);
    return set ? set->name.c_str() : nullptr;
}
VoStatusCode VoSet::setName(const char* name) {
    constexpr size_t kLongest = 127;
    auto* set = recordOf<Set>(this);
    if (!set) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    // Names are cut to 127 bytes, so one of 130 loses its last three. Shorter names, even empty
    // ones, pass through whole.
    ST_renameSet(set, std::string(name).substr(0, kLongest).c_str());
    return kSuccess;
}
VoStatusCode VoSet::deleteObject() {
    return ST_deleteSet(recordOf<Set>(this)) ? kSuccess : kInvalidWrapper;
}
VoObject* VoSet::copyWrapper() const {
    return VoFriend::constructSet(recordOf<Set>(this));
}

bool VoSet::isExclusive() const {
    const auto* set = recordOf<Set>(this);
    return set && set->exclusive;
}
VoStatusCode VoSet::setExclusive(bool on) {
    auto* set = recordOf<Set>(this);
    if (!set) return kInvalidWrapper;
    // Only switching on can be refused; switching off needs no check.
    if (on && !ST_canBeExclusive(set)) return kInvalidArgument;
    ST_setExclusive(set, on);
    return kSuccess;
}

// ---- Members

bool VoSet::isEmpty() const {
    return ST_memberCount(recordOf<Set>(this)) == 0;
}
int VoSet::numberOfMembers() const {
    const auto* set = recordOf<Set>(this);
    // Tells an invalid wrapper, -1, from an empty set, 0.
    return set ? ST_memberCount(set) : -1;
}

VoSetMember* VoSet::firstMember() const {
    auto* set = recordOf<Set>(this);
    if (!set || set->items.empty()) return nullptr;
    const SetItem& first = *set->items.begin();
    return VoFriend::constructSetMember(set, first.type, first.item, first.node);
}

VoStatusCode VoSet::applyIteratorToMembers(VoIterator* iterator, int& result) const {
    if (!recordOf<Set>(this)) return kInvalidWrapper;
    // Cleared before the walk, so that the caller's old value isn't taken for a result.
    result = 0;
    return api::walk(firstMember(), iterator, result,
                     [](const VoSetMember& member) { return member.nextSetMember(); });
}

// ---- Other sets

VoSet* VoSet::nextSet() const {
    return VoFriend::constructSet(ST_nextSet(recordOf<Set>(this)));
}
VoSet* VoSet::prevSet() const {
    return VoFriend::constructSet(ST_prevSet(recordOf<Set>(this)));
}
// Moves this wrapper to the neighbouring set, where nextSet() makes a new one.
VoStatusCode VoSet::nextSetD() {
    return api::moveOn(this, ST_nextSet(recordOf<Set>(this)));
}
VoStatusCode VoSet::prevSetD() {
    return api::moveOn(this, ST_prevSet(recordOf<Set>(this)));
}
