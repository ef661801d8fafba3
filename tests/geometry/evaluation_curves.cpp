/*
 * Tests curves drawn on a surface where it has a given height or a given angle to a direction, and
 * the cosines at which bands of shading change. The scene tests use a sphere that is scaled and
 * moved, and collect the resulting curves by the owner they were made for. Their points are
 * brought into the world before their heights are compared.
 */
#include "geometry/evaluation_curves.h"

#include <cmath>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "base/linear.h"
#include "geometry/cos_shapes.h"
#include "geometry/owned_curves.h"
#include "nurbs/curves/points.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/placement.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/curves_on_surface.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

class EvaluationCurves : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        // The unit sphere gets radius 2 and centre height 5, so it reaches from 3 to 7 in the
        // world.
        m_sphere = DAG_new_surface_node(face_tests::makeSphere(1).release());
        DAG_insert_below(VO_getWorld(), m_sphere);
        MO_set_node_translation(m_sphere, {0, 0, 5});
        MO_set_node_scale(m_sphere, {2, 2, 2});
    }
    /// Heights of the owner's curves in the world, at both ends of their range.
    std::pair<double, double> heights(const void* owner) const {
        // An owner without curves gives infinite heights the wrong way round, which no comparison
        // with an expected height can pass.
        double low = HUGE_VAL, high = -HUGE_VAL;
        for (const MO_Curve_on_Surface* curve : MO_cos_collect_by_owner(m_sphere, owner))
            for (zq_cpl& points : MO_cos_3d_polyline(curve))
                for (int i = 0; i < points.count(); ++i) {
                    const double z = (Point(points.point(i)) * MO_global_affine(m_sphere, true))[2];
                    low = std::min(low, z), high = std::max(high, z);
                }
        return {low, high};
    }

    Dag_node* m_sphere = nullptr;
    const double m_up[3] = {0, 0, 1};
    // Only the addresses serve, as distinct owners; the values are not read.
    int m_owners[8] = {};
};

}  // namespace

TEST_F(EvaluationCurves, LieOnTheSurfaceWhereItStandsInTheWorld) {
    const auto expect = [&](const void* owner, double low, double high) {
        EXPECT_NEAR(heights(owner).first, low, 2e-3);
        EXPECT_NEAR(heights(owner).second, high, 2e-3);
    };
    EXPECT_TRUE(MO_eval_contour_curves(m_sphere, &m_owners[0], m_up, 6));
    expect(&m_owners[0], 6, 6);
    // Height 1 is below the sphere, so the call returns false and leaves no curves for this owner.
    EXPECT_FALSE(MO_eval_contour_curves(m_sphere, &m_owners[1], m_up, 1));
    EXPECT_TRUE(MO_cos_collect_by_owner(m_sphere, &m_owners[1]).empty());
    EXPECT_TRUE(MO_eval_angle_curves(m_sphere, &m_owners[2], m_up, 0, 1));
    expect(&m_owners[2], 5, 5);
}

TEST_F(EvaluationCurves, GoByTheSideThatIsShown) {
    EXPECT_TRUE(MO_eval_angle_curves(m_sphere, &m_owners[0], m_up, 30, 1));
    DAG_flip_surface_orientation(m_sphere);
    EXPECT_TRUE(MO_eval_angle_curves(m_sphere, &m_owners[1], m_up, 30, 1));
    // At 30 degrees the curve is 2 * sin 30° = 1 away from the centre height. Flipping puts the
    // new curve on the other side while the first one stays, so the two heights, 4 and 6, add up
    // to 10.
    EXPECT_NEAR(heights(&m_owners[0]).first + heights(&m_owners[1]).first, 10, 4e-3);
    EXPECT_NEAR(std::abs(heights(&m_owners[0]).first - 5), 1, 4e-3);
}

TEST(EvaluationBands, ChangeAtEvenCosines) {
    const auto near = [](const EvaluationBands& bands, const std::vector<double>& expected) {
        const std::vector<double> found = bands.cosines();
        ASSERT_EQ(found.size(), expected.size());
        for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-15);
    };
    // The first two cases both step by 1/3, one from 0 and the other from half a step in. A first
    // number of 0 gives no changes, and the last case turns 60 degrees into its cosine, 0.5.
    near({true, 3, 2}, {0, 1 / 3., 2 / 3., 1});
    near({true, 2, 3}, {1 / 6., 0.5, 5 / 6.});
    near({true, 0, 2}, {});
    near({false, 0, 0, 60}, {0.5});
}
