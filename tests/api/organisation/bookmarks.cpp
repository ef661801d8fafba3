// View bookmarks and their groups, as programs make and find them.
#include <algorithm>
#include <cmath>

#include "../wrappers.h"
#include "base/signals.h"
#include "display/views/bookmarks.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "vorel/VoBookmarksExt.h"

using testing::ElementsAre;

namespace {

using Bookmarks = Wrappers;

void* bookmark(const char* name) {
    return VoBookmarksExt::create(name, 1, 2, 3, 4, 5, 6, 7, 8, 9);
}

TEST_F(Bookmarks, AreWalkedInTheirOrder) {
    EXPECT_FALSE(VoBookmarksExt::firstBookmark());
    bookmark("Front");
    const double min[] = {-1, -2, -3}, max[] = {1, 2, 3};
    VoBookmarksExt::create("Front", 0, 0, 0, 0, 1, 0, 0, 0, 1, 5, 500, 30, 1, 2, 3, min, max, false, 1.5F);
    const std::unique_ptr<VoBookmarkPtr> first(VoBookmarksExt::firstBookmark());
    const std::unique_ptr<VoBookmarkPtr> second(VoBookmarksExt::nextBookMark(first.get()));
    ASSERT_TRUE(first && second);
    EXPECT_FALSE(VoBookmarksExt::nextBookMark(second.get()));
    EXPECT_STREQ(first->getName(), "Front");
    EXPECT_STRNE(second->getName(), "Front");
    EXPECT_STREQ(second->getTabName(), "BookMarks");
    double x, y, z;
    first->getUp(x, y, z);
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(7, 8, 9));
    second->getMin(x, y, z);
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(-1, -2, -3));
    EXPECT_THAT((std::vector{first->getNearPlane(), first->getFarPlane()}), ElementsAre(0.1, 1e6));
    EXPECT_EQ(first->getFov(), 55);
    EXPECT_TRUE(first->isPerspective() && !second->isPerspective() && !first->isShaded());

    const VoBookmarkPtr copy = *second;
    universe->bookmarks.pop_back();
    EXPECT_FALSE(copy.getName() || copy.getFov() || VoBookmarksExt::nextBookMark(second.get()))
        << "it is gone";
}

TEST_F(Bookmarks, KeepLists) {
    bookmark("view");
    const std::unique_ptr<VoBookmarkPtr> at(VoBookmarksExt::firstBookmark());
    at->setLayerVisibleList({7, 5});
    at->setLayerInvisibleList({4});
    std::vector<int> layers = {3};
    at->getLayerVisibleList(layers);
    EXPECT_THAT(layers, ElementsAre(3, 7, 5));
    at->setLayerVisibleList({});
    layers.clear();
    at->getLayerVisibleList(layers);
    EXPECT_TRUE(layers.empty());
}

TEST_F(Bookmarks, BelongToGroups) {
    void* const made = bookmark("view");
    ASSERT_TRUE(VoBookmarkGroupPtr::createGroup("Front", true, false, false, true, false, false));
    const std::unique_ptr<VoBookmarkGroupPtr> group(VoBookmarksExt::firstBookmarkGroup());
    EXPECT_TRUE(group->isViewMaskSet() && group->isLayerVizMaskSet());
    EXPECT_FALSE(group->isShadingMaskSet() || group->isGeometryVizMaskSet() ||
                 group->isCategoryVizMaskSet() || group->isGeometrySelectionMaskSet());
    int told = 0;
    qxRTB::SignalClient client;
    MSG_signal_bookmark_group_modified().connect(&client, [&](int, ViewBookMarkGroup*) { ++told; });
    group->setShadingMask(true);
    group->setShadingMask(true);
    EXPECT_EQ(told, 1);

    EXPECT_FALSE(VoBookmarksExt::assignBookmarkToGroupByName(made, "front"));
    EXPECT_FALSE(VoBookmarksExt::assignBookmarkToGroupByName(nullptr, "Front"));
    EXPECT_TRUE(VoBookmarksExt::assignBookmarkToGroupByName(made, "Front"));
    const std::unique_ptr<VoBookmarkPtr> at(VoBookmarksExt::firstBookmark());
    VoBookmarkPtr::Id ofBookmark{}, ofGroup{};
    EXPECT_TRUE(at->getGroupUuid(ofBookmark) && group->getUuid(ofGroup));
    EXPECT_EQ(ofBookmark, ofGroup);

    // Another scene takes them over under names of its own, but for a view that it has
    VO_Universe* other = VO_createUniverse_nostage();
    EXPECT_TRUE(VoBookmarksExt::assignBookmarkToGroupByName(made, "Front")) << "in its own scene";
    VoBookmarksExt::create("view", 0, 0, 0, 4, 5, 6, 7, 8, 9);
    EXPECT_FALSE(VoBookmarksExt::create("nowhere", NAN, 0, 0, 4, 5, 6, 7, 8, 9));
    EXPECT_TRUE(VoBookmarkGroupPtr::createGroup("Front", true, true, true, true, true, true));
    VO_setUniverse(universe);
    bookmark("known");
    VO_setUniverse(other);
    bookmark("known");
    EXPECT_TRUE(mergeUniverseInto(universe, other));
    EXPECT_EQ(other->bookmarks.size(), 3u);
    EXPECT_STRNE(at->getName(), "view");
    EXPECT_STREQ(at->getTabName(), group->getName());
    EXPECT_STRNE(group->getName(), "Front");
    VO_freeUniverse(&other, false);
    VO_setUniverse(universe);
}

}  // namespace
