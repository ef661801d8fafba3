// Native files: whole scenes, parts of them, and what kind of thing a file holds. VoUniverse::retrieve reads them all, and tells handlers of
// messages. For single shaders see VoUniverseExt::storeShader.
//
// Those that store answer false, and tell the user why, when there is nothing to store and when the file can't be written; one that was there
// stays.
#pragma once
#include <vector>

#include "vorel/export.h"

class VoBookmarkPtr;
class VoCommand;
class VoObject;

/// Into the current scene; null reads standard input. False when it can't be read whole: then nothing has changed, and the user is told why.
VOREL_API bool HPF_retrieve(const char* fileName);
/// The current scene, or its picked objects with what these need.
VOREL_API bool hpf_store(const char* fileName, bool activeOnly = false);
/// Whether HPF_retrieve and stores of picked objects tell how far they are. Answers the previous setting.
VOREL_API bool HPF_setEnabledProgress(bool enabled);

/// What a native file holds.
enum hpfFileKind : int {
    kUnknownFile = -1,  ///< no native file, or none at all
    kModelFile = 450,
    kShaderFile,
    kTextureFile,
    kLightFile,
    kEnvironmentFile,
    kLayeredShaderFile,
    kVisualStateFile,
    kSwitchShaderFile,
    kVariantsFile,
    kPresetFile
};
/// One of these, from the beginning of the file.
VOREL_API int HPF_queryFileType(const char* fileName);
/// The function is asked first, and its answer counts when it is above 0. Null takes it away.
VOREL_API void HPF_queryFileType_set_callback(int (*callback)(const char* fileName));

/// A command's settings, without what it was applied to.
VOREL_API bool HPF_storePreset(const VoCommand* command, const char* fileName);
/// Bookmarks with their groups. Those that are gone are left out.
VOREL_API bool HPF_storeVariants(const std::vector<VoBookmarkPtr>& bookmarks, const char* fileName);
/// A shader, layered shader, switch shader, texture or environment, with how windows shade the scene. False for other objects.
VOREL_API bool HPF_storeVisualState(const VoObject* look, const char* fileName);
