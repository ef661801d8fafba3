/*
 * Checks how surfaces are divided into displayed lines, and the edits and searches that work
 * beside that. The scene tests put a surface node into the world, change it inside an edit and
 * undo it, comparing stored control points exactly, because undo has to bring back the very same
 * numbers. The remaining tests need no scene and compare small numeric helpers with results that
 * can be worked out on paper.
 */
#include "geometry/meshes/sampling.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/linear_geometry.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/drawn/least_squares.h"
#include "shapes/drawn/point_lists.h"
#include "shapes/reading/search_cache.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Sampling : public Scene {
 protected:
    /// Parameters run from 0 to 2 over ten units.
    static Dag_node* newNode(int precision) {
        // A product of x and y is straight along both parameter directions but still not flat.
        const auto bowl = [](double x, double y) { return x * y / 10; };
        Dag_node* node = DAG_new_surface_node(face_tests::makeSheet(5, 10, bowl).release());
        DAG_insert_below(VO_getWorld(), node);
        DAG_set_patch_precision(node, precision);
        return node;
    }
};

}  // namespace

TEST_F(Sampling, ParametersGoToTheLinesThatAreDisplayed) {
    const Spline_surface* record = DAG_get_spline_surface(newNode(5));
    // Precision 5 counts the lines of a span with both its borders, so each of the two spans falls
    // into four steps of 0.25.
    EXPECT_EQ(MS_sample_parameters(record, true),
              (std::vector<double>{0, 0.25, 0.5, 0.75, 1, 1.25, 1.5, 1.75, 2}));
    const struct {
        double t, nearest, middle;
    } cases[] = {{-1, 0, 0.125}, {0.6, 0.5, 0.625}, {0.7, 0.75, 0.625}, {1, 1, 0.875}, {9, 2, 1.875}};
    // 0.6 is 0.1 away from 0.5 and 0.15 from 0.75, so it snaps to 0.5, and the middle of its
    // interval is 0.625. A value on a line, such as 1, belongs to the interval below it. Values
    // outside are treated as the nearest end.
    for (const auto& c : cases) {
        EXPECT_EQ(MS_snap_param_to_sample(record, false, c.t), c.nearest) << c.t;
        EXPECT_EQ(MS_sample_interval_mid(record, false, c.t), c.middle) << c.t;
    }
    EXPECT_EQ(MS_snap_param_to_sample(nullptr, false, 0.6), 0.6);
}

TEST_F(Sampling, PlacesLieOnTrimsBeforeLines) {
    Dag_node* node = newNode(5);
    const Spline_surface* record = DAG_get_spline_surface(node);
    const face_tests::Face face = face_tests::makeFace(
        DAG_get_zq_surface(node), {face_tests::makeLoop({{0.1, 0.1}, {1.9, 0.1}, {1.9, 1.9}, {0.1, 1.9}}),
                                   face_tests::makeCircle(1, 1, 0.4)});
    const auto at = [&](double u, double v) {
        return MS_classify_uv_point(record, face.get(), std::array{u, v}.data(), 1e-3);
    };
    ASSERT_TRUE(at(1, 0.6));  // a line of constant u as well
    EXPECT_EQ(at(1, 0.6)->edge, face->outer->next->first);
    EXPECT_EQ(at(1, 0.6)->loop, 1);
    ASSERT_TRUE(at(0.2503, 0.5));
    // Both parameters match a line here, 0.25 in u and 0.5 in v, and the line of constant u wins.
    // The value reported is the one passed in, not the line's 0.25.
    EXPECT_EQ(at(0.2503, 0.5)->edge, nullptr);
    EXPECT_FALSE(at(0.2503, 0.5)->alongU);
    EXPECT_EQ(at(0.2503, 0.5)->value, 0.2503);
    EXPECT_TRUE(at(0.3, 0.5)->alongU);
    EXPECT_FALSE(at(0.3, 0.4));
}

TEST_F(Sampling, NodesBecomeFlatPieces) {
    Dag_node *surface = newNode(4), *curve = DAG_new_spline_node(newSpline());
    DAG_get_zq_spline(curve)->cv(2)[1] = 5;
    DAG_insert_below(VO_getWorld(), curve);
    const auto before = DAG_get_zq_surface(surface)->cvs;
    const zq_cnode* const last = endt_node(DAG_get_zq_spline(curve));
    double p[3], q[3];
    // With precision 4 the lines are a third apart, so this is a corner of the flat pieces, where
    // they have to touch the old surface.
    zq_eval_srf_0(1 / 3., 5 / 3., DAG_get_zq_surface(surface), p);
    edit([&] {
        EXPECT_TRUE(MO_node_to_linear_geometry(surface));
        EXPECT_TRUE(MO_node_to_linear_geometry(curve));
    });
    const zq_surface* flat = DAG_get_zq_surface(surface);
    EXPECT_EQ(flat->u.degree, 1);
    EXPECT_EQ(flat->u.spans, 6);
    // The lines that were displayed are now knots, and a precision of 2 draws just the two borders
    // of each span.
    EXPECT_EQ(DAG_get_patch_precision(surface), 2);
    zq_eval_srf_0(1 / 3., 5 / 3., flat, q);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(p[i], q[i], 1e-12);
    EXPECT_EQ(DAG_get_zq_spline(curve)->degree, 1);
    EXPECT_EQ(endt_node(DAG_get_zq_spline(curve)), last) << "what stands by a vertex stays with it";
    EXPECT_FALSE(MO_node_to_linear_geometry(surface));
    EXPECT_FALSE(MO_node_to_linear_geometry(curve));
    undo();
    EXPECT_EQ(DAG_get_zq_surface(surface)->cvs, before);
    EXPECT_EQ(DAG_get_patch_precision(surface), 4);
}

TEST_F(Sampling, OtherRangesTakeCurvesAlong) {
    Dag_node* node = newNode(4);
    const ZqOwned<zq_curve> line(face_tests::makeLoop({{0.5, 0.3}, {2, 0.7}, {1, 1}}));
    DAG_create_curve_on_surface(node, zq_copy(line->first));
    const auto before = DAG_get_cos_spline_n(node, 1)->cvs;
    edit([&] { EXPECT_TRUE(MO_reparam_surface_node(node, true, 10, 30)); });
    const zq_spline* moved = DAG_get_cos_spline_n(node, 1);
    // The range 0 to 2 becomes 10 to 30, so u = 0.5 goes to 10 + 0.5 * 10 = 15.
    EXPECT_NEAR(moved->cv(0)[0], 15, 1e-12);
    EXPECT_EQ(moved->cv(0)[1], 0.3);
    EXPECT_EQ(DAG_get_zq_surface(node)->u.end(), 30);
    EXPECT_EQ(DAG_get_zq_surface(node)->v.end(), 2);
    EXPECT_FALSE(MO_reparam_surface_node(node, true, 5, 5));
    undo();
    // Doubles near 1e7 are about 2e-9 apart, so mapping the curve back would not restore it
    // exactly. The comparison below holds only if undo brings back stored values.
    edit([&] { EXPECT_TRUE(MO_reparam_surface_node(node, false, 1e7, 1e7 + 1)); });  // rounding has its say
    undo();
    EXPECT_EQ(DAG_get_cos_spline_n(node, 1)->cvs, before);
    EXPECT_EQ(DAG_get_zq_surface(node)->u.end(), 2);
}

TEST(SearchCache, NeverAnswersForAnEarlierShape) {
    face_tests::Surface plane = face_tests::makePlane();
    MS_SearchCache cache;
    const double point[3] = {4, 5, 7};
    const auto distance = [&] {
        nurbs::SurfacePoint found;
        EXPECT_TRUE(cache.search(plane.get()).closest(point, found));
        return found.distance;
    };
    EXPECT_NEAR(distance(), 7, 1e-9);
    const nurbs::SurfaceSearch* kept = &cache.search(plane.get());
    EXPECT_EQ(&cache.search(plane.get()), kept);
    // Raises the control points in place. The surface keeps its address, so a cache that compares
    // only pointers would still answer 7.
    for (int i = 0; i < 25; ++i) plane->cvs[3 * i + 2] = 1;
    EXPECT_NEAR(distance(), 6, 1e-9);
    EXPECT_FALSE(cache.search(nullptr).isUsable());
}

TEST(ClosestCv, IsTheOneOfThePolygon) {
    const face_tests::Surface plane = face_tests::makePlane();
    const ZqOwned<zq_spline> curve(newSpline(3, 2, 4));
    // The heights form a V with its lowest control point, 3 units up, at index 3.
    for (int i = 0; i < curve->cvCount(); ++i) curve->cv(i)[2] = 3 + std::abs(i - 3);
    const auto nearest = MS_cv_closest_to_surface(curve.get(), plane.get());
    ASSERT_TRUE(nearest);
    EXPECT_EQ(nearest->cv, 3);
    EXPECT_NEAR(nearest->distance, 3, 1e-9);
    EXPECT_NEAR(nearest->onSurface[1], 4, 1e-9);
    EXPECT_FALSE(MS_cv_closest_to_surface(curve.get(), nullptr));
}

TEST(PowerBasis, RowsGoToTheUnitAndBack) {
    const ZqOwned<zq_surface> piece(zq_bld_srf(3, 2, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    piece->cv(2, 1)[0] = 1;  // t squared in the second row
    MS_power_basis_to_unit(piece.get(), false, 2, 5);
    // With t = 2 + 3s, t squared becomes 4 + 12s + 9s squared.
    for (const auto& [i, coefficient] : {std::pair{0, 4.}, {1, 12.}, {2, 9.}})
        EXPECT_NEAR(piece->cv(i, 1)[0], coefficient, 1e-12);
    EXPECT_EQ(piece->cv(0, 0)[0], 0);
    MS_power_basis_to_range(piece.get(), false, 2, 5);
    EXPECT_NEAR(piece->cv(2, 1)[0], 1, 1e-12);
    EXPECT_NEAR(piece->cv(0, 1)[0], 0, 1e-12);
}

TEST(PointLists, KeepTheirOrderAndTakeNothingTwice) {
    zq_cpl list{2, {}};
    // Points are sorted by their second number, and the negated first one shows that whole points
    // move together. 1.00004 is within 1e-4 of 1 and is dropped.
    for (const double t : {3., 1., 2., 1.00004, 4., 0.5})
        MO_cpl_insert_sorted(std::array{-t, t}.data(), &list, 1, MO_compare_with_tolerance, 1, 1e-4);
    EXPECT_EQ(list.values, (std::vector{-0.5, 0.5, -1., 1., -2., 2., -3., 3., -4., 4.}));
    EXPECT_EQ(MO_cpl_shortest_point(&list, 0, 2), list.point(0));
    // Both have length 5, so they count as equal although no coordinate agrees.
    EXPECT_EQ(MO_compare_with_tolerance(std::array{3., 4.}.data(), std::array{0., 5.}.data(), 2, 1e-9), 0);
}

TEST(LeastSquares, TwoFactorsAreFound) {
    const double x[] = {1, 0, 2}, y[] = {0, 1, 1}, z[] = {3, -2, 4}, zero[3] = {}, twice[] = {2, 0, 4};
    auto [a, b] = MO_least_squares_2(x, y, z);
    EXPECT_NEAR(a, 3, 1e-12);
    EXPECT_NEAR(b, -2, 1e-12);
    EXPECT_EQ(MO_least_squares_2(zero, zero, z), (std::pair{0., 0.}));
    // The two directions are parallel, so many pairs would fit; the second factor takes
    // everything.
    std::tie(a, b) = MO_least_squares_2(x, twice, twice);
    EXPECT_EQ(a, 0);
    EXPECT_NEAR(b, 1, 1e-12);
}
