// Shaders made of others, what plug-ins keep with them, and what is left of them when one goes.
#include "shading/combined_shaders.h"

#include <gtest/gtest.h>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "shading/assignment.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class CombinedShaders : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        Ir_get_default_shader();
        for (int i = 0; i < 3; ++i) {
            shaders[i] = Ir_new_shader(nullptr);
            shaders[i]->name = std::string(1, "ABC"[i]);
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
    static std::string positions(const AR_SwitchShaderInfo* switched) {
        std::string all;
        for (const AR_ShaderSlot* slot : switched->positions) all += slot->shader()->name;
        return all;
    }
    AR_LayeredShaderInfo* layered() {
        AR_LayeredShaderInfo* made = Ir_new_layeredshader(nullptr);
        for (AR_ShaderInfo* shader : shaders) Ir_add_shader_to_layeredshader(made, shader);
        Ir_new_shader_entry(made);
        return made;
    }
    AR_SwitchShaderInfo* switched() {
        AR_SwitchShaderInfo* made = Ir_new_switchshader(nullptr);
        for (AR_ShaderInfo* shader : shaders) Ir_add_shader_to_switchshader(made, shader);
        Ir_switch_remove_member(made, Ir_get_default_shader());
        Ir_new_shader_entry(made);
        return made;
    }

    AR_ShaderInfo* shaders[3];
    Dag_node* node;
};

TEST_F(CombinedShaders, TheLastLayerLiesOnTop) {
    AR_LayeredShaderInfo* layers = layered();
    EXPECT_FALSE(Ir_add_shader_to_layeredshader(layers, shaders[1])) << "is one already";
    Ir_assign_layered_shader(node, layers);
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
    EXPECT_EQ(worn(), "C");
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
    EXPECT_FALSE(Ir_shader_entry_is_used(shaders[0]->entry));
}

TEST_F(CombinedShaders, SwitchingMovesAMemberToTheEnd) {
    AR_SwitchShaderInfo* choice = switched();
    Ir_switchshader_activate_shader_by_info_without_reorder(choice, shaders[0]);
    EXPECT_EQ(names(choice->members), "BCA");
    EXPECT_EQ(positions(choice), "ABC");
    const std::unique_ptr<AR_SwitchShaderInfo> copy(Ir_new_switchshader(choice));
    EXPECT_EQ(positions(copy.get()), "BCA") << "a copy begins anew";
    EXPECT_TRUE(Ir_compare_switch_shader(choice, copy.get(), false));

    Ir_switchshader_activate_shader_by_info(copy.get(), shaders[1]);
    EXPECT_EQ(names(copy->members), "CAB");
    EXPECT_EQ(positions(copy.get()), "CAB");
    EXPECT_EQ(Ir_switchshader_get_next_shader(copy.get(), shaders[1]), shaders[0]);
    EXPECT_FALSE(Ir_switchshader_get_next_shader(copy.get(), shaders[2]));
}

TEST_F(CombinedShaders, PluginsConnectShaders) {
    AR_PluginShader& target = shaders[1]->plugins.obtain("shade");
    shaders[0]->plugins.obtain("uses").connect(&target);
    Ir_assign_shader_to_node(node, shaders[0]);
    EXPECT_TRUE(Ir_shader_entry_is_used(shaders[1]->entry)) << "a worn one needs it";
    EXPECT_FALSE(Ir_shader_entry_is_used(shaders[2]->entry));
    Ir_delete_shader_entry(shaders[1]->entry);
    EXPECT_TRUE(shaders[0]->plugins.find("uses")->connections().empty());
}

}  // namespace
