// A block has two bosses, or two pockets, and a command for each. Dragged into each other they would have to be cut once more: the status
// tells, until they are apart again.
#include "commands/history.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

class BodiesSideBySide : public UnitedBodies {
 protected:
    static constexpr Box kBlock{{0, 0, 0}, {100, 60, 30}};
    static int statusOf(const Dag_node* body) {
        return MO_cmd_find(body, NodeUse::Read, Intersect::kNumber)->status;
    }
};

TEST_F(BodiesSideBySide, TellWhereTheyComeIntoEachOther) {
    struct Case {
        const char* name;
        bool isBoss;
        Box first, second;
        Point into;
    };
    const Box left{{20, 20, 20}, {40, 40, 50}}, right{{60, 20, 20}, {80, 40, 50}};
    for (const Case& its :
         {Case{"bosses", true, left, right, {30, 0, 0}}, Case{"pockets", false, left, right, {30, 0, 0}},
          Case{"bosses that are flush", true, left, right, {30, 0, -5}},
          Case{"pockets that meet within the block",
               false,
               {{20, 20, 15}, {40, 40, 50}},
               {{60, 20, -10}, {80, 40, 10}},
               {30, 5, -10}}}) {
        SCOPED_TRACE(its.name);
        Dag_node *const block = draw(kBlock), *const first = draw(its.first),
                        *const second = draw(its.second);
        for (const auto& [node, box] : {std::pair(first, its.first), std::pair(second, its.second)}) {
            meet(node, block);
            cut(block, box), cut(node, kBlock, its.isBoss);
        }
        const auto expect = [&](const Point& firstAt, const Point& secondAt) {
            const Box a = its.first.moved(firstAt), b = its.second.moved(secondAt);
            const double common = kBlock.common(a) + kBlock.common(b), own = a.common(a) + b.common(b);
            EXPECT_NEAR(volumes(), 180000 - common + (its.isBoss ? own : 0), 0.1);
            EXPECT_EQ(statusOf(first), 0);
            EXPECT_EQ(statusOf(second), 0);
        };
        const Point aside{-50, 0, 0};
        const Point back{-its.into[0], -its.into[1], -its.into[2]};
        edit([&] { moveTo(second, back); });  // the first command hasn't run since users have cut
        EXPECT_NE(statusOf(second), 0);
        undo(), expect({}, {});
        edit([&] { moveTo(first, {5, 0, 0}); }), expect({5, 0, 0}, {});
        edit([&] { moveTo(first, its.into); });
        EXPECT_EQ(statusOf(first), Intersect::kLeftOpen);
        edit([&] { moveTo(second, aside); }), expect(its.into, aside);
        undo();
        EXPECT_EQ(statusOf(first), Intersect::kLeftOpen);
        undo(), expect({5, 0, 0}, {});
        TearDown(), SetUp();
        faces.clear();
    }
}

/// The wall of a post has gone within the block and below it, so that nothing tells what is meant with that.
TEST_F(BodiesSideBySide, TellWhatIsOpenOnceNothingIsLeftToCut) {
    const Box post{{20, 20, -10}, {40, 40, 50}}, other{{60, 20, -10}, {80, 40, 50}};
    Dag_node *const block = draw(kBlock), *const first = draw(post), *const second = draw(other);
    meet(second, block), cut(block, other), cut(second, kBlock);
    meet(first, block), cut(block, post);
    edit([&] { moveTo(first, {5, 0, 0}); });
    EXPECT_EQ(statusOf(first), 0) << "users are still cutting";
    undo();
    cut(first, [](const Point& at) { return at[2] - kBlock.high[2]; });
    edit([&] { moveTo(first, {5, 0, 0}); });
    EXPECT_EQ(statusOf(first), Intersect::kLeftOpen);
}

}  // namespace
