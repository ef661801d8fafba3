// The animation of whole items, and of what lies around them.
#pragma once
#include <functional>

#include "animation/channels.h"
#include "animation/controls.h"
#include "nurbs/fwd.h"

/// How far a question or an edit reaches from an item.
enum AI_Reach : uint32_t {
    AI_REACH_ITSELF = 1,
    AI_REACH_INSTANCES = 2,
    AI_REACH_ABOVE = 4,  ///< with the instances of what is there
    AI_REACH_BELOW = 8,
};

/// Each item that has channels, once. Channels may go meanwhile.
void AI_for_each_animated(const AI_Item& item, uint32_t reach,
                          const std::function<void(const AI_Item&)>& visit);

/// The control vertices of a curve or surface that have channels.
std::vector<AI_Item> AI_animated_vertices(zq_ob* shape);

/// A channel drives a field that counts at the level.
bool AI_item_is_animated(const AI_Item& item, uint32_t reach, AI_Level level = AI_Level::All);
/// The channels of the fields that count at the level.
void AI_delete_item_animation(const AI_Item& item, uint32_t reach, AI_Level level = AI_Level::All);

/// The channel of a field, made when there is none.
Aa_Channel* AI_channel_for_field(const AI_Item& item, int32_t field);
/// Takes out the keys between two times; those at the times stay. Expressions and motion paths have none.
void AI_clear_field_key_range(const AI_Item& item, int32_t field, float from, float to);

// Moves, turns or scales a node all along its keys: one number each for x, y and z.
void AI_translate_channels(Dag_node* node, const double (&amounts)[3]);
void AI_rotate_channels(Dag_node* node, const double (&degrees)[3]);
void AI_scale_channels(Dag_node* node, const double (&factors)[3]);

/// Unpicks what can't be animated. False when that is nothing.
bool AI_unpick_unanimatable();
