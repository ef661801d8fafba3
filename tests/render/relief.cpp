// Surfaces as a renderer shows them: moved by maps of heights and by lights.
#include "render/meshes/relief.h"

#include <map>
#include <numbers>
#include <numeric>

#include "../nurbs/bodies.h"
#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "geometry/meshes/branch_polygons.h"
#include "geometry/meshes/meshes.h"
#include "meshes/places.h"
#include "meshes/polyset.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "render/meshes/bodies.h"
#include "render/meshes/lengths.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "shading/assignment.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "shading/render_options.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

namespace {

using qxGeom::CompactMesh;
using qxLinear::Point, qxLinear::Vector;
using std::numbers::pi;

Point at(const CompactMesh& mesh, int32_t vertex) {
    return Point(mesh.vertices[size_t(vertex)].data());
}
// Adds up the signed tetrahedra between the origin and each triangle. For a closed mesh the
// origin's place doesn't matter, and one turned inside out gives a negative volume. The triangle
// (1, 0, 0), (0, 1, 0), (0, 0, 1) adds 1 / 6.
double volumeOf(const CompactMesh& mesh) {
    double sum = 0;
    for (const auto& t : mesh.triangles)
        sum += dot(Vector(at(mesh, t[0])), cross(Vector(at(mesh, t[1])), Vector(at(mesh, t[2]))));
    return sum / 6;
}
/// Sides that have no neighbour on the other way round.
int openSides(const CompactMesh& mesh) {
    // Goes by places, not by the numbers of vertices, so meshes with doubled vertices along a
    // seam, or two meshes put together, still count as closed.
    const qxGeom::MeshPlaces places(mesh);
    std::map<std::pair<int, int>, int> sides;
    for (const auto& triangle : mesh.triangles) {
        const auto t = places.corners(triangle);
        for (size_t i = 0; i < 3; ++i) {
            const int a = t[i], b = t[(i + 1) % 3];
            // Both directions of a side share one key and cancel each other: 0 means as many one
            // way as the other. A side with both ends at one place has no other way round and
            // counts as open.
            sides[std::minmax(a, b)] += a < b ? 1 : -1;
        }
    }
    return int(std::ranges::count_if(sides, [](const auto& side) { return side.second != 0; }));
}
/// Triangles whose normals point against those of their corners.
int turnedOver(const CompactMesh& mesh) {
    int count = 0;
    for (const auto& t : mesh.triangles) {
        const Vector up = cross(at(mesh, t[1]) - at(mesh, t[0]), at(mesh, t[2]) - at(mesh, t[0]));
        const auto meets = [&](int32_t corner) {
            return dot(up, Vector(mesh.normals[size_t(corner)].data())) > 0;
        };
        // A triangle counts if all three corners disagree with it, as one or two may do so at a
        // sharp bend. Up is twice the area long; for slivers next to nothing its direction is mere
        // rounding, so they are left out.
        count += up.length2() > 1e-20 && !meets(t[0]) && !meets(t[1]) && !meets(t[2]);
    }
    return count;
}

class Reliefs : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        Ir_get_default_shader();
        shader = Ir_new_shader(nullptr);
        Ir_new_shader_entry(shader);
    }
    // Puts the node into the world with the shared shader on it. The fine chords keep the volume
    // of a round body close to the formulas the tests compare it with.
    Dag_node* wear(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        AR_ObjectInfo* looks = DAG_get_render_info(node, true);
        looks->shaders.front().show(shader);
        looks->subdivision.chordDivisions = 60;
        return node;
    }
    Dag_node* ball(double radius) {
        return wear(DAG_new_surface_node(face_tests::makeSphere(radius).release()));
    }
    /// 10 by 10 by 2, with a hole of radius 2.
    Dag_node* slab() {
        const auto top = face_tests::makePlane(6),
                   bottom = face_tests::makeSheet(6, 10, [](double, double) { return -2.0; });
        return wear(
            DAG_new_shell_node(face_tests::makeSlab(*top, *bottom, 2, {{5, 5, 2}}).release(), "slab"));
    }
    /// As high everywhere; in space by a fifth of the unit, on surfaces by a tenth of the body's length.
    AR_TextureInfo& mapWith(const char* kind, float white) {
        // Replaces the map of the shader, so a reference from an earlier call is no longer valid
        // and the bodies that wear the shader all change. With a gain of 0 the pattern drops out
        // and the offset alone is the height; the kind then matters for being in space or on the
        // surface.
        shader->displacement.texture = AR_OwnedTexture(Ir_CreateTexture(kind));
        AR_TextureInfo& map = *shader->displacement.texture.get();
        map.gain.value = {0, 0, 0, 0};
        map.offset.value = {0, 0, 0, white};
        return map;
    }
    // Gives nullptr if no polygons come about, which the tests for heights without an end rely on.
    // The mesh belongs to the node that was made.
    static const CompactMesh* render(Dag_node* node) {
        const Dag_node* made =
            MO_make_polygons(node, {.by = PolygonTask::By::Renderer, .asMeshes = true, .isRendered = true});
        return made ? &DAG_get_mesh(made)->mesh : nullptr;
    }
    static void expectSound(const CompactMesh& mesh) {
        EXPECT_EQ(openSides(mesh), 0);
        EXPECT_EQ(turnedOver(mesh), 0);
    }

    // One for all bodies of a test: they wear it, and mapWith() changes its map.
    AR_ShaderInfo* shader = nullptr;
};

TEST_F(Reliefs, OfOneHeightAreOffsets) {
    mapWith("sMarble", 0.5F);
    const CompactMesh* round = render(ball(1));
    ASSERT_TRUE(round);
    // White 0.5 times a fifth is a height of 0.1, so the radius grows from 1 to 1.1.
    EXPECT_NEAR(volumeOf(*round), 4 / 3.0 * pi * std::pow(1.1, 3), 0.02);
    expectSound(*round);
    const CompactMesh* plate = render(slab());
    ASSERT_TRUE(plate);
    // Each face moves out by 0.1: 10 becomes 10.2, the thickness 2.2, and the hole shrinks from a
    // radius of 2 to 1.9.
    EXPECT_NEAR(volumeOf(*plate), (10.2 * 10.2 - pi * 1.9 * 1.9) * 2.2, 0.05);
    expectSound(*plate);

    mapWith("Checker", 0.5F);
    const CompactMesh* onSurface = render(ball(1));
    // The length of a body is the root of its area, here that of 4 pi or 3.545. A tenth of it
    // times 0.5 is a height of 0.177.
    const double height = 0.05 * std::sqrt(4 * pi);
    EXPECT_NEAR(volumeOf(*onSurface), 4 / 3.0 * pi * std::pow(1 + height, 3), 0.03);
}

TEST_F(Reliefs, AreAsHighOnStretchedMirroredAndTurnedBodies) {
    mapWith("sMarble", 0.5F);
    Dag_node* body = slab();
    DagTransform transform = DAG_transform_get(body);
    // The negative scale mirrors the body, and the turn and the shift come on top; neither of
    // these two may change the volume.
    transform.scale[0] = -3, transform.rotation[1] = 30, transform.translation[2] = 7;
    DAG_transform_set(body, transform);
    const auto worldVolume = [&] {
        const CompactMesh* mesh = render(body);
        // The mesh is in the body's own units, so the determinant brings its volume into the
        // world. Its sign is dropped, that of the mesh is kept: one turned inside out would still
        // show.
        return mesh ? volumeOf(*mesh) * std::abs(MO_true_global_affine(body, true).det3x3()) : 0;
    };
    // Without textures there is no relief, which gives the plain volume to start from. The option
    // is global and has to be on again for what follows.
    Render_opt.textures = false;
    EXPECT_NEAR(worldVolume(), 3 * (100 - pi * 4) * 2, 1);
    Render_opt.textures = true;
    // The hole is an ellipse now: its offset has about the length of its edge times the height less.
    const double a = 6, b = 2, around = pi * (3 * (a + b) - std::sqrt((3 * a + b) * (a + 3 * b)));
    EXPECT_NEAR(worldVolume(), (30.2 * 10.2 - (pi * a * b - around * 0.1 + pi * 0.01)) * 2.2, 0.5);

    Dag_node* inside = ball(1);
    DAG_set_surface_orientation(inside, true);
    // Heights go along the normals, which point inwards now: the radius shrinks to 0.9, and the
    // volume is negative.
    EXPECT_NEAR(volumeOf(*render(inside)), -4 / 3.0 * pi * std::pow(0.9, 3), 0.02);
}

TEST_F(Reliefs, AreThereForCameras) {
    mapWith("sMarble", 0.5F);
    const AR_Bodies bodies = AR_bodies(ball(1));
    ASSERT_EQ(bodies.all.size(), 1u);
    EXPECT_NEAR(volumeOf(*bodies.all[0].mesh), 4 / 3.0 * pi * std::pow(1.1, 3), 0.02);
}

/// Made without a relief they get it when they are rendered, and those that have it stay as they are.
TEST_F(Reliefs, MovePolygonsOnce) {
    mapWith("sMarble", 0.5F);
    // About 5.58. Moved twice, the radius would be 1.2 and the volume 7.24, far beyond the
    // tolerance.
    const double raised = 4 / 3.0 * pi * std::pow(1.1, 3);
    for (const bool asMeshes : {false, true})
        for (const bool isRendered : {false, true}) {
            Dag_node* made = MO_make_polygons(ball(1), {.by = PolygonTask::By::Steps,
                                                        .asMeshes = asMeshes,
                                                        .isRendered = isRendered,
                                                        .alongU = 20,
                                                        .alongV = 20});
            // It is the copy that is measured, so whether the polygons have been moved already
            // must survive the copying.
            Dag_node* copy = DAG_copy_node(made);
            DAG_insert_below(VO_getWorld(), copy);
            const AR_Bodies bodies = AR_bodies(copy);
            ASSERT_EQ(bodies.all.size(), 1u);
            EXPECT_NEAR(volumeOf(*bodies.all[0].mesh), raised, 0.05) << asMeshes << isRendered;
            expectSound(*bodies.all[0].mesh);
        }

    // One look has heights, the other has none: no slit opens between them.
    Dag_node* body = MO_make_polygons(ball(1), {.by = PolygonTask::By::Steps, .alongU = 20, .alongV = 20});
    // The first half of the polygons get a shader without a map, the rest keep theirs.
    std::vector<int> half(size_t(DAG_get_polyset(body)->numPolygons() / 2));
    std::iota(half.begin(), half.end(), 0);
    AR_ShaderInfo* plain = Ir_new_shader(nullptr);
    Ir_new_shader_entry(plain);
    ASSERT_TRUE(Ir_assign_polygon_shader(body, half, plain));
    const AR_Bodies bodies = AR_bodies(body);
    // One body for each look. Put together they must close, so the vertices along the border have
    // to end at the same places on both sides.
    ASSERT_EQ(bodies.all.size(), 2u);
    CompactMesh both = *bodies.all[0].mesh;
    meshAppend(both, *bodies.all[1].mesh);
    EXPECT_EQ(openSides(both), 0);
    // Half the ball has a radius of 1.1, half of 1: (5.58 + 4.19) / 2 = 4.88.
    EXPECT_NEAR(volumeOf(both), (raised + 4 / 3.0 * pi) / 2, 0.1);

    // A height that is no number must put the node on the list of failures.
    DAG_get_render_info(body, false)->shaders.front().shader()->displacement.texture->offset.value[3] = NAN;
    EXPECT_EQ(AR_bodies(body).failed, std::vector{body});
}

TEST_F(Reliefs, OfInstancesAreAsHighAsOthers) {
    mapWith("sMarble", 0.5F);
    Dag_node *all = make("all"), *group = make("group", all);
    Dag_node* body = DAG_new_surface_node(face_tests::makeSphere(1).release());
    DAG_insert_below(group, body);
    // Set by hand, as wear() would put the body right below the world and not into the group.
    DAG_get_render_info(body, true)->shaders.front().show(shader);
    Dag_node* instance = DAG_copy_empty_node(group, nullptr);
    DAG_insert_instance(group, instance);
    DagTransform transform = DAG_transform_get(instance);
    for (double& scale : transform.scale) scale = 3;
    DAG_transform_set(instance, transform);

    const AR_Bodies bodies = AR_bodies(all);
    ASSERT_EQ(bodies.all.size(), 2u);
    for (const AR_Body& each : bodies.all) {
        // The determinant is 1 for the group and 27 for the instance, the radius in the world 1.1
        // and 3.1. Divided by its cube, both volumes come to that of a unit ball, so the height is
        // 0.1 in the world and isn't scaled along.
        const double size = each.toWorld.det3x3(), radius = std::cbrt(size) + 0.1;
        EXPECT_NEAR(volumeOf(*each.mesh) * size / std::pow(radius, 3), 4 / 3.0 * pi, 0.03);
    }
    const Dag_node* made =
        MO_make_polygons(instance, {.by = PolygonTask::By::Renderer, .asMeshes = true, .isRendered = true});
    // In its own units, before the scale of 3, the ball has a radius of 3.1 / 3 = 1.033.
    EXPECT_NEAR(volumeOf(DAG_get_mesh(DAG_get_first_child(made))->mesh), 4 / 3.0 * pi * std::pow(3.1 / 3, 3),
                0.03);
}

/// What all instances show is made once, but for what goes by its place in the world.
TEST_F(Reliefs, OfInstancesGoByTheirPlaces) {
    AR_TextureInfo& map = mapWith("sMarble", 0);
    // Now the pattern itself makes the heights, and as it lies in space they change with the place
    // of the body.
    map.gain.value = {1, 1, 1, 1};
    Dag_node *all = make("all"), *group = make("group", all);
    Dag_node* body = DAG_new_surface_node(face_tests::makeSphere(1).release());
    DAG_insert_below(group, body);
    DAG_get_render_info(body, true)->shaders.front().show(shader);
    for (const double x : {0.3, 0.9}) {
        Dag_node* instance = DAG_copy_empty_node(group, nullptr);
        DAG_insert_instance(group, instance);
        DagTransform transform = DAG_transform_get(instance);
        // Shifts of 0.3 and 0.9 along y are no whole repeats of the marble, so the three balls lie
        // differently in it.
        transform.translation[0] = 5 * x, transform.translation[1] = x;
        DAG_transform_set(instance, transform);
    }
    // Bigger and without the shader: nothing on it goes by its place, so its twin can go on
    // sharing it.
    Dag_node* smooth = DAG_new_surface_node(face_tests::makeSphere(2).release());
    DAG_insert_below(all, smooth);
    Dag_node* twin = DAG_copy_empty_node(smooth, nullptr);
    DAG_insert_instance(smooth, twin);

    const AR_Bodies bodies = AR_bodies(all);
    const Dag_node* made =
        MO_make_polygons(all, {.by = PolygonTask::By::Renderer, .asMeshes = true, .isRendered = true});
    ASSERT_TRUE(made);
    std::vector<const Dag_node*> parts;
    for (const Dag_node* each = DAG_get_first_child(made); each; each = each->next) parts.push_back(each);
    // The group and its two instances, then the smooth ball and its twin.
    ASSERT_EQ(parts.size(), 5u);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_FALSE(DAG_is_instanced(parts[i]));
        const CompactMesh& mesh = DAG_get_mesh(DAG_get_first_child(parts[i]))->mesh;
        EXPECT_NEAR(volumeOf(mesh), volumeOf(*bodies.all[i].mesh), 1e-6) << i;
        // Compared with the next in turn; equal volumes would mean that a relief made for one
        // place was used at another.
        EXPECT_NE(volumeOf(mesh), volumeOf(*bodies.all[(i + 1) % 3].mesh));
    }
    // Both show one and the same body still, so it was made once.
    EXPECT_EQ(DAG_get_prev_instance(parts[4]), parts[3]);
}

TEST_F(Reliefs, ShareWhatTheirMapsNeed) {
    AR_SharedMaps maps;
    mapWith("sWood", 1);
    const AR_Relief one(ball(1), {}, maps), other(ball(2), {}, maps);
    // Two reliefs with the same map leave a single entry, so the second found what the first had
    // prepared.
    EXPECT_EQ(maps.size(), 1u);
    AR_TextureInfo& own = mapWith("file", 1);
    // An image for an object of a certain name makes the map depend on who wears it, so it must
    // not get into the shared maps.
    own.data.as<AR_FileTexture>()->objectImages.put("door", "/nowhere");
    maps.clear();
    const AR_Relief door(ball(1), {}, maps);
    EXPECT_TRUE(maps.empty()) << "each has its own";
}

TEST_F(Reliefs, WithRealPatternsStayClosed) {
    AR_TextureInfo& map = mapWith("Checker", 0);
    // Squares are 0.3 high or not at all, with steep steps between them. Turned triangles aren't
    // looked for here, just gaps.
    map.gain.value = {1, 1, 1, 0.3F};
    for (Dag_node* node : {ball(1), slab()}) {
        const CompactMesh* mesh = render(node);
        ASSERT_TRUE(mesh);
        EXPECT_EQ(openSides(*mesh), 0);
        // Enough triangles to show that the surface was split to follow the pattern.
        EXPECT_GT(mesh->triangles.size(), 2000u);
    }
}

TEST_F(Reliefs, OfLightsGoByThePlaceAlone) {
    Dag_node* body = slab();
    const double before = volumeOf(*render(body));
    // Above the middle of the hole, 4 over the top face, so the light pushes downwards and to the
    // sides.
    AR_LightInfo* light = make_light(AR_LightType::Point, 5, 5, 4);
    AR_LightLook& look = *light->look;
    look.warp = 1, look.intensity = 1, look.decay = 2, look.warpIntensity = 2, look.warpSteps = 2.5F;
    EXPECT_NEAR(volumeOf(*render(body)), before, 1e-9) << "not linked";
    IR_link_object_light(DAG_get_render_info(body, false), light);
    const CompactMesh* mesh = render(body);
    ASSERT_TRUE(mesh);
    EXPECT_EQ(openSides(*mesh), 0);
    // The bottom is at -2 without the light, so anything below that was moved.
    float lowest = 0;
    for (const auto& v : mesh->vertices) lowest = std::min(lowest, v[2]);
    EXPECT_LT(lowest, -2.02F) << "pushed away";
    const double pushed = volumeOf(*mesh);
    look.isOn = false;
    // Whether the light shines doesn't matter for its push; the link alone decides, as the next
    // two lines show.
    EXPECT_NEAR(volumeOf(*render(body)), pushed, 1e-9) << "in the dark, too";
    IR_unlink_object_light(DAG_get_render_info(body, false), light);
    EXPECT_NEAR(volumeOf(*render(body)), before, 1e-9);
}

/// Each is 2 long and lies along x, from (3, 3, 4) on.
TEST_F(Reliefs, OfLongLightsPushAwayFromTheirNearestPlace) {
    for (const AR_LightType type : {AR_LightType::Linear, AR_LightType::Area}) {
        AR_LightInfo* light = make_light(type, 3, 3, 4);
        // Without decay the strength is the same 2 and 24 below the light, so near and far can be
        // compared.
        light->look->decay = 0;
        const auto lamp = AR_prepare_force(*light, nullptr);
        // All three are between the ends at 3 and 5, so the nearest place of the light is straight
        // above and the way to it is (0, 0, 1).
        for (const double x : {3.2, 4.0, 4.9}) {
            const AR_Shine near = lamp->shine({.point = {x, 3, 2}}),
                           far = lamp->shine({.point = {x, 3, -20}});
            EXPECT_LT(distance(Point(near.way[0], near.way[1], near.way[2]), Point(0, 0, 1)), 1e-6) << x;
            EXPECT_NEAR(near.color[0], far.color[0], 1e-2) << "nothing decays";
        }
    }
}

TEST_F(Reliefs, GrowAlongTheSurfaceIfTheirMapsDo) {
    const auto ball = face_tests::makeSphere(3);
    const AR_EvenParameters even(*ball, {});
    // On a ball, length along a meridian goes with the angle, so the latitude mapped from -90..90
    // degrees to 0..1 is the even parameter expected. The clamp keeps rounding beyond 1 from
    // making asin() give NaN.
    const auto angleAt = [&](double v) {
        double point[3];
        zq_eval2_0(ball->u.start(), std::lerp(ball->v.start(), ball->v.end(), v), ball.get(), point);
        return std::asin(std::clamp(point[2] / 3, -1.0, 1.0)) / pi + 0.5;
    };
    for (double v = 0; v <= 1; v += 0.03) {
        // The surface may start at either pole; if it is the upper one, the share is counted from
        // there.
        const double along = angleAt(0) < 0.5 ? angleAt(v) : 1 - angleAt(v);
        EXPECT_NEAR(even.at(0, v)[1], along, 0.002) << v;
    }
    // The row at a pole has no length to divide by, and u must still come out as its even share.
    EXPECT_NEAR(even.at(0.5, 0)[0], 0.5, 1e-6) << "at a pole";
}

TEST_F(Reliefs, WithoutAnEndFail) {
    Dag_node* body = ball(1);
    // Such heights leave no finite vertices, and then there must be no mesh rather than a broken
    // one.
    for (const float no : {1e30F, NAN, INFINITY}) {
        mapWith("sMarble", no);
        EXPECT_FALSE(render(body)) << no;
    }
    mapWith("file", 1);  // without an image
    EXPECT_TRUE(render(body));
    // The light lies on the surface itself, where the distance to it is 0 and it has no direction
    // to push in. The body must still come out.
    AR_LightInfo* light = make_light(AR_LightType::Point, 1, 0, 0);  // on the ball
    light->look->warp = 1;
    IR_link_object_light(DAG_get_render_info(body, false), light);
    EXPECT_TRUE(render(body));
    light->look->warpIntensity = 1e30F;
    EXPECT_FALSE(render(body));
    DagTransform transform = DAG_transform_get(body);
    // Pressed to a point, the body has no way back from the world to its own units. It has to
    // render all the same, though the intensity of 1e30 that failed before is still set.
    for (double& scale : transform.scale) scale = 0;
    DAG_transform_set(body, transform);
    EXPECT_TRUE(render(body));
}

}  // namespace
