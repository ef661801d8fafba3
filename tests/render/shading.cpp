// The colours of points under shaders, lights and surroundings.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <numbers>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "base/os/files.h"
#include "images/encode.h"
#include "render/meshes/bodies.h"
#include "render/shading/looks.h"
#include "render/shading/plain_colors.h"
#include "render/shading/reflectance.h"
#include "render/shading/surface_points.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "shading/environment.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "system/pictures.h"
#include "universe/universe.h"

namespace {

using qxLinear::Point, qxLinear::Vector;

// Gives the tests an object with one grey shader that reflects nothing, so that expected colours
// follow from the lights and few factors. Tests change shader, object or environment and then ask
// for a colour again.
class Looks : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        Ir_get_default_shader();
        shader = Ir_new_shader(nullptr);
        Ir_new_shader_entry(shader);
        shader->color = {100, 100, 100};
        shader->shading.reflectivity = AR_ScalarMap(0);
        object.shaders.emplace_back(&object, shader);
    }
    void TearDown() override {
        // The object is a member and outlives Scene::TearDown, so its entries must go while the
        // scene and their shader still exist.
        object.shaders.clear();
        std::remove(image.c_str());
        Scene::TearDown();
    }
    /// From above.
    AR_LightLook& sun(float intensity = 1) {
        AR_LightLook& look = *make_light(AR_LightType::Directional, 0, 0, 0)->look;
        look.intensity = intensity;
        return look;
    }
    // Surroundings and lamps are prepared anew for each colour, so a change to a light, the
    // environment or the shader shows in the next call.
    AR_Rgba colorAt(const AR_ShadedPoint& point, const AR_Rgba& behind = {}, const std::string& lit = {}) {
        const AR_Surroundings surroundings(environment, lit);
        const AR_Lamps lamps = AR_lamps_for(object, &environment);
        return AR_Look(object, lamps, surroundings).at(point, behind);
    }
    // Normal and eye both point straight up, at the sun of this fixture, so the cosine of its
    // light is 1 and a Lambert surface gets its full strength.
    AR_Rgba fromAbove(const AR_Rgba& behind = {}, const std::string& lit = {}) {
        return colorAt({.normal = {0, 0, 1}, .eye = {0, 0, 1}, .distance = 5}, behind, lit);
    }
    /// A picture of one colour.
    const std::string& plainImage(unsigned char red, unsigned char green, unsigned char blue) {
        // One colour all over means the same light from all directions, so tests needn't know how
        // the picture is laid around the scene. Each call writes the same temporary file again,
        // and TearDown removes it.
        std::vector<unsigned char> pixels;
        for (int i = 0; i < 64 * 32; ++i) pixels.insert(pixels.end(), {red, green, blue, 255});
        saveWhole(image, encodeImage(ImageFormat::Png, pixels.data(), 64, 32, 3));
        return image;
    }

    std::string image = qxOS::CreateTemporaryFileName();
    AR_EnvironmentInfo environment;
    AR_ObjectInfo object;
    AR_ShaderInfo* shader = nullptr;
};

TEST_F(Looks, OfDullSurfacesGoByTheirLights) {
    shader->shading.model = AR_ShadingModel::Lambert;
    shader->shading.diffuse = 0.8F;
    EXPECT_NEAR(fromAbove()[0], 0, 1e-4) << "in the dark";
    AR_LightLook& light = sun();
    // The colour 100 times the diffuse share 0.8 times an intensity of 1.
    EXPECT_NEAR(fromAbove()[0], 80, 0.01);
    const double slant = qxLinear::toRadians(60.0);
    const Vector aside(std::sin(slant), 0, std::cos(slant));
    // The cosine of 60 degrees halves the 80.
    EXPECT_NEAR(colorAt({.normal = aside, .eye = aside})[0], 40, 0.01);
    shader->translucence = 0.5F;
    // The surface faces away from the sun, so only light that comes through counts: 100 * 0.5,
    // without the diffuse share.
    EXPECT_NEAR(colorAt({.normal = {0, 0, -1}, .eye = {0, 0, -1}})[0], 50, 0.01) << "through it";
    shader->translucence = 0;

    AR_LightLook& other = sun(0.5F);
    // Lights add up: 80 from the first and 40 from the one of half the intensity.
    EXPECT_NEAR(fromAbove()[0], 120, 0.01);
    // An exclusive light shines only on objects linked to it, so the sum falls back to 80. Once
    // linked, the object gets that light and no other.
    other.exclusive = true;
    EXPECT_NEAR(fromAbove()[0], 80, 0.01);
    IR_link_object_light(&object, other.light);
    EXPECT_NEAR(fromAbove()[0], 40, 0.01) << "its own light alone";
    IR_unlink_object_light(&object, other.light);
    light.isOn = false;
    shader->shading.model = AR_ShadingModel::Lightsource;
    // No light is left, as the first is off and the other is exclusive and unlinked. A Lightsource
    // shader shows its colour regardless.
    EXPECT_NEAR(fromAbove()[0], 100, 0.01);
}

TEST_F(Looks, LayersCoverWhatLiesBelow) {
    shader->shading.model = AR_ShadingModel::Lightsource;
    AR_ShaderInfo* below = Ir_new_shader(nullptr);
    Ir_new_shader_entry(below);
    below->shading.model = AR_ShadingModel::Lightsource;
    below->color = {200, 0, 0};
    object.shaders.emplace_back(&object, below);
    // The first shader is the top layer, and while it is opaque nothing of the red one below
    // shows.
    EXPECT_NEAR(fromAbove()[0], 100, 0.01);
    // 127.5 of 255 lets half of what lies below through and leaves half of the layer's own colour.
    shader->transparency = {127.5F, 127.5F, 127.5F};
    shader->incandescence = {0, 30, 0};
    const AR_Rgba both = fromAbove({0, 0, 50, 0});
    // Red is 50 of the upper layer and half of the 200 below. Green is 50 plus the whole 30 of
    // incandescence, which the transparency doesn't weaken.
    EXPECT_NEAR(both[0], 150, 0.01);
    EXPECT_NEAR(both[1], 80, 0.01);
    EXPECT_EQ(both[3], 1);
    below->transparency = {255, 255, 255};
    const AR_Rgba glass = fromAbove({0, 0, 50, 0});
    // The lower layer is now clear and adds nothing, so blue is 50 of the upper layer and half of
    // the 50 behind. Coverage falls to the half that the upper layer keeps.
    EXPECT_NEAR(glass[2], 75, 0.01);
    EXPECT_NEAR(glass[3], 0.5, 1e-4);
    shader->matteFraction = 0.5F;
    // The matte fraction scales coverage alone: half of 0.5.
    EXPECT_NEAR(fromAbove({0, 0, 50, 0})[3], 0.25, 1e-4);
}

/// A small step of the camera is a small step in colour, up to where the view grazes.
TEST_F(Looks, NeverJumpWithTheView) {
    sun();
    for (const AR_ShadingModel model : {AR_ShadingModel::Blinn, AR_ShadingModel::Phong})
        for (const bool hasCoat : {false, true}) {
            shader->shading.model = model;
            shader->useClearcoat = hasCoat;
            shader->shading.reflectivity = AR_ScalarMap(0.5F);
            environment.background.color = {100, 120, 140};
            // Below zero means that there is no colour yet to compare with; each sweep starts so.
            float before = -1;
            // The sweep stops just short of 90 degrees, where the eye would lie in the surface and
            // the cosine of its angle would be zero.
            for (double degrees = 0; degrees < 89.99; degrees += 0.05) {
                const double angle = qxLinear::toRadians(degrees);
                const float red =
                    colorAt({.normal = {0, 0, 1}, .eye = {std::sin(angle), 0, std::cos(angle)}})[0];
                ASSERT_TRUE(std::isfinite(red)) << degrees;
                if (before >= 0) {
                    ASSERT_NEAR(red, before, 1.5) << degrees << ", coat " << hasCoat;
                }
                before = red;
            }
            EXPECT_GT(before, 1) << "black where the view grazes";
        }
    const AR_ClearCoat coat{.index = 1.5, .scale = 1, .bias = 0};
    // Straight on is the special case of Fresnel's formulas, where the sines in them are zero. The
    // value must agree with that a hundredth of a radian beside it, or a highlight would show a
    // dot in its middle.
    EXPECT_NEAR(coat.reflection(1), 0.08, 1e-6);
    EXPECT_NEAR(coat.reflection(std::cos(0.01)), 0.08, 1e-4);
}

TEST_F(Looks, OfBumpsTurnWithTheirHeights) {
    shader->shading.model = AR_ShadingModel::Lambert;
    sun();
    shader->bump.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    AR_TextureInfo& ramp = *shader->bump.texture.get();
    ramp.uRepeat = ramp.vRepeat = 1;
    // The ramp is read as a height that grows from 0 to 1 along v.
    ramp.data.as<AR_RampTexture>()->entries = {{0, {0, 0, 0}, 0}, {1, {255, 255, 255}, 1}};
    const auto seen = [&](const Vector& normal) {
        return colorAt({.normal = normal,
                        .eye = normal,
                        .u = 0.5F,
                        .v = 0.5F,
                        .uWidth = 0.01F,
                        .vWidth = 0.01F,
                        .alongU = {1, 0, 0},
                        .alongV = {0, std::sqrt(0.5), std::sqrt(0.5)}})[0];
    };
    // At right angles to alongU and alongV, so it is the true normal of this slope of 45 degrees.
    const Vector across(0, -std::sqrt(0.5), std::sqrt(0.5));
    const float bumped = seen(across);
    // Switching the texture off gives the same surface without its bump. As the height grows along
    // alongV, which points half upwards, the bumped normal tips away from it and so away from the
    // sun, and the bumped colour must be darker.
    ramp.active = false;
    EXPECT_LT(bumped, seen(across) - 1) << "the height grows upwards: the surface leans back";
}

TEST_F(Looks, AreDarkerWhereTheySeeLittle) {
    sun();
    AR_LightLook& ambient = *make_light(AR_LightType::Ambient, 0, 0, 9)->look;
    ambient.intensity = 1;
    shader->shading.diffuse.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    AR_TextureInfo& map = *shader->shading.diffuse.texture.get();
    // A gain of zero removes the ramp's own values and the offset puts 0.5 in the fourth channel,
    // so the map says the same everywhere.
    map.gain.value = {0, 0, 0, 0}, map.offset.value = {0, 0, 0, 0.5F};
    shader->shading.diffuse.value[3] = 0.8F;
    shader->shading.specularity = 0;
    shader->aoConcentration = 1.0F / 3;  // the square root of the root
    // Direct light loses less than ambient light: 80 * 0.707 is about 56.6, while the ambient 100
    // falls to the full half, 50.
    const double direct = 80 * std::sqrt(0.5);
    EXPECT_NEAR(fromAbove()[0], direct + 50, 0.01) << "ambient light fades sooner";
    // Without contrast the map has no effect, and 80 + 100 comes out again.
    shader->aoContrast = 0;
    EXPECT_NEAR(fromAbove()[0], 180, 0.01);
    shader->aoContrast = 1;
    ambient.isOn = false;
    shader->shading.specularity = 1;
    const float shiny = fromAbove()[0];
    map.active = false;
    // Both sides have their diffuse part taken off, 56.6 with the map and 80 without it, so only
    // the highlights are compared. The map must take at least a twentieth of them.
    EXPECT_LT(shiny - direct, 0.95 * (fromAbove()[0] - 80)) << "so do highlights";
}

/// A ball between a lamp and the floor.
TEST_F(Looks, HaveTheShadowsOfSpotLights) {
    shader->shading.model = AR_ShadingModel::Lambert;
    Dag_node* ball = DAG_new_surface_node(face_tests::makeSphere(1).release());
    DAG_insert_beside(VO_getWorld(), ball);
    AR_LightLook& spot = *make_light(AR_LightType::Spot, 0, 0, 4)->look;
    // No decay, penumbra or soft edge, so that lit and dark differ by the shadow alone.
    spot.intensity = 1, spot.decay = 0, spot.shadows = true;
    spot.spot.spread = 90, spot.spot.penumbra = 0, spot.spot.minDepth = 0.01F, spot.spot.blendOffset = 0;
    // 51 of 255 leaves a fifth of the green in the shadow and nothing of red and blue.
    spot.shadowColor = {0, 51, 0};
    DagTransform aim = DAG_transform_get(DAG_get_light_handles(spot.light->node).view);
    // Zero in x and y puts the view handle straight below the lamp, so the cone points down the z
    // axis.
    aim.translation[0] = aim.translation[1] = 0, aim.translation[2] = -1;
    DAG_transform_set(DAG_get_light_handles(spot.light->node).view, aim);

    const AR_Shadows shadows = AR_shadows_of(AR_bodies(nullptr, true).all);
    ASSERT_EQ(shadows.size(), 1u);
    const AR_Surroundings surroundings(environment);
    // The same lamps with and without their shadows; the unshadowed ones give the colours to
    // compare with.
    const AR_Lamps dark = AR_lamps_for(object, &environment, shadows),
                   lit = AR_lamps_for(object, &environment);
    const auto seenAt = [&](const AR_Lamps& lamps, double x, double y, double z) {
        return AR_Look(object, lamps, surroundings)
            .at({.point = {x, y, z}, .normal = {0, 0, 1}, .eye = {0, 0, 1}});
    };
    // Seen from the lamp, the ball's edge is 14.5 degrees from the middle, and 8 below it that is 2.07 aside.
    const double edge = 8 * std::tan(std::asin(0.25));
    // Steps of one radian spread the points around the circle without repeating one. The 7 percent
    // to either side of the edge leave room for the limited sharpness of the shadow.
    for (int i = 0; i < 12; ++i) {
        const double x = std::cos(i), y = std::sin(i), in = 0.93 * edge, out = 1.07 * edge;
        EXPECT_EQ(seenAt(dark, in * x, in * y, -4)[0], 0) << i;
        EXPECT_NEAR(seenAt(dark, in * x, in * y, -4)[1], 0.2F * seenAt(lit, in * x, in * y, -4)[1], 0.01);
        EXPECT_EQ(seenAt(dark, out * x, out * y, -4), seenAt(lit, out * x, out * y, -4)) << i;
    }
    // The ball casts the shadow but must not darken its own lit side.
    EXPECT_EQ(seenAt(dark, 0, 0, 1), seenAt(lit, 0, 0, 1)) << "the ball's own top";

    // Seen through an aside ball, the floor is dark on that side alone.
    DagTransform aside = DAG_transform_get(ball);
    aside.translation[0] = 1.5, aside.translation[1] = 0.6;
    DAG_transform_set(ball, aside);
    // The shadows are made anew after the move; dark keeps those of the ball in the middle.
    const AR_Lamps other = AR_lamps_for(object, &environment, AR_shadows_of(AR_bodies(nullptr, true).all));
    // The lamp is 4 above the ball's middle and 8 above the floor, so offsets double on the way:
    // (1.5, 0.6) throws its shadow around (3, 1.2).
    EXPECT_EQ(seenAt(other, 3, 1.2, -4)[0], 0);
    // The mirrored points and the one with x and y swapped must stay lit, which tells apart a
    // shadow whose axes are flipped or exchanged.
    for (const auto& [x, y] : {std::pair(-3.0, 1.2), {3.0, -1.2}, {-3.0, -1.2}, {1.2, 3.0}})
        EXPECT_EQ(seenAt(other, x, y, -4), seenAt(lit, x, y, -4)) << x << ", " << y;

    // What shows the background alone is covered by the shadow.
    environment.background.color = {100, 100, 100};
    const AR_Surroundings grey(environment);
    shader->useBackgroundColor = true;
    // dark was prepared while the ball was in the middle, so the floor is in shadow at (0, 0) and
    // lit at (3, 0), beyond the edge at 2.07.
    const AR_Look floor(object, dark, grey);
    const AR_Rgba in = floor.at({.point = {0, 0, -4}, .normal = {0, 0, 1}, .eye = {0, 0, 1}}),
                  out = floor.at({.point = {3, 0, -4}, .normal = {0, 0, 1}, .eye = {0, 0, 1}});
    EXPECT_NEAR(in[0], 0, 1e-3);
    EXPECT_NEAR(in[1], 20, 1e-3);
    // Coverage is what the shadow takes away on average: of red, green and blue only 0.2 of the
    // green remains, so 0.2 / 3 passes. Out of the shadow nothing is covered.
    EXPECT_NEAR(in[3], 1 - 0.2 / 3, 1e-4);
    EXPECT_NEAR(out[0], 100, 1e-3);
    EXPECT_NEAR(out[3], 0, 1e-4);
}

TEST_F(Looks, CanBeLeftOutForPlainerPictures) {
    shader->shading.model = AR_ShadingModel::Lightsource;
    shader->glowIntensity = 1;
    const AR_Surroundings surroundings(environment);
    const AR_Rgba behind{1, 2, 3, 0.5F};
    const auto seen = [&] { return AR_Look(object, {}, surroundings, true).at({}, behind); };
    EXPECT_EQ(seen()[0], 100);
    shader->hideGlowSource = true;
    // What lies behind comes back unchanged, with its coverage of 0.5 too.
    EXPECT_EQ(seen(), behind);
    // The plain colour is that of the shader without any lights, and opaque though the glow source
    // is hidden here.
    EXPECT_EQ(AR_plain_color(object), (AR_Rgba{100, 100, 100, 1}));
    // Channels are the normal's coordinates times 255, as 0.8 * 255 = 204. A negative one becomes
    // 0, or with the flag set counts by its size: 0.6 * 255 = 153.
    EXPECT_EQ(AR_normal_color({-0.6, 0.8, 0}, false), (AR_Rgba{0, 204, 0, 1}));
    EXPECT_EQ(AR_normal_color({-0.6, 0.8, 0}, true), (AR_Rgba{153, 204, 0, 1}));
}

/// In a mirrored place, and twice as large there.
TEST_F(Looks, OfSurfacesGoByTheirCurvatureAndTheirLengths) {
    qxLinear::AffineMatrix place;
    // The minus in x alone mirrors the place, and all lengths double, so the ball of radius 2 has
    // radius 4 in the world.
    place[0][0] = -2, place[1][1] = 2, place[2][2] = 2;
    const auto ball = face_tests::makeSphere(2);
    const auto bendFrom = [&](const Point& eye) {
        const std::optional<AR_ShadedPoint> at =
            AR_SurfacePoints(*ball, place, object).at(0.3F, 0.4F, 0.01F, 0.01F, eye);
        EXPECT_NEAR(Vector(at->point).length(), 4, 1e-6);
        EXPECT_GE(dot(at->normal, at->eye), 0);
        EXPECT_NEAR(at->curvatures[1], at->curvatures[0], 1e-3);
        return at->curvatures[0];
    };
    const double bend = bendFrom({});
    // Curvature is one over the radius in the world, 1 / 4. It is the same in both directions on a
    // ball.
    EXPECT_NEAR(std::abs(bend), 0.25, 1e-3);
    // The first eye is inside the ball and this one outside. The normal turns to the eye, but the
    // sign of the curvature must not turn with it; only the object's own setting flips it.
    EXPECT_EQ(bendFrom({50, 0, 0}), bend) << "it doesn't go by where one looks from";
    object.turned = true;
    EXPECT_EQ(bendFrom({}), -bend);

    // It grows steeper along v, as a parabola does.
    const auto slope = face_tests::makeSheet(12, 4, [](double, double y) { return y * y / 2; });
    // The length of the parabola z = y * y / 2 from 0 to y, the integral of sqrt(1 + t * t).
    const auto lengthTo = [](double y) { return (y * std::hypot(1, y) + std::asinh(y)) / 2; };
    shader->shading.model = AR_ShadingModel::Lightsource;
    shader->color.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    AR_TextureInfo& ramp = *shader->color.texture.get();
    ramp.uRepeat = ramp.vRepeat = 1;
    ramp.data.as<AR_RampTexture>()->entries = {{0, {0, 0, 0}, 0}, {1, {200, 0, 0}, 1}};
    for (const bool isEven : {false, true}) {
        // With chordLength the ramp goes by the share of the length along the surface, otherwise
        // by v itself.
        ramp.chordLength = isEven;
        const AR_SurfacePoints points(*slope, place, object);
        for (const float v : {0.2F, 0.5F, 0.8F}) {
            // The sheet is 4 long in y, so v = 0.5 is y = 2. The length up to there is 2.96 of
            // 9.29, a share of 0.32, and red is about 64 where v alone gives 100. The doubled
            // place doesn't alter the share.
            const double y = 4 * double{v}, share = isEven ? lengthTo(y) / lengthTo(4) : double{v};
            EXPECT_NEAR(colorAt(*points.at(0.3F, v, 0.001F, 0.001F, {0, 0, 50}))[0], 200 * share, 1.5) << v;
        }
    }
}

TEST_F(Looks, AreLitByAnImageAsByAmbientLight) {
    shader->shading.model = AR_ShadingModel::Lambert;
    const std::string& lit = plainImage(200, 100, 50);
    for (const Vector& way : {Vector(0, 0, 1), Vector(1, 0, 0), Vector(0, -1, 0)}) {
        const AR_Rgba color = colorAt({.normal = way, .eye = way}, {}, lit);
        // The image's colour as a share of 255 times the surface's 100, about 78.4 of red,
        // whichever way the surface faces.
        EXPECT_NEAR(color[0], 100 * 200 / 255.0, 0.5);
        EXPECT_NEAR(color[2], 100 * 50 / 255.0, 0.5);
    }
    environment.imageLighting.exposure = 1;
    // One step of exposure doubles the light.
    EXPECT_NEAR(fromAbove({}, lit)[0], 2 * 100 * 200 / 255.0, 1);
    // An image that can't be read must not spoil the look, which still comes out opaque.
    EXPECT_EQ(fromAbove({}, "/nowhere/at all")[3], 1);
    shader->reflectBackground = false;
    // There are no lamps in this test, so a shader that ignores the surroundings is black.
    EXPECT_EQ(fromAbove({}, lit)[0], 0);
}

TEST_F(Looks, VanishInFog) {
    AR_Fog& fog = environment.fog;
    fog.depth = {10, 10, 10};
    const auto passes = [&](const Point& from, const Point& eye) {
        // The point seen is black, so the red that arrives is the fog's, and divided by 255 it is
        // the fog's share. The fog is prepared on each call and thus follows the changes below.
        return AR_PreparedFog(fog).seenThrough({0, 0, 0, 1}, from, eye)[0] / 255;
    };
    // The share of fog over 10 units at a depth of 10.
    const double seen = 1 - std::exp(-1);
    // The fog has no type yet, so it does nothing.
    EXPECT_EQ(passes({}, {10, 0, 0}), 0);
    fog.type = 1;
    EXPECT_NEAR(passes({}, {10, 0, 0}), seen, 1e-4);
    fog.type = 2, fog.maxAltitude = 5;
    EXPECT_NEAR(passes({0, 0, 2}, {10, 0, 2}), seen, 1e-3) << "along a layer";
    // Nearly level is the delicate case, as the difference in height is tiny but not zero. It must
    // agree with the level view.
    EXPECT_NEAR(passes({0, 0, 2.0001}, {10, 0, 2}), seen, 1e-3);
    // Of the 10 units passed straight up through the layer's top, 5 count as fog.
    EXPECT_NEAR(passes({0, 0, -5}, {0, 0, 5}), 1 - std::exp(-0.5), 1e-3);
    EXPECT_EQ(passes({0, 0, 7}, {10, 0, 7}), 0);
    // The limits are given in the wrong order on purpose and count as 5 to 20.
    fog.type = 3, fog.min = 20, fog.max = 5;
    // From 15 away, the 10 units beyond the nearer limit are fog. From 50 away it is the whole 15
    // between the limits, hence the 1.5 in the next check.
    EXPECT_NEAR(passes({}, {15, 0, 0}), seen, 1e-4);
    EXPECT_NEAR(passes({}, {50, 0, 0}), 1 - std::exp(-1.5), 1e-4);
    // Putting the limits in order is done on a copy, and the settings keep what was entered.
    EXPECT_EQ(fog.min, 20) << "the user's";
}

TEST_F(Looks, HaveABackgroundWithMattesBeforeIt) {
    environment.background.color = {10, 20, 30};
    const AR_OwnedTexture matte(Ir_CreateTexture("Ramp")), cut(Ir_CreateTexture("Ramp"));
    for (const AR_OwnedTexture* each : {&matte, &cut}) (*each)->uRepeat = (*each)->vRepeat = 1;
    // A ramp with one entry has that colour everywhere, here opaque red, and green in the next
    // line.
    matte->data.as<AR_RampTexture>()->entries = {{0, {200, 0, 0}, 1}};
    cut->data.as<AR_RampTexture>()->entries = {{0, {0, 100, 0}, 1}};
    // The green one covers only the first half of the picture in u and isn't repeated beyond it.
    cut->uCoverage = 0.5F, cut->uWrap = false;
    // The green plane is listed first but has the higher order, so it is seen before the red one:
    // at u = 0.25 green hides red, and at 0.75, where green ends, red shows.
    const AR_MattePlane planes[] = {{.texture = cut.get(), .order = 2}, {.texture = matte.get(), .order = 1}};
    const AR_Surroundings plain(environment), covered(environment, {}, planes);
    const Vector ahead(0, 1, 0);
    EXPECT_EQ(plain.behind(0.25F, 0.5F, ahead)[1], 20);
    EXPECT_EQ(covered.behind(0.25F, 0.5F, ahead)[1], 100);
    EXPECT_EQ(covered.behind(0.75F, 0.5F, ahead)[0], 200);

    EXPECT_FALSE(AR_has_photo_effects(environment));
    // A single step off white in one channel is enough to count as a filter.
    environment.filter = {255, 255, 254};
    EXPECT_TRUE(AR_has_photo_effects(environment));
}

}  // namespace
