// Scenes that the stored one shows.
#include <filesystem>

#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"
#include "files/native/scene_file.h"
#include "references/stored.h"

namespace {

const hpfPacketKind references("qx.ht.references", [](hpfReadInterface& read) {
    qxDMD::RefStored stored;
    read.io(stored);
    if (!qxDMD::RefUniverse::current()->filesets.empty()) return;  // one packet is all that a scene has
    std::error_code failed;
    const std::filesystem::path file =
        read.fileName.empty() ? "" : std::filesystem::absolute(read.fileName, failed);
    qxDMD::REF_bring_back(stored, file.parent_path());
});

}  // namespace

bool SR_prepareReferences(SR_WireFileAttributes&) {
    qxDMD::REF_renumber_bookmarks();
    return true;
}

void hpfStoreReferences(hpfWriteInterface& out, VO_Universe& universe) {
    qxDMD::RefUniverse* shown = qxDMD::RefUniverse::find(&universe);
    const bool isWanted = shown && (!shown->isEmpty() || shown->filesets.size() > 1);
    if (!isWanted || out.options.activeOnly) return;
    qxDMD::RefStored stored = qxDMD::REF_collect(*shown);
    stored.folder = std::filesystem::path(hpfSceneFile()).parent_path();
    shown->numbers.clear();
    for (const qxDMD::RefFileset* fileset : shown->filesets)
        for (const qxDMD::RefFile* file = fileset->first; file; file = nextFile(file))
            shown->numbers.emplace(file, static_cast<int32_t>(shown->numbers.size()));
    out.io.startPacket(references.name, shown);
    out.io(stored);
    out.io.endPacket();
}
