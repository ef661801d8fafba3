// Lights: their nodes, their parameters, and their entry, which comes and goes with them.
#include "shading/lights.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "../scene/scene.h"
#include "animation/channels.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Lights : public Scene {
 protected:
    static int count() {
        int lights = 0;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) lights += each.light() != nullptr;
        return lights;
    }
    static std::set<std::string_view> shown(AR_LightInfo* light) {
        std::set<std::string_view> names;
        for (const AR_Parameter& each : Ir_parameters(Ir_get_shader_entry_for_light(light)))
            names.insert(each.about.label);
        return names;
    }
};

TEST_F(Lights, StandInAGroupWithTheirHandles) {
    const AR_LightInfo* light = make_light(AR_LightType::Spot, 1, 2, 3);
    const Dag_node* group = DAG_get_parent(light->node);
    EXPECT_EQ(group->name, "Lightgroup");
    EXPECT_EQ(DAG_transform_get(group).translation[2], 3);
    const DAG_LightNodes nodes = DAG_get_light_handles(light->node);
    ASSERT_TRUE(nodes);
    EXPECT_EQ(nodes.light->name + " " + nodes.view->name + " " + nodes.up->name,
              "spotLight Lightview Lightup");
    EXPECT_EQ(DAG_transform_get(nodes.up).translation[2], 10);
    EXPECT_FLOAT_EQ(make_light(AR_LightType::Ambient, 0, 0, 0)->look->intensity, 0.4F);
}

TEST_F(Lights, LeaveTheListWithTheirNodesAndComeBack) {
    AR_LightInfo* light = make_light(AR_LightType::Point, 0, 0, 0);
    light->look->radius = 7;
    const std::unique_ptr<AR_ObjectInfo> lit(IR_newRenderInfo(nullptr));
    IR_link_object_light(lit.get(), light);
    Dag_node* group = DAG_get_parent(light->node);
    Dag_node* copy = DAG_copy_node(group);
    DAG_insert_beside(group, copy);
    ASSERT_EQ(count(), 2);
    const AR_LightInfo* const copied = DAG_get_light(DAG_get_first_child(copy));
    EXPECT_EQ(copied->look->radius, 7);
    EXPECT_TRUE(IR_find_light_link(lit.get(), copied)) << "it shines on the same objects";

    edit([&] { DAG_delete_node(group); });
    EXPECT_EQ(count(), 1);
    undo();
    EXPECT_EQ(count(), 2);
    EXPECT_EQ(light->look->radius, 7);

    Ir_delete_shader_entry(light->look->entry);
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(DAG_get_next(VO_getWorld()), copy) << "the group is gone";
}

/// The history holds a light that has a texture, and goes with the scene.
TEST_F(Lights, GoWithTheirSceneFromTheHistory) {
    AR_LightInfo* light = make_light(AR_LightType::Point, 0, 0, 0);
    EXPECT_TRUE(Ir_map_texture(light->look->entry, "glow_color", Ir_CreateTexture("Snow")));
    edit([&] { DAG_delete_node(DAG_get_parent(light->node)); });
    VO_freeUniverse(&m_universe, false);
    EXPECT_FALSE(VO_getShaderList());
    m_universe = VO_createUniverse_nostage();
    VO_setUniverse(m_universe);
}

TEST_F(Lights, HaveTheFieldsOfTheirKind) {
    AR_LightInfo* light = make_light(AR_LightType::Spot, 0, 0, 0);
    const AI_Item item{ITEM_LIGHT, light};
    struct Written {
        int field;
        double value, becomes;
    };
    for (const Written& each : {Written{7, -120, -90},
                                {6, 1, 2},
                                {10, 7.5, 6},
                                {46, 150, 100},
                                {112, 0.0005, 0.001F},
                                {0, 12, 12},
                                {40, 0.5, 0}}) {
        AI_Value value = {item, each.field, each.value};
        AI_write(item, {&value, 1});
        EXPECT_FLOAT_EQ(value.value, each.becomes) << each.field;
        double now = -1;
        EXPECT_TRUE(AI_read(item, each.field, now));
        EXPECT_FLOAT_EQ(now, each.becomes) << each.field;
    }
    EXPECT_STREQ(AI_get_field(ITEM_LIGHT, 2)->name, "Color Blue");
    EXPECT_STREQ(AI_get_field(ITEM_LIGHT, 13)->name, "Glow Intensity");
    EXPECT_STREQ(AI_get_field(ITEM_LIGHT, 3)->name, "Intensity");
    EXPECT_EQ(AI_get_name(item), "spotLight.spot");

    double value;
    light->look->type = AR_LightType::Point;
    EXPECT_FALSE(AI_read(item, 6, value));
    light->look->type = AR_LightType::Spot;
    EXPECT_TRUE(AI_read(item, 6, value) && value == 2) << "kept meanwhile";
}

TEST_F(Lights, ShineOnLinkedObjects) {
    AR_LightInfo *a = make_light(AR_LightType::Point, 0, 0, 0), *b = make_light(AR_LightType::Spot, 0, 0, 0);
    const auto make = [] { return std::unique_ptr<AR_ObjectInfo>(IR_newRenderInfo(nullptr)); };
    auto one = make(), two = make();
    for (AR_ObjectInfo* each : {one.get(), two.get(), one.get()}) IR_link_object_light(each, a);
    IR_link_object_light(one.get(), b);
    const std::unique_ptr<AR_ObjectInfo> copy(IR_copyRenderInfo(one.get()));
    EXPECT_EQ(a->look->objects.size(), 3U);
    one.reset();
    EXPECT_EQ(a->look->objects.size(), 2U);
    DAG_delete_node(DAG_get_parent(a->node));
    EXPECT_TRUE(two->lights.empty());
    ASSERT_EQ(copy->lights.size(), 1U);
    EXPECT_EQ(copy->lights[0].light, b);
}

/// Whatever is linked and unlinked, both ends know the same, and where they stand at each other.
TEST_F(Lights, KnowWhatTheyAreLinkedTo) {
    std::mt19937 random(2);
    std::vector<AR_LightInfo*> lights;
    std::vector<std::unique_ptr<AR_ObjectInfo>> objects;
    for (int i = 0; i < 12; ++i) lights.push_back(make_light(AR_LightType::Point, 0, 0, 0));
    for (int i = 0; i < 5; ++i) objects.emplace_back(IR_newRenderInfo(nullptr));
    std::set<std::pair<const AR_ObjectInfo*, const AR_LightInfo*>> linked;
    for (int step = 0; step < 2000; ++step) {
        AR_LightInfo* light = lights[random() % lights.size()];
        AR_ObjectInfo* object = objects[random() % objects.size()].get();
        if (random() % 2) {
            IR_link_object_light(object, light);
            linked.emplace(object, light);
        } else {
            IR_unlink_object_light(object, light);
            linked.erase({object, light});
        }
        size_t count = 0;
        for (const auto& each : objects)
            for (const AR_LightLink& link : each->lights) {
                ASSERT_TRUE(linked.contains({each.get(), link.light})) << step;
                const AR_ObjectLink& back = link.light->look->objects.at(link.place);
                ASSERT_TRUE(back.object == each.get() && &each->lights.at(back.place) == &link) << step;
                ASSERT_EQ(IR_find_light_link(each.get(), link.light), &link);
                ++count;
            }
        ASSERT_EQ(count, linked.size());
    }
}

TEST_F(Lights, ShowWhatMattersForTheirKind) {
    const auto of = [](AR_LightType type) { return shown(make_light(type, 0, 0, 0)); };
    EXPECT_TRUE(of(AR_LightType::Point).contains("Fog"));
    EXPECT_TRUE(of(AR_LightType::Directional).contains("Halo"));
    EXPECT_FALSE(of(AR_LightType::Directional).contains("Fog"));
    EXPECT_FALSE(of(AR_LightType::Ambient).contains("Glow"));
    EXPECT_FALSE(of(AR_LightType::Area).contains("Light Radius"));
    AR_LightInfo* spot = make_light(AR_LightType::Spot, 0, 0, 0);
    for (const bool casts : {false, true}) {
        spot->look->shadows = casts;
        EXPECT_EQ(shown(spot).contains("Fog samples") && shown(spot).contains("Blend Offset"), casts);
        EXPECT_TRUE(Ir_find_parameter(spot->look->entry, 124)) << "programs reach it all the same";
    }
    AR_LightInfo* volume = make_light(AR_LightType::Volume, 0, 0, 0);
    volume->look->volume.shape = 4;
    EXPECT_TRUE(shown(volume).contains("Torus Radius"));
    EXPECT_FALSE(shown(volume).contains("Cone End Rad"));
}

}  // namespace
