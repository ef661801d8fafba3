// Trays and hats over outlines that are sharp in some corners and round in others.
#include <array>

#include "nurbs/closest/closest.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

/// Convex, about the z axis: counter-clockwise, each by its place and its radius.
class Corners {
 public:
    // The corners have to go counter-clockwise: a side's direction turned a quarter clockwise then
    // faces outwards. From (-50, -30) to (50, -30) that gives (0, -1).
    Corners(std::vector<std::array<double, 3>> corners) {
        const size_t count = corners.size();
        for (size_t i = 0; i < count; ++i) {
            const auto normal = [&](size_t from) {
                const auto &a = corners[from % count], &b = corners[(from + 1) % count];
                const double length = std::hypot(b[0] - a[0], b[1] - a[1]);
                return Point((b[1] - a[1]) / length, (a[0] - b[0]) / length, 0);
            };
            const auto& [x, y, radius] = corners[i];
            m_all.push_back({{x, y, 0}, normal(i + count - 1), normal(i), radius});
        }
    }
    // A sharp corner has no arc: its at() gives one mitred place for both ends, and the sides meet
    // there. Sides that the arcs use up are left out: with radii of 30 at (50, -30) and (50, 30)
    // nothing of the 60 between them remains.
    Curves ring(double outside, double z) const {
        Curves pieces;
        for (size_t i = 0; i < m_all.size(); ++i) {
            const Corner &its = m_all[i], &next = m_all[(i + 1) % m_all.size()];
            const Point end = its.at(1, outside, z), start = next.at(0, outside, z);
            if (its.radius > 0) pieces.emplace_back(arc(its.at(0, outside, z), its.at(0.5, outside, z), end));
            if (distance(end, start) > 1e-9) pieces.emplace_back(polyline({end, start}));
        }
        return pieces;
    }
    // The inverse of ring(): a place of ring(20, z) gives 20, and one within the outline a
    // negative number. Taking the greatest value over the corners needs a convex outline.
    double outside(const Point& p) const {
        double most = -HUGE_VAL;
        for (const Corner& its : m_all) most = std::max(most, its.outside(p));
        return most;
    }

 private:
    struct Corner {
        Point tip, before, behind;  ///< and how both sides face outwards
        double radius;

        double cosine() const { return before[0] * behind[0] + before[1] * behind[1]; }
        /// So far along both normals.
        Point moved(double by, double z) const {
            // The sum of two unit normals reaches 1 + cosine along either of them, so this share
            // moves the tip equally far from both sides. For the right angle at (50, -30), -12
            // gives (38, -18), the centre of its arc.
            const double share = by / (1 + cosine());
            return {tip[0] + share * (before[0] + behind[0]), tip[1] + share * (before[1] + behind[1]), z};
        }
        Point at(double share, double outside, double z) const {
            if (radius == 0) return moved(outside, z);
            const Point middle = moved(-radius, z);
            // Turns counter-clockwise from one normal to the other. acos has no sign, so this too
            // needs a convex outline.
            const double angle = std::atan2(before[1], before[0]) + share * std::acos(cosine());
            return {middle[0] + (radius + outside) * std::cos(angle),
                    middle[1] + (radius + outside) * std::sin(angle), z};
        }
        double outside(const Point& p) const {
            const Point middle = moved(-radius, 0);
            const double x = p[0] - middle[0], y = p[1] - middle[1];
            // Between both normals, seen from the arc's centre, the distance to that centre
            // counts, and elsewhere the farther one of both sides. A sharp corner uses the sides
            // there as well, which agrees with the mitred corners of ring().
            const bool isRound = before[0] * y - before[1] * x > 0 && x * behind[1] - y * behind[0] > 0;
            return (isRound && radius > 0
                        ? std::hypot(x, y)
                        : std::max(x * before[0] + y * before[1], x * behind[0] + y * behind[1])) -
                   radius;
        }
    };
    std::vector<Corner> m_all;
};

TEST(HalfSharpBodies, KeepTheirSectionAllRound) {
    // Points are distance outside and height. The middle of a quarter circle of radius 8 lies 8 *
    // (1 - 0.707) = 2.34 from both its end tangents, so three points tell the arc.
    constexpr double kRound = 8, kBeside = kRound * (1 - M_SQRT1_2);
    const Profile tray{{{0, 30}, {0, kRound}}, {{0, kRound}, {-kBeside, kBeside}, {-kRound, 0}}},
        hat{{{20, 0}, {kRound, 0}}, {{kRound, 0}, {kBeside, kBeside}, {0, kRound}}, {{0, kRound}, {0, 30}}};
    const Corners oneSharp({{-50, -30, 0}, {50, -30, 12}, {50, 30, 12}, {-50, 30, 12}}),
        twoSharp({{-50, -30, 0}, {50, -30, 30}, {50, 30, 30}, {-50, 30, 0}}),
        slanted({{-50, -40, 0}, {50, -25, 15}, {50, 25, 15}, {-50, 40, 0}});
    struct Case {
        const char* name;
        const Corners& corners;
        const Profile& profile;
        double halfDepth;  ///< where x is 0
        bool hasRings;     ///< also where lines go on into arcs
    };
    for (const auto& [name, corners, profile, halfDepth, hasRings] :
         {Case{"one sharp corner", oneSharp, tray, 30, true},
          {"divided floor", twoSharp, tray, 30, true},
          {"slanted sides", slanted, hat, 32.5, false}}) {
        SCOPED_TRACE(name);
        Curves curves = corners.ring(profile[0][0][0], profile[0][0][1]);
        for (const auto& piece : profile)
            if (hasRings || &piece == &profile.back())
                std::ranges::move(corners.ring(piece.back()[0], piece.back()[1]), std::back_inserter(curves));
        for (const Point& foot :
             {Point(50, 0, 0), Point(0, halfDepth, 0), Point(-50, 0, 0), Point(0, -halfDepth, 0)}) {
            // A step of 1 away from the axis adds steep to the distance outside: 1 where the side
            // is square to the step, 0.989 on the slanted ones. Divided by it, the lines meet the
            // rings: 20 outside takes 20.22 along the step.
            const double size = std::hypot(foot[0], foot[1]), x = foot[0] / size, y = foot[1] / size,
                         steep = corners.outside({foot[0] + x, foot[1] + y, 0});
            std::ranges::move(drawn(profile,
                                    [&](double outside, double z) {
                                        const double way = outside / steep;
                                        return Point(foot[0] + way * x, foot[1] + way * y, z);
                                    }),
                              std::back_inserter(curves));
        }
        if (&corners == &twoSharp) {
            curves.emplace_back(polyline({{kRound - 50, 0, 0}, {50 - kRound, 0, 0}}));
            curves.emplace_back(polyline({{0, kRound - 30, 0}, {0, 30 - kRound, 0}}));
        }
        const Curves section = drawn(profile, [](double outside, double z) { return Point(outside, 0, z); });
        double most = 0, widest = -HUGE_VAL, nearest = HUGE_VAL;
        // Each place is reduced to its distance outside and its height, so one flat section serves
        // all the way round.
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = corners.outside(p);
            const Point place(outside, 0, p[2]);
            double off = HUGE_VAL;
            if (outside < 0)  // a box may be closed
                for (const double z : {profile[0][0][1], profile.back().back()[1]})
                    off = std::min(off, std::abs(p[2] - z));
            for (const auto& piece : section)
                if (nurbs::CurvePoint found; nurbs::CurveSearch(piece.get()).closest(place.data(), found))
                    off = std::min(off, found.distance);
            most = std::max(most, off), widest = std::max(widest, outside);
            // The profile's last point is as high as the tray's floor or the hat's top, so a place
            // near the axis there shows that this face exists.
            nearest = std::min(nearest, distance(p, Point(0, 0, profile.back().back()[1])));
        });
        EXPECT_LT(most, 0.1);
        EXPECT_NEAR(widest, std::max(profile[0][0][0], 0.), 0.01);
        EXPECT_LT(nearest, 10) << "there is a floor";
    }
}

}  // namespace
