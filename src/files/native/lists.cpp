/*
 * Stores a list as a packet of reference numbers and reads it back as numbers only, which
 * readItemList turns into objects for the owner.
 */
#include "files/native/lists.h"

#include "files/native/registry.h"

namespace {

void freeNumbers(hpfItemNumbers* items) {
    delete items;
}

const hpfPacketKind lists("qx.ht.alList", [](hpfReadInterface& read) {
    auto* items = new hpfItemNumbers;
    read.io.defineReference<freeNumbers>(items);
    for (size_t count = read.io.getCount(); count > 0; --count)
        items->numbers.push_back(read.io.readReferenceId());
});

}  // namespace

void writeItemListPacket(hpfWriteInterface& out, const VO_List* first) {
    // The first link identifies the list, so one already in the file isn't written twice.
    if (!first || out.io.isReferenceDefined(first)) return;
    out.io.startPacket(lists.name, first);
    out.io.writeInt(VO_ll_length(first));
    for (; first; first = first->next) out.io.writeReference(first->data);
    out.io.endPacket();
}
