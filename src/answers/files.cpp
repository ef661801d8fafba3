// Who answers what native files ask.
#include "files/native/asks.h"

constinit const FileAsks fileAsks = {
    .fileMoved = notBuilt,                                // shading/, images/
    .commandType = [](const MO_Command&) { return -1; },  // not built: commands/
    .settingsOf = notBuilt,                               // commands/
    .groupOf = notBuilt,                                  // display/
};
