#include "files/native/usage.h"

#include "base/os/system.h"
#include "packets/packets.h"
#include "packets/registry.h"
#include "packets/streams.h"

void dumpPacketUsage(const ioPacketRegistry& registry, const ioReadContext* read) {
    if (!qxOS::GetEnv("VOREL_DEBUG_HPF_PACKET_COUNT")) return;
    ioBufferedStreamOutput out;
    if (!out.openFile("hearth.hpf.packetCount")) return;
    out.printf("Packet File dump of packet usage:\n\n");
    for (int index = 0; const ioPacketType* type = registry.lookup(index); ++index) {
        if (type->getNumUsages())
            out.printf("  %4d   %6d : %s", index, type->getNumUsages(), type->getName());
        else
            out.printf("  %4d  * --> 0 : %s", index, type->getName());
        if (read && type->isUnreferenced()) out.printf(" (not referenced)");
        if (read && type->isUnresolved()) {
            out.printf(" (has unresolved ptrs)");
            read->reportUnresolvedPtrs(*type, [&](void* object, int field) {
                out.printf("\n                : unresolved ptr: 0x%08x, hint %d",
                           static_cast<unsigned>(reinterpret_cast<uintptr_t>(object)), field);
            });
        }
        out.printf("\n");
    }
}
