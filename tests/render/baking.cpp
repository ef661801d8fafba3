// Solid textures as images on what wears them.
#include "render/textures/baking.h"

#include <cstdio>

#include "../scene/scene.h"
#include "base/os/files.h"
#include "meshes/polyset.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/primitives.h"
#include "render/textures/prepared.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

namespace {

constexpr int kPixels = 256;

class Baking : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        Ir_get_default_shader();  // the first one would become it
        shader = Ir_new_shader(nullptr);
        Ir_new_shader_entry(shader);
    }
    void TearDown() override {
        EXPECT_TRUE(Ir_delete_shader_entry(shader->entry));
        for (const char* keyword : {"color", "reflectivity"}) std::remove((base + '_' + keyword).c_str());
        Scene::TearDown();
    }
    AR_TextureInfo* map(const char* keyword, const char* kind) {
        return static_cast<AR_TextureInfo*>(
            Ir_map_texture(shader->entry, keyword, Ir_CreateTexture(kind))->record);
    }
    bool bake(Dag_node* node, bool smooth = false) {
        return AR_bake_solid_textures(shader, node, kPixels, smooth, base.c_str());
    }
    static Dag_node* inScene(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }

    std::string base = qxOS::CreateTemporaryFileName();
    AR_ShaderInfo* shader = nullptr;
};

float difference(const AR_Rgba& a, const AR_Rgba& b) {
    return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
}

TEST_F(Baking, ImagesShowWhatTheSolidTextureDid) {
    const double centre[3] = {0.5, 0.5, -0.5};
    zq_surface* sphere = zq_srf_sph(centre, 0.45);
    Dag_node* node = inScene(DAG_new_surface_node(sphere));
    map("color", "sMarble");
    const auto solid = AR_prepare(*shader->color.texture.get());
    // Programs may give an address, and the image is found.
    ASSERT_TRUE(AR_bake_solid_textures(shader, node, kPixels, false, ("file://" + base).c_str()));
    ASSERT_TRUE(shader->color.texture->data.as<AR_FileTexture>());
    const auto image = AR_prepare(*shader->color.texture.get());

    const double lengthU = sphere->u.end() - sphere->u.start(), lengthV = sphere->v.end() - sphere->v.start();
    double sum = 0;
    int count = 0;
    for (float v = 0.05F; v < 0.96F; v += 0.0137F) {
        for (float u = 0; u <= 1; u += 0.0113F, ++count) {
            AR_Spot spot{.size = 0.45 * 6.28 / kPixels};
            zq_eval_srf_0(sphere->u.start() + double{u} * lengthU, sphere->v.start() + double{v} * lengthV,
                          sphere, spot.point.data());
            sum += difference(image->at(u, v, 0, 0, {}), solid->at(u, v, 0, 0, spot));
        }
        EXPECT_LT(difference(image->at(0, v, 0, 0, {}), image->at(1, v, 0, 0, {})), 1) << "a seam at " << v;
    }
    EXPECT_LT(sum / count, 3);
}

/// A cube whose sides lie beside each other on the image, with a gap between them.
PS_Polyset* newCube(bool hasST) {
    auto* cube = new PS_Polyset;
    for (int side = 0; side < 6; ++side) {
        const int polygon = cube->newPolygon(), axis = side / 2;
        for (int corner = 0; corner < 4; ++corner) {
            const int right = corner == 1 || corner == 2, up = corner >= 2;
            double at[3];
            at[axis] = side % 2, at[(axis + 1 + !at[axis]) % 3] = right, at[(axis + 1 + !!at[axis]) % 3] = up;
            const int vertex = cube->newVertex(at[0], at[1], at[2] - 1);
            cube->getVertexPtr(vertex)->st[0] = static_cast<float>((side % 3 + 0.05 + 0.9 * right) / 3);
            cube->getVertexPtr(vertex)->st[1] = static_cast<float>((side / 3 + 0.05 + 0.9 * up) / 2);
            cube->appendVertex(polygon, vertex);
        }
    }
    cube->clockwise = false;
    cube->calcNormals();
    cube->hasST = hasST;
    return cube;
}

TEST_F(Baking, PolygonsAreCoveredUpToTheirEdges) {
    Dag_node* node = inScene(DAG_new_polyset(newCube(true)));
    DagTransform away;
    away.translation[0] = 0.3;
    DAG_transform_set(node, away);
    map("color", "sFractal");
    const auto solid = AR_prepare(*shader->color.texture.get());
    ASSERT_TRUE(bake(node, true));
    const auto image = AR_prepare(*shader->color.texture.get());

    const PS_Polyset& cube = *DAG_get_polyset(node);
    float worst = 0;
    for (int polygon = 0; polygon < cube.numPolygons(); ++polygon)
        for (double right = 0; right <= 1; right += 0.05)
            for (double up = 0; up <= 1; up += 0.05) {
                const auto corner = [&](int i) {
                    return cube.getVertexPtr(cube.polygon(polygon)[size_t(i)]);
                };
                const auto at = [&](auto part, int i) {
                    const double start = part(corner(0))[i];
                    return start + (part(corner(1))[i] - start) * right + (part(corner(3))[i] - start) * up;
                };
                const auto st = [](const PS_Polyset::Vertex* v) { return v->st; };
                const auto place = [](const PS_Polyset::Vertex* v) { return v->position; };
                const AR_Spot spot{.point = {at(place, 0) + 0.3, at(place, 1), at(place, 2)},
                                   .size = 3.0 / kPixels};
                worst = std::max(worst, difference(image->at(float(at(st, 0)), float(at(st, 1)), 0, 0, {}),
                                                   solid->at(0, 0, 0, 0, spot)));
            }
    EXPECT_LT(worst, 8);
}

TEST_F(Baking, AnotherImageOfTheSameNameIsSeenAtOnce) {
    Dag_node* node = inScene(DAG_new_polyset(newCube(true)));
    for (const float red : {10.0F, 20.0F}) {
        map("color", "Snow")->data.as<AR_SnowTexture>()->surfaceColor = {red, 0, 0};
        ASSERT_TRUE(bake(node));
        EXPECT_EQ(AR_prepare(*shader->color.texture.get())->at(0.5F, 0.75F, 0, 0, {})[0], red);
    }
}

TEST_F(Baking, FailsWithoutAPlaceForTheImage) {
    map("color", "sMarble");
    EXPECT_FALSE(bake(inScene(DAG_new_polyset(newCube(false)))));
    EXPECT_FALSE(bake(make("group")));
    EXPECT_TRUE(shader->color.texture->data.as<AR_MarbleTexture>());
}

TEST_F(Baking, NumbersKeepTheirValue) {
    map("reflectivity", "Snow");
    map("color", "Checker");
    Dag_node* node = inScene(DAG_new_polyset(newCube(true)));
    ASSERT_TRUE(bake(node));
    EXPECT_TRUE(shader->color.texture->data.as<AR_CheckerTexture>()) << "isn't solid";
    const auto image = AR_prepare(*shader->shading.reflectivity.texture.get());
    // The cube's upper side, and the lower one: how deep the snow is, whatever its colour.
    EXPECT_NEAR(image->at(5 / 6.0F, 0.75F, 0, 0, {})[3], 1 - std::exp(-2.5), 0.01);
    EXPECT_EQ(image->at(0.5F, 0.75F, 0, 0, {})[3], 0);
}

}  // namespace
