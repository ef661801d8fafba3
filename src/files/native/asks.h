// What native files ask of the rooms whose objects they hold. The answers stand in src/answers/files.cpp.
#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "base/question.h"

struct CommandList;
struct MO_Command;
class ViewBookMark;
class ViewBookMarkGroup;

struct FileAsks {
    /// A file that came with a scene has a place of its own now: objects that hold its name take the new one.
    Question<void(const std::string& from, const std::string& to)> fileMoved;
    /// All that objects of the current scene hold.
    Question<std::set<std::string>()> fileNames;

    Question<int32_t(const MO_Command& command)> commandType;
    /// A list with a command that has the same settings, and no inputs or results. Null for kinds without settings.
    Question<std::shared_ptr<CommandList>(MO_Command& command)> settingsOf;
    Question<std::shared_ptr<ViewBookMarkGroup>(const ViewBookMark& bookmark)> groupOf;
};
extern const FileAsks fileAsks;
