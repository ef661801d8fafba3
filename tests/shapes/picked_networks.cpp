// However curves are picked, and wherever a drawing lies, the same surfaces go through it.
#include <algorithm>
#include <random>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surfaces.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

struct Case {
    const char* name;
    Curves curves;
};

// Handles stand straight above `low` and straight below `high` at half the height, so the line
// leaves and arrives upright and goes sideways in between.
zq_spline* lineUp(const Point& low, const Point& high) {
    const double middle = (low[2] + high[2]) / 2;
    return bezier({low, {low[0], low[1], middle}, {high[0], high[1], middle}, high});
}

/// From a box to a round mouth that leans over, with lines from its corners and from the middles of its sides.
Curves boxToMouth() {
    constexpr double kHalf = 100, kHeight = 150, kRadius = 80, kTilt = 0.35;
    // `across` is the mouth's leaning diameter. Together with y it spans the mouth, and the
    // circle's axis {-sin, 0, cos} is square to both.
    const qxLinear::Vector across(std::cos(kTilt), 0, std::sin(kTilt));
    const Point centre(0, 0, kHeight),
        corners[] = {{kHalf, kHalf, 0}, {-kHalf, kHalf, 0}, {-kHalf, -kHalf, 0}, {kHalf, -kHalf, 0}};
    Curves curves;
    curves.emplace_back(circle(centre, kRadius, {-across[2], 0, across[0]}));
    // Counted in quarter turns from `across`: whole numbers face the middles of the box's sides,
    // halves its corners.
    const auto mouthAt = [&](double quarters) {
        const double angle = quarters * M_PI / 2;
        return centre + kRadius * (std::cos(angle) * across + std::sin(angle) * qxLinear::Vector(0, 1, 0));
    };
    for (int i = 0; i < 4; ++i) {
        // The side that ends at this corner comes from the one before it; for i = 0 that is corner
        // 3, and the side's middle (100, 0, 0) is led to mouthAt(0).
        const Point &corner = corners[i], &before = corners[(i + 3) % 4];
        curves.emplace_back(polyline({before, corner}));
        curves.emplace_back(lineUp(corner, mouthAt(i + 0.5)));
        curves.emplace_back(lineUp(before + 0.5 * (corner - before), mouthAt(i)));
    }
    return curves;
}

/// From a sharp outline through a round one to another, each further aside, with lines up the middles of both ends: folds fade out on the way.
Curves fadingFolds() {
    constexpr double kStep = 35, kAside = 9;
    Curves curves;
    curves.emplace_back(polyline({{22, 16, 0}, {-22, 16, 0}, {-22, -16, 0}, {22, -16, 0}, {22, 16, 0}}));
    for (const int i : {1, 2}) {
        curves.push_back(Outline{22 + 14. * i, 16 + 9.5 * i, 7.5 * i}.wholeRing(0, i * kStep));
        for (int k = 0; k < curves.back()->cvCount(); ++k) {
            double* const cv = curves.back()->cv(k);
            // Control points carry their weight multiplied in, so a shift has to be multiplied by
            // it too; otherwise the arcs of the ring would be bent out of shape.
            cv[0] += i * kAside * curves.back()->weight(k);
        }
    }
    for (const int side : {-1, 1}) {
        // Where the three outlines cross y = 0 on this side: 22, 45 and 68 on the right, -22, -27
        // and -32 on the left, as the upper two are shifted by 9 and 18.
        const double low = 22 * side, middle = 36 * side + kAside, high = 50 * side + 2 * kAside;
        // Both parts have the same handle where they meet at z = 35, on the right 11.5 across and
        // 10.5 up, so the line runs on smoothly though it is drawn as two curves. Its outer ends
        // are upright.
        curves.emplace_back(
            bezier({{low, 0, 0}, {low, 0, 14}, {(low + middle) / 2, 0, 24.5}, {middle, 0, 35}}));
        curves.emplace_back(
            bezier({{middle, 0, 35}, {(middle + high) / 2, 0, 45.5}, {high, 0, 56}, {high, 0, 70}}));
    }
    return curves;
}

/// Narrow in front, and bent both ways.
Curves saddle() {
    constexpr int kLines = 4;
    const auto at = [](double u, double v) {
        // The width shrinks from 90 to 20 by a smooth step that is level at v = 0 and v = 1. The
        // height curves up along y and down along x.
        const double x = 2 * u - 1, y = 2 * v - 1, width = 90 - 70 * v * v * (3 - 2 * v);
        return Point(width * x, 250 * v, 15 * y * y - 40 * x * x);
    };
    Curves curves;
    for (int i = 0; i < kLines; ++i)
        for (const bool isAcross : {false, true}) {
            nurbs::FittedFunction line;
            const double share = double(i) / (kLines - 1);
            line.value = [&](double t, double* out) {
                return std::copy_n((isAcross ? at(t, share) : at(share, t)).data(), 3, out), true;
            };
            line.degree = 5;
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(line, 1e-5))));
        }
    return curves;
}

/// Between three sides that go on from lines into arcs near their middles.
Curves roundedTriangle() {
    Curves curves;
    curves.emplace_back(arc({0, 0, 10}, {35, 0, 19}, {70, 0, 0}));
    curves.emplace_back(rounded({{70, 0, 0}, {70, 30, 23}, {70, 100, 10}}, 10));
    curves.emplace_back(rounded({{70, 100, 10}, {28, 40, 34}, {0, 0, 10}}, 12));
    return curves;
}

/// Control points of an arched line's part.
std::array<Point, 3> archBetween(double from, double to) {
    const auto heightAt = [](double x) { return x * (100 - x) / 125; };
    // The middle control point of a parabola lies where the tangents at its ends cross, halfway in
    // x. From 0 to 40 that is 20 * 0.8 = 16 high, between ends at 0 and 19.2.
    const double half = (to - from) / 2, slope = (100 - 2 * from) / 125;
    return {
        {{from, 0, heightAt(from)}, {from + half, 0, heightAt(from) + half * slope}, {to, 0, heightAt(to)}}};
}
/// It ends there.
ZqOwned<zq_surface> panelBehind(const std::array<Point, 3>& edge) {
    ZqOwned<zq_surface> panel(zq_bld_srf_Bez(3, 2, 2, 0));
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            // Row 0 is the edge itself; the others go back along -y, away from the face in the
            // test, and down in even steps, so the panel is straight that way.
            const Point place = edge[i] + qxLinear::Vector(0, -15. * j, -4. * j);
            std::copy_n(place.data(), 3, panel->cv(i, j));
        }
    return panel;
}

/// Where the drawing lies when its axes change places and sides.
Point moved(const Point& p, int way) {
    // Way 1 is a quarter turn about z, which takes (1, 2, 3) to (-2, 1, 3); way 2 mirrors y. That
    // one is its own inverse, so movedBack() treats just the quarter turn apart.
    return way == 0 ? p : way == 1 ? Point(-p[1], p[0], p[2]) : Point(p[0], -p[1], p[2]);
}
Point movedBack(const Point& p, int way) {
    return way == 1 ? Point(p[1], -p[0], p[2]) : moved(p, way);
}

// Takes places on `faces` back to the drawing and on to where `others` lie, and returns the
// greatest distance from there to the nearest of these. It is one-sided: parts that `faces` lack
// go unnoticed, so the first test calls it both ways.
double farthest(const std::vector<NetworkFace>& faces, int way, const std::vector<NetworkFace>& others,
                int othersWay) {
    std::vector<nurbs::SurfaceSearch> all;
    for (const NetworkFace& its : others) all.emplace_back(its.surface.get());
    double most = 0;
    checkAll(faces, [&](const Point& place) {
        const Point its = moved(movedBack(place, way), othersWay);
        nurbs::SurfacePoint found{};
        double least = HUGE_VAL;
        for (const nurbs::SurfaceSearch& search : all)
            if (search.closest(its.data(), found, least)) least = found.distance;
        most = std::max(most, least);
    });
    return most;
}

}  // namespace

TEST(PickedNetworks, AreTheSameHoweverTheyArePickedAndTurned) {
    constexpr double kSame = 0.01;
    Case cases[] = {{"box to a leaning mouth", boxToMouth()},
                    {"folds that fade out", fadingFolds()},
                    {"saddle", saddle()},
                    {"rounded triangle", roundedTriangle()}};
    for (auto& [name, drawn] : cases) {
        const std::vector<NetworkFace> first = facesBetween(drawn);
        ASSERT_FALSE(first.empty()) << name;
        // A fixed seed makes the picks repeatable from run to run. Drawing goes on through the
        // three ways, so they don't begin from the same numbers.
        std::mt19937 random(1);
        for (const int way : {0, 1, 2}) {
            Curves curves;
            for (const auto& its : drawn) {
                curves.emplace_back(zq_bs_copy(its.get()));
                // Turning and mirroring leave the origin in place, so they may be applied to
                // weighted coordinates directly; the weight stays as copied.
                for (int i = 0; i < its->cvCount(); ++i)
                    std::copy_n(moved(Point(its->cv(i)), way).data(), 3, curves.back()->cv(i));
                if (random() % 2) zq_bs_dir_rev(curves.back().get());
            }
            std::ranges::shuffle(curves, random);
            const std::vector<NetworkFace> faces = facesBetween(curves);
            EXPECT_EQ(faces.size(), first.size()) << name << ' ' << way;
            EXPECT_LT(farthest(faces, way, first, 0), kSame) << name << ' ' << way;
            EXPECT_LT(farthest(first, 0, faces, way), kSame) << name << ' ' << way;
        }
    }
}

/// One side of the face consists of two edges.
TEST(PickedNetworks, LeavePanelsAlikeWhicheverWayTheirEdgesRun) {
    constexpr double kSame = 0.01;
    const std::array<Point, 3> parts[] = {archBetween(0, 40), archBetween(40, 100)};
    const ZqOwned<zq_surface> panels[] = {panelBehind(parts[0]), panelBehind(parts[1])};
    // The two edges come first, so indices 0 and 1 name them both when they are turned and when
    // they get the panels behind them as neighbours.
    const auto facesWith = [&](bool isFirstTurned, bool isSecondTurned) {
        Curves curves;
        for (const auto& part : parts) curves.emplace_back(bezier({part.begin(), part.end()}));
        curves.emplace_back(arc({0, 60, 0}, {50, 60, 10}, {100, 60, 0}));
        for (const double x : {0., 100.}) curves.emplace_back(bezier({{x, 0, 0}, {x, 30, 8}, {x, 60, 0}}));
        if (isFirstTurned) zq_bs_dir_rev(curves[0].get());
        if (isSecondTurned) zq_bs_dir_rev(curves[1].get());
        std::vector<NetworkCurve> all;
        for (const auto& curve : curves) all.push_back({curve.get()});
        for (const int i : {0, 1}) all[i].neighbour = panels[i].get();
        return MS_curve_network(all, {.gap = 0.01, .angle = kAngle, .curvature = 0.1, .mostSpans = 100});
    };
    const std::vector<NetworkFace> drawn = facesWith(false, false);
    ASSERT_EQ(drawn.size(), 1U);
    for (const bool isFirstTurned : {false, true})
        EXPECT_LT(farthest(facesWith(isFirstTurned, true), 0, drawn, 0), kSame) << isFirstTurned;
}
