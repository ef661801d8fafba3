#include "files/native/retrieve.h"

#include <utility>

#include "application/undo.h"
#include "events/events.h"
#include "files/native/interfaces.h"
#include "files/native/packet_file.h"
#include "system/locations.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

constexpr int kSteps = static_cast<int>(hpfRetrieveStep::ValidateShading) + 1;
constinit const hpfRetrieveStepRow* steps[kSteps] = {};

bool run(hpfRetrieveStep step, SR_WireFileAttributes& file) {
    for (const hpfRetrieveStepRow* row = steps[static_cast<int>(step)]; row; row = row->next)
        if (!row->function(file)) return false;
    return true;
}

/// Lends the scene that was read the names of the target, so that names taken for it are new there too.
class NameLoan {
 public:
    NameLoan(VO_Universe& from, VO_Universe& to) : m_from(from), m_to(to) {
        m_own = std::exchange(m_to.shaderNames, std::move(m_from.shaderNames));
    }
    ~NameLoan() { m_from.shaderNames = std::exchange(m_to.shaderNames, std::move(m_own)); }
    NameLoan(const NameLoan&) = delete;
    NameLoan& operator=(const NameLoan&) = delete;

 private:
    VO_Universe& m_from;
    VO_Universe& m_to;
    std::unique_ptr<NameSpace> m_own;
};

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

bool prepare(SR_WireFileAttributes& file) {
    VO_Universe* const current = VO_getUniverse();
    VO_Universe* const window = VO_getWindowUniverse();
    VO_setUniverse(file.read);
    VO_assignWindowUniverse(file.read);
    run(hpfRetrieveStep::PrepareAnimation, file);
    prune(file);
    const bool initialised = run(hpfRetrieveStep::InitialiseLists, file);
    VO_setUniverse(current);
    VO_assignWindowUniverse(window);
    return initialised;
}

void mergeRetrievedUniverse(hearthPacketFile& packetFile, SR_WireFileAttributes& file) {
    MSG_send_universe_created(file.read);
    {
        const NameLoan loan(*file.target, *file.read);
        file.succeeded = prepare(file);
    }
    file.succeeded = file.succeeded && steps[static_cast<int>(hpfRetrieveStep::Merge)] &&
                     run(hpfRetrieveStep::Merge, file);
    if (file.succeeded)
        run(hpfRetrieveStep::Rendering, file);
    else
        packetFile.setStatus(hpfNotMerged);

    VO_freeUniverse(&file.read, true);
}

/// All steps, around whatever reads the scene.
template <class Read>
void retrieve(hearthPacketFile& packetFile, VO_Universe* target, const std::string& name, bool keepShading,
              Read read) {
    if (!target) return packetFile.setStatus(hpfNoUniverse);
    const hpfRetrieveOptions options = hpf_retrieveOptions;
    SR_WireFileAttributes file{packetFile.header, options, nullptr, target};
    run(hpfRetrieveStep::Begin, file);
    file.read = read();
    if (file.read) mergeRetrievedUniverse(packetFile, file);
    run(hpfRetrieveStep::End, file);
    run(hpfRetrieveStep::Report, file);

    const int32_t kind = packetFile.header.getKind();
    if (file.succeeded && kind == kModelFile && options.newStage) VO_setUniverseName(target, name.c_str());
    run(hpfRetrieveStep::Refresh, file);
    MSG_send_update();
    if (!keepShading && (kind == kModelFile || kind == kVisualStateFile))
        run(hpfRetrieveStep::ValidateShading, file);
}

}  // namespace

hpfRetrieveStepRow::hpfRetrieveStepRow(hpfRetrieveStep step, Function stepFunction)
    : function(stepFunction), next(std::exchange(steps[static_cast<int>(step)], this)) {}

void retrieveAndMerge(hearthPacketFile& file, const char* fileName, VO_Universe* target, bool keepShading) {
    retrieve(file, target, fileName ? fileBaseName(fileName) : "stdin", keepShading,
             [&] { return file.readSceneStream(fileName); });
}

void retrieveSocketAndMerge(hearthPacketFile& file, qxTCP::Socket& socket, VO_Universe* target,
                            bool keepShading) {
    retrieve(file, target, "TCP Stream", keepShading, [&] { return file.readSocketStream(socket); });
}
