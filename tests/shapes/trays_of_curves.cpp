// Networks of hats and trays: walls between a brim or a rim and a floor.
#include <random>

#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;
using qxLinear::Vector;

namespace {

/// A round leads from the brim into the wall. Where it begins, the brim's corners would rise if they bent as it does.
TEST(TraysOfCurves, HatsHaveFlatBrims) {
    constexpr double kBrim = 20, kRound = 3, kHeight = 27;
    // In the second outline the radius equals the depth, so two of its four straight sides have no
    // length.
    for (const Outline& outline : {Outline{60, 40, 20}, {50, 30, 30}}) {
        Curves curves;
        // Rings are given by their offset and height: the edge of the brim, the start of the round
        // at (3, 0), its end at (0, 3) and the top of the wall at (0, 27).
        for (const auto& [outside, z] : {std::pair{kBrim, 0.}, {kRound, 0.}, {0., kRound}, {0., kHeight}})
            std::ranges::move(outline.ring(outside, z), std::back_inserter(curves));
        for (int corner = 0; corner < 4; ++corner)
            for (const int end : {0, 1}) {
                const auto at = [&](double outside, double z) { return outline.at(corner, end, outside, z); };
                // Where a side has no length, this arc ends at the very place where the next one
                // starts. The lines there are drawn from that start, and without this check the
                // network would have them twice.
                if (end == 1 && distance(at(0, 0), outline.at((corner + 1) % 4, 0, 0, 0)) < 1e-9) continue;
                // The middle of the quarter circle about (3, 3) is 3 * (1 - 0.7071) = 0.879 away
                // from both the wall and the plane of the brim.
                const double halfway = kRound * (1 - std::sqrt(0.5));
                curves.emplace_back(polyline({at(kBrim, 0), at(kRound, 0)}));
                curves.emplace_back(arc(at(kRound, 0), at(halfway, halfway), at(0, kRound)));
                curves.emplace_back(polyline({at(0, kRound), at(0, kHeight)}));
            }
        double most = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = outline.outside(p), z = p[2];
            // How far the place is from the ideal section: the brim at z = 0, the wall at outside
            // = 0, and between them a circle of radius 3 about (3, 3). A lid over the top ring
            // would fail too, as its places are high up but far from the wall.
            most = std::max(most, outside > kRound ? std::abs(z)
                                  : z > kRound     ? std::abs(outside)
                                               : std::abs(std::hypot(outside - kRound, z - kRound) - kRound));
        });
        EXPECT_LT(most, 0.05) << outline.depth;
    }
}

/// Brim and wall end in the middle of the side where the ring between them begins.
TEST(TraysOfCurves, HatsAreWholeWhereverTheirRingsBegin) {
    for (const Outline& outline :
         {Outline{40, 24, 10}, {40, 25, 15}, {40, 26, 15}, {40, 30, 15}, {40, 30, 20}}) {
        constexpr std::pair<double, double> kRings[] = {{10, 0}, {0, 0}, {-3, 10}};
        Curves curves;
        for (const auto& [outside, z] : kRings) curves.push_back(outline.wholeRing(outside, z));
        for (int side = 0; side < 4; ++side) {
            std::vector<Point> line;
            for (const auto& [outside, z] : kRings) {
                const double x = outline.width + outside, y = outline.depth + outside;
                // Sides 0 to 3 are those at +x, +y, -x and -y.
                line.push_back(side % 2 ? Point(0, side == 1 ? y : -y, z) : Point(side == 0 ? x : -x, 0, z));
            }
            curves.emplace_back(polyline(line));
        }
        // Three rings make two bands, and four lines divide each of them into four faces. A lost
        // band or a lid over the upper ring would change the count.
        EXPECT_EQ(facesBetween(curves).size(), 8U) << outline.depth << ", " << outline.radius;
    }
}

/// Rounds lead into the floor in the middle of each side. Whichever curve comes first, nothing of that bends the lines that divide it.
TEST(TraysOfCurves, TraysHaveFlatFloors) {
    const Outline outline{50, 30, 15};
    constexpr double kRound = 3, kFloor = -20;
    // One generator with a fixed seed serves all orders, so each order depends on those before it:
    // to repeat order 5 alone, orders 0 to 4 have to run first.
    std::mt19937 random(7);
    for (int order = 0; order < 12; ++order) {
        Curves curves;
        for (const auto& [outside, z] : {std::pair{0., 0.}, {0., kFloor + kRound}, {-kRound, kFloor}})
            std::ranges::move(outline.ring(outside, z), std::back_inserter(curves));
        for (int side = 0; side < 4; ++side) {
            const auto at = [&](double outside, double z) {
                const double x = outline.width + outside, y = outline.depth + outside;
                return side % 2 ? Point(0, side == 1 ? y : -y, z) : Point(side == 0 ? x : -x, 0, z);
            };
            const double halfway = kRound * (1 - std::sqrt(0.5));
            curves.emplace_back(polyline({at(0, 0), at(0, kFloor + kRound)}));
            curves.emplace_back(
                arc(at(0, kFloor + kRound), at(-halfway, kFloor + halfway), at(-kRound, kFloor)));
        }
        // Neither the shuffling nor the reversing in place below changes the shape, so the same
        // bounds hold for every order.
        std::ranges::shuffle(curves, random);
        for (const auto& curve : curves)
            if (random() % 2) zq_bs_dir_rev(curve.get());
        double most = 0, nearest = HUGE_VAL;
        checkAll(facesBetween(curves), [&](const Point& p) {
            nearest = std::min(nearest, distance(p, Point(0, 0, kFloor)));
            // The floor begins 3 inside the outline, and only places more than 1 further in count,
            // which leaves out the round. If no floor were built, this maximum would stay 0 and
            // pass; that is why the distance to the middle is taken as well.
            if (outline.outside(p) < -kRound - 1) most = std::max(most, std::abs(p[2] - kFloor));
        });
        EXPECT_LT(most, 0.01) << order;
        EXPECT_LT(nearest, 5) << "there is a floor";
    }
}

/// Narrow rounds lead from them into the floor.
TEST(TraysOfCurves, TallWallsOfTraysAreFlat) {
    // The round takes 4 of the corner radius of 6, so the corners of the floor keep a radius of
    // only 2.
    const Outline outline{50, 30, 6};
    constexpr double kRound = 4;
    for (const double height : {20., 30., 40.}) {
        Curves curves;
        for (const auto& [outside, z] : {std::pair{0., height}, {0., kRound}, {-kRound, 0.}})
            std::ranges::move(outline.ring(outside, z), std::back_inserter(curves));
        for (int corner = 0; corner < 4; ++corner)
            for (const int end : {0, 1}) {
                const auto at = [&](double outside, double z) { return outline.at(corner, end, outside, z); };
                const double halfway = kRound * (1 - std::sqrt(0.5));
                curves.emplace_back(polyline({at(0, height), at(0, kRound)}));
                curves.emplace_back(arc(at(0, kRound), at(-halfway, halfway), at(-kRound, 0)));
            }
        double most = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            // Places up to a height of 4 belong to the round or the floor, so only walls are
            // measured.
            if (p[2] > kRound) most = std::max(most, std::abs(outline.outside(p)));
        });
        EXPECT_LT(most, 0.003) << height;
    }
}

/// A plane or a bowed panel cuts their walls, upright ones or those with draft, and rounds lead from these into the floor.
TEST(TraysOfCurves, WallsOfTraysKeepTheirSectionUpToSlantedRims) {
    const Outline outline{60, 40, 15};
    constexpr double kRound = 5;
    struct Case {
        double draft, bow;
        bool hasMiddles;  ///< lines there instead of at the ends of arcs
    };
    for (const Case& its :
         {Case{0, 0, false}, {0, 0, true}, {0.1, 0, false}, {0.1, 0, true}, {0.1, 0.003, true}}) {
        // The round has its centre at (inside, 5) and touches both the floor and the leaning wall.
        // With a draft of 0.1 the lean is 0.0997, so the wall begins at a height of 5 * (1 -
        // 0.0995) = 4.50, and the floor begins 4.98 further in.
        const double lean = std::atan(its.draft), foot = kRound * (1 - std::sin(lean)),
                     inside = -kRound * std::cos(lean);
        // Corners begin at even numbers, and sides at odd ones.
        const auto at = [&](double round, double outside, double z) {
            // A full turn is 8. A round of 7.5 gives corner 3 and t = 1.5, halfway along the side
            // to corner 0; 8 wraps to the start of corner 0, so the last piece of the rim closes
            // on the first.
            const int corner = static_cast<int>(round / 2) % 4;
            const double t = std::fmod(round, 2);
            if (t <= 1) return outline.at(corner, t, outside, z);
            const Point end = outline.at(corner, 1, outside, z);
            return end + (t - 1) * (outline.at((corner + 1) % 4, 0, outside, z) - end);
        };
        const auto rimAt = [&](double round) {
            Point place = at(round, 0, 0);
            // With draft, the height of the rim depends on the place and the place on the height,
            // so both are found in turns. Each pass shrinks the error more than tenfold, since the
            // draft is at most 0.1 and the rim's slope stays below 1. Without draft the first pass
            // settles it.
            for (int k = 0; k < 30; ++k) {
                const double z = 40 + 0.2 * place[0] + 0.1 * place[1] - its.bow * place[0] * place[0];
                place = at(round, its.draft * (z - foot), z);
            }
            return place;
        };
        Curves curves = outline.ring(0, foot);
        std::ranges::move(outline.ring(inside, 0), std::back_inserter(curves));
        // Each piece of the rim covers one corner or one side, so the fit needn't follow the jumps
        // of curvature where these meet. Its function refers to k and must be fitted within the
        // same pass.
        for (int k = 0; k < 8; ++k) {
            nurbs::FittedFunction piece;
            piece.degree = 5;
            piece.value = [&](double t, double* out) {
                return std::copy_n(rimAt(k + t).data(), 3, out), true;
            };
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(piece, 1e-5))));
            // With middles, lines stand only at 1.5, 3.5, 5.5 and 7.5, the middles of the sides,
            // and not at the eight whole numbers. The rim needs its pieces at corners all the
            // same, so they are added before this.
            if (its.hasMiddles && k % 2 == 0) continue;
            // Here halfway is measured from the centre of the round, unlike in the tests above:
            // the arc passes through (inside + 3.54, 1.46).
            const double round = its.hasMiddles ? k + 0.5 : k, halfway = kRound * std::sqrt(0.5);
            curves.emplace_back(polyline({rimAt(round), at(round, 0, foot)}));
            curves.emplace_back(
                arc(at(round, 0, foot), at(round, inside + halfway, kRound - halfway), at(round, inside, 0)));
        }
        double most = 0, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = outline.outside(p), z = p[2];
            // Above the round the wall has to move out by the draft for each unit of height,
            // further in than the round the floor is at 0, and between them the circle about
            // (inside, 5) holds.
            most = std::max(most, z > foot ? std::abs(outside - its.draft * (z - foot))
                                  : outside < inside
                                      ? std::abs(z)
                                      : std::abs(std::hypot(outside - inside, z - kRound) - kRound));
            highest = std::max(highest, z);
        });
        EXPECT_LT(most, 0.002) << its.draft << ", " << its.bow << ", " << its.hasMiddles;
        // A floor and rounds alone would keep the error small. The rim is 40 high above the middle
        // of the tray and higher toward +x and +y, so walls have to reach beyond 40 there.
        EXPECT_GT(highest, 40) << "there are walls";
    }
}

/// Rounds lead from their walls into the floor, which isn't drawn between its corners. Where a section is one curve, crossings are less exact.
TEST(TraysOfCurves, TraysWithSharpCornersHaveFlatFloors) {
    constexpr double kSize = 30, kHeight = 20, kRound = 4;
    for (const auto& [count, areWhole] : {std::pair(3, false), {4, true}, {6, false}, {6, true}}) {
        // Corners have whole numbers.
        const auto at = [&](double corner, double inside, double z) {
            // Offsets are measured at right angles to the sides, and half a number is the middle
            // of a side. For a square the sides are 21.21 from the centre; 4 further in, the
            // middle of a side is at 17.21 and a corner at 17.21 / cos(45°) = 24.34.
            const double angle = 2 * M_PI * corner / count, half = M_PI / count,
                         away = 2 * half * std::abs(corner - std::floor(corner + 0.5)),
                         far = (kSize * std::cos(half) - inside) / std::cos(half - away);
            return Point(far * std::cos(angle), far * std::sin(angle), z);
        };
        Curves curves;
        const auto add = [&](double corner) {
            curves.emplace_back(polyline({at(corner, 0, kHeight), at(corner, 0, kRound)}));
            // A cubic with one span, close to a quarter circle: its inner control points lie 0.55
            // of the radius from the ends. Places are linear in the offset, so at a corner the
            // same section is only stretched outwards.
            zq_spline* round = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
            constexpr std::pair<double, double> kSection[] = {
                {0, kRound}, {0, 0.45 * kRound}, {0.45 * kRound, 0}, {kRound, 0}};
            for (int i = 0; const auto& [inside, z] : kSection)
                std::copy_n(at(corner, inside, z).data(), 3, round->cv(i++));
            // Joined into one curve, a section has no end at the height of 4, and the ring there
            // has to be found as a crossing. As two curves, their ends meet on the ring.
            if (areWhole)
                zq_bs_merge(curves.back().get(), &round);
            else
                curves.emplace_back(round);
        };
        for (int corner = 0; corner < count; ++corner) {
            for (const auto& [inside, z] : {std::pair{0., kHeight}, {0., kRound}, {kRound, 0.}})
                curves.emplace_back(polyline({at(corner, inside, z), at(corner + 1, inside, z)}));
            add(corner);
            if (areWhole) add(corner + 0.5);
        }
        double lowest = HUGE_VAL, nearest = HUGE_VAL, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            lowest = std::min(lowest, p[2]);
            // A lid over the rim at a height of 20 must not pass for a floor, so nothing above 10
            // counts below. The lowest place is taken from all faces.
            if (p[2] > kHeight / 2) return;
            const double beside = std::hypot(p[0], p[1]);
            nearest = std::min(nearest, beside);
            // The largest circle that fits into the floor, with a radius of 21.21 - 4 = 17.21 for
            // the square. Rounds lie outside it for every number of corners.
            if (beside < kSize * std::cos(M_PI / count) - kRound) highest = std::max(highest, p[2]);
        });
        EXPECT_GT(lowest, -0.001) << count << areWhole;
        EXPECT_LT(highest, 0.001) << count << areWhole;
        EXPECT_LT(nearest, 5) << "there is a floor";
    }
}

/// A brim ends in a lip all round the basin. What lies below that is open, even where a ring or the floor of the basin is as low. If nothing is
/// drawn in such a floor it may be the opening of a frame: that stays open, and users are told.
TEST(TraysOfCurves, LipsOfBrimsHaveNoLidBelow) {
    constexpr double kHeight = 20;
    constexpr size_t kCorners = 4;
    struct Case {
        double lip;  ///< where it ends
        bool hasRing;
        bool isCrossed;  ///< by lines in the floor
        size_t floors;   ///< one, or four triangles of three surfaces each
        int openEnds;
    };
    // The floor is at 0 in all cases. The lip ends above it, then level with a ring on the wall,
    // and twice as low as the floor itself, once with diagonals drawn and once without.
    for (const auto& [lip, hasRing, isCrossed, floors, openEnds] : {Case{14, false, false, 1, 0},
                                                                    {10, true, false, 1, 0},
                                                                    {0, false, true, 12, 0},
                                                                    {0, false, false, 0, 1}}) {
        const auto at = [](size_t corner, double size, double z) {
            // Corners 0 to 3 are at (+, +), (+, -), (-, -) and (-, +), so each number and the next
            // share a side, and two further on is the opposite corner.
            return Point(corner % 4 < 2 ? size : -size, corner % 4 % 3 == 0 ? size : -size, z);
        };
        std::vector<std::pair<double, double>> section{{30, 0}, {40, kHeight}, {50, kHeight}, {50, lip}};
        // A ring of size 35 at a height of 10 lies on the straight wall from (30, 0) to (40, 20),
        // so it divides the wall without bending it.
        if (hasRing) section.insert(section.begin() + 1, {35, lip});
        Curves curves;
        for (size_t corner = 0; corner < kCorners; ++corner) {
            std::vector<Point> line;
            for (const auto& [size, z] : section) {
                line.push_back(at(corner, size, z));
                curves.emplace_back(polyline({line.back(), at(corner + 1, size, z)}));
            }
            curves.emplace_back(polyline(line));
            // Corners 0 and 1 already give both diagonals; 2 and 3 would draw them again.
            if (isCrossed && corner < 2)
                curves.emplace_back(polyline({line.front(), at(corner + 2, section[0].first, 0)}));
        }
        int open = 0;
        // Each step of the section makes four faces: 4 * 3 + 1 = 13 in the first case, 4 * 4 + 1 =
        // 17 with the ring, 12 + 12 = 24 with diagonals, and 12 where the floor stays open.
        EXPECT_EQ(facesBetween(curves, &open).size(), kCorners * (section.size() - 1) + floors) << lip;
        EXPECT_EQ(open, openEnds) << lip;
    }
}

/// All ribs kink where a dish begins in its panel. Only where that is no more than fitted curves may do, the panel runs on into it.
TEST(TraysOfCurves, ShallowDishesHaveASharpRim) {
    constexpr double kDish = 40, kPanel = 56;
    struct Case {
        double depth, bow;
        int ribs;
        bool isSharp;
    };
    // In the middle of a side of the rim the dish starts with a slope of 2 * depth / 40: 0.3 for a
    // depth of 6 and 0.15 for 3, but only 0.035 for 0.7, which is to be no fold.
    for (const Case& its : {Case{6, 0, 1, true}, {3, 0, 2, true}, {6, 0.001, 3, true}, {0.7, 0, 2, false}}) {
        SCOPED_TRACE(testing::Message() << its.depth << " deep, ribs: " << its.ribs);
        const auto heightAt = [&](double x, double y) {
            const double inX = 1 - x * x / kDish / kDish, inY = 1 - y * y / kDish / kDish;
            // Both factors have to be positive. Beyond a corner of the dish both are negative, and
            // their product alone would sink the panel there: at (50, 50) it is 0.5625 * 0.5625 =
            // 0.32.
            return -its.bow * (x * x + y * y) - (std::min(inX, inY) > 0 ? its.depth * inX * inY : 0);
        };
        Curves curves;
        const auto add = [&](double aside, double from, double to) {
            for (const bool isTurned : {false, true}) {
                const auto at = [&](double way) {
                    return isTurned ? Point(way, aside, heightAt(way, aside))
                                    : Point(aside, way, heightAt(aside, way));
                };
                const Point start = at(from), end = at(to), middle = at((from + to) / 2);
                // The inner control point is 2 * middle - (start + end) / 2, which makes a
                // parabola through all three places. Heights along these lines are quadratic, so
                // the curve is exact if it doesn't cross the rim.
                curves.emplace_back(bezier({start, middle + ((middle - start) + (middle - end)) / 2, end}));
            }
        };
        for (const double size : {-kPanel, -kDish, kDish, kPanel}) add(size, -std::abs(size), std::abs(size));
        for (int i = 1; i <= its.ribs; ++i) {
            const double aside = kDish * (2. * i / (its.ribs + 1) - 1);
            // Ribs are cut at the rim, as one parabola can't follow both the panel and the dish.
            add(aside, -kPanel, -kDish), add(aside, -kDish, kDish), add(aside, kDish, kPanel);
        }
        std::vector<NetworkCurve> all;
        for (const auto& curve : curves) all.push_back({curve.get()});
        std::vector<NetworkEdge> edges;
        checkAll(MS_curve_network(all, {.gap = 0.01, .mostSpans = 100}, nullptr, &edges),
                 [&](const Point& p) { EXPECT_NEAR(p[2], heightAt(p[0], p[1]), 0.15); });
        const auto isFold = [](const NetworkEdge& edge) { return edge.isCrease && edge.curve >= 0; };
        // Ribs run both ways and cut each of the four sides of the rim into ribs + 1 edges, so
        // three ribs give 16 folds.
        EXPECT_EQ(std::ranges::count_if(edges, isFold), its.isSharp ? 4 * (its.ribs + 1) : 0);
    }
}

/// A round leads from a bowed brim into the tray, whose walls have a fold at each corner. The brim has none there, nor has that of a half.
TEST(TraysOfCurves, BowedBrimsLieCalmBesideSharpCorners) {
    constexpr double kBrim = 40, kRound = 2, kBow = 0.001;
    const auto at = [](double x, double y) {
        const double inside = std::max(0., kBrim - std::max(std::abs(x), std::abs(y)));
        // The round is a parabola that starts level at the brim. Where it ends, 2 further in, it
        // is 1 deep with a slope of 1, just as the straight wall that follows.
        const double deep = inside < kRound ? inside * inside / kRound / 2 : inside - kRound / 2;
        return Point(x, y, -kBow * (x * x + 2 * y * y) - deep);
    };
    for (const bool isHalf : {false, true}) {
        Curves curves;
        const auto add = [&](double x, double y, double toX, double toY) {
            // The half keeps what has x >= 0. Curves that cross x = 0 run along x, so moving their
            // one end to 0 shortens them but leaves them in place. Lines on x = 0 itself stay
            // whole.
            if (isHalf && std::min(x, toX) < 0) {
                if (std::max(x, toX) <= 0) return;
                x = std::max(x, 0.), toX = std::max(toX, 0.);
            }
            const Point start = at(x, y), end = at(toX, toY), middle = at((x + toX) / 2, (y + toY) / 2);
            curves.emplace_back(bezier({start, middle + ((middle - start) + (middle - end)) / 2, end}));
        };
        constexpr double kRings[] = {52, kBrim, kBrim - kRound, 30};
        for (int i = 0; i < 4; ++i)
            for (const double side : {-1., 1.}) {
                const double size = side * kRings[i];
                add(-size, size, size, size), add(size, -size, size, size);
                if (i == 0) continue;
                // Lines to the next ring outside: for each sign two at corners and two in the
                // middles of sides, eight in all between two rings.
                const double outer = side * kRings[i - 1];
                add(outer, outer, size, size), add(outer, -outer, size, -size);
                add(outer, 0, size, 0), add(0, outer, 0, size);
            }
        double most = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            // The walls are folded at their corners and aren't measured; only what lies outside
            // the ring of 40 has to keep to the bowed panel.
            const bool isOnBrim = std::max(std::abs(p[0]), std::abs(p[1])) > kBrim;
            if (isOnBrim) most = std::max(most, std::abs(p[2] - at(p[0], p[1])[2]));
        });
        EXPECT_LT(most, 0.02) << isHalf;
    }
}

/// Half a tray with round edges, which will be reflected: its walls have a fold at each corner though no line stands there, and its floor
/// bows as the panel does.
TEST(TraysOfCurves, HalvesAreLikeTheWhole) {
    constexpr double kBrim = 40, kRound = 2, kWall = 8, kBow = 0.001, kRings[] = {52, 40, 38, 32, 30};
    for (const auto& [sides, hasMiddles] : {std::pair{4, false}, {4, true}, {6, false}, {6, true}}) {
        SCOPED_TRACE(testing::Message() << sides << " " << hasMiddles);
        const auto around = [sides = sides](double size, double side) {
            // Side 0 faces -y and side sides / 2 faces +y, so the sides counted from one to the
            // other go round the half with x >= 0.
            const double angle = 2 * M_PI * side / sides - M_PI / 2;
            return Point(size * std::cos(angle), size * std::sin(angle), 0);
        };
        const auto sizeAt = [&](double x, double y) {
            double size = 0;
            // The size of a place is that of the ring through it: its greatest distance from the
            // centre along the direction of a side. Only sides of the drawn half are asked, so
            // this holds for x >= 0.
            for (int side = 0; side <= sides / 2; ++side) {
                const Point out = around(1, side);
                size = std::max(size, x * out[0] + y * out[1]);
            }
            return size;
        };
        const auto at = [&](double x, double y) {
            // Depth grows as a parabola over the first 2, evenly up to 8, and levels out over the
            // last 2. At 10 further in it is 10 - 1 - 2 * 2 / 4 = 8, and the clamp keeps the floor
            // from there on at that depth below the panel.
            const double inside = std::clamp(kBrim - sizeAt(x, y), 0., kWall + kRound),
                         last = std::max(0., inside - kWall);
            const double deep = inside < kRound ? inside * inside / kRound / 2 : inside - kRound / 2;
            return Point(x, y, -kBow * x * x - deep + last * last / kRound / 2);
        };
        Curves curves;
        const auto add = [&](const Point& from, const Point& to) {
            const Point start = at(from[0], from[1]), end = at(to[0], to[1]),
                        middle = at((from[0] + to[0]) / 2, (from[1] + to[1]) / 2);
            curves.emplace_back(bezier({start, middle + ((middle - start) + (middle - end)) / 2, end}));
        };
        double outer = 0;
        for (const double size : kRings) {
            Point last = around(size, 0);
            for (int side = 0; side <= sides / 2; ++side) {
                const bool isLast = side == sides / 2;
                // Each ring starts and ends in the middle of a side on x = 0 and goes from corner
                // to corner between. A square of size 52 runs through (0, -52), (52, -52), (52,
                // 52) and (0, 52). Corners are further out than sides, hence the cosine.
                const Point next =
                    isLast ? around(size, side) : around(size / std::cos(M_PI / sides), side + 0.5);
                add(last, next), last = next;
                // The first and last lines lie on x = 0 and bound the half, so they are drawn even
                // without middles. The outermost ring has none before it to be joined to.
                if (outer > 0 && (hasMiddles || side == 0 || isLast))
                    add(around(outer, side), around(size, side));
            }
            outer = size;
        }
        // The innermost ring is open at x = 0; this line closes the outline of the floor.
        add(around(outer, 0), around(outer, sides / 2));
        double most = 0, lowest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            most = std::max(most, std::abs(p[2] - at(p[0], p[1])[2])), lowest = std::min(lowest, p[2]);
        });
        EXPECT_LT(most, 0.05);
        EXPECT_LT(lowest, -kWall) << "there is a floor";
    }
}

/// Its round outline may be that of an opening, in a flat panel as in a bowed one.
TEST(TraysOfCurves, FloorsThatStayOpenAreTold) {
    for (const double bow : {0., 0.001}) {
        const auto at = [=](double angle, double size, double z) {
            const double x = size * std::cos(angle);
            return Point(x, size * std::sin(angle), z - bow * x * x);
        };
        Curves curves;
        const std::pair<double, double> section[] = {{52, 0}, {40, 0}, {32, -20}};
        for (const auto& [size, z] : section) {
            // A bowed ring is no circle, so all rings are fitted as functions of t, where 0 to 1
            // is one full turn.
            nurbs::FittedFunction ring;
            ring.degree = 5;
            ring.value = [&](double t, double* out) {
                return std::copy_n(at(2 * M_PI * t, size, z).data(), 3, out), true;
            };
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(ring, 1e-5))));
        }
        for (int line = 0; line < 4; ++line) {
            std::vector<Point> places;
            for (const auto& [size, z] : section) places.push_back(at(line * M_PI / 2, size, z));
            curves.emplace_back(polyline(places));
        }
        int openEnds = 0;
        // Two bands of four faces each; a closed floor would be a ninth. The one opening has to be
        // told instead.
        EXPECT_EQ(facesBetween(curves, &openEnds).size(), 8U) << bow;
        EXPECT_EQ(openEnds, 1) << bow;
    }
}

/// A tray that is shaped as an L, with all edges rounded alike. Between two lines on its sides its foot is whole, or users are told.
TEST(TraysOfCurves, WallsAreNeverLostUntold) {
    constexpr double kRound = 5, kHollow = 25, kHeight = 15;
    // Its convex corners, and how the outline reaches and leaves them.
    const struct {
        Point at;
        Vector in, out;
    } corners[] = {{{5, 5, 0}, {-1, 0, 0}, {0, -1, 0}},
                   {{55, 5, 0}, {0, -1, 0}, {1, 0, 0}},
                   {{55, 25, 0}, {1, 0, 0}, {0, 1, 0}},
                   {{25, 55, 0}, {1, 0, 0}, {0, 1, 0}},
                   {{5, 55, 0}, {0, 1, 0}, {-1, 0, 0}}};
    const double half = std::sqrt(0.5);
    Curves curves;
    for (const auto& [outside, z] : {std::pair{0., 0.}, {kRound, kRound}, {kRound, kHeight}}) {
        // The hollow corner is an arc about (50, 50). Going outwards from the floor leads towards
        // that centre, so its radius shrinks from 25 at the floor to 20 at the walls.
        const auto hollow = [&, inner = kHollow - outside, z = z](double x, double y) {
            return Point(50 - inner * x, 50 - inner * y, z);
        };
        // Start where the last corner ends, so that the first line closes the ring.
        Point last = corners[4].at + outside * corners[4].out + Vector(0, 0, z);
        for (const auto& corner : corners) {
            const Point at = corner.at + Vector(0, 0, z), start = at + outside * corner.in,
                        end = at + outside * corner.out;
            // The hollow lies between the third and the fourth corner, so it is put in before the
            // line that reaches the fourth.
            if (&corner == &corners[3]) {
                curves.emplace_back(polyline({last, hollow(0, 1)}));
                curves.emplace_back(arc(hollow(0, 1), hollow(half, half), hollow(1, 0)));
                last = hollow(1, 0);
            }
            curves.emplace_back(polyline({last, start}));
            // At the floor the convex corners are sharp: start and end are one place there, and an
            // arc would have no length.
            if (outside > 0)
                curves.emplace_back(arc(start, at + half * outside * (corner.in + corner.out), end));
            last = end;
        }
    }
    // These are the only two sections drawn: one on the long side at y = 5, the other on the short
    // straight piece between the hollow and the fourth corner, from y = 50 to 55.
    for (const auto& [at, out] : {std::pair{Point(30, 5, 0), Vector(0, -1, 0)}, {{25, 52.5, 0}, {1, 0, 0}}}) {
        const Vector up(0, 0, 1);
        const Point wall = at + kRound * (out + up);
        curves.emplace_back(arc(at, at + kRound * (half * out + (1 - half) * up), wall));
        curves.emplace_back(polyline({wall, wall + (kHeight - kRound) * up}));
    }
    int open = 0;
    double nearest = HUGE_VAL;
    // A place halfway up the round foot of the side at x = 5, which has no section line of its
    // own. It is 3.54 outside the floor's edge and 1.46 high.
    const Point foot(5 - half * kRound, 30, (1 - half) * kRound);
    checkAll(facesBetween(curves, nullptr, &open),
             [&](const Point& p) { nearest = std::min(nearest, distance(p, foot)); });
    EXPECT_TRUE(open > 0 || nearest < 2) << nearest;
}

/// With round corners, also at the inner one, and a round foot: there the floor is parted, though nothing is drawn in it.
TEST(TraysOfCurves, FloorsShapedAsAnLDontFold) {
    constexpr double kRadius = 5, kHollow = 30, kFoot = 3;
    const Point corners[] = {{-30, -30, 0}, {30, -30, 0}, {30, -10, 0},
                             {-10, -10, 0}, {-10, 30, 0}, {-30, 30, 0}};
    for (const double bow : {0., 0.001}) {
        Curves curves;
        const auto add = [&](const std::function<Point(double)>& at,
                             const std::function<double(double)>& outside) {
            nurbs::FittedFunction along;
            along.degree = 5;
            along.value = [&](double t, double* out) {
                Point place = at(t);
                // The foot rises as a parabola, level where it leaves the floor and 9 / 6 = 1.5
                // high at its outer edge. The bow is taken off for floor and foot alike.
                place[2] = std::pow(outside(t), 2) / (2 * kFoot) - bow * place[0] * place[0];
                return std::copy_n(place.data(), 3, out), true;
            };
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(along, 1e-6))));
        };
        for (int i = 0; i < 6; ++i) {
            const auto cornerAt = [&](int corner, double angle, double outside) {
                const Point& its = corners[corner % 6];
                Vector in = its - corners[(corner + 5) % 6], out = corners[(corner + 1) % 6] - its;
                in.normalize(), out.normalize();
                // The corners go counterclockwise, so a turn to the right is the hollow one. Its
                // centre lies outside the L, and its radius shrinks from 30 to 27 as the foot goes
                // outwards, while that of the others grows from 5 to 8.
                const bool isHollow = cross(in, out)[2] < 0;
                const double radius = isHollow ? kHollow : kRadius,
                             own = radius + (isHollow ? -outside : outside);
                return its + radius * (out - in) + own * (std::sin(angle) * in - std::cos(angle) * out);
            };
            const auto onSide = [&](double share, double outside) {
                // Straight parts run from the end of this corner's arc to the start of the next.
                // Before the hollow little is left: from x = 25 to x = 20.
                const Point from = cornerAt(i, M_PI / 2, outside);
                return from + share * (cornerAt(i + 1, 0, outside) - from);
            };
            for (const double outside : {0., kFoot}) {
                const auto same = [=](double) { return outside; };
                add([&](double t) { return cornerAt(i, t * M_PI / 2, outside); }, same);
                add([&](double t) { return onSide(t, outside); }, same);
            }
            // One line in the middle of each side leads up the foot, with t from 0 to 1 going from
            // the edge of the floor to 3 outside it.
            add([&](double t) { return onSide(0.5, t * kFoot); }, [](double t) { return t * kFoot; });
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        EXPECT_TRUE(std::ranges::none_of(faces, &NetworkFace::foldsBack)) << bow;
        // The place is where both arms of the L meet, away from all drawn curves; with x = -20 the
        // bow lowers it by 400 * bow. A floor that is missing there would fail.
        EXPECT_LT(distanceTo(faces, {-20, -20, -400 * bow}), 0.05) << bow;
    }
}

}  // namespace
