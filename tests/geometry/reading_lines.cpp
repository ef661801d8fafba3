/*
 * Finds lines on surfaces whose lengths can be worked out by hand (isoclines, contours, horizons,
 * highlight lines, lines of equal curvature) and compares the two. A test builds a shape, asks an
 * `MS_` function for curves in the surface's parameters and gives them to `measure`, which carries
 * them onto the surface and returns their length and greatest error. Both numbers are needed: the
 * error alone would not show a missing line, nor the length a misplaced one. The waves have no
 * such length and are compared with a grid of samples instead. The last two tests look at
 * curvatures at single places and at the record of their extremes.
 */
#include "shapes/reading/reading_lines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "../nurbs/face_fixtures.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/reading/curvature.h"
#include "shapes/reading/curvature_extremes.h"

namespace {

constexpr double kPi = std::numbers::pi;
using Shape = ZqOwned<zq_surface>;

// `kTilted` is 3 long, so a result that depends on the length of the direction shows up. As a
// point it lies on the ball of radius 3. `kOrigin` also serves as a direction without length.
const double kOrigin[3] = {}, kX[3] = {1, 0, 0}, kY[3] = {0, 1, 0}, kZ[3] = {0, 0, 1}, kTilted[3] = {1, 2, 2};

Shape sphere(double r) {
    return Shape(zq_srf_sph(kOrigin, r));
}
Shape torus(double R, double r) {
    return Shape(zq_srf_tor(kOrigin, kZ, R, r));
}
Shape cylinder(double r, double h) {
    const double top[3] = {0, 0, h};
    return Shape(zq_srf_cyl(kOrigin, top, r));
}
/// Half as wide at the top.
Shape cone(double r, double h) {
    const double top[3] = {0, 0, h};
    return Shape(zq_srf_cne(kOrigin, top, r, r / 2));
}

/// The length of all lines in space; `off` is what is wrong at a place of theirs.
double measure(const zq_surface* s, const zq_curve* curve,
               const std::function<double(const double* place, const double* normal)>& off, double& worst) {
    // Set before the loop, so that a null curve gives length 0 and error 0. Cases that expect no
    // lines rely on this.
    worst = 0;
    double length = 0;
    const zq_spline* piece = curve ? curve->first : nullptr;
    for (int k = 0; curve && k < curve->pieces; ++k, piece = piece->next) {
        // The length is a sum of chords, always a little short on a bent line; the many steps keep
        // that loss below the tolerances of the tests.
        constexpr int kSteps = 3000;
        double last[3];
        for (int i = 0; i <= kSteps; ++i) {
            double uv[3], place[3], normal[3];
            EXPECT_EQ(zq_eval_bs_0(std::lerp(piece->start(), piece->end(), double(i) / kSteps), piece, uv),
                      0);
            EXPECT_EQ(zq_eval2_0normal(uv[0], uv[1], s, place, normal), 0);
            // The first place of a piece has no predecessor in it. Skipping it keeps gaps between
            // pieces out of the length.
            if (i > 0) length += zq_v_dist(place, last, 3);
            std::copy_n(place, 3, last);
            worst = std::max(worst, std::abs(off(place, normal)));
        }
    }
    return length;
}

}  // namespace

TEST(ReadingLines, IsoclinesOfRoundShapes) {
    struct Case {
        const char* name;
        Shape surface;
        const double* direction;
        double angle;
        double length;
    };
    // The cone narrows from 2 to 1 over a height of 4, so a line up its side is sqrt(17) long and
    // its normals all lean about 14 degrees from the horizontal. Against `kZ` that one angle is
    // the only one to be found: neither 0 nor one degree more has a line.
    const double slant = std::atan2(1, 4), rise = std::hypot(1, 4);
    // An angle of 0 means normals square to the direction. On the sphere of radius 5 an angle of
    // 60 leaves a circle of radius 5 cos 60 = 2.5, thus 5 pi. On the torus seen along z the
    // circles have radii 7 and 3, together 4 pi * 5; at 30 degrees they are 5 + 2 cos 30 and 5 - 2
    // cos 30, with the same sum.
    const Case cases[] = {
        {"sphere, its silhouette through both poles", sphere(5), kX, 0, 10 * kPi},
        {"sphere, through seam and poles", sphere(5), kY, 0, 10 * kPi},
        {"sphere, its equator", sphere(5), kZ, 0, 10 * kPi},
        {"sphere, tilted", sphere(5), kTilted, 0, 10 * kPi},
        {"sphere, a small circle", sphere(5), kTilted, 60, 5 * kPi},
        {"sphere, a tiny circle at the pole", sphere(5), kZ, 89, 10 * kPi * std::cos(89 * kPi / 180)},
        {"cylinder, two lines", cylinder(2, 7), kX, 0, 14},
        {"cylinder, one on the seam", cylinder(2, 7), kY, 0, 14},
        {"cylinder, inclined", cylinder(2, 7), kX, -40, 14},
        {"cone, two lines", cone(2, 4), kX, 10, 2 * rise},
        {"cone, none", cone(2, 4), kZ, 0, 0},
        {"cone, nowhere this steep", cone(2, 4), kZ, slant * 180 / kPi + 1, 0},
        {"torus from above", torus(5, 2), kZ, 0, 4 * kPi * 5},
        {"torus from the side, where four circles cross", torus(5, 2), kX, 0, 4 * kPi * 2 + 4 * kPi * 5},
        {"torus, inclined", torus(5, 2), kZ, 30, 4 * kPi * 5},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const auto lines = MS_isocline_angle_curves(c.surface.get(), c.direction, c.angle, 5);
        // The angle is counted from the plane square to the direction, hence the sine: it is the
        // cosine between normal and direction.
        const double size = zq_v_len(c.direction, 3), cosine = std::sin(c.angle * kPi / 180);
        double worst;
        const double length = measure(
            c.surface.get(), lines.get(),
            [&](const double*, const double* n) { return zq_v_dot(n, c.direction, 3) / size - cosine; },
            worst);
        // The tolerance is relative, so where 0 is expected the length must be exactly 0.
        EXPECT_NEAR(length, c.length, 1e-3 * c.length) << "corners are cut where lines cross";
        EXPECT_LT(worst, 0.01);
    }
}

TEST(ReadingLines, CurvatureContoursOfRoundShapes) {
    const double R = 5, r = 2;
    const Shape ring = torus(R, r);
    for (const double angle : {90.0, 45.0, 120.0, 170.0}) {
        SCOPED_TRACE(angle);
        // At the angle v around the tube the Gaussian curvature is cos v / (r (R + r cos v)). For
        // 120 degrees the radius is 4 and the value -0.5 / 8 = -0.0625. The angles v and -v share
        // it, which makes two circles of equal radius.
        const double cosine = std::cos(angle * kPi / 180), radius = R + r * cosine;
        const auto lines =
            MS_curvature_contour(ring.get(), CurvatureKind::Gaussian, cosine / (r * radius), 0.01, 1, 5);
        double worst;
        const double length = measure(
            ring.get(), lines.get(),
            [&](const double* p, const double*) { return std::hypot(p[0], p[1]) - radius; }, worst);
        EXPECT_NEAR(length, 4 * kPi * radius, 1e-3);
        EXPECT_LT(worst, 0.01);
    }
    // The curvature of this ring runs from -1/6 inside to 1/14 outside, so 1 is never reached.
    EXPECT_FALSE(MS_curvature_contour(ring.get(), CurvatureKind::Gaussian, 1, 0.01, 1, 5));
    EXPECT_FALSE(MS_curvature_contour(cylinder(2, 7).get(), CurvatureKind::Most, -0.5, 0.01, 1, 5))
        << "it has the value all over";
}

/// These leap where the principal curvatures have one size and other signs: there lines end.
TEST(ReadingLines, LeastAndMostCurvatureOfWaves) {
    const auto sheet =
        makeSheet(20, 100, [](double x, double y) { return 4 * std::sin(0.1 * x) * std::cos(0.08 * y); });
    for (const CurvatureKind kind : {CurvatureKind::Least, CurvatureKind::Most}) {
        constexpr double kValue = 0.01;
        constexpr int kGrid = 150;
        const double size = sheet->u.end();
        const auto off = [&](double u, double v) {
            // The number of the kind is the index into `values`; the two orders must stay the
            // same.
            return MS_curvatures_at(sheet.get(), u, v).values[static_cast<int>(kind)] - kValue;
        };
        const auto lines = MS_curvature_contour(sheet.get(), kind, kValue, 0.01, 1, 5);
        ASSERT_TRUE(lines);
        // Marks the grid cells the lines run through. Rounding gives indices up to `kGrid`, and
        // the search below looks as far as `i + 2` = `kGrid + 1`, hence two more than `kGrid`.
        std::vector<char> isRun((kGrid + 2) * (kGrid + 2));
        const zq_spline* piece = lines->first;
        for (int k = 0; k < lines->pieces; ++k, piece = piece->next)
            for (int i = 20; i <= 1980; ++i) {  // at the ends it leaps
                double uv[2];
                ASSERT_EQ(zq_eval_bs_0(std::lerp(piece->start(), piece->end(), i / 2000.), piece, uv), 0);
                ASSERT_NEAR(off(uv[0], uv[1]), 0, 1e-3);
                isRun[std::lround(uv[0] / size * kGrid) * (kGrid + 2) + std::lround(uv[1] / size * kGrid)] =
                    1;
            }
        // So far only false lines would be noticed. Now neighbours in u with the value between
        // them must have a line nearby.
        int missed = 0, all = 0;
        for (int i = 1; i < kGrid; ++i)
            for (int j = 1; j < kGrid; ++j) {
                const double here = off(size * i / kGrid, size * j / kGrid),
                             next = off(size * (i + 1) / kGrid, size * j / kGrid);
                // A change of sign from 0.002 to -0.001 is a crossing; one from 0.004 to -0.004
                // exceeds 0.005 and is taken for a leap, where no line is due.
                if ((here > 0) == (next > 0) || std::abs(here - next) > 0.5 * kValue) continue;
                bool isNear = false;
                for (int k = i - 1; k <= i + 2; ++k)
                    for (int l = j - 1; l <= j + 1; ++l) isNear = isNear || isRun[k * (kGrid + 2) + l];
                ++all, missed += !isNear;
            }
        // Without enough crossings the next check would pass without having looked at anything.
        EXPECT_GT(all, 100);
        EXPECT_EQ(missed, 0) << "of " << all;
    }
}

TEST(ReadingLines, LampsOnRoundShapes) {
    // The normal lines of a cylinder meet its axis: those towards the lamp and away from it pass it at no distance.
    const Shape tube = cylinder(2, 7);
    LightLines lamps{{10, 0, 0}, {0, 0, 3}, {1, 0, 0}, 4, 3};
    double worst;
    const auto lines = MS_highlight_curves(tube.get(), lamps, 5);
    const double length = measure(
        tube.get(), lines.get(),
        [&](const double* p, const double*) {
            double nearest = 1;
            // Lamps parallel to the axis are expected at (10, 0), (10, 4) and (10, 8). The term is
            // the sine of the angle between the place and a lamp as seen from the axis, as places
            // are 2 from it; the nearest lamp counts.
            for (const double y : {0.0, 4.0, 8.0})
                nearest = std::min(nearest, std::abs(p[0] * y - p[1] * 10) / std::hypot(10, y) / 2);
            return nearest;
        },
        worst);
    EXPECT_NEAR(length, 3 * 2 * 7, 1e-3);
    EXPECT_LT(worst, 0.01);
    lamps.count = 0;
    EXPECT_FALSE(MS_highlight_curves(tube.get(), lamps, 5));

    // The 6 is a full width: a normal line may pass the lamp at 3. At the distance 10 that is a
    // sine of 0.3, so y = 0.6 or -0.6, on the near and the far side: four lines.
    const auto band = MS_highlight_band_curves(tube.get(), lamps.point, lamps.direction, 6, 5);
    const double both = measure(
        tube.get(), band.get(), [&](const double* p, const double*) { return std::abs(p[1]) / 2 - 0.3; },
        worst);
    EXPECT_NEAR(both, 4 * 7, 1e-3);
    EXPECT_LT(worst, 0.01);

    // All normal lines of a ball meet in its middle: a great circle.
    const Shape ball = sphere(3);
    // The lamp runs along x through (1, 2, 2). Together with the middle of the ball it spans the
    // plane y = z, which cuts out the circle.
    const auto circle = MS_highlight_band_curves(ball.get(), kTilted, kX, 0, 5);
    EXPECT_NEAR(
        measure(
            ball.get(), circle.get(), [](const double* p, const double*) { return p[1] - p[2]; }, worst),
        6 * kPi, 1e-2);
    EXPECT_LT(worst, 0.02);
}

TEST(ReadingLines, ContoursComeInSpaceToo) {
    const Shape ball = sphere(3);
    ZqOwned<zq_curve> space;
    const auto flat = MS_contour_curves(ball.get(), kZ, 1, &space);
    ASSERT_TRUE(flat && space);
    EXPECT_EQ(flat->dim, 3);
    double worst;
    EXPECT_NEAR(measure(
                    ball.get(), flat.get(), [](const double* p, const double*) { return p[2] - 1; }, worst),
                2 * kPi * std::sqrt(8), 1e-2);
    EXPECT_LT(worst, 0.001);
    EXPECT_TRUE(MS_horizon_curves(ball.get(), kTilted, 0.5));
    // The plane z = 4 misses the ball. `space` still holds the curve of the first call and must be
    // emptied, not left as it was.
    EXPECT_FALSE(MS_contour_curves(ball.get(), kZ, 4, &space));
    EXPECT_FALSE(space);
    EXPECT_FALSE(MS_horizon_curves(ball.get(), kOrigin, 0));
    EXPECT_FALSE(MS_contour_curves(ball.get(), nullptr, 0));
}

TEST(ReadingLines, PassAPlaceWithoutANormal) {
    // (x, xy, yy) has none in the middle, where it begins to run through itself.
    const Shape pinched(zq_bld_srf(3, 1, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    pinched->u.knots = {0, 1}, pinched->v.knots = {0, 0, 1, 1};
    for (const int i : {0, 1})
        for (const int j : {0, 1, 2}) {
            // The heights 1, -1, 1 are the Bezier coefficients of yy for y from -1 to 1.
            const double x = 2 * i - 1, y = j - 1, place[] = {x, x * y, j == 1 ? -1.0 : 1.0};
            std::copy_n(place, 3, pinched->cv(i, j));
        }
    const auto lengthOf = [&](const ZqOwned<zq_curve>& lines) {
        double worst;
        return measure(
            pinched.get(), lines.get(), [](const double*, const double*) { return 0; }, worst);
    };
    ZqOwned<zq_curve> space;
    // On x = 0 the place is (0, 0, yy): it comes down from 1 to 0 and goes up again, length 2. On
    // y = 0 it is (x, 0, 0), again 2.
    EXPECT_NEAR(lengthOf(MS_contour_curves(pinched.get(), kY, 0, &space)), 4, 0.02) << "both axes";
    EXPECT_TRUE(space);

    // With the normal (2yy, -2y, x) a horizon leaves the middle to both sides.
    const double cosine = 0.3;
    double length = 0, last[3] = {};
    for (int i = 1; i <= 10000; ++i) {
        // Solves -2y / |normal| = cosine for x. The root needs y below 0 here, and x passes 1, the
        // edge of the sheet, near y = -0.157. The mirrored half with -x is as long, hence twice
        // the length below.
        const double y = -i / 10000.0, x = -2 * y * std::sqrt(1 / (cosine * cosine) - 1 - y * y);
        if (x > 1) break;
        const double place[] = {x, x * y, y * y};
        length += zq_v_dist(place, last, 3);
        std::copy_n(place, 3, last);
    }
    EXPECT_NEAR(lengthOf(MS_horizon_curves(pinched.get(), kY, cosine)), 2 * length, 0.02);
}

TEST(ReadingLines, PrincipalCurvatures) {
    const Shape ring = torus(5, 2);
    PrincipalCurvatures found;
    // Asymptotes are directions in which the surface does not bend. Where the principal curvatures
    // have opposite signs there are two, on a dome none, and on the cylinder below just the one
    // along its axis.
    for (const auto& [v, shape, count] : {std::tuple{0.3, BendShape::Dome, 0}, {3.0, BendShape::Saddle, 2}}) {
        ASSERT_TRUE(MS_principal_curvatures_at_uv(ring.get(), 1, v, found));
        EXPECT_EQ(found.shape, shape);
        ASSERT_EQ(found.asymptoteCount, count);
        for (int i = 0; i < count; ++i) {
            double bend;
            EXPECT_EQ(zq_curva_srf_ns(1, v, ring.get(), found.asymptotes[i].space, 0, &bend), 0);
            EXPECT_NEAR(bend, 0, 1e-9);
        }
    }
    ASSERT_TRUE(MS_principal_curvatures_at_uv(cylinder(2, 7).get(), 1, 1, found));
    EXPECT_EQ(found.shape, BendShape::Flat);
    ASSERT_EQ(found.asymptoteCount, 1);
    EXPECT_NEAR(std::abs(found.asymptotes[0].space[2]), 1, 1e-9);
    const Shape ball = sphere(3);
    EXPECT_FALSE(MS_principal_curvatures_at_uv(ball.get(), 1, ball->v.start(), found)) << "a pole";
    // The principal directions fail at the pole, yet the curvatures must still come out: the
    // Gaussian one is 1 / (3 * 3).
    EXPECT_NEAR(MS_curvatures_at(ball.get(), 1, ball->v.start()).values[1], 1.0 / 9, 1e-6);
}

TEST(ReadingLines, CurvaturesKeepTheFirstPlacesOfTheirExtremes) {
    CurvatureExtremes found;
    // Both extremes come twice, 5 at steps 1 and 3, -3 at steps 2 and 4. An equal value must not
    // replace the earlier one, or u would be 3 and v -4.
    const double means[] = {2, 5, -3, 5, -3};
    for (int i = 0; i < 5; ++i) found.add({.values = {means[i]}, .point = {}}, i, -i);
    const auto mean = static_cast<size_t>(CurvatureKind::Mean);
    EXPECT_TRUE(found.most[mean].value == 5 && found.most[mean].u == 1);
    EXPECT_TRUE(found.least[mean].value == -3 && found.least[mean].v == -2);
}
