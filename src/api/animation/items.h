// What a program's animatable object is to the animation.
#pragma once
#include "animation/items.h"
#include "api/core/friend.h"
#include "vorel/VoAnimatable.h"

namespace api {

/// Nothing for null and for an object that there isn't any more.
inline AI_Item itemOf(const VoAnimatable* object) {
    AI_Item item;
    void* parent = nullptr;
    return VoFriend::extractType(object, item.kind, item.record, parent) ? item : AI_Item();
}

}  // namespace api
