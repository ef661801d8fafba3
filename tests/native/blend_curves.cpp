// Blend curves come back from a file as they were, and still follow what they rest on.
#include "construction/blends/blend_curves.h"

#include <functional>

#include "../scene/shapes.h"
#include "construction/points/points_on_nodes.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using Pt = MO_Blend_Curve_Pt;

namespace {

struct StoredBlends : SceneFiles {
    /// From a curve on a surface to a curve; a second one goes from there to a surface.
    StoredBlends() {
        Dag_node* hill = show(DAG_new_surface_node(scene_test::newSurface(3), "hill"), 0);
        Dag_node* wire = show(DAG_new_spline_node(scene_test::newSpline(), "wire"), 20);
        MO_Curve_on_Surface* drawn = DAG_create_curve_on_surface(hill, scene_test::newSpline(1, 1, 0.5));

        first = newCurve("first");
        MO_blend_point_attach(first->points[0].get(),
                              new qxDMD::CurveOnSurfacePoint(DagNodeInstance(hill), drawn, 0.5));
        MO_blend_point_attach(first->points[2].get(), new qxDMD::DagCurvePoint(DagNodeInstance(wire), 0.5));
        MO_blend_point_set_kind(first->points[0].get(), Pt::OnGround);
        change(first->points[1].get(), &Pt::kind, Pt::Near);
        change(first->points[1].get(), &Pt::weight, 3);
        change(first->points[2].get(), &Pt::continuity, 1);
        change(first, &MO_Blend_Curve::degree, 7);
        change(first, &MO_Blend_Curve::isEven, true);
        second = newCurve("second");
        MO_blend_point_attach(second->points[0].get(),
                              new qxDMD::DagCurvePoint(DagNodeInstance(first->node), 0.5));
        MO_blend_point_attach(second->points[2].get(),
                              new qxDMD::SurfacePoint(DagNodeInstance(hill), 0.2, 0.7));
        MSG_send_update();
    }

    static Dag_node* show(Dag_node* node, double x) {
        DAG_insert_beside(VO_getWorld(), node);
        lift(node, x, 0);
        return node;
    }
    static void lift(Dag_node* node, double x, double z) {
        DagTransform transform;
        transform.translation[0] = x, transform.translation[2] = z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    static MO_Blend_Curve* newCurve(const char* name) {
        MO_Blend_Curve* curve = MO_blend_curve_create();
        for (const double x : {0, 8, 15}) MO_blend_curve_append(curve, {x, 0, x / 4});
        DAG_set_name(curve->node, name);
        return curve;
    }
    static Dag_node* find(const std::string& name) {
        Dag_node* found = nullptr;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (node->name == name) found = node;
        });
        return found;
    }
    static std::vector<double> shapeOf(const char* name) {
        return scene_test::placesAlong(MO_copy_world_spline(find(name)).get());
    }
    static std::string describe(const MO_Blend_Curve& curve) {
        std::string text = qx::printFields(curve);
        for (const auto& point : curve.points) {
            const std::string fields = qx::printFields(*point);
            text += '\n' + fields.substr(0, fields.find(", inNode"));  // which files don't hold
        }
        return text;
    }
    static void expectSame(const std::vector<double>& a, const std::vector<double>& b) {
        ASSERT_EQ(a.size(), b.size());
        for (size_t i = 0; i < a.size(); ++i) EXPECT_NEAR(a[i], b[i], 1e-9) << i;
    }

    MO_Blend_Curve *first, *second;
};

TEST_F(StoredBlends, FollowInAnotherScene) {
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    const std::string described = describe(*first);
    const std::vector<double> stored[] = {shapeOf("first"), shapeOf("second")};
    for (const char* ground : {"hill", "wire"}) lift(find(ground), 3, 5);
    const std::vector<double> moved[] = {shapeOf("first"), shapeOf("second")};
    EXPECT_NE(moved[0], stored[0]);

    VO_Universe* target = VO_createUniverse_nostage();
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), target, false);
    ASSERT_TRUE(in.isOk());
    MO_Blend_Curve* back = MO_blend_curve_first();
    ASSERT_EQ(back, MO_blend_curve_of_node(find("first")));
    ASSERT_TRUE(back);
    EXPECT_FALSE(back->isStale());
    EXPECT_EQ(describe(*back), described);
    expectSame(shapeOf("first"), stored[0]);
    expectSame(shapeOf("second"), stored[1]);
    for (const char* ground : {"hill", "wire"}) lift(find(ground), 3, 5);
    expectSame(shapeOf("first"), moved[0]);
    expectSame(shapeOf("second"), moved[1]);
    VO_freeUniverse(&target, false);
    VO_setUniverse(scene);
}

/// A part of the scene has the curve itself, and what it is made by where all that comes along.
TEST_F(StoredBlends, NeedWhatTheyLieOn) {
    for (const bool isWhole : {false, true}) {
        PK_pick_item(ITEM_NODE, first->node, nullptr);
        PK_pick_item(ITEM_NODE, find("hill"), nullptr);
        if (isWhole) PK_pick_item(ITEM_NODE, find("wire"), nullptr);
        VO_Universe* read = storePickedAndRead();
        ASSERT_TRUE(read);
        VO_setUniverse(read);
        EXPECT_TRUE(find("first"));
        EXPECT_EQ(MO_blend_curve_of_node(find("first")) != nullptr, isWhole);
        VO_setUniverse(scene);
        VO_freeUniverse(&read, false);
    }
}

/// No store writes these. The node comes as an ordinary curve.
TEST_F(StoredBlends, AreLeftOutWhereTheyCantBe) {
    const struct {
        const char* what;
        std::function<void()> damage;
    } cases[] = {
        {"another one's node", [&] { second->node = first->node; }},
        {"a surface's node", [&] { second->node = find("hill"); }},
        {"a single point", [&] { second->points.resize(1); }},
        {"a point on itself",
         [&] {
             second->points[1]->place->setBase(new qxDMD::DagCurvePoint(DagNodeInstance(second->node), 0.5));
         }},
    };
    const auto points = second->points;
    Dag_node* const node = second->node;
    for (const auto& c : cases) {
        c.damage();
        VO_Universe* read = storeAndRead();
        second->points = points, second->node = node;
        ASSERT_TRUE(read) << c.what;
        ASSERT_TRUE(read->blends) << c.what;
        EXPECT_EQ(read->blends->curves.size(), 1U) << c.what;
        VO_freeUniverse(&read, false);
    }
}

}  // namespace
