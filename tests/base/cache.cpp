/*
 * Checks a cache with a limit in bytes that several groups share. A group orders its own items by
 * key and hears which of them are deleted, and the tests read that record to see what was dropped
 * and in which order.
 */
#include "base/cache.h"

#include <gtest/gtest.h>

#include <string>

namespace {

struct Item : qxUtil::CacheItem {
    Item(qxUtil::CacheGroupBase& group, char key, size_t bytes = 0)
        : CacheItem(group), key(key), bytes(bytes) {}
    size_t byteSize() const override { return bytes; }
    char key;
    size_t bytes;
};

struct Group : qxUtil::CacheGroup<Item> {
    explicit Group(qxUtil::GlobalCache& cache) : CacheGroup(cache), cache(cache) {}
    bool itemOrder(const Item& a, const Item& b) const override { return a.key < b.key; }
    void itemDeleted(const Item& item) override { deleted += item.key; }

    // Looks up with a temporary item that carries just the key, since itemOrder() compares nothing
    // else.
    Item* find(char key) { return static_cast<Item*>(cache.find(Item(*this, key))); }
    void insert(char key, size_t bytes) { cache.insert(std::make_unique<Item>(*this, key, bytes)); }

    qxUtil::GlobalCache& cache;
    std::string deleted;
};

TEST(Cache, LeastRecentlyUsedGoFirst) {
    qxUtil::GlobalCache cache(100);
    Group group(cache);
    for (const char key : {'a', 'b', 'c'}) group.insert(key, 30);
    // Finding 'a' also makes it the most recently used, which leaves 'b' to go first.
    EXPECT_TRUE(group.find('a'));
    // 90 and 30 exceed 100, so 'b' goes and 90 remain.
    group.insert('d', 30);
    EXPECT_EQ(group.deleted, "b");
    EXPECT_EQ(cache.size(), 90U);

    // Too big for the cache on its own. All others are dropped, but the newest item stays until
    // the next one arrives.
    group.insert('e', 500);
    EXPECT_EQ(group.deleted, "bcad");
    EXPECT_TRUE(group.find('e'));
    group.insert('f', 10);
    EXPECT_EQ(group.deleted, "bcade");
    EXPECT_EQ(cache.size(), 10U);
}

TEST(Cache, CountsItemsThatGrew) {
    qxUtil::GlobalCache cache(100);
    Group group(cache);
    group.insert('a', 10);
    group.insert('b', 10);
    group.find('b')->bytes = 95;
    // The new size is noticed when the item is found again: 10 and 95 make 105.
    group.find('b');
    EXPECT_EQ(cache.size(), 105U);
    cache.remove(group.find('b'));
    EXPECT_EQ(cache.size(), 10U);
    EXPECT_FALSE(group.find('b'));
}

TEST(Cache, GroupsAreApartAndTakeTheirItemsAlong) {
    qxUtil::GlobalCache cache(100);
    Group kept(cache);
    kept.insert('a', 10);
    {
        Group passing(cache);
        EXPECT_FALSE(passing.find('a'));
        passing.insert('a', 20);
        // An equal key replaces the older item, which is reported as deleted. The total is 10 for
        // the other group and 25 here.
        passing.insert('a', 25);
        EXPECT_EQ(passing.deleted, "a");
        EXPECT_EQ(cache.size(), 35U);
    }
    EXPECT_EQ(cache.size(), 10U);
    // The last item stays although its 10 bytes are over the limit.
    cache.setLimit(5);
    EXPECT_TRUE(kept.find('a'));
}

}  // namespace
