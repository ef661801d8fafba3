// Shaders, textures, lights, environments and who wears them, to a file and back.
#include "looks.h"

#include "files/native/entry.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "full_scene.h"

namespace {

class Looks : public SceneFiles {
 protected:
    /// All that the current universe's list holds.
    static std::string describeList() {
        std::string all;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) all += describeLook(each.current());
        return all;
    }
    /// Every kind of entry, with a texture of each kind among them. No field has its default.
    static void fillList() {
        AR_LightInfo* light = make_light(AR_LightType::Volume, 1, 2, 3);
        Ir_new_shader_entry(Ir_new_shader(nullptr));
        Ir_new_shader_entry(Ir_new_layeredshader(nullptr));
        Ir_new_shader_entry(Ir_new_switchshader(nullptr));
        Ir_new_shader_entry(new AR_EnvironmentInfo);
        int kind = 0;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) mapTextures(each.current(), kind);
        EXPECT_EQ(kind, AR_TextureData::kNumKinds);
        Changer change;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
            Ir_walk_deep(each.current(), change);
        EXPECT_NE(Ir_light_look(light)->type, AR_LightType::Volume);
    }
};

TEST_F(Looks, ComeBackWithEveryField) {
    fillList();
    const std::string written = describeList();
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    VO_setUniverse(read);
    EXPECT_EQ(describeList(), written);
    VO_setUniverse(scene);
    VO_freeUniverse(&read, false);
}

}  // namespace
