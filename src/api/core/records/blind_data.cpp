/*
 * Keeps blocks of bytes under a user type, on single objects and on the scene. The functions for
 * objects check the record, then use the general hanger functions with HL_BLIND_DATA; those of
 * VoUniverse go to the scene's hangers, where a call without an id reads or removes id 0. Lookups
 * hand on the pointer they are given, while api_getBlindData makes a copy.
 */
#include "api/core/records/blind_data.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "api/core/guards.h"
#include "scene/hanging/hangers.h"
#include "universe/blind_data.h"
#include "vorel/VoUniverse.h"

namespace {

/// Hangers don't write to the bytes either.
void* stored(const char* data) {
    return const_cast<char*>(data);
}

}  // namespace

// ---- On objects

void getHangerData(int itemKind, void* record, int type, int index, long& size, const char*& data) {
    const Data_block block = MO_get_item_int_hanger(itemKind, record, type, index);
    size = block.size;
    data = static_cast<const char*>(block.data);
}

VoStatusCode setHangerData(int itemKind, void* record, int type, int index, long size, const char* data) {
    if (!record) return kFailure;
    // Hangers take 32-bit sizes. Where long has 64 bits, 3000000000 would change its value in the
    // cast below, so it is refused here. Null data is fine with a size of 0.
    if (!std::in_range<int32_t>(size) || (size > 0 && !data)) return kInvalidArgument;
    const bool done =
        MO_set_item_int_hanger(itemKind, record, type, index, static_cast<int32_t>(size), stored(data));
    return done ? kSuccess : kNotCreated;
}

VoStatusCode removeHangerData(int itemKind, void* record, int type, int index) {
    return record && MO_remove_item_int_hanger(itemKind, record, type, index) ? kSuccess : kFailure;
}

// Writes size and data even when nothing is found, so callers should go by the status. Only a null
// record leaves them untouched.
VoStatusCode blindDataOn(int itemKind, void* record, int userType, long& size, const char*& data) {
    if (!record) return kInvalidWrapper;
    getHangerData(itemKind, record, HL_BLIND_DATA, userType, size, data);
    // Either one is enough: an empty block that has an address still counts as found.
    return size || data ? kSuccess : kFailure;
}

VoStatusCode setBlindDataOn(int itemKind, void* record, int userType, long size, const char* data) {
    // The null test comes first so that the caller gets kInvalidWrapper, where setHangerData would
    // answer kFailure.
    return record ? setHangerData(itemKind, record, HL_BLIND_DATA, userType, size, data) : kInvalidWrapper;
}

VoStatusCode removeBlindDataOn(int itemKind, void* record, int userType) {
    return record ? removeHangerData(itemKind, record, HL_BLIND_DATA, userType) : kInvalidWrapper;
}

// ---- On the scene

void VoGetUniverseHanger(int kind, int userType, int id, int& size, const char*& data) {
    void* found = nullptr;
    VO_getUniverseHanger(kind, userType, id, &size, &found);
    data = static_cast<const char*>(found);
}

VoStatusCode VoUniverse::blindData(int userType, long& size, const char*& data) {
    return blindData(userType, 0, size, data);
}

VoStatusCode VoUniverse::blindData(int userType, int id, long& size, const char*& data) {
    if (id < 0) return kInvalidArgument;
    // The scene's lookup writes an int, so it needs a variable of its own before the result goes
    // into the caller's long.
    int found = 0;
    VoGetUniverseHanger(HL_BLIND_DATA, userType, id, found, data);
    size = found;
    return size || data ? kSuccess : kFailure;
}

VoStatusCode VoUniverse::setBlindData(int userType, long size, const char* data) {
    if (!std::in_range<int32_t>(size) || (size > 0 && !data)) return kInvalidArgument;
    const bool done = VO_setUniverseHanger(HL_BLIND_DATA, userType, static_cast<int32_t>(size), stored(data));
    return done ? kSuccess : kNotCreated;
}

VoStatusCode VoUniverse::removeBlindData(int userType) {
    return removeBlindData(userType, 0);
}

VoStatusCode VoUniverse::removeBlindData(int userType, int id) {
    if (id < 0) return kInvalidArgument;
    return VO_removeUniverseHanger(HL_BLIND_DATA, userType, id) ? kSuccess : kFailure;
}

// Gives a new zero-terminated string that the caller must release with delete[], or null if there
// are no bytes.
char* api_getBlindData(int userType) {
    long size = 0;
    const char* data = nullptr;
    VoUniverse::blindData(userType, size, data);
    if (size <= 0 || !data) return nullptr;
    const std::string_view bytes(data, static_cast<size_t>(size));
    // The text ends at the first zero byte: from the five bytes a, b, 0, c, d it is "ab", copied
    // into three. If there is none, find gives npos and substr takes the whole block, which is why
    // the terminator is added by hand.
    const std::string_view text = bytes.substr(0, bytes.find('\0'));
    char* copy = new char[text.size() + 1];
    *std::ranges::copy(text, copy).out = 0;
    return copy;
}
