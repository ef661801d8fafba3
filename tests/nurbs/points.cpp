/*
 * Checks how point lists are thinned out, turned into polylines and fitted with a plane, on small
 * lists whose results can be worked out by hand.
 */
#include "nurbs/curves/points.h"

#include "fixtures.h"

namespace {

struct DeleteList {
    void operator()(zq_cpl* list) const { zq_delete(&list); }
};
using List = std::unique_ptr<zq_cpl, DeleteList>;

List makeList(int dim, std::vector<double> values) {
    List list(zq_bld_cpl(dim));
    list->values = std::move(values);
    return list;
}

TEST(PointLists, LoseDuplicatesButNeverAnEnd) {
    const List list = makeList(1, {0, 1e-9, 1, 2, 2 + 1e-9});
    // Of 0 and 1e-9 the first stays, as it is the start; of 2 and 2 + 1e-9 the last stays, as it
    // is the end.
    EXPECT_EQ(zq_cpl_rem_dup(list.get(), 1e-6), 2);
    EXPECT_EQ(list->values, (std::vector<double>{0, 1, 2 + 1e-9}));
    const List two = makeList(2, {5, 5, 5, 5});
    EXPECT_EQ(zq_cpl_rem_dup(two.get(), 1e-6), 1);
    EXPECT_EQ(zq_bs_linear(two.get()), nullptr);

    const double third = 1.5;
    zq_cpl_ins(list.get(), &third);
    EXPECT_EQ(list->values[2], 1.5);
}

TEST(PointLists, KeepTheCornersOfAPolyline) {
    // Out along x, back over the same way, then up: a straight line through the ends would miss the turning point.
    const List list = makeList(2, {0, 0, 1, 0, 2, 1e-9, 5, 0, 4, 0, 3, 0, 3, 1, 3, 2});
    EXPECT_EQ(zq_cpl_rem_red(list.get(), 1e-6), 4);
    EXPECT_EQ(list->values, (std::vector<double>{0, 0, 5, 0, 3, 0, 3, 2}));
    const Spline line(zq_bs_linear(list.get()));
    ASSERT_TRUE(line);
    // The parameter is the length: legs of 5, 2 and 2 make 9, so 8 lies one unit up the last leg,
    // at y = 1.
    EXPECT_EQ(line->end(), 9);
    double p[2], d[2];
    zq_eval_bs_1(8, line.get(), p, d);
    EXPECT_EQ(p[1], 1);
    EXPECT_EQ(d[1], 1);
}

TEST(PointLists, FindTheirPlane) {
    List list = makeList(3, {});
    for (int i = 0; i < 20; ++i) {
        const double x = std::cos(3 * i), y = i % 7, p[3] = {x, y, 5 + 2 * x + y + (i % 2 ? 1e-6 : -1e-6)};
        zq_cpl_app_pt(list.get(), p);
    }
    double origin[3], n[3];
    ASSERT_EQ(zq_plane_cpl(list.get(), origin, n), 0);
    // The points scatter by 1e-6 about z = 5 + 2x + y, whose normal runs along (-2, -1, 1). Ratios
    // leave its sign and length open.
    EXPECT_NEAR(n[0] / n[2], -2, 1e-5);
    EXPECT_NEAR(n[1] / n[2], -1, 1e-5);
    EXPECT_NEAR(origin[2], 5 + 2 * origin[0] + origin[1], 1e-5);
    EXPECT_EQ(zq_plane_cpl(makeList(3, {0, 0, 0, 1, 1, 1, 2, 2, 2, 5, 5, 5}).get(), origin, n), -1);
}

}  // namespace
