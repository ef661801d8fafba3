/*
 * Checks the key points that describe a curve: the records they hang on, their order and which of
 * them are shown. The fixture attaches two records to a line of two spans, and the tests look up
 * records by key point or parameter, and hide and show points. One test makes a line, arcs and
 * ellipses outside the scene instead, and so frees their lists and splines itself.
 */
#include "scene.h"

#include "nurbs/build.h"
#include "scene/described/curve_attributes.h"
#include "scene/described/described_curves.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class KeyPoints : public Scene {
 protected:
    /// A line over two spans, described by a record for each.
    void SetUp() override {
        Scene::SetUp();
        const double knots[] = {0, 1, 2};
        const double points[3][4] = {{0, 0, 0, 1}, {1, 0, 0, 1}, {2, 0, 0, 1}};
        node = DAG_new_spline_node(zq_bs_data(3, 1, 2, 1, knots, points[0]), "line");
        DAG_insert_beside(VO_getWorld(), node);
        for (int i = 0; i < 2; ++i) {
            Attributes* record = MO_alloc_attribute(ATTRIBUTE_LINE);
            // Record i runs from point i to point i + 1, so the two records meet at (1, 0, 0),
            // which is parameter 1.
            MO_add_key_point(record, KEY_START, false, 0, points[i]);
            MO_add_key_point(record, KEY_END, false, 0, points[i + 1]);
            ASSERT_TRUE(MO_node_attach_attribute(node, record, ATTRIBUTE_LINE));
        }
        first = MO_get_curve_attributes(node);
        second = first->next;
        ASSERT_NE(second, nullptr);
    }
    Dag_node* node = nullptr;
    Attributes *first = nullptr, *second = nullptr;
};

TEST_F(KeyPoints, AreFoundOnTheirRecords) {
    EXPECT_EQ(MO_find_attribute_of_key_point(node, second->keyPoints), second);
    EXPECT_EQ(MO_next_key_point_with_id(first->keyPoints, KEY_END), first->keyPoints->next);
    // The search starts behind the given point, so the end point doesn't find itself.
    EXPECT_EQ(MO_next_key_point_with_id(first->keyPoints->next, KEY_END), nullptr);
    // Where the records meet, at 1, the later one is taken; the end at 2 still belongs to the
    // last, and outside 0 to 2 there is none.
    const struct {
        double t;
        Attributes* record;
    } rows[] = {{-0.5, nullptr}, {0, first}, {0.9, first}, {1, second}, {2, second}, {2.1, nullptr}};
    for (const auto& [t, record] : rows) EXPECT_EQ(MO_attribute_at_parameter(node, t), record) << t;

    Attributes* copy = MO_copy_attribute_list(first);
    // Correspondence goes by place in the list: the first point of the second record leads to the
    // first point of the copy's second record.
    EXPECT_EQ(MO_corresponding_key_point(first, second->keyPoints, copy), copy->next->keyPoints);
    EXPECT_EQ(MO_corresponding_key_point(first, second->keyPoints, copy->next), nullptr) << "a shorter list";
    MO_free_attribute_list(copy);
}

TEST_F(KeyPoints, ComeInTheOrderProgramsWalkThem) {
    const double centre[] = {0, 0, 0}, east[] = {2, 0, 0}, north[] = {0, 2, 0}, flat[] = {0, 1, 0};
    const double west[] = {-2, 0, 0}, southWest[] = {-1.9, -0.3, 0};
    std::vector<Attributes*> lists(5);
    zq_spline* made[] = {MO_line_spline(east, north, &lists[0]),
                         MO_arc_3pt(east, north, west, &lists[1], false),
                         MO_arc_3pt(east, north, west, &lists[2], true),
                         MO_ellipse_create(centre, east, flat, east, southWest, &lists[3]),
                         MO_ellipse_create(centre, east, flat, east, east, &lists[4])};
    // Each digit is the id of a key point, in list order, and brackets mark a hidden one, whose
    // display isn't 0. The ellipse that starts and ends at east has such a point; the one that
    // stops at southWest has none.
    const char* const expected[] = {"453", "5324", "786(5)24", "56724", "678(5)24"};
    for (int i = 0; i < 5; ++i) {
        std::string order;
        for (const Keypoint* point = lists[i]->keyPoints; point; point = point->next)
            order += point->display ? "(" + std::to_string(point->id) + ")" : std::to_string(point->id);
        EXPECT_EQ(order, expected[i]);
        MO_free_attribute_list(lists[i]);
        zq_delete(&made[i]);
    }
}

TEST_F(KeyPoints, TheEndOfACircleStaysHidden) {
    MO_hide_key_points_except(first, first->keyPoints->next);
    EXPECT_EQ(MO_first_visible_key_point(first), first->keyPoints->next);
    MO_hide_key_points_except(first, nullptr);
    EXPECT_EQ(MO_first_visible_key_point(first), nullptr);
    MO_show_key_points(first);
    EXPECT_EQ(MO_first_visible_key_point(first), first->keyPoints);
    EXPECT_EQ(first->keyPoints->next->display, 0);

    const double point[] = {0, 1, 0};
    // With a quarter point the record counts as a circle, and showing its points leaves the second
    // one, the end, hidden.
    MO_add_key_point(first, KEY_QUARTER, false, 0, point);
    MO_hide_key_points_except(first, nullptr);
    MO_show_key_points(first);
    EXPECT_NE(first->keyPoints->next->display, 0);
}

}  // namespace
