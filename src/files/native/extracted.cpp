/*
 * Keeps two records of files unpacked from scenes: a process-wide one of folders and paths, which
 * deletes the folders at exit, and a list in each universe with one entry per reference. A reader
 * makes a folder, records what it puts there and can look for a twin. Objects then add and drop
 * references, and merging universes joins their lists. Extraction copies a recorded file elsewhere
 * and tells its users through fileAsks.
 */
#include "files/native/extracted.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "base/os/files.h"
#include "files/native/asks.h"
#include "files/scenes/merge.h"
#include "system/scratch.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace {

/// What this process has extracted, and removes when it ends.
class Extracted {
 public:
    // Built on first use and destroyed at a normal exit; a process ended by abort or _exit leaves
    // its folders behind.
    static Extracted& all() {
        static Extracted files;
        return files;
    }
    ~Extracted() {
        if (m_owner != getpid()) return;  // a forked child: its parent still uses them
        std::error_code ignored;
        for (const std::string& folder : folders) std::filesystem::remove_all(folder, ignored);
        if (!home.empty()) std::filesystem::remove(home, ignored);  // unless somebody has put more there
    }
    std::set<std::string> paths;
    std::set<std::string> folders;
    std::string home;                                ///< that they lie in
    // Holds the same paths as `paths`, once each, so record and forget must change both:
    // /t/pix.a/wood.png lies under wood.png.
    std::multimap<std::string, std::string> byName;  ///< without their folders

 private:
    const pid_t m_owner = getpid();
};

}  // namespace

// Entries are appended without dropping duplicates, since each stands for a reference. A target
// without a list takes over the source's, and the source lets go, so the two don't share one
// afterwards.
void VO_mergeEmbeddedFiles(VO_Merge& merge) {
    const auto& from = merge.source.embeddedFiles;
    auto& to = merge.target.embeddedFiles;
    if (from && to)
        to->paths.insert(to->paths.end(), from->paths.begin(), from->paths.end());
    else if (from)
        to = from;
    merge.source.embeddedFiles.reset();
}

std::string makeExtractionFolder() {
    std::string name = processTempFolder();
    if (name.empty()) return {};
    Extracted::all().home = name;
    name += "/pix.XXXXXX";
    if (!mkdtemp(name.data())) return {};
    Extracted::all().folders.insert(name);
    return name;
}
void removeExtractionFolder(const std::string& folder) {
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
    Extracted::all().folders.erase(folder);
}
void recordExtractedFile(const std::string& path) {
    if (Extracted::all().paths.insert(path).second)
        Extracted::all().byName.emplace(qxOS::Filename(path).basename(), path);
}
void forgetExtractedFile(const std::string& path) {
    if (Extracted::all().paths.erase(path) > 0)
        std::erase_if(Extracted::all().byName, [&](const auto& each) { return each.second == path; });
}

namespace {

bool haveSameBytes(const std::string& a, const std::string& b) {
    std::error_code problem;
    // A size that can't be read comes back as the largest value, so one missing file makes the
    // sizes differ; if both are missing they agree, and only `problem` gives it away.
    if (std::filesystem::file_size(a, problem) != std::filesystem::file_size(b, problem) || problem)
        return false;
    std::ifstream first(a, std::ios::binary), second(b, std::ios::binary);
    const std::istreambuf_iterator<char> end;
    return first && second &&
           std::equal(std::istreambuf_iterator(first), end, std::istreambuf_iterator(second), end);
}

}  // namespace

std::string findExtractedTwin(const std::string& path) {
    const auto [first, last] = Extracted::all().byName.equal_range(qxOS::Filename(path).basename());
    const auto twin = std::find_if(first, last, [&](const auto& each) {
        return each.second != path && haveSameBytes(each.second, path);
    });
    return twin == last ? std::string() : twin->second;
}
bool isExtractedFile(const std::string& path) {
    return Extracted::all().paths.contains(path);
}

void noteReferencedFile(const std::string& path) {
    if (!VO_getEmbeddedFiles()) VO_setEmbeddedFiles(std::make_shared<EmbeddedFileList>());
    if (EmbeddedFileList* list = VO_getEmbeddedFiles()) list->paths.push_back(path);
}

void releaseEmbeddedFileReference(const std::string& path) {
    EmbeddedFileList* const list = VO_getEmbeddedFiles();
    if (!list) return;
    const auto found = std::ranges::find(list->paths, path);
    // One entry only: a file that two objects refer to stays listed until both have let go.
    if (found != list->paths.end()) list->paths.erase(found);
}

bool isEmbeddedFile(const std::string& path) {
    const EmbeddedFileList* const list = VO_getEmbeddedFiles();
    return list && std::ranges::find(list->paths, path) != list->paths.end();
}

bool extractFileReference(const std::string& target, const std::string& extractedPath) {
    // A true CopyFileTo counts as failure here. The users are told after the copy, so none is sent
    // to a file that isn't there.
    if (target.empty() || !isExtractedFile(extractedPath) || qxOS::CopyFileTo(extractedPath, target))
        return false;
    fileAsks.fileMoved(extractedPath, target);
    return true;
}

bool hasEmbeddedFiles() {
    const EmbeddedFileList* const list = VO_getEmbeddedFiles();
    if (!list || list->paths.empty()) return false;
    // The list alone isn't enough: an entry can outlast the use of its file, so it counts only if
    // fileAsks still names it.
    const std::set<std::string> named = fileAsks.fileNames();
    return std::ranges::any_of(list->paths, [&](const std::string& path) { return named.contains(path); });
}

int extractFileReferences(const std::string& folder) {
    const EmbeddedFileList* const list = VO_getEmbeddedFiles();
    const std::vector<std::string> references = list ? list->paths : std::vector<std::string>();
    const std::set<std::string> named = fileAsks.fileNames();  // users can have taken others since
    std::set<std::string> targets, done;
    for (const std::string& path : references) {
        if (done.contains(path) || !named.contains(path)) continue;
        const std::string name = qxOS::Filename(path).basename();
        std::string target = qxOS::Filename::join(folder, name);
        // Scenes can bring different files of one name, and the folder may have one of the user's.
        const auto isTaken = [&] {
            // A name used in this run is taken even for equal bytes; an older file of equal bytes
            // may be written over. With a different wood.png there, the next tries are 1_wood.png
            // and 2_wood.png.
            return targets.contains(target) ||
                   (std::filesystem::exists(target) && !haveSameBytes(target, path));
        };
        for (int i = 1; isTaken(); ++i) target = qxOS::Filename::join(folder, std::to_string(i) + "_" + name);
        if (!extractFileReference(target, path)) continue;
        targets.insert(target);
        done.insert(path);
        api_prompt_printf("File reference was successfully extracted to %s", target.c_str());
    }
    api_error_printf("Successfully extracted %d file references.", static_cast<int>(done.size()));
    // A path is copied once but released once per entry: listed three times, it loses three
    // entries and adds one to the result. Those that couldn't be copied keep theirs.
    for (const std::string& path : references)
        if (done.contains(path)) releaseEmbeddedFileReference(path);
    return static_cast<int>(done.size());
}
