#include "animation/data.h"

#include "animation/channels.h"
#include "animation/frame.h"
#include "universe/universe.h"

AI_AnimNode::AI_AnimNode(const AI_Item& item, AnimationData* scene) : item(item), scene(scene) {}
AI_AnimNode::~AI_AnimNode() = default;

AnimationData::AnimationData() : frame(AN_get_current_frame()) {}

/// The scene is gone by now, and nobody listens: channels and actions only have to be freed.
AnimationData::~AnimationData() {
    items.clear();
    unattached.clear();
    while (Aa_Action* action = firstAction) {
        firstAction = action->next;
        delete action;
    }
}

AnimationData* AN_data() {
    if (!VO_getUniverse()) return nullptr;
    if (!VO_getAnimationData()) VO_setAnimationData(std::make_shared<AnimationData>());
    return VO_getAnimationData();
}
