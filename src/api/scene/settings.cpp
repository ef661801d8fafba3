// VoUniverseExt: how files are read and written, and windows.
#include <algorithm>
#include <cstdio>
#include <string_view>

#include "display/views/windows.h"
#include "files/iges/presets.h"
#include "files/native/interfaces.h"
#include "files/scenes/retrieve.h"
#include "files/translation/dt_options.h"
#include "files/translation/text.h"
#include "shading/render_options.h"
#include "system/locations.h"
#include "vorel/VoUniverseExt.h"

// Exposes the options for reading, writing and rendering files, along with a few helpers for
// colour tables, text and windows. The setters write to shared global options, so a change holds
// for all later users of them, and the two getters hand out pointers to those same globals and not
// copies.
DataTransfer_opt* VoUniverseExt::vorelDtOptions() {
    return &dt_options;
}
AR_RenderOptions* VoUniverseExt::vorelRenderOptions() {
    return &Render_opt;
}

VoStatusCode VoUniverseExt::setDTRenderGlobalFlag(bool on) {
    // The flag lives in two option sets, and both are set here so that they agree.
    dt_options.retrieve.render_global_flag = hpf_retrieveOptions.renderGlobals = on;
    return kSuccess;
}
VoStatusCode VoUniverseExt::setEmbeddedTexturesFlag(bool on) {
    DT_takeSymbols();
    dt_options.store.wire_bake = on;
    // Publishing comes last so that it includes the new flag.
    publishDataTransferOptions();
    return kSuccess;
}
VoStatusCode VoUniverseExt::setDTIgesFileExtensionName(const char* extension) {
    static constexpr std::string_view kKnown[] = {"", ".iges", ".igs", ".ige", ".IGES", ".IGS", ".IGE"};
    const std::string_view wanted = extension ? extension : "";
    // Null stands for no extension and is accepted, while an explicit empty string is refused.
    // Case counts: .igs and .IGS pass, .Igs does not.
    if (!std::ranges::count(kKnown, wanted) || (extension && wanted.empty())) return kFailure;
    ig_vendor_load();  // or its choice would take the place of this one later on
    dt_options.iges.extension = wanted;
    return kSuccess;
}
VoStatusCode VoUniverseExt::setLegacyTranslatorPath(const char* folder) {
    ::setLegacyTranslatorPath(folder);
    return kSuccess;
}
VoDTInfoWarnings VoUniverseExt::getDTWarningInfo() {
    return static_cast<VoDTInfoWarnings>(DT_warningInfo);
}

// On success the caller owns an array of 256 numbers and must free it with delete[]. If neither
// the preferences nor the resources have the file, colours is left untouched.
VoStatusCode VoUniverseExt::readCATIAdclsFile(const char* fileName, int*& colours) {
    constexpr int kLayers = 256, kColours = 125, kLineRoom = 100;
    if (!fileName) fileName = "CATINSTD.dcls";
    FILE* file = openPrefsFile("Colors", fileName, "r");
    if (!file) file = openResourceFile(fileName);
    if (!file) return kFailure;
    colours = new int[kLayers];
    // Layers that the file does not name, and index 0, keep colour 1.
    std::fill_n(colours, kLayers, 1);
    char line[kLineRoom];
    int layer = 0, colour = 0;
    // Ends with the file, or as soon as a line has named layer 255, the last index.
    while (layer != kLayers - 1 && std::fgets(line, sizeof line, file)) {
        if (std::sscanf(line, "CATINSTD.COLOR_LAYER(%d) = %d;", &layer, &colour) != 2) continue;
        // A line for layer 12 with colour 40 sets colours[12] to 40. Layer 256 would fall outside
        // the array and is skipped, as is colour 126.
        if (layer >= 1 && layer < kLayers && colour >= 1 && colour <= kColours) colours[layer] = colour;
    }
    std::fclose(file);
    return kSuccess;
}

VoStatusCode VoUniverseExt::formatText(const char* text, const char* format, int width, int maxLines,
                                       void* first, void* second,
                                       void (*use)(void*, void*, const char*, const char*)) {
    if (!text || !use) return kInvalidArgument;
    const bool all = DT_formatText(text, width, maxLines, [&](std::string_view line) {
        // The string lives only for this call, so use must copy the text if it wants to keep it.
        use(first, second, format, std::string(line).c_str());
    });
    return all ? kSuccess : kFailure;
}

VoStatusCode VoUniverseExt::setTopWindowVisibleAndOpened() {
    const Winlayer* layer = WIN_find_by_view_type(WIN_MAIN_LAYER);
    if (!layer || layer->windows.empty()) return kFailure;
    uint32_t& flags = layer->windows.front()->flags;
    // flags is a reference, so this changes the front window itself; its other bits survive.
    flags = (flags | WIN_SHOWN) & ~static_cast<uint32_t>(WIN_NOT_YET_SHOWN);
    return kSuccess;
}
