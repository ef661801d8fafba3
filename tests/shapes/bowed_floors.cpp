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

/// Rings along the foot and the rim, and lines from side to side.
Curves panOf(const Outline& pan, double foot, int lines) {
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
    for (int line = 0; line < lines; ++line) {
        const double angle = line * M_PI / lines, x = pan.width * std::cos(angle),
                     y = pan.depth * std::sin(angle), inner = 1 - foot / std::hypot(x, y);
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

void stretch(const Curves& curves, double times) {
    for (const auto& curve : curves)
        for (int i = 0; i < curve->cvCount(); ++i) curve->cv(i)[0] *= times;
}

}  // namespace

/// However sharply the wall bends beside it: the floor has only its tangent planes in common with that.
TEST(BowedFloors, DontFollowTheirFoot) {
    const struct {
        Outline pan;
        double foot;
        int lines;
        double width, most;
    } cases[] = {{{60, 60, 60}, 4, 2, 1, 0.01},
                 {{60, 60, 60}, 14, 2, 1, 0.01},
                 {{60, 60, 25}, 8, 2, 1, 0.15},
                 {{60, 60, 60}, 8, 4, 1.5, 0.01}};  // some of the lines lead aslant over the foot of an oval
    for (const auto& [pan, foot, lines, width, most] : cases) {
        SCOPED_TRACE(testing::Message() << pan.radius << " " << foot << " " << width);
        const Curves curves = panOf(pan, foot, lines);
        stretch(curves, width);
        double off = 0;
        int places = 0;
        checkAll(facesBetween(curves), [&](Point place) {
            place[0] /= width;
            if (pan.outside(place) > -foot) return;
            ++places, off = std::max(off, std::abs(place[2] - floorAt(place)));
        });
        EXPECT_GT(places, 1000);
        EXPECT_LT(off, most);
    }
}
