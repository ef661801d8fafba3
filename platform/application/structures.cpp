/*
 * Keeps each structure as a doubly linked chain of nodes that point at elements owned elsewhere.
 * Lookups walk the chain through the filter, while sorting, copying and emptying follow the raw
 * links and so reach hidden elements too. Removals write their links through the recorder when one
 * is installed; insertions write them directly. Two registries translate between comparators or
 * filters and the numbers that stand for them in files.
 */
#include "application/structures.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>
#include <vector>

namespace {

// One recorder serves all structures. Only the pointer is kept, so the recorder must live until it
// is replaced.
const DS_Recorder* recorder = nullptr;

// Without a filter, even a node with a null element is visible; with one, such a node is hidden
// and the filter isn't called.
bool isVisible(const DS_Structure* structure, const DS_Node* node) {
    return !structure->filter || (node->data && structure->filter(node->data));
}

bool writeLink(DS_Node*& link, DS_Node* value) {
    if (recorder) return recorder->write(&link, value);
    link = value;
    return true;
}

// At either end of the chain, the structure's own first or last takes the place of the missing
// neighbour's link. The node keeps its own next and prev, so a recorder that takes it over can
// still see where it stood.
bool removeNode(DS_Structure* structure, DS_Node* node) {
    if (!writeLink(node->prev ? node->prev->next : structure->first, node->next)) return false;
    if (!writeLink(node->next ? node->next->prev : structure->last, node->prev)) return false;
    if (recorder)
        recorder->retire(node);
    else
        delete node;
    return true;
}

// A null next means the end of the chain. The caller picks the place: neither comparator nor
// filter is asked here.
DS_Node* insertBefore(DS_Structure* structure, DS_Node* next, void* element) {
    DS_Node* previous = next ? next->prev : structure->last;
    auto* node = new DS_Node{element, next, previous};
    (previous ? previous->next : structure->first) = node;
    (next ? next->prev : structure->last) = node;
    return node;
}

/// Functions by number. The tables are short and read only when files are.
template <class Function>
class Registry {
 public:
    using Entry = std::pair<int32_t, Function>;
    Registry(std::initializer_list<Entry> standing = {}) : m_entries(standing) {}

    bool add(int32_t index, Function function) {
        // Registering the same pair twice succeeds and adds nothing, so a room may register again.
        if (const Function standing = find(index)) return standing == function;
        // Number 0 is never stored, so it can only be paired with no function at all.
        if (index == 0) return !function;
        m_entries.emplace_back(index, function);
        return true;
    }
    Function find(int32_t index) const {
        const auto entry = std::ranges::find(m_entries, index, &Entry::first);
        return entry == m_entries.end() ? nullptr : entry->second;
    }
    int32_t indexOf(Function function) const {
        // The search runs in order of registration: a function entered as 1 and later as 1005 is
        // written as 1. An unknown function gives 0.
        const auto entry = std::ranges::find(m_entries, function, &Entry::second);
        return entry == m_entries.end() ? 0 : entry->first;
    }

 private:
    std::vector<Entry> m_entries;
};

Registry<DS_Comparator>& comparators() {
    static Registry<DS_Comparator> registry = {{1, Ds_default_comparator},
                                               {2, Ds_filo_comparator},
                                               {3, Ds_fifo_comparator},
                                               {1001, Ds_string_comparator}};
    return registry;
}

Registry<DS_Filter>& filters() {
    static Registry<DS_Filter> registry;
    return registry;
}

}  // namespace

DS_Structure::~DS_Structure() {
    DS_empty_list(this);
}

std::unique_ptr<DS_Structure> DS_create_type(int32_t kind) {
    // Checked before the cast, because the number may come from outside: 1 to 4 pass, 0 and 5 give
    // null.
    if (kind < static_cast<int32_t>(DS_Kind::DoubleList) || kind > static_cast<int32_t>(DS_Kind::Array))
        return nullptr;
    return std::make_unique<DS_Structure>(static_cast<DS_Kind>(kind));
}

void DS_destructor(DS_Structure*& structure, DS_Release release) {
    // Must come before the delete, since the structure's own destructor empties the list without a
    // release function.
    DS_empty_list(structure, release);
    delete std::exchange(structure, nullptr);
}

void DS_empty_list(DS_Structure* structure, DS_Release release) {
    if (!structure) return;
    // Releasing an element may come back to this structure, which is empty by then.
    DS_Node* node = std::exchange(structure->first, nullptr);
    structure->last = nullptr;
    while (node) {
        // Steps on to the next node first, then frees this one at the end of the round, after its
        // element has been released.
        const std::unique_ptr<DS_Node> emptied(std::exchange(node, node->next));
        if (release && emptied->data) release(emptied->data);
    }
}

DS_Node* DS_first(const DS_Structure* structure) {
    // Returns the first node at once when it is visible, or null when there is none; a hidden
    // first node is only the starting point for DS_next.
    if (!structure || !structure->first || isVisible(structure, structure->first))
        return structure ? structure->first : nullptr;
    return DS_next(structure, structure->first);
}

DS_Node* DS_next(const DS_Structure* structure, const DS_Node* node) {
    // The starting node may itself be hidden. With a null node the structure isn't touched, so it
    // may be null as well.
    DS_Node* next = node ? node->next : nullptr;
    while (next && !isVisible(structure, next)) next = next->next;
    return next;
}

DS_Node* DS_last(const DS_Structure* structure) {
    if (!structure || !structure->last || isVisible(structure, structure->last))
        return structure ? structure->last : nullptr;
    return DS_prev(structure, structure->last);
}

DS_Node* DS_prev(const DS_Structure* structure, const DS_Node* node) {
    DS_Node* previous = node ? node->prev : nullptr;
    while (previous && !isVisible(structure, previous)) previous = previous->prev;
    return previous;
}

int DS_count(const DS_Structure* structure) {
    int count = 0;
    // Walks the whole chain on each call, asking the filter as it goes; nothing is cached.
    for (const DS_Node* node = DS_first(structure); node; node = DS_next(structure, node)) ++count;
    return count;
}

DS_Node* DS_find(const DS_Structure* structure, const void* element, DS_Comparator compare) {
    DS_Node* node = DS_first(structure);
    for (; node; node = DS_next(structure, node)) {
        // Both tests are made node by node, so an earlier node that compares equal wins over a
        // later one that holds this very element.
        if (node->data == element) return node;
        if (compare && node->data && element && compare(node->data, element) == 0) return node;
    }
    return nullptr;
}

DS_Node* DS_insert(DS_Structure* structure, void* element) {
    if (!structure) return nullptr;
    // From the end: lists are mostly filled in order.
    DS_Node* next = nullptr;
    if (structure->comparator && element)
        for (DS_Node* node = structure->last; node; node = node->prev) {
            // Stops at the last element that isn't above the new one: filing 3 into 1, 3, 5 passes
            // 5, stops at 3 and lands between them. Null elements are stepped over, and the filter
            // plays no part, so hidden elements keep their order too.
            if (node->data && structure->comparator(node->data, element) <= 0) break;
            next = node;
        }
    return insertBefore(structure, next, element);
}

bool DS_remove(DS_Structure* structure, const void* element) {
    // Without a comparison, only the same address matches; an equal element stays.
    DS_Node* node = DS_find(structure, element);
    return node && removeNode(structure, node);
}

void DS_remove_nulls(DS_Structure* structure) {
    for (DS_Node* node = structure ? structure->first : nullptr; node;) {
        // Read before the removal, which may free the node.
        DS_Node* next = node->next;
        if (!node->data) removeNode(structure, node);
        node = next;
    }
}

void DS_sort(DS_Structure* structure) {
    if (!structure || !structure->comparator) return;
    std::vector<void*> elements;
    for (DS_Node* node = structure->first; node; node = node->next) elements.push_back(node->data);
    // Nulls go to the back, so the comparator never gets one: c, null, a becomes c, a, null here
    // and a, c, null after the sort.
    const auto nulls =
        std::ranges::stable_partition(elements, [](void* element) { return element != nullptr; });
    std::stable_sort(elements.begin(), nulls.begin(),
                     [&](void* a, void* b) { return structure->comparator(a, b) < 0; });
    auto element = elements.begin();
    // The nodes stay in place and only their elements move, so a DS_Node pointer held across a
    // sort may show another element afterwards.
    for (DS_Node* node = structure->first; node; node = node->next) node->data = *element++;
}

std::unique_ptr<DS_Structure> DS_duplicate(const DS_Structure* structure) {
    if (!structure) return nullptr;
    auto copy = std::make_unique<DS_Structure>(structure->kind);
    copy->word = structure->word;
    copy->comparator = structure->comparator;
    copy->filter = structure->filter;
    // Follows the raw links, so hidden and null elements are copied as well. Both structures then
    // point at the same elements.
    for (const DS_Node* node = structure->first; node; node = node->next)
        insertBefore(copy.get(), nullptr, node->data);
    return copy;
}

std::unique_ptr<DS_Structure> DS_merge(const DS_Structure* a, const DS_Structure* b) {
    if (!a) return DS_duplicate(b);
    auto merged = DS_duplicate(a);
    for (const DS_Node* node = b ? b->first : nullptr; node; node = node->next)
        insertBefore(merged.get(), nullptr, node->data);
    // The sort is stable, so among equals those of the first structure stay ahead. Without a
    // comparator it does nothing, and the second's elements simply follow.
    DS_sort(merged.get());
    return merged;
}

DS_Comparator DS_set_comparator(DS_Structure* structure, DS_Comparator comparator) {
    return structure ? std::exchange(structure->comparator, comparator) : nullptr;
}

DS_Filter DS_set_filter(DS_Structure* structure, DS_Filter filter) {
    return structure ? std::exchange(structure->filter, filter) : nullptr;
}

bool DS_register_comparator(int32_t index, DS_Comparator comparator) {
    return comparators().add(index, comparator);
}
bool DS_register_filter(int32_t index, DS_Filter filter) {
    return filters().add(index, filter);
}
DS_Comparator DS_get_comparator_function(int32_t index) {
    return comparators().find(index);
}
int32_t DS_get_comparator_index(DS_Comparator comparator) {
    return comparators().indexOf(comparator);
}
DS_Filter DS_get_filter_function(int32_t index) {
    return filters().find(index);
}
int32_t DS_get_filter_index(DS_Filter filter) {
    return filters().indexOf(filter);
}

int Ds_default_comparator(const void* a, const void* b) {
    if (a == b) return 0;
    // std::less orders pointers to unrelated objects consistently, which the plain < operator
    // doesn't promise.
    return std::less<>()(a, b) ? -1 : 1;
}

int Ds_filo_comparator(const void*, const void*) {
    // With all elements equal, DS_insert files behind the last one that isn't null, and DS_sort
    // keeps the order as it is.
    return 0;
}

int Ds_fifo_comparator(const void*, const void*) {
    return 0;
}

int Ds_string_comparator(const void* a, const void* b) {
    // Neither string may be null; DS_find, DS_insert and DS_sort hold nulls back before they
    // compare.
    return std::strcmp(static_cast<const char*>(a), static_cast<const char*>(b));
}

const DS_Recorder* DS_set_recorder(const DS_Recorder* value) {
    return std::exchange(recorder, value);
}
