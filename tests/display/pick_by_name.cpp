#include "display/pick_by_name.h"

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "display/entities/curve_points.h"
#include "display/entities/shown.h"
#include "display/entities/vectors.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

TEST(Wildcards, StandForWhatTheySay) {
    struct Case {
        const char *text, *pattern;
        int result;
        bool exact = true;
    };
    constexpr Case kCases[] = {
        {"abc", "a*", 1},
        {"abc", "*c", 1},
        {"abc", "*b", -1},
        {"abcabd", "*ab?", 1},
        {"abc", "a**c", 1},
        {"abc", "a?c", 1},
        {"abc", "a?", 0},
        {"abc", "[!a]bc", 0},
        {"abc", "[!x-z]bc", 1},
        {"b2", "[a-cx][13-5]", 0},
        {"x4", "[a-cx][13-5]", 1},
        {"-", "[-a]", 0},
        {"a*", "a\\*", 1},
        {"ab", "a\\*", 0},
        {"ab", "abc", -1},
        {"abcd", "abc", 0},
        {"", "", 1},
        {"", "*", 1},
        {"", "?", -1},
        {"a", "[a", 1},  // nothing is read behind the pattern
        {"a", "[", 0},
        {"abc", "ABC", 0},
        {"abc", "A[A-C]C", 1, false},
        {"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", "*a*a*a*a*a*a*a*a*a*a*b", -1},
    };
    for (const auto& [text, pattern, result, exact] : kCases)
        EXPECT_EQ(PK_match_wildcard(text, pattern, exact), result) << text << " and " << pattern;
}

class PickedByName : public scene_test::Scene {
 protected:
    void TearDown() override {
        PK_clear_picks();
        Scene::TearDown();
    }
};

TEST_F(PickedByName, AreSetsWhereNothingElseIsMet) {
    Dag_node *const a = make("a"), *const b = make("b");
    for (const auto& [name, node] : {std::pair("doors left", a), std::pair("doors right", b)})
        ST_addItem(ST_findOrCreateSet(name, true), ST_NODE, node, nullptr);
    EXPECT_TRUE(PK_pick_by_name("*left"));
    EXPECT_EQ(PK_active_nodes(), std::vector{a});
    EXPECT_TRUE(PK_pick_by_name("doors*")) << "one of them wasn't picked";
    EXPECT_EQ(PK_active_nodes().size(), 2U);
    EXPECT_TRUE(PK_pick_by_name("doors*"));
    EXPECT_TRUE(PK_active_nodes().empty());
    DAG_insert_beside(VO_getWorld(), DAG_new_node("doors"));
    EXPECT_TRUE(PK_pick_by_name("doors*"));
    EXPECT_EQ(PK_active_nodes().size(), 1U) << "a node goes before sets";
    EXPECT_FALSE(PK_pick_by_name("windows*") || PK_pick_by_name("") || PK_pick_by_name(nullptr));
}

TEST_F(PickedByName, AreEntitiesThatAreSeen) {
    Dag_node* const line = DAG_new_spline_node(scene_test::newSpline(), "line");
    DAG_insert_below(VO_getWorld(), line);
    VO_Displayable* const start = DISP_add_to_list(DISP_create_curve_point(line, 0.5));
    VO_Displayable* const seen = DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 0, 1}));
    VO_Displayable* const hidden = DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 1, 0}));
    DISP_set_name(seen, "axle1");
    DISP_set_name(hidden, "axle2");
    DISP_hide(hidden);
    ASSERT_TRUE(PK_pick_by_name("axle*"));
    const Pick_item* const picked = PK_active_list();
    ASSERT_TRUE(picked);
    EXPECT_EQ(picked->asKind72(), seen);
    EXPECT_EQ(picked->owner(), line) << "as when it is picked by hand";
    EXPECT_EQ(picked->next, nullptr);
    EXPECT_FALSE(PK_pick_by_name("axle2"));
}

}  // namespace
