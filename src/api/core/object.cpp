/*
 * Gives wrappers their defaults: no name, no renaming, no copy, and a deletion that only
 * invalidates the wrapper. Validity and equality are left to VoFriend.
 */
#include "vorel/VoObject.h"

#include "api/core/friend.h"

VoObject::VoObject() = default;
VoObject::VoObject(const VoHashKey& key) {
    setData(key);
}
VoObject::~VoObject() = default;

const char* VoObject::name() const {
    return nullptr;
}
VoStatusCode VoObject::setName(const char*) {
    return kFailure;
}
VoStatusCode VoObject::deleteObject() {
    invalidate();
    return kSuccess;
}
VoObject* VoObject::copyWrapper() const {
    return nullptr;
}

bool VoIsValid(const VoObject* object) {
    return VoFriend::isValid(object);
}
bool VoAreEqual(const VoObject* a, const VoObject* b) {
    return VoFriend::areEqual(a, b);
}
