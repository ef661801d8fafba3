/*
 * Lets API callers create, name, fill and pick a category through a wrapper around its MO_Category
 * record. create ties the wrapper to a new record, and the other methods check isValid() before
 * they reach the record through of(). Failures are told apart by status: no record, a bad
 * argument, or a change that was refused.
 */
#include "vorel/VoCategory.h"

#include <algorithm>

#include "api/core/guards.h"
#include "scene/layers/categories.h"

namespace {

MO_Category* of(const VoCategory* category) {
    return recordOf<MO_Category>(category);
}
VoStatusCode done(bool success) {
    return success ? kSuccess : kFailure;
}

}  // namespace

VoCategory::VoCategory() = default;

VoObjectType VoCategory::type() const {
    return kCategoryType;
}
VoObject* VoCategory::copyWrapper() const {
    return isValid() ? VoFriend::constructCategory(of(this)) : nullptr;
}

VoStatusCode VoCategory::create(const char* name) {
    if (isValid()) return kAlreadyCreated;
    MO_Category* category = MO_category_new(name);
    // Succeeds only if the record was made and the wrapper took it.
    return category && setData(category) ? kSuccess : kFailure;
}
VoStatusCode VoCategory::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    MO_category_delete(of(this));
    return kSuccess;
}

const char* VoCategory::name() const {
    // Points into the record's own string, so it is good only until the name changes or the
    // category is deleted.
    return isValid() ? of(this)->name.c_str() : nullptr;
}
VoStatusCode VoCategory::setName(const char* name) {
    if (!isValid()) return kInvalidWrapper;
    return name ? done(MO_category_set_name(of(this), name)) : kInvalidArgument;
}
const char* VoCategory::description() const {
    return isValid() ? of(this)->description.c_str() : nullptr;
}
VoStatusCode VoCategory::setDescription(const char* text) {
    if (!isValid()) return kInvalidWrapper;
    return text ? done(MO_category_set_description(of(this), text)) : kInvalidArgument;
}

VoStatusCode VoCategory::addMember(int layer) {
    if (!isValid()) return kInvalidWrapper;
    if (!layer_table_valid_number(layer)) return kInvalidArgument;
    return done(MO_category_add_member(of(this), layer));
}
VoStatusCode VoCategory::removeMember(int layer) {
    if (!isValid()) return kInvalidWrapper;
    if (!layer_table_valid_number(layer)) return kInvalidArgument;
    // Unlike addMember, a refusal here also goes through fail, with number 6001.
    return MO_category_remove_member(of(this), layer) ? kSuccess : fail(6001);
}
int VoCategory::numberOfMembers() const {
    // -1 means no category, while 0 is a category without members.
    return isValid() ? static_cast<int>(MO_category_members(of(this)).size()) : -1;
}
VoStatusCode VoCategory::members(int count, int* layers) const {
    if (!isValid()) return kInvalidWrapper;
    if (!layers || !layer_table_valid_number(count)) return fail(6002, kInvalidArgument);
    const std::vector<int> members = MO_category_members(of(this));
    // With 5 members a count of 3 copies the first three, and 6 is refused. A negative count would
    // turn into a huge size_t and be refused here too, so copy_n can't run past the list.
    if (static_cast<size_t>(count) > members.size()) return fail(6003, kInvalidArgument);
    std::copy_n(members.begin(), count, layers);
    return kSuccess;
}

bool VoCategory::isPicked() const {
    return isValid() && of(this)->picked;
}
VoStatusCode VoCategory::pick(bool on) {
    if (!isValid()) return kInvalidWrapper;
    // Goes through the MO_ function instead of writing the flag that isPicked reads.
    MO_category_set_picked(of(this), on);
    return kSuccess;
}
