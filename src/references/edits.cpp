#include "references/edits.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "application/redraw.h"
#include "application/undo.h"
#include "application/value_commands.h"
#include "events/events.h"
#include "references/looks.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

using qxHearthBase::RecordsStay;
using qxHearthBase::runCommand;

namespace qxDMD {

void REF_announce(RefFile& file, int changes) {
    const RecordsStay stay;
    std::vector<RefFile*> told = {&file};
    const int nested = changes & RefFileModification::ForNested;
    for (RefFile* each = nested ? file.firstChild : nullptr; each; each = nextFile(each, &file))
        told.push_back(each);
    for (RefFile* each : told) MSG_send_ref_file_modified(*each, {changes});
    redraw_all();
}

void REF_announce_return(const RefSource& source) {
    RefUniverse& universe = *RefUniverse::current();
    const RecordsStay stay;
    std::vector<RefFile*> files;
    for (const RefFileset* fileset : universe.filesets)
        for (RefFile* file = fileset->first; file; file = nextFile(file))
            if (file->source.get() == &source) files.push_back(file);
    if (files.empty()) return;
    ++universe.changes;
    for (RefFile* file : files) {
        file->status();
        REF_announce(*file, RefFileModification::Loaded | RefFileModification::Box);
    }
}

namespace {

void noteChange() {
    if (RefUniverse* universe = RefUniverse::current()) ++universe->changes;
    redraw_all();
}

// ---- Where files stand

/// Nowhere without a fileset.
struct Place {
    RefFileset* fileset = nullptr;
    RefFile* parent = nullptr;
    RefFile* before = nullptr;  ///< the one behind it; null at the end
};
void eachRecord(const Place& place, auto visit) {
    visit(place.fileset);
    visit(place.parent);
    visit(place.before);
}

Place placeOf(const RefFile& file) {
    return {file.fileset, file.parent, file.next};
}

/// The ends of the list that holds the files of a place.
std::pair<RefFile*&, RefFile*&> endsOf(const Place& place) {
    if (place.parent) return {place.parent->firstChild, place.parent->lastChild};
    return {place.fileset->first, place.fileset->last};
}

void unlink(RefFile& file) {
    const auto [first, last] = endsOf(placeOf(file));
    (file.prev ? file.prev->next : first) = file.next;
    (file.next ? file.next->prev : last) = file.prev;
    file.next = file.prev = file.parent = nullptr;
}

void link(RefFile& file, const Place& place) {
    const auto [first, last] = endsOf(place);
    // Who heard of the change may have taken it away.
    const bool isThere =
        place.before && place.before->fileset == place.fileset && place.before->parent == place.parent;
    file.parent = place.parent;
    file.next = isThere ? place.before : nullptr;
    file.prev = file.next ? file.next->prev : last;
    (file.prev ? file.prev->next : first) = &file;
    (file.next ? file.next->prev : last) = &file;
}

std::vector<RefFile*> branchOf(RefFile& file) {
    std::vector<RefFile*> branch;
    for (RefFile* each = &file; each; each = nextFile(each, &file)) branch.push_back(each);
    return branch;
}

void announceRemoval(RefFile& file) {
    const std::vector<RefFile*> branch = branchOf(file);
    for (size_t i = branch.size(); i-- > 0;) MSG_send_ref_file_removed(*branch[i]);
}

void moveFile(RefFile& file, const Place& place) {
    const RecordsStay stay;
    const std::vector<RefFile*> branch = branchOf(file);
    RefFileset* const from = file.fileset;
    if (from) unlink(file);
    for (RefFile* each : branch) each->fileset = place.fileset;
    if (place.fileset) link(file, place);
    RefUniverse::current()->unplaced.erase(&file);
    noteChange();
    if (!from)
        for (RefFile* each : branch) MSG_send_ref_file_added(*each);
    if (from) MSG_send_ref_fileset_modified(*from, {RefFilesetModification::Files});
    if (place.fileset && place.fileset != from)
        MSG_send_ref_fileset_modified(*place.fileset, {RefFilesetModification::Files});
}

/// To nowhere: who runs it has announced that before, as programs that hear of it may edit. Undo and redo do so themselves.
class MoveFileCommand final : public qxHearthBase::ModelCommand<MoveFileCommand> {
 public:
    MoveFileCommand(qxUndo::Group* group, RefFile* file, const Place& to)
        : ModelCommand(group), m_file(this, file), m_from(this, placeOf(*file)), m_to(this, to) {}
    ~MoveFileCommand() override {
        const bool isGone = lastWasDoIt() ? !m_to->fileset : lastWasUndoIt() && !m_from->fileset;
        if (isGone) delete m_file.get();
    }
    bool apply() override {
        const RecordsStay stay;
        if (!m_to->fileset && hasBeenDone()) announceRemoval(*m_file);
        return moveFile(*m_file, *m_to), true;
    }
    bool undo() override {
        const RecordsStay stay;
        if (!m_from->fileset) announceRemoval(*m_file);
        return moveFile(*m_file, *m_from), true;
    }

 private:
    qxHearthBase::Touched<RefFile> m_file;
    qxHearthBase::TouchedAll<Place> m_from, m_to;
};

// ---- Filesets in the scene's list

/// It goes as files do.
class PlaceFilesetCommand final : public qxHearthBase::ModelCommand<PlaceFilesetCommand> {
 public:
    PlaceFilesetCommand(qxUndo::Group* group, RefFileset* fileset)
        : ModelCommand(group), m_fileset(this, fileset), m_isNew(!fileset->isPlaced) {}
    ~PlaceFilesetCommand() override {
        if (m_isNew ? lastWasUndoIt() : lastWasDoIt()) delete m_fileset.get();
    }
    bool apply() override { return toggle(); }
    bool undo() override { return toggle(); }

 private:
    bool toggle() {
        RefUniverse& universe = *RefUniverse::current();
        RefFileset& fileset = *m_fileset;
        const RecordsStay stay;
        if (fileset.isPlaced) {
            if (hasBeenDone()) MSG_send_ref_fileset_removed(fileset);
            if (fileset.isAlternative) VO_removeShaderName(fileset.name.c_str());
            const auto found = std::ranges::find(universe.filesets, &fileset);
            m_index = found - universe.filesets.begin();
            universe.filesets.erase(found);
        } else {
            if (fileset.isAlternative)
                VO_makeUniqueShaderName(std::string(fileset.name).c_str(), &fileset.name);
            const ptrdiff_t end = std::ssize(universe.filesets);
            universe.filesets.insert(universe.filesets.begin() + std::min(m_index, end), &fileset);
        }
        fileset.isPlaced = !fileset.isPlaced;
        noteChange();
        if (fileset.isPlaced) MSG_send_ref_fileset_added(fileset);
        return true;
    }

    qxHearthBase::Touched<RefFileset> m_fileset;
    const bool m_isNew;
    ptrdiff_t m_index = PTRDIFF_MAX;
};

void exchangeName(std::string& other, RefFileset* fileset) {
    std::string before = fileset->name;
    fileset->name = other;
    if (fileset->isAlternative) {
        VO_removeShaderName(before.c_str());
        VO_makeUniqueShaderName(other.c_str(), &fileset->name);
    }
    other = std::move(before);
    MSG_send_ref_fileset_modified(*fileset, {RefFilesetModification::Name});
}
using RenameCommand = qxHearthBase::ExchangeCommand<exchangeName>;

// ---- Layers and objects

int changesBetween(const RefLayerSettings& a, const RefLayerSettings& b) {
    using Is = RefLayerModification;
    int changes = 0;
    if (a.isVisible != b.isVisible || a.isGone != b.isGone) changes |= Is::Visibility;
    if (a.colour != b.colour || a.hasOwnColour != b.hasOwnColour) changes |= Is::Colour;
    if (a.symmetry != b.symmetry) changes |= Is::Symmetry;
    if (a.name != b.name) changes |= Is::Name;
    return changes;
}

/// Also one that is gone.
RefLayer* layerNumbered(RefFile& file, int32_t number) {
    const auto& all = file.contents()->layers;
    const auto found = std::ranges::find(all, number, &RefLayerData::number);
    return file.layer(static_cast<size_t>(found - all.begin()));
}

void exchangeLayer(RefLayerSettings& other, RefFile* file) {
    RefLayer& layer = *layerNumbered(*file, other.number);
    const RefLayerSettings before = layer.settings();
    const auto place = std::ranges::lower_bound(file->layers, other.number, {}, &RefLayerSettings::number);
    const bool isThere = place != file->layers.end() && place->number == other.number;
    if (other == layer.sceneSettings()) {
        if (isThere) file->layers.erase(place);
    } else if (isThere) {
        *place = other;
    } else {
        file->layers.insert(place, other);
    }
    const int changes = changesBetween(before, other);
    other = before;
    noteChange();
    MSG_send_ref_layer_modified(layer, {changes});
    MSG_send_update();
}
using LayerCommand = qxHearthBase::ExchangeCommand<exchangeLayer>;

void toggleObject(uint32_t& index, RefFile* file) {
    std::vector<uint64_t>& gone = file->goneObjects;
    if (index / 64 >= gone.size()) gone.resize(index / 64 + 1);
    gone[index / 64] ^= uint64_t{1} << index % 64;
    while (!gone.empty() && gone.back() == 0) gone.pop_back();
    noteChange();
    REF_announce(*file, RefFileModification::Box);
}
using ToggleObjectCommand = qxHearthBase::ExchangeCommand<toggleObject>;

}  // namespace

// ---- Files

bool REF_put_file(RefFile& file, RefFileset& fileset, RefFile* parent) {
    for (const RefFile* above = parent; above; above = above->parent)
        if (above == &file) return false;
    return runCommand<MoveFileCommand>(&file, Place{&fileset, parent, nullptr});
}

std::unique_ptr<RefFile> REF_new_instance(RefFile& file) {
    std::unordered_map<const RefFile*, RefFile*> copies;
    std::unique_ptr<RefFile> top;
    for (RefFile* each : branchOf(file)) {
        auto copy = std::make_unique<RefFile>(each->source, each->original ? each->original : each);
        qx::copyFields<RefPlacement>(*each, *copy);
        if (each->shownAs) copy->shownAs = std::make_unique<RefShownAs>(*each->shownAs);
        REF_copy_worn(*each, *copy);
        copies.emplace(each, copy.get());
        if (!top)
            top = std::move(copy);
        else
            REF_link_file(std::move(copy), nullptr, copies.at(each->parent));
    }
    return top;
}

RefFile* REF_put_instance(RefFile& file, RefFileset& alternative) {
    RefFile* const instance = REF_new_instance(file).release();
    runCommand<MoveFileCommand>(instance, Place{.fileset = &alternative});
    return instance;
}

void REF_link_file(std::unique_ptr<RefFile> file, RefFileset* fileset, RefFile* parent) {
    for (RefFile* each : branchOf(*file)) each->fileset = fileset;
    link(*file.release(), {.fileset = fileset, .parent = parent});
}

namespace {

/// Programs that hear that something goes may delete it themselves.
class Leaving {
 public:
    explicit Leaving(const void* record) : m_isNews(!std::ranges::count(s_all, record)) {
        s_all.push_back(record);
    }
    ~Leaving() { s_all.pop_back(); }
    Leaving(const Leaving&) = delete;
    Leaving& operator=(const Leaving&) = delete;
    bool isNews() const { return m_isNews; }

 private:
    const bool m_isNews;
    static inline std::vector<const void*> s_all;
};

}  // namespace

void REF_remove_file(RefFile& file) {
    const RecordsStay stay;
    std::vector<RefFile*> leaving;
    for (RefFile* each : branchOf(file))
        RefUniverse::current()->instances.forEach(each,
                                                  [&](RefFile* instance) { leaving.push_back(instance); });
    leaving.push_back(&file);
    for (RefFile* each : leaving) {
        const Leaving its(each);
        if (!each->fileset) continue;
        if (its.isNews()) announceRemoval(*each);
        if (each->fileset) runCommand<MoveFileCommand>(each, Place());
    }
    if (!RefUniverse::current()->unplaced.erase(&file)) return;
    MSG_send_ref_file_removed(file);
    delete &file;
}

RefShownAs REF_shown_without(const RefFile& file, const RefFilesetSettings& from,
                             const RefFilesetSettings& to) {
    RefShownAs shown{file.isVisible && from.isVisible,
                     from.colour.isSet ? from.colour : file.colour,
                     file.transform,
                     file.layers,
                     file.goneObjects,
                     {}};
    if (from.transform == to.transform) return shown;
    const auto back = DAG_transform_to_matrix(to.transform).inverse();
    if (back)
        DAG_transform_from_matrix(
            shown.transform, file.localMatrix() * DAG_transform_to_matrix(from.transform) * *back, false);
    return shown;
}

// ---- Filesets

/// The first of these names that no fileset has.
static std::string freeName(const std::function<std::string(int)>& nameOf) {
    const auto& all = RefUniverse::current()->filesets;
    const auto isTaken = [&](const std::string& name) {
        return std::ranges::find(all, name, &RefFileset::name) != all.end();
    };
    int number = 1;
    while (isTaken(nameOf(number))) ++number;
    return nameOf(number);
}

RefFileset* REF_new_alternative(const std::string& name) {
    auto* fileset = new RefFileset(true);
    fileset->name = !name.empty() ? name : freeName([](int number) {
        return number == 1 ? "Alternative" : "Alternative #" + std::to_string(number);
    });
    runCommand<PlaceFilesetCommand>(fileset);
    return fileset;
}

RefFileset* REF_copy_alternative(const RefFileset& from) {
    if (!from.isAlternative) return nullptr;
    auto* fileset = new RefFileset(true);
    static_cast<RefFilesetSettings&>(*fileset) = from;
    fileset->name = freeName([&](int number) {
        return (number == 1 ? "Copy of " : "Copy (" + std::to_string(number) + ") of ") + from.name;
    });
    runCommand<PlaceFilesetCommand>(fileset);
    for (RefFile* file = from.first; file; file = file->next) REF_put_instance(*file, *fileset);
    return fileset;
}

void REF_empty_fileset(RefFileset& fileset) {
    const RecordsStay stay;
    while (fileset.last) REF_remove_file(*fileset.last);
}

void REF_remove_fileset(RefFileset& fileset) {
    const RecordsStay stay;
    const Leaving its(&fileset);
    REF_empty_fileset(fileset);
    if (fileset.isPlaced && its.isNews()) MSG_send_ref_fileset_removed(fileset);
    REF_empty_fileset(fileset);  // of what programs have put there in answer
    if (fileset.isPlaced) runCommand<PlaceFilesetCommand>(&fileset);
}

void REF_set_name(RefFileset& fileset, const std::string& name) {
    if (!name.empty() && name != fileset.name) runCommand<RenameCommand>(&fileset, name);
}

// ---- Layers and objects

void REF_change_layer(RefLayer& layer, const RefLayerSettings& settings) {
    if (settings != layer.settings()) runCommand<LayerCommand>(layer.file, settings);
}
void REF_remove_layer(RefLayer& layer) {
    RefLayerSettings settings = layer.settings();
    settings.isGone = true;
    REF_change_layer(layer, settings);
}
void REF_remove_object(RefObject& object) {
    if (!object.isGone()) runCommand<ToggleObjectCommand>(object.file, object.index);
}

}  // namespace qxDMD
