#include "scene/curve_attributes.h"

#include "scene.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/geometry.h"
#include "scene/hangers.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class CurveAttributesTest : public Scene {
 protected:
    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
};

TEST_F(CurveAttributesTest, AreCopiedWithAllTheyOwn) {
    auto* arc = static_cast<ArcAttributes*>(MO_alloc_attribute(ATTRIBUTE_ARC));
    arc->radius = 3;
    const double centre[3] = {1, 2, 3};
    MO_add_key_point(arc, KEY_CENTRE, true, 0x100, centre);
    auto* piece = static_cast<CurveAttributes*>(MO_alloc_attribute(ATTRIBUTE_CURVE, 4));
    piece->spline = newSpline();
    arc->next = piece;
    piece->prev = arc;

    Attributes* copies = MO_copy_attribute_list(arc);
    ASSERT_EQ(VO_ll_length(copies), 2);
    EXPECT_EQ(static_cast<ArcAttributes*>(copies)->radius, 3);
    const Keypoint* keyPoint = MO_find_key_point(copies, KEY_CENTRE);
    ASSERT_NE(keyPoint, nullptr);
    EXPECT_EQ(keyPoint->position[2], 3);
    EXPECT_EQ(keyPoint->display, 0x100);
    EXPECT_EQ(copies->next->second, 4);
    EXPECT_NE(static_cast<CurveAttributes*>(copies->next)->spline, piece->spline);
    MO_free_attribute_list(arc);
    MO_free_attribute_list(copies);
    EXPECT_EQ(MO_alloc_attribute(8), nullptr);
}

TEST_F(CurveAttributesTest, HangOnTheGeometryTheyDescribe) {
    const struct {
        int32_t kind;
        bool onCurve;
        bool onSurface;
    } cases[] = {
        {ATTRIBUTE_LINE, true, false}, {ATTRIBUTE_PLANE, false, true}, {ATTRIBUTE_AXIS, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        Dag_node* curve = show(DAG_new_spline_node(newSpline()));
        Dag_node* surface = show(DAG_new_surface_node(newSurface()));
        for (const auto& [node, hangs] : {std::pair(curve, c.onCurve), std::pair(surface, c.onSurface)}) {
            Attributes* record = MO_alloc_attribute(c.kind);
            EXPECT_EQ(MO_node_attach_attribute(node, record, c.kind), hangs);
            EXPECT_EQ(MO_get_curve_attributes(node), hangs ? record : nullptr);
            if (!hangs) MO_free_attribute(record);
        }
    }
}

TEST_F(CurveAttributesTest, FollowTheNodesCopy) {
    Dag_node* node = show(DAG_new_spline_node(newSpline()));
    for (const int32_t kind : {ATTRIBUTE_LINE, ATTRIBUTE_ARC})
        MO_node_attach_attribute(node, MO_alloc_attribute(kind), kind);
    EXPECT_EQ(DAG_get_key_points_hanger(node)->index, 3) << "the mark of several records";
    EXPECT_NE(MO_get_line_attributes(node), nullptr);
    EXPECT_EQ(MO_get_conic_attributes(node), nullptr);

    Dag_node* copy = make("copy");
    DAG_contents(DAG_CURVE).copy(node, copy);
    EXPECT_EQ(VO_ll_length(MO_get_curve_attributes(copy)), 2);
    EXPECT_EQ(DAG_get_key_points_hanger(copy)->index, 3);
}

}  // namespace
