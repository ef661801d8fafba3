// VoUniverseExt: reading and writing by other roads.
#include "api/core/guards.h"
#include "base/os/sockets.h"
#include "base/text.h"
#include "display/views/unit_options.h"
#include "events/events.h"
#include "files/native/entry.h"
#include "files/native/extracted.h"
#include "files/translation/dt_options.h"
#include "universe/universe.h"
#include "vorel/VoShader.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUniverseExt.h"

VoSocketExt::VoSocketExt(int descriptor) : m_socket(new qxTCP::Socket(descriptor)) {}
VoSocketExt::~VoSocketExt() {
    delete m_socket;
}
qxTCP::Socket* VoSocketExt::socket() const {
    return m_socket;
}

// ---- Wide names

VoStatusCode VoUniverseExt::retrieve(const wchar_t* fileName) {
    return VoUniverse::retrieve(fileName ? qxString::IString(fileName).c_str() : nullptr);
}
VoStatusCode VoUniverseExt::retrieve(const wchar_t* fileName, void (*progress)(int percent)) {
    return VoUniverse::retrieve(fileName ? qxString::IString(fileName).c_str() : nullptr, progress);
}

// ---- Connections

VoStatusCode VoUniverseExt::retrieve(const VoSocketExt* connection) {
    return retrieve(connection ? connection->socket() : nullptr);
}
VoStatusCode VoUniverseExt::retrieve(qxTCP::Socket* connection) {
    if (!VoUniverse::isInitialized()) return api::noScene();
    if (!connection) return kInvalidArgument;
    DT_takeSymbols();
    MSG_send_pre_retrieve("TCP Stream");
    const bool retrieved = hpf_retrieveSocket(connection, VO_getUniverse());
    MSG_send_post_retrieve();
    return retrieved ? kSuccess : kNotRetrieved;
}

VoStatusCode VoUniverseExt::store(const VoSocketExt* connection, unsigned char scope) {
    return store(connection ? connection->socket() : nullptr, scope);
}
VoStatusCode VoUniverseExt::store(qxTCP::Socket* connection, unsigned char scope) {
    if (!connection) return kInvalidArgument;
    if (!VoUniverse::isInitialized()) return api::noScene();
    const bool activeOnly = scope == kStoreActive;
    DT_takeSymbols();
    return hpf_storeSocket(connection, activeOnly, dt_options.store.wire_bake ? 2 : 0) ? kSuccess : kFailure;
}

VoStatusCode VoUniverseExt::store(const char* fileName, bool activeOnly, VoFileType type) {
    constexpr int kLastType = 24;
    if (!fileName || type < kNativeFile || type > kLastType) return kInvalidArgument;
    return activeOnly ? VoUniverse::storeActive(fileName, type)
                      : VoUniverse::store(fileName, nullptr, false, false, type);
}

VoStatusCode VoUniverseExt::exportBakedOrientationToWire() {
    return kSuccess;
}

VoStatusCode VoUniverseExt::storeShader(const VoShader* shader, const char* fileName) {
    auto* entry = recordOf<IR_ShaderEntry>(shader);
    if (!entry || !fileName) return kInvalidArgument;
    return hpf_storeShader(entry, fileName) ? kSuccess : kFailure;
}

VoStatusCode VoUniverseExt::extractEmbeddedTextures(const char* folder) {
    if (!folder) return kInvalidArgument;
    if (!hasEmbeddedFiles()) return kFailure;
    extractFileReferences(folder);
    return hasEmbeddedFiles() ? kFailure : kSuccess;
}

VoStatusCode VoUniverseExt::VoUpdateConstructionOptions() {
    MO_take_construction_options();
    return kSuccess;
}
