/*
 * Stores the open scene so that whoever opens the stored file finds its data files elsewhere than
 * this session does. Packing checks each source, settles a name for it in the target folder,
 * copies what isn't there yet into a waiting folder, stores the scene with the new names and only
 * then moves the copies into place. Storing with the caller's paths takes the same storing step
 * without copying. Both hand their paths over through `pathsToStore` of the current universe,
 * which is filled only for the time of the store call.
 */
#include "references/packing.h"

#include <filesystem>
#include <set>
#include <utility>
#include <vector>

#include "base/os/files.h"
#include "base/uuid.h"
#include "files/scenes/store.h"
#include "references/placements.h"

namespace fs = std::filesystem;
using qxUtil::Error;

namespace qxDMD {

namespace {

/// Programs may know these numbers.
enum Failure : int { NothingToPack = 1, NoFolder = 2, NotStored = 3, NotCopied = 4 };

using Paths = std::unordered_map<const RefSource*, std::string>;

// Needs a current universe. The paths go by source, not by placed file, so files that share a
// source get the same path.
Error storeWith(Paths paths, const std::string& scene) {
    RefUniverse& universe = *RefUniverse::current();
    universe.pathsToStore = std::move(paths);
    const bool isStored = DT_store_a_file(scene.c_str());
    // Looked up afresh, so nothing rests on the reference taken before the store call. Paths left
    // behind here would still be there at the next store, which may be an ordinary one.
    if (RefUniverse* still = RefUniverse::current()) still->pathsToStore.clear();
    return isStored ? Error() : Error(NotStored, "could not store wire file: %s", scene.c_str());
}

/// Each data file once, in the order of the scene.
std::vector<const RefSource*> allSources(const RefUniverse& universe) {
    // Several placed files may share a source: the set tells which are known, the vector keeps the
    // order in which they were met.
    std::vector<const RefSource*> sources;
    std::set<const RefSource*> known;
    for (const RefFileset* fileset : universe.filesets)
        for (const RefFile* file = fileset->first; file; file = nextFile(file))
            if (known.insert(file->source.get()).second) sources.push_back(file->source.get());
    return sources;
}

// Asks only for the status and doesn't open the file, so copying can still fail later.
Error checkFile(const std::string& path) {
    qxOS::FileStatus status;
    if (const Error failed = qxOS::File(path).query(status))
        return {NotCopied, "cannot read file %s: %s", path.c_str(), failed.what()};
    if (!status.exists) return {NotCopied, "file not found %s", path.c_str()};
    if (status.isDirectory || status.size == 0) return {NotCopied, "invalid file: %s", path.c_str()};
    return {};
}

/// "body.wref", "body-1.wref", "body-2.wref" ...
std::string newName(const std::string& wanted, std::set<std::string>& taken) {
    const bool hasSuffix = wanted.ends_with(".wref");
    const std::string trunk = hasSuffix ? wanted.substr(0, wanted.size() - 5) : wanted;
    std::string name = wanted;
    // `insert` tests and claims a name in one go. With "body.wref" and "body-1.wref" taken, the
    // third round claims "body-2.wref".
    for (int n = 1; !taken.insert(name).second; ++n)
        name = trunk + '-' + std::to_string(n) + (hasSuffix ? ".wref" : "");
    return name;
}

/// Copies wait in a folder of their own until all are there.
class Copies {
 public:
    explicit Copies(fs::path target) : m_target(std::move(target)) {}
    // Runs after success as well, when the waiting folder has been emptied by `finish`. It must go
    // first, or a new target would never be empty enough to be removed. The error code keeps both
    // calls from throwing out of a destructor.
    ~Copies() {
        std::error_code failed;
        fs::remove_all(m_waiting, failed);
        if (m_isNew) fs::remove(m_target, failed);  // which only takes an empty one away
    }
    Copies(const Copies&) = delete;
    Copies& operator=(const Copies&) = delete;

    Error begin() {
        std::error_code failed;
        // False without an error when the folder is there already, so `m_isNew` marks only a
        // folder made here. Just the last level is made; the one above must exist.
        m_isNew = fs::create_directory(m_target, failed);
        if (!failed) fs::create_directory(m_waiting, failed);
        if (!failed) return {};
        return {NoFolder, "cannot create directory %s: %s", m_target.c_str(), failed.message().c_str()};
    }
    Error add(const std::string& file, const std::string& name) {
        if (const Error failed = qxOS::CopyFileTo(file, m_waiting / name))
            return {NotCopied, "failed to write file: %s: %s", (m_target / name).c_str(), failed.what()};
        // Noted only once the copy is there, since `finish` moves whatever is listed.
        m_names.push_back(name);
        return {};
    }
    Error finish() {
        std::error_code failed;
        for (const std::string& name : m_names) {
            // Replaces a file that already has this name in the target.
            fs::rename(m_waiting / name, m_target / name, failed);
            if (failed)
                return {NotCopied, "cannot open file %s: %s", (m_target / name).c_str(),
                        failed.message().c_str()};
        }
        return {};
    }

 private:
    // `m_waiting` is built from `m_target`, so their order of declaration matters. The identifier
    // keeps two packings into one folder apart.
    const fs::path m_target, m_waiting = m_target / (".pack-" + qxOS::Uuid::generate().asString());
    std::vector<std::string> m_names;
    bool m_isNew = false;
};

void append(std::string& list, const std::string& uuid, const std::string& path) {
    if (!list.empty()) list += ',';
    list += uuid + ',' + path;
}

/// `visit(source, identifier)` for each of the scene's own files.
template <class Visit>
void eachOwnFile(Visit visit) {
    // Only the first fileset counts as the scene's own. Nested files are visited too, and a source
    // placed twice is visited twice.
    const RefUniverse* universe = RefUniverse::current();
    if (!universe || universe->filesets.empty()) return;
    for (const RefFile* file = universe->filesets.front()->first; file; file = nextFile(file))
        visit(*file->source, qxOS::Uuid(file->source->uuid).asString());
}

}  // namespace

Error REF_pack(const std::string& folder) {
    const RefUniverse* universe = RefUniverse::current();
    if (folder.empty() || !universe || universe->isEmpty()) return {NothingToPack, "nothing to pack"};
    std::error_code failed;
    // The scene is named after the last part of the path. "/work/car/" has an empty file name
    // after its slash, so the parent path "/work/car" is taken instead.
    fs::path target = fs::absolute(folder, failed).lexically_normal();
    if (!target.has_filename()) target = target.parent_path();

    const std::vector<const RefSource*> sources = allSources(*universe);
    std::set<std::string> taken;
    Paths names;
    // Names of files that already lie in the target are all claimed before any copy is named. If
    // "body.wref" lies there, another "body.wref" from elsewhere becomes "body-1.wref". A target
    // that doesn't exist yet makes `equivalent` answer false, so everything is copied.
    for (const RefSource* source : sources) {
        if (const Error unreadable = checkFile(source->dataPath)) return unreadable;
        const fs::path path = source->dataPath;
        if (!fs::equivalent(path.parent_path(), target, failed)) continue;
        names[source] = path.filename();  // it is where it belongs
        taken.insert(path.filename());
    }

    Copies copies(target);
    if (const Error noFolder = copies.begin()) return noFolder;
    for (const RefSource* source : sources) {
        if (names.contains(source)) continue;
        const std::string name = newName(fs::path(source->dataPath).filename(), taken);
        names[source] = name;
        if (const Error notCopied = copies.add(source->dataPath, name)) return notCopied;
    }
    const std::string scene = target / (qxOS::Filename(target.string()).baseTrunk() + ".wire");
    // Stored while the copies still wait, so a failed store leaves none of them in the target. The
    // names handed over are bare, without a folder.
    if (const Error notStored = storeWith(std::move(names), scene)) return notStored;
    return copies.finish();
}

std::string REF_paths() {
    std::string list;
    eachOwnFile(
        [&](const RefSource& source, const std::string& uuid) { append(list, uuid, source.dataPath); });
    return list;
}

Error REF_store_with_paths(const std::string& scene, const std::map<std::string, std::string>& paths,
                           std::string& changed) {
    const RefUniverse* universe = RefUniverse::current();
    if (!universe || universe->isEmpty()) return {};
    Paths others;
    eachOwnFile([&](const RefSource& source, const std::string& uuid) {
        // Found by exact text, so the keys must be spelt as `asString` spells them. Identifiers
        // that no file has are passed over.
        const auto path = paths.find(uuid);
        if (path == paths.end()) return;
        others[&source] = path->second;
        // Noted before the scene is stored, so `changed` is filled even when storing fails. It is
        // added to, not emptied first.
        append(changed, uuid, path->second);
    });
    return storeWith(std::move(others), scene);
}

}  // namespace qxDMD
