// Networks of all edges of a solid.
#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/networks/curve_network.h"

using namespace shapes_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// A flat-faced body given as loops of corner numbers. The test draws its edges from these loops
// and takes the expected number of faces and the expected area from them, so a face forgotten here
// would also change what is expected.
struct Solid {
    const char* name;
    std::vector<Point> corners;
    // Each loop closes from its last number back to its first and has to lie in one plane. Its
    // sense of rotation is free, as edges are kept without direction and only the length of the
    // area vector is used.
    std::vector<std::vector<int>> faces;

    // Sums cross products of a fan from the first corner and halves the length of the sum. Parts
    // outside an L-shaped face count negative and cancel, so faces need not be convex. For the
    // floor of 200 by 80 the fan gives 16000 twice, and half of that sum is 16000. The terms that
    // contain the first corner itself are zero.
    double area() const {
        double sum = 0;
        for (const std::vector<int>& face : faces) {
            Vector its;
            for (size_t i = 0; i < face.size(); ++i)
                its += cross(corners[face[i]] - corners[face[0]],
                             corners[face[(i + 1) % face.size()]] - corners[face[0]]);
            sum += its.length() / 2;
        }
        return sum;
    }
};

/// Edges leave some of their corners to all sides: seen from anywhere, a face is hidden or between others.
TEST(SolidNetworks, HaveAllFacesRoundCornersThatNoViewShows) {
    // In the first solid, corners 12 to 15 are the foot of the cab on the box. All four lines
    // between them are drawn, yet the rectangle they enclose is inside the body and is not listed,
    // so a network that fills it has 13 faces in place of 12. In the second, six edges meet at
    // corner 11, one for each direction along the three axes, and several faces are L-shaped.
    const Solid solids[] = {{"a cab on a pickup, as wide as that",
                             {{0, 0, 0},
                              {200, 0, 0},
                              {200, 80, 0},
                              {0, 80, 0},
                              {0, 0, 40},
                              {200, 0, 40},
                              {200, 80, 40},
                              {0, 80, 40},
                              {60, 0, 80},
                              {140, 0, 80},
                              {140, 80, 80},
                              {60, 80, 80},
                              {60, 0, 40},
                              {140, 0, 40},
                              {140, 80, 40},
                              {60, 80, 40}},
                             {{0, 1, 2, 3},
                              {0, 1, 5, 13, 12, 4},
                              {1, 2, 6, 5},
                              {2, 3, 7, 15, 14, 6},
                              {3, 0, 4, 7},
                              {4, 12, 15, 7},
                              {13, 5, 6, 14},
                              {12, 13, 9, 8},
                              {13, 14, 10, 9},
                              {14, 15, 11, 10},
                              {15, 12, 8, 11},
                              {8, 9, 10, 11}}},
                            {"cubes piled up in a corner",
                             {{0, 0, 0},
                              {60, 0, 0},
                              {60, 60, 0},
                              {0, 60, 0},
                              {0, 0, 60},
                              {30, 0, 60},
                              {30, 30, 60},
                              {0, 30, 60},
                              {30, 0, 30},
                              {60, 0, 30},
                              {60, 30, 30},
                              {30, 30, 30},
                              {0, 30, 30},
                              {30, 60, 30},
                              {0, 60, 30},
                              {60, 30, 0},
                              {30, 30, 0},
                              {30, 60, 0}},
                             {{16, 15, 1, 0, 3, 17},
                              {0, 1, 9, 8, 5, 4},
                              {1, 15, 10, 9},
                              {15, 16, 11, 10},
                              {16, 17, 13, 11},
                              {17, 3, 14, 13},
                              {3, 0, 4, 7, 12, 14},
                              {4, 5, 6, 7},
                              {5, 8, 11, 6},
                              {6, 11, 12, 7},
                              {8, 9, 10, 11},
                              {11, 13, 14, 12}}},
                            {"a frame with mitres",
                             {{0, 0, 0},
                              {90, 0, 0},
                              {45, 80, 0},
                              {30, 20, 0},
                              {60, 20, 0},
                              {45, 50, 0},
                              {0, 0, 10},
                              {90, 0, 10},
                              {45, 80, 10},
                              {30, 20, 10},
                              {60, 20, 10},
                              {45, 50, 10}},
                             {{0, 1, 4, 3},
                              {1, 2, 5, 4},
                              {2, 0, 3, 5},
                              {6, 7, 10, 9},
                              {7, 8, 11, 10},
                              {8, 6, 9, 11},
                              {0, 1, 7, 6},
                              {1, 2, 8, 7},
                              {2, 0, 6, 8},
                              {3, 4, 10, 9},
                              {4, 5, 11, 10},
                              {5, 3, 9, 11}}}};
    for (const Solid& solid : solids) {
        SCOPED_TRACE(solid.name);
        // Two neighbouring faces name their common edge in opposite or equal order. As sets of two
        // numbers both are the same, so every edge is drawn once: 0 and 1 of the cab come from its
        // floor and from its side, and give one line.
        std::set<std::set<int>> edges;
        for (const std::vector<int>& face : solid.faces)
            for (size_t i = 0; i < face.size(); ++i) edges.insert({face[i], face[(i + 1) % face.size()]});
        // The curves hold plain pointers to splines that these owners keep, so the owners have to
        // live until the network has been made.
        std::vector<ZqOwned<zq_spline>> lines;
        std::vector<NetworkCurve> curves;
        // The inner set is sorted, so its first and last elements are the two ends of the edge.
        for (const std::set<int>& edge : edges) {
            lines.emplace_back(polyline({solid.corners[*edge.begin()], solid.corners[*edge.rbegin()]}));
            curves.push_back({lines.back().get()});
        }
        // Surfaces may share a face number, so distinct numbers are counted and not surfaces,
        // while the area is summed over every surface.
        std::set<int> faces;
        double area = 0;
        for (const NetworkFace& face : MS_curve_network(curves)) {
            faces.insert(face.number);
            area += zq_area_srf(face.surface.get(), 1e-3);
        }
        // Number and area belong together: a wrong face in place of a right one could keep the
        // number, and a face that is cut differently could keep the area.
        EXPECT_EQ(faces.size(), solid.faces.size());
        EXPECT_NEAR(area, solid.area(), 0.01);
    }
}

/// A cab whose roof is half a cylinder, as wide as the box below it.
TEST(SolidNetworks, HaveRoundFacesRoundSuchCorners) {
    // The box is 200 long, 80 wide and 40 high. The roof has a radius of 40 round an axis at the
    // height of the box's top, from x = 60 to x = 140.
    constexpr double kEnd = 200, kWide = 80, kHigh = 40;
    std::vector<ZqOwned<zq_spline>> drawn;
    for (const double y : {0., kWide}) {
        // This line leaves out the piece of the top edge below the roof, which is drawn next as a
        // line of its own, so that both it and the arc start and end where other curves end.
        drawn.emplace_back(polyline(
            {{60, y, kHigh}, {0, y, kHigh}, {0, y, 0}, {kEnd, y, 0}, {kEnd, y, kHigh}, {140, y, kHigh}}));
        drawn.emplace_back(polyline({{60, y, kHigh}, {140, y, kHigh}}));
        drawn.emplace_back(arc({60, y, kHigh}, {100, y, kHigh + 40}, {140, y, kHigh}));
    }
    // Lines across join both sides at every corner of the profile, also at 60 and 140, where the
    // roof meets the top of the box. None is drawn along the crest of the roof.
    for (const Point& at : {Point(0, 0, 0), Point(kEnd, 0, 0), Point(0, 0, kHigh), Point(60, 0, kHigh),
                            Point(140, 0, kHigh), Point(kEnd, 0, kHigh)})
        drawn.emplace_back(polyline({at, Point(at[0], kWide, at[2])}));
    std::vector<NetworkCurve> curves;
    for (const auto& curve : drawn) curves.push_back({curve.get()});
    double area = 0;
    for (const NetworkFace& face : MS_curve_network(curves)) area += zq_area_srf(face.surface.get(), 1e-3);
    // The two half discs at the ends make one whole disc of radius 40, and the roof is half a
    // circumference times the width. The top of the box counts only beside the roof, as (200 - 80)
    // * 80 = 9600. The rectangle under the roof is inside, and its 6400 would be far beyond the
    // tolerance of 1.
    const double floor = kEnd * kWide, walls = 2 * (kEnd + kWide) * kHigh, ends = M_PI * 40 * 40,
                 roof = M_PI * 40 * kWide;
    EXPECT_NEAR(area, floor + walls + (kEnd - 80) * kWide + ends + roof, 1);
}

/// Their common rim encloses no face.
TEST(SolidNetworks, AreWholeWhereTwoConesMeet) {
    constexpr double kRadius = 40;
    for (const int lines : {4, 6}) {
        std::vector<ZqOwned<zq_spline>> drawn;
        // Takes fractions too: half a step further is the point in the middle of an arc. The last
        // arc ends after a full turn, where rounding leaves it about 1e-14 beside the start of the
        // first one, so ends have to be matched with a tolerance.
        const auto rimAt = [&](double line) {
            const double angle = 2 * M_PI * line / lines;
            return Point(kRadius * std::cos(angle), kRadius * std::sin(angle), 0);
        };
        for (int line = 0; line < lines; ++line) {
            drawn.emplace_back(arc(rimAt(line), rimAt(line + 0.5), rimAt(line + 1)));
            // One tip is 60 above the rim and the other 20 below it, so each point on the rim
            // where arcs meet has a line to either side.
            for (const double tip : {60., -20.}) drawn.emplace_back(polyline({rimAt(line), {0, 0, tip}}));
        }
        std::vector<NetworkCurve> curves;
        for (const auto& curve : drawn) curves.push_back({curve.get()});
        double area = 0;
        for (const NetworkFace& face : MS_curve_network(curves))
            area += zq_area_srf(face.surface.get(), 1e-3);
        // The side of a cone is pi times radius times slant height, here with slants of about 72.1
        // and 44.7, which makes some 14682 in all. A disc across the rim would add about 5027.
        const double cones = M_PI * kRadius * (std::hypot(kRadius, 60) + std::hypot(kRadius, 20));
        EXPECT_NEAR(area, cones, 1) << lines;
    }
}

/// Sections through the middles of a tray, which may go on over its floor: nothing is drawn where two walls meet, and yet there are all four.
TEST(SolidNetworks, HaveWallsRoundTheCornersBetweenSections) {
    // Length and width are half measures here, as the outlines run from -x to x: the floor is 200
    // by 120.
    constexpr double kLong = 100, kWide = 60, kHigh = 40;
    // The lean is how far the rim stands out beyond the floor on each side. With 0 the walls are
    // upright; with 8 the rim is at 108 and 68.
    for (const double lean : {0., 8.})
        for (const bool isOverFloor : {false, true}) {
            SCOPED_TRACE(testing::Message() << lean << " " << isOverFloor);
            std::vector<ZqOwned<zq_spline>> drawn;
            for (const double z : {0., kHigh}) {
                const double x = kLong + lean * z / kHigh, y = kWide + lean * z / kHigh;
                drawn.emplace_back(polyline({{-x, -y, z}, {x, -y, z}, {x, y, z}, {-x, y, z}, {-x, -y, z}}));
            }
            for (const Vector& way : {Vector(kLong, 0, 0), Vector(0, kWide, 0)}) {
                const Vector aside = lean / way.length() * way + Vector(0, 0, kHigh);
                // Mirroring the section also turns its height to -40, and adding twice the height
                // brings that back to 40. For the first way with a lean of 8, the rims are at
                // (108, 0, 40) and (-108, 0, 40).
                const Point foot(way), rim(way + aside), otherFoot(-way),
                    otherRim(-way - aside + Vector(0, 0, 2 * kHigh));
                // Drawn in one piece, the two sections cross in the middle of the floor and divide
                // it. Otherwise each wall has a line of its own and the floor stays empty.
                if (isOverFloor) {
                    drawn.emplace_back(polyline({otherRim, otherFoot, foot, rim}));
                } else {
                    drawn.emplace_back(polyline({otherRim, otherFoot}));
                    drawn.emplace_back(polyline({foot, rim}));
                }
            }
            std::vector<NetworkCurve> curves;
            for (const auto& curve : drawn) curves.push_back({curve.get()});
            double walls = 0;
            for (const NetworkFace& face : MS_curve_network(curves)) {
                // Only faces with some height are walls. Flat ones are left out, so it makes no
                // difference into how many parts the floor is divided.
                const zq_mmbox* box = zq_box(face.surface.get());
                if (box->max[2] - box->min[2] > 1e-6) walls += zq_area_srf(face.surface.get(), 1e-3);
            }
            // Each wall is a trapezoid, as long on average as halfway up. The long ones measure
            // 200 + lean there and the short ones 120 + lean, so all four add up to 4 * (100 + 60
            // + lean). The slant height is the hypotenuse of height and lean.
            EXPECT_NEAR(walls, 4 * (kLong + kWide + lean) * std::hypot(kHigh, lean), 0.1);
        }
}

/// Lines lead up from the middles of two sides alone: walls fold at all corners of their outlines.
TEST(SolidNetworks, HaveWallsRoundCornersWithoutLines) {
    // Unlike in the test above, these are whole lengths, so the outline measures 520.
    constexpr double kLong = 160, kWide = 100, kRound = 2 * (kLong + kWide), kRadius = 6;
    // The area inside the outline after all four sides have moved out by the given distance: 166 *
    // 106 = 17596 for 3.
    const auto lidAt = [](double out) { return (kLong + 2 * out) * (kWide + 2 * out); };
    const struct {
        const char* name;
        std::vector<std::array<double, 2>> section;  // how far out and up
        bool isArc;                                  // its last part, up and over to the outside
        // An outline moved out by d is 8 * d longer. A wall with draft therefore has the mean
        // length 520 + 4 * 3. For the angle, the flange and one rectangle of 160 by 100 together
        // make the outer rectangle, lidAt(12). For the round edge, the length 520 + 8 * 6 * (1 -
        // cos t) is integrated along a quarter circle of radius 6, which gives the last term.
        double area;
    } cases[] = {{"a box", {{0, 0}, {0, 40}}, false, kRound * 40 + 2 * lidAt(0)},
                 {"one with draft",
                  {{0, 0}, {3, 40}},
                  false,
                  (kRound + 4 * 3) * std::hypot(3, 40) + lidAt(0) + lidAt(3)},
                 {"a frame's angle", {{0, 0}, {0, 10}, {12, 10}}, false, kRound * 10 + lidAt(12)},
                 {"one with a round edge",
                  {{0, 0}, {0, 10}, {kRadius, 10 + kRadius}},
                  true,
                  kRound * 10 + lidAt(0) + kRadius * ((kRound + 8 * kRadius) * M_PI / 2 - 8 * kRadius)}};
    for (const auto& its : cases) {
        SCOPED_TRACE(its.name);
        std::vector<ZqOwned<zq_spline>> drawn;
        // Every point of the section gives one closed outline, so a section of three points has
        // three, one above or around the other.
        for (const auto& [out, up] : its.section) {
            const double x = kLong / 2 + out, y = kWide / 2 + out;
            drawn.emplace_back(polyline({{x, y, up}, {-x, y, up}, {-x, -y, up}, {x, -y, up}, {x, y, up}}));
        }
        // The section is drawn at y = 0 on the two sides that face along x. The other two sides
        // and all four corners have no line leading up.
        for (const double side : {-1., 1.})
            for (size_t i = 1; i < its.section.size(); ++i) {
                const auto at = [&](double out, double up) { return Point(side * (kLong / 2 + out), 0, up); };
                const auto& [out, up] = its.section[i - 1];
                const auto& [nextOut, nextUp] = its.section[i];
                // The centre of the arc is one radius outside its start, so its middle is at 6 -
                // 4.24 = 1.76 further out and 4.24 higher.
                const double half = kRadius * std::sqrt(0.5);
                if (its.isArc && i + 1 == its.section.size())
                    drawn.emplace_back(
                        arc(at(out, up), at(out + kRadius - half, up + half), at(nextOut, nextUp)));
                else
                    drawn.emplace_back(polyline({at(out, up), at(nextOut, nextUp)}));
            }
        std::vector<NetworkCurve> curves;
        for (const auto& curve : drawn) curves.push_back({curve.get()});
        double area = 0;
        for (const NetworkFace& face : MS_curve_network(curves))
            area += zq_area_srf(face.surface.get(), 1e-3);
        // The sum includes the flat faces, so a lid that is missing or made twice shows as clearly
        // as a missing wall.
        EXPECT_NEAR(area, its.area, 1);
    }
}

/// Round a frame leads half a tube. Its outline may turn to the inside as well, and some corners may be round.
TEST(SolidNetworks, FoldFramesAtTheirSharpCorners) {
    constexpr double kRadius = 6, kWide = 2 * kRadius, kRound = 20;
    // An L whose six sides all move out by the same distance. The corner at (60, 60) turns
    // inwards, and its sides move along with the others, so the length grows by 8 for each step as
    // it does for a rectangle.
    const auto angled = [](double out) {
        return polyline({{-out, -out, 0},
                         {140 + out, -out, 0},
                         {140 + out, 60 + out, 0},
                         {60 + out, 60 + out, 0},
                         {60 + out, 130 + out, 0},
                         {-out, 130 + out, 0},
                         {-out, -out, 0}});
    };
    // Both arcs keep their centres at (120, 20) and (120, 80) while their radius grows with the
    // distance, so inner and outer outline stay parallel. The two corners on the left remain
    // sharp.
    const auto halfRound = [](double out) {
        const double radius = kRound + out, half = std::sqrt(0.5) * radius, end = 120 + radius,
                     top = 100 + out;
        return joined({polyline({{120, top, 0}, {-out, top, 0}, {-out, -out, 0}, {120, -out, 0}}),
                       arc({120, -out, 0}, {120 + half, 20 - half, 0}, {end, 20, 0}),
                       polyline({{end, 20, 0}, {end, 80, 0}}),
                       arc({end, 80, 0}, {120 + half, 80 + half, 0}, {120, top, 0})});
    };
    using Outline = zq_spline* (*)(double out);
    const struct {
        const char* name;
        Outline outline;
        // Two sharp corners add 4 for each step outwards and two quarter circles add pi. Rounding
        // them with a radius of 20 takes 80 from the 480 of the full rectangle and gives back 20 *
        // pi.
        double length, turns;                      // so much longer for each step to the outside
        // A start on the inner outline and a unit vector pointing outwards. It has to be square to
        // the outline there, as the half circle ends 12 further along it, on the outer one.
        std::vector<std::array<double, 4>> lines;  // from there, and to the outside
    } cases[] = {{"one line", angled, 540, 8, {{70, 0, 0, -1}}},
                 {"two lines", angled, 540, 8, {{70, 0, 0, -1}, {0, 65, -1, 0}}},
                 {"round corners",
                  halfRound,
                  480 - 4 * kRound + M_PI * kRound,
                  4 + M_PI,
                  {{70, 0, 0, -1}, {140, 50, 1, 0}, {70, 100, 0, 1}, {0, 50, -1, 0}}}};
    for (const auto& its : cases) {
        SCOPED_TRACE(its.name);
        std::vector<ZqOwned<zq_spline>> drawn;
        for (const double out : {0., kWide}) drawn.emplace_back(its.outline(out));
        for (const auto& [x, y, wayX, wayY] : its.lines)
            drawn.emplace_back(arc({x, y, 0}, {x + kRadius * wayX, y + kRadius * wayY, kRadius},
                                   {x + kWide * wayX, y + kWide * wayY, 0}));
        std::vector<NetworkCurve> curves;
        for (const auto& curve : drawn) curves.push_back({curve.get()});
        double tube = 0;
        for (const NetworkFace& face : MS_curve_network(curves)) {
            const zq_mmbox* box = zq_box(face.surface.get());
            // The tube rises to 6, while faces inside the outlines lie flat at zero and are not
            // counted.
            if (box->max[2] - box->min[2] > 1) tube += zq_area_srf(face.surface.get(), 1e-3);
        }
        // The half circle is symmetric about its middle, so its area is its length, pi * 6, times
        // the length of the outline 6 further out. For the L that is pi * 6 * (540 + 8 * 6), about
        // 11084.
        EXPECT_NEAR(tube, M_PI * kRadius * (its.length + its.turns * kRadius), 5);
    }
}

/// Their walls lean over or are warped, and ends are wide in different ways. The last ring makes a collar.
TEST(SolidNetworks, HaveAllWallsOfStraightDucts) {
    const struct {
        const char* name;
        // Corners with the same index in successive rings are joined, so all rings have to begin
        // at the same side and run the same way round.
        std::vector<std::array<Point, 4>> rings;
    } ducts[] = {{"wide one way below, and the other way above",
                  {{{{80, 40, 0}, {-80, 40, 0}, {-80, -40, 0}, {80, -40, 0}}},
                   {{{70, 80, 40}, {10, 80, 40}, {10, -80, 40}, {70, -80, 40}}}}},
                 {"up to a slanted end",
                  {{{{80, 60, -20}, {-80, 60, -20}, {-80, -60, -20}, {80, -60, -20}}},
                   {{{80, 60, 0}, {-80, 60, 0}, {-80, -60, 0}, {80, -60, 0}}},
                   {{{35, 40, 20}, {-35, 40, 60}, {-35, -40, 60}, {35, -40, 20}}},
                   {{{45, 40, 37.5}, {-25, 40, 77.5}, {-25, -40, 77.5}, {45, -40, 37.5}}}}}};
    for (const auto& [name, rings] : ducts) {
        SCOPED_TRACE(name);
        std::vector<ZqOwned<zq_spline>> lines;
        for (size_t ring = 0; ring < rings.size(); ++ring)
            for (size_t i = 0; i < 4; ++i) {
                lines.emplace_back(polyline({rings[ring][i], rings[ring][(i + 1) % 4]}));
                // The first ring has none below it. Two rings give 8 + 4 = 12 lines, and four give
                // 16 + 12 = 28.
                if (ring > 0) lines.emplace_back(polyline({rings[ring - 1][i], rings[ring][i]}));
            }
        std::vector<NetworkCurve> curves;
        for (const auto& line : lines) curves.push_back({line.get()});
        std::vector<NetworkEdge> edges;
        MS_curve_network(curves, {}, nullptr, &edges);
        // Each line runs from one corner to the next, so it should come back as exactly one edge,
        // neither divided nor dropped.
        EXPECT_EQ(edges.size(), lines.size());
        EXPECT_TRUE(std::ranges::all_of(edges, &NetworkEdge::isJoint));
    }
}

/// From a rectangle to a slot that lies aside, with a collar at both: a face is hidden behind the line that leans over.
TEST(SolidNetworks, HaveAllWallsOfDuctsThatLeanOver) {
    // The slot is centred at (25, 12) above a rectangle centred at the origin, which makes the
    // lines between them lean.
    constexpr double kCollar = 15, kHigh = 70, kX = 25, kY = 12;
    std::vector<ZqOwned<zq_spline>> drawn;
    for (const double z : {-kCollar, 0.})
        drawn.emplace_back(polyline({{22, 16, z}, {-22, 16, z}, {-22, -16, z}, {22, -16, z}, {22, 16, z}}));
    // Straight sides of 50 and half circles of radius 30 make a slot that reaches 55 from its
    // centre along x and 30 along y.
    for (const double z : {kHigh, kHigh + kCollar})
        drawn.emplace_back(joined({polyline({{kX + 25, kY + 30, z}, {kX - 25, kY + 30, z}}),
                                   arc({kX - 25, kY + 30, z}, {kX - 55, kY, z}, {kX - 25, kY - 30, z}),
                                   polyline({{kX - 25, kY - 30, z}, {kX + 25, kY - 30, z}}),
                                   arc({kX + 25, kY - 30, z}, {kX + 55, kY, z}, {kX + 25, kY + 30, z})}));
    // Middles of the rectangle's sides, each with the offset from the slot's centre to the point
    // that its line leads to. The rectangle's corners get no lines.
    for (const auto& [x, y, outX, outY] :
         {std::array{22., 0., 55., 0.}, {0., 16., 0., 30.}, {-22., 0., -55., 0.}, {0., -16., 0., -30.}}) {
        const double topX = kX + outX, topY = kY + outY;
        drawn.emplace_back(polyline({{x, y, -kCollar}, {x, y, 0}}));
        drawn.emplace_back(polyline({{x, y, 0}, {topX, topY, kHigh}}));
        drawn.emplace_back(polyline({{topX, topY, kHigh}, {topX, topY, kHigh + kCollar}}));
    }
    std::vector<NetworkCurve> curves;
    for (const auto& curve : drawn) curves.push_back({curve.get()});
    int open = 0;
    std::vector<NetworkEdge> edges;
    MS_curve_network(curves, {}, nullptr, &edges, &open);
    EXPECT_EQ(open, 0);
    // Only edges that reach above 71 may lack a joint, which means the upper rim at 85 and the
    // lines leading up to it. The lower rim at -15 is not exempt.
    for (const NetworkEdge& edge : edges)
        EXPECT_TRUE(edge.isJoint || std::max(edge.from[2], edge.to[2]) > kHigh + 1) << edge.from[2];
}

/// Corners of a duct don't tell its walls where these turn on their way from a round end to a sharp one. Where lines between corners were taken
/// out, each wall goes on round the corner that has none now. A gutter has as many corners without lines, and stays open.
TEST(SolidNetworks, HaveAllWallsOfDuctsWithCollarsAndFlanges) {
    // The radius goes to the corners, not to the sides. The lean is an angle in radians that tilts
    // the ring about its y direction, and flat scales it along y. If it is round, its corners are
    // joined by arcs.
    struct Ring {
        double radius, z, lean = 0, flat = 1;
        bool isRound = false;
    };
    const struct {
        const char* name;
        int corners;
        std::vector<Ring> rings;
        std::set<std::pair<int, int>> missing;  // from which ring, and at which corner
    } ducts[] = {
        {"one of the collar", 4, {{40, 0}, {25, 70}, {25, 82}}, {{1, 0}}},
        {"two, one above the other", 4, {{40, 0}, {25, 70}, {25, 82}}, {{0, 1}, {1, 1}}},
        {"two of the collar, side by side", 4, {{40, 0}, {25, 70}, {25, 82}}, {{1, 0}, {1, 1}}},
        {"one between two collars that are as wide", 4, {{40, -12}, {40, 0}, {40, 70}, {40, 82}}, {{1, 0}}},
        {"one below a flange, as wide as its opening", 4, {{56, 0}, {56, 70}, {73, 70}}, {{0, 1}}},
        {"one below a flange that leans", 6, {{40, 0}, {25, 70, 0.3}, {39, 70, 0.3}}, {{0, 0}}},
        {"none, from a round collar to a wide one",
         4,
         {{60, -30, 0, 1, true}, {60, 0, 0, 1, true}, {71, 120, 0, 0.6}, {71, 145, 0, 0.6}},
         {}},
        {"none, from a small square up to a wide pipe",
         4,
         {{56, 0}, {28, 0}, {40, 110, 0, 1, true}, {52, 110, 0, 1, true}},
         {}},
        {"none, from a round flange to a triangular one",
         3,
         {{41, 0, 0, 1, true}, {30, 0, 0, 1, true}, {45, 60}, {91, 60}},
         {}},
        {"one of a round collar below a triangle",
         3,
         {{60, -8, 0, 1, true}, {60, 0, 0, 1, true}, {45, 140}, {71, 140}},
         {{0, 1}}},
        {"one of a triangular collar", 3, {{40, -28}, {40, 0}, {40, 100}}, {{0, 1}}},
        {"one above it", 3, {{40, -28}, {40, 0}, {40, 100}}, {{1, 1}}},
        {"none, with upright ones up to a circle", 3, {{45, 0}, {45, 100, 0, 1, true}}, {}}};
    for (const auto& [name, corners, rings, missing] : ducts) {
        SCOPED_TRACE(name);
        // Corners are numbered from half a step before the x axis, so side 0 faces along x: with
        // four corners and radius 40, corner 0 is at (28.28, -28.28). Fractions give points
        // between corners on the circle, which is only right for round rings.
        const auto at = [&](int ring, double corner) {
            const auto& [radius, z, lean, flat, isRound] = rings[ring];
            const double angle = 2 * M_PI * (corner - 0.5) / corners, x = radius * std::cos(angle);
            return Point(x * std::cos(lean), flat * radius * std::sin(angle), z + x * std::sin(lean));
        };
        const auto halfway = [&](int ring, int side) {
            const Point from = at(ring, side), to = at(ring, side + 1);
            return rings[ring].isRound ? at(ring, side + 0.5) : from + (to - from) / 2;
        };
        std::vector<ZqOwned<zq_spline>> drawn;
        std::vector<Point> middles;
        for (int ring = 0; ring < std::ssize(rings); ++ring)
            for (int i = 0; i < corners; ++i) {
                const Point from = at(ring, i), to = at(ring, i + 1);
                drawn.emplace_back(rings[ring].isRound ? arc(from, halfway(ring, i), to)
                                                       : polyline({from, to}));
                if (ring == 0) continue;
                // A line is named by the ring where it starts, hence ring - 1. Sides of rings are
                // drawn in any case.
                if (!missing.contains({ring - 1, i}))
                    drawn.emplace_back(polyline({at(ring - 1, i), at(ring, i)}));
                // Halfway up a wall, between the middles of its lower and upper side. From radius
                // 40 at 0 to radius 25 at 70, side 0 gives about (22.98, 0, 35). Walls beside a
                // missing line are noted as well, so their presence is tested too.
                const Point below = halfway(ring - 1, i);
                middles.push_back(below + (halfway(ring, i) - below) / 2);
            }
        std::vector<NetworkCurve> curves;
        for (const auto& curve : drawn) curves.push_back({curve.get()});
        int open = 0, idle = 0;
        const std::vector<NetworkFace> faces =
            MS_curve_network(curves, {}, nullptr, nullptr, &open, nullptr, &idle);
        EXPECT_EQ(open, 0);
        EXPECT_EQ(idle, 0);
        // Exactly one face has to pass within 0.1 of each middle. None means that a wall is
        // missing or has another shape, and two that it was made twice.
        for (const Point& middle : middles)
            EXPECT_EQ(std::ranges::count_if(faces,
                                            [&](const NetworkFace& face) {
                                                double uv[2];
                                                // This finds the parameters of the closest point,
                                                // which the next call needs to measure the distance,
                                                // so their order matters.
                                                zq_cls_pt_srf(face.surface.get(), middle.data(), uv);
                                                return zq_pt_to_srf_error(face.surface.get(), middle.data(),
                                                                          uv) < 0.1;
                                            }),
                      1)
                << middle[0] << " " << middle[1] << " " << middle[2];
    }

    // Three U-shaped sections, open above and at both ends, with long lines along the two rims and
    // the two lower corners.
    std::vector<ZqOwned<zq_spline>> gutter;
    for (const double y : {0., 50., 100.})
        gutter.emplace_back(polyline({{0, y, 30}, {0, y, 0}, {40, y, 0}, {40, y, 30}}));
    for (const auto& [x, z] : {std::pair{0., 30.}, {0., 0.}, {40., 0.}, {40., 30.}})
        gutter.emplace_back(polyline({{x, 0, z}, {x, 100, z}}));
    std::vector<NetworkCurve> curves;
    for (const auto& curve : gutter) curves.push_back({curve.get()});
    // The middle section divides both walls and the floor in two, which makes 3 * 2 faces. Any
    // face across the top or an end would be one too many.
    EXPECT_EQ(MS_curve_network(curves).size(), 6);
}

/// Walls turn by an eighth of a circle on their way up from the corners. Without two of the lines the upper flange lacks a part, and says so.
TEST(SolidNetworks, HaveBothFlangesOfDuctsFromSquareToRound) {
    // Corners are at 45 degrees and every quarter turn after that. Number 4 comes back to number
    // 0, which closes the squares below.
    const auto cornerAt = [](double radius, double z, int i) {
        const double angle = M_PI / 2 * (i + 0.5);
        return Point(radius * std::cos(angle), radius * std::sin(angle), z);
    };
    const auto square = [&](double radius, double z) {
        std::vector<Point> corners;
        for (int i = 0; i <= 4; ++i) corners.push_back(cornerAt(radius, z, i));
        return polyline(corners);
    };
    for (const bool isRound : {true, false}) {
        std::vector<ZqOwned<zq_spline>> drawn;
        for (const double radius : {73., 56.}) drawn.emplace_back(square(radius, 0));
        // The circles have no corners of their own; only the lines that end on them divide them
        // into quarters.
        for (const double radius : {25., 37.})
            drawn.emplace_back(isRound ? circle({0, 0, 70}, radius, {0, 0, 1}) : square(radius, 70));
        for (int i = 0; i < 4; ++i) {
            drawn.emplace_back(polyline({cornerAt(73, 0, i), cornerAt(56, 0, i)}));
            drawn.emplace_back(polyline({cornerAt(25, 70, i), cornerAt(37, 70, i)}));
            // The squares keep only the lines at corners 2 and 3, so two neighbouring corners of
            // the wall have none.
            if (isRound || i > 1) drawn.emplace_back(polyline({cornerAt(56, 0, i), cornerAt(25, 70, i)}));
        }
        std::vector<NetworkCurve> curves;
        for (const auto& curve : drawn) curves.push_back({curve.get()});
        int open = 0;
        const size_t faces = MS_curve_network(curves, {}, nullptr, nullptr, &open).size();
        // Lower flange, wall and upper flange have four faces each, 12 in all. With circles,
        // nothing may be open. With the two lines missing, either all 12 are found or at least one
        // open place has to be reported.
        EXPECT_TRUE(isRound ? faces == 12 && open == 0 : faces == 12 || open > 0) << faces << " " << open;
    }
}

}  // namespace
