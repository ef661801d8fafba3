/*
 * Turns data files into trees of placed files, and makes data anew where the scenes behind them
 * have changed. An import gets the data first, then hands them to a file that waits for them, or
 * else renews the parts, builds the whole tree and puts it in the scene. Placements of the same
 * data share one `RefSource`, which the current universe knows by uuid, so filling that object
 * serves them together. Renewing goes from a scene down to its parts and back, since its data name
 * the parts by uuid.
 */
#include "references/importing.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/os/files.h"
#include "files/native/messages.h"
#include "files/native/packet_file.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/landmarks.h"
#include "references/looks.h"
#include "references/making.h"
#include "references/stored.h"
#include "references/whereabouts.h"
#include "shading/render_info.h"
#include "system/locations.h"
#include "universe/universe.h"

namespace qxDMD {

// Where the uuid is known without data, that same object is filled, so the placements that hold it
// need no change. A source that has its data already is returned as it is.
std::shared_ptr<RefSource> REF_source_of(std::shared_ptr<RefData> data) {
    RefUniverse& universe = *RefUniverse::current();
    auto source = universe.knownSource(data->contents.uuid);
    if (source && source->data) return source;
    const bool wasMissing = source != nullptr;
    if (!source) source = std::make_shared<RefSource>();
    source->dataPath = data->path;
    source->scene = REF_scene_of(data->path, data->contents.source);
    source->uuid = data->contents.uuid;
    // Last of the fields, as the lines above still read from `data`.
    source->data = std::move(data);
    universe.remember(source);
    if (wasMissing) REF_announce_return(*source);
    return source;
}

// Remembered under the uuid that others name, so that the next one to name it gets this object and
// `REF_source_of` can fill it later.
std::shared_ptr<RefSource> REF_missing_source(const std::string& dataPath, const std::string& scene,
                                              const std::array<uint32_t, 4>& uuid,
                                              const RefLandmarks& landmarks) {
    auto missing = std::make_shared<RefSource>();
    missing->dataPath = dataPath;
    missing->scene = REF_scene_of(dataPath, scene);
    missing->uuid = uuid;
    missing->landmarks = landmarks;
    RefUniverse::current()->remember(missing);
    return missing;
}

namespace {

/// Of the same data.
void addObjects(RefLandmarks& to, const RefLandmarks& from) {
    // `REF_landmarks` lists every layer but only changed objects: one teller is enough for the
    // layers, while objects are gathered from each.
    if (to.layers.empty()) to.layers = from.layers, to.layerNames = from.layerNames;
    for (size_t i = 0; i < std::min({from.objects.size(), from.objectNames.size(), from.namesakes.size()});
         ++i) {
        if (std::ranges::count(to.objects, from.objects[i])) continue;
        to.objects.push_back(from.objects[i]);
        to.objectNames.push_back(from.objectNames[i]);
        to.namesakes.push_back(from.namesakes[i]);
    }
}

std::string folderOf(const std::string& file) {
    return std::filesystem::path(file).parent_path();
}
// Paths are relative to the folder of the file that names them: `../c/y` named by `/a/b/x` gives
// `/a/c/y`. An absolute one replaces the folder.
std::string pathOf(const RefNested& nested, const std::string& from) {
    return (std::filesystem::path(folderOf(from)) / nested.dataPath).lexically_normal();
}

RefFound findShown(const RefNested& nested, const RefData& from) {
    return REF_find_data(pathOf(nested, from.path), nested.source,
                         {folderOf(from.path), folderOf(from.contents.source)});
}

/// What a data file names: there or not, and read once however often it is named.
std::shared_ptr<RefSource> sourceOf(const RefNested& nested, const RefSource& from) {
    RefUniverse& universe = *RefUniverse::current();
    if (auto known = universe.knownSource(nested.uuid)) {
        if (!known->data) addObjects(known->landmarks, nested.landmarks);
        return known;
    }
    // The data found may have another uuid than the one named, if they were made anew. `addBelow`
    // notices the difference.
    RefFound found = findShown(nested, *from.data);
    if (found.data) return REF_source_of(std::move(found.data));
    // Kept until the tree is built; `REF_import` or `VO_mergeReferences` posts them and empties
    // the list.
    universe.problems.emplace_back(
        found.status == hpfNotOpened ? SR_REFERENCE_MISSING : SR_REFERENCE_UNREADABLE, found.path);
    return REF_missing_source(found.path, nested.source, nested.uuid, nested.landmarks);
}

/// Brings along what a file shows.
class Nesting {
 public:
    /// False for more files than there may be.
    bool add(RefFile& top) {
        // A stack of files whose own data must still be read. The list in one data file covers
        // deeper levels too, so others join `top` here only where their data aren't those that the
        // list names.
        m_open = {&top};
        while (!m_open.empty()) {
            RefFile* const file = m_open.back();
            m_open.pop_back();
            if (!addBelow(*file)) return false;
        }
        return true;
    }

 private:
    bool addBelow(RefFile& file) {
        const RefContents* const contents = file.contents();
        if (!contents) return true;
        // Lets later entries find their parent by index. Null passes down: with parents -1, 0 and
        // 1, and the first one made anew, the other two are left out.
        std::vector<RefFile*> made(contents->nested.size());
        for (size_t i = 0; i < made.size(); ++i) {
            const RefNested& nested = contents->nested[i];
            RefFile* const parent = nested.parent < 0 ? &file : made[static_cast<size_t>(nested.parent)];
            if (!parent) continue;
            // Counted over the whole tree, without `top`: 100,000 files pass, the next one ends
            // it.
            if (++m_count > kMostFiles) return false;
            const auto source = sourceOf(nested, *file.source);
            auto* const child = new RefFile(source);
            show(*child, nested, file.source->uuid);
            REF_link_file(std::unique_ptr<RefFile>(child), parent->fileset, parent);
            // Asked after linking, as the way up goes by `parent`. The file that closes the circle
            // stays, but gets nothing below it, or the tree would never end.
            child->closesCircle = showsItself(*child);
            if (child->closesCircle) continue;
            if (source->uuid == nested.uuid)
                made[i] = child;
            else
                m_open.push_back(child);  // made anew since: what it shows now counts
        }
        return true;
    }

    /// `from` are the data that tell of it.
    static void show(RefFile& file, const RefNested& nested, const std::array<uint32_t, 4>& from) {
        auto shown = std::make_unique<RefShownAs>(nested.shown);
        // An entry's parent may be another file than the one whose data are read, so the id is
        // filled in while `from` is at hand.
        for (RefWorn& worn : shown->worn)
            if (worn.scene == std::array<uint32_t, 4>()) worn.scene = from;
        // The numbers were written for former data and must be translated before the file takes
        // them over.
        if (file.contents() && file.source->uuid != nested.uuid)
            RefRenumbering(nested.landmarks, *file.contents()).apply(*shown);
        REF_sort_layers(shown->layers);
        file.isVisible = shown->isVisible;
        file.colour = shown->colour;
        file.transform = shown->transform;
        file.layers = shown->layers;
        file.goneObjects = shown->goneObjects;
        file.shownAs = std::move(shown);
    }

    // Sources are shared, so comparing pointers is enough. All levels above count: A may show B,
    // which shows A again.
    static bool showsItself(const RefFile& file) {
        for (const RefFile* above = file.parent; above; above = above->parent)
            if (above->source == file.source) return true;
        return false;
    }

    std::vector<RefFile*> m_open;
    size_t m_count = 0;
};

}  // namespace

bool REF_add_nested(RefFile& file) {
    return Nesting().add(file);
}

namespace {

// What lies at a scene's data path may have been made from another scene, so the data's own record
// decides.
bool areOf(const RefData& data, const std::string& scene) {
    return REF_scene_of(data.path, data.contents.source) == scene;
}

/// The data of a scene that is as it was when they were made; else they are made anew.
std::shared_ptr<RefData> dataOfScene(const std::string& scene, int32_t& status) {
    const std::string path = REF_data_path(scene);
    qxOS::FileStatus file;
    // `query` gives true for a failure. Without the scene, the data can be neither checked nor
    // made.
    if (qxOS::File(scene).query(file) || !file.exists) {
        status = hpfNotOpened;
        return nullptr;
    }
    auto data = RefData::open(path);
    if (data && areOf(*data, scene) && data->contents.isUpToDate(file)) {
        status = hpfGood;
        return data;
    }
    // Former contents are handed on if they could be read, even those of another scene. Opening
    // the new file can fail in its turn and sets the status again.
    status = data ? makeDataFileAgain(scene, path, data->contents) : makeDataFile(scene, path);
    return status == hpfGood ? RefData::open(path, &status) : nullptr;
}

bool isShownSomewhere(const RefData& data) {
    // Asks all universes, not just the current one. A source that is known but misses its data
    // doesn't count.
    for (const VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each))
        if (const RefUniverse* universe = RefUniverse::find(each))
            if (const auto source = universe->knownSource(data.contents.uuid); source && source->data)
                return true;
    return false;
}

// A scene that is gone or can't be asked counts as unchanged, so its data stay in use.
bool hasChanged(const RefContents& contents, const std::string& sceneNow) {
    qxOS::FileStatus scene;
    return !qxOS::File(sceneNow).query(scene) && scene.exists && !contents.isUpToDate(scene);
}

// Has the parts of parts as well, and may name a scene twice. Where no scene lies at the path
// told, the place where the data are found now is used.
std::vector<std::string> scenesShownBy(const RefData& data) {
    std::vector<std::string> scenes;
    for (const RefNested& each : data.contents.nested) {
        std::string scene = REF_scene_of(pathOf(each, data.path), each.source);
        if (!isPlainFilePath(scene)) scene = REF_scene_of(findShown(each, data).path, each.source);
        scenes.push_back(std::move(scene));
    }
    return scenes;
}

/// Unless the data are as the scene, or somebody shows them.
void renew(const std::string& scene) {
    auto data = RefData::open(REF_data_path(scene));
    if (data && (!areOf(*data, scene) || !hasChanged(data->contents, scene) || isShownSomewhere(*data)))
        return;
    // Let go first, as `dataOfScene` opens the same file itself and may write it anew.
    data = nullptr;
    int32_t status = hpfGood;
    dataOfScene(scene, status);
}

/// What a scene has changed in the parts of a part is told for that part's data of then, and these have been made anew. The scene itself
/// knows it still.
bool tellOfFormerParts(const RefData& data) {
    const std::vector<RefNested>& nested = data.contents.nested;
    const std::string scene = REF_scene_of(data.path, data.contents.source);
    if (!isPlainFilePath(scene) || hasChanged(data.contents, scene)) return false;
    // Scenes that show each other would wait for each other.
    const auto isItself = [&](const RefNested& each) { return pathOf(each, data.path) == data.path; };
    if (std::ranges::any_of(nested, isItself)) return false;
    return std::ranges::any_of(nested, [&](const RefNested& each) {
        // Say entry 1 has entry 0 as its parent. If the data of entry 0 now have another uuid,
        // what entry 1 tells was meant for the former ones. A part with nothing below it is no
        // reason.
        if (each.parent < 0) return false;
        const RefNested& part = nested[static_cast<size_t>(each.parent)];
        const RefFound found = findShown(part, data);
        return found.data && found.data->contents.uuid != part.uuid;
    });
}

/// Behind the data of what it shows. False where there are no new ones.
bool renewForParts(const RefData& data) {
    return !isShownSomewhere(data) && tellOfFormerParts(data) &&
           makeDataFile(REF_scene_of(data.path, data.contents.source), data.path) == hpfGood;
}

void renewWithParts(const std::string& scene, std::unordered_set<std::string>& seen) {
    // Noted before going down, which ends circles and spares scenes that are reached twice.
    if (!seen.insert(scene).second) return;
    renew(scene);
    const auto data = RefData::open(REF_data_path(scene));
    if (!data) return;
    // Parts come first, since `renewForParts` compares the uuids named here with those of the
    // parts' data, which may have just changed.
    for (const std::string& part : scenesShownBy(*data)) renewWithParts(part, seen);
    if (areOf(*data, scene)) renewForParts(*data);
}

/// Of the scene's own files. Null where none has that data file, or it isn't there.
RefFile* fileWithPath(const RefUniverse& universe, const std::string& dataPath, bool hasData) {
    RefFile* file = universe.filesets.empty() ? nullptr : universe.filesets.front()->first;
    // Passes over files whose state isn't the one asked for: with `hasData` true, a file without
    // data gives true == true and is skipped.
    while (file && (file->source->dataPath != dataPath || !file->source->data == hasData))
        file = nextFile(file);
    return file;
}

/// One that misses these data; or else one whose own have gone with their scene, and were called the same.
RefFile* fileWaitingFor(const RefUniverse& universe, const std::string& dataPath) {
    if (RefFile* file = fileWithPath(universe, dataPath, false)) return file;
    const auto nameOf = [](const std::string& path) { return std::filesystem::path(path).filename(); };
    const auto isMoved = [&](const RefSource& source) {
        // The same file name is enough only while the former scene is gone from its place;
        // otherwise this is a different scene.
        return !source.data && !source.scene.empty() && !isPlainFilePath(source.scene) &&
               nameOf(source.dataPath) == nameOf(dataPath);
    };
    RefFile* file = universe.filesets.empty() ? nullptr : universe.filesets.front()->first;
    while (file && !isMoved(*file->source)) file = nextFile(file);
    return file;
}

/// Data that were missing have been made anew: whoever waits for them has them, with all that was set.
void find(RefSource& source, std::shared_ptr<RefData> data) {
    RefUniverse& universe = *RefUniverse::current();
    // Looked up before the uuid changes below; it gives the shared pointer to what `source` refers
    // to.
    const auto shared = universe.knownSource(source.uuid);
    // Needs the contents before `data` is moved away.
    const auto numbers = std::make_shared<const RefRenumbering>(source.landmarks, data->contents);
    universe.renewed.push_back({source.uuid, shared, numbers});
    source.dataPath = data->path;
    source.scene = REF_scene_of(data->path, data->contents.source);
    source.uuid = data->contents.uuid;
    source.data = std::move(data);
    universe.remember(shared);
    for (const RefFileset* fileset : universe.filesets)
        for (RefFile* file = fileset->first; file; file = nextFile(file)) {
            if (file->source.get() != &source) continue;
            numbers->apply(*file);
            // Entries in `worn` are keyed by the former object numbers, so they are described,
            // renumbered and put on again.
            std::vector<RefWorn> worn = REF_describe_worn(*file);
            numbers->apply(worn);
            file->worn.clear();
            REF_wear(*file, worn);
            if (!file->shownAs) continue;
            auto shownAs = std::make_unique<RefShownAs>(*file->shownAs);
            numbers->apply(*shownAs);
            file->shownAs = std::move(shownAs);
        }
    REF_renumber_bookmarks();
    // Told last, when the numbers in all filesets fit the new data.
    REF_announce_return(source);
}

}  // namespace

std::vector<std::string> REF_changed_scenes(const VO_Universe& universe) {
    std::unordered_set<std::string> changed;
    const RefUniverse* shown = RefUniverse::find(&universe);
    if (!shown) return {};
    // Files can share a source and the answer needs the disk, so each source is judged once.
    std::unordered_map<const RefSource*, bool> areOutdated;
    for (const RefFileset* fileset : shown->filesets)
        for (const RefFile* file = fileset->first; file; file = nextFile(file)) {
            const RefSource& source = *file->source;
            const auto [its, isNew] = areOutdated.try_emplace(&source);
            // Without data, a source is outdated if its scene is there, for then the data can be
            // made.
            if (isNew)
                its->second = source.data ? hasChanged(source.data->contents, source.scene) ||
                                                tellOfFormerParts(*source.data)
                                          : isPlainFilePath(source.scene);
            for (const RefFile* each = its->second ? file : nullptr; each; each = each->parent)
                changed.insert(each->source->scene);
        }
    return {changed.begin(), changed.end()};
}

void REF_renew_data(const std::vector<std::string>& scenes) {
    std::unordered_set<std::string> seen;
    // One set for all scenes, so that a part they share is handled once.
    for (const std::string& scene : scenes) renewWithParts(scene, seen);
}

RefFile* REF_import(const std::string& name, int32_t* status) {
    std::error_code failed;
    const std::string path = std::filesystem::absolute(name, failed).lexically_normal().string();
    const RefOutermostScene outermost(path);
    int32_t outcome = hpfGood;
    std::shared_ptr<RefData> data = RefData::open(path, &outcome);
    RefUniverse* const universe = RefUniverse::current();
    // A bad header is taken to mean that the path names a scene and not a data file.
    if (outcome == hpfBadHeader) {
        // Other data in that place would be the end of those that are shown.
        if (universe && fileWithPath(*universe, REF_data_path(path), true))
            outcome = hpfGood;
        else
            data = dataOfScene(path, outcome);
    }
    // Set before the returns below, so that a file which is shown already gives null with a good
    // status.
    if (status) *status = outcome;
    if (!data || !universe) return nullptr;
    if (RefFile* waiting = universe->findFile(data->contents.uuid)) {
        if (waiting->contents() && isPlainFilePath(waiting->source->dataPath)) return nullptr;
        // Emptied because `REF_source_of` would otherwise return the known source at once, without
        // the new path and without telling.
        waiting->source->data = nullptr;
        REF_source_of(std::move(data));  // they are back as they were
        return waiting;
    }
    if (RefFile* waiting = fileWaitingFor(*universe, data->path)) {
        find(*waiting->source, std::move(data));
        return waiting;
    }

    // Parts are renewed before the tree is built, then the data that tell of them. If the renewed
    // file can't be opened, the data at hand still serve.
    REF_renew_data(scenesShownBy(*data));
    if (renewForParts(*data))
        if (auto anew = RefData::open(data->path)) data = std::move(anew);
    auto file = std::make_unique<RefFile>(REF_source_of(std::move(data)));
    // The tree is in no fileset yet, so it can be dropped here before the scene has shown any of
    // it.
    if (!REF_add_nested(*file)) {
        if (status) *status = hpfNoRoom;
        return nullptr;
    }
    for (const auto& [code, missing] : std::exchange(universe->problems, {}))
        postStoreRetrieveMessage(code, SR_WARNING, missing);
    reportStoreRetrieveMessages(SR_WARNING);
    RefFile* const imported = file.release();
    REF_put_file(*imported, universe->original());
    return imported;
}

RefFile* REF_new_empty_file(const std::string& dataPath) {
    auto source = std::make_shared<RefSource>();
    source->dataPath = dataPath;
    // A new uuid, so that no known source is taken for this one.
    source->uuid = qxOS::Uuid::generate().get();
    RefUniverse& universe = *RefUniverse::current();
    universe.remember(source);
    auto* file = new RefFile(source);
    universe.unplaced.insert(file);
    return file;
}

}  // namespace qxDMD
