#include "references/importing.h"

#include <filesystem>
#include <memory>
#include <utility>

#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/landmarks.h"
#include "references/making.h"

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

/// What a data file names: there or not, and read once however often it is named.
std::shared_ptr<RefSource> sourceOf(const RefNested& nested, const std::string& from) {
    RefUniverse& universe = *RefUniverse::current();
    if (auto known = universe.knownSource(nested.uuid)) return known;
    const std::filesystem::path folder = std::filesystem::path(from).parent_path();
    const std::string path = (folder / nested.dataPath).lexically_normal().string();
    if (auto data = RefData::open(path)) return REF_source_of(std::move(data));
    auto missing = std::make_shared<RefSource>();
    missing->dataPath = path;
    missing->scene = nested.source;
    missing->uuid = nested.uuid;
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
            if (showsItself(*child)) continue;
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
    if (data && data->contents.source == scene && data->contents.sourceTime == file.modificationTime &&
        data->contents.sourceSize == file.size) {
        status = hpfGood;
        return data;
    }
    status = makeDataFile(scene, path);
    return status == hpfGood ? RefData::open(path, &status) : nullptr;
}

}  // namespace

RefFile* REF_import(const std::string& name, int32_t* status) {
    std::error_code failed;
    const std::string path = std::filesystem::absolute(name, failed).lexically_normal().string();
    int32_t outcome = hpfGood;
    std::shared_ptr<RefData> data = RefData::open(path, &outcome);
    if (outcome == hpfBadHeader) data = dataOfScene(path, outcome);
    if (status) *status = outcome;
    RefUniverse* const universe = RefUniverse::current();
    if (!data || !universe || universe->findFile(data->contents.uuid)) return nullptr;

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
