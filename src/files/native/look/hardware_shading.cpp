// How the scene's windows are shaded.
#include "display/views/hardware_shading.h"

#include "files/native/order.h"
#include "files/native/registry.h"
#include "universe/universe.h"

static const hpfPacketKind hardwareShading("qx.ht.hardwareRenderGlobals", [](hpfReadInterface& read) {
    auto options = std::make_shared<HardwareShadeOptions>();
    read.io(*options);
    if (read.options.renderGlobals) read.universe().hardwareShading = std::move(options);
});

/// A scene that was never shaded has the usual options: whoever reads it gets those.
void hpfStoreHardwareShading(hpfWriteInterface& out, VO_Universe& universe) {
    const HardwareShadeOptions usual;
    out.io.startPacket(hardwareShading.name, nullptr);
    out.io(universe.hardwareShading ? *universe.hardwareShading : usual);
    out.io.endPacket();
}
