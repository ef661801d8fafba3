// What the wrappers of referenced files share.
#pragma once
#include <algorithm>

#include "api/core/guards.h"
#include "references/edits.h"

namespace api {

/// Of a file or a set.
template <class Record>
bool getColour(const Record* record, unsigned char rgba[4]) {
    // A colour that was never set counts as none: rgba stays untouched and the answer is false.
    if (!record || !record->colour.isSet || !rgba) return false;
    std::ranges::copy(record->colour.rgba, rgba);
    return true;
}
template <class Record, class Settings>
VoStatusCode setColour(Record* record, qxDMD::RefColour Settings::*colour, const unsigned char* rgba) {
    // The member pointer says which colour of the settings to change. The new value is marked as
    // set, since getColour would otherwise ignore it, and goes through change() instead of being
    // written into the record here.
    if (!record || !rgba) return kFailure;
    qxDMD::RefColour wanted{.isSet = true};
    std::copy_n(rgba, 4, wanted.rgba.begin());
    change(record, colour, wanted);
    return kSuccess;
}
template <class Record, class Settings>
VoStatusCode setVisible(Record* record, bool Settings::*isVisible, bool visible) {
    if (!record) return kFailure;
    change(record, isVisible, visible);
    return kSuccess;
}

/// Null for null.
template <auto construct, class Record>
auto wrapped(Record* record) {
    return record ? construct(record) : nullptr;
}

}  // namespace api
