/*
 * Checks the curves that lie on a surface node, the trims beside them and the node type that
 * follows from both. The tests create, replace, copy and free curves and compare what the node
 * then holds, also after undo and redo. A curve is known by the height of its first control point,
 * so a list of heights stands for the curves and their order. Changes made inside edit() form one
 * step of the history that undo() and redo() walk through. Several tests connect a listener that
 * deletes or frees curves while the scene is busy doing the same.
 */
#include "scene/shapes/surface_curves.h"

#include "../answered.h"
#include "../nurbs/face_fixtures.h"
#include "events/events.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/rings.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class SurfaceCurves : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        m_node = newSurfaceNode();
    }
    static Dag_node* newSurfaceNode() {
        Dag_node* node = DAG_new_surface_node(newSurface());
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    /// The heights of the curves, which tell them apart.
    static std::vector<double> curves(const Dag_node* node) {
        std::vector<double> heights;
        // newSpline gives all control points of a curve the same second coordinate, so the first
        // one is enough. A node without curves yields an empty list.
        for (const MO_Curve_on_Surface* cos = DAG_get_curves_on_surface(node); cos; cos = cos->next)
            heights.push_back(cos->spline->cv(0)[1]);
        return heights;
    }
    // The curve is a straight line from (0, height) to (1, height). The surface spans 0 to 1 both
    // ways, so heights such as 2 or 3 lie outside it, which doesn't matter to tests that just
    // compare them.
    MO_Curve_on_Surface* draw(double height) {
        return DAG_create_curve_on_surface(m_node, newSpline(1, 1, height));
    }

    Dag_node* m_node = nullptr;
};

using Heights = std::vector<double>;

// A trim alone has no curves on the surface. Drawing the first one also brings in a curve for the
// circle that bounds the face, ahead of the drawn one, so one call makes two curves and one undo
// takes both away.
TEST_F(SurfaceCurves, OfTrimEdgesComeWithTheFirstOne) {
    DAG_add_zq_face(m_node, makeFace(DAG_get_zq_surface(m_node), {makeCircle(0.5, 0.5, 0.2)}).release());
    edit([&] { draw(0.9); });
    // The second round sees what redo has rebuilt, which must match the first result in order,
    // flags and stage.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(curves(m_node).size(), 2U);
        const MO_Curve_on_Surface* first = DAG_get_curves_on_surface(m_node);
        EXPECT_TRUE(first->flags & COS_TRIM_EDGE);
        EXPECT_FALSE(first->next->flags & COS_TRIM_EDGE);
        EXPECT_EQ(first->next->trimStage, 1U);
        EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_WITH_CURVES);
        undo();
        EXPECT_EQ(DAG_get_curves_on_surface(m_node), nullptr);
        EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_TRIMMED);
        redo();
    }
}

TEST_F(SurfaceCurves, ThatLeaveATrimShowInTheNodesType) {
    DAG_add_zq_face(m_node, makeFace(DAG_get_zq_surface(m_node), {makeCircle(0.5, 0.5, 0.2)}).release());
    // Drawing and deleting a curve leaves the one that came along for the trim's edge. That one
    // doesn't count as the user's, so the node is still plainly trimmed.
    DAG_delete_curve_on_surface(draw(0.9));
    ASSERT_EQ(DAG_get_type(m_node), DAG_SURFACE_TRIMMED);
    edit([&] { DAG_let_curve_leave_trims(DAG_get_curves_on_surface(m_node)); });
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_WITH_CURVES);
    undo();
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_TRIMMED);
}

// The listener deletes the very curve whose deletion is being announced. The nested call must
// neither remove it a second time nor record it twice, or undo could not bring back exactly one
// curve.
TEST_F(SurfaceCurves, AreDeletedOnceByWhoIsToldThatTheyGo) {
    edit([&] {
        for (const double height : {1, 2, 3}) draw(height);
    });
    const auto deleteIt = [](int, MO_Curve_on_Surface* curve) { DAG_delete_curve_on_surface(curve); };
    MSG_connect_cos_deleted(deleteIt);
    edit([&] { DAG_delete_curve_on_surface_n(m_node, 2); });
    MSG_disconnect_cos_deleted(deleteIt);
    EXPECT_EQ(curves(m_node), Heights({1, 3}));
    undo();
    EXPECT_EQ(curves(m_node), Heights({1, 2, 3}));
}

TEST_F(SurfaceCurves, ComeAndGoInOrder) {
    edit([&] {
        for (const double height : {1, 2, 3}) draw(height);
    });
    // Counts from the start of the list up to the curve it is given, so the third of three gives
    // 3. Positions start at 1.
    EXPECT_EQ(DAG_count_curves_on_surface(DAG_get_curve_on_surface_n(m_node, 3)), 3);
    EXPECT_EQ(DAG_cos_index_of_cv(m_node, zq_cv_node(DAG_get_cos_spline_n(m_node, 2), 0)), 2);
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_WITH_CURVES);

    edit([&] { DAG_delete_curve_on_surface_n(m_node, 2); });
    EXPECT_EQ(curves(m_node), Heights({1, 3}));
    edit([&] { DAG_delete_curves_on_surface(m_node); });
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE);
    // The first undo brings back curves 1 and 3, the second puts curve 2 between them again.
    undo();
    undo();
    EXPECT_EQ(curves(m_node), Heights({1, 2, 3}));
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_WITH_CURVES);
    // The three curves were drawn in one edit, so a single undo takes all of them.
    undo();
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE);
    redo();
    EXPECT_EQ(curves(m_node), Heights({1, 2, 3}));
}

// A refused call leaves the spline with its caller. The same one is offered to a group and then to
// a position where no curve lies, and is still there to be deleted at the end.
TEST_F(SurfaceCurves, NeedASurfaceAndACurve) {
    Dag_node* group = make("group");
    zq_spline* spline = newSpline();
    EXPECT_EQ(DAG_create_curve_on_surface(group, spline), nullptr);
    EXPECT_EQ(DAG_create_curve_on_surface(m_node, nullptr), nullptr);
    EXPECT_EQ(MO_cos_create(group, spline, false, false, nullptr), nullptr);
    DAG_replace_curve_on_surface_n(m_node, 1, spline);
    zq_delete(&spline);
}

TEST_F(SurfaceCurves, LikeReplacesLikeInPlace) {
    draw(1);
    zq_spline* before = DAG_get_cos_spline_n(m_node, 1);
    // Degree and span count equal those of the drawn curve, so the values go into the existing
    // spline and pointers to it stay good.
    edit([&] { DAG_replace_curve_on_surface_n(m_node, 1, newSpline(1, 1, 2)); });
    EXPECT_EQ(DAG_get_cos_spline_n(m_node, 1), before);
    EXPECT_TRUE(DAG_get_curves_on_surface(m_node)->flags & COS_CHANGED);
    // Two spans need three control points instead of two. The values no longer fit the old spline,
    // and the new one takes its place.
    edit([&] { DAG_replace_curve_on_surface_n(m_node, 1, newSpline(1, 2, 3)); });
    EXPECT_NE(DAG_get_cos_spline_n(m_node, 1), before);
    EXPECT_EQ(curves(m_node), Heights({3}));
    undo();
    EXPECT_EQ(curves(m_node), Heights({2}));
    undo();
    EXPECT_EQ(curves(m_node), Heights({1}));
}

// A face or a stage makes a node trimmed. A curve outranks that unless it is internal or, where
// there is a trim, belongs to a trim edge. Without a trim, an edge's curve counts like any other.
TEST_F(SurfaceCurves, TheTypeTellsWhatTheSurfaceHolds) {
    const struct {
        const char* what;
        uint32_t curve;  // flags; kNone: no curve
        bool face;
        bool stage;  // a selector and a stage
        uint32_t type;
    } cases[] = {
        {"nothing", 0xFFFFFFFF, false, false, DAG_SURFACE},
        {"a curve", 0, false, false, DAG_SURFACE_WITH_CURVES},
        {"a command's own curve", COS_INTERNAL, false, false, DAG_SURFACE},
        {"a trim edge's curve without a trim", COS_TRIM_EDGE, false, false, DAG_SURFACE_WITH_CURVES},
        {"a trim with its edge's curve", COS_TRIM_EDGE, true, false, DAG_SURFACE_TRIMMED},
        {"a trim and the user's curve", 0, true, false, DAG_SURFACE_WITH_CURVES},
        {"a trim that shows everything", COS_TRIM_EDGE, false, true, DAG_SURFACE_TRIMMED},
        {"a trim without curves", 0xFFFFFFFF, true, false, DAG_SURFACE_TRIMMED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Dag_node* node = newSurfaceNode();
        if (c.face) DAG_add_zq_face(node, newFace());
        if (c.stage) {
            MO_trim_record_add_pick(DAG_get_trim_face(node, true), 1, 0, 0);
        }
        if (c.curve != 0xFFFFFFFF) {
            MO_Curve_on_Surface* cos = DAG_create_curve_on_surface(node, newSpline(1, 1));
            cos->flags = c.curve;
        }
        // The flags were written straight into the record, so the node's type has to be worked out
        // anew.
        DAG_update_trim_info(node);
        EXPECT_EQ(DAG_get_type(node), c.type);
    }
}

TEST_F(SurfaceCurves, CurvesOfTrimEdgesOutliveTheTrim) {
    DAG_add_zq_face(m_node, newFace());
    draw(1)->flags = COS_TRIM_EDGE;
    DAG_update_trim_info(m_node);
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_TRIMMED);
    DAG_delete_trim_info(m_node);
    DAG_update_trim_info(m_node);
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_WITH_CURVES);
    EXPECT_EQ(DAG_get_curves_on_surface(m_node)->flags & COS_TRIM_EDGE, 0U);
}

TEST_F(SurfaceCurves, FacesAreAddedAndTaken) {
    zq_face *a = newFace(), *b = newFace(), *c = newFace();
    zq_face* ring = nullptr;
    // Two of the faces already share a ring when they are added. Each must still end up in the
    // node's ring once, in the order a, b, c, with c closing the ring before a.
    zq_join_ring(ring, a);
    zq_join_ring(ring, b);
    for (zq_face* face : {a, b, c}) EXPECT_TRUE(DAG_add_zq_face(m_node, face));
    EXPECT_EQ(DAG_get_first_trim_region(m_node), a);
    EXPECT_EQ(a->next, b);
    EXPECT_EQ(a->prev, c);
    EXPECT_EQ(b->surface, DAG_get_zq_surface(m_node));
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_TRIMMED);

    Dag_node* other = newSurfaceNode();
    DAG_copy_zq_faces(m_node, other);
    EXPECT_EQ(zq_ring_length(DAG_get_first_trim_region(other)), 3);
    EXPECT_EQ(DAG_get_first_trim_region(other)->surface, DAG_get_zq_surface(other));
    EXPECT_EQ(a->surface, DAG_get_zq_surface(m_node));

    // The faces belong to the caller from here on, hence the deletes at the end.
    zq_face* taken = DAG_steal_zq_faces(m_node);
    EXPECT_EQ(taken, a);
    EXPECT_EQ(DAG_get_first_trim_region(m_node), nullptr);
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_TRIMMED);
    for (zq_face* face : {a, b, c}) zq_delete(&face);
}

TEST_F(SurfaceCurves, TrimmedFacesFollowTheirSurface) {
    DAG_add_zq_face(m_node, newFace());
    MO_trim_record_set_stage_faces(DAG_get_trim_face(m_node), 1);
    // Three spans instead of one make this a surface of another make, which comes in a record of
    // its own. The faces on show and those kept for stage 1 both point to the old record and must
    // be turned to the new one.
    edit([&] { DAG_replace_zq_surface(m_node, newSurface(3)); });
    EXPECT_EQ(DAG_get_first_trim_region(m_node)->surface, DAG_get_zq_surface(m_node));
    EXPECT_EQ(MO_trim_record_stage_faces(DAG_get_trim_face(m_node), 1)->surface, DAG_get_zq_surface(m_node));
    undo();
    EXPECT_EQ(DAG_get_first_trim_region(m_node)->surface, DAG_get_zq_surface(m_node));
}

TEST_F(SurfaceCurves, ATrimmedSurfaceIsCopiedAndFreed) {
    DAG_add_zq_face(m_node, newFace());
    MO_trim_record_add_pick(DAG_get_trim_face(m_node), 1, 0.5, 0.5);
    draw(1)->flags = COS_TRIM_EDGE;
    draw(2)->flags = COS_INTERNAL;
    DAG_update_trim_info(m_node);

    Dag_node* copy = make("copy");
    // The copy leaves out the internal curve at height 2 and points its faces at its own surface.
    // ASSERT_TRUE leaves just the lambda if it fails, not the test.
    edit([&] { ASSERT_TRUE(DAG_contents(DAG_get_type(m_node)).copy(m_node, copy)); });
    EXPECT_EQ(DAG_get_type(copy), DAG_SURFACE_TRIMMED);
    EXPECT_EQ(curves(copy), Heights({1}));
    const Trim_info* trims = DAG_get_trim_face(copy);
    EXPECT_EQ(trims->face->surface, DAG_get_zq_surface(copy));
    EXPECT_EQ(MO_trim_record_stage_points(trims, 1).size(), 1U);

    DAG_delete_node(m_node);
    undo();  // the copy alone
    EXPECT_EQ(DAG_get_down(copy), nullptr);
}

TEST_F(SurfaceCurves, OnlyLooseCurvesAreCleanedAway) {
    // Static because the answer below is a lambda without captures, which can't reach a local
    // variable.
    static const MO_Curve_on_Surface* used;
    used = draw(1);
    const Answered history(sceneAsks.isCurveInUse,
                           [](const MO_Curve_on_Surface* cos) { return cos == used; });
    draw(2);
    // Curve 1 is kept by the answer above and this one by its flag, so 2 and 4 are the loose ones.
    draw(3)->flags = COS_TRIM_CURVE;
    draw(4);
    DAG_delete_loose_curves_on_surface();
    EXPECT_EQ(curves(m_node), Heights({1, 3}));
}

TEST_F(SurfaceCurves, LooseOnesAreCleanedAwayThoughWhoHearsOfOneDeletesTheNext) {
    for (const double height : {1, 2, 3, 4}) draw(height);
    Dag_node* const other = newSurfaceNode();
    DAG_create_curve_on_surface(other, newSpline(1, 1, 5));
    static MO_Curve_on_Surface* next;
    next = DAG_get_curve_on_surface_n(m_node, 2);
    const auto deleteNext = [](int, MO_Curve_on_Surface*) {
        // The pointer is cleared before the call, since deleting curve 2 is announced too and
        // leads back here. A walk that had noted curve 2 as its next stop while deleting curve 1
        // would go on from a curve that has left the list.
        DAG_delete_curve_on_surface(std::exchange(next, nullptr));
    };
    MSG_connect_cos_deleted(deleteNext);
    edit([] { DAG_delete_loose_curves_on_surface(); });
    MSG_disconnect_cos_deleted(deleteNext);
    EXPECT_EQ(curves(m_node), Heights());
    EXPECT_EQ(curves(other), Heights());
    undo();
    EXPECT_EQ(curves(m_node), Heights({1, 2, 3, 4}));
}

TEST_F(SurfaceCurves, RecordsAreMadeToFit) {
    zq_spline* flat = newSpline(1, 2, 0, 2);
    // The record needs three coordinates and weights, while the spline has two coordinates and
    // none. The conversion is done on a copy, so the caller still owns the flat one and deletes
    // it.
    MO_Curve_on_Surface* cos = MO_cos_create(m_node, flat, true, true, this);
    ASSERT_NE(cos, nullptr);
    EXPECT_EQ(flat->dim, 2) << "the caller's curve was to be copied";
    EXPECT_EQ(cos->spline->dim, 3);
    EXPECT_TRUE(cos->spline->rational);
    EXPECT_EQ(cos->precision[0], 2U);
    EXPECT_EQ(cos->ownerKey, this);
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE_WITH_CURVES);
    zq_delete(&flat);

    MO_cos_free(&cos);
    EXPECT_EQ(cos, nullptr);
    // Freeing clears the caller's pointer, and a second call with null does nothing.
    MO_cos_free(&cos);
    EXPECT_EQ(DAG_get_curves_on_surface(m_node), nullptr);
    EXPECT_EQ(DAG_get_type(m_node), DAG_SURFACE);
}

TEST_F(SurfaceCurves, AreAnnouncedWhereTheyLie) {
    static std::vector<const Dag_node*> seen;
    // A static list outlives the test and would still be filled if the test were repeated in one
    // process.
    seen.clear();
    const auto listen = [](int, MO_Curve_on_Surface* cos) {
        EXPECT_TRUE(DAG_get_curves_on_surface(cos->surfaceNode) == cos);
        seen.push_back(cos->surfaceNode);
    };
    // The plus turns the lambda into a plain function pointer, the same one for connecting and
    // disconnecting.
    MSG_connect_cos_created(+listen);
    edit([&] { draw(1); });
    undo();
    redo();  // comes back, and isn't created again
    MSG_disconnect_cos_created(+listen);
    EXPECT_EQ(seen, std::vector<const Dag_node*>{m_node});
}

/// Whoever drew a curve may let it go while its node shows another surface.
TEST_F(SurfaceCurves, ComeAndGoWithTheirSurface) {
    MO_Curve_on_Surface* first = draw(1);
    draw(2);
    // The old surface goes into the history together with its curves, which then lie on no node.
    edit([&] { DAG_swap_contents(m_node, DAG_SURFACE, DAG_new_record(m_node, newSurface())); });
    EXPECT_EQ(first->surfaceNode, nullptr);
    edit([&] {
        draw(3);
        // This curve is off the node, yet its deletion belongs to the step, so undo has to return
        // it to the stored surface before that surface comes back.
        DAG_delete_curve_on_surface(first);
    });
    EXPECT_EQ(curves(m_node), Heights({3}));
    undo(), undo();
    EXPECT_EQ(curves(m_node), Heights({1, 2}));
    EXPECT_EQ(first->surfaceNode, m_node);
    // Repeats the swap alone, so the new surface shows without the curve at height 3.
    redo();
    EXPECT_EQ(curves(m_node), Heights());
}

void freeAgain(int, MO_Curve_on_Surface* cos) {
    // The pointer is this function's own copy. Clearing it doesn't tell the outer call that the
    // record was freed here, so MO_cos_free itself has to notice the nested call.
    MO_cos_free(&cos);
}

TEST_F(SurfaceCurves, AListenerMayFreeWhatIsBeingFreed) {
    MSG_connect_cos_destroyed(freeAgain);
    draw(1);
    MO_Curve_on_Surface* second = draw(2);
    MO_Curve_on_Surface* first = DAG_get_curves_on_surface(m_node);
    MO_cos_free(&first);
    EXPECT_EQ(DAG_get_curves_on_surface(m_node), second);
    MO_cos_free(&second);
    MSG_disconnect_cos_destroyed(freeAgain);
}

}  // namespace
