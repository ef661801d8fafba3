// Where curves, surfaces and planes meet.
#include <cmath>
#include <memory>
#include <numbers>

#include "../surfaces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoIntersect.h"
#include "vorel/VoList.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoUniverse.h"

namespace {

using std::numbers::pi;

// Checks what the intersection calls report for curves, surfaces and planes, with expected values
// worked out from circles and balls of radius 2. Curve results come back in the fixture's list,
// which the destructor frees; a test that asks again after a hit first deletes the list and sets
// it to null. Surface results come in an info object instead, and takeLength both measures and
// frees its curves.
class Intersections : public surface_tests::Surfaces {
 protected:
    Intersections() { VoUniverse::initialize(); }
    // Frees what the last successful call left; after a miss the pointer is still null and delete
    // does nothing.
    ~Intersections() override { delete list; }

    /// Curves without a node are their maker's to delete.
    struct DeleteCurve {
        void operator()(VoCurve* curve) const {
            curve->deleteObject();
            delete curve;
        }
    };
    static std::unique_ptr<VoCurve, DeleteCurve> line(std::array<double, 3> from, std::array<double, 3> to) {
        std::unique_ptr<VoCurve, DeleteCurve> made(new VoCurve);
        EXPECT_EQ(made->createLine(from.data(), to.data()), kSuccess);
        return made;
    }
    // Adds up the curves' lengths and frees them on the way, so it can be called just once for
    // each filled info: the pointers in it dangle afterwards.
    static double takeLength(VoIntersectSurfSurfInfo& info) {
        double all = 0;
        for (int i = 0; i < info.numberIsectCurves; ++i) {
            double length = 0;
            EXPECT_EQ(info.isectCurves[i]->length(length, false, 1e-6), kSuccess);
            all += length;
            info.isectCurves[i]->deleteObject();
            delete info.isectCurves[i];
        }
        delete[] info.isectCurves;
        delete[] info.boundaryCurves;
        return all;
    }

    VoList* list = nullptr;
};

TEST_F(Intersections, OfCurvesAreListed) {
    const double centre[] = {0, 0, 0}, z[] = {0, 0, 1}, x[] = {1, 0, 0};
    VoCurve circle;
    circle.createArc(centre, z, x, 2, 0, 2 * pi, 3, false);
    VoCurveNode node;
    node.create(&circle);
    // Only the node moves, to (10, 0, 0). At y = 1 the circle then has x = 10 ± sqrt(4 - 1), while
    // y = 5 lies outside its radius of 2.
    node.setTranslation(10, 0, 0);
    const auto across = line({0, 1, 0}, {20, 1, 0}), beside = line({0, 5, 0}, {20, 5, 0});
    EXPECT_EQ(VoIntersect::intersect(&circle, beside.get(), list), kFailure);
    EXPECT_EQ(list, nullptr);
    // The cast picks the overload for two curves; a bare nullptr names no type to choose by.
    EXPECT_EQ(VoIntersect::intersect(&circle, static_cast<VoCurve*>(nullptr), list), kInvalidArgument);
    ASSERT_EQ(VoIntersect::intersect(&circle, across.get(), list), kSuccess);
    int count = 0;
    for (auto* item = static_cast<VoIntersectCurveCurveInfo*>(list->first()); item; item = item->nextItem()) {
        ++count;
        EXPECT_NEAR(std::abs(item->point[0] - 10), std::sqrt(3), 1e-6);
        EXPECT_NEAR(item->point[1], 1, 1e-6);
    }
    EXPECT_EQ(count, 2);
}

TEST_F(Intersections, OfCurvesWithSurfacesAndPlanes) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, at[] = {0, 0, 1.5}, far[] = {0, 0, 50};
    const std::unique_ptr<VoSurface> ball(VoSurfaceExt::createSphere(centre, 2));
    // The slanted line starts at the ball's centre and so leaves it once, where x = z = 2 /
    // sqrt(2) = sqrt(2).
    const auto through = line({0, 0, -5}, {0, 0, 5}), slanted = line({0, 0, 0}, {4, 0, 4});
    ASSERT_EQ(VoIntersect::intersect(slanted.get(), ball.get(), list), kSuccess);
    const auto* hit = static_cast<VoIntersectCurveSurfInfo*>(list->first());
    EXPECT_EQ(hit->nextItem(), nullptr);
    for (const int c : {0, 2}) {
        EXPECT_NEAR(hit->pointOnSurface[c], std::sqrt(2), 1e-6);
        EXPECT_NEAR(hit->pointOnCurve[c], std::sqrt(2), 1e-6);
    }
    delete std::exchange(list, nullptr);
    ASSERT_EQ(VoIntersectExt::intersect(through.get(), at, up, list), kSuccess);
    EXPECT_NEAR(static_cast<VoIntersectCurveSurfInfoExt*>(list->first())->pointOnCurve[2], 1.5, 1e-6);
    delete std::exchange(list, nullptr);
    EXPECT_EQ(VoIntersectExt::intersect(through.get(), far, up, list), kFailure);

    double place[3];
    const double along[] = {1, 0, 0}, down[] = {1, 0, -1};
    EXPECT_EQ(VoIntersectExt::intersect(far, along, at, up, place), kFailure) << "parallel";
    EXPECT_EQ(place[2], 50);
    // From z = 50 the direction falls by 1 for each 1 in x, so it reaches z = 1.5 at x = 48.5.
    EXPECT_EQ(VoIntersectExt::intersect(far, down, at, up, place), kSuccess);
    EXPECT_NEAR(place[0], 48.5, 1e-9);
    ball->deleteObject();
}

TEST_F(Intersections, OfSurfacesAreCurvesAndPoints) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, at[] = {0, 0, 1}, top[] = {0, 0, 2},
                 over[] = {0, 0, 3};
    const std::unique_ptr<VoSurface> ball(VoSurfaceExt::createSphere(centre, 2)),
        other(VoSurfaceExt::createSphere(centre, 2));
    VoIntersectSurfSurfInfo plane, balls, touch;
    EXPECT_EQ(VoIntersect::intersect(ball.get(), at, up, plane), kFailure) << "it has no node";
    VoSurfaceNode node, otherNode;
    node.create(ball.get());
    otherNode.create(other.get());
    ASSERT_EQ(VoIntersect::intersect(ball.get(), at, up, plane), kSuccess);
    // At height 1 a ball of radius 2 is cut in a circle of radius sqrt(4 - 1).
    EXPECT_NEAR(takeLength(plane), 2 * pi * std::sqrt(3), 1e-3);

    EXPECT_EQ(VoIntersect::intersect(ball.get(), other.get(), balls), kFailure) << "they are the same";
    // With centres 2 apart the balls meet in the plane x = 1, again in a circle of radius sqrt(3).
    // At 4 apart, the sum of the radii, only the point (2, 0, 0) is left.
    otherNode.setTranslation(2, 0, 0);
    ASSERT_EQ(VoIntersect::intersect(ball.get(), other.get(), balls), kSuccess);
    EXPECT_NEAR(takeLength(balls), 2 * pi * std::sqrt(3), 1e-2);
    otherNode.setTranslation(4, 0, 0);
    ASSERT_EQ(VoIntersect::intersect(ball.get(), other.get(), touch), kSuccess);
    EXPECT_EQ(touch.numberIsectCurves, 0);
    ASSERT_EQ(touch.numberIsectPoints, 1);
    EXPECT_NEAR(touch.isectPoints[0][0], 2, 1e-3);

    // The last flag starts as true, so the false expected below must have been written by the
    // call.
    bool empty = false, second = true;
    double x, y, z;
    EXPECT_EQ(VoIntersect::intersect(ball.get(), at, up, 0, empty, second, x, y, z), kSuccess);
    EXPECT_FALSE(empty || second);
    EXPECT_NEAR(z, 1, 1e-6);
    EXPECT_EQ(VoIntersect::intersect(ball.get(), top, up, 0, empty, second, x, y, z), kSuccess);
    EXPECT_FALSE(empty) << "it touches";
    EXPECT_NEAR(z, 2, 1e-6);
    // A plane that misses is still a success: the flag tells of it, and z goes from the earlier 2
    // to 0.
    EXPECT_EQ(VoIntersect::intersect(ball.get(), over, up, 0, empty, second, x, y, z), kSuccess);
    EXPECT_TRUE(empty);
    EXPECT_EQ(z, 0);
}

}  // namespace
