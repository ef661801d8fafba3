// What programs call beside the classes: shaders, textures, lights, and how objects are rendered.
#include <cmath>
#include <limits>
#include <memory>
#include <string>

#include "../own_stage.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoLight.h"
#include "vorel/VoPickList.h"
#include "vorel/VoShader.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoSwitchShader.h"
#include "vorel/VoTexture.h"
#include "vorel/VoTextureNode.h"
#include "vorel/lightFunctions.h"
#include "vorel/renderFunctions.h"
#include "vorel/shaderFunctions.h"
#include "vorel/textureFunctions.h"

namespace {

// Takes over the wrapper it is given and deletes it on return. It suits calls that hand a wrapper
// to their caller, and must not be given one that is owned elsewhere, such as an element of
// shaders. Null gives "none".
std::string nameOf(VoObject* taken) {
    const std::unique_ptr<VoObject> object(taken);
    return object ? object->name() : "none";
}

// Gives each test three shaders named A, B and C and a node with a sphere. The tests compare these
// names as text, so renaming a shader here breaks the strings they expect.
class LookFunctions : public OwnStage {
 protected:
    LookFunctions() {
        for (int i = 0; i < 3; ++i) {
            shaders[i].create();
            shaders[i].setName(std::string(1, char('A' + i)).c_str());
        }
        const double centre[] = {0, 0, 0};
        VoSurface surface;
        surface.createSphere(centre, 1);
        sphere.create(&surface);
    }
    VoShader shaders[3];
    VoSurfaceNode sphere;
};

// The parts build on one another: the shaders are added, the results assigned to the sphere, the
// members activated in turn, and at last all is deleted.
TEST_F(LookFunctions, CombineShaders) {
    const std::unique_ptr<VoLayeredShader> layered(Ir_new_layeredshader(nullptr, false));
    const std::unique_ptr<VoSwitchShader> switched(Ir_new_switchshader(nullptr, false));
    ASSERT_TRUE(layered && switched);
    // A new switch shader already has an active shader. It is removed so that A, B and C alone
    // take the positions 0 to 2 below. The temporary unique_ptr keeps the wrapper alive until
    // removeShader returns, and then frees it.
    switched->removeShader(std::unique_ptr<VoShader>(switched->getActiveShader()).get());
    // The first pass adds the shaders and expects 1. The second offers the same three again and
    // expects 0, as a shader that is already a member is not added twice.
    for (const int added : {1, 0})
        for (const VoShader& shader : shaders) {
            EXPECT_EQ(Ir_add_shader_to_layeredshader(layered.get(), &shader), added);
            EXPECT_EQ(Ir_add_shader_to_switchshader(switched.get(), &shader), added);
        }
    // The copy has C in front, the shader added last, so a later shader goes before the earlier
    // ones.
    const std::unique_ptr<VoLayeredShader> copy(Ir_new_layeredshader(layered.get(), true));
    EXPECT_EQ(nameOf(copy->getFirstShader()), "C");

    // The assign calls take no object and work on what is picked, so the sphere has to be picked
    // before them.
    sphere.pick();
    EXPECT_EQ(Ir_assign_layeredshader(layered.get()), 1);
    EXPECT_EQ(nameOf(IR_asLayeredShader(&sphere)), layered->name());
    EXPECT_EQ(Ir_assign_switchshader(switched.get()), 1);
    // The switch shader has taken the place of the layered one, so the sphere no longer answers to
    // the other two kinds.
    EXPECT_FALSE(IR_asLayeredShader(&sphere) || IR_asShader(&sphere));
    EXPECT_EQ(nameOf(IR_asSwitchShader(&sphere)), switched->name());
    EXPECT_STREQ(IR_getShaderName(&sphere), switched->name());

    // Writes the members as position and name in one string, such as "0A1B2C". The map sorts by
    // position, which keeps the string stable. Its shaders are wrappers that belong to the caller,
    // and nameOf frees them while it reads the names.
    const auto positions = [&] {
        std::map<int, VoShader*> members;
        std::string names;
        EXPECT_TRUE(Ir_build_shaderlist_map(switched.get(), members));
        for (const auto& [position, shader] : members) names += std::to_string(position) + nameOf(shader);
        return names;
    };
    // Each row starts from the order the row before it left, so rows can't be moved or dropped
    // alone. Activating with reordering turns the ring until the chosen shader is at 0: from A B
    // C, choosing B gives B C A, and choosing C then gives C A B. An unknown name changes nothing.
    // The next shader is the one before the active one, going round: in each row it is the one at
    // position 2.
    const struct {
        void (*activate)(VoSwitchShader*, const VoShader&);
        int which;
        const char *positions, *next;
    } steps[] = {
        {[](auto* s, auto& a) { Ir_switchshader_activate_shader_by_info_without_reorder(s, &a); }, 0,
         "0A1B2C", "C"},
        {[](auto* s, auto& a) { Ir_switchshader_activate_shader_by_info(s, &a); }, 1, "0B1C2A", "A"},
        {[](auto* s, auto& a) { Ir_switchshader_activate_shader(s, a.name()); }, 2, "0C1A2B", "B"},
        {[](auto* s, auto&) { Ir_switchshader_activate_shader(s, "nobody"); }, 2, "0C1A2B", "B"},
    };
    for (const auto& step : steps) {
        step.activate(switched.get(), shaders[step.which]);
        EXPECT_EQ(positions(), step.positions);
        const std::unique_ptr<VoShader> active(Ir_switchshader_get_active_shader(switched.get()));
        // The active shader comes back in a new wrapper, so it is compared by what it wraps and
        // not by its address.
        EXPECT_TRUE(VoAreEqual(active.get(), &shaders[step.which]));
        EXPECT_EQ(nameOf(Ir_switchshader_get_next_shader(switched.get(), active.get())), step.next);
        const std::unique_ptr<VoSurface> surface(sphere.surface());
        EXPECT_EQ(nameOf(surface->firstShader()), active->name()) << "objects follow";
    }

    // C is active when it is deleted. The choice passes to B, which the last row named as the next
    // shader.
    EXPECT_TRUE(Ir_shaderlister_delete_entry(&shaders[2], false));
    EXPECT_EQ(nameOf(Ir_switchshader_get_active_shader(switched.get())), "B");
    EXPECT_EQ(Ir_shaderlister_delete_switchshader(switched.get(), false), 1);
    EXPECT_EQ(Ir_shaderlister_delete_layeredshader(layered.get(), true), 1);
    // The unique_ptrs still hold their wrappers here, but the shaders behind them are gone.
    // Deleting a shader and freeing its wrapper are separate things.
    EXPECT_FALSE(VoIsValid(layered.get()) || VoIsValid(switched.get()));
    // With the switch shader gone the sphere has a plain shader again, and this one can't be
    // deleted.
    const std::unique_ptr<VoShader> standard(IR_asShader(&sphere));
    ASSERT_TRUE(standard);
    EXPECT_FALSE(Ir_shaderlister_delete_entry(standard.get(), true)) << "it stays";
    EXPECT_FALSE(Ir_isChildOfPluginShader(&shaders[0], &shaders[1]));
}

TEST_F(LookFunctions, MakeTexturesAndMoveThem) {
    const std::unique_ptr<VoTexture> wood(Ir_CreateTexture("sWood")), checker(Ir_CreateTexture("Checker"));
    ASSERT_TRUE(wood && checker);
    // The case of the letters counts: "Checker" is a kind of texture, "checker" is not, and gives
    // null.
    EXPECT_FALSE(Ir_CreateTexture("checker"));
    // A node is made for sWood but refused for Checker. The transformation below is copied to the
    // node made here.
    EXPECT_TRUE(Ir_create_texture_dag(wood.get()) && !Ir_create_texture_dag(checker.get()));
    sphere.setTranslation(1, 2, 3);
    const std::unique_ptr<VoDagNode> node(wood->textureNode());
    // Copies from the first node to the second: the 1, 2, 3 set on the sphere arrive at the
    // texture's node.
    EXPECT_EQ(Ir_copy_texture_dag(&sphere, node.get()), 1);
    double x = 0, y = 0, z = 0;
    node->translation(x, y, z);
    EXPECT_TRUE(x == 1 && y == 2 && z == 3);
    EXPECT_TRUE(Ir_init_all_texture_dags(wood.get(), true) && Ir_init_texture_transforms());

    const std::string name = checker->name();
    // In mode 1 the name of a deleted texture stays taken, so giving it to checker yields a
    // changed name; in mode 0 it is free again. The old mode is back before setName runs, so the
    // difference comes from the mode in which the second texture was made and deleted.
    for (const int mode : {0, 1}) {
        const int before = Ir_getShaderCopyMode();
        Ir_setShaderCopyMode(mode);
        const std::unique_ptr<VoTexture> again(Ir_CreateTexture("Checker"));
        const std::string taken = again->name();
        EXPECT_EQ(Ir_DeleteTexture(again.get()), 1);
        // The wrapper outlives its texture, so a second deletion finds nothing and returns 0.
        EXPECT_EQ(Ir_DeleteTexture(again.get()), 0);
        Ir_setShaderCopyMode(before);
        EXPECT_EQ(checker->setName(taken.c_str()), mode ? kNameMadeUnique : kSuccess);
        // Gives checker its own name back, so that both passes start alike.
        checker->setName(name.c_str());
    }
}

TEST_F(LookFunctions, PaintTextures) {
    VoTexture* made = nullptr;
    ASSERT_EQ(shaders[0].addTexture("color", "Checker", &made), kSuccess);
    const std::unique_ptr<VoTexture> checker(made);
    shaders[0].setParameter(kShaderColorRed, 200);
    // Without wrapping and with a coverage of 0.5, the texture fills columns 0 to 3 of the 8 and
    // leaves the rest to the shader's own colour. That is why pixel 7, the last of its row, has
    // the red of 200. Pixels 0 and 2 lie half a texture apart and so fall on different squares.
    checker->setParameter(kTextureUWrap, 0);
    checker->setParameter(kTextureUCoverage, 0.5);
    checker->setParameter(kTextureURepeat, 1);
    checker->setParameter(kTextureVRepeat, 1);
    Ir_InitSurface(&shaders[0]), Ir_InitShaderRGBout(&shaders[0]);

    VoPixel pixels[8 * 4], light[8 * 4];
    float heights[8 * 4];
    EXPECT_EQ(Ir_tglshade_texture_sample(checker.get(), 8, 4, pixels, false), 1);
    EXPECT_EQ(Ir_tglshade_texture_sample_bump(checker.get(), 8, 4, heights, false), 1);
    EXPECT_EQ(Ir_tglshade_texture_sample_shademap(checker.get(), 8, 4, light, false), 1);
    EXPECT_EQ(pixels[7].red, 200) << "the shader's colour, beside the texture";
    EXPECT_NE(pixels[0].red, pixels[2].red);
    for (int i = 0; i < 8 * 4; ++i) {
        const VoPixel& p = pixels[i];
        // A height is the mean of the three channels, scaled to 0 to 1, as 765 is 3 times 255:
        // three channels of 153 give 459 / 765 = 0.6. The tolerance leaves room for rounding to
        // whole bytes.
        EXPECT_NEAR(heights[i], (p.red + p.green + p.blue) / 765.0, 0.01);
        EXPECT_EQ(light[i].alpha, p.alpha ? 255 : 0);
    }

    float uOffset = 0, vOffset = 0, uScale = 0, vScale = 0;
    EXPECT_TRUE(Ir_tglshade_texture_sample_hwxform(checker.get(), uOffset, vOffset, uScale, vScale));
    // One repeat over a coverage of 0.5 gives a scale of 2 in u, while v keeps 1.
    EXPECT_TRUE(uScale == 2 && vScale == 1 && uOffset == 0 && vOffset == 0);
    // Now the coverage is left out of the image, as the transformation above carries it. The
    // buffer still holds the 200 from before, so pixel 7 shows that it was written anew.
    EXPECT_EQ(Ir_tglshade_texture_sample(checker.get(), 8, 4, pixels, true, &sphere), 1);
    EXPECT_NE(pixels[7].red, 200) << "the card does the rest";
    EXPECT_EQ(Ir_tglshade_texture_sample(checker.get(), 8, -4, pixels, true), 0);
}

TEST_F(LookFunctions, TellHowObjectsAreRendered) {
    VoRenderInfo info = IR_newRenderInfo(&sphere);
    EXPECT_TRUE(info.adaptive && !IR_newRenderInfo(nullptr).adaptive);
    const std::unique_ptr<VoSurface> surface(sphere.surface());
    // 77 serves as a mark: it is read back from the surface first, and has to be gone once the
    // render info is allocated afresh.
    info.uniformU = 77;
    surface->setRenderInfo(info);
    surface->layerShader(&shaders[1]);
    // Taken while B is layered on the sphere. IR_allocRenderInfo then leaves A as the one shader,
    // and the size must shrink.
    const int size = IR_getRenderInfoSize(&sphere);
    EXPECT_TRUE(IR_getRenderInfo(&sphere, info) && info.uniformU == 77);
    EXPECT_TRUE(IR_allocRenderInfo(&sphere, &shaders[0]));
    EXPECT_TRUE(IR_getRenderInfo(&sphere, info) && info.uniformU < 77);
    EXPECT_EQ(nameOf(IR_asShader(&sphere)), "A");
    EXPECT_LT(IR_getRenderInfoSize(&sphere), size) << "a layer less";
    Ir_set_render_options();
    EXPECT_EQ(ir_writeTesselationFileString("solid"), 0);
}

TEST_F(LookFunctions, MakeLights) {
    // The index is the kind passed to make_light. Kinds 0, 1, 2 and 9 all give a point light.
    const VoObjectType types[] = {kPointLightType, kPointLightType,  kPointLightType,   kSphereLightType,
                                  kAreaLightType,  kLinearLightType, kAmbientLightType, kDirectionLightType,
                                  kSpotLightType,  kPointLightType};
    for (int kind = 0; kind < 10; ++kind) {
        // The kind is also the z coordinate, so each light has a place of its own: kind 4 is an
        // area light at 1, 2, 4.
        const std::unique_ptr<VoLight> light(make_light(kind, 1, 2, kind));
        ASSERT_TRUE(light);
        EXPECT_EQ(light->type(), types[kind]) << kind;
        double x = 0, y = 0, z = 0;
        light->worldPosition(x, y, z);
        EXPECT_TRUE(x == 1 && y == 2 && z == kind);
    }
    // Kind 8 worked in the loop, so it is the coordinate that is refused here.
    EXPECT_FALSE(make_light(8, 0, std::numeric_limits<double>::quiet_NaN(), 0));

    DiagnosticLightTunnel tunnel = *getDiagnosticLightTunnelInfo();
    EXPECT_FALSE(tunnel.isShown);
    tunnel.bands = 3;
    updateDiagnosticLightTunnelInfo(&tunnel);
    // Null is ignored, and the 3 bands set before it remain.
    updateDiagnosticLightTunnelInfo(nullptr);
    EXPECT_EQ(getDiagnosticLightTunnelInfo()->bands, 3);
    // The tunnel's settings are not part of the fixture, so they are put back to their defaults
    // for whatever runs next.
    updateDiagnosticLightTunnelInfo(&(tunnel = {}));
}

/// Null, and then wrappers of what is gone.
TEST_F(LookFunctions, TakeWhatIsNotThere) {
    // The wrappers declared here without create() have never held anything, while goneTexture had
    // a texture that was deleted.
    VoSurfaceNode goneNode;
    std::unique_ptr<VoTexture> goneTexture(Ir_CreateTexture("Grid"));
    Ir_DeleteTexture(goneTexture.get());
    VoLayeredShader goneLayers;
    VoSwitchShader goneSwitch;
    VoShader goneShader;
    VoPixel pixel;
    float number = 0;
    VoRenderInfo info;
    std::map<int, VoShader*> members;
    for (const bool isNull : {true, false}) {
        VoDagNode* node = isNull ? nullptr : &goneNode;
        VoTexture* texture = isNull ? nullptr : goneTexture.get();
        VoLayeredShader* layered = isNull ? nullptr : &goneLayers;
        VoSwitchShader* switched = isNull ? nullptr : &goneSwitch;
        VoShader* shader = isNull ? nullptr : &goneShader;
        // As || stops at the first true value, all calls in such a line run as long as each gives
        // false, which is what is expected.
        EXPECT_FALSE(Ir_add_shader_to_layeredshader(layered, &shaders[0]) ||
                     Ir_assign_layeredshader(layered));
        EXPECT_FALSE(Ir_add_shader_to_switchshader(switched, &shaders[0]) ||
                     Ir_assign_switchshader(switched));
        Ir_switchshader_activate_shader(switched, isNull ? nullptr : "A");
        Ir_switchshader_activate_shader_by_info(switched, shader);
        Ir_switchshader_activate_shader_by_info_without_reorder(switched, shader);
        EXPECT_FALSE(Ir_switchshader_get_active_shader(switched) ||
                     Ir_switchshader_get_next_shader(switched, shader));
        EXPECT_FALSE(Ir_build_shaderlist_map(switched, members));
        // Having nothing to delete counts as success here, unlike Ir_DeleteTexture below, which
        // returns 0 for a missing texture.
        EXPECT_TRUE(Ir_shaderlister_delete_entry(shader, true) &&
                    Ir_shaderlister_delete_layeredshader(layered, true) &&
                    Ir_shaderlister_delete_switchshader(switched, true))
            << "nothing is left to delete";
        EXPECT_FALSE(Ir_isChildOfPluginShader(shader, &shaders[0]) ||
                     Ir_isChildOfPluginShader(&shaders[0], shader));
        Ir_InitSurface(shader), Ir_InitShaderRGBout(shader);
        EXPECT_FALSE(Ir_DeleteTexture(texture) || Ir_create_texture_dag(texture) ||
                     Ir_init_all_texture_dags(texture, false));
        EXPECT_FALSE(Ir_copy_texture_dag(node, &sphere) || Ir_copy_texture_dag(&sphere, node));
        // The size of 1 by 1 is valid and fits the single pixel and number, so the refusal is due
        // to the texture.
        EXPECT_FALSE(Ir_tglshade_texture_sample(texture, 1, 1, &pixel, true) ||
                     Ir_tglshade_texture_sample_bump(texture, 1, 1, &number, true) ||
                     Ir_tglshade_texture_sample_shademap(texture, 1, 1, &pixel, true) ||
                     Ir_tglshade_texture_sample_hwxform(texture, number, number, number, number));
        EXPECT_FALSE(IR_getRenderInfo(node, info) || IR_allocRenderInfo(node, &shaders[0]) ||
                     IR_allocRenderInfo(&sphere, shader) || IR_getRenderInfoSize(node));
        EXPECT_FALSE(IR_asShader(node) || IR_asLayeredShader(node) || IR_asSwitchShader(node));
        EXPECT_STREQ(IR_getShaderName(node), "");
    }
    // Copying from an empty wrapper gives null, whereas null together with false made a new shader
    // in CombineShaders.
    EXPECT_FALSE(Ir_CreateTexture(nullptr) || Ir_new_layeredshader(&goneLayers, true) ||
                 Ir_new_switchshader(&goneSwitch, true));
}

}  // namespace
