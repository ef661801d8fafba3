/*
 * Tests curves drawn in the parameters of a surface: sampling them as polylines, measuring them,
 * turning them into curves in space and bringing such curves back into parameters. The fixture
 * puts a cylinder into a scene, and tests lay straight lines in u and v on it, which makes places
 * and lengths easy to predict. Results in space are compared with direct evaluation of curve and
 * surface at the same parameter. Seams, borders, scaled nodes and places far from the origin are
 * the recurring difficulties.
 */
#include "shapes/regions/curves_on_surface.h"

#include <ctime>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "../slowness.h"
#include "base/linear/points.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/edits.h"
#include "scene/places/placement.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/uv_polylines.h"
#include "shapes/splines.h"
#include "shapes/surfaces.h"
#include "universe/universe.h"

namespace {

using Spline = ZqOwned<zq_spline>;

// A straight line in u and v with parameters from 0 to 1, which the tests rely on when they work
// out u and v from t.
Spline line(double u0, double v0, double u1, double v1) {
    const double from[] = {u0, v0}, to[] = {u1, v1};
    return Spline(zq_bs_line_2pt(from, to, 2));
}

// The node is put into the world of the scene; m_surface is fetched from the node and not freed
// here.
class CurvesOnSurface : public scene_test::Scene {
 protected:
    /// A cylinder of radius 2 about the z axis, 10 high: u runs round it, v up.
    void SetUp() override {
        Scene::SetUp();
        const double from[3] = {}, to[3] = {0, 0, 10};
        m_node = DAG_new_surface_node(zq_srf_cyl(from, to, 2));
        DAG_insert_below(VO_getWorld(), m_node);
        m_surface = DAG_get_zq_surface(m_node);
        MS_set_formuv(m_surface, 1e-9);
    }
    // Passes true and keeps its own spline, whereas the torus test passes false and releases the
    // spline to the new curve.
    MO_Curve_on_Surface* draw(const Spline& curve) {
        return MO_cos_create(m_node, curve.get(), true, false, nullptr);
    }
    double turn() const { return m_surface->u.end() - m_surface->u.start(); }

    Dag_node* m_node = nullptr;
    zq_surface* m_surface = nullptr;
};

}  // namespace

TEST_F(CurvesOnSurface, SeamsEndRunsUnlessTheyAreToBeCrossed) {
    const double P = turn();
    // u is (0.5 + 1.75 t) P, so the line meets the seam at u = P and 2 P, near t = 0.286 and
    // 0.857, and falls into three runs.
    const Spline winding = line(0.5 * P, 0, 2.25 * P, 7);
    const auto cut = MO_uv_polyline(winding.get(), m_surface, {.inSpan = 7, .acrossSeams = false});
    ASSERT_EQ(cut.size(), 3u);
    for (size_t i = 0; i < cut.size(); ++i) {
        for (const UvSample& s : cut[i]) {
            EXPECT_TRUE(s.u >= 0 && s.u <= P);
            // The remainder ignores whole turns: a sample brought back into 0 to P must differ
            // from the unwrapped line by a multiple of P.
            EXPECT_NEAR(std::remainder(s.u - (0.5 + 1.75 * s.t) * P, P), 0, 1e-12);
        }
        if (i == 0) continue;
        EXPECT_NEAR(cut[i - 1].back().u, P, 1e-12);
        EXPECT_NEAR(cut[i].front().u, 0, 1e-12);
        EXPECT_EQ(cut[i - 1].back().t, cut[i].front().t);
    }
    // By default seams are crossed: 7 steps give one run of 8 samples, and u goes on beyond P
    // instead of starting again.
    const auto whole = MO_uv_polyline(winding.get(), m_surface, {.inSpan = 7});
    ASSERT_EQ(whole.size(), 1u);
    EXPECT_EQ(whole[0].size(), 8u);
    EXPECT_EQ(whole[0].back().u, 2.25 * P);
}

TEST_F(CurvesOnSurface, WhatLeavesTheSurfaceIsCutOffOrHeldBack) {
    const Spline through = line(1, -2, 1, 14);  // v ends at the length, 10
    const auto clipped = MO_uv_polyline(through.get(), m_surface, {.inSpan = 3});
    ASSERT_EQ(clipped.size(), 1u);
    EXPECT_NEAR(clipped[0].front().v, m_surface->v.start(), 1e-12);
    EXPECT_NEAR(clipped[0].back().v, m_surface->v.end(), 1e-12);
    // v is -2 + 16 t, so the line enters at v = 0 where t is 2 / 16 = 0.125. The cut-off run keeps
    // the parameters of the whole curve.
    EXPECT_NEAR(clipped[0].front().t, (m_surface->v.start() + 2) / 16, 1e-12);
    // Clamping drops no samples: the 4 of them remain, and those beyond the border are held at it.
    const auto clamped =
        MO_uv_polyline(through.get(), m_surface, {.inSpan = 3, .outside = UvSampling::Clamp});
    EXPECT_EQ(clamped[0].size(), 4u);
    EXPECT_EQ(clamped[0].back().v, m_surface->v.end());
    EXPECT_TRUE(MO_uv_polyline(line(1, 20, 2, 30).get(), m_surface).empty());
}

TEST_F(CurvesOnSurface, AHelixIsDrawnMeasuredAndFramed) {
    const double P = turn(), top = m_surface->v.end();
    MO_Curve_on_Surface* helix = draw(line(0, 0, P, top));
    for (const double size : {1e-3, 1.0, 50.0}) {
        MO_set_node_scale(m_node, {size, size, size});
        MO_set_node_translation(m_node, {size > 1 ? 1e7 : 0, 0, 0});
        double length = 0, before[3], at[3];
        constexpr int kSteps = 4000;
        // The comma expression keeps the last point for the next chord. The first pass has no
        // earlier point, so it adds no length.
        for (int i = 0; i <= kSteps; ++i, std::copy_n(at, 3, before)) {
            ASSERT_TRUE(qxZQ::evaluate(helix->spline, i / double{kSteps}, m_surface, at));
            if (i > 0) length += zq_v_dist(before, at, 3);
        }
        // The sum is taken on the unscaled surface, so the measured length must be the sum times
        // the scale. One turn of radius 2 over a height of 10 is about 16.06 long.
        EXPECT_NEAR(MO_cos_length(helix), size * length, 1e-5 * size);
    }
    const double tolerance = 1e-4;
    const auto drawn = MO_cos_build_3d_curve(helix, tolerance);
    ASSERT_TRUE(drawn);
    // The pieces keep the parameters of the drawn curve, so both can be evaluated at the same t.
    // Both are in the space of the surface, although the node is still scaled by 50 and moved by
    // 1e7 from the last pass above.
    zq_for_ring(drawn->first, [&](const zq_spline* piece) {
        EXPECT_GE(piece->degree, 3);
        EXPECT_TRUE(piece->rational);
        for (int i = 0; i <= 200; ++i) {
            double Q[3], R[3];
            const double t = std::lerp(piece->start(), piece->end(), i / 200.0);
            zq_eval_bs_0(t, piece, Q);
            ASSERT_TRUE(qxZQ::evaluate(helix->spline, t, m_surface, R));
            EXPECT_LT(zq_v_dist(Q, R, 3), tolerance);
        }
    });
    for (int i = 0; i <= 16; ++i) {
        const auto frame = MO_cos_frame_at(helix, i / 16.0);
        ASSERT_TRUE(frame);
        // A unit normal of the cylinder points along the radius, so its product with the origin's
        // x and y is the radius 2, with either sign.
        EXPECT_NEAR(std::abs(dot(frame->normal, qxLinear::Vector(frame->origin[0], frame->origin[1], 0))), 2,
                    1e-9);
        EXPECT_NEAR(dot(frame->tangent, frame->normal), 0, 1e-12);
        EXPECT_NEAR(cross(frame->tangent, frame->normal).z(), frame->across.z(), 1e-12);
    }
    // This piece is in world space: the helix starts at x = 2, which becomes 2 * 50 + 1e7.
    const auto piece = MO_cos_piece_3d_at_param(helix, 0.5, true);
    double start[3];
    zq_set_pt_soe_bs(piece.get(), 0, start);
    EXPECT_NEAR(start[0], 1e7 + 100, 1e-6);
    EXPECT_FALSE(MO_cos_build_3d_curve(draw(line(1, 20, 2, 30)), tolerance)) << "off the surface";
}

TEST_F(CurvesOnSurface, SeamsDontEndCurvesInSpace) {
    const double centre[3] = {}, axis[3] = {0, 0, 1};
    Dag_node* node = DAG_new_surface_node(zq_srf_tor(centre, axis, 3, 1));
    DAG_insert_below(VO_getWorld(), node);
    zq_surface* torus = DAG_get_zq_surface(node);
    MS_set_formuv(torus, 1e-9);
    // The line from 0.6 P to 1.4 P crosses the seam at t = 0.5. The merged spline must follow it
    // through there with the same parameters.
    const double P = torus->u.end() - torus->u.start();
    MO_Curve_on_Surface* curve =
        MO_cos_create(node, line(0.6 * P, 1, 1.4 * P, 2).release(), false, false, nullptr);
    const auto drawn = MO_cos_build_3d_curve(curve, 1e-4);
    ASSERT_TRUE(drawn);
    const ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(drawn.get()));
    for (int i = 0; i <= 100; ++i) {
        double Q[3], R[3];
        zq_eval_bs_0(i / 100.0, whole.get(), Q);
        ASSERT_TRUE(qxZQ::evaluate(curve->spline, i / 100.0, torus, R));
        EXPECT_LT(zq_v_dist(Q, R, 3), 1e-4);
    }
}

TEST_F(CurvesOnSurface, SidesAreToldApart) {
    const double P = turn(), top = m_surface->v.end();
    struct Case {
        Spline curve;
        int sides;
    };
    // The third line is only 1e-7 long, less than the tolerance, so it lies on the low v side as
    // well as on the high u side. The last one runs corner to corner and lies on no side.
    for (const Case& c : {Case{line(0, 0, 0, top), UV_LOW_U}, Case{line(0, top, P, top), UV_HIGH_V},
                          Case{line(P, 0, P, 1e-7), UV_HIGH_U | UV_LOW_V}, Case{line(0, 0, P, top), 0}})
        EXPECT_EQ(MO_uv_bs_on_domain_side(c.curve.get(), m_surface, 1e-6), c.sides);
    const ZqOwned<zq_curve> corner(zq_crv_bs(line(1, 0, 1, 1).release()));
    EXPECT_TRUE(MC_curve_is_isoparametric(corner.get(), 1e-6));
    zq_crv_app_bs(corner.get(), line(1, 1, 2, 2).release());
    EXPECT_FALSE(MC_curve_is_isoparametric(corner.get(), 1e-6));
    // Parameter 7 is beyond the curve: it finds no spline unless the last argument is true.
    EXPECT_EQ(MC_spline_at_param(corner.get(), 7), nullptr);
    EXPECT_TRUE(MC_spline_at_param(corner.get(), 7, true));
}

TEST_F(CurvesOnSurface, ControlPointsInSpaceFindTheirPlaces) {
    const double from[] = {0, 3, 1}, to[] = {0, 5, 9};
    const Spline inSpace(zq_bs_line_2pt(from, to));
    // Degree 3 gives four control points, at heights 1 + 8 i / 3. They lie 3 to 5 from the axis,
    // and their nearest places on the cylinder are at y = 2.
    zq_set_deg_bs(inSpace.get(), 3);
    const Spline uv = MC_bs_cvs_to_uv(inSpace.get(), m_surface);
    ASSERT_TRUE(uv && uv->dim == 2);
    for (int i = 0; i < 4; ++i) {
        double P[3];
        zq_eval_srf_0(uv->cv(i)[0], uv->cv(i)[1], m_surface, P);
        const double expected[] = {0, 2, 1 + i * 8 / 3.0};
        EXPECT_LT(zq_v_dist(P, expected, 3), 1e-9);
    }
    EXPECT_FALSE(MC_bs_cvs_to_uv(inSpace.get(), nullptr));
}

TEST_F(CurvesOnSurface, LinesOfConstantParametersAreAsFineAsTheSurface) {
    const auto made = MO_cos_iso_curve_create(m_node, 3, true);
    ASSERT_EQ(made.size(), 1u);
    EXPECT_EQ(made[0]->spline->spans, zq_n_spu_in_srf(m_surface));
    double value;
    EXPECT_TRUE(MC_query_iso_v(made[0]->spline, 1e-12, &value, nullptr, nullptr));
    EXPECT_EQ(value, 3);
}

/// Its speeds are mostly rounding: no span gets nearer to the truth by being halved.
TEST(CurveLengths, AreSoonKnownOnASmallSurfaceFarOff) {
    static constexpr int kSpans = 100;
    // Inserts 99 knots to get 100 spans. Near x = 1e8 neighbouring doubles are about 1.5e-8 apart,
    // which is coarse for a tube of radius 1; the length must still agree with that at the origin.
    const auto lengthAt = [](double x) {
        const double from[] = {x, 0, 0}, to[] = {x, 0, 1};
        const ZqOwned<zq_surface> tube(zq_srf_cyl(from, to, 1));
        const Spline winding = line(tube->u.start(), tube->v.start(), tube->u.end(), tube->v.end());
        const double start = winding->start(), end = winding->end();
        for (int i = 1; i < kSpans; ++i)
            zq_bs_add_kn(std::lerp(start, end, double(i) / kSpans), 1, winding.get());
        EXPECT_EQ(winding->spans, kSpans);
        return MO_uv_curve_length(winding.get(), tube.get(), start, end);
    };
    const std::clock_t before = std::clock();
    EXPECT_NEAR(lengthAt(1e8), lengthAt(0), 1e-6);
    EXPECT_LT(std::clock() - before, kSlowness * CLOCKS_PER_SEC);
}

TEST(Periods, AreAddedUntilAValueIsNearest) {
    // Each row is target, value and expected result for the range 0 to 4. For 9, two periods are
    // added to 0.5. In the third and fourth rows two candidates are equally near, 2 away, and the
    // value stays as it is.
    const double cases[][3] = {
        {0.1, 3.9, -0.1}, {9, 0.5, 8.5}, {2.5, 0.5, 0.5}, {0.5, 2.5, 2.5}, {1, 1.5, 1.5}};
    for (const auto& [target, value, nearest] : cases)
        EXPECT_NEAR(MO_periodic_nearest(0, 4, target, value), nearest, 1e-15);
}
