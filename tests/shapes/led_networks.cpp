// Between few curves faces are as the next ones tell: sections that lines lead, and profiles that are carried along their edges.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <string>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/networks/curve_network.h"
#include "shapes/networks/led_sections.h"

namespace {

using qxLinear::Point;
constexpr double pi = std::numbers::pi;

// The place function is the true shape, and the curves are cut from it: a ring keeps up and goes
// round, a line keeps round and goes up. off is how far the faces may miss that shape. Where a
// ring has kinks or changes its formula, pieces has to cut it there.
struct Case {
    std::string name;
    std::function<Point(double up, double round)> place;  ///< from 0 to 1 both ways
    std::vector<double> rings, lines;
    double off;
    int pieces = 1;  ///< of each ring
};

Point oval(double x, double y, double z, double round) {
    return {x * std::cos(2 * pi * round), y * std::sin(2 * pi * round), z};
}
/// Straight and round quarters in turn, so far outside of a slot of 60 x 60 with ends of 30.
Point roundSlot(double outside, double z, double round) {
    const double r = 30 + outside, quarter = 4 * round;
    // The limit keeps round = 1 in the last quarter, with t = 1, instead of opening a fifth one.
    // Even quarters are straight and odd ones are arcs, counter-clockwise from (-30, -r).
    const int number = std::min(3, static_cast<int>(quarter));
    const double t = quarter - number, side = number < 2 ? 1 : -1, angle = pi * (t - 0.5);
    if (number % 2 == 0) return {side * std::lerp(-30., 30., t), -side * r, z};
    return {side * (30 + r * std::cos(angle)), side * r * std::sin(angle), z};
}
/// From the middle of a side to that of the next one: half a side, a round corner, and half a side. So far outside of 120 x 80 with radius
/// 20.
Point roundBox(double outside, double z, double round) {
    const double r = 20 + outside, part = 12 * round;
    // Three parts belong to a corner: the half side before it, its arc, and the half side after
    // it. round = 1/24 is halfway through part 0 and gives (60, 10) if outside is 0.
    const int number = std::min(11, static_cast<int>(part)), corner = number / 3;
    const double t = part - number, x = corner == 0 || corner == 3 ? 40 : -40, y = corner < 2 ? 20 : -20;
    const auto onArc = [&](double turned) {
        const double angle = pi / 2 * (corner + turned);
        return Point(x + r * std::cos(angle), y + r * std::sin(angle), z);
    };
    if (number % 3 == 1) return onArc(t);
    const bool isAfter = number % 3 == 2;
    const Point end = onArc(isAfter);
    const double left = isAfter ? 1 - t : t;  // of the way from the middle
    // Corners 0 and 2 are reached along an upright side of the plan and left along a level one,
    // the other two the other way round. The coordinate that changes is scaled from the side's
    // middle, where it is 0.
    return (corner % 2 == 0) != isAfter ? Point(end[0], left * end[1], z) : Point(left * end[0], end[1], z);
}
/// From a rectangle of 120 x 60 to a circle of radius 20, 60 above. Corners and sides in turn, each an eighth of the way round: places where both
/// run the same way lie beside each other. So far aside and so far up, from 0 to 1.
Point betweenOutlines(double radius, double aside, double up, double round) {
    // Even parts are corners and odd ones the sides between them. With radius 0 the corners are
    // points at the foot, and at aside = 1 the sides are points because the four centres meet in
    // the middle. So a part may vanish at one end and not at the other.
    const int part = std::min(7, static_cast<int>(8 * round)), corner = part / 2;
    const double t = 8 * round - part;
    // k reaches 4 when the last side asks for the corner after it, hence the remainders. The
    // centre goes to the axis while the radius goes to 20, so the outline is a circle at aside =
    // 1.
    const auto at = [&](int k, double turned) {
        const double angle = pi / 2 * (k + turned), r = std::lerp(radius, 20, aside), way = 1 - aside;
        return Point((k % 4 == 0 || k % 4 == 3 ? 1 : -1) * way * (60 - radius) + r * std::cos(angle),
                     (k % 4 < 2 ? 1 : -1) * way * (30 - radius) + r * std::sin(angle), 60 * up);
    };
    if (part % 2 == 0) return at(corner, t);
    const Point from = at(corner, 1), to = at(corner + 1, 0);
    return {std::lerp(from[0], to[0], t), std::lerp(from[1], to[1], t), 60 * up};
}
Point rectangle(double x, double y, double z, double round) {
    // Corners are at multiples of 0.25, beginning with (x, -y), and the middles of sides at 0.125
    // and so on. The lines of the pyramid and tent cases rely on that.
    const int side = std::min(3, static_cast<int>(4 * round));
    const double t = 8 * round - 2 * side - 1, turn = side < 2 ? 1 : -1;
    return side % 2 == 0 ? Point(turn * x, turn * t * y, z) : Point(-turn * t * x, turn * y, z);
}
// Its slope is 0 at both ends. A radius that follows it starts and ends upright, and a height that
// follows it starts and ends level.
double smooth(double t) {
    return t * t * (3 - 2 * t);
}

// First the true shapes, then the table that picks rings and lines from them. Shapes that end in a
// point or a single place need no ring there.
std::vector<Case> cases() {
    const auto flask = [](double up, double round) {
        return oval(std::lerp(40, 15, smooth(up)), std::lerp(25, 15, smooth(up)), 80 * up, round);
    };
    const auto bottle = [](double up, double round) {
        const double radius = std::lerp(30, 10, smooth(up));
        return oval(radius, radius, 80 * up, round);
    };
    const auto funnel = [](double up, double round) {
        return oval(std::lerp(15, 80, smooth(up)), std::lerp(15, 40, smooth(up)), 40 * up, round);
    };
    const auto halfDome = [](double up, double round) {
        const double a = pi / 2 * up;
        return oval(120 * std::cos(a), 50 * std::cos(a), 15 * std::sin(a), round / 2);
    };
    const auto dome = [](double up, double round) {
        const double a = pi / 2 * up;
        return oval(60 * std::cos(a), 40 * std::cos(a), 15 * std::sin(a), round);
    };
    // From rim to rim over a ridge, which is lower towards its end. It begins and ends upright (1) or flat (2), and so does all round it.
    const auto ridged = [](double height, double heel, double front) {
        return [=](double across, double along) {
            // Up goes across here and round goes along, so the rings 0, 0.5 and 1 are both rims
            // and the ridge, and the lines are cross sections. x and wide lie on a circle, which
            // makes the outline an ellipse of 60 by 32. The ridge falls from 1.25 to 0.75 of the
            // height as a factor.
            const double x = -std::cos(pi * along), wide = std::sin(pi * along);
            return Point(60 * x, -32 * wide * std::cos(pi * across),
                         height * (1 - 0.25 * x) *
                             std::pow(wide * std::sin(pi * across), std::lerp(heel, front, (x + 1) / 2)));
        };
    };
    const auto mouse = ridged(18, 1, 1), flatInFront = ridged(20, 1, 2), cap = ridged(35, 2, 2);
    // With 1 - up as the distance from the axis, the height falls with its fourth power, so the
    // top has no curvature at all.
    const auto flatTop = [](double up, double round) {
        return oval(60 * (1 - up), 40 * (1 - up), 15 * (1 - std::pow(1 - up, 4)), round);
    };
    const auto lid = [](double up, double round) {  // upright at its rim and level at its top
        const double radius = 30 * (1 - up * up * up);
        return oval(1.5 * radius, radius, 10 * (1 - std::pow(1 - up, 3)), round);
    };
    const auto beehive = [](double up, double round) {
        const double a = pi / 2 * up;
        return oval(30 * std::cos(a), 30 * std::cos(a), 100 * std::sin(a), round);
    };
    const auto pyramid = [](double up, double round) {
        return rectangle(60 * (1 - up), 40 * (1 - up), 80 * up, round);
    };
    // The sides sag inwards: halfway up, 0.5 * 0.75 = 0.375 of the width is left instead of 0.5.
    const auto tent = [](double up, double round) {
        const double wide = (1 - up) * (1 - up / 2);
        return rectangle(60 * wide, 40 * wide, 80 * up, round);
    };
    const auto roundPyramid = [](double up, double round) {
        const Point foot = roundBox(0, 0, round);
        return Point((1 - up) * foot[0], (1 - up) * foot[1], 80 * up);
    };
    const auto top = [](double up, double round) {  // two cones foot to foot
        const double radius = 40 * (1 - std::abs(2 * up - 1));
        return oval(radius, radius, 100 * up, round);
    };
    const auto eighth = [](double up, double round) {  // of an ellipsoid
        const double a = pi / 2 * up;
        return oval(60 * std::cos(a), 40 * std::cos(a), 15 * std::sin(a), round / 4);
    };
    // As fitted rings do, its sections close with a slight kink.
    const auto basket = [](double up, double round) {
        // The last factor is 1 at both ends of the ring, so it closes, but its slope is 0.01 at
        // the start and -0.01 at the end.
        const double wide = (1 + up * (1 - up)) * (1 + 0.01 * round * (1 - round));
        return oval(40 * wide, 20 * wide, 30 * up, round);
    };
    const auto fillet = [](double up, double round) {
        return roundSlot(10 * (1 - std::cos(pi / 2 * up)), 10 * std::sin(pi / 2 * up), round);
    };
    const auto bead = [](double up, double round) {
        return roundSlot(5 * (1 - std::cos(pi * up)), 5 * std::sin(pi * up), round);
    };
    const auto spout = [](double up, double round) {  // to a slot of 70 x 30
        // 20 further in, the corners shrink to their centres, so foot minus centre is the outward
        // step of 20. The upper end takes 0.5 * 40 + 0.75 * 20 = 35 in x and 0 + 15 in y, which is
        // half of 70 x 30.
        const Point foot = roundBox(0, 0, round), centre = roundBox(-20, 0, round);
        const auto at = [&](int c, double wide) {
            return std::lerp(foot[c], wide * centre[c] + 0.75 * (foot[c] - centre[c]), up);
        };
        return Point(at(0, 0.5), at(1, 0), 60 * up);
    };
    const auto edgeOfLid = [](double up, double round) {
        return roundBox(-10 * (1 - std::cos(pi / 2 * up)), 10 * std::sin(pi / 2 * up), round);
    };
    // It leaves its foot level, at a radius of 200, and arrives upright at 100.
    const auto collar = [](double up, double round) {
        const double radius = 200 - 100 * std::sin(pi / 2 * up);
        return oval(radius, radius, 100 * (1 - std::cos(pi / 2 * up)), round);
    };
    const auto onBowedHead = [](Point place) {
        return Point(place[0], place[1], place[2] + place[0] * place[0] / 1000);
    };
    const auto brim = [=](double up, double round) {
        // Up to 0.5 a quarter round goes from radius 50 at a height of 10 down to 60 at 0. After
        // that it runs out to 75, flat but for the bow. The ring at 0.5 is where both meet.
        const double a = pi * std::min(up, 0.5), flat = 30 * std::max(0., up - 0.5),
                     radius = 60 - 10 * std::cos(a) + flat;
        return onBowedHead(oval(radius, radius, 10 - 10 * std::sin(a), round));
    };
    const auto bowl = [=](double up, double round) {
        // The floor reaches a radius of 56 at up = 0.5, and a quarter round of 4 then takes it to
        // 60, where it is upright.
        const double a = pi * std::max(0., up - 0.5), radius = 112 * std::min(up, 0.5) + 4 * std::sin(a);
        return onBowedHead(oval(1.5 * radius, radius, 4 - 4 * std::cos(a), round));
    };
    const auto crown = [](double up, double round) {
        // Below 0.5 the angle stays 0, which leaves a wall of 15. The dome starts upright on it,
        // so there is no kink at the ring.
        const double a = pi * std::max(0., up - 0.5), radius = 60 * std::cos(a);
        return oval(radius, radius, 20 * std::sin(a) + 30 * std::min(0., up - 0.5), round);
    };
    // Its lines begin with two control points in one place.
    const auto stoppedCollar = [](double up, double round) {
        const double radius = 18 - 8 * smooth(up);
        return oval(radius, radius, 10 * up * up, round);
    };
    const auto halfBoat = [](double up, double round) {  // from a raked stem to a transom
        // At up = 0 the width is 0 and the section is the stem, from (0, 0, -30) to (-10, 0, 0).
        // Round goes from the keel to the upper edge.
        const double a = pi / 2 * round, wide = 40 * up * (2 - up), rake = 10 * (1 - up);
        return Point(200 * up - rake * (1 - std::cos(a)), wide * std::sin(a), -30 * std::cos(a));
    };
    const auto fender = [](double up, double round) {
        // Both are cubics by their control values: the height has 0, h, h, 0 with h from 30 to 36,
        // so its crest is at 22.5 to 27, and aside has 0, 0.15, 0.85, 1. The rails bow aside by 4
        // halfway, while the arches narrow from 40 to 25.
        const double t = up, s = 1 - t, high = 3 * s * t * std::lerp(30, 36, round),
                     aside = 3 * s * s * t * 0.15 + 3 * s * t * t * 0.85 + t * t * t;
        return Point(100 * round, 16 * round * (1 - round) + aside * std::lerp(40, 25, round), high);
    };
    // The path rises to 40 halfway, but the profile stays in its upright plane and doesn't tilt
    // with it. A turn of pi is half a round, and pi / 2 a quarter.
    const auto overRoof = [](double radius, double turn) {
        return [=](double up, double round) {
            const double a = turn * round;
            return Point(200 * up, -radius * std::cos(a), 160 * up * (1 - up) + radius * std::sin(a));
        };
    };
    // The height starts with slope 0 while aside has 2, so it leaves the foot level; at the neck
    // aside stands still and it arrives upright.
    const auto levelAtFoot = [](double up, double round) {
        return betweenOutlines(0, 1 - (1 - up) * (1 - up), up * up, round);
    };
    const auto bowed = [](double up, double round) {
        return betweenOutlines(10, up * (1 + up) / 2, up * (3 - up) / 2, round);
    };
    // aside has a slope of 1.5 at both ends while the height has none, which makes both ends
    // level.
    const auto levelAtBoth = [](double up, double round) {
        return betweenOutlines(0, up * (1.5 - up * (1.5 - up)), smooth(up), round);
    };
    const auto betweenCollars = [](double up, double round) {
        // t is 0 in the first third and 1 in the last, so these are upright collars, from -60 to 0
        // and from 60 to 120. The change of outline happens between them.
        const double t = std::clamp(3 * up - 1, 0., 1.);
        return betweenOutlines(0, smooth(t), t + std::min(0., 3 * up - 1) + std::max(0., 3 * up - 2), round);
    };
    const auto tilted = [](double up, double round) {
        // Lines are straight from the foot to a neck whose plane rises by half of x: with a radius
        // of 20 its heights go from 50 to 70.
        const Point foot = betweenOutlines(10, 0, 0, round), neck = betweenOutlines(10, 1, 1, round);
        return Point(std::lerp(foot[0], neck[0], up), std::lerp(foot[1], neck[1], up),
                     up * (neck[2] + neck[0] / 2));
    };
    // In eighths beginning with a corner, odd sixteenths are the middles: 1/16 is within the first
    // corner and 3/16 in the middle of the first side.
    const std::vector<double> sides{1. / 16 + 1. / 8, 7. / 16, 11. / 16, 15. / 16},
        corners{1. / 16, 5. / 16, 9. / 16, 13. / 16};
    // The last number has to fit the shape's own division: 8 for betweenOutlines, 12 for roundBox,
    // 4 for rectangle and roundSlot. Ovals need no cut and keep 1.
    return {
        {"sharp rectangle that a funnel leaves level", levelAtFoot, {0, 1}, corners, 0.005, 8},
        {"lines that meet in pairs",
         bowed,
         {0, 1},
         {0, 1. / 8, 1. / 4, 3. / 8, 0.5, 5. / 8, 0.75, 7. / 8},
         0.005,
         8},
        {"sharp funnel between level ends", levelAtBoth, {0, 1}, sides, 0.005, 8},
        {"sharp funnel with a ring and lines to its corners",
         levelAtBoth,
         {0, 0.5, 1},
         {1. / 16, 3. / 16, 5. / 16, 7. / 16, 9. / 16, 11. / 16, 13. / 16, 15. / 16},
         0.01,
         8},
        {"duct between two collars", betweenCollars, {0, 1. / 3, 2. / 3, 1}, sides, 0.005, 8},
        {"duct with two lines", betweenCollars, {0, 1. / 3, 2. / 3, 1}, {sides[0], sides[2]}, 0.005, 8},
        {"duct to a tilted neck, with few lines", tilted, {0, 1}, {0.2, 0.65}, 1.2, 8},
        {"flask with one line", flask, {0, 0.5, 1}, {0}, 0.1},
        {"bottle with two lines", bottle, {0, 0.5, 1}, {0, 0.5}, 0.01},
        {"oval funnel", funnel, {0, 1}, {0, 0.5}, 0.25},
        {"half of a flat dome", halfDome, {0, 0.5}, {0, 1. / 3, 2. / 3, 1}, 0.7},
        {"dome below a cross", dome, {0}, {0, 0.25, 0.5, 0.75}, 0.005},
        {"dome below a cross at an angle", dome, {0}, {0.05, 0.3, 0.55, 0.8}, 0.005},
        {"dome with a flat top", flatTop, {0}, {0, 0.25, 0.5, 0.75}, 0.005},
        {"mouse below its ridge", mouse, {0, 0.5, 1}, {}, 0.4},
        {"mouse that is flat in front", flatInFront, {0, 0.5, 1}, {}, 0.5},
        {"mouse with two sections", mouse, {0, 0.5, 1}, {0.3, 0.7}, 0.12},
        {"cap with two sections", cap, {0, 0.5, 1}, {0.3, 0.7}, 0.1},
        {"lid with a steep edge", lid, {0}, {0, 0.25, 0.5, 0.75}, 0.005},
        {"beehive with five lines", beehive, {0}, {0, 0.2, 0.4, 0.6, 0.8}, 0.005},
        {"pyramid with lines from the middles of its sides",
         pyramid,
         {0},
         {0.125, 0.375, 0.625, 0.875},
         0.001,
         4},
        {"tent with lines from the middles of its sides", tent, {0}, {0.125, 0.375, 0.625, 0.875}, 0.005, 4},
        {"tent with lines from its corners", tent, {0}, {0, 0.25, 0.5, 0.75}, 0.005, 4},
        {"pyramid with lines beside its round corners",
         roundPyramid,
         {0},
         {1. / 12, 2. / 12, 4. / 12, 5. / 12, 7. / 12, 8. / 12, 10. / 12, 11. / 12},
         0.005,
         12},
        {"spinning top with three lines", top, {0.5}, {0, 1. / 3, 2. / 3}, 0.005},
        {"eighth of a flat ellipsoid", eighth, {0}, {0, 1}, 0.005},
        {"basket whose rings hardly close", basket, {0, 1}, {0, 0.5}, 0.005},
        {"fillet round a slot", fillet, {0, 1}, {0.125, 0.375, 0.625, 0.875}, 0.05, 4},
        {"bead round a slot with lines in its ends",
         bead,
         {0, 1},
         {2. / 16, 5. / 16, 6. / 16, 7. / 16, 10. / 16, 13. / 16, 14. / 16, 15. / 16},
         0.01,
         4},
        {"spout from a round rectangle to a slot",
         spout,
         {0, 1},
         {0, 0.125, 0.25, 0.375, 0.5, 0.625, 0.75, 0.875},
         0.02,
         12},
        {"round edge of a lid", edgeOfLid, {0, 1}, {0, 0.25, 0.5, 0.75}, 0.001, 12},
        {"the same with lines in its corners", edgeOfLid, {0, 1}, {0.125, 0.375, 0.625, 0.875}, 0.001, 12},
        {"collar with six lines", collar, {0, 0.5, 1}, {0, 1. / 6, 1. / 3, 0.5, 2. / 3, 5. / 6}, 0.001},
        {"collar with lines that stop at its foot", stoppedCollar, {0, 1}, {0, 0.5}, 0.005},
        {"brim of a hat, bowed", brim, {0, 0.5, 1}, {0, 0.25, 0.5, 0.75}, 0.02},
        {"bowed floor beside a round foot, below lines that cross it aslant",
         bowl,
         {0.5, 1},
         {0, 0.125, 0.25, 0.375, 0.5, 0.625, 0.75, 0.875},
         0.02},
        {"flat dome on an upright wall", crown, {0, 0.5}, {0, 0.25, 0.5, 0.75}, 0.01},
        {"half of a boat with a chine", halfBoat, {0, 1. / 3, 2. / 3, 1}, {0, 0.5, 1}, 0.4},
        {"bead over a roof", overRoof(8, pi), {0, 1}, {0, 1}, 0.01},
        {"quarter round over a roof", overRoof(8, pi / 2), {0, 1}, {0, 1}, 0.01},
        {"unlike arches between rails that bow to one side", fender, {0, 1}, {0, 1}, 0.3},
    };
}

/// Nothing where it is only a point.
ZqOwned<zq_spline> drawn(const std::function<Point(double)>& at) {
    // The place halfway is needed because a closed ring has the same start and end. Callers have
    // to expect null, as for a side that has shrunk to a point.
    if (distance(at(0), at(0.5)) + distance(at(0.5), at(1)) < 1e-6) return nullptr;
    nurbs::FittedFunction f;
    f.degree = 5, f.joints = {0.5};
    f.value = [&](double t, double* out) { return std::copy_n(at(t).data(), 3, out), true; };
    return ZqOwned<zq_spline>(nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-6))));
}

/// How far places of the true shape are from the faces between its curves.
double offBetween(const Case& its, bool isTurned) {
    std::vector<ZqOwned<zq_spline>> curves;
    // Turned round, the curves run backwards and, further down, also come in the opposite order.
    // The faces have to be as good, whatever way the network was drawn.
    const auto draw = [&](const std::function<Point(double)>& at) {
        if (auto curve = drawn([&](double t) { return at(isTurned ? 1 - t : t); }))
            curves.push_back(std::move(curve));
    };
    // A piece stops just short of its end, so that its last place still comes from its own part of
    // the shape: for 8 pieces, the first one stays below 1/8 and doesn't slip into part 1.
    for (const double up : its.rings)
        for (int k = 0; k < its.pieces; ++k)
            draw([&](double t) { return its.place(up, (k + std::clamp(t, 0., 1 - 1e-12)) / its.pieces); });
    for (const double round : its.lines) draw([&](double t) { return its.place(t, round); });
    if (isTurned) std::ranges::reverse(curves);
    std::vector<NetworkCurve> network;
    // The network holds bare pointers, so curves must not lose its elements while that is in use.
    for (const auto& curve : curves) network.push_back({curve.get()});
    const std::vector<NetworkFace> faces = MS_curve_network(network);
    std::vector<nurbs::SurfaceSearch> searches;
    for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
    constexpr int kSteps = 12;
    double most = 0;
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; j <= kSteps; ++j) {
            // The way measured is from the true shape to the faces, at 13 x 13 places with the
            // borders among them. The distance so far is the limit for the next face. Without any
            // face it stays infinite and the test fails.
            const Point place = its.place(double(i) / kSteps, double(j) / kSteps);
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            most = std::max(most, least);
        }
    return most;
}

TEST(LedNetworks, FollowTheirCurvesBetweenThem) {
    for (const Case& its : cases())
        for (const bool isTurned : {false, true})
            EXPECT_LT(offBetween(its, isTurned), its.off) << its.name << (isTurned ? ", turned round" : "");
}

/// A body with straight walls becomes a round neck. A ring between both says nothing of how the surface leaves the walls between its lines.
TEST(LedNetworks, GoOnSmoothlyFromStraightWalls) {
    const auto bottle = [](double up, double round) {
        // Up to half the height t is 0 and the walls are straight. The neck's polynomial has no
        // slope and no second derivative at either end, so the true shape leaves the walls without
        // a jump in curvature. far scales a direction onto |x|^power + |y|^power = 1, from a
        // squarish 4 to an ellipse at 2.
        const double t = std::clamp(2 * up - 1, 0., 1.), neck = t * t * t * (10 - t * (15 - 6 * t)),
                     power = std::lerp(4, 2, neck), x = std::cos(2 * pi * round),
                     y = std::sin(2 * pi * round),
                     far = std::pow(std::pow(std::abs(x), power) + std::pow(std::abs(y), power), -1 / power);
        return Point(std::lerp(35, 12, neck) * far * x, std::lerp(25, 12, neck) * far * y, 150 * up);
    };
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<NetworkCurve> network;
    for (const double up : {0., 0.5, 0.75, 1.})
        curves.push_back(drawn([&](double t) { return bottle(up, t); }));
    for (const double round : {0., 0.25, 0.5, 0.75})
        curves.push_back(drawn([&](double t) { return bottle(t, round); }));
    for (const auto& curve : curves) network.push_back({curve.get()});
    std::vector<NetworkEdge> edges;
    const std::vector<NetworkFace> faces = MS_curve_network(network, {}, nullptr, &edges);
    // Four rings make three bands, and four lines divide each of them into four.
    EXPECT_EQ(faces.size(), 12);
    constexpr double kVisible = 0.1 * pi / 180;
    std::erase_if(edges, [](const NetworkEdge& its) { return !its.isJoint; });
    for (const NetworkEdge& edge : edges)
        EXPECT_LT(edge.left.angle, kVisible) << "at a height of " << edge.from[2];

    // It is as symmetric as its curves.
    std::vector<nurbs::SurfaceSearch> searches;
    for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
    for (const NetworkFace& face : faces)
        for (const double u : {0.25, 0.5, 0.75}) {
            Point place = nurbs::pointAt(*face.surface, u, 0.5);
            // The curves are alike on both sides of x = 0, so a place mirrored there has to lie on
            // some face again.
            place[0] = -place[0];
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            EXPECT_LT(least, 1e-3);
        }
}

/// Handles of 15 make lines unlike where outlines are near each other on one side, and far apart on the other.
TEST(LedNetworks, LeaveARimLevelWhereUnlikeLinesDo) {
    for (const double radius : {0., 10.}) {
        const auto onFoot = [=](double round) { return betweenOutlines(radius, 0, 0, round); };
        std::vector<ZqOwned<zq_spline>> curves;
        // Flags serve as 0 and 1 for both aside and up, which gives the foot and the neck. The
        // neck's sides are points, as are the corners of the sharp foot, and those pieces are
        // dropped.
        for (int k = 0; k < 8; ++k)
            for (const bool isHigh : {false, true}) {
                auto piece = drawn([=](double t) {
                    return betweenOutlines(radius, isHigh, isHigh, (k + std::min(t, 1 - 1e-12)) / 8);
                });
                if (piece) curves.push_back(std::move(piece));
            }
        for (const double round : {3. / 16, 7. / 16, 11. / 16, 15. / 16})
            curves.push_back(drawn([=](double t) {
                // On a long side foot and neck are 10 apart, and 15 / 10 is cut to 0.6; on a short
                // side they are 40 apart, which gives 0.375. So neighbouring lines start with
                // unlike handles.
                const double wide = distance(onFoot(round), betweenOutlines(radius, 1, 0, round)),
                             handle = std::min(15 / wide, 0.6), s = 1 - t;
                // Control values are 0, handle, 1, 1 aside and 0, 0, 0.6, 1 upwards. The first two
                // heights are equal, so each line leaves the foot level, and it arrives upright.
                const double aside = 3 * s * s * t * handle + t * t * (3 - 2 * t),
                             up = 3 * s * t * t * 0.6 + t * t * t;
                return betweenOutlines(radius, aside, up, round);
            }));
        std::vector<NetworkCurve> network;
        for (const auto& curve : curves) network.push_back({curve.get()});
        const std::vector<NetworkFace> faces = MS_curve_network(network);
        for (int k = 0; k < 40; ++k) {
            const Point place = onFoot((k + 0.5) / 40);
            nurbs::SurfacePoint nearest;
            const zq_surface* beside = nullptr;
            double least = HUGE_VAL;
            for (const NetworkFace& face : faces)
                if (nurbs::SurfacePoint found;
                    nurbs::SurfaceSearch(face.surface.get()).closest(place.data(), found, least))
                    least = found.distance, nearest = found, beside = face.surface.get();
            // This has to stop the test, not just note a failure: if no face was found, beside is
            // still null and is used next.
            ASSERT_LT(least, 0.01);
            // The sign is left out because a face may look either way. 0.999 allows a tilt of
            // about 2.6 degrees.
            EXPECT_GT(std::abs(nurbs::normalAt(*beside, nearest.u, nearest.v)[2]), 0.999)
                << radius << " at " << place[0] << ", " << place[1];
        }
    }
}

/// As where it runs along the inside of a crescent: it can't tell how wide that is.
TEST(LedNetworks, ALineThroughTheMiddleOfSectionsMovesThem) {
    using curvenet::LedSections;
    Eigen::Matrix3Xd middles = Eigen::Matrix3Xd::Zero(3, 2);
    middles(2, 1) = 10;
    const Eigen::Matrix3d flat = Eigen::Vector3d(1, 1, 0).asDiagonal();
    // The same places go in twice, so the line has no distance from the middles. A scale taken
    // from that distance would divide by 0; moving the sections has to do without it.
    const LedSections sections({middles, middles, flat, 6}, LedSections::How::Moving);
    Eigen::MatrixXd off = Eigen::RowVector3d(1, 2, 3);
    // lead changes off in place, so it has to run before the next check: what is left of the
    // offset is then 0, where it was 3.74 long before.
    EXPECT_TRUE(sections.lead(off).allFinite());
    EXPECT_NEAR(off.norm(), 0, 1e-12);
}

}  // namespace
