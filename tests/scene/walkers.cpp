/*
 * Checks the walkers that go through the scene and the layers, and the paths that tell apart the
 * places of an instanced node. The fixture builds one small tree in which a second instance makes
 * the same nodes turn up twice. The walker tests turn a walk into a string or a list of nodes and
 * compare it with the expected order, also while nodes are added and deleted on the way. The path
 * tests build paths from full ways down from the world and compare, change and sort them.
 */
#include "scene/walks/walkers.h"

#include <gmock/gmock.h>

#include "base/report.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "scene/places/dag_path.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

/// g(a h(b)) i c, where i is a second instance of g
class Walkers : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        g = make("g");
        make("a", g);
        h = make("h", g);
        b = make("b", h);
        // i shares the children of g, so a, h and b each stand in two places. It is put in before
        // c is made, which gives the order g, i, c.
        i = DAG_new_node("i");
        DAG_insert_instance(g, i);
        c = make("c");
    }
    template <class Walk, class Step>
    static std::string visited(Walk walk, Step step) {
        std::string names;
        for (; walk.notAtEnd(); step(walk)) names += walk.current()->name;
        return names;
    }
    static void next(DagWalker& walk) { walk.next(); }

    Dag_node *g, *h, *b, *i, *c;
};

TEST_F(Walkers, VisitInstancesAsTheyAreTold) {
    const auto once = [](DagEachNodeOnceWalker& walk) { walk.nextSkipInstances(); };
    const auto firstOnly = [](DagWalker& walk) {
        walk.next();
        walk.skipNonFirstInstances();
    };
    // Without the second argument the walk stays below its start; with it, the siblings that
    // follow come too.
    EXPECT_EQ(visited(DagWalker(g), next), "gahb");
    EXPECT_EQ(visited(DagWalker(g, true), next), "gahbiahbc");
    // The second instance itself is visited, but what lies below it was seen under g and is not
    // repeated. Started at i, the same walker does go down, since nothing was seen before.
    // Skipping non-first instances is stricter and leaves out i as well.
    EXPECT_EQ(visited(DagEachNodeOnceWalker(g, true), once), "gahbic");
    EXPECT_EQ(visited(DagEachNodeOnceWalker(i, true), once), "iahbc");
    EXPECT_EQ(visited(DagWalker(g, true), firstOnly), "gahbc");
    EXPECT_EQ(visited(DagWalker(nullptr, true), next), "");
    EXPECT_FALSE(DagWalker().startAndSkip(i));
    EXPECT_EQ(DAG_get_subtree_depth(VO_getWorld()), 3);
    EXPECT_EQ(DAG_get_subtree_depth(i), -1);

    // Pruned at g, the next step passes over a, h and b and lands on i. The step after that goes
    // down again, to a at depth 1, as depth counts from 0 at the start.
    DagWalker pruned(g, true);
    pruned.prune();
    pruned.next();
    EXPECT_EQ(pruned.current(), i);
    pruned.next();
    EXPECT_EQ(pruned.depth(), 1) << "pruning is for one step";
}

TEST_F(Walkers, AnnounceTheWayTheyStandOn) {
    DagWalker walk;
    qxRTB::SignalClient client;
    std::vector<const Dag_node*> way;
    int steps = 0;
    walk.entered.connect(&client, [&] { way.push_back(walk.current()), ++steps; });
    // The old node still stands there when a sibling is about to take its place.
    walk.left.connect(&client, [&] { way.pop_back(); });

    // The list kept by the two signals must match the walker's own path at every stop. From b to
    // i, for instance, it takes three departures (b, h, g) before one arrival.
    for (walk.start(g, true); walk.notAtEnd(); walk.next())
        EXPECT_TRUE(std::ranges::equal(way, walk.path())) << walk.current()->name;
    EXPECT_TRUE(way.empty());
    EXPECT_EQ(steps, 9);
    EXPECT_EQ(walk.depth(), -1);

    // Starting anew in the middle of a walk must first announce leaving a and g, or they would
    // still be in the list before c.
    walk.start(g);
    walk.next();
    walk.start(c);
    EXPECT_THAT(way, testing::ElementsAre(c));
    DagWalker copy(walk);
    copy.next();
    EXPECT_EQ(way.size(), 1u) << "nobody listens to a copy";
}

TEST_F(Walkers, StandEditsOfTheNodesTheyHavePassed) {
    std::string names;
    for (DagWalker walk(g, true); walk.notAtEnd(); walk.next()) {
        Dag_node* node = walk.current();
        names += node->name;
        // h has a predecessor on the first visit alone, as a is deleted at the next stop. So "new"
        // is made once, is met right after b, and shows up again below i, where a is missing.
        if (node == h && h->prev) make("new", h);  // below the current node
        if (node == b) DAG_delete_node(h->prev);   // behind it
        // Deletes the first top node while the walk stands on the last one, and the walk must
        // still find its end.
        if (node == c) DAG_delete_node(g);
    }
    EXPECT_EQ(names, "gahbnewihbnewc");
}

TEST_F(Walkers, WalkLayersInTheirOrder) {
    EXPECT_FALSE(LayerWalker(-1).notAtEnd());
    const int folder = LY_create_folder();
    LY_set_parent(folder, LY_create(false));
    LayerWalker walk(folder);
    EXPECT_TRUE(walk.currentIsFolder());
    walk.next();
    EXPECT_EQ(walk.currentNumber(), 2);
    walk.next();
    // The first question is answered with no, so the second one is really put to a walker past its
    // end and has to be false there too.
    EXPECT_FALSE(walk.notAtEnd() || walk.currentIsFolder());
}

// ---- Paths

TEST_F(Walkers, FindEveryPlaceOfANode) {
    Dag_node* h2 = DAG_new_node("h2");
    DAG_insert_instance(h, h2);
    std::vector<std::string> places;
    // b lies under h and h2, and each of these under g and i, which makes two times two ways. They
    // are told from the node upwards, and the upper instances change fastest.
    for (DagInstancePathIterator at(b); at.notAtEnd(); at.next()) {
        std::string way;
        for (const Dag_node* node : at.way()) way += node->name + ' ';
        places.push_back(way);
    }
    EXPECT_THAT(places, testing::ElementsAre("b h g world_node ", "b h i world_node ", "b h2 g world_node ",
                                             "b h2 i world_node "));
    EXPECT_FALSE(DagInstancePathIterator(nullptr).notAtEnd());
}

TEST_F(Walkers, PathsNameFurtherInstancesOnly) {
    Dag_node* world = VO_getWorld();
    // g, h and b are first instances and leave nothing to name, so the path is empty and equals
    // null. Through i the path holds just i.
    const auto first = MO_dag_path_from_vector(std::vector{world, g, h, b});
    const auto second = MO_dag_path_from_vector(std::vector{world, i, h, b});
    EXPECT_TRUE(MO_dag_path_is_empty(first.get()) && MO_dag_path_equal(first.get(), nullptr));
    EXPECT_EQ(MO_dag_path_from_vector_or_null(std::vector{world, i}), nullptr)
        << "the node itself doesn't count";
    EXPECT_EQ(MO_dag_path_last(second.get()), i);

    // Appending works on a copy: longer is i, h while second stays i. Removing i leaves h, and
    // writing i into the slot of h makes the two equal again.
    const auto longer = MO_dag_path_copy_append(second.get(), h);
    EXPECT_EQ(MO_dag_path_length(longer.get()), 2);
    EXPECT_FALSE(MO_dag_path_remove(longer.get(), c));
    EXPECT_TRUE(MO_dag_path_remove(longer.get(), i));
    EXPECT_FALSE(MO_dag_path_equal(longer.get(), second.get()));
    *MO_dag_path_find(longer.get(), h) = i;
    EXPECT_TRUE(MO_dag_path_equal(longer.get(), second.get()));

    qx::ReportCapture report;
    MO_dag_path_print(nullptr, true);
    EXPECT_EQ(report.text(), "PRINTING DAG_PATH\n==================\nDag Path = 0x0, length = 0\n");
}

TEST_F(Walkers, PathsAreSortedAsTheyStandInTheScene) {
    Dag_node* otherTop = make("top");
    DAG_prune_node(otherTop);
    DAG_insert_beside(VO_getWorld(), otherTop);
    // Listed in ascending order, and every pair is compared both ways and with itself. A path
    // comes before its own continuations, and otherwise the first differing node decides by its
    // place in the scene: g, h comes before g, b because b lies below h.
    const std::vector<std::vector<Dag_node*>> sorted = {{},  {g},    {g, h}, {g, b},    {g, i},
                                                        {i}, {i, c}, {c},    {otherTop}};
    for (size_t x = 0; x < sorted.size(); ++x)
        for (size_t y = 0; y < sorted.size(); ++y) {
            const Dag_path a{sorted[x]}, b{sorted[y]};
            EXPECT_EQ(MO_dag_path_less(&a, &b), x < y) << x << ' ' << y;
        }
}

}  // namespace
