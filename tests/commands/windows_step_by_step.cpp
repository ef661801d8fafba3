// What stands depends on what was drawn, cut and moved, not on when updates ran or how often a command has run.
#include <cmath>
#include <functional>
#include <span>
#include <utility>

#include "commands/history.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

using Place = std::pair<double, double>;

/// Two plates of a group, and square windows on them.
struct WindowsStepByStep : PatchworkTrims {
    static constexpr double kWidth = 100, kHeight = 120, kHalf = 15, kHole = 4 * kHalf * kHalf;
    enum Way { Ring, LinesOfOne, Lines, Walls };
    using Window = std::vector<Dag_node*>;
    using Corners = std::vector<std::array<double, 3>>;

    void lay(Way itsWay, bool updatesEachStep) {
        TearDown(), SetUp();
        way = itsWay, isStepByStep = updatesEachStep;
        plates = {sheet({0, 0, 0}, {kWidth, 0, 0}, {0, kHeight, 0}),
                  sheet({kWidth, 0, 0}, {kWidth, 0, 0}, {0, kHeight, 0})};
        whole = make("plates");
        for (Dag_node* plate : plates) DAG_insert_below(whole, plate);
    }
    void step() const {
        if (isStepByStep) MSG_send_update();
    }
    template <class Kind>
    static void start(std::unique_ptr<Kind> kind) {
        MO_Command* const command = MO_cmd_add(Kind::kNumber, std::move(kind));
        ASSERT_TRUE(MO_cmd_install(command));
        MO_cmd_execute(command);
    }
    Window draw(const Place& place) const {
        Window window;
        const Corners& its = corners;
        if (way == Ring) window = {line({its[0], its[1], its[2], its[3], its[0]})};
        for (size_t i = 0; i < its.size() && way != Ring; ++i)
            window.push_back(line({its[i], its[(i + 1) % its.size()]}));
        auto thrown = std::make_unique<Project>();
        for (Dag_node*& side : window) {
            if (way == Walls) {
                const double up[] = {0, 0, 1};
                side = DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(side), up, 20, -10, 1), "wall");
                DAG_insert_below(VO_getWorld(), side);
            }
            put(side, place);
            if (way == Walls) {
                auto met = std::make_unique<Intersect>();
                met->first = side, met->target = whole;
                start(std::move(met));
                continue;
            }
            thrown->curves.emplace_back(on(side)), thrown->surface = whole;
            if (way == Lines) start(std::exchange(thrown, std::make_unique<Project>()));
        }
        if (way == Ring || way == LinesOfOne) start(std::move(thrown));
        step();
        return window;
    }
    static void put(Dag_node* side, const Place& place) {
        DAG_transform_set(side, {.translation = {place.first, place.second, 0}});
        MSG_send_dag_modified(side);
    }
    void move(const Window& window, const Place& place) const {
        for (Dag_node* side : window) put(side, place);
        step();
    }
    void cut(const Place& place) const {
        const size_t plate = place.first > kWidth;
        const std::pair<double, double> pick(place.first / kWidth - double(plate), place.second / kHeight);
        ASSERT_TRUE(mo_trim_node_with_picks(plates[plate], TrimSide::Discard, {&pick, 1}));
        step();
    }

    std::vector<Dag_node*> plates;
    Corners corners{{-kHalf, -kHalf, 0}, {kHalf, -kHalf, 0}, {kHalf, kHalf, 0}, {-kHalf, kHalf, 0}};
    Way way = Ring;
    bool isStepByStep = false;
};

/// Users have cut out the first one alone, with what it has in common with another.
TEST_F(WindowsStepByStep, MayOverlapAndPart) {
    struct Row {
        const char* name;
        Place first, second;
        double holes[2];
    };
    const Row rows[] = {
        {"the first one on the next plate", {150, 60}, {60, 35}, {0, kHole}},
        {"the first one beside all plates", {500, 60}, {60, 35}, {0, 0}},
        {"the other one on the next plate", {50, 60}, {150, 35}, {kHole, 0}},
        {"both on the next plate", {130, 80}, {170, 35}, {0, kHole}},
    };
    for (const Row& row : rows)
        for (const Way each : {Ring, LinesOfOne, Lines, Walls})
            for (const bool updatesEachStep : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << row.name << ", way " << each << ", step by step " << updatesEachStep);
                lay(each, updatesEachStep);
                const Window first = draw({50, 60}), second = draw({60, 35});
                cut({50, 70}), cut({55, 48});
                move(second, row.second), move(first, row.first);
                MSG_send_update();
                for (const int i : {0, 1})
                    EXPECT_NEAR(areaOf(plates[i]), kWidth * kHeight - row.holes[i], 0.01) << "plate " << i;
            }
}

/// One comes to where another one lies that leaves for the next plate in the same step.
TEST_F(WindowsStepByStep, MayPassEachOther) {
    for (const Way each : {Ring, LinesOfOne})
        for (const bool updatesEachStep : {false, true}) {
            SCOPED_TRACE(testing::Message() << "way " << each << ", step by step " << updatesEachStep);
            lay(each, updatesEachStep);
            const Window first = draw({170, 80});
            draw({150, 30});
            cut({170, 80});
            const Window other = draw({60, 30});
            move(other, {130, 80}), move(first, {60, 50});
            MSG_send_update();
            EXPECT_NEAR(areaOf(plates[0]), kWidth * kHeight - kHole, 0.01);
            EXPECT_NEAR(areaOf(plates[1]), kWidth * kHeight, 0.01);
        }
}

/// The sides of both end there, and would close other rings together.
TEST_F(WindowsStepByStep, MayCrossInTheirCorners) {
    struct Row {
        const char* name;
        Corners corners;
        double hole;
    };
    const Row rows[] = {
        {"hexagons", {{-10, -10}, {10, -10}, {20, 0}, {10, 10}, {-10, 10}, {-20, 0}}, 800},
        {"rectangles on a grid",
         {{-30, -10}, {-10, -10}, {10, -10}, {30, -10}, {30, 10}, {10, 10}, {-10, 10}, {-30, 10}},
         2000},
    };
    const Place arms[] = {{50, 60}, {35, 60}, {65, 60}, {50, 45}, {50, 75}};
    for (const Row& row : rows)
        for (const Way each : {LinesOfOne, Lines, Walls})
            for (const bool updatesEachStep : {false, true})
                for (const bool isFirstCutBefore : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << row.name << ", way " << each << ", step by step " << updatesEachStep
                                 << ", cut before " << isFirstCutBefore);
                    lay(each, updatesEachStep);
                    corners = row.corners;
                    draw({50, 60});
                    if (isFirstCutBefore) cut(arms[0]);
                    for (auto& [x, y, z] : corners) x = -std::exchange(y, x);
                    draw({50, 60});
                    for (const Place& arm : std::span(arms).subspan(isFirstCutBefore ? 3 : 0)) cut(arm);
                    MSG_send_update();
                    EXPECT_NEAR(areaOf(plates[0]), kWidth * kHeight - row.hole, 0.01);
                }
}

/// They would lie in the hole, while other windows have sides that further ones may complete.
TEST_F(WindowsStepByStep, HaveNoOffsetsWithinHoweverOftenTheseRun) {
    lay(Lines, true);
    draw({150, 30}), cut({150, 30});
    way = Ring;
    const Window window = draw({150, 80});
    cut({150, 80});
    const auto& thrown =
        static_cast<Project&>(*MO_cmd_find(window[0], NodeUse::Read, Project::kNumber)->object);
    auto made = std::make_unique<Offset>();
    made->distance = 3, made->curves = {MoContact(DagNodeInstance(plates[1]), thrown.results.at(0))};
    const Offset& offset = install(std::move(made), Offset::NotAllMade);
    for (int i = 0; i < 2; ++i) {
        MO_cmd_modified(offset.command());
        MSG_send_update();
        EXPECT_EQ(offset.command()->status, Offset::NotAllMade);
    }
}

}  // namespace
