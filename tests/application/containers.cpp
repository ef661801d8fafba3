/*
 * Checks three families of containers with small sets of integers: linked lists, balanced trees
 * and structures that sort and filter. The elements are local variables and the containers get
 * their addresses, so results are compared by address as well as by value. Comparators decide
 * order and equality throughout. The helpers names() and values() turn a container into something
 * that can be compared at once, and names() checks the back links on the way.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "application/lists.h"
#include "application/structures.h"
#include "application/trees.h"

namespace {

using testing::ElementsAre;

// The links are part of the item itself, so an item has to leave one list before it is put into
// another. The name tells apart items whose keys are equal.
struct Item : VO_ll_links<Item> {
    explicit Item(int key, char name = 0) : key(key), name(name) {}
    int key;
    char name;
};
// The sign of the difference gives the order. Items 'b' and 'c' below both have key 2 and count as
// equal whatever their names.
int byKey(const Item* a, const Item* b) {
    return a->key - b->key;
}

std::string names(Item* list) {
    std::string text;
    Item* last = nullptr;
    for (Item* item = list; item; last = item, item = item->next) {
        // The head must have no predecessor, and each later item must point back to the one just
        // visited. A list linked correctly forwards only would fail here.
        EXPECT_EQ(item->prev, last);
        text += item->name;
    }
    return text;
}

TEST(Lists, KeepTheirOrderAndHead) {
    Item a(1, 'a'), b(2, 'b'), c(2, 'c'), d(3, 'd'), e(0, 'e');
    Item* list = nullptr;
    VO_ll_append(list, &b);
    VO_ll_append(list, &d);
    VO_ll_insert(list, &a);
    // The key equals that of 'b', and the new item goes behind it: sorted insertion keeps equal
    // items in the order they came.
    VO_ll_insert_sorted(list, &c, byKey);
    VO_ll_insert_sorted(list, &e, byKey);
    EXPECT_EQ(names(list), "eabcd");
    EXPECT_EQ(VO_ll_nth(list, 4), &d);
    EXPECT_EQ(VO_ll_nth(list, 5), nullptr);
    // Positions count from zero: e, a, b and then c at 3.
    EXPECT_EQ(VO_ll_find_item_number(list, &c), 3);
    // Removal answers the item that followed, hence null for the last one below. Removing the head
    // also moves the list variable on to 'a'.
    EXPECT_EQ(VO_ll_remove(list, &e), &a);
    EXPECT_EQ(VO_ll_remove(list, &d), nullptr);
    EXPECT_EQ(names(list), "abc");

    Item* other = nullptr;
    VO_ll_append(other, &e);
    VO_ll_append(other, &d);
    list = VO_ll_merge_sorted(list, other, byKey);
    EXPECT_EQ(names(list), "eabcd");

    std::string dropped;
    // Of 'b' and 'c' with key 2 the first stays. The callback receives the one that was taken out.
    VO_ll_remove_duplicates(list, byKey, [&](Item* item) { dropped += item->name; });
    EXPECT_EQ(names(list), "eabd");
    EXPECT_EQ(dropped, "c");
}

TEST(Lists, WalkSurvivesFreeingTheCurrentItem) {
    int data = 0;
    VO_List* list = nullptr;
    VO_list_append(list, nullptr);
    VO_list_append(list, &data);
    VO_list_append(list, nullptr);
    VO_list_append(list, nullptr);
    // Three of the four nodes carry null, at the head, in the middle and at the end, so the walk
    // has to go on past nodes it has just freed.
    VO_list_delete_empty(list);
    ASSERT_EQ(VO_ll_length(list), 1);
    EXPECT_EQ(list->data, &data);
    VO_list_delete_all(list);
    EXPECT_EQ(list, nullptr);
}

TEST(Trees, FollowTheComparator) {
    Item items[] = {Item(5), Item(1), Item(3), Item(3)};
    VO_avl_tree<Item> tree(byKey);
    EXPECT_TRUE(VO_avl_insert(tree, &items[0]) && VO_avl_insert(tree, &items[1]) &&
                VO_avl_insert(tree, &items[2]));
    // Its key 3 is already in the tree, so the insertion is refused. Looking it up below finds
    // items[2], the equal item that came first.
    EXPECT_FALSE(VO_avl_insert(tree, &items[3]));
    const Item four(4);
    EXPECT_EQ(VO_avl_find(tree, &items[3]), &items[2]);
    // No item with key 4 is in the tree. The neighbours are found by comparison alone: 5 above it
    // and 3 below.
    EXPECT_EQ(VO_avl_next(tree, &four), &items[0]);
    EXPECT_EQ(VO_avl_prev(tree, &four), &items[2]);
    EXPECT_EQ(VO_avl_prev(tree, VO_avl_first(tree)), nullptr);
    EXPECT_EQ(VO_avl_next(tree, &items[0]), nullptr);

    std::vector<int> seen;
    EXPECT_EQ(VO_avl_inorder(tree,
                             [&](Item* item) {
                                 seen.push_back(item->key);
                                 // Removing the visited item must not break the walk. Zero goes on
                                 // and another value stops it and becomes the result, so the walk
                                 // ends at 3 with 7 and never reaches 5.
                                 VO_avl_remove(tree, item);
                                 return item->key == 3 ? 7 : 0;
                             }),
              7);
    EXPECT_THAT(seen, ElementsAre(1, 3));
}

int byValue(const void* a, const void* b) {
    return *static_cast<const int*>(a) - *static_cast<const int*>(b);
}
bool isEven(const void* element) {
    return *static_cast<const int*>(element) % 2 == 0;
}

std::vector<int> values(const DS_Structure* structure) {
    std::vector<int> seen;
    for (const int* value : DS_elements<int>(structure)) seen.push_back(*value);
    return seen;
}

TEST(Structures, SortAndFilter) {
    int v[] = {4, 1, 3, 2, 6};
    const auto list = DS_create_type(2);
    DS_set_comparator(list.get(), byValue);
    for (int& value : v) DS_insert(list.get(), &value);
    EXPECT_THAT(values(list.get()), ElementsAre(1, 2, 3, 4, 6));

    DS_set_filter(list.get(), isEven);
    EXPECT_THAT(values(list.get()), ElementsAre(2, 4, 6));
    // v[1] is 1, which the filter hides, and what is hidden can't be removed or counted.
    EXPECT_FALSE(DS_remove(list.get(), &v[1]));
    EXPECT_EQ(DS_count(list.get()), 3);
    {
        // Lifts the filter until the end of the block and then puts isEven back, as checked below.
        const DS_FilterScope everything(list.get());
        EXPECT_TRUE(DS_remove(list.get(), &v[1]));
        EXPECT_EQ(DS_last(list.get())->data, &v[4]);
        // Removes the element being visited. What stays is 3, which is odd, so with the filter
        // back the structure looks empty from both ends.
        for (int* value : DS_elements<int>(list.get()))
            if (*value != 3) DS_remove(list.get(), value);
    }
    EXPECT_EQ(list->filter, isEven);
    EXPECT_EQ(DS_first(list.get()), nullptr);
    EXPECT_EQ(DS_last(list.get()), nullptr);
}

TEST(Structures, ElementsCanGoAndChange) {
    int v[] = {1, 2, 3};
    const auto list = DS_create_type(1);
    DS_set_comparator(list.get(), byValue);
    for (int& value : v) DS_insert(list.get(), &value);
    // One node loses its element and another changes its value behind the structure's back,
    // leaving null, 2 and 0. The order has to be restored by hand before the next insertion can
    // rely on it.
    DS_find(list.get(), &v[0])->data = nullptr;
    v[2] = 0;
    DS_sort(list.get());
    int one = 1;
    DS_insert(list.get(), &one);
    EXPECT_THAT(values(list.get()), ElementsAre(0, 1, 2));
    // The node with null still counts, though the walk above passed over it.
    EXPECT_EQ(DS_count(list.get()), 4);
    DS_remove_nulls(list.get());
    EXPECT_EQ(DS_count(list.get()), 3);

    // The duplicate is a temporary that is gone after this line, while the merged structure is
    // read on the next.
    const auto both = DS_merge(list.get(), DS_duplicate(list.get()).get());
    EXPECT_THAT(values(both.get()), ElementsAre(0, 0, 1, 1, 2, 2));
    EXPECT_EQ(DS_create_type(5), nullptr);
}

TEST(Structures, NumbersNameFunctions) {
    EXPECT_TRUE(DS_register_comparator(106, byValue) && DS_register_comparator(111, byValue));
    // A number that is taken can't be given to another function. One function may have several
    // numbers, and the lookup by function then answers 106 rather than 111.
    EXPECT_FALSE(DS_register_comparator(106, Ds_string_comparator));
    EXPECT_EQ(DS_get_comparator_function(111), byValue);
    EXPECT_EQ(DS_get_comparator_index(byValue), 106);
    EXPECT_EQ(DS_get_comparator_function(999), nullptr);
    EXPECT_EQ(DS_get_filter_index(nullptr), 0);
    // Files carry these two, which behave alike but are told apart.
    EXPECT_EQ(DS_get_comparator_index(Ds_filo_comparator), 2);
    EXPECT_EQ(DS_get_comparator_index(Ds_fifo_comparator), 3);
}

// A room that records removals can put every link back.
TEST(Structures, RecordedRemovalsCanBeTakenBack) {
    // Static, so that the recorder's lambdas can reach it without capturing anything.
    static std::vector<std::pair<DS_Node**, DS_Node*>> before;
    constexpr DS_Recorder kRecorder{[](DS_Node** link, DS_Node* value) {
                                        // The old value has to be saved before the link is
                                        // overwritten.
                                        before.emplace_back(link, *link);
                                        *link = value;
                                        return true;
                                    },
                                    [](DS_Node*) {}};
    int v[] = {1, 2, 3};
    const auto list = DS_create_type(2);
    for (int& value : v) DS_insert(list.get(), &value);
    DS_set_recorder(&kRecorder);
    for (int i : {1, 0, 2}) DS_remove(list.get(), &v[i]);
    DS_set_recorder(nullptr);
    EXPECT_EQ(DS_count(list.get()), 0);
    // Newest first, because one link may have been changed several times and its oldest value must
    // be written last.
    for (auto link = before.rbegin(); link != before.rend(); ++link) *link->first = link->second;
    EXPECT_THAT(values(list.get()), ElementsAre(1, 2, 3));
    // Walking back from the end shows that the backward links were restored too.
    EXPECT_EQ(DS_prev(list.get(), DS_last(list.get()))->data, &v[1]);
}

}  // namespace
