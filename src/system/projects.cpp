#include "system/projects.h"

#include <filesystem>
#include <map>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

constexpr const char* kTags[] = {
    "<MODELS>",    "<IMAGES>", "<TEXTURES>",      "<EXPORTS>",      "<PREFEXPORTS>", "<SHADERS>",
    "<STAGESETS>", "<ANIM>",   "<USERPREFS>",     "<MSAVED>",       "<CHKPOINTS>",   "<EXTRACT_IMGS>",
    "<PLUGINS>",   "",         "<VANTORLIBRARY>", "<CUSTOM_ICONS>", "<PRINT>"};

const fs::path kBase = "./";

/// Kinds with the same tag share a directory.
fs::path& directoryOf(int kind) {
    static std::map<std::string, fs::path> directories;
    return directories.try_emplace(tagOfKind(kind), kBase).first->second;
}

}  // namespace

std::string tagOfKind(int kind) {
    if (kind < 0 || kind >= int(std::size(kTags))) throw std::out_of_range("invalid map<K, T> key");
    return kTags[kind];
}

std::string resolveProjectPath(int kind, const std::string& name) {
    fs::path& directory = directoryOf(kind);
    const fs::path path = name;
    if (path.has_parent_path()) directory = kBase / path.parent_path();
    return directory / path.filename();
}

void setKindDirectory(int kind, const std::string& path, bool namesFile) {
    if (namesFile)
        resolveProjectPath(kind, path);
    else
        directoryOf(kind) = kBase / path;
}
