/*
 * Builds a network of curves on a ball around the origin, files its faces as a group in the scene,
 * and checks that they lie on that ball in world space. The same network is then filed again into
 * the group after that was moved, turned and scaled, where the faces have to come out at the same
 * place. Both filings are single undo steps, and the scene has to be the same after they are
 * undone and redone.
 */
#include "commands/surfaces/network_group.h"

#include "nurbs/faces/faces.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/networks/from_sides.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

class NetworkGroup : public WithCommands {
 protected:
    static constexpr double kRadius = 100;
    /// A piece of a ball with its top: four faces, two of which have three sides.
    static NetworkFromSides top() {
        // Owns the splines, while the network curves below only point to them, so it has to live
        // until the network is made.
        std::vector<ZqOwned<zq_spline>> curves;
        // Adds a line on the ball, where a is the angle around the z axis and b the angle above
        // the plane of x and y, both in radians.
        const auto add = [&](double fromA, double toA, double fromB, double toB) {
            nurbs::FittedFunction line;
            line.value = [=](double t, double* out) {
                const double a = std::lerp(fromA, toA, t), b = std::lerp(fromB, toB, t);
                const Point at(kRadius * std::cos(a) * std::cos(b), kRadius * std::sin(a) * std::cos(b),
                               kRadius * std::sin(b));
                return std::copy_n(at.data(), 3, out), true;
            };
            line.degree = 5;
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(line, 1e-5))));
        };
        // Three lines run up to the top, where b is a right angle and all meet at (0, 0, 100).
        // With the two rings they bound two columns of two faces, and the upper two have no fourth
        // side.
        for (const double a : {0., 0.5, 1.}) add(a, a, 0.5, M_PI / 2);
        for (const double b : {0.5, 1.}) add(0, 1, b, b);
        std::vector<NetworkCurve> all;
        for (const auto& curve : curves) all.push_back({curve.get()});
        return MS_network_from_sides(all);
    }
    static double offBall(const Dag_node* node, const Point& at) {
        return std::abs(distance(at * MO_true_global_affine(node, true), Point()) - kRadius);
    }
    /// How many there are, and of these how many are trimmed. All lie on the ball.
    static std::array<int, 2> count(const Dag_node* group) {
        std::array<int, 2> found{};
        for (const Dag_node* node = DAG_get_first_child(group); node; node = node->next) {
            EXPECT_EQ(node->name.substr(0, 7), "network");
            const zq_surface& s = *DAG_get_zq_surface(node);
            const zq_face* const face = DAG_get_first_trim_region(node);
            ++found[0], found[1] += face != nullptr;
            for (int i = 0; i <= 10; ++i)
                for (int j = 0; j <= 10; ++j) {
                    const double u = std::lerp(s.u.start(), s.u.end(), i / 10.),
                                 v = std::lerp(s.v.start(), s.v.end(), j / 10.);
                    // The surface goes on beyond its trimmed region, so samples outside of that
                    // are left out. Faces without a region are checked at all 11 * 11 places.
                    if (face && zq_q_f_uv_act(face, u, v) != 1) continue;
                    EXPECT_LT(offBall(node, Point(at(s, u, v).data())), 0.02);
                }
            if (!face) continue;
            for (const zq_tedge* edge : zq_ring_members(face->outer->first)) {
                double point[4];
                EXPECT_EQ(zq_eval1_0(zq_edge_of_te(edge)->first->start(), zq_edge_of_te(edge), point), 0);
                EXPECT_LT(offBall(node, Point(point)), 0.02);
            }
        }
        return found;
    }
};

TEST_F(NetworkGroup, HoldsTheFacesWhereverItStands) {
    Dag_node* group = nullptr;
    edit([&] { group = MO_file_network(top()); });
    ASSERT_TRUE(group);
    EXPECT_EQ(group->name, "network_group");
    EXPECT_FALSE(DAG_get_parent(group));
    EXPECT_EQ(count(group), (std::array{4, 2}));

    // One that was moved, turned and scaled gets others that look like a node that stands there.
    Dag_node* const shown = circle(5, 0);
    DAG_set_templated(shown, true);
    edit([&] {
        DagTransform transform = DAG_transform_get(group);
        // Moves by 30, 10 and -10, turns by 20, 30 and 40, and doubles the size. Faces filed as if
        // the group stood at the origin would end up far off the ball.
        for (int c = 0; c < 3; ++c)
            transform.translation[c] = 30 - 20 * c, transform.rotation[c] = 20 + 10 * c,
            transform.scale[c] = 2;
        DAG_delete_list(DAG_get_first_child(group));
        DAG_transform_set(group, transform);
        EXPECT_EQ(MO_file_network(top(), group, shown), group);
    });
    EXPECT_EQ(count(group), (std::array{4, 2}));
    for (const Dag_node* node = DAG_get_first_child(group); node; node = node->next)
        EXPECT_TRUE(DAG_get_templated(node));
    const std::string after = dumpScene();
    // The second filing is undone first, then the one that made the group. The group is then
    // marked as deleted but can still be asked, and redo brings back the same node.
    undo(), undo();
    EXPECT_TRUE(DAG_is_deleted(group));
    redo(), redo();
    EXPECT_EQ(dumpScene(), after);
}

}  // namespace
