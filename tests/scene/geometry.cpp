/*
 * Tests how splines, surfaces and shells are put on nodes, replaced, edited, shared, stolen and
 * copied, and how undo brings them back. Most tests show a node below the world, change it inside
 * edit(), and compare pointers as well as values, since a replacement of the same make keeps the
 * old object and takes only the new values. A call that succeeds takes over the geometry it is
 * given; what it refuses stays with the test, which deletes it. Listeners are connected by plain
 * function and must be disconnected before the test ends, as they would hear later tests too.
 */
#include "scene/shapes/geometry.h"

#include "../answered.h"
#include "application/redraw.h"
#include "application/undo.h"
#include "base/undo.h"
#include "events/events.h"
#include "scene.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/vertex_moves.h"
#include "shading/render_info.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Geometry : public Scene {
 protected:
    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // The y of the first control vertex, which newSpline() sets from its third argument; it tells
    // one spline's values from another's.
    static double heightOf(const zq_spline* spline) { return spline->cv(0)[1]; }
};

TEST_F(Geometry, IsMadeFitForNodes) {
    zq_spline* chained = newSpline(3, 1);
    // Built unfit on purpose: two-dimensional, closed in form and linked into a ring with chained.
    // The node must make it three-dimensional, rational, open and alone in its ring.
    zq_spline* spline = zq_bld_bs(2, chained, chained, 0, 3, 1, 0, ZQ_FORM_CLOSED);
    Dag_node* node = show(DAG_new_spline_node(spline));
    EXPECT_STREQ(DAG_get_name(node), "spline");
    EXPECT_EQ(spline->dim, 3);
    EXPECT_TRUE(spline->rational);
    EXPECT_EQ(spline->form, ZQ_FORM_OPEN);
    EXPECT_EQ(spline->next, spline);
    // Taking the spline out must close the ring behind it. The neighbour never joined the node, so
    // the test still owns it.
    EXPECT_EQ(chained->next, chained);
    zq_delete(&chained);
}

TEST_F(Geometry, SplinesMakeCurvesAndFaces) {
    Dag_node* node = make("n");
    zq_spline *a = newSpline(), *b = newSpline();
    edit([&] { EXPECT_TRUE(DAG_add_zq_spline(node, a)); });
    // The number of splines decides the type: one makes a curve, two a face. Undo therefore has to
    // step back through face, curve and empty group.
    edit([&] { EXPECT_TRUE(DAG_add_zq_spline(node, b)); });
    EXPECT_EQ(DAG_get_type(node), DAG_FACE);
    EXPECT_EQ(DAG_get_spline_n(node, 2), b);
    // Splines are counted from 1, so 3 is one past the end and gives null rather than an error.
    EXPECT_EQ(DAG_get_spline_n(node, 3), nullptr);

    zq_cnode* cv = zq_cv_node(b, 1);
    EXPECT_EQ(DAG_spline_index_of_cv(node, cv), 2);
    EXPECT_EQ(DAG_get_spline_of_cv(node, cv), b);

    undo();
    EXPECT_EQ(DAG_get_type(node), DAG_CURVE);
    EXPECT_EQ(DAG_count_splines(node), 1);
    undo();
    EXPECT_EQ(DAG_get_type(node), DAG_GROUP_EMPTY);
    EXPECT_EQ(DAG_get_down(node), nullptr);
    redo();
    // The very same object returns, so undo must keep the spline alive while it is off the node.
    EXPECT_EQ(DAG_get_zq_spline(node), a);
}

TEST_F(Geometry, OtherNodesRefuseSplines) {
    Dag_node* surface = show(DAG_new_surface_node(newSurface()));
    zq_spline* spline = newSpline();
    // One spline is offered to every refusing call, which works only because none of them takes it
    // over or frees it.
    EXPECT_FALSE(DAG_add_zq_spline(surface, spline));
    EXPECT_FALSE(DAG_replace_zq_spline_n(surface, 1, spline));
    EXPECT_FALSE(DAG_add_zq_spline(VO_getWorld(), spline));
    EXPECT_EQ(DAG_replace_zq_spline(nullptr, spline, nullptr), nullptr);
    zq_delete(&spline);
}

// Starts at a value that no case expects, so a listener that was never called shows up in the
// first case.
int sameRange = -1;
void noteRange(int, Dag_node*, int same) {
    sameRange = same;
}

TEST_F(Geometry, LikeReplacesLikeInPlace) {
    // Only equal degree and equal spans allow replacement in place. The parameter range is
    // reported separately: degree 2 with 2 spans covers the range of degree 3 with 2 spans, yet
    // needs a new object.
    const struct {
        const char* what;
        zq_spline* spline;
        bool inPlace;
        int sameRange;
    } cases[] = {
        {"same make", newSpline(3, 2, 5), true, 1},
        {"more spans", newSpline(3, 3, 5), false, 0},
        {"other degree, same range", newSpline(2, 2, 5), false, 1},
    };
    MSG_connect_dag_replace_geometry_pre(noteRange);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        zq_spline* before = newSpline(3, 2, 1);
        Dag_node* node = show(DAG_new_spline_node(before));
        // Fetched before the edit and read after it: in place, the address stays good and the
        // number behind it changes from 1 to 5.
        const double* cv = zq_cv_node(before, 0)->Pw;
        edit([&] { DAG_replace_zq_spline(node, c.spline); });
        EXPECT_EQ(DAG_get_zq_spline(node) == before, c.inPlace);
        EXPECT_EQ(heightOf(DAG_get_zq_spline(node)), 5);
        EXPECT_EQ(sameRange, c.sameRange);
        if (c.inPlace) {
            EXPECT_EQ(cv[1], 5) << "control nodes see the new values";
        }
        undo();
        // Holds for both ways of replacing: either the old values return to the same object, or
        // the old object returns to the node.
        EXPECT_EQ(DAG_get_zq_spline(node), before);
        EXPECT_EQ(heightOf(before), 1);
        redo();
        EXPECT_EQ(heightOf(DAG_get_zq_spline(node)), 5);
    }
    MSG_disconnect_dag_replace_geometry_pre(noteRange);
}

/// Programs change the old geometry when they hear that other comes.
TEST_F(Geometry, UndoTakesBackWhatListenersDidBefore) {
    Dag_node* node = show(DAG_new_surface_node(newSurface(2)));
    const auto lift = [](int, Dag_node* surface, int) {
        static constinit bool isLifting = false;
        // Undo and redo must not be answered with fresh changes, and the flag stops the listener
        // from answering news that its own move may cause.
        if (VO_undo_is_active() || std::exchange(isLifting, true)) return;
        const double position[] = {0, 0, 7, 1};
        DAG_move_surface_cv(surface, 0, 0, position);
        isLifting = false;
    };
    // Copies of the numbers, not references, because the surface itself changes below.
    const std::vector<double> before = DAG_get_zq_surface(node)->cvs;
    MSG_connect_dag_replace_geometry_pre(lift);
    edit([&] { DAG_replace_zq_surface(node, newSurface(3)); });
    MSG_disconnect_dag_replace_geometry_pre(lift);
    const std::vector<double> after = DAG_get_zq_surface(node)->cvs;
    // A second round shows that undo and redo leave each other's saved state intact. Each undo
    // must reverse both the listener's move and the replacement that followed it.
    for (int i = 0; i < 2; ++i) {
        undo();
        EXPECT_EQ(DAG_get_zq_surface(node)->cvs, before);
        redo();
        EXPECT_EQ(DAG_get_zq_surface(node)->cvs, after);
    }
}

/// What comes could have lent its values to the surface that was there, and can't to the listener's.
TEST_F(Geometry, WhatListenersPutThereBeforeIsReplacedInTurn) {
    Dag_node* node = show(DAG_new_surface_node(newSurface(2)));
    const auto replace = [](int, Dag_node* surface, int) {
        static constinit bool isReplacing = false;
        if (VO_undo_is_active() || std::exchange(isReplacing, true)) return;
        // This replacement is announced as well, so without the flag the listener would call
        // itself without end.
        DAG_replace_zq_surface(surface, newSurface(5, 1));
        isReplacing = false;
    };
    const std::vector<double> before = DAG_get_zq_surface(node)->cvs;
    MSG_connect_dag_replace_geometry_pre(replace);
    // Two spans match the surface that was there when the edit began, but by the time the values
    // go in, the listener has put one with five spans there. The choice between in place and new
    // must be made against that one.
    edit([&] { DAG_replace_zq_surface(node, newSurface(2, 3)); });
    MSG_disconnect_dag_replace_geometry_pre(replace);
    const std::vector<double> after = DAG_get_zq_surface(node)->cvs;
    EXPECT_EQ(after.size(), before.size());
    EXPECT_NE(after, before);
    for (int i = 0; i < 2; ++i) {
        undo();
        EXPECT_EQ(DAG_get_zq_surface(node)->cvs, before);
        redo();
        EXPECT_EQ(DAG_get_zq_surface(node)->cvs, after);
    }
}

TEST_F(Geometry, ListenersAreToldOfWhatOneBeforeThemDeleted) {
    static std::string told;
    Dag_node* node = show(DAG_new_surface_node(newSurface()));
    const auto remove = [](int, Dag_node* node) { DAG_delete_node(node); };
    const auto look = [](int, Dag_node*) { told += "looked "; };
    const auto note = [](int, Dag_node*) { told += "freed "; };
    // The order of connection is the point: remove runs first, and look must still be called with
    // a usable node. Its memory goes only after the last listener, so "freed" comes last.
    MSG_connect_dag_modified_geometry(remove);
    MSG_connect_dag_modified_geometry(look);
    MSG_connect_dag_destroyed(note);
    MSG_send_dag_modified_geometry(node);
    MSG_disconnect_dag_modified_geometry(remove);
    MSG_disconnect_dag_modified_geometry(look);
    MSG_disconnect_dag_destroyed(note);
    EXPECT_EQ(told, "looked freed ");
}

TEST_F(Geometry, DescribedCurvesAreNeverReplacedInPlace) {
    zq_spline* before = newSpline();
    Dag_node* node = show(DAG_new_spline_node(before));
    EXPECT_EQ(DAG_get_key_points_hanger(node), nullptr);
    // A mere question must not create control nodes, because they make later replacements do more
    // work.
    EXPECT_EQ(before->nodes, nullptr) << "asking made control nodes";
    DAG_cv_add_hanger(zq_first_cv_node(before), HL_ATTRIBUTES, 6, nullptr);
    EXPECT_NE(DAG_get_key_points_hanger(node), nullptr);
    // The new spline is of the same make and would normally go in place; the hanger on the control
    // node rules that out.
    edit([&] { DAG_replace_zq_spline(node, newSpline()); });
    EXPECT_NE(DAG_get_zq_spline(node), before);
}

TEST_F(Geometry, SurfacesShareTheirValuesWithNobodyElse) {
    zq_surface* ours = newSurface(1, 1);
    Dag_node* node = show(DAG_new_surface_node(ours));
    zq_surface* given = newSurface(1, 2);
    // share and given use the same values. After the replacement, neither the edit nor its undo
    // may write into them, or share would drop from 2 to 1.
    zq_surface* share = zq_srf_share(given);
    edit([&] { EXPECT_EQ(DAG_replace_zq_surface(node, given), node); });
    EXPECT_EQ(DAG_get_zq_surface(node), ours);
    EXPECT_EQ(ours->cv(0, 0)[2], 2);
    EXPECT_EQ(share->cv(0, 0)[2], 2);
    undo();
    EXPECT_EQ(ours->cv(0, 0)[2], 1);
    EXPECT_EQ(share->cv(0, 0)[2], 2) << "undo changed a surface that others hold";
    zq_delete(&share);
}

int withdrawn = 0;
void countWithdrawn(int kind, void*) {
    // A comparison adds 1 or 0, so other kinds are ignored. 69 is also the kind under which the
    // hanger tests look up a control node's list.
    withdrawn += kind == 69;
}

TEST_F(Geometry, OnlyKnownControlNodesAreWithdrawn) {
    MSG_connect_vertex_left(countWithdrawn);
    withdrawn = 0;
    Dag_node* node = show(DAG_new_spline_node(newSpline(3, 2)));
    // Nobody has asked for a control node yet, so there is nothing to withdraw.
    DAG_replace_zq_spline(node, newSpline(3, 4));
    EXPECT_EQ(withdrawn, 0);
    // Asking for one node makes them all. With 4 spans of degree 3 there are 9, one for each knot,
    // although the curve has only 7 control vertices.
    zq_cv_node(DAG_get_zq_spline(node), 0);
    edit([&] { DAG_replace_zq_spline(node, newSpline(3, 2)); });
    EXPECT_EQ(withdrawn, 4 + 2 * 3 - 1) << "one for each knot";
    MSG_disconnect_vertex_left(countWithdrawn);
}

TEST_F(Geometry, RecordsLeaveAndReturnInOrder) {
    Dag_node* node = show(DAG_new_face_node(newSpline(3, 1)));
    DAG_add_zq_spline(node, newSpline(3, 2));
    DAG_add_zq_spline(node, newSpline(3, 3));
    Spline_surface *first = DAG_get_spline_surface_n(node, 1), *second = first->next, *third = second->next;
    // Render info sits on the first record of the node, so it has to move on when that record
    // leaves and come back when it returns.
    AR_ObjectInfo* info = first->renderInfo = IR_newRenderInfo(node);

    edit([&] { DAG_delete_spline_surface_n(node, 1); });
    EXPECT_EQ(DAG_get_spline_surface(node), second);
    EXPECT_EQ(second->renderInfo, info);
    // Numbers shift after each deletion: of first, second and third, the calls with 1, 2 and 1
    // remove first, third and second. Undo must put each back in its old place.
    edit([&] { DAG_delete_spline_surface_n(node, 2); });
    EXPECT_EQ(DAG_count_splines(node), 1);
    edit([&] { DAG_delete_spline_surface_n(node, 1); });
    EXPECT_EQ(DAG_get_type(node), DAG_GROUP_EMPTY);

    for (int i = 0; i < 3; ++i) undo();
    EXPECT_EQ(DAG_get_type(node), DAG_FACE);
    EXPECT_EQ(DAG_get_spline_surface_n(node, 1), first);
    EXPECT_EQ(DAG_get_spline_surface_n(node, 2), second);
    EXPECT_EQ(DAG_get_spline_surface_n(node, 3), third);
    EXPECT_EQ(first->renderInfo, info);
    EXPECT_EQ(second->renderInfo, nullptr);
}

TEST_F(Geometry, StolenGeometryIsTheCallers) {
    Dag_node* curve = show(DAG_new_spline_node(newSpline()));
    Dag_node* surface = show(DAG_new_surface_node(newSurface()));
    zq_spline* spline = DAG_steal_zq_spline(curve);
    zq_surface* stolen = DAG_steal_zq_surface(surface);
    ASSERT_TRUE(spline && stolen);
    EXPECT_EQ(DAG_get_zq_spline(curve), nullptr);
    // Only the surface is taken; its record stays on the node, and a second attempt finds nothing
    // to steal.
    EXPECT_NE(DAG_get_spline_surface(surface), nullptr);
    EXPECT_EQ(DAG_steal_zq_surface(surface), nullptr);
    zq_delete(&spline);
    zq_delete(&stolen);
    DAG_replace_zq_spline(curve, newSpline());
    EXPECT_NE(DAG_get_zq_spline(curve), nullptr);
}

TEST_F(Geometry, ShellsAreReplacedForGood) {
    Dag_node* node = show(DAG_new_shell_node(new zq_shell));
    Spline_surface* record = DAG_get_spline_surface(node);
    auto* shell = new zq_shell;
    EXPECT_EQ(DAG_replace_zq_shell(node, shell), node);
    EXPECT_EQ(DAG_get_zq_shell(node), shell);
    // The record is kept and only the shell in it changes, so pointers to the record stay good.
    EXPECT_EQ(DAG_get_spline_surface(node), record);

    Dag_node* curve = show(DAG_new_spline_node(newSpline()));
    auto* refused = new zq_shell;
    EXPECT_EQ(DAG_replace_zq_shell(curve, refused), nullptr);
    zq_delete(&refused);
}

TEST_F(Geometry, InstancesShowTheSame) {
    Dag_node* first = show(DAG_new_spline_node(newSpline()));
    Dag_node* second = DAG_new_node("second");
    DAG_insert_instance(first, second);
    // Added through the second instance, yet seen through both, since they share one list of
    // records. Each record names the first instance as its node.
    edit([&] { DAG_add_zq_spline(second, newSpline()); });
    checkScene();
    EXPECT_EQ(DAG_count_splines(first), 2);
    EXPECT_EQ(DAG_get_spline_surface(first)->next->node, first);
    // The records outlive this instance and must name the one that remains. Undoing both steps has
    // to hand them back to first.
    edit([&] { DAG_delete_node(first); });
    EXPECT_EQ(DAG_get_spline_surface(second)->node, second);
    edit([&] { DAG_delete_spline_surface_n(second, 1); });
    undo();
    undo();
    EXPECT_EQ(DAG_get_spline_surface(second)->node, first);
}

TEST_F(Geometry, IsCopiedWithItsNode) {
    Dag_node* node = show(DAG_new_face_node(newSpline(3, 1, 4)));
    DAG_add_zq_spline(node, newSpline(3, 2));
    DAG_get_spline_surface(node)->drawFlags = 7;
    Dag_node* copy = make("copy");
    // The copy gets splines of its own with equal values, while settings such as drawFlags are
    // carried over from the record.
    ASSERT_TRUE(DAG_contents(DAG_FACE).copy(node, copy));
    EXPECT_EQ(DAG_get_type(copy), DAG_FACE);
    EXPECT_EQ(DAG_count_splines(copy), 2);
    EXPECT_NE(DAG_get_zq_spline(copy), DAG_get_zq_spline(node));
    EXPECT_EQ(heightOf(DAG_get_zq_spline(copy)), 4);
    EXPECT_EQ(DAG_get_spline_surface(copy)->drawFlags, 7);
}

TEST_F(Geometry, VerticesFindTheirPointsAfterAnEditThatFailed) {
    zq_spline* spline = newSpline();
    const Dag_node* node = show(DAG_new_spline_node(spline));
    const zq_cnode* first = zq_cv_node(spline, 0);
    EXPECT_FALSE(DAG_edit_zq_spline(DAG_get_spline_surface(node), Vertices::Keep, [](zq_spline* changed) {
        // The assignment gives the spline another buffer and frees the one that control nodes
        // point into. Returning false fails the edit, but the pointers must be set right all the
        // same.
        changed->cvs = std::vector<double>(1000);
        return false;
    }));
    EXPECT_EQ(first->Pw, spline->cv(0));
}

TEST_F(Geometry, AChangeOfAFewNumbersKeepsNoMore) {
    constexpr int kSpans = 100;
    zq_surface* surface = newSurface(kSpans);
    Dag_node* node = show(DAG_new_surface_node(surface));
    const size_t before = qxUndo::getInstalledManager()->bytesUsed(), whole = DAG_zq_bytes(surface);
    for (int i = 0; i < kSpans; ++i)
        edit([&] {
            // A whole copy is handed in though one number differs. Undo may keep only the
            // difference: 100 edits must cost less than 10 full surfaces.
            zq_surface* changed = zq_copy(DAG_get_zq_surface(node));
            changed->cv(i, 0)[2] = i + 1;
            DAG_replace_zq_surface(node, changed);
        });
    EXPECT_LT(qxUndo::getInstalledManager()->bytesUsed() - before, kSpans / 10 * whole);
    undo();
    undo();
    redo();
    // Two undos take back edits 99 and 98, and the redo repeats 98. So vertex 98 holds 99 again
    // and vertex 99 is back at 0.
    EXPECT_EQ(surface->cv(kSpans - 2, 0)[2], kSpans - 1);
    EXPECT_EQ(surface->cv(kSpans - 1, 0)[2], 0);
}

TEST_F(Geometry, AnEditOfAFewNumbersKeepsNoMore) {
    constexpr int kSpans = 400;
    zq_spline* spline = newSpline(3, kSpans);
    Dag_node* node = show(DAG_new_spline_node(spline));
    const size_t before = qxUndo::getInstalledManager()->bytesUsed(), whole = DAG_zq_bytes(spline);
    for (int i = 0; i < kSpans; ++i)
        edit([&] {
            DAG_edit_zq_spline(DAG_get_spline_surface(node), Vertices::Keep,
                               [i](zq_spline* s) { return s->cv(i)[2] = i + 1; });
        });
    EXPECT_LT(qxUndo::getInstalledManager()->bytesUsed() - before, kSpans / 10 * whole);
    undo();
    undo();
    redo();
    EXPECT_EQ(spline->cv(kSpans - 2)[2], kSpans - 1);
    EXPECT_EQ(spline->cv(kSpans - 1)[2], 0);
}

}  // namespace
