#include "system/projects.h"

#include <filesystem>
#include <map>
#include <stdexcept>

#include "options/values.h"

namespace fs = std::filesystem;

namespace {

/// In the order of ProjectKind.
constexpr ProjectKindInfo kKinds[] = {
    {"", "<MODELS>", false},
    {"$USER_PICS$", "<IMAGES>", false},
    {"$USER_PICS$", "<TEXTURES>", false},
    {"", "<EXPORTS>", false},
    {"Profiles", "<PREFEXPORTS>", false},
    {"", "<SHADERS>", false},
    {"", "<STAGESETS>", false},
    {"", "<ANIM>", false},
    {"$VOREL_PREFS$/Preference_Sets", "<USERPREFS>", false},
    {"_msaved", "<MSAVED>", true},
    {"_checkpoints", "<CHKPOINTS>", true},
    {"_extractedImages", "<EXTRACT_IMGS>", false},
    {"_plugins", "<PLUGINS>", false},
    {"", "", false},
    {"$RUNTIME$/Vantor/Sample Files/Vantor Player", "<VANTORLIBRARY>", true},
    {"$VOREL_PREFS$/CustomIcons", "<CUSTOM_ICONS>", false},
    {"", "<PRINT>", false},
};

ProjectDirectory& directoryOf(const std::string& tag) {
    static std::map<std::string, ProjectDirectory> directories;
    return directories[tag];
}

}  // namespace

void ProjectDirectory::setDirectory(const std::string& path) {
    const fs::path chosen = kBase / fs::path(path);
    m_chosen = chosen.lexically_normal() == "." ? fs::path() : chosen;
    if (option) option->set(m_chosen.c_str());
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

const ProjectKindInfo& projectKindInfo(int kind) {
    if (kind < 0 || kind >= int(std::size(kKinds))) throw std::out_of_range("invalid map<K, T> key");
    return kKinds[kind];
}

std::string tagOfKind(int kind) {
    return projectKindInfo(kind).tag;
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
