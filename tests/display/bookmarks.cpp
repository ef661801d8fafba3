// View bookmarks: their groups, the way from one to the next, and how they go.
#include "display/views/bookmarks.h"

#include <gmock/gmock.h>

#include "universe/universe.h"

namespace {

using testing::ElementsAre;

// Each test gets a universe without a stage, in which new bookmarks are registered, and frees it
// at the end.
class ViewBookmarks : public testing::Test {
 protected:
    ~ViewBookmarks() override { VO_freeUniverse(&scene, false); }

    // Callers may drop the result, since the scene's list keeps the bookmark alive. The tab name
    // is what VB_settle_groups later goes by.
    std::shared_ptr<ViewBookMark> make(const char* name, const char* tab = "") {
        auto made = VB_create_bookmark(name);
        made->tabName = tab;
        return made;
    }
    /// The group of each bookmark, in their order.
    std::vector<std::string> groups() const {
        std::vector<std::string> names;
        for (const auto& each : scene->bookmarks) {
            const auto group = each->group.lock();
            names.push_back(group ? group->name : "none");
            // The tab name has to stay equal to the group's name, also after a rename or when the
            // group is deleted.
            EXPECT_EQ(each->tabName, group ? group->name : "");
        }
        return names;
    }
    VO_Universe* scene = VO_createUniverse_nostage();
};

TEST_F(ViewBookmarks, FromFilesWithoutGroupsGetThem) {
    make("1", "A"), make("2"), make("3", "B"), make("4", "A"), make("5");
    // Groups are made from the tab names, and the two bookmarks without one join A.
    VB_settle_groups(*scene);
    EXPECT_THAT(groups(), ElementsAre("A", "A", "B", "A", "A"));
    EXPECT_EQ(scene->bookmarkGroups.size(), 2u);

    // Beside groups, each that has none gets one of its own.
    make("6", "B"), make("7"), make("8");
    // Renaming comes before settling, so the members of A must carry the new name or they would be
    // sorted into a second group. Bookmark 6 finds B by its name.
    VB_rename_group(*scene->bookmarkGroups[0], "Front");
    VB_settle_groups(*scene);
    EXPECT_THAT(groups(),
                ElementsAre("Front", "Front", "B", "Front", "Front", "B", "New Group", "New Group"));
    EXPECT_EQ(scene->bookmarkGroups.size(), 4u);
}

TEST_F(ViewBookmarks, FollowEachOther) {
    EXPECT_FALSE(VB_next_bookmark(nullptr) || VB_current_bookmark());
    const auto a = make("a", "A"), b = make("b", "B"), c = make("c", "A"), d = make("d", "B");
    VB_settle_groups(*scene);
    const ViewBookMarkGroup* const first = a->group.lock().get();
    // The order is a, b, c, d, with a and c in the first group. Forward from d wraps to a, but
    // backward without a group stays at a. Within the group both ways wrap. As b and d aren't
    // members, they count as no current bookmark there: next gives a and previous gives c.
    const struct {
        const ViewBookMark* current;
        std::shared_ptr<ViewBookMark> next, previous, nextOfGroup, previousOfGroup;
    } kCases[] = {{nullptr, a, a, a, c}, {a.get(), b, a, c, c}, {b.get(), c, a, a, c}, {d.get(), a, c, a, c}};
    for (const auto& each : kCases) {
        SCOPED_TRACE(each.current ? each.current->name : "none");
        VB_set_current_bookmark(each.current);
        EXPECT_EQ(VB_next_bookmark(nullptr), each.next);
        EXPECT_EQ(VB_previous_bookmark(nullptr), each.previous);
        EXPECT_EQ(VB_next_bookmark(first), each.nextOfGroup);
        EXPECT_EQ(VB_previous_bookmark(first), each.previousOfGroup);
    }
}

TEST_F(ViewBookmarks, GoAndGiveTheirNamesBack) {
    auto a = make("a", "A");
    make("b", "B"), make("c", "A");
    VB_settle_groups(*scene);
    VB_set_pinned(a, true);
    EXPECT_EQ(scene->bookmarks.size(), 2u);
    // A weak pointer, because a shared one would itself keep the bookmark alive and hide whether
    // anything else does.
    const std::weak_ptr<ViewBookMark> pinned = a;
    a.reset();
    ASSERT_TRUE(pinned.lock()) << "it is kept, though in no scene";
    VB_set_pinned(pinned.lock(), false);
    // Unpinning puts the bookmark back at the end of the list, not in its former place, but in its
    // old group.
    EXPECT_THAT(groups(), ElementsAre("B", "A", "A"));
    EXPECT_EQ(scene->bookmarks.back()->name, "a");

    // With true the members are deleted along with the group; with false, further down, they stay
    // and have no group. B has moved up to index 0 by then.
    VB_delete_group(scene->bookmarkGroups[0].get(), true);
    EXPECT_THAT(groups(), ElementsAre("B"));
    EXPECT_TRUE(pinned.expired());
    VB_delete_group(scene->bookmarkGroups[0].get(), false);
    EXPECT_THAT(groups(), ElementsAre("none"));
    VB_delete_bookmark(scene->bookmarks[0].get());
    EXPECT_TRUE(scene->bookmarks.empty());
    for (const char* name : {"a", "b", "c"}) EXPECT_FALSE(VO_lookupShaderName(name));
}

TEST(DiagnosticShading, KeepsDirectionAndAnglesInStep) {
    DiagnosticShadeParams params, other;
    // All have length 1, because angles can't carry a length back. They include directions
    // straight along an axis, where some angles are zero or a quarter turn.
    for (const auto& direction : {std::array{0.F, 0.F, 1.F}, std::array{0.6F, 0.F, -0.8F},
                                  std::array{0.F, -1.F, 0.F}, std::array{0.48F, 0.6F, 0.64F}}) {
        DSP_set_direction(params, direction.data());
        DSP_set_direction_angles(other, params.directionAngles);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(other.direction[i], direction[i], 1e-6);
    }
    int told = 0;
    qxRTB::SignalClient client;
    DSP_signal_changed().connect(&client, [&] { ++told; });
    // Just the shared instance signals, and just when its values change: this assignment goes to a
    // local object, and the last one assigns the instance to itself.
    DSP_assign(other, params);
    DSP_assign(DSP_instance(), params);
    DSP_assign(DSP_instance(), DSP_instance());
    EXPECT_EQ(told, 1);
}

}  // namespace
