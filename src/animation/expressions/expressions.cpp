/*
 * Puts expressions on channels, from text or from a tree, and copies them for other channels. Text
 * is parsed in the context of the channel's item, and its tree then takes the same way as a ready
 * one. Setting a tree replaces whatever drove the channel, but only after the tree has been
 * registered.
 */
#include "animation/expressions/expressions.h"

#include "animation/data.h"
#include "animation/expressions/nodes.h"
#include "events/events.h"
#include "render/expressions/scalars.h"
#include "render/expressions/sdl_writer.h"

uint32_t AX_channel_set_expression_string(Aa_Channel* channel, const std::string& text) {
    if (!channel) return static_cast<uint32_t>(AA_Status::BadArgument);
    AX_Parsed parsed = AX_parse_expression(text, channel->item);
    return parsed.status ? parsed.status
                         : static_cast<uint32_t>(AX_channel_set_expression(channel, std::move(parsed.tree)));
}

AA_Status AX_channel_set_expression(Aa_Channel* channel, RR_ExpPtr tree) {
    if (!channel || !tree) return AA_Status::BadArgument;
    // The old tree must still be in place here, as it is what the channel was registered with.
    AX_unregister(channel);
    RR_ExpPtr before = std::exchange(channel->expression, std::move(tree));
    // On failure the old tree returns and is registered again. Nothing else has been touched by
    // then, so the channel is driven as before.
    if (const AA_Status status = AX_register(channel); status != AA_Status::Ok) {
        channel->expression = std::move(before);
        AX_register(channel);
        return status;
    }

    // The actions of the new expression first: it may use some of the old ones.
    std::vector<Aa_Action*> used;
    // Gathered before the cut below, which would lose track of the actions that the channel has to
    // let go.
    for (const Aa_Applied& applied : channel->applied) used.push_back(applied.action);
    if (before) AX_for_each_action(*before, [&](Aa_Action* action) { used.push_back(action); });
    channel->applied.cut(0);
    channel->baseValue.reset();
    for (Aa_Action* action : Aa_channel_actions(channel)) {
        std::erase(used, action);
        // Only a channel that is new to the action counts as a use, and only while it has a home;
        // the removal below mirrors this.
        if (action->channels.add(channel) && channel->home) action->beUsed(true);
    }
    for (Aa_Action* action : used) {
        if (!action->channels.remove(channel)) continue;
        if (channel->home) action->beUsed(false);
        Aa_action_release(action);
    }
    if (Dag_node* node = channel->item.kind == ITEM_NODE ? AI_node_of(channel->item) : nullptr)
        MSG_send_expr_modified(node);
    AN_notify_channel_change(channel, AN_Change::Modified);
    return AA_Status::Ok;
}

std::string AX_channel_expression_string(const Aa_Channel* channel) {
    if (!channel || !channel->expression) return {};
    IR_SdlWriter out;
    IR_sdlout_node(*channel->expression, out);
    return out.text();
}

RR_ExpPtr AX_copy_for(const RR_ExpNode& tree, const Aa_Channel& channel) {
    RR_ExpPtr copy = AR_copy(tree);
    std::vector<RR_ExpNode*> left = {copy.get()};
    while (!left.empty()) {
        RR_ExpNode* node = left.back();
        left.pop_back();
        for (const RR_ExpPtr& argument : node->arguments) left.push_back(argument.get());
        // Fields named absolutely keep their item. The others move to the new channel's item, so
        // the copy reads its own fields and not the original's.
        if (auto* field = dynamic_cast<AX_FieldNode*>(node);
            field && field->param.level != AN_Param::kAbsolute)
            field->param.item = channel.item;
    }
    return copy;
}

void AX_for_each_action(const RR_ExpNode& tree, const std::function<void(Aa_Action*)>& visit) {
    AR_walk(tree, [&](const RR_ExpNode& node) {
        if (const auto* action = dynamic_cast<const AX_ActionNode*>(&node)) visit(action->action);
    });
}
