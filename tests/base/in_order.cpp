/*
 * Checks that a map and a set keyed by address iterate by first insertion, whatever the addresses
 * are, through updates, erasures and copying.
 */
#include "base/in_order.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::Pair;

namespace {

/// Addresses that fall are the other way round than in a standard map.
TEST(InOrder, GoesByWhoCameFirst) {
    const int at[4] = {};
    MapInOrder<const int*, int> map;
    SetInOrder<const int*> set;
    // The key at + 1 comes twice: its value becomes 1 + 1 = 2, but it keeps its second place.
    for (const int i : {3, 1, 2, 1, 0}) map[at + i] += i, set.insert(at + i);
    EXPECT_THAT(map, ElementsAre(Pair(at + 3, 3), Pair(at + 1, 2), Pair(at + 2, 2), Pair(at, 0)));
    EXPECT_THAT(set, ElementsAre(at + 3, at + 1, at + 2, at));

    MapInOrder<const int*, int> copy = map;
    map.erase(at + 1), map.erase(at + 2);
    set.erase(at + 3);
    // An erased key that returns goes to the end, not to its old place.
    map[at + 1] = 5, set.insert(at + 3);
    EXPECT_THAT(map, ElementsAre(Pair(at + 3, 3), Pair(at, 0), Pair(at + 1, 5)));
    EXPECT_THAT(set, ElementsAre(at + 1, at + 2, at, at + 3));
    copy.find(at + 2)->second = 7;  // entries of its own
    copy.erase(at + 3);
    EXPECT_THAT(copy, ElementsAre(Pair(at + 1, 2), Pair(at + 2, 7), Pair(at, 0)));
}

}  // namespace
