// What arrives of lights.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "../scene/scene.h"
#include "render/lights/depth_map.h"
#include "render/lights/lamps.h"
#include "render/lights/long_lights.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "shading/environment.h"
#include "shading/lights.h"
#include "shading/textures/textures.h"

namespace {

using qxLinear::Point, qxLinear::Vector;

constexpr AR_LightType kTypes[] = {AR_LightType::Point,   AR_LightType::Spot, AR_LightType::Directional,
                                   AR_LightType::Ambient, AR_LightType::Area, AR_LightType::Linear,
                                   AR_LightType::Volume};

/// Lights that stand in the origin and shine down.
class Lamps : public scene_test::Scene {
 protected:
    // The light stands in the origin, looks along -z and has its up along y, so x is to its right.
    // Tests place their surfaces by these axes.
    static AR_LightLook& make(AR_LightType type) {
        AR_LightLook& look = *make_light(type, 0, 0, 0)->look;
        look.intensity = 1;
        moveHandle(DAG_get_light_handles(look.light->node).view, {0, 0, -1});
        moveHandle(DAG_get_light_handles(look.light->node).up, {0, 1, 0});
        return look;
    }
    // Only the translation is replaced; the rest of the node's transform is read first and written
    // back.
    static void moveHandle(Dag_node* node, const Point& to) {
        DagTransform transform = DAG_transform_get(node);
        for (int i = 0; i < 3; ++i) transform.translation[i] = to[i];
        DAG_transform_set(node, transform);
    }
    // Prepares the light anew for every question, so changed settings count at once. A light that
    // is hidden or off may give no lamp, which is answered with an empty shine, dark in every
    // check.
    static AR_Shine shineOf(const AR_LightLook& look, const AR_LitPlace& place) {
        const auto lamp = AR_prepare(*look.light, nullptr);
        return lamp ? lamp->shine(place) : AR_Shine();
    }
    /// The green light on a plate below that looks up.
    static double litBelow(const AR_LightLook& look, const Point& at) {
        const AR_Shine shine = shineOf(look, {.point = at, .normal = {0, 0, 1}, .eye = {0, 0, 1}});
        return shine.color[1] * shine.diffuse;
    }
};

TEST_F(Lamps, FadeWithDistanceAndSlant) {
    AR_LightLook& point = make(AR_LightType::Point);
    point.color = {10, 200, 0};
    point.decay = 2;
    // Within one unit nothing fades; by the inverse square alone this would be 800.
    EXPECT_NEAR(litBelow(point, {0, 0, -0.5}), 200, 1e-3) << "the nearest unit is free";
    EXPECT_NEAR(litBelow(point, {0, 0, -2}), 50, 1e-3);
    // The distance is 5, which leaves 200 / 25 = 8, and the slant has a cosine of 4 / 5, so 6.4
    // arrives.
    EXPECT_NEAR(litBelow(point, {0, 3, -4}), 200 / 25.0 * 0.8, 1e-3);
    EXPECT_EQ(litBelow(point, {0, 0, 1}), 0) << "from behind";
    // The same place behind the surface, but a translucent one is told of the light instead of
    // being left dark.
    EXPECT_EQ(shineOf(point, {.point = {0, 0, 1}, .normal = {0, 0, 1}, .translucence = 1}).kind,
              AR_Shine::Kind::Behind);

    AR_LightLook& sun = make(AR_LightType::Directional);
    // A directional light has no distance, so a place a million units away gets all of it.
    EXPECT_NEAR(litBelow(sun, {1e6, 5, 7}), 255, 1e-3);
    // The parent of the light's node is hidden, which must be enough to put out the light, and
    // showing it again brings the light back.
    DAG_set_disp_invisible(DAG_get_parent(sun.light->node), true);
    EXPECT_EQ(litBelow(sun, {}), 0);
    DAG_set_disp_invisible(DAG_get_parent(sun.light->node), false);
    EXPECT_GT(litBelow(sun, {}), 0);
    sun.isOn = false;
    EXPECT_EQ(litBelow(sun, {}), 0);

    AR_LightLook& ambient = make(AR_LightType::Ambient);
    // Above the light and facing up, so an ordinary lamp would give it nothing.
    const AR_LitPlace turnedAway{.point = {0, 0, 3}, .normal = {0, 0, 1}};
    EXPECT_NEAR(shineOf(ambient, turnedAway).color[0], 255, 1e-3);
    // A shade of 0.25 already takes half of the light from a surface turned away, and a shade of 1
    // takes all of it.
    ambient.ambientShade = 0.25F;
    EXPECT_NEAR(shineOf(ambient, turnedAway).color[0], 127.5, 1e-3);
    ambient.ambientShade = 1;
    EXPECT_FALSE(shineOf(ambient, turnedAway));
}

TEST_F(Lamps, StandWhereTheirNodesDoInTheLightOfTheirScene) {
    AR_LightLook& point = make(AR_LightType::Point);
    // The parent is moved, not the light itself, so the lamp has to use the place in the world.
    moveHandle(DAG_get_parent(point.light->node), {5, 0, 0});
    AR_EnvironmentInfo environment;
    environment.intensity = 2;
    environment.lightColor = {255, 51, 0};
    // The place is 2 away, which halves the light, and the environment's intensity of 2 makes up
    // for it. White times the environment's colour then leaves exactly that colour. The way points
    // from the surface to the light, which is along -x.
    const AR_Shine shine = AR_prepare(*point.light, &environment)->shine({.point = {7, 0, 0}});
    EXPECT_EQ(shine.color, (std::array<float, 3>{255, 51, 0})) << "halved by the distance, twice as strong";
    EXPECT_NEAR(shine.way[0], -1, 1e-9);
}

TEST_F(Lamps, OfSpotsEndAtTheirCone) {
    AR_LightLook& spot = make(AR_LightType::Spot);
    spot.decay = 0;
    // All places are 3 units away and decay is 0, so the colour depends on the angle alone.
    const auto at = [&](double degrees) {
        const double angle = qxLinear::toRadians(degrees);
        return shineOf(spot, {.point = {3 * std::sin(angle), 0, -3 * std::cos(angle)}}).color[0];
    };
    // A half of 0 stands for a hard edge, where no angle has half of the light.
    struct Case {
        float spread, penumbra;
        double full, half, none;  // degrees from the axis
    };
    // The light fades evenly with the cosine, not with the angle, so the half lies where the
    // cosine is the mean of those at both ends.
    const auto between = [](double a, double b) {  // half of the way by the cosine
        const double mean = (std::cos(qxLinear::toRadians(a)) + std::cos(qxLinear::toRadians(b))) / 2;
        return qxLinear::toDegrees(std::acos(mean));
    };
    // A spread of 40 is 20 degrees to each side. A penumbra of -1 fades inwards from 19 to 20, one
    // of 5 outwards from 20 to 25, and 0 ends sharply at 20.
    for (const Case& c : {Case{40, -1, 18.9, between(19, 20), 20.1}, Case{40, 5, 19.9, between(20, 25), 25.1},
                          Case{40, 0, 19.99, 0, 20.01}}) {
        spot.spot.spread = c.spread, spot.spot.penumbra = c.penumbra;
        EXPECT_NEAR(at(c.full), 255, 0.01);
        if (c.half > 0) {
            EXPECT_NEAR(at(c.half), 127.5, 0.1);
        }
        EXPECT_EQ(at(c.none), 0);
    }
    // The last case left a hard edge at 20 degrees, so at 10 only the dropoff weakens the light,
    // by the eighth power of the cosine.
    spot.spot.dropoff = 8;
    EXPECT_NEAR(at(10), 255 * std::pow(std::cos(qxLinear::toRadians(10.0)), 8), 0.01);
}

TEST_F(Lamps, ThrowPicturesAsOneSeesThemFromTheLight) {
    AR_LightLook& spot = make(AR_LightType::Spot);
    spot.spot.spread = 90, spot.spot.penumbra = 0, spot.decay = 0;
    spot.color.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    AR_TextureInfo& slide = *spot.color.texture.get();
    slide.uRepeat = slide.vRepeat = 1;
    slide.data.as<AR_RampTexture>()->entries = {{0, {0, 0, 0}, 0}, {1, {200, 0, 0}, 1}};
    // Upright: brighter towards where the light has its up.
    EXPECT_NEAR(shineOf(spot, {.point = {0, 0, -1}}).color[0], 100, 0.5);
    EXPECT_NEAR(shineOf(spot, {.point = {0, 0.5, -1}}).color[0], 150, 0.5);
    // Turned by 90 degrees, the ramp brightens to the right as seen from the light, so x = 0.5 is
    // at 0.75 again and a mirrored picture would give 50.
    slide.rotate = 90;  // now u counts
    const float right = shineOf(spot, {.point = {0.5, 0, -1}}).color[0];
    EXPECT_NEAR(right, 150, 0.5);
}

// Checks the lights of lines and areas against plain sums over many small pieces. The seed is
// fixed, so a failing trial comes back in the next run.
TEST(LongLights, GiveWhatManySmallOnesDo) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> any(-2, 2);
    const auto anywhere = [&] { return Vector(any(random), any(random), any(random)); };
    for (int trial = 0; trial < 200; ++trial) {
        Vector normal = anywhere();
        normal.normalize();
        // The power of ten stretches the line by anything from a hundredth to a hundred, to try
        // very short and very long ones.
        const Vector start = anywhere(), along = anywhere() * std::pow(10, any(random)), side = anywhere();
        constexpr int kSteps = 20000;
        for (int decay = 0; decay <= 3; ++decay) {
            double sum = 0;
            for (int i = 0; i < kSteps; ++i) {
                const Vector r = start + along * ((i + 0.5) / kSteps);
                // The sum runs over the middles of the steps. One power of the length turns the
                // dot product into a cosine and the others are the decay; the + 1 keeps it finite
                // where the line passes through the place. Dividing by the steps gives a mean, so
                // the line's length does not count.
                sum += std::max(0.0, dot(normal, r)) * std::pow(r.length2() + 1, -(decay + 1) / 2.0);
            }
            ASSERT_NEAR(AR_light_of_line(normal, start, along, decay), sum / kSteps, 1e-5)
                << trial << ", decay " << decay;
        }
        // An area takes 1500 * 1500 pieces, so only every twentieth trial tries one.
        if (trial % 20) continue;
        const Vector across = cross(along, side);
        // How far the plane of the area is from the place. Close to it the pieces would be too
        // coarse. The negated comparison also skips the NAN that comes when both sides are
        // parallel.
        const double height = std::abs(dot(across, start)) / across.length();
        if (!(height > 0.2)) continue;
        constexpr int kSide = 1500;
        double sum = 0;
        // Sides longer than 5 are shortened, so that the pieces stay small enough for the sum to
        // be exact.
        const double spread = along.length() > 5 ? 5 / along.length() : 1;
        const Vector width = along * spread;
        for (int i = 0; i < kSide; ++i)
            for (int j = 0; j < kSide; ++j) {
                const Vector r = start + width * ((i + 0.5) / kSide) + side * ((j + 0.5) / kSide);
                const double r2 = r.length2();
                // Both cosines over the squared distance, with r2 * r2 taking in the lengths of
                // both r. The length of across is the area of the unshortened sides, so spread
                // scales it to the part that is summed.
                sum += std::max(0.0, dot(normal, r)) * std::abs(dot(r, across)) * spread / (r2 * r2);
            }
        EXPECT_NEAR(AR_light_of_area(normal, {start, start + width, start + width + side, start + side}),
                    sum / kSide / kSide, 2e-4)
            << trial;
    }
}

/// The view, the surface and the lights' sizes change by little, and so does the light.
TEST_F(Lamps, OfLongLightsNeverJump) {
    for (const AR_LightType type : {AR_LightType::Area, AR_LightType::Linear}) {
        AR_LightLook& look = make(type);
        const auto lamp = AR_prepare(*look.light, nullptr);
        float before = -1;
        // The surface makes a full turn in steps of a quarter degree, and no step may change the
        // light by more than 3, also where the light passes its horizon.
        for (double degrees = 0; degrees <= 360; degrees += 0.25) {
            const double angle = qxLinear::toRadians(degrees);
            const Vector normal(std::sin(angle), 0, std::cos(angle));
            const AR_Shine shine = lamp->shine({.point = {0.5, 0.5, -1}, .normal = normal, .eye = normal});
            const float lit = shine.color[0] * shine.diffuse;
            if (before >= 0) {
                ASSERT_NEAR(lit, before, 3) << degrees;
            }
            before = lit;
        }
    }
    // A line whose ends coincide is the measure here. Ever shorter lines must come close to it,
    // without a jump where the length gets too small to divide by.
    AR_LightLook& line = make(AR_LightType::Linear);
    line.otherEnd = {0, 0, 0};
    const double asPoint = litBelow(line, {0, 0, -2});
    for (const float length : {1e-6F, 1e-4F, 3e-4F, 1e-3F}) {
        line.otherEnd = {length, 0, 0};
        EXPECT_NEAR(litBelow(line, {0, 0, -2}), asPoint, 0.01) << length;
    }
}

TEST_F(Lamps, OfVolumesLightTheirShape) {
    AR_LightLook& look = make(AR_LightType::Volume);
    AR_VolumeLight& volume = look.volume;
    volume.directionality = 0;
    const auto at = [&](const Point& p) { return shineOf(look, {.point = p}).color[0]; };
    // The light fades evenly from the middle to the rim, so half of the radius leaves half.
    EXPECT_NEAR(at({}), 255, 1e-3);
    EXPECT_NEAR(at({0.5, 0, 0}), 127.5, 1e-3);
    // The distance from the middle is 1.13, more than the radius of 1.
    EXPECT_EQ(at({0.8, 0.8, 0}), 0) << "in the box, not in the ball";
    volume.dropoff = -1;
    EXPECT_NEAR(at({}), 255, 1e-3) << "a ball has no rim";
    // A decay of -1 turns the fading round: the light grows with the distance, to 0.75 of its
    // strength at 0.75.
    volume.decay = -1;
    EXPECT_NEAR(at({0.75, 0, 0}), 255 * 0.75, 1e-3) << "it grows";
    volume.decay = 0;

    struct Case {
        int shape;
        Point in, out;
    };
    // Each pair has a place just inside and one outside. Shape 0 holds the corner (0.9, 0.9, 0.9),
    // which a ball would not. Shape 2 is round about y, so x = z = 0.8 is 1.13 from its axis and
    // outside. Shape 3 widens with y: z = 0.8 is inside at a height of 0.9 but not at 0.1.
    for (const Case& c : {Case{0, {0.9, 0.9, 0.9}, {1.1, 0, 0}}, Case{2, {0.3, 0.9, 0.3}, {0.8, 0, 0.8}},
                          Case{3, {0, 0.5, 0.5}, {0, -0.5, 0}}, Case{3, {0, 0.9, 0.8}, {0, 0.1, 0.8}},
                          Case{4, {0.5, 0.4, 0}, {0.95, 0.4, 0}}}) {
        volume.shape = c.shape;
        EXPECT_GT(at(c.in), 0) << c.shape;
        EXPECT_EQ(at(c.out), 0) << c.shape;
    }
    // Half a turn leaves only one side of the shape lit. Both places differ in nothing but the
    // sign of x.
    volume.shape = 2, volume.arc = 180;
    EXPECT_GT(at({0.4, 0, 0.1}), 0);
    EXPECT_EQ(at({-0.4, 0, 0.1}), 0) << "outside of the arc";
}

// Emitters and lamps must agree about the shape of a light: each beam drawn ends on a surface that
// the lamp also lights.
TEST_F(Lamps, GiveOffBeamsWhereTheyShine) {
    std::mt19937 random(7);
    const AR_Random draw = [&] { return std::uniform_real_distribution<double>(0, 1)(random); };
    for (const AR_LightType type : kTypes) {
        AR_LightLook& look = make(type);
        look.volume.shape = 2;
        const AR_Emitter emitter(*look.light);
        const auto lamp = AR_prepare(*look.light, nullptr);
        for (int i = 0; i < 200; ++i) {
            const std::optional<AR_Beam> beam = emitter.draw(draw);
            ASSERT_TRUE(beam);
            ASSERT_NEAR(beam->way.length(), 1, 1e-9) << int(type);
            // Whoever is hit by it sees the light there.
            const Point hit = type == AR_LightType::Volume ? beam->from : beam->from + beam->way * 0.1;
            ASSERT_TRUE(lamp->shine({.point = hit, .normal = -beam->way})) << int(type);
        }
    }
    AR_LightLook& point = make(AR_LightType::Point);
    point.emission.particlesPerSecond.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    AR_TextureInfo& map = *point.emission.particlesPerSecond.texture.get();
    // A gain of zero wipes out the ramp, and the offset leaves an alpha of 0.25 everywhere.
    map.gain.value = {0, 0, 0, 0}, map.offset.value = {0, 0, 0, 0.25F};
    const AR_Emitter emitter(*point.light);
    int count = 0;
    for (int i = 0; i < 10000; ++i) count += emitter.draw(draw).has_value();
    // A quarter of 10000 draws gives a beam. The count scatters by about 43, the root of 10000 *
    // 0.25 * 0.75, so 200 leaves ample room.
    EXPECT_NEAR(count, 2500, 200);
}

TEST_F(Lamps, GiveColoursForAnythingThatIsAsked) {
    for (const AR_LightType type : kTypes)
        for (const bool isFlat : {false, true}) {
            AR_LightLook& look = make(type);
            look.decay = 3;
            if (isFlat) {
                DagTransform transform = DAG_transform_get(look.light->node);
                // A scale of zero gives a transform that cannot be inverted. Having no lamp then
                // is as good an answer as finite numbers.
                for (double& scale : transform.scale) scale = 0;
                DAG_transform_set(look.light->node, transform);
            }
            const auto lamp = AR_prepare(*look.light, nullptr);
            if (!lamp) continue;
            // The places are the light itself, one so near that its squared distance underflows to
            // 0, an ordinary one, and one whose squared distance is beyond a float. The zero
            // normal cannot be given unit length.
            for (const Point& at : {Point(), Point(1e-200, 0, 0), Point(1, 0, 0), Point(1e30, 0, 0)})
                for (const Vector& normal : {Vector(), Vector(1, 0, 0), Vector(0, 0, 1)}) {
                    const AR_Shine shine = lamp->shine({.point = at, .normal = normal, .eye = normal});
                    // Adding the parts up is enough, since a NAN or an infinity in one of them
                    // makes the sum not finite.
                    const float all = shine.color[0] * shine.diffuse + shine.cosine +
                                      static_cast<float>(shine.way[0] + shine.way[1] + shine.way[2]);
                    EXPECT_TRUE(std::isfinite(all)) << int(type) << " at " << at[0];
                }
        }
}

TEST(DepthMaps, ShadeWhatLiesBehind) {
    constexpr int kSide = 32;
    std::vector<float> depths(kSide * kSide, 100);
    // The left half of every row has something at a depth of 5, and the right half has nothing
    // nearer than 100.
    for (int j = 0; j < kSide; ++j) std::fill_n(depths.begin() + j * kSide, kSide / 2, 5);
    const AR_DepthMap map{.width = kSide, .height = kSide, .depths = depths, .maxBias = 0};
    const auto shadeAt = [&](double x, double distance) {
        return AR_shade_from(map, x, 0, distance).shadowed;
    };
    EXPECT_EQ(shadeAt(-0.5, 4), 0) << "before it";
    EXPECT_EQ(shadeAt(-0.5, 10), 1);
    EXPECT_EQ(shadeAt(0.5, 10), 0) << "beside it";
    // Walks over the edge in small steps. The shade may only fall, by less than 0.15 at a time,
    // from nearly full to exactly none at the end.
    double before = 1;
    for (double x = -0.3; x <= 0.3; x += 0.01) {
        const double shade = shadeAt(x, 10);
        EXPECT_LE(shade, before + 1e-9);
        EXPECT_GT(shade, before - 0.15) << "the edge is soft";
        before = shade;
    }
    EXPECT_EQ(before, 0);
    // The last argument makes the shadow deepen with the way into it. The place is 2.05 behind the
    // depth of 5, and 0.5 fits 2 / 4, so nearly all of that way counts.
    const AR_Shade inside = AR_shade_from(map, -0.5, 0, 7.05, 4);
    EXPECT_NEAR(inside.shadowed, 0.5, 1e-6);
    EXPECT_NEAR(inside.depth, 0.5, 1e-6);
    // Neither number can be turned into a pixel of the map, and such places count as lit.
    for (const double no : {1e300, double(NAN)}) EXPECT_EQ(AR_shade_from(map, no, no, 10).shadowed, 0);
}

}  // namespace
