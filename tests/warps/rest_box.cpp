// Shapes lie in their box the same way wherever they are.
#include "warps/rest_box.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// A plate of 40 by 20 in x and y, slightly bent, and a point for each corner of its net.
std::vector<Point> plate(const AffineMatrix& place) {
    std::vector<Point> points;
    for (int i = 0; i <= 4; ++i)
        for (int j = 0; j <= 2; ++j) points.push_back(Point(10 * i, 10 * j, i == 2 ? 1 : 0) * place);
    return points;
}

}  // namespace

TEST(RestBox, StandsAsShapesWereDrawn) {
    AffineMatrix turned;
    turned.rotateX(0.5), turned.rotateY(0.9), turned.translate(Vector(1e4, 5, 6));
    for (const AffineMatrix& place : {AffineMatrix(), turned}) {
        // The place is that of the node, or went into the shape.
        for (const AffineMatrix& drawn : {place, AffineMatrix()}) {
            const auto box =
                qxWarp::restBox(plate(place), drawn, Vector(40, 0, 0) * place, Vector(0, 0, 1) * place);
            ASSERT_TRUE(box);
            EXPECT_LT((box->frame.axis(0) - Vector(1, 0, 0) * place).length(), 1e-6);
            EXPECT_LT((box->frame.axis(2) - Vector(0, 0, 1) * place).length(), 1e-6);
            EXPECT_LT((box->size - Vector(40, 20, 1)).length(), 1e-6);
            EXPECT_LT(distance(Point(box->frame.translation()), Point(20, 10, 0.5) * place), 1e-6);
        }
    }
}

/// What was drawn askew lies along its own sides. Shapes that leave as much room in any box stand as they were drawn.
TEST(RestBox, FollowsWhatLiesAskew) {
    const std::vector<Point> strip{{0, 0, 0}, {100, 0, 0}, {100, 10, 0}, {0, 10, 0}, {50, 5, 2}},
        tapered{{0, 0, 0}, {100, 1, 0}, {100, 9, 0}, {0, 10, 0}}, line{{0, 0, 0}, {100, 0, 0}},
        triangle{{0, 0, 0}, {40, 0, 0}, {20, 30, 0}}, round = [] {
            std::vector<Point> all;
            for (int i = 0; i < 100; ++i)
                all.emplace_back(20 * std::cos(i * M_PI / 50), 20 * std::sin(i * M_PI / 50), 0);
            return all;
        }();
    const struct {
        const char* name;
        const std::vector<Point>& points;
        double degrees, follows;
    } cases[] = {{"strip", strip, 0.1, 0.1},   {"strip", strip, 5, 5},        {"strip", strip, 45, 45},
                 {"strip", strip, -30, -30},   {"tapered", tapered, 10, 10},  {"line", line, 30, 30},
                 {"triangle", triangle, 0, 0}, {"triangle", triangle, 20, 0}, {"round", round, 1, 0}};
    for (const auto& [name, points, degrees, follows] : cases) {
        SCOPED_TRACE(testing::Message() << name << ' ' << degrees);
        AffineMatrix turned, expected;
        turned.rotateZ(degrees * M_PI / 180), expected.rotateZ(follows * M_PI / 180);
        std::vector<Point> there;
        for (const Point& point : points) there.push_back(point * turned);
        const auto box = qxWarp::restBox(there, AffineMatrix(), Vector(1, 0, 0), Vector(0, 0, 1));
        ASSERT_TRUE(box);
        EXPECT_LT((box->frame.axis(0) - expected.axis(0)).length(), 1e-9);
        EXPECT_LT((box->frame.axis(2) - Vector(0, 0, 1)).length(), 1e-9);
    }
}

TEST(RestBox, ThereIsNoneOfNothing) {
    EXPECT_FALSE(qxWarp::restBox({}, AffineMatrix(), Vector(), Vector()));
    const Point alone(1, 2, 3);
    const auto box = qxWarp::restBox({&alone, 1}, AffineMatrix(), Vector(), Vector());
    ASSERT_TRUE(box);
    EXPECT_EQ(Point(box->frame.translation()), alone);
}
