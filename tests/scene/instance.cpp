/*
 * Checks DagNodeInstance, which stands for one appearance of a node, told apart by the path of
 * nodes above it. The fixture instances two nested groups, so that one leaf is reached by four
 * paths. Tests build such a path by hand, from the outermost node down to the leaf, and compare
 * its matrices, mirroring, parent and symmetry side with what the groups along it imply. Another
 * test matches the appearances met by a walk against those an iterator lists.
 */
#include "scene/places/instance.h"

#include "scene.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

/// outer (twice, the second 10 further in x) > inner (twice, the second mirrored) > leaf
struct Instances : Scene {
    void SetUp() override {
        Scene::SetUp();
        outer = make("outer");
        inner = make("inner", outer);
        leaf = make("leaf", inner);
        DAG_insert_instance(outer, outer2 = DAG_new_node("outer2"));
        DAG_insert_instance(inner, inner2 = DAG_new_node("inner2"));
        DagTransform moved;
        moved.translation[0] = 10;
        DAG_transform_set(outer2, moved);
        DagTransform mirrored;
        mirrored.scale[0] = -1;
        DAG_transform_set(inner2, mirrored);
        // Reuses moved, so the leaf lies 1 in x within its group. Along outer2 and inner2 the
        // mirror turns 1 into -1 and outer2 adds 10, which gives the 9 expected below.
        moved.translation[0] = 1;
        DAG_transform_set(leaf, moved);
    }
    Dag_node *outer, *outer2, *inner, *inner2, *leaf;
};

TEST_F(Instances, EachAppearanceHasItsPlace) {
    const struct {
        Dag_node *outer, *inner;
        double x;
        bool mirrored;
    } cases[] = {{outer, inner, 1, false},
                 {outer, inner2, -1, true},
                 {outer2, inner, 11, false},
                 {outer2, inner2, 9, true}};
    for (const auto& c : cases) {
        const DagNodeInstance instance(std::vector{c.outer, c.inner, leaf});
        EXPECT_TRUE(equivalent(Point() * instance.worldMatrix(), Point(c.x, 0, 0), 1e-12));
        EXPECT_TRUE(equivalent(Point(c.x, 0, 0) * instance.inverseWorldMatrix(), Point(), 1e-12));
        EXPECT_EQ(instance.isMirrored(), c.mirrored);
        EXPECT_EQ(instance.isFlipped(), c.mirrored);
        EXPECT_EQ(instance.parentNode(), c.inner);
        EXPECT_EQ(instance.parent(), DagNodeInstance(std::vector{c.outer, c.inner}));
        EXPECT_EQ(instance.parent().parentNode(), c.outer);
    }
}

TEST_F(Instances, AreMetByWalksAndListedByPaths) {
    std::vector<DagNodeInstance> met;
    for (DagWalker walk(VO_getWorld()); walk.notAtEnd(); walk.next())
        if (walk.current() == leaf) met.push_back(walk.currentInstance());
    ASSERT_EQ(met.size(), 4U);
    // Each path has to erase one entry, so a path that comes twice fails here, and one that the
    // iterator leaves out stays behind in met.
    for (DagInstancePathIterator at(leaf); at.notAtEnd(); at.next())
        EXPECT_EQ(std::erase(met, at.current()), 1) << "each once";
    EXPECT_TRUE(met.empty());
}

TEST_F(Instances, AreValuesWithPathsOfTheirOwn) {
    DagNodeInstance copy;
    {
        const DagNodeInstance instance(std::vector{outer2, inner, leaf});
        // The source is destroyed before the copy is compared, so the copy can't lean on its
        // storage.
        copy = instance;
        EXPECT_NE(copy.path(), instance.path());
    }
    EXPECT_EQ(copy, DagNodeInstance(std::vector{outer2, inner, leaf}));
    EXPECT_NE(copy, DagNodeInstance(leaf));
    EXPECT_EQ(DagNodeInstance(leaf), DagNodeInstance(std::vector{outer, inner, leaf}))
        << "no path, an empty path";
}

TEST_F(Instances, KnowTheirSideOfASymmetricPair) {
    EXPECT_EQ(DagNodeInstance(leaf).symmetrySide(), 0);
    DAG_set_left_symmetric(inner, true);
    // The leaf takes its side from the group on its path: 1 below the left one, 2 below the right
    // one.
    DAG_set_right_symmetric(inner2, true);
    EXPECT_EQ(DagNodeInstance(leaf).symmetrySide(), 1);
    EXPECT_EQ(DagNodeInstance(std::vector{outer2, inner2, leaf}).symmetrySide(), 2);
}

}  // namespace
