#include "vorel/VoChannel.h"

#include "animation/channels.h"
#include "animation/constraints/constraints.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "api/animation/items.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "vorel/VoAnimatable.h"
#include "vorel/VoParamAction.h"

using api::itemOf;

namespace {

/// What is wrong with an expression, as programs know it.
VoStatusCode statusOf(uint32_t expressionError) {
    if (expressionError == 1) return kNotCreated;
    return expressionError <= 11 ? static_cast<VoStatusCode>(expressionError + 16) : kFailure;
}

const Aa_Applied* appliedTo(const VoChannel* wrapper, int number) {
    const auto* channel = recordOf<Aa_Channel>(wrapper);
    return channel && number >= 1 && number <= std::ssize(channel->applied) ? &channel->applied[number - 1]
                                                                            : nullptr;
}

}  // namespace

VoChannel::VoChannel() = default;

VoObjectType VoChannel::type() const {
    return kChannelType;
}
VoObject* VoChannel::copyWrapper() const {
    return VoFriend::constructChannel(recordOf<Aa_Channel>(this));
}
VoStatusCode VoChannel::deleteObject() {
    auto* channel = recordOf<Aa_Channel>(this);
    if (!channel) return kInvalidWrapper;
    Aa_channel_delete(channel);
    return kSuccess;
}

/// The object itself has the field, not only others of its kind.
static bool canDrive(const AI_Item& item, int field) {
    double value;
    return AI_read(item, field, value) && AI_item_can_be_animated(item);
}
/// What runs along a path relies on its place and shape. Expressions answer for themselves.
static bool canFollowAction(const AI_Item& item) {
    return (item.kind != ITEM_NODE && item.kind != ITEM_CURVE_CV) ||
           !DU_has_type17_curve_below(AI_node_of(item));
}

VoStatusCode VoChannel::create(VoAnimatable* object, int field, VoAction* action,
                               VoTripleComponent component) {
    auto* curve = recordOf<Aa_Action>(action);
    if (!curve || !object) return kInvalidArgument;
    const AI_Item item = itemOf(object);
    if (!item) return kInvalidWrapper;
    if (!canDrive(item, field) || !canFollowAction(item)) return fail(7000);
    Aa_Channel* channel = Aa_channel_create({}, 0);
    if (!channel) return fail(7001);
    // First: a channel that makes way may be the last that uses the action.
    const bool isLinked = Aa_channel_link(channel, curve, component) == AA_Status::Ok;
    if (!isLinked || Aa_channel_reattach(channel, item, field) != AA_Status::Ok) {
        Aa_channel_delete(channel, false);
        return fail(isLinked ? 7001 : 7002);
    }
    setData(channel);
    return kSuccess;
}

VoStatusCode VoChannel::create(VoAnimatable* object, int field, const char* expression) {
    if (!expression || !object) return kInvalidArgument;
    const AI_Item item = itemOf(object);
    if (!item) return kInvalidWrapper;
    if (!canDrive(item, field)) return fail(7003);
    Aa_Channel* channel = Aa_channel_create(item, field);
    if (!channel) return fail(7004);
    if (const uint32_t error = AX_channel_set_expression_string(channel, expression)) {
        Aa_channel_delete(channel);
        return statusOf(error);
    }
    setData(channel);
    performUpdate();
    return kSuccess;
}

VoChannel* VoChannel::copy(VoAnimatable* object, int field) {
    const auto* channel = recordOf<Aa_Channel>(this);
    const AI_Item item = itemOf(object);
    if (!channel || !canDrive(item, field) || !canFollowAction(item)) return nullptr;
    const Aa_Channel* standing = AI_find_channel_for_field(item, field);
    if (standing && !Aa_channel_is_resting(standing)) return nullptr;
    return VoFriend::constructChannel(Aa_channel_copy_to_item(channel, item, field, false));
}
VoStatusCode VoChannel::copyD(VoAnimatable* object, int field) {
    if (!recordOf<Aa_Channel>(this)) return kInvalidWrapper;
    if (!object) return kInvalidArgument;
    const std::unique_ptr<VoChannel> made(copy(object, field));
    if (!made) return kFailure;
    setData(recordOf<Aa_Channel>(made.get()));
    return kSuccess;
}

VoStatusCode VoChannel::link(VoAction* action, VoTripleComponent component) {
    auto* curve = recordOf<Aa_Action>(action);
    if (!curve) return kInvalidArgument;
    auto* channel = recordOf<Aa_Channel>(this);
    if (!channel) return kInvalidWrapper;
    return Aa_channel_link(channel, curve, component) == AA_Status::Ok ? kSuccess : kFailure;
}

VoParamAction* VoChannel::applyWarpO() {
    auto* channel = recordOf<Aa_Channel>(this);
    float from = 0, to = 0;
    if (!channel || channel->data() != Aa_Channel::Keyframed || !Aa_channel_time_range(channel, from, to))
        return nullptr;
    if (from == to) to = from + 1;
    Aa_ParamCurve* warp = AN_create_two_key_action(from, from, to, to);
    Aa_action_set_name(warp, "timewarp");
    warp->before = warp->after = AA_IDENTITY;
    Aa_channel_apply_warp(channel, warp);
    return VoFriend::constructParamAction(warp);
}
VoStatusCode VoChannel::applyWarp() {
    if (!recordOf<Aa_Channel>(this)) return kInvalidWrapper;
    return std::unique_ptr<VoParamAction>(applyWarpO()) ? kSuccess : kFailure;
}
VoStatusCode VoChannel::removeWarp(VoAction* action) {
    auto* channel = recordOf<Aa_Channel>(this);
    if (!channel) return kInvalidWrapper;
    auto* warp = recordOf<Aa_Action>(action);
    if (!warp) return kInvalidArgument;
    return Aa_channel_remove_warp(channel, warp) == AA_Status::Ok ? kSuccess : kFailure;
}
int VoChannel::numAppliedActions() const {
    const auto* channel = recordOf<Aa_Channel>(this);
    return channel ? static_cast<int>(channel->applied.size()) : 0;
}
VoAction* VoChannel::appliedAction(int number) const {
    const Aa_Applied* applied = appliedTo(this, number);
    return applied ? VoFriend::constructAction(applied->action) : nullptr;
}
VoTripleComponent VoChannel::appliedActionComponent(int number) const {
    const Aa_Applied* applied = appliedTo(this, number);
    return static_cast<VoTripleComponent>(applied ? applied->component : 0);
}

VoChannelDataType VoChannel::channelType() const {
    const auto* channel = recordOf<Aa_Channel>(this);
    return channel ? static_cast<VoChannelDataType>(channel->data()) : kChannelNoData;
}
const char* VoChannel::expressionString() const {
    static std::string text;
    const auto* channel = recordOf<Aa_Channel>(this);
    if (!channel || !channel->expression) return nullptr;
    text = AX_channel_expression_string(channel);
    return text.c_str();
}

int VoChannel::parameter() const {
    const auto* channel = recordOf<Aa_Channel>(this);
    return channel && channel->field ? channel->field->id : -1;
}
const char* VoChannel::parameterName() const {
    const auto* channel = recordOf<Aa_Channel>(this);
    return channel && channel->field ? channel->field->name : nullptr;
}
VoObject* VoChannel::animatedItem() const {
    const auto* channel = recordOf<Aa_Channel>(this);
    if (!channel || !channel->item) return nullptr;
    const AI_Item& item = channel->item;
    if (AI_is_resting(item)) return nullptr;
    return VoFriend::constructVorelObjectParentDagNode(item.kind, item.record, AI_node_of(item));
}

double VoChannel::eval(double time) const {
    auto* channel = recordOf<Aa_Channel>(this);
    if (!channel || !channel->item) return 0;
    if (AI_is_resting(channel->item)) return sample();
    {
        const AN_FrameKeeper frame;
        AN_set_current_frame(static_cast<float>(time));
        if (!Aa_channel_evaluate(channel)) return sample();
    }
    AI_Value value = {channel->item, channel->field->id, channel->value};
    AI_write(value.item, {&value, 1});  // handlers may delete the channel
    return sample();
}
double VoChannel::sample() const {
    const auto* channel = recordOf<Aa_Channel>(this);
    double value = 0;
    if (channel && channel->field) AI_read(channel->item, channel->field->id, value);
    return value;
}
