/*
 * Reads and edits the labelled values in a node's metadata. Each access looks the record up again,
 * so a wrapper that has lost its record answers kInvalidWrapper, -1 or null. Items are read by
 * position, from 0 to one below numItems().
 */
#include "vorel/VoToolMetaData.h"

#include "api/core/guards.h"
#include "scene/hanging/metadata.h"

using qxDMD::DagNodeMetadata;

VoToolMetaData::VoToolMetaData() = default;

VoObjectType VoToolMetaData::type() const {
    return kToolMetaDataType;
}
VoObject* VoToolMetaData::copyWrapper() const {
    return VoFriend::construct<VoToolMetaData>(VoFriend::getHashKey(this));
}
VoStatusCode VoToolMetaData::deleteObject() {
    return recordOf<DagNodeMetadata>(this) ? kSuccess : kInvalidWrapper;
}

VoStatusCode VoToolMetaData::add(const char* label, const char* value) {
    auto* data = recordOf<DagNodeMetadata>(this);
    if (!data) return kInvalidWrapper;
    // The wrapper is tested first, so an invalid one is reported even when the strings are null
    // too. Empty strings are accepted.
    if (!label || !value) return kInvalidArgument;
    data->add(label, value);
    return kSuccess;
}
VoStatusCode VoToolMetaData::replace(const char* label, const char* value) {
    auto* data = recordOf<DagNodeMetadata>(this);
    if (!data) return kInvalidWrapper;
    if (!label || !value) return kInvalidArgument;
    data->replace(label, value);
    return kSuccess;
}
VoStatusCode VoToolMetaData::reset() {
    auto* data = recordOf<DagNodeMetadata>(this);
    if (!data) return kInvalidWrapper;
    data->reset();
    return kSuccess;
}

int VoToolMetaData::numItems() const {
    const auto* data = recordOf<DagNodeMetadata>(this);
    // A loop that runs while the index is below this does nothing for -1, as for 0.
    return data ? data->numItems() : -1;
}

namespace {

// With three items, 0 to 2 pass while -1 and 3 don't. The record is tested first, so the getters
// can hand over a null one and return null for it.
bool hasItem(const DagNodeMetadata* data, int index) {
    return data && index >= 0 && index < data->numItems();
}

}  // namespace

const char* VoToolMetaData::itemLabel(int index) const {
    const auto* data = recordOf<DagNodeMetadata>(this);
    return hasItem(data, index) ? data->itemLabel(index).c_str() : nullptr;
}
const char* VoToolMetaData::itemValue(int index) const {
    const auto* data = recordOf<DagNodeMetadata>(this);
    return hasItem(data, index) ? data->itemValue(index).c_str() : nullptr;
}
