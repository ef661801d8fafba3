#include "animation/frame.h"

#include <algorithm>

#include "animation/data.h"
#include "animation/expressions/expressions.h"
#include "base/signals.h"
#include "events/events.h"
#include "render/expressions/symbols.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

void onNodeDestroyed(int, Dag_node* node) {
    AI_anim_node_delete_channels({ITEM_NODE, node});
    AX_item_freed(node);
}

}  // namespace

void AN_listen() {
    AX_connect();
    MSG_connect_dag_destroyed(onNodeDestroyed);
}

bool AN_init() {
    static const bool isStarted = [] {
        for (const auto& [name, value] : {std::pair("frame", 0.0F), std::pair("start", 1.0F),
                                          std::pair("end", 30.0F), std::pair("by", 1.0F)})
            AR_create_symbol(name, AR_EXP_TYPE_SCALAR, {&value, 1});
        return true;
    }();
    return isStarted;
}

float AN_get_current_frame() {
    static const AR_Symbol* const frame = (AN_init(), AR_find_symbol("frame"));
    return frame->value[0];
}

bool AN_set_current_frame(float frame) {
    AN_init();
    AX_mark_frame_changed();
    return AR_update_symbol("frame", AR_EXP_TYPE_SCALAR, {&frame, 1});
}

qxRTB::Signal<Aa_Channel*, AN_Change>& AN_signal_channel_changed() {
    static qxRTB::Signal<Aa_Channel*, AN_Change> signal;
    return signal;
}

Aa_ParamCurve* AN_create_two_key_action(float time1, double value1, float time2, double value2) {
    Aa_ParamCurve* curve = Aa_action_create();
    for (const auto& [time, value] : {std::pair(time1, value1), std::pair(time2, value2)})
        Aa_set_tangent_types_and_neighbours(curve, Aa_add_key(curve, time, value),
                                            Aa_tangent_flags(AN_TAN_SMOOTH, AN_TAN_SMOOTH));
    return curve;
}

AN_Player::AN_Player(const AN_Selection& selection) : m_client(std::make_unique<qxRTB::SignalClient>()) {
    AN_init();
    MSG_send_anim_playback(1);
    AnimationData* data = VO_getAnimationData();
    if (!data) return;
    for (const AI_AnimNode& node : data->items) {
        if (AI_is_resting(node.item) || AI_get_display_state(node.item) == AI_Shown::No) continue;
        Animated animated{node.item, {}};
        Animated constant{node.item, {}};
        for (const auto& channel : node.channels) {
            if (channel->data() != Aa_Channel::Keyframed) continue;  // expressions follow by themselves
            const Aa_ParamCurve* curve = Aa_param_curve(channel->applied.front().action);
            const bool isConstant =
                selection.skipConstant && curve && Aa_action_constancy(*curve) == Aa_Constancy::Constant;
            (isConstant ? constant : animated).channels.push_back(channel.get());
        }
        if (!constant.channels.empty()) write(constant);
        if (!animated.channels.empty()) m_items.push_back(std::move(animated));
    }
    AN_signal_channel_changed().connect(m_client.get(), [this](Aa_Channel* channel, AN_Change change) {
        if (change == AN_Change::Deleted || change == AN_Change::Leaving) forget(channel);
    });
}

AN_Player::~AN_Player() {
    MSG_send_anim_playback(0);
    MSG_send_update();
}

void AN_Player::forget(Aa_Channel* channel) {
    for (Animated& animated : m_items) std::erase(animated.channels, channel);
}

/// Fields that have their value already aren't written: what follows from a change costs more than to look.
void AN_Player::write(Animated& animated) {
    std::vector<AI_Value> values;
    for (Aa_Channel* channel : animated.channels) {
        double current;
        if (!Aa_channel_evaluate(channel) || !AI_read(animated.item, channel->field->id, current)) continue;
        if (current != channel->value) values.push_back({channel->field->id, channel->value});
        channel->baseValue = channel->value;
    }
    if (!values.empty()) AI_write(animated.item, values);
}

void AN_Player::viewFrame(float frame) {
    AN_set_current_frame(frame);
    for (Animated& animated : m_items) write(animated);
    MSG_send_update();
}

void AN_view_frame(float frame) {
    AN_Selection everything;
    everything.skipConstant = false;
    AN_Player(everything).viewFrame(frame);
}
