// Pans and trays whose floor falls or rises, with a round foot all along it.
#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

// Depends on x alone, so the floor is level across y. At x = 60 it has risen by 2.4, at x = 100 by
// about 6.7.
double floorAt(const Point& place) {
    return place[0] * place[0] / 1500;
}

/// Stands on the floor.
ZqOwned<zq_spline> curveAlong(const std::function<Point(double)>& at) {
    // Callers give heights above a level floor; each sampled point is then raised by the floor
    // height at its own x and y. A line that is straight in plan therefore comes out bowed
    // wherever x changes along it.
    nurbs::FittedFunction along;
    along.degree = 5;
    along.value = [&](double t, double* out) {
        Point place = at(t);
        place[2] += floorAt(place);
        return std::copy_n(place.data(), 3, out), true;
    };
    return ZqOwned<zq_spline>(nurbs::asSpline(std::move(*nurbs::fitFunction(along, 1e-6))));
}

constexpr double kHeight = 40, kBrim = 10;

/// Rings along the foot and the rim, or round a brim, and lines from side to side. A bare floor has none.
Curves panOf(const Outline& pan, double foot, int lines, double lip, bool isBare) {
    Curves curves;
    const auto straight = [&](const Point& from, const Point& to) {
        curves.push_back(curveAlong([&](double t) { return from + t * (to - from); }));
    };
    // Pairs of offset from the outline, negative inwards, and height. With foot 4 and no lip these
    // are the foot's inner edge (-4, 0), its upper edge (0, 4) and the rim (0, 40). A lip of 3
    // ends the wall at 37 and adds rings at (3, 40) and (13, 40).
    std::vector<std::pair<double, double>> rings{{-foot, 0}, {0, foot}, {0, kHeight - lip}};
    if (lip > 0) rings.insert(rings.end(), {{lip, kHeight}, {lip + kBrim, kHeight}});
    for (const auto& [outside, z] : rings)
        for (int corner = 0; corner < 4; ++corner) {
            curves.push_back(curveAlong([&](double t) { return pan.at(corner, t, outside, z); }));
            const Point end = pan.at(corner, 1, outside, z), next = pan.at((corner + 1) % 4, 0, outside, z);
            // Corners that already meet, as on a round pan, need no side between them; a line of
            // no length would be left otherwise.
            if (distance(end, next) > 1e-9) straight(end, next);
        }
    for (int line = 0; line < lines; ++line) {
        // Here width and depth count from the middle. For 60 and a foot of 4, inner is 1 - 4/60,
        // so the line across the floor ends at 56, right on the foot's inner ring.
        const double angle = line * M_PI / lines, x = pan.width * std::cos(angle),
                     y = pan.depth * std::sin(angle), inner = 1 - foot / std::hypot(x, y);
        if (!isBare) straight({-inner * x, -inner * y, 0}, {inner * x, inner * y, 0});
        for (const int side : {-1, 1}) {
            const auto at = [&](double inside, double z) {
                const double share = side * (1 - inside / std::hypot(x, y));
                return Point(share * x, share * y, z);
            };
            // A quarter circle that leaves the floor level at t = 0, a foot's radius inside the
            // wall, and reaches the wall upright at t = 1.
            curves.push_back(curveAlong([&](double t) {
                const double angle = t * M_PI / 2;
                return at(foot * (1 - std::sin(angle)), foot * (1 - std::cos(angle)));
            }));
            straight(at(0, foot), at(0, kHeight - lip));
            if (!(lip > 0)) continue;
            // Bends the other way: upright at the wall's top, level once it is a lip's radius
            // outside.
            curves.push_back(curveAlong([&](double t) {
                const double angle = t * M_PI / 2;
                return at(lip * (std::cos(angle) - 1), kHeight - lip + lip * std::sin(angle));
            }));
            straight(at(-lip, kHeight), at(-lip - kBrim, kHeight));
        }
    }
    return curves;
}

// Scaling the control points scales the whole curve. The floor heights are already in z and stay
// as they were.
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
        double width, lip;
        bool isBare = false;
    } cases[] = {{{60, 60, 60}, 4, 2, 1, 0},       {{60, 60, 60}, 14, 2, 1, 0},
                 {{60, 60, 25}, 8, 2, 1, 0},       {{100, 60, 15}, 4, 2, 1, 0},
                 {{60, 60, 60}, 8, 4, 1.5, 0},  // some of the lines lead aslant over the foot of an oval
                 {{60, 60, 60}, 8, 4, 1.5, 3},     {{60, 60, 60}, 4, 2, 1, 0, true},
                 {{100, 60, 15}, 8, 2, 1, 0, true}};
    for (const auto& [pan, foot, lines, width, lip, isBare] : cases) {
        SCOPED_TRACE(testing::Message()
                     << pan.width << " " << pan.radius << " " << foot << " " << width << " " << lip);
        const Curves curves = panOf(pan, foot, lines, lip, isBare);
        stretch(curves, width);
        double off = 0;
        int places = 0;
        checkAll(facesBetween(curves), [&](Point place) {
            // Undoes the stretch, since the outline and the floor are known only in unstretched
            // coordinates.
            place[0] /= width;
            const double outside = pan.outside(place), z = place[2] - floorAt(place);
            // Farther in than the foot, only height above the floor counts. Past the lip's radius
            // the brim must lie at kHeight; before that, points must keep the lip's radius from
            // its centre, so for a lip of 3 both (0, 37) and (3, 40) give zero. Foot and wall are
            // not measured.
            if (outside < -foot)
                ++places, off = std::max(off, std::abs(z));
            else if (lip > 0 && z > kHeight - lip)
                off = std::max(off, outside > lip
                                        ? std::abs(z - kHeight)
                                        : std::abs(std::hypot(lip - outside, z - kHeight + lip) - lip));
        });
        // Without points on the floor, off would stay 0 and the next check would pass for nothing.
        EXPECT_GT(places, 1000);
        EXPECT_LT(off, isBare ? 0.1 : 0.01);  // only the lines beside a bare floor tell how it rises
    }
}
