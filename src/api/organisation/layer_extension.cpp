/*
 * Adds to VoLayer an export of each layer into a file of its own, queries by layer number and a
 * mark kept in layer names. exportByLayer collects the nodes of the wanted layers in one walk,
 * then for each layer picks its nodes and stores the picks under a name built from prefix and
 * layer. The picks are thus the channel to the store, and those the user had are lost. The mark is
 * a suffix, so adding or removing it is a rename.
 */
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "api/core/guards.h"
#include "api/organisation/picks.h"
#include "base/os/files.h"
#include "geometry/edits/real_reflections.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"
#include "vorel/VoLayer.h"
#include "vorel/VoLayerExt.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUniverseExt.h"

int VoLayerExt::createLayerSymmetryGeometry() {
    return MO_symm_make_real_all();
}

// ---- A file for each layer

namespace {

// Size of each text buffer a caller provides, terminator included: one per message in
// exportByLayer, and the output of getBaseFileName.
constexpr size_t kMessageSize = 1024;

// Ties a file ending to the code that the store expects.
struct ExportType {
    const char* suffix;
    int code;  ///< as VoFileType
};
// Callers choose by position, which differs from the code: 4 means jt and is stored with code 23.
// Reordering the entries would change what existing callers get.
constexpr ExportType kExportTypes[] = {{"wire", 1}, {"igs", 2}, {"catV5", 22}, {"edf", 19},  {"jt", 23},
                                       {"dxf", 7},  {"c4x", 4}, {"jamais", 5}, {"vdais", 3}, {"nx", 24}};

// The nodes still belong to the scene; only pointers to them are gathered.
struct LayerExport {
    std::string name;
    std::vector<Dag_node*> nodes;
};

/// Each layer once, in their order; a later name counts.
std::vector<LayerExport> listLayers(const VoLayer* const* layers, int count) {
    std::vector<LayerExport> all;
    // Maps a layer number to an index rather than a pointer, as the vector moves its elements when
    // it grows.
    std::unordered_map<int, size_t> places;
    for (int i = 0; i < count; ++i) {
        const char* name = layers[i] ? layers[i]->name() : nullptr;
        // Null entries and layers without a name, such as unbound wrappers, are dropped.
        if (!name) continue;
        // try_emplace leaves a known number alone. Layers 5, 3, 5 get the places 0, 1, 0, so two
        // entries arise.
        const auto [place, isNew] = places.try_emplace(layers[i]->number(), all.size());
        if (isNew) all.emplace_back();
        all[place->second].name = name;
    }
    DagEachNodeOnceWalker walk;
    // One walk serves all layers. It starts behind the world node and skips instances, so a node
    // is collected once.
    for (walk.start(DAG_get_next(VO_getWorld()), true); walk.notAtEnd(); walk.nextSkipInstances()) {
        Dag_node* node = walk.current();
        const auto place = places.find(LY_node_layer_number(node));
        // Groups themselves are left out; what lies below them is met by the walk and sorted by
        // its own layer.
        if (DAG_get_type(node) != DAG_GROUP && place != places.end())
            all[place->second].nodes.push_back(node);
    }
    return all;
}

void pickOnly(const std::vector<Dag_node*>& nodes) {
    // Old picks must go first, or they would be stored into this layer's file too.
    PK_unpick_all();
    for (Dag_node* node : nodes) PK_pick_item(ITEM_NODE, node, node->parent);
    api::announcePicks();
}

/// What went wrong; empty for a file that is written, or of which nothing is known.
std::string write(const LayerExport& layer, const std::string& path, int code, bool overwrite) {
    if (!overwrite) {
        // Without overwrite an existing file is kept and reported. A path whose state can't be
        // found out is passed over without a message, so it doesn't count as a failure.
        const auto status = VoLayerExt::verifyFileName(path.c_str(), nullptr);
        if (status == VoLayerExt::kFileKept) return "*** Did not save layer " + path + ".";
        if (status == VoLayerExt::kFileUnknown) return "";
    }
    pickOnly(layer.nodes);
    // With nothing picked there is nothing to store, and no file is made for the layer.
    if (!PK_active_list()) return "*** Warning: Empty Layer not exported: " + path + ".";
    const bool isStored = VoUniverseExt::store(path.c_str(), true, VoFileType(code)) == kSuccess;
    return isStored ? "" : "*** ERROR: Could not save layer " + path + ".";
}

}  // namespace

VoStatusCode VoLayerExt::exportByLayer(const char* directory, const char* prefix, int fileType,
                                       const VoLayer* const* layers, int layerCount, char**& messages,
                                       int& messageCount, bool overwrite) {
    // Set before any return, so the caller can read it whatever the status.
    messageCount = 0;
    if (!directory || !*directory || !prefix || !*prefix) return kInvalidArgument;
    if (!layers || !VO_getWorld()) return kSuccess;
    // Numbers outside 1 to 9 fall back to the first entry, wire, as does 0.
    const bool isKnown = fileType > 0 && fileType < static_cast<int>(std::size(kExportTypes));
    const auto& [suffix, code] = kExportTypes[isKnown ? fileType : 0];
    for (const LayerExport& layer : listLayers(layers, layerCount)) {
        // Prefix "car", layer "Doors" and type 1 give car_Doors.igs.
        std::string file = std::string(prefix) + "_" + layer.name + "." + suffix;
        std::ranges::replace(file, qxOS::Filename::separator(), '_');  // or it would lie in another folder
        const std::string message = write(layer, qxOS::Filename::join(directory, file), code, overwrite);
        if (message.empty()) continue;
        // The caller's array needs room for one message per distinct layer. Without an array the
        // messages are still counted.
        if (messages) std::snprintf(messages[messageCount], kMessageSize, "%s", message.c_str());
        ++messageCount;
    }
    // One message is enough for kFailure, even a warning about an empty layer, though other files
    // may have been written.
    return messageCount ? kFailure : kSuccess;
}

VoLayerExt::saveFileCode VoLayerExt::getFileStatus(const char* path) {
    std::error_code error;
    // The form with an error code reports trouble, such as a folder that can't be read, without
    // throwing.
    const bool exists = path && std::filesystem::exists(path, error);
    return !path || error ? kFileUnknown : exists ? kFileExists : kFileMissing;
}
VoLayerExt::saveFileCode VoLayerExt::verifyFileName(const char* path, const char*) {
    const saveFileCode status = getFileStatus(path);
    // An existing file counts as one to keep; nobody is asked, and the second argument has no
    // effect.
    return status == kFileExists ? kFileKept : status;
}

bool VoLayerExt::getBaseFileName(const char* stage, char* out) {
    if (!out) return false;
    const char* path = VoUniverse::stageWireFileName(stage);
    std::snprintf(out, kMessageSize, "%s", qxOS::Filename(path ? path : "").baseTrunk().c_str());
    // False when the name came out empty, for instance when the stage has no file name.
    return *out;
}
const char* VoLayerExt::getDirectoryName() {
    return nullptr;
}

// ---- Layers by their numbers

const unsigned int* VoLayerExt::getLayerUuid(int number) {
    const qxOS::Uuid* uuid = LY_layer_uuid(number);
    // Points into the layer's own uuid, so it must not be used after the layer is gone.
    return uuid ? uuid->get().data() : nullptr;
}
VoStatusCode VoLayerExt::getLayerUuid(int number, char* out) {
    const unsigned int* words = getLayerUuid(number);
    if (!words) return kInvalidWrapper;
    if (!out) return kInvalidArgument;
    // Four words of 8 digits, three dashes and the terminator make 36 bytes, which the caller's
    // buffer must hold. A first word of 1 is written as 00000001.
    constexpr size_t kLength = 4 * 8 + 3 + 1;
    std::snprintf(out, kLength, "%08x-%08x-%08x-%08x", words[0], words[1], words[2], words[3]);
    return kSuccess;
}
bool VoLayerExt::isConstructionLayer(int number) {
    return LY_is_current_of(number);
}
void VoLayerExt::setLayerVisible(int number) {
    // Shows the layer directly, without the performUpdate that VoLayer::setInvisible runs.
    LY_show_of(number);
}

// ---- The mark in names

namespace {

// The name is the only place where the mark is kept, so renaming a layer by other means can drop
// it.
constexpr std::string_view kMerged = "-jtmrg";

/// The name that a layer gets; none when it has that already.
std::optional<std::string> renamed(const char* name, bool isMerged) {
    // No rename when the name is in the wanted state. "Door" becomes "Door-jtmrg" when marked and
    // "Door" again when unmarked.
    if (!name || VoLayerExt::isForceMergedSymmetry(name) == isMerged) return std::nullopt;
    std::string text = name;
    if (isMerged) return text.append(kMerged);
    // Can't underflow: getting here means the name carries the mark and is longer than it.
    return text.substr(0, text.size() - kMerged.size());
}

// Goes straight to the layer record, while the overload for VoLayer uses setName and so leaves
// layer 0 alone.
void mark(MO_Layer* layer, bool isMerged) {
    if (const auto name = renamed(LY_layer_name(layer), isMerged)) LY_set_name_layer(layer, name->c_str());
}
void mark(VoLayer* layer, bool isMerged) {
    if (const auto name = renamed(layer ? layer->name() : nullptr, isMerged)) layer->setName(name->c_str());
}

}  // namespace

bool VoLayerExt::isForceMergedSymmetry(const char* name) {
    const std::string_view text = name ? name : "";
    // A name that is nothing but the suffix doesn't count as marked, since removing the mark would
    // leave it empty.
    return text.size() > kMerged.size() && text.ends_with(kMerged);
}
void VoLayerExt::forceMergedSymmetry(MO_Layer* layer) {
    mark(layer, true);
}
void VoLayerExt::forceMergedSymmetry(VoLayer* layer) {
    mark(layer, true);
}
void VoLayerExt::removeForceMergedSymmetry(MO_Layer* layer) {
    mark(layer, false);
}
void VoLayerExt::removeForceMergedSymmetry(VoLayer* layer) {
    mark(layer, false);
}
