/*
 * Checks that a cache answers with the first value added under a condition, tells a stored null
 * from a miss, and lets go of its values when flushed.
 */
#include "animation/cache.h"

#include <gtest/gtest.h>

#include <memory>

TEST(AnimationCache, FindsWhatCameFirstUnderACondition) {
    Aa_Cache<std::shared_ptr<int>> cache;
    const auto first = std::make_shared<int>(1);
    cache.add(12.5, first);
    cache.add(12.5, std::make_shared<int>(2));
    cache.add(-3, nullptr);
    EXPECT_EQ(*cache.lookup(12.5), first);
    EXPECT_EQ(*cache.lookup(-3), nullptr);
    EXPECT_EQ(cache.lookup(12.6), nullptr);
    cache.flush();
    EXPECT_EQ(cache.lookup(12.5), nullptr);
    EXPECT_EQ(first.use_count(), 1);
}
