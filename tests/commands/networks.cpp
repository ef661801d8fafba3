// Surfaces between curves of the scene.
#include <gmock/gmock.h>

#include <cmath>

#include "../scene/scene.h"
#include "commands/commands.h"
#include "commands/surfaces/curve_network.h"
#include "construction/points/points_in_space.h"
#include "events/events.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Networks : public Scene {
 protected:
    static MoContact line(const std::array<double, 3>& a, const std::array<double, 3>& b) {
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
        std::copy_n(a.begin(), 3, spline->cv(0)), std::copy_n(b.begin(), 3, spline->cv(1));
        Dag_node* node = DAG_new_spline_node(spline, "line");
        DAG_insert_below(VO_getWorld(), node);
        return MoContact(DagNodeInstance(node));
    }
    template <class Kind>
    static Kind& run(std::unique_ptr<Kind> made) {
        Kind& kind = *made;
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        EXPECT_EQ(MO_cmd_execute(command), 0);
        return kind;
    }
    static void move(Dag_node* node, double z) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[2] = z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
};

TEST_F(Networks, SquaresReachFromCornerToCorner) {
    auto made = std::make_unique<Square>();
    made->sides = {line({-5, 0, 0}, {60, 0, 0}), line({50, -5, 0}, {50, 45, 0}),
                   line({60, 40, 0}, {-5, 40, 0}), line({0, 45, 0}, {0, -5, 0})};
    Square& square = run(std::move(made));
    const zq_surface& s = *DAG_get_zq_surface(square.surface);
    double P[4];
    zq_eval_srf_0(s.u.end(), s.v.end(), &s, P);
    EXPECT_NEAR(P[0], 50, 1e-6);
    EXPECT_NEAR(P[1], 40, 1e-6);
    move(square.sides[1]->node(), 3);
    EXPECT_EQ(square.command()->status, Square::SidesDontMeet);
}

/// What curves leave open is closed by straight sides over picked points.
TEST_F(Networks, SquaresTakePointsForCorners) {
    const MoContact bottom = line({0, 0, 0}, {50, 0, 0}), right = line({50, 0, 0}, {50, 40, 0}),
                    top = line({50, 40, 0}, {0, 40, 0});
    const auto at = [](double x, double y) {
        return qx::Reference<qxDMD::Point>(new qxDMD::Point(new qxDMD::SpacePoint({x, y, 0})));
    };
    const struct {
        std::vector<MoContact> sides;
        std::vector<qx::Reference<qxDMD::Point>> corners;
    } cases[] = {{{bottom, right, top}, {at(0, 40), at(0, 0)}},
                 {{bottom, right}, {at(0, 40)}},
                 {{bottom}, {at(50, 40), at(0, 40)}},
                 {{}, {at(0, 0), at(50, 0), at(50, 40), at(0, 40)}}};
    for (const auto& [sides, corners] : cases) {
        auto made = std::make_unique<Square>();
        made->sides.assign(sides.begin(), sides.end()), made->corners.assign(corners.begin(), corners.end());
        Square& square = run(std::move(made));
        const zq_mmbox* box = zq_box(DAG_get_zq_surface(square.surface));
        EXPECT_NEAR(box->max[0] - box->min[0], 50, 1e-6);
        EXPECT_NEAR(box->max[1] - box->min[1], 40, 1e-6);
    }
}

TEST_F(Networks, PatchworksFollowTheirCurves) {
    auto made = std::make_unique<CurveNet>();
    for (const double x : {0., 40., 80.}) {
        made->curves.push_back(line({x, 0, 0}, {x, 80, 0}));
        made->curves.push_back(line({0, x, 0}, {80, x, 0}));
    }
    CurveNet& net = run(std::move(made));
    EXPECT_EQ(net.surfaces.size(), 4u);
    Dag_node* const first = net.surfaces[0];
    move(net.curves[5]->node(), 20);  // a border leaves
    EXPECT_EQ(net.surfaces.size(), 2u);
    move(net.curves[5]->node(), 0);
    EXPECT_EQ(net.surfaces.size(), 4u);
    EXPECT_EQ(net.surfaces[0].value, first);
}

}  // namespace
