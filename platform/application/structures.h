// Data structures: lists of records kept in order by a comparator and seen through a filter. Files name both
// by their numbers, so the rooms that own comparators and filters register them.
#pragma once
#include <cstdint>
#include <iterator>
#include <memory>

/// Answers below, at or above 0. Without one, new elements go to the end.
using DS_Comparator = int (*)(const void* a, const void* b);
/// True for the elements that can be seen. It is never asked about a null element, which any filter hides.
using DS_Filter = bool (*)(const void* element);
using DS_Release = void (*)(void* element);

/// A place in a structure.
struct DS_Node {
    void* data = nullptr;
    DS_Node* next = nullptr;
    DS_Node* prev = nullptr;
};

/// What files call the structure. All of them are walked in order; the kind travels with the structure.
enum class DS_Kind : int32_t { DoubleList = 1, SingleList, BinaryTree, Array };

/// Owns its nodes, never the elements.
struct DS_Structure {
    explicit DS_Structure(DS_Kind k = DS_Kind::DoubleList) : kind(k) {}
    ~DS_Structure();
    DS_Structure(const DS_Structure&) = delete;
    DS_Structure& operator=(const DS_Structure&) = delete;

    DS_Kind kind;
    int32_t word = 0;  ///< kept for files, which carry it
    DS_Node* first = nullptr;
    DS_Node* last = nullptr;
    DS_Comparator comparator = nullptr;
    DS_Filter filter = nullptr;
};

/// Null for a kind that doesn't exist.
std::unique_ptr<DS_Structure> DS_create_type(int32_t kind);
/// Frees the structure and clears the pointer; `release` gets every element, the filtered ones too.
void DS_destructor(DS_Structure*& structure, DS_Release release = nullptr);
void DS_empty_list(DS_Structure* structure, DS_Release release = nullptr);

// Every operation takes a null structure for an empty one, and sees only what passes the filter.
DS_Node* DS_first(const DS_Structure* structure);
DS_Node* DS_next(const DS_Structure* structure, const DS_Node* node);
DS_Node* DS_last(const DS_Structure* structure);
DS_Node* DS_prev(const DS_Structure* structure, const DS_Node* node);
int DS_count(const DS_Structure* structure);
/// The node that holds the element or, with a comparison, the first one that compares equal to it.
DS_Node* DS_find(const DS_Structure* structure, const void* element, DS_Comparator compare = nullptr);

/// Files an element where the comparator puts it, behind its equals.
DS_Node* DS_insert(DS_Structure* structure, void* element);
/// Takes the element out; false when it isn't there or can't be seen.
bool DS_remove(DS_Structure* structure, const void* element);
/// Drops the nodes whose element has been set to null.
void DS_remove_nulls(DS_Structure* structure);
/// Restores the comparator's order after elements have changed; equals keep theirs.
void DS_sort(DS_Structure* structure);

/// A structure with the same elements, order and rules.
std::unique_ptr<DS_Structure> DS_duplicate(const DS_Structure* structure);
/// A structure with the elements of both, by the rules of the first that is there.
std::unique_ptr<DS_Structure> DS_merge(const DS_Structure* a, const DS_Structure* b);

/// Both return what was there before. Setting a comparator sorts nothing.
DS_Comparator DS_set_comparator(DS_Structure* structure, DS_Comparator comparator);
DS_Filter DS_set_filter(DS_Structure* structure, DS_Filter filter);

/// Installs a filter for as long as it lives: none to see everything.
class DS_FilterScope {
 public:
    explicit DS_FilterScope(DS_Structure* structure, DS_Filter filter = nullptr)
        : m_structure(structure), m_previous(DS_set_filter(structure, filter)) {}
    ~DS_FilterScope() { DS_set_filter(m_structure, m_previous); }
    DS_FilterScope(const DS_FilterScope&) = delete;
    DS_FilterScope& operator=(const DS_FilterScope&) = delete;

 private:
    DS_Structure* m_structure;
    DS_Filter m_previous;
};

/// Numbers by which files name comparators and filters. 0 is none. A number that is taken by another function
/// is refused; a function may have several numbers and is written with the first.
bool DS_register_comparator(int32_t index, DS_Comparator comparator);
bool DS_register_filter(int32_t index, DS_Filter filter);
DS_Comparator DS_get_comparator_function(int32_t index);
int32_t DS_get_comparator_index(DS_Comparator comparator);
DS_Filter DS_get_filter_function(int32_t index);
int32_t DS_get_filter_index(DS_Filter filter);

// The comparators that have their numbers from the start.
int Ds_default_comparator(const void* a, const void* b);  ///< 1: by address
int Ds_filo_comparator(const void* a, const void* b);     ///< 2: newest last
int Ds_fifo_comparator(const void* a, const void* b);     ///< 3: newest last
int Ds_string_comparator(const void* a, const void* b);   ///< 1001: elements are C strings

/// Removals change links through these while they are installed, so that a room can put the links back later.
/// `write` answers false to refuse; `retire` takes over the removed node, which restored links need.
struct DS_Recorder {
    bool (*write)(DS_Node** link, DS_Node* value);
    void (*retire)(DS_Node* node);
};
/// Returns the recorder that was there before; null removes it.
const DS_Recorder* DS_set_recorder(const DS_Recorder* recorder);

/// `for (T* element : DS_elements<T>(structure))`: the body may remove the element it was given. Nulls are
/// left out.
template <class T>
class DS_elements {
 public:
    explicit DS_elements(const DS_Structure* structure) : m_structure(structure) {}

    class Iterator {
     public:
        Iterator(const DS_Structure* structure, DS_Node* node) : m_structure(structure) { moveTo(node); }
        T* operator*() const { return m_element; }
        Iterator& operator++() { return moveTo(m_next), *this; }
        bool operator==(std::default_sentinel_t) const { return !m_element; }

     private:
        void moveTo(DS_Node* node) {
            while (node && !node->data) node = DS_next(m_structure, node);
            m_element = node ? static_cast<T*>(node->data) : nullptr;
            m_next = node ? DS_next(m_structure, node) : nullptr;
        }
        const DS_Structure* m_structure;
        T* m_element = nullptr;
        DS_Node* m_next = nullptr;
    };
    Iterator begin() const { return {m_structure, DS_first(m_structure)}; }
    std::default_sentinel_t end() const { return {}; }

 private:
    const DS_Structure* m_structure;
};
