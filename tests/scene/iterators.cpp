/*
 * Checks the iterators over nodes, control points, key points, shader entries and plain trees by
 * counting or listing what they meet. The tests build small structures, often directly on the
 * stack, with gaps in them such as missing splines, empty records and elements without data. An
 * iterator has to step over these without stopping early, and one made from null or nothing has to
 * be at its end at once. Where nodes are instanced, the counts also tell how often the shared
 * contents are visited.
 */
#include "scene/walks/iterators.h"

#include "../answered.h"
#include "meshes/polyset.h"
#include "nurbs/build.h"
#include "nurbs/records.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/described/curve_attributes.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/walks/level_order.h"
#include "scene/walks/structure_iterator.h"
#include "shading/shader_entries.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

using Iterators = Scene;

// Takes a temporary, as the tests make an iterator just to count its items, and runs it to its
// end.
int count(TcIterator&& at) {
    int items = 0;
    for (; at.notAtEnd(); at.next()) ++items;
    return items;
}

TEST_F(Iterators, GoUpThroughInstances) {
    Dag_node* group = make("a");
    Dag_node* inside = make("inside", group);
    Dag_node* instance = DAG_new_node("b");
    DAG_insert_instance(group, instance);

    std::string names;
    // The group above inside appears as a and as its instance b, so both are named before the
    // world, which comes once.
    for (TcIteratorDagInstancesUp at(inside); at.notAtEnd(); at.next()) names += at.currentNode()->name + ' ';
    EXPECT_EQ(names, "inside a b world_node ");
    EXPECT_EQ(count(TcIteratorDagInstancesUp(nullptr)), 0);

    // inside is met below a and again below b, so four visits cover three nodes; without instances
    // a and inside remain.
    EXPECT_EQ(count(TcIteratorDagNode(group, true)), 4);
    EXPECT_EQ(count(TcIteratorDagEachNodeOnce(group, true)), 3);
    EXPECT_EQ(count(TcIteratorDagNodeNoInstances(group, true)), 2);
    EXPECT_EQ(count(TcIteratorDagNodeNoInstances(instance, false)), 0);
    EXPECT_EQ(TcIteratorDagNode(group, true).currentCurveOnSurface(), nullptr);
}

TEST_F(Iterators, MeetEachControlPointOnce) {
    zq_spline spline;
    spline.degree = 3;
    spline.spans = 2;
    // Degree 3 over 2 spans makes 3 + 2 = 5 control points, and 15 numbers give each of them
    // three.
    spline.cvs.resize(15);
    spline.knots = {0, 0, 0, 1, 2, 2, 2};
    int i = 0;
    for (TcIteratorZQSplineCV at(&spline); at.notAtEnd(); at.next())
        EXPECT_EQ(at.currentZqSplineCV()->Pw, spline.cv(i++));
    EXPECT_EQ(i, 5);
    EXPECT_EQ(count(TcIteratorZQSplineNode(&spline)), spline.knotCount());
    EXPECT_EQ(count(TcIteratorZQSplineNode(nullptr)), 0);

    zq_surface surface;
    surface.u.degree = 2, surface.v.degree = 3;
    surface.u.spans = surface.v.spans = 1;
    surface.u.knots = {0, 0, 1, 1};
    surface.v.knots = {0, 0, 0, 1, 1, 1};
    surface.cvs.resize(36);
    i = 0;
    // v runs fastest: there are 2 + 1 = 3 rows in u of 3 + 1 = 4 points, so item 5 is cv(1, 1).
    for (TcIteratorZQSurfaceCV at(&surface); at.notAtEnd(); at.next(), ++i)
        EXPECT_EQ(at.currentZqSurfaceCV()->Pw, surface.cv(i / 4, i % 4));
    EXPECT_EQ(i, 12);
    EXPECT_EQ(count(TcIteratorZQSurfaceNode(&surface)), 4 * 6);
    EXPECT_EQ(count(TcIteratorZQSurfaceCV(nullptr)), 0);
}

TEST_F(Iterators, PassBySplinesThatAreMissing) {
    zq_spline first, last;
    for (zq_spline* spline : {&first, &last}) {
        spline->degree = spline->spans = 1;
        spline->cvs.resize(6);
        spline->knots = {0, 1};
    }
    Spline_surface records[4];
    // Records 0 and 2 stay without geometry, at the head and in the middle of the chain, and the
    // walk has to step over both. The other two hold splines with 1 + 1 = 2 points, so each spline
    // is met twice.
    for (int i = 0; i < 3; ++i) records[i].next = &records[i + 1];
    records[1].geometry = &first;
    records[3].geometry = &last;
    Dag_node face;
    face.typeWord = DAG_FACE;
    face.down = records;

    std::vector<const zq_spline*> met;
    for (TcIteratorNodeZQSplineCV at(&face); at.notAtEnd(); at.next()) met.push_back(at.currentZqSpline());
    EXPECT_EQ(met, (std::vector<const zq_spline*>{&first, &first, &last, &last}));

    MO_Curve_on_Surface curves[2];
    curves[0].next = &curves[1];
    // The curves hang on a record that has no geometry, which must not keep them from being found.
    records[0].curvesOnSurface = curves;
    EXPECT_EQ(count(TcIteratorNodeCrvOnSrf(&face)), 2);
    // The type decides how down is read: that of a light must not be taken for surface records.
    face.typeWord = DAG_LIGHT;
    EXPECT_EQ(count(TcIteratorNodeCrvOnSrf(&face)) + count(TcIteratorNodeZQSplineNode(&face)), 0);
    // records is a local array, so the node lets go of it before either is destroyed.
    face.down = nullptr;
}

/// Kinds and nodes of all vertices, in order.
std::string vertices(TcIteratorDagCV&& at) {
    std::string text;
    for (; at.notAtEnd(); at.next()) {
        // A vertex accessor returns something exactly when the current item is of its kind, and
        // null otherwise.
        EXPECT_EQ(!at.currentZqSplineCV(), at.currentItemType() != ITEM_CURVE_CV);
        EXPECT_EQ(!at.currentZqSurfaceCV(), at.currentItemType() != ITEM_SURFACE_CV);
        EXPECT_EQ(!at.currentPolysetVertex(), at.currentItemType() != ITEM_MESH_VERTEX);
        text += at.currentNode()->name + std::to_string(at.currentItemType()) + ' ';
    }
    EXPECT_EQ(at.currentNode(), nullptr);
    return text;
}

TEST_F(Iterators, MeetAllVerticesBelowARoot) {
    static Dag_node* cluster;
    // Static, so that the lambda given to membersOfCluster can read it without a capture.
    static std::vector<DAG_ClusterMember> members;
    Dag_node* root = make("root");
    const auto add = [](Dag_node* group, Dag_node* node) { return DAG_insert_below(group, node), node; };
    Dag_node* curve = add(root, DAG_new_spline_node(newSpline(1, 1), "c"));
    cluster = make("cluster", root);
    cluster->typeWord = DAG_CLUSTER;
    auto* polyset = new PS_Polyset;
    for (int i = 0; i < 3; ++i) polyset->newVertex(i, 0, 0);
    add(root, DAG_new_polyset(polyset, "p"));
    Dag_node* group = make("group");
    Dag_node* surface = add(group, DAG_new_surface_node(newSurface(), "s"));
    add(group, DAG_new_polyset(new PS_Polyset, "empty"));
    Dag_node* instance = DAG_new_node("instance");
    DAG_insert_instance(group, instance);

    // A node stands for the vertices below it, an unknown kind such as 1234 for none, and a
    // control point for itself alone.
    members = {{ITEM_NODE, nullptr, {group}},
               {1234, curve, {curve}},
               {ITEM_CURVE_CV, curve, {zq_first_cv_node(DAG_get_zq_spline(curve))}}};
    const Answered clusters(sceneAsks.membersOfCluster,
                            [](const Dag_node*) { return std::span<const DAG_ClusterMember>(members); });

    const std::string ofSurface = "s70 s70 s70 s70 s70 s70 s70 s70 ";
    EXPECT_EQ(vertices({root, false, true}), "c69 c69 p91 p91 p91 ");
    // The members come where the cluster stands, between the curve and the polyset: eight points
    // of s, then the first point of c again. With the last argument true they are left out.
    EXPECT_EQ(vertices({root, false, false}), "c69 c69 " + ofSurface + "c69 p91 p91 p91 ");
    // The second argument lets the walk go on past root to group; s comes once although instance
    // shows it too.
    EXPECT_EQ(vertices({root, true, true}), "c69 c69 p91 p91 p91 " + ofSurface);
    EXPECT_EQ(vertices({cluster, false, true}), "");
    EXPECT_EQ(vertices({instance, false, true}), "");
    EXPECT_EQ(vertices({nullptr, true, false}), "");

    TcIteratorDagCV at(surface, false, true);
    EXPECT_EQ(at.currentZqSurface(), DAG_get_zq_surface(surface));
    EXPECT_EQ(at.currentSplineSurface(), DAG_get_spline_surface(surface));
    EXPECT_EQ(at.currentZqSpline(), nullptr);

    // The static list outlives the test, so the cluster becomes a plain group again and its
    // members are forgotten.
    cluster->typeWord = DAG_GROUP_EMPTY;
    members.clear();
}

TEST_F(Iterators, MeetTheKeyPointsOfAllRecords) {
    Dag_node* curve = DAG_new_spline_node(newSpline(), "curve");
    DAG_insert_below(VO_getWorld(), curve);
    EXPECT_EQ(count(TcIteratorNodeKeyPoint(curve)), 0);
    const double origin[3] = {};
    // Records without key points lie among the others and must not end the walk: 0 + 2 + 0 + 1 =
    // 3.
    for (const int points : {0, 2, 0, 1}) {
        Attributes* record = MO_alloc_attribute(ATTRIBUTE_LINE);
        for (int i = 0; i < points; ++i) MO_add_key_point(record, i, false, 0, origin);
        MO_node_attach_attribute(curve, record, ATTRIBUTE_LINE);
    }
    EXPECT_EQ(count(TcIteratorNodeKeyPoint(curve)), 3);
}

TEST_F(Iterators, FilterAStructureWhileTheyLive) {
    int numbers[] = {0, 1, 2, 3, 4};
    DS_Structure structure;
    for (int& number : numbers) DS_insert(&structure, &number);
    // An element without data has to be passed over before a filter sees it, since both filters
    // read through the pointer.
    structure.first->data = nullptr;
    const auto sum = [](TiteratorDS_Structure& at) {
        int total = 0;
        for (; at.notAtEnd(); at.next()) total += *static_cast<int*>(at.current());
        return total;
    };
    const DS_Filter odd = [](const void* element) { return *static_cast<const int*>(element) % 2 == 1; };
    const DS_Filter large = [](const void* element) { return *static_cast<const int*>(element) > 2; };
    structure.filter = large;
    {
        // The iterator's own filter takes the place of the structure's: 1 + 3 = 4. Without one,
        // init brings back large: 3 + 4 = 7.
        TiteratorDS_Structure at(&structure, odd);
        EXPECT_EQ(sum(at), 4);
        at.init(&structure);
        EXPECT_EQ(sum(at), 7);
        // Leaves the odd filter in force at the end of the block, so that the destructor has
        // something to put back.
        at.init(&structure, odd);
    }
    EXPECT_EQ(structure.filter, large);
    TiteratorDS_Structure none;
    EXPECT_EQ(sum(none), 0);
}

TEST_F(Iterators, MeetMembersOfShadersBehindThem) {
    IR_ShaderEntry members[2], list[3];
    list[0].next = &list[1];
    list[1].next = &list[2];
    list[1].kind = IR_RenderInfoType::LayeredShader;
    list[1].members = members;
    members[0].next = &members[1];
    members[1].kind = IR_RenderInfoType::Texture;
    int texture = 0;
    members[1].record = &texture;

    std::vector<const IR_ShaderEntry*> met;
    // With true, members follow directly behind the shader that holds them, and the walk then
    // returns to the list.
    for (TiteratorShaderList at(list, true); at.notAtEnd(); at.next()) {
        met.push_back(at.current());
        EXPECT_EQ(at.texture() != nullptr, at.current() == &members[1]);
        EXPECT_FALSE(at.shader() || at.light());
    }
    EXPECT_EQ(met,
              (std::vector<const IR_ShaderEntry*>{&list[0], &list[1], &members[0], &members[1], &list[2]}));
    TiteratorShaderList flat(list, false);
    // Two steps reach the last entry, as the members of the layered shader aren't entered.
    flat.next(), flat.next();
    EXPECT_EQ(flat.current(), &list[2]);
}

TEST_F(Iterators, WalkTreesLevelByLevel) {
    // a has a right child alone, so c sits one level below b; going depth first would give "racb"
    // instead.
    struct Record {
        char name;
        Record *left = nullptr, *right = nullptr;
    } c{'c'}, b{'b'}, a{'a', nullptr, &c}, root{'r', &a, &b};
    std::string met;
    for (LevelOrderIterator at(&root); at.notAtEnd(); at.next()) met += at.current()->name;
    EXPECT_EQ(met, "rabc");
    EXPECT_FALSE(LevelOrderIterator<Record>().notAtEnd());
}

}  // namespace
