/*
 * Makes point clouds and meshes from formulas, has surfaces fitted to them, and measures the
 * results against the same formulas rather than against the noisy points. There are two ways in:
 * MS_surface_from_scan makes a new surface from points and triangles, while MS_fit_all_to_scan
 * changes given surfaces in place and needs points alone. Both report a deviation, which the tests
 * compare with the tolerance and, separately, with the true shape. The random generators have
 * fixed seeds, so a case meets the same noise whenever it is repeated.
 */
#include "shapes/scans/scan_fit.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

#include "../meshes/bodies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {

using qxGeom::Triangle;
using qxLinear::Point;

/// A part of a shape that is known exactly, scanned.
struct Shape {
    // The place on the shape for u and v from 0 to 1, and how far a point is from the endless
    // shape. The distance ignores where the scanned part ends, so it can't show that a surface
    // runs past its outline.
    const char* name;
    Point (*at)(double u, double v);
    double (*distance)(const Point& p);
};
const Shape kShapes[] = {
    {"a ball's 120 degrees",
     [](double u, double v) {
         // Both angles go from -1 to 1 radian, so the region is about 115 degrees wide and stays
         // clear of the poles, where a side would shrink to a point.
         const double a = 2 * u - 1, b = 2 * v - 1;
         return Point(50 * std::cos(b) * std::cos(a), 50 * std::cos(b) * std::sin(a), 50 * std::sin(b));
     },
     [](const Point& p) { return std::abs(qxLinear::Vector(p).length() - 50); }},
    {"a pipe's 270 degrees",
     [](double u, double v) { return Point(20 * std::cos(4.7 * u), 20 * std::sin(4.7 * u), 80 * v); },
     [](const Point& p) { return std::abs(std::hypot(p[0], p[1]) - 20); }},
    {"a quarter torus",
     [](double u, double v) {
         // The tube's own angle is 3 v, nearly half a turn, and the ring's is 1.5 u. The distance
         // goes the other way: first to the ring of radius 50 in the plane, then with the height
         // to the tube of radius 15.
         const double r = 50 + 15 * std::cos(3 * v);
         return Point(r * std::cos(1.5 * u), r * std::sin(1.5 * u), 15 * std::sin(3 * v));
     },
     [](const Point& p) { return std::abs(std::hypot(std::hypot(p[0], p[1]) - 50, p[2]) - 15); }},
};

/// Its corners are acute.
const Shape kHelmet = {"a helmet",
                       [](double u, double v) {
                           // An ellipsoid with the half axes 75, 60 and 55, as 50 x / 75 and 40 y
                           // / 60 are both two thirds of x and y. In the corners 1 - 8/9 is left
                           // under the root, so the height falls from 55 to 18.3 there.
                           const double x = 2 * u - 1, y = 2 * v - 1;
                           return Point(50 * x, 40 * y, 55 * std::sqrt(1 - 4 * (x * x + y * y) / 9));
                       },
                       [](const Point& p) {
                           // An ellipsoid has no simple exact distance. This divides the value of
                           // its equation by the length of its gradient, which is twice this
                           // vector; that holds to first order, so it is good for points close to
                           // the surface.
                           const qxLinear::Vector out(p[0] / (75 * 75), p[1] / (60 * 60), p[2] / (55 * 55));
                           return std::abs(dot(out, qxLinear::Vector(p)) - 1) / (2 * out.length());
                       }};

// The points keep the order of the mesh's vertices, because the triangles refer to them by index.
// Leaving out triangles therefore never removes a point.
struct Scan {
    std::vector<Point> points;
    std::vector<Triangle> triangles;

    /// With noise, strays and a hole.
    Scan(const Shape& shape, int side, double noise) {
        std::mt19937 random(3);
        std::normal_distribution<double> off(0, 1);
        std::uniform_int_distribution<int> percent(0, 99);
        const qxGeom::CompactMesh mesh = sheetMesh(side, side, shape.at);
        for (const qxGeom::Float3& each : mesh.vertices) {
            // About one point in a hundred is a stray with a hundred times the noise: 1 instead of
            // 0.01. Without noise there are no strays either, since both factors are 0.
            const double by = percent(random) == 0 ? 100 * noise : noise;
            points.push_back(Point(each.data()) +
                             qxLinear::Vector(off(random), off(random), off(random)) * by);
        }
        for (size_t i = 0; i < mesh.triangles.size(); ++i) {
            // Two triangles in a row make one cell, and the cells are counted row by row.
            const int column = int(i / 2) % side, row = int(i / 2) / side;
            // With 60 cells a side this takes out columns 25 to 29 and rows 19 to 26, which is 40
            // cells or 80 triangles. The points inside the hole stay in the list, though no
            // triangle uses them.
            const bool isHole =
                column > side * 0.4 && column < side * 0.5 && row > side * 0.3 && row < side * 0.45;
            if (!isHole) triangles.push_back(mesh.triangles[i]);
        }
    }
};

// The root mean square distance of 49 by 49 places on the surface from the true shape. The places
// are spread over the surface's own parameter range and leave out its four sides. The shape must
// have a distance function.
double off(const zq_surface& surface, const Shape& shape) {
    double squares = 0;
    for (int i = 1; i < 50; ++i)
        for (int j = 1; j < 50; ++j) {
            Point at;
            zq_eval_srf_0(std::lerp(surface.u.start(), surface.u.end(), i / 50.),
                          std::lerp(surface.v.start(), surface.v.end(), j / 50.), &surface, at.data());
            squares += std::pow(shape.distance(at), 2) / (49 * 49);
        }
    return std::sqrt(squares);
}

// The surface has to be better than the single points, and better still when there are more of
// them, as noise averages out.
TEST(Scans, RegionsBecomeSurfacesNearerThanTheirNoise) {
    for (const Shape& shape : kShapes) {
        // Starts anew for each shape: the coarse scan passes the comparison in any case, and the
        // fine one has to beat it.
        double before = HUGE_VAL;
        for (const int side : {60, 300}) {
            SCOPED_TRACE(testing::Message() << shape.name << ", " << side);
            const Scan scan(shape, side, 0.01);
            // In order around the outline, not row by row. They are exact places on the shape, so
            // the noisy points don't quite meet them.
            const Point corners[] = {shape.at(0, 0), shape.at(1, 0), shape.at(1, 1), shape.at(0, 1)};
            const ScanSurface found =
                MS_surface_from_scan({scan.points, scan.triangles, corners}, 3, 3, {0.002});
            ASSERT_TRUE(found.surface);
            const double now = off(*found.surface, shape);
            EXPECT_LT(now, 0.01);
            EXPECT_LT(now, before);
            // The strays must not count here. With them a plain root mean square would be near
            // 0.1, because a hundredth of the points with a variance of 1 outweighs the rest with
            // 0.0001.
            EXPECT_NEAR(found.fit.noise, 0.01, 0.003);
            EXPECT_LT(found.fit.deviation, 0.01) << "strays and holes are no fault of the surface";
            before = now;
        }
    }
}

/// Nobody says where the corners are.
TEST(Scans, RegionsShowTheirCorners) {
    for (const Shape& shape : {kShapes[0], kShapes[1], kShapes[2], kHelmet}) {
        SCOPED_TRACE(shape.name);
        const Scan scan(shape, 150, 0.01);
        // The corners are left out of the input, so the surface can only get them from the outline
        // of the triangles.
        const ScanSurface found = MS_surface_from_scan({scan.points, scan.triangles}, 3, 3, {0.002});
        ASSERT_TRUE(found.surface);
        EXPECT_LT(off(*found.surface, shape), 0.01);
        // Each true corner must be among those found, in whatever order they come. The 0.05 allows
        // five times the noise, as a corner rests on few points.
        for (const double u : {0., 1.})
            for (const double v : {0., 1.})
                EXPECT_TRUE(std::ranges::any_of(found.corners, [&](const Point& corner) {
                    return distance(corner, shape.at(u, v)) < 0.05;
                }));
    }
}

/// A whole pipe has none: the surface closes.
TEST(Scans, PipesClose) {
    constexpr int kRound = 120, kAlong = 60;
    // The distance of the partial pipe serves for the whole one too, since it looks at the radius
    // alone.
    const Shape pipe{"",
                     [](double u, double v) {
                         return Point(20 * std::cos(2 * M_PI * u), 20 * std::sin(2 * M_PI * u), 80 * v);
                     },
                     kShapes[1].distance};
    for (const bool isCutOpen : {false, true}) {  // along a line, and both edges lie there
        SCOPED_TRACE(isCutOpen);
        qxGeom::CompactMesh mesh = sheetMesh(kRound, kAlong, pipe.at);
        // A row has 121 vertices, and its last one lies where its first one does. Sending the
        // triangles to the first closes the mesh: vertex 241 is the last of the second row and
        // becomes 121. The unused doubles stay among the points.
        for (Triangle& triangle : mesh.triangles)
            for (int i = 0; i < 3; ++i)
                if (!isCutOpen && triangle[i] % (kRound + 1) == kRound) triangle[i] -= kRound;
        std::vector<Point> points;
        for (const qxGeom::Float3& each : mesh.vertices) points.emplace_back(each.data());
        const ScanSurface found = MS_surface_from_scan({points, mesh.triangles}, 3, 3, {0.002});
        ASSERT_TRUE(found.surface);
        EXPECT_LT(off(*found.surface, pipe), 0.01);
        EXPECT_LT(found.fit.deviation, 0.01);
        // Both meshes must give a closed surface, also the one whose triangles share no vertices
        // along the cut.
        EXPECT_NE(found.surface->u.form, ZQ_FORM_OPEN);
        // Closing isn't enough: the normals at both ends of u must agree as well, or there would
        // be a crease along the seam.
        for (int i = 0; i <= 20; ++i) {
            EXPECT_LT(
                (nurbs::normalAt(*found.surface, 0, i / 20.) - nurbs::normalAt(*found.surface, 1, i / 20.))
                    .length(),
                1e-6);
            for (int j = 0; j <= 20; ++j) {
                // The distance above can't see the pipe's ends, so the heights are checked on
                // their own.
                const double z = nurbs::pointAt(*found.surface, i / 20., j / 20.)[2];
                EXPECT_TRUE(z > -0.02 && z < 80.02) << "beyond its ends: " << z;
            }
        }
    }
}

/// Wide ones, and cones, with few triangles: nothing of the surface folds back over their rims.
TEST(Scans, PipesEndWithTheirScan) {
    // A top radius of 50 makes a pipe and one of 30 a cone. With 20 steps around, a flat facet
    // lies up to 50 (1 - cos 9°) = 0.62 inside the round, far more than the tolerance, so a
    // surface that followed the facets would fail.
    for (const double top : {50., 30.})
        for (const int steps : {20, 60})
            for (const double tolerance : {0.05, 0.1}) {
                SCOPED_TRACE(testing::Message() << top << ' ' << steps << ' ' << tolerance);
                const auto radiusAt = [=](double z) { return std::lerp(50, top, z / 80); };
                const qxGeom::CompactMesh mesh = sheetMesh(steps, steps, [&](double u, double v) {
                    const double r = radiusAt(80 * v);
                    return Point(r * std::cos(2 * M_PI * u), r * std::sin(2 * M_PI * u), 80 * v);
                });
                std::vector<Point> points;
                for (const qxGeom::Float3& each : mesh.vertices) points.emplace_back(each.data());
                const ScanSurface found = MS_surface_from_scan({points, mesh.triangles}, 3, 3, {tolerance});
                ASSERT_TRUE(found.surface);
                EXPECT_LE(found.fit.deviation, tolerance);
                for (int i = 0; i <= 40; ++i)
                    for (int j = 0; j <= 40; ++j) {
                        const Point at = nurbs::pointAt(*found.surface, i / 40., j / 40.);
                        EXPECT_TRUE(at[2] > -0.02 && at[2] < 80.02) << at[2];
                        // The radius is compared at the height where the place really is, so
                        // sliding along the pipe is no error. Two tolerances are allowed because
                        // most of these places lie between the scanned points.
                        EXPECT_NEAR(std::hypot(at[0], at[1]), radiusAt(at[2]), 2 * tolerance);
                    }
            }
}

/// A flat region: nothing but its sides says whether the surface is right.
TEST(Scans, SidesFollowTheOutline) {
    const auto at = [](double u, double v) {
        // The side at v = 0 waves by 3 to either side, and the wave fades to a straight line at v
        // = 1. With z = 0 throughout, any flat surface has the right height, however wrong its
        // sides are.
        return Point(100 * u, 60 * v + 3 * std::sin(9 * u) * (1 - v), 0);
    };
    const qxGeom::CompactMesh mesh = sheetMesh(100, 60, at);
    std::vector<Point> points;
    for (const qxGeom::Float3& each : mesh.vertices) points.emplace_back(each.data());
    // With up to 32 spans the surface can follow the wave; with 3 it can't, and then its deviation
    // has to say so.
    for (const int mostSpans : {32, 3}) {
        const ScanSurface found =
            MS_surface_from_scan({points, mesh.triangles}, 3, 3, {.tolerance = 0.01, .mostSpans = mostSpans});
        ASSERT_TRUE(found.surface);
        double most = 0;
        for (int i = 0; i <= 100; ++i) {
            double uv[2];
            // Goes from the true side to the nearest place on the surface. The distance that
            // remains shows where the surface falls short of the outline; where it reaches beyond,
            // the distance is 0.
            ASSERT_EQ(zq_cls_pt_srf(found.surface.get(), at(i / 100., 0).data(), uv), 1);
            most = std::max(most, distance(nurbs::pointAt(*found.surface, uv[0], uv[1]), at(i / 100., 0)));
        }
        if (mostSpans > 3)
            EXPECT_LT(most, 0.02);
        else
            EXPECT_GT(found.fit.deviation, most / 4) << "it tells";
        // Has to hold both ways: within the tolerance with many spans, and beyond it with few.
        EXPECT_EQ(found.fit.deviation <= 0.01, mostSpans > 3);
    }
}

/// A plane far below a hill, on a scan that goes on beyond it: its outline stays, seen from above, and no facets are left.
TEST(Scans, PlanesBendToFarHills) {
    // 45 high in the middle and about 40.5 above the corners of the plane, which starts at 0. The
    // way up is thus much longer than the plane's side of 30.
    const auto hill = [](double x, double y) { return 40 + 5 * std::exp(-(x * x + y * y) / 200); };
    // The scan reaches from -30 to 30, twice as far as the plane. There is no distance function,
    // so this shape must not be given to off().
    const Shape shape{"", [](double u, double v) { return Point(60 * u - 30, 60 * v - 30, 0); }, nullptr};
    std::vector<Point> points = Scan(shape, 200, 0.01).points;
    // The hill is added after the noise and at the place where the point ended up, so moving a
    // point sideways brings no error in height.
    for (Point& point : points) point[2] += hill(point[0], point[1]);
    const double corners[][3] = {{-15, -15, 0}, {15, -15, 0}, {-15, 15, 0}};
    const ZqOwned<zq_surface> plane(zq_srf_pln(corners[0], corners[1], corners[2]));
    // The surface is changed through the pointer, and the result has one entry for each surface,
    // in the order they were given.
    ASSERT_TRUE(MS_fit_all_to_scan(std::array{plane.get()}, points, {0.01})[0]);
    EXPECT_EQ(plane->u.degree, 3);
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 20; ++j) {
            const auto at = [](const zq_surface::Direction& d, int k) {
                return std::lerp(d.start(), d.end(), k / 20.);
            };
            const Point p = nurbs::pointAt(*plane, at(plane->u, i), at(plane->v, j));
            EXPECT_NEAR(p[2], hill(p[0], p[1]), 0.05);
            // A sideways drift would go unnoticed above, because the hill is looked up wherever
            // the place has moved to.
            EXPECT_LT(std::max(std::abs(p[0]), std::abs(p[1])), 15.1);
        }
}

/// A body is scanned as a whole: with a lining close below the panel, and a wall on its edge. Nothing was measured in an opening.
TEST(Scans, SurfacesFindTheirOwnInABody) {
    std::mt19937 random(2);
    std::normal_distribution<double> off(0, 0.01);
    std::vector<Point> points;
    for (double x = 0; x <= 60; x += 0.5)
        for (double y = 0; y <= 60; y += 0.5) {
            // The opening goes from 20 to 40 in both directions. The lining has points below it,
            // so there the nearest ones are 1.5 down, and a surface that took them for its own
            // would sag into the hole.
            if (std::max(std::abs(x - 30), std::abs(y - 30)) > 10) points.emplace_back(x, y, off(random));
            points.emplace_back(x, y, off(random) - 1.5);
            // The wall stands at x = 60, right on the panel's side. The loop's x serves as its
            // height here, which runs from 0 to 20.
            points.emplace_back(60 + off(random), y, x / 3);
        }
    const double corners[][3] = {{0, 0, 0}, {60, 0, 0}, {0, 60, 0}};
    const ZqOwned<zq_surface> panel(zq_srf_pln(corners[0], corners[1], corners[2]));
    ASSERT_TRUE(MS_fit_all_to_scan(std::array{panel.get()}, points, {0.01})[0]);
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 20; ++j)
            EXPECT_NEAR(nurbs::pointAt(*panel, std::lerp(panel->u.start(), panel->u.end(), i / 20.),
                                       std::lerp(panel->v.start(), panel->v.end(), j / 20.))[2],
                        0, 0.02);
}

/// Bent sheet metal with both of its skins: the surface goes to the one that it lies before.
TEST(Scans, SurfacesKeepToTheirSkin) {
    // The start is how high the surface begins above the upper skin. A negative one begins below
    // it: -0.2 is between two skins that are 1 apart, and -1.8 is beneath both.
    const struct {
        double size, apart, thickness, start, noise;
    } cases[] = {
        {200, 1, 1, 0.2, 0}, {200, 1, 1, 5, 0.02},  {200, 2, 5, 5, 0},     {200, 2, 10, 5, 0},
        {40, 0.5, 1, 1, 0},  {40, 0.3, 1, 1, 0.05}, {40, 0.5, 1, -1.8, 0}, {40, 0.5, 1, -0.2, 0},
    };
    for (const auto& [size, apart, thickness, start, noise] : cases) {
        SCOPED_TRACE(testing::Message() << size << ' ' << apart << ' ' << thickness << ' ' << start);
        const double bend = size / 20;
        const auto height = [=](double x, double y) {
            return bend * std::sin(2 * x / size) * std::cos(3 * y / size);
        };
        std::mt19937 random(2);
        std::normal_distribution<double> off(0, noise);
        std::uniform_real_distribution<double> place(-0.5, 0.5);
        std::vector<Point> points;
        for (double x = 0; x <= size; x += apart)
            for (double y = 0; y <= size; y += apart)
                for (const double below : {0., thickness}) {
                    // Each point is moved by up to half a step, separately for the two skins, so
                    // that they don't lie in pairs above each other. The height is taken at the
                    // moved place and stays exact.
                    const double atX = x + apart * place(random), atY = y + apart * place(random);
                    points.emplace_back(atX, atY, height(atX, atY) - below + (noise > 0 ? off(random) : 0));
                }
        // It begins as a panel does that is nearly right.
        ZqOwned<zq_surface> surface(zq_bld_srf(3, 3, 3, 3, 3, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        // Eight knots for six control points of degree 3: 0, 0, 0, 1/3, 2/3, 1, 1, 1. The range is
        // thus 0 to 1, which the evaluation below relies on.
        for (zq_surface::Direction* d : {&surface->u, &surface->v})
            for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, 3) / 3.;
        for (int j = 0; j < 6; ++j)
            for (int i = 0; i < 6; ++i) {
                const auto share = [](int k) {
                    // Each share is the mean of three knots in a row, for example (0 + 0 + 1/3) /
                    // 3 = 1/9. Control points spaced like this make x and y run evenly with u and
                    // v.
                    return std::array{0., 1 / 9., 1 / 3., 2 / 3., 8 / 9., 1.}[k];
                };
                // Keeps a tenth of the size free on each side, so the scan goes on beyond the
                // surface.
                const double x = size * (0.1 + 0.8 * share(i)), y = size * (0.1 + 0.8 * share(j));
                const Point at(x, y, height(x, y) + start);
                std::copy_n(at.data(), 3, surface->cv(i, j));
            }
        const auto fit = MS_fit_all_to_scan(std::array{surface.get()}, points, {.tolerance = 0.01})[0];
        ASSERT_TRUE(fit);
        // One case has a noise of 0.05 and must still report 0.01 at most, so the deviation can't
        // be the plain distance of the points.
        EXPECT_LE(fit->deviation, 0.01) << "the other skin counts nowhere";
        // The lower skin is the right one if the start is nearer to it. With a thickness of 1,
        // -1.8 is below -0.5 and belongs to the lower skin, while -0.2 belongs to the upper one.
        // Adding the thickness then brings the lower skin's error to 0.
        const double skin = start < -thickness / 2 ? thickness : 0;
        double most = 0;
        for (int i = 0; i <= 20; ++i)
            for (int j = 0; j <= 20; ++j) {
                const Point p = nurbs::pointAt(*surface, i / 20., j / 20.);
                most = std::max(most, std::abs(p[2] - height(p[0], p[1]) + skin));
            }
        EXPECT_LT(most, 0.03 + 2 * noise);
    }
}

// Two neighbours are fitted in one call, which must bring them to the ball without opening the
// side they share. The second round lets them move in one direction only.
TEST(Scans, SurfacesGoToTheirsAndStayTogether) {
    const Shape& ball = kShapes[0];
    const Scan scan(ball, 250, 0.01);
    // Two halves of a flatter one
    const auto half = [](double from, double to) {
        ZqOwned<zq_surface> surface(zq_bld_srf(3, 3, 3, 3, 3, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        for (zq_surface::Direction* d : {&surface->u, &surface->v})
            for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, 3) / 3.;
        const auto place = [](int i) { return std::array{0., 1 / 9., 1 / 3., 2 / 3., 8 / 9., 1.}[i]; };
        for (int j = 0; j < 6; ++j)
            for (int i = 0; i < 6; ++i) {
                const double y = std::lerp(from, to, place(i)), z = std::lerp(-25., 25., place(j));
                // Bent like a ball of radius 65 near its middle, where the scanned one has 50. The
                // outermost control points, at y = z = 25, have x = 40.4, while the ball is at
                // 35.4. Both halves get the same control points at y = 0, so they meet from the
                // start.
                const Point at(50 - (y * y + z * z) / 130, y, z);
                std::copy_n(at.data(), 3, surface->cv(i, j));
            }
        return surface;
    };
    for (const std::optional<qxLinear::Vector> along :
         {std::optional<qxLinear::Vector>(), {qxLinear::Vector(1, 0, 0)}}) {
        // Made anew for each round, since the fit changes them. The copy keeps the start of the
        // left one for comparison.
        const auto left = half(-25, 0), right = half(0, 25);
        const ZqOwned<zq_surface> before(zq_srf_copy(left.get()));
        zq_surface* const both[] = {left.get(), right.get()};
        const auto fits = MS_fit_all_to_scan(both, scan.points, {.tolerance = 0.002, .along = along});
        ASSERT_TRUE(fits[0] && fits[1]);
        for (const zq_surface* each : both) EXPECT_LT(off(*each, ball), 0.01);
        double gap = 0, aside = 0;
        for (int i = 0; i <= 50; ++i) {
            const Point a = nurbs::pointAt(*left, 1, i / 50.), b = nurbs::pointAt(*right, 0, i / 50.);
            gap = std::max(gap, distance(a, b));
            // How far a place inside the left half has gone, at the same parameters before and
            // after. With a direction along x, nothing may be left in y and z.
            const qxLinear::Vector way =
                nurbs::pointAt(*left, 0.3, i / 50.) - nurbs::pointAt(*before, 0.3, i / 50.);
            aside = std::max(aside, std::hypot(way[1], way[2]));
        }
        EXPECT_LT(gap, 1e-6);
        // Also demands the opposite: without a direction the surface does move sideways, so the
        // first round shows that the check can fail.
        EXPECT_EQ(aside < 1e-9, along.has_value());
    }
}

/// Where parts of spans hold few points, their noise would ask for more and more of them.
TEST(Scans, NoiseAsksForNoKnots) {
    std::mt19937 random(1);
    std::normal_distribution<double> off(0, 0.02);
    const qxGeom::CompactMesh mesh = sheetMesh(200, 200, [&](double u, double v) {
        const double x = 110 * u, y = 110 * v;
        // The noise of 0.02 is twice the tolerance, so the points can't all be met. The shape
        // itself is simple, with little more than one wave along x.
        return Point(x, y, std::sin(x / 15) * std::cos(y / 20) / 2 + off(random));
    });
    std::vector<Point> points;
    for (const qxGeom::Float3& each : mesh.vertices) points.emplace_back(each.data());
    const ScanSurface made = MS_surface_from_scan({points, mesh.triangles}, 3, 6, {.tolerance = 0.01});
    ASSERT_TRUE(made.surface);
    // Counts the patches of the knot grid: 8 by 9 would pass and 9 by 9 would not.
    EXPECT_LT(made.surface->u.spans * made.surface->v.spans, 80);
}

/// A bonnet of two halves with four rows each: the second one follows the first, and would leave the scan with all of its inside.
TEST(Scans, FewRowsMeetTheirNeighbourAndStay) {
    const auto height = [](double x, double y) {
        return (100 * x - x * x) / 500 - y * y / 300 + std::sin(x / 15) * std::cos(y / 20) / 2;
    };
    std::vector<Point> points;
    for (int i = 0; i <= 200; ++i)
        for (int j = 0; j <= 200; ++j) {
            // The scan goes from -5 to 105 and from -55 to 55, which is 5 beyond the two halves on
            // their outer sides.
            const double x = -5 + 0.55 * i, y = -55 + 0.55 * j;
            points.emplace_back(x, y, height(x, y));
        }
    const auto half = [](double from) {
        ZqOwned<zq_surface> surface(zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        // One span of degree 3, so each half begins with four by four control points. They are
        // spaced evenly in the plane z = 0, and the row at y = 0 is the same for both.
        surface->u.knots = surface->v.knots = {0, 0, 0, 1, 1, 1};
        for (int j = 0; j < 4; ++j)
            for (int i = 0; i < 4; ++i) {
                const Point at(100. * i / 3, from + 50. * j / 3, 0);
                std::copy_n(at.data(), 3, surface->cv(i, j));
            }
        return surface;
    };
    const auto left = half(-50), right = half(0);
    zq_surface* const both[] = {left.get(), right.get()};
    MS_fit_all_to_scan(both, points, {.tolerance = 0.01});
    for (const zq_surface* each : both)
        for (int i = 0; i <= 40; ++i)
            for (int j = 0; j <= 40; ++j) {
                const Point at = nurbs::pointAt(*each, i / 40., j / 40.);
                // Compares heights above the place itself, so a surface that left the scan inside
                // shows up even if its sides are right.
                ASSERT_NEAR(at[2], height(at[0], at[1]), 0.02) << i << " " << j;
            }
    // The halves meet along v here: the end of the left one on the start of the right one.
    for (int i = 0; i <= 40; ++i)
        EXPECT_LT(distance(nurbs::pointAt(*left, i / 40., 1), nurbs::pointAt(*right, i / 40., 0)), 1e-6);
}

// Input that can't make a surface must come back without one instead of failing in some other way.
TEST(Scans, BadOnesGiveNothing) {
    const Scan scan(kShapes[0], 20, 0);
    EXPECT_FALSE(MS_surface_from_scan({scan.points, {}}, 3, 3, {}).surface);
    // Two of the four corners are the same point, so one side has no length.
    const Point same[] = {scan.points[0], scan.points[0], scan.points[5], scan.points[9]};
    EXPECT_FALSE(MS_surface_from_scan({scan.points, scan.triangles, same}, 3, 3, {}).surface);
    // A single triangle has three corners, and a surface needs four. The full list of points
    // doesn't help.
    const std::vector<Triangle> one = {scan.triangles[0]};
    EXPECT_FALSE(MS_surface_from_scan({scan.points, one}, 3, 3, {}).surface);
}

/// Exact points over flat starts that are halves of a helmet: it is bent most in its corners.
TEST(Scans, AreMetInTheCornersOfSurfaces) {
    constexpr double kTolerance = 0.005;
    // Without noise there are no strays, and the points are on the helmet up to rounding. What is
    // left at the end is the error of the fit.
    const std::vector<Point> points = Scan(kHelmet, 100, 0).points;
    for (const bool isLed : {false, true}) {
        std::vector<ZqOwned<zq_surface>> starts;
        std::vector<zq_surface*> all;
        for (const double x : {-40., 0.}) {
            // The halves reach from -40 to 0 and from 0 to 40 at a height of 45. The helmet is 55
            // high in its middle and about 37.5 above their outer corners, so they have to rise
            // there and sink here.
            const double corner[] = {x, -30, 45}, along[] = {x + 40, -30, 45}, across[] = {x, 30, 45};
            // One list owns the surfaces and the other passes them on. When the first grows it
            // moves the owners, not the surfaces, so the plain pointers stay good.
            all.push_back(starts.emplace_back(zq_srf_pln(corner, along, across)).get());
            zq_srf_up_mu_mv(all.back(), 3, 3);
        }
        ScanFitTask task{.tolerance = kTolerance};
        if (isLed) task.along = qxLinear::Vector(0, 0, 1);
        for (const auto& fit : MS_fit_all_to_scan(all, points, task)) {
            ASSERT_TRUE(fit);
            EXPECT_LE(fit->deviation, kTolerance);
        }
        for (const zq_surface* its : all)
            for (int i = 0; i <= 400; ++i) {
                // One counter gives both shares by whole division: 43 is 2 times 21 and 1 more, so
                // u = 0.05 and v = 0.1.
                const double u = i % 21 / 20., v = i / 21 / 20.;
                const Point place = nurbs::pointAt(*its, std::lerp(its->u.start(), its->u.end(), u),
                                                   std::lerp(its->v.start(), its->v.end(), v));
                EXPECT_LT(kHelmet.distance(place), 1.3 * kTolerance) << isLed << ' ' << u << ' ' << v;
            }
    }
}

/// Four flat starts on a scan that they can't all reach: each is near its points, or says that it isn't.
TEST(Scans, TellWhichSurfacesStayOff) {
    constexpr double kTolerance = 0.1, kSize = 1000;
    constexpr int kPoints = 100;
    struct Ground {
        const char* name;
        double (*height)(double x, double y);  // in tenths of its size
    };
    const Ground grounds[] = {
        {"hill",
         [](double x, double y) { return 20 * std::exp(-(std::pow(x - 5, 2) + std::pow(y - 5, 2)) / 6); }},
        {"step", [](double x, double y) { return 12 * std::tanh(x + y - 10); }},
        {"waves", [](double x, double y) { return 5 * std::sin(x + y * y / 10); }},
    };
    for (const auto& [name, height] : grounds)
        for (const double noise : {0., kTolerance / 2}) {
            std::mt19937 random(1);
            std::normal_distribution<double> off;
            std::vector<Point> points;
            for (int i = 0; i <= kPoints; ++i)
                for (int j = 0; j <= kPoints; ++j) {
                    const double x = 10. * i / kPoints, y = 10. * j / kPoints;
                    // A unit of x or y is 100 long and the points are 10 apart, while the height
                    // is used as it is. The step thus rises by 24 across a few hundred.
                    points.emplace_back(kSize / 10 * x, kSize / 10 * y, height(x, y) + noise * off(random));
                }
            std::vector<ZqOwned<zq_surface>> starts;
            std::vector<zq_surface*> all;
            for (const double x : {0., kSize / 2})
                for (const double y : {0., kSize / 2}) {
                    // Four squares of 500 by 500 that together cover the scan, so their outer
                    // sides lie on its edge.
                    const double corner[] = {x, y, 0}, along[] = {x + kSize / 2, y, 0},
                                 across[] = {x, y + kSize / 2, 0};
                    all.push_back(starts.emplace_back(zq_srf_pln(corner, along, across)).get());
                    zq_srf_up_mu_mv(all.back(), 3, 3);
                }
            const auto fits = MS_fit_all_to_scan(all, points, {.tolerance = kTolerance});
            for (size_t number = 0; number < all.size(); ++number) {
                SCOPED_TRACE(testing::Message() << name << ", noise " << noise << ", surface " << number);
                ASSERT_TRUE(fits[number]);
                // A surface may stay off as long as it says so. One that claims to be within the
                // tolerance is held to it below.
                if (fits[number]->deviation > kTolerance) continue;
                const zq_surface& its = *all[number];
                for (int i = 0; i <= 900; ++i) {
                    const Point at = nurbs::pointAt(its, std::lerp(its.u.start(), its.u.end(), i % 30 / 29.),
                                                    std::lerp(its.v.start(), its.v.end(), i / 30 / 30.));
                    constexpr double kBetweenPoints = 1.5;
                    // Turns the place back into the units of the height function: 500 becomes 5.
                    // The limit is 0.15, with or without noise.
                    ASSERT_NEAR(at[2], height(at[0] * 10 / kSize, at[1] * 10 / kSize),
                                kBetweenPoints * kTolerance)
                        << at[0] << ' ' << at[1];
                }
            }
        }
}

/// Noise as large as the tolerance, and few points: a patch doesn't follow it in its corners, whether the scan goes on smoothly beyond its
/// edge or has a crease there.
TEST(Scans, NoiseBendsNoCorners) {
    constexpr double kTolerance = 0.01;
    const struct {
        const char* name;
        double (*height)(double x, double y);
        double crease;  ///< a slope more beyond the edge at x = 0
        double most;    ///< tolerances
    } grounds[] = {
        {"flat", [](double, double) { return 0.; }, 0, 0.5},
        {"leaning", [](double x, double y) { return 0.1 * x + 0.15 * y; }, 0, 0.7},
        {"bonnet", [](double x, double y) { return -x * x / 600 - y * y / 900; }, 0, 0.7},
        {"soft crease", [](double x, double y) { return -x * x / 600 - y * y / 900; }, 0.02, 1.5},
        {"crease", [](double x, double y) { return -x * x / 600 - y * y / 900; }, 0.2, 1},
        {"wave", [](double x, double y) { return 1.5 * std::sin(x / 25) * std::cos(y / 20); }, 0, 1.5},
    };
    for (const auto& [name, height, crease, most] : grounds)
        for (unsigned seed = 1; seed <= 3; ++seed) {
            SCOPED_TRACE(testing::Message() << name << ' ' << seed);
            std::mt19937 random(seed);
            std::normal_distribution<double> off(0, kTolerance);
            std::vector<Point> points;
            for (double x = -90; x <= 90; x += 2.25)
                for (double y = -60; y <= 60; y += 2.25)
                    points.emplace_back(x, y, height(x, y) + crease * std::max(x, 0.) + off(random));
            const double corner[] = {-72, -48, 0}, along[] = {0, -48, 0}, across[] = {-72, 48, 0};
            const ZqOwned<zq_surface> patch(zq_srf_pln(corner, along, across));
            zq_srf_up_mu_mv(patch.get(), 3, 3);
            const auto fit = MS_fit_all_to_scan(std::array{patch.get()}, points, {kTolerance})[0];
            ASSERT_TRUE(fit);
            EXPECT_LE(fit->deviation, kTolerance);
            double farthest = 0;
            for (int i = 0; i <= 20; ++i)
                for (int j = 0; j <= 20; ++j) {
                    const Point at =
                        nurbs::pointAt(*patch, std::lerp(patch->u.start(), patch->u.end(), i / 20.),
                                       std::lerp(patch->v.start(), patch->v.end(), j / 20.));
                    // Measured against the shape without its noise, sides and corners included.
                    // The limit for the flat one is 0.005, half the noise, so following single
                    // points would fail.
                    farthest = std::max(farthest, std::abs(at[2] - height(at[0], at[1])));
                }
            EXPECT_LT(farthest, most * kTolerance);
        }
}

/// A seat with a round hole: nothing of the surface lies beyond its outline, from where it would fold back to its edge.
TEST(Scans, SurfacesEndAtTheirEdges) {
    constexpr double kTolerance = 0.01, kWidth = 25, kHeight = 22;
    qxGeom::CompactMesh mesh = sheetMesh(80, 64, [](double u, double v) {
        const double x = kWidth * (2 * u - 1), y = kHeight * (2 * v - 1);
        // A shallow trough with a dent 4 deep around x = 10, so the surface is bent near the hole
        // and has a reason to fold.
        return Point(x, y, x * x / 120 - 4 * std::exp(-(std::pow(x - 10, 2) + y * y) / 200));
    });
    std::erase_if(mesh.triangles, [&](const Triangle& t) {
        // Tests the first vertex of each triangle, seen from above. The rim is therefore ragged by
        // about a cell, some 0.6 by 0.7, as in a real scan. The points in the hole stay.
        const qxGeom::Float3& at = mesh.vertices[t[0]];
        return std::hypot(at[0] - 5, at[1] + 2.2) < 4.4;
    });
    std::vector<Point> points;
    for (const qxGeom::Float3& each : mesh.vertices) points.emplace_back(each.data());
    const ScanSurface made = MS_surface_from_scan({points, mesh.triangles}, 3, 3, {.tolerance = kTolerance});
    ASSERT_TRUE(made.surface);
    EXPECT_LT(made.fit.deviation, kTolerance);
    for (int i = 0; i <= 30; ++i)
        for (int j = 0; j <= 30; ++j) {
            const Point at = nurbs::pointAt(*made.surface, i / 30., j / 30.);
            // How far the place is beyond the nearer limit in x or y; it is negative inside. The
            // heights are left to the deviation.
            EXPECT_LT(std::max(std::abs(at[0]) - kWidth, std::abs(at[1]) - kHeight), kTolerance);
        }
}

/// Only a small part was scanned from below as well. Nothing of that counts as off.
TEST(Scans, SurfacesKeepToTheirSkinBesideParts) {
    constexpr double kTolerance = 0.01;
    const auto height = [](double x, double y) { return -x * x / 900 - y * y / 1200; };
    for (const double thick : {0.3, 2.})
        for (const double size : {15., 30., 60.}) {
            std::mt19937 random(1);
            std::normal_distribution<double> off(0, kTolerance);
            std::vector<Point> points;
            for (double x = -90; x <= 90; x += 1.1)
                for (double y = -60; y <= 60; y += 1.1) {
                    points.emplace_back(x, y, height(x, y) + off(random));
                    // The second skin lies under a square around (20, 10). It is sampled half a
                    // step aside, with the height taken there, so its points are exactly as thick
                    // below as they should be, but for the noise.
                    if (std::max(std::abs(x - 20), std::abs(y - 10)) < size / 2)
                        points.emplace_back(x + 0.5, y + 0.4, height(x + 0.5, y + 0.4) - thick + off(random));
                }
            const double corner[] = {-72, -48, 0}, along[] = {72, -48, 0}, across[] = {-72, 48, 0};
            const ZqOwned<zq_surface> patch(zq_srf_pln(corner, along, across));
            zq_srf_up_mu_mv(patch.get(), 3, 3);
            const auto fit = MS_fit_all_to_scan(std::array{patch.get()}, points, {kTolerance})[0];
            ASSERT_TRUE(fit);
            // If the lower points counted, the deviation would be about 0.3 or 2 instead.
            EXPECT_LE(fit->deviation, kTolerance) << thick << ' ' << size;
            // The middle is at (0, 0). The square of 60 reaches from -10 to 50 and from -20 to 40
            // and so lies below it, whereas those of 15 and 30 don't.
            const Point middle = nurbs::pointAt(*patch, std::midpoint(patch->u.start(), patch->u.end()),
                                                std::midpoint(patch->v.start(), patch->v.end()));
            EXPECT_NEAR(middle[2], height(middle[0], middle[1]), kTolerance);
        }
}

/// It runs on past its edge by right.
TEST(Scans, SurfacesFollowRolledEdges) {
    constexpr double kTolerance = 0.02, kFlat = 90, kRadius = 1.5;
    for (const double turn : {90., 180.}) {
        const double roll = qxLinear::toRadians(turn);
        const qxGeom::CompactMesh mesh = sheetMesh(300, 30, [=](double u, double v) {
            // The way is the length along the sheet. The first 90 are flat, and what is left over,
            // divided by the radius, is the angle of the roll: half a turn adds 1.5 π = 4.7.
            const double way = u * (kFlat + kRadius * roll), a = std::max(way - kFlat, 0.) / kRadius;
            // After half a turn the edge is back at x = 90 and 3 higher, above the flat part. Here
            // the sheet itself turns back, so cutting off what folds over would lose a part of it.
            return Point(std::min(way, kFlat) + kRadius * std::sin(a), 60 * v, kRadius * (1 - std::cos(a)));
        });
        std::vector<Point> points;
        for (const qxGeom::Float3& each : mesh.vertices) points.emplace_back(each.data());
        const ScanSurface made =
            MS_surface_from_scan({points, mesh.triangles}, 3, 4, {.tolerance = kTolerance});
        ASSERT_TRUE(made.surface);
        EXPECT_LT(made.fit.deviation, 1.5 * kTolerance) << turn;
    }
}

/// The plane lies on its scan already but for a hill, which is no other sheet behind an opening.
TEST(Scans, PlanesRiseToHillsOnThem) {
    constexpr double kTolerance = 0.01;
    // 2 high at the middle of the plane's side x = 0. At a distance of 40 it is down to 0.0097, so
    // beyond that the plane is within the tolerance before it has moved at all.
    const auto hill = [](double x, double y) { return 2 * std::exp(-(x * x + y * y) / 300); };
    std::vector<Point> points;
    for (double x = -90; x <= 90; x += 1)
        for (double y = -60; y <= 60; y += 1) points.emplace_back(x, y, hill(x, y));
    const double corner[] = {-72, -48, 0}, along[] = {0, -48, 0}, across[] = {-72, 48, 0};
    const ZqOwned<zq_surface> plane(zq_srf_pln(corner, along, across));
    // The points of the hill are up to 2 away from a plane that fits elsewhere, much like a lining
    // 1.5 below an opening. But they rise without a gap, so the surface has to follow them.
    const auto fit = MS_fit_all_to_scan(std::array{plane.get()}, points, {kTolerance})[0];
    ASSERT_TRUE(fit);
    EXPECT_LE(fit->deviation, kTolerance);
    for (int i = 0; i <= 30; ++i)
        for (int j = 0; j <= 30; ++j) {
            const Point at = nurbs::pointAt(*plane, std::lerp(plane->u.start(), plane->u.end(), i / 30.),
                                            std::lerp(plane->v.start(), plane->v.end(), j / 30.));
            EXPECT_NEAR(at[2], hill(at[0], at[1]), 1.5 * kTolerance);
        }
}

}  // namespace
