// Who answers what native files ask.
#include "files/native/asks.h"

#include "commands/commands.h"
#include "display/canvases/shapes.h"
#include "display/views/bookmarks.h"
#include "images/image_planes.h"
#include "shading/textures/file_names.h"

namespace {

/// Of what isn't among the looks
void eachPicture(const std::function<void(std::string&)>& visit) {
    SID_each_file_name(visit);
    IMG_each_file_name(visit);
}

void fileMoved(const std::string& from, const std::string& to) {
    Ir_file_moved(from, to);
    eachPicture([&](std::string& name) {
        if (name == from) name = to;
    });
}

std::set<std::string> fileNames() {
    std::set<std::string> names = Ir_all_file_names();
    eachPicture([&](const std::string& name) { names.insert(name); });
    return names;
}

}  // namespace

constinit const FileAsks fileAsks = {
    .fileMoved = fileMoved,
    .fileNames = fileNames,
    .commandType = [](const MO_Command& command) { return int32_t{command.row.number}; },
    .settingsOf = [](MO_Command& command) { return MO_settings_alone(command); },
    .groupOf = [](const ViewBookMark& bookmark) { return bookmark.group.lock(); },
};
