// The settings of a scene's surroundings.
#include "universe/environment.h"

#include "files/native/order.h"
#include "files/native/registry.h"
#include "universe/universe.h"

// Reading and writing both pass through this one list, so its order is the layout of the packet.
template <class Io>
void fields(Io& io, EnvironmentSettings& settings) {
    io(settings.count, settings.scale, settings.offset, settings.size, settings.value,
       settings.useDefaultValue);
}

namespace {

const hpfPacketKind environment("qx.ht.environmentSettings", [](hpfReadInterface& read) {
    // The settings are read into a new object and handed over whole, so a later packet of this
    // kind replaces the earlier one and mixes nothing.
    auto settings = std::make_shared<EnvironmentSettings>();
    read.io(*settings);
    read.universe().environmentSettings = std::move(settings);
});

}  // namespace

void hpfStoreEnvironmentSettings(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.environmentSettings) return;
    VO_resetEnvironmentSettings(&universe);
    out.io.startPacket(environment.name, nullptr);
    out.io(*universe.environmentSettings);
    out.io.endPacket();
}
