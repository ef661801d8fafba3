// What graphics cards and particles get of textures.
#include "render/textures/hardware.h"

#include <gtest/gtest.h>

#include <cmath>

#include "render/textures/particles.h"
#include "render/textures/prepared.h"
#include "shading/emission.h"
#include "shading/textures/textures.h"

namespace {

TEST(Hardware, ShowsTexturesWhereTheyLie) {
    AR_TextureMap map;
    EXPECT_FALSE(AR_shows_in_hardware(map));
    map.texture = AR_OwnedTexture(Ir_CreateTexture("file"));
    EXPECT_FALSE(AR_shows_in_hardware(map)) << "without an image";
    map.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    EXPECT_TRUE(AR_shows_in_hardware(map));

    // The card's way to a colour, and the texture's own.
    AR_TextureInfo& ramp = *map.texture.get();
    const int kRows = 1000;
    // A single column of the ramp, without its placement; row 0 belongs to v = 0.
    const std::vector<AR_Rgba> plain = AR_paint_texture(ramp, 1, kRows, false);
    ASSERT_EQ(plain.size(), size_t{kRows});
    // Compares two ways to the same colour. The card adds the offset, multiplies by the scale and
    // looks up the fraction in the plain column; the prepared texture applies the placement
    // itself. This must run again after every change to the ramp.
    const auto check = [&] {
        const auto placement = AR_hardware_placement(ramp);
        ASSERT_TRUE(placement);
        const auto prepared = AR_prepare(ramp);
        for (float v = 0.013F; v < 1; v += 0.1F) {
            const float on = placement->vScale * (v + placement->vOffset), in = on - std::floor(on);
            // Without wrapping, places outside the window have no row in the column to compare
            // with.
            if (!ramp.vWrap && (on < 0 || on > 1)) continue;
            EXPECT_NEAR(plain[size_t(in * kRows)][3], prepared->at(0.5F, v, 0, 0, {})[3], 0.003) << v;
        }
    };
    ramp.vRepeat = 3, ramp.vOffset = 0.25F;
    check();
    ramp.vTranslate = 0.1F;
    check();
    ramp.vRepeat = 1, ramp.vOffset = 0, ramp.vWrap = false, ramp.vCoverage = 0.5F;
    check();
    // One scale and one offset cannot repeat an image inside a window, nor turn it, so there is no
    // placement for the card.
    ramp.vRepeat = 2;
    EXPECT_FALSE(AR_hardware_placement(ramp)) << "repeated in a window";
    ramp.vRepeat = 1, ramp.rotate = 10;
    EXPECT_FALSE(AR_hardware_placement(ramp));
}

TEST(Hardware, TakesPixelsAndHeights) {
    // Alpha is in the highest byte, then blue, green and red. 300 is held at 255, and half an
    // alpha rounds up to 0x80.
    EXPECT_EQ(AR_pixel_of({255, 0, 300, 0.5F}), 0x80FF00FFU);
    // Any alpha above zero becomes full here, and only 0 stays 0.
    EXPECT_EQ(AR_shading_pixel_of({1, 2, 3, 0.1F}), 0xFF030201U);
    EXPECT_EQ(AR_shading_pixel_of({1, 2, 3, 0}), 0x00030201U);
    // The height comes from the colour, whatever the alpha.
    EXPECT_EQ(AR_height_of({255, 255, 255, 0}), 1);
}

TEST(Hardware, ParticlesHaveTheColoursOfTheirTextures) {
    AR_Emission emission;
    EXPECT_FALSE(AR_prepare(emission));
    emission.isOn = true;
    // The start becomes -3 and not -2, as cutting off the fraction would have it; the negative
    // threshold is raised to 0.
    emission.startFrame = -2.5F, emission.endFrame = 2.49F, emission.blobThreshold = -1;
    emission.color.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    const auto prepared = AR_prepare(emission);
    ASSERT_TRUE(prepared && prepared->color);
    EXPECT_FALSE(prepared->size);
    EXPECT_TRUE(prepared->startFrame == -3 && prepared->endFrame == 2 && prepared->blobThreshold == 0);
    // 51 / 255 is 0.2.
    EXPECT_NEAR((*prepared->color)[51][0], 102, 0.01) << "a fifth of the way";
}

}  // namespace
