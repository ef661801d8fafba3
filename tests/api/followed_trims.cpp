// Surfaces that are trimmed along drawn curves are trimmed anew when these move.
#include <cmath>
#include <memory>

#include "surfaces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

class FollowedTrims : public surface_tests::Surfaces {
 protected:
    FollowedTrims() {
        VoUniverse::initialize();
        const double normal[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {10, 10, 0};
        sheet.reset(VoSurfaceExt::createPlane(low, normal, low, high));
        node.create(sheet.get());
    }

    /// A square of size 1 above the sheet, drawn on it wherever it goes.
    struct Stamp {
        explicit Stamp(VoSurface& sheet, double x, double y, double width = 1) {
            const double points[][4] = {
                {-.5, -.5, 5, 1}, {.5, -.5, 5, 1}, {.5, .5, 5, 1}, {-.5, .5, 5, 1}, {-.5, -.5, 5, 1}};
            const double knots[] = {0, 1, 2, 3, 4}, down[] = {0, 0, -1};
            EXPECT_EQ(square.create(1, kOpen, 5, knots, 5, points), kSuccess);
            EXPECT_EQ(node.create(&square), kSuccess);
            place(x, y, width);
            EXPECT_EQ(sheet.project(&node, down, true), kSuccess);
        }
        void place(double x, double y, double width) {
            const VoUndoStep step("Place");
            node.setScale(width, 1, 1);
            node.setTranslation(x, y, 0);
        }
        VoCurve square;
        VoCurveNode node;
    };

    VoStatusCode trim(double x, double y, bool keep = false) {
        const VoUndoStep step("Trim");
        double d[4];
        VoSurfaceExt::domain(sheet.get(), d);
        const double u = std::lerp(d[0], d[2], x / 10), v = std::lerp(d[1], d[3], y / 10);
        return sheet->trim(1, &u, &v, keep);
    }
    double area() const {
        double area = 0;
        EXPECT_EQ(sheet->area(area, false, 1e-6), kSuccess);
        return area;
    }

    std::unique_ptr<VoSurface> sheet;
    VoSurfaceNode node;
};

TEST_F(FollowedTrims, HolesGoWhereTheirCurvesGo) {
    Stamp first(*sheet, 2, 2), second(*sheet, 5, 5);
    ASSERT_EQ(trim(2, 2), kSuccess);
    ASSERT_EQ(trim(5, 5), kSuccess);
    EXPECT_NEAR(area(), 98, 1e-3);

    first.place(8, 8, 1.5);
    EXPECT_NEAR(area(), 97.5, 1e-3) << "far from the place that was picked";
    first.place(5.5, 5, 1);
    EXPECT_NEAR(area(), 98.5, 1e-3) << "half of one lies in the other";
    second.place(5.5, 5, 0.5);
    EXPECT_NEAR(area(), 99, 1e-3) << "all of it";
    second.place(2, 2, 1);
    EXPECT_NEAR(area(), 98, 1e-3);
    EXPECT_EQ(first.square.reverseCurve(), kSuccess);
    VoUniverse::redrawScreen();
    EXPECT_NEAR(area(), 98, 1e-3);

    for (const double before : {99., 98.5, 97.5, 98., 99., 100.}) {
        VoUndo::undo();
        EXPECT_NEAR(area(), before, 1e-3);
    }
    for (const double after : {99., 98., 97.5}) {
        VoUndo::redo();
        EXPECT_NEAR(area(), after, 1e-3);
    }
    first.place(8, 8, 2);
    EXPECT_NEAR(area(), 97, 1e-3);
}

TEST_F(FollowedTrims, WhatIsKeptStaysOnItsSideOfAWall) {
    const double normal[] = {1, 0, 0}, low[] = {0, -1, -1}, high[] = {0, 11, 1};
    const std::unique_ptr<VoSurface> wall(VoSurfaceExt::createPlane(low, normal, low, high));
    VoSurfaceNode wallNode;
    ASSERT_EQ(wallNode.create(wall.get()), kSuccess);
    wallNode.setTranslation(3, 0, 0);
    Stamp hole(*sheet, 6, 5);
    ASSERT_EQ(trim(6, 5), kSuccess);
    ASSERT_EQ(sheet->intersect(wall.get(), true), kSuccess);
    ASSERT_EQ(trim(4, 1, true), kSuccess);
    EXPECT_NEAR(area(), 69, 1e-3);
    wallNode.setTranslation(5, 0, 0);
    EXPECT_NEAR(area(), 49, 1e-3) << "the picked point lies on the other side by now";
    hole.place(8, 5, 2);
    EXPECT_NEAR(area(), 48, 1e-3);
}

/// The curve begins at a corner, next to which the search for it began.
TEST_F(FollowedTrims, CurvesDontTurnBackAtCorners) {
    const Stamp narrow(*sheet, 5.666, 1.653, 0.3648);
    ASSERT_EQ(trim(5.666, 1.653), kSuccess);
    EXPECT_NEAR(area(), 100 - 0.3648, 1e-3);
}

}  // namespace
