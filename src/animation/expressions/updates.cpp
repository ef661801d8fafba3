// When expressions are evaluated.
//
// A change of an item marks the expressions that read it, and the update evaluates what is marked in their order (order.h): each
// once, and nothing else.
#include <utility>

#include "animation/data.h"
#include "animation/expressions/expressions.h"
#include "animation/expressions/nodes.h"
#include "animation/expressions/order.h"
#include "animation/frame.h"
#include "animation/motion_path.h"
#include "commands/playback.h"
#include "events/events.h"
#include "render/expressions/scalars.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

// While this is false, changes still mark their readers and the flags below stay set. The first
// update after it is switched on catches up with them.
bool isEnabled = false;
bool hasFrameChanged = false;
bool hasSomethingReturned = false;  ///< by an undo of its deletion

/// Vertices change with their node.
const void* announcerOf(const AI_Item& item) {
    const bool isVertex = item.kind == ITEM_CURVE_CV || item.kind == ITEM_SURFACE_CV;
    return isVertex ? AI_node_of(item) : item.record;
}

void mark(AnimationData& data, Aa_Channel* channel) {
    // An order of 0 means that the channel has no place, and such a one isn't queued.
    if (channel->order) data.waiting.emplace(channel->order, channel);
}

/// Who is named from the expression's own place depends on everything above it.
void watch(Aa_Channel* channel) {
    // An entry keeps its readers twice: `channels` for those to mark or delete with the item,
    // `byField` for those that read one field of it. `watched` gets an item only when the channel
    // is new there, so unwatch() meets each entry once.
    auto& readers = channel->scene->readers;
    const auto add = [&](const void* item) {
        if (item && readers[item].channels.emplace(channel->serial, channel).second)
            channel->watched.push_back(item);
    };
    channel->isRelative = false;
    AX_for_each_field_read(*channel->expression, [&](const AN_Param& read) {
        add(announcerOf(read.item));
        // AX_item_freed is told of the record itself, which for a vertex is not the node that
        // announces its changes.
        add(read.item.record);  // vertices can go by themselves
        if (read.level != AN_Param::kAbsolute) {
            channel->isRelative = true;
            // The walk begins at the item itself and goes to the top, since a change or loss
            // anywhere on the way can alter what is read.
            for (AI_Item item = read.item; item; item = AI_walk(item, AI_Way::Up)) add(item.record);
        }
        // The resolved item lies on the ways added above, so its record is in `watched` and
        // unwatch() clears this table too.
        if (const AI_Item item = AN_param_resolve(read))
            readers[item.record].byField[read.field].emplace(channel->serial, channel);
    });
}

void unwatch(Aa_Channel* channel) {
    for (const void* item : channel->watched) {
        // Found without a check: an entry lives as long as a channel is in it, and this one still
        // is.
        const auto found = channel->scene->readers.find(item);
        for (auto& [field, channels] : found->second.byField) channels.erase(channel->serial);
        found->second.channels.erase(channel->serial);
        if (found->second.channels.empty()) channel->scene->readers.erase(found);
    }
    channel->watched.clear();
}

void markReaders(const void* item) {
    AnimationData* data = VO_getAnimationData();
    if (!data || data->readers.empty()) return;
    const auto found = data->readers.find(item);
    if (found == data->readers.end()) return;
    // All readers of the item are marked, whichever field changed.
    for (const auto& [serial, channel] : found->second.channels) mark(*data, channel);
}

void evaluate(Aa_Channel* channel, int update) {
    // The count starts again with each update. Within one, writes may mark a channel repeatedly,
    // and beyond the limit it returns without writing, which lets the queue run dry.
    if (std::exchange(channel->updateSerial, update) != update) channel->evaluations = 0;
    if (channel->evaluations++ >= MO_performance.evaluationsPerUpdate) return;
    if (channel->isRelative) {  // it may have got another parent
        unwatch(channel);
        watch(channel);
    }
    channel->hasMissed = !Aa_channel_evaluate(channel);
    double current;
    if (channel->hasMissed || !AI_read(channel->item, channel->field->id, current)) return;
    // An unchanged value isn't written and its readers aren't marked, so the chain ends here.
    if (current == channel->value) return;
    AI_Value value = {channel->item, channel->field->id, channel->value};
    // Worked out before the write, together with the copied value, because the channel may be gone
    // after it.
    const void* const changed = announcerOf(channel->item);
    AI_write(value.item, {&value, 1});  // handlers may delete the channel
    MSG_requestUpdatePass(1);
    // Those readers join the queue that onPrepass is working through and are evaluated in the same
    // update.
    markReaders(changed);
}

void onPrepass(int, int update) {
    if (!isEnabled) return;
    // Both flags are taken before the scene is looked at, so they are cleared even where it has no
    // expressions.
    const bool isFrameNew = std::exchange(hasFrameChanged, false);
    const bool isSomethingBack = std::exchange(hasSomethingReturned, false);
    AnimationData* data = VO_getAnimationData();
    if (!data || data->expressions.empty()) return;
    if (isFrameNew)
        for (const auto& [order, channel] : data->expressions)
            if (channel->dependsOnTime) mark(*data, channel);
    if (isSomethingBack)
        for (const auto& [order, channel] : data->expressions)
            if (channel->hasMissed) mark(*data, channel);
    // The first one is looked up anew each time, because evaluating adds and removes entries. It
    // leaves the queue before it is evaluated, so that a write can mark it again.
    while (!data->waiting.empty()) {
        Aa_Channel* channel = data->waiting.begin()->second;
        data->waiting.erase(data->waiting.begin());
        evaluate(channel, update);
    }
}

template <class Item, class... Rest>
void onChanged(int, Item* item, Rest...) {
    markReaders(item);
}

/// Whoever is about to change an item asks which nodes expressions change with it.
void onListModified(int, int, void* item, MSG_NodeRoutine routine, void* data) {
    AnimationData* animation = VO_getAnimationData();
    if (!animation || !isEnabled) return;
    const auto found = animation->readers.find(item);
    if (found == animation->readers.end()) return;
    // A copy, because the handlers called below may change the readers. The message sent for a
    // driven node comes back to this function and follows the chain on, as long as the routine
    // returns true.
    const auto channels = found->second.channels;
    for (const auto& [serial, channel] : channels)
        if (Dag_node* driven = AI_node_of(channel->item); driven && routine(data, driven))
            MSG_send_list_modified_nodes(ITEM_NODE, driven, routine, data);
}

bool dependsOnTime(const RR_ExpNode& tree) {
    bool found = false;
    AR_walk(tree, [&](const RR_ExpNode& node) {
        const auto* function = dynamic_cast<const AR_FunctionNode*>(&node);
        // Any variable counts as time, and so do the two random functions, which would otherwise
        // keep one value while the frames pass.
        found = found || dynamic_cast<const AR_Variable*>(&node) ||
                (function && (function->code() == AR_RAND || function->code() == AR_GAUSS));
    });
    return found;
}

/// What the node held is on another one now, also when that is taken back: readers of its vertices go by that one.
void onPassed(int, Dag_node* node, Dag_node* to) {
    AI_retarget_motion_paths(node, to);
    AnimationData* data = VO_getAnimationData();
    const auto found = data ? data->readers.find(node) : decltype(data->readers.end())();
    if (!data || found == data->readers.end()) return;
    // Again a copy: unwatch() and watch() alter the very set that is walked.
    const auto channels = found->second.channels;
    for (const auto& [serial, channel] : channels) {
        unwatch(channel);
        watch(channel);
    }
}

}  // namespace

AA_Status AX_register(Aa_Channel* channel) {
    if (!channel->expression) return AA_Status::Ok;
    // Has to come before AX_find_place, which goes by the readers noted here.
    watch(channel);
    channel->dependsOnTime = dependsOnTime(*channel->expression);
    // A channel without a home is watched but gets no place, and so it isn't queued.
    if (!channel->home) return AA_Status::Ok;
    bool readsItself = false;
    AX_for_each_field_read(*channel->expression, [&](const AN_Param& read) {
        // A relative place can lead back to the channel's own field too, therefore the resolved
        // item is compared.
        readsItself =
            readsItself || (read.field == channel->field->id && AN_param_resolve(read) == channel->item);
    });
    const AA_Status status = readsItself ? AA_Status::ReadsItself : AX_find_place(channel);
    if (status == AA_Status::Ok)
        mark(*channel->scene, channel);
    else
        AX_unregister(channel);
    return status;
}

void AX_unregister(Aa_Channel* channel) {
    unwatch(channel);
    AX_leave_place(channel);
}

void AX_item_freed(const void* item) {
    AnimationData* data = VO_getAnimationData();
    if (!data) return;
    // The loop relies on Aa_channel_delete to take the channel off the readers. The entry goes
    // with its last channel, so it is looked up again each time.
    for (auto found = data->readers.find(item); found != data->readers.end();
         found = data->readers.find(item))
        Aa_channel_delete(found->second.channels.begin()->second);
}

bool AX_is_due(const Aa_Channel* channel) {
    // The frame flag is asked as well, because channels that depend on time are marked only at the
    // next prepass.
    return channel->hasMissed || (hasFrameChanged && channel->dependsOnTime) ||
           channel->scene->waiting.contains(channel->order);
}

void AX_settle(Aa_Channel* channel) {
    channel->scene->waiting.erase(channel->order);
}

void AX_item_changed(const void* item) {
    markReaders(item);
}

void AX_mark_frame_changed() {
    // Just a flag: setting the frame several times before an update marks the channels once.
    hasFrameChanged = true;
}

bool AX_expressions_enabled() {
    return isEnabled;
}

void AX_set_expressions_enabled(bool enabled) {
    // Nothing is evaluated here. What was marked in the meantime waits for the next prepass.
    isEnabled = enabled;
}

void AX_connect() {
    isEnabled = true;
    MSG_connect_update_prepass(onPrepass);
    // Which expressions missed the item isn't searched here. The next prepass tries all those
    // again that had no value.
    MSG_connect_dag_undeleted([](int, Dag_node*) { hasSomethingReturned = true; });
    MSG_connect_vertex_returned([](int, void*) { hasSomethingReturned = true; });
    MSG_connect_list_modified_nodes(onListModified);
    MSG_connect_dag_instanced(onPassed);
    MSG_connect_dag_uninstanced(onPassed);
    MSG_connect_dag_modified(onChanged<Dag_node, bool>);
    MSG_connect_dag_modified_geometry(onChanged<Dag_node>);
    MSG_connect_dag_group_modified(onChanged<Dag_node, bool>);
    MSG_connect_dag_pivot_modified(onChanged<Dag_node>);
    MSG_connect_dag_visible(onChanged<Dag_node, int>);
    MSG_connect_shader_modified(onChanged<IR_ShaderEntry, int>);
    MSG_connect_light_modified(onChanged<AR_LightInfo>);
    MSG_connect_texture_modified(onChanged<IR_ShaderEntry>);
    MSG_connect_environment_shader_modified(onChanged<IR_ShaderEntry>);
}
