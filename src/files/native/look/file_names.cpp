/*
 * Pairs each file name in a shader entry with the place where that file is found. writeFilesOf
 * puts the plain name and its place into a packet; the packet's reader gathers the pairs in
 * FilesRead, and findFilesOf then swaps the places into the entry's names. So the packets must
 * have been read before findFilesOf runs.
 */
#include "files/native/look/file_names.h"

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "files/native/embedded.h"
#include "files/native/registry.h"
#include "shading/textures/file_names.h"

namespace {

struct FilesWritten {
    explicit FilesWritten(hpfWriteInterface&) {}
    std::unordered_set<std::string> names;
};
struct FilesRead {
    explicit FilesRead(hpfReadInterface&) {}
    std::unordered_map<std::string, std::string> places;  ///< by the names in the records
};

const hpfPacketKind files("qx.ht.lookFile", [](hpfReadInterface& read) {
    std::string name;
    read.io(name);
    read.with<FilesRead>().places[name] = readFileName(read);
});

}  // namespace

void writeFilesOf(hpfWriteInterface& out, const IR_ShaderEntry& entry) {
    Ir_each_file_name(&entry, [&](const std::string& name) {
        // insert tells whether the name is new, so entries that share an image cause one packet.
        if (!out.with<FilesWritten>().names.insert(name).second) return;
        out.io.startPacket(files.name, nullptr);
        out.io(name);
        writeFileName(out, name);
        out.io.endPacket();
    });
}

void findFilesOf(hpfReadInterface& read, const IR_ShaderEntry& entry) {
    const auto& places = read.with<FilesRead>().places;
    Ir_each_file_name(&entry, [&](std::string& name) {
        // Names without a packet stay as they were read.
        if (const auto place = places.find(name); place != places.end()) name = place->second;
    });
}
