/*
 * Keeps the current frame as the symbol "frame" and plays keyframed channels into the scene. A
 * player gathers the channels of a selection by the wholes that they belong to, writes the
 * constant ones once when it is made and the others at each viewFrame. The symbol is set before
 * anything is evaluated, then the channels of the scene itself are written, then those of its
 * items. Expressions are not written here: setting the frame flags them, and the next update
 * evaluates them.
 */
#include "animation/frame.h"

#include <algorithm>

#include "animation/copies.h"
#include "animation/data.h"
#include "animation/expressions/expressions.h"
#include "animation/item_life.h"
#include "application/undo.h"
#include "base/signals.h"
#include "events/events.h"
#include "render/expressions/symbols.h"
#include "scene/node.h"
#include "scene/shapes/vertices.h"
#include "system/user_messages.h"
#include "universe/universe.h"

void AN_listen() {
    AX_connect();
    AI_connect_item_life();
    AN_connect_copies();
}

bool AN_init() {
    // The static makes this run once, however many callers ask first, so later calls don't reset
    // the symbols.
    static const bool isStarted = [] {
        for (const auto& [name, value] : {std::pair("frame", 0.0F), std::pair("start", 1.0F),
                                          std::pair("end", 30.0F), std::pair("by", 1.0F)})
            AR_create_symbol(name, AR_EXP_TYPE_SCALAR, {&value, 1});
        return true;
    }();
    return isStarted;
}

float AN_get_current_frame() {
    // AN_init comes first so that the symbol exists when it is looked up. The pointer is then kept
    // for all later calls.
    static const AR_Symbol* const frame = (AN_init(), AR_find_symbol("frame"));
    return (*frame->numbers())[0];
}

bool AN_set_current_frame(float frame) {
    AN_init();
    // Expressions that depend on time learn of a new frame through this flag, not through the
    // symbol.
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

namespace {

/// Fields that somebody changed since animation last wrote them.
bool isChanged(const Aa_Channel& channel) {
    double current;
    // A channel that has written nothing yet, or whose field can't be read, counts as changed.
    // Otherwise a field at 2.5 that was left at 2 does.
    return !channel.baseValue || !AI_read(channel.item, channel.field->id, current) ||
           current != *channel.baseValue;
}

bool passes(AN_Selection::Filter filter, const Aa_Channel& channel) {
    switch (filter) {
        case AN_Selection::Everything:
            return true;
        case AN_Selection::GlobalControl:
            return AI_is_field_on(channel.item, channel.field->id, AI_Level::Global);
        case AN_Selection::LocalControl:
            return AI_is_field_on(channel.item, channel.field->id, AI_Level::Local);
        case AN_Selection::Changed:
            return isChanged(channel);
    }
    return false;
}

bool isConstant(const Aa_Channel& channel) {
    // Looks at the first applied action alone, so there has to be one. Without a curve the channel
    // counts as moving.
    const Aa_ParamCurve* curve = Aa_param_curve(channel.applied.front().action);
    return curve && Aa_action_constancy(*curve) == Aa_Constancy::Constant;
}

/// The scene plays from the first to the last of them.
constinit int playerCount = 0;

}  // namespace

AN_Player::AN_Player(const AN_Selection& selection) : m_client(std::make_unique<qxRTB::SignalClient>()) {
    AN_init();
    // Several players may exist at once. Only the first announces playback, and the last one to go
    // ends it.
    if (++playerCount == 1) MSG_send_anim_playback(1);
    const AnimationData* data = VO_getAnimationData();
    if (!data) return;

    const size_t items = collect(*data, selection);
    AN_signal_channel_changed().connect(m_client.get(), [this](const Aa_Channel* channel, AN_Change change) {
        // The channels are held as bare pointers, so one that is deleted or leaves has to be
        // blanked before the next write.
        if (change == AN_Change::Deleted || change == AN_Change::Leaving) forget(channel);
    });
    if (selection.tellsProgress)
        for (size_t left = items; left > 0; --left)
            api_status_printf("Setting up animation; (%d left)...", static_cast<int>(left));
    // viewFrame leaves these out, because their value is the same at every frame.
    for (const Whole& whole : m_still) write(whole);
}

// Without a client this one isn't counted as playing, isn't told of deleted channels, and its
// destructor does nothing. It is meant to be used up at once, as in AN_catch_up.
AN_Player::AN_Player(const AnimationData& data, const AN_Selection& selection) {
    collect(data, selection);
}

size_t AN_Player::collect(const AnimationData& data, const AN_Selection& selection) {
    constexpr size_t kNone = SIZE_MAX;
    const MO_OwnersStay owners;
    AN_Selected selected(selection);
    std::unordered_map<const void*, size_t>
        places;  // of the wholes; none for those that rest or aren't shown
    for (const AI_AnimNode& node : data.items) {
        if (!selected.contains(node.item) || AI_is_vertex_away(node.item.record)) continue;
        // The first item met of a whole decides for all of it. If it rests or isn't shown, kNone
        // stays in the table and the items that follow are passed over.
        const auto [place, isNew] = places.try_emplace(AI_whole_of(node.item), kNone);
        if (isNew && !AI_is_resting(node.item) && AI_get_display_state(node.item) != AI_Shown::No) {
            // m_moving and m_still grow together, so one index serves for both.
            place->second = m_moving.size();
            m_moving.emplace_back();
            m_still.emplace_back();
        }
        if (place->second == kNone) continue;
        for (const auto& channel : node.channels) {
            if (channel->data() != Aa_Channel::Keyframed) continue;  // expressions follow by themselves
            if (!passes(selection.filter, *channel)) continue;
            const bool isStill = selection.skipConstant && isConstant(*channel);
            // Channels of the scene are kept apart even if they are constant, since they have to
            // be written before all others.
            Whole& whole =
                node.item.kind == ITEM_UNIVERSE ? m_scene : (isStill ? m_still : m_moving)[place->second];
            whole.channels.push_back(channel.get());
        }
    }
    // Counted while the indices still match: a whole with both moving and constant channels is
    // one, not two. Removing the empty ones below ends that match.
    size_t count = m_scene.channels.empty() ? 0 : 1;
    for (size_t i = 0; i < m_moving.size(); ++i)
        if (!m_moving[i].channels.empty() || !m_still[i].channels.empty()) ++count;
    for (std::vector<Whole>* wholes : {&m_moving, &m_still})
        std::erase_if(*wholes, [](const Whole& each) { return each.channels.empty(); });
    return count;
}

AN_Player::~AN_Player() {
    // Without a client nothing was announced, so nothing has to be ended.
    if (!m_client) return;
    if (--playerCount == 0) MSG_send_anim_playback(0);
    MSG_send_update();
}

void AN_Player::forget(const Aa_Channel* channel) {
    const auto note = [this](Whole& whole) {
        // Notes the address of each slot, built at the first loss so that the next ones need no
        // search. The addresses hold because the lists don't change after collect().
        for (Aa_Channel*& place : whole.channels) m_places.emplace(place, &place);
    };
    if (m_places.empty()) {
        note(m_scene);
        std::ranges::for_each(m_moving, note);
        std::ranges::for_each(m_still, note);
    }
    const auto found = m_places.find(channel);
    if (found != m_places.end()) *found->second = nullptr;
}

/// Fields that have their value already aren't written: what follows from a change costs more than to look. What has left the
/// scene since the player began only waits.
void AN_Player::write(const Whole& whole) {
    // The two lists run side by side: m_values[i] belongs to the channel at m_written[i]. As
    // members they keep their memory from one frame to the next.
    m_values.clear();
    m_written.clear();
    for (size_t i = 0; i < whole.channels.size(); ++i) {
        Aa_Channel* const channel = whole.channels[i];
        double current;
        if (!channel || AI_is_resting(channel->item) || !Aa_channel_evaluate(channel) ||
            !AI_read(channel->item, channel->field->id, current))
            continue;
        // Noted even if nothing is written below, so that isChanged can compare the field with it
        // later.
        channel->baseValue = current;
        if (current == channel->value) continue;
        m_values.push_back({channel->item, channel->field->id, channel->value});
        m_written.push_back(i);
    }
    // All values of a whole go in one call, under the item of the first.
    if (!m_values.empty()) AI_write(m_values.front().item, m_values);
    // The slot is read again, because handlers of the write may have deleted the channel and
    // forget() then blanked it. The value comes from the list for the same reason.
    for (size_t i = 0; i < m_written.size(); ++i)
        if (Aa_Channel* channel = whole.channels[m_written[i]]) channel->baseValue = m_values[i].value;
}

/// A scene's own frame, if it follows a channel, is the frame of everything else in it.
void AN_Player::viewFrame(float frame, bool update) {
    const qxHearthBase::RecordsStay stay;
    AN_set_current_frame(frame);
    if (AnimationData* data = VO_getAnimationData()) data->frame = frame;
    // Comes before the items: a channel of the scene may set another frame, and they are evaluated
    // at that one.
    write(m_scene);
    for (const Whole& whole : m_moving) write(whole);
    if (update) MSG_send_update();
    // If such a channel made it 25 while frame 10 is viewed, the symbol goes back to 10 once the
    // items are written. It is set directly, so expressions aren't flagged a second time.
    if (!m_scene.channels.empty()) AR_update_symbol("frame", AR_EXP_TYPE_SCALAR, {&frame, 1});
}

void AN_view_frame(float frame) {
    AN_Selection everything;
    // Constant channels would otherwise be written by the constructor, before the new frame is
    // set. This way all of them go through viewFrame.
    everything.skipConstant = false;
    AN_Player(everything).viewFrame(frame);
}

void AN_catch_up(const std::vector<AI_Item>& items) {
    const AnimationData* data = VO_getAnimationData();
    if (!data || items.empty()) return;
    // Taken before writing, since a channel of the scene may change the symbol. It is put back at
    // the end.
    const float frame = AN_get_current_frame();
    // Constant channels have to count as moving here, because this constructor doesn't write
    // m_still. No update is sent, neither here nor by the destructor.
    AN_Player player(
        *data,
        {.which = AN_Selection::Listed, .reach = AN_Selection::Alone, .list = items, .skipConstant = false});
    player.write(player.m_scene);
    for (const AN_Player::Whole& whole : player.m_moving) player.write(whole);
    if (!player.m_scene.channels.empty()) AR_update_symbol("frame", AR_EXP_TYPE_SCALAR, {&frame, 1});
}
