// Who answers what native files ask.
#include "files/native/asks.h"

#include "commands/commands.h"
#include "display/views/bookmarks.h"
#include "shading/textures/file_names.h"

constinit const FileAsks fileAsks = {
    .fileMoved = Ir_file_moved,
    .fileNames = Ir_all_file_names,
    .commandType = [](const MO_Command& command) { return int32_t{command.row.number}; },
    .settingsOf = [](MO_Command& command) { return MO_settings_alone(command); },
    .groupOf = [](const ViewBookMark& bookmark) { return bookmark.group.lock(); },
};
