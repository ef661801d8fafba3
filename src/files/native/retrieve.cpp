#include "files/native/retrieve.h"

#include <utility>

#include "application/undo.h"
#include "events/events.h"
#include "files/native/interfaces.h"
#include "files/native/messages.h"
#include "files/native/packet_file.h"
#include "references/importing.h"
#include "references/whereabouts.h"
#include "system/locations.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

bool run(hpfRetrieveStep step, SR_WireFileAttributes& file) {
    for (const hpfRetrieveRow& row : hpfRetrieveRows)
        if (row.step == step && !row.run(file)) return false;
    return true;
}

void prune(SR_WireFileAttributes& file) {
    const hpfRetrieveOptions& options = file.options;
    const std::pair<bool, hpfRetrieveStep> kept[] = {
        {options.windows, hpfRetrieveStep::PruneWindows},
        {options.cameras, hpfRetrieveStep::PruneCameras},
        {options.animation, hpfRetrieveStep::PruneAnimation},
        {options.lights, hpfRetrieveStep::PruneLights},
        {options.shaders, hpfRetrieveStep::PruneShaders},
        {options.background || file.header.getKind() == kTextureFile, hpfRetrieveStep::PruneEnvironment},
        {options.layers, hpfRetrieveStep::PruneLayers},
        {options.bookmarks, hpfRetrieveStep::PruneBookmarks}};
    for (const auto& [keep, step] : kept)
        if (!keep) run(step, file);
}

/// What the user is told when a step of the preparation fails. The others can't fail, or tell more themselves.
int32_t messageOf(hpfRetrieveStep step) {
    switch (step) {
        case hpfRetrieveStep::PrepareShaders:
            return SR_SHADERS_FAILED;
        case hpfRetrieveStep::PrepareWindows:
            return SR_WINDOWS_FAILED;
        case hpfRetrieveStep::PrepareCameras:
            return SR_CAMERAS_FAILED;
        case hpfRetrieveStep::PrepareEnvironment:
            return SR_ENVIRONMENT_FAILED;
        case hpfRetrieveStep::PrepareNodes:
        case hpfRetrieveStep::PrepareBlendNetwork:
        case hpfRetrieveStep::ReplaceOldGeometry:
            return SR_MODEL_FAILED;
        case hpfRetrieveStep::PrepareLights:
            return SR_LIGHTS_FAILED;
        case hpfRetrieveStep::PrepareSets:
            return SR_SETS_FAILED;
        case hpfRetrieveStep::PrepareImagePlanes:
            return SR_IMAGE_PLANES_FAILED;
        case hpfRetrieveStep::PrepareAnimation:
            return SR_ANIMATION_FAILED;
        default:
            return 0;
    }
}

bool initRetrievedLists(SR_WireFileAttributes& file) {
    constexpr auto kFirst = static_cast<int>(hpfRetrieveStep::PrepareShaders);
    constexpr auto kLast = static_cast<int>(hpfRetrieveStep::ReplaceOldGeometry);
    for (int i = kFirst; i <= kLast; ++i) {
        const auto step = static_cast<hpfRetrieveStep>(i);
        if (run(step, file)) continue;
        if (const int32_t message = messageOf(step)) postStoreRetrieveMessage(message, SR_ERROR);
        return false;
    }
    return true;
}

bool prepare(SR_WireFileAttributes& file) {
    VO_Universe* const current = VO_getUniverse();
    VO_Universe* const window = VO_getWindowUniverse();
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Silence silence;
    VO_setUniverse(file.read);
    VO_assignWindowUniverse(file.read);
    prune(file);
    const bool isPrepared = initRetrievedLists(file);
    VO_setUniverse(current);
    VO_assignWindowUniverse(window);
    return isPrepared;
}

void mergeRetrievedUniverse(hearthPacketFile& packetFile, SR_WireFileAttributes& file) {
    MSG_send_universe_created(file.read);
    file.succeeded = prepare(file) && run(hpfRetrieveStep::Merge, file);
    if (file.succeeded)
        run(hpfRetrieveStep::Rendering, file);
    else
        packetFile.setStatus(hpfNotMerged);

    const qxHearthBase::Unrecorded unrecorded;  // what was read is in no history
    VO_Universe* const read = file.read;
    MSG_send_universe_pre_delete(read);
    {
        const nesting::Silence
            silence;  // but programs that count scenes hear of its end, as of its beginning
        VO_freeUniverse(&file.read, false);
    }
    MSG_send_universe_deleted(read);  // its record stays until the messages are out
}

/// Scenes that this one shows may have changed since: it has to be read again then, with what they are now. That can't be done
/// while it is being read.
bool renewWhatItShows(VO_Universe*& read) {
    const std::vector<std::string> changed = qxDMD::REF_changed_scenes(*read);
    if (changed.empty()) return false;
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Silence silence;
    VO_freeUniverse(&read, false);  // it holds their data
    qxDMD::REF_renew_data(changed);
    return true;
}

int scenesComing = 0;

struct Coming {
    Coming() { ++scenesComing; }
    ~Coming() { --scenesComing; }
    Coming(const Coming&) = delete;
    Coming& operator=(const Coming&) = delete;
};

/// All steps, around whatever reads the scene. A stream can be read once only.
template <class Read>
void retrieve(hearthPacketFile& packetFile, VO_Universe* target, const std::string& name, bool keepShading,
              bool isStream, Read read) {
    if (!target) return packetFile.setStatus(hpfNoUniverse);
    const hpfRetrieveOptions options = hpf_retrieveOptions;
    SR_WireFileAttributes file{packetFile.header, options, nullptr, target};
    {
        const nesting::Postponed messages;  // programs may delete at once what came, or the whole stage
        const Coming coming;
        run(hpfRetrieveStep::Begin, file);
        file.read = read();
        if (file.read && !isStream && renewWhatItShows(file.read)) {
            run(hpfRetrieveStep::Begin, file);
            file.read = read();
        }
        if (file.read) mergeRetrievedUniverse(packetFile, file);
        run(hpfRetrieveStep::End, file);
        reportStoreRetrieveMessages(file.succeeded ? SR_NOTE | SR_WARNING : SR_ERROR);
        clearStoreRetrieveMessages();
        if (file.succeeded && packetFile.header.getKind() == kModelFile && options.newStage)
            VO_setUniverseName(target, name.c_str());
    }
    MSG_send_update();
    const int32_t kind = packetFile.header.getKind();
    if (!keepShading && (kind == kModelFile || kind == kVisualStateFile))
        run(hpfRetrieveStep::ValidateShading, file);
}

}  // namespace

bool SR_isReading() {
    return scenesComing > 0;
}

SR_OwnScene::SR_OwnScene(hearthPacketFile& packetFile, const std::function<VO_Universe*()>& read) {
    const Coming coming;
    // All of it, whatever the user leaves out of retrieves.
    const hpfRetrieveOptions own, users = std::exchange(hpf_retrieveOptions, own);
    SR_WireFileAttributes file{packetFile.header, own, nullptr, VO_getUniverse()};
    run(hpfRetrieveStep::Begin, file);
    universe = file.read = read();
    tolerances = SR_tolerancesRead();
    const bool isReady = file.read && prepare(file);
    run(hpfRetrieveStep::End, file);  // which takes nothing over from a retrieve that didn't succeed
    hpf_retrieveOptions = users;
    if (isReady || !universe) return;
    packetFile.setStatus(hpfNotMerged);
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Silence silence;
    VO_freeUniverse(&universe, false);
}

SR_OwnScene::~SR_OwnScene() {
    const qxHearthBase::Unrecorded unrecorded;
    const nesting::Silence silence;
    VO_freeUniverse(&universe, false);
}

void retrieveAndMerge(hearthPacketFile& file, const char* fileName, VO_Universe* target, bool keepShading) {
    const qxDMD::RefOutermostScene outermost(fileName ? fileName : "");
    retrieve(file, target, fileName ? fileBaseName(fileName) : "stdin", keepShading, !fileName,
             [&] { return file.readSceneStream(fileName); });
}

void retrieveSocketAndMerge(hearthPacketFile& file, qxTCP::Socket& socket, VO_Universe* target,
                            bool keepShading) {
    retrieve(file, target, "TCP Stream", keepShading, true, [&] { return file.readSocketStream(socket); });
}
