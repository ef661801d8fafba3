// What rendering plug-ins keep with a scene as a whole. Nothing here knows what the bytes mean.
#include "shading/plugin_data.h"

#include "files/native/order.h"
#include "files/native/registry.h"

namespace {

const hpfPacketKind pluginData("qx.ht.pluginData", [](hpfReadInterface& read) {
    std::string name;
    std::vector<char> bytes;
    read.io(name, bytes);
    if (AR_PluginData* data = AR_plugin_data()) (*data)[name].assign(bytes.begin(), bytes.end());
});

}  // namespace

void hpfStorePluginData(hpfWriteInterface& out, VO_Universe&) {
    const AR_PluginData* all = AR_plugin_data();
    if (!all) return;
    for (const auto& [name, bytes] : *all) {
        out.io.startPacket(pluginData.name, nullptr);
        out.io(name, std::vector<char>(bytes.begin(), bytes.end()));
        out.io.endPacket();
    }
}
