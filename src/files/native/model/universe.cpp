// What hangs on the scene as a whole.
#include "universe/universe.h"

#include "files/native/model/hangers.h"
#include "files/native/order.h"
#include "files/native/registry.h"

namespace {

const hpfPacketKind hangers("qx.ht.universe.hangers",
                            [](hpfReadInterface& read) { readHangers(read, read.universe().hangers); });

}  // namespace

void hpfStoreSceneHangers(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.hangers) return;
    out.io.startPacket(hangers.name, nullptr);
    writeHangers(out, universe.hangers);
    out.io.endPacket();
}
