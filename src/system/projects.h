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

/// What is known of a kind beforehand.
struct ProjectKindInfo {
    const char* folder;  ///< the usual one in a project; a word between dollar signs stands for a location
    const char* tag;     ///< kinds with the same tag share a directory
    bool isProgramsOwn;  ///< the program puts files there, not the user
};
/// An unknown kind throws std::out_of_range.
const ProjectKindInfo& projectKindInfo(int kind);

class TuiStringSymbol;

/// Where files of a kind lie: "./" until a request names another directory.
class ProjectDirectory {
 public:
    /// The option that remembers the choice, when there is one. It has to outlive the directory.
    TuiStringSymbol* option = nullptr;

    std::string path() const { return m_chosen.empty() ? kBase : m_chosen; }
    /// A relative path counts from the base, not from the directory chosen before. The base takes the choice back.
    void setDirectory(const std::string& path);

 private:
    static constexpr const char* kBase = "./";
    std::string m_chosen;
};

/// One file of a kind: its name, and the directory that all of the kind share.
class ProjectPath {
 public:
    explicit ProjectPath(ProjectDirectory& directory) : m_directory(&directory) {}

    /// A directory part of the name becomes the directory. An empty name leaves it.
    void setFilePart(const std::string& name);
    std::string fullPath() const;
    std::string directoryPath() const;

 private:
    ProjectDirectory* m_directory;
    std::string m_filePart;
};

// An unknown kind throws here as well.
std::string tagOfKind(int kind);
ProjectPath projectPathFor(int kind, const std::string& name);
ProjectPath projectPathForTag(const std::string& tag, const std::string& name);

/// The full path of a file of that kind.
std::string resolveProjectPath(int kind, const std::string& name);
/// The path is the kind's directory, or a file in it.
void setKindDirectory(int kind, const std::string& path, bool namesFile);
