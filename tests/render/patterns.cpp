// What the kinds of textures show at single places.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "render/textures/prepared.h"
#include "render/textures/projection_moves.h"
#include "scene/places/transform.h"
#include "shading/textures/textures.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;

// Four different numbers, so that a texture which lets this through is told from one that gives
// black or a colour of its own.
constexpr AR_Rgba kUnder = {1, 2, 3, 0.5F};

// Colours run to 255 and the fourth number to 1, so their tolerances differ. The comparison is
// negated as a whole because NaN is less than nothing: written with >= it would pass.
MATCHER_P(IsColor, color, "") {
    for (size_t i = 0; i < 4; ++i)
        if (!(std::abs(arg[i] - AR_Rgba(color)[i]) < (i < 3 ? 0.02F : 2e-4F))) return false;
    return true;
}

// One repeat each way, so u and v from 0 to 1 cross the pattern once and the places in the tests
// can be read as shares of it.
AR_OwnedTexture make(const char* kind) {
    AR_OwnedTexture texture(Ir_CreateTexture(kind));
    texture->uRepeat = texture->vRepeat = 1;
    return texture;
}
// Prepares the texture anew at each call, so changes made between two calls show. Both widths are
// 0: a single place, not a mean.
AR_Rgba at(const AR_OwnedTexture& texture, float u, float v, const AR_Spot& spot = {}) {
    return AR_prepare(*texture.get())->at(u, v, 0, 0, spot, kUnder);
}

TEST(Patterns, HaveTheirColoursInTheirPlaces) {
    const auto checker = make("Checker"), cloth = make("Cloth"), ramp = make("Ramp"), bulge = make("Bulge"),
               grid = make("Grid");
    EXPECT_THAT(at(checker, 0.25F, 0.25F), IsColor(AR_Rgba{255, 255, 255, 1}));
    EXPECT_THAT(at(checker, 0.75F, 0.25F), IsColor(AR_Rgba{0, 0, 0, 0}));
    // The fourth number is 0.3 times the share of red: 230.76 / 255 * 0.3 = 0.2715. The veins of
    // marble below follow suit with 76 / 255 * 0.3 = 0.0894.
    EXPECT_THAT(at(cloth, 0.25F, 0.25F), IsColor(AR_Rgba{230.76F, 0, 0, 0.2715F}));
    EXPECT_THAT(at(cloth, 0.45F, 0.45F), IsColor(AR_Rgba{0, 0, 0, 0}));
    EXPECT_THAT(at(ramp, 0, 0.25F), IsColor(AR_Rgba{127.5F, 0, 0, 0.5F}));
    EXPECT_THAT(at(ramp, 0, 1), IsColor(AR_Rgba{0, 0, 255, 0})) << "it doesn't begin anew at the end";
    EXPECT_THAT(at(bulge, 0.5F, 0.5F), IsColor(AR_Rgba{255, 255, 255, 1}));
    EXPECT_THAT(at(bulge, 0.5F, 0.04F), IsColor(AR_Rgba{0, 0, 0, 0}));
    EXPECT_THAT(at(grid, 0.5F, 0.5F), IsColor(AR_Rgba{0, 0, 0, 0}));
    EXPECT_THAT(at(grid, 0.01F, 0.5F), IsColor(AR_Rgba{255, 255, 255, 1}));
}

TEST(Patterns, BecomeTheirMeanWhereTheSampleIsWide) {
    const auto mean = [](const char* kind) {
        // The sample is 20 repeats wide each way, and its size is 20 for patterns in space. The
        // texture is a temporary that lives to the end of this statement, so at() has to be called
        // within it.
        return AR_prepare(*make(kind).get())->at(0.3F, 0.2F, 20, 20, {.size = 20});
    };
    EXPECT_NEAR(mean("Checker")[0], 127.5, 0.1);
    EXPECT_NEAR(mean("Grid")[0], 255 * 0.19, 0.1);
    EXPECT_NEAR(mean("sRock")[3], 0.5, 1e-4);
}

/// The mean of the single places, however wide the sample is and wherever it lies.
TEST(Patterns, OfVeinsShowTheirMean) {
    const auto marble = make("Marble");
    auto& veins = *marble->data.as<AR_VeinTexture>();
    // Set before the texture is prepared below, where the mean and the single places must go by
    // the same diffusion.
    veins.diffusion = 0.2F;
    EXPECT_THAT(at(marble, 0.3F, 0.04F), IsColor(AR_Rgba{76, 0, 0, 0.0894F}));
    // Halfway between the vein at 0 and the next at 1 is 0.5, so 0.25 lies half of that way off;
    // less 0.1 for the vein itself that leaves 0.4. The share is 0.5 * exp(-2) = 0.068, which
    // makes green about 237.7. At 0.75 it is the same from the other side.
    const float beside = 0.5F * std::exp(-(0.5F - 0.1F) / 0.2F);
    EXPECT_NEAR(at(marble, 0.3F, 0.25F)[1], 255 * (1 - beside), 0.02);
    EXPECT_NEAR(at(marble, 0.3F, 0.75F)[1], 255 * (1 - beside), 0.02);
    const auto prepared = AR_prepare(*marble.get());
    // Narrower than a vein, less than one repeat, and more than three. With 0.4 around 0.02 the
    // sample goes from -0.18 to 0.22 and so across the seam at 0.
    for (const float width : {0.03F, 0.4F, 3.3F})
        for (const float v : {0.02F, 0.31F, 0.97F}) {
            // The expected mean comes from the middles of 20000 equal steps over the sample, from
            // v - width / 2 to v + width / 2.
            constexpr int kSteps = 20000;
            double sum = 0;
            for (int i = 0; i < kSteps; ++i)
                sum += double{at(marble, 0, v + width * ((float(i) + 0.5F) / kSteps - 0.5F))[1]};
            EXPECT_NEAR(prepared->at(0, v, width, width, {})[1], sum / kSteps, 0.1) << width << " at " << v;
        }
}

TEST(Patterns, GoByHowTheSurfaceIsBentAndTurned) {
    const auto curvature = make("Curvature"), highlight = make("Directional");
    // Without entries in its ramp the texture shows its bare numbers, which are compared here.
    curvature->data.as<AR_CurvatureTexture>()->ramp = {};
    EXPECT_THAT(at(curvature, 0, 0), IsColor(AR_Rgba{0, 255, 191.25F, 0.5F})) << "flat";
    EXPECT_THAT(at(curvature, 0, 0, {.curvatures = {-30, 0}}), IsColor(AR_Rgba{0, 0, 0, 0.5F}));
    // Stripes, 18 degrees wide.
    for (int degrees = -81; degrees < 90; degrees += 18) {
        // The angle between normal and eye, with its sign. Starting at -81 in steps of 18 it meets
        // the middle of each of the ten stripes, so rounding can't push it over an edge.
        const double angle = qxLinear::toRadians(degrees);
        const AR_Rgba color =
            at(highlight, 0, 0, {.normal = {0, std::cos(angle), std::sin(angle)}, .eye = {0, 9, 0}});
        // Counted down from 81: 0 there, 255 at 63, and in turn down to 255 at -81.
        EXPECT_EQ(color[0], (81 - degrees) / 18 % 2 ? 255 : 0) << degrees;
    }
}

TEST(Patterns, InSpaceFillTheirBoxWhereverItStands) {
    const auto marble = make("sMarble");
    // Undisturbed, the veins are flat sheets at whole heights of y, so the colour at a place is
    // known beforehand.
    marble->data.as<AR_MarbleTexture>()->amplitude = 0;
    constexpr AR_Rgba kVein = {76, 0, 0, 0.0894F};
    EXPECT_THAT(at(marble, 0, 0, {.point = {0.5, 0, -0.5}}), IsColor(kVein));
    EXPECT_THAT(at(marble, 0, 0, {.point = {7, 9, 12}}), IsColor(kVein)) << "boxes go on";
    // Moves the vein from y = 0 to 0.25. The scale of 0 that follows leaves a matrix without an
    // inverse, and the place must still get its colour.
    marble->placement.translation[1] = 0.25;
    marble->placement.scale[0] = 0;
    EXPECT_THAT(at(marble, 0, 0, {.point = {0, 0.25, 0}}), IsColor(kVein)) << "pressed flat";
    marble->wrap = false;
    // No wrapping now, and z = 0.5 is outside the box, so what lies under comes through unchanged.
    EXPECT_EQ(at(marble, 0, 0, {.point = {0, 0.25, 0.5}}), kUnder);
    marble->overlay.texture = make("Checker");
    EXPECT_EQ(at(marble, 0.25F, 0.25F, {.point = {0, 0.25, 0.5}})[0], 255) << "overlays lie outside as well";
    // Taken away again, or the overlay would cover the last check as well.
    marble->overlay = {};
    marble->placement = {};
    marble->blend = 0.5F;
    // At x = 0 the place is on a face of the box, where nothing of the marble is left.
    EXPECT_EQ(at(marble, 0, 0, {.point = {0, 0.5, -0.5}}), kUnder) << "fades out towards its faces";
}

TEST(Patterns, AreThrownThroughSpace) {
    const auto projection = make("Projection");
    auto& shot = *projection->data.as<AR_ProjectionTexture>();
    shot.image.texture = make("Ramp");
    // The fourth number rises evenly from 0 to 1 along the ramp, so reading it gives the height in
    // the image that a point is thrown to.
    shot.image.texture->data.as<AR_RampTexture>()->entries = {{0, {0, 0, 0}, 0}, {1, {255, 0, 0}, 1}};
    projection->wrap = true;
    // Leaves shot.type at the last kind asked for, which is why the checks further down set it
    // again.
    const auto heightAt = [&](int type, const Point& point, const Vector& normal = {}) {
        shot.type = type;
        return at(projection, 0, 0, {.point = point, .normal = normal})[3];
    };
    EXPECT_NEAR(heightAt(1, {0.3, 0.2, 5}), 0.2, 1e-4) << "planar";
    // The point is 45 degrees up, and (45 + 90) / 180 = 0.75.
    EXPECT_NEAR(heightAt(2, {0.5, 0.5, 0}), 0.75, 1e-4) << "spherical";
    EXPECT_NEAR(heightAt(3, {0.5, 0.2, 0}), 0.7, 1e-4) << "cylindrical";
    EXPECT_NEAR(heightAt(4, {0, 0, 1}), 0.5, 1e-4) << "ball";
    EXPECT_NEAR(heightAt(5, {0.1, 1, 0.5}), 0.75, 1e-4) << "cubic";
    // The normal picks the plane: along y it leaves x and z, and z = 0.3 is the height.
    EXPECT_NEAR(heightAt(6, {0.1, 0.2, 0.3}, {0, 1, 0}), 0.3, 1e-4) << "triplanar";
    // Seen from the origin along -z, the height is divided by the distance: 0.6 / 2 = 0.3.
    EXPECT_NEAR(heightAt(8, {0.1, 0.6, -2}), 0.3, 1e-4) << "camera";
    EXPECT_EQ(heightAt(8, {0.1, 0.6, 2}), kUnder[3]) << "behind the camera";

    shot.type = 2;
    // Here the colour is the place itself, u in red and v in green, not scaled to 255.
    const AR_Rgba places = AR_prepare_parameters(*projection.get())->at(0, 0, 0, 0, {.point = {0.5, 0.5, 0}});
    EXPECT_TRUE(std::abs(places[0] - 0.75) < 1e-5 && std::abs(places[1] - 0.75) < 1e-5);
    EXPECT_FALSE(AR_prepare_parameters(*make("Ramp").get()));

    // From (0.5, 0.5) on, so far to a side of the image.
    shot.type = 1;
    const auto moves = AR_prepare_projection_moves(*projection.get());
    // Reads a move out of its colour: the value is how far it goes, the hue which way, clockwise
    // from up. From (0.5, 0.5) to (0.7, 0.5) is to the right and gives 90.
    const auto moved = [&](double x, double y) {
        const AR_Rgba color = moves->at(0.5F, 0.5F, 0, 0, {.point = {x, y, 0}});
        return AR_rgb_to_hsv(color[0] / 255, color[1] / 255, color[2] / 255);
    };
    // The hue isn't checked, as black has none.
    EXPECT_NEAR(moved(0.5, 0.5).value, 0, 1e-6);
    EXPECT_NEAR(moved(0.5, 0.9).value, 0.4, 1e-5);
    EXPECT_NEAR(moved(0.5, 0.9).hue, 0, 1e-3);
    EXPECT_NEAR(moved(0.7, 0.5).hue, 90, 1e-3);
    EXPECT_NEAR(moved(0.5, 0.1).hue, 180, 1e-3);
    EXPECT_NEAR(moved(0.3, 0.5).hue, 270, 1e-3);

    shot.image.texture = make("Checker");
    shot.image.texture->blurMultiplier = 1;
    shot.type = 1;
    const auto sharpness = [&] { return at(projection, 0, 0, {.point = {0.2, 0.2, 0}, .size = 0.1})[0]; };
    const float whole = sharpness();
    // Flat along its own direction, the projector has no inverse, yet the width of the sample on
    // the image must come out as before.
    projection->placement.scale[2] = 0;
    EXPECT_NEAR(sharpness(), whole, 0.01) << "a flat projector is as sharp";
}

TEST(Patterns, LieAroundAsTheirNodesAreTurned) {
    const auto ball = make("Ball"), cube = make("Cube");
    ball->data.as<AR_BallTexture>()->image.texture = make("Ramp");
    const auto heightAt = [&](const Vector& d) { return at(ball, 0, 0, {.direction = d})[2]; };
    const float ahead = heightAt({0, -1, 0}), above = heightAt({0, 0, 1});
    // Were both alike, the comparisons after the turn would prove nothing.
    EXPECT_NE(ahead, above);
    // A quarter turn about x takes (0, -1, 0) to (0, 0, -1), so that direction has to see what was
    // ahead before.
    ball->placement.rotation[0] = 90;  // -y goes up
    EXPECT_NEAR(heightAt({0, 0, -1}), ahead, 0.1);
    ball->data.as<AR_BallTexture>()->eyeSpace = true;
    // Taken while the ball is still turned; in eye space, turning it back must change nothing at
    // all.
    const float fixed = heightAt({0, 0, 1});
    ball->placement.rotation[0] = 0;
    EXPECT_EQ(heightAt({0, 0, 1}), fixed) << "goes with the eye";

    // Each side has a colour of its own.
    auto& sides = *cube->data.as<AR_CubeTexture>();
    // In the same order as kSides below; the loops pair the two by index.
    const Vector kWays[] = {{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}, {0, -1, 0}, {0, 1, 0}};
    AR_TextureMap* const kSides[] = {&sides.right,  &sides.left, &sides.top,
                                     &sides.bottom, &sides.back, &sides.front};
    for (int i = 0; i < 6; ++i) {
        kSides[i]->texture = make("Ramp");
        // A ramp with a single entry is one flat colour, so the red tells which side was met: 80
        // is the top.
        kSides[i]->texture->data.as<AR_RampTexture>()->entries = {{0, {i * 40.0F, 0, 0}, 1}};
    }
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(at(cube, 0, 0, {.direction = kWays[i]})[0], i * 40, 0.01) << i;
    // Halfway between right (0) and top (80), with an opening wide enough to take in both: (0 +
    // 80) / 2 = 40.
    EXPECT_NEAR(at(cube, 0, 0, {.direction = {1, 0, 1}, .angle = 0.2})[0], 40, 1) << "the mean at an edge";
    EXPECT_EQ(at(cube, 0, 0, {.point = {3, 0, 0}, .direction = {1, 0, 0}})[3], 0) << "from outside";
}

TEST(Patterns, HaveTheSunWhereItWasSet) {
    const auto sky = make("Sky");
    auto& t = *sky->data.as<AR_SkyTexture>();
    // Without light from the sky itself, the brightest direction is that of the sun.
    t.skyBrightness = {};
    for (const float elevation : {10.0F, 45.0F, 80.0F}) {
        t.sunElevation = elevation, t.sunAzimuth = 30;
        AR_Rgba brightest{};
        double height = 0;
        for (double degrees = 1; degrees < 90; degrees += 0.25) {
            const double up = qxLinear::toRadians(degrees), way = qxLinear::toRadians(30.0);
            // The azimuth turns from y towards x.
            const Vector d(std::sin(way) * std::cos(up), std::cos(way) * std::cos(up), std::sin(up));
            const AR_Rgba color = at(sky, 0, 0, {.direction = d, .angle = 0.001});
            // Height stays 0 if no direction gives any light, and the check below then fails.
            if (color[0] > brightest[0]) brightest = color, height = degrees;
        }
        EXPECT_NEAR(height, elevation, 1);
    }
}

TEST(Patterns, OfAllKindsGiveColoursForAnythingThatIsAsked) {
    const char* kKinds[] = {"Bulge", "Checker",     "Cloth",    "Curvature", "file",    "Fractal",
                            "Grid",  "Directional", "Mount",    "Noise",     "Ramp",    "Stencil",
                            "Water", "sCloud",      "Granite",  "Leather",   "sMarble", "Projection",
                            "sRock", "Snow",        "sFractal", "sWood",     "Ball",    "Chrome",
                            "Cube",  "Geometric",   "Sky",      "Sphere",    "Volume"};
    for (const char* kind : kKinds) {
        const auto prepared = AR_prepare(*make(kind).get());
        if (!prepared) continue;  // without an image
        // Zero takes the size of samples and lengths of vectors away; 1e30 overflows a float once
        // it is squared. Infinite colours would pass, NaN doesn't.
        for (const double no : {0.0, 1e30, -1e30, double(NAN), double(INFINITY)}) {
            const auto number = static_cast<float>(no);
            const AR_Spot spot{
                .point = {no, 0, no}, .normal = {0, no, 1}, .direction = {no, 1, 0}, .size = no, .angle = no};
            for (const float channel : prepared->at(number, 0.5F, number, 0, spot, kUnder))
                EXPECT_FALSE(std::isnan(channel)) << kind << " at " << no;
        }
    }
}

}  // namespace
