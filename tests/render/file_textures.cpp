// Images from files on surfaces.
#include <gtest/gtest.h>

#include <cstdio>

#include "base/os/files.h"
#include "images/encode.h"
#include "render/textures/prepared.h"
#include "shading/textures/textures.h"
#include "system/pictures.h"

namespace {

constexpr AR_Rgba kUnder = {1, 2, 3, 0.5F};

/// Two pixels above two: red, green, blue, white.
struct FourColors : testing::Test {
    FourColors() {
        constexpr unsigned char kPixels[] = {255, 0, 0,   255, 0,   255, 0,   255,
                                             0,   0, 255, 255, 255, 255, 255, 255};
        saveWhole(path, encodeImage(ImageFormat::Png, kPixels, 2, 2, 3));
        texture = AR_OwnedTexture(Ir_CreateTexture("file"));
        texture->data.as<AR_FileTexture>()->image = path;
    }
    ~FourColors() override { std::remove(path.c_str()); }

    AR_Rgba at(float u, float v, float width = 0) const {
        return AR_prepare(*texture.get())->at(u, v, width, width, {}, kUnder);
    }

    std::string path = qxOS::CreateTemporaryFileName();
    AR_OwnedTexture texture;
};

constexpr AR_Rgba kRed = {255, 0, 0, 77 / 255.0F}, kGreen = {0, 255, 0, 150 / 255.0F},
                  kBlue = {0, 0, 255, 28 / 255.0F}, kWhite = {255, 255, 255, 1};

TEST_F(FourColors, LieWhereTheyWerePainted) {
    EXPECT_EQ(at(0.25F, 0.75F), kRed);
    EXPECT_EQ(at(0.75F, 0.75F), kGreen);
    EXPECT_EQ(at(0.25F, 0.25F), kBlue);
    EXPECT_EQ(at(0.75F, 0.25F), kWhite);
    EXPECT_EQ(at(1.75F, -0.25F), kGreen);
    EXPECT_EQ(at(0.5F, 0.25F)[0], 127.5F);
    EXPECT_NEAR(at(0.1F, 0.2F, 10)[0], 127.5F, 0.51F) << "all of it counts";
}

TEST_F(FourColors, FollowTheirPlacement) {
    texture->uRepeat = 2;
    texture->mirror = true;
    EXPECT_EQ(at(0.125F, 0.25F), kBlue);
    EXPECT_EQ(at(0.625F, 0.25F), kWhite) << "the second tile is mirrored";
    EXPECT_EQ(at(0.5F, 0.25F), kWhite) << "equal edges meet";
    texture->uRepeat = 1, texture->mirror = false;
    texture->rotate = 90;
    EXPECT_EQ(at(0.25F, 0.75F), kBlue);
    texture->rotate = 0;
    texture->uCoverage = 0.5F, texture->uTranslate = 0.25F;
    EXPECT_EQ(at(0.375F, 0.25F), kBlue);
    EXPECT_EQ(at(0.8F, 0.25F), kUnder);
    EXPECT_EQ(at(1.375F, 0.25F), kBlue);
    texture->uWrap = false;
    EXPECT_EQ(at(1.3F, 0.25F), kUnder);
    texture->uCoverage = 0;
    EXPECT_EQ(at(0.3F, 0.25F), kUnder);
}

TEST_F(FourColors, ShowWhatLiesBelowWhereNoPlaceIs) {
    for (const float no : {NAN, INFINITY, 1e30F, -1e30F}) {
        EXPECT_EQ(at(no, 0), kUnder);
        EXPECT_EQ(at(0, no), kUnder);
    }
}

}  // namespace
