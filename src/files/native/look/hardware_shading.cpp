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

void hpfStoreHardwareShading(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.hardwareShading) return;
    out.io.startPacket(hardwareShading.name, nullptr);
    out.io(*universe.hardwareShading);
    out.io.endPacket();
}
