#include "references/duplicates.h"

#include "../scene/scene.h"
#include "fixture.h"
#include "references/edits.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/reference_kinds.h"
#include "shading/records.h"
#include "shading/render_info.h"

namespace {

using namespace qxDMD;

class Duplicates : public References {
 protected:
    /// The scene itself goes: what is shown of it stays.
    RefFile* showAlone() {
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(path, true));
        VO_Universe* other = VO_createUniverse_nostage();
        VO_freeUniverse(&scene, false);
        VO_setUniverse(scene = other);
        return REF_import(path);
    }
    static std::vector<Dag_node*> duplicate(int32_t kind, void* thing, const RefDuplicateOptions& options) {
        PK_clear_picks();
        EXPECT_TRUE(PK_pick_item(kind, thing, nullptr));
        return REF_duplicate(PK_active_list(), options);
    }
};

TEST_F(Duplicates, LieWhereTheirReferencesDo) {
    showShapes();
    RefFile* file = showAlone();
    ASSERT_TRUE(file);
    for (const double scale : {2.0, -2.0}) {
        change(file, &RefPlacement::transform,
               {{.translation = {1, 2, 3}, .rotation = {0, 0, 90}, .scale = {scale, 1, 1}}});
        const auto nodes = duplicate(ITEM_REF_FILE, file, {});
        ASSERT_EQ(nodes.size(), countObjects(*file));
        size_t place = 0;
        eachObject(*file, false, [&](const RefObject& object) {
            Dag_node* const node = nodes[place++];
            EXPECT_TRUE(std::string_view(DAG_get_name(node)).starts_with(object.name()));
            qxGeom::CompactMesh there = object.picture()->mesh;
            if (object.kind() == RefKind::Curve) return;
            meshTransform(there, qxLinear::AffineMatrixFlt(object.worldMatrix()));
            expectSame(areaVector(shownMesh(DagNodeInstance(node))), areaVector(there));
        });
    }
}

TEST_F(Duplicates, BringGroupsLayersAndShaders) {
    showEverything();
    RefFile* file = showAlone();
    ASSERT_TRUE(file);
    const auto tops = duplicate(ITEM_REF_FILE, file, {.keepHierarchy = true, .keepLayers = true});
    ASSERT_EQ(tops.size(), 1);
    EXPECT_TRUE(std::string_view(DAG_get_name(tops[0])).starts_with("scene"));
    const auto find = [](const std::string& name) {
        Dag_node* found = nullptr;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (DAG_get_name(node) == name) found = node;
        });
        return found;
    };
    Dag_node* const trimmed = find("trimmed_refTrim");
    ASSERT_TRUE(trimmed);
    EXPECT_EQ(DAG_get_render_info(trimmed, false)->shaders.size(), 2);
    Dag_node* const line = find("line_refCrv");
    ASSERT_TRUE(line);
    EXPECT_STREQ(LY_layer_name_of(LY_node_layer_number(line)), "chrome_refLayer");

    // Equal shaders are there already.
    const auto count = [] {
        int shaders = 0;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) ++shaders;
        return shaders;
    };
    const int before = count();
    EXPECT_FALSE(duplicate(ITEM_REF_FILE, file, {}).empty());
    EXPECT_EQ(count(), before);
}

}  // namespace
