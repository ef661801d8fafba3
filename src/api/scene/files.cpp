// VoUniverse: reading and writing files.
#include <algorithm>
#include <cstring>
#include <optional>

#include "api/core/guards.h"
#include "base/text.h"
#include "bodies/subdiv_files.h"
#include "events/events.h"
#include "files/iges/presets.h"
#include "files/iges/store.h"
#include "files/kinds.h"
#include "files/native/entry.h"
#include "files/native/header.h"
#include "files/native/packet_file.h"
#include "files/scenes/retrieve.h"
#include "files/scenes/store.h"
#include "files/translation/dt_options.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "system/user_messages.h"
#include "universe/stages.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoUniverse.h"

// ---- Reading

VoStatusCode VoUniverse::retrieve(const char* fileName) {
    if (!isInitialized()) return api::noScene();
    DT_takeSymbols();
    if (!fileName) {
        MSG_send_pre_retrieve(nullptr);
        const bool retrieved = HPF_retrieve(nullptr, VO_getUniverse());
        MSG_send_post_retrieve();
        if (!retrieved) return kNotRetrieved;
        VO_StageAPI_setActiveWireFile(nullptr);
        return kSuccess;
    }
    if (!readSceneFileDriver(fileName)) return kNotRetrieved;
    hpfFileHeader header;
    if (readHeaderOfFile(header, fileName)) hpf_windowSize = {header.getScreenX(), header.getScreenY()};
    VO_StageAPI_setActiveWireFile(fileName);
    return kSuccess;
}

VoStatusCode VoUniverse::retrieve(const char* fileName, void (*progress)(int percent)) {
    if (!isInitialized()) return api::noScene();
    if (!fileName || !progress) return kInvalidArgument;
    addRetrieveProgressCallback(progress);
    const VoStatusCode status = retrieve(fileName);
    removeRetrieveProgressCallback(progress);
    return status;
}

// ---- Writing

namespace {

/// What is picked makes way for one node. After the store nothing is picked.
class OnlyPicked {
 public:
    explicit OnlyPicked(Dag_node* node) {
        PK_clear_picks();
        m_isPicked = PK_pick_item(ITEM_NODE, node, DAG_get_parent(node));
    }
    ~OnlyPicked() { PK_clear_picks(); }
    OnlyPicked(const OnlyPicked&) = delete;
    OnlyPicked& operator=(const OnlyPicked&) = delete;
    explicit operator bool() const { return m_isPicked; }

 private:
    bool m_isPicked;
};

bool storeAndTell(const char* fileName, StoreScope scope) {
    MSG_send_pre_store(fileName, scope == StoreScope::Active);
    const bool isStored = storeSceneDriver(fileName, scope, false);
    MSG_send_post_store(fileName);
    return isStored;
}

/// Most formats that have a number have no writer here.
VoStatusCode storeForeign(const char* fileName, StoreScope scope, int type) {
    DT_takeSymbols();
    if (type == kIgesFile) return igesExportMain(fileName, scope) ? kSuccess : kFailure;
    static constexpr int known[] = {7, 14, 17, 19, 20, 21, 22, 23, 24};
    return std::find(std::begin(known), std::end(known), type) == std::end(known) ? kInvalidArgument
                                                                                  : kFailure;
}

}  // namespace

VoStatusCode VoUniverse::importSubdiv(const char* fileName) {
    if (!fileName) return kInvalidArgument;
    if (!isInitialized()) return fail(54025);
    std::string message;
    const bool isRead = qxDMD::importSubdivFile(fileName, message);
    if (!message.empty()) api_message_puts((message + "\n").c_str());
    return isRead ? kSuccess : fail(54026);
}

VoStatusCode VoUniverse::store(const char* fileName, VoDagNode* node) {
    return store(fileName, node, false, false, kNativeFile);
}

VoStatusCode VoUniverse::store(const char* fileName, VoDagNode* node, bool bake, bool bakeInstalled,
                               VoFileType type) {
    auto* record = recordOf<Dag_node>(node);
    if (node && !record) return fail(54004);
    if (!isInitialized()) return fail(54005);
    if (!fileName) return kInvalidArgument;

    std::optional<OnlyPicked> picked;
    if (record && !picked.emplace(record)) return fail(54006);
    const StoreScope scope = record ? StoreScope::Active : StoreScope::All;
    if (type != kNativeFile) return storeForeign(fileName, scope, type);

    DT_takeSymbols();
    const VoStoreOptions before = dt_options.store;
    dt_options.store.wire_bake |= bake;
    dt_options.store.wire_bake_installed_images |= bakeInstalled;
    const bool stored = storeAndTell(fileName, scope);
    dt_options.store = before;
    if (!stored) return kFailure;
    VO_StageAPI_setActiveWireFile(fileName);
    return kSuccess;
}

VoStatusCode VoUniverse::storeActive(const char* fileName, VoFileType type) {
    if (!isInitialized()) return fail(54007);
    if (!fileName) return kInvalidArgument;
    if (type != kNativeFile) return storeForeign(fileName, StoreScope::Active, type);
    DT_takeSymbols();
    return storeAndTell(fileName, StoreScope::Active) ? kSuccess : fail(54008);
}

VoStatusCode VoUniverse::storeCurrentWindow(const char*, int, int, bool) {
    return isInitialized() ? kFailure : fail(54007);
}

// ---- Kinds of files

VoFileType VoUniverse::fileType(const char* fileName) {
    switch (detectFileKind(fileName)) {
        case kModelFile:
            return kNativeFile;
        case kFileStlText:
            return kStlFile;
        case kFilePlz:
            return kPlzFile;
        case kFileDxf:
            return kDxfFile;
        case kFileIges:
            return kIgesFile;
        default:
            return kUnknownFileType;
    }
}

VoFileType VoUniverse::fileType(const wchar_t* fileName) {
    return fileName ? fileType(qxString::IString(fileName).c_str()) : kUnknownFileType;
}

bool VoUniverse::isWireFile(const char* fileName, char version[8]) {
    hpfFileHeader header;
    if (!fileName || !version || !readHeaderOfFile(header, fileName)) return false;
    const char* text = header.getVersion() ? header.getVersion() : "";
    const size_t length = std::min<size_t>(std::strlen(text), 7);
    std::copy_n(text, length, version);
    version[length] = 0;
    return true;
}

bool VoUniverse::isOldWireFile(const char* fileName) {
    return legacyWireKind(fileName) >= 0;
}
bool VoUniverse::isOldWireFile(const wchar_t* fileName) {
    return fileName && isOldWireFile(qxString::IString(fileName).c_str());
}

const char* VoUniverse::lastWireFileRetrieved() {
    return lastRetrievedFileName().empty() ? nullptr : lastRetrievedFileName().c_str();
}
const char* VoUniverse::lastFileRetrieved() {
    return lastWireFileRetrieved();
}
const char* VoUniverse::lastFileSaved() {
    return nullptr;
}

VoStatusCode VoUniverse::wireFileWindowSize(int& width, int& height) {
    width = hpf_windowSize.x;
    height = hpf_windowSize.y;
    return kSuccess;
}

VoStatusCode VoUniverse::setWireFileWindowSize(int width, int height) {
    if (width < 1 || height < 1) return kInvalidArgument;
    hpf_windowSize = {width, height};
    return kSuccess;
}

// ---- Options

VoStatusCode VoUniverse::retrieveOptions(VoRetrieveOptions& options) {
    if (!isInitialized()) return api::noScene();
    DT_takeSymbols();
    options = dt_options.retrieve;
    options.wire_keep_unitsTolerances = false;  // not for programs
    return kSuccess;
}
VoStatusCode VoUniverse::setRetrieveOptions(const VoRetrieveOptions& options) {
    if (!isInitialized()) return api::noScene();
    return setRetrieveSettings(options) ? kSuccess : fail(54003, kInvalidArgument);
}
VoStatusCode VoUniverse::storeOptions(VoStoreOptions& options) {
    if (!isInitialized()) return api::noScene();
    ig_vendor_load();
    DT_takeSymbols();
    options = dt_options.store;
    return kSuccess;
}
VoStatusCode VoUniverse::setStoreOptions(const VoStoreOptions& options) {
    if (!isInitialized()) return api::noScene();
    return setStoreSettings(options) ? kSuccess : fail(54003, kInvalidArgument);
}
