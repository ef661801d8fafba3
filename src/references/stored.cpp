/*
 * Turns the files that a universe shows into a flat record of sources, filesets and files that
 * refer to each other by index, and builds the universe up again from such a record. On the way
 * back, filesets are put in order, the references are checked, and then one Return object opens
 * the data, rebuilds the tree and merges the stored settings. Where the data have another uuid
 * than at storing, layer and object numbers are translated and nested files come from the data.
 * Bookmarks get the same translation in a later call, which uses up what the rebuilding left in
 * the universe's renewed list.
 */
#include "references/stored.h"

#include <algorithm>
#include <deque>
#include <filesystem>
#include <map>
#include <utility>

#include "base/os/files.h"
#include "display/views/bookmarks.h"
#include "files/native/messages.h"
#include "files/native/packet_file.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/importing.h"
#include "references/landmarks.h"
#include "references/looks.h"
#include "references/whereabouts.h"
#include "universe/universe.h"

namespace qxDMD {

// ---- Storing

RefStored REF_collect(const RefUniverse& universe) {
    // Parents come before their children in the walk, and the first fileset before the
    // alternatives. So placeOf finds what was stored earlier, and every index written points
    // backwards; -1 stands for none.
    RefStored stored;
    stored.isVisible = universe.isVisible;
    stored.colour = universe.colour;
    std::unordered_map<const RefFile*, int32_t> places;
    std::unordered_map<const RefSource*, int32_t> sourcePlaces;
    std::vector<const RefSource*> sources;
    std::vector<std::vector<uint32_t>> changed;  // by any placement of each source
    const auto placeOf = [&](const RefFile* file) {
        const auto found = places.find(file);
        return found == places.end() ? -1 : found->second;
    };
    for (const RefFileset* fileset : universe.filesets) {
        stored.filesets.push_back({fileset->isAlternative, *fileset});
        for (const RefFile* file = fileset->first; file; file = nextFile(file)) {
            const auto [source, isNew] =
                sourcePlaces.emplace(file->source.get(), static_cast<int32_t>(sources.size()));
            // Both lists grow together, so that one index serves for a source and for the objects
            // changed in it.
            if (isNew) sources.push_back(file->source.get()), changed.emplace_back();
            REF_add_changed_objects(*file, changed[static_cast<size_t>(source->second)]);
            places.emplace(file, static_cast<int32_t>(stored.files.size()));
            stored.files.push_back({
                .source = source->second,
                .fileset = static_cast<int32_t>(stored.filesets.size()) - 1,
                .parent = placeOf(file->parent),
                .original = placeOf(file->original),
                .placement = *file,
                .isShownByScene = file->shownAs != nullptr,
                .shownAs = file->shownAs ? *file->shownAs : RefShownAs(),
                .worn = REF_describe_worn(*file),
                .closesCircle = file->closesCircle,
            });
        }
    }
    // Only after the whole walk: a source's landmarks depend on the objects changed by all its
    // placements, and a later fileset may still add some.
    for (size_t i = 0; i < sources.size(); ++i) {
        REF_sort_objects(changed[i]);
        const RefSource& source = *sources[i];
        const auto other = universe.pathsToStore.find(&source);
        stored.sources.push_back({other == universe.pathsToStore.end() ? source.dataPath : other->second,
                                  source.scene, source.uuid, REF_landmarks(source, changed[i])});
    }
    return stored;
}

// ---- Coming back

namespace {

/// The first fileset is the scene's own, whatever older files say of it. What they have in further ones of its own belongs there, too.
void gatherOwnFiles(RefStored& stored) {
    // Old indices are mapped to new ones. With isAlternative true, false, true, the first is kept
    // as the scene's own, the second is folded into it and the third becomes 1, so places is 0, 0,
    // 1. Of a fileset folded in, the files stay but its name, colour and other settings are
    // dropped.
    std::vector<RefStoredFileset> filesets;
    std::vector<int32_t> places;
    for (RefStoredFileset& each : stored.filesets) {
        const bool isOwn = filesets.empty() || !each.isAlternative;
        places.push_back(isOwn ? 0 : static_cast<int32_t>(filesets.size()));
        if (isOwn && !filesets.empty()) continue;
        each.isAlternative = !isOwn;
        filesets.push_back(std::move(each));
    }
    // Indices out of range are left as they are. The list of filesets can only get shorter, so
    // they stay out of range and isSound refuses them.
    for (RefStoredFile& file : stored.files)
        if (file.fileset >= 0 && static_cast<size_t>(file.fileset) < places.size())
            file.fileset = places[static_cast<size_t>(file.fileset)];
    stored.filesets = std::move(filesets);
}

/// Places that exist, before those that refer to them: what comes out of a file may be anything.
bool isSound(const RefStored& stored) {
    // The sign is tested first, since a negative place would turn into a huge size_t.
    const auto isIn = [](int32_t place, size_t size) {
        return place >= 0 && static_cast<size_t>(place) < size;
    };
    for (size_t i = 0; i < stored.files.size(); ++i) {
        const RefStoredFile& file = stored.files[i];
        if (!isIn(file.source, stored.sources.size()) || !isIn(file.fileset, stored.filesets.size()))
            return false;
        // A parent has to stand before its child, which also rules out loops, and in the same
        // fileset.
        if (file.parent != -1 &&
            (!isIn(file.parent, i) || stored.files[static_cast<size_t>(file.parent)].fileset != file.fileset))
            return false;
        if (file.original == -1) continue;
        // Only files in alternatives have originals, and these lie in fileset 0. This relies on
        // gatherOwnFiles having run before.
        if (file.fileset == 0 || !isIn(file.original, i)) return false;
        if (stored.files[static_cast<size_t>(file.original)].fileset != 0) return false;
    }
    return true;
}

const RefLayerSettings* find(const std::vector<RefLayerSettings>& layers, int32_t number) {
    // A binary search: the layers must be sorted by number, which takeOver sees to before it calls
    // follow.
    const auto found = std::ranges::lower_bound(layers, number, {}, &RefLayerSettings::number);
    return found != layers.end() && found->number == number ? &*found : nullptr;
}
// Two nulls are the same, too: a layer without settings on both sides counts as unchanged.
bool areSame(const RefLayerSettings* a, const RefLayerSettings* b) {
    return a && b ? *a == *b : a == b;
}

/// What a user has set stays; what he has left alone follows its scene.
void follow(RefPlacement& own, const RefShownAs& before, const RefShownAs& now) {
    // Works on a copy, because the second loop still has to look up what own.layers held at first.
    // Entries equal to the former scene settings go; then the scene's present ones come in
    // wherever the user's and the former ones agree, including layers that neither had. A layer
    // that the user has put back, so that only before has it, gets nothing from now.
    std::vector<RefLayerSettings> layers = own.layers;
    std::erase_if(layers, [&](const RefLayerSettings& layer) {
        return areSame(&layer, find(before.layers, layer.number));
    });
    for (const RefLayerSettings& layer : now.layers)
        if (areSame(find(own.layers, layer.number), find(before.layers, layer.number)))
            layers.push_back(layer);
    std::ranges::sort(layers, {}, &RefLayerSettings::number);
    own.layers = std::move(layers);

    const auto bits = [](const std::vector<uint64_t>& words, size_t i) {
        return i < words.size() ? words[i] : 0;
    };
    std::vector<uint64_t>& gone = own.goneObjects;
    gone.resize(std::max({gone.size(), before.goneObjects.size(), now.goneObjects.size()}));
    for (size_t i = 0; i < gone.size(); ++i) {
        // Bits that differ from before are the user's doing and stay; the others come from now.
        // With own 0110, before 0010 and now 1001, set is 0100 and the result 0100 | 1001 = 1101.
        const uint64_t set = gone[i] ^ bits(before.goneObjects, i);
        gone[i] = (gone[i] & set) | (bits(now.goneObjects, i) & ~set);
    }
    while (!gone.empty() && gone.back() == 0) gone.pop_back();

    // A value equal to the former one counts as left alone, even if the user chose it himself.
    if (own.isVisible == before.isVisible) own.isVisible = now.isVisible;
    if (own.colour == before.colour) own.colour = now.colour;
    if (own.transform == before.transform) own.transform = now.transform;
}

// Does one rebuilding: run() is called once, and the stored record is used up by it, as settings
// are renumbered in place and moved out.
class Return {
 public:
    // There must be a current universe. m_places gets its full size here and never grows, so
    // references to its entries stay valid while files are brought back.
    Return(RefStored& stored, std::string folder)
        : m_stored(stored),
          m_folder(std::move(folder)),
          m_universe(*RefUniverse::current()),
          m_places(stored.files.size()) {}

    void run() {
        m_universe.isVisible = m_stored.isVisible;
        m_universe.colour = m_stored.colour;
        for (const RefStoredFileset& each : m_stored.filesets) {
            auto* fileset = new RefFileset(each.isAlternative);
            static_cast<RefFilesetSettings&>(*fileset) = each.settings;
            fileset->isPlaced = true;
            m_universe.filesets.push_back(fileset);
        }
        for (const RefStoredSource& each : m_stored.sources) m_sources.push_back(open(each));
        // In stored order, so that parents and originals are there before what refers to them. New
        // instances wait for a second pass, since only then is it known which nested files no
        // stored one has taken.
        for (size_t i = 0; i < m_places.size(); ++i) bringBack(i);
        for (size_t i = 0; i < m_places.size(); ++i) addNewInstances(i);
        noteRenewed();
        // Nulls are added as well: the position in this list has to remain the index of the stored
        // file.
        for (const Place& place : m_places) m_universe.numbered.push_back(place.file);
    }

 private:
    struct Place {
        RefFile* file = nullptr;  ///< null when its scene doesn't show it any more
        bool isAnew = false;      ///< what it shows comes from its data, not from what was stored
    };
    using Name = std::pair<const RefFile*, std::string>;  ///< what shows it, and its scene

    std::shared_ptr<RefSource> open(const RefStoredSource& stored) {
        std::filesystem::path path = stored.dataPath;
        // A path that is still relative after this is not looked for at all and is reported as
        // missing.
        if (path.is_relative() && !m_folder.empty()) path = (m_folder / path).lexically_normal();
        RefFound found{path, nullptr, hpfNotOpened};
        if (path.is_absolute()) found = REF_find_data(path, stored.scene, {m_folder, m_stored.folder});
        // Changed data are reported but used all the same; renumbering() then adapts the settings.
        if (found.data && found.data->contents.uuid != stored.uuid)
            m_universe.problems.emplace_back(SR_REFERENCE_CHANGED, found.path);
        if (found.data) return REF_source_of(std::move(found.data));
        m_universe.problems.emplace_back(
            found.status == hpfNotOpened ? SR_REFERENCE_MISSING : SR_REFERENCE_UNREADABLE, found.path);
        // A source that the universe already knows by this uuid comes first. Otherwise a
        // placeholder keeps the scene, uuid and landmarks, so that settings can still be matched
        // later.
        if (auto known = m_universe.knownSource(stored.uuid)) return known;
        return REF_missing_source(found.path, stored.scene, stored.uuid, stored.landmarks);
    }

    /// Null while the numbers are those that were stored.
    const RefRenumbering* renumbering(int32_t from, const RefSource& to) {
        const RefStoredSource& before = m_stored.sources[static_cast<size_t>(from)];
        if (!to.data || to.uuid == before.uuid) return nullptr;
        // Kept for each pair of stored source and present one, so placements share the work. The
        // pair is needed because an instance takes its original's source, which need not be the
        // one opened for its own stored index.
        const auto [found, isNew] = m_renumberings.try_emplace({from, &to}, nullptr);
        if (isNew) found->second = std::make_shared<RefRenumbering>(before.landmarks, to.data->contents);
        return found->second.get();
    }

    const Place& placeOf(int32_t place) const {
        // An empty Place for -1 lets callers read file and isAnew without asking first whether
        // there is a parent or an original.
        static const Place none;
        return place < 0 ? none : m_places[static_cast<size_t>(place)];
    }

    void bringBack(size_t index) {
        RefStoredFile& stored = m_stored.files[index];
        const std::shared_ptr<RefSource>& source = m_sources[static_cast<size_t>(stored.source)];
        const Place &parent = placeOf(stored.parent), &original = placeOf(stored.original);
        // The place stays null, so everything below this file, and every instance of it, is left
        // out in turn.
        if ((stored.parent >= 0 && !parent.file) || (stored.original >= 0 && !original.file)) return;

        Place& place = m_places[index];
        // The parent's nested files were already made from its new data. The stored one takes over
        // the next with its scene; when none is left, the scene no longer shows it and its
        // settings go.
        if (parent.isAnew && stored.isShownByScene) {
            place = {takeNew(*parent.file, sceneOf(*source)), true};
            if (!place.file) return;
        } else {
            // An instance shares its original's source, whatever its own stored index says.
            auto file =
                std::make_unique<RefFile>(original.file ? original.file->source : source, original.file);
            place.file = file.get();
            if (!original.file) file->closesCircle = stored.closesCircle;
            REF_link_file(std::move(file), m_universe.filesets[static_cast<size_t>(stored.fileset)],
                          parent.file);
            // Instances are never marked as anew: their nested files come back through their own
            // originals, and addNewInstances supplies the rest.
            place.isAnew = !original.file && renumbering(stored.source, *source);
            if (place.isAnew) addNested(*place.file);
        }
        takeOver(stored, *place.file);
    }

    void takeOver(RefStoredFile& stored, RefFile& file) {
        RefPlacement& settings = stored.placement;
        // All three have to be in the new numbering before follow compares them. Renumbering can
        // upset the order of layers, hence the sorting after it.
        if (const RefRenumbering* renumbered = renumbering(stored.source, *file.source)) {
            renumbered->apply(settings);
            renumbered->apply(stored.shownAs);
            renumbered->apply(stored.worn);
        }
        REF_sort_layers(settings.layers);
        REF_sort_layers(stored.shownAs.layers);
        // Where the stored shownAs itself is taken, follow compares it with an equal one and the
        // user's settings come out as they were.
        if (stored.isShownByScene && !file.shownAs)
            file.shownAs = std::make_unique<RefShownAs>(
                file.original && file.original->shownAs ? *file.original->shownAs : stored.shownAs);
        if (stored.isShownByScene) follow(settings, stored.shownAs, *file.shownAs);
        REF_wear(file, stored.worn);
        // Assigns the placement part only; links, source and shownAs of the file are left alone.
        static_cast<RefPlacement&>(file) = std::move(settings);
    }

    static const std::string& sceneOf(const RefSource& source) {
        // The data path stands in where no scene is known, so that nested files can still be
        // matched by name.
        return source.scene.empty() ? source.dataPath : source.scene;
    }

    /// What the data show now waits for the settings that were stored.
    void addNested(RefFile& top) {
        if (!REF_add_nested(top)) {
            m_universe.problems.emplace_back(SR_REFERENCE_UNREADABLE, top.source->dataPath);
            return;
        }
        // Takes in all levels below top, each file under its direct parent, in the order of the
        // walk.
        for (RefFile* each = top.firstChild; each; each = nextFile(each, &top)) {
            m_new[{each->parent, sceneOf(*each->source)}].push_back(each);
            m_isNew.insert(each);
        }
    }
    /// Of several with one scene, each takes the next.
    RefFile* takeNew(const RefFile& parent, const std::string& scene) {
        const auto found = m_new.find({&parent, scene});
        if (found == m_new.end()) return nullptr;
        // The queue can't be empty, as its entry is erased along with the last file. Taking it out
        // of m_isNew tells addNewInstances that a stored file has claimed it.
        RefFile* const taken = found->second.front();
        found->second.pop_front();
        if (found->second.empty()) m_new.erase(found);
        m_isNew.erase(taken);
        return taken;
    }

    /// Alternatives show what their originals have got.
    void addNewInstances(size_t index) {
        const Place &place = m_places[index], &original = placeOf(m_stored.files[index].original);
        if (!place.file || !original.isAnew) return;
        // Children that a stored file has claimed are passed over, since their instances in
        // alternatives were stored, too, or had been removed there.
        for (RefFile* each = original.file->firstChild; each; each = each->next)
            if (m_isNew.contains(each))
                REF_link_file(REF_new_instance(*each), place.file->fileset, place.file);
    }

    /// For bookmarks, which are read later.
    void noteRenewed() {
        // Asking renumbering() first also makes an entry that no file has needed so far, so the
        // at() below finds it.
        for (size_t i = 0; i < m_sources.size(); ++i)
            if (renumbering(static_cast<int32_t>(i), *m_sources[i]))
                m_universe.renewed.push_back(
                    {m_stored.sources[i].uuid, m_sources[i],
                     m_renumberings.at({static_cast<int32_t>(i), m_sources[i].get()})});
    }

    // Not const, since takeOver changes and empties its files' settings; it has to outlive this
    // object.
    RefStored& m_stored;
    const std::string m_folder;
    RefUniverse& m_universe;
    // Parallel to m_stored.sources, so a stored file's source index fits both.
    std::vector<std::shared_ptr<RefSource>> m_sources;
    std::vector<Place> m_places;  ///< of the stored files
    std::map<std::pair<int32_t, const RefSource*>, std::shared_ptr<const RefRenumbering>> m_renumberings;
    std::map<Name, std::deque<RefFile*>> m_new;
    std::unordered_set<const RefFile*> m_isNew;  ///< the same ones
};

}  // namespace

void REF_renumber_bookmarks() {
    RefUniverse* const universe = RefUniverse::find(VO_getUniverse());
    if (!universe || universe->renewed.empty()) return;
    std::map<std::array<uint32_t, 4>, RefRenewed> changed;
    // The exchange empties the list, so a second call changes nothing. Should one uuid occur
    // twice, the first entry counts.
    for (RefRenewed& each : std::exchange(universe->renewed, {})) changed.emplace(each.before, each);
    const auto renumberFiles = [&](std::vector<ViewBookMark::File>& files) {
        for (auto& [fileset, uuid] : files)
            if (const auto found = changed.find(uuid); found != changed.end())
                uuid = found->second.source->uuid;
    };
    const auto renumberLayers = [&](std::vector<ViewBookMark::FileLayer>& layers) {
        // A layer without a counterpart in the new data is dropped from the bookmark; those of
        // unchanged files stay untouched.
        std::erase_if(layers, [&](ViewBookMark::FileLayer& layer) {
            const auto found = changed.find(layer.first.second);
            if (found == changed.end()) return false;
            const auto number = found->second.numbers->layer(layer.second);
            if (number) layer = {{layer.first.first, found->second.source->uuid}, *number};
            return !number;
        });
    };
    for (const auto& bookmark : VO_getUniverse()->bookmarks) {
        renumberFiles(bookmark->files.visible), renumberFiles(bookmark->files.invisible);
        renumberLayers(bookmark->fileLayers.visible), renumberLayers(bookmark->fileLayers.invisible);
    }
}

// Filesets are put in order before the check, which takes number 0 for the scene's own. An unsound
// record is refused as a whole: nothing of it is built, and one problem is noted.
void REF_bring_back(RefStored& stored, const std::string& folder) {
    gatherOwnFiles(stored);
    if (isSound(stored))
        Return(stored, folder).run();
    else
        RefUniverse::current()->problems.emplace_back(SR_REFERENCES_CORRUPTED, "");
}

}  // namespace qxDMD
