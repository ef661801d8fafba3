// Windows in the wall of a tube, whose seam lies anywhere: under them, behind them or beside them.
#include <cmath>

#include "commands/surfaces/project.h"
#include "geometry/trims/stages.h"
#include "nurbs/curves/curves.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

using Place = std::pair<double, double>;

/// Along x, and seen from above.
struct WindowsOnTubes : PatchworkTrims {
    static constexpr double kRadius = 60, kLength = 80, kHalf = 15;
    enum Shape { Square, Diamond };

    void layTube(double seam) {
        TearDown(), SetUp();
        const double from[] = {0, 0, 0}, to[] = {kLength, 0, 0};
        tube = add(zq_srf_cyl(from, to, kRadius));
        roll(seam);
    }
    void roll(double angle) {
        DAG_transform_set(tube, {.rotation = {angle, 0, 0}});
        MSG_send_dag_modified(tube);
        MSG_send_update();
    }
    /// In four lines, which one command throws, or four.
    static std::vector<Dag_node*> draw(Dag_node* tube, Shape shape, const Place& place, bool isOneCommand) {
        constexpr double k = kHalf;
        const std::array<Place, 4> corners =
            shape == Square ? std::array<Place, 4>{Place(-k, -k), {k, -k}, {k, k}, {-k, k}}
                            : std::array<Place, 4>{Place(0, -k), {k, 0}, {0, k}, {-k, 0}};
        std::vector<Dag_node*> sides;
        std::unique_ptr<Project> made;
        for (size_t i = 0; i < 4; ++i) {
            const Place &from = corners[i], &to = corners[(i + 1) % 4];
            sides.push_back(line({{from.first, from.second, 0}, {to.first, to.second, 0}}));
            moveTo(sides.back(), place.first, place.second);
            if (!made) made = std::make_unique<Project>();
            made->curves.emplace_back(on(sides.back())), made->surface = tube;
            if (!isOneCommand || i == 3) install(std::move(made));
        }
        return sides;
    }
    void cut(const Place& place) {
        const qxLinear::Point own =
            qxLinear::Point(place.first, place.second,
                            std::sqrt(kRadius * kRadius - place.second * place.second)) *
            *DagNodeInstance(tube).worldMatrix().inverse();
        const auto pick = nearestTo(tube, {own.x(), own.y(), own.z()});
        ASSERT_TRUE(mo_trim_node_with_picks(tube, TrimSide::Discard, {&pick, 1}));
    }
    /// Of the wall that lies above it.
    static double areaAbove(Shape shape, double y) {
        constexpr int kSteps = 2000;
        double area = 0;
        for (int i = 0; i < kSteps; ++i) {
            const double across = kHalf * (2 * (i + 0.5) / kSteps - 1),
                         width = 2 * (shape == Square ? kHalf : kHalf - std::abs(across));
            area += width * kRadius / std::sqrt(kRadius * kRadius - (y + across) * (y + across));
        }
        return area * 2 * kHalf / kSteps;
    }
    void expectWithout(double holes) const {
        EXPECT_NEAR(areaOf(tube), 2 * M_PI * kRadius * kLength - holes, 0.5);
        for (const MO_Command* command : MO_commands()) EXPECT_EQ(command->status, 0);
    }

    Dag_node* tube = nullptr;
};

/// It was thrown onto the other wall as well, and may come off the seam there.
TEST_F(WindowsOnTubes, LeaveTheOtherWallWhole) {
    for (const double seam : {0, 90, 180, 270})
        for (const bool isOneCommand : {false, true}) {
            SCOPED_TRACE(testing::Message() << "seam at " << seam << ", one command " << isOneCommand);
            layTube(seam);
            const std::vector<Dag_node*> sides = draw(tube, Diamond, {20, 0}, isOneCommand);
            cut({21, 1});
            expectWithout(areaAbove(Diamond, 0));
            for (Dag_node* side : sides) moveTo(side, 50, 20), MSG_send_dag_modified(side);
            MSG_send_update();
            expectWithout(areaAbove(Diamond, 20));
            roll(seam + 180);
            expectWithout(areaAbove(Diamond, 20));
        }
}

/// A side of the second one lies partly in the first.
TEST_F(WindowsOnTubes, MayTouchWhileTheTubeIsRolled) {
    for (const double seam : {0, 90, 180, 270}) {
        SCOPED_TRACE(seam);
        layTube(seam);
        draw(tube, Square, {20, -5}, true), draw(tube, Square, {50, 0}, true);
        cut({21, 1}), cut({51, 1});
        for (const double angle : {0, 180, 270, 90, 0}) {
            roll(seam + angle);
            expectWithout(areaAbove(Square, -5) + areaAbove(Square, 0));
        }
    }
}

}  // namespace
