#include "files/native/order.h"

#include "base/os/system.h"
#include "files/native/interfaces.h"
#include "files/native/model/active.h"
#include "files/native/packet_file.h"
#include "files/native/registry.h"
#include "packets/streams.h"
#include "universe/universe.h"

namespace {

/// What one kind of file, or a store of the active objects, leaves out.
bool isWritten(hpfStep step, const hpfWriteInterface& out, bool publishing) {
    const int32_t kind = out.file.header.getKind();
    const bool activeOnly = out.options.activeOnly;
    switch (step) {
        case hpfStep::ActiveObjects:
            return activeOnly;
        case hpfStep::UnitsTolerances:
        case hpfStep::RenderGlobals:
        case hpfStep::PlaybackParameters:
            return kind == kModelFile;
        case hpfStep::HardwareRendering:
            return kind == kModelFile || kind == kVisualStateFile;
        case hpfStep::ViewBookmarks:
        case hpfStep::ViewBookmarkGroups:
        case hpfStep::Hangers:
            return !activeOnly || publishing;
        case hpfStep::CrossSections:
        case hpfStep::PrintPreviewBookmarks:
        case hpfStep::References:
        case hpfStep::PluginData:
            return !activeOnly;
        default:
            return true;
    }
}

// A file that ends before this packet holds only a part of a scene.
const hpfPacketKind universePacket("qx.ht.universe", [](hpfReadInterface& read) {
    read.io(read.universe().state);
    read.finishUniverse();
});
}  // namespace

void hpfStoreUniverse(hpfWriteInterface& out, VO_Universe& universe) {
    out.io.startPacket(universePacket.name, &universe);
    out.io(universe.state);
    out.io.endPacket();
}

void writeUniverse(hpfWriteInterface& out, VO_Universe& universe) {
    const bool publishing = qxOS::GetEnv("VOREL_VIEW_BOOKMARK_PUBLISHING");
    for (const hpfStoreRow& row : hpfStoreRows)
        if (isWritten(row.step, out, publishing)) row.write(out, universe);
}

std::vector<const Dag_node*> hpfFindActiveBranches(VO_Universe& universe) {
    ioBufferedStreamOutput nowhere;
    ioWriteContext context(nowhere, nullptr);
    hearthPacketFile file;
    hpfWriteInterface out(context, file, {.activeOnly = true});
    for (const hpfStoreRow& row : hpfStoreRows)
        if (row.step == hpfStep::ActiveObjects) row.write(out, universe);
    const auto& tops = out.with<hpfActiveBranches>().tops;
    return {tops.begin(), tops.end()};
}
