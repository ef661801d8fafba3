#include "vorel/VoAnimatable.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "animation/channels.h"
#include "animation/controls.h"
#include "animation/data.h"
#include "api/animation/items.h"
#include "api/scene/walks.h"
#include "vorel/VoChannel.h"
#include "vorel/VoList.h"
#include "vorel/VoParamItem.h"

using api::itemOf;

namespace {

/// The one at the place, or the first one behind it, or before it for -1, that doesn't rest.
Aa_Channel* fromPlace(const AI_AnimNode& node, ptrdiff_t place, int step) {
    const auto isThere = [&] { return place >= 0 && place < std::ssize(node.channels); };
    while (isThere() && Aa_channel_is_resting(node.channels[place].get())) place += step;
    return isThere() ? node.channels[place].get() : nullptr;
}

/// The next channel of the item, or the one before it.
Aa_Channel* neighbour(const VoAnimatable* object, const VoChannel* channel, int step) {
    const AI_AnimNode* node = AI_anim_node(itemOf(object));
    const auto* record = recordOf<Aa_Channel>(channel);
    if (!node || !record || record->home != node) return nullptr;
    const auto& all = node->channels;
    const auto place = std::ranges::find(all, record, &std::unique_ptr<Aa_Channel>::get) - all.begin();
    return fromPlace(*node, place + step, step);
}

VoStatusCode moveTo(const VoAnimatable* object, VoChannel* channel, int step, int error) {
    if (!VoFriend::isValid(channel)) return fail(error, kInvalidWrapper);
    if (!itemOf(object)) return fail(error + 1, kInvalidWrapper);
    return api::moveOn(channel, neighbour(object, channel, step));
}

}  // namespace

VoChannel* VoAnimatable::firstChannel() const {
    const AI_AnimNode* node = AI_anim_node(itemOf(this));
    return VoFriend::constructChannel(node ? fromPlace(*node, 0, 1) : nullptr);
}
VoChannel* VoAnimatable::nextChannel(const VoChannel* channel) const {
    return VoFriend::constructChannel(neighbour(this, channel, 1));
}
VoChannel* VoAnimatable::prevChannel(const VoChannel* channel) const {
    return VoFriend::constructChannel(neighbour(this, channel, -1));
}
VoChannel* VoAnimatable::findChannel(int field) const {
    Aa_Channel* channel = AI_find_channel_for_field(itemOf(this), field);
    return VoFriend::constructChannel(channel && !Aa_channel_is_resting(channel) ? channel : nullptr);
}
VoStatusCode VoAnimatable::nextChannelD(VoChannel* channel) const {
    return moveTo(this, channel, 1, 1000);
}
VoStatusCode VoAnimatable::prevChannelD(VoChannel* channel) const {
    return moveTo(this, channel, -1, 1002);
}

VoStatusCode VoAnimatable::applyIteratorToChannels(VoIterator* iterator, int& result) const {
    if (!iterator) return kInvalidArgument;
    if (!itemOf(this)) return kInvalidWrapper;
    VoChannel* first = firstChannel();
    if (!first) return kFailure;
    return api::walk(first, iterator, result,
                     [this](const VoChannel& channel) { return nextChannel(&channel); });
}

double VoAnimatable::sampleChannel(int field) const {
    double value = 0;
    AI_read(itemOf(this), field, value);
    return value;
}

VoStatusCode VoAnimatable::deleteAnimation() {
    const AI_Item item = itemOf(this);
    if (!item) return kInvalidWrapper;
    AI_anim_node_delete_channels(item);
    return kSuccess;
}

// ---- Parameters

using api::itemOf;

namespace {

/// The first field of a group has the group's name among the switches.
const char* switchName(const AI_Field& field) {
    return *field.label ? field.label : field.name;
}

const AI_Field* fieldOf(int32_t kind, std::string_view name) {
    const std::span fields = AI_kind(kind) ? AI_kind(kind)->fields : std::span<const AI_Field>();
    const auto found = std::ranges::find_if(
        fields, [=](const AI_Field& field) { return name == switchName(field) || name == field.name; });
    return found == fields.end() ? nullptr : &*found;
}

using IsOn = bool (*)(const AI_Item& item, int32_t field);
bool isOnForAll(const AI_Item& item, int32_t field) {
    return AI_parm_ctrl_global(item.kind)->isOn(field);
}
bool isOnForOne(const AI_Item& item, int32_t field) {
    return AI_is_field_on(item, field, AI_Level::Local);
}

VoStatusCode ask(const AI_Item& item, IsOn isOn, const char* name, bool& value) {
    if (!name) return kInvalidArgument;
    if (!item) return kInvalidWrapper;
    const AI_Field* field = AI_parm_ctrl_global(item.kind) ? fieldOf(item.kind, name) : nullptr;
    if (!field) return kNotFound;
    value = isOn(item, field->id);
    return kSuccess;
}

}  // namespace

VoList* VoAnimatable::globalParamList() const {
    return paramList(false);
}
VoList* VoAnimatable::localParamList() const {
    return paramList(true);
}
VoList* VoAnimatable::paramList(bool isLocal) const {
    const AI_Item item = itemOf(this);
    if (!item || !AI_parm_ctrl_global(item.kind)) return nullptr;
    auto* list = new VoList;
    for (const AI_Field& field : AI_kind(item.kind)->fields)
        list->append(new VoParamItem(switchName(field), (isLocal ? isOnForOne : isOnForAll)(item, field.id)));
    return list;
}

VoStatusCode VoAnimatable::globalParam(const char* name, bool& value) const {
    return ask(itemOf(this), isOnForAll, name, value);
}
VoStatusCode VoAnimatable::localParam(const char* name, bool& value) const {
    return ask(itemOf(this), isOnForOne, name, value);
}

VoStatusCode VoAnimatable::setGlobalParam(const char* name, bool value) {
    bool before;
    const AI_Item item = itemOf(this);
    if (const VoStatusCode status = ask(item, isOnForAll, name, before)) return status;
    AI_parm_ctrl_global(item.kind)->set(fieldOf(item.kind, name)->id, value);
    return kSuccess;
}
VoStatusCode VoAnimatable::setLocalParam(const char* name, bool value) {
    bool before;
    const AI_Item item = itemOf(this);
    if (const VoStatusCode status = ask(item, isOnForOne, name, before)) return status;
    AI_Parm_ctrl* own = AI_parm_ctrl_make_own(item);
    if (!own) return fail(1005);
    own->set(fieldOf(item.kind, name)->id, value);
    return kSuccess;
}
