// Bodies whose parts touch in a line or a point, so that a wall has no thickness there. They stay closed, and may be moved off and back on.
#include "bodies_on_a_grid.h"

namespace {

using namespace scene_test;

class TouchingBodies : public BodiesOnAGrid {
 protected:
    struct Part {
        Op op;
        Shape shape;
        std::function<Dag_node*()> drawn;
    };
    Part box(Op op, const Box& its) {
        return {op, in(its), [=, this] { return draw(its); }};
    }
    Part pin(Op op, const Point& foot, int axis, double radius, double length) {
        Point top = foot;
        top[axis] += length;
        const int b = (axis + 1) % 3, c = (axis + 2) % 3;
        return {op,
                [=](const Point& at) {
                    return at[axis] > foot[axis] && at[axis] < top[axis] &&
                           std::hypot(at[b] - foot[b], at[c] - foot[c]) < radius;
                },
                [=, this] { return drawPin(foot, top, radius); }};
    }
    /// All lies within the block.
    static double volumeOf(const Shape& shape) {
        constexpr double kStep = 0.5;
        size_t cells = 0;
        for (double x = kStep / 2; x < 80; x += kStep)
            for (double y = kStep / 2; y < 60; y += kStep)
                for (double z = kStep / 2; z < 30; z += kStep) cells += shape({x, y, z});
        return double(cells) * kStep * kStep * kStep;
    }
};

TEST_F(TouchingBodies, StayClosed) {
    const Box block{{0, 0, 0}, {80, 60, 30}}, hollow{{5, 5, 5}, {75, 55, 35}};
    struct Case {
        const char* name;
        std::vector<Part> parts;
        size_t moved;
        std::vector<double> way;  ///< along x
    };
    for (const Case& its :
         {Case{"a bore that touches a wall where another one has touched that",
               {pin(Op::CutOut, {-5, 60, 10}, 0, 5, 90), pin(Op::CutOut, {10, 55, -5}, 2, 10, 50)},
               1,
               {5, 0}},
          Case{"the same in a tray",
               {box(Op::CutOut, hollow), pin(Op::CutOut, {-5, 60, 10}, 0, 5, 90),
                pin(Op::CutOut, {10, 55, -5}, 2, 10, 50)},
               2,
               {5, 0}}}) {
        SCOPED_TRACE(its.name);
        Dag_node *whole = draw(block), *moved = nullptr;
        Shape all = in(block);
        for (const Part& part : its.parts) {
            Dag_node* const next = part.drawn();
            if (&part - its.parts.data() == ptrdiff_t(its.moved)) moved = next;
            whole = goOn(whole, all, part.op, next, part.shape);
        }
        const auto expect = [&](double by) {
            Shape now = in(block);
            for (const Part& part : its.parts) {
                const double way = &part - its.parts.data() == ptrdiff_t(its.moved) ? by : 0;
                now = made(now, part.op, [=](const Point& at) { return part.shape(at - Vector(way, 0, 0)); });
            }
            const double volume = volumeOf(now);
            EXPECT_NEAR(volumes(), volume, 0.003 * volume) << by;
        };
        expect(0);
        for (const double by : its.way) {
            edit([&] { moveTo(moved, {by, 0, 0}); });
            expect(by);
        }
        TearDown(), SetUp();
        faces.clear();
    }
}

}  // namespace
