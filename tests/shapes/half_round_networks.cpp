// Outlines of a straight side and a round one, whose walls meet in mitres that lie in no plane.
#include <array>

#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

constexpr double kRadius = 50;

/// So far outside of a half disc, which lies where y > 0.
double outsideHalfDisc(const Point& p) {
    return std::max(std::hypot(p[0], p[1]) - kRadius, -p[1]);
}
Curves halfDisc(double outside, double z) {
    const double r = kRadius + outside, x = std::sqrt(r * r - outside * outside);
    const Point left(-x, -outside, z), right(x, -outside, z);
    Curves sides;
    sides.emplace_back(polyline({left, right}));
    sides.emplace_back(arc(right, {0, r, z}, left));
    return sides;
}

}  // namespace

/// Drawn by rim, floor and a line on the middle of each side.
TEST(HalfRoundNetworks, TraysKeepTheirSectionUpToMitres) {
    struct Case {
        const char* name;
        std::array<double, 2> middle, rim;  ///< of the section, which begins at the floor: outside, z
        bool isRound;
        double allowed;
    };
    const double slope = std::sqrt(0.5);
    const Case cases[] = {{"round", {10 * slope, 10 - 10 * slope}, {10, 10}, true, 0.002},
                          {"wide", {30 * slope, 30 - 30 * slope}, {30, 30}, true, 0.005},
                          {"straight", {5, 15}, {10, 30}, false, 0.002}};
    for (const Case& its : cases) {
        Curves curves = halfDisc(0, 0);
        std::ranges::move(halfDisc(its.rim[0], its.rim[1]), std::back_inserter(curves));
        for (const double side : {-1., 1.}) {
            const auto at = [&](const std::array<double, 2>& place) {
                return Point(0, side * place[0] + (side > 0 ? kRadius : 0), place[1]);
            };
            curves.emplace_back(its.isRound ? arc(at({}), at(its.middle), at(its.rim))
                                            : polyline({at({}), at(its.rim)}));
        }
        double most = 0, highest = 0;
        const std::vector<NetworkFace> faces = facesBetween(curves);
        checkAll(faces, [&](const Point& p) {
            const double outside = std::max(0., outsideHalfDisc(p)), radius = its.rim[0];
            const double off = its.isRound ? std::hypot(outside, radius - p[2]) - radius
                                           : (its.rim[1] * outside - radius * p[2]) / its.rim[1];
            most = std::max(most, std::abs(off)), highest = std::max(highest, p[2]);
        });
        EXPECT_LT(most, its.allowed) << its.name;
        EXPECT_NEAR(highest, its.rim[1], 0.001) << its.name;
    }
}

/// The mitres between its straight side and the round one are bowed. A hat keeps its section up to these, on a flat panel and on a bent one,
/// between few rings or all of them, and whether they are drawn or not.
TEST(HalfRoundNetworks, HatsKeepTheirSectionBetweenMitres) {
    constexpr double kFoot = 5;
    const auto quarter = [](double x, double z, double radius, double from) {
        return [=](double t) {
            const double angle = from + t * M_PI / 2;
            return std::array{x + radius * std::cos(angle), z + radius * std::sin(angle)};
        };
    };
    const auto line = [](std::array<double, 2> a, std::array<double, 2> b) {
        return [=](double t) { return std::array{std::lerp(a[0], b[0], t), std::lerp(a[1], b[1], t)}; };
    };
    enum Lines { Mitres = 1, Middles = 2, All = 3 };
    struct Case {
        const char* name;
        double radius, bend;  ///< the latter is the panel's, along x or also along y
        Lines lines;
        int innerRings;  ///< between the outer one and the lid's
        double allowed;
        bool isOnBall = false;
        double height = 25, top = 8, brim = 20;
    };
    for (const auto& [name, radius, bend, lines, innerRings, allowed, isOnBall, height, top, brim] :
         {Case{"flat, mitres alone", 50, 0, Mitres, 0, 0.01}, Case{"flat", 50, 0, All, 0, 0.01},
          Case{"flat and small, without mitres", 25, 0, Middles, 0, 0.01},
          Case{"slightly bent", 50, 1. / 1200, All, 3, 0.05},
          Case{"slightly bent, few rings", 50, 1. / 1200, All, 0, 0.1},
          Case{"slightly bent, mitres alone", 50, 1. / 1200, Mitres, 0, 0.1},
          Case{"bent", 50, 1. / 300, All, 3, 0.15}, Case{"small", 30, 1. / 400, All, 1, 0.15},
          Case{"small, mitres far aslant", 25, 1. / 1200, All, 1, 0.1},
          Case{"bent, without mitres", 50, 1. / 400, Middles, 3, 0.05},
          Case{"bent, without mitres, few rings", 50, 1. / 400, Middles, 0, 0.25},
          Case{"high on a ball, without mitres, few rings", 50, 1. / 600, Middles, 0, 0.1, true, 40, 4,
               15}}) {
        // From the brim up to the lid: outside, z.
        const std::function<std::array<double, 2>(double)> section[] = {
            line({brim, 0}, {kFoot, 0}), [=](double t) { return quarter(kFoot, kFoot, kFoot, M_PI)(1 - t); },
            line({0, kFoot}, {0, height - top}), quarter(-top, height - top, top, 0)};
        const auto onPanel = [&, bend = bend, isOnBall = isOnBall](const Point& p) {
            if (bend == 0) return p;
            const double far = 1 / bend + p[2];
            if (const double aside = std::hypot(p[0], p[1]); isOnBall && aside > 0) {
                const double out = far * std::sin(bend * aside) / aside;
                return Point(out * p[0], out * p[1], far * std::cos(bend * aside) - 1 / bend);
            }
            return Point(far * std::sin(bend * p[0]), p[1], far * std::cos(bend * p[0]) - 1 / bend);
        };
        /// Along the straight side or the round one, from mitre to mitre.
        const auto at = [&, radius = radius](bool isRound, double along, const std::array<double, 2>& its) {
            const double r = radius + its[0], x = std::sqrt(r * r - its[0] * its[0]);
            const double end = std::atan2(-its[0], x), angle = std::lerp(end, M_PI - end, along);
            return onPanel(isRound ? Point(r * std::cos(angle), r * std::sin(angle), its[1])
                                   : Point(std::lerp(-x, x, along), -its[0], its[1]));
        };
        Curves curves;
        const auto draw = [&](const std::function<Point(double)>& place) {
            nurbs::FittedFunction curve;
            curve.degree = 5;
            curve.value = [&](double t, double* out) {
                std::copy_n(place(t).data(), 3, out);
                return true;
            };
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(curve, 1e-5))));
        };
        for (const bool isRound : {false, true}) {
            const auto ring = [&](const std::array<double, 2>& its) {
                draw([&](double t) { return at(isRound, t, its); });
            };
            ring(section[0](0)), ring(section[3](1));
            for (const auto& piece : section) {
                if (&piece > section && &piece <= section + innerRings) ring(piece(0));
                if (lines & Mitres) draw([&](double t) { return at(isRound, 0, piece(t)); });
                if (lines & Middles) draw([&](double t) { return at(isRound, 0.5, piece(t)); });
            }
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        double most = 0;
        for (const auto& piece : section)
            for (const bool isRound : {false, true})
                for (const double along : {0.05, 0.2, 0.5, 0.7})
                    most = std::max(most, distanceTo(faces, at(isRound, along, piece(0.5))));
        EXPECT_LT(most, allowed) << name;
    }
}

/// Rings above each other, of which the upper ones lie in one plane.
TEST(HalfRoundNetworks, RingsWithoutLinesAreLids) {
    Curves curves;
    for (const auto& [radius, z] : {std::array{57., 0.}, {65., 8.}, {65., 13.}, {73., 21.}, {88., 21.}})
        for (const double side : {-1., 1.})
            curves.emplace_back(arc({-radius, 0, z}, {0, side * radius, z}, {radius, 0, z}));
    const std::vector<NetworkFace> faces = facesBetween(curves);
    EXPECT_LT(distanceTo(faces, {0, 80, 21}), 0.01);
}
