// Linked lists of records. A list is held by a pointer to its first record, null when it is empty; the
// records carry the links themselves, in fields `next` and `prev`.
#pragma once
#include <cstddef>
#include <iterator>
#include <type_traits>
#include <utility>

/// The links, for records that inherit them.
template <class T>
struct VO_ll_links {
    T* next = nullptr;
    T* prev = nullptr;
};

template <class T>
T* VO_ll_next(const T* item) {
    return item ? item->next : nullptr;
}

template <class T>
T* VO_ll_prev(const T* item) {
    return item ? item->prev : nullptr;
}

template <class T>
T* VO_ll_first(T* item) {
    while (item && item->prev) item = item->prev;
    return item;
}

template <class T>
T* VO_ll_last(T* item) {
    while (item && item->next) item = item->next;
    return item;
}

/// The number of records from this one on.
template <class T>
int VO_ll_length(const T* list) {
    int count = 0;
    for (; list; list = list->next) ++count;
    return count;
}

/// The record with this number, counted from 0; null outside the list.
template <class T>
T* VO_ll_nth(T* list, int number) {
    if (number < 0) return nullptr;
    while (list && number--) list = list->next;
    return list;
}

/// The item's number, -1 when it isn't in the list.
template <class T>
int VO_ll_find_item_number(const T* list, const T* item) {
    for (int number = 0; list; list = list->next, ++number)
        if (list == item) return number;
    return -1;
}

/// The first record that compares equal (0) to the key.
template <class T, class Key, class Compare>
T* VO_ll_find(T* list, const Key& key, Compare compare) {
    while (list && compare(list, key) != 0) list = list->next;
    return list;
}

/// Puts the item before a record of the list; with null, at the end.
template <class T>
T* VO_ll_insert(T*& list, T* item, std::type_identity_t<T>* before) {
    T* previous = before ? before->prev : VO_ll_last(list);
    item->prev = previous;
    item->next = before;
    if (before) before->prev = item;
    if (previous) previous->next = item;
    if (list == before) list = item;
    return item;
}

/// Puts the item in front of the list.
template <class T>
T* VO_ll_insert(T*& list, T* item) {
    return VO_ll_insert(list, item, list);
}

/// Appends the item. `list` may be any record of the list: a loop that appends passes the last one.
template <class T>
T* VO_ll_append(T*& list, T* item) {
    return VO_ll_insert(list, item, nullptr);
}

/// Unlinks the item, which stays the caller's, and returns the record that followed it.
template <class T>
T* VO_ll_remove(T*& list, T* item) {
    if (!item) return nullptr;
    T* next = item->next;
    if (item->prev) item->prev->next = next;
    if (next) next->prev = item->prev;
    if (list == item) list = next;
    item->next = item->prev = nullptr;
    return next;
}

/// Files the item in a sorted list, behind its equals. Comparators answer below, at or above 0.
template <class T, class Compare>
T* VO_ll_insert_sorted(T*& list, T* item, Compare compare) {
    T* before = list;
    while (before && compare(before, item) <= 0) before = before->next;
    return VO_ll_insert(list, item, before);
}

/// Merges two sorted lists into one; of equals, those of the first list come first.
template <class T, class Compare>
T* VO_ll_merge_sorted(T* a, T* b, Compare compare) {
    T* merged = nullptr;
    T* last = nullptr;
    while (a || b) {
        T*& source = !b || (a && compare(a, b) <= 0) ? a : b;
        T* item = std::exchange(source, source->next);
        item->prev = last;
        (last ? last->next : merged) = item;
        last = item;
    }
    if (last) last->next = nullptr;
    return merged;
}

/// Drops every record that equals the one before it; `release` gets what is dropped.
template <class T, class Compare, class Release>
void VO_ll_remove_duplicates(T*& list, Compare compare, Release release) {
    for (T* item = VO_ll_next(list); item;) {
        T* next = item->next;
        if (compare(item->prev, item) == 0) {
            VO_ll_remove(list, item);
            release(item);
        }
        item = next;
    }
}

/// `for (T* item : VO_ll_items(list))`: the body may remove or free the item it was given.
template <class T>
class VO_ll_items {
 public:
    explicit VO_ll_items(T* list) : m_list(list) {}

    class Iterator {
     public:
        explicit Iterator(T* item) : m_item(item), m_next(VO_ll_next(item)) {}
        T* operator*() const { return m_item; }
        Iterator& operator++() { return *this = Iterator(m_next); }
        bool operator==(std::default_sentinel_t) const { return !m_item; }

     private:
        T* m_item;
        T* m_next;
    };
    Iterator begin() const { return Iterator(m_list); }
    std::default_sentinel_t end() const { return {}; }

 private:
    T* m_list;
};

/// A list of records that carry no links themselves: elements own nothing but their place.
struct VO_List : VO_ll_links<VO_List> {
    void* data = nullptr;
};

VO_List* VO_list_append(VO_List*& list, void* data);    ///< the new element
void VO_list_delete(VO_List*& list, VO_List* element);  ///< frees the element, not its data
void VO_list_delete_all(VO_List*& list);
void VO_list_delete_empty(VO_List*& list);  ///< frees the elements without data
