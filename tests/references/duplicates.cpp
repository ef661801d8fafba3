/*
 * Tests what a reference file turns into when it is duplicated as ordinary scene nodes: their
 * number, names, size and facing, subdivision cages, groups, layers and shaders. The tests build a
 * scene, then showAlone stores it, frees it and imports the stored file, so pointers into the
 * first scene are dead from there on. The file is then picked, and REF_duplicate works on the
 * active pick list. The test of nearest points shares this set-up but duplicates nothing.
 */
#include "references/duplicates.h"

#include "../scene/scene.h"
#include "bodies/subdiv.h"
#include "fixture.h"
#include "references/edits.h"
#include "references/world_shapes.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/reference_kinds.h"
#include "shading/records.h"
#include "shading/render_info.h"

namespace {

using namespace qxDMD;

class Duplicates : public References {
 protected:
    // REF_duplicate takes the whole active list, so picks left over from an earlier call would be
    // duplicated along with the thing.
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
    // The negative scale mirrors the file and so turns the winding of its triangles round. A face
    // with area vector (0, 0, 1) whose side came out wrong would give (0, 0, -1), a difference of
    // 2 against a tolerance of 1e-3.
    for (const double scale : {2.0, -2.0}) {
        change(file, &RefPlacement::transform,
               {{.translation = {1, 2, 3}, .rotation = {0, 0, 90}, .scale = {scale, 1, 1}}});
        const auto nodes = duplicate(ITEM_REF_FILE, file, {});
        ASSERT_EQ(nodes.size(), countObjects(*file));
        size_t place = 0;
        eachObject(*file, false, [&](const RefObject& object) {
            // Nodes are expected in the order in which eachObject visits the objects. The index
            // moves on before curves are left out below, or later objects would be compared with
            // the wrong node.
            Dag_node* const node = nodes[place++];
            EXPECT_TRUE(std::string_view(DAG_get_name(node)).starts_with(object.name()));
            qxGeom::CompactMesh there = object.picture()->mesh;
            if (object.kind() == RefKind::Curve) return;
            meshTransform(there, qxLinear::AffineMatrixFlt(object.worldMatrix()));
            expectSame(areaVector(shownMesh(DagNodeInstance(node))), areaVector(there));
        });
    }
}

TEST_F(Duplicates, NearestPlacesAreNearestInTheWorld) {
    showShapes();
    RefFile* file = showAlone();
    ASSERT_TRUE(file);
    // With uneven scales the nearest point in the object's own space need not be nearest in the
    // world: offsets (1, 0, 0) and (0, 3, 0) become 5 and 3 long.
    change(file, &RefPlacement::transform, {{.translation = {1, 2, 3}, .scale = {5, 1, 0.5}}});
    const qxLinear::Point from(3, 20, 9);
    eachObject(*file, false, [&](const RefObject& object) {
        const auto nearest = REF_closest_point(object, from);
        ASSERT_TRUE(nearest) << object.name();
        // No corner of its picture is nearer, but for how coarse that is.
        qxGeom::CompactMesh mesh = object.picture()->mesh;
        // Curves have their points in lines. Without these, least would stay at 1e9 for a curve
        // and the lower bound below would fail.
        for (const qxGeom::Float3& point : object.picture()->lines.points) mesh.vertices.push_back(point);
        double least = 1e9;
        for (const qxGeom::Float3& v : mesh.vertices)
            least =
                std::min(least, (qxLinear::Point(v[0], v[1], v[2]) * object.worldMatrix() - from).length());
        EXPECT_LT((*nearest - from).length(), least + 1e-3) << object.name();
        // The nearest point may lie between corners and so be nearer than they are, but a distance
        // smaller by 1 or more means a point off the object.
        EXPECT_GT((*nearest - from).length(), least - 1) << object.name();
    });
}

TEST_F(Duplicates, KeepSubdivisionBodies) {
    Subdiv::Cage cage;
    const double corners[8][3] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0},
                                  {0, 0, 2}, {1, 0, 2}, {1, 1, 2}, {0, 1, 2}};
    for (const auto& corner : corners) cage.addVertex(qxLinear::Point(corner));
    // Corners run anticlockwise as seen from outside: 3, 2, 1 on the bottom gives a normal along
    // -z.
    const std::vector<int32_t> sides[] = {{3, 2, 1, 0}, {4, 5, 6, 7}, {0, 1, 5, 4},
                                          {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}};
    for (const auto& side : sides) ASSERT_GE(cage.addFace(side), 0);
    Subdiv* body = createSubdiv(cage);
    ASSERT_TRUE(body);
    DAG_transform_set(show(body->dagNode()), {.translation = {5, 0, 0}});
    RefFile* file = showAlone();
    ASSERT_TRUE(file);
    change(file, &RefPlacement::transform, {{.scale = {-1, 1, 1}}});

    const auto nodes = duplicate(ITEM_REF_FILE, file, {});
    ASSERT_EQ(nodes.size(), 1);
    // The first body went with its scene in showAlone, so the pointer is set anew from the
    // duplicate.
    body = Subdiv::get(nodes[0]);
    ASSERT_TRUE(body);
    EXPECT_EQ(body->getControlCage().faceCount(), 6);
    double least = 0;
    body->getControlCage().eachVertex(
        [&](int32_t v) { least = std::min(least, body->getControlCage().vertex(v)[0]); });
    // The cage spans x from 0 to 1, its node moves that to 5 to 6, and the mirroring file to -6 to
    // -5. Finding -6 in the vertices shows that the placement has gone into the cage itself.
    EXPECT_EQ(least, -6);

    // What is left of one is surfaces.
    REF_remove_object(*file->object(countObjects(*file)));
    for (const Dag_node* node : duplicate(ITEM_REF_FILE, file, {})) EXPECT_FALSE(Subdiv::get(node));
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
    // Counted after the first duplication, so the shaders which that one brought are included and
    // the second must add none.
    const int before = count();
    EXPECT_FALSE(duplicate(ITEM_REF_FILE, file, {}).empty());
    EXPECT_EQ(count(), before);
}

TEST_F(Duplicates, GroupsAreOnTheLayerOfAllThatTheyHold) {
    LayerTable& table = *VO_getUniverse()->layers;
    const int layers[] = {layer_table_create_layer(table), layer_table_create_layer(table)};
    for (const bool isMixed : {false, true}) {
        Dag_node* const group = show(DAG_new_node(isMixed ? "mixed" : "alike"));
        // The group's own layer is the same in both cases, so a 0 for the mixed one can only
        // follow from what it holds.
        group->layer = layers[0];
        for (const int i : {0, 1})
            put(group, DAG_new_spline_node(newOutline(i, 2), "line"))->layer = layers[isMixed ? i : 0];
    }
    RefFile* const file = showAlone();
    ASSERT_TRUE(file);
    const auto tops = duplicate(ITEM_REF_FILE, file, {.keepHierarchy = true, .keepLayers = true});
    ASSERT_EQ(tops.size(), 1);
    EXPECT_EQ(DAG_get_layer_id(tops[0]), 0);
    int groups = 0;
    for (const Dag_node* group = DAG_get_first_child(tops[0]); group; group = DAG_get_next(group), ++groups) {
        const bool isMixed = std::string_view(DAG_get_name(group)).starts_with("mixed");
        // Layers may be numbered otherwise in this scene, so the group is compared with its first
        // line and not with layers[0].
        EXPECT_EQ(DAG_get_layer_id(group), isMixed ? 0 : DAG_get_layer_id(DAG_get_first_child(group)));
        // Without this, lines that had lost their layer would let the line above pass as 0 equal
        // to 0.
        EXPECT_NE(DAG_get_layer_id(DAG_get_first_child(group)), 0);
    }
    EXPECT_EQ(groups, 2);
}

}  // namespace
