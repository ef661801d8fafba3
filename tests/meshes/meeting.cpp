#include "meshes/meeting.h"

#include <gtest/gtest.h>

#include <random>

#include "bodies.h"

namespace {

using qxGeom::CompactMesh;
using qxGeom::MeshChain;
using qxLinear::AffineMatrix;
using qxLinear::Point;

std::vector<MeshChain> meet(const CompactMesh& a, const CompactMesh& b, const AffineMatrix& place = {},
                            double tolerance = 1e-4,
                            decltype(qxGeom::meetMeshes)* find = qxGeom::meetMeshes) {
    const qx::BoxTree first = meshOctree(a), second = meshOctree(b);
    return find({a, first}, {b, second}, place, tolerance, nullptr);
}
double lengthOf(const MeshChain& chain) {
    double sum = 0;
    for (size_t i = 1; i < chain.points.size(); ++i)
        sum += distance(Point(chain.points[i - 1].first.point), Point(chain.points[i].first.point));
    return sum;
}

TEST(MeshMeeting, BallsMeetInTheirCircle) {
    const CompactMesh a = ballMesh(40, 5), b = ballMesh(30, 5);
    AffineMatrix place;
    place.translate(6, 0, 0);
    const std::vector<MeshChain> chains = meet(a, b, place);
    ASSERT_EQ(chains.size(), 1u);
    EXPECT_TRUE(chains[0].isClosed);
    EXPECT_NEAR(lengthOf(chains[0]), 8 * std::numbers::pi, 0.05);
    for (const MeshChain::Point& each : chains[0].points) {
        const Point at(each.first.point);
        EXPECT_NEAR(at[0], 3, 0.01);
        EXPECT_NEAR(std::hypot(at[1], at[2]), 4, 0.01);
        EXPECT_LT(distance(at, Point(each.second.point) * place), 1e-5);
    }
}

/// Surfaces are other triangles once they are turned round.
TEST(MeshMeeting, RingsBeginAtTheSamePlace) {
    const CompactMesh ball = ballMesh(20, 5);
    CompactMesh sheet;
    sheet.vertices = {{-9, -9, 1}, {9, -9, 1}, {9, 9, 2}, {-9, 9, 2}};
    sheet.triangles = {{0, 1, 2}, {0, 2, 3}};
    const std::vector<MeshChain> before = meet(ball, sheet);
    sheet.triangles = {{1, 2, 3}, {1, 3, 0}};
    const std::vector<MeshChain> after = meet(ball, sheet);
    ASSERT_EQ(before.size(), 1u);
    ASSERT_EQ(after.size(), 1u);
    EXPECT_LT(distance(Point(before[0].points[0].first.point), Point(after[0].points[0].first.point)), 1e-6);
}

TEST(MeshMeeting, BodiesOnALatticeLeaveNoChainOpen) {
    std::mt19937 random(3);
    const auto whole = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    int met = 0;
    for (int round = 0; round < 600; ++round) {
        const auto box = [&] {
            const Point low(whole(0, 4), whole(0, 4), whole(0, 4));
            return boxMesh(whole(1, 4), low,
                           {low[0] + whole(1, 4), low[1] + whole(1, 4), low[2] + whole(1, 4)});
        };
        const CompactMesh a = box(), b = box();
        AffineMatrix place;
        if (round % 3 == 1) place.translate(whole(0, 2), 0, whole(0, 2) / 2.0);
        if (round % 3 == 2) place.rotateZ(whole(0, 7) * std::numbers::pi / 4);
        for (const double tolerance : {0.0, 1e-4})
            for (const MeshChain& chain : meet(a, b, place, tolerance)) {
                ++met;
                EXPECT_TRUE(chain.isClosed) << round << ", " << tolerance;
            }
    }
    EXPECT_GT(met, 300);
}

TEST(MeshMeeting, ChainsRunAroundAnAreaInCommon) {
    const CompactMesh base = boxMesh(7, {0, 0, 0}, {10, 10, 1});
    const CompactMesh sunk = boxMesh(3, {2, 3, 0.5}, {5, 7, 1});
    for (const MeshChain& chain : meet(base, sunk)) {
        EXPECT_TRUE(chain.isClosed);
        EXPECT_NEAR(lengthOf(chain), 14, 0.01);
    }
    EXPECT_EQ(meet(base, sunk).size(), 1u);

    // A sheet on either face, whichever way it looks
    for (const float z : {0.f, 1.f})
        for (const bool isTurned : {false, true}) {
            CompactMesh sheet;
            sheet.vertices = {{-5, -5, z}, {15, -5, z}, {15, 15, z}, {-5, 15, z}};
            sheet.triangles = {{0, 1, 2}, {0, 2, 3}};
            if (isTurned) sheet.triangles = {{0, 2, 1}, {0, 3, 2}};
            const std::vector<MeshChain> chains = meet(base, sheet);
            ASSERT_EQ(chains.size(), 1u) << z << isTurned;
            EXPECT_NEAR(lengthOf(chains[0]), 40, 0.01);
        }

    for (const double size : {1.0, 1e-3, 1e4}) {
        const CompactMesh ball = ballMesh(20, size);
        EXPECT_TRUE(meet(ball, ball, {}, 1e-4 * size).empty());
    }
}

/// Bars of few triangles, of which no corner lies on the other one; whichever is picked first, and however they stand.
TEST(MeshMeeting, FlushBodiesMeetInTheSameLines) {
    const struct {
        const char* name;
        Point low, high;
        double length;
    } cases[] = {{"cross", {-20, -100, -20}, {20, 100, 20}, 320},
                 {"ends inside", {-20, 0, -20}, {20, 100, 20}, 160},
                 {"stands up beside the middle", {-10, -20, 0}, {10, 0, 100}, 80}};
    for (const auto& [name, low, high, length] : cases)
        for (const double angle : {0., 0.4, 1.1, 2.3})
            for (const bool isOther : {false, true}) {
                SCOPED_TRACE(testing::Message() << name << ' ' << angle << isOther);
                AffineMatrix turned;
                turned.rotate(qxLinear::Normal(1, 2, 3), angle);
                CompactMesh bodies[] = {boxMesh(1, {-100, -20, -20}, {100, 20, 20}), boxMesh(1, low, high)};
                for (CompactMesh& body : bodies)
                    for (qxGeom::Float3& vertex : body.vertices) {
                        const Point at = Point(vertex.data()) * turned;
                        vertex = {float(at[0]), float(at[1]), float(at[2])};
                    }
                double sum = 0;
                for (const MeshChain& chain :
                     meet(bodies[isOther], bodies[!isOther], {}, 1e-4, qxGeom::meetMeshesEitherWay)) {
                    EXPECT_TRUE(chain.isClosed);
                    sum += lengthOf(chain);
                }
                EXPECT_NEAR(sum, length, 0.05);
            }
}

TEST(MeshMeeting, TakesBadMeshes) {
    const CompactMesh ball = ballMesh(10, 5);
    EXPECT_TRUE(meet(ball, {}).empty());
    CompactMesh bad = ballMesh(10, 5, {4, 0, 0});
    bad.vertices[7][1] = NAN;
    bad.vertices[20] = {INFINITY, 0, 0};
    bad.triangles.push_back({3, 3, 3}), bad.triangles.push_back({3, 4, 4});
    for (int i = 0; i < 50; ++i) bad.triangles.push_back(bad.triangles[i]);  // twice
    EXPECT_FALSE(meet(ball, bad).empty());
    AffineMatrix flat(0.0);
    meet(ball, ball, flat);
    flat.setFrame({}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0});  // pressed into a plane
    EXPECT_FALSE(meet(ball, ball, flat).empty());
}

}  // namespace
