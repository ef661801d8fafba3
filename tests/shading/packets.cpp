// The rows serve files as they are: what is written is read, textures of textures included.
#include <gtest/gtest.h>

#include "../packets/fixture.h"
#include "../scene/scene.h"
#include "shading/environment.h"
#include "shading/render_options.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"

using namespace scene_test;

namespace {

class StoredShaders : public Scene, protected Packets {
 protected:
    template <class Record>
    void writeAndRead(Record& from, Record& to) {
        registry.add("test.record", [&](ioClientReadContext& client) { client.io(to); });
        write([&](ioWriteContext& io) {
            io.startPacket("test.record", &from);
            io(from);
            io.endPacket();
        });
        EXPECT_TRUE(read()->isGood());
    }
};

TEST_F(StoredShaders, AreReadAsTheyWere) {
    AR_ShaderInfo shader, other;
    shader.shading.model = AR_ShadingModel::Phong;
    shader.emission.file = "smoke";
    shader.color.texture = AR_OwnedTexture(Ir_CreateTexture("Cube"));
    AR_TextureInfo& cube = *shader.color.texture.get();
    cube.data.as<AR_CubeTexture>()->left.texture->data.as<AR_FileTexture>()->image = "left.tif";
    cube.overlay.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    cube.overlay.texture->data.as<AR_RampTexture>()->add({0.7F, {1, 2, 3}, 0.5F});
    shader.plugins.obtain("paint").data = std::string("a\0b", 3);
    writeAndRead(shader, other);
    EXPECT_STREQ(qx::differingField(shader, other), nullptr);
    EXPECT_EQ(other.color.texture->data.as<AR_CubeTexture>()->left.texture->data.as<AR_FileTexture>()->image,
              "left.tif");
    EXPECT_EQ(other.plugins.find("paint")->data.size(), 3U);
}

TEST_F(StoredShaders, EnvironmentsAreToo) {
    AR_EnvironmentInfo environment, other;
    environment.fog.type = 2;
    environment.background.backdrop = "sky.jpg";
    environment.lightTunnel.measures[7] = 4;
    writeAndRead(environment, other);
    EXPECT_STREQ(qx::differingField(environment, other), nullptr);
}

}  // namespace
