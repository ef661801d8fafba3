// How pictures are to be rendered. The options are the session's, so those of a file count only when all of it has joined.
#include "shading/render_options.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "files/native/order.h"
#include "files/native/packet_file.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"

namespace {

std::optional<AR_RenderOptions> optionsRead;

const hpfPacketKind renderOptions("qx.ht.renderOptions", [](hpfReadInterface& read) {
    AR_RenderOptions options;
    read.io(options);
    for (AR_RenderQuality& quality : options.qualities)
        quality.samplesMin = std::min(quality.samplesMin, quality.samplesMax);
    if (read.options.renderGlobals && read.file.header.getKind() == kModelFile) optionsRead = options;
});

}  // namespace

void hpfStoreRenderOptions(hpfWriteInterface& out, VO_Universe&) {
    out.io.startPacket(renderOptions.name, nullptr);
    out.io(Render_opt);
    out.io.endPacket();
}

bool SR_forgetRenderOptionsRead(SR_WireFileAttributes&) {
    optionsRead.reset();
    return true;
}

bool SR_applyRenderOptionsRead(SR_WireFileAttributes&) {
    if (const auto options = std::exchange(optionsRead, std::nullopt)) Render_opt = *options;
    return true;
}
