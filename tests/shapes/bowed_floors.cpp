// Pans and trays whose floor falls or rises, with a round foot all along it.
#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

double floorAt(const Point& place) {
    return place[0] * place[0] / 1500;
}

/// Stands on the floor.
ZqOwned<zq_spline> curveAlong(const std::function<Point(double)>& at) {
    nurbs::FittedFunction along;
    along.degree = 5;
    along.value = [&](double t, double* out) {
        Point place = at(t);
        place[2] += floorAt(place);
        return std::copy_n(place.data(), 3, out), true;
    };
    return ZqOwned<zq_spline>(nurbs::asSpline(std::move(*nurbs::fitFunction(along, 1e-6))));
}

/// Rings along the foot and the rim, and lines over the middles of all sides.
Curves panOf(const Outline& pan, double foot) {
    constexpr double kHeight = 40;
    Curves curves;
    const auto straight = [&](const Point& from, const Point& to) {
        curves.push_back(curveAlong([&](double t) { return from + t * (to - from); }));
    };
    for (const auto& [outside, z] : {std::pair{-foot, 0.}, {0., foot}, {0., kHeight}})
        for (int corner = 0; corner < 4; ++corner) {
            curves.push_back(curveAlong([&](double t) { return pan.at(corner, t, outside, z); }));
            const Point end = pan.at(corner, 1, outside, z), next = pan.at((corner + 1) % 4, 0, outside, z);
            if (distance(end, next) > 1e-9) straight(end, next);
        }
    for (const auto& [x, y] : {std::pair{pan.width, 0.}, {0., pan.depth}}) {
        const double inner = 1 - foot / std::hypot(x, y);
        straight({-inner * x, -inner * y, 0}, {inner * x, inner * y, 0});
        for (const int side : {-1, 1}) {
            const auto at = [&](double inside, double z) {
                const double share = side * (1 - inside / std::hypot(x, y));
                return Point(share * x, share * y, z);
            };
            curves.push_back(curveAlong([&](double t) {
                const double angle = t * M_PI / 2;
                return at(foot * (1 - std::sin(angle)), foot * (1 - std::cos(angle)));
            }));
            straight(at(0, foot), at(0, kHeight));
        }
    }
    return curves;
}

}  // namespace

/// However sharply the wall bends beside it: the floor has only its tangent planes in common with that.
TEST(BowedFloors, DontFollowTheirFoot) {
    const struct {
        Outline pan;
        double foot, most;
    } cases[] = {{{60, 60, 60}, 4, 0.01}, {{60, 60, 60}, 14, 0.01}, {{60, 60, 25}, 8, 0.15}};
    for (const auto& [pan, foot, most] : cases) {
        SCOPED_TRACE(testing::Message() << pan.radius << " " << foot);
        double off = 0;
        int places = 0;
        checkAll(facesBetween(panOf(pan, foot)), [&](const Point& place) {
            if (pan.outside(place) > -foot) return;
            ++places, off = std::max(off, std::abs(place[2] - floorAt(place)));
        });
        EXPECT_GT(places, 1000);
        EXPECT_LT(off, most);
    }
}
