// Things of two scenes, paired by their names.
#pragma once
#include <algorithm>
#include <iterator>
#include <string_view>
#include <vector>

template <class T>
struct Named {
    std::string_view name;
    const T* item;
};
template <class T>
using NamedList = std::vector<Named<T>>;

/// Sorts the lists. Calls `onlyIn(side, item)` for what one of them lacks, then `inBoth(name, a, b)`, each in the order of the names.
template <class T, class OnlyIn, class InBoth>
void eachByName(NamedList<T> (&lists)[2], const OnlyIn& onlyIn, const InBoth& inBoth) {
    for (NamedList<T>& list : lists) std::ranges::stable_sort(list, {}, &Named<T>::name);
    for (const int side : {0, 1}) {
        NamedList<T> lonely;
        std::ranges::set_difference(lists[side], lists[1 - side], std::back_inserter(lonely), {},
                                    &Named<T>::name, &Named<T>::name);
        for (const Named<T>& only : lonely) onlyIn(side, only.item);
    }
    auto other = lists[1].begin();
    for (const auto& [name, item] : lists[0]) {
        while (other != lists[1].end() && other->name < name) ++other;
        if (other != lists[1].end() && other->name == name) inBoth(name, item, (other++)->item);
    }
}
