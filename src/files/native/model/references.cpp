// Scenes that the stored one shows.
#include <filesystem>

#include "files/native/order.h"
#include "files/native/registry.h"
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

void hpfStoreReferences(hpfWriteInterface& out, VO_Universe& universe) {
    const qxDMD::RefUniverse* shown = qxDMD::RefUniverse::find(&universe);
    if (!shown || shown->isEmpty() || out.options.activeOnly) return;
    const qxDMD::RefStored stored = qxDMD::REF_collect(*shown);
    out.io.startPacket(references.name, nullptr);
    out.io(stored);
    out.io.endPacket();
}
