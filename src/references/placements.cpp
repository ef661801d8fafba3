/*
 * Answers how files, layers and objects of other scenes appear in this one, by laying this scene's
 * settings over the data that was read. Placed files form trees under filesets, and `nextFile`
 * walks them; several files may share one `RefSource`. Layers and objects are made by their file
 * on first request and ask it for everything, from where questions of visibility, colour and place
 * go on to parents and fileset. The universe owns the filesets and knows sources only weakly, so
 * that the same data file can be shared while it is in use. Contents may be absent at any time,
 * which callers must allow for.
 */
#include "references/placements.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/linear/shapes.h"
#include "base/os/files.h"
#include "display/entities/space_points.h"
#include "events/deletions.h"
#include "events/events.h"
#include "references/data.h"
#include "references/edits.h"
#include "scene/places/transform.h"
#include "shading/render_info.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;

namespace qxDMD {

// ---- Layers

const RefLayerData& RefLayer::data() const {
    // Needs the file to have contents; callers that can't be sure must ask `contents()` first.
    return file->contents()->layers[place];
}

bool RefLayer::isPicked() const {
    return file->picks && std::ranges::binary_search(file->picks->layers, place);
}

// Goes by the layer's number, not its place in the file. Null means that the layer is shown as its
// own scene has it.
const RefLayerSettings* RefLayer::ownSettings() const {
    return file->settingsOf(data().number);
}

// The layer as its own scene has it, whatever has been set here. The colour isn't copied.
RefLayerSettings RefLayer::sceneSettings() const {
    const RefLayerData& layer = data();
    RefLayerSettings settings;
    settings.number = layer.number;
    settings.sceneName = settings.name = layer.name;
    settings.isVisible = layer.isVisible;
    settings.symmetry = layer.symmetry;
    return settings;
}

// A negative folder stands for the top level.
RefLayer* RefLayer::folder() const {
    const int32_t folder = data().folder;
    return folder < 0 ? nullptr : file->layer(static_cast<size_t>(folder));
}

bool RefLayer::isGone() const {
    return file->isLayerGone(place);
}
bool RefLayer::isVisible() const {
    const RefLayerSettings* own = ownSettings();
    // A layer that was removed counts as invisible. Folders above aren't asked; `isShown` does
    // that.
    return own ? own->isVisible && !own->isGone : data().isVisible;
}
const std::string& RefLayer::name() const {
    const RefLayerSettings* own = ownSettings();
    return own ? own->name : data().name;
}
RefSymmetry RefLayer::symmetry() const {
    const RefLayerSettings* own = ownSettings();
    return own ? own->symmetry : data().symmetry;
}
std::optional<LayerColour> RefLayer::colour() const {
    // There are three cases: a colour set here, no colour by choice here, which hides the one in
    // the data, and nothing said here, which leaves the data's colour.
    if (const RefLayerSettings* own = ownSettings(); own && own->hasOwnColour)
        return own->colour.isSet ? std::optional(own->colour.rgba) : std::nullopt;
    return data().hasColour ? std::optional(data().colour) : std::nullopt;
}

bool RefLayer::isShown() const {
    for (const RefLayer* layer = this; layer; layer = layer->folder())
        if (!layer->isVisible()) return false;
    // The file goes on to ask its parents and its fileset.
    return file->isShown();
}

// The outermost colour wins. The file's answer, which includes parents and fileset, comes before
// all layers; then each folder on the way up overrides what was found below. A red layer in a blue
// folder shows blue.
std::optional<LayerColour> RefLayer::shownColour() const {
    std::optional<LayerColour> outermost = file->shownColour();
    if (outermost) return outermost;
    for (const RefLayer* layer = this; layer; layer = layer->folder())
        if (const auto own = layer->colour()) outermost = own;
    return outermost;
}

// A layer's symmetry counts only while every folder above has some symmetry too.
bool RefLayer::isReflected() const {
    for (const RefLayer* above = folder(); above; above = above->folder())
        if (above->symmetry() == RefSymmetry::None) return false;
    return symmetry() != RefSymmetry::None;
}
bool RefLayer::showsOriginal() const {
    // Without the second half, a layer set to show only its reflection would vanish altogether
    // when a folder above switches reflection off.
    return symmetry() != RefSymmetry::ReflectionOnly || !isReflected();
}
AffineMatrix RefLayer::reflection() const {
    const LayerPlane& plane = data().plane;
    AffineMatrix matrix;
    matrix.mirror({qxLinear::Point(plane.origin), qxLinear::Normal(qxLinear::Vector(plane.normal))});
    return matrix;
}

// ---- Objects

bool RefObject::isPicked() const {
    return file->picks && std::ranges::binary_search(file->picks->objects, index);
}
RefKind RefObject::kind() const {
    return file->contents()->kind(index);
}
std::string_view RefObject::name() const {
    return file->contents()->name(index);
}
RefLayer* RefObject::layer() const {
    return file->layer(static_cast<size_t>(file->contents()->layerOf[index]));
}
RefObject* RefObject::group() const {
    const int32_t group = file->contents()->groupOf[index];
    return group < 0 ? nullptr : file->object(static_cast<size_t>(group));
}
bool RefObject::isGone() const {
    return file->isObjectGone(index);
}
// Asked in this order, an object that is gone needs no look at its layer.
bool RefObject::isShown() const {
    return !isGone() && layer()->isShown();
}
AffineMatrix RefObject::worldMatrix() const {
    return file->worldMatrix();
}

std::shared_ptr<const RefPicture> RefObject::picture() const {
    return file->picture(index);
}

void RefObject::addMark(std::unique_ptr<RefMark> mark) {
    // The list is made with the first mark and dropped with the last, so an object without marks
    // holds just a null pointer.
    if (!m_marks) m_marks = std::make_unique<std::vector<std::unique_ptr<RefMark>>>();
    m_marks->push_back(std::move(mark));
}
RefMark* RefObject::findMark(const void* key) const {
    if (!m_marks) return nullptr;
    // Keys aren't checked for duplicates when added; the first mark with the key is found.
    const auto found = std::ranges::find(*m_marks, key, [](const auto& mark) { return mark->key; });
    return found == m_marks->end() ? nullptr : found->get();
}
bool RefObject::removeMark(const void* key) {
    const RefMark* mark = findMark(key);
    if (!mark) return false;
    // Erases by address, so of several marks with one key only the first goes.
    std::erase_if(*m_marks, [mark](const auto& each) { return each.get() == mark; });
    if (m_marks->empty()) m_marks = nullptr;
    return true;
}

// ---- Files

RefFile::RefFile(std::shared_ptr<RefSource> shown, RefFile* of) : source(std::move(shown)), original(of) {
    // A file with an original is an instance: it takes over the original's circle flag and is
    // listed under it until its destructor takes it off.
    if (!original) return;
    closesCircle = original->closesCircle;
    RefUniverse::current()->instances.add(original, this);
}

RefFile::~RefFile() {
    // However deep they are nested, one after the other.
    std::vector<RefFile*> below;
    // All files below are gathered while the links are whole, as `nextFile` needs them. Then each
    // loses its children, so that its own destructor finds nothing below and doesn't recurse. For
    // A over B over C, A's destructor deletes both B and C.
    for (RefFile* each = firstChild; each; each = nextFile(each, this)) below.push_back(each);
    for (RefFile* each : below) each->firstChild = nullptr;
    for (RefFile* each : below) delete each;
    // `find` rather than `current`, which might make new data while the old is being taken down.
    RefUniverse* universe = original ? RefUniverse::find(VO_getUniverse()) : nullptr;
    if (universe) universe->instances.remove(original, this);
    api_notify_reference_deleted(this);
    if (m_parts) {
        // Layers and objects are known to others by address, so each is reported before the
        // vectors go.
        for (RefLayer& each : m_parts->layers) api_notify_reference_deleted(&each);
        for (RefObject& each : m_parts->objects) api_notify_reference_deleted(&each);
    }
    DISP_reference_freed(this);
    qxHearthBase::undoForget(this);
}

// Null while the data isn't loaded, and for a file that closes a circle even when its source has
// data.
const RefContents* RefFile::contents() const {
    return source->data && !closesCircle ? &source->data->contents : nullptr;
}

// Asks the disk on each call. Missing data outweighs a missing scene, and a query that fails for
// the data gives no verdict, while one that fails for the scene counts as missing. Contents that
// aren't loaded count as out of date.
RefStatus RefFile::status() {
    const auto find = [&] {
        if (closesCircle) return RefStatus::Unknown;
        qxOS::FileStatus data, scene;
        if (qxOS::File(source->dataPath).query(data)) return RefStatus::Unknown;
        if (!data.exists) return RefStatus::DataMissing;
        if (qxOS::File(source->scene).query(scene) || !scene.exists) return RefStatus::SceneMissing;
        const RefContents* its = contents();
        return its && its->isUpToDate(scene) ? RefStatus::UpToDate : RefStatus::SceneModified;
    };
    const RefStatus now = find();
    // The new status is kept before the notice goes out, and only a change is told.
    if (std::exchange(m_status, now) != now) MSG_send_ref_file_status_changed(*this);
    return now;
}

// Needs the source's data. Whoever asks it for pictures or shaders calls this afterwards, as
// asking may have loaded something.
void RefFile::tellNews() {
    const qxHearthBase::RecordsStay stay;
    if (source->data->hasNews()) MSG_send_ref_file_modified(*this, {RefFileModification::Loaded});
}
std::shared_ptr<const RefPicture> RefFile::picture(size_t index) {
    if (!contents()) return nullptr;
    // Held before listeners are told, so the answer doesn't depend on what they do.
    auto found = source->data->picture(index);
    tellNews();
    return found;
}
IR_ShaderEntry* RefFile::shaders() {
    if (!contents()) return nullptr;
    IR_ShaderEntry* const found = source->data->shaders();
    tellNews();
    return found;
}

std::string RefFile::name() const {
    return qxOS::Filename(source->scene).basename();
}

// One hidden file hides all that is nested in it. A file without a fileset is judged by its
// parents alone.
bool RefFile::isShown() const {
    for (const RefFile* file = this; file; file = file->parent)
        if (!file->isVisible) return false;
    return !fileset || fileset->isShown();
}

// The fileset's colour comes first, then that of the outermost file that has one, as later finds
// on the way up replace earlier ones.
std::optional<LayerColour> RefFile::shownColour() const {
    std::optional<LayerColour> outermost = fileset ? fileset->shownColour() : std::nullopt;
    if (outermost) return outermost;
    for (const RefFile* file = this; file; file = file->parent)
        if (file->colour.isSet) outermost = file->colour.rgba;
    return outermost;
}

AffineMatrix RefFile::localMatrix() const {
    return DAG_transform_to_matrix(transform);
}
// The file's own transform applies first, then each parent's outwards; the order matters, as
// matrices don't commute. The fileset's matrix is left out here and comes last in `parentSpace`.
AffineMatrix RefFile::globalMatrix() const {
    AffineMatrix matrix = localMatrix();
    for (const RefFile* above = parent; above; above = above->parent) matrix.postMult(above->localMatrix());
    return matrix;
}
AffineMatrix RefFile::parentSpace() const {
    AffineMatrix matrix = parent ? parent->globalMatrix() : AffineMatrix();
    if (fileset) matrix.postMult(fileset->matrix());
    return matrix;
}

// Makes layers and objects once, when contents are first there; until then the answer is null.
// `layer` and `object` hand out pointers into both vectors, so these must not grow or be rebuilt
// while the file lives.
RefFile::Parts* RefFile::parts() {
    const RefContents* const data = contents();
    if (!data || m_parts) return m_parts.get();
    m_parts = std::make_unique<Parts>();
    m_parts->layers.reserve(data->layers.size());
    for (size_t i = 0; i < data->layers.size(); ++i)
        m_parts->layers.emplace_back(*this, static_cast<uint32_t>(i));
    m_parts->objects.reserve(data->numObjects());
    for (size_t i = 0; i < data->numObjects(); ++i)
        m_parts->objects.emplace_back(*this, static_cast<uint32_t>(i));
    return m_parts.get();
}
RefLayer* RefFile::layer(size_t place) {
    Parts* const all = parts();
    return all && place < all->layers.size() ? &all->layers[place] : nullptr;
}
// A layer that was removed, itself or with a folder above it, counts as not found.
RefLayer* RefFile::layerOfNumber(int32_t number) {
    if (!contents()) return nullptr;
    const auto& all = contents()->layers;
    const auto found = std::ranges::find(all, number, &RefLayerData::number);
    RefLayer* const layer =
        found == all.end() ? nullptr : this->layer(static_cast<size_t>(found - all.begin()));
    return layer && !layer->isGone() ? layer : nullptr;
}
RefObject* RefFile::object(size_t index) {
    Parts* const all = parts();
    return all && index < all->objects.size() ? &all->objects[index] : nullptr;
}

// Needs `layers` sorted by number. Looking for 7 among 3 and 9 lands on 9, hence the second
// comparison.
const RefLayerSettings* RefFile::settingsOf(int32_t layer) const {
    const auto found = std::ranges::lower_bound(layers, layer, {}, &RefLayerSettings::number);
    return found != layers.end() && found->number == layer ? &*found : nullptr;
}
bool RefFile::isLayerGone(size_t place) const {
    // Only settings made here can remove a layer, so without them there is nothing to climb for.
    if (layers.empty() || !contents()) return false;
    // A layer goes with any folder above it. The climb ends at a negative folder.
    for (auto at = static_cast<int32_t>(place); at >= 0;) {
        const RefLayerData& layer = contents()->layers[static_cast<size_t>(at)];
        const RefLayerSettings* own = settingsOf(layer.number);
        if (own && own->isGone) return true;
        at = layer.folder;
    }
    return false;
}
bool RefFile::isObjectGone(size_t index) const {
    // One bit for each object, 64 to a word: object 130 is bit 2 of word 2. The list may be
    // shorter than the number of objects; what lies beyond its end wasn't removed singly, but can
    // still be gone with its layer.
    if (index / 64 < goneObjects.size() && (goneObjects[index / 64] >> index % 64 & 1)) return true;
    return contents() && index < contents()->numObjects() &&
           isLayerGone(static_cast<size_t>(contents()->layerOf[index]));
}

// The plain pointer holds because the file keeps a share of the picture among its parts. Where no
// picture came, the next call asks again. Unlike `picture`, this sends no notice.
const RefPicture* RefFile::lend(size_t index) {
    if (!parts()) return nullptr;
    auto& lent = m_parts->lent[index];
    if (!lent) lent = source->data->picture(index);
    return lent.get();
}

// Counts nested files as well. One without contents adds nothing itself, but the files below it
// are still visited.
size_t countObjects(const RefFile& root) {
    size_t count = 0;
    for (const RefFile* file = &root; file; file = nextFile(file, &root)) {
        const RefContents* contents = file->contents();
        for (size_t i = 0; contents && i < contents->numObjects(); ++i)
            count += contents->kind(i) != RefKind::Group && !file->isObjectGone(i);
    }
    return count;
}

// Goes down first, then to the next sibling, else up until a parent has one. Under root A with
// children B and C the order is A, B, C, then null. Without a root the walk carries on through the
// siblings at the top level.
RefFile* nextFile(const RefFile* file, const RefFile* root) {
    if (file->firstChild) return file->firstChild;
    while (file != root && !file->next && file->parent) file = file->parent;
    return file == root ? nullptr : file->next;
}

// ---- Filesets

RefFileset::~RefFileset() {
    while (first) {
        // The list moves on before the file is deleted, so `first` never points to a deleted one.
        RefFile* const file = std::exchange(first, first->next);
        delete file;
    }
    api_notify_reference_deleted(this);
    qxHearthBase::undoForget(this);
}

// The universe's switch and colour bear only on alternatives; the scene's own files ignore them.
bool RefFileset::isShown() const {
    const RefUniverse* universe = isAlternative ? RefUniverse::current() : nullptr;
    return isVisible && (!universe || universe->isVisible);
}
std::optional<LayerColour> RefFileset::shownColour() const {
    const RefUniverse* universe = isAlternative ? RefUniverse::current() : nullptr;
    if (universe && universe->colour.isSet) return universe->colour.rgba;
    return colour.isSet ? std::optional(colour.rgba) : std::nullopt;
}
AffineMatrix RefFileset::matrix() const {
    return DAG_transform_to_matrix(transform);
}

// ---- The universe

RefUniverse* RefUniverse::current() {
    // Makes the data on first use. `find` only looks, and answers null where there is none.
    return static_cast<RefUniverse*>(getPerUniverseManager(
        PerUniverseSlot::References, [] { return std::unique_ptr<PerUniverseManager>(new RefUniverse); }));
}
RefUniverse* RefUniverse::find(const VO_Universe* universe) {
    const PerUniverseManagerBlock* managers = universe ? universe->managers.get() : nullptr;
    return managers ? static_cast<RefUniverse*>(managers->get(PerUniverseSlot::References)) : nullptr;
}

RefUniverse::~RefUniverse() {
    // Files that were not placed hang on no fileset, so nobody else would delete them. The list is
    // emptied beforehand.
    for (RefFile* file : std::exchange(unplaced, {})) delete file;
    while (!filesets.empty()) {
        RefFileset* const fileset = filesets.back();
        // Off the list before it is deleted, so that whoever is notified meanwhile doesn't meet it
        // there.
        filesets.pop_back();
        delete fileset;
    }
}

// The scene's own fileset must stay at the front, where `findFile` and packing look for it. It is
// made only while there are no filesets at all.
RefFileset& RefUniverse::original() {
    if (filesets.empty()) {
        auto* fileset = new RefFileset(false);
        fileset->name = "Reference Files";
        fileset->isPlaced = true;
        filesets.push_back(fileset);
        MSG_send_ref_fileset_added(*fileset);
    }
    return *filesets.front();
}

bool RefUniverse::isEmpty() const {
    // Filesets without files don't count.
    return std::ranges::none_of(filesets, &RefFileset::first);
}

RefFile* RefUniverse::findFile(const std::array<uint32_t, 4>& uuid) const {
    RefFile* file = filesets.empty() ? nullptr : filesets.front()->first;
    while (file && file->source->uuid != uuid) file = nextFile(file);
    return file;
}

std::shared_ptr<RefSource> RefUniverse::knownSource(const std::array<uint32_t, 4>& uuid) const {
    const auto found = m_sources.find(qxOS::Uuid(uuid));
    // A source that nobody uses any more can still have an entry; `lock` then answers null.
    return found == m_sources.end() ? nullptr : found->second.lock();
}
void RefUniverse::remember(const std::shared_ptr<RefSource>& source) {
    // Looks for dead entries only when the size is a power of two: at 1024, say, and if none are
    // dead, not again before 2048. Entries that die in between do no harm, as `knownSource`
    // answers null for them.
    if (std::has_single_bit(m_sources.size()))  // now and then: thousands may come in a row
        std::erase_if(m_sources, [](const auto& known) { return known.second.expired(); });
    m_sources[qxOS::Uuid(source->uuid)] = source;
}

// Callers must go on with the source that is returned, which may not be the one they passed. A
// known source without data takes over data and path from the new one, so every file that shares
// it has contents at once. Where the known one has data, it stays as it is.
std::shared_ptr<RefSource> RefUniverse::adopt(const std::shared_ptr<RefSource>& source) {
    auto known = knownSource(source->uuid);
    if (!known) {
        remember(source);
        return source;
    }
    if (!known->data && source->data) {
        known->dataPath = source->dataPath;
        known->data = source->data;
        REF_announce_return(*known);
    }
    return known;
}

void RefUniverse::announce(int what) const {
    MSG_send_ref_draw_attributes_modified({what});
    MSG_send_update();
}

// ---- Notices

static void announceDrawing(RefFile* file, int changes) {
    REF_announce(*file, changes);
    MSG_send_update();
}
static void announceDrawing(RefFileset* fileset, int changes) {
    MSG_send_ref_fileset_modified(*fileset, {changes});
    MSG_send_update();
}
void announceVisibility(RefFile* file) {
    announceDrawing(file, RefFileModification::Visibility);
}
void announceColour(RefFile* file) {
    announceDrawing(file, RefFileModification::Colour);
}
void announceChange(RefFile* file) {
    // Raised before the notice, so listeners see the new count. Visibility and colour leave it
    // alone.
    if (RefUniverse* universe = RefUniverse::current()) ++universe->changes;
    announceDrawing(file, RefFileModification::Box);
}
void announceVisibility(RefFileset* fileset) {
    announceDrawing(fileset, RefFilesetModification::Visibility);
}
void announceColour(RefFileset* fileset) {
    announceDrawing(fileset, RefFilesetModification::Colour);
}
void announceChange(RefFileset* fileset) {
    if (RefUniverse* universe = RefUniverse::current()) ++universe->changes;
    announceDrawing(fileset, RefFilesetModification::Box);
}

}  // namespace qxDMD
