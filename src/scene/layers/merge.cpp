/*
 * Brings the layers of one table into another, or directs what comes to layers that are already
 * there. The constructor takes the mode from the options and plans: it finds counterparts and
 * counts the layers to be made. hasRoom compares that count with the limit and has to be asked
 * before run, which makes the layers without checking. After run, operator[] translates an old
 * layer number into the new one through m_images, which is indexed by old numbers.
 */
#include "scene/layers/merge.h"

#include <algorithm>
#include <set>
#include <string_view>
#include <unordered_map>

#include "options/global.h"
#include "scene/layers/places.h"
#include "scene/layers/table.h"
#include "scene/walks/walkers.h"

namespace {

// LY_NONE is no layer's number, and the table's count leaves out the default layer. With LY_NONE
// at 65535, the numbers 1 to 65534 remain.
constexpr size_t kMostLayers = LY_NONE - 1;

/// The user may have layers found by their numbers.
bool areMatchedByNumber() {
    int byName = 1;
    return tuiGetInteger(nullptr, "ly_name_or_number", &byName) && byName != 1;
}

/// Of layers that come as new ones.
enum class Folders { ComeToo, AreMatched, StayBehind };
Folders askedFolders() {
    const int option = tuiIntegerOption("mo_paste_duplicate_mode");
    return option == 1 ? Folders::AreMatched : option == 2 ? Folders::StayBehind : Folders::ComeToo;
}

/// The number that the next new layer gets. A table that was full before may have room again.
int freeNumber(LayerTable& table) {
    if (table.nextNumber == LY_NONE) table.nextNumber = 0;
    if (layer_table_find(table, table.nextNumber)) layer_table_next_number(table);
    return table.nextNumber;
}

bool isInSelectedFolder(const MO_Layer* layer) {
    for (const MO_Layer* folder = layer->parent; folder; folder = folder->parent)
        if (folder->has(LY_SELECTED)) return true;
    return false;
}

size_t countFrom(MO_Layer* layer) {
    size_t count = 0;
    for (LayerWalker walk(layer); walk.notAtEnd(); walk.next()) ++count;
    return count;
}

}  // namespace

// The initialiser of m_mode calls askedMode, which also writes m_keepsCurrentLayer. That field
// must therefore be declared before m_mode if it has an initialiser of its own.
LayerMerge::LayerMerge(const LayerTable& from, LayerTable& into)
    : m_from(from), m_into(into), m_mode(askedMode()), m_images(from.byNumber.size()) {
    switch (m_mode) {
        case Mode::Match:
        case Mode::Copy:
            findMatches();
            return;
        case Mode::OneLayer:
            m_missing = 1;  // at most
            return;
        case Mode::DuplicateSelected:
            // Just the outermost selected layers are gathered, because duplicate copies everything
            // inside them. A selected layer within a selected folder would otherwise be counted
            // and copied twice.
            for (MO_Layer* layer : into.byNumber)
                if (layer && layer != into.root && layer->has(LY_SELECTED) && !isInSelectedFolder(layer)) {
                    m_selected.push_back(layer);
                    m_missing += countFrom(layer);
                }
            return;
        case Mode::CurrentLayer:
            return;
    }
}

LayerMerge::Mode LayerMerge::askedMode() {
    constexpr int kByMergeMode = 2, kAsNewLayers = 3;
    // With 3 the layers come as new ones, with 2 ly_merge_mode decides, and other values match
    // layers and take over the current one. A merge mode out of range also ends as Match.
    const int keep = tuiIntegerOption("mo_wire_keep_layers");
    if (keep == kAsNewLayers) return layer_reader_flag() ? Mode::CurrentLayer : Mode::Copy;
    const int mode = tuiIntegerOption("ly_merge_mode");
    m_keepsCurrentLayer = keep != kByMergeMode;
    if (m_keepsCurrentLayer || mode < 0 || mode > int(Mode::DuplicateSelected)) return Mode::Match;
    return Mode(mode) == Mode::OneLayer && layer_reader_flag() ? Mode::CurrentLayer : Mode(mode);
}

LayerMerge::Image& LayerMerge::imageOf(const MO_Layer& layer) {
    return m_images[static_cast<size_t>(layer.number)];
}

// ---- Each layer for itself

void LayerMerge::findMatches() {
    // emplace leaves an existing entry alone, so among layers of the same name the first one
    // walked is the match.
    std::unordered_map<std::string_view, MO_Layer*> named;
    for (LayerWalker walk(m_into.root, true); walk.notAtEnd(); walk.next())
        named.emplace(walk.current()->name, walk.current());

    const bool byNumber = areMatchedByNumber();
    const bool areMatched = m_mode == Mode::Match;
    const bool areFoldersMatched = areMatched || askedFolders() == Folders::AreMatched;
    for (LayerWalker walk(m_from.root, true); walk.notAtEnd(); walk.next()) {
        const MO_Layer& layer = *walk.current();
        if (layer.number == 0) {
            imageOf(layer).layer = m_into.root;
            continue;
        }
        const auto found = named.find(layer.name);
        MO_Layer* match = byNumber               ? layer_table_find(m_into, layer.number)
                          : found == named.end() ? nullptr
                                                 : found->second;
        // The folder's image is read here, so the walk has to reach a folder before its contents.
        const MO_Layer* folder = layer.parent ? imageOf(*layer.parent).layer : nullptr;
        // When the folder has no image, `folder` is null, just like the parent of a match at the
        // top level. The last test keeps the two from passing as the same place.
        const bool isThere = byNumber || (match && match->parent == folder && !layer.parent == !folder);
        const bool mayMatch = layer.firstChild ? areFoldersMatched : areMatched;
        if (mayMatch && match && isThere && match->has(LY_FOLDER) == layer.has(LY_FOLDER))
            imageOf(layer).layer = match;
        else if (!layer.firstChild)  // folders are made for what lies in them
            noteMissing(&layer);
    }
}

// Climbs through the folders until one has an image or is already counted, so none counts twice.
// With A and B missing in a new folder F, A adds A and F, B adds only itself, and m_missing grows
// by 3.
void LayerMerge::noteMissing(const MO_Layer* layer) {
    const bool withFolders = m_mode == Mode::Match || askedFolders() != Folders::StayBehind;
    for (; layer && !imageOf(*layer).layer && !imageOf(*layer).isMissing; layer = layer->parent) {
        imageOf(*layer).isMissing = true;
        ++m_missing;
        if (!withFolders) return;
    }
}

bool LayerMerge::hasRoom() const {
    return m_into.count + m_missing <= kMostLayers;
}

void LayerMerge::makeMissing() {
    if (m_mode == Mode::Match && m_into.count == 0) layer_copy_attributes(*m_from.root, *m_into.root);
    std::set<qxOS::Uuid> taken;
    for (LayerWalker walk(m_into.root, true); walk.notAtEnd(); walk.next())
        taken.insert(walk.current()->uuid);

    std::unordered_map<const MO_Layer*, MO_Layer*> last;  // in each folder
    for (LayerWalker walk(m_from.root, true); walk.notAtEnd(); walk.next()) {
        const MO_Layer& layer = *walk.current();
        if (!imageOf(layer).isMissing) continue;
        MO_Layer* folder = layer.parent ? imageOf(*layer.parent).layer : nullptr;
        // Later layers of a folder follow the one placed before, which keeps their order. The key
        // is null for the top level, where layers also land whose folders stay behind.
        MO_Layer*& after = last[folder];
        if (!after) after = endOfFolder(m_into, folder).after;
        after = imageOf(layer).layer = make(layer, folder, after);
        // The copy brings its identifier along and gets a new one only when that is taken.
        if (!taken.insert(after->uuid).second) after->uuid = qxOS::Uuid::generate();
    }
}

/// It keeps its number where that is free.
MO_Layer* LayerMerge::make(const MO_Layer& like, MO_Layer* folder, MO_Layer* after) {
    auto* layer = new MO_Layer(like);
    // The copied links still lead into the tree of `like`, so they are cleared before the layer is
    // placed.
    layer->next = layer->prev = layer->parent = layer->firstChild = nullptr;
    layer->put(LY_CONSTRUCTION, false);
    if (layer_table_find(m_into, layer->number)) layer->number = freeNumber(m_into);
    placeLayer(m_into, layer, {true, folder, after});
    return layer;
}

// ---- All on one layer, or on new layers like the selected ones

/// Named by the options, and made when it is missing.
MO_Layer* LayerMerge::theOneLayer() {
    if (tuiIntegerOption("mo_paste_by_name_or_number")) {
        const int number = tuiGetIntegerValue("mo_paste_layer_number");
        MO_Layer* const layer = layer_table_get_or_create(m_into, number);
        // A number that yields a folder or no layer at all falls back to the default layer.
        return layer && !layer->has(LY_FOLDER) ? layer : m_into.root;
    }
    const std::string_view name = tuiStringOption("mo_paste_layer_name");
    MO_Layer* layer = name.empty() ? nullptr : layer_table_find_by_name(m_into, name);
    if (layer && !layer->has(LY_FOLDER)) return layer;
    // A name that belongs to a folder ends here too, as does an empty one, which thus gets a new
    // layer on each run.
    layer = layer_table_get_or_create(m_into, freeNumber(m_into));
    if (!name.empty()) layer_set_name(m_into, *layer, name);
    return layer;
}

MO_Layer* LayerMerge::duplicate(const MO_Layer& layer, MO_Layer* folder, MO_Layer* after) {
    MO_Layer* const copy = make(layer, folder, after);
    // The original stays in the same table, so the copy always needs an identifier of its own.
    copy->uuid = qxOS::Uuid::generate();
    imageOf(layer).layer = copy;
    MO_Layer* last = nullptr;
    for (const MO_Layer* child = layer.firstChild; child; child = child->next)
        last = duplicate(*child, copy, last);
    // Children are copied before this line is reached, and each copy that isn't a folder becomes
    // current in turn, so the last one made stays current.
    if (!copy->has(LY_FOLDER)) layer_table_set_creation_layer(m_into, copy->number);
    return copy;
}

void LayerMerge::run() {
    switch (m_mode) {
        case Mode::Match:
        case Mode::Copy:
            makeMissing();
            break;
        case Mode::OneLayer:
            std::ranges::fill(m_images, Image{theOneLayer()});
            break;
        case Mode::CurrentLayer:
            std::ranges::fill(m_images, Image{layer_table_find(m_into, layer_table_creation_layer(m_into))});
            break;
        case Mode::DuplicateSelected:  // what comes was taken from this scene, and has its numbers
            // The images are laid out by the numbers in m_into before any copy is made, because
            // duplicate files each copy under its original's number.
            m_images.assign(m_into.byNumber.size(), {});
            for (MO_Layer* layer : m_selected) duplicate(*layer, layer->parent, layer);
            break;
    }
    // A layer that kept its number may have taken the next one: if 5 was next and an incoming 5
    // was placed, the next number moves on here.
    freeNumber(m_into);
    if (m_keepsCurrentLayer) layer_table_set_creation_layer(m_into, (*this)[m_from.creationLayer]);
}

// Numbers beyond the images and those without one give 0, the default layer. A negative number
// turns into a huge size_t and is caught by the same test.
int LayerMerge::operator[](int number) const {
    const auto place = static_cast<size_t>(number);
    const MO_Layer* layer = place < m_images.size() ? m_images[place].layer : nullptr;
    return layer ? layer->number : 0;
}
