// Networks of profiles that lead round an outline, as people draw hats, frames and funnels.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "drawn_curves.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/networks/curve_network.h"

using namespace shapes_test;
using qxLinear::Point;

namespace {

using Curves = std::vector<ZqOwned<zq_spline>>;

std::vector<NetworkFace> facesBetween(const Curves& curves) {
    std::vector<NetworkCurve> all;
    for (const auto& curve : curves) all.push_back({curve.get()});
    constexpr double kAngle = 0.1 * M_PI / 180;
    return MS_curve_network(
        all, {.gap = 0.01, .angle = kAngle, .curvature = 0.1, .mostSpans = 100});  // as users have it
}

/// A rectangle with round corners about the z axis, by half of its width and depth.
struct Outline {
    double width, depth, radius;

    /// So many quarters of a turn round a corner from where that begins, and so far outside of the outline.
    Point at(int corner, double quarters, double outside, double z) const {
        const double angle = (corner + quarters) * M_PI / 2, x = width - radius, y = depth - radius;
        return {(corner == 0 || corner == 3 ? x : -x) + (radius + outside) * std::cos(angle),
                (corner < 2 ? y : -y) + (radius + outside) * std::sin(angle), z};
    }
    double outside(const Point& p) const {
        const double x = std::abs(p[0]) - width + radius, y = std::abs(p[1]) - depth + radius;
        return (x > 0 && y > 0 ? std::hypot(x, y) : std::max(x, y)) - radius;
    }
    Curves ring(double outside, double z) const {
        Curves pieces;
        for (int corner = 0; corner < 4; ++corner) {
            const Point end = at(corner, 1, outside, z), next = at((corner + 1) % 4, 0, outside, z);
            pieces.emplace_back(arc(at(corner, 0, outside, z), at(corner, 0.5, outside, z), end));
            if (distance(end, next) > 1e-9) pieces.emplace_back(polyline({end, next}));
        }
        return pieces;
    }
    /// As one curve.
    ZqOwned<zq_spline> wholeRing(double outside, double z) const {
        Curves pieces = ring(outside, z);
        for (size_t i = 1; i < pieces.size(); ++i) {
            zq_spline* next = pieces[i].release();
            zq_bs_merge(pieces[0].get(), &next);
        }
        return std::move(pieces[0]);
    }
};

void checkAll(const std::vector<NetworkFace>& faces, const std::function<void(const Point&)>& check) {
    constexpr int kSteps = 12;
    for (const NetworkFace& face : faces)
        for (int i = 0; i <= kSteps; ++i)
            for (int j = 0; j <= kSteps; ++j) {
                const zq_surface& s = *face.surface;
                check(nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), double(i) / kSteps),
                                     std::lerp(s.v.start(), s.v.end(), double(j) / kSteps)));
            }
}

/// A round leads from the brim into the wall. Where it begins, the brim's corners would rise if they bent as it does.
TEST(ProfiledNetworks, HatsHaveFlatBrims) {
    constexpr double kBrim = 20, kRound = 3, kHeight = 27;
    for (const Outline& outline : {Outline{60, 40, 20}, {50, 30, 30}}) {
        Curves curves;
        for (const auto& [outside, z] : {std::pair{kBrim, 0.}, {kRound, 0.}, {0., kRound}, {0., kHeight}})
            std::ranges::move(outline.ring(outside, z), std::back_inserter(curves));
        for (int corner = 0; corner < 4; ++corner)
            for (const int end : {0, 1}) {
                const auto at = [&](double outside, double z) { return outline.at(corner, end, outside, z); };
                if (end == 1 && distance(at(0, 0), outline.at((corner + 1) % 4, 0, 0, 0)) < 1e-9) continue;
                const double halfway = kRound * (1 - std::sqrt(0.5));
                curves.emplace_back(polyline({at(kBrim, 0), at(kRound, 0)}));
                curves.emplace_back(arc(at(kRound, 0), at(halfway, halfway), at(0, kRound)));
                curves.emplace_back(polyline({at(0, kRound), at(0, kHeight)}));
            }
        double most = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = outline.outside(p), z = p[2];
            most = std::max(most, outside > kRound ? std::abs(z)
                                  : z > kRound     ? std::abs(outside)
                                               : std::abs(std::hypot(outside - kRound, z - kRound) - kRound));
        });
        EXPECT_LT(most, 0.05) << outline.depth;
    }
}

/// Brim and wall end in the middle of the side where the ring between them begins.
TEST(ProfiledNetworks, HatsAreWholeWhereverTheirRingsBegin) {
    for (const Outline& outline :
         {Outline{40, 24, 10}, {40, 25, 15}, {40, 26, 15}, {40, 30, 15}, {40, 30, 20}}) {
        constexpr std::pair<double, double> kRings[] = {{10, 0}, {0, 0}, {-3, 10}};
        Curves curves;
        for (const auto& [outside, z] : kRings) curves.push_back(outline.wholeRing(outside, z));
        for (int side = 0; side < 4; ++side) {
            std::vector<Point> line;
            for (const auto& [outside, z] : kRings) {
                const double x = outline.width + outside, y = outline.depth + outside;
                line.push_back(side % 2 ? Point(0, side == 1 ? y : -y, z) : Point(side == 0 ? x : -x, 0, z));
            }
            curves.emplace_back(polyline(line));
        }
        EXPECT_EQ(facesBetween(curves).size(), 8U) << outline.depth << ", " << outline.radius;
    }
}

/// Rounds lead into the floor in the middle of each side. Whichever curve comes first, nothing of that bends the lines that divide it.
TEST(ProfiledNetworks, TraysHaveFlatFloors) {
    const Outline outline{50, 30, 15};
    constexpr double kRound = 3, kFloor = -20;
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
        std::ranges::shuffle(curves, random);
        for (const auto& curve : curves)
            if (random() % 2) zq_bs_dir_rev(curve.get());
        double most = 0, nearest = HUGE_VAL;
        checkAll(facesBetween(curves), [&](const Point& p) {
            nearest = std::min(nearest, distance(p, Point(0, 0, kFloor)));
            if (outline.outside(p) < -kRound - 1) most = std::max(most, std::abs(p[2] - kFloor));
        });
        EXPECT_LT(most, 0.01) << order;
        EXPECT_LT(nearest, 5) << "there is a floor";
    }
}

/// Narrow rounds lead from them into the floor.
TEST(ProfiledNetworks, TallWallsOfTraysAreFlat) {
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
            if (p[2] > kRound) most = std::max(most, std::abs(outline.outside(p)));
        });
        EXPECT_LT(most, 0.003) << height;
    }
}

/// A plane or a bowed panel cuts their walls, upright ones or those with draft, and rounds lead from these into the floor.
TEST(ProfiledNetworks, WallsOfTraysKeepTheirSectionUpToSlantedRims) {
    const Outline outline{60, 40, 15};
    constexpr double kRound = 5;
    struct Case {
        double draft, bow;
        bool hasMiddles;  ///< lines there instead of at the ends of arcs
    };
    for (const Case& its :
         {Case{0, 0, false}, {0, 0, true}, {0.1, 0, false}, {0.1, 0, true}, {0.1, 0.003, true}}) {
        const double lean = std::atan(its.draft), foot = kRound * (1 - std::sin(lean)),
                     inside = -kRound * std::cos(lean);
        // Corners begin at even numbers, and sides at odd ones.
        const auto at = [&](double round, double outside, double z) {
            const int corner = static_cast<int>(round / 2) % 4;
            const double t = std::fmod(round, 2);
            if (t <= 1) return outline.at(corner, t, outside, z);
            const Point end = outline.at(corner, 1, outside, z);
            return end + (t - 1) * (outline.at((corner + 1) % 4, 0, outside, z) - end);
        };
        const auto rimAt = [&](double round) {
            Point place = at(round, 0, 0);
            for (int k = 0; k < 30; ++k) {
                const double z = 40 + 0.2 * place[0] + 0.1 * place[1] - its.bow * place[0] * place[0];
                place = at(round, its.draft * (z - foot), z);
            }
            return place;
        };
        Curves curves = outline.ring(0, foot);
        std::ranges::move(outline.ring(inside, 0), std::back_inserter(curves));
        for (int k = 0; k < 8; ++k) {
            nurbs::FittedFunction piece;
            piece.degree = 5;
            piece.value = [&](double t, double* out) {
                return std::copy_n(rimAt(k + t).data(), 3, out), true;
            };
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(piece, 1e-5))));
            if (its.hasMiddles && k % 2 == 0) continue;
            const double round = its.hasMiddles ? k + 0.5 : k, halfway = kRound * std::sqrt(0.5);
            curves.emplace_back(polyline({rimAt(round), at(round, 0, foot)}));
            curves.emplace_back(
                arc(at(round, 0, foot), at(round, inside + halfway, kRound - halfway), at(round, inside, 0)));
        }
        double most = 0, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = outline.outside(p), z = p[2];
            most = std::max(most, z > foot ? std::abs(outside - its.draft * (z - foot))
                                  : outside < inside
                                      ? std::abs(z)
                                      : std::abs(std::hypot(outside - inside, z - kRound) - kRound));
            highest = std::max(highest, z);
        });
        EXPECT_LT(most, 0.002) << its.draft << ", " << its.bow << ", " << its.hasMiddles;
        EXPECT_GT(highest, 40) << "there are walls";
    }
}

/// Rounds lead from their walls into the floor, which isn't drawn between its corners. Where a section is one curve, crossings are less exact.
TEST(ProfiledNetworks, TraysWithSharpCornersHaveFlatFloors) {
    constexpr double kSize = 30, kHeight = 20, kRound = 4;
    for (const auto& [count, areWhole] : {std::pair(3, false), {4, true}, {6, false}, {6, true}}) {
        // Corners have whole numbers.
        const auto at = [&](double corner, double inside, double z) {
            const double angle = 2 * M_PI * corner / count, half = M_PI / count,
                         away = 2 * half * std::abs(corner - std::floor(corner + 0.5)),
                         far = (kSize * std::cos(half) - inside) / std::cos(half - away);
            return Point(far * std::cos(angle), far * std::sin(angle), z);
        };
        Curves curves;
        const auto add = [&](double corner) {
            curves.emplace_back(polyline({at(corner, 0, kHeight), at(corner, 0, kRound)}));
            zq_spline* round = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
            constexpr std::pair<double, double> kSection[] = {
                {0, kRound}, {0, 0.45 * kRound}, {0.45 * kRound, 0}, {kRound, 0}};
            for (int i = 0; const auto& [inside, z] : kSection)
                std::copy_n(at(corner, inside, z).data(), 3, round->cv(i++));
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
            if (p[2] > kHeight / 2) return;
            const double beside = std::hypot(p[0], p[1]);
            nearest = std::min(nearest, beside);
            if (beside < kSize * std::cos(M_PI / count) - kRound) highest = std::max(highest, p[2]);
        });
        EXPECT_GT(lowest, -0.001) << count << areWhole;
        EXPECT_LT(highest, 0.001) << count << areWhole;
        EXPECT_LT(nearest, 5) << "there is a floor";
    }
}

/// Two corners are sharp, and their lines are folds; beside the round ones lines are none. What lies below may have to be cut.
TEST(ProfiledNetworks, RoofsOverSharpAndRoundCornersLeadStraightToTheirTips) {
    const Point corners[] = {{-60, -40, 0}, {60, -40, 0}, {60, 20, 0},
                             {40, 40, 0},   {-40, 40, 0}, {-60, 20, 0}};
    for (const Point& tip : {Point(0, 0, 80), Point(25, 0, 80), Point(0, 0, 15)}) {
        Curves curves;
        for (int i = 0; i < 6; ++i) {
            const Point &from = corners[i], &to = corners[(i + 1) % 6];
            const double side = from[0] > 0 ? 1 : -1, bow = 20 * std::sqrt(0.5);
            curves.emplace_back(i == 2 || i == 4 ? arc(from, Point(side * (40 + bow), 20 + bow, 0), to)
                                                 : polyline({from, to}));
            curves.emplace_back(polyline({from, tip}));
        }
        double most = 0, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            highest = std::max(highest, p[2]);
            if (p[2] > 0.99 * tip[2]) return;
            const Point foot = tip + (p - tip) * (tip[2] / (tip[2] - p[2]));
            const double x = std::abs(foot[0]) - 40, y = foot[1] - 20;
            const double outside =
                x > 0 && y > 0 ? std::hypot(x, y) - 20 : std::max(x - 20, std::abs(foot[1]) - 40);
            most = std::max(most, std::min(std::abs(p[2]), std::abs(outside)));  // its foot may be closed
        });
        EXPECT_LT(most, 0.01) << tip[0] << ", " << tip[2];
        EXPECT_NEAR(highest, tip[2], 1e-6);
    }
}

/// An outline with sharp corners but for those that have a radius, counterclockwise.
struct Corners {
    std::vector<Point> at;
    std::vector<double> radii;

    size_t count() const { return at.size(); }
    qxLinear::Vector way(size_t side) const {
        qxLinear::Vector way = at[(side + 1) % count()] - at[side % count()];
        way.normalize();
        return way;
    }
    qxLinear::Vector outwards(size_t side) const { return {way(side)[1], -way(side)[0], 0}; }
    /// Where a section stands so far outside: at a sharp corner, or where an arc begins or ends.
    Point place(size_t corner, bool isEnd, double outside, double z) const {
        const size_t before = corner + count() - 1;
        const qxLinear::Vector a = outwards(before), b = outwards(corner),
                               mitre = 1 / (1 + dot(a, b)) * (a + b);
        const double radius = radii.empty() ? 0 : radii[corner % count()];
        Point place = at[corner % count()] + (radius > 0 ? -radius : outside) * mitre;
        if (radius > 0) place = place + (radius + outside) * (isEnd ? b : a);
        place[2] = z;
        return place;
    }
    Curves ring(double outside, double z) const {
        Curves pieces;
        for (size_t i = 0; i < count(); ++i) {
            const Point start = place(i, false, outside, z), end = place(i, true, outside, z);
            if (distance(start, end) > 1e-9) {
                const Point centre = place(i, false, -radii[i], z);
                qxLinear::Vector half = (start - centre) + (end - centre);
                half.normalize();
                pieces.emplace_back(arc(start, centre + distance(start, centre) * half, end));
            }
            pieces.emplace_back(polyline({end, place(i + 1, false, outside, z)}));
        }
        return pieces;
    }
};
using Section = std::vector<std::array<Point, 4>>;  ///< of cubics: outside, z

/// Rings where its parts meet, and the section at each corner and at the ends of arcs.
Curves profiled(const Corners& outline, const Section& section) {
    Curves curves = outline.ring(section[0][0][0], section[0][0][1]);
    for (const auto& part : section) {
        std::ranges::move(outline.ring(part[3][0], part[3][1]), std::back_inserter(curves));
        for (size_t i = 0; i < outline.count(); ++i)
            for (const bool isEnd : {false, true}) {
                if (isEnd && (outline.radii.empty() || outline.radii[i] == 0)) continue;
                curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
                for (int k = 0; k < 4; ++k)
                    std::copy_n(outline.place(i, isEnd, part[k][0], part[k][1]).data(), 3,
                                curves.back()->cv(k));
            }
    }
    return curves;
}

/// Halfway between two corners each side shows the section as it was drawn, and what is flat within is.
TEST(ProfiledNetworks, SectionsAreDrawnOutBetweenAnyCorners) {
    constexpr double kQuarter = 4 * (M_SQRT2 - 1) / 3;  // of a radius: how far handles of a quarter reach
    const Section wave{{{{0, 0, 0}, {8. / 3, 4, 0}, {16. / 3, -4, 0}, {8, 0, 0}}}},
        level{{{{0, 0, 0}, {6, 0, 0}, {6, 3, 0}, {12, 3, 0}}}},
        tray{{{{0, 20, 0}, {0, 15, 0}, {0, 10, 0}, {0, 5, 0}}},
             {{{0, 5, 0}, {0, 5 - 5 * kQuarter, 0}, {5 * kQuarter - 5, 0, 0}, {-5, 0, 0}}}},
        plate{{{{0, 0, 0}, {10 * kQuarter, 0, 0}, {10, 10 - 10 * kQuarter, 0}, {10, 10, 0}}},
              {{{10, 10, 0}, {10, 10 + 10 * kQuarter, 0}, {10 * kQuarter, 20, 0}, {0, 20, 0}}}};
    const Corners rectangle{{{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}}, {}},
        trapeze{{{0, 0, 0}, {100, 0, 0}, {20, 40, 0}, {-20, 40, 0}}, {}},
        window{{{0, 0, 0}, {120, 0, 0}, {95, 45, 0}, {35, 40, 0}}, {}}, mixed{rectangle.at, {0, 0, 15, 15}},
        across{rectangle.at, {0, 15, 0, 15}};
    struct Case {
        const char* name;
        const Corners& outline;
        const Section& section;
    };
    for (const auto& [name, outline, section] : {Case{"wave, trapeze", trapeze, wave},
                                                 {"level, rectangle", rectangle, level},
                                                 {"level, trapeze", trapeze, level},
                                                 {"level, window", window, level},
                                                 {"tray, mixed", mixed, tray},
                                                 {"tray, across", across, tray},
                                                 {"plate", rectangle, plate}}) {
        SCOPED_TRACE(name);
        const std::vector<NetworkFace> faces = facesBetween(profiled(outline, section));
        std::vector<nurbs::SurfaceSearch> searches;
        for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
        const auto farFrom = [&](const Point& place) {
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            return least;
        };
        double off = 0;
        for (const auto& part : section)
            for (const double t : {0.2, 0.5, 0.8}) {
                const double s = 1 - t, cubic[] = {s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t};
                double outside = 0, z = 0;
                for (int k = 0; k < 4; ++k) outside += cubic[k] * part[k][0], z += cubic[k] * part[k][1];
                for (size_t i = 0; i < outline.count(); ++i) {
                    const Point start = outline.place(i, true, outside, z);
                    off = std::max(off,
                                   farFrom(start + 0.5 * (outline.place(i + 1, false, outside, z) - start)));
                }
            }
        EXPECT_LT(off, 0.01);
        Point middle(0, 0, 0);
        for (const Point& corner : outline.at)
            middle = middle + 1. / static_cast<double>(outline.count()) * (corner - Point(0, 0, 0));
        EXPECT_LT(farFrom(middle), 0.01);
    }
}

/// Walls of the upper part that stand upright go on into the neck below.
TEST(ProfiledNetworks, HoppersHaveAllWallsAboveTheirNecks) {
    struct Box {
        double left, right, front, back, z;
    };
    for (const Box& neck : {Box{0, 50, 0, 50, 0}, {0, 60, 20, 55, 0}, {0, 30, 0, 40, 0}}) {
        Curves curves;
        std::vector<std::array<Point, 4>> rings;
        for (const auto& [left, right, front, back, z] :
             {Box{0, 60, 0, 60, 10}, neck, {neck.left, neck.right, neck.front, neck.back, -10}})
            rings.push_back({{{left, front, z}, {right, front, z}, {right, back, z}, {left, back, z}}});
        for (size_t k = 0; k < rings.size(); ++k)
            for (int i = 0; i < 4; ++i) {
                curves.emplace_back(polyline({rings[k][i], rings[k][(i + 1) % 4]}));
                if (k > 0) curves.emplace_back(polyline({rings[k - 1][i], rings[k][i]}));
            }
        EXPECT_EQ(facesBetween(curves).size(), 10U) << neck.right << ' ' << neck.front;
    }
}

constexpr double kMoulding = 10;

/// Bows up by three quarters of `bow`.
ZqOwned<zq_spline> section(double bow, const std::function<Point(double, double)>& at) {
    ZqOwned<zq_spline> curve(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < 4; ++i) std::copy_n(at(i * kMoulding / 3, i % 3 ? bow : 0).data(), 3, curve->cv(i));
    return curve;
}
/// It has that section all along. Returns the number of its faces.
size_t checkMoulding(const Curves& curves, double bow, const std::function<double(const Point&)>& outsideOf) {
    const auto drawn = section(bow, [](double outside, double z) { return Point(outside, z, 0); });
    const nurbs::CurveSearch search(drawn.get());
    const std::vector<NetworkFace> faces = facesBetween(curves);
    double most = 0, highest = 0;
    checkAll(faces, [&](const Point& p) {
        nurbs::CurvePoint nearest;
        const double place[] = {outsideOf(p), p[2], 0};
        search.closest(place, nearest);
        most = std::max(most, std::min(nearest.distance, std::abs(p[2])));  // flat ends may be closed
        highest = std::max(highest, p[2]);
    });
    EXPECT_LT(most, 0.01) << bow;
    EXPECT_NEAR(highest, 0.75 * bow, 0.01);
    return faces.size();
}

TEST(ProfiledNetworks, FramesHaveEvenMouldingsBetweenMitres) {
    constexpr double kWidth = 50, kDepth = 30;
    for (const double bow : {2., 4.5, 6.}) {
        Curves curves;
        for (int corner = 0; corner < 4; ++corner) {
            const auto cornerAt = [&](int number, double outside, double z) {
                const double x = kWidth + outside, y = kDepth + outside;
                return Point(number % 4 == 0 || number % 4 == 3 ? x : -x, number % 4 < 2 ? y : -y, z);
            };
            for (const double outside : {0., kMoulding})
                curves.emplace_back(
                    polyline({cornerAt(corner, outside, 0), cornerAt(corner + 1, outside, 0)}));
            curves.push_back(
                section(bow, [&](double outside, double z) { return cornerAt(corner, outside, z); }));
        }
        checkMoulding(curves, bow, [](const Point& p) {
            return std::max(std::abs(p[0]) - kWidth, std::abs(p[1]) - kDepth);
        });
    }
}

/// Rounds lead from the brim into the wall and from there into the top. Their mitres are creases that fade out in flat corners.
TEST(ProfiledNetworks, HatsAreExactBetweenMitres) {
    constexpr double kWidth = 60, kDepth = 40, kBrim = 10, kRound = 3, kHeight = 12, kTop = -8;
    const std::pair<double, double> rings[] = {
        {kBrim, 0}, {kRound, 0}, {0, kRound}, {0, kHeight - kRound}, {-kRound, kHeight}, {kTop, kHeight}};
    for (const bool hasMitredTop : {true, false}) {
        Curves curves;
        for (int corner = 0; corner < 4; ++corner) {
            const auto at = [&](int number, double outside, double z) {
                const double x = kWidth + outside, y = kDepth + outside;
                return Point(number % 4 == 0 || number % 4 == 3 ? x : -x, number % 4 < 2 ? y : -y, z);
            };
            const auto mitre = [&](int ring) { return at(corner, rings[ring].first, rings[ring].second); };
            for (const auto& [outside, z] : rings)
                curves.emplace_back(polyline({at(corner, outside, z), at(corner + 1, outside, z)}));
            curves.emplace_back(polyline({mitre(0), mitre(1)}));
            curves.emplace_back(polyline({mitre(2), mitre(3)}));
            if (hasMitredTop) curves.emplace_back(polyline({mitre(4), mitre(5)}));
            // Of a round the mitre shows an ellipse.
            const double side[] = {mitre(1)[0] > 0 ? 1. : -1., mitre(1)[1] > 0 ? 1. : -1.};
            const double across[] = {side[0] * kRound, side[1] * kRound, 0}, up[] = {0, 0, kRound};
            const Point low = at(corner, kRound, kRound), high = at(corner, -kRound, kHeight - kRound);
            curves.emplace_back(zq_bs_ell(low.data(), across, up, M_PI, 1.5 * M_PI));
            curves.emplace_back(zq_bs_ell(high.data(), across, up, 0, M_PI / 2));
        }
        double most = 0, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = std::max(std::abs(p[0]) - kWidth, std::abs(p[1]) - kDepth), z = p[2];
            const auto offRound = [&](double s, double middle) {
                return std::abs(std::hypot(outside - s, z - middle) - kRound);
            };
            const double wall = z < kRound             ? offRound(kRound, kRound)
                                : z > kHeight - kRound ? offRound(-kRound, kHeight - kRound)
                                                       : std::abs(outside);
            most = std::max(most, outside > kRound ? std::abs(z)
                                  : outside < -kRound
                                      ? std::min(z, std::abs(z - kHeight))  // may be closed below
                                      : std::min(z, wall));
            highest = std::max(highest, z);
        });
        EXPECT_LT(most, 0.001) << hasMitredTop;
        EXPECT_NEAR(highest, kHeight, 0.001) << hasMitredTop;
    }
}

TEST(ProfiledNetworks, FramesHaveEvenMouldingsRoundCorners) {
    for (const Outline& outline : {Outline{50, 30, 10}, {75, 50, 15}, {60, 60, 30}})
        for (const double bow : {2., 4.5}) {
            Curves curves = outline.ring(0, 0);
            std::ranges::move(outline.ring(kMoulding, 0), std::back_inserter(curves));
            for (int corner = 0; corner < 4; ++corner)
                for (const int end : {0, 1})
                    curves.push_back(section(
                        bow, [&](double outside, double z) { return outline.at(corner, end, outside, z); }));
            const size_t count =
                checkMoulding(curves, bow, [&](const Point& p) { return outline.outside(p); });
            EXPECT_EQ(count, outline.width > outline.radius ? 8U : 4U) << "nothing lies below it";
        }
}

/// Lines at the middles of the sides alone don't lead arcs of other radii astray.
TEST(ProfiledNetworks, BevelsAndRoundsAreExactBetweenFewLines) {
    struct Frame {
        Outline outline;
        double wide;
    };
    for (const auto& [outline, wide] : {Frame{{50, 30, 5}, 10},
                                        {{100, 50, 2}, 10},
                                        {{50, 50, 10}, 10},
                                        {{150, 50, 2}, 10},
                                        {{10, 5, 2}, 10},
                                        {{100, 100, 2}, 60}})
        for (const bool isRound : {false, true})
            for (const bool areWhole : {true, false}) {
                Curves curves;
                for (const double way : {0., wide}) {
                    if (areWhole)
                        curves.push_back(outline.wholeRing(way, way));
                    else
                        std::ranges::move(outline.ring(way, way), std::back_inserter(curves));
                }
                for (int line = 0; line < 4; ++line) {
                    const auto at = [&](double way, double z) {
                        const double x = outline.width + way, y = outline.depth + way;
                        return line % 2 ? Point(0, line == 1 ? y : -y, z) : Point(line == 0 ? x : -x, 0, z);
                    };
                    const double in = wide * (1 - std::sqrt(0.5)), up = wide * std::sqrt(0.5);
                    curves.emplace_back(isRound ? arc(at(0, 0), at(in, up), at(wide, wide))
                                                : polyline({at(0, 0), at(wide, wide)}));
                }
                const auto faces = facesBetween(curves);
                EXPECT_EQ(faces.size(), 4u);
                double most = 0;
                checkAll(faces, [&](const Point& p) {
                    const double way = outline.outside(p);
                    most = std::max(most, isRound ? std::abs(std::hypot(way - wide, p[2]) - wide)
                                                  : std::abs(way - p[2]) * std::sqrt(0.5));
                });
                EXPECT_LT(most, 0.001) << outline.width << ' ' << wide << isRound << areWhole;
            }
}

/// Whichever corner a collar's ring begins beside, its flat sides are flat and its corners have as few spans as the others.
TEST(ProfiledNetworks, CollarsAreAsSimpleAllRound) {
    constexpr double kWide = 10;
    const Outline outline{60, 40, 12};
    Curves curves;
    for (const double way : {0., kWide}) curves.push_back(outline.wholeRing(way, way));
    for (int corner = 0; corner < 4; ++corner)
        for (const double end : {0., 1.})
            curves.emplace_back(
                polyline({outline.at(corner, end, 0, 0), outline.at(corner, end, kWide, kWide)}));
    const auto faces = facesBetween(curves);
    ASSERT_EQ(faces.size(), 8u);
    for (const NetworkFace& face : faces) {
        const zq_surface& s = *face.surface;
        EXPECT_LE(std::max(s.u.spans, s.v.spans), 3);
    }
    checkAll(faces, [&](const Point& p) { EXPECT_NEAR(outline.outside(p), p[2], 1e-3); });
}

/// With lines at the middles of the sides alone, the corners are as near as these tell, however their rings were picked.
TEST(ProfiledNetworks, FramesBowRoundCornersBetweenFewLines) {
    const Outline outline{50, 30, 10};
    constexpr double kBroad = 20, kBow = 5;
    for (const bool areWhole : {true, false}) {
        Curves curves;
        for (const double outside : {0., kBroad}) {
            if (areWhole)
                curves.push_back(outline.wholeRing(outside, 0));
            else
                std::ranges::move(outline.ring(outside, 0), std::back_inserter(curves));
        }
        for (int side = 0; side < 4; ++side) {
            const auto at = [&](double outside, double z) {
                const double x = outline.width + outside, y = outline.depth + outside;
                return side % 2 ? Point(0, side == 1 ? y : -y, z) : Point(side == 0 ? x : -x, 0, z);
            };
            curves.emplace_back(arc(at(0, 0), at(kBroad / 2, kBow), at(kBroad, 0)));
        }
        constexpr double kRadius = (kBroad * kBroad / 4 + kBow * kBow) / (2 * kBow);
        double most = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            most = std::max(
                most, std::abs(std::hypot(outline.outside(p) - kBroad / 2, p[2] + kRadius - kBow) - kRadius));
        });
        EXPECT_LT(most, 0.6) << areWhole;
    }
}

/// Nothing bends at the window's own outline: it is flat as the strip round it is.
TEST(ProfiledNetworks, WindowsWithinFlatStripsAreFlat) {
    const Outline outline{50, 30, 10};
    for (const double strip : {2.5, 10.}) {
        const auto cove = [&](double angle) {
            return std::pair(strip + strip * std::sin(angle), strip - strip * std::cos(angle));
        };
        Curves curves;
        for (const auto& [outside, z] : {std::pair{0., 0.}, {strip, 0.}, cove(M_PI / 2)})
            std::ranges::move(outline.ring(outside, z), std::back_inserter(curves));
        for (int corner = 0; corner < 4; ++corner)
            for (const int end : {0, 1}) {
                const auto at = [&](double angle) {
                    const auto& [outside, z] = cove(angle);
                    return outline.at(corner, end, outside, z);
                };
                curves.emplace_back(polyline({outline.at(corner, end, 0, 0), at(0)}));
                curves.emplace_back(arc(at(0), at(M_PI / 4), at(M_PI / 2)));
            }
        double most = 0, nearest = HUGE_VAL;
        checkAll(facesBetween(curves), [&](const Point& p) {
            nearest = std::min(nearest, distance(p, Point(0, 0, 0)));
            const double outside = outline.outside(p);
            most =
                std::max(most, outside < strip ? std::abs(p[2])
                                               : std::abs(std::hypot(outside - strip, p[2] - strip) - strip));
        });
        EXPECT_LT(most, 0.01) << strip;
        EXPECT_LT(nearest, 5) << "there is a window";
    }
}

/// However long its sides are: small round corners count as much there.
TEST(ProfiledNetworks, BevelsLeaveTheirWindowOpen) {
    constexpr double kBevel = 3.5;
    for (const Outline& outline : {Outline{50, 50, 2}, {250, 50, 2}}) {
        Curves curves;
        for (const double its : {0., kBevel}) curves.push_back(outline.wholeRing(its, its));
        for (const double side : {-1., 1.}) {
            const double x = side * outline.width, y = side * outline.depth, out = side * kBevel;
            curves.emplace_back(polyline({{x, 0, 0}, {x + out, 0, kBevel}}));
            curves.emplace_back(polyline({{0, y, 0}, {0, y + out, kBevel}}));
        }
        EXPECT_EQ(facesBetween(curves).size(), 4U) << outline.width;
    }
}

/// Two ribs with flat tops over a rim: nothing tells how soon its corners fade. Where that leaves a dent, it is told.
TEST(ProfiledNetworks, DomesTellOfDents) {
    constexpr double kHeight = 12;
    for (const bool isRound : {false, true}) {
        const Outline outline = isRound ? Outline{50, 50, 50} : Outline{60, 40, 10};
        Curves curves;
        curves.push_back(outline.wholeRing(0, 0));
        for (const Point& end : {Point(outline.width, 0, 0), Point(0, outline.depth, 0)}) {
            const Point other(-end[0], -end[1], 0), up(0, 0, kHeight);
            const Point points[] = {end, {end[0], end[1], kHeight}, up, {other[0], other[1], kHeight}, other};
            curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 4, 1, 0, ZQ_FORM_OPEN, 1));
            for (int i = 0; i < 5; ++i) std::copy_n(points[i].data(), 3, curves.back()->cv(i));
        }
        EXPECT_EQ(std::ranges::any_of(facesBetween(curves), &NetworkFace::hasDent), !isRound);
    }
}

/// Small round corners bend sharply where lines meet them, but are no corners that would close an end.
TEST(ProfiledNetworks, HoppersStayOpenBetweenLinesInTheirCorners) {
    constexpr double kHeight = 100;
    const Outline mouth{100, 100, 10}, neck{50, 50, 10};
    Curves curves;
    curves.push_back(mouth.wholeRing(0, kHeight));
    curves.push_back(neck.wholeRing(0, 0));
    for (int corner = 0; corner < 4; ++corner)
        curves.emplace_back(polyline({neck.at(corner, 0.5, 0, 0), mouth.at(corner, 0.5, 0, kHeight)}));
    EXPECT_EQ(facesBetween(curves).size(), 4U);
}

/// From a neck at the foot to an outline above it, upright at both ends.
ZqOwned<zq_spline> risingLine(const Point& low, const Point& high) {
    ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    const double middle = (low[2] + high[2]) / 2;
    const Point points[] = {low, {low[0], low[1], middle}, {high[0], high[1], middle}, high};
    for (int i = 0; i < 4; ++i) std::copy_n(points[i].data(), 3, line->cv(i));
    return line;
}

/// From a round neck to a mouth with sharp corners, with lines to these or to the middles between them.
Curves funnel(std::vector<Point> mouth, double height, bool atCorners) {
    constexpr double kNeck = 10;
    Curves curves;
    for (Point& corner : mouth) corner[2] = height;
    for (size_t i = 0; i < mouth.size(); ++i) {
        const Point &corner = mouth[i], &next = mouth[(i + 1) % mouth.size()],
                    high = atCorners ? corner : corner + (next - corner) / 2;
        const double share = kNeck / std::hypot(high[0], high[1]);
        curves.push_back(risingLine({share * high[0], share * high[1], 0}, high));
    }
    mouth.push_back(mouth[0]);
    curves.emplace_back(polyline(mouth));
    curves.emplace_back(circle({0, 0, 0}, kNeck, {0, 0, 1}));
    return curves;
}

/// Whichever curve is picked first, there is a wall behind each side of the mouth, and a lid on it.
TEST(ProfiledNetworks, FunnelsHaveAllWallsBetweenTheirCorners) {
    const std::vector<Point> mouths[] = {{{60, 0, 0}, {-30, 52, 0}, {-30, -52, 0}},
                                         {{50, 50, 0}, {-50, 50, 0}, {-50, -50, 0}, {50, -50, 0}},
                                         {{100, 30, 0}, {-100, 30, 0}, {-100, -30, 0}, {100, -30, 0}}};
    for (const std::vector<Point>& mouth : mouths)
        for (const double height : {20., 40.}) {
            Curves curves = funnel(mouth, height, true);
            for (size_t first = 0; first < curves.size(); ++first) {
                SCOPED_TRACE(::testing::Message()
                             << mouth.size() << " corners, height " << height << ", " << first);
                size_t walls = 0, lids = 0;
                for (const NetworkFace& face : facesBetween(curves)) {
                    EXPECT_FALSE(face.foldsBack || face.hasKink);
                    const zq_surface& s = *face.surface;
                    const double middle =
                        nurbs::pointAt(s, (s.u.start() + s.u.end()) / 2, (s.v.start() + s.v.end()) / 2)[2];
                    if (middle > 0.999 * height) {
                        ++lids;
                        continue;
                    }
                    ++walls;
                    EXPECT_NEAR(middle, height / 2, 0.3 * height);  // neither hollow nor bulging
                }
                EXPECT_EQ(walls, mouth.size());
                EXPECT_GT(lids, 0);
                std::ranges::rotate(curves, curves.begin() + 1);
            }
        }
}

/// Nothing meets a wall but the folds beside it.
TEST(ProfiledNetworks, TallFunnelsAreRuledBetweenStraightLines) {
    constexpr double kHeight = 80;
    constexpr int kSteps = 8;
    Curves curves = funnel({{100, 30, 0}, {-100, 30, 0}, {-100, -30, 0}, {100, -30, 0}}, kHeight, true);
    std::vector<std::array<Point, 2>> lines;
    for (int i = 0; i < 4; ++i) {
        const zq_spline& line = *curves[i];
        lines.push_back({nurbs::pointAt(line, line.start()), nurbs::pointAt(line, line.end())});
        curves[i].reset(polyline({lines[i][0], lines[i][1]}));
    }
    const std::vector<NetworkFace> faces = facesBetween(curves);
    std::vector<nurbs::SurfaceSearch> searches;
    for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
    for (int i = 0; i < 4; ++i) {
        const auto& [low, high] = lines[i];
        const auto& [nextLow, nextHigh] = lines[(i + 1) % 4];
        const double angle = std::atan2(low[1], low[0]),
                     turn = std::remainder(std::atan2(nextLow[1], nextLow[0]) - angle, 2 * M_PI);
        for (int j = 1; j < kSteps; ++j) {
            const double share = double(j) / kSteps;
            const Point neck(10 * std::cos(angle + share * turn), 10 * std::sin(angle + share * turn), 0),
                mouth = high + share * (nextHigh - high), place = neck + share * (mouth - neck);
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            EXPECT_LT(least, 0.01) << i << ' ' << share;
        }
    }
}

/// Nothing is drawn at the corners of the mouth: there the fold beside the lid fades out.
TEST(ProfiledNetworks, FunnelsHaveFlatLidsBetweenFewLines) {
    Curves curves = funnel({{50, 50, 0}, {-50, 50, 0}, {-50, -50, 0}, {50, -50, 0}}, 40, false);
    for (size_t first = 0; first < curves.size(); first += 2) {
        int lids = 0;
        for (const NetworkFace& face : facesBetween(curves)) {
            EXPECT_FALSE(face.foldsBack || face.hasKink) << first;
            if (face.sides != 4) continue;
            ++lids;
            std::vector<NetworkFace> lid(1);
            lid[0].surface.reset(zq_srf_copy(face.surface.get()));
            checkAll(lid, [&](const Point& p) { EXPECT_NEAR(p[2], 40, 1e-6) << first; });
        }
        EXPECT_EQ(lids, 1) << first;
        std::ranges::rotate(curves, curves.begin() + 2);
    }
}

/// However steep it is, and though its long sides lean more than the short ones.
TEST(ProfiledNetworks, FunnelsHaveWallsRoundTheCornersBetweenTheirLines) {
    constexpr double kWide = 30, kDeep = 20, kNeck = 10;
    for (const double height : {10., 18., 25., 40., 60.}) {
        Curves curves;
        curves.emplace_back(polyline({{kWide, -kDeep, 0},
                                      {kWide, kDeep, 0},
                                      {-kWide, kDeep, 0},
                                      {-kWide, -kDeep, 0},
                                      {kWide, -kDeep, 0}}));
        curves.emplace_back(circle({0, 0, height}, kNeck, {0, 0, 1}));
        for (const Point& out : {Point(1, 0, 0), Point(0, 1, 0), Point(-1, 0, 0), Point(0, -1, 0)})
            curves.emplace_back(
                polyline({{kWide * out[0], kDeep * out[1], 0}, {kNeck * out[0], kNeck * out[1], height}}));
        const std::vector<NetworkFace> faces = facesBetween(curves);
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink) << height;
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
    return *std::ranges::max_element(
        outline, {}, [=](const Point& its) { return its[0] * std::cos(angle) + its[1] * std::sin(angle); });
}
double distanceTo(const std::vector<NetworkFace>& faces, const Point& place) {
    double least = HUGE_VAL;
    for (const NetworkFace& face : faces)
        if (nurbs::SurfacePoint found;
            nurbs::SurfaceSearch(face.surface.get()).closest(place.data(), found, least))
            least = found.distance;
    return least;
}

/// Round a corner without a line it is a cone, as sheet metal would be, and what lies between two of them is flat.
TEST(ProfiledNetworks, FunnelsAreSmoothRoundCornersWithoutLines) {
    constexpr double kHeight = 40;
    const std::vector<Point> square{{50, 50, 0}, {-50, 50, 0}, {-50, -50, 0}, {50, -50, 0}},
        wide{{100, 30, 0}, {-100, 30, 0}, {-100, -30, 0}, {100, -30, 0}},
        triangle{{60, 0, 0}, {-30, 52, 0}, {-30, -52, 0}};
    std::vector<Point> turned{{20, 0, 0}, {0, 20, 0}, {-20, 0, 0}, {0, -20, 0}}, octagon, ring;
    for (int k = 0; k < 8; ++k)
        octagon.emplace_back(20 * std::cos((k + 0.5) * M_PI / 4), 20 * std::sin((k + 0.5) * M_PI / 4), 0);
    for (int k = 0; k < 3600; ++k)
        ring.emplace_back(10 * std::cos(k * M_PI / 1800), 10 * std::sin(k * M_PI / 1800), 0);
    struct Case {
        const char* what;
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
                const Point from = furthestOf(low, angle - 1e-9), other = furthestOf(low, angle + 1e-9),
                            foot = from + (other - from) / 2;
                curves.push_back(isUpright ? risingLine(foot, middle)
                                           : ZqOwned<zq_spline>(polyline({foot, middle})));
            }
            high.push_back(high[0]), low.push_back(low[0]);
            curves.emplace_back(polyline(high));
            curves.emplace_back(&neck == &ring ? circle({0, 0, 0}, 10, {0, 0, 1}) : polyline(low));
            std::vector<NetworkCurve> all;
            for (const auto& curve : curves) all.push_back({curve.get()});
            constexpr double kAngle = 0.1 * M_PI / 180;
            std::vector<NetworkEdge> edges;
            const std::vector<NetworkFace> faces = MS_curve_network(
                all, {.gap = 0.01, .angle = kAngle, .curvature = 0.1, .mostSpans = 100}, nullptr, &edges);
            for (const NetworkFace& face : faces) EXPECT_FALSE(face.foldsBack || face.hasKink);
            for (const NetworkEdge& edge : edges)
                EXPECT_TRUE(!edge.isJoint || edge.isCrease || edge.left.angle < kAngle);
            for (int k = 0; k < 24; ++k)
                for (const double t : {0.3, 0.6}) {
                    const double angle = (k + 0.4) * M_PI / 12, share = isUpright ? t * t * (3 - 2 * t) : t,
                                 risen = isUpright ? t * (1.5 - 1.5 * t + t * t) : t;
                    const Point from = furthestOf(low, angle), to = furthestOf(high, angle);
                    const Point place(std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share),
                                      risen * kHeight);
                    EXPECT_LT(distanceTo(faces, place), 0.01) << angle << ' ' << t;
                }
        }
}

/// Lines at the corners and between them leave the mouth and the neck upright: what lies between two of them does so as well.
TEST(ProfiledNetworks, FunnelsRiseAsTheirLinesDo) {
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
            curves.push_back(risingLine(neck.at(corner, 0.5, 0, 0), mouth.at(corner, 0.5, 0, kHeight)));
            const double x = std::cos(corner * M_PI / 2), y = std::sin(corner * M_PI / 2);
            curves.push_back(risingLine({20 * x, 20 * y, 0}, {50 * x, 50 * y, kHeight}));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        const double straight = 50 - radius, whole = straight + radius * M_PI / 4;
        for (int k = 1; k < kSteps; ++k) {
            const double share = double(k) / kSteps, way = share * whole, angle = share * M_PI / 4,
                         turn = radius > 0 ? std::max(0., way - straight) / radius : 0;
            const Point from(20 * std::cos(angle), 20 * std::sin(angle), 0),
                to(straight + radius * std::cos(turn), std::min(way, straight) + radius * std::sin(turn), 0);
            for (const double t : {0.3, 0.6}) {
                const double gone = t * t * (3 - 2 * t);
                const Point place(std::lerp(from[0], to[0], gone), std::lerp(from[1], to[1], gone),
                                  t * (1.5 - 1.5 * t + t * t) * kHeight);
                EXPECT_LT(distanceTo(faces, place), 0.03) << radius << ' ' << share << ' ' << t;
            }
        }
    }
}

/// From an outline to a round neck, with lines on the diagonals that leave both upright.
TEST(ProfiledNetworks, FunnelsAreSymmetric) {
    struct Funnel {
        Outline outline;
        double neck, height;
    };
    for (const auto& [outline, neck, height] : {Funnel{{60, 40, 10}, 10, 20}, {{50, 50, 20}, 20, 80}}) {
        Curves curves = outline.ring(0, height);
        curves.emplace_back(circle({0, 0, 0}, neck, {0, 0, 1}));
        for (int corner = 0; corner < 4; ++corner) {
            const Point high = outline.at(corner, 0.5, 0, height),
                        low = Outline{neck, neck, neck}.at(corner, 0.5, 0, 0);
            curves.push_back(risingLine(low, high));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        std::vector<nurbs::SurfaceSearch> searches;
        for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
        double most = 0;
        checkAll(faces, [&](const Point& p) {
            const double mirrored[] = {p[0], -p[1], p[2]};
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(mirrored, found, least)) least = found.distance;
            most = std::max(most, least);
        });
        EXPECT_LT(most, 0.01) << outline.depth;
    }
}

}  // namespace
