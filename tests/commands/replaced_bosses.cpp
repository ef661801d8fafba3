// A boss whose foot is rounded, or a pocket whose rim is, and another one that takes its place.
#include <cmath>

#include "commands/history.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

class ReplacedBosses : public UnitedBodies {
 protected:
    static constexpr double kRadius = 3, kCorner = kRadius * kRadius * (1 - M_PI / 4);
    const Box block{{0, 0, 0}, {100, 60, 30}};

    struct Tool {
        bool isRound;
        double size;  ///< to its wall from the middle
        bool isPocket;

        /// Of what it adds to the block, or takes from that, with its fillets.
        double volume() const {
            constexpr double kCentre = 0.2234 * kRadius;  // of what lies below an arc, from the corner
            return isRound ? M_PI * size * size * 20 + 2 * M_PI * (size + kCentre) * kCorner
                           : 4 * size * size * 20 + 8 * size * kCorner;
        }
        /// Corners of square ones have a little more.
        double slack() const { return isRound ? 5 : 35; }
        double operator()(const Point& at) const {
            const double x = std::abs(at[0] - 50), y = std::abs(at[1] - 30), low = isPocket ? 10 : 20;
            return std::max({(isRound ? std::hypot(x, y) : std::max(x, y)) - size, low - at[2], at[2] - 50});
        }
    };
    Dag_node* drawTool(const Tool& tool) {
        const double low = tool.isPocket ? 10 : 20, size = tool.size;
        if (!tool.isRound) return draw(Box{{50 - size, 30 - size, low}, {50 + size, 30 + size, 50}});
        const Point foot(50, 30, low), top(50, 30, 50);
        const double up[] = {0, 0, 1};
        Dag_node* const group = DAG_new_node("pin");
        DAG_insert_below(VO_getWorld(), group);
        DAG_group_general(group, draw(zq_srf_cyl(foot.data(), top.data(), size)), true, true);
        for (const Point& middle : {foot, top}) {
            face({}, {zq_bs_cir_CrN(middle.data(), size, up)});
            DAG_group_general(group, faces.back(), true, true);
        }
        return group;
    }
    Dag_node* drawCut(const Tool& tool) {
        Dag_node* const whole = draw(block);
        Dag_node* const shown = drawTool(tool);
        meet(shown, whole);
        cut(whole, tool), cut(shown, block, !tool.isPocket);
        return shown;
    }
    static Intersect& meetingOf(const Dag_node* tool) {
        return static_cast<Intersect&>(*MO_cmd_find(tool, NodeUse::Read, Intersect::kNumber)->object);
    }
    /// The first edges of the block's top, or all.
    void roundEdges(const Dag_node* tool, size_t count = SIZE_MAX) {
        edges.clear();
        for (MO_Curve_on_Surface* const its : meetingOf(tool).onTarget)
            if (edges.size() < count)
                edges.emplace_back(MoContact(DagNodeInstance(its->surfaceNode), its), kRadius);
        WithBodies::run();
        MSG_send_update();
    }
    Dag_node* replace(Dag_node* former, const Tool& tool) {
        std::erase_if(faces, [=](const Dag_node* face) { return DAG_get_parent(face) == former; });
        Dag_node* next = nullptr;
        edit([&] {
            next = drawTool(tool);
            EXPECT_TRUE(MO_cmd_replace(meetingOf(former).command(), former, next));
            MSG_send_update();
        });
        return next;
    }
};

TEST_F(ReplacedBosses, HaveTheirFeetAndRimsRoundedAsTheFormerOnes) {
    for (const bool isPocket : {false, true}) {
        SCOPED_TRACE(isPocket);
        faces.clear();
        Dag_node* shown = drawCut({false, 10, isPocket});
        roundEdges(shown);
        for (const Tool& tool : {Tool{true, 10, isPocket}, {false, 14, isPocket}, {true, 7, isPocket}}) {
            shown = replace(shown, tool);
            EXPECT_EQ(round->command()->status, 0);
            EXPECT_NEAR(WithBodies::volume(), 180000 + (isPocket ? -1 : 1) * tool.volume(), tool.slack());
        }
    }
}

/// Nothing tells which part of the pin's foot a side of the square one was.
TEST_F(ReplacedBosses, TellWhereASingleEdgeIsNotThereAnyMore) {
    Dag_node* const square = drawCut({false, 10, false});
    roundEdges(square, 1);
    replace(square, {true, 10, false});
    EXPECT_EQ(round->command()->status, Round::EdgesHaveParted);
}

}  // namespace
