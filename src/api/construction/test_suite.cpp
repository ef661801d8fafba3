#include "vorel/VoTestSuite.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "commands/commands.h"
#include "commands/history.h"
#include "events/events.h"
#include "files/native/entry.h"
#include "nurbs/curves/queries.h"
#include "scene/shapes/geometry.h"
#include "system/locations.h"
#include "universe/universe.h"
#include "vorel/VoPrint.h"

namespace {

namespace fs = std::filesystem;

// ---- What is told

std::unique_ptr<FILE, int (*)(FILE*)> logFile(nullptr, std::fclose);

constexpr unsigned kLine = 1U << kStandardOutput;
constexpr unsigned kMainLine = kLine | 1U << kPromptLine;

[[gnu::format(printf, 2, 3)]] void tell(unsigned where, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    if (logFile) {
        va_list own;
        va_copy(own, arguments);
        std::vfprintf(logFile.get(), format, own);
        va_end(own);
    }
    VoVprintf(where, format, arguments);
    va_end(arguments);
}

void openLog(const char* folder) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char stamp[32];
    std::strftime(stamp, sizeof stamp, "_%Y%m%d_%H%M%S", &local);
    const std::string path = fs::path(folder ? folder : "") / (userName() + stamp + ".log");
    logFile.reset(std::fopen(path.c_str(), "w"));
    if (!logFile) tell(kMainLine, "Logfile could not be opened for writing: %s\n", path.c_str());
}

const char* nameOf(eTestScope scope) {
    switch (scope) {
        case kAllHistory:
            return "All History";
        case kOnlySquareHistory:
            return "Only Square History";
        case kOnlyRailHistory:
            return "Only Rail History";
    }
    return "Invalid value set";
}

// ---- One file

bool isMeant(const MO_Command& command, eTestScope scope) {
    constexpr int kSquare = 18, kRail = 38;
    return scope == kAllHistory || (scope == kOnlySquareHistory && command.row.number == kSquare) ||
           (scope == kOnlyRailHistory && command.row.number == kRail);
}

/// A file's scene for itself. It is current until another one is.
class Scene {
 public:
    explicit Scene(const char* file)
        : m_universe(VO_createUniverse_nostage()), isRead(HPF_retrieve(file, m_universe)) {}
    ~Scene() { VO_freeUniverse(&m_universe, false); }
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;

    /// False without any command of the scope.
    bool rebuild(eTestScope scope) {
        VO_changeUniverse(m_universe);
        bool hasAny = false;
        for (MO_Command* command : MO_commands())
            if (isMeant(*command, scope)) MO_cmd_modified(command), hasAny = true;
        if (hasAny) MSG_send_update();
        return hasAny;
    }

    struct Shape {
        std::string name;
        const zq_ob* geometry;
        bool isFailed;  ///< its command couldn't make it
        uint32_t type;
        bool hasChild, hasNext;
        bool isPlacedAs(const Shape& other) const {
            return type == other.type && hasChild == other.hasChild && hasNext == other.hasNext;
        }
    };
    std::vector<Shape> shapes() const {
        VO_changeUniverse(m_universe);
        std::vector<Shape> all;
        DAG_for_each_behind(VO_getWorld(), [&](const Dag_node* node) {
            const zq_ob* geometry = DAG_get_zq_surface(node);
            if (!geometry) geometry = DAG_get_zq_spline(node);
            const bool isFailed =
                std::ranges::any_of(MO_cmd_users(node, NodeUse::Made),
                                    [](const MO_Command* command) { return command->status != 0; });
            all.push_back({node->name, geometry, isFailed, DAG_get_type(node),
                           DAG_get_first_child(node) != nullptr, DAG_get_next(node) != nullptr});
        });
        return all;
    }

 private:
    VO_Universe* m_universe;

 public:
    const bool isRead;
};

int differences(const Scene& stored, const Scene& rebuilt, bool verbose) {
    const std::vector<Scene::Shape> before = stored.shapes(), after = rebuilt.shapes();
    if (!std::ranges::equal(before, after, &Scene::Shape::isPlacedAs)) {
        if (verbose) tell(kLine, "FAILED regression test: DAG structure changed.\n");
        return 1;
    }
    int failures = 0;
    for (size_t i = 0; i < before.size(); ++i) {
        if (!before[i].geometry || !after[i].geometry) continue;
        const int code = zq_compare(before[i].geometry, after[i].geometry);
        const char* problem = code ? zq_message(before[i].geometry, code) : nullptr;
        if (!code && after[i].isFailed && !before[i].isFailed) problem = "History failed to build geometry";
        failures += problem != nullptr;
        if (!verbose) continue;
        if (problem)
            tell(kLine, "FAILED regression test on: %-20s  '%s'\n", before[i].name.c_str(), problem);
        else
            tell(kLine, "Passed regression test on: %-20s\n", before[i].name.c_str());
    }
    return failures;
}

// ---- Many files

struct Counts {
    int checked = 0, failedFiles = 0, failures = 0;
};

bool isNativeFile(const fs::path& path) {
    std::string suffix = path.extension();
    std::ranges::transform(suffix, suffix.begin(), [](unsigned char c) { return std::tolower(c); });
    return suffix == ".wire";
}

void testFolder(const fs::path& folder, int depth, eTestScope scope, Counts& counts) {
    std::error_code problem;
    fs::directory_iterator entries(folder, problem);
    if (problem) return tell(kLine, "Wire Directory doesn't exist: %s\n", folder.c_str());
    tell(kLine, "\n%sTesting files in directory: %s\n", std::string(static_cast<size_t>(depth), '*').c_str(),
         folder.c_str());
    std::vector<fs::path> paths;
    for (; !problem && entries != fs::directory_iterator(); entries.increment(problem))
        paths.push_back(entries->path());
    if (problem) tell(kLine, "Error in trying to read from directory: %s\n", folder.c_str());
    if (paths.empty()) tell(kLine, "Directory is empty -- no regression test done: %s\n", folder.c_str());
    std::ranges::sort(paths);
    for (const fs::path& path : paths) {
        if (fs::is_directory(fs::symlink_status(path, problem))) {
            testFolder(path, depth + 1, scope, counts);
        } else if (isNativeFile(path)) {
            tell(kMainLine, "\nTesting file: %s ...\n", path.c_str());
            VoTestSuite_processFile(path.c_str(), true, scope, counts.checked, counts.failedFiles,
                                    counts.failures);
        }
    }
}

}  // namespace

bool VoTestSuite_processFile(const char* file, bool verbose, eTestScope scope, int& checked, int& failedFiles,
                             int& failures) {
    VO_Universe* const before = VO_getUniverse();
    if (!before || !file) return false;
    const struct Return {
        VO_Universe* universe;
        ~Return() { VO_changeUniverse(universe); }
    } comeBack{before};

    const Scene stored(file);
    Scene rebuilt(file);
    if (!stored.isRead || !rebuilt.isRead) {
        if (verbose) tell(kLine, "Error in trying to read test file: %s\n", file);
        return false;
    }
    ++checked;
    if (!rebuilt.rebuild(scope)) {
        if (verbose) tell(kLine, "No command history in test file: %s -- Nothing tested.\n", file);
        return true;
    }
    const int found = differences(stored, rebuilt, verbose);
    failures += found;
    failedFiles += found > 0;
    if (verbose && found) tell(kLine, "%d regresson test FAILURES on file: %s\n", found, file);
    if (verbose && !found) tell(kLine, "Passed regression test on file: %s\n", file);
    return found == 0;
}

bool VoTestSuite_doRegressionTest(const char* directory, const char* logDirectory, eTestScope scope) {
    const std::string stars(61, '*');
    openLog(logDirectory);
    tell(kLine, "************************ Start of Test **********************\n");
    tell(kMainLine, "Testing all files in directory and subdirectories of:\n%s\n",
         directory ? directory : "");
    tell(kMainLine, "\nTest Scope: %s\n", nameOf(scope));
    tell(kLine, "%s\n", stars.c_str());
    Counts counts;
    testFolder(directory ? directory : "", 0, scope, counts);

    tell(kLine, "\n\n**********\nSummary:\n**********\n");
    tell(kMainLine, "\n%d wire files were checked.\n", counts.checked);
    if (counts.failures == 0) {
        tell(kLine, "All files PASSED regression tests.\n");
    } else {
        tell(kLine, "%d wire files FAILED regression test.\n", counts.failedFiles);
        tell(kLine, "\n***** %d *** total regression test FAILURES.\n", counts.failures);
    }
    tell(kLine, "\n\n************************* End of Test ***********************\n");
    logFile.reset();
    return counts.failures == 0;
}
