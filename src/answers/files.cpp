// Who answers what native files ask.
#include "files/native/asks.h"

#include "commands/commands.h"

constinit const FileAsks fileAsks = {
    .fileMoved = notBuilt,  // shading/, images/
    .commandType = [](const MO_Command& command) { return int32_t{command.row.number}; },
    .settingsOf = [](MO_Command& command) { return MO_settings_alone(command); },
    .groupOf = notBuilt,  // display/
};
