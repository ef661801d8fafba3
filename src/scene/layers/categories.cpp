#include "scene/layers/categories.h"

#include <algorithm>

#include "events/deletions.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "options/global.h"
#include "scene/layers/cache.h"
#include "scene/layers/layers.h"
#include "scene/walks/walkers.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

constexpr size_t kLongestName = 256, kLongestDescription = 80;

/// Each of the user's categories that hold the layer, alone or with a folder, until one answers true.
bool anyHolder(const CategoryList& list, const MO_Layer* layer, const auto& visit) {
    for (; layer; layer = layer->parent)
        for (auto [it, end] = list.holders.equal_range(layer->number); it != end; ++it)
            if (visit(*it->second)) return true;
    return false;
}

bool isHeld(const MO_Layer* layer) {
    const CategoryList* list = VO_getCategoryList();
    return list && anyHolder(*list, layer, [](const MO_Category&) { return true; });
}

bool isAllUncategorized(const MO_Layer& layer) {
    if (isHeld(&layer)) return false;
    for (LayerWalker walk(layer.firstChild, true); walk.notAtEnd(); walk.next())
        if (isHeld(walk.current())) return false;
    return true;
}

/// Those that find their layers themselves, in their order. What holds a folder holds all that lies in it.
struct Builtin {
    std::string_view name;
    bool (*holds)(const MO_Layer& layer);
};
constexpr Builtin kBuiltins[] = {
    {"Uncategorized Layers", isAllUncategorized},
    {"Reference Layers", [](const MO_Layer& layer) { return LY_layer_reference(&layer); }},
    {"Selected Layers", [](const MO_Layer& layer) { return layer.has(LY_SELECTED); }},
};

const Builtin* builtin(std::string_view name) {
    const auto found =
        std::ranges::find_if(kBuiltins, [&](const Builtin& each) { return name.starts_with(each.name); });
    return found == std::end(kBuiltins) ? nullptr : found;
}

std::vector<int> membersOf(const Builtin& category) {
    std::vector<int> numbers;
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next()) {
        if (walk.currentNumber() == 0 || !category.holds(*walk.current())) continue;
        numbers.push_back(walk.currentNumber());
        walk.prune();
    }
    std::ranges::sort(numbers);
    return numbers;
}

void enter(MO_Category& category, int layer) {
    if (category.added.insert(layer).second) category.home.holders.emplace(layer, &category);
}
void leave(MO_Category& category, int layer) {
    if (!category.added.erase(layer)) return;
    auto [it, end] = category.home.holders.equal_range(layer);
    category.home.holders.erase(
        std::find_if(it, end, [&](const auto& holder) { return holder.second == &category; }));
}

/// What layers show has to be worked out anew, and with them the folders around, which are shown for what lies in them.
void lookAgain(const std::vector<int>& layers) {
    std::set<const MO_Layer*> tops;
    for (const int number : layers) {
        const MO_Layer* top = LY_get_layer(number);
        while (top && top->parent) top = top->parent;
        if (top) tops.insert(top);
    }
    for (const MO_Layer* top : tops) LayerCache_invalidate_subtree(*top);
}

/// A folder holds what lies in it. Layers that came before it don't stay behind when it leaves.
void dropHeldByFolders(MO_Category& category) {
    for (const int layer : std::vector<int>(category.added.begin(), category.added.end())) {
        const MO_Layer* held = LY_get_layer(layer);
        if (held && MO_category_has_member(&category, LY_layer_number(held->parent))) leave(category, layer);
    }
}

/// The category decides anew about layers that have come or gone.
void membershipChanged(const MO_Category& category, const std::vector<int>& layers) {
    lookAgain(layers);
    if (!category.on)
        for (const int layer : layers) MSG_send_layer_visibility_modified(layer);
}

void show(int layer, bool on) {
    on ? LY_show_only_of(layer) : LY_hide_of(layer);
}
/// Or later, if that has to wait.
void showAll(MO_Category& category, const std::vector<int>& layers, bool on) {
    for (const int layer : layers)
        if (auto& deferred = category.home.deferred)
            (*deferred)[layer] = on;
        else
            show(layer, on);
}

bool isShownByAnother(const MO_Category& category, int layer) {
    return anyHolder(category.home, LY_get_layer(layer),
                     [&](const MO_Category& other) { return other.on && &other != &category; });
}
/// It, or something in it, which would be hidden with its folder.
bool holdsShownByAnother(const MO_Category& category, int layer) {
    for (LayerWalker walk(layer); walk.notAtEnd(); walk.next())
        if (isShownByAnother(category, walk.currentNumber())) return true;
    return false;
}

}  // namespace

// ---- The list

CategoryList::CategoryList() : names(Ar_New_Name_Space("Categorys")) {}
CategoryList::~CategoryList() = default;

MO_Category& CategoryList::insert(std::list<MO_Category>::iterator before) {
    const auto place = all.insert(before, MO_Category{*this});
    place->place = place;
    return *place;
}

MO_Category* MO_first_category() {
    CategoryList* list = VO_getCategoryList();
    return list && !list->all.empty() ? &list->all.front() : nullptr;
}

MO_Category* MO_next_category(const MO_Category* category) {
    if (!category) return nullptr;
    const auto next = std::next(category->place);
    return next == category->home.all.end() ? nullptr : &*next;
}

MO_Category* MO_category_find_by_name(std::string_view name) {
    for (MO_Category* each = MO_first_category(); each; each = MO_next_category(each))
        if (each->name == name) return each;
    return nullptr;
}

bool MO_category_name_is_builtin(std::string_view name) {
    return builtin(name) != nullptr;
}
bool MO_category_is_builtin(const MO_Category* category) {
    return category && MO_category_name_is_builtin(category->name);
}

void MO_categories_ensure_builtins() {
    CategoryList* list = VO_getCategoryList();
    if (!list) return;
    auto place = list->all.begin();
    for (const Builtin& each : kBuiltins) {
        const auto found = std::ranges::find(list->all, each.name, &MO_Category::name);
        if (found == list->all.end()) {
            MO_Category& missing = list->insert(place);
            missing.name = each.name;
            missing.picked = false;
        } else if (found == place) {
            ++place;
        } else {
            list->all.splice(place, list->all, found);
        }
    }
}

MO_Category* MO_category_new(const char* name, bool prepend) {
    CategoryList* list = VO_getCategoryList();
    if (!list) return nullptr;
    MO_Category& category = list->insert(prepend ? list->all.begin() : list->all.end());
    if (!MO_category_set_name(&category, name)) {
        list->all.erase(category.place);
        return nullptr;
    }
    MO_categories_ensure_builtins();
    return &category;
}

MO_Category* MO_category_duplicate(const MO_Category* category) {
    if (!category) return nullptr;
    MO_Category* copy = MO_category_new(category->name.c_str());
    if (!copy) return nullptr;
    copy->description = category->description;
    copy->uuid = category->uuid;
    copy->colour = category->colour;
    MO_category_set_members(copy, {category->added.begin(), category->added.end()});
    return copy;
}

void MO_category_delete(MO_Category* category) {
    if (!category) return;
    api_notify_category_deleted(category);
    MSG_send_category_deleted(category);
    const std::vector<int> layers = MO_category_members(category);
    MO_category_set_members(category, {});
    CategoryList& list = category->home;
    if (!MO_category_is_builtin(category)) Ar_Release_Name(list.names.get(), category->name.c_str());
    list.all.erase(category->place);
    lookAgain(layers);
}

void MO_delete_own_categories() {
    const auto firstOwn = [] {
        MO_Category* category = MO_first_category();
        while (MO_category_is_builtin(category)) category = MO_next_category(category);
        return category;
    };
    while (MO_Category* category = firstOwn()) MO_category_delete(category);
}

bool MO_category_set_name(MO_Category* category, const char* name) {
    const std::string wanted = name ? name : "Category";
    if (!category || wanted.size() > kLongestName) return false;
    NameSpace* names = category->home.names.get();
    if (!category->name.empty() && !MO_category_is_builtin(category))
        Ar_Release_Name(names, category->name.c_str());
    if (MO_category_name_is_builtin(wanted)) {
        MO_category_set_members(category, {});  // it finds its layers itself from now on
        category->name = wanted;
    } else {
        Ar_New_Name_Unique(names, wanted.c_str(), &category->name);
    }
    return true;
}

bool MO_category_set_description(MO_Category* category, const char* text) {
    const std::string_view wanted = text ? text : "Vorel Created Category";
    if (!category || wanted.size() > kLongestDescription) return false;
    category->description = wanted;
    return true;
}

// ---- Layers

std::vector<int> MO_category_members(const MO_Category* category) {
    if (!category) return {};
    if (const Builtin* own = builtin(category->name)) return membersOf(*own);
    std::vector<int> members;
    for (const int number : category->added) {
        const MO_Layer* layer = LY_get_layer(number);
        if (layer && !MO_category_has_member(category, LY_layer_number(layer->parent)))
            members.push_back(number);
    }
    return members;
}

std::vector<int> MO_category_expanded_members(const MO_Category* category) {
    std::vector<int> all;
    for (const int member : MO_category_members(category))
        for (LayerWalker walk(member); walk.notAtEnd(); walk.next()) all.push_back(walk.currentNumber());
    std::ranges::sort(all);
    return all;
}

bool MO_category_has_member(const MO_Category* category, int number) {
    const MO_Layer* layer = LY_get_layer(number);
    if (!category || !layer || number == 0) return false;
    const Builtin* own = builtin(category->name);
    for (; layer; layer = layer->parent)
        if (own ? own->holds(*layer) : category->added.contains(layer->number)) return true;
    return false;
}

std::vector<MO_Category*> MO_categories_of_layer(int number) {
    std::vector<MO_Category*> holders;
    if (!isHeld(LY_get_layer(number))) return holders;
    for (MO_Category* each = MO_first_category(); each; each = MO_next_category(each))
        if (!MO_category_is_builtin(each) && MO_category_has_member(each, number)) holders.push_back(each);
    return holders;
}

bool MO_category_add_member(MO_Category* category, int layer) {
    if (!category || MO_category_is_builtin(category) || layer == 0 || !LY_exists(layer)) return false;
    if (MO_category_has_member(category, layer)) return false;
    // It and what lies in it take note of what becomes of them, and stay so when they leave again.
    std::vector<int> changing;
    for (LayerWalker walk(layer); walk.notAtEnd(); walk.next())
        if (walk.currentNumber() != LY_current_layer_number() &&
            !(category->on ? MO_layer_visible_by_categories(walk.currentNumber())
                           : holdsShownByAnother(*category, walk.currentNumber())))
            changing.push_back(walk.currentNumber());
    if (!category->on) showAll(*category, changing, false);
    enter(*category, layer);
    if (LY_is_folder(layer)) dropHeldByFolders(*category);
    membershipChanged(*category, {layer});
    if (category->on) showAll(*category, changing, true);
    return true;
}

bool MO_category_remove_member(MO_Category* category, int layer) {
    if (!category || MO_category_is_builtin(category) || !category->added.contains(layer)) return false;
    leave(*category, layer);
    membershipChanged(*category, {layer});
    return true;
}

void MO_category_set_members(MO_Category* category, const std::vector<int>& layers) {
    if (!category || MO_category_is_builtin(category)) return;
    std::vector<int> changed(category->added.begin(), category->added.end());
    for (const int layer : changed) leave(*category, layer);
    for (const int layer : layers)
        if (layer_table_valid_number(layer)) enter(*category, layer);
    dropHeldByFolders(*category);
    changed.insert(changed.end(), layers.begin(), layers.end());
    membershipChanged(*category, changed);
}

void MO_categories_forget_layer(int layer) {
    const VO_Universe* universe = VO_getUniverse();
    if (!universe || !universe->categories) return;
    CategoryList& list = *universe->categories;
    for (auto [it, end] = list.holders.equal_range(layer); it != end; ++it) it->second->added.erase(layer);
    list.holders.erase(layer);
}

// ---- Showing and picking

void MO_category_set_on(MO_Category* category, bool on) {
    if (!category) return;
    const bool hidesAll = MO_category_is_builtin(category);
    const std::vector<int> layers = MO_category_expanded_members(category);
    // A layer that its categories hide already would not take note of being hidden.
    if (on) category->on = true;
    lookAgain(layers);
    std::vector<int> changing = layers;
    if (!on && !hidesAll)
        std::erase_if(changing, [&](int layer) { return holdsShownByAnother(*category, layer); });
    showAll(*category, changing, on);
    category->on = on;
    lookAgain(layers);
}

void MO_categories_show(MO_Category* category) {
    if (category) return MO_category_set_on(category, true);
    for (MO_Category* each = MO_first_category(); each; each = MO_next_category(each))
        MO_category_set_on(each, false);
}

bool MO_layer_visible_by_categories(int number) {
    const VO_Universe* universe = VO_getUniverse();
    const MO_Layer* layer = LY_get_layer(number);
    if (!universe || !universe->categories || !layer || number == 0) return true;
    const CategoryList& list = *universe->categories;
    if (isHeld(layer)) return anyHolder(list, layer, [](const MO_Category& category) { return category.on; });
    const auto rest = std::ranges::find(list.all, kBuiltins[0].name, &MO_Category::name);
    return rest == list.all.end() || rest->on;
}

void MO_categories_defer_visibility() {
    CategoryList* list = VO_getCategoryList();
    if (list && !list->deferred) list->deferred.emplace();
}

void MO_categories_apply_deferred_visibility() {
    CategoryList* list = VO_getCategoryList();
    if (!list || !list->deferred) return;
    const std::map<int32_t, bool> layers = *std::exchange(list->deferred, std::nullopt);
    for (const auto& [layer, on] : layers) show(layer, on);
}

void MO_category_set_picked(MO_Category* category, bool on) {
    if (category)
        category->picked = on;
    else
        for (MO_Category* each = MO_first_category(); each; each = MO_next_category(each)) each->picked = on;
}

MO_Category* MO_first_picked_category() {
    MO_Category* category = MO_first_category();
    while (category && !category->picked) category = MO_next_category(category);
    return category;
}

void MO_category_pick_layers(const MO_Category* category, bool on) {
    for (const int layer : MO_category_expanded_members(category)) LY_set_picked(layer, on);
}

bool MO_paste_in_categories() {
    return tuiIntegerOption("mo_paste_in_categories") != 0 && tuiIntegerOption("mo_paste_in_layer") == 0;
}

// ---- Two scenes become one

/// Categories of the same name become one.
void VO_mergeCategories(VO_Merge& merge) {
    if (!merge.source.categories) return;
    MO_categories_defer_visibility();
    std::unordered_map<std::string, MO_Category*> byName;
    for (MO_Category* each = MO_first_category(); each; each = MO_next_category(each))
        byName.emplace(each->name, each);
    const auto find = [&](const std::string& name) {
        // These come with the first category that is made, and lead the list.
        if (MO_category_name_is_builtin(name)) return MO_category_find_by_name(name);
        const auto found = byName.find(name);
        return found == byName.end() ? nullptr : found->second;
    };
    for (MO_Category& coming : merge.source.categories->all) {
        MO_Category* category = find(coming.name);
        if (!category) {
            category = MO_category_new(coming.name.c_str());
            if (!category) {
                api_notify_category_deleted(&coming);
                continue;
            }
            byName.emplace(category->name, category);
            category->description = coming.description;
            category->picked = coming.picked;
            category->colour = coming.colour;
        }
        api_notify_exchanged_category_deleted(&coming, category);
        if (coming.uuid.valid()) category->uuid = coming.uuid;
        for (const int layer : coming.added) MO_category_add_member(category, merge.layerOf(layer));
        if (category->on != coming.on) MO_category_set_on(category, coming.on);
    }
    MO_categories_apply_deferred_visibility();
}
