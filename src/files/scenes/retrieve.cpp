#include "files/scenes/retrieve.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "application/redraw.h"
#include "application/undo.h"
#include "base/os/files.h"
#include "base/os/system.h"
#include "base/report.h"
#include "events/events.h"
#include "files/iges/reading/retrieve.h"
#include "files/kinds.h"
#include "files/native/entry.h"
#include "files/native/header.h"
#include "files/native/interfaces.h"
#include "files/native/packet_file.h"
#include "files/translation/dt_options.h"
#include "scene/sets/sets.h"
#include "system/locations.h"
#include "system/processes.h"
#include "system/user_messages.h"
#include "universe/stages.h"
#include "universe/universe.h"
#include "vorel/VoUniverseExt.h"

// ---- Progress

namespace {

struct {
    std::vector<RetrieveProgressFunction> functions;
    int64_t total = 0;
    int64_t done = 0;
} progress;

}  // namespace

void addRetrieveProgressCallback(RetrieveProgressFunction function) {
    progress.functions.push_back(function);
}
void removeRetrieveProgressCallback(RetrieveProgressFunction function) {
    const auto place = std::find(progress.functions.begin(), progress.functions.end(), function);
    if (place != progress.functions.end()) progress.functions.erase(place);
}
void setRetrieveProgressTotal(int64_t total) {
    progress.total = total;
    progress.done = 0;
}
void advanceRetrieveProgress(int64_t count) {
    progress.done += count;
    for (const auto function : std::vector(progress.functions)) function(retrieveProgressPercent());
}
void resetRetrieveProgress() {
    setRetrieveProgressTotal(0);
}

int retrieveProgressPercent() {
    if (progress.total < 1) return 0;
    return int(std::min(100.0, double(progress.done) * 100 / double(progress.total)));
}

// ---- What others do around a retrieve

void VO_listenToRetrieves() {
    MSG_connect_pre_retrieve([](int, const char*) { redraw_disable(); });
    MSG_connect_post_retrieve([](int) {
        redraw_enable();
        for (Set* set = ST_firstSet(); set; set = ST_nextSet(set))
            if (ST_memberCount(set)) MSG_send_sel_set_modified_content(set);
    });
}

// ---- Files of the old format

namespace {

std::string converterFolder;
std::string lastRetrieved;

/// A file that goes with the end of its use.
class TemporaryFile {
 public:
    explicit TemporaryFile(const std::string& suffix = {}) : m_made(qxOS::CreateTemporaryFileName()) {
        if (!m_made.empty()) name = m_made + suffix;
    }
    ~TemporaryFile() {
        for (const std::string& file : {m_made, name})
            if (!file.empty()) std::remove(file.c_str());
    }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    std::string name;  ///< empty when there is no place for one

 private:
    std::string m_made;
};

std::string converterProgram() {
    std::string folder = converterFolder;
    if (folder.empty()) qxOS::GetEnv("LEGACY_WIRE_CONVERTER_LOCATION", folder);
    if (!folder.empty()) return qxOS::Filename::join(folder, "brevin.exe");
    rptError("Cannot retrieve 9.7 or earlier Wire files, please see documentation \n");
    rptError("for information on setting LEGACY_WIRE_CONVERTER_LOCATION environment variable\n");
    return {};
}

bool convertLegacySceneFile(const std::string& fileName, VO_Universe* target) {
    const TemporaryFile converted(".wire");
    if (converted.name.empty()) return false;
    const std::string program = converterProgram();
    const pid_t child = program.empty() ? -1 : spawnProcess(program, {"-b", fileName, converted.name});
    if (child > 0) waitForEnd(child);  // the file counts: the program has warnings for exit codes
    if (isPlainFilePath(converted.name)) return HPF_retrieve(converted.name.c_str(), target);
    rptError("Legacy Translation to new format failed\n");
    rptError("Is your temp directory %s full?\n", qxOS::GetTemporaryDirectory().c_str());
    rptError("Do you have the executable %s on your system?\n", program.c_str());
    return false;
}

}  // namespace

void setLegacyTranslatorPath(const char* folder) {
    converterFolder = folder ? folder : "";
}

// ---- The driver

namespace {

bool isLegacy(int kind) {
    return kind >= kFileFirstLegacy && kind <= kFileLastLegacy;
}
bool isNative(int kind) {
    return kind >= kModelFile && kind <= kPresetFile;
}

/// Switches an option on for the time of a read.
class Kept {
 public:
    explicit Kept(bool& option, bool on) : m_option(option), m_before(option) { option = option || on; }
    ~Kept() { m_option = m_before; }
    Kept(const Kept&) = delete;
    Kept& operator=(const Kept&) = delete;

 private:
    bool& m_option;
    const bool m_before;
};

bool read(const std::string& path, const char* fileName, int kind) {
    const char* name = fileBaseName(fileName);
    const char* kindName = isLegacy(kind) ? legacyKindName(kind) : nativeKindName(kind);
    if (isLegacy(kind)) {
        api_status_printf("Loading legacy %s file \"%s\", please wait...", kindName, name);
        if (!convertLegacySceneFile(path, VO_getUniverse())) {
            api_prompt_printf("%s legacy wire file not retrieved.", kindName);
            return false;
        }
    } else if (kind == kFileIges) {
        api_status_printf("Retrieving IGES file...");
        if (!igesImportMain(path, VO_getUniverse(), path != fileName)) return false;
        if (hpf_retrieveOptions.newStage) VO_setUniverseName(VO_getUniverse(), name);
        lastRetrieved = path;
        return true;
    } else {
        if (!isNative(kind)) {
            hpf_reportUnread(fileName, hpfBadHeader);
            return false;
        }
        api_status_printf("Retrieving %s file \"%s\"...", kindName, name);
        const Kept background(hpf_retrieveOptions.background,
                              kind == kEnvironmentFile || kind == kVisualStateFile);
        if (!HPF_retrieve(path.c_str(), VO_getUniverse())) return false;
    }
    api_prompt_printf("%s file retrieved successfully.", kindName);
    lastRetrieved = path;
    return true;
}

}  // namespace

const std::string& lastRetrievedFileName() {
    return lastRetrieved;
}

bool readSceneFileDriver(const char* fileName) {
    if (!fileName) return false;
    std::string path = fileName;
    std::optional<TemporaryFile> copy;
    if (!qxOS::URL(fileName).isLocalFile()) {
        copy.emplace("." + qxOS::Filename(fileName).baseSuffix());
        if (!qxOS::CopyFileTo(path, copy->name)) path = copy->name;
    }
    DT_setImportFlag(false);
    DT_warningInfo = kNothingLeftOut;
    const int32_t kind = detectFileKind(path.c_str());
    if (kind < 0 || (kind >= kFileFirstVersioned && kind <= kFileLastVersioned)) {
        hpf_reportUnread(fileName, kind == kFileUnreadable ? hpfNotOpened : hpfBadHeader);
        return false;
    }

    const qxHearthBase::RecordsStay stay;  // programs that hear of it may delete any stage
    MSG_send_pre_retrieve(fileName);
    const bool isScene = kind == 0 || kind == kModelFile || kind == kFileIges;
    const VO_Universe* const before = VO_getUniverse();
    VO_Universe* fresh = nullptr;
    if (hpf_retrieveOptions.newStage && isScene) {
        VO_createUniverse(false);
        fresh = VO_getUniverse();
    }
    VO_Universe* window = VO_getWindowUniverse();
    VO_setWindowUniverse(VO_getUniverse());
    const bool retrieved = read(path, fileName, kind);
    if (VO_isListed(window)) VO_assignWindowUniverse(window);
    if (fresh && !retrieved) {
        VO_deleteUniverse(&fresh);
        if (VO_isListed(before)) VO_StageAPI_setActive(before->name.c_str());
    }
    MSG_send_post_retrieve();
    return retrieved;
}
