// Shapes lie in their box the same way wherever they are.
#include "warps/rest_box.h"

#include <gtest/gtest.h>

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

TEST(RestBox, ThereIsNoneOfNothing) {
    EXPECT_FALSE(qxWarp::restBox({}, AffineMatrix(), Vector(), Vector()));
    const Point alone(1, 2, 3);
    const auto box = qxWarp::restBox({&alone, 1}, AffineMatrix(), Vector(), Vector());
    ASSERT_TRUE(box);
    EXPECT_EQ(Point(box->frame.translation()), alone);
}
