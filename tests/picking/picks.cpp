/*
 * Picks and unpicks items and checks three things that have to agree: the pick lists, the pick
 * words of the nodes around each item and the marks on control nodes. Changes gather until
 * dag_send_pick_flags_modified or DAG_flush_pick_list_modified announces them, so words and marks
 * are read only after sending. The fixture's listeners note what was announced. Two long random
 * tests compare marks that grew step by step with marks worked out from nothing.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <utility>

#include "../answered.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/report.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "picking/picks_aside.h"
#include "scene/asks.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

using namespace scene_test;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

class Picks : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        MSG_connect_dag_pick_flags_modified(noteNode);
        MSG_connect_pick_list_modified(noteList);
    }
    // The state goes back to its default before the picks are cleared, because clearing in another
    // mode leaves the active list alone. The listeners go last, so that they still hear of the
    // clearing.
    void TearDown() override {
        PK_set_mixing_allowed(false);
        PK_set_pick_state({});
        PK_clear_picks();
        MSG_disconnect_dag_pick_flags_modified(noteNode);
        MSG_disconnect_pick_list_modified(noteList);
        Scene::TearDown();
    }

    // Answers whether the list has changed; false if the node was picked already.
    static bool pick(Dag_node* node) { return PK_pick_item(ITEM_NODE, node, DAG_get_parent(node)); }
    /// The names of the nodes that are announced.
    static std::vector<std::string> announced() {
        told.clear();
        dag_send_pick_flags_modified();
        return std::exchange(told, {});
    }
    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }

    // Counts the announcements of a changed pick list. It is static because the listeners are
    // plain functions; tests set it to 0 themselves.
    static inline int lists = 0;

    static inline std::vector<std::string> told;

 private:
    static void noteNode(int, Dag_node* node) { told.push_back(node->name); }
    static void noteList(int) { ++lists; }
};

TEST_F(Picks, ShowAtTheNodesAroundThem) {
    Dag_node* top = make("top");
    Dag_node* group = make("group", top);
    Dag_node* inside = make("inside", make("middle", group));
    make("other", top);

    EXPECT_TRUE(pick(group));
    EXPECT_FALSE(pick(group));
    // A pick reaches up to the world and down to everything below the node. "other" lies beside it
    // and isn't told.
    EXPECT_THAT(announced(), UnorderedElementsAre("world_node", "top", "group", "middle", "inside"));
    EXPECT_EQ(group->pickWord, PICK_ACTIVE);
    EXPECT_EQ(inside->pickWord, PICK_BELOW_ACTIVE | 1);
    // Above a pick there is no flag, only the number of picks below.
    EXPECT_EQ(top->pickWord, 1U);
    EXPECT_THAT(announced(), IsEmpty()) << "nothing has changed";
    DAG_refresh_all_pick_flags();
    // The five from before and "other". This call announces by itself, without a sending.
    EXPECT_EQ(told.size(), 6U) << "all the same, every node there is";

    PK_set_pick_state({.mode = PickListMode::Current});
    // The current list is separate from the active one, so the same node can be picked in both.
    EXPECT_FALSE(PK_is_picked(ITEM_NODE, group, top));
    EXPECT_TRUE(pick(group));
    // Nodes above aren't told again: their words are the same as before.
    EXPECT_THAT(announced(), UnorderedElementsAre("group", "middle", "inside"));
    EXPECT_EQ(group->pickWord, PICK_ACTIVE | PICK_CURRENT);
    EXPECT_TRUE(DAG_is_picked_current_or_below(inside));

    PK_clear_picks();
    PK_set_pick_state({});
    // Clearing in the current mode left the active pick standing, so it can still be unpicked
    // here, once.
    EXPECT_TRUE(PK_unpick_item(ITEM_NODE, group, top));
    EXPECT_FALSE(PK_unpick_item(ITEM_NODE, group, top));
    // Both removals are told in a single announcement.
    EXPECT_EQ(announced().size(), 5U);
    EXPECT_FALSE(DAG_is_pick_word_set(inside) || DAG_is_pick_word_set(top));
}

TEST_F(Picks, HoldNothingTwice) {
    Dag_node* group = make("group");
    Dag_node* inner = make("inner", group);
    Dag_node* curve = DAG_new_spline_node(newSpline(), "curve");
    DAG_insert_below(inner, curve);
    Dag_node* other = make("other", group);
    Dag_node* instance = DAG_new_node("instance");
    // The instance shows the children of group, so inner, curve and other are found below both.
    DAG_insert_instance(group, instance);
    const auto pickVertex = [&] {
        PK_pick_item(ITEM_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), 1), curve);
    };
    pickVertex();
    pick(other);
    // A node drives out what lies below it. The vertex belongs to curve, which lies in inner;
    // other lies beside it and stays.
    pick(inner);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(other, inner)) << "the vertex lies in it";
    pick(instance);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(instance)) << "which shows the same nodes";
    // It works upwards too: a part drives out the node that holds it, here by way of the instance.
    pickVertex();
    EXPECT_THAT(PK_active_nodes(), ElementsAre(curve));
    // The list names curve in either case, so kind and length are needed to see that the vertex
    // made way for the whole.
    pick(curve);
    EXPECT_EQ(PK_active_list()->kind(), ITEM_NODE);
    EXPECT_EQ(VO_ll_length(PK_active_list()), 1);
}

/// Each makes way for the other, whichever was picked first.
TEST_F(Picks, HoldNothingInTwoForms) {
    AR_camera_info* camera = DAG_new_camera_record();
    Dag_node* const group = make("group");
    DAG_insert_below(group, DAG_new_camera_eye(camera, "eye"));
    show(DAG_new_camera_view(camera, "view"));
    DAG_insert_below(make("above"), DAG_new_camera_up(camera, "up"));
    Dag_node* const curve = show(DAG_new_spline_node(newSpline(), "curve"));
    Dag_node* const surface = show(DAG_new_surface_node(newSurface(2), "surface"));
    MO_Curve_on_Surface* const drawn = DAG_create_curve_on_surface(surface, newSpline());
    struct Thing {
        int32_t kind;
        void* object;
        Dag_node* owner;
    };
    const auto node = [](Dag_node* each) { return Thing{ITEM_NODE, each, DAG_get_parent(each)}; };
    // The camera as a whole is owned by its eye node, yet it also has to give way to its view and
    // to groups that hold one of its nodes.
    const Thing whole = {ITEM_CAMERA, camera, camera->eyeNode};
    const struct {
        const char* name;
        Thing a, b;
    } rows[] = {
        {"camera and eye", whole, node(camera->eyeNode)},
        {"camera and view", whole, node(camera->viewNode)},
        {"camera and a group with its eye", whole, node(group)},
        {"camera and a group with its up", whole, node(DAG_get_parent(camera->upNode))},
        {"edit point and vertex",
         {ITEM_CURVE_EDIT_POINT, zq_cv_node(DAG_get_zq_spline(curve), 0), curve},
         {ITEM_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), 1), curve}},
        {"curve on a surface and its vertex",
         {ITEM_CURVE_ON_SURFACE, drawn, surface},
         {ITEM_CURVE_ON_SURFACE_CV, zq_cv_node(drawn->spline, 1), surface}},
    };
    // Each pair is tried in both orders. The later pick has to succeed and stand alone in the
    // list.
    for (const auto& row : rows)
        for (const auto& [first, second] : {std::pair(row.a, row.b), std::pair(row.b, row.a)}) {
            SCOPED_TRACE(row.name);
            PK_clear_picks();
            EXPECT_TRUE(PK_pick_item(first.kind, first.object, first.owner));
            EXPECT_TRUE(PK_pick_item(second.kind, second.object, second.owner));
            ASSERT_TRUE(PK_active_list());
            EXPECT_EQ(PK_active_list()->object(), second.object);
            EXPECT_FALSE(PK_active_list()->next);
        }
}

TEST_F(Picks, TellInstancesApart) {
    Dag_node* first = make("first");
    Dag_node* inside = make("inside", first);
    Dag_node* second = DAG_new_node("second");
    DAG_insert_instance(first, second);
    // Added after the instance was made, it still appears below both, because they share their
    // children.
    Dag_node* leaf = make("leaf", inside);

    // Wherever the node appears
    PK_pick_item(DAG_LIGHT, this, leaf);
    dag_send_pick_flags_modified();
    for (Dag_node* node : {first, second}) EXPECT_EQ(node->pickWord, PICK_INSTANCE | 1) << node->name;
    PK_clear_picks();

    const Dag_path throughSecond{{second}}, throughFirst;
    // The path names the instance that was gone through, and the other one stays unmarked.
    PK_pick_item(ITEM_TRIM_EDGE, this, leaf, &throughSecond);
    dag_send_pick_flags_modified();
    EXPECT_EQ(second->pickWord, PICK_INSTANCE | 1);
    EXPECT_EQ(first->pickWord, 0U);
    PK_clear_picks();
}

// Degree 3 with 4 spans: the vertices run from 0 to 6.
TEST_F(Picks, OfPartsAreCountedAndMarked) {
    Dag_node* group = make("group");
    Dag_node* curve = DAG_new_spline_node(newSpline(3, 4), "curve");
    DAG_insert_below(group, curve);
    zq_spline* spline = DAG_get_zq_spline(curve);
    for (const int i : {3, 4}) PK_pick_item(ITEM_CURVE_CV, zq_cv_node(spline, i), curve);
    EXPECT_THAT(announced(), UnorderedElementsAre("world_node", "group", "curve"));
    EXPECT_EQ(DAG_get_pick_index(curve), 2U);
    // Groups count the picked parts below them, not the nodes that have such parts.
    EXPECT_EQ(DAG_get_pick_index(group), 2U);
    EXPECT_EQ(DAG_get_pick_marks(zq_cv_node(spline, 3)), MARK_VERTEX | MARK_HULL | MARK_SPAN);
    EXPECT_EQ(DAG_get_pick_marks(zq_cv_node(spline, 6)), 0);

    // Other parts of the same node: its pick word stays, and it is drawn anew.
    PK_unpick_item(ITEM_CURVE_CV, zq_cv_node(spline, 3), curve);
    PK_pick_item(ITEM_CURVE_CV, zq_cv_node(spline, 6), curve);
    EXPECT_THAT(announced(), ElementsAre("curve"));
    // Only this mark is sure to go. The hull mark can stay, as vertex 4, still picked, also marks
    // the two vertices before it.
    EXPECT_FALSE(DAG_get_pick_marks(zq_cv_node(spline, 3)) & MARK_VERTEX);

    // An edit takes the vertex away, which shows when somebody next asks for the others.
    spline->spans = 2;
    spline->knots.resize(spline->knotCount());
    spline->cvs.resize(static_cast<size_t>(spline->cvCount()) * spline->stride());
    dag_send_pick_flags_modified();
    EXPECT_EQ(VO_ll_length(PK_active_list()), 1);
    EXPECT_EQ(DAG_get_pick_index(curve), 1U);

    PK_clear_picks();
    qx::ReportCapture report;
    EXPECT_FALSE(PK_pick_item(ITEM_CURVE_ON_SURFACE, &report, nullptr)) << "it lies on no surface";
    // An unknown kind is taken into the list and is reported only when marks are worked out. 1234
    // is 0x4d2. The comparison also shows that the refused pick above reported nothing.
    PK_pick_item(1234, this, curve);
    dag_send_pick_flags_modified();
    EXPECT_EQ(report.text(), "Invalid type of item in dag_set_pick_item_flags(): 0x4d2\n");
    EXPECT_FALSE(DAG_is_pick_word_set(curve));
}

/// The marks of all control nodes from the first knot on.
std::string marksOf(zq_spline* spline, uint8_t mark) {
    std::string marks;
    for (const zq_cnode* cv = startt_node(spline); cv; cv = cv->next)
        marks += DAG_get_pick_marks(cv) & mark ? 'x' : '.';
    return marks;
}

TEST_F(Picks, MarkTheSpansThatFollowAVertex) {
    // Each case gives the knots, what is picked and the expected marks of spans and hull, written
    // as `marksOf` writes them.
    struct {
        std::vector<double> knots;
        int vertex;
        int32_t kind;
        const char *spans, *hull;
    } cases[] = {
        // The vertex and the two before it; the line to the next one comes from the vertex itself.
        {{0, 0, 0, 1, 2, 3, 4, 4, 4}, 3, ITEM_CURVE_CV, "..xxxx...", "...xxx..."},
        // What lies before a break stays.
        {{0, 0, 0, 1, 1, 1, 2, 2, 2}, 4, ITEM_CURVE_CV, "...xxxx..", "......x.."},
        {{0, 0, 0, 1, 2, 3, 4, 4, 4}, 0, ITEM_CURVE_CV, "xxx......", "..x......"},
        // An edit point: up to where the curve is clamped, on both sides.
        {{0, 0, 0, 1, 2, 3, 4, 4, 4}, 2, ITEM_CURVE_EDIT_POINT, "..xxxxxx.", "........."},
    };
    for (const auto& [knots, vertex, kind, spans, hull] : cases) {
        Dag_node* curve = show(DAG_new_spline_node(newSpline(3, 4), "curve"));
        zq_spline* spline = DAG_get_zq_spline(curve);
        // The knots are set before picking, since they decide how far a vertex reaches.
        spline->knots = knots;
        PK_pick_item(kind, zq_cv_node(spline, vertex), curve);
        dag_send_pick_flags_modified();
        EXPECT_EQ(marksOf(spline, MARK_SPAN), spans) << vertex;
        EXPECT_EQ(marksOf(spline, MARK_HULL), hull) << vertex;
        // Cleared for the next case, which brings a curve of its own.
        PK_clear_picks();
    }
}

TEST_F(Picks, MarkPatchesAndIsoparmsOfSurfaces) {
    Dag_node* node = show(DAG_new_surface_node(newSurface(4), "surface"));  // cubic along u, linear along v
    zq_surface* surface = DAG_get_zq_surface(node);
    PK_pick_item(ITEM_SURFACE_CV, zq_cv_node(surface, 3, 1), node);
    // Kind and number of an isoparm share one word, so the two are joined with `|`.
    PK_pick_item(ITEM_ISO_ALONG_U | 7, zq_cv_node(surface, 0, 0), node);
    // The second 5 is the same item as the first and isn't counted again: one vertex, one isoparm
    // along u and two along v make 4.
    for (const int number : {5, 2, 5})
        PK_pick_item(ITEM_ISO_V_AT_CV | number, zq_cv_node(surface, 6, 0), node);
    dag_send_pick_flags_modified();
    EXPECT_EQ(DAG_get_pick_index(node), 4U);

    // Read as two rows of 7, first v = 0 and then v = 1. The vertex is at (3, 1), so positions 7
    // to 10 are marked.
    std::string patches;
    for (int j = 0; j < 2; ++j)
        for (int i = 0; i < 7; ++i)
            patches += DAG_get_pick_marks(zq_cv_node(surface, i, j)).u & MARK_PATCH_HULL ? 'x' : '.';
    EXPECT_EQ(patches, ".......xxxx...") << "the row of the vertex, up to it";

    // The numbers come back sorted and without the double, though they were picked as 5, 2, 5.
    EXPECT_THAT(DAG_get_highlighted_isoparms(zq_cv_node(surface, 6, 0), true), ElementsAre(2, 5));
    int along = 0;
    for (int i = 0; i < 7; ++i)
        along += DAG_get_highlighted_isoparms(zq_cv_node(surface, i, 0), false).size();
    EXPECT_EQ(along, 4) << "one for each span";
    PK_clear_picks();
    // The highlighted isoparms are gone at once, without a sending in between.
    EXPECT_TRUE(DAG_get_highlighted_isoparms(zq_cv_node(surface, 6, 0), true).empty());
}

TEST_F(Picks, TakeAlongWhatFollowsThem) {
    // Static because the functions given to `Answered` below capture nothing and still have to see
    // them.
    static Dag_node *cluster, *member, *trailer;
    static std::vector<DAG_ClusterMember> members;
    cluster = make("cluster");
    member = make("member", make("group"));
    make("part", member);
    trailer = make("trailer");
    Dag_node* curve = show(DAG_new_spline_node(newSpline(), "curve"));
    zq_cnode* cv = zq_cv_node(DAG_get_zq_spline(curve), 1);
    cluster->typeWord = DAG_CLUSTER;
    // The cluster has one whole node and one vertex as its members, so both kinds of following are
    // seen.
    members = {{ITEM_NODE, nullptr, {member}}, {ITEM_CURVE_CV, curve, {cv}}};
    const Answered clusters(sceneAsks.membersOfCluster,
                            [](const Dag_node*) { return std::span<const DAG_ClusterMember>(members); });
    // The trailer isn't in the cluster. It follows member, which itself only follows the pick, so
    // the marks have to go on over two steps.
    const Answered constraints(sceneAsks.followersOf, [](const Dag_node* node) {
        return node == member ? std::vector{trailer} : std::vector<Dag_node*>();
    });
    pick(cluster);
    // Marks must neither be lost nor pile up when nothing has changed between two sendings.
    for (int i = 0; i < 2; ++i) {  // the second time as the first
        dag_send_pick_flags_modified();
        EXPECT_EQ(member->pickWord, PICK_RELATED);
        EXPECT_TRUE(DAG_is_pick_related(DAG_get_first_child(member)));
        EXPECT_EQ(member->parent->pickWord, PICK_ABOVE_RELATED);
        EXPECT_EQ(trailer->pickWord, PICK_RELATED);
        EXPECT_EQ(curve->pickWord, PICK_ABOVE_RELATED) << "one of its vertices follows, the curve doesn't";
        EXPECT_TRUE(DAG_get_pick_marks(cv) & MARK_MEMBER);
    }
    // The static list would keep pointers to nodes of this scene, and the cluster would still be
    // asked for members, so both are reset before the scene is taken down.
    cluster->typeWord = DAG_GROUP_EMPTY;
    members.clear();
}

TEST_F(Picks, EndWhenTheirThingsLeaveTheScene) {
    Dag_node* group = make("group");
    Dag_node* curve = DAG_new_spline_node(newSpline(), "curve");
    DAG_insert_below(group, curve);
    Dag_node* surface = show(DAG_new_surface_node(newSurface(), "surface"));
    MO_Curve_on_Surface* onSurface = DAG_create_curve_on_surface(surface, newSpline());
    PK_set_mixing_allowed(true);
    const auto pickAll = [&] {
        PK_pick_item(ITEM_CURVE_CV, zq_cv_node(DAG_get_zq_spline(curve), 1), curve);
        PK_pick_item(ITEM_CURVE_ON_SURFACE, onSurface, surface);
        // The curve as a whole drives out its vertex picked above, which leaves two picks: the
        // curve on the surface, listed by its surface, and the curve.
        pick(curve);
        dag_send_pick_flags_modified();
    };
    pickAll();
    EXPECT_THAT(PK_active_nodes(), ElementsAre(surface, curve));
    // Two steps, so that later one can be redone without the other.
    edit([&] { DAG_delete_node(curve); });
    edit([&] { DAG_delete_curves_on_surface(surface); });
    EXPECT_TRUE(PK_lists_empty());
    undo();
    undo();
    // Undo brings the things back, but not their picks.
    EXPECT_TRUE(PK_lists_empty());
    EXPECT_FALSE(DAG_is_pick_word_set(group) || DAG_is_pick_word_set(curve));

    // Redo takes things away that were picked since.
    pickAll();
    lists = 0;
    // Repeats only the first step, the deletion of curve. Its pick ends with one announcement, and
    // the curve on the surface stays picked.
    redo();
    EXPECT_EQ(lists, 1);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(surface));
    EXPECT_EQ(DAG_get_pick_index(group), 0U);
}

/// What was unpicked, by the names of the nodes.
std::string unpicked() {
    std::string names;
    for (const Pick_item* item = PK_active_unpick_list(); item; item = item->next)
        names += PK_item_dag_node(item)->name + ' ';
    return names;
}

TEST_F(Picks, KeepCurvesOnSurfaceApart) {
    Dag_node* surface = show(DAG_new_surface_node(newSurface(), "surface"));
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(surface, newSpline());
    Dag_node *a = make("a"), *b = make("b");
    pick(a);
    pick(b);
    // Mixing isn't allowed here, so this pick drives out the nodes, and they go to the unpick list
    // in their order.
    PK_pick_item(ITEM_CURVE_ON_SURFACE, curve, surface);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(surface));
    EXPECT_EQ(unpicked(), "a b ");
    PK_unpick_item(ITEM_CURVE_ON_SURFACE, curve, surface);
    // The unpick list holds what the last action took away; a and b aren't in it any more.
    EXPECT_EQ(unpicked(), "surface ");
    DAG_delete_node(surface);
    // Deleted nodes leave the unpick list as well, or it would point at freed memory.
    EXPECT_EQ(unpicked(), "");
}

TEST_F(Picks, ShowTheSameHoweverTheyCame) {
    // Marks that grow with each pick are those that are worked out for all picks at once.
    std::vector<Dag_node*> nodes{VO_getWorld()};
    // The fixed seed makes each run take the same steps, so a round that fails can be reached
    // again.
    std::mt19937 engine(3);
    for (int i = 0; i < 60; ++i) nodes.push_back(make("node", nodes[engine() % nodes.size()]));
    // Instances make some nodes appear at several places, where counts are hardest to keep up.
    for (int i = 40; i < 44; ++i) DAG_insert_instance(nodes[i], nodes.emplace_back(DAG_new_node("instance")));
    const auto words = [&] {
        std::vector<uint32_t> all;
        for (const Dag_node* node : nodes) all.push_back(node->pickWord);
        return all;
    };
    // Goes up to four items down the list, fewer if it ends, and unpicks the one reached. An empty
    // list is left alone.
    const auto unpickAny = [&] {
        const Pick_item* item = PK_active_list();
        for (int i = engine() % 5; i > 0 && item && item->next; --i) item = item->next;
        if (item) PK_unpick_item(ITEM_NODE, item->object(), item->owner());
    };
    for (int round = 0; round < 4000; ++round) {
        // Never number 0, the world, which has no parent to be the owner.
        Dag_node* node = nodes[1 + engine() % (nodes.size() - 1)];
        // One round in 50 works on the current list, the rest on the active one.
        PK_set_pick_state({.mode = round % 50 ? PickListMode::Active : PickListMode::Current});
        // Both branches have to be of one type, hence the cast to void.
        engine() % 2 ? void(pick(node)) : unpickAny();
        // Every 60 rounds both lists are emptied, the current one at once and the active one item
        // by item, to see that counts return to nothing.
        if (round % 60 == 7) {
            PK_set_pick_state({.mode = PickListMode::Current});
            PK_unpick_all();
            announced();
            PK_set_pick_state({});
            while (PK_active_list()) unpickAny();
        }
        // New nodes come into places that may lie below a pick and have to take over its marks.
        if (round % 20 == 7) nodes.push_back(make("node", nodes[engine() % nodes.size()]));
        // In about one round of three nothing is sent, so that several changes wait for one
        // announcement.
        if (engine() % 3) announced();
        if (engine() % 10 && round % 60 != 7) continue;
        announced();
        const std::vector<uint32_t> grown = words();
        // From here on the marks count as unknown, and the next sending works them all out again.
        // They have to equal those that grew.
        DAG_pick_flags_pending();
        announced();
        ASSERT_EQ(grown, words()) << round;
    }
}

TEST_F(Picks, OfPartsShowTheSameHoweverTheyCame) {
    Dag_node* const curve = show(DAG_new_spline_node(newSpline(3, 6), "curve"));
    Dag_node* const sheet = show(DAG_new_surface_node(newSurface(5), "sheet"));
    zq_spline* const spline = DAG_get_zq_spline(curve);
    zq_surface* const surface = DAG_get_zq_surface(sheet);
    // Everything that picks of parts can change: pick words and states of the nodes, then the
    // marks of each control node of both shapes.
    const auto marks = [&] {
        std::vector<uint32_t> all = {curve->pickWord, sheet->pickWord, VO_getWorld()->pickWord, curve->state,
                                     sheet->state};
        for (const zq_cnode* cv = zq_first_cv_node(spline); cv; cv = cv->next)
            all.push_back(DAG_get_pick_marks(cv));
        for (int i = 0; i < surface->u.cvCount(); ++i)
            for (int j = 0; j < surface->v.cvCount(); ++j) {
                const PickMarksUV its = DAG_get_pick_marks(zq_cv_node(surface, i, j));
                // The marks of u and v go into one number, v in the higher bits: 3 and 1 give 259.
                all.push_back(its.u | its.v << 8);
            }
        return all;
    };
    std::mt19937 engine(5);
    for (int round = 0; round < 3000; ++round) {
        // Degree 3 with 5 spans gives the sheet 8 vertices along u and 2 along v, so each (i, j)
        // exists.
        const int i = engine() % 8, j = engine() % 2;
        struct {
            int32_t kind;
            void* object;
            Dag_node* node;
        } const things[] = {{ITEM_CURVE_CV, zq_cv_node(spline, i), curve},
                            {ITEM_CURVE_EDIT_POINT, zq_cv_node(spline, 2 + i % 5), curve},
                            {ITEM_SURFACE_CV, zq_cv_node(surface, i, j), sheet},
                            {ITEM_SURFACE_EDIT_POINT, zq_cv_node(surface, 2 + i % 5, j), sheet},
                            {ITEM_ISO_V_AT_CV | i, zq_cv_node(surface, 3, 0), sheet},
                            {ITEM_NODE, curve, VO_getWorld()}};
        // For 200 rounds out of 300 only vertices and edit points are taken. In the others
        // isoparms and the whole curve join in, and the curve drives out its parts.
        const auto& [kind, object, node] = things[engine() % (round % 300 < 200 ? 4 : 6)];
        engine() % 2 ? PK_pick_item(kind, object, node) : PK_unpick_item(kind, object, node);
        if (engine() % 3) announced();
        // The comparison is made in about one round of five, after the marks had time to grow.
        if (engine() % 5) continue;
        announced();
        const std::vector<uint32_t> grown = marks();
        DAG_pick_flags_pending();
        announced();
        ASSERT_EQ(grown, marks()) << round;
    }
}

TEST_F(Picks, WaitBelowTheListOfATool) {
    Dag_node *a = make("a"), *b = make("b"), *c = make("c");
    pick(a);
    pick(b);
    // The tool starts with a copy of the user's picks and can change it without touching the list
    // below.
    EXPECT_TRUE(PK_push_pick_list(PickContents::Copied));
    EXPECT_TRUE(PK_push_unpick_list(PickContents::None));
    EXPECT_THAT(PK_active_nodes(), ElementsAre(a, b));
    PK_unpick_item(ITEM_NODE, a, a->parent);
    pick(c);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(b, c));
    // A deleted node leaves the waiting list too: a comes back after the pops, though the tool had
    // unpicked it, and b doesn't.
    DAG_delete_node(b);
    PK_pop_unpick_list();
    PK_pop_pick_list();
    EXPECT_THAT(PK_active_nodes(), ElementsAre(a));

    qx::ReportCapture report;
    int lists = 1;
    while (PK_push_pick_list(PickContents::None)) ++lists;
    // The user's list counts as the first, so seven pushes succeed and the eighth is reported and
    // refused.
    EXPECT_EQ(lists, 8);
    EXPECT_EQ(report.text(), "Pick list stack blown\n");
    for (; lists > 1; --lists) PK_pop_pick_list();
    EXPECT_THAT(PK_active_nodes(), ElementsAre(a));
    // The last list can't be taken away. Popping it only empties it.
    PK_pop_pick_list();
    EXPECT_TRUE(PK_lists_empty());
    EXPECT_TRUE(pick(a)) << "the user's list is still there";
}

TEST_F(Picks, ArePutAsideForAnOperation) {
    Dag_node *a = make("a"), *b = make("b");
    pick(a);
    {
        // The lists and the pick state are put aside as long as this object lives, and its end
        // brings both back, so what is picked or set in between doesn't last.
        const PicksAside aside;
        EXPECT_TRUE(PK_lists_empty());
        PK_set_pick_state({.mode = PickListMode::Current});
        pick(b);
    }
    EXPECT_EQ(PK_get_pick_state().mode, PickListMode::Active);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(a));
}

TEST_F(Picks, CountInTheirOrder) {
    Dag_node *group = make("group"), *first = make("first", group), *second = make("second", group);
    // A node without children has none that isn't picked, so the answer is true.
    EXPECT_TRUE(DU_children_all_picked(first));
    for (int round = 0; round < 2; ++round) {
        pick(first);
        EXPECT_FALSE(DU_children_all_picked(group));
        pick(second);
        EXPECT_TRUE(DU_children_all_picked(group));
        // Serial numbers start again at 1001 once everything is unpicked, so the second round
        // expects the same ones.
        EXPECT_EQ(PK_active_list()->serial, 1001U);
        EXPECT_EQ(PK_active_list()->next->serial, 1002U);
        PK_unpick_all();
    }
}

TEST_F(Picks, AreAnnouncedOnceForAll) {
    Dag_node* node = make("node");
    lists = 0;
    pick(node);
    PK_set_pick_state({.mode = PickListMode::Current});
    DAG_flush_pick_list_modified();
    // A flush looks at the list of the mode in force. The change of the active list keeps waiting
    // until that mode is set again.
    EXPECT_EQ(lists, 0) << "of the active list alone";
    PK_set_pick_state({});
    DAG_flush_pick_list_modified();
    // The second flush has nothing left to tell.
    DAG_flush_pick_list_modified();
    EXPECT_EQ(lists, 1);
}

TEST_F(Picks, TellWhatAnEditOfThemChanges) {
    static std::vector<const void*> modified;
    // Kept in variables, so that connecting and disconnecting name the same function. They capture
    // nothing, which is why the list they fill is static.
    const auto note = [](int, Dag_node* node) { modified.push_back(node); };
    const auto noteCurve = [](int, MO_Curve_on_Surface* curve) { modified.push_back(curve); };
    Dag_node* surface = show(DAG_new_surface_node(newSurface(), "surface"));
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(surface, newSpline());
    PK_set_mixing_allowed(true);
    PK_pick_item(ITEM_SURFACE_CV, zq_cv_node(DAG_get_zq_surface(surface), 0, 0), surface);
    PK_pick_item(ITEM_CURVE_ON_SURFACE_CV, zq_cv_node(curve->spline, 0), surface);
    MSG_connect_dag_modified_geometry(note);
    MSG_connect_cos_modified(noteCurve);
    // A vertex of a surface changes the node, while a vertex of a curve on a surface changes that
    // curve alone and not the surface below it.
    for (const Pick_item* item = PK_active_list(); item; item = item->next) MSG_send_item_modified(item);
    MSG_disconnect_dag_modified_geometry(note);
    MSG_disconnect_cos_modified(noteCurve);
    EXPECT_THAT(modified, ElementsAre(surface, curve));
}

TEST_F(Picks, BearListenersThatPickAndDelete) {
    static Dag_node* other;
    Dag_node* node = make("node");
    other = make("other");
    // On hearing of "node" it picks the other one and sends again from within the sending. On
    // hearing of that one it deletes it, while both sendings are still under way.
    const auto listener = [](int, Dag_node* told) {
        if (told->name == "node" && other) {
            pick(other);
            dag_send_pick_flags_modified();
        } else if (told == other) {
            // The pointer is emptied before the deletion starts, so that calls made meanwhile
            // can't delete the node twice.
            DAG_delete_node(std::exchange(other, nullptr));
        }
    };
    MSG_connect_dag_pick_flags_modified(listener);
    pick(node);
    dag_send_pick_flags_modified();
    MSG_disconnect_dag_pick_flags_modified(listener);
    EXPECT_THAT(PK_active_nodes(), ElementsAre(node));
    EXPECT_EQ(children(), "node");
}

TEST_F(Picks, MarksOfNodesThatAreGoneAreLeftAlone) {
    Dag_node* gone = make("gone");
    Dag_node* stays = make("stays");
    pick(gone), pick(stays);
    announced();
    // After this unpick the marks around the node still wait to be sent, and the node is freed
    // before that happens. Nothing that waits may reach for it.
    PK_unpick_node(gone);
    DAG_delete_node(gone);  // and freed, with no step open
    EXPECT_TRUE(DAG_is_picked_any(stays));
    DAG_refresh_all_pick_flags();
    Dag_node* next = make("next");  // likely where the other one was
    // If the new node has the address of the old one, notes kept by address could take it for one
    // already told. It has to be announced both when picked and when unpicked.
    pick(next);
    EXPECT_THAT(announced(), testing::Contains("next"));
    PK_unpick_item(ITEM_NODE, next, DAG_get_parent(next));
    EXPECT_THAT(announced(), testing::Contains("next"));
    EXPECT_FALSE(DAG_is_picked_any(next));
}

TEST_F(Picks, LetGoOfWhatAListenerDeletesWhileItIsPicked) {
    static Dag_node* picked;
    Dag_node* surface = show(DAG_new_surface_node(newSurface(), "surface"));
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(surface, newSpline());
    PK_pick_item(ITEM_CURVE_ON_SURFACE, curve, surface);
    picked = make("node");
    // Runs in the middle of the pick below, and only the first call finds something to delete.
    const auto listener = [](int) {
        if (picked) DAG_delete_node(std::exchange(picked, nullptr));
    };
    MSG_connect_pick_list_modified(listener);
    // The node is deleted before it gets into the list, so the pick has to answer false and must
    // not add it. The curve was driven out already, which leaves the lists empty.
    EXPECT_FALSE(pick(picked)) << "the curve is unpicked for it, and that is announced";
    MSG_disconnect_pick_list_modified(listener);
    EXPECT_TRUE(PK_lists_empty());
}

}  // namespace
