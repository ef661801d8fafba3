/*
 * Checks what a PickItem tells of the thing picked: its node, its owner, the path to it, and
 * whether it is a whole curve. Leaf hangs below outer and is seen again through second, so items
 * for one node can differ by path alone. Further tests cover equality and order, and the copying
 * of picked curves into the world.
 */
#include <algorithm>
#include <array>
#include <cstring>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "construction/contacts/contact.h"
#include "construction/contacts/pick_item.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/records.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"

using namespace scene_test;
using qxDMD::PickItem;

namespace {

/// outer, twice > leaf
struct PickItems : Scene {
    void SetUp() override {
        Scene::SetUp();
        outer = make("outer");
        leaf = make("leaf", outer);
        // Second shows the same children as outer, which gives leaf two paths. It is created
        // inside the call, after outer already has its child.
        DAG_insert_instance(outer, second = DAG_new_node("second"));
    }
    PickItem throughFirst() const { return PickItem(DagNodeInstance(std::vector{outer, leaf})); }
    PickItem throughSecond() const { return PickItem(DagNodeInstance(std::vector{second, leaf})); }
    Dag_node *outer, *second, *leaf;
};

TEST_F(PickItems, KnowTheWayToTheirNode) {
    const PickItem first = throughFirst(), other = throughSecond();
    EXPECT_EQ(first.dagNode(), leaf);
    EXPECT_EQ(first.owner(), outer);
    EXPECT_EQ(other.owner(), second);
    EXPECT_EQ(other.instance(), DagNodeInstance(std::vector{second, leaf}));
    EXPECT_EQ(other.ownerInstance(), DagNodeInstance(second)) << "the path names it no longer";

    EXPECT_FALSE(first == other);
    // A bare leaf stands for the path through its first parent, so it equals outer > leaf but not
    // second > leaf.
    EXPECT_TRUE(first == PickItem(DagNodeInstance(leaf))) << "no path, an empty path";
    EXPECT_EQ(PickItem().dagNode(), nullptr);
    EXPECT_FALSE(PickItem().instance().isValid());
}

// Nine items, put in out of order, differ in path, control point or kind of pick. After sorting, a
// < b must hold exactly when a comes first, and no two may be equal.
TEST_F(PickItems, StandInAStrictOrder) {
    zq_snode cvs[2];
    const DagNodeInstance firstLeaf(std::vector{outer, leaf}), secondLeaf(std::vector{second, leaf});
    std::vector<PickItem> items = {throughSecond(), PickItem(), throughFirst()};
    for (zq_snode& cv : cvs) {
        items.emplace_back(secondLeaf, &cv);
        items.emplace_back(firstLeaf, &cv);
        items.emplace_back(firstLeaf, &cv, PickItem::AtU, 2);
    }
    std::ranges::sort(items, [](const PickItem& a, const PickItem& b) { return a < b; });
    for (size_t i = 0; i < items.size(); ++i)
        for (size_t j = 0; j < items.size(); ++j) {
            EXPECT_EQ(items[i] < items[j], i < j);
            EXPECT_EQ(items[i] == items[j], i == j);
        }
    // With the same control point, the path decides.
    EXPECT_TRUE(PickItem(firstLeaf, cvs) < PickItem(secondLeaf, cvs));
}

TEST_F(PickItems, OfCurvesStandForTheWholeCurve) {
    const double from[3] = {}, to[3] = {1, 2, 3};
    zq_spline* line = zq_bs_line_2pt(from, to);
    Dag_node* node = DAG_new_spline_node(line, "line");
    DAG_insert_below(outer, node);
    const PickItem curve{DagNodeInstance(node)};
    EXPECT_EQ(curve.kind(), PickItem::Curve);
    // The item names the curve's start node rather than a control point, so asCurveCV gives null
    // although the instance is that of a curve.
    EXPECT_EQ(curve.object(), startt_node(line));
    EXPECT_EQ(curve.dagNode(), node);
    EXPECT_EQ(curve.asCurveCV(), nullptr);
    // The cast chooses the constructor that takes a control point. An isoparm without one has no
    // node, even with a valid instance.
    const PickItem isoparm(DagNodeInstance(node), static_cast<zq_snode*>(nullptr), PickItem::AtV, 1);
    EXPECT_EQ(isoparm.dagNode(), nullptr);
}

TEST_F(PickItems, OfCurvesAreCopiedWhereTheyLieInTheWorld) {
    const double from[3] = {}, to[3] = {1, 2, 3};
    Dag_node* line = DAG_new_spline_node(zq_bs_line_2pt(from, to), "line");
    Dag_node* sheet = DAG_new_surface_node(newSurface(4), "sheet");
    for (Dag_node* node : {line, sheet}) DAG_insert_below(outer, node);
    DagTransform transform;
    transform.translation[2] = 5;
    // The lift sits on the parent, so a copy must take in the whole path: the line's end goes from
    // z = 3 to 8, the isoparm's from 0 to 5.
    DAG_transform_set(outer, transform);
    const struct {
        PickItem item;
        const char* name;
        std::array<double, 3> end;
    } cases[] = {
        {PickItem(DagNodeInstance(line)), "line", {1, 2, 8}},
        {PickItem(MoContact(DagNodeInstance(sheet), MO_CmdContact::AtU, 0)), "curve", {0, 1, 5}},
    };
    for (const auto& c : cases) {
        Dag_node* copy = MO_duplicate_picked_curve(c.item);
        ASSERT_NE(copy, nullptr);
        // Just the beginning is compared, which leaves room for a suffix that makes the name
        // unique.
        EXPECT_EQ(copy->name.substr(0, std::strlen(c.name)), c.name);
        const zq_spline& spline = *DAG_get_zq_spline(copy);
        double end[5];
        zq_set_pt_soe_bs(&spline, 1, end);
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(end[k], c.end[k], 1e-9) << c.name;
        DAG_delete_node(copy);
    }
    // A group holds no curve to copy, and the answer is null.
    EXPECT_EQ(MO_duplicate_picked_curve(PickItem(DagNodeInstance(outer))), nullptr);
}

}  // namespace
