// Pages that were set up for printing.
#include "display/views/print_previews.h"

#include "files/native/order.h"
#include "files/native/registry.h"

static const hpfPacketKind previews("qx.ht.printPreview", [](hpfReadInterface& read) {
    PrintPreview preview;
    read.io(preview);
    // The preview is read in any case; without a list to hold it, it is dropped.
    if (PrintPreviews* const list = VO_print_previews()) list->all.push_back(std::move(preview));
});

void hpfStorePrintPreviews(hpfWriteInterface& out, VO_Universe& universe) {
    const PrintPreviews* const list = PrintPreviews::of(universe);
    if (!list) return;
    // The list is const, so each preview is copied and out.io works on the copy.
    for (PrintPreview preview : list->all) {
        out.io.startPacket(previews.name, nullptr);
        out.io(preview);
        out.io.endPacket();
    }
}
