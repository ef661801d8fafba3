// What becomes of the animation in a file before it joins a scene.
#include "files/native/retrieve.h"

#include <unordered_set>
#include <utility>
#include <vector>

#include "animation/channels.h"
#include "animation/data.h"
#include "files/native/motion/kept_actions.h"
#include "universe/universe.h"

namespace {

std::unordered_set<const Aa_Action*> kept;

std::vector<Aa_Action*> allActions() {
    std::vector<Aa_Action*> actions;
    for (Aa_Action* action = Aa_first_action(); action; action = action->next) actions.push_back(action);
    return actions;
}

}  // namespace

void SR_keep_action(const Aa_Action* action) {
    if (action) kept.insert(action);
}

/// Those of a file that was refused don't count for the next one.
bool SR_forgetKeptActions(SR_WireFileAttributes&) {
    kept.clear();
    return true;
}

/// Expressions stay that tie one thing to another, whatever the frame.
bool SR_pruneAnimation(SR_WireFileAttributes&) {
    std::vector<Aa_Channel*> moving;
    for (Aa_Channel* channel = Aa_first_channel(); channel; channel = Aa_next_channel(channel))
        if (!channel->expression || channel->dependsOnTime) moving.push_back(channel);
    for (Aa_Channel* channel : moving) Aa_channel_delete(channel, false);
    for (Aa_Action* action : allActions()) Aa_action_delete(action);
    return true;
}

/// Nobody else needs actions without a channel.
bool SR_prepareAnimation(SR_WireFileAttributes&) {
    const auto named = std::exchange(kept, {});
    for (Aa_Action* action : allActions())
        if (!named.contains(action)) Aa_action_release(action);
    return true;
}
