// Windows over the edge of two panels that no group holds: each of them has commands of its own for all sides.
#include <cmath>
#include <functional>
#include <utility>

#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

using Place = std::pair<double, double>;

/// The panels meet at x = 0, and the second one rises.
struct WindowsOverPanels : PatchworkTrims {
    static constexpr double kWidth = 40, kHeight = 60, kRise = 10, kHalf = 5;
    enum Shape { Square, Diamond };
    enum Way { Lines, Walls };

    void layPanels() {
        TearDown(), SetUp();
        panels[0] = sheet({-kWidth, 0, 0}, {kWidth, 0, 0}, {0, kHeight, 0});
        panels[1] = sheet({0, 0, 0}, {kWidth, 0, kRise}, {0, kHeight, 0});
    }
    /// A side that lies over one panel finds nowhere to be drawn on the other one.
    template <class Kind>
    static void start(std::unique_ptr<Kind> kind) {
        MO_Command* const command = MO_cmd_add(Kind::kNumber, std::move(kind));
        ASSERT_TRUE(MO_cmd_install(command));
        MO_cmd_execute(command);
    }
    std::vector<Dag_node*> draw(Shape shape, const Place& place, Way way) const {
        constexpr double k = kHalf;
        const std::array<Place, 4> shapes[] = {{Place(-k, -k), {k, -k}, {k, k}, {-k, k}},
                                               {Place(0, -k), {k, 0}, {0, k}, {-k, 0}}};
        std::vector<Dag_node*> sides;
        for (size_t i = 0; i < 4; ++i) {
            const Place &from = shapes[shape][i], &to = shapes[shape][(i + 1) % 4];
            Dag_node* side = line({{from.first, from.second, 0}, {to.first, to.second, 0}});
            if (way == Walls) {
                const double up[] = {0, 0, 1};
                side = DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(side), up, 2 * kRise, -1, 1),
                                            "wall");
                DAG_insert_below(VO_getWorld(), side);
            }
            moveTo(side, place.first, place.second);
            sides.push_back(side);
            for (Dag_node* panel : panels)
                if (way == Walls) {
                    auto met = std::make_unique<Intersect>();
                    met->first = side, met->target = panel;
                    start(std::move(met));
                } else {
                    auto thrown = std::make_unique<Project>();
                    thrown->curves = {on(side)}, thrown->surface = panel;
                    start(std::move(thrown));
                }
        }
        return sides;
    }
    static void move(const std::vector<Dag_node*>& sides, const Place& place, bool oneByOne = false) {
        for (Dag_node* side : sides) {
            moveTo(side, place.first, place.second), MSG_send_dag_modified(side);
            if (oneByOne) MSG_send_update();
        }
        MSG_send_update();
    }
    /// Just beside the edge, on each of them.
    void cut(double y, TrimSide side = TrimSide::Discard) {
        for (const bool isSecond : {false, true}) {
            const std::pair<double, double> pick(isSecond ? 0.01 : 0.99, y / kHeight);
            ASSERT_TRUE(mo_trim_node_with_picks(panels[isSecond], side, {&pick, 1}));
        }
    }
    /// Seen from above, where the second panel looks shorter than it is.
    void expectHoles(double first, double second) const {
        EXPECT_NEAR(areaOf(panels[0]), kWidth * kHeight - first, 0.01);
        EXPECT_NEAR(areaOf(panels[1]), (kWidth * kHeight - second) * std::hypot(kWidth, kRise) / kWidth,
                    0.01);
        for (const Dag_node* panel : panels) EXPECT_EQ(MO_trim_cmd_find(panel)->status, 0);
    }

    Dag_node* panels[2] = {};
};

TEST_F(WindowsOverPanels, LeaveThePanelWholeThatTheyHaveLeft) {
    for (const Shape shape : {Square, Diamond})
        for (const Way way : {Lines, Walls})
            for (const bool oneByOne : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << "shape " << shape << ", way " << way << ", one by one " << oneByOne);
                layPanels();
                const std::vector<Dag_node*> sides = draw(shape, {0, 20}, way);
                cut(20);
                const double size = (shape == Square ? 4 : 2) * kHalf * kHalf;
                expectHoles(size / 2, size / 2);
                for (const double x : {-20., 0., 20., -10., 10., 0.}) {
                    SCOPED_TRACE(x);
                    move(sides, {x, 30}, oneByOne);
                    expectHoles(x < 0 ? size : x > 0 ? 0 : size / 2, x > 0 ? size : x < 0 ? 0 : size / 2);
                }
                move(sides, {0, 5 * kHeight}, oneByOne);
                expectHoles(0, 0);
            }
}

/// A pane has nowhere to go.
TEST_F(WindowsOverPanels, LeaveWhatWasKeptOfThemWhereItWas) {
    layPanels();
    const std::vector<Dag_node*> sides = draw(Square, {0, 20}, Lines);
    cut(20, TrimSide::Keep);
    move(sides, {-20, 20});
    EXPECT_NEAR(areaOf(panels[0]), 4 * kHalf * kHalf, 0.01);
    EXPECT_NEAR(areaOf(panels[1]), 2 * kHalf * kHalf * std::hypot(kWidth, kRise) / kWidth, 0.01);
}

/// Mirrored, walls and lines have another side. Turned round, others of them come to each panel.
TEST_F(WindowsOverPanels, MayBeMirroredAndTurnedRound) {
    struct Row {
        const char* name;
        std::function<void(DagTransform&)> turn;
    };
    const Row rows[] = {{"mirrored", [](DagTransform& its) { its.scale[1] = -its.scale[1]; }},
                        {"turned round", [](DagTransform& its) { its.rotation[2] += 180; }}};
    for (const Shape shape : {Square, Diamond})
        for (const Way way : {Lines, Walls})
            for (const Row& row : rows) {
                SCOPED_TRACE(testing::Message() << row.name << ", shape " << shape << ", way " << way);
                layPanels();
                const std::vector<Dag_node*> sides = draw(shape, {0, 20}, way);
                cut(20);
                const double half = (shape == Square ? 2 : 1) * kHalf * kHalf;
                for (const double x : {0., 0., -20., 0.}) {
                    for (Dag_node* side : sides) {
                        DagTransform its = DAG_transform_get(side);
                        row.turn(its), its.translation[0] = x;
                        DAG_transform_set(side, its);
                        MSG_send_dag_modified(side);
                    }
                    MSG_send_update();
                    expectHoles(x < 0 ? 2 * half : half, x < 0 ? 0 : half);
                }
            }
}

/// Where they touch in one place of the edge, each is a window by itself.
TEST_F(WindowsOverPanels, MayTouchOnTheEdge) {
    layPanels();
    draw(Diamond, {0, 20}, Lines);
    const std::vector<Dag_node*> sides = draw(Diamond, {0, 30}, Lines);
    cut(20), cut(30);
    const double half = kHalf * kHalf;
    expectHoles(2 * half, 2 * half);
    move(sides, {-20, 30});
    expectHoles(3 * half, half);
}

}  // namespace
