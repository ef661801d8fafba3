/*
 * Checks the records that tell which line, arc, conic or free-form piece a curve was built from.
 * Records are chained through `next` and `prev` and hang on a node once MO_node_attach_attribute
 * has accepted them. From there the tests look at how they are copied, turned round together with
 * the spline and found invalid when they have shrunk, and at pivots that are placed by the curve.
 * Several tests build a spline from the records again and compare it with the one in the node, as
 * both have to describe the same curve.
 */
#include "scene/described/curve_attributes.h"

#include "nurbs/evaluate/evaluate.h"
#include "scene.h"
#include "scene/contents.h"
#include "scene/described/attribute_edits.h"
#include "scene/described/described_curves.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/places/pivots.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

class CurveAttributesTest : public Scene {
 protected:
    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
};

TEST_F(CurveAttributesTest, AreCopiedWithAllTheyOwn) {
    // The two records are linked by hand in both directions. The number 4 passed for the second
    // one comes back as its `second`, which the copy must keep too.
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
    // Both lists are freed separately, so the copy needs a spline and key points of its own.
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
            // Each attempt takes a fresh record, because an accepted one belongs to the node from
            // then on. A refused one stays with the caller, who has to free it.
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
    // Only the contents are copied here, onto a node that was made as a group. The records and the
    // mark on their hanger must come along without the rest of a node copy.
    DAG_contents(DAG_CURVE).copy(node, copy);
    EXPECT_EQ(VO_ll_length(MO_get_curve_attributes(copy)), 2);
    EXPECT_EQ(DAG_get_key_points_hanger(copy)->index, 3);
}

/// Where a curve is after a part of its domain.
Point at(const zq_spline* spline, double fraction) {
    double point[3];
    // The fraction is scaled to the domain, so 0 and 1 are the ends wherever the domain begins.
    zq_eval_bs_0(spline->start() + fraction * (spline->end() - spline->start()), spline, point);
    return Point(point);
}

TEST_F(CurveAttributesTest, TurnRoundWithTheirCurve) {
    // A line, and an arc behind it
    const double points[][3] = {{-4, 0, 0}, {0, 0, 0}, {1, 1, 0}, {0, 2, 0}};
    Attributes *line = nullptr, *arc = nullptr;
    zq_spline* parts[] = {MO_line_spline(points[0], points[1], &line),
                          MO_arc_3pt(points[1], points[2], points[3], &arc, false)};
    // Only the records are wanted. The node's spline is built from the linked list below, so that
    // line and arc form one curve.
    for (zq_spline*& part : parts) zq_delete(&part);
    line->next = arc;
    arc->prev = line;
    Dag_node* node = show(DAG_new_spline_node(MO_spline_from_attributes(line)));
    ASSERT_TRUE(MO_node_attach_attribute(node, line, line->kind));

    const std::string before = dumpScene();
    // Reversal swaps a fraction f with 1 - f: what was at 0 is looked for at 1, and what was at
    // 0.7 at 0.3.
    const Point start = at(DAG_get_zq_spline(node), 0), middle = at(DAG_get_zq_spline(node), 0.7);
    edit([&] { ASSERT_TRUE(MO_reverse_curve(DAG_get_spline_surface(node))); });
    EXPECT_LT(distance(at(DAG_get_zq_spline(node), 1), start), 1e-9);
    EXPECT_LT(distance(at(DAG_get_zq_spline(node), 0.3), middle), 1e-9);
    const Attributes* list = MO_get_curve_attributes(node);
    ASSERT_EQ(VO_ll_length(list), 2);
    EXPECT_EQ(list->kind, ATTRIBUTE_ARC);
    zq_spline* described = MO_spline_from_attributes(list);
    // The records must have been turned as well as reordered. A list that was only reordered would
    // still begin with the arc, but its spline would run elsewhere.
    for (const double t : {0.0, 0.2, 0.9, 1.0})
        EXPECT_LT(distance(at(described, t), at(DAG_get_zq_spline(node), t)), 1e-6) << t;
    zq_delete(&described);
    undo();
    EXPECT_EQ(dumpScene(), before);

    // A conic's description can't turn round: the curve loses it.
    const double a[] = {2, 0, 0}, b[] = {0, 1, 0}, zero[] = {0, 0, 0};
    Attributes* conic = nullptr;
    Dag_node* ellipse = show(DAG_new_spline_node(MO_ellipse_create(zero, a, b, a, a, &conic)));
    MO_node_attach_attribute(ellipse, conic, conic->kind);
    EXPECT_TRUE(MO_reverse_curve(DAG_get_spline_surface(ellipse)));
    EXPECT_EQ(MO_get_curve_attributes(ellipse), nullptr);
}

TEST_F(CurveAttributesTest, KnowWhatHasShrunkToNothing) {
    ArcAttributes arc;
    // The limit for a radius lies between these two values: 2e-6 still counts as an arc, 5e-7
    // doesn't.
    arc.sweep = 90, arc.radius = 2e-6;
    EXPECT_TRUE(MO_attribute_is_valid(&arc));
    arc.radius = 5e-7;
    EXPECT_FALSE(MO_attribute_is_valid(&arc));
    ConicAttributes ellipse;
    ellipse.form = 1;
    ellipse.majorEnd[0] = 2, ellipse.oppositeMajor[0] = -2, ellipse.minorEnd[1] = 1,
    ellipse.oppositeMinor[1] = -1;
    EXPECT_TRUE(MO_attribute_is_valid(&ellipse));
    // The centre has to lie midway between opposite ends of the axes. The minor ends are at y = 1
    // and y = -1, so a centre at y = 0.5 contradicts them.
    ellipse.centre[1] = 0.5;
    EXPECT_FALSE(MO_attribute_is_valid(&ellipse));
}

TEST_F(CurveAttributesTest, PivotsFindTheirPlaceOnACurve) {
    Attributes* line = nullptr;
    const double from[] = {0, 0, 0}, to[] = {4, 2, 0};
    Dag_node* node = show(DAG_new_spline_node(MO_line_spline(from, to, &line)));
    MO_node_attach_attribute(node, line, line->kind);
    DagTransform transform;
    transform.translation[2] = 1, transform.scale[0] = 2, transform.rotation[2] = 90;
    DAG_transform_set(node, transform);
    const AffineMatrix before = MO_local_affine(node);
    const struct {
        CurvePlace place;
        Point own;
    } cases[] = {{CurvePlace::Middle, {2, 1, 0}},
                 {CurvePlace::End, {4, 2, 0}},
                 {CurvePlace::BoxCentre, {2, 1, 0}},
                 {CurvePlace::Start, {0, 0, 0}}};
    // Pivots move while the node's matrix must stay the same, so the curve doesn't jump. The
    // expected place is the point on the curve in the node's own space taken through that matrix.
    // The last row matters for what follows, as it leaves the pivots at the start of the line.
    for (const auto& [place, own] : cases) {
        ASSERT_TRUE(MO_pivot_to_curve_point(node, place, false));
        EXPECT_TRUE(equivalent(MO_local_affine(node), before, 1e-9)) << int(place);
        EXPECT_TRUE(equivalent(MO_get_world_rotate_pivot(node), own * before, 1e-6)) << int(place);
        EXPECT_TRUE(equivalent(MO_get_world_scale_pivot(node), own * before, 1e-6)) << int(place);
    }
    // Turned round, the line still has its pivots where it starts.
    MO_reverse_curve(DAG_get_spline_surface(node));
    EXPECT_TRUE(equivalent(MO_get_world_scale_pivot(node), Point(4, 2, 0) * before, 1e-9));
    // After the reversal the line runs from (4, 2, 0) to the origin, so its end is now the origin.
    MO_pivot_to_curve_point(node, CurvePlace::End, true);
    EXPECT_TRUE(equivalent(MO_get_local_scale_pivot(node), Point(), 1e-9));
    EXPECT_FALSE(MO_pivot_to_curve_point(make("group"), CurvePlace::End, true));

    // The node given last is meant as long as it is there.
    MO_pivot_to_curve_point(node, CurvePlace::Start, true);
    // Null stands for the node of the latest successful call. Once that node is deleted it must no
    // longer be used, so the same call then returns false.
    EXPECT_TRUE(MO_pivot_to_curve_point(nullptr, CurvePlace::Middle, true));
    EXPECT_TRUE(equivalent(MO_get_local_scale_pivot(node), Point(2, 1, 0), 1e-6));
    DAG_delete_node(node);
    EXPECT_FALSE(MO_pivot_to_curve_point(nullptr, CurvePlace::Middle, true));
}

}  // namespace
