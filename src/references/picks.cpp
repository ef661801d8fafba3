// Marks of what is picked of other scenes follow from the pick list. Only those that change are told of.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "application/undo.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "references/edits.h"
#include "scene/reference_kinds.h"
#include "universe/universe.h"

namespace qxDMD {

namespace {

// The pick list sorted by what it means for marks: wholes by address, layers and objects as places
// and indices under their file.
struct Picked {
    std::unordered_set<const void*> wholes;  ///< files and filesets
    std::unordered_map<const RefFile*, RefPicks> parts;

    explicit Picked(const Pick_item* item) {
        for (; item; item = item->next) add(item->kind(), item->object());
        for (auto& [file, picks] : parts) {
            // Both lists must be in order: `markParts` compares them and takes their difference,
            // and `isPicked` of layers and objects searches them by halves.
            std::ranges::sort(picks.layers);
            std::ranges::sort(picks.objects);
        }
    }

 private:
    void add(int32_t kind, const void* object) {
        if (kind == ITEM_REF_FILE || kind == ITEM_REF_FILESET) wholes.insert(object);
        if (kind == ITEM_REF_LAYER) {
            const auto* layer = static_cast<const RefLayer*>(object);
            parts[layer->file].layers.push_back(layer->place);
        }
        if (kind == ITEM_REF_OBJECT) {
            const auto* part = static_cast<const RefObject*>(object);
            parts[part->file].objects.push_back(part->index);
        }
    }
};

// Null for `wanted` means that nothing in the file is picked any more.
void markParts(RefFile& file, const RefPicks* wanted) {
    static const RefPicks none;
    // A copy, because `file.picks` is replaced before the difference is worked out.
    const RefPicks before = file.picks ? *file.picks : none;
    if (!wanted) wanted = &none;
    if (before == *wanted) return;
    // Set before any notice goes out, so listeners already see the new marks. No picks are kept as
    // null, which `isPicked` reads as not picked.
    file.picks = *wanted == none ? nullptr : std::make_unique<RefPicks>(*wanted);
    std::vector<uint32_t> changed;
    // With layers 1 and 3 before and 3 and 5 now, 1 and 5 are told of, one by one. Objects get a
    // single notice for the whole file.
    std::ranges::set_symmetric_difference(before.layers, wanted->layers, std::back_inserter(changed));
    for (const uint32_t place : changed)
        MSG_send_ref_layer_modified(*file.layer(place), {RefLayerModification::Picked});
    if (before.objects != wanted->objects) REF_announce(file, RefFileModification::ObjectsPicked);
}

/// Programs hear of it, and may take files away.
void markPicked() {
    // `find` only looks, where `current` would make the references' data just because something
    // was picked.
    const RefUniverse* universe = RefUniverse::find(VO_getUniverse());
    if (!universe || universe->isEmpty()) return;
    // Held over both loops, as the pointers gathered in the first are still used after notices
    // have gone out.
    const qxHearthBase::RecordsStay stay;
    const Picked picked(PK_active_list());
    std::vector<RefFile*> files;
    // Walks a copy of the list, since listeners may change the real one meanwhile.
    for (RefFileset* fileset : std::vector(universe->filesets)) {
        for (RefFile* file = fileset->first; file; file = nextFile(file)) files.push_back(file);
        const bool isPicked = picked.wholes.contains(fileset);
        if (std::exchange(fileset->isPicked, isPicked) != isPicked)
            MSG_send_ref_fileset_modified(*fileset, {RefFilesetModification::Picked});
    }
    for (RefFile* file : files) {
        const bool isPicked = picked.wholes.contains(file);
        if (std::exchange(file->isPicked, isPicked) != isPicked)
            MSG_send_ref_file_modified(*file, {RefFileModification::Picked});
        const auto parts = picked.parts.find(file);
        // A file with old marks but no new ones has to go through as well, or its marks would
        // stay.
        if (file->picks || parts != picked.parts.end())
            markParts(*file, parts == picked.parts.end() ? nullptr : &parts->second);
    }
}

/// For good, as all else that is cleared.
void clearAll() {
    RefUniverse* universe = RefUniverse::find(VO_getUniverse());
    while (universe && !universe->filesets.empty()) REF_remove_fileset(*universe->filesets.back());
}

}  // namespace

}  // namespace qxDMD

void REF_listen() {
    MSG_connect_pick_list_modified([](int) { qxDMD::markPicked(); });
    // A scope of zero leaves the filesets in place.
    MSG_connect_delete_all([](int, int scope) {
        if (scope) qxDMD::clearAll();
    });
}
