// Categories: which layers they hold, and what they do to them.
#include "scene/layers/categories.h"

#include <gmock/gmock.h>

#include <random>

#include "scene.h"
#include "scene/layers/layers.h"

using namespace scene_test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Categories : public Scene {
 protected:
    /// 1(2(3) 4) 5, where 1 and 2 are folders
    void SetUp() override {
        Scene::SetUp();
        // Layers are numbered as they are made: the folders are 1 and 2, the others 3 to 5.
        // LY_set_parent takes the folder first, then what goes into it.
        LY_create_folder();
        LY_create_folder();
        for (int i = 3; i <= 5; ++i) LY_create(false);
        LY_set_parent(1, 2);
        LY_set_parent(2, 3);
        LY_set_parent(1, 4);
    }
};

TEST_F(Categories, HoldWhatLiesInTheirFolders) {
    MO_Category* body = MO_category_new("body");
    EXPECT_TRUE(MO_category_add_member(body, 3));
    // The folder takes the place of layer 3, which was a member by itself: the members shrink to
    // 2, and 3 shows up only when they are expanded.
    EXPECT_TRUE(MO_category_add_member(body, 2));
    EXPECT_FALSE(MO_category_add_member(body, 3)) << "the folder holds it";
    EXPECT_FALSE(MO_category_add_member(body, 0));
    EXPECT_FALSE(MO_category_add_member(body, 99));
    EXPECT_THAT(MO_category_members(body), ElementsAre(2));
    EXPECT_THAT(MO_category_expanded_members(body), ElementsAre(2, 3));
    EXPECT_FALSE(MO_category_remove_member(body, 4));

    LY_set_parent(2, 5);
    EXPECT_TRUE(MO_category_has_member(body, 5)) << "it came into the folder";
    LY_delete_layer_tree(LY_get_layer(2), true);
    EXPECT_THAT(MO_category_members(body), IsEmpty());
    // Makes the next layer take the number that was just freed. If it got another, the check below
    // would prove nothing, hence the ASSERT.
    LY_set_start_number(3);
    ASSERT_EQ(LY_create(false), 3);
    EXPECT_FALSE(MO_category_has_member(body, 3)) << "another layer has the number now";
}

TEST_F(Categories, ThatFindTheirLayersAreUpToDate) {
    // There are no categories until the first is made; the three that find their layers then come
    // before it.
    EXPECT_EQ(MO_first_category(), nullptr);
    MO_Category* body = MO_category_new("body");
    std::vector<std::string> names;
    for (MO_Category* each = MO_first_category(); each; each = MO_next_category(each))
        names.push_back(each->name);
    ASSERT_THAT(names, ElementsAre("Uncategorized Layers", "Reference Layers", "Selected Layers", "body"));
    MO_Category* rest = MO_first_category();
    MO_Category* reference = MO_next_category(rest);
    MO_Category* selected = MO_next_category(reference);

    // Folder 1 stands for all that it holds. Once body has layer 3, folders 1 and 2 are no longer
    // wholly free, and only 4 and 5 are left.
    EXPECT_THAT(MO_category_members(rest), ElementsAre(1, 5));
    MO_category_add_member(body, 3);
    EXPECT_THAT(MO_category_members(rest), ElementsAre(4, 5));
    LY_set_picked(4, true);
    EXPECT_THAT(MO_category_members(selected), ElementsAre(4));
    LY_make_unpickable_of(5);
    LY_set_snappable_of(5, true);
    EXPECT_THAT(MO_category_members(reference), ElementsAre(5));
    EXPECT_FALSE(MO_category_add_member(selected, 5));

    MO_category_set_on(selected, false);
    EXPECT_FALSE(LY_layer_effectively_visible_of(4));
    EXPECT_TRUE(LY_layer_effectively_visible_of(5));
}

TEST_F(Categories, GetNamesOfTheirOwn) {
    MO_Category *first = MO_category_new("body"), *second = MO_category_new("body");
    EXPECT_EQ(second->name, "body#2");
    MO_category_set_name(second, "lights");
    EXPECT_EQ(MO_category_duplicate(first)->name, "body#2") << "it was free again";
    // A name of 257 characters is refused for a category that exists and for a new one; a
    // description may have 80 characters but not 81.
    EXPECT_FALSE(MO_category_set_name(first, std::string(257, 'x').c_str()));
    EXPECT_EQ(MO_category_new(std::string(257, 'x').c_str()), nullptr);
    EXPECT_FALSE(MO_category_set_description(first, std::string(81, 'x').c_str()));
    EXPECT_TRUE(MO_category_set_description(first, std::string(80, 'x').c_str()));
}

TEST_F(Categories, LetGoOfTheirLayersUnderTheNameOfOneThatFindsThem) {
    MO_Category* body = MO_category_new("body");
    MO_category_add_member(body, 4);
    // The new name begins like that of a category that finds its layers, and with it body gives up
    // layer 4: folder 1 is wholly uncategorized again.
    MO_category_set_name(body, "Selected Layers of the body");
    EXPECT_THAT(MO_category_members(MO_first_category()), ElementsAre(1, 5));
    MO_category_delete(body);
    EXPECT_TRUE(MO_layer_visible_by_categories(4));
}

/// Each layer is shown while one of its categories is on; without any, while the uncategorized ones are shown.
TEST_F(Categories, ShowTheirLayers) {
    // Keeps its own record of the members beside the real one and compares the outcome after each
    // of 2000 random steps. The seed is fixed, so that a failing step can be found again.
    std::mt19937 engine(7);
    const auto any = [&](int count) { return std::uniform_int_distribution<int>(0, count - 1)(engine); };
    std::vector<MO_Category*> categories;
    for (const char* name : {"a", "b", "c"}) categories.push_back(MO_category_new(name));
    std::vector<std::set<int>> members(categories.size());
    // For each layer number, the layer itself and the folders above it; 0 is no layer and has an
    // empty row. Layer 3 lies in 2, and 2 in 1.
    const std::vector<std::vector<int>> ways = {{}, {1}, {2, 1}, {3, 2, 1}, {4, 1}, {5}};
    MO_Category* rest = MO_first_category();
    for (int step = 0; step < 2000; ++step) {
        const int i = any(3), layer = 1 + any(5);
        switch (any(4)) {
            case 0:
                if (!MO_category_add_member(categories[i], layer)) break;
                members[i].insert(layer);
                // A folder that comes in drops the members below it: with 3 and 5 held, adding 2
                // erases 3, as 2 is in its way {3, 2, 1}, and keeps 5. The new layer has itself in
                // its way and must be spared.
                std::erase_if(members[i], [&](int held) {
                    return held != layer && std::ranges::count(ways[held], layer);  // the folder has it now
                });
                break;
            case 1:
                if (MO_category_remove_member(categories[i], layer)) members[i].erase(layer);
                break;
            case 2:
                MO_category_set_on(categories[i], !categories[i]->on);
                break;
            default:
                MO_category_set_on(rest, !rest->on);
        }
        for (int number = 1; number <= 5; ++number) {
            bool isHeld = false, isShown = false;
            for (size_t c = 0; c < categories.size(); ++c) {
                const bool holds =
                    std::ranges::any_of(ways[number], [&](int on) { return members[c].contains(on); });
                isHeld |= holds;
                isShown |= holds && categories[c]->on;
            }
            ASSERT_EQ(MO_layer_visible_by_categories(number), isHeld ? isShown : rest->on)
                << step << ' ' << number;
            if (isShown && !LY_is_folder(number)) {
                // Only what was hidden as an uncategorized layer may still be so by itself.
                const bool wasHidden = LY_invisible_flag_of(number);
                ASSERT_EQ(LY_layer_visible_of(number), !wasHidden) << step << ' ' << number;
            }
        }
    }
}

// a holds folder 1 and so layers 3 and 4, but 3 is a member of b too. With a off, 3 stays visible,
// though its folder belongs to a, and 4 goes.
TEST_F(Categories, LeaveAFolderWhoseLayerAnotherOneShows) {
    MO_Category *a = MO_category_new("a"), *b = MO_category_new("b");
    MO_category_add_member(a, 1);
    MO_category_add_member(b, 3);
    MO_category_set_on(a, false);
    EXPECT_TRUE(LY_layer_effectively_visible_of(3));
    EXPECT_FALSE(LY_layer_effectively_visible_of(4));
}

TEST_F(Categories, LeaveALayerThatAnotherOneShows) {
    MO_Category *a = MO_category_new("a"), *b = MO_category_new("b");
    // Layer 4 is in both, 5 only in a; so switching a off hides just 5, and 4 goes when b is off
    // as well.
    for (MO_Category* each : {a, b}) MO_category_add_member(each, 4);
    MO_category_add_member(a, 5);
    MO_category_set_on(a, false);
    EXPECT_TRUE(LY_layer_effectively_visible_of(4));
    EXPECT_FALSE(LY_layer_effectively_visible_of(5));
    MO_category_set_on(b, false);
    EXPECT_FALSE(LY_layer_effectively_visible_of(4));
    MO_category_set_on(a, true);
    EXPECT_TRUE(LY_layer_effectively_visible_of(4));
    EXPECT_TRUE(LY_layer_effectively_visible_of(5));

    MO_category_set_on(a, false);
    MO_category_delete(a);
    EXPECT_TRUE(MO_layer_visible_by_categories(5));
}

/// Whether the category was switched off before they came or afterwards.
TEST_F(Categories, ShowAndHideWhatComesToThem) {
    for (const bool isOffBefore : {false, true}) {
        MO_Category *off = MO_category_new("off"), *on = MO_category_new("on");
        if (isOffBefore) MO_category_set_on(off, false);
        for (const int layer : {1, 5}) MO_category_add_member(off, layer);  // a folder, and one beside it
        // In the second pass it is off already, and the layers came to it while it was; both
        // orders must end alike.
        MO_category_set_on(off, false);
        for (const int layer : {4, 5}) EXPECT_FALSE(LY_layer_visible_of(layer)) << layer;
        for (const int layer : {1, 5}) MO_category_add_member(on, layer);
        for (const int layer : {4, 5}) EXPECT_TRUE(LY_layer_visible_of(layer)) << "one that is on is enough";
        MO_category_delete(on);
        // Switched on before it is deleted, so that its layers are shown when the second half
        // begins.
        MO_category_set_on(off, true);
        MO_category_delete(off);

        off = MO_category_new("off");
        if (isOffBefore) MO_category_set_on(off, false);
        for (const int layer : {1, 5}) MO_category_add_member(off, layer);
        MO_category_set_on(off, false);
        for (const int layer : {1, 5}) MO_category_remove_member(off, layer);
        for (const int layer : {4, 5}) EXPECT_FALSE(LY_layer_visible_of(layer)) << "leaving brings none back";
        // As leaving did not show the layers again, they are put back so that switching the
        // category on reaches them before the next pass.
        MO_category_set_members(off, {1, 5});
        MO_category_set_on(off, true);
        MO_category_delete(off);
    }
}

}  // namespace
