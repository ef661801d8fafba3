/*
 * Offsets surfaces of many shapes and checks the result against independent measures: exact shapes
 * of known radius, points moved along the normal, and the distance back to the source surface.
 * Most tests build a surface, pass it to MS_offset_surface_fit and look at the status before using
 * the fitted surface, which is null when the offset folds. The helper hills supplies a bumpy
 * surface that can be scaled, and off samples source and offset at equal parameters to find the
 * largest error. The later tests turn to folds, seams, poles and creases, and the last one goes
 * through MS_offset_pieces instead.
 */
#include "shapes/offsets/offset_surface.h"

#include "../nurbs/surface_fixtures.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/transform.h"
#include "shapes/offsets/offset_pieces.h"

using namespace surface_tests;
using enum Kind::Ends;

namespace {

const double O[] = {0, 0, 0}, Z[] = {0, 0, 1};

/// Hills over a plane, whose sharpest bends have a radius of about `size`.
Surface hills(double size, const Kind& u, const Kind& v, int spans = 6) {
    Surface s = makeSurface(u, v, spans, spans);
    zq_set_srf_sim_knu(s.get()), zq_set_srf_sim_knv(s.get());
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            // Control points hold their coordinates multiplied by the weight, so place is scaled
            // by weight before it is stored. Only three values are written, which leaves the
            // weight itself as makeSurface set it.
            double* cv = s->cv(i, j);
            const double weight = s->weightOf(cv);
            // Spacing and height both grow with size, so the shape is the same at each scale and
            // an offset of 0.3 * size is equally hard for all of them.
            const double place[] = {size * i, size * j, 0.4 * size * std::sin(1.7 * i) * std::cos(1.3 * j)};
            zq_V_aA(weight, place, cv, 3);
        }
    return s;
}

/// How far the offset's points are from where they have to be, and from the distance to the whole surface.
struct Off {
    // distance is filled in only when off is called with search; otherwise it stays 0 and says
    // nothing about the offset.
    double place = 0, distance = 0;
};
Off off(const zq_surface& surface, const zq_surface& offset, double distance, bool search = false) {
    Off most;
    const nurbs::SurfaceSearch nearest(&surface);
    // 83 steps give 84 places in each direction, both ends included, so seams and borders are
    // measured too.
    constexpr int kPlaces = 83;
    for (int i = 0; i <= kPlaces; ++i)
        for (int j = 0; j <= kPlaces; ++j) {
            const double u = std::lerp(surface.u.start(), surface.u.end(), double(i) / kPlaces),
                         v = std::lerp(surface.v.start(), surface.v.end(), double(j) / kPlaces);
            double P[3], N[3], Q[3];
            // A place that can't be evaluated counts as infinitely far off, so each upper bound a
            // test sets on the result fails.
            if (zq_eval_srf_0_n(u, v, &surface, P, N) != 0 || zq_eval_srf_0(u, v, &offset, Q) != 0)
                return {HUGE_VAL, HUGE_VAL};
            zq_V_ApbB(P, distance, N, P, 3);
            most.place = std::max(most.place, zq_v_dist(P, Q, 3));
            nurbs::SurfacePoint found;
            // The search yields an unsigned distance, so the sign is taken off the wanted one: for
            // an offset by -0.3, a point found 0.3001 away is off by 0.0001.
            if (search && nearest.closest(Q, found))
                most.distance = std::max(most.distance, std::abs(found.distance - std::abs(distance)));
        }
    return most;
}

}  // namespace

TEST(SurfaceOffset, KnownShapesKeepTheirKind) {
    const double end[] = {0, 0, 5}, P[] = {1, 0, 0}, Q[] = {0, 1, 0};
    // grown is the exact offset shape, built directly with changed radii. It is null for the
    // plane, which is then compared with its offset net only.
    struct Case {
        const char* name;
        Surface surface, grown;
    };
    const auto cone = [&](double by) {
        // Radii 4 and 2 over a height of 5; each point moves along its normal.
        const double slope = std::atan2(2, 5), out = by * std::cos(slope), up = by * std::sin(slope);
        const double from[] = {0, 0, up}, to[] = {0, 0, 5 + up};
        return Surface(zq_srf_cne(from, to, 4 + out, 2 + out));
    };
    // The large distance of 100 is why the torus has a main radius of 200: its tube grows to 103
    // and still stays 97 clear of the axis.
    for (const double distance : {0.5, -0.5, 100.0}) {
        const Case cases[] = {
            {"sphere", Surface(zq_srf_sph(O, 3)), Surface(zq_srf_sph(O, 3 + distance))},
            {"cylinder", Surface(zq_srf_cyl(O, end, 3)), Surface(zq_srf_cyl(O, end, 3 + distance))},
            {"cone", cone(0), cone(distance)},
            {"torus", Surface(zq_srf_tor(O, Z, 200, 3)), Surface(zq_srf_tor(O, Z, 200, 3 + distance))},
            {"plane", Surface(zq_srf_pln(O, P, Q)), nullptr}};
        for (const Case& c : cases) {
            const OffsetSurface made = MS_offset_surface_fit(*c.surface, {.distance = distance});
            ASSERT_EQ(made.status, OffsetSurface::Made) << c.name << distance;
            // An equal number of control points shows that the offset kept the net of the source
            // and needed no finer one.
            EXPECT_EQ(made.surface->cvs.size(), c.surface->cvs.size()) << c.name;
            EXPECT_LT(made.deviation, 1e-11 * 200) << c.name;
            if (c.grown) {
                EXPECT_LT(deviation(*made.surface, *c.grown), 1e-9) << c.name << distance;
            }
            // Where they are round the same way all along, their nets are offset with them.
            if (c.name == std::string("cone")) continue;
            // MO_offset_control_net changes the surface it is given, so it works on a copy and the
            // case stays as it was.
            const Surface net(zq_srf_copy(c.surface.get()));
            ASSERT_TRUE(MO_offset_control_net(*net, distance)) << c.name;
            EXPECT_LT(deviation(*made.surface, *net), 1e-9) << c.name << distance;
        }
    }
}

TEST(SurfaceOffset, KeepsItsDistanceEverywhere) {
    struct Case {
        const char* name;
        Kind u, v;
    };
    const Case cases[] = {{"bicubic", {3, 3, false, Clamped}, {3, 3, false, Clamped}},
                          {"weighted", {3, 3, true, Clamped}, {4, 3, true, Clamped}},
                          {"quintic", {5, 3, false, Clamped}, {2, 3, false, Clamped}}};
    for (const double size : {1e-2, 1.0, 1e3})
        for (const Case& c : cases)
            for (const double share : {0.3, -0.3}) {
                const Surface s = hills(size, c.u, c.v);
                // The tolerance follows the size, so the fit has to reach the same relative
                // accuracy at 0.01 as at 1000.
                const double tolerance = 1e-4 * size;
                const OffsetSurface made = MS_offset_surface_fit(
                    *s, {.distance = share * size, .tolerance = tolerance, .spanFactor = 20});
                ASSERT_EQ(made.status, OffsetSurface::Made) << c.name << size;
                EXPECT_LE(made.deviation, tolerance) << c.name << size;
                for (const bool inV : {false, true})
                    EXPECT_TRUE(MS_creases(*made.surface, inV, 1e-3).empty()) << c.name << inV;
                // The search over the whole surface runs for size 1 only. For the other sizes
                // most.distance stays 0, and place alone decides.
                const Off most = off(*s, *made.surface, share * size, size == 1);
                // off looks at its own grid of places, so it is allowed a tenth more than the
                // error the fit may report.
                EXPECT_LE(most.place, 1.1 * tolerance) << c.name << size;
                EXPECT_LE(most.distance, 1.1 * tolerance) << c.name << size;
            }
}

TEST(SurfaceOffset, SeamsStaySmoothAndPolesPoints) {
    const Surface egg(zq_srf_sph(O, 3));
    // Each control point takes four values, x, y, z and weight, so this stretches z alone. The
    // sphere becomes an egg with half axes 3, 3 and 4.5, whose sharpest bend has a radius of 9 /
    // 4.5 = 2, enough for an inward offset of 0.7.
    for (int i = 2; i < static_cast<int>(egg->cvs.size()); i += 4) egg->cvs[i] *= 1.5;
    const Surface ring = makeSurface({3, 3, false, Periodic}, {3, 3, false, Periodic}, 12, 8);
    zq_set_srf_sim_knu(ring.get()), zq_set_srf_sim_knv(ring.get());
    for (int j = 0; j < ring->v.cvCount(); ++j)
        for (int i = 0; i < ring->u.cvCount(); ++i) {
            // A turn takes 12 steps of i or 8 of j, so i and i + 12 give the same point, and
            // control points that a periodic direction repeats agree. The tube's radius varies
            // between 2.7 and 3.3 and never comes near the axis 10 away.
            const double about = M_PI * i / 6, in = M_PI * j / 4, tube = 3 + 0.3 * std::sin(2 * about + in),
                         r = 10 + tube * std::cos(in);
            const double place[] = {r * std::cos(about), r * std::sin(about), tube * std::sin(in)};
            std::copy_n(place, 3, ring->cv(i, j));
        }
    for (const Surface* s : {&egg, &ring})
        for (const double distance : {0.7, -0.7}) {
            const OffsetSurface made =
                MS_offset_surface_fit(**s, {.distance = distance, .tolerance = 1e-3, .spanFactor = 20});
            ASSERT_EQ(made.status, OffsetSurface::Made);
            EXPECT_LE(made.deviation, 1e-3);
            // Here the distance to the whole surface counts, not place, so a point of the offset
            // may slide along the surface without being taken for an error.
            EXPECT_LE(off(**s, *made.surface, distance, true).distance, 1.1e-3);
            EXPECT_EQ(made.surface->u.form, (*s)->u.form);
            EXPECT_EQ(made.surface->v.pole, (*s)->v.pole);
            const zq_surface::Direction& u = made.surface->u;
            // k leaves out both ends of v, so the normals are compared along the seam but not at
            // the poles.
            for (int k = 1; k < 100; ++k) {
                const double v = std::lerp(made.surface->v.start(), made.surface->v.end(), k / 100.0);
                double P[3], Q[3], M[3], N[3];
                zq_eval_srf_0_n(u.start(), v, made.surface.get(), P, M);
                // The normal at the end of u is taken from the side before it, so it belongs to
                // the last span and can be compared with the one the first span has at the start.
                ASSERT_EQ(zq_eval2_normal(u.end(), v, made.surface.get(), ZQ_BEFORE_U, N), 0);
                zq_eval_srf_0(u.end(), v, made.surface.get(), Q);
                EXPECT_LT(zq_v_dist(P, Q, 3), 1e-9);
                EXPECT_LT(zq_v_dist(M, N, 3), 1e-3) << v;
            }
        }
}

TEST(SurfaceOffset, NeverFolds) {
    const double end[] = {0, 0, 5};
    const Surface sphere(zq_srf_sph(O, 3)), cylinder(zq_srf_cyl(O, end, 3)), torus(zq_srf_tor(O, Z, 10, 3)),
        cone(zq_srf_cne(O, end, 3, 0));
    struct Case {
        const zq_surface* surface;
        // Inwards, a sphere, cylinder or tube of radius 3 shrinks to nothing at -3. Outwards, the
        // torus closes its hole at 10 - 3 = 7. The cone has a tip, so it has no room inwards at
        // all. 1e9 stands for no limit.
        double least, most;  ///< between these distances it doesn't
    };
    for (const Case& c :
         {Case{sphere.get(), -3, 1e9}, {cylinder.get(), -3, 1e9}, {torus.get(), -3, 7}, {cone.get(), 0, 1e9}})
        for (const double share : {0.999, 1.001, 2.5})
            for (const double limit : {c.least, c.most}) {
                const OffsetSurface made = MS_offset_surface_fit(*c.surface, {.distance = limit * share});
                // A share below 1 stays within the limit, and beyond 1e9 nothing folds either. For
                // the torus, 7 * 0.999 = 6.993 is made and 7 * 1.001 = 7.007 folds. A limit of 0
                // gives distance 0 for each share, which is made as well.
                const bool fits = limit != 0 && (share < 1 || limit > 100);
                EXPECT_EQ(made.status, fits         ? OffsetSurface::Made
                                       : limit == 0 ? OffsetSurface::Made
                                                    : OffsetSurface::Folded)
                    << limit * share;
                EXPECT_EQ(made.surface != nullptr, made.status == OffsetSurface::Made);
            }
    // The loop only multiplies the cone's inner limit of 0, so a real step inwards needs a check
    // of its own.
    EXPECT_EQ(MS_offset_surface_fit(*cone, {.distance = -0.1}).status, OffsetSurface::Folded);
}

TEST(SurfaceOffset, FoldsAreSeenWhereverTheyBegin) {
    const Surface s = hills(1, {3, 3, false, Clamped}, {3, 3, false, Clamped});
    constexpr int kPlaces = 150;
    const auto forPlaces = [&](auto visit) {
        for (int i = 0; i <= kPlaces; ++i)
            for (int j = 0; j <= kPlaces; ++j)
                visit(std::lerp(s->u.start(), s->u.end(), double(i) / kPlaces),
                      std::lerp(s->v.start(), s->v.end(), double(j) / kPlaces));
    };
    double sharpest[2] = {};  // towards the normal, and away from it
    forPlaces([&](double u, double v) {
        double k1 = 0, k2 = 0;
        zq_curva_srf(u, v, s.get(), &k1, &k2);
        // An offset by d scales lengths along a bend k by 1 - d * k, which reaches 0 at d = 1 / k.
        // The largest k1 therefore limits offsets along the normal, and the most negative k2 those
        // against it.
        sharpest[0] = std::max(sharpest[0], k1), sharpest[1] = std::max(sharpest[1], -k2);
    });
    for (const int side : {0, 1})
        for (const double share : {0.5, 0.95, 1.001, 1.5, 4.0}) {
            // With a sharpest bend of 2, shares 0.95 and 1.001 give distances 0.475 and 0.5005
            // around the limit of 0.5. The sampled bend can't exceed the true one, so shares above
            // 1 surely fold, while 0.95 leaves room for a peak between two places.
            const double distance = (side ? -share : share) / sharpest[side];
            const OffsetSurface made =
                MS_offset_surface_fit(*s, {.distance = distance, .tolerance = 1e-4, .spanFactor = 30});
            ASSERT_EQ(made.status, share < 1 ? OffsetSurface::Made : OffsetSurface::Folded) << distance;
            if (!made.surface) continue;
            forPlaces([&](double u, double v) {
                double N[3], M[3];
                ASSERT_EQ(zq_eval_srf_n(u, v, s.get(), N), 0);
                ASSERT_EQ(zq_eval_srf_n(u, v, made.surface.get(), M), 0);
                // Where an offset folds over, its normal turns round. A product above 0.99 keeps
                // both normals within about 8 degrees. A failed ASSERT here leaves only this
                // visit, and the other places are still looked at.
                ASSERT_GT(zq_v_dot(N, M, 3), 0.99) << distance;
            });
        }
}

TEST(SurfaceOffset, TellsHowFarItIsOff) {
    // One span, so that few places are looked at.
    const double corners[4][3] = {{0, 0, 0}, {0, 10, 3}, {10, 0, 3}, {10, 10, 0}};
    const Surface twisted(zq_srf_bilin(corners[0], corners[1], corners[2], corners[3]));
    const OffsetSurface made = MS_offset_surface_fit(*twisted, {.distance = 1});
    ASSERT_EQ(made.status, OffsetSurface::Made);
    // The reported error is held from both sides: it may be neither more than 5% too small nor too
    // large against the dense sampling in off.
    EXPECT_NEAR(made.deviation, off(*twisted, *made.surface, 1).place, 0.05 * made.deviation);
}

/// Lamp shades and vases are drawn with few spans, and their offsets need more than a few times as many.
TEST(SurfaceOffset, FewSpansSufficeForALampShade) {
    const ZqOwned<zq_spline> profile(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, 1));
    const double places[][2] = {{25, 90}, {40, 80}, {40, 40}, {60, 10}, {80, 0}}, foot[] = {0, 0, 0},
                 top[] = {0, 0, 1};
    // A cubic with two spans has 3 + 2 = 5 control points, one for each place. The places go into
    // x and z, since the profile is turned about the z axis.
    for (int i = 0; i < 5; ++i) profile->cv(i)[0] = places[i][0], profile->cv(i)[2] = places[i][1];
    const Surface shade(zq_srf_rev_fit(profile.get(), foot, top));
    for (const double distance : {1.5, -4.})
        EXPECT_LE(MS_offset_surface_fit(*shade, {.distance = distance}).deviation, 1e-3) << distance;
}

TEST(SurfaceOffset, CreasedSeamsOpen) {
    // A drop: its ends meet in a corner.
    zq_cpl points;
    for (const auto& [x, y] : {std::pair(0, 0), {4, -2}, {7, 0}, {4, 2}, {0, 0}}) {
        const double p[] = {double(x), double(y), 0};
        zq_cpl_app_pt(&points, p);
    }
    const Spline drop(zq_bs_cub_intp_cpl(&points));
    const Surface s(zq_srf_extr_bs(drop.get(), Z, 5, 0, 1));
    zq_set_formuv(s.get());
    // The form has to be closed before the offset, or finding it open afterwards would prove
    // nothing.
    ASSERT_EQ(s->u.form, ZQ_FORM_CLOSED);
    const OffsetSurface made = MS_offset_surface_fit(*s, {.distance = 0.5});
    ASSERT_EQ(made.status, OffsetSurface::Made);
    // The two ends meet in one point but have different normals there, so moving along them pulls
    // the ends apart.
    EXPECT_EQ(made.surface->u.form, ZQ_FORM_OPEN);
    EXPECT_LT(off(*s, *made.surface, 0.5).place, 1.1e-3);
}

/// Its ends run on into each other, but bend to opposite sides: one end of the offset runs faster than the other.
TEST(SurfaceOffset, SmoothSeamsStaySmooth) {
    // The first leg, to (4, 0), and the last, from (-15, 0), both run along +x, so the tangents
    // agree at the seam. After the start the curve turns left towards (14, 8); before the end it
    // turns right, coming from (-22, -21).
    const double places[][2] = {{0, 0},    {4, 0},     {14, 8},  {42, 37}, {0, 50},
                                {-42, 37}, {-22, -21}, {-15, 0}, {0, 0}};
    const Spline ring(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 6, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < 9; ++i) std::copy_n(places[i], 2, ring->cv(i));
    const Surface wall(zq_srf_extr_bs(ring.get(), Z, 40, 0, 1));
    zq_set_formuv(wall.get());
    for (const double distance : {1., -1.}) {
        const OffsetSurface made = MS_offset_surface_fit(*wall, {.distance = distance});
        ASSERT_EQ(made.status, OffsetSurface::Made);
        double ends[2][3];
        for (const bool atEnd : {false, true})
            zq_eval_srf_n(atEnd ? made.surface->u.end() : made.surface->u.start(), 0.5, made.surface.get(),
                          ends[atEnd]);
        EXPECT_LT(zq_v_dist(ends[0], ends[1], 3), 1e-4) << distance;
    }
}

/// Wherever the corner of a ring lies, also where it begins.
TEST(SurfaceOffset, PeriodicRingsOpenAtTheirCrease) {
    for (const int crease : {0, 1, 4}) {
        const Surface ring(zq_bld_srf(3, 3, 1, 6, 1, 0, ZQ_FORM_PERIODIC, ZQ_FORM_OPEN));
        // Even knots starting at -2 put the start of this cubic's range at 0, so crease 0 is the
        // seam itself, and 1 and 4 lie inside the ring.
        for (int i = 0; i < ring->u.knotCount(); ++i) ring->u.knots[i] = i - 2;
        ring->v.knots = {0, 1};
        for (int i = 0; i < ring->u.cvCount(); ++i)
            for (const int j : {0, 1}) {
                const double place[] = {10 * std::cos(M_PI * i / 3), 7 * std::sin(M_PI * i / 3), 12. * j};
                std::copy_n(place, 3, ring->cv(i, j));
            }
        // A knot repeated three times in a cubic makes the curve pass through a control point,
        // which can then be pulled out into a corner.
        zq_srf_add_kn(crease, 3, 0, ring.get(), 1e-9);
        double corner[3];
        zq_eval_srf_0(crease, 0, ring.get(), corner);
        for (int i = 0; i < ring->u.cvCount(); ++i)
            for (const int j : {1, 0})
                if (zq_v_dist(ring->cv(i, 0), corner, 3) < 1e-9)
                    for (const int c : {0, 1}) ring->cv(i, j)[c] *= 1.2;
        // The control points were moved directly, so a box kept for the former shape would no
        // longer fit.
        zq_boxdel(ring.get());
        const std::vector<OffsetPiece> made = MS_offset_pieces(*ring, nullptr, {{.distance = 0.4}});
        // One piece is expected even with the corner inside the range: the ring is opened there
        // and not also cut where its parameters begin.
        ASSERT_EQ(made.size(), 1u) << crease;
        EXPECT_LT(made[0].made.deviation, 1e-3) << crease;
    }
}
