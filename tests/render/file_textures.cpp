// Images from files on surfaces.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <set>

#include "base/os/files.h"
#include "images/encode.h"
#include "render/textures/prepared.h"
#include "shading/render_options.h"
#include "shading/textures/textures.h"
#include "system/pictures.h"

namespace {

// Handed in as the colour below the texture. It equals none of the four pixels, so getting it back
// means that the texture did not cover the place.
constexpr AR_Rgba kUnder = {1, 2, 3, 0.5F};

/// Two pixels above two: red, green, blue, white.
struct FourColors : testing::Test {
    // The rows are stored from the top while v counts from the bottom, so red, the first pixel, is
    // found at v = 0.75. The file has to be written before anything prepares the texture.
    FourColors() {
        constexpr unsigned char kPixels[] = {255, 0, 0,   255, 0,   255, 0,   255,
                                             0,   0, 255, 255, 255, 255, 255, 255};
        saveWhole(path, encodeImage(ImageFormat::Png, kPixels, 2, 2, 3));
        texture = AR_OwnedTexture(Ir_CreateTexture("file"));
        texture->data.as<AR_FileTexture>()->image = path;
    }
    ~FourColors() override { std::remove(path.c_str()); }

    // The texture is prepared anew for each question, so tests can change its fields between two
    // calls and see the effect at once.
    AR_Rgba at(float u, float v, float width = 0) const {
        return AR_prepare(*texture.get())->at(u, v, width, width, {}, kUnder);
    }

    std::string path = qxOS::CreateTemporaryFileName();
    AR_OwnedTexture texture;
};

// The fourth number is the brightness, with weights 77, 150 and 28 that add up to 255, which gives
// white exactly 1. The products are written as n * (1 / 255.0F) since the comparison is exact and
// n / 255.0F may round differently.
constexpr AR_Rgba kRed = {255, 0, 0, 77 * (1 / 255.0F)}, kGreen = {0, 255, 0, 150 * (1 / 255.0F)},
                  kBlue = {0, 0, 255, 28 * (1 / 255.0F)}, kWhite = {255, 255, 255, 1};

TEST_F(FourColors, LieWhereTheyWerePainted) {
    EXPECT_EQ(at(0.25F, 0.75F), kRed);
    EXPECT_EQ(at(0.75F, 0.75F), kGreen);
    EXPECT_EQ(at(0.25F, 0.25F), kBlue);
    EXPECT_EQ(at(0.75F, 0.25F), kWhite);
    // Both coordinates wrap to 0.75, the green corner.
    EXPECT_EQ(at(1.75F, -0.25F), kGreen);
    // Midway between the centres of blue and white, the red channel is the mean of 0 and 255.
    EXPECT_EQ(at(0.5F, 0.25F)[0], 127.5F);
    // A width of 10 takes in the whole image: two of its four pixels have full red, which makes
    // 127.5.
    EXPECT_NEAR(at(0.1F, 0.2F, 10)[0], 127.5F, 0.51F) << "all of it counts";
}

TEST_F(FourColors, FollowTheirPlacement) {
    texture->uRepeat = 2;
    texture->mirror = true;
    // With two tiles u = 0.125 becomes 0.25, which is blue. u = 0.625 becomes 1.25, a quarter into
    // the mirrored second tile, which reads 0.75 and is white.
    EXPECT_EQ(at(0.125F, 0.25F), kBlue);
    EXPECT_EQ(at(0.625F, 0.25F), kWhite) << "the second tile is mirrored";
    EXPECT_EQ(at(0.5F, 0.25F), kWhite) << "equal edges meet";
    texture->uRepeat = 1, texture->mirror = false;
    texture->rotate = 90;
    EXPECT_EQ(at(0.25F, 0.75F), kBlue);
    texture->rotate = 0;
    // The image now fills only the window from 0.25 to 0.75. u = 0.375 is a quarter into it and
    // blue, 0.8 is outside, and 1.375 wraps back to 0.375.
    texture->uCoverage = 0.5F, texture->uTranslate = 0.25F;
    EXPECT_EQ(at(0.375F, 0.25F), kBlue);
    EXPECT_EQ(at(0.8F, 0.25F), kUnder);
    EXPECT_EQ(at(1.375F, 0.25F), kBlue);
    // Without wrapping 1.3 stays outside, although 0.3 would lie in the window.
    texture->uWrap = false;
    EXPECT_EQ(at(1.3F, 0.25F), kUnder);
    // A window without width covers nothing, even at a place that was inside before.
    texture->uCoverage = 0;
    EXPECT_EQ(at(0.3F, 0.25F), kUnder);
}

TEST_F(FourColors, ShowWhatLiesBelowWhereNoPlaceIs) {
    // 1e30 is finite, but neighbouring floats are far more than a tile apart there, so it has no
    // place within a tile either.
    for (const float no : {NAN, INFINITY, 1e30F, -1e30F}) {
        EXPECT_EQ(at(no, 0), kUnder);
        EXPECT_EQ(at(0, no), kUnder);
    }
}

TEST_F(FourColors, ComeFromTheFileThatIsMeant) {
    auto& file = *texture->data.as<AR_FileTexture>();
    const std::string own = path + ".own", field = path + ".fielde";
    constexpr unsigned char kYellow[] = {255, 255, 0, 255};
    const std::string yellow = encodeImage(ImageFormat::Png, kYellow, 1, 1, 3);
    saveWhole(own, yellow), saveWhole(field, yellow);

    // An image put in for an object's name goes before the common one. The door gets yellow, with
    // full green, and the roof still gets red, with none.
    file.objectImages.put("door", own);
    EXPECT_EQ(AR_prepare(*texture.get(), "door")->at(0.25F, 0.75F, 0, 0, {})[1], 255);
    EXPECT_EQ(AR_prepare(*texture.get(), "roof")->at(0.25F, 0.75F, 0, 0, {})[1], 0);

    // No file has this name; there is only the one with an "e" at its end. Without fields a white
    // corner of the question mark is shown, and with the first field the "e" is added and yellow
    // appears, which has no blue.
    file.image = path + ".field";
    EXPECT_EQ(at(0.02F, 0.98F)[1], 255) << "the corner of a question mark";
    EXPECT_EQ(at(0.02F, 0.98F)[2], 255);
    Render_opt.fieldsMode = AR_RenderFields::First;
    EXPECT_EQ(at(0.02F, 0.98F)[2], 0);
    // The options are shared by the whole program and have to be put back for whatever runs next.
    Render_opt.fieldsMode = AR_RenderFields::Off;

    file.image = path;
    // What is already prepared keeps the picture it was made with. Writing over the file shows
    // only in textures prepared afterwards, so the old one still has no green.
    const auto before = AR_prepare(*texture.get());
    saveWhole(path, yellow);
    EXPECT_EQ(at(0.25F, 0.75F)[1], 255) << "the file changed";
    EXPECT_EQ(before->at(0.25F, 0.75F, 0, 0, {})[1], 0);
    std::remove(own.c_str()), std::remove(field.c_str());
}

TEST_F(FourColors, OfATurntableFollowTheViewer) {
    constexpr int kFrames = 4;
    for (int i = 1; i <= kFrames; ++i) {
        const unsigned char pixel[] = {static_cast<unsigned char>(50 * i), 0, 0, 255};
        // Frame i is a single pixel with a red of 50 * i, so the red alone tells which frame was
        // used.
        saveWhole(path + '.' + std::to_string(i), encodeImage(ImageFormat::Png, pixel, 1, 1, 3));
    }
    const AR_OwnedTexture ball(Ir_CreateTexture("Ball"));
    AR_TextureMap& image = ball->data.as<AR_BallTexture>()->image;
    image.texture = AR_OwnedTexture(Ir_CreateTexture("Volume"));
    auto& turntable = *image.texture->data.as<AR_VolumeTexture>();
    // There is no frame 7. The number at the end is replaced by that of the frame wanted.
    turntable.images[0].texture->data.as<AR_FileTexture>()->image = path + ".7";  // any frame tells the name
    turntable.to = kFrames;
    const auto prepared = AR_prepare(*ball.get());
    std::set<int> seen;
    for (int i = 0; i < kFrames; ++i) {
        // Four views a quarter turn apart, each of which has to get a frame of its own. The set
        // tells that all four appear, not in which order.
        const double way = 0.1 + i * std::numbers::pi / 2;
        const qxLinear::Vector normal(std::cos(way), std::sin(way), 0);  // looked at from in front
        seen.insert(int(prepared->at(0, 0, 0, 0, {.normal = normal, .direction = normal})[0]));
    }
    EXPECT_EQ(seen, (std::set<int>{50, 100, 150, 200}));

    // The same as slices, half a unit high each.
    turntable.isStack = true, turntable.stackScale = 2;
    // The stack is moved up by 10, and redAt adds 10 to its heights, so z = 0 is the bottom of the
    // first slice.
    image.texture->placement.translation[2] = 10;
    const auto stack = AR_prepare(*image.texture.get());
    const auto redAt = [&](double z, double size) {
        return stack->at(0, 0, 0, 0, {.point = {0.3, 0.7, 10 + z}, .size = size})[0];
    };
    // The heights 0.25, 0.75, 1.25 and 1.75 are the middles of the four slices.
    for (int i = 0; i < kFrames; ++i) EXPECT_EQ(redAt(0.25 + i * 0.5, 0), 50 * (i + 1));
    EXPECT_EQ(redAt(-0.25, 0), 200) << "they begin anew";
    // A size of 1 around z = 1 reaches from 0.5 to 1.5, which is slices two and three: (100 + 150)
    // / 2 = 125. A very large size takes the mean of all four, which is 125 too.
    EXPECT_NEAR(redAt(1, 1), 125, 0.01) << "two of them";
    EXPECT_NEAR(redAt(0.3, 1000), 125, 0.01) << "their mean";
    // The fixture removes only the file at path itself.
    for (int i = 1; i <= kFrames; ++i) std::remove((path + '.' + std::to_string(i)).c_str());
}

}  // namespace
