// Expressions that drive channels: "2 * car:X_Translate + sin( frame )". Each is evaluated when something changes that it
// reads, behind those that drive what it reads.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "animation/channels.h"
#include "render/expressions/node.h"

/// What is wrong with a text, by the numbers that programs get.
struct AX_Parsed {
    RR_ExpPtr tree;  ///< none unless `status` is 0
    uint32_t status = 0;
    std::string name;  ///< the first one in the text that means nothing
};
inline constexpr uint32_t AX_UNKNOWN_NAME = 7;
inline constexpr uint32_t AX_SYNTAX = 11;
inline constexpr uint32_t AX_NO_CURVE = 13;  ///< `animate` finds no keyframes on the field
inline constexpr uint32_t AX_EMPTY = 15;

AX_Parsed AX_parse_expression(const std::string& text, const AI_Item& context);

/// Answers the number of what is wrong, 0 when nothing is. The channel then keeps what drove it.
uint32_t AX_channel_set_expression_string(Aa_Channel* channel, const std::string& text);
AA_Status AX_channel_set_expression(Aa_Channel* channel, RR_ExpPtr tree);
/// Reading the text gives the same expression. Empty for channels without one.
std::string AX_channel_expression_string(const Aa_Channel* channel);

/// A copy in which what is named from the channel's item is named from the item of another one.
RR_ExpPtr AX_copy_for(const RR_ExpNode& tree, const Aa_Channel& channel);
void AX_for_each_action(const RR_ExpNode& tree, const std::function<void(Aa_Action*)>& visit);

/// For channels that come to an item with their expression, and before they leave it. Others aren't concerned.
AA_Status AX_register(Aa_Channel* channel);
void AX_unregister(Aa_Channel* channel);

// ---- Updates

void AX_connect();
void AX_set_expressions_enabled(bool enabled);
bool AX_expressions_enabled();
/// Expressions that read the item are evaluated in the next update. Nodes say so themselves.
void AX_item_changed(const void* item);
/// The next update evaluates it. Otherwise its field keeps what it holds, which users may have set since.
bool AX_is_due(const Aa_Channel* channel);
/// It isn't due: for those that come with their fields, from a file or another scene.
void AX_settle(Aa_Channel* channel);
/// Expressions that depend on the frame are evaluated in the next update.
void AX_mark_frame_changed();
/// The item is gone for good: so are the expressions that read it.
void AX_item_freed(const void* item);
