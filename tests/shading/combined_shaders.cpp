// Shaders made of others, what plug-ins keep with them, and what is left of them when one goes.
#include "shading/combined_shaders.h"

#include <gmock/gmock.h>

#include <random>
#include <set>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/undo.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "shading/assignment.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/usage.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class CombinedShaders : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        // Asked for first, so the default shader exists before A, B and C. Its name starts with D,
        // which is how it shows up in the strings below.
        Ir_get_default_shader();
        for (int i = 0; i < 3; ++i) {
            shaders[i] = Ir_new_shader(nullptr);
            shaders[i]->name = std::string(1, "ABC"[i]);
            // The entry is what puts a shader into the list. Shaders are deleted through it and
            // asked through it whether they are used.
            Ir_new_shader_entry(shaders[i]);
        }
        node = DAG_new_surface_node(newSurface());
        DAG_insert_below(VO_getWorld(), node);
    }
    template <class Slots>
    static std::string names(const Slots& slots) {
        std::string all;
        for (const AR_ShaderSlot& slot : slots) all += slot.shader()->name[0];
        return all;
    }
    std::string worn() const { return names(DAG_get_render_info(node, true)->shaders); }
    // Each position holds the number of a member, and members change places when one is activated.
    // With members B, C, A and positions 2, 0, 1 this reads "ABC", while names() gives "BCA".
    static std::string positions(const AR_SwitchShaderInfo* switched) {
        std::string all;
        for (const int32_t number : switched->members.positions())
            all += std::next(switched->members.begin(), number)->shader()->name;
        return all;
    }
    AR_LayeredShaderInfo* layered() {
        AR_LayeredShaderInfo* made = Ir_new_layeredshader(nullptr);
        // The order of adding is the order of the layers, from the bottom up.
        for (AR_ShaderInfo* shader : shaders) Ir_add_shader_to_layeredshader(made, shader);
        Ir_new_shader_entry(made);
        return made;
    }
    AR_SwitchShaderInfo* switched() {
        AR_SwitchShaderInfo* made = Ir_new_switchshader(nullptr);
        for (AR_ShaderInfo* shader : shaders) Ir_add_shader_to_switchshader(made, shader);
        // Leaves just A, B and C as members, so that the strings the tests compare are not mixed
        // with the default shader.
        Ir_switch_remove_member(made, Ir_get_default_shader());
        Ir_new_shader_entry(made);
        return made;
    }

    // Owned by the shader list through their entries, so a test that deletes an entry must not
    // follow the pointer afterwards.
    AR_ShaderInfo* shaders[3];
    Dag_node* node;
};

TEST_F(CombinedShaders, TheLastLayerLiesOnTop) {
    AR_LayeredShaderInfo* layers = layered();
    EXPECT_FALSE(Ir_add_shader_to_layeredshader(layers, shaders[1])) << "is one already";
    Ir_assign_layered_shader(node, layers);
    // The node lists its shaders from the top down, so the layers A, B, C are worn as "CBA".
    // Deleting the layered shader takes them off together, and the node falls back to the default
    // one instead of going bare.
    EXPECT_EQ(worn(), "CBA");
    EXPECT_TRUE(Ir_shader_entry_is_used(layers->entry));
    Ir_delete_shader_entry(layers->entry);
    EXPECT_EQ(worn(), "D") << "the default shader";
}

/// Whether anybody listens to events or not.
TEST_F(CombinedShaders, ADeletedShaderLeavesThemAll) {
    AR_LayeredShaderInfo* layers = layered();
    AR_SwitchShaderInfo* choice = switched();
    Ir_assign_switch_shader(node, choice);
    // Of a switch shader a node wears one member, the last in the list.
    EXPECT_EQ(worn(), "C");
    // Cleaning up after a deleted shader must not hang on anybody hearing of it, so the events are
    // off for just this one call. They are on again before the checks, and for the tests that
    // follow.
    MSG_setShaderMessagesEnabled(false);
    Ir_delete_shader_entry(shaders[2]->entry);
    MSG_setShaderMessagesEnabled(true);
    EXPECT_EQ(names(layers->members), "AB");
    EXPECT_EQ(names(choice->members), "AB");
    EXPECT_EQ(positions(choice), "AB");
    EXPECT_EQ(worn(), "B") << "the next one of the switch shader";
    EXPECT_TRUE(Ir_shader_entry_is_used(shaders[0]->entry)) << "the switch shader might show it";
    Ir_delete_shader_entry(choice->entry);
    EXPECT_EQ(worn(), "D");
    // The layered shader still holds A, but no node wears it. Being a member of something unused
    // does not make a shader used.
    EXPECT_FALSE(Ir_shader_entry_is_used(shaders[0]->entry));
}

/// Whatever comes, goes and comes back with undo: what nodes wear and what others are made of is always in the list.
TEST_F(CombinedShaders, EveryShaderThatIsWornIsInTheList) {
    std::mt19937 random(7);
    const auto below = [&](size_t count) { return random() % count; };
    const auto pick = [&] {
        std::vector<AR_ShaderInfo*> all;
        // Entries of layered and switch shaders have no plain shader to give and are left out. At
        // least one plain shader has to remain in the list, as the remainder by a count of zero is
        // undefined.
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
            if (each.shader()) all.push_back(each.shader());
        return all[below(all.size())];
    };
    std::vector<Dag_node*> nodes = {node};
    for (int i = 0; i < 20; ++i) {
        nodes.push_back(DAG_new_surface_node(newSurface()));
        DAG_insert_below(VO_getWorld(), nodes.back());
    }
    AR_LayeredShaderInfo* layers = layered();
    AR_SwitchShaderInfo* choice = switched();
    for (int step = 0; step < 3000; ++step) {
        // This may be a node deleted in an earlier step. Shaders are given to such nodes too, and
        // a later undo can bring them back into the scene, where they are checked again.
        Dag_node* any = nodes[below(nodes.size())];
        switch (below(9)) {
            case 0:
                Ir_new_shader_entry(Ir_new_shader(pick()));
                break;
            case 1:
                Ir_delete_shader_entry(pick()->entry);
                break;
            case 2:
                Ir_assign_shader_to_node(any, pick());
                break;
            case 3:
                Ir_layer_shader_on_node(any, pick());
                break;
            case 4:
                below(2) ? Ir_assign_layered_shader(any, layers) : Ir_assign_switch_shader(any, choice);
                break;
            case 5:
                below(2) ? Ir_add_shader_to_layeredshader(layers, pick())
                         : Ir_add_shader_to_switchshader(choice, pick());
                break;
            case 6:
                // Nothing keeps the two picks apart, so a shader may also be replaced by itself.
                Ir_replace_shader_everywhere(pick(), pick());
                break;
            case 7:
                // A node that is already deleted is not deleted a second time, so each deletion on
                // record belongs to a node that was in the scene.
                if (!DAG_test_state(any, DAG_STATE_DELETED)) edit([&] { DAG_delete_node(any); });
                break;
            case 8:
                if (qxUndo::getInstalledManager()->canUndo()) undo();
                break;
        }
        // Gathered anew after each step, since almost any step can change the list. A slot that
        // points to a shader outside it was missed when that shader went.
        std::set<const AR_ShaderInfo*> filed;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
            if (each.shader()) filed.insert(each.shader());
        const auto check = [&](const auto& slots) {
            for (const AR_ShaderSlot& slot : slots) ASSERT_TRUE(filed.contains(slot.shader())) << step;
        };
        check(layers->members);
        check(choice->members);
        // Adding, deleting and replacing must change the members and their positions together. A
        // number too many would point past the last member.
        ASSERT_EQ(choice->members.size(), choice->members.positions().size());
        for (Dag_node* each : nodes) {
            // What a deleted node wears is not looked at. Live nodes must in addition wear at
            // least one shader after every step.
            if (DAG_test_state(each, DAG_STATE_DELETED)) continue;
            check(DAG_get_render_info(each, true)->shaders);
            ASSERT_FALSE(DAG_get_render_info(each, true)->shaders.empty());
        }
    }
}

TEST_F(CombinedShaders, SwitchingMovesAMemberToTheEnd) {
    AR_SwitchShaderInfo* choice = switched();
    // A goes to the end of the members and is shown from now on. Without reordering, the positions
    // still read A, B, C, so their numbers had to be changed to follow the members.
    Ir_switchshader_activate_shader_by_info_without_reorder(choice, shaders[0]);
    EXPECT_EQ(names(choice->members), "BCA");
    EXPECT_EQ(positions(choice), "ABC");
    const std::unique_ptr<AR_SwitchShaderInfo> copy(Ir_new_switchshader(choice));
    // The copy takes over the order of the members but numbers the positions from the start, so
    // both read B, C, A. The comparison below does not mind that difference.
    EXPECT_EQ(positions(copy.get()), "BCA") << "a copy begins anew";
    EXPECT_TRUE(Ir_compare_switch_shader(choice, copy.get(), false));

    // With reordering, B goes to the end in both lists. The next shader after B is then the one
    // before it, A, as the search runs from the end to the front, and C as the first has none.
    Ir_switchshader_activate_shader_by_info(copy.get(), shaders[1]);
    EXPECT_EQ(names(copy->members), "CAB");
    EXPECT_EQ(positions(copy.get()), "CAB");
    EXPECT_EQ(Ir_switchshader_get_next_shader(copy.get(), shaders[1]), shaders[0]);
    EXPECT_FALSE(Ir_switchshader_get_next_shader(copy.get(), shaders[2]));
}

/// Beside two plain lists to which the same is done.
TEST_F(CombinedShaders, PositionsOutliveWhateverMoves) {
    std::mt19937 random(4);
    // order follows the members and places follows the positions. Both are kept by plain list
    // steps, with no numbers to adjust, which makes them easy to trust as a measure.
    std::vector<AR_ShaderInfo*> all, order, places;
    for (int i = 0; i < 8; ++i) {
        all.push_back(Ir_new_shader(nullptr));
        all.back()->name = std::string(1, static_cast<char>('a' + i));
        Ir_new_shader_entry(all.back());
    }
    // Made directly and not through Ir_new_switchshader, so it starts without members, just as the
    // two lists start empty.
    auto* choice = new AR_SwitchShaderInfo;
    Ir_new_shader_entry(choice);
    for (int step = 0; step < 2000; ++step) {
        AR_ShaderInfo* shader = all[random() % all.size()];
        // Looked up before the switch shader or the lists change. Afterwards the answer would be
        // wrong for adding and removing, and the place in the list could be invalid.
        const auto at = std::ranges::find(order, shader);
        const bool isMember = at != order.end();
        switch (random() % 5) {
            case 0:
                EXPECT_EQ(Ir_add_shader_to_switchshader(choice, shader), !isMember);
                if (!isMember) order.push_back(shader), places.push_back(shader);
                break;
            case 1:
                EXPECT_EQ(Ir_switch_remove_member(choice, shader), isMember);
                std::erase(order, shader), std::erase(places, shader);
                break;
            case 2:
                Ir_switchshader_activate_shader_by_info_without_reorder(choice, shader);
                // Moves the shader to the end and closes the gap, leaving places alone. For a
                // shader that is not a member there is nothing to move, and at + 1 would lie
                // beyond the end.
                if (isMember) std::rotate(at, at + 1, order.end());
                break;
            default: {
                Ir_switchshader_activate_shader_by_info(choice, shader);
                if (!isMember) break;
                std::vector<ptrdiff_t> kept;
                // Notes which position each member holds before the move. The members in their new
                // order then fill the same positions: with order B, C, A and places A, B, C the
                // numbers are 1, 2, 0, and moving B to the end makes both order C, A, B and places
                // B, C, A.
                for (AR_ShaderInfo* each : order)
                    kept.push_back(std::ranges::find(places, each) - places.begin());
                std::rotate(at, at + 1, order.end());
                for (size_t i = 0; i < order.size(); ++i) places[kept[i]] = order[i];
            }
        }
        std::string wanted;
        for (const AR_ShaderInfo* each : places) wanted += each->name;
        ASSERT_EQ(positions(choice), wanted) << step;
        ASSERT_TRUE(std::ranges::equal(choice->members, order, {}, &AR_ShaderSlot::shader)) << step;
    }
}

TEST_F(CombinedShaders, WhatIsUsedIsFoundForManyAtOnce) {
    AR_LayeredShaderInfo* layers = layered();
    AR_SwitchShaderInfo* choice = switched();
    AR_ShaderInfo *worn = Ir_new_shader(nullptr), *needed = Ir_new_shader(nullptr),
                  *spare = Ir_new_shader(nullptr);
    for (AR_ShaderInfo* each : {worn, needed, spare}) Ir_new_shader_entry(each);
    // The worn shader draws on the other one through a plug-in, so needed counts as used although
    // no node wears it.
    worn->plugins.obtain("uses").connect(&needed->plugins.obtain("shade"));
    Dag_node* other = DAG_new_surface_node(newSurface());
    DAG_insert_below(VO_getWorld(), other);
    Ir_assign_switch_shader(node, choice);
    Ir_assign_shader_to_node(other, worn);

    std::vector<IR_ShaderEntry*> all, singly;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) all.push_back(each.current());
    std::ranges::copy_if(all, std::back_inserter(singly), Ir_shader_entry_is_used);
    std::vector<IR_ShaderEntry*> unused = all;
    // The call splits the list it is given: the used entries are returned and the unused ones stay
    // behind. Both the result and its order must match asking for each entry singly.
    EXPECT_EQ(Ir_partition_used_entries(unused), singly);
    EXPECT_EQ(singly.size(), 6U) << "the three, what shows one of them, and two that need each other";
    EXPECT_TRUE(std::ranges::count(unused, layers->entry) && std::ranges::count(unused, spare->entry));

    PK_pick_item(ITEM_NODE, node, nullptr);
    // A picked object gives the switch shader and the member it shows, C. A and B are not
    // collected, although they count as used above.
    EXPECT_THAT(Ir_collect_entries_on_picked_objects(all),
                testing::UnorderedElementsAre(shaders[2]->entry, choice->entry));
}

TEST_F(CombinedShaders, PluginsConnectShaders) {
    AR_PluginShader& target = shaders[1]->plugins.obtain("shade");
    shaders[0]->plugins.obtain("uses").connect(&target);
    Ir_assign_shader_to_node(node, shaders[0]);
    EXPECT_TRUE(Ir_shader_entry_is_used(shaders[1]->entry)) << "a worn one needs it";
    EXPECT_FALSE(Ir_shader_entry_is_used(shaders[2]->entry));
    // The shader that is needed comes first and the one that needs it second. A shader is not its
    // own child, and neither an unconnected holder nor null has any.
    EXPECT_TRUE(Ir_isChildOfPluginShader(shaders[1]->entry, shaders[0]->entry));
    for (const IR_ShaderEntry* holder : {shaders[1]->entry, shaders[2]->entry, (IR_ShaderEntry*)nullptr})
        EXPECT_FALSE(Ir_isChildOfPluginShader(shaders[1]->entry, holder));
    Ir_delete_shader_entry(shaders[1]->entry);
    // Deleting the shader at one end has to take the connection off the plug-in at the other end,
    // which lives on with shader A.
    EXPECT_TRUE(shaders[0]->plugins.find("uses")->connections().empty());
}

TEST_F(CombinedShaders, AreWornByNewObjectsWhenPicked) {
    AR_LayeredShaderInfo* layers = layered();
    Ir_set_picked_shader(layers->entry);
    Dag_node* made = DAG_new_surface_node(newSurface());
    DAG_insert_beside(VO_getWorld(), made);
    const AR_ObjectInfo* info = DAG_get_render_info(made, true);
    // The new node wears the picked layered shader without being assigned one: three slots with
    // the top layer C in front, and the slot remembers which layered shader it came from. The size
    // is asserted first because front() needs a slot to look at.
    ASSERT_EQ(info->shaders.size(), std::size(shaders));
    EXPECT_EQ(info->shaders.front().shader(), shaders[2]);
    EXPECT_EQ(info->shaders.front().layered, layers);
    // The picked shader is kept outside the fixture, so it is cleared here, or nodes made later
    // would wear it too.
    Ir_set_picked_shader(nullptr);
}

}  // namespace
