// Sorted trees of records that belong to someone else: the comparator gives the order and tells equals apart.
#pragma once
#include <iterator>
#include <set>
#include <type_traits>
#include <utility>

/// Comparators answer below, at or above 0.
template <class T>
class VO_avl_tree {
 public:
    using Compare = int (*)(const T* a, const T* b);
    explicit VO_avl_tree(Compare compare) : items(Before{compare}) {}

    struct Before {
        Compare compare;
        bool operator()(const T* a, const T* b) const { return compare(a, b) < 0; }
    };
    std::set<T*, Before> items;
};

/// False when an equal record is there already: the item then stays outside.
template <class T>
bool VO_avl_insert(VO_avl_tree<T>& tree, T* item) {
    return tree.items.insert(item).second;
}

/// The record that equals the key, or null.
template <class T>
T* VO_avl_find(const VO_avl_tree<T>& tree, const std::type_identity_t<T>* key) {
    const auto found = tree.items.find(const_cast<T*>(key));
    return found == tree.items.end() ? nullptr : *found;
}

/// Takes out the record that equals the key and returns it, null when there is none.
template <class T>
T* VO_avl_remove(VO_avl_tree<T>& tree, const std::type_identity_t<T>* key) {
    const auto found = tree.items.find(const_cast<T*>(key));
    if (found == tree.items.end()) return nullptr;
    T* item = *found;
    tree.items.erase(found);
    return item;
}

template <class T>
T* VO_avl_first(const VO_avl_tree<T>& tree) {
    return tree.items.empty() ? nullptr : *tree.items.begin();
}

/// The first record behind the key, which needn't be in the tree; null at the end.
template <class T>
T* VO_avl_next(const VO_avl_tree<T>& tree, const std::type_identity_t<T>* key) {
    const auto next = tree.items.upper_bound(const_cast<T*>(key));
    return next == tree.items.end() ? nullptr : *next;
}

/// The last record before the key, null at the beginning.
template <class T>
T* VO_avl_prev(const VO_avl_tree<T>& tree, const std::type_identity_t<T>* key) {
    const auto at = tree.items.lower_bound(const_cast<T*>(key));
    return at == tree.items.begin() ? nullptr : *std::prev(at);
}

/// Visits the records in order until a visit answers something other than 0, and returns that answer.
/// The visit may remove the record it was given.
template <class T, class Visit>
int VO_avl_inorder(const VO_avl_tree<T>& tree, Visit visit) {
    for (auto at = tree.items.begin(); at != tree.items.end();) {
        T* item = *at++;
        if (const int answer = visit(item)) return answer;
    }
    return 0;
}

/// Empties the tree and hands each record to `release`, which may free it.
template <class T, class Release>
void VO_avl_clear(VO_avl_tree<T>& tree, Release release) {
    auto items = std::move(tree.items);
    tree.items.clear();
    for (T* item : items) release(item);
}
