// Shaders and textures: one row a parameter, and what follows from it.
#include "shading/shaders.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <set>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "animation/channels.h"
#include "animation/copies.h"
#include "animation/frame.h"
#include "application/change.h"
#include "base/undo.h"
#include "events/events.h"
#include "meshes/polyset.h"
#include "picking/pick_lists.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/leaf_nodes.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "shading/assignment.h"
#include "shading/environment.h"
#include "shading/lights.h"
#include "shading/particle_frames.h"
#include "shading/render_info.h"
#include "shading/render_options.h"
#include "shading/shader_entries.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"
#include "vorel/shaderFunctions.h"

using namespace scene_test;

namespace {

class Shaders : public Scene {
 protected:
    static AR_ShaderInfo* make(const AR_ShaderInfo* source = nullptr) {
        Ir_get_default_shader();  // the first one would become it
        AR_ShaderInfo* shader = Ir_new_shader(source);
        EXPECT_TRUE(Ir_new_shader_entry(shader));
        return shader;
    }
    static Dag_node* makeSurface(Dag_node* group = nullptr) {
        Dag_node* node = DAG_new_surface_node(newSurface());
        DAG_insert_below(group ? group : VO_getWorld(), node);
        return node;
    }
    /// Names of what the node wears, the topmost first.
    static std::string worn(Dag_node* node) {
        std::string names;
        for (const AR_ShaderSlot& slot : DAG_get_render_info(node, true)->shaders)
            names += (names.empty() ? "" : " ") + slot.shader()->name;
        return names;
    }
    static AR_TextureInfo* map(IR_ShaderEntry* owner, const char* keyword, const char* kind) {
        const IR_ShaderEntry* entry = Ir_map_texture(owner, keyword, Ir_CreateTexture(kind));
        return entry ? static_cast<AR_TextureInfo*>(entry->record) : nullptr;
    }
};

// ---- Every row

/// Another value that the parameter can have.
double otherNumber(const AR_Parameter& parameter, int which) {
    const double value = parameter.get(which);
    for (const AR_Choice& choice : parameter.choices)
        if (choice.value != value) return choice.value;
    if (parameter.type->kind == AR_NumberKind::Toggle) return !value;
    const double more = parameter.fit(value + 0.25), less = parameter.fit(value - 0.25);
    return more != value ? more : less != value ? less : parameter.fit(value + 1);
}

IR_ShaderEntry standInFor(IR_RenderInfoType kind, void* record) {
    IR_ShaderEntry entry;
    entry.kind = kind;
    entry.record = record;
    return entry;
}

/// Changes one number after the other. A fresh copy has it too, and no longer equals the one made before.
template <class Record, class Copy, class IsSame>
void checkEachNumber(IR_RenderInfoType kind, Record& record, const std::set<std::string_view>& notCopied,
                     Copy copy, IsSame isSame) {
    IR_ShaderEntry entry = standInFor(kind, &record);
    int count = 0;
    for (const AR_Parameter& parameter : Ir_parameters(&entry, true)) {
        const std::string_view name = parameter.about.name;
        for (int i = 0; i < parameter.type->numbers; ++i, ++count) {
            const std::unique_ptr<Record> original(copy(record));
            const double before = parameter.get(i), wanted = otherNumber(parameter, i);
            parameter.type->put(parameter.value, i, wanted);
            EXPECT_NE(parameter.get(i), before) << name;
            EXPECT_FALSE(isSame(*original, record)) << name;

            const std::unique_ptr<Record> changed(copy(record));
            IR_ShaderEntry changedEntry = standInFor(kind, changed.get());
            const auto there = Ir_find_parameter(&changedEntry, name);
            ASSERT_TRUE(there) << name;
            EXPECT_EQ(there->get(i) == wanted, !notCopied.contains(name)) << name;
            parameter.type->put(parameter.value, i, before);
        }
    }
    EXPECT_GT(count, 10);
}

TEST_F(Shaders, EachParameterIsCopiedAndCompared) {
    for (const AR_Choice& model : kShadingModels) {
        SCOPED_TRACE(model.label);
        AR_ShaderInfo shader;
        shader.shading.model = static_cast<AR_ShadingModel>(model.value);
        checkEachNumber(
            IR_RenderInfoType::Shader, shader, {"prax_material_tag"},
            [](const AR_ShaderInfo& from) { return Ir_new_shader(&from); },
            [](const AR_ShaderInfo& a, const AR_ShaderInfo& b) { return Ir_compare_shader(&a, &b, true); });
    }
}

TEST_F(Shaders, EachParameterOfATextureIsCopiedAndCompared) {
    for (const char* kind :
         {"Ball",        "Bulge",    "Checker",  "Chrome",    "Cloth",      "Cube",   "Curvature",
          "Directional", "file",     "Fractal",  "Geometric", "Granite",    "Grid",   "Highlight",
          "Leather",     "Mount",    "Mountain", "Noise",     "Projection", "sFile",  "Ramp",
          "sRock",       "Sky",      "Snow",     "Sphere",    "Stencil",    "Volume", "Water",
          "sCloud",      "sFractal", "sMarble",  "sWood",     "Marble"}) {
        SCOPED_TRACE(kind);
        const std::unique_ptr<AR_TextureInfo> texture(Ir_CreateTexture(kind));
        ASSERT_TRUE(texture);
        checkEachNumber(
            IR_RenderInfoType::Texture, *texture, {},
            [](const AR_TextureInfo& from) { return new AR_TextureInfo(from); },
            [](const AR_TextureInfo& a, const AR_TextureInfo& b) { return Ir_compare_texture(&a, &b); });
    }
    EXPECT_FALSE(Ir_CreateTexture("bulge"));
}

TEST_F(Shaders, TexturesThatStandElsewhereAreOthersUnlessAProgramSaysSo) {
    const std::unique_ptr<AR_TextureInfo> wood(Ir_CreateTexture("sWood")), moved(Ir_CreateTexture("sWood"));
    moved->placement.translation[0] = 1;
    EXPECT_FALSE(Ir_compare_texture(wood.get(), moved.get()));
    Ir_setShaderCopyMode(2);
    EXPECT_TRUE(Ir_compare_texture(wood.get(), moved.get()));
    Ir_setShaderCopyMode(0);
}

TEST_F(Shaders, EachParameterOfAnEnvironmentIsCopiedAndCompared) {
    AR_EnvironmentInfo environment;
    checkEachNumber(
        IR_RenderInfoType::Environment, environment, {},
        [](const AR_EnvironmentInfo& from) {
            auto* copy = new AR_EnvironmentInfo;
            qx::copyFields(from, *copy);
            return copy;
        },
        [](const AR_EnvironmentInfo& a, const AR_EnvironmentInfo& b) {
            return Ir_compare_environment(&a, &b, true);
        });
}

/// Codes are how programs and animated scenes know a parameter: no two of one record share one.
TEST_F(Shaders, CodesAreUnique) {
    const auto check = [](IR_RenderInfoType kind, void* record) {
        IR_ShaderEntry entry = standInFor(kind, record);
        std::set<int> codes;
        for (const AR_Parameter& parameter : Ir_parameters(&entry, true)) {
            const int code = parameter.about.code, numbers = parameter.type->numbers;
            for (int i = 0; code >= 0 && i < (code > kLastNumberCode ? 1 : std::max(numbers, 1)); ++i)
                EXPECT_TRUE(codes.insert(code + i).second) << parameter.about.name;
        }
    };
    AR_ShaderInfo shader;
    for (const AR_Choice& model : kShadingModels) {
        shader.shading.model = static_cast<AR_ShadingModel>(model.value);
        check(IR_RenderInfoType::Shader, &shader);
    }
    AR_EnvironmentInfo environment;
    check(IR_RenderInfoType::Environment, &environment);
    AR_TextureInfo texture;
    for (int kind = 0; kind < AR_TextureData::kNumKinds; ++kind) {
        texture.data.become(kind);
        check(IR_RenderInfoType::Texture, &texture);
    }
}

/// Animation knows a parameter by its code alone, whatever it belongs to. Lights have codes of their own.
TEST_F(Shaders, CodesMeanTheSameForAllKindsOfLooks) {
    for (const bool ofLights : {false, true}) {
        std::map<int, std::string> names;
        for (const AR_Parameter& parameter : Ir_all_parameters(ofLights)) {
            const int code = parameter.about.code, numbers = parameter.type->numbers;
            for (int i = 0; code >= 0 && i < (code > kLastNumberCode ? 1 : std::max(numbers, 1)); ++i) {
                const std::string name = parameter.about.name + std::string(i, '+');
                EXPECT_EQ(names.emplace(code + i, name).first->second, name) << code + i;
            }
        }
    }
}

// ---- By code

TEST_F(Shaders, NumbersAreReachedByTheCodesOfTheShadersOwnModel) {
    AR_ShaderInfo* shader = make();
    double value = 7;
    EXPECT_TRUE(Ir_shader_get_field(shader->entry, 2, value));  // the green of the colour
    EXPECT_FLOAT_EQ(value, 146.63F);
    EXPECT_TRUE(Ir_shader_set_field(shader->entry, 32, value = 4));
    EXPECT_EQ(value, 4) << "ranges are for editors";

    Ir_set_shading_model(shader, AR_ShadingModel::Phong);
    EXPECT_FALSE(Ir_shader_set_field(shader->entry, 32, value = 0.5)) << "of the other model";
    EXPECT_TRUE(Ir_shader_set_field(shader->entry, 24, value = 30.7));
    EXPECT_EQ(shader->shading.shinyness, 30);
    EXPECT_FALSE(Ir_shader_set_field(shader->entry, 1, value = NAN));

    const auto motion = Ir_find_parameter(shader->entry, "psys_motion_type");
    EXPECT_EQ(motion->fit(1), 3) << "gas is 0, solid 2 and hair 3";
    EXPECT_EQ(motion->fit(-1), 0);
}

TEST_F(Shaders, EditsComeBackWithUndo) {
    AR_ShaderInfo* shader = make();
    static int announced;
    announced = 0;
    const auto note = [](int, IR_ShaderEntry*, int) { ++announced; };
    MSG_connect_shader_modified(note);
    double red = 10;
    edit([&] { Ir_shader_set_field(shader->entry, 1, red); });
    edit([&] { change(shader, &AR_ShaderInfo::refractiveIndex, 2); });
    undo();
    undo();
    EXPECT_FLOAT_EQ(shader->color.value[0], 145.35F);
    EXPECT_FLOAT_EQ(shader->refractiveIndex, 1.6F);
    redo();
    EXPECT_FLOAT_EQ(shader->color.value[0], 10);
    MSG_disconnect_shader_modified(note);
    EXPECT_EQ(announced, 5);

    Ir_delete_shader_entry(shader->entry);
    EXPECT_FALSE(qxUndo::getInstalledManager()->canUndo()) << "would reach a shader that is gone";
}

// ---- Textures

TEST_F(Shaders, TexturesGoWithTheirShaderAndItsCopies) {
    AR_ShaderInfo* shader = make();
    AR_TextureInfo* checker = map(shader->entry, "color", "Checker");
    AR_TextureInfo* bulge = map(checker->entry, "rgbmult", "Bulge");
    checker->uRepeat = 9;

    AR_ShaderInfo* copy = make(shader);
    ASSERT_TRUE(copy->entry->members);
    EXPECT_NE(copy->color.texture.get(), checker);
    EXPECT_EQ(copy->color.texture->uRepeat, 9);
    EXPECT_EQ(copy->color.texture->name, "Checker#2");
    EXPECT_EQ(copy->color.texture->gain.texture->name, "Bulge#2");
    EXPECT_EQ(copy->color.texture->gain.texture->entry->parent, copy->color.texture->entry);
    EXPECT_TRUE(Ir_compare_shader(shader, copy, false));
    bulge->data.as<AR_BulgeTexture>()->uWidth = 0.3F;
    EXPECT_FALSE(Ir_compare_shader(shader, copy, false)) << "the texture of a texture differs";

    Ir_delete_shader_entry(copy->entry);
    EXPECT_FALSE(VO_lookupShaderName("Bulge#2"));
    EXPECT_TRUE(VO_lookupShaderName("Bulge"));
    EXPECT_TRUE(Ir_delete_shader_entry(checker->entry));
    EXPECT_FALSE(shader->color.texture);
    EXPECT_FALSE(shader->entry->members);
}

TEST_F(Shaders, TexturesInSpaceStandAtANode) {
    AR_ShaderInfo* shader = make();
    AR_TextureInfo* wood = map(shader->entry, "color", "sWood");
    ASSERT_EQ(DAG_get_texture(wood->node), wood);
    EXPECT_EQ(wood->node->name, "sWood_tform");
    DagTransform moved = DAG_transform_get(wood->node);
    moved.translation[1] = 5;
    DAG_transform_set(wood->node, moved);

    AR_ShaderInfo* copy = make(shader);
    EXPECT_EQ(DAG_transform_get(copy->color.texture->node), moved);
    EXPECT_TRUE(Ir_compare_shader(shader, copy, false));
    Dag_node* node = copy->color.texture->node;
    edit([&] { DAG_delete_node(node); });
    EXPECT_EQ(DAG_get_texture(node), copy->color.texture.get()) << "goes with its texture alone";

    Ir_delete_shader_entry(copy->entry);
    Ir_delete_shader_entry(shader->entry);
    EXPECT_FALSE(DAG_get_next(VO_getWorld()));
}

TEST_F(Shaders, RampsStaySorted) {
    AR_RampTexture ramp;
    ramp.entries.clear();
    EXPECT_EQ(ramp.add({0.5F, {1, 0, 0}, 1}), 0);
    EXPECT_EQ(ramp.add({0.2F, {2, 0, 0}, 1}), 0);
    EXPECT_EQ(ramp.add({0.5F, {3, 0, 0}, 1}), 2) << "behind the one that was there";
    EXPECT_EQ(ramp.add({1.5F, {}, 1}), -1);
    EXPECT_EQ(ramp.move(0, 0.9F), 2);
    EXPECT_EQ(ramp.entries[2].color[0], 2);
}

TEST_F(Shaders, CurvatureFindsItsPlaceOnTheRamp) {
    AR_CurvatureTexture texture;
    EXPECT_FLOAT_EQ(texture.position(0, 0), 0.5F);
    EXPECT_FLOAT_EQ(texture.position(30, 30), 1);
    texture.value = 1;  // by the radius
    EXPECT_FLOAT_EQ(texture.position(0.5, 0.5), 0.6F);
}

TEST_F(Shaders, AnotherModelKeepsWhatBothHave) {
    AR_ShaderInfo* shader = make();
    map(shader->entry, "specular", "Checker");
    shader->shading.diffuse = 0.4F;
    const AI_Item item{ITEM_SHADER_ENTRY, shader->entry};
    Aa_Channel* diffuse = Aa_channel_create(item, 27);
    ASSERT_TRUE(diffuse);
    ASSERT_TRUE(Aa_channel_create(item, 32));  // the eccentricity, of this model alone

    Ir_set_shading_model(shader, AR_ShadingModel::Phong);
    EXPECT_FLOAT_EQ(shader->shading.diffuse.number(), 0.4F);
    EXPECT_TRUE(shader->shading.specular.texture);
    EXPECT_EQ(AI_find_channel_for_field(item, 20), diffuse);
    EXPECT_FALSE(AI_find_channel_for_field(item, 32));

    Ir_set_shading_model(shader, AR_ShadingModel::Lambert);
    EXPECT_FALSE(shader->shading.specular.texture);
    EXPECT_FALSE(shader->entry->members);
    EXPECT_EQ(AI_find_channel_for_field(item, 18), diffuse);
}

// ---- Animated

TEST_F(Shaders, ColoursAreAnimated) {
    AR_ShaderInfo* shader = make();
    const AI_Item item{ITEM_SHADER_ENTRY, shader->entry};
    Aa_Channel* green = Aa_channel_create(item, 2);
    ASSERT_TRUE(green);
    EXPECT_EQ(Aa_channel_name(green), "Shader:color G");
    Aa_channel_add_key(green, 1, 0);
    Aa_channel_add_key(green, 11, 100);
    AN_view_frame(11);
    EXPECT_FLOAT_EQ(shader->color.value[1], 100);
    Ir_delete_shader_entry(shader->entry);
    EXPECT_FALSE(Aa_first_channel());
}

TEST_F(Shaders, MoveAsOthersDo) {
    AR_ShaderInfo *const from = make(), *const to = make();
    for (AR_ShaderInfo* shader : {from, to}) {
        Aa_Channel* const channel = Aa_channel_create({ITEM_SHADER_ENTRY, shader->entry}, 2 + (shader == to));
        Aa_channel_add_key(channel, 1, 0);
        Aa_channel_add_key(channel, 11, 100);
    }
    ASSERT_TRUE(AN_copy_entry_animation(from->entry, to->entry));
    EXPECT_FALSE(AI_find_channel_for_field({ITEM_SHADER_ENTRY, to->entry}, 3)) << "what drove it before goes";
    Ir_delete_shader_entry(from->entry);
    AN_view_frame(6);
    EXPECT_FLOAT_EQ(to->color.value[1], 50);
    IR_ShaderEntry* const light = Ir_get_shader_entry_for_light(make_light(AR_LightType::Point, 0, 0, 0));
    EXPECT_FALSE(AN_copy_entry_animation(light, to->entry) || AN_copy_entry_animation(nullptr, to->entry));
    EXPECT_TRUE(AI_find_channel_for_field({ITEM_SHADER_ENTRY, to->entry}, 2));
}

TEST_F(Shaders, HaveParticlesOfEarlierFrames) {
    EXPECT_EQ(Ir_emission_runup_start(70), 70);
    AR_Emission& gas = make()->emission;
    gas.isOn = true;
    gas.startFrame = 40, gas.endFrame = 100, gas.lifespanMax = 20;
    for (const auto& [frame, first] :
         {std::pair(30.F, 30.F), {50, 40}, {70, 50}, {115, 95}, {120, 100}, {121, 121}})
        EXPECT_EQ(Ir_emission_runup_start(frame), first) << frame;
    AR_Emission& hair = make()->emission;
    hair = gas;
    hair.motion = AR_ParticleMotion::Hair;
    hair.startFrame = 10, hair.hairSegments = 7;
    const AR_OtherRenderOptions options;
    Render_opt.simulationSubsteps = 2;
    EXPECT_EQ(Ir_emission_runup_start(12), 8) << "4 frames before";
    EXPECT_EQ(Ir_emission_runup_start(8), 6);
    for (AR_Emission* each : {&gas, &hair}) each->useFile = AR_ParticleFile::Normal;
    EXPECT_EQ(Ir_emission_runup_start(70), 70);
}

// ---- Worn

TEST_F(Shaders, ListenersMayDeleteWhatWasChangedWithTheirs) {
    Dag_node* group = Scene::make("group");
    makeSurface(group);
    makeSurface(group);
    static int told;
    told = 0;
    const auto deleteAll = [](int, Dag_node* node) {
        ++told;
        DAG_delete_node(DAG_get_parent(node));
    };
    MSG_connect_dag_modified_shade_assignment(deleteAll);
    Ir_assign_shader_to_node(group, make());
    MSG_disconnect_dag_modified_shade_assignment(deleteAll);
    EXPECT_EQ(told, 1);
}

TEST_F(Shaders, NewObjectsWearThePickedShader) {
    AR_ShaderInfo* shader = make();
    Ir_set_picked_shader(shader->entry);
    EXPECT_EQ(worn(makeSurface()), shader->name);
    Ir_delete_shader_entry(shader->entry);
    EXPECT_EQ(worn(makeSurface()), "DefaultShader");
}

TEST_F(Shaders, ATextureTakesAShaderAlongThatNobodyWears) {
    AR_ShaderInfo *worn = make(), *idle = make();
    Ir_assign_shader_to_node(makeSurface(), worn);
    for (AR_ShaderInfo* shader : {worn, idle})
        Ir_delete_texture_by_placement_node(map(shader->entry, "bump", "Snow")->node);
    EXPECT_FALSE(worn->bump.texture);
    EXPECT_EQ(VO_getShaderList()->next->next->record, worn);
    EXPECT_FALSE(VO_getShaderList()->next->next->next) << "the other one is gone";
}

TEST_F(Shaders, RoughnessIsTranslated) {
    AR_Shading shading;
    shading.model = AR_ShadingModel::Phong;
    for (const auto& [roughness, shinyness] : {std::pair(0.01, 1000), {0.5, 1}, {0.0, 20}}) {
        shading.setRoughness(roughness);
        EXPECT_EQ(shading.shinyness, shinyness);
    }
    EXPECT_EQ(shading.specularity, 0);
}

TEST_F(Shaders, RenderOptionsComeBack) {
    Render_opt.keepsRatio = true;
    Save_render_opt_table();
    EXPECT_FLOAT_EQ(Render_opt.keptRatio, 1.3271605F);
    {
        const AR_OtherRenderOptions others(true);
        EXPECT_FALSE(Render_opt.keepsRatio);
        Render_opt.resolutionX = 1;
    }
    EXPECT_TRUE(Render_opt.keepsRatio && Render_opt.resolutionX == 645);
    Render_opt = {};
}

/// Anybody may edit in a message handler.
TEST_F(Shaders, ListenersCantReviveWhatGoes) {
    static AR_ShaderInfo* going;
    going = make();
    map(going->entry, "color", "Checker");
    Dag_node* node = makeSurface();
    Ir_assign_shader_to_node(node, going);
    const auto onNode = [](int, Dag_node* changed) { Ir_assign_shader_to_node(changed, going); };
    const auto onEntry = [](int, IR_ShaderEntry* entry) {
        EXPECT_FALSE(Ir_delete_shader_entry(entry));
        EXPECT_FALSE(Ir_delete_shader_entry(entry->parent));
    };
    MSG_connect_dag_modified_shade_assignment(onNode);
    MSG_connect_shader_deleted(onEntry);
    MSG_connect_texture_deleted(onEntry);
    Ir_delete_shader_entry(going->entry);
    MSG_disconnect_dag_modified_shade_assignment(onNode);
    MSG_disconnect_shader_deleted(onEntry);
    MSG_disconnect_texture_deleted(onEntry);
    EXPECT_EQ(worn(node), "DefaultShader");
}

TEST_F(Shaders, SurfacesAreDividedAsTheirDegreesAskFor) {
    const AR_Subdivision surface = DAG_get_render_info(makeSurface(), true)->subdivision;
    EXPECT_TRUE(surface.adaptive);
    EXPECT_EQ(surface.adaptiveMax, 4);
    EXPECT_EQ(surface.uniformU, 4);
    EXPECT_EQ(surface.uniformV, 2);
    const std::unique_ptr<AR_ObjectInfo> none(IR_newRenderInfo(nullptr));
    EXPECT_FALSE(none->subdivision.adaptive);
}

TEST_F(Shaders, PolygonsWearTheirOwn) {
    auto* polyset = new PS_Polyset;
    for (int i = 0; i < 3; ++i) polyset->newVertex(i, i * i, 0);
    for (int i = 0; i < 70; ++i)
        for (int corner = 0, polygon = polyset->newPolygon(); corner < 3; ++corner)
            polyset->appendVertex(polygon, corner);
    Dag_node* node = DAG_new_polyset(polyset);
    DAG_insert_below(VO_getWorld(), node);
    const auto wornBy = [](Dag_node* owner, int polygon) {
        return Ir_polygon_render_info(owner, polygon)->shaders.front().shader();
    };
    AR_ShaderInfo* red = make();
    ASSERT_TRUE(Ir_assign_polygon_shader(node, std::vector{3, 4}, red));
    EXPECT_EQ(wornBy(node, 4), red);
    EXPECT_EQ(wornBy(node, 5), Ir_get_default_shader());

    Dag_node* copy = DAG_copy_node(node);
    DAG_insert_below(VO_getWorld(), copy);
    Ir_assign_shader_to_node(node, red);
    EXPECT_EQ(wornBy(copy, 4), red);
    EXPECT_EQ(wornBy(copy, 5), Ir_get_default_shader());
    DAG_get_polyset(copy)->deletePolygons(std::vector{0});
    EXPECT_EQ(wornBy(copy, 2), red) << "polygons keep it when others go";

    PK_clear_picks();
    for (int i = 0; i < 3; ++i) PK_pick_item(ITEM_MESH_VERTEX, polyset->vertexRecord(i), node);
    AR_ShaderInfo* blue = make();
    Ir_assign_shader(blue);
    EXPECT_EQ(wornBy(node, 69), blue) << "all its corners are picked";
    PK_clear_picks();
    Ir_assign_shader_to_node(node, red);

    // One polygon goes through more shaders than a polyset can have, then as many get one of their own.
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(Ir_assign_polygon_shader(node, std::vector{0}, make()));
    int taken = 0;
    for (int i = 1; i < 70; ++i) taken += Ir_assign_polygon_shader(node, std::vector{i}, make());
    EXPECT_EQ(taken, 62);
    Ir_delete_shader_entry(red->entry);
    EXPECT_EQ(wornBy(copy, 2), Ir_get_default_shader());
}

TEST_F(Shaders, NobodyIsLeftWithADeletedShader) {
    Dag_node* group = Scene::make("group");
    Dag_node *a = makeSurface(group), *b = makeSurface(group);
    EXPECT_EQ(worn(a), Ir_get_default_shader()->name);
    AR_ShaderInfo *red = make(), *blue = make();
    Ir_set_entry_name(red->entry, "red?");
    Ir_set_entry_name(blue->entry, "blue");
    Ir_assign_shader_to_node(group, red);
    Ir_layer_shader_on_node(b, blue);
    EXPECT_EQ(worn(a), "red");
    EXPECT_EQ(worn(b), "blue red");

    edit([&] { DAG_delete_node(b); });
    static std::vector<Dag_node*> told;
    told.clear();
    const auto note = [](int, Dag_node* node) { told.push_back(node); };
    MSG_connect_dag_modified_shade_assignment(note);
    Ir_delete_shader_entry(red->entry);
    MSG_disconnect_dag_modified_shade_assignment(note);
    undo();
    EXPECT_EQ(worn(a), Ir_get_default_shader()->name);
    EXPECT_EQ(worn(b), "blue");
    EXPECT_THAT(told, testing::Contains(a));
    EXPECT_FALSE(Ir_delete_shader_entry(Ir_get_default_shader()->entry));
}

}  // namespace
