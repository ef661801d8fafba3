/*
 * Holds the catalogue of drawings and places, and puts one drawing into one place. The tables
 * store functions rather than finished shapes, because Drawn transforms the geometry itself and so
 * needs a fresh one each time. Small helpers build lines, arcs, plates and turned or extruded
 * surfaces from plain numbers. Many shapes share sizes, such as a radius or a height of 5, so
 * changing one number can alter how several pairs touch, coincide or cross.
 */
#include "drawings.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSurfaceExt.h"

namespace turned {

namespace {

using std::numbers::pi;
using Curve = ZqOwned<zq_spline>;
using Surface = ZqOwned<zq_surface>;

constexpr Point kOrigin{0, 0, 0}, kX{1, 0, 0}, kY{0, 1, 0}, kZ{0, 0, 1};

Curve line(Point from, Point to) {
    return Curve(zq_bs_line_2pt(from.data(), to.data()));
}
// Runs from the start direction by an angle in radians, a full turn by default. The start must be
// perpendicular to the normal, so an arc about x can't use the default kX.
Curve arc(Point centre, Point normal, double radius, Point start = kX, double to = 2 * pi) {
    return Curve(zq_bs_carc_ang(centre.data(), normal.data(), radius, start.data(), 0, to));
}
Curve ellipse(Point a, Point b) {
    return Curve(zq_bs_ell(kOrigin.data(), a.data(), b.data(), 0, 2 * pi));
}
/// With even knots. Closed curves end in their first point; periodic ones begin anew by themselves.
Curve through(int degree, std::vector<Point> points, int form = ZQ_FORM_OPEN) {
    if (form == ZQ_FORM_PERIODIC) points.insert(points.end(), points.begin(), points.begin() + degree);
    // The points become control vertices, so a curve of higher degree doesn't pass through the
    // inner ones in general. Spans are vertices less degree: five open points of degree 3 give
    // two.
    Curve made(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, static_cast<int>(points.size()) - degree, 0, form,
                            form != ZQ_FORM_PERIODIC));
    for (size_t i = 0; i < points.size(); ++i) std::ranges::copy(points[i], made->cv(static_cast<int>(i)));
    return made;
}
// All three arguments are corners, not directions: {-10, -10, 0}, {10, -10, 0} and {-10, 10, 0}
// make a square with sides of 20.
Surface plane(Point corner, Point alongU, Point alongV) {
    return Surface(zq_srf_pln(corner.data(), alongU.data(), alongV.data()));
}
/// A plate with a height for each vertex, over the square from -10 to 10.
Surface plate(int degree, int spansU, int spansV, double (*height)(double x, double y)) {
    Surface made(zq_bld_srf(3, degree, degree, spansU, spansV, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // Clamps the knots at both ends: with degree 3 and 4 spans, indices 0 to 2 give 0, index 3
    // gives 1, and from index 6 on they stay at 4.
    for (auto* direction : {&made->u, &made->v})
        for (int i = 0; i < static_cast<int>(direction->knots.size()); ++i)
            direction->knots[i] = std::clamp(i - degree + 1, 0, direction->spans);
    for (int i = 0; i < made->u.cvCount(); ++i)
        for (int j = 0; j < made->v.cvCount(); ++j) {
            // Spreads the vertices evenly; height() sets their height, not the surface's. The
            // arched plate has vertices at x = -10, -3.33, 3.33 and 10 with heights 0, 4.44, 4.44
            // and 0, so its middle reaches (3 * 4.44 + 3 * 4.44) / 8 = 3.33 rather than 5.
            const double x = 20. * i / (made->u.cvCount() - 1) - 10,
                         y = 20. * j / (made->v.cvCount() - 1) - 10;
            std::ranges::copy(Point{x, y, height(x, y)}, made->cv(i, j));
        }
    return made;
}
Surface cylinder(Point from, Point to, double radius) {
    return Surface(zq_srf_cyl(from.data(), to.data(), radius));
}
Surface extruded(const Curve& profile, Point direction, double distance) {
    return Surface(zq_srf_extr_bs(profile.get(), direction.data(), distance, 0, 1));
}
Surface turnedAboutZ(const Curve& profile, double from, double to) {
    return Surface(zq_srf_rev_seg_fit(profile.get(), kOrigin.data(), kZ.data(), from, to));
}
Curve wave() {
    return through(3, {{-10, 0, 0}, {-6, 6, 0}, {-2, -6, 0}, {2, 6, 0}, {6, -6, 0}, {10, 0, 0}});
}
double flat(double, double) {
    return 0;
}

// Corners are listed once, and Drawn returns to the first. Outlines and window all run
// anticlockwise. kToTheBorder follows the surface's border on three sides and cuts through it only
// at half of u.
const Hole kWhole{{0, 0}, {1, 0}, {1, 1}, {0, 1}},
    kWindow{{0.25, 0.25}, {0.5, 0.25}, {0.5, 0.75}, {0.25, 0.75}},
    kDiamond{{0.5, 0.1}, {0.9, 0.5}, {0.5, 0.9}, {0.1, 0.5}},
    kToTheBorder{{0, 0}, {0.5, 0}, {0.5, 1}, {0, 1}};

VoTM turn() {
    return VoTM::rotateX(0.7) * VoTM::rotateY(-1.1) * VoTM::rotateZ(0.3);
}

}  // namespace

const std::vector<Place>& places() {
    // A scaled place repeats its factor in scale, by which answers divide their lengths, so matrix
    // and number must agree. At coordinates of 1e6, neighbouring doubles are some 1e-10 apart.
    static const std::vector<Place> all{
        {"as drawn", VoTM::identity()},
        {"moved", VoTM::translate(3.7, -12.1, 5.3)},
        {"turned", turn()},
        {"100 m large", VoTM::scale(1000) * turn(), 1000},
        {"0.1 mm large", VoTM::scale(0.001), 0.001},
        {"10 km away", turn() * VoTM::translate(1e6, -3e5, 2e5)},
    };
    return all;
}

const std::vector<Drawing>& curves() {
    static const std::vector<Drawing> all{
        {"line along x",
         [] {
             return line({-10, 0, 0}, {10, 0, 0});
         }},
        {"line along y, beside",
         [] {
             // Touches the upright tube and the ball of radius 5 about the origin in a single
             // point, (5, 0, 0).
             return line({5, -10, 0}, {5, 10, 0});
         }},
        {"line along z",
         [] {
             return line({0, 0, -10}, {0, 0, 10});
         }},
        {"line along a tube",
         [] {
             // Lies on the tube of radius 5 about z for its whole length, so the two share a
             // stretch rather than points.
             return line({5, 0, -5}, {5, 0, 5});
         }},
        {"diagonal",
         [] {
             return line({-10, -10, 0}, {10, 10, 0});
         }},
        {"slanted line",
         [] {
             return line({-8, -8, -8}, {8, 8, 8});
         }},
        {"line above",
         [] {
             // Lies in the plane above and along the top of the lying tube, but only touches the
             // ball of radius 5 at (0, 0, 5).
             return line({-5, 0, 5}, {5, 0, 5});
         }},
        {"ring", [] { return arc(kOrigin, kZ, 5); }},
        {"upright ring", [] { return arc(kOrigin, kY, 5); }},
        {"large ring", [] { return arc(kOrigin, kZ, 10); }},
        {"ring above",
         [] {
             return arc({0, 0, 5}, kZ, 3);
         }},
        {"ring aside",
         [] {
             return arc({5, 0, 0}, kZ, 2);
         }},
        {"ring at a corner",
         [] {
             // Only a quarter of this ring lies over the square, which ends at x = 10 and y = 10.
             return arc({10, 10, 0}, kZ, 4);
         }},
        {"upright ring aside",
         [] {
             return arc({5, 0, 0}, kX, 3, kY);
         }},
        {"half a ring", [] { return arc(kOrigin, kZ, 5, kX, pi); }},
        {"quarter of a ring", [] { return arc(kOrigin, kY, 5, kX, pi / 2); }},
        {"ellipse",
         [] {
             return ellipse({8, 0, 0}, {0, 4, 0});
         }},
        {"upright ellipse",
         [] {
             return ellipse({0, 0, 8}, {0, 5, 0});
         }},
        {"square",
         [] {
             return through(1, {{-5, -5, 0}, {5, -5, 0}, {5, 5, 0}, {-5, 5, 0}, {-5, -5, 0}}, ZQ_FORM_CLOSED);
         }},
        {"corner",
         [] {
             return through(1, {{-8, 0, 3}, {0, 0, 3}, {0, 8, 3}});
         }},
        {"wave", [] { return wave(); }},
        {"closed curve",
         [] {
             // The vertices next to the joint, at y = 6 and y = -6, lie in line with it, so the
             // curve closes without a kink.
             return through(3, {{-6, 0, 2}, {-6, 6, 2}, {6, 6, 2}, {6, -6, 2}, {-6, -6, 2}, {-6, 0, 2}},
                            ZQ_FORM_CLOSED);
         }},
        {"periodic curve",
         [] {
             return through(3, {{-6, -6, 0}, {6, -6, 0}, {6, 6, 0}, {-6, 6, 0}}, ZQ_FORM_PERIODIC);
         }},
        {"curve in space",
         [] {
             // No plane holds these five vertices, unlike those of the other curves.
             return through(3, {{-8, -2, -3}, {-4, 5, 0}, {0, -5, 4}, {4, 5, 0}, {8, 0, 6}});
         }},
    };
    return all;
}

const std::vector<Drawing>& surfaces() {
    static const auto ball = [] { return Surface(zq_srf_sph(kOrigin.data(), 5)); };
    static const auto tube = [] { return cylinder({0, 0, -10}, {0, 0, 10}, 5); };
    static const auto square = [] { return plane({-10, -10, 0}, {10, -10, 0}, {-10, 10, 0}); };
    static const std::vector<Drawing> all{
        {"plane", nullptr, square},
        {"upright plane", nullptr,
         [] {
             return plane({0, -10, -10}, {0, 10, -10}, {0, -10, 10});
         }},
        {"left half", nullptr,
         [] {
             // Has its edge at x = 0 in common with the right half.
             return plane({-10, -10, 0}, {0, -10, 0}, {-10, 10, 0});
         }},
        {"right half", nullptr,
         [] {
             return plane({0, -10, 0}, {10, -10, 0}, {0, 10, 0});
         }},
        {"plane above", nullptr,
         [] {
             return plane({-10, -10, 5}, {10, -10, 5}, {-10, 10, 5});
         }},
        {"slanted plane", nullptr,
         [] {
             return plane({-10, -10, -5}, {10, -10, -5}, {-10, 10, 5});
         }},
        {"plate of 4 x 1 spans", nullptr, [] { return plate(3, 4, 1, flat); }},
        {"arched plate", nullptr,
         [] { return plate(3, 1, 1, [](double x, double) { return 5 - x * x / 20; }); }},
        {"bonnet", nullptr,
         [] { return plate(3, 2, 3, [](double x, double y) { return 5 - x * x / 20 - y * y / 40; }); }},
        {"saddle", nullptr, [] { return plate(2, 1, 1, [](double x, double y) { return x * y / 20; }); }},
        {"folded sheet", nullptr,
         [] { return plate(1, 2, 1, [](double x, double) { return std::abs(x) / 2; }); }},
        {"tube", nullptr, tube},
        {"lying tube", nullptr,
         [] {
             // Has the radius of the upright tube, so the two cross in two ellipses that meet at
             // (0, 5, 0) and (0, -5, 0).
             return cylinder({-10, 0, 0}, {10, 0, 0}, 5);
         }},
        {"thin tube across", nullptr,
         [] {
             return cylinder({0, -10, 0}, {0, 10, 0}, 3);
         }},
        {"tube aside", nullptr,
         [] {
             return cylinder({5, 0, -10}, {5, 0, 10}, 3);
         }},
        {"cone", nullptr,
         [] {
             return Surface(zq_srf_cne(Point{0, 0, -5}.data(), Point{0, 0, 5}.data(), 8, 4));
         }},
        {"cone with a tip", nullptr,
         [] {
             // The profile starts on the axis, so one edge of the surface shrinks to a point.
             return turnedAboutZ(line({0, 0, 5}, {5, 0, -5}), 0, 2 * pi);
         }},
        {"ball", nullptr, ball},
        {"large ball", nullptr, [] { return Surface(zq_srf_sph(kOrigin.data(), 10)); }},
        {"ball aside", nullptr,
         [] {
             // Its centre is 5 away from that of the plain ball, also of radius 5, so they meet in
             // a circle at x = 2.5 with radius sqrt(25 - 6.25) = 4.33.
             return Surface(zq_srf_sph(Point{5, 0, 0}.data(), 5));
         }},
        {"ball above", nullptr,
         [] {
             return Surface(zq_srf_sph(Point{0, 0, 5}.data(), 4));
         }},
        {"half a ball", nullptr,
         [] {
             // About the negative y axis the arc climbs from (5, 0, 0) to (0, 0, 5), which gives
             // the upper half, open at z = 0.
             return turnedAboutZ(arc(kOrigin, {0, -1, 0}, 5, kX, pi / 2), 0, 2 * pi);
         }},
        {"ring torus", nullptr, [] { return Surface(zq_srf_tor(kOrigin.data(), kZ.data(), 7, 2)); }},
        {"quarter of a torus", nullptr,
         [] {
             // The circle is closed but the quarter turn is not, so the surface closes in one
             // direction only.
             return turnedAboutZ(arc({7, 0, 0}, {0, -1, 0}, 2), 0, pi / 2);
         }},
        {"extruded wave", nullptr, [] { return extruded(wave(), kZ, 8); }},
        {"extruded half ring", nullptr, [] { return extruded(arc(kOrigin, kZ, 5, kX, pi), kZ, 5); }},
        {"extruded square", nullptr,
         [] {
             return extruded(
                 through(1, {{-5, -5, 0}, {5, -5, 0}, {5, 5, 0}, {-5, 5, 0}, {-5, -5, 0}}, ZQ_FORM_CLOSED),
                 kZ, 5);
         }},
        {"vase", nullptr,
         [] {
             // All vertices of the profile have x > 0, so it stays clear of the axis and the vase
             // has no tip.
             return turnedAboutZ(through(3, {{3, 0, -8}, {8, 0, -4}, {1, 0, 2}, {5, 0, 8}}), 0, 2 * pi);
         }},
        {"half a vase", nullptr,
         [] {
             return turnedAboutZ(through(3, {{3, 0, -8}, {8, 0, -4}, {1, 0, 2}, {5, 0, 8}}), 0, pi);
         }},
        {"plane with a window", nullptr, square, {kWhole, kWindow}},
        {"trimmed plane", nullptr, square, {kDiamond}},
        {"half of a plane", nullptr, square, {kToTheBorder}},
        {"tube with a window", nullptr, tube, {kWhole, kWindow}},
        {"trimmed tube", nullptr, tube, {kDiamond}},
        {"ball cut at its seam", nullptr, ball, {kToTheBorder}},
    };
    return all;
}

// Makes either a curve or a surface and leaves the other members empty. The matrix is applied to
// the geometry, not set on the nodes.
Drawn::Drawn(const Drawing& drawing, const Place& place) {
    double matrix[4][4];
    place.matrix.getTM(matrix);
    if (drawing.curve) {
        Curve spline = drawing.curve();
        zq_transform(spline.get(), matrix);
        curve.reset(VoCurveExt::constructCurve(spline.release()));
        curveNode.create(curve.get());
        return;
    }
    Surface shape = drawing.surface();
    zq_transform(shape.get(), matrix);
    // Read before release() empties shape.
    const double from[] = {shape->u.start(), shape->v.start()}, to[] = {shape->u.end(), shape->v.end()};
    surface.reset(VoSurfaceExt::constructSurface(shape.release()));
    surfaceNode.create(surface.get());
    // trims owns the curves and outlines lists the same ones for trim(), so trims must outlive
    // that call.
    std::vector<std::unique_ptr<VoCurveOnSurface>> trims;
    std::vector<const VoCurveOnSurface*> outlines;
    for (const Hole& hole : drawing.trims) {
        std::vector<std::array<double, 4>> points;
        std::vector<double> knots;
        // Goes one step past the last corner, where the modulo returns to the first: four corners
        // give five points and the knots 0 to 4.
        for (size_t i = 0; i <= hole.size(); ++i) {
            const auto [u, v] = hole[i % hole.size()];
            // Turns shares into parameters: 0.25 in a range from 0 to 2 becomes 0.5.
            points.push_back({std::lerp(from[0], to[0], u), std::lerp(from[1], to[1], v), 0, 1});
            knots.push_back(static_cast<double>(i));
        }
        trims.push_back(std::make_unique<VoCurveOnSurface>());
        trims.back()->create(1, kClosed, static_cast<int>(knots.size()), knots.data(),
                             static_cast<int>(points.size()),
                             reinterpret_cast<const double(*)[4]>(points.data()));
        surface->addCurveOnSurface(trims.back().get());
        outlines.push_back(trims.back().get());
    }
    if (!outlines.empty()) surface->trim(static_cast<int>(outlines.size()), outlines.data());
}

}  // namespace turned
