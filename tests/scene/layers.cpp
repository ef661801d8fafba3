/*
 * Checks the layer table, from numbering, naming and moving layers in a tree of folders to the
 * states that folders pass on to the layers in them. Many tests start from the same two nested
 * folders and change them through the LY_ functions. They compare the tree as text, ask for a
 * layer's effective state, or read the signals that Events has noted since it was last asked. Undo
 * tests wrap changes in edit() and make others outside it on purpose, so that the history meets a
 * table it didn't leave behind. Effective states are cached, except while the table loads.
 */
#include "scene/layers/layers.h"

#include <gmock/gmock.h>

#include "../answered.h"
#include "base/report.h"
#include "base/signals.h"
#include "base/undo.h"
#include "events/events.h"
#include "options/global.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/layers/cache.h"
#include "scene/node.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

using namespace scene_test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Layers : public Scene {
 protected:
    LayerTable& table() { return *VO_getLayerData(); }

    /// The tree by numbers: "0 1(2 3) 4".
    static std::string tree(const MO_Layer* first = LY_first_layer()) {
        std::string text;
        for (const MO_Layer* layer = first; layer; layer = layer->next) {
            // Besides writing the text, checks that the next layer points back to this one, so
            // each use of tree() also tests the links.
            EXPECT_TRUE(!layer->next || layer->next->prev == layer);
            if (layer != first) text += ' ';
            text += std::to_string(layer->number);
            if (layer->firstChild) text += '(' + tree(layer->firstChild) + ')';
        }
        return text;
    }

    /// 1(2(3) 4) 5, where 1 and 2 are folders
    void makeTree() {
        // The numbers follow from the order of creation: folders 1 and 2, then layers 3 to 5.
        // LY_set_parent takes the folder first and puts the layer last in it.
        LY_create_folder();
        LY_create_folder();
        for (int i = 3; i <= 5; ++i) LY_create(false);
        LY_set_parent(1, 2);
        LY_set_parent(2, 3);
        LY_set_parent(1, 4);
        ASSERT_EQ(tree(), "0 1(2(3) 4) 5");
    }
};

/// The events about layers, as they come.
class Events {
 public:
    // The handlers hold this and write to m_events, so the object has to stay where it is while it
    // is connected.
    Events() {
        MSG_signal_layer_added().connect(&m_client, [this](int, int layer) { note("added", layer); });
        MSG_signal_layer_deleted().connect(&m_client, [this](int, int layer) { note("deleted", layer); });
        MSG_signal_layer_visibility_modified().connect(&m_client,
                                                       [this](int, int layer) { note("visibility", layer); });
        MSG_signal_layer_state_modified().connect(
            &m_client, [this](int, int layer, int state) { note("state", layer, state); });
        MSG_signal_layer_minor_attribute_modified().connect(
            &m_client, [this](int, int layer, int attribute) { note("minor", layer, attribute); });
        MSG_signal_layer_parent_modified().connect(
            &m_client, [this](int, MO_Layer* layer, MO_Layer*) { note("parent", layer->number); });
        MSG_signal_constr_layer_changed().connect(&m_client, [this](int, MO_Layer* from, MO_Layer* to) {
            note("current", from->number, to->number);
        });
    }
    // Leaves the list empty, so each check sees just what came since the one before.
    std::vector<std::string> take() { return std::exchange(m_events, {}); }

 private:
    void note(std::string what, int layer, int more = -1) {
        what += ' ' + std::to_string(layer);
        if (more >= 0) what += ' ' + std::to_string(more);
        m_events.push_back(what);
    }
    std::vector<std::string> m_events;
    // Declared after m_events and so destroyed before it, as the handlers write there.
    qxRTB::SignalClient m_client;
};

// ---- The table

TEST_F(Layers, AreNumberedAndNamed) {
    EXPECT_EQ(tree(), "0");
    EXPECT_STREQ(LY_layer_name_of(0), "DefaultLayer");
    EXPECT_EQ(LY_create(true), 1);
    EXPECT_EQ(LY_create_folder(), 2);
    EXPECT_STREQ(LY_layer_name_of(1), "L1");
    EXPECT_STREQ(LY_layer_name_of(2), "F2");

    LY_set_name(1, "  glass ");
    // The name is taken by layer 1, whose spaces were trimmed, so a suffix is added.
    LY_set_name(2, "glass");
    EXPECT_STREQ(LY_layer_name_of(1), "glass");
    EXPECT_STREQ(LY_layer_name_of(2), "glass#2");
    EXPECT_EQ(LY_find_by_name("glass#2"), 2);
    EXPECT_EQ(LY_find_by_name("Glass"), LY_NONE);
    EXPECT_EQ(LY_find_by_name("DefaultLayer"), 0);

    LY_delete_layer_of(1);
    LY_set_name(2, "glass");
    EXPECT_STREQ(LY_layer_name_of(2), "glass") << "the deleted layer still holds its name";
    LY_set_name(2, " ");
    EXPECT_STREQ(LY_layer_name_of(2), "F2");
}

TEST_F(Layers, RunOutOfNumbersAndGetThemBack) {
    MO_Layer* last = nullptr;
    MO_Layer* root = nullptr;
    // Links a layer for each number below LY_NONE by hand, which leaves no number free.
    for (int number = 0; number < LY_NONE; ++number) {
        auto* layer = new MO_Layer;
        layer->number = number;
        layer->prev = last;
        (last ? last->next : root) = layer;
        last = layer;
    }
    const auto full = layer_table_alloc(root);
    // The default layer isn't counted, hence one less than there are layers.
    full->count = LY_NONE - 1;
    full->nextNumber = LY_NONE;
    // 0 is the number of the default layer and so can stand for failure. Once 700 is deleted a
    // folder gets that number, and the table is full again.
    EXPECT_EQ(layer_table_create_layer(*full), 0);
    EXPECT_EQ(layer_table_delete_layer(*full, 700), 700);
    EXPECT_EQ(layer_table_create_folder(*full), 700);
    EXPECT_EQ(layer_table_create_layer(*full), 0);

    // The last number is given out first; the search then begins again at 1, as 0 is the default
    // layer.
    LY_set_start_number(LY_NONE - 1);
    EXPECT_EQ(LY_create(false), LY_NONE - 1);
    EXPECT_EQ(LY_create(false), 1) << "numbers begin again";
}

TEST_F(Layers, MoveOnlyWhereTheyCanBe) {
    makeTree();
    // Each move starts from the tree the one before left behind, so the rows can't be reordered.
    // LY_set_parent takes the folder and then the layer, with 0 for the top level, while the other
    // two take the layer that moves and then its neighbour: {LY_place_left_of, 5, 2} puts 5 before
    // 2.
    const struct {
        void (*move)(int, int);
        int a, b;
        const char* tree;
    } moves[] = {
        {LY_set_parent, 5, 3, "0 1(2(3) 4) 5"},     // no folder
        {LY_set_parent, 2, 1, "0 1(2(3) 4) 5"},     // into itself
        {LY_place_after, 1, 3, "0 1(2(3) 4) 5"},    // the same
        {LY_place_left_of, 5, 0, "0 1(2(3) 4) 5"},  // the default layer comes first
        {LY_place_after, 0, 5, "0 1(2(3) 4) 5"},    // and stays where it is
        {LY_set_parent, 1, 5, "0 1(2(3) 4 5)"},    {LY_place_left_of, 5, 2, "0 1(5 2(3) 4)"},
        {LY_place_after, 2, 0, "0 2(3) 1(5 4)"},   {LY_place_after, 3, 5, "0 2 1(5 3 4)"},
        {LY_set_parent, 0, 3, "0 2 1(5 4) 3"},     {LY_set_parent, 0, 3, "0 2 1(5 4) 3"},
    };
    for (const auto& move : moves) {
        move.move(move.a, move.b);
        EXPECT_EQ(tree(), move.tree);
    }
}

TEST_F(Layers, HaveAnOrder) {
    makeTree();
    const auto before = [](int a, int b) { return layer_comes_before(LY_get_layer(a), LY_get_layer(b)); };
    const auto after = [](int a, int b) { return layer_comes_after(LY_get_layer(a), LY_get_layer(b)); };
    EXPECT_TRUE(before(0, 5) && before(3, 4) && before(3, 5) && !before(4, 3));
    // A folder and a layer inside it have no order: neither comes before the other, and after
    // holds both ways, since the two differ and the first isn't before the second.
    EXPECT_TRUE(!before(1, 3) && !before(3, 1) && after(1, 3) && after(3, 1));
    EXPECT_FALSE(after(3, 4) || after(3, 3));
}

TEST_F(Layers, InADeletedFolderMoveUp) {
    makeTree();
    // The contents go to the end of the top level in their old order, behind 5. Deleting a tree
    // takes them along instead, so 3 goes with 2.
    EXPECT_EQ(LY_delete_layer_of(1), 1);
    EXPECT_EQ(tree(), "0 5 2(3) 4");
    EXPECT_EQ(LY_delete_layer_tree(LY_get_layer(2), true), 2);
    EXPECT_EQ(tree(), "0 5 4");
    EXPECT_EQ(LY_delete_layer_of(0), 0);
    EXPECT_EQ(LY_layer_count(), 2);
}

TEST_F(Layers, ComeBackWithTheirNodesWhenADeletionIsUndone) {
    makeTree();
    Dag_node* node = make("node");
    layer_assign_node(node, 3);
    const std::string before = dumpScene();

    // The node falls back to layer 0 with its layer gone, so undo has to restore both the tree and
    // the number on the node.
    edit([] { LY_delete_layer_tree(LY_get_layer(1), true); });
    EXPECT_EQ(tree(), "0 5");
    EXPECT_EQ(node->layer, 0);
    undo();
    EXPECT_EQ(dumpScene(), before);
    EXPECT_EQ(LY_layer_count(), 5);
    redo();
    EXPECT_EQ(tree(), "0 5");
}

TEST_F(Layers, AreSetAsTheyWereWhenAChangeIsUndone) {
    makeTree();
    LY_set_current(5);
    // These marks are masked out of the text, so states that differ in them alone count as the
    // same.
    constexpr uint32_t kMarks = LY_SYMMETRY_ON_MARK | LY_SYMMETRY_OFF_MARK;
    const auto state = [] {
        std::string text = std::to_string(LY_current_layer_number());
        for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next()) {
            const MO_Layer& layer = *walk.current();
            // The text gets the first component of the colour, or -1 without one: 255 for red and
            // 0 for blue, so that each colour step shows.
            const LayerColour* colour = LY_own_custom_color(&layer);
            text += '\n' + layer.name + ' ' + std::to_string(layer.flags & ~kMarks) + ' ' +
                    std::to_string(colour ? (*colour)[0] : -1) + ' ' +
                    std::to_string(layer.symmetryPlane.origin[2]);
        }
        return text;
    };
    const LayerColour red = {255}, blue = {0, 0, 255};
    const double origin[3] = {0, 0, 7}, normal[3] = {1, 0, 0};
    // Each change has to alter the text of state(), and later ones build on earlier ones:
    // LY_create makes layer 6, which the last one deletes.
    const std::function<void()> changes[] = {
        [] { LY_hide_of(5); },  // it was the current one
        [] { LY_show_of(5); },
        [] { LY_make_unpickable_of(3); },
        [] { LY_set_snappable_of(3, true); },
        [] { LY_set_playback_of(4, false); },
        [] { LY_set_in_layers_bar_of(4, false); },
        [&] { LY_set_custom_color_of(3, &red); },
        [&] { LY_set_custom_color_of(3, &blue); },
        [] { LY_set_custom_color_of(3, nullptr); },
        [] { LY_set_name(3, "chrome"), LY_set_name(4, "chrome"); },
        [] { LY_set_symmetric_of(3, true); },
        [&] { LY_set_symmetry_plane(3, origin, normal); },
        [] { LY_create(true); },
        [] { LY_delete_layer_of(6); },
    };
    std::vector<std::string> states = {state()};
    for (const auto& change : changes) {
        // Each change is one step in the history, so states[i] is the state after i steps; the two
        // renamings in one entry are undone together.
        edit(change);
        states.push_back(state());
        EXPECT_NE(states.back(), states[states.size() - 2]) << states.size();
    }
    // Starts at the last state but one, since the first undo already leads there: with 15 states i
    // runs from 13 down to 0.
    for (size_t i = states.size() - 1; i-- > 0;) {
        undo();
        EXPECT_EQ(state(), states[i]) << i;
    }
    for (size_t i = 1; i < states.size(); ++i) {
        redo();
        EXPECT_EQ(state(), states[i]) << i;
    }
}

TEST_F(Layers, AreRedoneSafelyAfterChangesOutsideTheHistory) {
    LY_create_folder();
    LY_create_folder();
    LY_create(false);
    edit([] { LY_set_parent(1, 2); });
    undo();
    // Not recorded in the history: 1 now lies in 2, and redoing the move of 2 into 1 would close a
    // ring. 2 goes to the end of the top level instead.
    LY_set_parent(2, 1);
    redo();
    EXPECT_EQ(tree(), "0 3 2(1)") << "neither folder can lie in the other now";

    edit([] { LY_create_folder(); });
    // The history doesn't know that 3 lies in the new folder; undoing removes the folder, and 3
    // moves up rather than vanishing with it.
    LY_set_parent(4, 3);
    undo();
    EXPECT_EQ(tree(), "0 2(1) 3");

    edit([] { LY_place_after(3, 2); });
    edit([] { LY_place_after(2, 3); });
    LY_delete_layer_of(2);
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo()) << "it would need a layer that is gone";
}

// ---- States

TEST_F(Layers, TakeTheirStateFromTheOutermostSpecialFolder) {
    // Plain can be picked, Reference can't but can be snapped to, and Inactive allows neither.
    enum Kind { Plain, Reference, Inactive };
    const auto set = [](int number, Kind kind) {
        (kind == Plain ? LY_make_pickable_of : LY_make_unpickable_of)(number);
        LY_set_snappable_of(number, kind == Reference);
    };
    // The first kind other than Plain decides, from folder 1 inwards: Inactive, Reference, Plain
    // gives Inactive. The kind of layer 3 itself counts when both folders are plain.
    const struct {
        Kind outer, inner, layer, expected;
    } cases[] = {
        {Plain, Plain, Plain, Plain},           {Plain, Plain, Reference, Reference},
        {Plain, Plain, Inactive, Inactive},     {Plain, Reference, Inactive, Reference},
        {Plain, Inactive, Plain, Inactive},     {Reference, Inactive, Plain, Reference},
        {Inactive, Reference, Plain, Inactive}, {Inactive, Plain, Reference, Inactive},
    };
    makeTree();
    for (const auto& c : cases) {
        set(1, c.outer), set(2, c.inner), set(3, c.layer);
        EXPECT_EQ(LY_layer_unpickable_of(3), c.expected != Plain);
        EXPECT_EQ(LY_effectively_pickable_of(3), c.expected == Plain);
        EXPECT_EQ(LY_layer_effectively_reference_of(3), c.expected == Reference);
        EXPECT_EQ(LY_layer_effectively_snappable_of(3), c.expected != Inactive);
    }
}

TEST_F(Layers, AreHiddenAndShownWithTheirFolders) {
    makeTree();
    Dag_node* node = make("node");
    layer_assign_node(node, 3);
    EXPECT_FALSE(LY_node_hidden_by_layer(node));

    Events events;
    // Hiding a folder is announced for the layers and folders inside it too, though their own
    // flags stay as they are.
    LY_hide_of(1);
    EXPECT_TRUE(LY_node_hidden_by_layer(node));
    EXPECT_TRUE(LY_layer_visible_of(3)) << "the layer itself isn't hidden";
    EXPECT_THAT(events.take(), ElementsAre("visibility 1", "visibility 2", "visibility 3", "visibility 4"));

    // What moves out becomes visible, so its contents are announced before the new parent is.
    LY_set_parent(0, 2);  // out of the hidden folder
    EXPECT_FALSE(LY_node_hidden_by_layer(node));
    EXPECT_THAT(events.take(), ElementsAre("visibility 2", "visibility 3", "parent 2"));
    LY_set_parent(1, 2);
    LY_show_of(3);
    EXPECT_FALSE(LY_node_hidden_by_layer(node)) << "showing a layer shows the folders around it";

    LY_hide_of(0);
    EXPECT_TRUE(LY_layer_visible_of(0));
}

TEST_F(Layers, TheCurrentOneIsAlwaysAtHand) {
    makeTree();
    // Puts 3 out of reach through its folders alone, hidden by 2 and unpickable by 1, so that
    // becoming current has something to override.
    LY_hide_of(2);
    LY_make_unpickable_of(1);
    LY_set_symmetric_of(3, true);
    ASSERT_TRUE(!LY_layer_effectively_visible_of(3) && LY_layer_unpickable_of(3));

    LY_set_current(3);
    EXPECT_TRUE(LY_layer_effectively_visible_of(3) && LY_effectively_pickable_of(3));
    EXPECT_FALSE(LY_layer_shown_of(3));
    EXPECT_TRUE(LY_layer_effectively_symmetric_of(3));
    LY_set_symmetric_of(1, false);
    EXPECT_FALSE(LY_layer_effectively_symmetric_of(3)) << "folders still count for symmetry";

    LY_set_current(2);
    EXPECT_EQ(LY_current_layer_number(), 3) << "a folder can't be the current layer";
    EXPECT_EQ(make("new")->layer, 3);

    // It doesn't stay current where it can't be seen or picked.
    void (*const ends[])() = {[] { LY_hide_of(1); }, [] { LY_hide_of(3); }, [] { LY_make_unpickable_of(3); },
                              [] { LY_make_unpickable_of(1); }, [] { LY_delete_layer_of(3); }};
    // Each round first shows 3 and makes it pickable again after the one before. Deleting layer 3
    // has to be the last entry, as no round could follow it.
    for (const auto end : ends) {
        LY_show_of(3);
        LY_make_pickable_of(3);
        LY_set_current(3);
        ASSERT_EQ(LY_current_layer_number(), 3);
        end();
        EXPECT_EQ(LY_current_layer_number(), 0);
        EXPECT_TRUE(LY_is_current_of(0));
    }
}

TEST_F(Layers, FollowTheirCategories) {
    makeTree();
    static int shown;
    const Answered categories(sceneAsks.isHiddenByCategories, [](int layer) { return layer != shown; });
    for (const int number : {3, 4, 5}) {
        shown = number;
        // The cache can't know that the answer has changed, so what it holds is dropped by hand.
        for (MO_Layer* layer : {LY_get_layer(1), LY_get_layer(3)}) LayerCache_invalidate_subtree(*layer);
        EXPECT_EQ(LY_layer_effectively_visible_of(3), number == 3);
        // With 4 shown, 3 is hidden but folder 1 still holds something to see; with 5 shown it
        // holds nothing.
        EXPECT_EQ(LY_layer_visible_of(1), number != 5) << "a folder is shown for what lies in it";
    }
}

TEST_F(Layers, AreAskedWithoutACacheWhileTheyLoad) {
    makeTree();
    // While this is set, states are worked out without filling the cache, and neither the hiding
    // nor the new layer is announced.
    table().loading = true;
    Events events;
    LY_hide_of(2);
    EXPECT_FALSE(LY_layer_effectively_visible_of(3));
    EXPECT_FALSE(LY_cache()->holds(3));
    EXPECT_EQ(LY_create(false), 6);
    EXPECT_THAT(events.take(), IsEmpty());
    table().loading = false;

    EXPECT_FALSE(LY_layer_effectively_visible_of(3));
    EXPECT_TRUE(LY_cache()->holds(3));
    LY_cache()->symmetryDisplaySuspended = true;
    // Drops the cached states of the layers but has to keep the suspension, which is a setting and
    // can't be worked out again from them.
    m_universe->managers->mergeWith(nullptr);
    EXPECT_FALSE(LY_cache()->holds(3));
    EXPECT_TRUE(LY_cache()->symmetryDisplaySuspended);
}

TEST_F(Layers, AnnounceShadingThatHasChanged) {
    makeTree();
    tuiSetIntegerOption("Zol_shade_inactive_layers", 0);
    tuiSetIntegerOption("Zol_shade_reference_layers", 0);
    // Brings the shading in line with both options before Events listens, so that the later call
    // has one change to find.
    LY_shade_options_changed(false);
    Dag_node* node = make("node");
    layer_assign_node(node, 5);
    LY_make_unpickable_of(5);
    EXPECT_FALSE(LY_node_draw_state(node).shaded);

    Events events;
    tuiSetIntegerOption("Zol_shade_inactive_layers", 1);
    LY_shade_options_changed(true);
    // The second call finds nothing changed, so one event is expected from the two.
    LY_shade_options_changed(true);
    EXPECT_THAT(events.take(), ElementsAre("state 5 17"));
    EXPECT_TRUE(LY_node_draw_state(node).shaded);
    // Now snappable as well, layer 5 turns from inactive to reference, whose option is still 0.
    LY_set_snappable_of(5, true);
    EXPECT_FALSE(LY_node_draw_state(node).shaded) << "reference layers have an option of their own";
}

TEST_F(Layers, ShowTheColourOfTheOutermostFolder) {
    makeTree();
    const LayerColour red = {255, 0, 0, 255}, blue = {0, 0, 255, 255};
    EXPECT_EQ(LY_custom_color(3), nullptr);
    LY_set_custom_color_of(3, &red);
    EXPECT_EQ(*LY_custom_color(3), red);
    LY_set_custom_color_of(1, &blue);
    EXPECT_EQ(*LY_custom_color(3), blue);

    Events events;
    // Out of the blue folder 3 shows its own red again, so an event about its attributes follows
    // the one about its parent.
    LY_set_parent(0, 3);
    EXPECT_THAT(events.take(), ElementsAre("parent 3", "minor 3 8192"));
    // Copies the colour from 1 to 3, but not that 1 is a folder.
    LY_copy_attributes_of(1, 3);
    EXPECT_EQ(*LY_custom_color(3), blue);
    EXPECT_FALSE(LY_is_folder(3));
}

TEST_F(Layers, KeepTheirSymmetryPlaneAsGiven) {
    LY_create(false);
    const double origin[] = {1, 2, 3}, normal[] = {0, 0, 2}, none[] = {0, 0, 0};
    double o[3], n[3];
    // The layer stores the normal as given, with length 2, and LY_get_symmetry_plane returns it at
    // length 1. A normal of length 0 comes back as the y direction.
    LY_set_symmetry_plane(1, origin, normal);
    ASSERT_TRUE(LY_get_symmetry_plane(1, o, n));
    EXPECT_THAT(o, ElementsAre(1, 2, 3));
    EXPECT_THAT(n, ElementsAre(0, 0, 1));
    EXPECT_EQ(LY_get_layer(1)->symmetryPlane.normal[2], 2);
    LY_set_symmetry_plane(1, origin, none);
    LY_get_symmetry_plane(1, o, n);
    EXPECT_THAT(n, ElementsAre(0, 1, 0));
    EXPECT_FALSE(LY_get_symmetry_plane(2, o, n));
}

TEST_F(Layers, AreMarkedWhileMirroredCopiesComeAndGo) {
    makeTree();
    LY_set_symmetric_of(3, true);
    // Cleared so that the marks noted below come from the display check and the toggle alone.
    layer_set_symmetry_mark(*LY_get_layer(3), LY_SYMMETRY_ON_MARK, false);

    // Static for the lambdas below, which capture nothing, and therefore cleared at the start.
    static std::string seen;
    seen.clear();
    const auto note = [](const char* what) {
        seen += what;
        for (const int number : {3, 4}) {
            if (LY_symmetry_on_mark_of(number)) seen += " on" + std::to_string(number);
            if (LY_symmetry_off_mark_of(number)) seen += " off" + std::to_string(number);
        }
        seen += ';';
    };
    static const auto* const noteNow = &note;
    const Answered making(sceneAsks.makeMirroredCopies, [] { (*noteNow)("make"); });
    const Answered removing(sceneAsks.removeMirroredCopies, [] { (*noteNow)("remove"); });
    // The first check finds the new value, removes the copies and returns true; the second finds
    // nothing to do. Toggling then sets the option back to 0 and makes the copies again.
    tuiSetIntegerOption("mo_symmetry_display_suspended", 1);
    EXPECT_TRUE(LY_symmetry_display_check());
    EXPECT_FALSE(LY_symmetry_display_check());
    LY_symmetry_display_toggle();

    // Layer 3 is marked just while the copies change, off for removing and on for making; 4 isn't
    // symmetric and doesn't appear.
    EXPECT_EQ(seen, "remove off3;make on3;");
    EXPECT_EQ(tuiIntegerOption("mo_symmetry_display_suspended"), 0);
    EXPECT_FALSE(LY_symmetry_on_mark_of(3) || LY_symmetry_off_mark_of(3));
}

TEST_F(Layers, AreUndoneInTheirOwnUniverse) {
    makeTree();
    // Hidden outside the history, so undoing the move to the top level brings 3 back under a
    // hidden folder.
    LY_hide_of(1);
    edit([] { LY_set_parent(0, 3); });
    EXPECT_TRUE(LY_layer_effectively_visible_of(3));

    // This becomes the current universe, so the undo runs while another table is in use and must
    // not touch it.
    VO_Universe* another = VO_createUniverse_nostage();
    undo();
    EXPECT_EQ(LY_layer_count(), 0);
    VO_freeUniverse(&another, false);
    VO_setUniverse(m_universe);
    EXPECT_FALSE(LY_layer_effectively_visible_of(3));
}

// ---- Without a universe, a layer or a node

TEST_F(Layers, AnswerForWhatIsNotThere) {
    // A number below the range, one not in use, and the one that stands for no layer.
    for (const int number : {-1, 7, LY_NONE}) {
        EXPECT_EQ(LY_get_layer(number), nullptr);
        EXPECT_FALSE(LY_layer_invisible_of(number) || LY_layer_unpickable_of(number) || LY_hide_of(number));
    }
    EXPECT_FALSE(LY_ensure_layer(0) || LY_ensure_layer(LY_NONE));
    EXPECT_EQ(LY_real_value(7), 0.2);
    EXPECT_EQ(LY_layer_number(nullptr), LY_NONE);

    Dag_node* node = make("node");
    // Gives the node a number without a layer, which counts as visible and pickable.
    DAG_set_layer_id(node, 7);
    EXPECT_FALSE(LY_node_hidden_by_layer(node) || LY_node_layer_unpickable(node));

    // Without a universe there is no table: creating returns 0 and a search LY_NONE. The universe
    // is put back for what comes after the test.
    VO_setUniverse(nullptr);
    EXPECT_FALSE(LY_layers_exist() || LY_exists(0) || LY_symmetry_display_check());
    EXPECT_EQ(LY_create(true), 0);
    EXPECT_EQ(LY_find_by_name("DefaultLayer"), LY_NONE);
    VO_setUniverse(m_universe);
}

}  // namespace
