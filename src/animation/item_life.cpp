/*
 * Keeps animation in step with items that are freed, taken away, brought back or swapped. Once the
 * handlers are connected, freed nodes, vertices and windows lead to a cleanup that runs for the
 * current scene and for each listed one, and removes channels, expressions, motion paths and
 * controls. Vertices that an edit took away are merely noted in a set shared by all scenes, and
 * keep their animation until they return or are freed. The other functions are called directly, to
 * swap, copy or adjust the animation of items.
 */
#include "animation/item_life.h"

#include <unordered_set>
#include <utility>
#include <vector>

#include "animation/channels.h"
#include "animation/controls.h"
#include "animation/data.h"
#include "animation/expressions/expressions.h"
#include "animation/motion_path.h"
#include "events/events.h"
#include "universe/universe.h"

bool AI_has_part_in_animation(const VO_Universe& universe, const void* record) {
    const AnimationData* data = universe.animation.get();
    // The record is only looked up by its address, so it may be of any kind; the cast just gives
    // the last key its type.
    return data &&
           (data->byItem.contains(record) || data->readers.contains(record) ||
            data->controls.contains(record) || data->paths.contains(static_cast<const Dag_node*>(record)));
}

namespace {

/// Of those that anybody here knows.
std::unordered_set<const void*>& awayVertices() {
    static auto& vertices = *new std::unordered_set<const void*>;  // scenes may go after static objects
    return vertices;
}

void onVertexLeft(int, void* vertex) {
    // Only the current scene is asked, and vertices that play no part in its animation are not
    // noted.
    if (VO_getUniverse() && AI_has_part_in_animation(*VO_getUniverse(), vertex))
        awayVertices().insert(vertex);
}

void forget(VO_Universe& universe, const AI_Item& item) {
    if (!AI_has_part_in_animation(universe, item.record)) return;
    VO_Universe* const current = VO_getUniverse();
    // The calls below act on the current scene, so the item's scene takes that place for the time
    // being. Any new way out of this function has to put the former one back.
    VO_setUniverse(&universe);
    AI_anim_node_delete_channels(item);
    AX_item_freed(item.record);
    if (item.kind == ITEM_NODE) {
        const std::vector<Aa_MotionPath*> paths =
            AI_motion_path_actions_of_curve(static_cast<Dag_node*>(item.record));
        // Each path lets go of the node before the first is deleted, so that none still follows it
        // while the deletions run.
        for (Aa_MotionPath* path : paths) path->follow(nullptr);
        for (Aa_MotionPath* path : paths) Aa_action_delete(path);
    }
    AI_parm_ctrl_remove_own(item);
    VO_setUniverse(current);
}

/// Takes the channels off an item, with the fields that they drove.
std::vector<std::pair<Aa_Channel*, int32_t>> takeChannels(const AI_Item& item) {
    std::vector<std::pair<Aa_Channel*, int32_t>> taken;
    if (const AI_AnimNode* node = AI_anim_node(item))
        for (const auto& channel : node->channels) taken.emplace_back(channel.get(), channel->field->id);
    // Detaching changes the node's list, hence the copy made before. The channels live on without
    // an item, and the caller needs the noted fields to attach them again.
    for (const auto& [channel, field] : taken) Aa_channel_reattach(channel, {}, 0);
    return taken;
}

}  // namespace

/// The history of a scene lives on while another one is current, and frees what it deleted. A scene that is being read or freed
/// isn't listed.
void AI_item_gone(const AI_Item& item) {
    if (VO_getUniverse()) forget(*VO_getUniverse(), item);
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = universe->next)
        forget(*universe, item);
}

bool AI_is_vertex_away(const void* vertex) {
    return awayVertices().contains(vertex);
}

void AI_exchange_animation(const AI_Item& a, const AI_Item& b) {
    if (!a || !b || a.kind != b.kind || a == b) return;
    const auto ofA = takeChannels(a);
    const auto ofB = takeChannels(b);
    // Both items have been stripped by now, so a channel finds its field free: one from field 3 of
    // `a` goes to field 3 of `b` without meeting the one that was there.
    for (const auto& [channel, field] : ofA) Aa_channel_reattach(channel, b, field);
    for (const auto& [channel, field] : ofB) Aa_channel_reattach(channel, a, field);
}

std::function<void(const AI_Item&)> AI_legacy_of(const AI_Item& item) {
    const AI_AnimNode* node = AI_anim_node(item);
    if (!node || node->channels.empty()) return {};
    // Holds the item and not its animation node, which is looked up again at each call because the
    // channels may have gone since. The item itself is passed over as heir, as copying would add
    // to the list being walked.
    return [item](const AI_Item& heir) {
        if (const AI_AnimNode* former = AI_anim_node(item); former && heir != item)
            for (const auto& channel : former->channels)
                Aa_channel_copy_to_item(channel.get(), heir, channel->field->id, false);
    };
}

bool AI_replace_key_values(const AI_Item& item, int32_t field, double from, double to) {
    Aa_Channel* channel = AI_find_channel_for_field(item, field);
    Aa_ParamCurve* curve = Aa_param_curve(Aa_channel_first_action(channel));
    bool isFound = false;
    if (!curve) return false;
    for (const uint32_t key : curve->keys.keys()) {
        Aa_Keyframe& record = *Aa_keyframe_edit(key);
        // Values have to match exactly: a key at 2.001 isn't taken for 2.
        if (record.value != from) continue;
        record.value = to;
        // The curve hears of each changed key at its time, while listeners are told once, after
        // the loop.
        curve->keys.noteChange(record.time, record.time);
        isFound = true;
    }
    if (isFound) AN_notify_channel_change(channel, AN_Change::Modified);
    return isFound;
}

void AI_connect_item_life() {
    MSG_connect_dag_destroyed([](int, Dag_node* node) { AI_item_gone({ITEM_NODE, node}); });
    MSG_connect_vertex_left(onVertexLeft);
    MSG_connect_vertex_returned([](int, void* vertex) { awayVertices().erase(vertex); });
    MSG_connect_vertex_freed([](int kind, void* vertex) {
        AI_item_gone({kind, vertex});
        // A freed address can be used again, and a new vertex there must not pass for one that is
        // away.
        awayVertices().erase(vertex);
    });
    // Changes of a camera, or of which one a window uses, leave channels alone and go to the
    // expressions only.
    MSG_connect_camera_modified([](int, AR_camera_info* camera) { AX_item_changed(camera); });
    MSG_connect_window_camera_changed([](VO_Window* window) { AX_item_changed(window); });
    MSG_connect_window_deleted([](VO_Window* window) { AI_item_gone({ITEM_WINDOW, window}); });
}
