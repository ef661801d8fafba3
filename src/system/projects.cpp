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

ProjectDirectory& directoryOf(const std::string& tag) {
    static std::map<std::string, ProjectDirectory> directories;
    return directories[tag];
}

}  // namespace

void ProjectDirectory::setDirectory(const std::string& path) {
    const fs::path chosen = kBase / fs::path(path);
    m_chosen = chosen.lexically_normal() == "." ? fs::path() : chosen;
}

void ProjectPath::setFilePart(const std::string& name) {
    const fs::path path = name;
    if (path.has_parent_path()) m_directory->setDirectory(path.parent_path());
    m_filePart = path.filename();
}

std::string ProjectPath::fullPath() const {
    return fs::path(m_directory->path()) / m_filePart;
}

std::string ProjectPath::directoryPath() const {
    return fs::path(m_directory->path()) / "";
}

std::string tagOfKind(int kind) {
    if (kind < 0 || kind >= int(std::size(kTags))) throw std::out_of_range("invalid map<K, T> key");
    return kTags[kind];
}

ProjectPath projectPathFor(int kind, const std::string& name) {
    return projectPathForTag(tagOfKind(kind), name);
}

ProjectPath projectPathForTag(const std::string& tag, const std::string& name) {
    ProjectPath path(directoryOf(tag));
    path.setFilePart(name);
    return path;
}

std::string resolveProjectPath(int kind, const std::string& name) {
    return projectPathFor(kind, name).fullPath();
}

void setKindDirectory(int kind, const std::string& path, bool namesFile) {
    if (namesFile)
        projectPathFor(kind, path);
    else
        directoryOf(tagOfKind(kind)).setDirectory(path);
}
