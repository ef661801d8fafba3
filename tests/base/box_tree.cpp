/*
 * Compares a tree of boxes with plain loops over all boxes, which are slow but easy to trust. Sets
 * of boxes that touch, repeat, degenerate or lie far from the origin go through the search for the
 * nearest and the search for near pairs. Both answer with indices into the vector the tree was
 * built from. A last test feeds in boxes without a proper extent and counts how often each index
 * is visited.
 */
#include "base/box_tree.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

namespace {

using qx::Box;
using qxLinear::Point;
using qxLinear::Vector;

/// A plate of unit cubes that touch: places between them are equally near to many.
std::vector<Box> grid(int side) {
    std::vector<Box> boxes;
    for (int i = 0; i < side; ++i)
        for (int j = 0; j < side; ++j) boxes.emplace_back(Point(i, j, 0), Point(i + 1, j + 1, 1));
    return boxes;
}

/// Of all sizes, flat ones and points among them; some again and again.
std::vector<Box> scattered(int count, double fromOrigin) {
    // The fixed seed gives the same boxes on each run, so a failure can be repeated.
    std::mt19937 random(5);
    // The sizes are exponents: sides range from exp(-3), about 0.05, to exp(1), about 2.7.
    std::uniform_real_distribution<double> at(-10, 10), size(-3, 1);
    std::vector<Box> boxes;
    for (int i = 0; i < count; ++i) {
        const Point corner(fromOrigin + at(random), at(random), at(random));
        // Every third box has no depth in y and every seventh no height. Number 21 has neither and
        // is just a line.
        const Vector sides(std::exp(size(random)), i % 3 ? std::exp(size(random)) : 0, i % 7 ? 0.1 : 0);
        // Every tenth box copies an earlier one: 10 copies 5, and 20 copies 10, so the same box
        // turns up three times. Number 0 has nothing to copy and is a single point.
        boxes.push_back(i % 10          ? Box(corner, corner + sides)
                        : boxes.empty() ? Box(corner, corner)
                                        : boxes[i / 2]);
    }
    return boxes;
}

struct Case {
    const char* name;
    std::vector<Box> boxes;
};
std::vector<Case> cases() {
    // 1600 cubes. The set far off has coordinates near 1e7, where doubles are coarser, and the 500
    // boxes in one place can't be separated by position at all.
    return {{"grid", grid(40)},
            {"scattered", scattered(1500, 0)},
            {"far off", scattered(1500, 1e7)},
            {"one place", std::vector(500, Box(Point(1, 2, 3), Point(2, 3, 4)))},
            {"few", grid(1)}};
}

TEST(BoxTrees, TheNearestIsTheOneThatLookingAtAllFinds) {
    for (const Case& each : cases()) {
        const qx::BoxTree tree(each.boxes);
        // The first point lies on an edge shared by four cubes of the grid, all at distance zero.
        // The others lie far above it and beside it.
        std::vector<Point> points{Point(20, 20, 0.5), Point(20, 20, 100), Point(-5, 0.5, 0.5)};
        for (size_t i = 0; i < each.boxes.size(); i += 23)
            points.push_back(each.boxes[i].mid() + Vector(0.5, 0, double(i % 5)));
        for (const Point& point : points) {
            // The strict comparison below keeps the lowest index among equally near boxes, and the
            // tree has to settle ties the same way.
            int32_t expected = 0;
            for (size_t i = 0; i < each.boxes.size(); ++i)
                if (distance2(each.boxes[i], point) < distance2(each.boxes[expected], point))
                    expected = int32_t(i);
            const auto distance2Of = [&](int32_t i) { return distance2(each.boxes[i], point); };
            // Goes in as the largest squared distance allowed and comes back as that of the box
            // found.
            double most2 = HUGE_VAL;
            EXPECT_EQ(tree.nearest(point, most2, distance2Of), expected) << each.name;
            EXPECT_EQ(most2, distance2Of(expected)) << each.name;
            EXPECT_EQ(tree.nearest(point, most2, distance2Of), expected) << "as near as asked for";
            // A little less than the nearest distance. The subtraction is for a point inside a
            // box, where scaling zero would change nothing and the box would still be found.
            most2 = most2 * 0.999 - 1e-30;
            EXPECT_EQ(tree.nearest(point, most2, distance2Of), -1) << each.name;
        }
    }
}

TEST(BoxTrees, PairsAreThoseThatLookingAtAllFinds) {
    using Pairs = std::multiset<std::pair<int32_t, int32_t>>;
    // Shifted by 10 in x, so these boxes reach from about 0 to 20 and meet both the grid and the
    // scattered ones.
    const std::vector<Box> others = scattered(300, 10);
    for (const Case& each : cases()) {
        const std::vector<Box>& boxes = each.boxes;
        // Squared distance, so near means within 0.5.
        const auto areNear = [](const Box& a, const Box& b) { return distance2(a, b) <= 0.25; };
        Pairs expected, found, expectedWithin, foundWithin;
        for (int32_t i = 0; i < int32_t(boxes.size()); ++i) {
            for (int32_t j = 0; j < int32_t(others.size()); ++j)
                if (areNear(boxes[i], others[j])) expected.emplace(i, j);
            // Within one set a pair is expected once, with the smaller index first, and no box is
            // paired with itself.
            for (int32_t j = i + 1; j < int32_t(boxes.size()); ++j)
                if (areNear(boxes[i], boxes[j])) expectedWithin.emplace(i, j);
        }
        const qx::BoxTree tree(boxes);
        tree.forPairs(qx::BoxTree(others), areNear, [&](int32_t i, int32_t j) {
            // The boxes themselves are tested again, so the tree may offer too many pairs, but it
            // may not miss or repeat a near one.
            if (areNear(boxes[i], others[j])) found.emplace(i, j);
        });
        tree.forPairs(areNear, [&](int32_t i, int32_t j) {
            if (areNear(boxes[i], boxes[j])) foundWithin.emplace(i, j);
        });
        EXPECT_EQ(found, expected) << each.name;
        EXPECT_EQ(foundWithin, expectedWithin) << each.name;
    }
}

TEST(BoxTrees, WhatHasNoPlaceIsLeftOut) {
    std::vector<Box> boxes = grid(300);  // enough to be sorted by several threads
    const auto count = int32_t(boxes.size());
    // Four boxes without a place: an empty one, an infinite one, one with a coordinate that is no
    // number and one whose lower z is above its upper.
    boxes.emplace_back();
    boxes.emplace_back(Point(0, 0, 0), Point(HUGE_VAL, 1, 1));
    boxes.emplace_back(Point(0, std::nan(""), 0), Point(1, 1, 1));
    boxes.emplace_back(Point(0, 0, 2), Point(1, 1, 1));
    for (int i = 0; i < 1000; ++i)  // ever closer to a corner
        boxes.emplace_back(Point(), Point(std::ldexp(1, -i), std::ldexp(1, -i), 0));
    const qx::BoxTree tree(boxes);
    std::vector<int> seen(boxes.size());
    // Answering false lets the search go on to the remaining boxes.
    tree.find([](const Box&) { return true; }, [&](int32_t i) { return ++seen[i], false; });
    // Exactly one visit for each box, except for the four at count to count + 3, which get none.
    for (int32_t i = 0; i < int32_t(boxes.size()); ++i) EXPECT_EQ(seen[i], i < count || i >= count + 4) << i;
    double most2 = HUGE_VAL;
    EXPECT_EQ(qx::BoxTree().nearest({}, most2, [](int32_t) { return 0; }), -1);
    EXPECT_EQ(tree.nearest(Point(std::nan(""), 0, 0), most2, [](int32_t) { return std::nan(""); }), -1);
}

}  // namespace
