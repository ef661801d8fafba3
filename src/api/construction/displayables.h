// What wrappers of construction entities and of locators have in common.
#pragma once
#include "api/core/friend.h"

namespace api {

VoStatusCode deleteDisplayable(VoHashable* wrapper);
const char* nameOfDisplayable(const VoHashable* wrapper);
VoStatusCode setNameOfDisplayable(VoHashable* wrapper, const char* name);
VoStatusCode setDisplayableInvisible(VoHashable* wrapper, bool on);
VoLayer* layerOfDisplayable(const VoHashable* wrapper);
VoStatusCode setLayerOfDisplayable(VoHashable* wrapper, const VoLayer* layer);
VoStatusCode isDisplayableTemplated(const VoHashable* wrapper, bool& templated);

/// What a check of the model was told to leave at joints, and has no wrappers.
void deleteMarksOfJoints();

}  // namespace api
