#include "nurbs/evaluate/evaluate.h"

#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_Array2OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <numbers>

#include "fixtures.h"
#include "nurbs/curves/algebra.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/shared.h"

namespace {

struct DeleteSurface {
    void operator()(zq_surface* s) const { zq_delete(&s); }
};
using Surface = std::unique_ptr<zq_surface, DeleteSurface>;

/// A random surface over the knots of two splines.
Surface makeSurface(const Kind& u, const Kind& v) {
    const Spline a = makeSpline(u, 6, 1), b = makeSpline(v, 5, 2);
    Surface s(zq_bld_srf(u.dim, u.degree, v.degree, a->spans, b->spans, u.rational, a->form, b->form));
    s->u.knots = a->knots, s->v.knots = b->knots;
    std::mt19937 engine(9);
    std::uniform_real_distribution<double> unit(0, 1);
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            const int fromI = s->u.form == ZQ_FORM_PERIODIC ? i % s->u.spans : i;
            const int fromJ = s->v.form == ZQ_FORM_PERIODIC ? j % s->v.spans : j;
            double* cv = s->cv(i, j);
            if (fromI != i || fromJ != j) {
                std::copy_n(s->cv(fromI, fromJ), s->stride(), cv);
                continue;
            }
            const double w = u.rational ? 0.5 + unit(engine) : 1;
            for (int c = 0; c < u.dim; ++c) cv[c] = w * (3 * (c == 0 ? i : c == 1 ? j : 0) + unit(engine));
            if (u.rational) cv[u.dim] = w;
        }
    return s;
}

TEST(EvaluateSpline, DerivativesAgreeWithDifferences) {
    for (const Kind& kind : allKinds()) {
        SCOPED_TRACE(testing::Message() << kind);
        const Spline s = makeSpline(kind);
        const double length = s->end() - s->start(), h = 1e-5;
        for (const double f : {0.013, 0.31, 0.52, 0.97}) {
            const double t = s->start() + f * length;
            double before[4][4], at[4][4], after[4][4];
            for (auto [p, x] : {std::pair(before, t - h), std::pair(at, t), std::pair(after, t + h)})
                ASSERT_EQ(zq_eval1_3(x, s.get(), p[0], p[1], p[2], p[3]), 0);
            for (int order = 1; order <= 3; ++order)
                for (int c = 0; c < kind.dim; ++c) {
                    const double difference = (after[order - 1][c] - before[order - 1][c]) / (2 * h);
                    EXPECT_NEAR(at[order][c], difference, 1e-5 * std::pow(10 * kind.degree, order));
                }
        }
    }
}

TEST(EvaluateSpline, SidesDifferAtACornerAndPeriodicOnesRepeat) {
    Spline corner(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    corner->cvs = {0, 0, 1, 0, 1, 2};
    double d[2];
    zq_eval1_1(1, corner.get(), nullptr, d);
    EXPECT_EQ(d[1], 2);
    zq_evalb1_1(1, corner.get(), nullptr, d);
    EXPECT_EQ(d[0], 1);

    const Spline ring = makeSpline({3, 2, true, Kind::Periodic});
    double p[2], q[2];
    const double period = ring->end() - ring->start();
    zq_eval_bs_0(ring->start() + 0.3, ring.get(), p);
    zq_eval_bs_0(ring->start() + 0.3 - 3 * period, ring.get(), q);
    EXPECT_NEAR(p[0], q[0], 1e-12);
    EXPECT_EQ(zq_eval_bs_0(NAN, ring.get(), p), -1);
    EXPECT_EQ(zq_eval_bs_0(0, nullptr, p), -1);
}

TEST(EvaluateSurface, AgreesWithOpenCascade) {
    for (const int degree : {1, 2, 3, 5}) {
        const Surface s = makeSurface({degree, 3, true, Kind::Clamped}, {3, 3, true, Kind::Clamped});
        const int columns = s->u.cvCount(), rows = s->v.cvCount();
        TColgp_Array2OfPnt poles(1, columns, 1, rows);
        TColStd_Array2OfReal weights(1, columns, 1, rows);
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const double* p = s->cv(i, j);
                poles(i + 1, j + 1) = gp_Pnt(p[0] / p[3], p[1] / p[3], p[2] / p[3]);
                weights(i + 1, j + 1) = p[3];
            }
        const auto distinct = [](const zq_surface::Direction& d) {
            std::vector<std::pair<double, int>> knots;
            for (const double k : d.knots) {
                if (knots.empty() || knots.back().first != k) knots.push_back({k, 0});
                ++knots.back().second;
            }
            ++knots.front().second, ++knots.back().second;  // the outermost knots of the textbook
            return knots;
        };
        const auto u = distinct(s->u), v = distinct(s->v);
        TColStd_Array1OfReal knotsU(1, u.size()), knotsV(1, v.size());
        TColStd_Array1OfInteger timesU(1, u.size()), timesV(1, v.size());
        for (size_t i = 0; i < u.size(); ++i) knotsU(i + 1) = u[i].first, timesU(i + 1) = u[i].second;
        for (size_t i = 0; i < v.size(); ++i) knotsV(i + 1) = v[i].first, timesV(i + 1) = v[i].second;
        const Geom_BSplineSurface other(poles, weights, knotsU, knotsV, timesU, timesV, degree, 3);

        std::mt19937 engine(4);
        for (int k = 0; k < 200; ++k) {
            std::uniform_real_distribution<double> unit(0, 1);
            const double a = s->u.start() + unit(engine) * (s->u.end() - s->u.start());
            const double b = s->v.start() + unit(engine) * (s->v.end() - s->v.start());
            gp_Pnt p;
            gp_Vec pu, pv, puu, pvv, puv;
            other.D2(a, b, p, pu, pv, puu, pvv, puv);
            double own[6][3], first[3][3];
            ASSERT_EQ(zq_eval2_2(a, b, s.get(), own[0], own[1], own[2], own[3], own[4], own[5]), 0);
            ASSERT_EQ(zq_eval2_1(a, b, s.get(), first[0], first[1], first[2]), 0);
            const gp_XYZ expected[6] = {p.XYZ(), pu.XYZ(), pv.XYZ(), puu.XYZ(), puv.XYZ(), pvv.XYZ()};
            for (int d = 0; d < 6; ++d)
                for (int c = 0; c < 3; ++c) {
                    EXPECT_NEAR(own[d][c], expected[d].Coord(c + 1), 1e-10);
                    EXPECT_NEAR(first[d % 3][c], own[d % 3][c], 1e-12);
                }
        }
    }
}

TEST(EvaluateSurface, BorderKnotsAndPeriodsTakeTheSameValues) {
    // Where the quick way for bicubic surfaces gives up, the general one has to go on without a step.
    for (const auto ends : {Kind::Clamped, Kind::Loose, Kind::Periodic}) {
        const Surface s = makeSurface({3, 3, true, ends}, {3, 3, true, ends});
        for (const double u : s->u.knots) {
            if (u <= s->u.start() || u >= s->u.end()) continue;
            const double v = (s->v.start() + s->v.end()) / 2 + 0.01;
            double at[3][3], beside[3][3];
            ASSERT_EQ(zq_eval2_1(u, v, s.get(), at[0], at[1], at[2]), 0);
            ASSERT_EQ(zq_eval2_1(u + 1e-9, v, s.get(), beside[0], beside[1], beside[2]), 0);
            for (int d = 0; d < 3; ++d)
                for (int c = 0; c < 3; ++c) EXPECT_NEAR(at[d][c], beside[d][c], 1e-6);
        }
        double p[3], q[3];
        const double period = s->u.end() - s->u.start(), u = s->u.start() + 0.4, v = s->v.start() + 0.6;
        if (ends == Kind::Periodic) {
            zq_eval2_1(u, v, s.get(), p, nullptr, nullptr);
            zq_eval2_1(u + period, v, s.get(), q, nullptr, nullptr);
            for (int c = 0; c < 3; ++c) EXPECT_NEAR(p[c], q[c], 1e-12);
        }
        EXPECT_EQ(zq_eval2_1(NAN, v, s.get(), p, nullptr, nullptr), -1);
    }
}

/// A unit sphere: half a circle in v from the south pole to the north, turned about z.
Surface sphere() {
    Surface s(zq_bld_srf(3, 2, 2, 7, 3, 1, 0, 0));
    s->u.knots = {0, 0, 1, 1, 2, 2, 3, 3, 4, 4};
    s->v.knots = {0, 0, 1, 1, 2, 2};
    const double h = std::numbers::sqrt2 / 2;
    const double around[9][3] = {{1, 0, 1},   {1, 1, h},  {0, 1, 1},  {-1, 1, h}, {-1, 0, 1},
                                 {-1, -1, h}, {0, -1, 1}, {1, -1, h}, {1, 0, 1}};
    const double up[5][3] = {{0, -1, 1}, {1, -1, h}, {1, 0, 1}, {1, 1, h}, {0, 1, 1}};
    for (int j = 0; j < 5; ++j)
        for (int i = 0; i < 9; ++i) {
            const double w = around[i][2] * up[j][2];
            const double p[4] = {w * around[i][0] * up[j][0], w * around[i][1] * up[j][0], w * up[j][1], w};
            std::copy_n(p, 4, s->cv(i, j));
        }
    return s;
}

TEST(Normals, PointOutwardsEverywhereOnASphereItsPolesToo) {
    const Surface s = sphere();
    for (const double u : {0.0, 0.3, 1.0, 2.5, 4.0})
        for (const double v : {-1e-9, 0.0, 1e-13, 1e-7, 0.4, 1.0, 1.9, 2 - 1e-11, 2 - 1e-13, 2.0, 2 + 1e-9}) {
            SCOPED_TRACE(testing::Message() << u << ' ' << v);
            double p[3], n[3];
            ASSERT_EQ(zq_eval2_0normal(u, v, s.get(), p, n), 0);
            for (int c = 0; c < 3; ++c) EXPECT_NEAR(n[c], p[c], 1e-8);
        }
    zq_face face;
    face.surface = zq_srf_share(s.get());
    face.flipNormal = 1;
    double n[3];
    EXPECT_EQ(zq_eval2_normal(1, 2, &face, ZQ_AFTER, n), 0);
    EXPECT_NEAR(n[2], -1, 1e-8);
}

TEST(Normals, OfAnEdgeBelongToTheQuadrant) {
    // A roof: up to u = 1, then down.
    Surface s(zq_bld_srf(3, 1, 1, 2, 1, 0, 0, 0));
    s->u.knots = {0, 1, 2}, s->v.knots = {0, 1};
    s->cvs = {0, 0, 0, 1, 0, 1, 2, 0, 0, 0, 1, 0, 1, 1, 1, 2, 1, 0};
    double n[3];
    for (const auto& [quadrant, x] : {std::pair(ZQ_AFTER, 1), std::pair(ZQ_BEFORE_U, -1),
                                      std::pair(ZQ_BEFORE_BOTH, -1), std::pair(ZQ_BEFORE_V, 1)}) {
        ASSERT_EQ(zq_eval2_normal(1, 0.5, s.get(), quadrant, n), 0);
        EXPECT_NEAR(n[0], x * std::numbers::sqrt2 / 2, 1e-15);
    }
    // All on one line: no normal.
    for (int i = 0; i < 6; ++i) s->cvs[3 * i + 1] = s->cvs[3 * i + 2] = 0;
    EXPECT_EQ(zq_eval2_normal(1, 0.5, s.get(), ZQ_AFTER, n), -1);
}

TEST(Frames, OfACurveInSpace) {
    // (t, t^2, t^3) at 0 and a parameter with known curvature and torsion.
    Spline s(zq_bld_bs_Bez(3, 3, 0));
    s->cvs = {0, 0, 0, 1. / 3, 0, 0, 2. / 3, 1. / 3, 0, 1, 1, 1};
    double t[3], k = 0, n[3], b[3], torsion = 0;
    ASSERT_EQ(zq_eval_bs_frenet(0, s.get(), t, &k, n, b, &torsion), 0);
    EXPECT_NEAR(k, 2, 1e-14);
    EXPECT_NEAR(torsion, 3, 1e-14);
    EXPECT_NEAR(t[0], 1, 1e-15);
    EXPECT_NEAR(n[1], 1, 1e-15);
    EXPECT_NEAR(b[2], 1, 1e-15);
    ASSERT_EQ(zq_eval_bs_frenet(1, s.get(), t, &k, n, b, &torsion), 0);
    EXPECT_NEAR(k, 2 * std::sqrt(19.0) / std::pow(14, 1.5), 1e-14);
    EXPECT_NEAR(torsion, 3.0 / 19, 1e-14);

    s->cvs = {0, 0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0};
    ASSERT_EQ(zq_eval_bs_frenet(0.5, s.get(), t, &k, n, b, &torsion), 0);
    EXPECT_EQ(k, 0);
    EXPECT_NEAR(n[0], 0, 1e-15);
    std::fill(s->cvs.begin(), s->cvs.end(), 1);
    EXPECT_EQ(zq_eval_bs_frenet(0.5, s.get(), t, &k, n, b, &torsion), -1);
}

TEST(Bezier, PiecesAndPowersAreTheSpan) {
    for (const Kind& kind : allKinds()) {
        if (kind.degree > 8) continue;  // powers lose too many digits
        SCOPED_TRACE(testing::Message() << kind);
        const Spline s = makeSpline(kind);
        const Spline piece(zq_Bez_get(kind.degree, kind.rational, 0, kind.dim));
        const int span = s->spans - 1;
        ASSERT_EQ(zq_bs_sp_to_Bez(s.get(), span, piece.get()), 0);
        EXPECT_LT(deviation(*piece, *s), 1e-12);

        ASSERT_EQ(zq_bs_sp_to_pow(s.get(), span, piece.get()), 0);
        double p[10], q[2][5];
        const double length = piece->end() - piece->start(), t = piece->start() + 0.3 * length;
        ASSERT_EQ(zq_eval_pow(0.3, piece.get(), 1, p), 0);
        ASSERT_EQ(zq_eval_bs_1(t, s.get(), q[0], q[1]), 0);
        for (int c = 0; c < kind.dim; ++c) {
            EXPECT_NEAR(p[c], q[0][c], 1e-10);
            EXPECT_NEAR(p[kind.dim + c], q[1][c] * length, 1e-9);
        }
        ASSERT_EQ(zq_bs_pow_to_Bez(piece.get()), 0);
        EXPECT_LT(deviation(*piece, *s), 1e-10);
    }
}

TEST(Algebra, ActsOnEveryPoint) {
    for (const Kind& kind : allKinds()) {
        if (kind.degree > 8) continue;
        SCOPED_TRACE(testing::Message() << kind);
        Kind other = kind;
        other.degree = std::max(1, kind.degree - 1);
        const Spline a = makeSpline(kind), b = makeSpline(other, 5, 8);
        zq_bs_chv_ln(b.get(), a->start(), a->end());
        const Spline sum(zq_bs_plus_bs(a.get(), b.get())), less(zq_bs_minus_bs(a.get(), b.get()));
        const Spline product(zq_bs_dot_bs(a.get(), b.get())), slope(zq_bs_der(a.get()));
        ASSERT_TRUE(sum && less && product);
        // The double knot is a corner up to degree 2.
        EXPECT_EQ(slope == nullptr, kind.degree == 1 || (kind.degree == 2 && kind.rational));
        for (const double f : {0.04, 0.37, 0.81}) {
            const double t = a->start() + f * (a->end() - a->start());
            double p[4], d[4], q[4], r[4], dot = 0;
            zq_eval_bs_1(t, a.get(), p, d);
            zq_eval_bs_0(t, b.get(), q);
            zq_eval_bs_0(t, sum.get(), r);
            for (int c = 0; c < kind.dim; ++c) EXPECT_NEAR(r[c], p[c] + q[c], 1e-11);
            zq_eval_bs_0(t, less.get(), r);
            for (int c = 0; c < kind.dim; ++c) EXPECT_NEAR(r[c], p[c] - q[c], 1e-11);
            for (int c = 0; c < kind.dim; ++c) dot += p[c] * q[c];
            zq_eval_bs_0(t, product.get(), r);
            EXPECT_NEAR(r[0], dot, 1e-10);
            if (!slope) continue;
            zq_eval_bs_0(t, slope.get(), r);
            for (int c = 0; c < kind.dim; ++c) EXPECT_NEAR(r[c], d[c], 1e-9);
        }
    }
}

TEST(Algebra, FindsTheZerosOfAFunction) {
    // (t - 0.1) (t - 0.5)^2 (t - 0.9) as powers; the middle one only touches.
    Spline f(zq_bld_bs_Bez(1, 4, 0));
    f->type = ZQ_POWER;
    f->cvs = {0.0225, -0.34, 1.34, -2, 1};
    ASSERT_EQ(zq_bs_pow_to_Bez(f.get()), 0);
    auto zeros = zq_zeros_bs_tol(f.get(), 1e-6);
    ASSERT_EQ(zeros.size(), 3u);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(zeros[i], 0.1 + 0.4 * i, 2e-6);
    f->cvs = {1, 1, 1, 1, 1e-3};
    EXPECT_TRUE(zq_zeros_bs_tol(f.get(), 0).empty());

    // At knots, and nothing but zero between two of them.
    Spline steps(zq_bld_bs_kn(1, nullptr, nullptr, 0, 1, 4, 0, 0, 1));
    steps->cvs = {-1, 0, 0, 2, -2};
    zeros = zq_zeros_bs_tol(steps.get(), 1e-12);
    ASSERT_EQ(zeros.size(), 3u);
    EXPECT_EQ(zeros[0], 1);
    EXPECT_EQ(zeros[1], 2);
    EXPECT_NEAR(zeros[2], 3.5, 1e-12);
}

TEST(Compact, CopiesEvaluateAndComeBack) {
    const Spline s = makeSpline({3, 3, true, Kind::Periodic});
    qxZQ::zqCompactSpline compact(s.get());
    compact.insertKnots({s->start() + 0.1, s->start() + 0.1, s->start() + 2});
    EXPECT_EQ(compact.span, s->spans + 3);
    const Spline back(compact.toZQ());
    EXPECT_LT(deviation(*s, *back), 1e-12);
    EXPECT_TRUE(compact.setReallyRational(1e-8));
    for (int i = 0; i < compact.getNumCVs(); ++i) compact.CV(i)[3] = 2;
    EXPECT_FALSE(compact.setReallyRational(1e-8));
    EXPECT_EQ(compact.dimh(), 3);

    const Surface surface = makeSurface({2, 3, true, Kind::Clamped}, {3, 3, true, Kind::Periodic});
    const qxZQ::zqCompactSurface flat(surface.get());
    const Surface returned(flat.toZQ());
    double p[9], q[3];
    ASSERT_TRUE(flat.eval(0.7, 1.1, 1, p));
    ASSERT_EQ(zq_eval2_0(0.7, 1.1, returned.get(), q), 0);
    EXPECT_EQ(p[2], q[2]);
    EXPECT_EQ(zq_bld_srf(5, 1, 1, 1, 1, 0, 0, 0), nullptr);
}

TEST(Shared, LastHandleFreesTheObject) {
    using Shared = qxZQ::ZQSharedHandle<zq_spline>;
    EXPECT_FALSE(Shared(static_cast<zq_spline*>(nullptr)));
    Shared a(zq_bld_bs_Bez(3, 3, 0));
    Shared b = a;
    EXPECT_EQ(a.holder()->refCount(), 2);
    a = Shared();
    ASSERT_TRUE(b);
    zq_spline* mine = b.release();
    EXPECT_FALSE(b);
    zq_delete(&mine);
}

}  // namespace
