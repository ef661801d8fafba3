// Project directories: one directory per kind of file, remembered for the life of the process. A name with a directory
// part moves its kind there, so that the next file of that kind lands beside the last one.
#pragma once
#include <string>

enum ProjectKind {
    PROJECT_MODELS,
    PROJECT_IMAGES,
    PROJECT_TEXTURES,
    PROJECT_EXPORTS,
    PROJECT_PREFERENCE_EXPORTS,
    PROJECT_SHADERS,
    PROJECT_STAGE_SETS,
    PROJECT_ANIMATION,
    PROJECT_USER_PREFERENCES,
    PROJECT_SAVED,
    PROJECT_CHECKPOINTS,
    PROJECT_EXTRACTED_IMAGES,
    PROJECT_PLUGINS,
    PROJECT_OTHER,
    PROJECT_VANTOR_LIBRARY,
    PROJECT_CUSTOM_ICONS,
    PROJECT_PRINT,
};

/// The full path of a file of that kind. An unknown kind throws std::out_of_range.
std::string resolveProjectPath(int kind, const std::string& name);
std::string tagOfKind(int kind);
/// The path is the kind's directory, or a file in it.
void setKindDirectory(int kind, const std::string& path, bool namesFile);
