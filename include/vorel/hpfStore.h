// Native files that hold a part of the scene. VoUniverse::retrieve brings it into other scenes. For single shaders see
// VoUniverseExt::storeShader.
//
// All answer false, and tell the user why, when there is nothing to store and when the file can't be written; one that was there stays.
#pragma once
#include <vector>

#include "vorel/export.h"

class VoBookmarkPtr;
class VoCommand;
class VoObject;

/// A command's settings, without what it was applied to.
VOREL_API bool HPF_storePreset(const VoCommand* command, const char* fileName);
/// Bookmarks with their groups. Those that are gone are left out.
VOREL_API bool HPF_storeVariants(const std::vector<VoBookmarkPtr>& bookmarks, const char* fileName);
/// A shader, layered shader, switch shader, texture or environment, with how windows shade the scene. False for other objects.
VOREL_API bool HPF_storeVisualState(const VoObject* look, const char* fileName);
