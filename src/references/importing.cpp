#include "references/importing.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <unordered_set>
#include <utility>

#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "files/translation/dt_options.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/landmarks.h"
#include "references/looks.h"
#include "references/making.h"
#include "references/stored.h"
#include "shading/render_info.h"
#include "universe/universe.h"

namespace qxDMD {

std::shared_ptr<RefSource> REF_source_of(std::shared_ptr<RefData> data) {
    RefUniverse& universe = *RefUniverse::current();
    auto source = universe.knownSource(data->contents.uuid);
    if (source && source->data) return source;
    const bool wasMissing = source != nullptr;
    if (!source) source = std::make_shared<RefSource>();
    source->dataPath = data->path;
    source->scene = data->contents.source;
    source->uuid = data->contents.uuid;
    source->data = std::move(data);
    universe.remember(source);
    if (wasMissing) REF_announce_return(*source);
    return source;
}

namespace {

/// Of the same data.
void addObjects(RefLandmarks& to, const RefLandmarks& from) {
    if (to.layers.empty()) to.layers = from.layers, to.layerNames = from.layerNames;
    for (size_t i = 0; i < std::min({from.objects.size(), from.objectNames.size(), from.namesakes.size()});
         ++i) {
        if (std::ranges::count(to.objects, from.objects[i])) continue;
        to.objects.push_back(from.objects[i]);
        to.objectNames.push_back(from.objectNames[i]);
        to.namesakes.push_back(from.namesakes[i]);
    }
}

/// What a data file names: there or not, and read once however often it is named.
std::shared_ptr<RefSource> sourceOf(const RefNested& nested, const std::string& from) {
    RefUniverse& universe = *RefUniverse::current();
    if (auto known = universe.knownSource(nested.uuid)) {
        if (!known->data) addObjects(known->landmarks, nested.landmarks);
        return known;
    }
    const std::filesystem::path folder = std::filesystem::path(from).parent_path();
    const std::string path = (folder / nested.dataPath).lexically_normal().string();
    if (auto data = RefData::open(path)) return REF_source_of(std::move(data));
    auto missing = std::make_shared<RefSource>();
    missing->dataPath = path;
    missing->scene = nested.source;
    missing->uuid = nested.uuid;
    missing->landmarks = nested.landmarks;
    universe.remember(missing);
    return missing;
}

/// Brings along what a file shows.
class Nesting {
 public:
    /// False for more files than there may be.
    bool add(RefFile& top) {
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
        std::vector<RefFile*> made(contents->nested.size());
        for (size_t i = 0; i < made.size(); ++i) {
            const RefNested& nested = contents->nested[i];
            RefFile* const parent = nested.parent < 0 ? &file : made[static_cast<size_t>(nested.parent)];
            if (!parent) continue;
            if (++m_count > kMostFiles) return false;
            const auto source = sourceOf(nested, file.source->dataPath);
            auto* const child = new RefFile(source);
            show(*child, nested, file.source->uuid);
            REF_link_file(std::unique_ptr<RefFile>(child), parent->fileset, parent);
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
        for (RefWorn& worn : shown->worn)
            if (worn.scene == std::array<uint32_t, 4>()) worn.scene = from;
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

/// The data of a scene that is as it was when they were made; else they are made anew.
std::shared_ptr<RefData> dataOfScene(const std::string& scene, int32_t& status) {
    const std::string path = scene + ".wref";
    qxOS::FileStatus file;
    if (qxOS::File(scene).query(file) || !file.exists) {
        status = hpfNotOpened;
        return nullptr;
    }
    auto data = RefData::open(path);
    if (data && data->contents.source == scene && data->contents.isUpToDate(file)) {
        status = hpfGood;
        return data;
    }
    if (data && !data->contents.conversion.format.empty()) {
        // As the file was read before, whatever the user has chosen for others since.
        const VoRetrieveOptions users = dt_options.retrieve;
        REF_apply_conversion(data->contents.conversion);
        status = makeDataFile(scene, path);
        setRetrieveSettings(users);
    } else {
        status = makeDataFile(scene, path);
    }
    return status == hpfGood ? RefData::open(path, &status) : nullptr;
}

bool isShownSomewhere(const RefData& data) {
    for (const VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each))
        if (const RefUniverse* universe = RefUniverse::find(each))
            if (const auto source = universe->knownSource(data.contents.uuid); source && source->data)
                return true;
    return false;
}

bool hasChanged(const RefContents& contents) {
    qxOS::FileStatus scene;
    return !qxOS::File(contents.source).query(scene) && scene.exists && !contents.isUpToDate(scene);
}

/// What a scene shows may have changed though the scene itself hasn't, all the way down.
void renewBelow(const RefContents& top) {
    std::vector<std::string> open;
    std::unordered_set<std::string> seen = {top.source};
    const auto addNested = [&](const RefContents& contents) {
        for (const RefNested& each : contents.nested)
            if (seen.insert(each.source).second) open.push_back(each.source);
    };
    addNested(top);
    while (!open.empty()) {
        const std::string scene = open.back();
        open.pop_back();
        REF_renew_data({scene});
        if (const auto data = RefData::open(scene + ".wref")) addNested(data->contents);
    }
}

/// Of the scene's own files. Null where none has that data file, or it isn't there.
RefFile* fileWithPath(const RefUniverse& universe, const std::string& dataPath, bool hasData) {
    RefFile* file = universe.filesets.empty() ? nullptr : universe.filesets.front()->first;
    while (file && (file->source->dataPath != dataPath || !file->source->data == hasData))
        file = nextFile(file);
    return file;
}

/// Data that were missing have been made anew: whoever waits for them has them, with all that was set.
void find(RefSource& source, std::shared_ptr<RefData> data) {
    RefUniverse& universe = *RefUniverse::current();
    const auto shared = universe.knownSource(source.uuid);
    const auto numbers = std::make_shared<const RefRenumbering>(source.landmarks, data->contents);
    universe.renewed.push_back({source.uuid, shared, numbers});
    source.scene = data->contents.source;
    source.uuid = data->contents.uuid;
    source.data = std::move(data);
    universe.remember(shared);
    for (const RefFileset* fileset : universe.filesets)
        for (RefFile* file = fileset->first; file; file = nextFile(file)) {
            if (file->source.get() != &source) continue;
            numbers->apply(*file);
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
    REF_announce_return(source);
}

}  // namespace

std::vector<std::string> REF_changed_scenes(const VO_Universe& universe) {
    std::unordered_set<std::string> changed;
    const RefUniverse* shown = RefUniverse::find(&universe);
    if (!shown) return {};
    std::unordered_set<const RefSource*> seen;
    for (const RefFileset* fileset : shown->filesets)
        for (const RefFile* file = fileset->first; file; file = nextFile(file))
            if (seen.insert(file->source.get()).second && file->contents() && hasChanged(*file->contents()))
                changed.insert(file->contents()->source);
    return {changed.begin(), changed.end()};
}

bool REF_renew_data(const std::vector<std::string>& scenes) {
    bool isNew = false;
    for (const std::string& scene : scenes) {
        auto data = RefData::open(scene + ".wref");
        if (!data || data->contents.source != scene || !hasChanged(data->contents) || isShownSomewhere(*data))
            continue;
        data = nullptr;
        int32_t status = hpfGood;
        isNew |= dataOfScene(scene, status) != nullptr;
    }
    return isNew;
}

RefFile* REF_import(const std::string& name, int32_t* status) {
    std::error_code failed;
    const std::string path = std::filesystem::absolute(name, failed).lexically_normal().string();
    int32_t outcome = hpfGood;
    std::shared_ptr<RefData> data = RefData::open(path, &outcome);
    RefUniverse* const universe = RefUniverse::current();
    if (outcome == hpfBadHeader) {
        // Other data in that place would be the end of those that are shown.
        if (universe && fileWithPath(*universe, path + ".wref", true))
            outcome = hpfGood;
        else
            data = dataOfScene(path, outcome);
    }
    if (status) *status = outcome;
    if (!data || !universe) return nullptr;
    if (RefFile* waiting = universe->findFile(data->contents.uuid)) {
        if (waiting->contents()) return nullptr;
        REF_source_of(std::move(data));  // they are back as they were
        return waiting;
    }
    if (RefFile* waiting = fileWithPath(*universe, data->path, false)) {
        find(*waiting->source, std::move(data));
        return waiting;
    }

    renewBelow(data->contents);
    auto file = std::make_unique<RefFile>(REF_source_of(std::move(data)));
    if (!REF_add_nested(*file)) {
        if (status) *status = hpfNoRoom;
        return nullptr;
    }
    RefFile* const imported = file.release();
    REF_put_file(*imported, universe->original());
    return imported;
}

RefFile* REF_new_empty_file(const std::string& dataPath) {
    auto source = std::make_shared<RefSource>();
    source->dataPath = dataPath;
    source->uuid = qxOS::Uuid::generate().get();
    RefUniverse& universe = *RefUniverse::current();
    universe.remember(source);
    auto* file = new RefFile(source);
    universe.unplaced.insert(file);
    return file;
}

}  // namespace qxDMD
