#include "shapes/control_lines.h"

#include <gtest/gtest.h>

#include <vector>

#include "../nurbs/face_fixtures.h"

namespace {

/// Flat, and smooth at a knot that is as often there as the degree.
Surface newSheet() {
    Surface sheet = makeSheet(7, 10, [](double, double) { return 0.; });
    sheet->u.knots = {0, 0, 0, 1, 1, 1, 2, 2, 2};
    return sheet;
}

TEST(ControlLines, AreStraightAcrossFullKnots) {
    for (const double allowed : {1e-3, 1e-5}) {
        const Surface sheet = newSheet();
        for (int j = 0; j < 7; ++j) sheet->cv(3, j)[2] = 1e-4;
        MS_straighten_at_knots(*sheet, allowed);
        for (int j = 0; j < 7; ++j) EXPECT_NEAR(sheet->cv(3, j)[2], allowed > 1e-4 ? 0 : 1e-4, 1e-12);
    }
}

TEST(ControlLines, LeaveFlatSheetsTheirCorners) {
    const Surface sheet = newSheet();
    sheet->cv(3, 0)[1] -= 2;
    const std::vector<double> before = sheet->cvs;
    MS_straighten_at_knots(*sheet, 1e-3);
    MS_part_end_points(*sheet, 1e-3);
    EXPECT_EQ(sheet->cvs, before);
}

TEST(ControlLines, EndPointsLieApartUnlessAllOfARowIsOne) {
    const Surface sheet = newSheet();
    for (int j = 0; j < 7; ++j) std::copy_n(sheet->cv(0, j), 3, sheet->cv(1, j));
    MS_part_end_points(*sheet, 1e-3);
    for (int j = 0; j < 7; ++j) EXPECT_NEAR(sheet->cv(1, j)[0] - sheet->cv(0, j)[0], 2e-6, 1e-9);

    const Surface ball = makeSphere(3);
    const std::vector<double> before = ball->cvs;
    MS_part_end_points(*ball, 1e-3);
    EXPECT_EQ(ball->cvs, before) << "poles stay poles";
}

}  // namespace
