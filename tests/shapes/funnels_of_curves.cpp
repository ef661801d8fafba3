// Networks between outlines one above the other, as people draw hoppers, ducts and funnels.
#include "nurbs/closest/closest.h"
#include "nurbs/transform.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

/// Walls of the upper part that stand upright go on into the neck below.
TEST(FunnelsOfCurves, HoppersHaveAllWallsAboveTheirNecks) {
    // A level rectangle, given by its limits in x and y and its height.
    struct Box {
        double left, right, front, back, z;
    };
    // Each neck shares the sides at x = 0 and, but for the second, y = 0 with the mouth, which
    // goes from 0 to 60. The second one shares x = 0 and x = 60 instead. Walls on shared sides are
    // upright above the neck as well as in it.
    for (const Box& neck : {Box{0, 50, 0, 50, 0}, {0, 60, 20, 55, 0}, {0, 30, 0, 40, 0}}) {
        Curves curves;
        std::vector<std::array<Point, 4>> rings;
        // Three rings from the top down: the mouth at 10, the neck at 0, and the neck once more at
        // -10. All name their corners in the same order, so corner i of one ring stands over
        // corner i of the next.
        for (const auto& [left, right, front, back, z] :
             {Box{0, 60, 0, 60, 10}, neck, {neck.left, neck.right, neck.front, neck.back, -10}})
            rings.push_back({{{left, front, z}, {right, front, z}, {right, back, z}, {left, back, z}}});
        for (size_t k = 0; k < rings.size(); ++k)
            for (int i = 0; i < 4; ++i) {
                curves.emplace_back(polyline({rings[k][i], rings[k][(i + 1) % 4]}));
                // The topmost ring has none before it. Each later one is tied to the ring above at
                // its four corners, which makes two storeys of walls.
                if (k > 0) curves.emplace_back(polyline({rings[k - 1][i], rings[k][i]}));
            }
        // Four walls in each of the two storeys make eight, and the flat outlines at the top and
        // the foot account for the other two.
        EXPECT_EQ(facesBetween(curves).size(), 10U) << neck.right << ' ' << neck.front;
    }
}

/// Small round corners bend sharply where lines meet them, but are no corners that would close an end.
TEST(FunnelsOfCurves, HoppersStayOpenBetweenLinesInTheirCorners) {
    constexpr double kHeight = 100;
    // Both outlines have the same radius of 10, so the corners of the mouth are no wider than
    // those of the neck although its sides are twice as long.
    const Outline mouth{100, 100, 10}, neck{50, 50, 10};
    Curves curves;
    curves.push_back(mouth.wholeRing(0, kHeight));
    curves.push_back(neck.wholeRing(0, 0));
    // The lines stand in the middle of the round corners, at half of each quarter turn, and not
    // where arcs and sides meet.
    for (int corner = 0; corner < 4; ++corner)
        curves.emplace_back(polyline({neck.at(corner, 0.5, 0, 0), mouth.at(corner, 0.5, 0, kHeight)}));
    // One wall between each pair of neighbouring lines, and no faces across the mouth or the neck.
    EXPECT_EQ(facesBetween(curves).size(), 4U);
}

/// From a neck at the foot to an outline above it, upright at both ends.
ZqOwned<zq_spline> risingLine(const Point& low, const Point& high) {
    ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    // The inner control points stand straight above and below the ends at half height. At t the
    // line has therefore gone t * t * (3 - 2 * t) of its way aside and t * (1.5 - 1.5 * t + t * t)
    // of its way up: at 0.3 these are 0.216 and 0.342, at 0.6 they are 0.648 and 0.576. Tests
    // below use both formulas to tell where a wall between such lines should be.
    const double middle = (low[2] + high[2]) / 2;
    const Point points[] = {low, {low[0], low[1], middle}, {high[0], high[1], middle}, high};
    for (int i = 0; i < 4; ++i) std::copy_n(points[i].data(), 3, line->cv(i));
    return line;
}

/// From a round neck to a mouth with sharp corners, with lines to these or to the middles between them.
Curves funnel(std::vector<Point> mouth, double height, bool atCorners) {
    constexpr double kNeck = 10;
    Curves curves;
    // The mouth is passed by value, so its heights can be set here and a closing point added below
    // without changing the caller's list.
    for (Point& corner : mouth) corner[2] = height;
    for (size_t i = 0; i < mouth.size(); ++i) {
        // Without atCorners the line leads to the middle of the side behind this corner, so there
        // are as many lines either way.
        const Point &corner = mouth[i], &next = mouth[(i + 1) % mouth.size()],
                    high = atCorners ? corner : corner + (next - corner) / 2;
        // Shrinks the upper end onto the neck in the same direction seen from above: (50, 50) is
        // 70.7 away from the axis, so it is scaled by 0.141 to (7.07, 7.07). An upper end on the
        // axis itself has no direction and would divide by zero.
        const double share = kNeck / std::hypot(high[0], high[1]);
        curves.push_back(risingLine({share * high[0], share * high[1], 0}, high));
    }
    // Closes the outline only after the loop, which would otherwise meet the first corner twice.
    // The lines come first in the result, then the mouth, then the neck; tests that replace lines
    // or pick a first curve by its index rely on that order.
    mouth.push_back(mouth[0]);
    curves.emplace_back(polyline(mouth));
    curves.emplace_back(circle({0, 0, 0}, kNeck, {0, 0, 1}));
    return curves;
}

/// Whichever curve is picked first, there is a wall behind each side of the mouth, and a lid on it.
TEST(FunnelsOfCurves, FunnelsHaveAllWallsBetweenTheirCorners) {
    const std::vector<Point> mouths[] = {{{60, 0, 0}, {-30, 52, 0}, {-30, -52, 0}},
                                         {{50, 50, 0}, {-50, 50, 0}, {-50, -50, 0}, {50, -50, 0}},
                                         {{100, 30, 0}, {-100, 30, 0}, {-100, -30, 0}, {100, -30, 0}}};
    for (const std::vector<Point>& mouth : mouths)
        for (const double height : {20., 40.}) {
            Curves curves = funnel(mouth, height, true);
            // The list is rotated by one at the end of each pass, so each curve is the first one
            // once and the order is back where it began after the last.
            for (size_t first = 0; first < curves.size(); ++first) {
                SCOPED_TRACE(::testing::Message()
                             << mouth.size() << " corners, height " << height << ", " << first);
                size_t walls = 0, lids = 0;
                for (const NetworkFace& face : facesBetween(curves)) {
                    EXPECT_FALSE(face.foldsBack || face.hasKink);
                    const zq_surface& s = *face.surface;
                    // The height in the middle of a face tells what it is. Lids lie at the height
                    // of the mouth, so above 39.96 for a height of 40, and what is lower counts as
                    // a wall.
                    const double middle =
                        nurbs::pointAt(s, (s.u.start() + s.u.end()) / 2, (s.v.start() + s.v.end()) / 2)[2];
                    if (middle > 0.999 * height) {
                        ++lids;
                        continue;
                    }
                    ++walls;
                    // Allows heights from 0.2 to 0.8 of the whole, which is 4 to 16 for a funnel
                    // 20 high.
                    EXPECT_NEAR(middle, height / 2, 0.3 * height);  // neither hollow nor bulging
                }
                // One wall for each side of the mouth. Lids are only asked to be there, as the
                // flat part may consist of several faces.
                EXPECT_EQ(walls, mouth.size());
                EXPECT_GT(lids, 0);
                std::ranges::rotate(curves, curves.begin() + 1);
            }
        }
}

/// Nothing meets a wall but the folds beside it.
TEST(FunnelsOfCurves, TallFunnelsAreRuledBetweenStraightLines) {
    constexpr double kHeight = 80;
    constexpr int kSteps = 8;
    Curves curves = funnel({{100, 30, 0}, {-100, 30, 0}, {-100, -30, 0}, {100, -30, 0}}, kHeight, true);
    // Keeps the ends of the four lines, as the lines themselves are replaced. The loop relies on
    // funnel putting them first.
    std::vector<std::array<Point, 2>> lines;
    for (int i = 0; i < 4; ++i) {
        const zq_spline& line = *curves[i];
        lines.push_back({nurbs::pointAt(line, line.start()), nurbs::pointAt(line, line.end())});
        // Puts a straight line in place of the one that leaves upright, between the same ends and
        // at the same index.
        curves[i].reset(polyline({lines[i][0], lines[i][1]}));
    }
    const std::vector<NetworkFace> faces = facesBetween(curves);
    // Built once for each face, as all 28 places below are looked for on each of them. They are
    // made from pointers to the surfaces, which faces has to keep alive meanwhile.
    std::vector<nurbs::SurfaceSearch> searches;
    for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
    for (int i = 0; i < 4; ++i) {
        const auto& [low, high] = lines[i];
        const auto& [nextLow, nextHigh] = lines[(i + 1) % 4];
        // The remainder takes the short way round where angles jump from 180 to -180 degrees: from
        // the corner at 163.3 to the one at -163.3 the plain difference is -326.6, and the turn
        // becomes 33.4.
        const double angle = std::atan2(low[1], low[0]),
                     turn = std::remainder(std::atan2(nextLow[1], nextLow[0]) - angle, 2 * M_PI);
        for (int j = 1; j < kSteps; ++j) {
            // Leaves out 0 and 1, where the lines themselves stand. The same share goes round the
            // neck by angle, along the side of the mouth by length, and up the straight connection
            // between the two, so at 0.5 the place is 40 high.
            const double share = double(j) / kSteps;
            const Point neck(10 * std::cos(angle + share * turn), 10 * std::sin(angle + share * turn), 0),
                mouth = high + share * (nextHigh - high), place = neck + share * (mouth - neck);
            // The best distance so far is passed as the limit of the next search, so only a nearer
            // face replaces it. After the loop this is the distance to the nearest face of all, or
            // still infinite if none was found.
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            EXPECT_LT(least, 0.01) << i << ' ' << share;
        }
    }
}

/// Nothing is drawn at the corners of the mouth: there the fold beside the lid fades out.
TEST(FunnelsOfCurves, FunnelsHaveFlatLidsBetweenFewLines) {
    // Six curves: four lines to the middles of the sides, then the mouth, then the neck. Steps of
    // two put the first line, the third line and the mouth in front, one after the other.
    Curves curves = funnel({{50, 50, 0}, {-50, 50, 0}, {-50, -50, 0}, {50, -50, 0}}, 40, false);
    for (size_t first = 0; first < curves.size(); first += 2) {
        int lids = 0;
        for (const NetworkFace& face : facesBetween(curves)) {
            EXPECT_FALSE(face.foldsBack || face.hasKink) << first;
            // The lid is told from the walls by its four sides alone, so exactly one face may have
            // that many.
            if (face.sides != 4) continue;
            ++lids;
            // The check takes a list of faces, so the lid goes into one of its own. It gets a copy
            // of the surface, as the original still belongs to the face in the loop.
            std::vector<NetworkFace> lid(1);
            lid[0].surface.reset(zq_srf_copy(face.surface.get()));
            checkAll(lid, [&](const Point& p) { EXPECT_NEAR(p[2], 40, 1e-6) << first; });
        }
        EXPECT_EQ(lids, 1) << first;
        std::ranges::rotate(curves, curves.begin() + 2);
    }
}

/// However steep it is, and though its long sides lean more than the short ones.
TEST(FunnelsOfCurves, FunnelsHaveWallsRoundTheCornersBetweenTheirLines) {
    // The lines at the short sides go 30 - 10 = 20 inwards, those at the long sides only 20 - 10 =
    // 10, all over the same height. No line leads to a corner of the rectangle.
    constexpr double kWide = 30, kDeep = 20, kNeck = 10;
    for (const double height : {10., 18., 25., 40., 60.}) {
        Curves curves;
        curves.emplace_back(polyline({{kWide, -kDeep, 0},
                                      {kWide, kDeep, 0},
                                      {-kWide, kDeep, 0},
                                      {-kWide, -kDeep, 0},
                                      {kWide, -kDeep, 0}}));
        curves.emplace_back(circle({0, 0, height}, kNeck, {0, 0, 1}));
        // Each direction has one coordinate of 1 or -1 and one of 0, so scaling it gives the
        // middle of a side as well as the place on the neck facing it.
        for (const Point& out : {Point(1, 0, 0), Point(0, 1, 0), Point(-1, 0, 0), Point(0, -1, 0)})
            curves.emplace_back(
                polyline({{kWide * out[0], kDeep * out[1], 0}, {kNeck * out[0], kNeck * out[1], height}}));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink) << height;
        // Both outlines and all four lines have to lie on some face. Each is tried at one place,
        // 0.4 along its range of parameters, which for the lines is clear of both outlines.
        for (const auto& curve : curves) {
            double least = HUGE_VAL;
            const Point place = nurbs::pointAt(*curve, std::lerp(curve->start(), curve->end(), 0.4));
            for (const NetworkFace& face : faces)
                if (nurbs::SurfacePoint found;
                    nurbs::SurfaceSearch(face.surface.get()).closest(place.data(), found, least))
                    least = found.distance;
            EXPECT_LT(least, 0.01) << height;
        }
    }
}

/// As far out as it reaches in a direction.
Point furthestOf(const std::vector<Point>& outline, double angle) {
    // Compares how far the points reach along the direction, so height plays no part. Of equal
    // ones the first in the list wins: for the square and an angle of 0 these are (50, 50) and
    // (50, -50), both reaching 50. The outline mustn't be empty, as the result is read without a
    // check.
    return *std::ranges::max_element(
        outline, {}, [=](const Point& its) { return its[0] * std::cos(angle) + its[1] * std::sin(angle); });
}

/// Round a corner without a line it is a cone, as sheet metal would be, and what lies between two of them is flat.
TEST(FunnelsOfCurves, FunnelsAreSmoothRoundCornersWithoutLines) {
    constexpr double kHeight = 40;
    const std::vector<Point> square{{50, 50, 0}, {-50, 50, 0}, {-50, -50, 0}, {50, -50, 0}},
        wide{{100, 30, 0}, {-100, 30, 0}, {-100, -30, 0}, {100, -30, 0}},
        triangle{{60, 0, 0}, {-30, 52, 0}, {-30, -52, 0}};
    // The small square stands on its corners, which therefore lie below the middles of the large
    // square's sides. The octagon's corners are at 22.5, 67.5 degrees and so on, so it has sides
    // there instead.
    std::vector<Point> turned{{20, 0, 0}, {0, 20, 0}, {-20, 0, 0}, {0, -20, 0}}, octagon, ring;
    for (int k = 0; k < 8; ++k)
        octagon.emplace_back(20 * std::cos((k + 0.5) * M_PI / 4), 20 * std::sin((k + 0.5) * M_PI / 4), 0);
    // A point every tenth of a degree, only for asking which place of the neck reaches furthest.
    // The neck drawn in this case is a true circle.
    for (int k = 0; k < 3600; ++k)
        ring.emplace_back(10 * std::cos(k * M_PI / 1800), 10 * std::sin(k * M_PI / 1800), 0);
    struct Case {
        const char* what;
        // References rather than copies, since the address of the neck tells further below whether
        // it is the ring.
        const std::vector<Point>&mouth, &neck;
    };
    for (const auto& [what, mouth, neck] :
         {Case{"square to ring", square, ring}, Case{"wide to ring", wide, ring},
          Case{"triangle to ring", triangle, ring}, Case{"square to a turned one", square, turned},
          Case{"square to octagon", square, octagon}, Case{"octagon to ring", octagon, ring}})
        for (const bool isUpright : {false, true}) {
            SCOPED_TRACE(::testing::Message() << what << (isUpright ? ", upright" : ""));
            Curves curves;
            std::vector<Point> high = mouth, low = neck;
            for (Point& its : high) its[2] = kHeight;
            for (size_t i = 0; i < high.size(); ++i) {
                const Point middle = high[i] + (high[(i + 1) % high.size()] - high[i]) / 2;
                const double angle = std::atan2(middle[1], middle[0]);
                // Looking a hair to either side of the direction finds both ends of a neck side
                // that faces it, and the foot goes between them: for the octagon at 90 degrees
                // these are the corners at 67.5 and 112.5, and the foot is (0, 18.48). Where a
                // corner faces the direction both are the same point, and so is the foot.
                const Point from = furthestOf(low, angle - 1e-9), other = furthestOf(low, angle + 1e-9),
                            foot = from + (other - from) / 2;
                curves.push_back(isUpright ? risingLine(foot, middle)
                                           : ZqOwned<zq_spline>(polyline({foot, middle})));
            }
            // Closed only now, since the loop above takes each point as a corner of its own. For
            // furthestOf the repeated point makes no difference.
            high.push_back(high[0]), low.push_back(low[0]);
            curves.emplace_back(polyline(high));
            // Told by address, not by content. The 3600 points would pass for a polygon, so a
            // circle is drawn in their place.
            curves.emplace_back(&neck == &ring ? circle({0, 0, 0}, 10, {0, 0, 1}) : polyline(low));
            std::vector<NetworkEdge> edges;
            const std::vector<NetworkFace> faces = facesBetween(curves, edges);
            for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink);
            // Where two walls join without a declared crease, they may only differ by less than
            // kAngle.
            for (const NetworkEdge& edge : edges)
                EXPECT_TRUE(!edge.isJoint || edge.isCrease || edge.left.angle < kAngle);
            for (int k = 0; k < 24; ++k)
                for (const double t : {0.3, 0.6}) {
                    // The shift by 0.4 gives 6, 21, 36 degrees and so on, and never a multiple of
                    // 45, where a side of the squares or the octagon faces the direction and the
                    // furthest point jumps from one end to the other. The shares are those of
                    // risingLine if the lines are upright at their ends, and plain ones if they
                    // are straight.
                    const double angle = (k + 0.4) * M_PI / 12, share = isUpright ? t * t * (3 - 2 * t) : t,
                                 risen = isUpright ? t * (1.5 - 1.5 * t + t * t) : t;
                    // The places that reach furthest in one direction are where both outlines run
                    // alike, so the straight connection between them lies on the cone round the
                    // corner, or on a flat part beside it.
                    const Point from = furthestOf(low, angle), to = furthestOf(high, angle);
                    const Point place(std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share),
                                      risen * kHeight);
                    EXPECT_LT(distanceTo(faces, place), 0.01) << angle << ' ' << t;
                }
        }
}

/// Where a side of a duct stands upright, its line runs straight through both rings. All the rest stays what sheet metal would be, whether it
/// folds at the collars or runs on into them.
TEST(FunnelsOfCurves, DuctsBetweenCollarsAreConesRoundTheirCorners) {
    constexpr double kNeck = 20, kHeight = 60, kCollar = 15;
    // With a radius as large as its half width and depth the neck is a circle. As an outline it
    // can be asked for places by corner and quarter, just like the mouth.
    const Outline mouth{50, 35, 15}, neck{kNeck, kNeck, kNeck};
    const qxLinear::Vector up(0, 0, kCollar);
    struct Case {
        qxLinear::Vector aside;  ///< of the neck
        // Whether the lines between the rings leave them upright and so go on smoothly into the
        // collars, or are straight and fold there.
        bool runsOn;
    };
    for (const auto& [aside, runsOn] :
         {Case{{0, 0, 0}, false}, {{30, 0, 0}, false}, {{30, 15, 0}, false}, {{30, 0, 0}, true}}) {
        SCOPED_TRACE(::testing::Message() << aside[0] << ' ' << aside[1] << ' ' << runsOn);
        Curves curves;
        // A collar at each end: the neck is drawn at -15 and 0, the mouth at 60 and 75.
        for (const double z : {-kCollar, 0.})
            curves.emplace_back(circle({aside[0], aside[1], z}, kNeck, {0, 0, 1}));
        for (const double z : {kHeight, kHeight + kCollar}) curves.push_back(mouth.wholeRing(0, z));
        for (const Point& high :
             {Point(50, 0, kHeight), {0, 35, kHeight}, {-50, 0, kHeight}, {0, -35, kHeight}}) {
            qxLinear::Vector out(high[0], high[1], 0);
            out.normalize();
            // The foot lies on the neck in the direction of the mouth's side. With the neck 30
            // aside, the side at x = 50 gets its foot at 30 + 20 = 50 as well, so that line stands
            // upright while the one opposite goes from 10 to -50.
            const Point low = Point(0, 0, 0) + aside + kNeck * out;
            // Each line is drawn in three pieces that end on the rings, first through the lower
            // collar, then between the outlines, then through the upper collar.
            curves.emplace_back(polyline({low - up, low}));
            curves.push_back(runsOn ? risingLine(low, high) : ZqOwned<zq_spline>(polyline({low, high})));
            curves.emplace_back(polyline({high, high + up}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (int corner = 0; corner < 4; ++corner)
            for (const double quarters : {0.2, 0.5, 0.8})
                for (const double t : {0.3, 0.6}) {
                    // The same part of the same quarter turn on both outlines is where they run
                    // alike. Both places are taken at height 0, and the height is worked out
                    // separately from risen.
                    const Point from = neck.at(corner, quarters, 0, 0) + aside,
                                to = mouth.at(corner, quarters, 0, 0);
                    // With lines that run on into the collars the walls have to follow risingLine:
                    // at 0.3 they are 0.216 of the way aside and 0.342 of the way up. Otherwise
                    // they are straight.
                    const double share = runsOn ? t * t * (3 - 2 * t) : t,
                                 risen = runsOn ? t * (1.5 - 1.5 * t + t * t) : t;
                    const Point place(std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share),
                                      risen * kHeight);
                    EXPECT_LT(distanceTo(faces, place), 0.01) << corner << ' ' << quarters << ' ' << t;
                }
    }
}

/// Lines at all corners may run straight through into a collar: the walls between them still fold there.
TEST(FunnelsOfCurves, DuctsFoldAtCollarsBetweenUprightLines) {
    constexpr double kHeight = 80, kCollar = 28;
    const struct {
        const char* name;
        double lowRadius, highRadius;
        double lean;  ///< of the corner lines, as a way outwards
    } ducts[] = {{"sharp above", 30, 0, 0}, {"sharp below", 0, 5, 0}, {"hardly leaning", 15, 5, 0.1}};
    for (const auto& [name, lowRadius, highRadius, lean] : ducts) {
        SCOPED_TRACE(name);
        // The middle of a round corner lies 0.293 times its radius inside the sharp one, in x and
        // in y. The lower outline is sized to make up for that: for a radius of 30 below and none
        // above it is 40 + 8.79 = 48.79, which puts its corner middles at 40, right under the
        // upper corners. Only lean moves them outwards.
        const double bare = 1 - std::sqrt(0.5), half = 40 + bare * (lowRadius - highRadius) + lean;
        const Outline low{half, half, lowRadius}, high{40, 40, highRadius};
        Curves curves;
        // An outline without a radius is drawn as a closed polyline through its corners, with the
        // first one repeated.
        const auto addRing = [&](const Outline& its, double z) {
            if (its.radius > 0)
                curves.push_back(its.wholeRing(0, z));
            else
                curves.emplace_back(polyline({its.at(0, 0, 0, z), its.at(1, 0, 0, z), its.at(2, 0, 0, z),
                                              its.at(3, 0, 0, z), its.at(0, 0, 0, z)}));
        };
        // The collar has the same outline as the top of the duct, so its walls stand upright while
        // the sides below it may lean.
        addRing(low, 0), addRing(high, kHeight), addRing(high, kHeight + kCollar);
        for (int corner = 0; corner < 4; ++corner) {
            const Point top = high.at(corner, 0.5, 0, kHeight);
            curves.emplace_back(polyline({low.at(corner, 0.5, 0, 0), top}));
            curves.emplace_back(polyline({top, high.at(corner, 0.5, 0, kHeight + kCollar)}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // The middle of the side at y = 0 has to be straight right up to the collar. In the first
        // duct it goes from 48.79 to 40, so at 0.3 it is to be at 46.15 and 24 high. A wall that
        // bent to meet the collar smoothly would miss this.
        for (const double share : {0.3, 0.7})
            EXPECT_LT(distanceTo(faces, {std::lerp(half, 40, share), 0, share * kHeight}), 0.01) << share;
    }
}

/// A pillar whose sides bow more and more goes on smoothly from ring to ring, though it begins as a duct's collar does.
TEST(FunnelsOfCurves, PillarsDontFoldWhereTheirSidesBeginToBow) {
    constexpr double kHalf = 40, kStep = 40;
    // How far the sides of each ring stand out in the middle. The two lowest rings are plain
    // squares, so the first storey is flat and the bow begins at the second ring.
    const double bows[] = {0, 0, 3, 5};
    // Goes round from (40, -40) over (40, 40) and (-40, 40) to (-40, -40). The index wraps, so
    // side 3 ends where side 0 begins.
    const auto corner = [](int k, double z) {
        return Point(k % 4 < 2 ? kHalf : -kHalf, k % 4 == 1 || k % 4 == 2 ? kHalf : -kHalf, z);
    };
    Curves curves;
    for (int side = 0; side < 4; ++side) {
        for (int ring = 0; ring < 4; ++ring) {
            const double z = ring * kStep;
            const Point from = corner(side, z), to = corner(side + 1, z), middle = from + 0.5 * (to - from);
            // The middle of a side is 40 from the axis, so scaling it by 1 + 3 / 40 puts it at 43.
            // Only x and y are scaled, as the ring has to stay level.
            const double out = 1 + bows[ring] / kHalf;
            if (bows[ring] > 0)
                curves.emplace_back(arc(from, {out * middle[0], out * middle[1], z}, to));
            else
                curves.emplace_back(polyline({from, to}));
        }
        // One line for the whole height of 120, which crosses all four rings at their corners.
        curves.emplace_back(polyline({corner(side, 0), corner(side, 3 * kStep)}));
    }
    std::vector<NetworkEdge> edges;
    // Only the edges are looked at here, so the faces returned are dropped.
    facesBetween(curves, edges);
    int rings = 0;
    for (const NetworkEdge& edge : edges) {
        // Keeps those edges that have both ends within 1 of the second ring's height. Pieces of
        // the corner lines also touch it, but their other end is a storey away.
        if (std::abs(edge.from[2] - kStep) > 1 || std::abs(edge.to[2] - kStep) > 1) continue;
        ++rings;
        EXPECT_FALSE(edge.isCrease);
    }
    EXPECT_EQ(rings, 4);
}

/// Places where both ovals run the same way lie beside each other, wherever lines stand. A collar has them all.
TEST(FunnelsOfCurves, DuctsBetweenOvalsAreNearlyConesBetweenFewLines) {
    struct Oval {
        double width, depth;
        // The angle is a parameter and not the direction seen from the middle, unless width and
        // depth are equal.
        Point at(double angle) const { return {width * std::cos(angle), depth * std::sin(angle), 0}; }
        Point facing(double angle) const {
            // Finds the place where the outline faces outwards in the given direction. With 20 by
            // 30 and 45 degrees the parameter is atan2(30, 20), so 56.3 degrees. Asking two ovals
            // for the same direction gives places where they run parallel.
            return at(std::atan2(depth * std::sin(angle), width * std::cos(angle)));
        }
    };
    const struct {
        const char* name;
        Oval low, high;
        qxLinear::Vector aside;
        double collar;           ///< 0 without
        std::vector<int> lines;  ///< thirds of a turn
    } ducts[] = {{"upright beside one of two lines", {20, 30}, {50, 50}, {-30, 40, 150}, 12, {0, 2}},
                 {"ovals across each other", {40, 25}, {20, 50}, {0, 0, 50}, 0, {0, 1, 2}}};
    for (const auto& [name, low, high, aside, collar, lines] : ducts) {
        SCOPED_TRACE(name);
        const qxLinear::Vector up(0, 0, collar);
        Curves curves;
        const auto add = [&](const Oval& its, const qxLinear::Vector& place) {
            // Stretches a unit circle into the oval and moves it to its place. The shift stands in
            // the last row.
            const double oval[4][4] = {
                {its.width, 0, 0, 0}, {0, its.depth, 0, 0}, {0, 0, 1, 0}, {place[0], place[1], place[2], 1}};
            zq_transform_4x4(curves.emplace_back(circle({0, 0, 0}, 1, {0, 0, 1})).get(), oval);
        };
        add(low, {}), add(high, aside);
        if (collar > 0) add(high, aside + up);
        for (int third = 0; third < 3; ++third) {
            const double angle = third * 2 * M_PI / 3;
            const auto on = [&](const Oval& its) {
                // Unlike facing, this gives the place that lies in the direction of the angle seen
                // from the middle: width and depth swap their parts, so that both coordinates come
                // out as width * depth times cosine and sine before scaling.
                return its.at(std::atan2(its.width * std::sin(angle), its.depth * std::cos(angle)));
            };
            const Point from = on(low), to = on(high) + aside;
            // Between the ovals only the listed thirds get a line, while the collar has one at
            // each of the three. A line in the collar may therefore end on an oval with nothing to
            // meet it from below.
            if (std::ranges::count(lines, third) > 0) curves.emplace_back(polyline({from, to}));
            if (collar > 0) curves.emplace_back(polyline({to, to + up}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (int quarter = 0; quarter < 4; ++quarter) {
            // In each of four directions the places that face it on both ovals are connected, and
            // the wall has to come within 0.3 of a point 0.7 of the way up.
            const Point from = low.facing(quarter * M_PI / 2), to = high.facing(quarter * M_PI / 2) + aside;
            EXPECT_LT(distanceTo(faces, from + 0.7 * (to - from)), 0.3) << quarter;
        }
    }
}

/// What lies between straight lines is straight as well, also up to an outline that leans.
TEST(FunnelsOfCurves, DuctsUpToTiltedOvalsDontBulge) {
    const struct {
        const char* name;
        std::array<double, 2> low, high;
        double tilt, height;
        int lines;
    } ducts[] = {{"leaning between two lines", {25, 25}, {45, 55}, 35, 130, 2},
                 {"leaning more, between four", {30, 25}, {50, 60}, 45, 90, 4}};
    for (const auto& [name, low, high, tilt, height, lines] : ducts) {
        SCOPED_TRACE(name);
        const double cosine = std::cos(tilt * M_PI / 180), sine = std::sin(tilt * M_PI / 180);
        // The second matrix turns the oval about the x axis before lifting it: its depth of 60 at
        // 45 degrees becomes 42.4 in y and 42.4 in z. Its width stays level.
        const double ovals[2][4][4] = {
            {{low[0], 0, 0, 0}, {0, low[1], 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}},
            {{high[0], 0, 0, 0}, {0, high[1] * cosine, high[1] * sine, 0}, {0, 0, 1, 0}, {0, 0, height, 1}}};
        Curves curves;
        for (const auto& oval : ovals)
            zq_transform_4x4(curves.emplace_back(circle({0, 0, 0}, 1, {0, 0, 1})).get(), oval);
        const auto lineAt = [&](double angle) {
            const double x = std::cos(angle), y = std::sin(angle);
            // Both ends belong to the same parameter, and the upper one is worked out as the
            // matrix above would place it. Lines drawn this way meet the ovals exactly.
            return std::array{Point(low[0] * x, low[1] * y, 0),
                              Point(high[0] * x, high[1] * cosine * y, height + high[1] * sine * y)};
        };
        for (int k = 0; k < lines; ++k) {
            const auto [from, to] = lineAt(2 * M_PI * k / lines);
            curves.emplace_back(polyline({from, to}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // Both run the same way there.
        const auto facing = [&](const std::array<double, 2>& its, double angle) {
            // Worked out in the plane of each oval, with its own width and depth, so the tilt
            // doesn't enter.
            return std::atan2(its[1] * std::sin(angle), its[0] * std::cos(angle));
        };
        for (int k = 0; k < 8; ++k) {
            const double angle = k * M_PI / 4;
            // The two ovals need different parameters to run alike, so lineAt is asked twice, once
            // for its lower and once for its upper end. Two lines stand only at 0 and 180 degrees,
            // so most of the eight places have none nearby.
            const Point from = lineAt(facing(low, angle))[0], to = lineAt(facing(high, angle))[1];
            EXPECT_LT(distanceTo(faces, from + 0.5 * (to - from)), 0.1) << k;
        }
    }
}

/// Lines at the corners and between them leave the mouth and the neck upright: what lies between two of them does so as well.
TEST(FunnelsOfCurves, FunnelsRiseAsTheirLinesDo) {
    constexpr double kHeight = 60;
    constexpr int kSteps = 8;
    for (const double radius : {0., 10.}) {
        const Outline mouth{50, 50, radius}, neck{20, 20, 20};
        Curves curves;
        curves.push_back(neck.wholeRing(0, 0));
        if (radius > 0)
            curves.push_back(mouth.wholeRing(0, kHeight));
        else
            curves.emplace_back(polyline({{50, 50, kHeight},
                                          {-50, 50, kHeight},
                                          {-50, -50, kHeight},
                                          {50, -50, kHeight},
                                          {50, 50, kHeight}}));
        for (int corner = 0; corner < 4; ++corner) {
            // Eight lines in all: one to the middle of each corner, and one to the middle of each
            // side, at 20 on the neck and 50 on the mouth.
            curves.push_back(risingLine(neck.at(corner, 0.5, 0, 0), mouth.at(corner, 0.5, 0, kHeight)));
            const double x = std::cos(corner * M_PI / 2), y = std::sin(corner * M_PI / 2);
            curves.push_back(risingLine({20 * x, 20 * y, 0}, {50 * x, 50 * y, kHeight}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // Length along the mouth from the middle of a side to the middle of a corner. A radius of
        // 10 leaves 40 of straight side and adds an eighth of a circle, 7.85, which makes 47.85;
        // without a radius it is 50.
        const double straight = 50 - radius, whole = straight + radius * M_PI / 4;
        for (int k = 1; k < kSteps; ++k) {
            // An equal share goes along the mouth by length and round the neck by angle, up to 45
            // degrees. At 7/8 the way is 41.87, which is 1.87 past the straight part and so a turn
            // of 0.187 within the corner. Without a radius there is no turn, and the division is
            // left out.
            const double share = double(k) / kSteps, way = share * whole, angle = share * M_PI / 4,
                         turn = radius > 0 ? std::max(0., way - straight) / radius : 0;
            // On the straight part the turn is 0 and x stays at 50 while y grows. Behind it y
            // stops growing by way and both follow the arc.
            const Point from(20 * std::cos(angle), 20 * std::sin(angle), 0),
                to(straight + radius * std::cos(turn), std::min(way, straight) + radius * std::sin(turn), 0);
            for (const double t : {0.3, 0.6}) {
                // Share of the way aside as in risingLine, and the height beside it follows the
                // same line.
                const double gone = t * t * (3 - 2 * t);
                const Point place(std::lerp(from[0], to[0], gone), std::lerp(from[1], to[1], gone),
                                  t * (1.5 - 1.5 * t + t * t) * kHeight);
                EXPECT_LT(distanceTo(faces, place), 0.03) << radius << ' ' << share << ' ' << t;
            }
        }
    }
}

/// From an outline to a round neck, with lines on the diagonals that leave both upright.
TEST(FunnelsOfCurves, FunnelsAreSymmetric) {
    struct Funnel {
        Outline outline;
        double neck, height;
    };
    for (const auto& [outline, neck, height] : {Funnel{{60, 40, 10}, 10, 20}, {{50, 50, 20}, 20, 80}}) {
        // The outline goes in as several curves here and not as one ring.
        Curves curves = outline.ring(0, height);
        curves.emplace_back(circle({0, 0, 0}, neck, {0, 0, 1}));
        for (int corner = 0; corner < 4; ++corner) {
            // The neck is described as an outline with equal half sizes and radius only to find
            // its place at the middle of the same quarter.
            const Point high = outline.at(corner, 0.5, 0, height),
                        low = Outline{neck, neck, neck}.at(corner, 0.5, 0, 0);
            curves.push_back(risingLine(low, high));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        std::vector<nurbs::SurfaceSearch> searches;
        for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
        double most = 0;
        checkAll(faces, [&](const Point& p) {
            // Mirrors each place of the surface across the plane y = 0. The mirrored place has to
            // lie on some face again, and the largest miss over all places is what counts.
            const double mirrored[] = {p[0], -p[1], p[2]};
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(mirrored, found, least)) least = found.distance;
            most = std::max(most, least);
        });
        EXPECT_LT(most, 0.01) << outline.depth;
    }
}

/// Nothing is drawn at their corners, and each line may be the one that tells how walls fold there.
TEST(FunnelsOfCurves, LeaningFunnelsFoldAlikeWhicheverWayTheirLinesRun) {
    constexpr double kLean = M_PI / 12;
    // Leans the outline by 15 degrees about the y axis: x = 30 becomes 28.98 at a height of 52.24,
    // and x = -30 becomes -28.98 at 67.76.
    const auto high = [](double x, double y) {
        return Point(x * std::cos(kLean), y, 60 - x * std::sin(kLean));
    };
    std::vector<NetworkFace> faces[2];
    for (const bool isDownwards : {false, true}) {
        Curves curves;
        curves.emplace_back(polyline({{60, 40, 0}, {-60, 40, 0}, {-60, -40, 0}, {60, -40, 0}, {60, 40, 0}}));
        curves.emplace_back(
            polyline({high(30, 20), high(-30, 20), high(-30, -20), high(30, -20), high(30, 20)}));
        for (const auto& [x, y] : {std::pair(1, 0), {0, 1}, {-1, 0}, {0, -1}}) {
            const Point foot(60 * x, 40 * y, 0), top = high(30 * x, 20 * y);
            // Swapping the ends gives the same curve run backwards, as the inner control points
            // stand at half height both times. So both sets of curves have the same shape and
            // differ only in their directions.
            curves.push_back(isDownwards ? risingLine(top, foot) : risingLine(foot, top));
        }
        faces[isDownwards] = facesBetween(curves);
    }
    double most = 0;
    // The first network is measured against the second one, place by place, and the largest
    // distance decides.
    checkAll(faces[0], [&](const Point& p) { most = std::max(most, distanceTo(faces[1], p)); });
    EXPECT_LT(most, 0.01);
}

/// Where it leans by more than it is high, walls beside each other show their corners from unlike sides.
TEST(FunnelsOfCurves, SlantedPipesHaveEachWallOnce) {
    constexpr double kLow = 60, kHigh = 50;
    for (const int count : {3, 4})
        for (const auto& [aside, height] : {std::pair(60., 30.), {60., 60.}, {100., 30.}}) {
            // The sizes go from as far aside as high, 60 and 60, to more than three times as far,
            // 100 and 30. Turning the lines by 0.3 keeps them off the plane in which the pipe
            // slants.
            SCOPED_TRACE(::testing::Message() << count << " lines, " << aside << " aside, " << height);
            Curves curves;
            curves.emplace_back(circle({0, 0, 0}, kLow, {0, 0, 1}));
            curves.emplace_back(circle({aside, 0, height}, kHigh, {0, 0, 1}));
            for (int k = 0; k < count; ++k) {
                const double angle = 0.3 + 2 * M_PI * k / count, x = std::cos(angle), y = std::sin(angle);
                curves.emplace_back(
                    polyline({{kLow * x, kLow * y, 0}, {aside + kHigh * x, kHigh * y, height}}));
            }
            std::vector<NetworkCurve> all;
            for (const auto& curve : curves) all.push_back({curve.get()});
            std::vector<NetworkEdge> edges;
            MS_curve_network(all, {}, nullptr, &edges);
            // The two circles were put in first and have the indices 0 and 1, so greater ones are
            // lines. Edges on a line have to be joints and edges on a circle mustn't be, which
            // would fail if a wall were missing or made twice.
            for (const NetworkEdge& edge : edges) EXPECT_EQ(edge.isJoint, edge.curve > 1);
        }
}

/// Walls on both sides lean unlike, and lines tell nothing of the hood's corners.
TEST(FunnelsOfCurves, HoodsAsideOfTheirPipesAreConesRoundTheirCorners) {
    constexpr double kPipe = 30, kHeight = 60;
    // The pipe is a circle written as an outline. The hood has no radius, so its corners are
    // sharp.
    const Outline pipe{kPipe, kPipe, kPipe}, hood{70, 50, 0};
    for (const int lines : {2, 4})
        for (const qxLinear::Vector& aside :
             {qxLinear::Vector(0, -40, 0), qxLinear::Vector(60, -40, 0), qxLinear::Vector(90, 0, 0)}) {
            SCOPED_TRACE(::testing::Message() << lines << " lines, " << aside[0] << ' ' << aside[1]);
            Curves curves;
            curves.emplace_back(circle({0, 0, 0}, kPipe, {0, 0, 1}));
            // The hood is drawn as four separate sides rather than as one closed curve.
            for (int corner = 0; corner < 4; ++corner)
                curves.emplace_back(polyline({hood.at(corner, 0, 0, kHeight) + aside,
                                              hood.at((corner + 1) % 4, 0, 0, kHeight) + aside}));
            // Ordered so that two lines are those at the long sides, one opposite the other, and
            // four add the short sides. Only the upper ends are moved aside with the hood.
            const std::pair<Point, Point> ends[] = {{{0, kPipe, 0}, {0, 50, kHeight}},
                                                    {{0, -kPipe, 0}, {0, -50, kHeight}},
                                                    {{kPipe, 0, 0}, {70, 0, kHeight}},
                                                    {{-kPipe, 0, 0}, {-70, 0, kHeight}}};
            for (int i = 0; i < lines; ++i)
                curves.emplace_back(polyline({ends[i].first, ends[i].second + aside}));
            const std::vector<NetworkFace> faces = facesBetween(curves);
            for (int corner = 0; corner < 4; ++corner)
                for (const double quarters : {0.2, 0.5, 0.8}) {
                    // Three places in one quarter of the pipe lead to the same sharp corner of the
                    // hood. Together they span a cone with its tip there, and halfway up the wall
                    // has to lie on it.
                    const Point from = pipe.at(corner, quarters, 0, 0),
                                to = hood.at(corner, quarters, 0, kHeight) + aside;
                    EXPECT_LT(distanceTo(faces, from + (to - from) / 2), 0.01) << corner << ' ' << quarters;
                }
        }
}

/// Lines between places that both outlines pass the same way hardly bow, and there are no kinks beside them.
TEST(FunnelsOfCurves, TiltedHoodsAreNearlyConesRoundTheirCorners) {
    constexpr double kPipe = 30, kHeight = 90, kHalf = 0.5, kBow = 0.5;
    const Outline pipe{kPipe, kPipe, kPipe};
    struct Case {
        double degrees, radius;
        // With a share of 0.5 a line ends in the middle of the side. The other shares put it
        // nearer to one of the corners.
        std::vector<std::pair<int, double>> lines;  ///< behind these corners, at such a share of the side
    };
    for (const auto& [degrees, radius, lines] :
         {Case{10, 0, {{0, 0.5}, {1, 0.5}, {2, 0.5}, {3, 0.5}}}, Case{25, 0, {{0, 0.3}, {2, 0.6}}},
          Case{25, 0, {{0, 0.5}, {1, 0.2}, {3, 0.7}}}, Case{25, 12, {{0, 0.3}, {1, 0.6}}}}) {
        SCOPED_TRACE(::testing::Message()
                     << degrees << " degrees, radius " << radius << ", " << lines.size());
        const Outline hood{60, 40, radius};
        const double tilt = degrees * M_PI / 180;
        const auto tilted = [&](const Point& its) {
            // Turns the hood about the y axis and then moves it. At 25 degrees the side at x = 60
            // comes to 20 + 54.4 = 74.4 and rises to 90 + 25.4 = 115.4.
            return Point(20 + its[0] * std::cos(tilt), its[1], kHeight + its[0] * std::sin(tilt));
        };
        Curves curves;
        curves.emplace_back(circle({0, 0, 0}, kPipe, {0, 0, 1}));
        for (int corner = 0; corner < 4; ++corner) {
            // The side goes from the end of this corner to the beginning of the next. Without a
            // radius the two ends of a corner are one point, and no arc is drawn.
            const Point end = hood.at(corner, 1, 0, 0), next = hood.at((corner + 1) % 4, 0, 0, 0);
            if (radius > 0)
                curves.emplace_back(
                    arc(tilted(hood.at(corner, 0, 0, 0)), tilted(hood.at(corner, 0.5, 0, 0)), tilted(end)));
            curves.emplace_back(polyline({tilted(end), tilted(next)}));
        }
        for (const auto& [corner, share] : lines) {
            const Point end = hood.at(corner, 1, 0, 0), next = hood.at((corner + 1) % 4, 0, 0, 0);
            // The foot stands where this quarter of the pipe ends, whatever the share, so a line
            // to 0.2 or 0.7 of the side runs aslant across its wall.
            curves.emplace_back(polyline({pipe.at(corner, 1, 0, 0), tilted(end + share * (next - end))}));
        }
        std::vector<NetworkCurve> all;
        for (const auto& curve : curves) all.push_back({curve.get()});
        std::vector<NetworkEdge> edges;
        const std::vector<NetworkFace> faces =
            MS_curve_network(all, {.gap = 0.01, .mostSpans = 100}, nullptr, &edges);
        for (const NetworkEdge& edge : edges)
            if (edge.isJoint && !edge.isCrease) {
                // Joints that aren't meant as creases have to be smooth to a tenth of a degree,
                // although the hood leans.
                EXPECT_LT(edge.left.angle, 0.1 * M_PI / 180);
            }
        for (int corner = 0; corner < 4; ++corner)
            for (const double quarters : {0.2, 0.5, 0.8}) {
                const Point from = pipe.at(corner, quarters, 0, 0),
                            to = tilted(hood.at(corner, quarters, 0, 0));
                EXPECT_LT(distanceTo(faces, from + kHalf * (to - from)), kBow) << corner << ' ' << quarters;
            }
    }
}

/// Walls go over evenly from one outline to the other, also where a fold fades out between a sharp corner and a round one.
TEST(FunnelsOfCurves, IntakesFollowTheirLinesFromASharpOutlineToARoundOne) {
    struct Case {
        const char* name;
        Outline low, high;
        double height;
        qxLinear::Vector aside;
        // Which lines are drawn: to the corners, to the middles of the sides, or both; and whether
        // they are arcs or lines upright at both ends.
        bool atCorners, atMiddles, areArcs;
    };
    for (const auto& [name, low, high, height, aside, atCorners, atMiddles, areArcs] :
         {Case{"small radius", {50, 60, 8}, {40, 40, 0}, 150, {80, 0, 0}, true, false, false},
          {"tiny radius", {35, 45, 0}, {65, 60, 1}, 110, {70, 60, 0}, true, true, false},
          {"sharp turn beside the fold", {35, 45, 0}, {65, 60, 5}, 110, {70, 60, 0}, true, true, false},
          {"folds that lean as mitres do", {56, 68, 0}, {37, 37, 15}, 200, {60, 0, 0}, true, false, false},
          {"unlike lines", {60, 69, 2}, {30, 30, 0}, 150, {40, 20, 0}, true, true, true},
          {"corners above each other", {50, 50, 10}, {40, 40, 0}, 150, {0, 0, 0}, false, true, false},
          {"the same with arcs", {50, 50, 10}, {40, 40, 0}, 150, {0, 0, 0}, false, true, true}}) {
        SCOPED_TRACE(name);
        const auto halfUp = [&](const Point& from, const Point& to) {
            const double wide = std::hypot(to[0] - from[0], to[1] - from[1]),
                         radius = (wide * wide + height * height) / (2 * wide),
                         share = areArcs ? (radius - std::sqrt(radius * radius - height * height / 4)) / wide
                                         : 0.5;
            return Point(std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share), height / 2);
        };
        const auto onSide = [&](const Outline& its, int corner, double share, double z) {
            const Point end = its.at(corner, 1, 0, z);
            // A share of 0 is where the arc of this corner ends, and 1 is where that of the next
            // one begins.
            return end + share * (its.at((corner + 1) % 4, 0, 0, z) - end);
        };
        Curves curves;
        std::vector<std::array<Point, 2>> places;
        for (int corner = 0; corner < 4; ++corner) {
            for (const bool isHigh : {false, true}) {
                const Outline& its = isHigh ? high : low;
                const double z = isHigh ? height : 0;
                // Only the upper outline is moved aside; for the lower one the shift is zero.
                const qxLinear::Vector by = isHigh ? aside : qxLinear::Vector();
                if (its.radius > 0)
                    curves.emplace_back(arc(its.at(corner, 0, 0, z) + by, its.at(corner, 0.5, 0, z) + by,
                                            its.at(corner, 1, 0, z) + by));
                curves.emplace_back(
                    polyline({onSide(its, corner, 0, z) + by, onSide(its, corner, 1, z) + by}));
            }
            // Each place is noted for checking, also where no line is drawn. The walls so have to
            // pass where a line of the same kind would have been.
            const auto add = [&](const Point& from, const Point& to, bool isDrawn) {
                places.push_back({from, to});
                if (isDrawn)
                    curves.push_back(areArcs ? ZqOwned<zq_spline>(arc(from, halfUp(from, to), to))
                                             : risingLine(from, to));
            };
            add(low.at(corner, 0.5, 0, 0), high.at(corner, 0.5, 0, height) + aside, atCorners);
            // Three places on each side and one in each corner make 16 in all. Of those on a side
            // only the middle one can have a line.
            for (const double share : {0.25, 0.5, 0.75})
                add(onSide(low, corner, share, 0), onSide(high, corner, share, height) + aside,
                    atMiddles && share == 0.5);
        }
        int open = 0;
        const std::vector<NetworkFace> faces = facesBetween(curves, nullptr, &open);
        EXPECT_EQ(open, 0);
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink);
        for (const auto& [from, to] : places) {
            constexpr double kEven = 0.4;  // folds may fade out soon or late
            EXPECT_LT(distanceTo(faces, halfUp(from, to)), kEven) << from[0] << ' ' << from[1];
        }
    }
}

/// Round the corners of an outline that no line marks, the walls on both sides of it are two.
TEST(FunnelsOfCurves, DuctsAndTheirCollarsHaveAllWallsBetweenTwoLines) {
    constexpr double kPipe = 30, kHeight = 150, kCollar = 30;
    const Outline pipe{kPipe, kPipe, kPipe};
    // Sides 0 and 2 lie opposite each other, and the other pairs are neighbours, which leaves all
    // but one of the corners on one side between the lines.
    for (const auto& [first, second] : {std::pair(0, 1), {0, 2}, {0, 3}, {1, 2}}) {
        SCOPED_TRACE(::testing::Message() << first << ' ' << second);
        // The mouth is as deep as the pipe, 30 from the middle, so its long sides stand right
        // above places where the pipe touches the same planes. Its width of 80 makes the short
        // sides lean far out.
        const Outline mouth{80, 30, 0};
        Curves curves;
        for (const double z : {-kCollar, 0.}) curves.emplace_back(circle({0, 0, z}, kPipe, {0, 0, 1}));
        for (const double z : {kHeight, kHeight + kCollar})
            for (int corner = 0; corner < 4; ++corner)
                curves.emplace_back(
                    polyline({mouth.at(corner, 0, 0, z), mouth.at((corner + 1) % 4, 0, 0, z)}));
        for (const int side : {first, second}) {
            // The line starts where a quarter of the pipe ends and reaches the mouth at 0.3 of the
            // side, so it stands off the middle. It is carried straight on through both collars in
            // separate pieces.
            const Point end = mouth.at(side, 0, 0, kHeight), next = mouth.at((side + 1) % 4, 0, 0, kHeight),
                        low = pipe.at(side, 1, 0, 0), high = end + 0.3 * (next - end);
            curves.emplace_back(polyline({low - qxLinear::Vector(0, 0, kCollar), low}));
            curves.emplace_back(polyline({low, high}));
            curves.emplace_back(polyline({high, high + qxLinear::Vector(0, 0, kCollar)}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (int corner = 0; corner < 4; ++corner) {
            // Each corner is tried in all three storeys, at heights of -15, 75 and 165. The
            // collars are upright and have to fit to 0.01, while the wall between them may bow by
            // 0.5.
            const Point low = pipe.at(corner, 0.5, 0, 0), high = mouth.at(corner, 0, 0, kHeight);
            EXPECT_LT(distanceTo(faces, low - qxLinear::Vector(0, 0, kCollar / 2)), 0.01) << corner;
            EXPECT_LT(distanceTo(faces, low + 0.5 * (high - low)), 0.5) << corner;
            EXPECT_LT(distanceTo(faces, high + qxLinear::Vector(0, 0, kCollar / 2)), 0.01) << corner;
        }
    }
}

/// There the oval runs another way than the sides from which lines lead up to it.
TEST(FunnelsOfCurves, DuctsAreSmoothRoundTheirCornersBelowOvals) {
    struct Duct {
        int corners;
        double radius, width, depth, aside;
    };
    constexpr double kHeight = 60;
    for (const auto& [corners, radius, width, depth, aside] :
         {Duct{3, 35, 35, 15, 0}, {3, 40, 45, 25, 50}, {6, 35, 55, 40, 0}}) {
        SCOPED_TRACE(::testing::Message() << corners << " corners, radius " << radius);
        const auto low = [&](double corner) {
            // The whole part of the number picks a corner and the fraction runs along the side
            // behind it, so 0.5 is the middle of the first side. With the whole number of corners
            // it comes round to the first one again.
            const double angle = 2 * M_PI * std::floor(corner) / corners + 0.3,
                         next = angle + 2 * M_PI / corners, share = corner - std::floor(corner);
            return Point(radius * std::lerp(std::cos(angle), std::cos(next), share),
                         radius * std::lerp(std::sin(angle), std::sin(next), share), 0);
        };
        const auto high = [&](double corner) {
            const Point below = low(corner);
            // Gives the place on the oval that lies in the same direction from its middle as the
            // lower point does from the axis. Dividing by width and depth cancels the stretching
            // of the oval.
            const double angle = std::atan2(below[1] / depth, below[0] / width);
            return Point(aside + width * std::cos(angle), depth * std::sin(angle), kHeight);
        };
        Curves curves;
        std::vector<Point> outline, folds;
        for (int i = 0; i <= corners; ++i) outline.push_back(low(i));
        curves.emplace_back(polyline(outline));
        const double oval[4][4] = {{width, 0, 0, 0}, {0, depth, 0, 0}, {0, 0, 1, 0}, {aside, 0, kHeight, 1}};
        zq_transform_4x4(curves.emplace_back(circle({0, 0, 0}, 1, {0, 0, 1})).get(), oval);
        // The lines stand at the middles of the sides only, so the corners between them have none.
        for (int i = 0; i < corners; ++i) curves.emplace_back(polyline({low(i + 0.5), high(i + 0.5)}));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink);
        for (int i = 0; i < corners; ++i) {
            // The oval runs there as both sides do on the average.
            const double angle = 2 * M_PI * i / corners + 0.3, x = width * std::cos(angle),
                         y = depth * std::sin(angle), size = std::hypot(x, y);
            // With x and y scaled this way the oval faces outwards just as the corner does, at the
            // angle from the axis. For 35 by 15 and an angle of 0.3 that is (34.7, 1.97), not the
            // place straight beyond the corner, and the wall has to pass halfway between it and
            // the corner.
            const Point beside(aside + width * x / size, depth * y / size, kHeight),
                place = low(i) + (beside - low(i)) / 2;
            double least = HUGE_VAL;
            for (const NetworkFace& face : faces)
                if (nurbs::SurfacePoint found;
                    nurbs::SurfaceSearch(face.surface.get()).closest(place.data(), found, least))
                    least = found.distance;
            EXPECT_LT(least, 0.1) << i;
        }
    }
}

/// Straight up to a corner, also where both lines beside it leave the same flat side, or one that hardly turns.
TEST(FunnelsOfCurves, DuctsLeadToCornersFromSidesThatHardlyTurn) {
    constexpr int kCorners = 6;
    const struct {
        const char* name;
        Outline low;  // without a radius an oval
        double radius, height, flange;
    } ducts[] = {{"oval", {25, 45, 0}, 50, 50, 0},
                 {"oval, flange", {25, 45, 0}, 50, 50, 20},
                 {"flat side, flange", {55, 30, 12}, 60, 70, 14}};
    for (const auto& [name, low, radius, height, flange] : ducts) {
        SCOPED_TRACE(name);
        const double width = low.width, depth = low.depth;
        Curves curves;
        if (low.radius > 0) {
            curves.push_back(low.wholeRing(0, 0));
        } else {
            const double oval[4][4] = {{width, 0, 0, 0}, {0, depth, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
            zq_transform_4x4(curves.emplace_back(circle({0, 0, 0}, 1, {0, 0, 1})).get(), oval);
        }
        std::vector<Point> hexagon, brim;
        for (int i = 0; i <= kCorners; ++i) {
            // The corners stand at -30, 30, 90 degrees and so on, so two of them lie on the y
            // axis, where they are tried below. The seventh point closes the outline.
            const double angle = (i - 0.5) * 2 * M_PI / kCorners, x = std::cos(angle), y = std::sin(angle);
            hexagon.emplace_back(radius * x, radius * y, height);
            brim.emplace_back((radius + flange) * x, (radius + flange) * y, height);
        }
        for (int i = 0; i < kCorners; ++i) {
            const Point middle = hexagon[i] + (hexagon[i + 1] - hexagon[i]) / 2;
            // Scales the middle of a hexagon side down or up onto the lower outline. For an oval
            // the length counts, for one with flat sides the larger of the two: (25.98, 45) above
            // 55 by 30 gives 1.5 and the foot (17.3, 30). That holds only off the round corners,
            // and this flat side goes on to 43.
            const double x = middle[0] / width, y = middle[1] / depth,
                         size = low.radius > 0 ? std::max(std::abs(x), std::abs(y)) : std::hypot(x, y);
            curves.emplace_back(polyline({{middle[0] / size, middle[1] / size, 0}, middle}));
            // The flange lies at the height of the hexagon, so its lines are level and go on
            // outwards from the tops of the others.
            if (flange > 0) curves.emplace_back(polyline({middle, brim[i] + (brim[i + 1] - brim[i]) / 2}));
        }
        curves.emplace_back(polyline(hexagon));
        if (flange > 0) curves.emplace_back(polyline(brim));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink);
        // The corners at y = radius and -radius have no line. From the outline below the fold has
        // to lead straight up to them: for the oval it goes from 45 to 50, and halfway it is at
        // 47.5 and 25 high.
        for (const double side : {-1., 1.})
            for (const double up : {0.25, 0.5, 0.75})
                EXPECT_LT(distanceTo(faces, {0, side * std::lerp(depth, radius, up), up * height}), 0.1)
                    << side << ' ' << up;
    }
}

/// In its mitre a square elbow's outline leans by 45 degrees.
TEST(FunnelsOfCurves, ElbowsFoldBetweenLinesAtTheirMiddles) {
    const Point corners[] = {{30, 20, 0}, {-30, 20, 0}, {-30, -20, 0}, {30, -20, 0}};
    const auto at = [](int ring, const Point& p) {
        // Ring 0 is level at the foot. Ring 1 is the mitre, where a corner at x = 30 is 50 high
        // and one at -30 is 110 high. Ring 2 stands upright at x = 80 with the same heights, so
        // the pipe goes up and then turns towards x.
        return ring == 0 ? p : Point(ring == 1 ? p[0] : 80, p[1], 80 - p[0]);
    };
    Curves curves;
    std::vector<Point> folds;
    for (int ring = 0; ring < 3; ++ring)
        for (int i = 0; i < 4; ++i) {
            const Point &from = corners[i], &to = corners[(i + 1) % 4], middle = from + (to - from) / 2;
            curves.emplace_back(polyline({at(ring, from), at(ring, to)}));
            // The first ring has none before it to be joined to.
            if (ring == 0) continue;
            curves.emplace_back(polyline({at(ring - 1, middle), at(ring, middle)}));
            // Halfway between the same corner of two rings, where a fold has to be although lines
            // are drawn at the middles only. Two storeys give eight of these.
            folds.push_back(at(ring - 1, from) + (at(ring, from) - at(ring - 1, from)) / 2);
        }
    const std::vector<NetworkFace> faces = facesBetween(curves);
    for (const Point& fold : folds) {
        double least = HUGE_VAL;
        for (const NetworkFace& face : faces)
            if (nurbs::SurfacePoint found;
                nurbs::SurfaceSearch(face.surface.get()).closest(fold.data(), found, least))
                least = found.distance;
        EXPECT_LT(least, 0.01) << fold[0] << ' ' << fold[2];
    }
}

/// Lines that lead aside go on straight there, as profiles of a body do behind their arcs.
TEST(FunnelsOfCurves, CollarsLeaveTheWallsOfIntakesAsTheyAre) {
    const struct {
        Outline low, high;
        // The sign of the collar tells where it goes: a negative one hangs below the lower
        // outline, a positive one stands on the upper.
        double aside, height, collar;
    } intakes[] = {{{40, 55, 34}, {40, 30, 3}, 30, 220, -20},
                   {{35, 50, 24}, {50, 30, 10}, -20, 70, 18},
                   {{25, 55, 5}, {40, 25, 18}, -50, 90, 30}};
    for (const auto& [low, high, aside, height, collar] : intakes) {
        SCOPED_TRACE(::testing::Message() << aside << " aside, " << height << " high");
        const auto ringAt = [&](double z) {
            // Heights above 0 get the upper outline moved aside, others the lower one where it is.
            // A collar therefore gets the outline it adjoins from its height alone.
            ZqOwned<zq_spline> ring = (z > 0 ? high : low).wholeRing(0, z);
            const double moved[4][4] = {
                {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {z > 0 ? aside : 0, 0, 0, 1}};
            zq_transform_4x4(ring.get(), moved);
            return ring;
        };
        Curves curves;
        curves.push_back(ringAt(0)), curves.push_back(ringAt(height));
        const double end = collar > 0 ? height : 0;
        Curves collars;
        collars.push_back(ringAt(end + collar));
        for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}, {-1, 0}, {0, -1}}) {
            const Point from(x * low.width, y * low.depth, 0),
                to(aside + x * high.width, y * high.depth, height);
            // The handles stand upright, so each line leaves both outlines vertically and can go
            // on into a collar without a bend.
            const double handle = 0.4 * height;
            curves.emplace_back(
                bezier({from, {from[0], from[1], handle}, {to[0], to[1], height - handle}, to}));
            // The collar's lines begin at whichever end of the line the collar is on.
            const Point& beside = collar > 0 ? to : from;
            collars.emplace_back(polyline({beside, {beside[0], beside[1], end + collar}}));
        }
        // The walls are made without the collar first and then once more with it. Moving the
        // collars over leaves the curves of the first network in place and in order, so nothing
        // else differs between the two.
        const std::vector<NetworkFace> walls = facesBetween(curves);
        std::ranges::move(collars, std::back_inserter(curves));
        const std::vector<NetworkFace> all = facesBetween(curves);
        std::vector<nurbs::SurfaceSearch> searches;
        for (const NetworkFace& face : all) searches.emplace_back(face.surface.get());
        // Each place on the walls made alone has to be within 0.1 of the network that includes the
        // collar. The faces of the collar itself aren't measured.
        checkAll(walls, [&](const Point& place) {
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            EXPECT_LT(least, 0.1);
        });
    }
}

/// Planes through a side and a line, or across all sides that run one way, would pass for those of its outlines.
TEST(FunnelsOfCurves, TiltedDuctsKeepSharpCornersWithoutLines) {
    const struct {
        const char* name;
        Point corner;
        double tilt;
        Point oval;
        double height;
        std::vector<std::array<int, 2>> lines;  // at these corners, or at the middles between them
    } ducts[] = {
        {"one of its lines missing", {45, 35, 0}, 0.26, {30, 20, 0}, 90, {{1, 1}, {-1, 1}, {-1, -1}}},
        {"lines at the middles, as wide above as below",
         {45, 20, 0},
         -0.7,
         {45, 25, 0},
         130,
         {{1, 0}, {0, 1}, {-1, 0}, {0, -1}}}};
    for (const auto& [name, corner, tilt, oval, height, lines] : ducts) {
        SCOPED_TRACE(name);
        const auto low = [&](int x, int y) {
            // Tilts the outline about the x axis through its middle, so one side sinks below 0: at
            // 0.26 the corner (45, 35) comes to y = 33.8 and z = 9, and the opposite one to -9.
            return Point(x * corner[0], y * corner[1] * std::cos(tilt), y * corner[1] * std::sin(tilt));
        };
        const auto high = [&](int x, int y) {
            // Moves the untilted corner onto the oval along its direction from the middle. For
            // (45, 35) and an oval of 30 by 20 the size is 2.3, which gives (19.5, 15.2). One of x
            // and y has to be other than 0.
            const double size = std::hypot(x * corner[0] / oval[0], y * corner[1] / oval[1]);
            return Point(x * corner[0] / size, y * corner[1] / size, height);
        };
        Curves curves;
        curves.emplace_back(polyline({low(1, -1), low(1, 1), low(-1, 1), low(-1, -1), low(1, -1)}));
        const double wide[4][4] = {{oval[0], 0, 0, 0}, {0, oval[1], 0, 0}, {0, 0, 1, 0}, {0, 0, height, 1}};
        zq_transform_4x4(curves.emplace_back(circle({0, 0, 0}, 1, {0, 0, 1})).get(), wide);
        for (const auto& [x, y] : lines) curves.emplace_back(polyline({low(x, y), high(x, y)}));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // Tries all four corners, also those without a line, at 0.3 of the way up to the place on
        // the oval in the same direction.
        for (const auto& [x, y] : {std::pair{1, 1}, {-1, 1}, {-1, -1}, {1, -1}})
            EXPECT_LT(distanceTo(faces, low(x, y) + 0.3 * (high(x, y) - low(x, y))), 0.5) << x << " " << y;
    }
}

/// Each lacks more than one of its lines, and what leads on behind an outline tells that its walls go all round.
TEST(FunnelsOfCurves, DuctsHaveAllWallsThoughLinesAreMissing) {
    const struct {
        const char* name;
        Outline low, high;
        double collarBelow, collarAbove, flange;  // 0 without
        std::vector<int> lines;                   // at these corners
    } ducts[] = {{"from a rounded outline to a sharp one", {55, 24, 10}, {45, 20, 0}, 28, 24, 0, {2, 3}},
                 {"at opposite corners", {55, 24, 10}, {45, 20, 0}, 28, 24, 0, {1, 3}},
                 {"below a flange", {55, 25, 0}, {45, 20, 0}, 0, 0, 20, {0, 1}}};
    constexpr double kHeight = 100;
    for (const auto& [name, low, high, collarBelow, collarAbove, flange, lines] : ducts) {
        SCOPED_TRACE(name);
        struct Ring {
            Outline outline;
            double z;
            // Half of the quarter turn is the middle of a round corner. For an outline without a
            // radius it is the sharp corner itself, so the same call serves both kinds.
            Point at(int corner) const { return outline.at(corner, 0.5, 0, z); }
        };
        const Ring foot{low, 0}, top{high, kHeight};
        Curves curves;
        const auto add = [&](const Ring& ring) {
            if (ring.outline.radius > 0)
                curves.push_back(ring.outline.wholeRing(0, ring.z));
            else
                curves.emplace_back(polyline({ring.at(0), ring.at(1), ring.at(2), ring.at(3), ring.at(0)}));
        };
        const auto join = [&](const Ring& ring, const Ring& other, const std::vector<int>& corners) {
            for (const int corner : corners)
                curves.emplace_back(polyline({ring.at(corner), other.at(corner)}));
        };
        const std::vector<int> all{0, 1, 2, 3};
        // Only here are lines left out. What leads on behind the foot or the top is tied to it at
        // all four corners.
        add(foot), add(top), join(foot, top, lines);
        const auto lead = [&](const Ring& from, const Ring& to) { add(to), join(from, to, all); };
        if (collarBelow > 0) lead(foot, {low, -collarBelow});
        if (collarAbove > 0) lead(top, {high, kHeight + collarAbove});
        // The flange is a ring at the height of the top and larger all round by 20, here 65 by 40
        // round 45 by 20. It surrounds the top instead of standing above it.
        if (flange > 0) lead(top, {{high.width + flange, high.depth + flange, 0}, kHeight});
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // Halfway up the middle of each side, so also where no line stands at either of its
        // corners. In the first duct the wall towards x has to be at (55 + 45) / 2 = 50.
        for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
            EXPECT_LT(distanceTo(faces, {x * (low.width + high.width) / 2, y * (low.depth + high.depth) / 2,
                                         kHeight / 2}),
                      0.1)
                << x << ' ' << y;
    }
}

/// However far aside they lead: lines at their corners are no mitres.
TEST(FunnelsOfCurves, DuctsHaveFlatSidesBetweenRoundCornersAndSharpOnes) {
    const struct {
        Outline low, high;
        double height, aside;
    } ducts[] = {{{55, 55, 9}, {20, 20, 0}, 50, 30}, {{42, 42, 0}, {60, 60, 13}, 80, -20}};
    for (const auto& [low, high, height, aside] : ducts) {
        SCOPED_TRACE(aside);
        // The sharp outline is always drawn at height 0 and the round one above it. A duct that is
        // round below is thereby turned upside down.
        const Outline &round = low.radius > 0 ? low : high, &sharp = low.radius > 0 ? high : low;
        // Seen from the sharp outline the round one lies the other way, hence the sign: 30 aside
        // for the upper outline becomes -30 for the round one.
        const double move = low.radius > 0 ? -aside : aside;  // of the round one
        Curves curves;
        const double there[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {move, 0, height, 1}};
        zq_transform_4x4(curves.emplace_back(round.wholeRing(0, 0)).get(), there);
        curves.emplace_back(polyline({sharp.at(0, 0, 0, 0), sharp.at(1, 0, 0, 0), sharp.at(2, 0, 0, 0),
                                      sharp.at(3, 0, 0, 0), sharp.at(0, 0, 0, 0)}));
        for (int corner = 0; corner < 4; ++corner)
            curves.emplace_back(polyline({sharp.at(corner, 0.5, 0, 0),
                                          round.at(corner, 0.5, 0, height) + qxLinear::Vector(move, 0, 0)}));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // The middle of a flat side lies halfway between those of both outlines. In the first
        // duct, towards x, these are at 20 and at 55 - 30 = 25, which gives 22.5.
        for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
            EXPECT_LT(distanceTo(faces, {(x * (round.width + sharp.width) + move) / 2,
                                         y * (round.depth + sharp.depth) / 2, height / 2}),
                      0.1)
                << x << ' ' << y;
    }
}

/// Each wall keeps the section of its own line up to the corner, and doesn't fold over the next one there.
TEST(FunnelsOfCurves, IntakesKeepTheirWallsBetweenUnlikeLines) {
    const struct {
        const char* name;
        Outline low, high;
        double height;
    } intakes[] = {{"sharp below", {35, 25, 0}, {25, 55, 6}, 160},
                   {"sharp above", {25, 35, 19}, {50, 55, 0}, 240},
                   {"round at both ends", {50, 40, 5}, {35, 55, 24}, 170}};
    for (const auto& [name, low, high, height] : intakes) {
        SCOPED_TRACE(name);
        Curves curves;
        for (const bool isHigh : {false, true})
            for (int corner = 0; corner < 4; ++corner) {
                const Outline& its = isHigh ? high : low;
                const double z = isHigh ? height : 0;
                if (its.radius > 0)
                    curves.emplace_back(
                        arc(its.at(corner, 0, 0, z), its.at(corner, 0.5, 0, z), its.at(corner, 1, 0, z)));
                curves.emplace_back(polyline({its.at(corner, 1, 0, z), its.at((corner + 1) % 4, 0, 0, z)}));
            }
        std::array<const zq_spline*, 2> lines{};  // to the right, and to the back
        for (const auto& [x, y] : {std::pair{-1, 0}, {0, -1}, {1, 0}, {0, 1}}) {
            const Point from(x * low.width, y * low.depth, 0), to(x * high.width, y * high.depth, height);
            // Lines towards x and towards y get different handles, so at the same height they have
            // gone different shares of their way. Both rise steadily, which the search by height
            // below needs.
            const double rises = (x ? 0.3 : 0.6) * height, ends = (x ? 0.6 : 0.8) * height;
            // Index 0 is for lines along x and 1 for those along y. The later ones overwrite the
            // earlier, so the lines towards positive x and y remain. The curves own them; these
            // are only pointers.
            lines[x == 0] =
                curves.emplace_back(bezier({from, {from[0], from[1], rises}, {to[0], to[1], ends}, to}))
                    .get();
        }
        const auto reachAt = [&](int line, double z) {
            double from = 0, to = 1;
            for (int k = 0; k < 40; ++k) {
                const double middle = (from + to) / 2;
                (nurbs::pointAt(*lines[line], middle)[2] < z ? from : to) = middle;
            }
            return nurbs::pointAt(*lines[line], from)[line];
        };
        checkAll(facesBetween(curves), [&](const Point& place) {
            constexpr double kNear = 0.05;
            if (place[2] < kNear || place[2] > height - kNear) return;  // lids
            // Opposite lines mirror each other, so one line measures both sides by absolute value.
            // A place on a wall reaches just as far as its line in one direction and less in the
            // other; a positive value means that a wall sticks out past the line of its neighbour
            // or its own.
            const double x = std::abs(place[0]) - reachAt(0, place[2]),
                         y = std::abs(place[1]) - reachAt(1, place[2]);
            EXPECT_LT(std::max(x, y), kNear) << place[0] << ' ' << place[1] << ' ' << place[2];
        });
    }
}

/// Flat sides lie beside flat sides, also where one outline stands turned above the other, and all is smooth up to the end of the collar.
TEST(FunnelsOfCurves, IntakesFollowUnlikeLines) {
    using Handles = std::array<std::array<double, 2>, 4>;
    // For each of four lines, how long its lower and its upper handle is, as a share of the
    // height. Alike ones go aside together; the others have left their upright ends by different
    // amounts at the same height.
    constexpr Handles kUnlike{{{0.4, 0.5}, {0.4, 0.5}, {0.5, 0.3}, {0.6, 0.3}}},
        kAlike{{{0.4, 0.4}, {0.4, 0.4}, {0.4, 0.4}, {0.4, 0.4}}},
        kOpposed{{{0.6, 0.3}, {0.2, 0.4}, {0.5, 0.3}, {0.4, 0.2}}};
    const struct {
        const char* name;
        Outline low, high;
        double height, turn;
        Handles handles = kUnlike;
        double aside = 0;
        double along = 0.8;  // sides, as a share of the way to where they end
        double collar = 22;
    } intakes[] = {
        {"turned", {45, 50, 13}, {45, 25, 18}, 110, -0.26},
        {"turned, sharp below", {45, 45, 0}, {40, 35, 13}, 70, 0.09},
        {"turned far", {60, 60, 20}, {40, 40, 20}, 180, 0.35, kOpposed, 0, 0.9},
        {"hardly turned, without a collar", {60, 45, 0}, {40, 50, 15}, 120, 0.01, kOpposed, 30, 0.9, 0},
        {"turned between alike lines", {60, 20, 10}, {20, 55, 4}, 110, -0.17, kAlike},
        {"hardly aside", {50, 35, 14}, {45, 35, 10}, 180, 0, kAlike},
        {"upright", {45, 35, 0}, {45, 35, 7}, 110, 0},
        {"low and aside", {45, 45, 23}, {50, 20, 10}, 70, 0, kUnlike, -50},
        {"far aside", {25, 45, 7}, {45, 45, 4}, 220, 0, kOpposed, -60, 0.3}};
    for (const auto& [name, low, high, height, turn, handles, aside, along, collar] : intakes) {
        SCOPED_TRACE(name);
        // Turns the upper outline about the axis and then moves it aside. Points are multiplied
        // from the left, so the shift is in the last row.
        const double turned[4][4] = {{std::cos(turn), std::sin(turn), 0, 0},
                                     {-std::sin(turn), std::cos(turn), 0, 0},
                                     {0, 0, 1, 0},
                                     {aside, 0, 0, 1}};
        /// On the side that a line stands on, as far from that as a share of the way to a corner.
        const auto onSide = [&](bool isHigh, int line, double share) {
            const Outline& its = isHigh ? high : low;
            const Point corner = its.at(line, 0, 0, isHigh ? height : 0),
                        before = its.at((line + 3) % 4, 1, 0, isHigh ? height : 0);
            // The share counts from the middle of the side: -1 is where the corner before ends, 0
            // the middle, and 1 where the next corner begins.
            const Point p = before + (1 + share) / 2 * (corner - before);
            // Upper points get the same turn and shift by hand as the upper rings get from the
            // matrix, so that lines end on them.
            return isHigh ? Point(turned[0][0] * p[0] + turned[1][0] * p[1] + aside,
                                  turned[0][1] * p[0] + turned[1][1] * p[1], p[2])
                          : p;
        };
        const auto lineAt = [&](int line, double share) {
            const Point from = onSide(false, line, share), to = onSide(true, line, share);
            // Works for shares without a drawn line too. It then gives the line that would stand
            // there with the handles of this side, which is what the walls are measured by at the
            // end.
            return ZqOwned<zq_spline>(bezier({from,
                                              {from[0], from[1], handles[line][0] * height},
                                              {to[0], to[1], (1 - handles[line][1]) * height},
                                              to}));
        };
        Curves curves;
        std::vector<double> heights{0, height};
        if (collar > 0) heights.push_back(height + collar);
        for (const double z : heights) {
            const Outline& its = z > 0 ? high : low;
            // Each ring is made round the axis first and moved afterwards, if it isn't the lower
            // one. The collar gets the upper outline and the same turn.
            Curves ring;
            if (its.radius > 0)
                ring.push_back(its.wholeRing(0, z));
            else
                for (int corner = 0; corner < 4; ++corner)
                    ring.emplace_back(polyline({its.at(corner, 0, 0, z), its.at((corner + 1) % 4, 0, 0, z)}));
            for (auto& curve : ring) {
                if (z > 0) zq_transform_4x4(curve.get(), turned);
                curves.push_back(std::move(curve));
            }
        }
        for (int line = 0; line < 4; ++line) {
            curves.push_back(lineAt(line, 0));
            const Point top = onSide(true, line, 0);
            // Goes straight up from the turned end of the line. A collar of 0 adds neither a ring
            // nor lines.
            if (collar > 0) curves.emplace_back(polyline({top, {top[0], top[1], top[2] + collar}}));
        }
        std::vector<NetworkEdge> edges;
        std::vector<NetworkCurve> all;
        for (const auto& curve : curves) all.push_back({curve.get()});
        const std::vector<NetworkFace> faces =
            MS_curve_network(all, {.gap = 0.01, .mostSpans = 100}, nullptr, &edges);
        for (const NetworkEdge& edge : edges)
            if (edge.isJoint && !edge.isCrease) {
                EXPECT_LT(edge.left.angle, 0.1 * M_PI / 180);
            }
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.hasKink);
        // On both sides of each line, at the share called along, the wall is compared with the
        // line that would stand there, in the middle of its parameter range. Outlines that aren't
        // turned are allowed 1, turned ones 0.4.
        for (int line = 0; line < 4; ++line)
            for (const double share : {-along, along})
                EXPECT_LT(distanceTo(faces, nurbs::pointAt(*lineAt(line, share), 0.5)), turn == 0 ? 1 : 0.4)
                    << line << ' ' << share;
    }
}

/// Sides without a line get on as both lines do on the average, however little these lead aside, and don't fold round small corners. Those
/// with one go as that does.
TEST(FunnelsOfCurves, IntakesHaveFlatSidesBetweenTwoLines) {
    using Handles = std::array<double, 2>;
    const struct {
        const char* name;
        Outline low, high;
        double aside, height;
        std::array<Handles, 2> handles;  // to the right, and to the left
    } intakes[] = {{"aside", {50, 60, 21}, {45, 45, 21}, -10, 90, {{{0.2, 0.5}, {0.5, 0.5}}}},
                   {"small corners", {30, 25, 7}, {20, 40, 4}, 50, 230, {{{0.6, 0.2}, {0.4, 0.3}}}},
                   {"hardly aside", {60, 25, 19}, {55, 35, 4}, 0, 170, {{{0.5, 0.3}, {0.6, 0.5}}}}};
    for (const auto& [name, low, high, aside, height, handles] : intakes) {
        SCOPED_TRACE(name);
        Curves curves;
        curves.push_back(low.wholeRing(0, 0)), curves.push_back(high.wholeRing(0, height));
        const double there[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {aside, 0, 0, 1}};
        zq_transform_4x4(curves.back().get(), there);
        // The average of two lines, each adding half of its own share. The sides between them are
        // expected to have gone just as far.
        double share = 0;  // of the way aside, halfway up
        for (const int left : {0, 1}) {
            const auto& [start, end] = handles[left];
            const double from = left ? -low.width : low.width, to = aside + (left ? -high.width : high.width);
            const zq_spline& line = *curves.emplace_back(bezier(
                {{from, 0, 0}, {from, 0, start * height}, {to, 0, (1 - end) * height}, {to, 0, height}}));
            double before = 0, behind = 1;
            // Halves the range of parameters until the line is at half height, as its handles may
            // put that off the middle of the range.
            for (int k = 0; k < 40; ++k) {
                const double middle = (before + behind) / 2;
                (nurbs::pointAt(line, middle)[2] < height / 2 ? before : behind) = middle;
            }
            // How much of its own way this line has gone there. Its ends mustn't have the same x,
            // as the way would be 0.
            share += (nurbs::pointAt(line, before)[0] - from) / (to - from) / 2;
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink);
        // Three places in a row on each side without a line, all at half height and with the same
        // y, so the wall has to be flat there as well as in the right place.
        for (const double side : {-1., 1.})
            for (const double x : {-10., 0., 10.})
                EXPECT_LT(distanceTo(faces, {share * aside + x,
                                             side * std::lerp(low.depth, high.depth, share), height / 2}),
                          0.05)
                    << side << ' ' << x;
        // Those with one keep its section up to their corners.
        constexpr double kUp = 0.8;
        // Half the length of the straight part at 0.8 of the way, between 60 - 21 = 39 below and
        // 45 - 21 = 24 above in the first intake: 27.
        const double flat = std::lerp(low.depth - low.radius, high.depth - high.radius, kUp);
        // The two rings were put in first, so indices 2 and 3 are the lines to the right and to
        // the left. The wall has to have the line's x and z right up to where its corners begin.
        for (const int line : {2, 3}) {
            const Point at = nurbs::pointAt(*curves[line], kUp);
            for (const double y : {-flat, flat})
                EXPECT_LT(distanceTo(faces, {at[0], y, at[2]}), 0.1) << line << ' ' << y;
        }
    }
}

/// Lines that differ lead what lies between them smoothly past a ring.
TEST(FunnelsOfCurves, FunnelsAreSmoothPastTheirRings) {
    constexpr double kHeight = 100;
    const auto lineTo = [](double x, double y, double handle) {
        return ZqOwned<zq_spline>(bezier({{30 * x, 35 * y, 0},
                                          {30 * x, 35 * y, handle * kHeight},
                                          {55 * x, 50 * y, (1 - handle) * kHeight},
                                          {55 * x, 50 * y, kHeight}}));
    };
    Curves curves;
    // The two pairs get different handles, 0.2 towards x and 0.5 towards y. Opposite lines are
    // alike, so a centred oval through two neighbours meets the other two as well.
    for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
        curves.push_back(lineTo(x, y, x ? 0.2 : 0.5));
    // The rings are taken from the lines at their beginning, middle and end. At 0.5 all lines are
    // 50 high, as both handles of each are equally long, and the ring there is 42.5 wide and 42.5
    // deep.
    for (const double t : {0., 0.5, 1.}) {
        const Point right = nurbs::pointAt(*curves[0], t), back = nurbs::pointAt(*curves[1], t);
        const double wide[4][4] = {
            {right[0], 0, 0, 0}, {0, back[1], 0, 0}, {0, 0, 1, 0}, {0, 0, right[2], 1}};
        zq_transform_4x4(curves.emplace_back(circle({0, 0, 0}, 1, {0, 0, 1})).get(), wide);
    }
    std::vector<NetworkEdge> edges;
    std::vector<NetworkCurve> all;
    for (const auto& curve : curves) all.push_back({curve.get()});
    MS_curve_network(all, {.gap = 0.01, .mostSpans = 100}, nullptr, &edges);
    // The middle ring cuts the four lines into eight pieces and is itself cut into four by them,
    // and a wall lies on either side of each: twelve in all.
    EXPECT_EQ(std::ranges::count_if(edges, &NetworkEdge::isJoint), 12);
    for (const NetworkEdge& edge : edges) EXPECT_LT(edge.left.angle, 0.1 * M_PI / 180);
}

}  // namespace
