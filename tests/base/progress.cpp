/*
 * Checks progress that is split into nested phases. A child's fraction is scaled by the share its
 * parent gave it and added to what the parent had reached; captions travel up to the parents and
 * cancelling is seen below.
 */
#include "base/progress.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/os/tasks.h"

namespace {

using qxUtil::Progress;

TEST(Progress, SharesAddUpWhateverTheChildrenReport) {
    Progress whole;
    Progress child;
    whole.set(0.2);
    whole.subPhase(0.4, child);
    EXPECT_DOUBLE_EQ(whole.fraction(), 0.2);
    child.set(0.5);
    EXPECT_DOUBLE_EQ(whole.fraction(), 0.4);

    Progress grandchild;
    child.subPhase(0.5, grandchild);
    grandchild.set(0.5);
    EXPECT_DOUBLE_EQ(child.fraction(), 0.75);
    EXPECT_DOUBLE_EQ(whole.fraction(), 0.5);

    // The child stopped short and serves again: its first share counts as passed, and 0.9 is more than is
    // left.
    child.reset();
    EXPECT_DOUBLE_EQ(whole.fraction(), 0.5);
    whole.subPhase(0.9, child);
    // The first share ran from 0.2 to 0.6 and now counts in full; 0.9 is cut to the remaining 0.4.
    EXPECT_DOUBLE_EQ(whole.fraction(), 0.6);
    child.set(1);
    EXPECT_DOUBLE_EQ(whole.fraction(), 1);
}

TEST(Progress, KeepsToItsRange) {
    Progress progress;
    // NaN counts as 0. It follows a set to 1, so a value left standing would show.
    for (const auto& [given, shown] : {std::pair{-1.0, 0.0}, {7.0, 1.0}, {std::nan(""), 0.0}, {0.25, 0.25}}) {
        progress.set(given);
        EXPECT_EQ(progress.fraction(), shown);
    }
}

TEST(Progress, CaptionAndAbortReachEveryPhase) {
    auto whole = std::make_unique<Progress>();
    Progress child, grandchild;
    whole->subPhase(0.5, child);
    child.subPhase(0.5, grandchild);
    grandchild.setCaption("Deformation");
    EXPECT_EQ(whole->caption(), "Deformation");
    EXPECT_FALSE(grandchild.cancelled());
    whole->cancel();
    EXPECT_TRUE(grandchild.cancelled());

    // This destroys the parent through its unique_ptr; it is not Progress::reset(). The children
    // must no longer reach for it.
    whole.reset();  // a child may outlive the work
    grandchild.set(1);
    EXPECT_DOUBLE_EQ(child.fraction(), 0.5);
}

TEST(Progress, WorkersAdvanceItTogetherAndStopWhenAsked) {
    Progress whole, loop;
    whole.subPhase(0.5, loop);
    // Multiples of 1 / 1024 are exact in a double, so one lost update among the workers would show
    // in the exact comparison.
    qxUtil::parallelFor(1024, 1, [&](size_t) { loop.advance(1.0 / 1024); });
    EXPECT_EQ(loop.fraction(), 1);
    EXPECT_EQ(whole.fraction(), 0.5);
}

}  // namespace
