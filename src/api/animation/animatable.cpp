#include "vorel/VoAnimatable.h"

#include <algorithm>

#include "animation/channels.h"
#include "animation/data.h"
#include "api/scene/walks.h"
#include "vorel/VoChannel.h"

namespace {

AI_Item itemOf(const VoAnimatable* object) {
    AI_Item item;
    void* parent = nullptr;
    return VoFriend::extractType(object, item.kind, item.record, parent) ? item : AI_Item();
}

/// The next channel of the item, or the one before it.
Aa_Channel* neighbour(const VoAnimatable* object, const VoChannel* channel, int step) {
    const AI_AnimNode* node = AI_anim_node(itemOf(object));
    const auto* record = recordOf<Aa_Channel>(channel);
    if (!node || !record || record->home != node) return nullptr;
    const auto& all = node->channels;
    const auto place = std::ranges::find(all, record, &std::unique_ptr<Aa_Channel>::get) - all.begin() + step;
    return place >= 0 && place < std::ssize(all) ? all[place].get() : nullptr;
}

VoStatusCode moveTo(const VoAnimatable* object, VoChannel* channel, int step, int error) {
    if (!VoFriend::isValid(channel)) return fail(error, kInvalidWrapper);
    if (!itemOf(object)) return fail(error + 1, kInvalidWrapper);
    return api::moveOn(channel, neighbour(object, channel, step));
}

}  // namespace

VoChannel* VoAnimatable::firstChannel() const {
    const AI_AnimNode* node = AI_anim_node(itemOf(this));
    return node && !node->channels.empty() ? VoFriend::constructChannel(node->channels.front().get())
                                           : nullptr;
}
VoChannel* VoAnimatable::nextChannel(const VoChannel* channel) const {
    return VoFriend::constructChannel(neighbour(this, channel, 1));
}
VoChannel* VoAnimatable::prevChannel(const VoChannel* channel) const {
    return VoFriend::constructChannel(neighbour(this, channel, -1));
}
VoChannel* VoAnimatable::findChannel(int field) const {
    return VoFriend::constructChannel(AI_find_channel_for_field(itemOf(this), field));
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
